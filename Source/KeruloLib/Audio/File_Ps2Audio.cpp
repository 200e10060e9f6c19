/*
 * Walks the blocks of a buffer by their four-byte codes: a header block gives the format and the
 * bit rate, which is kept for the body block, where it turns a size into a duration. The header
 * has to come first, and the body ends the parse.
 */
#include "KeruloLib/Audio/File_Ps2Audio.h"

void File_Ps2Audio::Buffer_Parse()
{
    constexpr uint32_t Code_Header = 0x53536864; // "SShd"
    constexpr uint32_t Code_Body = 0x53536264;   // "SSbd"
    while (Span_Left() && Span_Is_Healthy() && !Is_Finished())
    {
        const auto Code = Buffer_Read_Int32BE();
        if (!Span_Is_Healthy())
            return;
        if (Code == Code_Header)
            Header_Read();
        else if (Code == Code_Body)
            Body_Read();
        else
            Parse_Reject();
    }
}

void File_Ps2Audio::Header_Read()
{
    constexpr uint32_t Header_Size = 24;
    if (Buffer_Read_Int32LE() != Header_Size && Span_Is_Healthy())
        Span_Mark_Broken();
    const auto Codec = Buffer_Read_Int32LE();
    const auto Sampling_Rate = Buffer_Read_Int32LE();
    const auto Channels = Buffer_Read_Int32LE();
    Buffer_Skip_Bytes(12);
    // A repeated header is read to get past it, but doesn't create a second stream.
    if (!Span_Is_Healthy() || Is_Accepted())
        return;

    Parse_Accept();
    BitRate = uint64_t{Channels} * Sampling_Rate * 16;
    Stream_Create(Stream_Kind::Audio);
    if (Codec == 1 || Codec == 16)
    {
        const auto* const Name = Codec == 1 ? u"PCM" : u"ADPCM";
        Stream_Field_Set(Audio_Format, Name);
        Stream_Field_Set(Audio_Codec, Name);
    }
    Stream_Field_Set(Audio_MuxingMode, u"PS2");
    Stream_Field_Set(Audio_SamplingRate, Sampling_Rate);
    Stream_Field_Set(Audio_Channel_s_, Channels);
    Stream_Field_Set(Audio_BitRate, BitRate);
}

void File_Ps2Audio::Body_Read()
{
    if (!Is_Accepted())
    {
        Span_Mark_Broken();
        return;
    }
    const auto Size = Buffer_Read_Int32LE();
    if (!Span_Is_Healthy())
        return;
    Buffer_Skip_Rest();
    Stream_Field_Set(Audio_StreamSize, Size);
    // In milliseconds: 192000 bytes at 1536000 bit/s give 192000 * 8000 / 1536000 = 1000. A header
    // with zero channels or a zero rate leaves BitRate at 0, which can't be divided by.
    if (BitRate)
        Stream_Field_Set(Audio_Duration, uint64_t{Size} * 8000 / BitRate);
    Parse_Finish();
}
