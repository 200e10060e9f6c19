/*
 * Makes AC-3, E-AC-3, TrueHD and MLP frames field by field and checks what File_Ac3 reports for
 * them, whether alone, mixed, damaged or described by an MPEG-4 box. Frame_Make pads the AC-3
 * kinds and gives them a valid checksum, while Access_Unit wraps a TrueHD or MLP sync. The last
 * two tests drive the parser by hand, because its flags must be set before the first feed.
 */
#include "KeruloLib/Audio/File_Ac3.h"
#include "KeruloLib/Framework/Feed_Help.h"

using namespace std::string_literals;

namespace
{
/// A header, filled up with zeros to the frame's size and closed by its checksum.
std::string Frame_Make(const Bit_Fields& Header, size_t Size)
{
    auto Frame = Bits_BE(Header);
    Frame.resize(Size - 2);
    uint16_t Crc = 0;
    // The checksum leaves out the two bytes of the sync word. It starts at 0 and takes the highest
    // bit first, so running it on over its own two bytes yields 0.
    for (size_t Pos = 2; Pos < Frame.size(); Pos++)
        for (int Bit = 7; Bit >= 0; Bit--)
        {
            const bool Carry = (Crc >> 15 ^ Frame[Pos] >> Bit) & 1;
            Crc = static_cast<uint16_t>(Crc << 1 ^ (Carry ? 0x8005 : 0));
        }
    return Frame + Bytes_BE(Crc, 2);
}

/// 5.1 channels, 448 kbit/s at 48 kHz; the first audio block has a gain.
std::string Ac3_Frame()
{
    // Code 30 at 48 kHz means 448 kbit/s, and a frame has 1536 samples: 448000 * 1536 / 48000 / 8
    // = 1792 bytes. The gains 0xE0 and 0x20 stand for -12.04 and 6.02 dB.
    return Frame_Make({{0x0B77, 16}, {0, 16}, {0, 2}, {30, 6}, {8, 5}, {0, 3}, {7, 3}, {0, 4}, {1, 1}, {27, 5}, {1, 1},
                          {0xE0, 8}, {0, 7}, {0, 10}, {1, 1}, {0x20, 8}},
        1792);
}

std::string Eac3_Frame(uint8_t Type, uint8_t Substream, uint16_t Channel_Map = 0, uint8_t Rate = 0, size_t Size = 768)
{
    // The length field counts 16-bit words less one, 383 for 768 bytes, so Size must be even. With
    // Rate 3 the next two bits select a lower rate, 1 being 22050 Hz; otherwise they are 3, for
    // six blocks.
    return Frame_Make({{0x0B77, 16}, {Type, 2}, {Substream, 3}, {Size / 2 - 1, 11}, {Rate, 2}, {Rate == 3 ? 1 : 3, 2},
                          {7, 3}, {1, 1}, {16, 5}, {0, 6}, {Channel_Map != 0, 1}, {Channel_Map, 16}},
        Size);
}

/// A unit with one substream, after a major sync or without one.
std::string Access_Unit(const Bit_Fields& Major_Sync, size_t Extra_Data = 0)
{
    const auto Sync = Bits_BE(Major_Sync);
    // The 5 is the end of the substream in 16-bit words, its 10 bytes, so Extra_Data lies behind
    // it.
    const auto Payload = Bytes_BE(5, 2) + std::string(10 + Extra_Data, '\x55');
    // The length is in 16-bit words too and includes the 4 bytes in front: without a major sync it
    // is (0 + 12 + 4) / 2 = 8.
    return Bytes_BE((Sync.size() + Payload.size() + 4) / 2, 2) + "\0\0"s + Sync + Payload;
}

std::string Repeat(const std::string& Bytes, size_t Count)
{
    std::string Result;
    while (Count--)
        Result += Bytes;
    return Result;
}

// The peak rate of 800 is in sixteenths of a bit per sample: 800 * 48000 / 16 = 2400000 bit/s. The
// bits of 0x000F are left and right, centre, LFE and the surround pair, so six channels.
const Bit_Fields Truehd_Sync = {{0xF8726FBA, 32}, {0, 4}, {0, 15}, {0x000F, 13}, {0, 48}, {0x8000 | 800, 16}, {1, 4},
    {0, 4}, {0, 32}, {0, 32}, {0, 24}};
const Bit_Fields Truehd_Objects_Sync = {{0xF8726FBA, 32}, {0, 4}, {0, 15}, {0x000F, 13}, {0, 48}, {0x8000 | 800, 16},
    {1, 4}, {0, 4}, {0, 32}, {0, 32}, {1, 8}, {1, 4}, {0, 28}, {0, 16}};
const Bit_Fields Mlp_Sync = {{0xF8726FBB, 32}, {2, 4}, {0, 4}, {1, 4}, {0, 4}, {0, 11}, {1, 5}, {0, 48}, {0x8000, 16},
    {1, 4}, {0, 4}, {0, 32}, {0, 32}, {0, 24}};
}

TEST(File_Ac3, Streams)
{
    const auto Ac3 = Ac3_Frame();
    auto Damaged = Ac3;
    // This byte is padding, so the header stays readable and only the checksum fails. Passing over
    // such a frame at the start accounts for the delay of 32 ms, 1536 samples at 48 kHz.
    Damaged[1000] = 1;
    const struct
    {
        const char* What;
        std::string Bytes;
        std::initializer_list<const char*> Lines;
    } Cases[] = {
        {"AC-3", Repeat(Ac3, 3),
            {"Format=AC-3", "Codec=AC3", "SamplingRate=48000", "BitRate=448000", "BitRate_Mode=CBR", "Channel(s)=6",
                "ChannelPositions=Front: L C R, Side: L R, LFE", "ChannelPositions/String2=3/2/0.1", "dialnorm=-27",
                "compr=-12.04", "dynrng=6.02", "dynrng/String=6.02 dB"}},
        {"a damaged frame first", Damaged + Repeat(Ac3, 2), {"Format=AC-3", "Delay=32"}},
        {"a damaged frame later", Repeat(Ac3, 2) + Damaged + Ac3, {"Format=AC-3", "Channel(s)=6"}},
        {"E-AC-3", Repeat(Eac3_Frame(0, 0), 3),
            {"Format=E-AC-3", "Codec=AC3+", "BitRate=192000", "Channel(s)=6", "dialnorm=-31"}},
        {"at 24 kHz", Repeat(Eac3_Frame(0, 0, 0, 3), 3), {"SamplingRate=22050", "BitRate=88200"}},
        // The second frame has the surround channels again, and two behind them.
        {"7.1 in two frames", Repeat(Eac3_Frame(0, 0) + Eac3_Frame(1, 0, 0x1A00, 0, 256), 3),
            {"BitRate=256000", "Channel(s)=8", "ChannelPositions=Front: L C R, Side: L R, Back: L R, LFE"}},
        {"7.1 with AC-3 first", Repeat(Ac3 + Eac3_Frame(1, 0, 0x1A00, 0, 256), 3),
            {"Format=E-AC-3", "BitRate=512000", "Channel(s)=8"}},
        {"another program along", Repeat(Eac3_Frame(0, 0) + Eac3_Frame(0, 1) + Eac3_Frame(1, 0, 0x0200), 3),
            {"Channel(s)=6"}},
        {"TrueHD with a core", Repeat(Ac3 + Access_Unit(Truehd_Sync) + Access_Unit({}), 3),
            {"Format=AC-3", "Format_Profile=TrueHD / Core", "Codec=TrueHD", "BitRate=Variable / 448000",
                "BitRate_Maximum=2400000 / 448000", "SamplingRate=48000", "Channel(s)=6"}},
        {"TrueHD with objects", Repeat(Ac3 + Access_Unit(Truehd_Objects_Sync, 40) + Access_Unit({}), 30),
            {"Format_Profile=TrueHD / Core", "Channel(s)=6"}},
        {"MLP", Repeat(Access_Unit(Mlp_Sync), 3),
            {"Format=MLP", "Channel(s)=2", "SamplingRate=96000", "Resolution=24"}},
    };
    for (const auto& [What, Bytes, Lines] : Cases)
    {
        const auto Found = Feed_Every_Way<File_Ac3>(Bytes);
        for (const std::string Line : Lines)
            EXPECT_NE(Found.find("Audio 0 " + Line + "\n"), std::string::npos) << What << ": " << Line << "\nin\n"
                                                                               << Found;
    }
}

TEST(File_Ac3, Rejects)
{
    auto Reserved = Ac3_Frame();
    // Byte 5 holds the 5-bit version above three other bits, so this turns version 8 into 9.
    Reserved[5] = 9 << 3;
    for (const auto& Bytes : {"\x1A\x45\xDF\xA3"s + Ac3_Frame(), Reserved, Repeat(Access_Unit(Truehd_Sync), 3)})
        EXPECT_EQ(Feed_Every_Way<File_Ac3>(Bytes), "");
}

/// Without a frame that can be read, the box of an MPEG-4 track tells what it knows. Frames tell more.
TEST(File_Ac3, Boxes)
{
    // The first box ends with rate code 14, 384 kbit/s. The second says stereo at 192 kbit/s,
    // which the frame overrules with 6 channels and 448000.
    const struct
    {
        bool Is_Eac3;
        std::string Box;
        std::string Sample;
        std::initializer_list<const char*> Lines;
    } Cases[] = {
        {false, "\x10\x3D\xC0"s, "", {"Format=AC-3", "Channel(s)=6", "BitRate=384000"}},
        {false, "\x10\x11\x40"s, Ac3_Frame(), {"Channel(s)=6", "BitRate=448000"}},
        {true, "\x06\x00\x20\x0F\x00"s, "", {"Format=E-AC-3", "Channel(s)=6"}},
        {true, "\x06\x00\x20\x0F\x00\x01\x10"s, Eac3_Frame(0, 0), {"Format=E-AC-3", "BitRate=192000"}},
    };
    for (const auto& [Is_Eac3, Box, Sample, Lines] : Cases)
    {
        File_Ac3 Parser;
        (Is_Eac3 ? Parser.Box_Eac3_Pending : Parser.Box_Ac3_Pending) = true;
        Parser.Payload_Whole = true;
        Parser.Sync_Required = false;
        Analysis_Settings Settings;
        Parser.Stream_Tables_Attach(&Settings);
        Parser.Input_Open();
        for (const auto& Bytes : {Box, Sample})
            Parser.Input_Feed(reinterpret_cast<const uint8_t*>(Bytes.data()), Bytes.size());
        Parser.Input_Close();
        const auto Found = Streams_Text(Parser);
        for (const std::string Line : Lines)
            EXPECT_NE(Found.find("Audio 0 " + Line + "\n"), std::string::npos) << Line << "\nin\n" << Found;
    }
}

/// Within a container nothing bounds the search. Each of these sync words seems to begin a frame of 1776 bytes.
TEST(File_Ac3, Sync_Words_And_Nothing_Else)
{
    // Read as an E-AC-3 header, the sync word that follows gives a length field of 0x377, so (887
    // + 1) * 2 = 1776 bytes.
    std::string Packet;
    while (Packet.size() < 600'000)
        Packet += "\x0B\x77";
    File_Ac3 Parser;
    Parser.Is_Subparser = true;
    Parser.Input_Open();
    for (int Count = 0; Count < 100; Count++)
        Parser.Input_Feed(reinterpret_cast<const uint8_t*>(Packet.data()), Packet.size());
    // Asked before any Input_Close: after 60 MB without a frame the parser must have given up by
    // itself.
    EXPECT_TRUE(Parser.Is_Finished());
    EXPECT_FALSE(Parser.Is_Accepted());
}
