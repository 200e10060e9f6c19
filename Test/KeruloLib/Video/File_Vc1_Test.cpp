/*
 * Checks File_Vc1 with streams packed bit by bit. Stream makes the sequence header and the entry
 * point, Frame makes what follows, and Describe feeds the joined bytes and picks report lines.
 * Frame only suits a Stream with Interlaced set, because its coding mode, field order and repeat
 * bits depend on flags in that header. In Bit_Fields a value stands before its size.
 */
#include "KeruloLib/Video/File_Vc1.h"

#include "KeruloLib/Framework/Feed_Help.h"

using namespace std::string_literals;

namespace
{
/// An advanced stream of 1920x1080, up to its first frame.
struct Stream
{
    // A code, not a rate: 2 stands for 25 and 3 for 30, which a Rate_Denominator of 2 divides by
    // 1.001 to give 29.970.
    unsigned Rate_Numerator = 2;
    unsigned Rate_Denominator = 1;
    bool Interlaced = false;
    unsigned Aspect = 1;
    bool Buffers = false;

    std::string Bytes() const
    {
        // Sizes are stored halved and less one: 1920 / 2 - 1 = 959 and 1080 / 2 - 1 = 539.
        Bit_Fields Fields = {{3, 2}, {3, 3}, {1, 2}, {0, 9}, {959, 12}, {539, 12}, {Interlaced, 1}, {Interlaced, 1},
            {0, 4}, {1, 1}, {0, 28}, {1, 1}, {Aspect, 4}};
        if (Aspect == 15)
            Fields.push_back({0x0400, 16});
        Fields.insert(Fields.end(), {{0b10, 2}, {Rate_Numerator, 8}, {Rate_Denominator, 4}, {0, 1}, {Buffers, 1}});
        // Two buffers: (99 + 1) * 2^(3 + 4) bits are 1600 bytes, and 199 gives 3200 likewise.
        if (Buffers)
            Fields.insert(Fields.end(), {{2, 5}, {0, 4}, {3, 4}, {0, 16}, {99, 16}, {0, 16}, {199, 16}});
        Fields.push_back({1, 1});
        // With buffers the entry point has a byte for each of the two; without these 16 bits the
        // rest would shift.
        const Bit_Fields Entry = {{0, 13}, {0, Buffers ? 16 : 0}, {0, 3}, {1, 1}};
        return "\0\0\1\x0F"s + Bits_BE(Fields) + "\0\0\1\x0E"s + Bits_BE(Entry);
    }
};

// A prefix code: Progressive takes one bit and the others two, so Frame picks the size by Mode.
enum Coding : uint8_t
{
    Progressive = 0b0,
    In_Frame = 0b10,
    In_Fields = 0b11,
};

/// A P frame of an interlaced stream, or a B frame.
std::string Frame(Coding Mode, bool Top_First = true, bool Repeated = false, bool Bidirectional = false)
{
    Bit_Fields Fields = {{Mode, Mode == Progressive ? 1 : 2}};
    if (Mode == In_Fields)
        Fields.push_back({Bidirectional ? 4 : 2, 3});
    else
        Fields.push_back({Bidirectional ? 0b10 : 0, Bidirectional ? 2 : 1});
    Fields.insert(Fields.end(), {{Top_First, 1}, {Repeated, 1}, {0x5555, 16}});
    return "\0\0\1\x0D"s + Bits_BE(Fields);
}

std::string Describe(const std::string& Bytes, std::initializer_list<const char*> Fields)
{
    return Lines_Of(Feed_Every_Way<File_Vc1>(Bytes), Fields);
}
}

TEST(File_Vc1, Sequence_Headers)
{
    const auto Pictures = "\0\0\1\x0D\x55\x55"s;
    EXPECT_EQ(Describe(Stream().Bytes() + Pictures, {"Format", "Format_Profile", "Width", "Height", "PixelAspectRatio",
                                                        "FrameRate", "ScanType", "Colorimetry"}),
        "Format=VC-1\nFormat_Profile=AP@L3\nWidth=1920\nHeight=1080\nPixelAspectRatio=1.000\nFrameRate=25.000\n"
        "Colorimetry=4:2:0\nScanType=Progressive\n");
    EXPECT_EQ(
        Describe(Stream{.Rate_Numerator = 3, .Rate_Denominator = 2, .Aspect = 5, .Buffers = true}.Bytes() + Pictures,
            {"FrameRate", "PixelAspectRatio", "BufferSize"}),
        "PixelAspectRatio=1.212\nFrameRate=29.970\nBufferSize=1600 / 3200\n");
    EXPECT_EQ(Describe(Stream{.Aspect = 15}.Bytes() + Pictures, {"PixelAspectRatio"}), "PixelAspectRatio=1.000\n");
    // A header with something behind it, and frames without any.
    EXPECT_EQ(Describe("\0\0\1\x0F\xC0\1\1\1\1\1\1\1\1\1\1\1\1"s + Pictures + Pictures, {"Format"}), "");
}

TEST(File_Vc1, Interlaced_Frames_And_Film)
{
    const auto Scan = [](const std::vector<std::string>& Frames) {
        std::string Bytes = Stream{.Rate_Numerator = 3, .Rate_Denominator = 2, .Interlaced = true}.Bytes();
        for (const auto& Each : Frames)
            Bytes += Each;
        return Describe(Bytes, {"ScanType", "ScanOrder", "FrameRate"});
    };
    EXPECT_EQ(Scan({Frame(In_Fields), Frame(In_Frame)}), "FrameRate=29.970\nScanType=Interlaced\nScanOrder=TFF\n");
    EXPECT_EQ(Scan({Frame(In_Fields, false), Frame(Progressive)}), "FrameRate=29.970\nScanType=Mixed\nScanOrder=BFF\n");

    // Shown as T2 T3 B2 B3; each pair is decoded the other way round, since the first one is a B frame.
    std::vector<std::string> Film;
    // Decoded order is T3 T2 B3 B2. Four frames fill 3 + 2 + 3 + 2 = 10 fields, or five frames of
    // video, so 29.970 becomes 23.976. The fourth is coded as fields, yet the result must stay
    // progressive.
    for (int Count = 0; Count < 5; Count++)
        Film.insert(Film.end(), {Frame(Progressive, true, true), Frame(Progressive, true, false, true),
                                    Frame(Progressive, false, true), Frame(In_Fields, false, false, true)});
    EXPECT_EQ(Scan(Film), "FrameRate=23.976\nScanType=Progressive\nScanOrder=2:3 Pulldown\n");
}

TEST(File_Vc1, Codec_Data_Of_Containers)
{
    // Both switches must be set before feeding, as these bytes have no start code to find. They
    // hold no size either, so no Width is expected.
    File_Vc1 Parser;
    Parser.Header_Without_Start_Code = true;
    Parser.Sync_Required = false;
    EXPECT_EQ(Lines_Of(Feed(Parser, "\x4E\x29\x1A\x01"), {"Format_Profile", "Codec", "Width"}),
        "Format_Profile=MP\nCodec=WMV3\n");
}
