#include "KeruloLib/Audio/Lossless/File_Wvpk.h"

#include "KeruloLib/Framework/Feed_Help.h"

using namespace std::string_literals;

namespace
{
constexpr uint32_t Stereo_16_44100 = 1 | 0x1800 | 9 << 23;

std::string Sub_Block(uint8_t Id, std::string Data)
{
    if (Data.size() % 2)
    {
        Id |= 0x40;
        Data += '\0';
    }
    return Bytes_LE(Id, 1) + Bytes_LE(Data.size() / 2, 1) + Data;
}

struct Block
{
    uint32_t Index = 0;
    uint32_t Samples = 22050;
    uint32_t Total = 441000;
    uint32_t Flags = Stereo_16_44100;
    std::string Sub_Blocks;
    size_t Audio_Size = 1000;
    uint16_t Version = 0x407;

    std::string Bytes() const
    {
        const auto Audio = "\x8A"s + Bytes_LE(Audio_Size / 2, 3) + std::string(Audio_Size, 'a');
        const auto Rest = Bytes_LE(Version, 2) + "\0\0"s + Bytes_LE(Total, 4) + Bytes_LE(Index, 4) +
                          Bytes_LE(Samples, 4) + Bytes_LE(Flags, 4) + "csum" + Sub_Blocks + Audio;
        return "wvpk" + Bytes_LE(Rest.size(), 4) + Rest;
    }
};

/// Ten seconds.
std::string File_Make(Block First)
{
    std::string File;
    for (uint32_t Index = 0; Index < 20; Index++)
    {
        First.Index = Index * First.Samples;
        File += First.Bytes();
    }
    return File;
}
}

TEST(File_Wvpk, Describes_The_Audio)
{
    Block First;
    First.Sub_Blocks = Sub_Block(0x25, "\x08\0\x02\x03"s) + Sub_Block(0x0D, "\6\x3F");
    const auto Found = Feed_Every_Way<File_Wvpk>(File_Make(First));
    Lines_Expect(Found,
        {"Audio 0 Format=WavPack", "Audio 0 Format_Profile=4.07", "Audio 0 Resolution=16", "Audio 0 Channel(s)=6",
            "Audio 0 ChannelPositions=Front: L C R, Back: L R, LFE", "Audio 0 ChannelPositions/String2=3/0/2.1",
            "Audio 0 SamplingRate=44100", "Audio 0 Duration=10000", "Audio 0 Format_Settings=Lossless",
            "Audio 0 Encoded_Library_Settings=-h -x3", "Audio 0 BitRate_Mode=VBR"});
}

/// A frame of four channels is two blocks, of which the second tells no total.
TEST(File_Wvpk, Blocks_Of_One_Frame)
{
    Block First;
    First.Flags = 1 | 0x800 | 9 << 23;
    First.Sub_Blocks = Sub_Block(0x0D, "\4\x33");
    Block Second;
    Second.Flags = 1 | 0x1000 | 9 << 23;
    Second.Total = 0;
    Lines_Expect(Feed_Every_Way<File_Wvpk>(First.Bytes() + Second.Bytes() + First.Bytes()),
        {"Audio 0 Duration=10000", "Audio 0 Channel(s)=4"});
}

/// Short and long files, with and without a total, with tags behind them and with a single block.
TEST(File_Wvpk, Measures_The_Duration)
{
    Block No_Total;
    No_Total.Total = UINT32_MAX;
    Block Long = No_Total;
    Long.Audio_Size = 50'000;
    const auto Tag = "TAGSong" + std::string(121, '\0');
    for (const auto& File : {File_Make({}), File_Make(No_Total), File_Make({}) + Tag, File_Make(No_Total) + Tag})
        Lines_Expect(Feed_Every_Way<File_Wvpk>(File), {"Audio 0 Duration=10000"});
    for (const auto& File : {File_Make(Long), File_Make(Long) + Tag})
    {
        File_Wvpk Parser;
        Lines_Expect(Feed(Parser, File, {65536, 0}), {"Audio 0 Duration=10000"});
    }
    // Neither a cut block nor what else stands before the tags hides them.
    for (const auto& End : {File_Make(Long).substr(0, 990'000), File_Make(Long) + "rest"})
    {
        File_Wvpk Parser;
        Lines_Expect(Feed(Parser, End + Tag, {65536, 0}), {"Audio 0 Duration=10000", "General 0 Title=Song"});
    }

    Block Only;
    Only.Total = Only.Samples;
    for (const auto& File : {Only.Bytes(), Only.Bytes() + Tag})
        Lines_Expect(Feed_Every_Way<File_Wvpk>(File),
            {"Audio 0 Duration=500", "Audio 0 StreamSize=1036", "Audio 0 CompressionRatio=85.135"});
}

TEST(File_Wvpk, Rate_Of_One_Bit_Audio)
{
    Block First;
    First.Flags |= 1U << 31;
    First.Sub_Blocks = Sub_Block(0x0E, "\3\1");
    Lines_Expect(Feed_Every_Way<File_Wvpk>(File_Make(First)), {"Audio 0 SamplingRate=352800"});
}

TEST(File_Wvpk, Rate_Without_An_Index)
{
    Block First;
    First.Flags |= 15 << 23;
    First.Sub_Blocks = Sub_Block(0x27, Bytes_LE(176400, 3));
    Lines_Expect(Feed_Every_Way<File_Wvpk>(File_Make(First)), {"Audio 0 SamplingRate=176400", "Audio 0 Duration=2500"});
}

/// The frames of a container come without most of the header, and one for each pair of channels.
TEST(File_Wvpk, In_A_Container)
{
    constexpr uint32_t First_Of_Frame = 0x800;
    constexpr uint32_t Last_Of_Frame = 0x1000;
    const auto Sub_Blocks = Sub_Block(0x0D, "\4\x33");
    const auto Sized = [](uint32_t Flags, const std::string& Data) {
        return Bytes_LE(Flags, 4) + "csum" + Bytes_LE(Data.size(), 4) + Data;
    };
    const auto Frame = Bytes_LE(22050, 4) + Sized(1 | First_Of_Frame, Sub_Blocks + Sub_Block(0x0A, "audio")) +
                       Sized(2 | Last_Of_Frame, Sub_Block(0x0A, "audio"));

    static Analysis_Settings Settings;
    File_Wvpk Parser;
    Parser.Stream_Tables_Attach(&Settings);
    Parser.Is_Subparser = Parser.Block_From_Container = true;
    Parser.Input_Open();
    for (const auto& Buffer : {Bytes_LE(0x410, 2), Frame, Frame})
    {
        EXPECT_FALSE(Parser.Is_Accepted());
        Parser.Input_Feed(reinterpret_cast<const uint8_t*>(Buffer.data()), Buffer.size());
    }
    Parser.Parse_Finish();
    const auto Found = Streams_Text(Parser);
    Lines_Expect(Found, {"Audio 0 Format_Profile=4.16", "Audio 0 Channel(s)=4", "Audio 0 Resolution=16",
                            "Audio 0 ChannelPositions=Front: L R, Back: L R"});
    EXPECT_EQ(Found.find("SamplingRate"), Found.npos) << Found;
}

TEST(File_Wvpk, Broken_Sizes)
{
    for (const uint32_t Size : {0xFFFFFFF8U, 0U, 100U})
    {
        auto File = File_Make({});
        File.replace(4, 4, Bytes_LE(Size, 4));
        Lines_Expect(Feed_Every_Way<File_Wvpk>(File), {"Audio 0 Format=WavPack"});
    }
    Block Damaged;
    Damaged.Sub_Blocks = "\x25\0\x0D\0\x8D\xFF\xFF\xFF"s;
    Lines_Expect(Feed_Every_Way<File_Wvpk>(File_Make(Damaged)), {"Audio 0 Channel(s)=2"});
    EXPECT_EQ(Feed_Every_Way<File_Wvpk>("MZ" + File_Make({})), "");
}
