#include "KeruloLib/Container/File_Mk.h"

#include "KeruloLib/Driver/Kerulo_Internal.h"
#include "Support/Dv_Analysis.h"
#include "Support/Media.h"
#include "Support/Mkv_File.h"
#include "Support/Temporary_Folder.h"

#include <sstream>

using namespace std::string_literals;

namespace
{
constexpr uint32_t Tracks = 0x1654AE6B;
constexpr uint32_t Track_Entry = 0xAE;
constexpr uint32_t Cluster = 0x1F43B675;

std::string Video_Entry(const std::string& Rest = {})
{
    return Mkv_Element(Track_Entry, Mkv_Number(0xD7, 1) + Mkv_Number(0x73C5, 77) + Mkv_Element(0x536E, "Picture") +
                                        Mkv_Element(0x86, "V_VP8") + Mkv_Number(0x83, 1) +
                                        Mkv_Element(0xE0, Mkv_Number(0xB0, 720) + Mkv_Number(0xBA, 576) +
                                                              Mkv_Number(0x54B0, 16) + Mkv_Number(0x54BA, 9)) +
                                        Rest);
}

/// Frames with these times between them, in one cluster.
std::string Blocks(uint16_t First, uint16_t Time)
{
    std::string Data = Mkv_Number(0xE7, 1000);
    for (uint16_t Frame = 0; Frame < 45; Frame++)
        Data += Mkv_Block(static_cast<uint16_t>(First + Frame * Time), "frame");
    return Data;
}
}

TEST(File_Mk, Describes_Tracks_Whatever_The_Order_Of_Their_Elements)
{
    const auto Input = Mkv_File(
        Mkv_Element(0x1549A966, Mkv_Number(0x2AD7B1, 1000000) + Mkv_Element(0x7BA9, "Title")) + "\0"s +
        Mkv_Element(Tracks, Mkv_Element(0xEC, std::string(3000, 'v')) + Video_Entry()) +
        Mkv_Element(0x1043A770,
            Mkv_Element(0x45B9,
                Mkv_Element(0xB6, Mkv_Number(0x91, 90'000'000'000) +
                                      Mkv_Element(0x80, Mkv_Element(0x85, "Intro") + Mkv_Element(0x437C, "eng")) +
                                      Mkv_Element(0x80, Mkv_Element(0x85, "Debut")) +
                                      Mkv_Element(0x80, Mkv_Element(0x85, "Start") + Mkv_Element(0x437C, "und")) +
                                      Mkv_Element(0x80, Mkv_Element(0x85, "Ho'omaka") + Mkv_Element(0x437C, "haw"))))) +
        Mkv_Element(0x1941A469, Mkv_Element(0x61A7, Mkv_Element(0x4660, "font/ttf") + Mkv_Element(0x465C, "data")) +
                                    Mkv_Element(0x61A7, Mkv_Element(0x467E, "Front") + Mkv_Element(0x465C, "data"))) +
        Mkv_Element(Cluster, Blocks(static_cast<uint16_t>(-40), 40)) + Mkv_Element(Cluster, "not read"));
    Lines_Expect(Feed_Every_Way<File_Mk>(Input),
        {"General 0 Format=Matroska", "General 0 Title=Title", "General 0 Cover=Front", "Video 0 ID=1",
            "Video 0 UniqueID=77", "Video 0 Title=Picture", "Video 0 Width=720", "Video 0 DisplayAspectRatio=1.778",
            "Video 0 FrameRate=25.000", "Video 0 FrameRate_Mode=CFR", "Video 0 Delay=960",
            "Menu 0 00:01:30.000=en:Intro - Debut - Start - haw:Ho'omaka"});
}

TEST(File_Mk, Reads_Clusters_That_Dont_Tell_Their_Size)
{
    const auto Unknown_Size = [](const std::string& Element) {
        return Element.substr(0, 4) + "\x01\xFF\xFF\xFF\xFF\xFF\xFF\xFF"s + Element.substr(12);
    };
    std::string Clusters;
    for (uint16_t Time = 0; Time < 40; Time++)
        Clusters += Unknown_Size(Mkv_Element(Cluster, Mkv_Number(0xE7, Time * 40) + Mkv_Block(0, "frame")));
    const auto File = Mkv_File("");
    const auto Segment = Unknown_Size(Mkv_Element(0x18538067, Mkv_Element(Tracks, Video_Entry()) + Clusters));
    Lines_Expect(Feed_Every_Way<File_Mk>(File.substr(0, File.size() - 12) + Segment), {"Video 0 FrameRate_Mode=CFR"});
}

TEST(File_Mk, Gives_Frames_To_The_Codec_As_They_Were_Laced)
{
    const auto Track = Mkv_Element(Track_Entry,
        Mkv_Number(0xD7, 1) + Mkv_Number(0x83, 2) + Mkv_Element(0x86, "A_AC3") +
            // Each frame begins with the same bytes, which were left out.
            Mkv_Element(0x6D80,
                Mkv_Element(0x6240, Mkv_Element(0x5034, Mkv_Number(0x4254, 3) + Mkv_Element(0x4255, "\x0B\x77"s)))));
    std::ostringstream Sound;
    Sound << std::ifstream(Media_Make("-f lavfi -i sine=r=48000 -t 0.2 -ac 2 -b:a 192k", "ac3"), std::ios::binary)
                 .rdbuf();
    std::string Frames;
    for (size_t Frame = 0; Frame < 3; Frame++)
        Frames += Sound.str().substr(Frame * 768 + 2, 766);
    const auto Laced = [&](uint8_t Lacing, const std::string& Sizes) {
        const auto Block = "\x81\0\0"s + static_cast<char>(Lacing << 1) + "\2" + Sizes + Frames;
        return Mkv_File(Mkv_Element(Tracks, Track) + Mkv_Element(Cluster, Mkv_Element(0xA0, Mkv_Element(0xA1, Block))));
    };
    for (const auto& Input : {Laced(1, "\xFF\xFF\xFF\1\xFF\xFF\xFF\1"s), Laced(2, ""), Laced(3, "\x42\xFE\xBF"s)})
        Lines_Expect(Feed_Every_Way<File_Mk>(Input), {"Audio 0 Format=AC-3", "Audio 0 SamplingRate=48000"});
    // Sizes that the block can't hold.
    for (const auto& Input : {Laced(1, std::string(20, '\xFF') + "\1\1"s), Laced(3, "\x42\xFE\x80"s)})
        Lines_Expect(Feed_Every_Way<File_Mk>(Input), {"Audio 0 Format=AC-3"});
}

TEST(File_Mk, Demultiplexes_Each_Track_With_The_Bytes_That_Were_Left_Out)
{
    std::string Entries;
    std::string Frames;
    for (const char Number : {1, 2})
    {
        Entries += Mkv_Element(Track_Entry,
            Mkv_Number(0xD7, Number) + Mkv_Number(0x83, 2) + Mkv_Element(0x86, "A_AC3") +
                Mkv_Element(0x6D80,
                    Mkv_Element(0x6240, Mkv_Element(0x5034, Mkv_Number(0x4254, 3) + Mkv_Element(0x4255, "ab")))));
        Frames += Mkv_Element(0xA3, static_cast<char>(0x80 | Number) + "\0\0\x80 frame "s + std::to_string(Number));
    }
    const Temporary_Folder Folder;
    std::ofstream(Folder.Root / "x.mka", std::ios::binary)
        << Mkv_File(Mkv_Element(Tracks, Entries) + Mkv_Element(Cluster, Frames));
    Library_Settings::Get().Setting_Apply(u"demux", u"1");
    Kerulo_Internal().Analysis_Start(Folder.Path("x.mka"));
    Library_Settings::Get().Setting_Apply(u"demux", u"");
    EXPECT_EQ(File_Read(Folder.Root / "x.mka.1.raw"), "ab frame 1");
    EXPECT_EQ(File_Read(Folder.Root / "x.mka.2.raw"), "ab frame 2");
}

/// The duration of the file is that of the longest track.
TEST(File_Mk, Tells_How_Long_A_Tape_Is_By_Its_Own_Blocks)
{
    const auto Video = Dv_Input(Media_Dv_Make()) + "-f lavfi -i sine=d=2 -map 0:v -map 1:a -c:v copy";
    for (const auto* const Begin : {"", "-itsoffset 0.5 "})
    {
        const Dv_Analysis<File_Mk> Found(File_Read(Media_Make(Begin + Video, "mkv")));
        EXPECT_EQ(std::ranges::count(Found.Events, '\n'), 25);
        Lines_Expect(Found.Fields, {"Video 0 Duration=1000", "Video 0 FrameCount=25", "Video 0 FrameCount_Speed=25"});
    }
}

TEST(File_Mk, Keeps_The_Start_That_A_Tape_Tells)
{
    Lines_Expect(Dv_Analysis<File_Mk>(Mkv_Dv_File(Dv_Frames_Spoiled(3))).Fields,
        {"Video 0 Delay=0", "Video 0 Delay_Original=36000000"});
}

/// Their writers count from the first frame, or from the beginning of the file.
TEST(File_Mk, Finds_The_Length_Of_A_Track_In_The_Tags_Behind_It)
{
    constexpr uint32_t Tags = 0x1254C367;
    const auto Tag = [](const std::string& Name, const std::string& Text) {
        return Mkv_Element(0x67C8, Mkv_Element(0x45A3, Name) + Mkv_Element(0x4487, Text));
    };
    const auto Duration = Tag("DURATION", "00:01:01.500000000");
    for (const auto& [Values, Expected] : {std::pair(Duration, "Video 0 Duration=60500"),
             {Duration + Tag("_STATISTICS_TAGS", "DURATION"), "Video 0 Duration=61500"},
             {Tag("ARTIST", "Ann"), "General 0 Cover=Yes"}}) // once, though the blocks are sought behind it
    {
        const auto Blocks_And_Tracks = Mkv_Element(Tracks, Video_Entry()) + Mkv_Element(Cluster, Blocks(0, 40));
        const auto Seek = [](uint64_t Position) {
            return Mkv_Element(
                0x114D9B74, Mkv_Element(0x4DBB, Mkv_Number(0x53AB, Tags) + Mkv_Number(0x53AC, Position)));
        };
        const auto Behind =
            Mkv_Element(Tags, Mkv_Element(0x7373, Mkv_Element(0x63C0, Mkv_Number(0x63C5, 77)) + Values)) +
            Mkv_Element(0x1941A469, Mkv_Element(0x61A7, Mkv_Element(0x465C, "data")));
        const auto File = Mkv_File(Seek(Seek(0).size() + Blocks_And_Tracks.size()) + Blocks_And_Tracks + Behind);
        Lines_Expect(Feed_Every_Way<File_Mk>(File), {Expected, "Video 0 FrameRate=25.000"});
        File_Mk Parser;
        Lines_Expect(Feed(Parser, File, {.Reads_All = true}), {Expected});
    }
}

/// Which damage may end early. The last subtitle may outlast everything else.
TEST(File_Mk, Finds_The_Length_Of_A_Track_In_Its_Blocks)
{
    const auto Ten_Seconds = Mkv_Element(0x1549A966, Mkv_Element(0x4489, "\x46\x1C\x40\0"s));
    const auto Subtitles =
        Mkv_Element(Track_Entry, Mkv_Number(0xD7, 2) + Mkv_Number(0x83, 17) + Mkv_Element(0x86, "S_TEXT/UTF8"));
    const auto Subtitle = Mkv_Element(0xA0, Mkv_Element(0xA1, "\x82\x0B\xB8\0Text"s) + Mkv_Number(0x9B, 6000));
    const auto Last = Mkv_Element(Cluster, Mkv_Number(0xE7, 9960) + Mkv_Block(0, "frame"));
    for (const auto& [Rest, Expected] :
        {std::pair(Subtitle, "Video 0 Duration=1800"), {"damage" + Last, "Video 0 Duration=10000"}})
    {
        File_Mk Parser;
        const auto File = Mkv_File(
            Ten_Seconds + Mkv_Element(Tracks, Video_Entry() + Subtitles) + Mkv_Element(Cluster, Blocks(0, 40)) + Rest);
        Lines_Expect(Feed(Parser, File, {.Reads_All = true}), {Expected});
    }
}

/// Of a QuickTime file's codecs, those without a name in Matroska come with the description they had there.
TEST(File_Mk, Knows_The_Codecs_Of_QuickTime)
{
    const auto File = [](const std::string& Code, const std::string& Frame) {
        const auto Entry = Mkv_Number(0xD7, 1) + Mkv_Number(0x83, 1) + Mkv_Element(0x86, "V_QUICKTIME") +
                           Mkv_Element(0x63A2, "\0\0\0\x56"s + Code + std::string(78, '\0'));
        return Mkv_File(Mkv_Element(Tracks, Mkv_Element(Track_Entry, Entry)) +
                        Mkv_Element(Cluster, Mkv_Number(0xE7, 0) + Mkv_Block(0, Frame)));
    };
    const auto Tape = Dv_Stream_Make({}, 1);
    for (const auto* const Code : {"dvcp", "AVd1"}) // and one that no table names
        EXPECT_EQ(Dv_Analysis<File_Mk>(File(Code, Tape)).Events, Dv_Analysis<File_DvDif>(Tape).Events) << Code;
    const auto Picture = Media_Read("-f lavfi -i testsrc2=s=320x240 -frames:v 1 -pix_fmt yuvj420p", "jpg");
    Lines_Expect(Feed_Every_Way<File_Mk>(File("mjpa", Picture)),
        {"Video 0 Format=M-JPEG", "Video 0 CodecID=mjpa", "Video 0 Width=320"});

    const auto Sound = [](const std::string& Code) {
        const auto Entry = Mkv_Number(0xD7, 1) + Mkv_Number(0x83, 2) + Mkv_Element(0x86, "A_QUICKTIME") +
                           Mkv_Element(0x63A2, "\0\0\0\x34"s + Code + std::string(44, '\0'));
        return Mkv_File(Mkv_Element(Tracks, Mkv_Element(Track_Entry, Entry)));
    };
    Lines_Expect(Feed_Every_Way<File_Mk>(Sound("ulaw")), {"Audio 0 Format=ADPCM", "Audio 0 Format_Profile=U-Law"});
    Lines_Expect(Feed_Every_Way<File_Mk>(Sound("ms\0\2"s)), {"Audio 0 Format=ADPCM", "Audio 0 CodecID=2"});
}

/// One picture doesn't tell whether others depend on later ones.
TEST(File_Mk, Gives_Mpeg_Video_Enough_Pictures)
{
    const auto Input = Media_Read("-f lavfi -i testsrc2=s=64x48:r=25:d=1 -c:v mpeg2video -bf 2", "mkv");
    Lines_Expect(Feed_Every_Way<File_Mk>(Input), {"Video 0 Format_Settings_BVOP=Yes"});
}

TEST(File_Mk, Knows_Uncompressed_Video_By_Its_Colour_Space)
{
    const auto Format_Of = [](const std::string& Colour_Space) {
        const auto Entry = Mkv_Number(0xD7, 1) + Mkv_Number(0x83, 1) + Mkv_Element(0x86, "V_UNCOMPRESSED") +
                           Mkv_Element(0xE0, Colour_Space);
        const auto File = Mkv_File(
            Mkv_Element(Tracks, Mkv_Element(Track_Entry, Entry)) + Mkv_Element(Cluster, Mkv_Block(0, "frame")));
        return Lines_Of(Feed_Every_Way<File_Mk>(File), {"Format"});
    };
    EXPECT_EQ(Format_Of(Mkv_Element(0x2EB524, "UYVY")), "Format=YUV\n");
    EXPECT_EQ(Format_Of(Mkv_Element(0x2EB524, "BGR\x18")), "Format=RGB\n");
    EXPECT_EQ(Format_Of(""), "Format=RGB\n");
}

TEST(File_Mk, Tells_The_Bit_Rate_Of_Pcm)
{
    const auto Input = File_Read(Media_Make("-f lavfi -i sine=sample_rate=8000 -t 2 -c:a pcm_s16le", "mka"));
    Lines_Expect(Feed_Every_Way<File_Mk>(Input), {"Audio 0 Format=PCM", "Audio 0 BitRate=128000"});
}

/// One channel, 8000 Hz and English are left out by those who write files.
TEST(File_Mk, Knows_What_Has_Its_Default)
{
    const auto Languages_Of = [](const std::string& Languages) {
        const auto Track = Mkv_Number(0xD7, 1) + Mkv_Number(0x83, 2) + Mkv_Element(0x86, "A_PCM/INT/LIT") + Languages +
                           Mkv_Element(0xE1, Mkv_Number(0x6264, 16));
        return Mkv_File(
            Mkv_Element(Tracks, Mkv_Element(Track_Entry, Track)) + Mkv_Element(Cluster, Mkv_Block(0, "frame")));
    };
    Lines_Expect(Feed_Every_Way<File_Mk>(Languages_Of("")),
        {"Audio 0 Channel(s)=1", "Audio 0 SamplingRate=8000", "Audio 0 BitRate=128000", "Audio 0 Language=en"});
    Lines_Expect(Feed_Every_Way<File_Mk>(Languages_Of(Mkv_Element(0x22B59D, "haw"))), {"Audio 0 Language=haw"});
    Lines_Expect(Feed_Every_Way<File_Mk>(Languages_Of(Mkv_Element(0x22B59C, "por") + Mkv_Element(0x22B59D, "pt-BR"))),
        {"Audio 0 Language=pt-br"});
}

/// Older files tell the profile in the name of the codec, and have no configuration.
TEST(File_Mk, Knows_The_Profile_Of_Aac)
{
    const auto Track =
        Mkv_Element(Track_Entry, Mkv_Number(0xD7, 1) + Mkv_Number(0x83, 2) + Mkv_Element(0x86, "A_AAC/MPEG4/LC/SBR"));
    Lines_Expect(Feed_Every_Way<File_Mk>(Mkv_File(Mkv_Element(Tracks, Track) + Mkv_Element(Cluster, Blocks(0, 20)))),
        {"Audio 0 Format=AAC", "Audio 0 Format_Version=Version 4", "Audio 0 Format_Profile=LC",
            "Audio 0 Format_Settings_SBR=Yes"});
}

TEST(File_Mk, Takes_Nothing_Else)
{
    EXPECT_EQ(Feed_Every_Way<File_Mk>("\0\0\0\0any other file"s), "");
    EXPECT_EQ(Feed_Every_Way<File_Mk>(Mkv_Element(0x18538067, Mkv_Element(Tracks, Video_Entry()))), "");
}
