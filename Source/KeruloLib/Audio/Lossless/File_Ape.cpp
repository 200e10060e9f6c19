/*
 * Reads both layouts of the Monkey's Audio header, works out the number of samples from frames and
 * blocks, and has Header_Accept judge the result. Audio_Conclude then adds a bit rate made from
 * the size of the audio and the duration kept by the base.
 */
#include "KeruloLib/Audio/Lossless/File_Ape.h"

namespace
{
std::u16string_view Level_Text(uint16_t Level)
{
    constexpr std::u16string_view Levels[] = {u"Fast", u"Normal", u"High", u"Extra-high", u"Insane"};
    // Only whole thousands from 1000 to 5000 have a name: 3000 gives "High", 3500 gives nothing.
    return Level % 1000 == 0 && Level >= 1000 && Level <= 5000 ? Levels[Level / 1000 - 1] : u"";
}

/// Versions before 3.98 don't store the blocks of a frame.
uint32_t Blocks_Per_Frame(uint16_t Version, uint16_t Level)
{
    if (Version >= 3950)
        return 73728 * 4;
    return Version >= 3900 || (Version >= 3800 && Level == 4000) ? 73728 : 9216;
}
}

void File_Ape::File_Header_Read()
{
    Buffer_Skip_Bytes(4);
    const auto Version = Buffer_Read_Int16LE();
    const bool Is_New = Version >= 3980;
    if (Is_New)
        Buffer_Skip_Bytes(46); // sizes of what follows, and the MD5 signature

    const auto Level = Buffer_Read_Int16LE();
    const auto Flags = Buffer_Read_Int16LE();
    Header Audio = {.Format = u"Monkey's Audio", .Codec = u"APE"};
    Audio.Encoder_Settings = Level_Text(Level);
    // With 0 a sound isn't refused for being short, only for having no samples at all.
    Audio.Duration_Minimum = 0;
    uint32_t Frames = 0;
    uint32_t Frame_Blocks = 0;
    uint32_t Last_Blocks = 0;
    if (Is_New)
    {
        Frame_Blocks = Buffer_Read_Int32LE();
        Last_Blocks = Buffer_Read_Int32LE();
        Frames = Buffer_Read_Int32LE();
        Audio.Resolution = Buffer_Read_Int16LE();
        Audio.Channels = Buffer_Read_Int16LE();
        Audio.Sampling_Rate = Buffer_Read_Int32LE();
    }
    else
    {
        Audio.Resolution = Flags & 1 ? 8 : Flags & 8 ? 24 : 16;
        Audio.Channels = Buffer_Read_Int16LE();
        Audio.Sampling_Rate = Buffer_Read_Int32LE();
        Buffer_Skip_Bytes(8);
        Frames = Buffer_Read_Int32LE();
        Last_Blocks = Buffer_Read_Int32LE();
        Frame_Blocks = Blocks_Per_Frame(Version, Level);
    }
    if (!Span_Is_Healthy())
        return;

    // The last frame has its own block count: 3 frames of 73728 with 1000 in the last make 148456.
    Audio.Samples = (Frames - 1) * Frame_Blocks + Last_Blocks; // counted in 32 bits, like the encoder does
    Header_Accept(Audio);
}

void File_Ape::Audio_Conclude()
{
    // Bytes times 8000 over milliseconds are bits per second: 1000000 bytes in 10000 ms give
    // 800000.
    Stream_Field_Set(Audio_BitRate, Duration_Ms ? Audio_Size() * 8000 / Duration_Ms : 0);
    File__Lossless::Audio_Conclude();
}
