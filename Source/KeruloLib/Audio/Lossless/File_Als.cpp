/*
 * Reads the fixed header of an ALS file, where channels and bytes per sample are stored less one,
 * for Header_Accept.
 */
#include "KeruloLib/Audio/Lossless/File_Als.h"

void File_Als::File_Header_Read()
{
    Buffer_Skip_Bytes(4);
    Header Audio = {.Format = u"ALS", .Codec = u"ALS"};
    Audio.Sampling_Rate = Buffer_Read_Int32BE();
    Audio.Samples = Buffer_Read_Int32BE();
    Audio.Channels = Buffer_Read_Int16BE() + 1U;
    Audio.Resolution = ((Buffer_Read_Int8() >> 2 & 7) + 1U) * 8;
    if (Span_Is_Healthy())
        Header_Accept(Audio);
}
