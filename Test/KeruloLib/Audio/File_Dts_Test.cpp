/*
 * Assembles DTS frames bit by bit and checks how the parser describes them, or that it returns
 * nothing. Core frames and substream frames are built separately, then joined, repeated or
 * repacked into other word formats, so that one core serves many cases. Extensions of the core sit
 * at the end of its frame, while the blocks of a substream follow its header. The size fields are
 * computed from the same lengths as the data, so a helper that changes a length must keep both in
 * step.
 */
#include "KeruloLib/Audio/File_Dts.h"
#include "KeruloLib/Framework/Feed_Help.h"

using namespace std::string_literals;

namespace
{
constexpr size_t Core_Size = 512;

// The defaults are codes, not values: with them a core is expected to show five channels plus LFE,
// 48000 Hz and 1509750 bit/s.
struct Core_Header
{
    uint8_t Amode = 9;
    uint8_t Sfreq = 13;
    uint8_t Rate = 24;
    uint8_t Extension_Id = 0;
    bool Extension = false;
    bool Es = false;
};

/// 5.1 channels, unless the header says otherwise; the frame ends with the extension.
std::string Core_Frame(const Core_Header& Header = {}, const std::string& Extension = {})
{
    // The frame size is stored minus one, so 512 bytes are written as 511.
    auto Frame = Bits_BE({{0x7FFE8001, 32}, {0x3F, 6}, {0, 1}, {15, 7}, {Core_Size - 1, 14}, {Header.Amode, 6},
        {Header.Sfreq, 4}, {Header.Rate, 5}, {0, 5}, {Header.Extension_Id, 3}, {Header.Extension, 1}, {0, 1}, {1, 2},
        {0, 1}, {0, 7}, {2, 2}, {Header.Es, 1}, {0, 10}});
    // Filler is cut short by the length of the extension, which keeps the frame at 512 bytes and
    // matches the size field. An extension that leaves no room for the header bits would cut into
    // them.
    Frame.resize(Core_Size - Extension.size(), '\x33');
    return Frame + Extension;
}

/// With one asset: 24 bits, 96 kHz, 8 channels.
std::string Substream_Frame(const std::string& Blocks, bool Is_Large = false, uint16_t Speakers = 0x004F)
{
    constexpr size_t Header_Size = 40;
    const size_t Size = Header_Size + Blocks.size();
    const size_t Size_Bits = Is_Large ? 20 : 16;
    auto Frame = Bits_BE({{0x64582025, 32}, {0, 8}, {0, 2}, {Is_Large, 1}, {Header_Size - 1, Is_Large ? 12 : 8},
        {Size - 1, Size_Bits}, {1, 1}, {0, 2}, {0, 3}, {1, 1}, {0, 36}, {0, 3}, {0, 3}, {1, 1}, {0, 8}, {0, 1},
        {Blocks.size() - 1, Size_Bits}, {10, 9}, {0, 3}, {0, 3}, {23, 5}, {13, 4}, {7, 8}, {1, 1}, {0, 2}, {1, 1},
        {3, 2}, {Speakers, 16}});
    // The written bits fill at most 26 bytes; zeros pad them to the 40 that the header size field
    // promises.
    Frame.resize(Header_Size);
    return Frame + Blocks;
}

std::string Block(uint32_t Code)
{
    return Bytes_BE(Code, 4) + std::string(60, '\x11');
}

std::string Repeat(const std::string& Bytes, size_t Count)
{
    std::string Result;
    while (Count--)
        Result += Bytes;
    return Result;
}

/// The frame in words of so many bits, with zeros behind it as on a compact disc.
std::string Words_Make(const std::string& Frame, size_t Word_Bits, bool Big_Endian)
{
    std::string Words;
    for (size_t Bit = 0; Bit < Frame.size() * 8; Bit += Word_Bits)
    {
        uint32_t Word = 0;
        // Bits are copied from the highest down, and positions behind the frame give zeros. A
        // frame of 4096 bits doesn't divide by 14, so its 293rd word is filled up this way.
        for (size_t Pos = Bit; Pos < Bit + Word_Bits; Pos++)
            Word = Word << 1 | (Pos / 8 < Frame.size() ? Frame[Pos / 8] >> (7 - Pos % 8) & 1 : 0);
        // A 14-bit sample is stored in 16 bits with its sign extended. The second word of the sync
        // code 0x7FFE8001 is 0x2800, whose top bit is set, so it becomes 0xE800; the first,
        // 0x1FFF, stays as it is.
        if (Word_Bits == 14 && Word & 0x2000)
            Word |= 0xC000; // the sign goes on
        Words += Big_Endian ? Bytes_BE(Word, 2) : Bytes_LE(Word, 2);
    }
    return Words + std::string(100, '\0');
}

constexpr uint32_t Xll = 0x41A29547;
constexpr uint32_t Xbr = 0x655E315E;
constexpr uint32_t Xch = 0x5A5A5A5A;
constexpr uint32_t Lbr = 0x0A801921;
}

TEST(File_Dts, Streams)
{
    const auto Core = Core_Frame();
    // The size field of 64 covers the whole block: 4 bytes of code, 2 of packed bits and 58 zeros.
    // In the case with a second code in front, the filler behind that code reads as size 68
    // although 128 bytes remain up to the end of the frame.
    const auto Xch_Block = Bytes_BE(Xch, 4) + Bits_BE({{64, 10}, {1, 4}}) + std::string(58, '\0');
    const auto X96_Block = Bytes_BE(0x1D95F262, 4) + std::string(28, '\0');
    // A substream frame with one block has 40 + 64 = 104 bytes, and at 93.75 frames a second these
    // are 78000 bit/s. The low rate case shows this alone, the high resolution case on top of the
    // core: 1509750 + 78000 = 1587750. The low rate case also keeps 8 channels although its mask
    // 0x0044 names four speakers, so the count comes from its own field.
    const struct
    {
        const char* What;
        std::string Bytes;
        std::initializer_list<const char*> Lines;
    } Cases[] = {
        {"core", Repeat(Core, 70),
            {"Format=DTS", "Codec=DTS", "BitRate_Mode=CBR", "BitRate=1509750", "SamplingRate=48000", "Channel(s)=6",
                "ChannelPositions=Front: L C R, Side: L R, LFE", "ChannelPositions/String2=3/2/0.1", "Resolution=24"}},
        {"a short file", Repeat(Core, 3), {"Format=DTS", "Channel(s)=6"}},
        {"bytes swapped", Repeat(Words_Make(Core, 16, false), 70), {"Format_Profile=LE", "Channel(s)=6"}},
        {"14 bits", Repeat(Words_Make(Core, 14, true), 70), {"Format_Profile=14", "Channel(s)=6"}},
        {"14 bits, bytes swapped", Repeat(Words_Make(Core, 14, false), 70), {"Format_Profile=LE / 14", "Channel(s)=6"}},
        {"ES", Repeat(Core_Frame({.Es = true}), 3), {"Format_Profile=ES", "Codec=DTS"}},
        // The audio holds the same four bytes; those at the end count.
        {"channel behind", Repeat(Core_Frame({.Extension = true}, Block(Xch) + Xch_Block), 3),
            {"Channel(s)=7", "ChannelPositions=Front: L C R, Side: L R, Back: C, LFE",
                "ChannelPositions/String2=3/2/1.1"}},
        {"both extensions", Repeat(Core_Frame({.Extension_Id = 3, .Extension = true}, Xch_Block + X96_Block), 3),
            {"Format_Profile=96/24", "Channel(s)=7", "SamplingRate=96000"}},
        {"lossless", Repeat(Core + Substream_Frame(Block(Xbr) + Block(Xll) + Block(Xch)), 70),
            {"Format_Profile=MA", "Codec=DTS-HD", "BitRate_Mode=VBR", "SamplingRate=96000", "Channel(s)=8",
                "Resolution=24", "ChannelPositions=Front: L C R, Side: L R, Back: L R, LFE",
                "ChannelPositions/String2=3/2/2.1"}},
        {"high resolution", Repeat(Core + Substream_Frame(Block(Xbr), true), 3),
            {"Format_Profile=HRA", "BitRate=1587750"}},
        {"low rate", Repeat(Substream_Frame(Block(Lbr), false, 0x0044), 3),
            {"Format_Profile=Express", "BitRate=78000", "Channel(s)=8", "ChannelPositions=, Side: L R, Back: L R"}},
    };
    for (const auto& [What, Bytes, Lines] : Cases)
    {
        const auto Found = Feed_Every_Way<File_Dts>(Bytes);
        for (const std::string Line : Lines)
            EXPECT_NE(Found.find("Audio 0 " + Line + "\n"), std::string::npos) << What << ": " << Line << "\nin\n"
                                                                               << Found;
    }
}

TEST(File_Dts, Rejects)
{
    const auto Core = Core_Frame();
    // The zeros need the s suffix, because a plain literal would end at the first of them. The
    // last input is 32 words of 14 bits, which carry just 56 of the frame's 512 bytes.
    const std::string Cases[] = {
        "RIFF" + Repeat(Core, 70),
        Repeat(Core, 10) + "x",                                                  // cut within a frame
        Repeat(Core_Frame({.Extension = true}), 10),                             // without the block that it announces
        Repeat(Core_Frame({.Extension = true}, Bytes_BE(Xch, 4) + "\0\0"s), 10), // whose size is 0
        Bytes_BE(0x64582025, 4) + "\0\0\0\0\0\0\0\0"s,                           // a substream smaller than its header
        Words_Make(Core, 14, true).substr(0, 64),
    };
    for (const auto& Bytes : Cases)
        EXPECT_EQ(Feed_Every_Way<File_Dts>(Bytes), "");
}
