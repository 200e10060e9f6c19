/*
 * Takes the packets in order: Header_Done sends the first to Header_Read, which accepts and
 * describes the stream, and later ones to Comments_Read, which adds the texts and ends the parse.
 */
#include "KeruloLib/Audio/File_Speex.h"

void File_Speex::Span_Data_Read()
{
    if (Header_Done)
        Comments_Read();
    else
        Header_Read();
    Header_Done = true;
}

void File_Speex::Header_Read()
{
    Buffer_Skip_Bytes(8);
    const auto Version = Buffer_Read_Text_Local(20);
    const auto Version_Id = Buffer_Read_Int32LE();
    Buffer_Skip_Bytes(4);
    const auto Sampling_Rate = Buffer_Read_Int32LE();
    Buffer_Skip_Bytes(8);
    const auto Channels = Buffer_Read_Int32LE();
    const auto Bit_Rate = Buffer_Read_Int32LE();
    Buffer_Skip_Bytes(4);
    const auto Is_Variable = Buffer_Read_Int32LE() != 0;
    Buffer_Skip_Bytes(16);
    if (!Span_Is_Healthy() || Version_Id != 1)
        return;

    Parse_Accept();
    Stream_Create(Stream_Kind::Audio);
    Stream_Field_Set(Audio_Format, u"Speex");
    Stream_Field_Set(Audio_Codec, u"Speex");
    if (!Version.empty())
        Stream_Field_Set(Audio_Encoded_Library, Version);
    Stream_Field_Set(Audio_SamplingRate, Sampling_Rate);
    Stream_Field_Set(Audio_Channel_s_, Channels);
    // All bits set is -1 as a signed number, by which Speex says that the bit rate isn't known.
    if (Bit_Rate != UINT32_MAX)
        Stream_Field_Set(Audio_BitRate, Bit_Rate);
    Stream_Field_Set(Audio_BitRate_Mode, Is_Variable ? u"VBR" : u"CBR");
}

/// The encoder's name, a count, and so many comments; each text after its length.
void File_Speex::Comments_Read()
{
    const auto Text_Read = [&] {
        const auto Text = Buffer_Read_Text_Utf8(Buffer_Read_Int32LE());
        if (!Text.empty() && Tag_Is_Wanted())
            Stream_Field_Set_Named({Stream_Kind::Audio, 0}, u"Comment", Text);
    };
    Text_Read();
    // The count comes from the stream and may be up to 4294967295, so the loop also ends when the
    // span runs out. An empty text uses up its turn without setting a field.
    for (auto Comments = Buffer_Read_Int32LE(); Comments && Span_Is_Healthy(); Comments--)
        Text_Read();
    Parse_Finish();
}
