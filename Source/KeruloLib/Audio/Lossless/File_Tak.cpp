/*
 * Walks the metadata blocks of a TAK file, each with a type byte and a 24-bit length, and picks a
 * reader by the type. The stream information accepts the file and fills the audio stream, the
 * encoder block adds version and settings, and the end block closes the header and finishes.
 */
#include "KeruloLib/Audio/Lossless/File_Tak.h"

const Element_Table<File_Tak> File_Tak::Blocks = {
    {0, &File_Tak::End_Read},
    {1, &File_Tak::Stream_Information_Read},
    {4, &File_Tak::Encoder_Read},
};

void File_Tak::Span_Header_Read()
{
    Span_Code_Set(Buffer_Read_Int8());
    // The stored length leaves out the four bytes of the block header.
    Span_Length_Set(uint64_t{4} + Buffer_Read_Int24LE());
}

/// Audio frames follow up to the end of the file.
void File_Tak::End_Read()
{
    Header_Bytes = Span_End_At(Span_Level_Read()) - Tag_Bytes_Start;
    Parse_Finish();
}

void File_Tak::Stream_Information_Read()
{
    constexpr uint8_t Resolutions[] = {8, 16, 24, 0};

    Buffer_Skip_Bytes(1);
    // The total has 34 bits: the lowest two are the top of this byte, the others the next four
    // bytes. A byte of 0xC0 and then 1 give 7.
    const uint64_t Samples_Low = Buffer_Read_Int8() >> 6;
    const uint64_t Samples = uint64_t{Buffer_Read_Int32LE()} << 2 | Samples_Low;
    const auto Rate_Field = Buffer_Read_Int24LE();
    const auto Layout = Buffer_Read_Int8();
    Buffer_Skip_Bytes(3);
    if (!Span_Is_Healthy() || !Rate_Field)
        return;

    // The low four bits aren't part of the rate: 609600 / 16 + 6000 is 44100.
    const uint32_t Sampling_Rate = Rate_Field / 16 + 6000;
    Parse_Accept();
    if (!Stream_Count_Query(Stream_Kind::Audio))
        Stream_Create(Stream_Kind::Audio);
    Stream_Field_Set(Audio_Format, u"TAK");
    Stream_Field_Set(Audio_Codec, u"TAK");
    Stream_Field_Set(Audio_SamplingRate, Sampling_Rate);
    Stream_Field_Set(Audio_Channel_s_, 1 + (Layout >> 3 & 1));
    // The last entry is 0, so that index leaves the resolution unset.
    if (const auto Resolution = Resolutions[Layout >> 1 & 3])
        Stream_Field_Set(Audio_Resolution, Resolution);
    Stream_Field_Set(Audio_Duration, Samples * 1000 / Sampling_Rate);
}

void File_Tak::Encoder_Read()
{
    const auto Version = Buffer_Read_Int24LE();
    const auto Preset = Buffer_Read_Int8();
    if (!Span_Is_Healthy())
        return;

    // One byte for each part, the highest first: 0x020300 becomes "2.3.0".
    auto Version_Text = Text_String::Number_Make(Version >> 16);
    for (const int Shift : {8, 0})
    {
        Version_Text += u'.';
        Version_Text += Text_String::Number_Make(Version >> Shift & 0xFF);
    }
    // The low half is the preset, the high half its variant: 0x12 gives "-p2e", 0x24 "-p4m" and
    // 0x35 "-p5-3".
    auto Settings_Text = u"-p" + Text_String::Number_Make(Preset & 0xF);
    switch (const int Extension = Preset >> 4)
    {
    case 0:
        break;
    case 1:
        Settings_Text += u'e';
        break;
    case 2:
        Settings_Text += u'm';
        break;
    default:
        Settings_Text += u'-' + Text_String::Number_Make(Extension, 16);
    }
    Stream_Field_Set(Audio_Encoded_Library, u"TAK");
    Stream_Field_Set(Audio_Encoded_Library_Name, u"TAK");
    Stream_Field_Set(Audio_Encoded_Library_Version, Version_Text);
    Stream_Field_Set(Audio_Encoded_Library_Settings, Settings_Text);
}
