/*
 * Reads the index, movie object, playlist and clip info files of a Blu-ray disc, and its BDMV
 * folder as a whole. For a folder, a reduced parse measures the playlists, and the longest one is
 * then analysed in full. A playlist opens the clip info of its items to refine their video, and a
 * clip info file may open its media, so analyses are nested and streams are imported upwards.
 * Inside a file, blocks are read by ascending offset. Chapters and sub paths use what the playlist
 * items leave behind, namely where each item begins and how many sub paths there are, so they
 * depend on the items being read first.
 */
#include "KeruloLib/Disc/File_Bdmv.h"

#include "KeruloLib/Framework/Nested_Analysis.h"
#include "KeruloLib/Framework/Number_Format.h"
#include "TobalLib/Disk_Directory.h"
#include "TobalLib/Disk_File.h"
#include "TobalLib/Path_Text.h"
#include "TobalLib/Platform/Platform.h"

#include <algorithm>
#include <map>
#include <string_view>
#include <tuple>

namespace
{
// The index found here also selects from Formats and is cast to Document, so all three have to
// keep the same order.
constexpr std::string_view Types[] = {"INDX", "MOBJ", "MPLS", "HDMV"};
constexpr std::u16string_view Formats[] = {
    u"Blu-ray Index", u"Blu-ray Movie object", u"Blu-ray Playlist", u"Blu-ray Clip info"};
constexpr uint64_t Size_Limit = 16 * 1024 * 1024;
// Eight bytes of type and version, then eight offsets of four bytes each.
constexpr size_t Blocks_Begin = 40;
constexpr uint8_t Playlist_Block = 1;
constexpr uint16_t Playlist_Maximum = 999; ///< items, and chapters
constexpr std::u16string_view Folder_End = u"/BDMV";

struct Coding_Row
{
    uint8_t Type;
    Stream_Kind Kind;
    std::u16string_view Format;
    std::u16string_view Profile = {};
};
// A type that isn't listed creates no stream; its entry is passed over by its length.
constexpr Coding_Row Codings[] = {
    {0x01, Stream_Kind::Video, u"MPEG-1 Video"},
    {0x02, Stream_Kind::Video, u"MPEG-2 Video"},
    {0x03, Stream_Kind::Audio, u"MPEG-1 Audio"},
    {0x04, Stream_Kind::Audio, u"MPEG-2 Audio"},
    {0x1B, Stream_Kind::Video, u"AVC"},
    {0x20, Stream_Kind::Video, u"AVC"},
    {0x80, Stream_Kind::Audio, u"PCM"},
    {0x81, Stream_Kind::Audio, u"AC-3"},
    {0x82, Stream_Kind::Audio, u"DTS"},
    {0x83, Stream_Kind::Audio, u"TrueHD"},
    {0x84, Stream_Kind::Audio, u"E-AC-3"},
    {0x85, Stream_Kind::Audio, u"DTS", u"HD"},
    {0x86, Stream_Kind::Audio, u"DTS", u"MA"},
    {0x90, Stream_Kind::Text, u"PGS"},
    {0x92, Stream_Kind::Text, u"Subtitle"},
    {0xA1, Stream_Kind::Audio, u"E-AC-3"},
    {0xA2, Stream_Kind::Audio, u"DTS", u"HD"},
    {0xEA, Stream_Kind::Video, u"VC-1"},
};
constexpr uint8_t Text_Subtitle = 0x92;

struct Video_Row
{
    uint16_t Width;
    uint16_t Height;
    std::u16string_view Interlacement;
    std::u16string_view Standard;
};
// Indexed by the upper four bits of the first attribute byte. Row 0 is a placeholder that is not
// applied.
constexpr Video_Row Video_Formats[] = {
    {},
    {720, 480, u"Interlaced", u"NTSC"},
    {720, 576, u"Interlaced", u"PAL"},
    {720, 480, u"PPF", u"NTSC"},
    {1920, 1080, u"Interlaced", u""},
    {1280, 720, u"PPF", u""},
    {1920, 1080, u"PPF", u""},
    {720, 576, u"PPF", u"PAL"},
};
constexpr double Frame_Rates[] = {0, 23.976, 24, 25, 29.97, 0, 50, 59.94};
constexpr double Aspect_Ratios[] = {0, 0, 4.0 / 3, 16.0 / 9, 2.21};
// Sixteen entries, so that any value of four bits is a valid index without a check. 0 leaves the
// rate unset.
constexpr uint32_t Sampling_Rates[16] = {0, 48000, 0, 0, 96000, 192000, 0, 0, 0, 0, 0, 0, 48000, 48000};

const Coding_Row* Coding_Find(uint8_t Type)
{
    const auto* const Found = std::ranges::find(Codings, Type, &Coding_Row::Type);
    return Found != std::end(Codings) ? Found : nullptr;
}

/// Clips are named by five digits; anything else could lead out of the disc's folder.
bool Is_Clip_Number(std::u16string_view Name)
{
    return Name.size() == 5 && std::ranges::all_of(Name, [](char16_t Char) { return Char >= u'0' && Char <= u'9'; });
}
}

File_Bdmv::File_Bdmv()
{
    // Parsing waits for the whole file, so this much may have to be held.
    Pending_Limit = Size_Limit;
}

/// Folders come as an empty input.
bool File_Bdmv::Is_Folder() const
{
    return !Input_Size && Input_Name.ends_with(Folder_End);
}

bool File_Bdmv::File_Header_Probe()
{
    return Is_Folder() || Signature_Probe({Types[0], Types[1], Types[2], Types[3]});
}

void File_Bdmv::Buffer_Parse()
{
    if (Is_Folder())
    {
        Folder_Walk();
        return;
    }
    // The offsets in the header may point anywhere in the file, so nothing is read until all of it
    // is there.
    if (Buffer_Origin + Buffer_Length < Input_Size)
    {
        Span_Wait_More();
        return;
    }
    const auto Type = Buffer_Read_Bytes(4);
    const auto Version = Buffer_Read_Int16BE();
    Buffer_Skip_Bytes(2); // the rest of the version
    if (!Span_Is_Healthy())
        return;
    Parse_Accept();
    // Relies on the probe having let through just the four known types: any other would give 4,
    // which is past the end of Formats.
    const auto Index = static_cast<size_t>(std::ranges::find(Types, Type) - std::begin(Types));
    Stream_Field_Set(General_Format, Formats[Index]);
    if (Version == 0x3031 || Version == 0x3032) // "01", "02"
        Blocks_Read(static_cast<Document>(Index));
    Parse_Finish();
    if (static_cast<Document>(Index) != Document::Playlist)
        return;
    // The file's own few bytes say nothing of the title's.
    Stream_Field_Erase(0, General_OverallBitRate);
    Stream_Field_Erase(0, General_OverallBitRate_String);
}

/// The header has the places of the blocks, which begin with their length. They are read in the order of the file.
void File_Bdmv::Blocks_Read(Document Type)
{
    // Blocks without a row are passed over. Index and movie object files have none, so they get no
    // more than their format.
    static constexpr struct
    {
        Document Type;
        uint8_t Block;
        Block_Reader Read;
    } Readers[] = {
        {Document::Playlist, Playlist_Block, &File_Bdmv::Playlist_Items},
        {Document::Playlist, 2, &File_Bdmv::Playlist_Chapters},
        {Document::Playlist, 3, &File_Bdmv::Playlist_Extension_Data},
        {Document::Clip, 2, &File_Bdmv::Clip_Program_Info},
        {Document::Clip, 5, &File_Bdmv::Clip_Extension_Data},
    };
    // Sorted by offset, because the reading position only moves forward. Unused blocks with offset
    // 0 share one entry, which is dropped below. Of two blocks at the same place the later number
    // stays.
    std::map<uint32_t, uint8_t> Blocks;
    for (uint8_t Block = 1; Block <= 8; Block++)
        Blocks[Buffer_Read_Int32BE()] = Block;
    Buffer_Skip_Bytes(Blocks_Begin - std::min(Blocks_Begin, Span_Offset));
    for (const auto& [Offset, Block] : Blocks)
    {
        // The first comparison also keeps the subtraction in the second from wrapping around.
        if (Offset < Span_Offset || Offset - Span_Offset >= Span_Left())
            continue; // none, or within the one before
        Buffer_Skip_Bytes(Offset - Span_Offset);
        const size_t Size = Buffer_Read_Int32BE();
        if (!Span_Is_Healthy())
            return;
        // A length that is too large is cut to what is left. Readers may stop anywhere within the
        // block, as the next one is found by its offset.
        const Span_Narrow Narrow(*this, std::min(Size, Span_Left()));
        for (const auto& Reader : Readers)
            if (Reader.Type == Type && Reader.Block == Block && (!Is_Measured || Block == Playlist_Block))
                (this->*Reader.Read)();
    }
}

/// Extension data hold entries of their own, told by two numbers, at places counted from their beginning.
void File_Bdmv::Extension_Read(uint32_t Wanted_Id, Block_Reader Reader)
{
    // Blocks_Read has just taken the four bytes of length, and places are counted from those. With
    // the block at 1000, the position is 1004, Begin is 1000, and an entry at 24 lies at 1024.
    const size_t Begin = Span_Offset - 4;
    Buffer_Skip_Bytes(7);
    std::map<uint64_t, uint32_t> Entries;
    for (auto Left = Buffer_Read_Int8(); Left && Span_Left(); Left--)
    {
        // Read in a statement of its own, since the number stands before the place in the file.
        // The place is added in 64 bits, so a huge one can't wrap around to an earlier position.
        const auto Id = Buffer_Read_Int32BE();
        Entries[Begin + uint64_t{Buffer_Read_Int32BE()}] = Id;
        Buffer_Skip_Bytes(4); // the size
    }
    for (const auto& [Offset, Id] : Entries)
    {
        if (Id != Wanted_Id || Offset < Span_Offset || Offset - Span_Offset >= Span_Left())
            continue;
        Buffer_Skip_Bytes(Offset - Span_Offset);
        const size_t Size = Buffer_Read_Int32BE();
        const Span_Narrow Narrow(*this, std::min(Size, Span_Left()));
        (this->*Reader)();
    }
}

// ---- Streams

File_Bdmv::Stream_Attributes File_Bdmv::Attributes_Read(bool Has_Aspect_Ratio)
{
    Stream_Attributes Attributes;
    Attributes.Coding_Type = Buffer_Read_Int8();
    const auto* const Coding = Coding_Find(Attributes.Coding_Type);
    // The size of what follows depends on the coding, so nothing more is read of an unknown one.
    // The callers have narrowed the span to the entry, which takes care of the rest.
    if (!Coding)
        return Attributes;
    // PGS (0x90) has its language right after the type, while audio and text subtitles (0x92) have
    // one byte in between. Without this distinction the three letters would be read one byte off.
    if (Coding->Kind != Stream_Kind::Text || Attributes.Coding_Type == Text_Subtitle)
        Attributes.First = Buffer_Read_Int8();
    // Clip info has a byte with the aspect ratio for video; play lists have none, and 0 leaves the
    // ratio unset.
    if (Coding->Kind == Stream_Kind::Video)
        Attributes.Second = Has_Aspect_Ratio ? Buffer_Read_Int8() : 0;
    else
        Attributes.Language = Buffer_Read_Text_Local(3);
    return Attributes;
}

/// Creates the stream, unless it is known already.
Stream_Place File_Bdmv::Stream_Describe(const Stream_Attributes& Attributes, Stream_Place Known)
{
    // A known stream keeps all that it has, except for the language. Format, size and rates are
    // set just for a stream created here.
    auto Place = Known;
    const auto* const Coding = Coding_Find(Attributes.Coding_Type);
    if (!Coding || !Span_Is_Healthy())
        return Place;
    if (!Place)
    {
        // With this setting, only the first video stream is wanted: other kinds and further video
        // streams are left out.
        if (Settings->Bdmv_VideoOnly_Read() &&
            (Coding->Kind != Stream_Kind::Video || Stream_Count_Query(Stream_Kind::Video)))
            return Place;
        Place = Stream_Create(Coding->Kind);
        if (!Place)
            return Place; // there are too many
        Stream_Field_Set(Place, Generic_Field::Format, Coding->Format);
        if (!Coding->Profile.empty())
            Stream_Field_Set(Place, Generic_Field::Format_Profile, Coding->Profile);
        // For video, 0x61 splits into 6 and 1: row 6 is 1920 x 1080, PPF, and rate 1 is 23.976.
        // For audio, 0x31 means 2 channels at 48000 Hz.
        const uint8_t High = Attributes.First >> 4;
        const uint8_t Low = Attributes.First & 0x0F;
        if (Coding->Kind == Stream_Kind::Video)
        {
            if (High && High < std::size(Video_Formats))
            {
                const auto& Row = Video_Formats[High];
                Stream_Field_Set(Video_Width, Row.Width);
                Stream_Field_Set(Video_Height, Row.Height);
                Stream_Field_Set(Video_Interlacement, Row.Interlacement);
                if (!Row.Standard.empty())
                    Stream_Field_Set(Video_Standard, Row.Standard);
            }
            if (Low < std::size(Frame_Rates) && Frame_Rates[Low] > 0)
                Stream_Field_Set(Video_FrameRate, Frame_Rates[Low]);
            if (const uint8_t Aspect = Attributes.Second >> 4;
                Aspect < std::size(Aspect_Ratios) && Aspect_Ratios[Aspect] > 0)
                Stream_Field_Set(Video_DisplayAspectRatio, Aspect_Ratios[Aspect], Field_Write::Replace);
        }
        else if (Coding->Kind == Stream_Kind::Audio)
        {
            // Other values don't tell an exact number of channels, so none is set.
            if (High == 1 || High == 3)
                Stream_Field_Set(Audio_Channel_s_, High == 1 ? 1 : 2);
            if (Sampling_Rates[Low])
                Stream_Field_Set(Audio_SamplingRate, Sampling_Rates[Low]);
        }
    }
    // Outside of the branch above, so that streams known from the media get their language too.
    // The kind is compared because the known stream may be of another kind than the coding says.
    if (!Attributes.Language.empty() && Place.Kind == Coding->Kind)
        Stream_Field_Set_Named(Place, u"Language", Attributes.Language, Field_Write::Replace);
    return Place;
}

void File_Bdmv::Stream_Id_Set(Stream_Place Place, uint16_t Pid)
{
    // A PID of 0 counts as unknown. After a failed read the number means nothing, so an id that is
    // already there isn't overwritten.
    if (!Pid || !Place || !Span_Is_Healthy())
        return;
    Stream_Field_Set_Named(Place, u"ID", Pid, Field_Write::Replace);
    Stream_Field_Set_Named(Place, u"ID/String", Number_Format_DecHex(Pid), Field_Write::Replace);
}

// ---- Clips

void File_Bdmv::Clip_Program_Info()
{
    // A second program, of stereoscopic video, is in the same media.
    if (Clip_Streams.empty() && Settings->Bdmv_ParseTargetedFile_Read())
        Clip_Media_Import();
    Buffer_Skip_Bytes(1);
    // The count is followed only while bytes are left, so a damaged one can't keep the loop
    // running past the block.
    for (auto Programs = Buffer_Read_Int8(); Programs && Span_Left(); Programs--)
    {
        Buffer_Skip_Bytes(6); // where the program begins, and the PID of its map
        const auto Count = Buffer_Read_Int8();
        Buffer_Skip_Bytes(1);
        for (uint8_t Stream = 0; Stream < Count && Span_Left(); Stream++)
            Clip_Stream_Read();
    }
}

// An entry is the PID, a length and the attributes. A PID that is in Clip_Streams already updates
// that stream, so neither the imported media nor a second program leads to duplicates.
void File_Bdmv::Clip_Stream_Read()
{
    const auto Pid = Buffer_Read_Int16BE();
    const size_t Size = Buffer_Read_Int8();
    if (!Span_Is_Healthy())
        return;
    // What the clip's media told of the stream stays.
    const auto Known = Clip_Streams.find(Pid);
    const Span_Narrow Narrow(*this, std::min(Size, Span_Left()));
    const auto Place =
        Stream_Describe(Attributes_Read(true), Known != Clip_Streams.end() ? Known->second : Stream_Place());
    Stream_Id_Set(Place, Pid);
    if (Place)
        Clip_Streams[Pid] = Place;
}

/// CLIPINF/00001.clpi describes STREAM/00001.m2ts.
void File_Bdmv::Clip_Media_Import()
{
    constexpr std::u16string_view Folder = u"CLIPINF/";
    // As in "00001.clpi". The name has to be longer than folder and file name together, so there
    // is always a path in front from which the STREAM folder can be reached.
    constexpr size_t Name_Size = 10;
    if (Input_Name.size() <= Folder.size() + Name_Size)
        return;
    const size_t Begin = Input_Name.size() - Name_Size;
    const Text_String Clip = Input_Name.substr(Begin, 5);
    if (!Is_Clip_Number(Clip) || !Input_Name.substr(0, Begin).ends_with(Folder))
        return;
    // The setting is turned off for the nested analysis, as the media is the last level to be
    // opened.
    const auto Media = Nested_Analysis::Create(*Settings, {.Bdmv_ParseTargetedFile = false});
    if (Media->Analysis_Start(Input_Name.substr(0, Begin - Folder.size()) + u"STREAM/" + Clip + u".m2ts"))
    {
        Stream_Import_All(*Media);
        Stream_Field_Set(0, General_Format_Commercial, Stream_Field_Get(0, General_Format), Field_Write::Replace);
        Stream_Field_Erase(0, General_Codec_Info);
    }
    // The ids of the imported streams are turned back into numbers, to be found by the PIDs of the
    // clip info. If the media couldn't be opened, the streams are made from the clip info alone.
    for (const auto Kind : {Stream_Kind::Video, Stream_Kind::Audio, Stream_Kind::Text})
        for (size_t Pos = 0; Pos < Stream_Count_Query(Kind); Pos++)
            Clip_Streams[Stream_Field_Get_Named({Kind, Pos}, u"ID").UInt64_Parse()] = {Kind, Pos};
}

// ---- Play lists

void File_Bdmv::Playlist_Items()
{
    Buffer_Skip_Bytes(2);
    const auto Items = std::min(Buffer_Read_Int16BE(), Playlist_Maximum);
    // Kept for the extension data, whose reader adds it to its own count.
    Sub_Path_Count = Buffer_Read_Int16BE();
    for (uint16_t Item = 0; Item < Items && Span_Left(); Item++)
        Playlist_Item();
    // Times count 45 to the millisecond: 5400000 becomes 120000 ms, which is two minutes.
    if (Playlist_Duration)
        Stream_Field_Set(0, General_Duration, Playlist_Duration / 45);
}

// Adds the item to the title's duration, then describes its streams and has its clip analysed.
// When just measuring, it stops after the duration, so no other file is opened.
void File_Bdmv::Playlist_Item()
{
    const size_t Size = Buffer_Read_Int16BE();
    const Span_Narrow Narrow(*this, std::min(Size, Span_Left()));
    const auto Clip = Buffer_Read_Bytes(5);
    Buffer_Skip_Bytes(4); // "M2TS"
    const bool Has_Angles = Buffer_Read_Int16BE() & 0x10;
    Buffer_Skip_Bytes(1); // the clock that the times are of
    const auto Begin = Buffer_Read_Int32BE();
    const auto End = Buffer_Read_Int32BE();
    Buffer_Skip_Bytes(12); // what the user may do, random access, still picture
    if (!Span_Is_Healthy())
        return;
    // Stored before the duration grows, so it holds the sum of the items before this one. Chapters
    // refer to items by index, so an item has to be stored even if it lasts no time.
    Item_Begins.push_back({Begin, Playlist_Duration});
    // An end before the beginning gives 0 instead of wrapping around to a huge duration.
    Item_Duration = End - std::min(Begin, End);
    Playlist_Duration += Item_Duration;
    if (Is_Measured)
        return;
    if (Has_Angles)
    {
        constexpr size_t Angle_Size = 10;
        const size_t Angles = Buffer_Read_Int8();
        // The first angle is the item itself, so three angles leave 20 bytes to skip besides the
        // byte of flags. A count of 0 is raised to 1, as the subtraction would wrap around.
        Buffer_Skip_Bytes(1 + Angle_Size * (std::max<size_t>(Angles, 1) - 1));
    }
    const auto Video = Stream_Count_Query(Stream_Kind::Video); // the first of this item
    Playlist_Stream_Table();
    // A clip is marked as seen only when its item has added a video stream. Later items with the
    // same clip don't have it analysed again.
    if (Stream_Count_Query(Stream_Kind::Video) == Video || !Clips_Seen.insert(Clip).second)
        return;
    // Goes to the first video stream that this item added, not to that of an earlier item.
    if (const auto Analysis = Clip_Analyse(Clip))
        Stream_Import_One(*Analysis, {Stream_Kind::Video, Video});
}

void File_Bdmv::Playlist_Stream_Table()
{
    // Ten bytes that say where the stream is, one byte of length and five of attributes. Fewer
    // bytes at the end are padding or damage and are not read as an entry.
    constexpr size_t Entry_Size_Least = 16;
    const size_t Size = Buffer_Read_Int16BE();
    const Span_Narrow Narrow(*this, std::min(Size, Span_Left()));
    Buffer_Skip_Bytes(2);
    size_t Primary = 0; // video, audio, subtitles and interactive graphics
    for (int Kind = 0; Kind < 4; Kind++)
        Primary += Buffer_Read_Int8();
    const size_t Secondary_Audio = Buffer_Read_Int8();
    const size_t Secondary_Video = Buffer_Read_Int8();
    // They stand before the secondary streams, so they have to be counted here for Entry to tell
    // where those begin.
    Primary += Buffer_Read_Int8(); // subtitles within the picture in picture
    Buffer_Skip_Bytes(5);
    for (size_t Entry = 0; Span_Left() >= Entry_Size_Least; Entry++)
    {
        Playlist_Stream_Read();
        // Secondary streams list those that they may be played with: the audio, and for video the subtitles too.
        const size_t Secondary = Entry - std::min(Entry, Primary);
        const bool Is_Secondary = Entry >= Primary && Secondary < Secondary_Audio + Secondary_Video;
        // With 4 primary streams, 1 secondary audio and 1 secondary video, entry 4 is followed by
        // one list and entry 5 by two. If the lists weren't skipped, the next entry would be read
        // from the middle of them.
        for (int Lists = !Is_Secondary ? 0 : Secondary < Secondary_Audio ? 1 : 2; Lists && Span_Left() >= 2; Lists--)
        {
            const size_t Count = Buffer_Read_Int8();
            // After the count come one more byte, the entries, and a byte of padding if their
            // number is odd: 3 entries take 1 + 3 + 1 = 5 bytes.
            Buffer_Skip_Bytes(std::min(1 + Count + Count % 2, Span_Left()));
        }
    }
}

void File_Bdmv::Playlist_Stream_Read()
{
    // Streams of other clips than the item's say first which.
    constexpr uint8_t Of_Sub_Path = 2;
    constexpr uint8_t Of_Mixed_Sub_Path = 3;
    uint16_t Pid = 0;
    {
        // Has a scope of its own: the attributes begin after these ten bytes, however many of them
        // the type needs.
        const Span_Narrow Entry(*this, 10);
        Buffer_Skip_Bytes(1);
        const auto Type = Buffer_Read_Int8();
        Buffer_Skip_Bytes(Type == Of_Sub_Path ? 2 : Type == Of_Mixed_Sub_Path ? 1 : 0);
        Pid = Buffer_Read_Int16BE();
    }
    const size_t Size = Buffer_Read_Int8();
    const Span_Narrow Narrow(*this, std::min(Size, Span_Left()));
    // No known stream is passed, so each item of the play list adds streams of its own.
    const auto Place = Stream_Describe(Attributes_Read(false));
    Stream_Id_Set(Place, Pid);
    if (Item_Duration && (Place.Kind == Stream_Kind::Video || Place.Kind == Stream_Kind::Audio))
        Stream_Field_Set(Place, Generic_Field::Duration, Item_Duration / 45);
}

// Gives the finished analysis of a clip's info file, or null if the name isn't five digits, the
// play list isn't in a PLAYLIST folder, or the clip is missing or can't be analysed.
std::unique_ptr<Nested_Analysis> File_Bdmv::Clip_Analyse(const std::string& Clip_Number)
{
    constexpr std::u16string_view Folder = u"PLAYLIST/";
    constexpr size_t Name_Size = 10;
    const Text_String Clip = Text_String().Latin1_Assign(Clip_Number.c_str());
    if (!Is_Clip_Number(Clip) || Input_Name.size() <= Folder.size() + Name_Size ||
        !Input_Name.substr(0, Input_Name.size() - Name_Size).ends_with(Folder))
        return {};
    const Text_String Disc = Input_Name.substr(0, Input_Name.size() - Name_Size - Folder.size());
    // The folder is listed once per play list, and the names are kept without extension to be
    // compared with clip numbers.
    if (!Clips_Listed)
        for (const auto& Name : Disk_Directory::Files_List(Disc + u"CLIPINF"))
            Clips.insert(Path_Name_Extract(Name));
    Clips_Listed = true;
    if (!Clips.contains(Clip))
        return {};
    // The play list has described the other streams itself, so just the video is asked of the
    // clip.
    auto Analysis = Nested_Analysis::Create(
        *Settings, {.Bdmv_ParseTargetedFile = Settings->Bdmv_ParseTargetedFile_Read(), .Bdmv_VideoOnly = true});
    if (!Analysis->Analysis_Start(Disc + u"CLIPINF/" + Clip + u".clpi"))
    {
        // Forgotten, so that another item with this clip doesn't try again.
        Clips.erase(Clip);
        return {};
    }
    return Analysis;
}

/// A second view of a stereoscopic title: joined with the first one.
void File_Bdmv::Playlist_Sub_Item()
{
    // The clip is read before anything is decided, so that the position is right for the next item
    // even when this one isn't used.
    const size_t Size = Buffer_Read_Int16BE();
    std::string Clip;
    {
        const Span_Narrow Narrow(*this, std::min(Size, Span_Left()));
        Clip = Buffer_Read_Bytes(5);
    }
    if (Is_Joined || !Stream_Count_Query(Stream_Kind::Video))
        return; // the title may have one for each of its items
    const auto Analysis = Clip_Analyse(Clip);
    if (!Analysis)
        return;
    // Set only once a clip could be analysed; until then, the following items get their chance.
    Is_Joined = true;
    for (const std::u16string_view Name : {u"ID", u"ID/String", u"Format_Profile", u"BitRate"})
    {
        const Text_String Own = Stream_Field_Get_Named({Stream_Kind::Video, 0}, Name);
        if (Own.empty())
            continue;
        auto Other = Analysis->Field_By_Name(Stream_Kind::Video, 0, Name);
        // The rate of both views together comes first, then that of the first view alone: 10000000
        // joined with 20000000 gives "30000000 / 20000000".
        if (Name == u"BitRate")
            Other = Text_String::Number_Make(Other.UInt64_Parse() + Own.UInt64_Parse());
        Stream_Field_Set_Named({Stream_Kind::Video, 0}, Name, Other + u" / " + Own, Field_Write::Replace);
    }
}

void File_Bdmv::Playlist_Sub_Path_Extension()
{
    constexpr uint8_t Stereoscopic = 8;
    // An upper bound that takes in the play list's own sub paths; the loop also ends when the
    // bytes do.
    const size_t Count = size_t{Buffer_Read_Int16BE()} + Sub_Path_Count;
    for (size_t Path = 0; Path < Count && Span_Left(); Path++)
    {
        const size_t Size = Buffer_Read_Int32BE();
        const Span_Narrow Narrow(*this, std::min(Size, Span_Left()));
        Buffer_Skip_Bytes(1);
        // Other kinds of sub path are left here, and the narrowed span covers what remains of
        // them.
        if (Buffer_Read_Int8() != Stereoscopic)
            continue;
        Buffer_Skip_Bytes(3);
        for (auto Items = Buffer_Read_Int8(); Items && Span_Left(); Items--)
            Playlist_Sub_Item();
    }
}

void File_Bdmv::Playlist_Chapters()
{
    constexpr uint8_t Entry_Mark = 1;
    const auto Pos = Stream_Create(Stream_Kind::Menu).Pos;
    // Chapters are fields appended to the menu. The number of fields before and after they are
    // added marks their range.
    Stream_Field_Set(Pos, Menu_Chapters_Pos_Begin, Stream_Count_Query(Stream_Kind::Menu, Pos), Field_Write::Replace);
    const auto Count = std::min(Buffer_Read_Int16BE(), Playlist_Maximum);
    size_t Chapter = 1;
    for (uint16_t Entry = 0; Entry < Count && Span_Left(); Entry++)
    {
        Buffer_Skip_Bytes(1); // reserved
        const auto Type = Buffer_Read_Int8();
        const auto Item = Buffer_Read_Int16BE();
        const auto Time = Buffer_Read_Int32BE();
        Buffer_Skip_Bytes(6); // PID and duration
        // Entries that are no chapters, or that name an item that wasn't read, are left out and
        // use up no chapter number.
        if (!Span_Is_Healthy() || Type != Entry_Mark || Item >= Item_Begins.size())
            continue;
        // From the time within the clip to that within the title: an item that begins at 450000 in
        // the title and at 27000000 in its clip puts a mark at 27045000 at 495000, which is 11
        // seconds. A mark before the item's beginning falls on that beginning.
        const auto Title_Time = Item_Begins[Item].Title_Time + Time - std::min(Time, Item_Begins[Item].Clip_Time);
        Stream_Field_Set_Named({Stream_Kind::Menu, Pos}, Text_String::Duration_Make(Title_Time / 45),
            u"Chapter " + Text_String::Number_Make(Chapter++));
    }
    Stream_Field_Set(Pos, Menu_Chapters_Pos_End, Stream_Count_Query(Stream_Kind::Menu, Pos), Field_Write::Replace);
}

// ---- The folder of a disc

void File_Bdmv::Folder_Walk()
{
    Parse_Accept();
    if (Settings->Bdmv_ParseTargetedFile_Read())
        Folder_Playlists_Read();

    const Text_String Folder = Input_Name + u"/";
    if (std::ranges::any_of(std::initializer_list<std::u16string_view>{u"BDSVM", u"SLYVM", u"ANYVM"},
            [&](std::u16string_view Name) { return Disk_Directory::Path_Is_Directory(Folder + Text_String(Name)); }))
        Stream_Field_Set(0, General_Format_Profile, u"BD+");
    if (!Disk_Directory::Files_List(Folder + u"BDJO", Disk_Directory::List_Descend).empty())
        Stream_Field_Set(0, General_Format_Profile, u"BD-Java");

    // The disc is named by the folder that holds BDMV: "/Films/Title/BDMV" gives "/Films/Title".
    const Text_String Disc = Input_Name.substr(0, Input_Name.size() - Folder_End.size());
    const auto Extension = Path_Extension_Copy(Disc);
    // What follows a dot in a folder's name is no extension, so it is put back: "Title 2.0" stays
    // whole.
    const auto Name = Path_Name_Extract(Disc) + (Extension.empty() ? Text_String() : Text_String(u"." + Extension));
    Stream_Field_Set(0, General_Format, u"Blu-ray movie", Field_Write::Replace);
    Stream_Field_Set(0, General_CompleteName, Disc, Field_Write::Replace);
    Stream_Field_Set(0, General_FolderName, Path_Directory_Extract(Disc), Field_Write::Replace);
    Stream_Field_Set(0, General_FileName, Name, Field_Write::Replace);
    // Input_Name no longer marks a folder after this, so whatever needs the path, such as reading
    // the play lists, has to come before.
    Input_Name.clear();
    Parse_Finish();
}

// Parses a play list in an object of its own that reads nothing but the items, and gives the
// duration in milliseconds. 0 means that the file couldn't be read or has no duration.
uint64_t File_Bdmv::Playlist_Measure(const Text_String& Name)
{
    std::string Content;
    if (!Disk_File::Content_Read(Name, Content, Size_Limit))
        return 0;
    // Declared before the parser that gets its address, so that it is destroyed after it.
    Analysis_Settings Settings;
    File_Bdmv Playlist;
    // Has to be set before the input is fed, as the parse takes place during that.
    Playlist.Is_Measured = Playlist.Is_Subparser = true;
    Playlist.Stream_Tables_Attach(&Settings);
    Playlist.Input_Open(Content.size());
    Playlist.Input_Feed(reinterpret_cast<const uint8_t*>(Content.data()), Content.size());
    return Playlist.Playlist_Duration / 45;
}

/// Play lists are short files, so all are read to find the longest title; only that one's clips are analysed.
void File_Bdmv::Folder_Playlists_Read()
{
    uint64_t Longest = 0;
    Text_String Title;
    for (const auto& Name : Disk_Directory::Files_List(Input_Name + u"/PLAYLIST/*.mpls"))
    {
        const auto Duration = Playlist_Measure(Name);
        // Of equally long titles the first one listed stays. A duration of 0 is never chosen, so a
        // folder with nothing measurable has no title.
        if (Duration <= Longest)
            continue;
        Longest = Duration;
        Title = Name;
    }
    if (Title.empty())
        return;
    const auto Playlist = Nested_Analysis::Create(*Settings);
    if (!Playlist->Analysis_Start(Title))
        return;
    Stream_Import_All(*Playlist);
    // These describe the play list as a file, not the disc. Folder_Walk sets the format of the
    // disc afterwards.
    for (const auto Field : {General_Format, General_Format_String, General_Format_Extensions, General_Format_Info,
             General_Codec, General_Codec_String, General_Codec_Extensions, General_FileSize})
        Stream_Field_Erase(0, Field);
    if (!Stream_Count_Query(Stream_Kind::Video))
        return;
    Stream_Field_Erase(0, Video_ScanType_String);
    Stream_Field_Erase(0, Video_Bits__Pixel_Frame_);
}
