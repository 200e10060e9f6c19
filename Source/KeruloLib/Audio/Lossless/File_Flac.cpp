/*
 * Walks the metadata blocks of a FLAC stream as elements: four bytes give type and length, and the
 * table picks the reader. The stream description accepts the file and creates the audio stream,
 * while comments and picture add tags. Reading ends behind the block marked as last, or sooner
 * when the rest of the header isn't wanted.
 */
#include "KeruloLib/Audio/Lossless/File_Flac.h"

#include "KeruloLib/Tag/File_VorbisCom.h"
#include "KeruloLib/Tag/Picture_Role.h"

namespace
{
constexpr size_t Ogg_Mapping_Size = 9;
constexpr std::string_view Signature = "fLaC";
}

const Element_Table<File_Flac> File_Flac::Blocks = {
    {0, &File_Flac::Streaminfo_Read},
    {4, &File_Flac::Vorbis_Comment_Read},
    {6, &File_Flac::Picture_Read},
};

File_Flac::File_Flac()
{
    Whole_Element_Wanted = false; // padding and seek tables are passed over
    Pending_Limit = 4 * 1024 * 1024;
}

bool File_Flac::File_Header_Probe()
{
    // In the Ogg mapping the signature stands 9 bytes in, so File_Header_Read skips 13 bytes
    // instead of 4.
    return Ogg_Mapping_Prefix ? File__Analyze::Signature_Probe({Signature}, Ogg_Mapping_Size)
                              : Signature_Probe({Signature});
}

void File_Flac::File_Header_Read()
{
    Buffer_Skip_Bytes((Ogg_Mapping_Prefix ? Ogg_Mapping_Size : 0) + Signature.size());
}

void File_Flac::Span_Header_Read()
{
    const auto Flag_And_Type = Buffer_Read_Int8();
    const auto Size = Buffer_Read_Int24BE();
    // The top bit marks the last block and the other seven are the type: 0x84 is a last block of
    // type 4.
    Last_Block_Seen = (Flag_And_Type & 0x80) != 0;
    Span_Code_Set(Flag_And_Type & 0x7F);
    Span_Length_Set(uint64_t{4} + Size);
}

void File_Flac::Span_Data_Read()
{
    Blocks.Read(*this);
    // A block that still waits for bytes must not end the parsing, even when it is the last.
    if (Span_Is_Waiting() || (!Last_Block_Seen && Header_Is_Wanted()))
        return;
    Header_Bytes = Span_End_At(Span_Level_Read()) - Tag_Bytes_Start;
    Parse_Finish();
}

void File_Flac::Streaminfo_Read()
{
    // A second description would otherwise create another audio stream.
    if (!Stream_Field_Get(0, Audio_Format).empty())
        return; // there is one
    Buffer_Skip_Bytes(4);
    const auto Frame_Size_Least = Buffer_Read_Int24BE();
    const auto Frame_Size_Most = Buffer_Read_Int24BE();
    // From the top: 20 bits of sampling rate, 3 of channels less one, 5 of resolution less one, 36
    // of samples. A channel field of 1 means two channels, a resolution field of 15 means 16 bits.
    const auto Layout = Buffer_Read_Int64BE();
    Buffer_Skip_Bytes(16);
    const auto Sampling_Rate = static_cast<uint32_t>(Layout >> 44);
    if (!Span_Is_Healthy() || !Sampling_Rate)
        return;

    Parse_Accept();
    Stream_Create(Stream_Kind::Audio);
    Stream_Field_Set(Audio_Format, u"FLAC");
    Stream_Field_Set(Audio_Codec, u"FLAC");
    // Equal sizes count as constant only when they aren't 0, which stands for unknown.
    Stream_Field_Set(Audio_BitRate_Mode, Frame_Size_Most && Frame_Size_Least == Frame_Size_Most ? u"CBR" : u"VBR");
    Stream_Field_Set(Audio_SamplingRate, Sampling_Rate);
    Stream_Field_Set(Audio_Channel_s_, (Layout >> 41 & 0x7) + 1);
    Stream_Field_Set(Audio_Resolution, (Layout >> 36 & 0x1F) + 1);
    // An encoder that couldn't go back leaves the total at 0.
    if (const uint64_t Samples = Layout & 0xF'FFFF'FFFF; Samples && !Is_Subparser)
        Stream_Field_Set(Audio_Duration, Samples * 1000 / Sampling_Rate);
}

void File_Flac::Vorbis_Comment_Read()
{
    if (!Tag_Is_Wanted())
        return;
    File_VorbisCom Comments;
    Comments.Kind_Track = Stream_Kind::Audio;
    Comments.Kind_Tags = Stream_Kind::General;
    Comments.Kind_Counts = Stream_Kind::General;
    Subparser_Open(&Comments, Input_Size);
    Subparser_Feed_Rest(&Comments);
    // The comments are finished before their streams are merged into this parser's.
    Comments.Parse_Finish();
    for (const auto Kind : {Stream_Kind::General, Stream_Kind::Audio, Stream_Kind::Menu})
        Subparser_Stream_Merge(&Comments, {Kind, 0}, 0, Field_Write::Append);
}

void File_Flac::Picture_Read()
{
    if (!Tag_Is_Wanted())
        return;
    const auto Role = static_cast<uint8_t>(Buffer_Read_Int32BE());
    const auto Mime = Buffer_Read_Text_Local(Buffer_Read_Int32BE());
    const auto Description = Buffer_Read_Text_Utf8(Buffer_Read_Int32BE());
    Buffer_Skip_Bytes(16);
    const auto Picture = Buffer_Read_Span(Buffer_Read_Int32BE());
    // One check covers the reads above, so a picture that was cut leaves no field behind.
    if (!Span_Is_Healthy())
        return;
    Stream_Field_Set(0, General_Cover, u"Yes");
    Stream_Field_Set(0, General_Cover_Description, Description);
    Stream_Field_Set(0, General_Cover_Type, Picture_Role_Text(Role));
    Stream_Field_Set(0, General_Cover_Mime, Mime);
    Cover_Data_Set(*this, Picture);
}
