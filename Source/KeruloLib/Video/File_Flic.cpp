/*
 * Reads the 128-byte header of a FLIC animation in one pass and reports everything from it,
 * without looking at the frames. A header with an unknown type or an empty size is rejected before
 * any field is set.
 */
#include "KeruloLib/Video/File_Flic.h"

void File_Flic::File_Header_Read()
{
    Buffer_Skip_Bytes(4);
    const auto Type = Buffer_Read_Int16LE();
    const uint64_t Frames = Buffer_Read_Int16LE();
    const auto Width = Buffer_Read_Int16LE();
    const auto Height = Buffer_Read_Int16LE();
    const auto Depth = Buffer_Read_Int16LE();
    Buffer_Skip_Bytes(2);
    const uint64_t Speed = Buffer_Read_Int32LE();
    Buffer_Skip_Bytes(18);
    const auto Aspect_Dx = Buffer_Read_Int16LE();
    const auto Aspect_Dy = Buffer_Read_Int16LE();
    Buffer_Skip_Bytes(86);
    if (!Span_Is_Healthy())
        return;
    const bool Is_Fli = Type == 0xAF11;
    // The types besides 0xAF11 are all handled as FLC.
    if ((!Is_Fli && Type != 0xAF12 && Type != 0xAF30 && Type != 0xAF31 && Type != 0xAF44) || !Width || !Height)
    {
        Parse_Reject();
        return;
    }

    Parse_Accept();
    Stream_Field_Set(General_Format, u"FLIC");
    Stream_Create(Stream_Kind::Video);
    Stream_Field_Set(Video_Format, Is_Fli ? u"FLI" : u"FLC");
    Stream_Field_Set(Video_Codec, Is_Fli ? u"FLI" : u"FLC");
    // Zero would divide by zero below. An FLI speed of 5 gives 14 frames per second, and 100
    // frames last (500000 + 35) / 70 = 7143 ms, where 35 rounds to the nearest.
    if (Speed)
    {
        // In 1/70 s or in milliseconds.
        Stream_Field_Set(Video_FrameRate, (Is_Fli ? 70.0 : 1000.0) / static_cast<double>(Speed));
        Stream_Field_Set(Video_Duration, Is_Fli ? (Frames * Speed * 1000 + 35) / 70 : Frames * Speed);
    }
    Stream_Field_Set(Video_FrameCount, Frames);
    Stream_Field_Set(Video_Width, Width);
    Stream_Field_Set(Video_Height, Height);
    // That of the pixels follows, once the size is known.
    if (!Is_Fli && Aspect_Dx && Aspect_Dy)
        Stream_Field_Set(
            Video_DisplayAspectRatio, double{1} * Width / Height * Aspect_Dy / Aspect_Dx, Field_Write::Replace);
    // Depths divisible by three are taken as a sum of three channels: 24 becomes 8, while 8 and 16
    // stay.
    Stream_Field_Set(Video_Resolution, Depth % 3 ? Depth : Depth / 3, Field_Write::Replace);
    Parse_Finish();
}
