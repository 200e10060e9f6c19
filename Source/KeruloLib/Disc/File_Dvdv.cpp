/*
 * Reads the stream attributes from the first sector of a DVD information file, then, for title
 * sets, jumps to the table of program chains to give the streams their numbers. The two parts meet
 * by position: the third audio entry of a chain belongs to the audio stream created third. So the
 * attributes must be read first, and a slot makes its stream even when its format is unknown. The
 * table is one span, and reading its data ends the analysis.
 */
#include "KeruloLib/Disc/File_Dvdv.h"

#include "KeruloLib/Framework/Number_Format.h"

#include <algorithm>
#include <string_view>

namespace
{
constexpr size_t Sector_Size = 2048;
constexpr size_t Identifier_Size = 12;
constexpr uint16_t Version_Maximum = 31;
constexpr size_t Audio_Streams = 8;
constexpr size_t Subpicture_Streams = 32;
constexpr size_t Table_Header_Size = 8;
constexpr size_t Program_Chain_Size = 236;

struct Audio_Format_Row
{
    std::u16string_view Format;
    std::u16string_view Profile;
    std::u16string_view Codec;
    // Added to the number in a program chain to get the stream's ID: number 1 of DTS becomes 136 +
    // 1 = 137.
    uint8_t Number_Base; ///< of its streams
};
// Indexed by the 3 bits of the coding mode without a range check, so all 8 rows must stay, the
// empty ones too.
constexpr Audio_Format_Row Audio_Formats[8] = {
    {u"AC-3", u"", u"AC3", 128},
    {},
    {u"MPEG Audio", u"Version 1", u"MPEG-1A", 192},
    {u"MPEG Audio", u"Version 2", u"MPEG-2A", 192},
    {u"PCM", u"", u"LPCM (Big Endian)", 160},
    {},
    {u"DTS", u"", u"DTS", 136},
    {u"SDDS", u"", u"SDDS", 0},
};
constexpr uint8_t Mode_Ac3 = 0;
constexpr uint8_t Mode_Pcm = 4;

/// Channels of karaoke: guide melody and voices have their own.
constexpr std::pair<std::u16string_view, std::u16string_view> Karaoke_Channels[8] = {
    {u"Front: L R", u"2/0/0"},
    {u"Front: C", u"1/0/0"},
    {u"Front: L R", u"2/0/0"},
    {u"Front: L C R", u"3/0/0"},
    {u"Front: L R,   Side: C", u"2/1/0"},
    {u"Front: L C R, Side: C", u"3/1/0"},
    {u"Front: L R,   Side: L R", u"2/2/0"},
    {u"Front: L C R, Side: L R", u"3/2/0"},
};

constexpr std::u16string_view Audio_Contents[] = {
    u"", u"", u"For visually impaired", u"Director's comments", u"Director's comments"};
constexpr std::u16string_view Subpicture_Contents[] = {u"", u"Normal", u"Large", u"Children", u"", u"", u"Large",
    u"Children", u"", u"Forced", u"", u"", u"", u"Director comments", u"Director comments large",
    u"Director comments children"};
}

bool File_Dvdv::File_Header_Probe()
{
    // What File_Header_Read needs ends by byte 790, so the first sector is enough. A shorter input
    // is taken only when it's complete.
    return Signature_Probe({"DVDVIDEO-VMG", "DVDVIDEO-VTS"}) && (Span_Left() >= Sector_Size || Span_Is_Complete());
}

void File_Dvdv::File_Header_Read()
{
    Buffer_Skip_Bytes(Identifier_Size - 1);
    const bool Is_Title_Set = Buffer_Read_Int8() == 'S';
    Parse_Accept();
    Stream_Field_Set(General_Format, u"DVD Video");
    Stream_Field_Set(General_Format_Profile, Is_Title_Set ? u"Program" : u"Menu");

    // The fields lie at 28 (last sector), 32 (version), 192 (menus) and 204 (program chains). The
    // skips below lead from 208 to the attributes, at 512 for a title set and at 256 for the
    // menus.
    Buffer_Skip_Bytes(16);
    const auto Last_Sector = Buffer_Read_Int32BE();
    const auto Version = Buffer_Read_Int16BE();
    Buffer_Skip_Bytes(158);
    const auto Menu_Sector = Buffer_Read_Int32BE();
    Buffer_Skip_Bytes(8);
    const auto Program_Chains = Buffer_Read_Int32BE();
    if (Is_Title_Set)
    {
        Buffer_Skip_Bytes(304);
        Streams_Read(Subpicture_Streams);
    }
    else if (Menu_Sector) // the disc has menus
    {
        Buffer_Skip_Bytes(48);
        Streams_Read(1);
    }

    // Sector 0 means that there is no table, and one beyond the last sector is refused. The
    // product needs 64 bits: from sector 2097152 on it exceeds 32.
    if (Span_Is_Healthy() && Is_Title_Set && Version <= Version_Maximum && Program_Chains &&
        Program_Chains <= Last_Sector)
        Parse_Jump(uint64_t{Program_Chains} * Sector_Size);
    else
        Parse_Finish();
}

// ---- Streams

void File_Dvdv::Streams_Read(size_t Subpictures)
{
    Video_Read();
    const auto Audio_Count = Buffer_Read_Int16BE();
    // The 8 slots of 8 bytes are there whatever the count says: unused ones must be skipped to
    // reach the subpictures, and a count above 8 reads no more than these.
    for (size_t Index = 0; Index < Audio_Streams; Index++)
        if (Index < Audio_Count)
            Audio_Read();
        else
            Buffer_Skip_Bytes(8);
    Buffer_Skip_Bytes(16);
    const auto Subpicture_Count = Buffer_Read_Int16BE();
    for (size_t Index = 0; Index < std::min<size_t>(Subpicture_Count, Subpictures); Index++)
        Subpicture_Read();
}

void File_Dvdv::Video_Read()
{
    constexpr uint16_t Widths[] = {720, 704, 352, 352};
    // By standard, then resolution: standard 1 with resolution 3 is 352 x 288. Values that the
    // tables lack leave the size unset.
    constexpr uint16_t Heights[][4] = {{480, 480, 480, 240}, {576, 576, 576, 288}};
    Bits_Attach();
    const auto Mode = Bits_Read_U8(2);
    const auto Standard = Bits_Read_U8(2);
    const auto Aspect_Ratio = Bits_Read_U8(2);
    Bits_Skip(4);
    const auto Resolution = Bits_Read_U8(3);
    Bits_Skip(1);
    const bool Is_Constant = Bits_Read_Flag();
    Bits_Detach();
    if (!Span_Is_Healthy())
        return;

    const auto Place = Stream_Create(Stream_Kind::Video);
    if (Mode < 2)
    {
        Stream_Field_Set(Video_Format, u"MPEG Video");
        Stream_Field_Set(Video_Format_Version, Mode ? u"Version 2" : u"Version 1");
        Stream_Field_Set(Video_Codec, Mode ? u"MPEG-2V" : u"MPEG-1V");
    }
    if (Resolution < std::size(Widths) && Standard < std::size(Heights))
    {
        Stream_Field_Set(Video_Width, Widths[Resolution]);
        Stream_Field_Set(Video_Height, Heights[Standard][Resolution]);
    }
    // Kept for Program_Chain_Read, which picks the subtitle numbers by it. Ratios 1 and 2 count as
    // wide too, but set no display aspect ratio.
    Is_Wide = Aspect_Ratio != 0;
    if (Aspect_Ratio == 0 || Aspect_Ratio == 3)
        Stream_Field_Set(Video_DisplayAspectRatio, Aspect_Ratio ? u"1.778" : u"1.333", Field_Write::Replace);
    if (Standard < std::size(Heights))
        Stream_Field_Set(Video_FrameRate, Standard ? u"25.000" : u"29.970");
    Stream_Field_Set(Video_BitRate_Mode, Is_Constant ? u"CBR" : u"VBR");
    Number_Set(Place, 0xE0);
}

void File_Dvdv::Audio_Read()
{
    enum Application : uint8_t
    {
        Karaoke = 1,
    };
    constexpr uint8_t Resolutions[] = {16, 20, 24};
    Bits_Attach();
    const auto Mode = Bits_Read_U8(3);
    Bits_Skip(3);
    const auto Application_Mode = Bits_Read_U8(2);
    const auto Quantization = Bits_Read_U8(2);
    const auto Sampling = Bits_Read_U8(2);
    const auto Channels = Bits_Read_U8(4) + 1;
    Bits_Detach();
    const auto Language = Language_Read();
    const auto Content = Buffer_Read_Int8();
    Buffer_Skip_Bytes(1);
    // Three bits, so the value always fits the 8 rows of Karaoke_Channels.
    const auto Channel_Assignment = Buffer_Read_Int8() >> 4 & 7;
    if (!Span_Is_Healthy())
        return;

    Stream_Create(Stream_Kind::Audio);
    const auto& Row = Audio_Formats[Mode];
    if (!Row.Format.empty())
    {
        Stream_Field_Set(Audio_Format, Row.Format);
        Stream_Field_Set(Audio_Codec, Row.Codec);
    }
    if (!Row.Profile.empty())
        Stream_Field_Set(Audio_Format_Profile, Row.Profile);
    if (Sampling < 2)
        Stream_Field_Set(Audio_SamplingRate, Sampling ? 96000 : 48000);
    if (Mode == Mode_Pcm && Quantization < std::size(Resolutions))
        Stream_Field_Set(Audio_Resolution, Resolutions[Quantization]);
    Stream_Field_Set(Audio_Channel_s_, Channels);
    if (!Language.empty())
        Stream_Field_Set(Audio_Language, Language);
    if (Content < std::size(Audio_Contents) && !Audio_Contents[Content].empty())
        Stream_Field_Set(Audio_Language_More, Audio_Contents[Content]);
    if (Mode == Mode_Ac3 && Application_Mode == Karaoke)
    {
        Stream_Field_Set(Audio_ChannelPositions, Karaoke_Channels[Channel_Assignment].first);
        Stream_Field_Set(Audio_ChannelPositions_String2, Karaoke_Channels[Channel_Assignment].second);
    }
}

void File_Dvdv::Subpicture_Read()
{
    const auto Mode = Buffer_Read_Int8() >> 5;
    Buffer_Skip_Bytes(1);
    const auto Language = Language_Read();
    const auto Content = Buffer_Read_Int8();
    if (!Span_Is_Healthy())
        return;

    Stream_Create(Stream_Kind::Text);
    if (!Mode)
    {
        Stream_Field_Set(Text_Format, u"RLE");
        Stream_Field_Set(Text_Codec, u"2-bit RLE");
        Stream_Field_Set(Text_Resolution, 2);
    }
    if (!Language.empty())
        Stream_Field_Set(Text_Language, Language);
    if (Content < std::size(Subpicture_Contents) && !Subpicture_Contents[Content].empty())
        Stream_Field_Set(Text_Language_More, Subpicture_Contents[Content]);
}

Text_String File_Dvdv::Language_Read()
{
    const auto Language = Buffer_Read_Text_Local(3);
    if (!Language.empty() && Language[0] > 127)
        return {};
    return Language == u"iw" ? u"he" : Language; // the older code of Hebrew
}

// ---- Program chains

void File_Dvdv::Span_Header_Read()
{
    Buffer_Skip_Bytes(4); // the number, which the first of the offsets limits too
    const auto Last_Byte = Buffer_Read_Int32BE();
    // The table gives the offset of its last byte, so its length is one more. In 64 bits
    // 0xFFFFFFFF doesn't wrap to 0.
    Span_Length_Set(uint64_t{Last_Byte} + 1);
}

void File_Dvdv::Span_Data_Read()
{
    // Several titles may share a chain.
    std::set<uint32_t> Offsets;
    // The entries end where the earliest chain begins, which shows only while reading them. With
    // chains at 24 and 260, the entries at 8 and 16 are read, then position 24 stops the loop.
    uint32_t First = UINT32_MAX;
    while (Span_Left() >= 8 && Table_Header_Size + Span_Offset < First)
    {
        Buffer_Skip_Bytes(4);
        const auto Offset = Buffer_Read_Int32BE();
        First = std::min(First, Offset);
        Offsets.insert(Offset);
    }
    uint64_t Free = 0;
    for (const uint64_t Offset : Offsets)
    {
        // Offsets count from the start of the table, Span_Offset from behind its 8 header bytes:
        // 24 becomes 16. Both bounds keep damaged offsets within the span.
        Span_Offset = std::min<uint64_t>(Offset - std::min<uint64_t>(Offset, Table_Header_Size), Span_Size);
        // The set is sorted, so one limit is enough to find overlaps: a chain at 24 takes up to
        // 260, and one at 100 is passed over.
        if (Offset < std::max<uint64_t>(Free, Table_Header_Size) || Span_Left() < Program_Chain_Size)
            continue;
        Program_Chain_Read();
        Free = Offset + Program_Chain_Size;
    }
    Parse_Finish();
}

// Makes a menu for the chain and numbers the streams by their position. It reads 12 + 8 * 2 + 32 *
// 4 = 156 bytes without checks, relying on the caller to have made sure of 236.
void File_Dvdv::Program_Chain_Read()
{
    Buffer_Skip_Bytes(12);
    const auto Menu = Stream_Create(Stream_Kind::Menu);
    const auto List_Add = [&](std::u16string_view Name, uint8_t Number) { Stream_Field_Set_Named(Menu, Name, Number); };
    for (size_t Pos = 0; Pos < Audio_Streams; Pos++)
    {
        const auto Entry = Buffer_Read_Int16BE();
        // The top bit marks an entry in use. 0x8100 for an AC-3 stream gives the ID 128 + 1 = 129,
        // while the list gets the plain 1.
        if (!(Entry & 0x8000))
            continue;
        const uint8_t Number = Entry >> 8 & 0x7F;
        // Both rows of MPEG Audio have the same base, so the first match will do. An empty format
        // matches an empty row, whose base is 0.
        const auto Format = std::ranges::find(
            Audio_Formats, std::u16string_view(Stream_Field_Get(Pos, Audio_Format)), &Audio_Format_Row::Format);
        Number_Set({Stream_Kind::Audio, Pos}, Number + (Format == std::end(Audio_Formats) ? 0U : Format->Number_Base));
        List_Add(u"List (Audio)", Number);
    }
    for (size_t Pos = 0; Pos < Subpicture_Streams; Pos++)
    {
        const auto Entry = Buffer_Read_Int32BE();
        if (!(Entry & 0x80000000))
            continue;
        // 0x81020304 holds 1 for 4/3, 2 for wide, 3 for letterbox and 4 for pan and scan. The ID
        // becomes 2 + 32 = 34 for a wide picture, otherwise 33.
        const uint8_t Narrow = Entry >> 24 & 0x7F;
        const uint8_t Wide = Entry >> 16 & 0xFF;
        Number_Set({Stream_Kind::Text, Pos}, (Is_Wide ? Wide : Narrow) + 32U);
        List_Add(u"List (Subtitles 4/3)", Narrow);
        List_Add(u"List (Subtitles Wide)", Wide);
        List_Add(u"List (Subtitles Letterbox)", Entry >> 8 & 0xFF);
        List_Add(u"List (Subtitles Pan&Scan)", Entry & 0xFF);
    }
}

/// Streams that no attributes describe are made up to there. The first number that a stream gets stays.
void File_Dvdv::Number_Set(Stream_Place Place, uint32_t Number)
{
    while (Stream_Count_Query(Place.Kind) <= Place.Pos)
        if (!Stream_Create(Place.Kind))
            return;
    // Chains are read by rising offset, so where they disagree the one nearest to the start of the
    // table decides.
    if (!Stream_Field_Get_Named(Place, u"ID").empty())
        return;
    Stream_Field_Set_Named(Place, u"ID", Number);
    Stream_Field_Set_Named(Place, u"ID/String", Number_Format_DecHex(Number), Field_Write::Replace);
}
