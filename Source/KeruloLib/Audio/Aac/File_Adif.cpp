/*
 * Reads the single header of an ADIF file and describes the stream from it, without looking at the
 * audio behind it. The bits go through a reader of their own, and the program config element
 * supplies profile, sampling rate and channels.
 */
#include "KeruloLib/Audio/Aac/File_Adif.h"

#include "KeruloLib/Audio/Aac/Aac_Stream.h"
#include "KeruloLib/Framework/Element_Table.h"

void File_Adif::File_Header_Read()
{
    Buffer_Skip_Bytes(4);
    // The header's length is known only once it has been parsed, so the reader gets all the bytes
    // left.
    const auto Bytes = Buffer_Read_Span(Span_Left());
    BitStream Header;
    Header.Buffer_Bind(Bytes.data(), Bytes.size());
    if (Header.Bits_Read(1))
        Header.Bits_Discard(72); // identification
    Header.Bits_Discard(2);      // copy status, home
    const bool Is_Variable = Header.Bits_Read(1);
    const auto Bit_Rate = Header.Bits_Read(23);
    Header.Bits_Discard(4); // number of program config elements: the first one describes the stream
    if (!Is_Variable)
        Header.Bits_Discard(20); // fullness of the buffer
    const auto Program = Aac_Program_Config::Read(Header);
    // One check covers all the reads above, and it comes before the first field is set, so a
    // header cut short leaves none behind.
    if (Header.Error_Read())
    {
        Span_Data_Short();
        return;
    }

    Parse_Accept();
    Stream_Field_Set(General_Format, u"ADIF");
    if (!Program.Comment.empty())
        Stream_Field_Set(General_Comment, Program.Comment);
    Stream_Create(Stream_Kind::Audio);
    const auto& [Format, Profile, Codec] = Mpeg4_Audio_Names_Of(Program.Object_Type);
    Stream_Field_Set(Audio_Format, Format);
    Stream_Field_Set(Audio_Format_Version, u"Version 2");
    Stream_Field_Set(Audio_Format_Profile, Profile);
    Stream_Field_Set(Audio_Codec, Codec);
    Stream_Field_Set(Audio_BitRate_Mode, Is_Variable ? u"VBR" : u"CBR");
    // For a variable rate the header's number is an upper limit; zero sets no field.
    if (Bit_Rate)
        Stream_Field_Set(Is_Variable ? Field_Ref(Audio_BitRate_Maximum) : Field_Ref(Audio_BitRate), Bit_Rate);
    Stream_Field_Set(Audio_SamplingRate, Aac_Sampling_Rates[Program.Sampling_Index]);
    Stream_Field_Set(Audio_Channel_s_, Program.Channels());
    Stream_Field_Set(Audio_MuxingMode, u"ADIF");
    Parse_Finish();
}
