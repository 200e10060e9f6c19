#include "KeruloLib/Audio/File_Mpega.h"
#include "KeruloLib/Framework/Feed_Help.h"

using namespace std::string_literals;

namespace
{
// Headers of frames, Layer III at 44100 Hz, and the sizes of the frames.
constexpr uint32_t Stereo_128 = 0xFFFB9000;
constexpr uint32_t Stereo_32 = 0xFFFB1000;
constexpr uint32_t Layer_2_Joint_32 = 0xFFFD1060;
constexpr uint32_t Stereo_48 = 0xFFFB3000;
constexpr size_t Size_128 = 417;
constexpr size_t Size_48 = 156;
constexpr size_t Size_32 = 104;

std::string Frame(uint32_t Header = Stereo_32, size_t Size = Size_32, const std::string& Body = "")
{
    std::string Bytes = Bytes_BE(Header, 4) + Body;
    Bytes.resize(Size, '\x55');
    return Bytes;
}

std::string Frames(size_t Count, const std::string& One = Frame())
{
    std::string Bytes;
    while (Count--)
        Bytes += One;
    return Bytes;
}

/// The block before the sound, of a stream of so many frames and bytes.
std::string Xing(const std::string& Name, uint32_t Frame_Count, uint32_t Size, const std::string& Tag = "")
{
    return std::string(32, '\0') + Name + Bytes_BE(15, 4) + Bytes_BE(Frame_Count, 4) + Bytes_BE(Size, 4) +
           std::string(100, '\0') + Bytes_BE(78, 4) + Tag;
}

std::string Lame_Tag(const std::string& Version, char Method)
{
    return Version + Method + '\xC3' + std::string(9, '\0') + '\x20' + std::string(3, '\0') + '\x0C' +
           std::string(11, '\0');
}

std::string Id3v1(const std::string& Title)
{
    std::string Bytes = "TAG" + Title;
    Bytes.resize(128, '\0');
    return Bytes;
}
}

TEST(File_Mpega, Files)
{
    const std::string Stream = Frames(200);
    const struct
    {
        std::string Bytes;
        std::initializer_list<const char*> Lines;
    } Cases[] = {
        {Frames(20), {"Audio 0 Format=MPEG Audio", "Audio 0 Format_Version=Version 1", "Audio 0 Format_Profile=Layer 3",
                         "Audio 0 BitRate_Mode=CBR", "Audio 0 BitRate=32000", "General 0 Duration=520",
                         "Audio 0 StreamSize=2080", "Audio 0 SamplingRate=44100", "Audio 0 Channel(s)=2"}},
        {Frame(), {"Audio 0 BitRate=32000"}},
        {Frames(20, Frame(Layer_2_Joint_32)), {"Audio 0 Format_Settings=Joint stereo / Intensity Stereo"}},
        // Tags are no part of the sound, and too few frames before one are enough.
        {"ID3\3\0\0\0\0\x10\0"s + std::string(2048, '\0') + Stream + Id3v1("Song"),
            {"General 0 Title=Song", "General 0 StreamSize=2186", "General 0 Duration=5200",
                "Audio 0 StreamSize=20800"}},
        {Frames(8) + Id3v1("Song"), {"General 0 Title=Song", "General 0 Duration=208"}},
        {std::string(1600, '\0') + Stream, {"Audio 0 Delay=400"}},
        // The frame with the stream's header has a bit rate of its own.
        {Frame(Stereo_128, Size_128, Xing("Info", 200, 200 * Size_32 + Size_128)) + Stream,
            {"Audio 0 BitRate_Mode=CBR", "Audio 0 BitRate=32000", "General 0 Duration=5200"}},
        {Frame(Stereo_128, Size_128, Xing("Xing", 200, 100 * Size_32 + 101 * Size_128, Lame_Tag("LAME3.97 ", 4))) +
                Frames(100, Frame() + Frame(Stereo_128, Size_128)),
            {"Audio 0 BitRate_Mode=VBR", "Audio 0 BitRate=79778", "General 0 Duration=5224",
                "Audio 0 BitRate_Minimum=32000", "Audio 0 Encoded_Library=LAME3.97",
                "Audio 0 Encoded_Library_Settings=-m j -V 2 -q 2 -lowpass 19.5 --vbr-new -b 32"}},
        {Frame(Stereo_128, Size_128, Xing("Info", 200, 200 * Size_32 + Size_128, Lame_Tag("LAME3.100", 1))) + Stream,
            {"Audio 0 BitRate_Mode=CBR", "Audio 0 Encoded_Library_Settings=-m j -V 2 -q 2 -lowpass 19.5 -b 32"}},
        {Frame(Stereo_128, Size_128,
             std::string(32, '\0') + "VBRI\0\1"s + std::string(4, '\0') + Bytes_BE(200 * Size_32, 4) +
                 Bytes_BE(200, 4) + std::string(8, '\0')) +
                Stream,
            {"Audio 0 BitRate_Mode=VBR", "General 0 Duration=5224"}},
        // It may fill its frame to the last byte.
        {Frame(Stereo_48, Size_48, Xing("Xing", 200, 100 * Size_32 + 100 * Size_128 + Size_48)) +
                Frames(100, Frame() + Frame(Stereo_128, Size_128)),
            {"Audio 0 BitRate_Mode=VBR", "General 0 Duration=5224"}},
        // Without such a header the frames tell the mean.
        {Frames(100, Frame() + Frame(Stereo_128, Size_128)),
            {"Audio 0 BitRate_Mode=VBR", "Audio 0 BitRate=79778", "General 0 Duration=5224"}},
        // The name of the encoder fills up a frame, and runs on into sound.
        {Frame(Stereo_32, Size_32, "\1\2LAMEUUU\xD9") + Frames(20, Frame(Stereo_32, Size_32, "\1\2LAME3.100\xD9\3")) +
                Frame(Stereo_32, Size_32, "LAME3.1\xD9"),
            {"Audio 0 Encoded_Library=LAME3.100"}},
        {Frame(Stereo_32, Size_32, "LAME3.1001\xD9") + Frame(Stereo_32, Size_32, "LAME3.100UUUUU(\xD9") +
                Frame(Stereo_32, Size_32, "LAME3.100(l\xD9"),
            {"Audio 0 Encoded_Library=LAME3.100"}},
        {Frame(Stereo_128, Size_128, Xing("Info", 200, 200 * Size_32 + Size_128, Lame_Tag("LAME3.90.", 1))) +
                Frames(20,
                    Frame(Stereo_32, Size_32, "LAME3.90.3\xAA\xAA(") + Frame(Stereo_32, Size_32, "LAME3.90.31\xD9")),
            {"Audio 0 Encoded_Library=LAME3.90.3"}},
    };
    for (const auto& [Bytes, Lines] : Cases)
        Lines_Expect(Feed_Every_Way<File_Mpega>(Bytes), Lines);

    // Who copies the sound may leave the settings empty.
    const auto Copied = Feed_Every_Way<File_Mpega>(
        Frame(Stereo_128, Size_128, Xing("Info", 200, 200 * Size_32 + Size_128, "LAME3.100" + std::string(27, '\0'))) +
        Stream);
    Lines_Expect(Copied, {"Audio 0 Encoded_Library=LAME3.100"});
    EXPECT_EQ(Copied.find("Encoded_Library_Settings"), std::string::npos) << Copied;
}

/// A download that broke off, and was tagged afterwards.
TEST(File_Mpega, Short_Files_With_A_Cut_Frame)
{
    for (const size_t Left : {1, 3, 4, 50})
        for (const auto& Tag : {""s, Id3v1("Song")})
        {
            File_Mpega Parser;
            Lines_Expect(Feed(Parser, Frames(8) + Frame().substr(0, Left) + Tag), {"Audio 0 BitRate=32000"});
        }
}

/// Of the end a few frames are left, with bad sectors between them.
TEST(File_Mpega, Damaged_End)
{
    auto Bytes = Frames(3000);
    for (size_t Sector = 1; Sector <= 4; Sector++)
        Bytes.replace(Bytes.size() - Sector * 3072, 512, 512, '\0');
    File_Mpega Parser;
    Lines_Expect(Feed(Parser, Bytes, {65536, 0}), {"Audio 0 Format=MPEG Audio", "General 0 Duration=78000"});
}

/// What the first frames are like doesn't hold for the others, nor what a header says for a song joined to its own.
TEST(File_Mpega, Reads_All_Frames_That_No_Header_Counts)
{
    const auto Loud = Frames(1000, Frame(Stereo_128, Size_128));
    const auto Header = Frame(Stereo_128, Size_128, Xing("Xing", 1000, 1000 * Size_32 + Size_128));
    for (const auto& Begin : {""s, Header})
        for (const auto& End : {""s, Id3v1("Song")})
        {
            File_Mpega Parser;
            Lines_Expect(Feed(Parser, Begin + Frames(1000) + Loud + End, {.Piece = 65536, .Reads_All = true}),
                {"Audio 0 BitRate_Mode=VBR", "Audio 0 BitRate=79778"});
            EXPECT_NEAR(Parser.Stream_Field_Get(0, General_Duration).Float64_Parse(), 2000 * 1152 / 44.1, 50);
        }

    File_Mpega Parser;
    const auto Tag = "ID3\3\0\0\0\2\0\0"s + std::string(32768, '\0');
    Lines_Expect(Feed(Parser, Tag + Frames(1000) + Tag + Frames(1000), {.Piece = 65536, .Reads_All = true}),
        {"General 0 Duration=52000", "Audio 0 StreamSize=208000"});
}

TEST(File_Mpega, Other_Files)
{
    for (const auto& Bytes : {"RIFF" + Frames(50), "MZ\0\0"s + Frames(50),
             // A header by chance, whose frame would end with the file.
             std::string(500, 'x') + Frame(), std::string(500, 'x') + Frames(2),
             std::string(500, 'x') + Frame() + "xxxx"})
        EXPECT_EQ(Feed_Every_Way<File_Mpega>(Bytes), "");
}

TEST(File_Mpega, Long_Files_Are_Not_Read_Through)
{
    const auto Bytes = Frames(20000);
    Library_Settings::Get().Setting_Apply(u"ParseSpeed", u"0");
    File_Mpega Parser;
    Analysis_Settings Settings;
    Parser.Stream_Tables_Attach(&Settings);
    Parser.Input_Open(Bytes.size());
    Parser.Input_Feed(reinterpret_cast<const uint8_t*>(Bytes.data()), 0x10000);
    EXPECT_GE(Parser.Jump_Target, Bytes.size() - 0x8000);
    EXPECT_LT(Parser.Jump_Target, Bytes.size());
}

/// What follows a few frames is no sound, and isn't searched to its end. The tags are found all the same.
TEST(File_Mpega, Junk_Behind_Few_Frames)
{
    File_Mpega Parser;
    const auto Found = Feed(Parser, Frames(40) + std::string(12 << 20, '\xFF') + Id3v1("Song"), {65536, 0});
    Lines_Expect(Found, {"Audio 0 Format=MPEG Audio", "Audio 0 BitRate=32000", "General 0 Title=Song"});
}
