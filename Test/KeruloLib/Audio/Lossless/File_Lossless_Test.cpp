#include "KeruloLib/Audio/Lossless/File_Als.h"
#include "KeruloLib/Audio/Lossless/File_Ape.h"
#include "KeruloLib/Audio/Lossless/File_La.h"
#include "KeruloLib/Audio/Lossless/File_Tak.h"
#include "KeruloLib/Audio/Lossless/File_Tta.h"

#include "KeruloLib/Framework/Feed_Help.h"

using namespace std::string_literals;

namespace
{
/// An ID3v1 tag: 128 bytes.
const auto Id3v1 = "TAG"s + "Song" + std::string(121, '\0');

struct Ape_Header
{
    uint16_t Version = 3990;
    uint16_t Level = 2000;
    uint16_t Flags = 0;
    uint32_t Frames = 2;
    uint32_t Last_Blocks = 29400;

    std::string Bytes() const
    {
        const auto Start = "MAC " + Bytes_LE(Version, 2);
        const auto Level_And_Flags = Bytes_LE(Level, 2) + Bytes_LE(Flags, 2);
        const auto Channels_And_Rate = Bytes_LE(2, 2) + Bytes_LE(44100, 4);
        if (Version >= 3980)
            return Start + std::string(46, '\1') + Level_And_Flags + Bytes_LE(73728, 4) + Bytes_LE(Last_Blocks, 4) +
                   Bytes_LE(Frames, 4) + Bytes_LE(16, 2) + Channels_And_Rate;
        return Start + Level_And_Flags + Channels_And_Rate + Bytes_LE(44, 4) + Bytes_LE(0, 4) + Bytes_LE(Frames, 4) +
               Bytes_LE(Last_Blocks, 4);
    }
};

std::string True_Audio(uint32_t Samples, uint32_t Rate = 8000)
{
    return "TTA1" + Bytes_LE(1, 2) + Bytes_LE(2, 2) + Bytes_LE(16, 2) + Bytes_LE(Rate, 4) + Bytes_LE(Samples, 4) +
           "csum";
}
}

TEST(File_Ape, Describes_The_Audio)
{
    // 103128 samples of 4 bytes
    const auto File = Ape_Header().Bytes() + std::string(100'000 - 76, 'a');
    for (const auto& Input : {File, File + Id3v1})
        Lines_Expect(Feed_Every_Way<File_Ape>(Input),
            {"Audio 0 Format=Monkey's Audio", "Audio 0 Encoded_Library_Settings=Normal", "Audio 0 Resolution=16",
                "Audio 0 Channel(s)=2", "Audio 0 SamplingRate=44100", "Audio 0 Duration=2338",
                "Audio 0 StreamSize=100000", "Audio 0 BitRate=342172", "Audio 0 CompressionRatio=4.125"});
}

/// Older files don't store the blocks of a frame.
TEST(File_Ape, Old_Versions)
{
    constexpr struct
    {
        uint16_t Version, Level, Flags;
        const char* Duration;
        const char* Resolution;
    } Cases[] = {
        {3970, 2000, 1, "Audio 0 Duration=7354", "Audio 0 Resolution=8"},
        {3920, 2000, 0, "Audio 0 Duration=2338", "Audio 0 Resolution=16"},
        {3850, 4000, 8, "Audio 0 Duration=2338", "Audio 0 Resolution=24"},
        {3850, 3000, 9, "Audio 0 Duration=875", "Audio 0 Resolution=8"},
    };
    for (const auto& Case : Cases)
        Lines_Expect(
            Feed_Every_Way<File_Ape>(Ape_Header{Case.Version, Case.Level, Case.Flags}.Bytes() + std::string(1000, 'a')),
            {Case.Duration, Case.Resolution});
}

TEST(File_Tta, Describes_The_Audio)
{
    Lines_Expect(Feed_Every_Way<File_Tta>(True_Audio(16000) + std::string(16000 - 22, 'a') + Id3v1),
        {"Audio 0 Format=TTA", "Audio 0 Codec=TTA ", "Audio 0 Channel(s)=2", "Audio 0 Resolution=16",
            "Audio 0 SamplingRate=8000", "Audio 0 Duration=2000", "Audio 0 StreamSize=16000",
            "Audio 0 CompressionRatio=4.000", "Audio 0 BitRate_Mode=VBR", "Audio 0 BitRate=64000"});
}

/// The decoded audio is larger than 32 bits can tell.
TEST(File_Tta, Counts_Long_Recordings)
{
    File_Tta Parser;
    Lines_Expect(Feed(Parser, True_Audio(0x40000000) + std::string((1 << 20) - 22, 'a')),
        {"Audio 0 Duration=134217728", "Audio 0 CompressionRatio=4096.000"});
}

TEST(File_La, Describes_The_Audio)
{
    // The samples of both channels are counted.
    const auto File = "LA04"s + std::string(22, '\1') + Bytes_LE(2, 2) + Bytes_LE(8000, 4) + std::string(6, '\1') +
                      Bytes_LE(16, 2) + Bytes_LE(32000, 4) + std::string(16000 - 44, 'a');
    Lines_Expect(Feed_Every_Way<File_La>(File),
        {"Audio 0 Format=LA", "Audio 0 Channel(s)=2", "Audio 0 Resolution=16", "Audio 0 Duration=2000",
            "Audio 0 StreamSize=16000", "Audio 0 CompressionRatio=4.000"});
}

TEST(File_Als, Describes_The_Audio)
{
    const auto File = "ALS\0"s + Bytes_BE(8000, 4) + Bytes_BE(16000, 4) + Bytes_BE(0, 2) + "\x24"s;
    Lines_Expect(Feed_Every_Way<File_Als>(File + std::string(8000 - 15, 'a')),
        {"Audio 0 Format=ALS", "Audio 0 Channel(s)=1", "Audio 0 Resolution=16", "Audio 0 SamplingRate=8000",
            "Audio 0 Duration=2000", "Audio 0 CompressionRatio=4.000"});
}

TEST(File_Lossless, Refuses_What_Is_No_Audio)
{
    const std::string Rest(1000, 'a');
    EXPECT_EQ(Feed_Every_Way<File_Tta>(True_Audio(0) + Rest), "");
    EXPECT_EQ(Feed_Every_Way<File_Tta>(True_Audio(7) + Rest), "");
    EXPECT_EQ(Feed_Every_Way<File_Tta>(True_Audio(16000, 0) + Rest), "");
    EXPECT_EQ(Feed_Every_Way<File_La>("LA04" + std::string(1000, '\0')), "");
    EXPECT_EQ(Feed_Every_Way<File_Als>("ALS\0"s + std::string(1000, '\0')), "");
    EXPECT_EQ(Feed_Every_Way<File_Ape>("MAC " + std::string(1000, '\0')), "");
    EXPECT_EQ(Feed_Every_Way<File_Ape>("MAC"), "");
}

namespace
{
std::string Tak_Block(uint8_t Type, const std::string& Data)
{
    return Bytes_BE(Type, 1) + Bytes_LE(Data.size(), 3) + Data;
}

std::string Tak_Information(uint64_t Samples, uint32_t Rate_Field, uint8_t Layout)
{
    return Tak_Block(1, "\0"s + Bytes_BE(Samples << 6 & 0xC0, 1) + Bytes_LE(Samples >> 2, 4) + Bytes_LE(Rate_Field, 3) +
                            Bytes_BE(Layout, 1) + "crc");
}
}

TEST(File_Tak, Describes_The_Audio)
{
    const auto File = "tBaK" + Tak_Information(94501, 660'000, 0x0A) + Tak_Block(2, std::string(5000, 's')) +
                      Tak_Block(4, "\0\1\2\xA3"s) + Tak_Block(0, "crc") + std::string(9000, 'a');
    Lines_Expect(Feed_Every_Way<File_Tak>(File),
        {"Audio 0 Format=TAK", "Audio 0 SamplingRate=47250", "Audio 0 Channel(s)=2", "Audio 0 Resolution=16",
            "Audio 0 Duration=2000", "Audio 0 StreamSize=9000", "Audio 0 Encoded_Library/String=TAK 2.1.0",
            "Audio 0 Encoded_Library_Settings=-p3-A", "General 0 StreamSize=0"});
    Lines_Expect(Feed_Every_Way<File_Tak>(File + Id3v1), {"Audio 0 StreamSize=9000", "General 0 StreamSize=128"});
}

TEST(File_Tak, Writes_Presets)
{
    constexpr struct
    {
        char Byte;
        const char* Line;
    } Cases[] = {{3, "Audio 0 Encoded_Library_Settings=-p3"}, {0x13, "Audio 0 Encoded_Library_Settings=-p3e"},
        {0x23, "Audio 0 Encoded_Library_Settings=-p3m"}};
    for (const auto& Case : Cases)
    {
        File_Tak Parser;
        Lines_Expect(Feed(Parser, "tBaK" + Tak_Information(8000, 32000, 0) + Tak_Block(4, "\0\1\2"s + Case.Byte) +
                                      Tak_Block(0, "crc") + "audio"),
            {Case.Line, "Audio 0 Resolution=8"});
    }
}
