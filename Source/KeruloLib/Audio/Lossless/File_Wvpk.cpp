/*
 * Finds WavPack blocks and keeps what their headers and sub-blocks say about the sound. In a file
 * two counted blocks are enough to accept it, or fewer where the audio ends; reading may then jump
 * near the end, and blocks with samples read from then on decide the duration instead of the
 * stated total. From a container the first buffer gives the version and later ones a frame each,
 * without a search. The readers only store values, which Audio_Populate and Audio_Conclude turn
 * into fields.
 */
#include "KeruloLib/Audio/Lossless/File_Wvpk.h"

#include "KeruloLib/Framework/Channel_Mask.h"

#include <algorithm>

namespace
{
constexpr std::string_view Signature = "wvpk";
constexpr uint64_t End_Distance = 512 * 1024;
/// Blocks without sound are few, and stand at the beginning and the end.
constexpr uint64_t Soundless_Limit = 4 * 1024 * 1024;

// Flags_Keep shifts out the fields of several bits itself: bytes per sample in bits 0 and 1, the
// rate index in bits 23 to 26.
enum Block_Flag : uint32_t
{
    Flag_Mono = 1 << 2,
    Flag_Hybrid = 1 << 3,
    Flag_First_Of_Frame = 1 << 11,
    Flag_Last_Of_Frame = 1 << 12,
    Flag_Dsd = 1U << 31,
};

constexpr uint32_t Configuration_Extra_Mode = 0x20000;
constexpr struct
{
    uint32_t Flag;
    std::u16string_view Text;
} Options[] = {
    {0x1, u" -?"},
    {0x2, u" -f"},
    {0x4, u" -?"},
    {0x8, u" -h"},
    {0x10, u" -hh"},
    {0x20, u" -?(bitrate is kbps, not bits/sample)"},
    {0x40, u" -?(automatic noise shaping)"},
    {0x80, u" -sn"},
    {0x100, u" -jn"},
    {0x200, u" -use-dns"},
    {0x400, u" -e"},
    {0x800, u" -c"},
    {0x1000, u" -cc"},
    {0x2000, u" -?"},
    {0x4000, u" -?"},
    {0x8000, u" -n"},
    {0x10000, u" -?(lossy mode)"},
    {Configuration_Extra_Mode, u" -x"},
    {0x4000, u" -?"},
    {0x80000, u" -m"},
    {0x100000, u" --merge-blocks"},
    {0x200000, u" -?"},
    {0x400000, u" -?"},
    {0x800000, u" --optimize-mono"},
};
}

File_Wvpk::File_Wvpk()
{
    Sync_Budget = 32 * 1024;
    Frame_Count_Limit = 2;
}

bool File_Wvpk::File_Header_Probe()
{
    if (Span_Left() < 2)
        return false;
    if (Buffer_Peek_Int16BE() == 0x4D5A) // "MZ", a program
        Parse_Reject();
    Sync_Required = true; // not before: whoever synchronises is kept from files that begin with this signature
    return true;
}

bool File_Wvpk::Block_Begins_At(size_t Position) const
{
    // The position is compared first because the subtraction is unsigned and would wrap beyond the
    // buffer.
    return Position <= Buffer_Length && Buffer_Length - Position >= Signature.size() &&
           std::memcmp(Buffer_Data + Position, Signature.data(), Signature.size()) == 0;
}

/// A block counts when another one follows it, or the end of the audio data.
bool File_Wvpk::Sync_Seek()
{
    if (Block_From_Container)
        return true;
    bool Is_Tag = false;
    if (!Tag_Sync_Check(Is_Tag))
        return false;
    if (Is_Tag)
        return true;

    const std::string_view Bytes(reinterpret_cast<const char*>(Buffer_Data), Buffer_Length);
    for (;; Buffer_Cursor++)
    {
        const auto Found = Bytes.find(Signature, Buffer_Cursor);
        // When the known end of the audio comes before the next signature, the search stops there,
        // so that it doesn't run into the tags. With the buffer at 1000, the end at 1500 and a
        // signature at 1900 the cursor becomes 500.
        if (const uint64_t End = Audio_Data_End(); Tag_Bytes_End && Buffer_Origin + Buffer_Cursor <= End &&
                                                   Buffer_Origin + std::min(Found, Buffer_Length) > End)
        {
            Buffer_Cursor = End - Buffer_Origin;
            return true;
        }
        if (Found == Bytes.npos)
        {
            // The last three bytes stay, since a signature may be split between two buffers: of
            // 1000 bytes the search resumes at 997.
            Buffer_Cursor = std::max(Buffer_Cursor, Buffer_Length - std::min(Buffer_Length, Signature.size() - 1));
            return false;
        }
        Buffer_Cursor = Found;
        if (Buffer_Length - Found < 8)
            return false;
        const uint64_t Size = uint64_t{8} + Integer_LE<4>(Buffer_Data + Found + 4);
        // The last block has no successor, so ending exactly where the audio ends is proof enough.
        if (Buffer_Origin + Found + Size == Audio_Data_End())
            return true;
        // Such a block would never fit into the buffer to be checked; the search goes on one byte
        // further.
        if (Size > Pending_Limit)
            continue;
        // The cursor stays on this candidate, which is tried again when the buffer holds the block
        // and the signature behind it.
        if (Buffer_Length - Found < Size + Signature.size())
            return false;
        if (Block_Begins_At(Found + Size))
            return true;
        // A tag right behind the block confirms it as well as another block would.
        if (!Tag_Sync_Check(Is_Tag, Size))
            return false;
        if (Is_Tag)
            return true;
    }
}

bool File_Wvpk::Sync_Verify()
{
    if (Block_From_Container)
        return true;
    if (!Tag_Parser_Feed() || Buffer_Length - std::min(Buffer_Cursor, Buffer_Length) < Signature.size())
        return false;
    // Bytes that aren't a block give up the lock but still return true; false is for too few
    // bytes.
    if (!Block_Begins_At(Buffer_Cursor))
        Sync_Locked = false;
    return true;
}

void File_Wvpk::Span_Header_Read()
{
    Span_Code_Set(0);
    if (Block_From_Container)
    {
        Span_Length_Set(Span_Size);
        return;
    }
    Buffer_Skip_Bytes(4);
    // The size field counts what follows the first eight bytes, which are the signature and the
    // field itself.
    Span_Length_Set(uint64_t{8} + Buffer_Read_Int32LE());
}

void File_Wvpk::Span_Data_Read()
{
    if (!Block_From_Container)
        Block_Read();
    else if (Version_Read)
        Container_Blocks_Read();
    else
    {
        // The version has a buffer to itself, so there is no block to judge yet. If it can't be
        // read, the next buffer is taken for the version.
        Version = Buffer_Read_Int16LE();
        Version_Read = Span_Is_Healthy();
        return;
    }

    if (Is_Accepted())
    {
        if (!Is_Subparser && Span_End_At(Span_Level_Read()) > Audio_Data_End())
            Parse_Finish(); // a block that was cut, with tags behind it
        return;
    }
    // Fewer blocks than the limit wait for more, unless the audio ends with this one.
    if (Blocks < Frame_Count_Limit && !Is_Last_Block())
    {
        if (!Block_From_Container && Span_Position() - Sync_First_Offset > Soundless_Limit)
            Parse_Reject();
        return;
    }
    // Accepting comes first: blocks with samples that are read afterwards set End_Read and so
    // replace the total.
    Parse_Accept();
    Streams_Fill();
    if (Is_Subparser)
        Parse_Finish();
    // Without a total the blocks of a short file are all read.
    else if (Audio_Data_End() >= End_Distance || Total_Samples != Samples_Unknown)
        Parse_Jump_From_End(End_Distance);
}

/// Of a sound so short that it has a single one.
bool File_Wvpk::Is_Last_Block()
{
    return !Block_From_Container && Blocks && Span_End_At(Span_Level_Read()) >= Audio_Data_End();
}

void File_Wvpk::Audio_End_Reached()
{
    // When the data ends before the limit is reached, a single counted block suffices.
    if (Blocks)
        Parse_Accept();
}

void File_Wvpk::Block_Read()
{
    Version = Buffer_Read_Int16LE();
    Buffer_Skip_Bytes(2);
    const auto Total = Buffer_Read_Int32LE();
    const auto Index = Buffer_Read_Int32LE();
    const auto Samples = Buffer_Read_Int32LE();
    const auto Flags = Buffer_Read_Int32LE();
    Buffer_Skip_Bytes(4);
    if (!Span_Is_Healthy())
        return;
    const bool Is_Known = Version >> 8 == 4;
    // A block of another major version counts too, though nothing else is read from it. One of
    // version 4 without samples doesn't count, but its sub-blocks are still read.
    if (Samples || !Is_Known)
        Blocks++;
    if (!Is_Known)
        return;
    if (Samples)
    {
        if (Blocks == 1)
        {
            First_Index = Index;
            // A stream that begins at a later index was cut from a longer one, whose total would
            // be too much. The total then stays unknown and the indexes give the duration.
            if (Index == 0)
                Total_Samples = Total; // further blocks of the frame may say 0
        }
        // Overwritten by each block with samples, so after the jump these describe the last one
        // read.
        Last_Index = Index;
        Last_Samples = Samples;
        End_Read = Is_Accepted();
        Flags_Keep(Flags);
    }
    Sub_Blocks_Read();
}

/// The blocks of a frame, one for each pair of channels. When there are several each tells its size.
void File_Wvpk::Container_Blocks_Read()
{
    const auto Samples = Buffer_Read_Int32LE();
    if (Samples)
        Blocks++;
    if (Version >> 8 != 4)
        return;
    for (bool Is_First = true; Span_Left() && Span_Is_Healthy(); Is_First = false)
    {
        const auto Flags = Buffer_Read_Int32LE();
        Buffer_Skip_Bytes(4);
        // The first block speaks for the frame; the others only add their sub-blocks.
        if (Samples && Is_First && Span_Is_Healthy())
            Flags_Keep(Flags);
        constexpr uint32_t Alone = Flag_First_Of_Frame | Flag_Last_Of_Frame;
        // The size is stored only in a frame with samples that has several blocks. A block that is
        // both first and last takes all that is left.
        const size_t Size = Samples && (Flags & Alone) != Alone ? Buffer_Read_Int32LE() : Span_Left();
        const Span_Narrow Block(*this, std::min(Size, Span_Left()));
        Sub_Blocks_Read();
    }
}

void File_Wvpk::Flags_Keep(uint32_t Flags)
{
    // Stored less one: a field of 1 means 2 bytes, a resolution of 16 bits.
    Bytes_Per_Sample = static_cast<uint8_t>((Flags & 3) + 1);
    Is_Mono = (Flags & Flag_Mono) != 0;
    Is_Hybrid = (Flags & Flag_Hybrid) != 0;
    Is_Dsd = (Flags & Flag_Dsd) != 0;
    Rate_Index = Flags >> 23 & 0xF;
}

void File_Wvpk::Sub_Blocks_Read()
{
    while (Span_Left() && Span_Is_Healthy())
    {
        const auto Id = Buffer_Read_Int8();
        // Sizes are in words of two bytes, and bit 0x40 says that the last byte is padding. Id
        // 0x65 with a size of 2 is sub-block 0x25 with 3 bytes and one of padding. An empty one
        // has no padding, or the size would wrap.
        const size_t Words = Id & 0x80 ? Buffer_Read_Int24LE() : Buffer_Read_Int8();
        const size_t Padding = Words && Id & 0x40 ? 1 : 0;
        const size_t Size = Words * 2 - Padding;
        if (Size > Span_Left())
            return;
        {
            // Keeps the readers within this sub-block; its scope closes before the padding is
            // skipped.
            const Span_Narrow Sub_Block(*this, Size);
            switch (Id & 0x3F)
            {
            case 0x0D:
                Channels_Read(Size);
                break;
            case 0x0E:
                // Five bits keep the shift at 31 or less, within the 64 bits of the rate.
                Dsd_Shift = Size ? Buffer_Read_Int8() & 0x1F : 0;
                break;
            case 0x25:
                Configuration_Read(Size);
                break;
            case 0x27:
                if (Size >= 3)
                    Rate_Unusual = Buffer_Read_Int24LE();
                break;
            default:
                break;
            }
        }
        Buffer_Skip_Bytes(Padding);
    }
}

void File_Wvpk::Channels_Read(size_t Size)
{
    if (!Size)
        return;
    Channel_Count = Buffer_Read_Int8();
    // The mask has one to four bytes, lowest first: 06 3F 00 means 6 channels and mask 0x3F. With
    // another size only the count is taken.
    if (Size < 2 || Size > 5)
        return;
    Channel_Mask = 0;
    for (size_t Byte = 0; Byte + 1 < Size; Byte++)
        Channel_Mask |= static_cast<uint32_t>(Buffer_Read_Int8()) << Byte * 8;
}

void File_Wvpk::Configuration_Read(size_t Size)
{
    if (Size < 3)
        return;
    const auto Flags = Buffer_Read_Int24LE();
    // The level has a byte of its own only in a longer sub-block, else it is 1. Flags 0x20008 with
    // level 6 give "-h -x6"; level 0 leaves a plain "-x".
    const auto Extra_Level = Flags & Configuration_Extra_Mode && Size > 3 ? Buffer_Read_Int8() : 1;
    // The settings may come again in later blocks, so the text is built anew.
    Encoder_Settings.clear();
    for (const auto& Option : Options)
    {
        if (!(Flags & Option.Flag))
            continue;
        Encoder_Settings += Option.Text;
        if (Option.Flag == Configuration_Extra_Mode && Extra_Level)
            Encoder_Settings += Text_String::Number_Make(Extra_Level);
    }
    Encoder_Settings.Left_Strip(u' ');
}

uint32_t File_Wvpk::Sampling_Rate() const
{
    constexpr uint32_t Rates[] = {
        6000, 8000, 9600, 11025, 12000, 16000, 22050, 24000, 32000, 44100, 48000, 64000, 88200, 96000, 192000};
    // Indexes 0 to 14 are in the table, 9 being 44100. The remaining value 15, and the initial
    // 255, lead to the rate of sub-block 0x27.
    const uint64_t Rate = Rate_Index < std::size(Rates) ? Rates[Rate_Index] : Rate_Unusual;
    // For DSD the rate is multiplied by a power of two: 44100 with a shift of 6 is 2822400.
    return static_cast<uint32_t>(Is_Dsd ? Rate << Dsd_Shift : Rate);
}

uint32_t File_Wvpk::Channels() const
{
    // The count of sub-block 0x0D goes before the mono flag, which can only tell one channel from
    // two.
    if (Channel_Count)
        return Channel_Count;
    return Is_Mono ? 1 : 2;
}

uint64_t File_Wvpk::Duration_Ms() const
{
    const auto Rate = Sampling_Rate();
    const bool Total_Counts = !End_Read && Total_Samples != Samples_Unknown;
    // First index 0, last index 88200 and 22050 samples in that block make 110250, which is 2500
    // ms at 44100.
    const uint32_t Samples = Total_Counts ? Total_Samples : Last_Index + Last_Samples - First_Index;
    return Rate ? uint64_t{Samples} * 1000 / Rate : 0;
}

void File_Wvpk::Channel_Positions_Set()
{
    auto Positions = Text_String::Utf8_Make(Channel_Mask_Positions(Channel_Mask, true));
    Positions.Left_Strip(u',').Left_Strip(u' ');
    Stream_Field_Set(Audio_ChannelPositions, Positions);
    Stream_Field_Set(Audio_ChannelPositions_String2, Text_String::Utf8_Make(Channel_Mask_Counts(Channel_Mask, true)));
}

void File_Wvpk::Audio_Populate()
{
    Stream_Create(Stream_Kind::Audio);
    Stream_Field_Set(Audio_Format, u"WavPack");
    auto Profile = Text_String::Number_Make(Version >> 8);
    // Both parts are written in decimal, the second with two digits: 0x0407 gives "4.07", 0x0410
    // gives "4.16".
    Profile += (Version & 0xFF) < 10 ? u".0" : u".";
    Profile += Text_String::Number_Make(Version & 0xFF);
    Stream_Field_Set(Audio_Format_Profile, Profile);
    Stream_Field_Set(Audio_Codec, u"Wavpack");
    Stream_Field_Set(Audio_Resolution, Resolution());
    Stream_Field_Set(Audio_Channel_s_, Channels());
    if (Channel_Mask)
        Channel_Positions_Set();
    if (const auto Rate = Sampling_Rate(); Rate && !Block_From_Container)
        Stream_Field_Set(Audio_SamplingRate, Rate);
    Stream_Field_Set(Audio_Format_Settings, Is_Hybrid ? u"Hybrid lossy" : u"Lossless");
    Stream_Field_Set(Audio_Codec_Settings, Is_Hybrid ? u"hybrid lossy" : u"lossless");
    if (!Encoder_Settings.empty())
        Stream_Field_Set(Audio_Encoded_Library_Settings, Encoder_Settings);
}

void File_Wvpk::Audio_Conclude()
{
    Stream_Field_Set(Audio_BitRate_Mode, u"VBR");
    if (Block_From_Container)
        return;
    if (const auto Rate = Sampling_Rate())
    {
        const auto Duration = Duration_Ms();
        Stream_Field_Set(Audio_Duration, Duration, Field_Write::Replace);
        if (const auto Size = Audio_Size())
        {
            // Bytes after decoding: 16 bits, 2 channels and 44100 Hz for 10000 ms make 1764000.
            // Dividing last keeps the precision.
            const auto Decoded = uint64_t{Resolution()} * Channels() * Rate * Duration / 8 / 1000;
            Stream_Field_Set(Audio_StreamSize, Size, Field_Write::Replace);
            Stream_Field_Set(
                Audio_CompressionRatio, static_cast<float>(Decoded) / static_cast<float>(Size), Field_Write::Replace);
        }
    }
}
