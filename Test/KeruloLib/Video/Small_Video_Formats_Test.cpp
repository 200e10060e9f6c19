/*
 * Feeds the parsers for FLIC, AVS, Dirac and Theora with small handmade headers, and Dirac with a
 * real stream as well, and looks for certain lines in the report. Flic, Avs and the lambdas Unit
 * and Header build the bytes, with Bits where fields don't end on bytes. Input that is foreign,
 * cut short or out of order has to be rejected or passed over.
 */
#include "KeruloLib/Framework/Feed_Help.h"
#include "KeruloLib/Video/File_AvsV.h"
#include "KeruloLib/Video/File_Dirac.h"
#include "KeruloLib/Video/File_Flic.h"
#include "KeruloLib/Video/File_Theora.h"

#include "Support/Media.h"

#include <sstream>

using namespace std::string_literals;

namespace
{
/// Fields of so many bits, one after the other, and zeros up to a whole byte.
std::string Bits(std::initializer_list<std::pair<size_t, uint64_t>> Fields)
{
    std::string Bytes;
    size_t Count = 0;
    // The size stands first here. Count runs on across fields, and a new zero byte is added
    // whenever it reaches a multiple of 8.
    for (const auto& [Size, Value] : Fields)
        for (size_t Bit = Size; Bit--; Count++)
        {
            if (Count % 8 == 0)
                Bytes += '\0';
            Bytes.back() = static_cast<char>(Bytes.back() | (Value >> Bit & 1) << (7 - Count % 8));
        }
    return Bytes;
}

// Makes a header of 128 bytes that announces 100 frames; no frames follow it.
std::string Flic(uint16_t Type, uint32_t Speed, uint16_t Width = 320)
{
    return Bytes_LE(0, 4) + Bytes_LE(Type, 2) + Bytes_LE(100, 2) + Bytes_LE(Width, 2) + Bytes_LE(200, 2) +
           Bytes_LE(24, 2) + Bytes_LE(0, 2) + Bytes_LE(Speed, 4) + std::string(18, '\0') + Bytes_LE(6, 2) +
           Bytes_LE(5, 2) + std::string(86, '\0');
}

std::string Avs(bool Is_Progressive, const std::string& User_Data)
{
    const auto Sequence = Bits({{8, 0x20}, {8, 0x20}, {1, Is_Progressive}, {14, 720}, {14, 576}, {2, 1}, {3, 1}, {4, 3},
        {4, 3}, {18, 2500}, {1, 1}, {12, 0}, {1, 0}, {1, 1}, {18, 0}, {3, 0}});
    const auto Picture = Bits({{16, 0}, {1, 0}, {8, 0}, {1, Is_Progressive}, {1, 1}, {1, 1}, {30, 0}});
    const auto Slice = "\0\0\1\1slice"s;
    // The stream opens with a picture that has no sequence header yet, which the parser must get
    // past.
    std::string Stream = "\0\0\1\xB3 before the header"s + "\0\0\1\xB0"s + Sequence + "\0\0\1\xB2"s + User_Data;
    for (int Count = 0; Count < 3; Count++)
        Stream += "\0\0\1\xB3"s + Picture + Slice;
    return Stream;
}
}

TEST(Small_Video_Formats, Describe_Animations)
{
    // FLI counts Speed in 70ths of a second: 70 / 5 = 14 frames a second, and 100 frames last 7143
    // ms.
    Lines_Expect(Feed_Every_Way<File_Flic>(Flic(0xAF11, 5)),
        {"Video 0 Format=FLI", "Video 0 FrameRate=14.000", "Video 0 Duration=7143", "Video 0 Resolution=8"});
    // FLC counts it in milliseconds: 1000 / 40 = 25. The pixel ratio is 5/6, so the picture is
    // 320/200 * 5/6 = 1.333.
    Lines_Expect(Feed_Every_Way<File_Flic>(Flic(0xAF12, 40)),
        {"Video 0 Format=FLC", "Video 0 FrameRate=25.000", "Video 0 Duration=4000", "Video 0 DisplayAspectRatio=1.333",
            "Video 0 PixelAspectRatio=0.833"});
    EXPECT_EQ(Feed_Every_Way<File_Flic>(Flic(0xAF13, 40)), "");
    EXPECT_EQ(Feed_Every_Way<File_Flic>(Flic(0xAF12, 40, 0)), "");
}

TEST(Small_Video_Formats, Describe_Avs_Video)
{
    // The bit rate comes in units of 400 bits: 2500 * 400 = 1000000.
    Lines_Expect(Feed_Every_Way<File_AvsV>(Avs(false, "\1\2xyz 1.2\0\0"s)),
        {"Video 0 Format_Profile=Base@4.0", "Video 0 Width=720", "Video 0 FrameRate=25.000", "Video 0 ScanOrder=TFF",
            "Video 0 DisplayAspectRatio=1.778", "Video 0 Encoded_Library=xyz 1.2", "Video 0 BitRate=1000000"});
    Lines_Expect(Feed_Every_Way<File_AvsV>(Avs(true, "")), {"Video 0 ScanType=Progressive"});
    // Packets of a program stream.
    EXPECT_EQ(Feed_Every_Way<File_AvsV>("\0\0\1\xE0\0\0"s + Avs(true, "")), "");
}

TEST(Small_Video_Formats, Describe_Dirac)
{
    std::ostringstream Real;
    Real << std::ifstream(
        Media_Make("-f lavfi -i testsrc2=size=720x576:rate=25 -t 0.2 -c:v vc2", "drc"), std::ios::binary)
                .rdbuf();
    Lines_Expect(Feed_Every_Way<File_Dirac>(Real.str()),
        {"Video 0 Format=Dirac", "Video 0 Width=720", "Video 0 FrameRate=25.000"});

    const auto Unit = [](char Code, const std::string& Data) {
        // 13 is the size of the unit's own header: 4 for the mark, 1 for the code and 4 for each
        // of the two distances.
        return "BBCD"s + Code + Bytes_BE(13 + Data.size(), 4) + Bytes_BE(0, 4) + Data;
    };
    // Version 0.0 with profile and level 0, and base format 8 (000010011 in interleaved Golomb code) as it is.
    const auto Header = Bits({{4, 15}, {7, 3}, {24, 0}});
    // The BB in front of the first BBCD must not throw the search off, and the picture before the
    // header is ignored. Seven bits 0000011 read as 8: the pairs 00, 00 and 01 turn 1 into 2, 4
    // and 9, the last 1 ends the number, and one is taken off. The zeros behind override nothing.
    Lines_Expect(Feed_Every_Way<File_Dirac>("..BB" + Unit(0x0C, "too early") + Unit(0, Header) + Unit(0x0C, "picture")),
        {"Video 0 Width=720", "Video 0 Colorimetry=4:2:2", "Video 0 ScanType=Interlaced",
            "Video 0 PixelAspectRatio=1.091", "Video 0 DisplayAspectRatio=1.364"});
}

TEST(Small_Video_Formats, Describe_Theora)
{
    const auto Header = [](uint32_t Version, uint32_t Pixel_Height) {
        return "\x80theora"s + Bytes_BE(Version, 3) + Bytes_BE(0, 4) + Bytes_BE(720, 3) + Bytes_BE(480, 3) +
               Bytes_BE(0, 2) + Bytes_BE(30000, 4) + Bytes_BE(1001, 4) + Bytes_BE(4, 3) + Bytes_BE(Pixel_Height, 3) +
               Bytes_BE(0, 1) + Bytes_BE(0, 3) + Bytes_BE(0, 2);
    };
    File_Theora Parser;
    // Pixels of 4:3 widen 720/480 to 2.000.
    Lines_Expect(Feed(Parser, Header(0x030201, 3)),
        {"Video 0 Width=720", "Video 0 FrameRate=29.970", "Video 0 DisplayAspectRatio=2.000"});
    File_Theora Other_Version;
    EXPECT_EQ(Feed(Other_Version, Header(0x030100, 3)).find("Video 0 Width"), std::string::npos);
    File_Theora Short;
    // Of 42 bytes 30 are left, which end right behind the frame rate; half a header must report
    // nothing.
    EXPECT_EQ(Feed(Short, Header(0x030201, 3).substr(0, 30)), "");
}
