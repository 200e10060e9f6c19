/*
 * Builds AAC headers bit by bit, feeds them to the parsers for the bare configuration, ADTS, ADIF
 * and AAC described by a container, and compares the reports with the expected lines. Bits packs
 * the fields, Adts_Frame and Repeat make streams, and the report comes back as text for
 * Lines_Expect. An empty report means that nothing was recognised. Most tests walk a table of
 * inputs and the lines they must give.
 */
#include "KeruloLib/Audio/Aac/File_Aac.h"
#include "KeruloLib/Audio/Aac/File_Adif.h"
#include "KeruloLib/Audio/Aac/File_Adts.h"
#include "KeruloLib/Audio/Aac/File_Mpeg4_AudioSpecificConfig.h"
#include "KeruloLib/Framework/Feed_Help.h"

using namespace std::string_literals;

namespace
{
/// Values and their sizes in bits, filled up to whole bytes.
std::string Bits(std::initializer_list<std::pair<uint32_t, int>> Fields)
{
    std::string Bytes;
    int Count = 0;
    for (const auto& [Value, Size] : Fields)
        for (int Bit = Size; Bit-- > 0; Count++)
        {
            if (Count % 8 == 0)
                Bytes += '\0';
            // The highest bit goes first and Count runs on across the fields, so a value may
            // straddle bytes: {2, 5}, {4, 4}, {2, 4}, {0, 3} gives 00010010 00010000, the
            // "\x12\x10" used below. A size may be at most 32, the width of a value.
            Bytes.back() = static_cast<char>(Bytes.back() | (Value >> Bit & 1) << (7 - Count % 8));
        }
    return Bytes;
}

std::string Adts_Frame(uint32_t Sampling_Index, uint32_t Channels, uint32_t Fullness, size_t Size = 100)
{
    // The fields make 56 bits, the 7 bytes of an ADTS header without a checksum. The length
    // includes the header and has 13 bits, so Size must lie between 7 and 8191. A Fullness of
    // 0x7FF marks a variable bit rate.
    std::string Bytes = Bits({{0xFFF1, 16}, {1, 2}, {Sampling_Index, 4}, {0, 1}, {Channels, 3}, {0, 4},
        {static_cast<uint32_t>(Size), 13}, {Fullness, 11}, {0, 2}});
    Bytes.resize(Size, '\x55');
    return Bytes;
}

std::string Repeat(size_t Count, const std::string& One)
{
    std::string Bytes;
    while (Count--)
        Bytes += One;
    return Bytes;
}

}

TEST(File_Mpeg4_AudioSpecificConfig, Configurations)
{
    const std::string Riff_Header = "RIFF" + Bytes_LE(36, 4) + "WAVEfmt " + Bytes_LE(16, 4) + Bytes_LE(1, 2) +
                                    Bytes_LE(2, 2) + Bytes_LE(96000, 4) + Bytes_LE(384000, 4) + Bytes_LE(4, 2) +
                                    Bytes_LE(16, 2);
    const struct
    {
        std::string Bytes;
        // Whether SBR and PS are presumed where the configuration is silent about them. If so,
        // "\x13\x10" with its 24000 Hz is reported as 48000, and the mono "\x12\x08" as two
        // channels; if not, the latter stays mono.
        bool Extensions_Assumed;
        std::initializer_list<const char*> Lines;
    } Cases[] = {
        {"\x12\x10"s, true,
            {"Audio 0 Format=AAC", "Audio 0 Format_Version=Version 4", "Audio 0 Format_Profile=LC",
                "Audio 0 Format_Settings_SBR=No", "Audio 0 Codec=A_AAC/MPEG4/LC", "Audio 0 SamplingRate=44100",
                "Audio 0 Channel(s)=2", "Audio 0 ChannelPositions=Front: L R",
                "Audio 0 ChannelPositions/String2=2/0/0"}},
        {"\x13\x10"s, true,
            {"Audio 0 SamplingRate=48000", "Audio 0 Format_Settings=SBR", "Audio 0 Format_Settings_SBR=Yes",
                "Audio 0 Format_Settings_PS=No", "Audio 0 Codec=A_AAC/MPEG4/LC/SBR"}},
        {"\x12\x08"s, true,
            {"Audio 0 Channel(s)=2", "Audio 0 Format_Settings=PS", "Audio 0 Codec=A_AAC/MPEG4/LC/PS",
                "Audio 0 ChannelPositions/String2=1/0/0"}},
        {"\x12\x08"s, false, {"Audio 0 Channel(s)=1", "Audio 0 Codec=A_AAC/MPEG4/LC"}},
        {Bits({{2, 5}, {3, 4}, {11, 4}, {0, 3}}), true,
            {"Audio 0 Channel(s)=7", "Audio 0 ChannelPositions=Front: L C R, Side: L R, Back: C, LFE"}},
        // Encoders end with a short extension.
        {"\x12\x10\x56\xE5\0"s, true, {"Audio 0 SamplingRate=44100", "Audio 0 Format_Settings_SBR=No"}},
        {Bits({{5, 5}, {7, 4}, {2, 4}, {4, 4}, {2, 5}, {0, 3}}), true,
            {"Audio 0 Format_Profile=LC", "Audio 0 SamplingRate=44100", "Audio 0 Codec=A_AAC/MPEG4/LC/SBR"}},
        {Bits({{2, 5}, {4, 4}, {0, 4}, {0, 3}, {0, 4}, {1, 2}, {4, 4}, {1, 4}, {0, 4}, {1, 4}, {1, 2}, {0, 7}, {0, 3},
             {0x10, 5}, {0x10, 5}, {0, 4}}) +
                "\0"s,
            true,
            {"Audio 0 Channel(s)=5", "Audio 0 ChannelPositions=Front: L R, Back: L R, LFE",
                "Audio 0 ChannelPositions/String2=2/0/2.1", "Audio 0 Codec=A_AAC/MPEG4/LC"}},
        {Bits({{31, 5}, {4, 6}}) + "ALS" + Riff_Header, true,
            {"Audio 0 Format=ALS", "Audio 0 Codec=ALS", "Audio 0 SamplingRate=96000", "Audio 0 Channel(s)=2"}},
    };
    for (const auto& [Bytes, Extensions_Assumed, Lines] : Cases)
    {
        File_Mpeg4_AudioSpecificConfig Parser;
        Parser.Extensions_Assumed = Extensions_Assumed;
        Lines_Expect(Feed(Parser, Bytes), Lines);
    }
    File_Mpeg4_AudioSpecificConfig Parser;
    // One byte holds the 5 bits of the object type but only 3 of the 4 for the sampling rate, so
    // nothing is reported.
    EXPECT_EQ(Feed(Parser, "\x12"), "");
}

/// Each ALS configuration holds the header of a WAVE whose codec configuration is another one.
TEST(File_Mpeg4_AudioSpecificConfig, Nested_Without_End)
{
    std::string Bytes;
    // Each round puts 40 bytes in front of the levels made so far, 40000 in the end. The declared
    // sizes are far larger, so they cannot end the descent; the parser has to come through it and
    // still report the outermost format.
    for (int Level = 0; Level < 1000; Level++)
        Bytes = Bits({{31, 5}, {4, 6}}) + "RIFF" + Bytes_LE(0xFFFFFF, 4) + "WAVEfmt " + Bytes_LE(0xFFFFF0, 4) +
                Bytes_LE(0xFF, 2) + Bytes_LE(2, 2) + Bytes_LE(48000, 4) + Bytes_LE(48000, 4) + Bytes_LE(4, 2) +
                Bytes_LE(16, 2) + Bytes_LE(999, 2) + Bytes;
    File_Mpeg4_AudioSpecificConfig Parser;
    Lines_Expect(Feed(Parser, Bytes), {"Audio 0 Format=ALS"});
}

TEST(File_Adts, Files)
{
    // A frame has 1024 samples, here at 44100 Hz in 100 bytes: 100 * 8 * 44100 / 1024 gives 34453
    // bit/s, and 500 frames last 11610 ms.
    const auto Stereo = Adts_Frame(4, 2, 0);
    const struct
    {
        std::string Bytes;
        std::initializer_list<const char*> Lines;
    } Cases[] = {
        {Repeat(500, Stereo), {"General 0 Format=ADTS", "Audio 0 Format=AAC", "Audio 0 Format_Version=Version 4",
                                  "Audio 0 Format_Profile=LC", "Audio 0 Codec=A_AAC/MPEG4/LC",
                                  "Audio 0 SamplingRate=44100", "Audio 0 MuxingMode=ADTS", "Audio 0 BitRate_Mode=CBR",
                                  "Audio 0 BitRate=34453", "Audio 0 Duration=11610"}},
        {Repeat(10, Adts_Frame(8, 1, 0x7FF)),
            {"Audio 0 SamplingRate=32000", "Audio 0 Channel(s)=2", "Audio 0 Format_Settings=SBR / PS",
                "Audio 0 Codec=A_AAC/MPEG4/LC/SBR/PS", "Audio 0 BitRate_Mode=VBR"}},
        // Not a whole number of frames in a second, and not the same size.
        {Repeat(250, Adts_Frame(11, 2, 0x7FF, 80) + Adts_Frame(11, 2, 0x7FF, 120)),
            {"Audio 0 BitRate_Mode=VBR", "Audio 0 BitRate=6250", "Audio 0 Duration=64000"}},
        {Repeat(10, Stereo) + "TAGSong" + std::string(121, '\0'), {"General 0 Title=Song", "Audio 0 Format=AAC"}},
    };
    for (const auto& [Bytes, Lines] : Cases)
        Lines_Expect(Feed_Every_Way<File_Adts>(Bytes), Lines);
    // One good frame behind 304 bytes of something else is not enough to be taken for ADTS.
    EXPECT_EQ(Feed_Every_Way<File_Adts>("TZif" + std::string(300, '\0') + Stereo), "");
}

TEST(File_Adts, Reads_All_Frames)
{
    // The first 500 frames have 20 bytes, the others 180. Only the average over the whole file,
    // 100 bytes, gives 100 * 8 * 8000 / 1024 = 6250; the first half alone would give 1250.
    const auto File = Repeat(500, Adts_Frame(11, 2, 0x7FF, 20)) + Repeat(500, Adts_Frame(11, 2, 0x7FF, 180));
    // Neither a frame cut off after 50 bytes nor the 128-byte tag behind it may change the
    // figures.
    for (const auto& End : {""s, Adts_Frame(11, 2, 0x7FF).substr(0, 50) + "TAGSong" + std::string(121, '\0')})
    {
        File_Adts Parser;
        Lines_Expect(Feed(Parser, File + End, {.Piece = 4096, .Reads_All = true}),
            {"Audio 0 BitRate=6250", "Audio 0 Duration=128000"});
    }
}

TEST(File_Adif, Described_By_Its_Header)
{
    // Two front elements, a single channel and a pair, and one LFE make the 4 channels. The fields
    // fill 14 bytes; the comment follows with its length in front.
    const auto Header = Bits({{0x41444946, 32}, {0, 3}, {1, 1}, {128000, 23}, {2, 4}, {0, 4}, {1, 2}, {4, 4}, {2, 4},
                            {0, 4}, {0, 4}, {1, 2}, {0, 7}, {0, 3}, {0, 5}, {0x10, 5}, {0, 4}}) +
                        "\4Song"s;
    Lines_Expect(Feed_Every_Way<File_Adif>(Header + std::string(5000, '\x55')),
        {"General 0 Format=ADIF", "General 0 Comment=Song", "Audio 0 Format_Profile=LC", "Audio 0 SamplingRate=44100",
            "Audio 0 BitRate_Mode=VBR", "Audio 0 BitRate_Maximum=128000", "Audio 0 Channel(s)=4"});
    // 15 bytes end just after the comment's length, so the header is incomplete and nothing may be
    // reported.
    EXPECT_EQ(Feed_Every_Way<File_Adif>(Header.substr(0, 15)), "");
}

TEST(File_Aac, Described_By_Its_Container)
{
    const struct
    {
        const char16_t* Codec;
        std::initializer_list<const char*> Lines;
    } Cases[] = {
        {u"", {"Audio 0 Format=AAC", "Audio 0 Codec=AAC"}},
        {u"A_AAC/MPEG4/LC/SBR/PS",
            {"Audio 0 Format_Version=Version 4", "Audio 0 Format_Settings=SBR / PS", "Audio 0 Format_Settings_PS=Yes"}},
        {u"racp", {"Audio 0 Format_Profile=LC", "Audio 0 Format_Settings_SBR=Yes", "Audio 0 Format_Settings_PS=No"}},
        {u"A_AAC/other", {"Audio 0 Codec=A_AAC/other"}},
    };
    for (const auto& [Codec, Lines] : Cases)
    {
        File_Aac Parser;
        // No bytes are fed, so the report rests on this hint; one that is not known is passed on
        // as the codec.
        Parser.Codec_Hint = Codec;
        Lines_Expect(Feed(Parser, ""), Lines);
    }
}
