/*
 * Finds DTS frames in any of four packings of their words and gathers what core frames and
 * extension substreams tell of the sound. Sync_Seek settles the packing in Form, on which the
 * later steps rely. Span_Header_Read then sizes a frame, and Span_Data_Read hands it to the core
 * or the substream reader. Extension blocks are read after the core header and may overwrite its
 * sampling code, the profile and the added channels. The stream is accepted once enough frames
 * were counted or the input's last one is reached.
 */
#include "KeruloLib/Audio/File_Dts.h"

#include <algorithm>
#include <array>

namespace
{
constexpr uint32_t Sync_Core = 0x7FFE8001;
constexpr uint32_t Sync_Substream = 0x64582025;

enum Element : uint8_t
{
    Element_Core,
    Element_Substream,
};

/// How a frame begins. Of a core frame the six bits behind the sync word are set too: a normal frame, without a
/// deficit.
constexpr struct
{
    // Both hold six bytes, the first one highest, and a zero bit in Mask leaves that bit of the
    // frame free. Where the bytes of a word are swapped, the six bits move too: they are in the
    // fifth byte of the first row, but in the sixth of the third.
    uint64_t Mask;
    uint64_t Value;
    bool Word_16;
    bool Big_Endian;
} Beginnings[] = {
    {0xFFFFFFFFFC00, 0x7FFE8001FC00, true, true},
    {0xFFFFFFFF0000, 0x645820250000, true, true},
    {0xFFFFFFFF00FC, 0xFE7F018000FC, true, false},
    {0xFFFFFFFFF7F0, 0x1FFFE80007F0, false, true},
    {0xFFFFFFFFF0F7, 0xFF1F00E8F007, false, false},
};
constexpr size_t Beginning_Size = 6;
constexpr uint64_t Unaccepted_Limit = 8 * 1024 * 1024; ///< the frames that tell what a stream is are no larger

/// By the first byte: whether a frame may begin with it.
constexpr auto Begins_Frame = [] {
    std::array<bool, 256> Table = {};
    // This loses no match as long as the first byte of each Mask is 0xFF.
    for (const auto& Row : Beginnings)
        Table[Row.Value >> 40] = true;
    return Table;
}();
constexpr size_t Core_Header_Size = 16; ///< at most; with 14-bit words it is enough for the frame size

enum Block_Code : uint32_t
{
    Block_Xch = 0x5A5A5A5A,
    Block_Xxch = 0x47004A03,
    Block_X96 = 0x1D95F262,
    Block_Xll = 0x41A29547,
    Block_Xbr = 0x655E315E,
    Block_Lbr = 0x0A801921,
};
constexpr size_t Block_Code_Size = 4;
constexpr uint32_t Block_Codes[] = {Block_Xch, Block_Xxch, Block_X96, Block_Xll, Block_Xbr, Block_Lbr};

constexpr uint8_t Sfreq_96000 = 14;

/// From the first 8 bytes.
size_t Core_Frame_Size(std::span<const uint8_t> Frame)
{
    // Fourteen bits hold the size less one: with 0 in the low bits of byte 5, then 0x3F and 0xF0,
    // they are 0x3FF, so the frame has 1024 bytes. The caller must have 8 bytes at hand.
    return ((Frame[5] & 3u) << 12 | Frame[6] << 4 | Frame[7] >> 4) + 1;
}
}

File_Dts::File_Dts()
{
    Sync_Required = true;
    Sync_Budget = 32768;
    Frame_Count_Limit = 64;
}

bool File_Dts::File_Header_Probe()
{
    if (Span_Left() < 4)
        return false;
    constexpr uint32_t Riff = 0x52494646;
    constexpr uint32_t Program_Stream = 0x000001FD;
    const auto Code = Buffer_Peek_Int32BE();
    // Sync_Seek passes over foreign bytes, so it would find frames inside such a file and take it
    // for a bare stream.
    if (Code != Riff && Code != Program_Stream)
        return true;
    Parse_Reject();
    return false;
}

// ---- Synchronisation

bool File_Dts::Sync_Seek()
{
    // Counts from the first synchronisation, so what lies before it has no limit here. Subparsers
    // and accepted streams are exempt.
    if (!Is_Subparser && !Is_Accepted() && Sync_First_Offset != Unknown &&
        Buffer_Origin + Buffer_Cursor - Sync_First_Offset > Unaccepted_Limit)
    {
        Parse_Reject();
        return false;
    }
    // Stops with up to five bytes left, as a beginning may be cut by the end of the buffer.
    for (; Buffer_Length - Buffer_Cursor >= Beginning_Size; Buffer_Cursor++)
    {
        if (!Begins_Frame[Buffer_Data[Buffer_Cursor]])
            continue;
        const uint64_t Bytes = Integer_BE<Beginning_Size>(Buffer_Data + Buffer_Cursor);
        for (const auto& Row : Beginnings)
            if ((Bytes & Row.Mask) == Row.Value)
            {
                Form = {Row.Word_16, Row.Big_Endian};
                return true;
            }
    }
    return false;
}

/// Players of compact discs want a constant rate: there may be zeros between two frames, and they are no error.
bool File_Dts::Sync_Verify()
{
    if (Buffer_Length - Buffer_Cursor < 4)
        return false;
    // Puts the sync word where Value has it, with the lower 16 bits clear. Once in step, only the
    // sync word and the packing are compared, so a frame with other bits behind it, such as a
    // shorter last one, still passes. Anything else starts a new search, which may change Form.
    const uint64_t Bytes = uint64_t{Integer_BE<4>(Buffer_Data + Buffer_Cursor)} << 16;
    const auto Is_Next = [&](const auto& Row) {
        return Row.Word_16 == Form.Word_16 && Row.Big_Endian == Form.Big_Endian && Bytes == (Row.Value & ~0xFFFFull);
    };
    return std::ranges::any_of(Beginnings, Is_Next) || Sync_Seek();
}

void File_Dts::Span_Header_Read()
{
    if (Form.Is_Native() && Buffer_Peek_Int32BE() == Sync_Substream)
    {
        Substream_Header_Read();
        return;
    }
    const auto Header = Words_Convert(Buffer_Read_Span(Core_Header_Size));
    if (!Span_Is_Healthy())
        return;
    const size_t Frame_Size = Core_Frame_Size(Header);
    // The lower limit makes sure that a complete frame has the whole header that Core_Read takes
    // apart.
    if (Integer_BE<4>(Header.data()) != Sync_Core || Frame_Size < Core_Header_Size)
    {
        Span_Mark_Broken();
        return;
    }
    // Goes back to the sync word, because Core_Read wants the frame with its header. A substream
    // frame is not rewound like this.
    Span_Offset = 0;
    Span_Code_Set(Element_Core);
    // With 14-bit words the frame takes more room: 1024 bytes are 8192 bits, rounded up to 586
    // words, or 1172 bytes.
    Span_Length_Set(Form.Is_Native() ? Frame_Size : (Frame_Size * 8 + Form.Word_Bits() - 1) / Form.Word_Bits() * 2);
}

void File_Dts::Span_Data_Read()
{
    // Set before the count goes up, so the last frame meets the limit whether it is counted below
    // or not.
    if (Buffer_Origin + Buffer_Cursor + Span_Size == Input_Size)
        Frame_Count_Limit = Frame_Count; // this one is the last
    // A substream frame that accompanies a core frame belongs to it and isn't counted on its own.
    if (Span_Code == Element_Core || !Core_Seen)
        Frame_Count++;
    const auto Data = Buffer_Read_Span(Span_Left());
    if (!(Span_Code == Element_Substream ? Substream_Read(Data)
            : Form.Is_Native()           ? Core_Read(Data)
                                         : Core_Converted_Read(Data)))
        Span_Data_Short();
    if (!Span_Is_Healthy() || Stream_Count_Query(Stream_Kind::Audio) || Frame_Count < Frame_Count_Limit)
        return;
    Parse_Accept();
    Parse_Finish();
}

// ---- Core frames

/// In the words of the standard.
std::vector<uint8_t> File_Dts::Words_Convert(std::span<const uint8_t> Words) const
{
    if (Form.Is_Native())
        return {Words.begin(), Words.end()};
    std::vector<uint8_t> Native;
    Native.reserve(Words.size());
    uint32_t Pending = 0;
    size_t Pending_Bits = 0;
    for (size_t Pos = 0; Pos + 1 < Words.size(); Pos += 2)
    {
        const uint32_t High = Words[Pos + (Form.Big_Endian ? 0 : 1)];
        const uint32_t Low = Words[Pos + (Form.Big_Endian ? 1 : 0)];
        // Drops the bits above the word, which with 14-bit words are the upper two. 1F FF E8 00
        // thus becomes the 28 bits 7FFE800: the bytes 7F FE 80 go out and four bits wait for the
        // next word. Fewer than eight bits left at the end are dropped.
        Pending = Pending << Form.Word_Bits() | ((High << 8 | Low) & ((1u << Form.Word_Bits()) - 1));
        for (Pending_Bits += Form.Word_Bits(); Pending_Bits >= 8; Pending_Bits -= 8)
            Native.push_back(static_cast<uint8_t>(Pending >> (Pending_Bits - 8)));
    }
    return Native;
}

bool File_Dts::Core_Converted_Read(std::span<const uint8_t> Words)
{
    auto Native = Words_Convert(Words);
    // The 586 words of a 1024-byte frame convert to 1025 bytes; the extra one must go before the
    // frame is sent on.
    Native.resize(std::min(Native.size(), Core_Frame_Size(Native))); // without what fills up the last word
    Demux_Send(Native.data(), Native.size());
    return Core_Read(Native);
}

/// False when the frame is damaged.
bool File_Dts::Core_Read(std::span<const uint8_t> Frame)
{
    // Set even for a damaged frame, so that substream frames stop being counted from here on.
    Core_Seen = true;
    // The first test has to come first, as the size is itself read from the frame.
    if (Frame.size() < Core_Header_Size || Frame.size() < Core_Frame_Size(Frame))
        return false;
    BitStream Header;
    // The fields have to be taken in this order, as each starts where the one before ends. Even
    // with a checksum they need only 114 of the 128 bits.
    Header.Buffer_Bind(Frame.data(), Core_Header_Size);
    Header.Bits_Discard(32 + 6); // sync word, frame type, deficit samples
    const bool Has_Crc = Header.Bits_Read(1);
    Header.Bits_Discard(7 + 14); // sample blocks, frame size
    Core_Amode = Header.Bits_Read(6);
    Core_Sfreq = Header.Bits_Read(4);
    Core_Rate = Header.Bits_Read(5);
    Header.Bits_Discard(5); // down-mix, dynamic range, time stamp, auxiliary data, HDCD
    Extension_Audio_Id = Header.Bits_Read(3);
    Extension_Audio = Header.Bits_Read(1);
    Header.Bits_Discard(1); // sync words within the audio
    Core_Lfe = Header.Bits_Read(2);
    Header.Bits_Discard(Has_Crc ? 17 : 1); // predictor history, checksum
    Header.Bits_Discard(7);                // interpolator, revision of the encoder, copy history
    Core_Pcmr = Header.Bits_Read(2);
    Core_Es = Header.Bits_Read(1);
    return !Extension_Audio || Core_Extensions_Read(Frame.subspan(Core_Header_Size));
}

/// The blocks behind the audio; false when one that was announced isn't there, or is cut.
bool File_Dts::Core_Extensions_Read(std::span<const uint8_t> Data)
{
    constexpr struct
    {
        uint8_t Audio_Id;
        // An identifier may have two rows, and then both blocks must be there: 3 asks for
        // Block_Xch and Block_X96. One without a row passes unread.
        Block_Code Code;
    } Announced[] = {{0, Block_Xch}, {2, Block_X96}, {3, Block_Xch}, {3, Block_X96}, {6, Block_Xxch}};

    for (const auto& [Audio_Id, Code] : Announced)
    {
        if (Audio_Id != Extension_Audio_Id)
            continue;
        // The audio itself may hold the same bytes, so the last ones count.
        const auto Code_Bytes = {uint8_t(Code >> 24), uint8_t(Code >> 16), uint8_t(Code >> 8), uint8_t(Code)};
        const auto Found = std::ranges::find_end(Data, Code_Bytes);
        const std::span<const uint8_t> Block(Found.begin(), Data.end());
        // When the code isn't found, the block is empty and fails here as well.
        if (Block.size() < Block_Code_Size + 2)
            return false;
        const uint8_t First = Block[Block_Code_Size];
        const uint8_t Second = Block[Block_Code_Size + 1];
        if (Code == Block_Xch)
        {
            // Ten bits, counted from the start of the code: 0x20 and 0x44 give a size of 129 and
            // one more channel.
            const size_t Size = First << 2 | Second >> 6;
            if (Size < 5 || Size > Block.size())
                return false;
            Extension_Channels = Second >> 2 & 0xF;
        }
        else if (Code == Block_Xxch)
            Extension_Channels = Second >> 6;
        else
        {
            // Replaces the code that Core_Read has just taken from the header, so this must run
            // after it.
            Core_Sfreq = Sfreq_96000;
            Profile = u"96/24";
        }
    }
    return true;
}

// ---- Frames of the extension substream

void File_Dts::Substream_Header_Read()
{
    Buffer_Skip_Bytes(4);
    const auto Header = Buffer_Read_Span(6); // looked at first: the sizes
    if (!Span_Is_Healthy())
        return;
    const bool Is_Large = Header[1] & 0x20;
    // Five bytes from the second on: two bits of index, the flag, then both sizes less one. They
    // have 8 and 16 bits, or 12 and 20 when the flag is set.
    const uint64_t Sizes = Integer_BE<5>(Header.data() + 1);
    const size_t Header_Size = (Is_Large ? Sizes >> 25 & 0xFFF : Sizes >> 29 & 0xFF) + 1;
    const uint32_t Frame_Size = (Is_Large ? Sizes >> 5 & 0xFFFFF : Sizes >> 13 & 0xFFFF) + 1;
    // Back to the byte with the index, since Substream_Fields_Read goes through the same bits
    // again.
    Span_Offset = 5;
    // A header that ends here or earlier would make the subtractions below wrap.
    if (Header_Size <= Span_Offset || Header_Size > Frame_Size)
    {
        Span_Mark_Broken();
        return;
    }
    if (Header_Size - Span_Offset > Span_Left())
    {
        Span_Data_Short();
        return;
    }

    Substream_Frame_Size = Frame_Size;
    {
        // Holds the fields to the rest of the header, and ends with the block, before the length
        // of the whole frame is set.
        const Span_Narrow Fields(*this, Header_Size - Span_Offset);
        Bits_Attach();
        Substream_Fields_Read(Is_Large);
    }
    Span_Code_Set(Element_Substream);
    Span_Length_Set(Frame_Size);
}

void File_Dts::Substream_Fields_Read(bool Is_Large)
{
    const size_t Size_Bits = Is_Large ? 20 : 16;
    const size_t Substreams = Bits_Read_U8(2) + 1u;
    Bits_Skip(1 + (Is_Large ? 12 : 8) + Size_Bits);
    const bool Has_Static_Fields = Bits_Read_Flag();
    size_t Assets = 1;
    if (Has_Static_Fields)
    {
        Bits_Skip(2); // clock
        const uint8_t Duration = Bits_Read_U8(3) + 1;
        if (Bits_Read_Flag())
            Bits_Skip(36); // time stamp
        const size_t Presentations = Bits_Read_U8(3) + 1u;
        Assets = Bits_Read_U8(3) + 1u;
        size_t Active = 0;
        // Each presentation has a mask with one bit for each substream, and each bit set there
        // brings another 8 bits. Two presentations with one bit set in each make 16 to skip.
        for (size_t Presentation = 0; Presentation < Presentations; Presentation++)
            Active += static_cast<size_t>(std::popcount(Bits_Read_U8(Substreams)));
        Bits_Skip(Active * 8);
        if (Bits_Read_Flag()) // mixing
        {
            Bits_Skip(2);
            const size_t Mask_Bits = (Bits_Read_U8(2) + 1u) * 4;
            // The codes 1 and 2 mean masks of 8 bits and three of them, so 24 bits are skipped.
            Bits_Skip((Bits_Read_U8(2) + 1u) * Mask_Bits);
        }
        if (Span_Is_Healthy())
            Frame_Duration_Code = Duration;
    }
    Bits_Skip(Assets * Size_Bits);
    // Without static fields one asset is assumed. With several, the values of the last one that is
    // read soundly remain.
    for (; Assets && Span_Is_Healthy(); Assets--)
        Substream_Asset_Read(Has_Static_Fields);
}

void File_Dts::Substream_Asset_Read(bool Has_Static_Fields)
{
    // Taken before the size is read, because the size counts its own bits too.
    const size_t Left = Bits_Left();
    const size_t Size = (Bits_Read_U16(9) + 1u) * 8;
    Bits_Skip(3); // index
    if (Has_Static_Fields)
    {
        if (Bits_Read_Flag())
            Bits_Skip(4); // type
        if (Bits_Read_Flag())
            Bits_Skip(24); // language
        if (Bits_Read_Flag())
            Bits_Skip((Bits_Read_U16(10) + 1u) * 8); // text
        const uint8_t Resolution = Bits_Read_U8(5) + 1;
        const auto Sampling_Code = Bits_Read_U8(4);
        const uint16_t Channels = Bits_Read_U8(8) + 1;
        // An asset without a mask of its own keeps the one known so far.
        uint16_t Mask = Speaker_Mask;
        if (Bits_Read_Flag()) // a loudspeaker for each channel
        {
            // One bit from three channels on and a second from seven on: none for stereo, one for
            // six channels, two for eight.
            Bits_Skip((Channels > 2) + (Channels > 6)); // whether a down-mix is embedded
            if (Bits_Read_Flag())
                Mask = Bits_Read_U16((Bits_Read_U8(2) + 1u) * 4);
        }
        if (!Span_Is_Healthy())
            return;
        // Stored together and only after the check, so a header that breaks off leaves the earlier
        // values whole.
        Asset_Resolution = Resolution;
        Asset_Sampling_Code = Sampling_Code;
        Asset_Channels = Channels;
        Speaker_Mask = Mask;
    }
    const size_t Used = Left - Bits_Left();
    // Passes over the fields that aren't read here, so the next asset starts at its own place. The
    // minimum keeps a wrong size within the header.
    if (Used < Size)
        Bits_Skip(std::min(Size - Used, Bits_Left()));
}

bool File_Dts::Substream_Read(std::span<const uint8_t> Data)
{
    // Data starts behind the header, so the header's size is added before the comparison.
    if (Span_Header_Size + Data.size() < Substream_Frame_Size)
        return false;
    while (!Data.empty())
    {
        if (Data.size() < Block_Code_Size)
            return false;
        // Starts behind the block's own code, then goes byte by byte to the next known one, as a
        // block's length isn't read. Without another code the block takes all that is left. Either
        // way what follows is empty or starts with a whole code, so only the first round can fail
        // for want of bytes.
        size_t End = Block_Code_Size;
        while (End + Block_Code_Size <= Data.size() &&
               !std::ranges::count(Block_Codes, Integer_BE<Block_Code_Size>(&Data[End])))
            End++;
        if (End + Block_Code_Size > Data.size())
            End = Data.size();
        Substream_Block_Read(Integer_BE<Block_Code_Size>(Data.data()), Data.first(End).subspan(Block_Code_Size));
        Data = Data.subspan(End);
    }
    return true;
}

void File_Dts::Substream_Block_Read(uint64_t Code, std::span<const uint8_t> Block)
{
    // Blocks come in the order of the frame, and a later one may replace the profile of an earlier
    // one. An unknown code names a profile only where there is none yet.
    switch (Code)
    {
    case Block_Xch:
        Extension_Channels = 1;
        break;
    case Block_Xxch:
        if (Block.size() < 2)
            return;
        Extension_Channels = Block[1] >> 6;
        break;
    case Block_X96:
        Core_Sfreq = Sfreq_96000;
        Profile = u"HRA";
        break;
    case Block_Xll:
        Profile = u"MA";
        break;
    case Block_Xbr:
        Profile = u"HRA";
        break;
    case Block_Lbr:
        Profile = u"Express";
        break;
    default:
        if (Profile.empty())
            Profile = u"HD";
    }
    // Reached without a profile only after the blocks that add channels, which don't set one
    // themselves.
    if (Profile.empty())
        Profile = u"HRA";
}
