/*
 * Describes raw PCM sound from what the caller says in Codec_Hint, not from the samples.
 * Buffer_Parse branches on the hint: three container names lead to a reader of a short LPCM
 * header, which goes through Lpcm_Stream_Create, and other hints accept the stream without reading
 * a byte. Streams_Populate looks the hint up in Settings_Rows for endianness, sign and the like.
 * Stream_Describe uses the same path with an empty buffer for a container that has just a codec
 * identifier. The hints have to be set before the parser is fed.
 */
#include "KeruloLib/Audio/File_Pcm.h"

#include <algorithm>

namespace
{
// The tables for DVD are indexed by two-bit fields of the header, so four entries cover each
// possible index.
constexpr uint32_t Pcm_Dvd_SamplingRates[] = {48000, 96000, 44100, 32000};
constexpr uint8_t Pcm_Dvd_BitDepths[] = {16, 20, 24, 0};
// Indexed by four bits, so the array has the full 16 entries; those not listed are zero, for codes
// without a rate.
constexpr uint32_t Pcm_Bluray_SamplingRates[16] = {0, 48000, 0, 0, 96000, 192000};
constexpr uint8_t Pcm_Bluray_BitDepths[] = {0, 16, 20, 24};

/// By the number of channels.
constexpr Pcm_Channel_Texts Pcm_Dvd_Channels[] = {
    {},
    {u"Front: C", u"1/0/0.0"},
    {u"Front: L R", u"2/0/0.0"},
    {u"Front: L R, LFE", u"3/0/0.1"},
    {u"Front: L R, Side: L R", u"3/0/0.1"},
    {u"Front: L R, Side: L R, LFE", u"3/1/0.1"},
    {u"Front: L C R, Side: L R, LFE", u"3/2/0.1"},
    {u"Front: L C R, Side: L R, Back: L R", u"3/2/1.1"},
    {u"Front: L C R, Side: L R, Back: L R, LFE", u"3/2/2.1"},
};

/// By the channel assignment.
constexpr struct
{
    uint8_t Count;
    Pcm_Channel_Texts Texts;
} Pcm_Bluray_Channels[16] = {
    {},
    {1, {u"Front: C", u"1/0/0.0"}},
    {},
    {2, {u"Front: L R", u"2/0/0.0"}},
    {3, {u"Front: L C R", u"3/0/0.0"}},
    {3, {u"Front: L R, Side: C", u"2/1/0.0"}},
    {4, {u"Front: L C R, Side: C", u"3/1/0.0"}},
    {4, {u"Front: L R, Side: L R", u"2/2/0.0"}},
    {5, {u"Front: L C R, Side: L R", u"3/2/0.0"}},
    {6, {u"Front: L C R, Side: L R, LFE", u"3/2/0.1"}},
    {7, {u"Front: L C R, Side: L R, Back: L R", u"3/2/2.0"}},
    {8, {u"Front: L C R, Side: L R, Back: L R, LFE", u"3/2/2.1"}},
};

// What a codec identifier implies. An empty view means that the identifier says nothing on the
// point, and Streams_Populate then leaves the fields for it alone.
struct Pcm_Settings
{
    std::u16string_view Codec;
    std::u16string_view Firm;
    std::u16string_view Endianness;
    std::u16string_view Sign;
    std::u16string_view Itu;
    std::u16string_view Resolution;
};

// Searched from the top for an exact match: case, the blank at the end of "raw " and the
// upper-case hexadecimal digits of the WAVE tags without leading zeros all count.
constexpr Pcm_Settings Settings_Rows[] = {
    {u"EVOB", {}, u"Big", u"Signed", {}, {}},
    {u"VOB", {}, u"Big", u"Signed", {}, {}},
    {u"M2TS", {}, u"Big", u"Signed", {}, {}},
    {u"A_PCM/INT/BIG", {}, u"Big", {}, {}, {}},
    {u"A_PCM/INT/LIT", {}, u"Little", {}, {}, {}},
    {u"A_PCM/FLOAT/IEEE", {}, u"Float", {}, {}, {}},
    {u"fl32", {}, u"Float", {}, {}, u"32"},
    {u"fl64", {}, u"Float", {}, {}, u"64"},
    {u"in24", {}, u"Big", u"Signed", {}, u"24"},
    {u"in32", {}, u"Big", u"Signed", {}, u"32"},
    {u"raw ", {}, u"Little", u"Unsigned", {}, {}},
    {u"twos", {}, u"Big", u"Signed", {}, {}},
    {u"sowt", {}, u"Little", u"Signed", {}, {}},
    {u"SWF ADPCM", u"SWF", {}, {}, {}, {}},
    // Format tags of WAVE.
    {u"1", {}, u"Little", u"Signed", {}, {}},
    {u"2", u"Microsoft", {}, {}, {}, {}},
    {u"3", {}, u"Float", {}, {}, {}},
    {u"10", u"OKI", {}, {}, {}, {}},
    {u"11", u"Intel", {}, {}, {}, {}},
    {u"12", u"Mediaspace", {}, {}, {}, {}},
    {u"13", u"Sierra", {}, {}, {}, {}},
    {u"14", u"Antex", {}, {}, {}, {}},
    {u"17", u"Dialogic", {}, {}, {}, {}},
    {u"18", u"Mediavision", {}, {}, {}, {}},
    {u"20", u"Yamaha", {}, {}, {}, {}},
    {u"33", u"Antex", {}, {}, {}, {}},
    {u"36", u"DSP Solution", {}, {}, {}, {}},
    {u"38", u"Natural MicroSystems", {}, {}, {}, {}},
    {u"39", u"Crystal Semiconductor", {}, {}, {}, {}},
    {u"3B", u"Rockwell", {}, {}, {}, {}},
    {u"40", u"Antex Electronics", {}, {}, {}, {}},
    {u"42", u"IBM", {}, {}, {}, {}},
    {u"45", u"Microsoft", {}, {}, u"G.726", {}},
    {u"64", u"Apicom", {}, {}, u"G.726", {}},
    {u"65", u"Apicom", {}, {}, u"G.722", {}},
    {u"85", u"DataFusion Systems", {}, {}, u"G.726", {}},
    {u"8B", u"Infocom", {}, {}, u"G.721", {}},
    {u"97", u"ZyXEL", {}, {}, {}, {}},
    {u"100", u"Rhetorex", {}, {}, {}, {}},
    {u"125", u"Sanyo", {}, {}, {}, {}},
    {u"140", u"Dictaphone", {}, {}, u"G.726", {}},
    {u"170", u"Unisys", {}, {}, {}, {}},
    {u"175", u"SyCom", {}, {}, u"G.726", {}},
    {u"178", u"Knownledge", {}, {}, {}, {}},
    {u"200", u"Creative", {}, {}, {}, {}},
    {u"210", u"Uher", {}, {}, {}, {}},
    {u"285", u"Norcom Voice Systems", {}, {}, {}, {}},
    {u"1001", u"Olivetti", {}, {}, {}, {}},
    {u"1C03", u"Lucent", {}, {}, u"G.723", {}},
    {u"1C0C", u"Lucent", {}, {}, u"G.723", {}},
    {u"4243", {}, {}, {}, u"G.726", {}},
    {u"A105", {}, {}, {}, u"G.726", {}},
    {u"A107", {}, {}, {}, u"G.726", {}},
};
}

void File_Pcm::Stream_Describe(File__Analyze& Container, const Text_String& Codec, size_t Pos)
{
    // The parser lives on the stack, so its result has to be merged into the container's stream
    // before the return.
    File_Pcm Parser;
    Parser.Codec_Hint = Codec;
    Parser.Resolution_Hint = Container.Stream_Field_Get(Pos, Audio_Resolution).UInt8_Parse();
    Container.Subparser_Open(&Parser);
    Container.Subparser_Feed_Buffer(&Parser, nullptr, 0);
    Container.Subparser_Stream_Merge(&Parser, {Stream_Kind::Audio, Pos});
}

void File_Pcm::Buffer_Parse()
{
    if (Codec_Hint == u"VOB" || Codec_Hint == u"EVOB")
        Lpcm_Dvd_Header_Read();
    else if (Codec_Hint == u"M2TS")
        Lpcm_Bluray_Header_Read();
    else
    {
        Parse_Accept();
        Stream_Create(Stream_Kind::Audio);
        Stream_Field_Set(Audio_Format, u"PCM");
        Stream_Field_Set(Audio_Codec, u"PCM");
    }
    // A header that was cut short returned before Parse_Accept, and such a stream isn't finished
    // as if it had been read.
    if (Is_Accepted())
        Parse_Finish();
}

void File_Pcm::Lpcm_Dvd_Header_Read()
{
    Buffer_Skip_Bytes(4); // frame headers, first access unit, emphasis and frame number
    // Two bits of depth, two of sampling rate, one that isn't used here, three of channels less
    // one: 0x51 means 20 bits, 96000 Hz and 2 channels, so 2 * 96000 * 20 = 3840000 bit/s.
    const auto Layout = Buffer_Read_Int8();
    Buffer_Skip_Bytes(1); // dynamic range
    if (!Span_Is_Healthy())
        return;

    const uint32_t Sampling_Rate = Pcm_Dvd_SamplingRates[Layout >> 4 & 3];
    // From 1 to 8, so entry 0 of Pcm_Dvd_Channels isn't reached from here and the index can't pass
    // the end.
    const uint8_t Channels = (Layout & 7) + 1;
    const uint8_t Resolution = Pcm_Dvd_BitDepths[Layout >> 6];
    Lpcm_Stream_Create(u"DVD-Video", Sampling_Rate, Channels, Pcm_Dvd_Channels[Channels]);
    Stream_Field_Set(Audio_Resolution, Resolution);
    Stream_Field_Set(Audio_BitRate, Channels * Sampling_Rate * Resolution);
}

void File_Pcm::Lpcm_Bluray_Header_Read()
{
    Buffer_Skip_Bytes(2); // payload size
    const auto Layout = Buffer_Read_Int8();
    const auto Depth = Buffer_Read_Int8();
    if (!Span_Is_Healthy())
        return;

    const uint32_t Sampling_Rate = Pcm_Bluray_SamplingRates[Layout & 15];
    const auto& [Channels, Channel_Texts] = Pcm_Bluray_Channels[Layout >> 4];
    const uint8_t Resolution = Pcm_Bluray_BitDepths[Depth >> 6];
    // Channels are stored in pairs, so an odd count is padded by one. Three channels of 16 bits at
    // 48000 Hz take 4 * 48000 * 16 = 3072000 bit/s, while the channel field still says 3.
    const uint8_t Channels_Stored = Channels + Channels % 2;
    Lpcm_Stream_Create(u"Blu-ray", Sampling_Rate, Channels, Channel_Texts);
    Stream_Field_Set(Audio_Resolution, Resolution);
    Stream_Field_Set(Audio_BitRate, Channels_Stored * Sampling_Rate * Resolution);
}

// Common to both LPCM headers. Callers check the span first, because this accepts the stream, and
// set resolution and bit rate afterwards, when the stream exists.
void File_Pcm::Lpcm_Stream_Create(
    std::u16string_view Muxing_Mode, uint32_t Sampling_Rate, uint8_t Channels, const Pcm_Channel_Texts& Texts)
{
    Parse_Accept();
    Stream_Create(Stream_Kind::Audio);
    Stream_Field_Set(Audio_Format, u"PCM");
    Stream_Field_Set(Audio_Codec, u"PCM");
    Stream_Field_Set(Audio_MuxingMode, Muxing_Mode);
    Stream_Field_Set(Audio_SamplingRate, Sampling_Rate);
    Stream_Field_Set(Audio_Channel_s_, Channels);
    Stream_Field_Set(Audio_ChannelPositions, Texts.Positions);
    Stream_Field_Set(Audio_ChannelPositions_String2, Texts.Counts);
}

void File_Pcm::Streams_Populate()
{
    Stream_Field_Set(Audio_Codec_String, u"PCM");
    Stream_Field_Set(Audio_Codec_Family, u"PCM");

    const auto Row = std::ranges::find(Settings_Rows, std::u16string_view(Codec_Hint), &Pcm_Settings::Codec);
    if (Row != std::end(Settings_Rows))
    {
        // Writes one property four times: to the general settings and to the property's own field,
        // once for the format and once for the codec.
        const auto Setting_Set = [&](std::u16string_view Value, Field_Ref Format_Field, Field_Ref Codec_Field) {
            if (Value.empty())
                return;
            Stream_Field_Set(Audio_Format_Settings, Value);
            Stream_Field_Set(Format_Field, Value);
            Stream_Field_Set(Audio_Codec_Settings, Value);
            Stream_Field_Set(Codec_Field, Value);
        };
        Setting_Set(Row->Firm, Audio_Format_Settings_Firm, Audio_Codec_Settings_Firm);
        Setting_Set(Row->Endianness, Audio_Format_Settings_Endianness, Audio_Codec_Settings_Endianness);
        // WAVE's samples of up to 8 bits are unsigned, all wider ones are not.
        const bool Is_Narrow_Wave = Codec_Hint == u"1" && Resolution_Hint && Resolution_Hint <= 8;
        // At 8 bits the sign is "Unsigned", at 16 that of the row; a hint of 0 means that the
        // depth isn't known and keeps the row's sign as well.
        Setting_Set(Is_Narrow_Wave ? u"Unsigned" : Row->Sign, Audio_Format_Settings_Sign, Audio_Codec_Settings_Sign);
        Setting_Set(Row->Itu, Audio_Format_Settings_ITU, Audio_Codec_Settings_ITU);
        if (!Row->Resolution.empty())
            Stream_Field_Set(Audio_Resolution, Row->Resolution);
    }
    Stream_Field_Set(Audio_BitRate_Mode, u"CBR");
}
