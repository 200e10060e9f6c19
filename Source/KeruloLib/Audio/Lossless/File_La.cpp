/*
 * Reads an LA header at fixed offsets and turns the total of all channels into samples per
 * channel: 88200 for two become 44100.
 */
#include "KeruloLib/Audio/Lossless/File_La.h"

void File_La::File_Header_Read()
{
    Buffer_Skip_Bytes(26);
    Header Audio = {.Format = u"LA", .Codec = u"LA"};
    Audio.Channels = Buffer_Read_Int16LE();
    Audio.Sampling_Rate = Buffer_Read_Int32LE();
    Buffer_Skip_Bytes(6);
    Audio.Resolution = Buffer_Read_Int16LE();
    const auto Samples = Buffer_Read_Int32LE(); // of all channels together
    // Without channels the 0 makes Header_Accept refuse the file.
    Audio.Samples = Audio.Channels ? Samples / Audio.Channels : 0;
    Buffer_Skip_Bytes(5);
    if (Span_Is_Healthy())
        Header_Accept(Audio);
}
