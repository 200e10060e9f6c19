/*
 * Splits a GXF file into packets, learns from the map packet what the tracks hold, and hands media
 * packets to parsers for MPEG video, DV or ancillary data; sound is described from a table alone.
 * Packet_Check_At leaves the length in Packet_Size, which Span_Header_Read takes over, so the
 * check has to come first. For DV, bytes between packets are kept in Lost and fed to a track as
 * missing frames. Streams_Conclude joins sound channels by name, merges what the parsers found and
 * takes lengths from the map's first and last field.
 */
#include "KeruloLib/Mxf/File_Gxf.h"

#include "KeruloLib/Dv/Dv_Tracks.h"
#include "KeruloLib/Framework/Known_Signatures.h"
#include "KeruloLib/Framework/Muxed_Streams.h"
#include "KeruloLib/Riff_Mpeg4/File_Riff.h"
#include "KeruloLib/Video/File_Mpegv.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace
{
// The five bytes of Leader, the type at 5, the packet's size at 6 to 9 with the highest byte
// first, four bytes that are passed over, then Trailer at 14 and 15.
constexpr size_t Header_Size = 16;
constexpr size_t Preamble_Size = 16; ///< of a media packet
constexpr uint8_t Leader[] = {0, 0, 0, 0, 1};
constexpr uint8_t Trailer[] = {0xE1, 0xE2};

enum Packet_Type : uint8_t
{
    Map = 0xBC,
    Media = 0xBF,
    End_Of_Stream = 0xFB,
};

/// What a track may hold; sound comes as it is, so its type tells all of it.
struct Media_Row
{
    uint8_t Type;
    Stream_Kind Kind;
    std::u16string_view Format = {};
    uint8_t Resolution = 0;
    // For one channel: 24 bits at 48000 samples a second give the 1152000 of the first PCM row.
    // Where it is 0, Sound_Describe sets neither sampling rate, channels nor bit rate.
    uint32_t Bit_Rate = 0;
};
// Types 3 and 4 have no format and so get no parser, but they still count as video: their packets
// move Broken_Field, and the map's frame rate is read for them.
constexpr Media_Row Media_Types[] = {
    {3, Stream_Kind::Video},
    {4, Stream_Kind::Video},
    {9, Stream_Kind::Audio, u"PCM", 24, 1152000},
    {10, Stream_Kind::Audio, u"PCM", 16, 768000},
    {11, Stream_Kind::Video, u"MPEG Video"},
    {12, Stream_Kind::Video, u"MPEG Video"},
    {13, Stream_Kind::Video, u"DV"},
    {14, Stream_Kind::Video, u"DV"},
    {15, Stream_Kind::Video, u"DV"},
    {16, Stream_Kind::Video, u"DV"},
    {17, Stream_Kind::Audio, u"AC-3", 16, 1152000},
    {18, Stream_Kind::Audio, u"PCM", 24},
    {20, Stream_Kind::Video, u"MPEG Video"},
    {22, Stream_Kind::Video, u"MPEG Video"},
    {23, Stream_Kind::Video, u"MPEG Video"},
    {25, Stream_Kind::Video, u"DV"},
};
constexpr uint8_t Ancillary_Data = 21;
constexpr uint64_t End_Size = 4 * 1024 * 1024; ///< has a picture in it
// Indexed by Frame_Rate_Code. The 0 in front makes Sound_Length_Set give up when the code is 0.
constexpr std::array<double, 9> Frame_Rates = {0, 60, 60000 / 1001.0, 50, 30, 30000 / 1001.0, 25, 24, 24000 / 1001.0};

const Media_Row* Media_Find(uint8_t Type)
{
    const auto* const Found = std::ranges::find(Media_Types, Type, &Media_Row::Type);
    return Found != std::end(Media_Types) ? Found : nullptr;
}
}

bool File_Gxf::Holds_Dv(const Gxf_Track& Track)
{
    const auto* const Row = Media_Find(Track.Media_Type);
    return Row && Row->Format == u"DV";
}

File_Gxf::File_Gxf()
{
    Sync_Required = true;
    Sync_Budget = 64 * 1024;
    Pending_Limit = 16 * 1024 * 1024;
}

// ---- Packets

bool File_Gxf::Packet_Begins_At(size_t Position) const
{
    const uint8_t* const Packet = Buffer_Data + Position;
    return std::memcmp(Packet, Leader, sizeof(Leader)) == 0 &&
           std::memcmp(Packet + Header_Size - sizeof(Trailer), Trailer, sizeof(Trailer)) == 0;
}

/// Another packet, or the end of the file, must follow. Where damage makes it otherwise, the packet lasts until the
/// next one at most, so that it takes none of those behind it along.
File_Gxf::Packet_Check File_Gxf::Packet_Check_At(size_t Position)
{
    // Read before the leader is checked, so the caller must see to it that Header_Size bytes from
    // Position are in the buffer.
    const uint64_t Told = Integer_BE<4>(Buffer_Data + Position + 6);
    const uint64_t Size = Told ? Told : Input_Size - (Buffer_Origin + Position); // written when the packet is complete
    // The packet and the header behind it must fit into Pending_Limit together, because the check
    // below wants both in the buffer.
    if (!Packet_Begins_At(Position) || Size < Header_Size || Size > Pending_Limit - Header_Size)
        return Packet_Check::Bad;
    Packet_Size = Size;
    const uint64_t Next = Position + Size;
    // With a packet of 100 bytes at 0, the buffer must reach 116 for a verdict on the next header.
    // If it doesn't, the answer is Unknown as long as the file has more to give; only a file that
    // ends before 116 gets past both branches.
    if (Next + Header_Size <= Buffer_Length)
    {
        if (Packet_Begins_At(Next))
            return Packet_Check::Good;
    }
    else if (Buffer_Origin + Next + Header_Size <= Input_Size || Buffer_Origin + Buffer_Length < Input_Size)
        return Packet_Check::Unknown;
    // Nothing is known yet to be GXF, so one header without a second one behind it isn't enough.
    // Once accepted, the same packet is let through, shortened if need be.
    if (!Is_Accepted())
        return Packet_Check::Bad;
    // Starts behind the packet's own header, which would otherwise be found again, and stops where
    // a whole header no longer fits into the buffer.
    for (size_t Other = Position + Header_Size; Other < Next && Other + Header_Size <= Buffer_Length; Other++)
        if (Packet_Begins_At(Other))
        {
            Packet_Size = Other - Position;
            break;
        }
    return Packet_Check::Good;
}

/// Where the first sectors of a tape were lost the next packet may stand behind a whole frame.
bool File_Gxf::File_Header_Probe()
{
    if (Settings->DvDif_Analysis_Read() && Zeros_Count({Buffer_Data, Buffer_Length}) >= Lost_Sector_Size)
        Sync_Budget = 1024 * 1024;
    return true;
}

// Looks for the next packet and, for DV analysis, keeps what lies between the last packet and the
// place reached. Lost_Frames_Feed later turns those bytes into frames.
bool File_Gxf::Sync_Seek()
{
    const bool Is_Found = Packet_Seek();
    const uint64_t Position = Buffer_Origin + Buffer_Cursor;
    // Bytes in front of the buffer can't be fetched any more, so the gap begins at the buffer's
    // start at the earliest. With Packets_End at 1000 and a packet at 1600, 600 bytes are kept.
    Packets_End = std::max(Packets_End, Buffer_Origin);
    if (Settings->DvDif_Analysis_Read() && Position > Packets_End)
    {
        const size_t Size = Position - Packets_End;
        Lost.Keep({Buffer_Data + Buffer_Cursor - Size, Size});
        Lost_Size += Size;
        // Moved along so that the next call doesn't keep the same bytes twice.
        Packets_End = Position;
    }
    // Byte_Limit is Unknown once Rest_Pass_Over has jumped to the end of the file.
    if (!Is_Found && Byte_Limit == Unknown && Buffer_Origin + Buffer_Length >= Input_Size)
        Parse_Jump(Input_Size); // the bytes left are too few for a packet
    return Is_Found;
}

// Leaves the cursor on the packet found. On Unknown it stays on the candidate too, so that the
// same place is tried again when the buffer holds more.
bool File_Gxf::Packet_Seek()
{
    // The cursor may stand behind the buffer's end; without the minimum the subtraction would wrap
    // around to a huge size.
    for (; Buffer_Length - std::min(Buffer_Cursor, Buffer_Length) >= Header_Size; Buffer_Cursor++)
    {
        if (!Packet_Begins_At(Buffer_Cursor))
            continue;
        const auto Check = Packet_Check_At(Buffer_Cursor);
        if (Check == Packet_Check::Unknown)
            return false;
        if (Check == Packet_Check::Bad)
            continue;
        if (!Is_Accepted())
        {
            Parse_Accept();
            Completeness.Last_Expect();
            Stream_Field_Set(General_Format, u"GXF");
        }
        return true;
    }
    return false;
}

// Bad gives up the lock, so that a new search can begin. Unknown keeps the lock and returns false,
// because the buffer doesn't hold enough to decide.
bool File_Gxf::Sync_Verify()
{
    if (Buffer_Length - std::min(Buffer_Cursor, Buffer_Length) < Header_Size)
        return false;
    const auto Check = Packet_Check_At(Buffer_Cursor);
    Sync_Locked = Check != Packet_Check::Bad;
    return Check != Packet_Check::Unknown;
}

void File_Gxf::Span_Header_Read()
{
    Buffer_Skip_Bytes(5);
    const auto Type = Buffer_Read_Int8();
    Buffer_Skip_Bytes(10);
    Span_Code_Set(Type);
    Span_Length_Set(Packet_Size);
    Packet_Begin = Buffer_Origin + Buffer_Cursor;
    // Sync_Seek measures the next gap from here, so this must be set for packets of all types,
    // also for those that Span_Data_Read ignores.
    Packets_End = Packet_Begin + Packet_Size;
}

void File_Gxf::Span_Data_Read()
{
    switch (Span_Code)
    {
    case End_Of_Stream:
        Completeness.Last_Meet();
        // The file has its end, so the map's last field holds and mustn't be cut down in
        // Streams_Conclude.
        Broken_Field.reset();
        Parse_Finish();
        break;
    case Map:
        Map_Packet_Read();
        break;
    case Media:
        Media_Packet_Read();
        Rest_Pass_Over();
        break;
    default:
        break;
    }
}

// Ends the reading at Byte_Limit, unless a parser such as that of a tape still wants all its
// frames.
void File_Gxf::Sampling_Checkpoint()
{
    const auto Is_All_Wanted = [](const Gxf_Track& Track) { return Track.Parser && Track.Parser->Is_All_Wanted(); };
    if (Buffer_Origin + Buffer_Length >= Byte_Limit && std::ranges::none_of(Tracks, Is_All_Wanted))
        Rest_Ignore();
}

void File_Gxf::Rest_Ignore()
{
    Completeness.Rest_Ignore();
    // Reading stops by choice here. If the field reached were kept, Streams_Conclude would take it
    // for the place where the file breaks off and report too short a length.
    Broken_Field.reset();
    Parse_Finish();
}

/// The map tells how long all tracks are: but for a tape, only whether the file has its end is left to know.
void File_Gxf::Rest_Pass_Over()
{
    const auto Is_Wanted = [](const Gxf_Track& Track) {
        return Holds_Dv(Track) || (Track.Kind == Stream_Kind::Video && Track.Parser && !Track.Parser->Is_Filled());
    };
    const uint64_t Position = Span_Position();
    if (!Has_Map || Has_Unlisted || Position < Byte_Limit || Input_Size == Unknown ||
        Input_Size - std::min(Position, Input_Size) <= End_Size || std::ranges::any_of(Tracks, Is_Wanted))
        return;
    // Packets near the end aren't to be parsed, as they don't follow on from those before.
    // Media_Packet_Read still notes their field numbers in Broken_Field, which gives the true
    // length if the end packet is absent.
    for (auto& Track : Tracks)
        Track.Fed = false;
    Byte_Limit = Unknown;
    Span_Skip();
    Span_Stack_Save();
    Parse_Jump(Input_Size - End_Size);
}

/// Something else lies behind the end.
bool File_Gxf::Saved_Position_Wanted()
{
    return Packet_Begin < Input_Size - End_Size;
}

// ---- The map

void File_Gxf::Map_Packet_Read()
{
    Has_Map = true;
    // A map that begins otherwise is marked broken, yet Has_Map stays set.
    if ((Buffer_Read_Int8() & 0xE0) != 0xE0)
    {
        Span_Mark_Broken();
        return;
    }
    Buffer_Skip_Bytes(1);
    {
        // A section can't reach beyond the packet, whatever size it tells. The inner block ends
        // the narrowing before the size of the next section is read.
        const size_t Size = Buffer_Read_Int16BE();
        const Span_Narrow Material(*this, std::min(Size, Span_Left()));
        while (Span_Left() >= 2)
            Material_Read();
    }
    const size_t Size = Buffer_Read_Int16BE();
    const Span_Narrow Descriptions(*this, std::min(Size, Span_Left()));
    while (Span_Left() >= 4)
        Track_Description_Read();
}

void File_Gxf::Material_Read()
{
    const auto Tag = Buffer_Read_Int8();
    const size_t Size = Buffer_Read_Int8();
    // Values with an unknown tag or an unexpected size are left unread; the loop in
    // Map_Packet_Read relies on this narrowing to get to the next tag.
    const Span_Narrow Value(*this, std::min(Size, Span_Left()));
    if (Tag == 0x40)
        Stream_Field_Set(0, General_Title, Buffer_Read_Text_Local(Span_Left()), Field_Write::Replace);
    else if (Tag == 0x41 && Size == 4)
        First_Field = Buffer_Read_Int32BE();
    else if (Tag == 0x42 && Size == 4)
        Last_Field = Buffer_Read_Int32BE();
}

void File_Gxf::Track_Description_Read()
{
    const uint8_t Type = Buffer_Read_Int8() & 0x7F;
    // The remainder keeps the number within Tracks, whatever the byte holds.
    const size_t Id = Buffer_Read_Int8() % Track_Count;
    const size_t Size = Buffer_Read_Int16BE();
    auto& Track = Tracks[Id];
    // The first description decides the type. A map that comes again must not replace a parser
    // that has already been fed. The parser is made before the tags are read because that sets
    // Kind, on which two of them depend.
    if (Track.Media_Type == Type_None)
    {
        Track.Media_Type = Type;
        Track_Parser_Make(Id);
    }
    const Span_Narrow Description(*this, std::min(Size, Span_Left()));
    while (Span_Left() >= 2)
    {
        const auto Tag = Buffer_Read_Int8();
        const size_t Value_Size = Buffer_Read_Int8();
        const Span_Narrow Value(*this, std::min(Value_Size, Span_Left()));
        if (Tag == 0x4C)
            Track.Name = Buffer_Read_Text_Local(Span_Left());
        else if (Tag == 0x50 && Value_Size == 4 && Track.Kind == Stream_Kind::Video)
            Frame_Rate_Code = Buffer_Read_Int32BE();
        else if (Tag == 0x52 && Value_Size == 4 && Track.Kind == Stream_Kind::Video)
            Fields_Per_Frame = Buffer_Read_Int32BE();
    }
}

void File_Gxf::Track_Parser_Make(size_t Id)
{
    auto& Track = Tracks[Id];
    if (Track.Media_Type == Ancillary_Data)
    {
        auto Riff = std::make_unique<File_Riff>();
        // Both queues are shared: this parser fills them from the ancillary track, and the MPEG
        // video parser below is given the same ones. They belong to this object, so they outlive a
        // parser that is replaced.
        Riff->Ancillary_Cdp_Target = &Caption_Queue;
        Riff->Ancillary_AfdBar_Target = &AfdBar_Queue;
        Track.Parser = std::move(Riff);
        Ancillary_Track = static_cast<uint8_t>(Id);
        Byte_Limit = std::max<uint64_t>(Byte_Limit, 64 * 1024 * 1024); // captions come late
    }
    const auto* const Row = Media_Find(Track.Media_Type);
    if (Row)
        Track.Kind = Row->Kind;
    // Sound gets no parser, so Fed stays false for it; the channel is counted here and joined with
    // others in Names_Join.
    if (Row && Row->Kind == Stream_Kind::Audio)
        Track.Channels = 1;
    else if (Row && Row->Format == u"MPEG Video")
    {
        auto Mpegv = std::make_unique<File_Mpegv>();
        Mpegv->Anc_Cdp_Queue = &Caption_Queue;
        Mpegv->Anc_Afd_Queue = &AfdBar_Queue;
        Track.Parser = std::move(Mpegv);
    }
    else if (Row && Row->Format == u"DV")
    {
        auto Dv = std::make_unique<File_DvDif>();
        Dv->Audio_Ignore = true; // it has tracks of its own
        Track.Parser = std::move(Dv);
    }
    Subparser_Open(Track.Parser.get(), Input_Size);
    Track.Fed = Track.Parser != nullptr;
}

void File_Gxf::Media_Packet_Read()
{
    const uint8_t Type = Buffer_Read_Int8() & 0x7F;
    const size_t Id_Told = Buffer_Read_Int8() % Track_Count;
    auto Field = Buffer_Read_Int32BE();
    // Type, track and field number took 6 of the 16 bytes. Packet_Track looks at the bytes that
    // follow, so the whole preamble must be behind us before it is called.
    Buffer_Skip_Bytes(Preamble_Size - 6); // what the fields hold, their place on the timeline, flags
    const size_t Id = Packet_Track(Id_Told);
    if (Id == Track_Count)
        return;
    // When the track number was wrong the field number isn't believed either, and the packet
    // counts as the track's next one.
    if (Id != Id_Told)
        Field = Tracks[Id].Field_Next;
    auto& Track = Tracks[Id];
    // Without a map, DV analysis takes the track's type from the packet itself.
    if (Span_Is_Healthy() && !Has_Map && Settings->DvDif_Analysis_Read() && Track.Media_Type == Type_None)
    {
        Track.Media_Type = Type;
        Track_Parser_Make(Id);
    }
    Has_Unlisted |= Track.Media_Type == Type_None;
    // Noted before the return below, so that pictures which aren't parsed move it too.
    if (Track.Kind == Stream_Kind::Video)
        Broken_Field = Field + Frame_Fields();
    if (!Span_Is_Healthy() || !Track.Fed)
        return;
    if (Track.Parser->Frame_Seconds() > 0)
    {
        Dv_Track_Begin(
            Track.Parser.get(), Tracks, [this](const Gxf_Track& Other) { return size_t(&Other - &Tracks[0]); });
        Track.Frame_Size = Span_Left();
        // If a track's last frame ended at field 6 and this packet tells 10, 4 fields are missing.
        // They are fed before the frame itself, so that the parser gets the frames in order.
        const auto First = Track.Packets ? Track.Field_Next : First_Field.value_or(0);
        Lost_Frames_Feed(Track, int64_t{Field} - First);
        Track.Field_Next = Field + Frame_Fields();
    }
    if (Id == Ancillary_Track)
        Track_Parser_Make(Id); // a packet holds one form, and padding behind it
    Track.Parser->Sample_Begin(Track.Packets++, {});
    Subparser_Feed_Rest(Track.Parser.get());
    if (Library_Settings::Get().ParseSpeed_Read() >= 1 || !Track.Parser->Is_Filled() || Track.Parser->Is_All_Wanted())
        return;
    Track.Fed = false;
    if (std::ranges::none_of(Tracks, &Gxf_Track::Fed))
        Rest_Ignore();
}

/// The track that the packet belongs to, Track_Count when that is unknown. Damage may have taken the number it tells;
/// frames of a tape are known by their size, and by what they hold.
size_t File_Gxf::Packet_Track(size_t Id_Told) const
{
    const std::span Data(Buffer_Data + Buffer_Cursor + Span_Offset, Span_Left());
    const auto Is_Tape = [](const Gxf_Track& Track) { return Track.Parser && Track.Parser->Is_All_Wanted(); };
    const auto Is_Frame = [&](const Gxf_Track& Track) { return Track.Frame_Size == Data.size() && Is_Tape(Track); };
    const auto& Told = Tracks[Id_Told];
    const bool Is_Later_Tape = Told.Parser && Told.Parser->Frame_Seconds() > 0 && !Is_Tape(Told);
    if (Is_Frame(Told) || Is_Later_Tape)
        return Id_Told;
    if (const auto Owner = std::ranges::find_if(Tracks, Is_Frame); Owner != std::end(Tracks))
        return static_cast<size_t>(Owner - std::begin(Tracks));
    // Another track may still have claimed the packet by its size above; if none did, the number
    // told holds for a track that isn't a tape.
    if (!Is_Tape(Told))
        return Id_Told;
    // The file may end in the first blocks of a frame.
    const bool Is_Dv = Data.size() < DvDif_Blocks_Follow_Size ? Data.size() >= DvDif_System::Block_Size
                                                              : DvDif_Blocks_Find(Data) < Data.size();
    const bool Is_Sound = !Is_Dv_Frame_Size(Data.size()) && !Is_Dv;
    return Is_Sound ? Track_Count : Id_Told;
}

/// The frames whose packets began in what was passed over, by the fields that are missing.
void File_Gxf::Lost_Frames_Feed(Gxf_Track& Track, int64_t Fields)
{
    if (Lost.Is_Empty() || !Track.Frame_Size || !Track.Parser->Is_All_Wanted())
        return;
    const uint64_t Step = Header_Size + Preamble_Size + Track.Frame_Size;
    // A negative count becomes a huge number here, but Is_Possible then discards it.
    const auto Missing = static_cast<uint64_t>(Fields) / Frame_Fields();
    // The field numbers are believed as far as the bytes passed over allow. With frames of 144000
    // bytes, Step is 144032; 300000 lost bytes hold 2 whole steps and perhaps the start of
    // another, so up to 3 frames pass. Beyond that the size decides: (300000 + 72016) / 144032
    // gives 2.
    const bool Is_Possible = Fields >= 0 && Missing <= Lost_Size / Step + 1;
    const uint64_t Count = Is_Possible ? Missing : (Lost_Size + Step / 2) / Step;
    Lost.Feed(*this, *Track.Parser, Track.Packets, Count, static_cast<double>(Step), Track.Frame_Size);
    Track.Packets += Count;
    // Cleared so that the same bytes aren't fed to a second track or a second time.
    Lost.Clear();
    Lost_Size = 0;
}

// ---- The end

void File_Gxf::Streams_Conclude()
{
    // If the map tells field 1000 but the last picture ended at 600, the length is taken up to
    // 600. Tapes are left out, as their parsers see all frames.
    if (Last_Field && Broken_Field && std::ranges::none_of(Tracks, Holds_Dv))
        Last_Field = std::min(*Last_Field, *Broken_Field);
    // Must come before the loop: joined channels lose their Kind, and Track_Finish then makes no
    // stream of them.
    Names_Join();
    for (size_t Id = 0; Id < Track_Count; Id++)
        Track_Finish(Id);
    if (!Stream_Count_Query(Stream_Kind::Video))
    {
        Sound_Length_Set();
        return;
    }
    if (!Has_Map)
    {
        // Nothing is left that tells how many frames there were.
        Completeness.Part_Lose();
    }
    if (Stream_Field_Get(0, Video_Format) == u"MPEG Video" && Stream_Field_Get(0, Video_BitRate).empty())
        Stream_Field_Set(0, Video_BitRate, Stream_Field_Get(0, Video_BitRate_Nominal));
}

/// "Clip.M0" is the picture of a clip; "Clip.A0", "Clip.A1" and so on are the channels of one sound.
void File_Gxf::Names_Join()
{
    for (size_t Id = 0; Id < Track_Count; Id++)
    {
        auto& Track = Tracks[Id];
        // True when the ending occurs once, at the very end; "Clip.M0.M0" is refused. The size is
        // compared first, so that the subtraction can't wrap around.
        const auto Ends_First = [&](std::u16string_view End) {
            return Track.Name.size() >= End.size() && Track.Name.find(End) == Track.Name.size() - End.size();
        };
        const bool Is_Video = Track.Kind == Stream_Kind::Video && (Ends_First(u".M0") || Ends_First(u".H0"));
        const bool Is_Audio = Track.Kind == Stream_Kind::Audio && Ends_First(u".A0");
        if (!Is_Video && !Is_Audio)
            continue;
        Track.Name.erase(Track.Name.size() - 3);
        for (size_t Other = Id + 1; Is_Audio && Other < Track_Count; Other++)
        {
            auto& Channel = Tracks[Other];
            // The number must match the distance between the tracks: with "Clip.A0" on track 2,
            // "Clip.A1" has to be on track 3 and "Clip.A2" on track 4. One that doesn't match is
            // skipped without ending the search.
            if (Channel.Name != Track.Name + u".A" + Text_String::Number_Make(Other - Id) || !Channel.Channels)
                continue;
            Track.Channels += std::exchange(Channel.Channels, 0);
            Channel.Kind = Stream_Kind::None;
        }
    }
}

void File_Gxf::Track_Finish(size_t Id)
{
    auto& Track = Tracks[Id];
    Stream_Place Place;
    if (Track.Kind == Stream_Kind::Audio && Track.Channels)
        Place = Sound_Describe(Track);
    else if (Track.Parser && Track.Kind == Stream_Kind::Video)
    {
        const auto Fields_Read = static_cast<int64_t>(Track.Packets * Frame_Fields());
        // Frames lost behind the last packet: from field 100 to 700 are 600 fields, and 290
        // packets of 2 account for 580, so 20 are missing. Without both fields, -1 makes the size
        // decide. This has to precede Parse_Finish.
        Lost_Frames_Feed(Track, First_Field && Last_Field ? int64_t{*Last_Field} - *First_Field - Fields_Read : -1);
        Track.Parser->Parse_Finish();
        // Counted before the merge, after which these can't be told from the Text streams that
        // were there already.
        const size_t Captions = Track.Parser->Stream_Count_Query(Stream_Kind::Text);
        if (!Subparser_Streams_Merge(Track.Parser.get()) || !Stream_Count_Query(Stream_Kind::Video))
            return;
        Recorded_Date_Merge(*this, *Track.Parser);
        Captions_Describe(Captions);
        Place = {Stream_Kind::Video, Stream_Count_Query(Stream_Kind::Video) - 1};
        if (First_Field && Last_Field && Fields_Per_Frame && *Last_Field > *First_Field &&
            Stream_Field_Get(Place.Pos, Video_FrameCount).empty())
        {
            // Fields 100 to 700 make 300 frames at 2 fields each.
            Stream_Field_Set(
                Place.Pos, Video_FrameCount, (*Last_Field - *First_Field) / (*Fields_Per_Frame == 2 ? 2 : 1));
            Stream_Field_Erase(Place.Pos, Video_Duration); // that of its timecodes
        }
        Dv_Length_Set(*this, Place.Pos, Track.Parser.get());
    }
    if (!Place)
        return;
    Stream_Field_Set_Named(Place, u"ID", Id, Field_Write::Replace);
    if (!Track.Name.empty())
        Stream_Field_Set_Named(Place, u"Title", Track.Name);
}

Stream_Place File_Gxf::Sound_Describe(const Gxf_Track& Track)
{
    // Never null: Kind is Audio only when Track_Parser_Make found a row for the type.
    const auto& Row = *Media_Find(Track.Media_Type);
    const auto Place = Stream_Create(Stream_Kind::Audio);
    Stream_Field_Set(Audio_Format, Row.Format);
    Stream_Field_Set(Audio_Resolution, Row.Resolution);
    if (!Row.Bit_Rate)
        return Place;
    Stream_Field_Set(Audio_SamplingRate, 48000);
    if (Row.Format == u"PCM")
        Stream_Field_Set(Audio_Channel_s_, Track.Channels);
    Stream_Field_Set(Audio_BitRate, uint64_t{Row.Bit_Rate} * Track.Channels);
    return Place;
}

/// Beside a picture that nobody reads. The map counts its fields.
void File_Gxf::Sound_Length_Set()
{
    // In fields a second: code 6 is 25 frames, with 2 fields each 50, so 600 fields last 12000 ms.
    const double Rate = Frame_Rate_Code < Frame_Rates.size() ? Frame_Rates[Frame_Rate_Code] * Frame_Fields() : 0;
    if (!First_Field || !Last_Field || *Last_Field <= *First_Field || Rate <= 0)
        return;
    const double Milliseconds = (*Last_Field - *First_Field) * 1000 / Rate;
    for (size_t Pos = 0; Pos < Stream_Count_Query(Stream_Kind::Audio); Pos++)
        Stream_Field_Set(Pos, Audio_Duration, Text_String::Number_Make(Milliseconds, 0));
}

/// The last so many Text streams are captions that the ancillary data held.
void File_Gxf::Captions_Describe(size_t Count)
{
    const size_t Total = Stream_Count_Query(Stream_Kind::Text);
    // Needs a video stream, which Track_Finish has made sure of; the one merged last is meant.
    const size_t Video = Stream_Count_Query(Stream_Kind::Video) - 1;
    for (size_t Pos = Total - std::min(Count, Total); Pos < Total; Pos++)
    {
        const Text_String Mode = Stream_Field_Get(Pos, Text_MuxingMode);
        Stream_Field_Set(Pos, Text_MuxingMode, u"Ancillary data / " + Mode, Field_Write::Replace);
        if (!Is_Subparser)
            Stream_Field_Set(Pos, Text_MuxingMode_MoreInfo, Muxed_Text(Video));
        // Puts the ancillary track's number in front, so that caption 1 from track 5 becomes
        // "5-1".
        const Text_String Id =
            Text_String::Number_Make(Ancillary_Track) + u"-" + Stream_Field_Get_Named({Stream_Kind::Text, Pos}, u"ID");
        for (const std::u16string_view Name : {u"ID", u"ID/String"})
            Stream_Field_Set_Named({Stream_Kind::Text, Pos}, Name, Id, Field_Write::Replace);
        const Text_String Delay = Stream_Field_Get(Video, Video_Delay);
        if (!Delay.empty())
            Stream_Field_Set(Pos, Text_Delay, Delay, Field_Write::Replace);
    }
}
