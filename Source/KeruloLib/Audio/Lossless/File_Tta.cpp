/*
 * Reads the fixed header of a TTA file for Header_Accept, and marks the bit rate as variable
 * before the base concludes with size and ratio.
 */
#include "KeruloLib/Audio/Lossless/File_Tta.h"

void File_Tta::File_Header_Read()
{
    Buffer_Skip_Bytes(6);
    Header Audio = {.Format = u"TTA", .Codec = u"TTA "};
    Audio.Channels = Buffer_Read_Int16LE();
    Audio.Resolution = Buffer_Read_Int16LE();
    Audio.Sampling_Rate = Buffer_Read_Int32LE();
    Audio.Samples = Buffer_Read_Int32LE();
    Buffer_Skip_Bytes(4);
    if (Span_Is_Healthy())
        Header_Accept(Audio);
}

void File_Tta::Audio_Conclude()
{
    Stream_Field_Set(Audio_BitRate_Mode, u"VBR");
    File__Lossless::Audio_Conclude();
}
