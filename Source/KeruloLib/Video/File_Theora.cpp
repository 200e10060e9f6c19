/*
 * Describes a Theora stream from its identification header, then finishes when the next packet
 * arrives.
 */
#include "KeruloLib/Video/File_Theora.h"

void File_Theora::Span_Data_Read()
{
    if (Is_Accepted())
    {
        Parse_Finish();
        return;
    }

    // The packet type and the six letters "theora".
    Buffer_Skip_Bytes(7);
    const auto Version = Buffer_Read_Int24BE();
    // Tests that the bits of 3.2 are set, whatever the revision: 0x030201 passes. Other versions
    // are accepted too, but with format and codec only.
    const bool Is_Known = (Version & 0x030200) == 0x030200;
    uint32_t Width = 0, Height = 0, Rate = 0, Scale = 0, Pixel_Width = 0, Pixel_Height = 0, Bit_Rate = 0;
    if (Is_Known)
    {
        Buffer_Skip_Bytes(4); // in macroblocks
        Width = Buffer_Read_Int24BE();
        Height = Buffer_Read_Int24BE();
        Buffer_Skip_Bytes(2);
        Rate = Buffer_Read_Int32BE();
        Scale = Buffer_Read_Int32BE();
        Pixel_Width = Buffer_Read_Int24BE();
        Pixel_Height = Buffer_Read_Int24BE();
        Buffer_Skip_Bytes(1);
        Bit_Rate = Buffer_Read_Int24BE();
        Buffer_Skip_Bytes(2);
    }
    // A packet that ends early creates no stream.
    if (!Span_Is_Healthy())
        return;

    Parse_Accept();
    Stream_Create(Stream_Kind::Video);
    Stream_Field_Set(Video_Format, u"Theora");
    Stream_Field_Set(Video_Codec, u"Theora");
    if (!Is_Known)
        return;
    if (Rate && Scale)
        Stream_Field_Set(Video_FrameRate, static_cast<double>(Rate) / Scale);
    Stream_Field_Set(Video_Width, Width);
    Stream_Field_Set(Video_Height, Height);
    if (Height)
    {
        // Pixels count as square if either number is 0. Otherwise 720x480 with pixels of 8:9 gives
        // 0.8889 * 720 / 480 = 1.333.
        const double Pixel = Pixel_Width && Pixel_Height ? static_cast<double>(Pixel_Width) / Pixel_Height : 1;
        Stream_Field_Set(Video_DisplayAspectRatio, Pixel * Width / Height, Field_Write::Replace);
    }
    if (Bit_Rate)
        Stream_Field_Set(Video_BitRate_Nominal, Bit_Rate);
}
