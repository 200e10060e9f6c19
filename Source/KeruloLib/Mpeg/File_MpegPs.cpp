/*
 * Splits an MPEG program stream, or a bare run of PES packets, into packs, headers and packets.
 * Sync_Seek finds a start code, Sync_Verify passes over unwanted packets, Span_Header_Read sizes
 * the element and Span_Data_Read hands it on. These steps share Ids_Wanted, the stream_ids to
 * read; Expected, the streams still awaited in each class; and Payload_Left, the bytes of a packet
 * yet to come, with which Buffer_Parse goes on. When nothing more is expected or the window is
 * used up, Sampling_Checkpoint fills the streams and may jump near the end.
 */
#include "KeruloLib/Mpeg/File_MpegPs.h"

#include "KeruloLib/Mpeg/File_Mpeg_Psi.h"

#include <algorithm>
#include <utility>

namespace
{
constexpr uint64_t Accept_Window = 8 * 1024 * 1024; ///< a stream begins within that many bytes from a start code on
constexpr uint64_t Scan_Window_Minimum = 2 * 1024 * 1024;
constexpr uint64_t Scan_Window_Maximum = 16 * 1024 * 1024;
constexpr size_t Code_Size = 4;
constexpr size_t Packet_Prefix_Size = 6; ///< start code and length
// As a count it isn't zero, so a class of unknown size keeps the scan going until its window ends.
constexpr uint8_t Not_Known = 0xFF;
}

File_MpegPs::File_MpegPs()
    : Scan_Window(Accept_Window)
{
    Parser_Id = 2;
    Sync_Required = true;
    Sync_Budget = 64 * 1024;
    Error_Factor = 2;
}

File_MpegPs::~File_MpegPs() = default;

void File_MpegPs::Options_Changed()
{
    for (const auto& [Id, Record] : Streams)
        for (const auto& Parser : Record.Candidates)
            Parser->Options_Changed();
}

uint64_t File_MpegPs::Output_Take_At(size_t Index)
{
    // The first parser that reports a size wins; 0 means that none had output.
    for (const auto& [Id, Record] : Streams)
        for (const auto& Parser : Record.Candidates)
            if (const uint64_t Size = Parser->Output_Take_At(Index))
                return Size;
    return 0;
}

uint64_t File_MpegPs::Output_Take_For(const Text_String& Target)
{
    for (const auto& [Id, Record] : Streams)
        for (const auto& Parser : Record.Candidates)
            if (const uint64_t Size = Parser->Output_Take_For(Target))
                return Size;
    return 0;
}

bool File_MpegPs::Is_Described() const
{
    // Before acceptance, zero counts prove nothing, so they are looked at only afterwards.
    return Is_Filled() || Is_Finished() ||
           (Is_Accepted() && std::ranges::all_of(Expected, [](uint8_t Count) { return !Count; }));
}

void File_MpegPs::Format_Accept()
{
    if (Is_Accepted())
        return;
    Parse_Accept();
    if (!Is_Subparser)
        Stream_Field_Set(General_Format, u"MPEG-PS");
}

void File_MpegPs::Input_Jumped()
{
    // Bytes behind a jump continue no packet, clock or frame from before it. System headers are no
    // longer read because they would add to Expected again, and the clocks must take the next
    // reading as lying behind a gap.
    Timestamp_Start_Wanted = false;
    Ids_Wanted.reset(System_Header);
    Payload_Left = 0;
    Pack_Clock.Gap_Mark();
    File_Time.reset();
    for (auto* const Records : {&Streams, &Private1_Streams, &Extension_Streams})
        for (auto& [Id, Record] : *Records)
        {
            Record.Dts.Gap_Mark();
            Record.Frames_After_Last = 0;
            Record.Bytes_After_Last = 0;
            for (auto& Parser : Record.Candidates)
                Parser->Input_Reset();
        }
}

void File_MpegPs::Packet_Announce()
{
    // Ends the packet in progress, even one of unknown length. What the buffer still holds belongs
    // to it, and Buffer_Parse skips that many bytes first.
    Payload_Left = 0;
    Bytes_Left_Over = Buffer_Length;
}

bool File_MpegPs::Is_Elementary(uint8_t Id)
{
    return (Id >= Audio_First && Id <= Video_Last) || Id == Private_1 || Id == Sl_Stream || Id == Extension;
}

// ---- Synchronisation

/// The codes below are those of the video within the packets.
bool File_MpegPs::System_Code_At(size_t Position) const
{
    // Position must not lie beyond Buffer_Length, or the unsigned difference would wrap.
    return Buffer_Length - Position >= Code_Size && Integer_BE<3>(Buffer_Data + Position) == 1 &&
           Buffer_Data[Position + 3] >= Program_End;
}

/// Offset in the buffer of the next start code from there on, or of what may become one when more bytes come.
size_t File_MpegPs::System_Code_Find(size_t From) const
{
    // A prefix whose fourth byte hasn't arrived is returned too, since it can't be judged yet. The
    // search goes on behind the three bytes of a prefix that belongs to the video.
    for (size_t Found = Start_Code_Find(From); Found != Text_None; Found = Start_Code_Find(Found + 3))
        if (System_Code_At(Found) || Buffer_Length - Found < Code_Size)
            return Found;
    // Up to two zeros at the end may begin a start code. A buffer that ends with 47 00 00 gives
    // its length minus 2.
    size_t Tail = Buffer_Length;
    while (Tail > From && Buffer_Length - Tail < 2 && !Buffer_Data[Tail - 1])
        Tail--;
    return Tail;
}

bool File_MpegPs::Sync_Seek()
{
    // The bytes at the cursor still belong to a packet, where a chance start code must not count.
    if (Payload_Left)
        return false;
    Buffer_Cursor = System_Code_Find(Buffer_Cursor);
    return System_Code_At(Buffer_Cursor);
}

/// Passes over padding and over the packets that aren't wanted.
bool File_MpegPs::Sync_Verify()
{
    while (!Payload_Left && Buffer_Cursor < Buffer_Length)
    {
        while (Buffer_Cursor < Buffer_Length && Buffer_Data[Buffer_Cursor] == 0xFF)
            Buffer_Cursor++;
        // Stops with two zeros left before a 01: of 00 00 00 00 01 the first two bytes are passed
        // over, and a whole prefix remains.
        while (Buffer_Length - Buffer_Cursor >= 3 && !Integer_BE<3>(Buffer_Data + Buffer_Cursor))
            Buffer_Cursor++;
        if (Buffer_Length - Buffer_Cursor < Code_Size)
            return false;
        const uint8_t* const Bytes = Buffer_Data + Buffer_Cursor;
        if (!System_Code_At(Buffer_Cursor))
        {
            // Neither padding nor a start code: the lock is given up rather than bytes being
            // skipped here.
            Sync_Locked = false;
            return true;
        }
        if (Ids_Wanted[Bytes[3]])
            return true;

        if (Packets_Announced)
        {
            // The container marks where packets begin, so an unwanted one lasts until
            // Packet_Announce. With no receivers and an unknown rest, its remaining bytes are
            // passed over as its continuation.
            Receivers.clear();
            Payload_Left = Unknown;
            Buffer_Cursor = Buffer_Length;
            return false;
        }
        // These two have no length field, so the next start code is searched for.
        if (Bytes[3] == Program_End || Bytes[3] == Pack)
        {
            Buffer_Cursor = System_Code_Find(Buffer_Cursor + Code_Size);
            continue;
        }
        if (Buffer_Length - Buffer_Cursor < Packet_Prefix_Size)
            return false;
        // The length counts from behind itself: 10 moves the cursor by 16 bytes. The cursor may
        // pass the end of the buffer, which ends the loop.
        const auto Length = Integer_BE<2>(Bytes + Code_Size);
        Buffer_Cursor =
            Length ? Buffer_Cursor + Packet_Prefix_Size + Length : System_Code_Find(Buffer_Cursor + Packet_Prefix_Size);
    }
    return false;
}

void File_MpegPs::Sync_First_Found()
{
    // No count begins at zero, so acceptance alone doesn't make the input count as described.
    Expected = {Not_Known, Not_Known, Not_Known, 1, Not_Known};
    // A pack must come first; Pack_Read then adds the other ids.
    Ids_Wanted.set(Pack);
    // A file that begins with a packet instead of a pack is taken as bare packets with MPEG-2
    // headers.
    if (!Is_Subparser && !Buffer_Origin && !Buffer_Cursor && System_Code_At(0) && Is_Elementary(Buffer_Data[3]))
    {
        Pes_Only = true;
        Pes_Form = 2;
    }
    if (!Pes_Only)
        return;
    // Without packs nothing would add these ids later, so they are wanted from the start.
    for (size_t Id = 0; Id < Ids_Wanted.size(); Id++)
        if (Is_Elementary(static_cast<uint8_t>(Id)))
            Ids_Wanted.set(Id);
    Ids_Wanted.set(Private_2);
}

/// Goes on with a packet that began in an earlier buffer.
void File_MpegPs::Buffer_Parse()
{
    if (!Is_Subparser && !Is_Accepted() && Sync_First_Offset != Unknown &&
        Buffer_Origin + Buffer_Cursor - Sync_First_Offset > Accept_Window)
    {
        Parse_Reject();
        return;
    }
    Buffer_Skip_Bytes(std::exchange(Bytes_Left_Over, 0));
    if (!Payload_Left)
        return;
    size_t Size = Span_Left();
    if (Payload_Left != Unknown)
    {
        // With 5000 bytes left and 2000 buffered, 2000 are read now and 3000 stay for the next
        // buffers.
        Size = std::min<uint64_t>(Size, Payload_Left);
        Payload_Left -= Size;
    }
    else
        Size = Unbounded_Size_Read(Buffer_Cursor);
    // Payload_Read sees this piece only, not the start code that may follow it.
    const Span_Narrow Piece(*this, Size);
    Payload_Read(false);
}

/// The bytes from there up to the next start code, or those that certainly belong to the packet: then Payload_Left says
/// that more follow.
size_t File_MpegPs::Unbounded_Size_Read(size_t From)
{
    // A start code doesn't end the packet here; the next Packet_Announce does.
    if (Packets_Announced)
    {
        Payload_Left = Unknown;
        return Buffer_Length - From;
    }
    size_t End = System_Code_Find(From);
    Payload_Left = 0;
    if (!System_Code_At(End))
    {
        // At the end of the input nothing can complete a start code, so the doubtful last bytes
        // belong to the packet as well.
        if (Buffer_Origin + Buffer_Length >= Input_Size)
            End = Buffer_Length;
        else
            Payload_Left = Unknown;
    }
    return End - From;
}

// ---- Elements

void File_MpegPs::Span_Header_Read()
{
    Buffer_Skip_Bytes(3);
    Stream_Id = Buffer_Read_Int8();
    // A packet without times must not keep those of the one before.
    Pts = Dts = Unknown;
    Span_Code_Set(Stream_Id);
    if (Stream_Id == Pack)
        Pack_Header_Read();
    else if (Stream_Id == Program_End)
        Span_Length_Set(Code_Size);
    else
        Packet_Header_Read();
}

void File_MpegPs::Span_Data_Read()
{
    switch (Stream_Id)
    {
    case Program_End:
        Sync_Locked = false; // padding may follow
        break;
    case Pack:
        Pack_Read();
        break;
    case System_Header:
        System_Header_Read();
        break;
    case Stream_Map:
        Stream_Map_Read();
        break;
    default:
        Payload_Read(true);
    }
}

/// Reads the whole pack header. That the next start code follows at once tells it from chance bytes.
void File_MpegPs::Pack_Header_Read()
{
    Bits_Attach();
    uint64_t Time = 0;
    const auto Clock_Read = [&] {
        // A clock of 33 bits comes in three parts, each followed by a marker bit. Parts of 1, 2
        // and 3 give 1 << 30 | 2 << 15 | 3 = 1073807363.
        for (const size_t Size : {3, 15, 15})
        {
            Time = Time << Size | Bits_Read_U16(Size);
            Bits_Expect_One();
        }
    };
    // MPEG-2 begins with the bits 01, MPEG-1 with 0010, whose last two are checked in the other
    // branch.
    const uint8_t Form = Bits_Read_U8(2) == 1 ? 2 : 1;
    uint32_t Rate = 0;
    size_t Stuffing = 0;
    if (Form == 2)
    {
        Clock_Read();
        Bits_Skip(9);
        Bits_Expect_One();
        Rate = Bits_Read_U32(22);
        Bits_Expect_One();
        Bits_Expect_One();
        Bits_Skip(5);
        Stuffing = Bits_Read_U8(3);
    }
    else
    {
        Bits_Expect_One();
        Bits_Expect_Zero();
        Clock_Read();
        Bits_Expect_One();
        Rate = Bits_Read_U32(22);
        Bits_Expect_One();
    }
    Bits_Detach();
    Buffer_Skip_Bytes(Stuffing);
    // At the end of the input no start code can follow. Health is tested again after the peek, so
    // that a lack of bytes isn't taken for a broken pack.
    if (Span_Is_Healthy() && Span_Position() < Input_Size && Buffer_Peek_Int24BE() != 1 && Span_Is_Healthy())
        Span_Mark_Broken();
    if (!Span_Is_Healthy())
        return;
    // Kept only now, so that chance bytes can't change the form, clock or rate.
    Pes_Form = Form;
    Pack_Time = Time;
    Mux_Rate = Rate;
    Span_Length_Set(Span_Offset);
}

void File_MpegPs::Pack_Read()
{
    if (!Is_Subparser)
        Pes_Only = false; // the file began within a pack
    // The first sound pack proves the stream, and only then are its packets read.
    if (!Is_Accepted())
    {
        Format_Accept();
        for (const auto Id : {Program_End, System_Header, Private_1, Private_2, Extension})
            Ids_Wanted.set(Id);
        for (size_t Id = Audio_First; Id <= Video_Last; Id++)
            Ids_Wanted.set(Id);
    }
    // Subtitles in a file of their own have no packs in the pauses between them.
    const auto Is_Subtitle = [](const auto& Row) { return Row.first >= 0x20 && Row.first <= 0x3F; };
    // Also true while no stream is known yet. The pack time then serves as the clock of the file
    // too, so a pause of 300 s counts in full; without it, any step over 10 s would pass for a
    // clock set anew.
    const bool Has_Pauses =
        Streams.empty() && Extension_Streams.empty() && std::ranges::all_of(Private1_Streams, Is_Subtitle);
    Pack_Clock.Reading_Add(Pack_Time, Has_Pauses ? std::optional(Pack_Time) : std::nullopt);
    File_Time = Pack_Clock.Elapsed();
    // The rate counts units of 50 bytes a second: 25200 * 100 = 2520000 bytes, which lies within
    // the limits.
    Scan_Window = std::clamp(uint64_t{Mux_Rate} * 100, Scan_Window_Minimum, Scan_Window_Maximum); // two seconds
}

void File_MpegPs::System_Header_Read()
{
    Buffer_Skip_Bytes(3); // rate_bound
    const uint8_t Audio_Bound = Buffer_Read_Int8() >> 2;
    const uint8_t Video_Bound = Buffer_Read_Int8() & 0x1F;
    Buffer_Skip_Bytes(1);
    if (!Span_Is_Healthy())
        return;

    // The header lists its private streams, so those it leaves out are no longer awaited.
    Expected[Class_Private1] = Expected[Class_Private2] = 0;
    // Entries have their top bit set; a clear one ends the list.
    while (Span_Left() >= 3 && Buffer_Peek_Int8() & 0x80)
    {
        constexpr uint8_t Extended_Id = 0xB7;
        const auto Id = Buffer_Read_Int8();
        Buffer_Skip_Bytes(Id == Extended_Id ? 5 : 2); // buffer sizes
        if (!Span_Is_Healthy())
            return;
        if (Id == Private_1)
            Expected[Class_Private1] = Not_Known;
        else if (Id == Private_2)
            Expected[Class_Private2] = 1;
        else if (Id == Extension)
            Expected[Class_Extension] = Not_Known;
    }
    // Bounds of several headers add up: an unknown count becomes 2 with a bound of 2, then 3 with
    // another of 1.
    for (const auto& [Class, Bound] : {std::pair{Class_Audio, Audio_Bound}, {Class_Video, Video_Bound}})
        Expected[Class] = static_cast<uint8_t>((Expected[Class] == Not_Known ? 0 : Expected[Class]) + Bound);
    Scan_Window = std::min(Scan_Window, Accept_Window);
    // Once both sound and picture are announced, further headers are ignored, as repeated ones
    // would raise the counts again.
    if ((Expected[Class_Private1] || Expected[Class_Audio]) && Expected[Class_Video])
        Ids_Wanted.reset(System_Header);
    Ids_Wanted.set(Stream_Map);
}

void File_MpegPs::Stream_Map_Read()
{
    // Stream maps exist in MPEG-2 only, which settles the form of the packet headers.
    Pes_Form = 2;
    // The map is read by the parser for tables of transport streams, with stream_ids in place of
    // PIDs; 256 entries cover every id of one byte. The state lives for this call only, so the
    // types found are copied into Streams.
    Ts_Shared_State State(256);
    File_Mpeg_Psi Map;
    Map.From_Transport_Stream = false;
    Map.Shared_State = &State;
    Subparser_Open(&Map, Input_Size);
    Subparser_Feed_Rest(&Map);
    Map.Parse_Finish();
    for (size_t Id = 0; Id < Directory; Id++)
        if (State.Pids[Id].Stream_Type)
            Streams[static_cast<uint8_t>(Id)].Stream_Type = State.Pids[Id].Stream_Type;
}

// ---- Packets

bool File_MpegPs::Has_Pes_Header(uint8_t Id)
{
    // For these ids the data follows the length directly, and reading a header would take away its
    // first bytes.
    switch (Id)
    {
    case System_Header:
    case Stream_Map:
    case Padding:
    case Private_2:
    case Ecm:
    case Emm:
    case Dsm_Cc:
    case Type_E:
    case Directory:
        return false;
    default:
        return true;
    }
}

void File_MpegPs::Packet_Header_Read()
{
    const size_t Length = Buffer_Read_Int16BE();
    // While Pes_Form is 0 the form isn't known, and the header bytes are left in the payload.
    if (Has_Pes_Header(Stream_Id) && Pes_Form)
        Pes_Form == 1 ? Pes_Header_Mpeg1() : Pes_Header_Mpeg2();
    // A packet with one time only is decoded when it is shown.
    if (Dts == Unknown)
        Dts = Pts;
    // A header can't reach beyond the packet that holds it.
    if (Span_Is_Healthy() && Length && Span_Offset > Packet_Prefix_Size + Length)
        Span_Mark_Broken();
    if (!Span_Is_Healthy())
        return;

    if (!Length)
    {
        Span_Length_Set(Span_Offset + Unbounded_Size_Read(Buffer_Cursor + Span_Offset));
        return;
    }
    // Audio and video are handed on as they come, others need their first bytes together.
    const size_t Size = Packet_Prefix_Size + Length;
    const size_t Buffered = Buffer_Length - Buffer_Cursor;
    if (Size > Buffered && Stream_Id >= Audio_First && Stream_Id <= Video_Last)
    {
        // With a length of 2000 the packet takes 2006 bytes; if 1500 are buffered, Buffer_Parse
        // receives the other 506.
        Payload_Left = Size - Buffered;
        Span_Length_Set(Buffered);
    }
    else
        Span_Length_Set(Size);
}

void File_MpegPs::Pes_Header_Mpeg1()
{
    // Stuffing comes before the fields, and the test of health ends the loop when the bytes run
    // out.
    while (Span_Is_Healthy() && Buffer_Peek_Int8() == 0xFF)
        Buffer_Skip_Bytes(1);
    if (Buffer_Peek_Int8() >> 6 == 1)
        Buffer_Skip_Bytes(2); // buffer size
    // The upper four bits tell what follows: 2 for one time, 3 for two. Without a time the byte
    // must be 0x0F.
    switch (Buffer_Peek_Int8() >> 4)
    {
    case 2:
        Pts = Timestamp_Read();
        break;
    case 3:
        Pts = Timestamp_Read();
        Dts = Timestamp_Read();
        break;
    default:
        if (Buffer_Read_Int8() != 0x0F && Span_Is_Healthy())
            Span_Mark_Broken();
    }
}

void File_MpegPs::Pes_Header_Mpeg2()
{
    const auto Marker = Buffer_Read_Int8();
    const auto Flags = Buffer_Read_Int8();
    const size_t Size = Buffer_Read_Int8();
    if (!Span_Is_Healthy())
        return;
    if (Marker >> 6 != 2)
    {
        Span_Mark_Broken();
        return;
    }
    if (Span_Left() < Size)
    {
        Span_Data_Short();
        return;
    }
    const size_t End = Span_Offset + Size;

    const size_t Times = Flags >> 6 == 3 ? 2 : Flags >> 6 == 2 ? 1 : 0;
    // Each time takes 5 bytes and must fit within the size the header states.
    if (Times * 5 > Size)
    {
        Span_Mark_Broken();
        return;
    }
    if (Times)
        Pts = Timestamp_Read();
    if (Times == 2)
        Dts = Timestamp_Read();
    if (!Span_Is_Healthy())
        return;
    Timestamp_Seen |= Times != 0;

    if (Flags & 1)
        Pes_Extension_Read(Flags, End);
    // Passes over the fields that weren't read and any stuffing, so the payload begins at the
    // right byte.
    Span_Offset = End;
}

/// What tells the streams with the same stream_id from each other.
void File_MpegPs::Pes_Extension_Read(uint8_t Flags, size_t End)
{
    // A flag and the size of its field, in the order in which they are stored. With Flags of 0x85
    // the times are already read, 0x04 adds one byte, and the extension begins behind it.
    constexpr std::pair<uint8_t, size_t> Fields_Before[] = {{0x20, 6}, {0x10, 3}, {0x08, 1}, {0x04, 1}, {0x02, 2}};
    constexpr std::pair<uint8_t, size_t> Fields_Within[] = {{0x80, 16}, {0x40, 1}, {0x20, 2}, {0x10, 2}};
    size_t Position = Span_Offset;
    for (const auto& [Flag, Size] : Fields_Before)
        Position += Flags & Flag ? Size : 0;
    const uint8_t* const Bytes = Buffer_Data + Buffer_Cursor;
    if (Position >= End)
        return;
    const uint8_t Extension_Flags = Bytes[Position++];
    for (const auto& [Flag, Size] : Fields_Within)
    {
        if (!(Extension_Flags & Flag))
            continue;
        // This field begins with its own length; the one byte from the table stands for that
        // length byte.
        if (Flag == 0x40 && Position < End)
            Position += Bytes[Position]; // a pack header
        Position += Size;
    }
    // The minimum keeps the difference from wrapping when the sizes lead beyond End. The id is in
    // the lower seven bits of the second byte.
    if (Extension_Flags & 1 && End - std::min(Position, End) >= 2)
        Stream_Id_Extension = Bytes[Position + 1] & 0x7F;
}

/// A time of 33 bits among markers.
uint64_t File_MpegPs::Timestamp_Read()
{
    const uint64_t Bytes = Buffer_Read_Int40BE();
    if (!Span_Is_Healthy())
        return Unknown;
    // The upper two bits must be clear, and bits 32, 16 and 0 are the markers.
    if (Bytes >> 38 || (Bytes & 0x0100010001) != 0x0100010001)
    {
        Span_Mark_Broken();
        return Unknown;
    }
    // Joins 3, 15 and 15 bits. The bytes 21 00 05 BF 21 give 2 << 15 | 24464 = 90000, one second.
    return (Bytes >> 33 & 7) << 30 | (Bytes >> 17 & 0x7FFF) << 15 | (Bytes >> 1 & 0x7FFF);
}

// ---- Long files

/// The beginning of a long file describes its streams, and its end tells how long they are.
void File_MpegPs::Sampling_Checkpoint()
{
    if (Is_Subparser || Sync_First_Offset == Unknown)
        return;
    // Streams that were announced but haven't appeared within the window are given up.
    if (Buffer_Origin + Buffer_Cursor - Sync_First_Offset > Scan_Window)
        Expected = {};
    if (std::ranges::any_of(Expected, [](uint8_t Count) { return Count != 0; }))
        return;
    // Set around the call only, so that Streams_Fill can tell this early filling from a later one.
    Is_Sampling = true;
    Streams_Fill();
    Is_Sampling = false;
    const uint64_t End = Buffer_Origin + Buffer_Length;
    // Jumps forward only, and leaves one window to read at the end. The size is compared first
    // because the subtraction would wrap in a file shorter than the window.
    if (Input_Size != Unknown && Input_Size > Scan_Window && End < Input_Size - Scan_Window)
        Parse_Jump(Input_Size - Scan_Window);
}
