/*
 * Finds the grid of transport packets, passes over those that nobody asked for, and hands the rest
 * by PID to a parser of table sections or of packetized streams. The records in State->Pids steer
 * this: the searches set there decide at which packets Sync_Verify stops, and parsers being fed
 * add or end searches as they learn. Sync_First_Found creates State, which the reading of packets
 * relies on. Clock readings measure durations and also tell when the head of a long file is
 * exhausted, after which Sampling_Checkpoint jumps to the tail and Input_Jumped adapts the
 * searches.
 */
#include "KeruloLib/Mpeg/File_MpegTs.h"

#include "KeruloLib/Mpeg/File_MpegPs.h"
#include "KeruloLib/Mpeg/File_Mpeg_Psi.h"
#include "KeruloLib/Mpeg/Mpeg_Descriptor_Names.h"
#include "KeruloLib/Mpeg/Ts_Stream_Types.h"

#include <algorithm>
#include <utility>

namespace
{
constexpr uint8_t Sync_Byte = 0x47;
constexpr uint16_t Null_Pid = 0x1FFF;
constexpr uint64_t Window_Size = 16 * 1024 * 1024;
constexpr uint64_t Guide_Interval = 1024 * 1024; ///< a guide comes in thousands of sections
constexpr uint64_t Scrambled_Limit = 16;
// Eight seconds of the 27 MHz clock.
constexpr uint64_t Pcr_Span_Needed = uint64_t{8} * 27'000'000;
constexpr size_t Pes_Parsers_Limit =
    1024; ///< a whole transponder has some hundred streams, and each parser its buffers
/// The guide of a whole network has so many sections, and then at most one packet in twenty brings something new.
constexpr uint64_t Sections_Always = 50'000;
constexpr uint64_t Section_Distance = 20 * 188;
constexpr size_t Section_Prefix_Size = 3;
constexpr uint8_t Table_Stuffing = 0xFF;
constexpr uint8_t Table_System_Time = 0xCD;

/// Whether a section that begins there has something new. One whose header goes on in the next packet may have.
bool Section_Is_Wanted(const Ts_Pid_Record& Record, std::span<const uint8_t> Section)
{
    // Taken regardless of version. The section must not be empty, which both callers check.
    if (Section[0] == Table_System_Time)
        return true;
    const auto* const Table = Record.Table_Find(Section[0]);
    // The extension, version and number are in bytes 3 to 6 and exist only in the long form,
    // marked by the top bit. Without them a repeat can't be told, so the table being wanted has to
    // suffice.
    if (!Table || Section.size() < 7 || !(Section[1] & 0x80))
        return Table != nullptr;
    // A byte 5 of 0xC3 gives version 1: shifted right it is 0x61, and the low five bits are 1.
    return !Table->Is_Read(static_cast<uint16_t>(Section[3] << 8 | Section[4]), Section[5] >> 1 & 0x1F, Section[6]);
}

/// The bytes of a section, as far as the packet has them.
size_t Section_Size(std::span<const uint8_t> Section)
{
    if (Section.size() < Section_Prefix_Size)
        return Section.size();
    // The length has 12 bits and doesn't count the three bytes before its end: 0xB0 0x0D means 13,
    // so the section takes 16.
    const size_t section_length = (Section[1] & 0x0F) << 8 | Section[2];
    return std::min(Section.size(), Section_Prefix_Size + section_length);
}
}

// A view of one packet, without its prefix and suffix. It owns nothing and mustn't outlive the
// buffer. Nothing here checks bounds: the header methods need the first four or five bytes,
// Payload and Pcr the whole packet.
class File_MpegTs::Packet
{
public:
    explicit Packet(const uint8_t* Packet_Bytes)
        : Bytes(Packet_Bytes)
    {}

    // 13 bits: 0x41 0x00 is PID 256.
    uint16_t Pid() const { return static_cast<uint16_t>((Bytes[1] & 0x1F) << 8 | Bytes[2]); }
    bool Starts_Unit() const { return Bytes[1] & 0x40; }
    bool Is_Scrambled() const { return Bytes[3] & 0xC0; }
    bool Has_Adaptation() const { return Bytes[3] & 0x20; }
    bool Has_Payload() const { return Bytes[3] & 0x10; }
    uint32_t Header() const { return static_cast<uint32_t>(Integer_BE<4>(Bytes)); }

    /// Whether it may be one: needs five bytes.
    bool Is_Sound() const
    {
        if (Bytes[0] != Sync_Byte || (!Has_Adaptation() && !Has_Payload()))
            return false;
        // Four header bytes, the length byte and 183 more fill the 188. With a payload the field
        // has to be shorter, so that at least one byte is left; without one it has to fill the
        // packet exactly.
        return !Has_Adaptation() || (Has_Payload() ? Bytes[4] < 183 : Bytes[4] == 183);
    }
    // The length byte can claim up to 255, and Sync_Verify tests no more than the sync byte. The
    // limit turns such a packet into one with an empty payload.
    size_t Payload_Begin() const { return Has_Adaptation() ? std::min<size_t>(5 + Bytes[4], Packet_Size) : 4; }
    std::span<const uint8_t> Payload() const
    {
        return std::span(Bytes, Packet_Size).subspan(Has_Payload() ? Payload_Begin() : Packet_Size);
    }
    /// The clock at 27 MHz.
    std::optional<uint64_t> Pcr() const
    {
        // The field needs 7 bytes, one of flags and six of clock, and the flag that says the clock
        // is there.
        if (!Has_Adaptation() || Bytes[4] < 7 || Bytes[4] > 183 || !(Bytes[5] & 0x10))
            return std::nullopt;
        // Of the 48 bits the upper 33 count at 90 kHz, six are unused and the last nine count the
        // 27 MHz ticks between. A base of 90000 with no extension is 27,000,000, one second.
        const uint64_t Value = Integer_BE<6>(Bytes + 6);
        return (Value >> 15) * 300 + (Value & 0x1FF);
    }

private:
    const uint8_t* Bytes;
};

// All positions are those of a stride, which begins at the prefix: 4 bytes before the packet make
// it 192, 16 after it make it 204.
File_MpegTs::File_MpegTs(size_t Prefix, size_t Suffix)
    : Prefix_Size(Prefix)
    , Suffix_Size(Suffix)
    , Stride(Prefix + Packet_Size + Suffix)
{
    Parser_Id = 1;
    Sync_Required = true;
    Sync_Budget = 64 * 1024;
    // Every loss of synchronisation counts as an error, and damaged recordings have many.
    Error_Factor = 8;
}

File_MpegTs::~File_MpegTs() = default;

File_MpegTs::Packet File_MpegTs::Packet_At(size_t Position) const
{
    return Packet(Buffer_Data + Position + Prefix_Size);
}

// ---- Synchronisation

/// Whether so many packets follow each other from there on; at the end of the input those that are left will do.
bool File_MpegTs::Packets_Begin_At(size_t Position) const
{
    size_t Identical = 0;
    size_t Count = 0;
    // Five readable bytes of a packet are enough, since Is_Sound looks no further than the length
    // of the adaptation field.
    for (; Count < Packets_To_Sync && Position + Prefix_Size + 5 <= Buffer_Length; Count++, Position += Stride)
    {
        const auto Current = Packet_At(Position);
        if (!Current.Is_Sound())
            return false;
        // Tables of text or numbers may have the sync byte at regular places too.
        if (Current.Pid() != Null_Pid && Count && Current.Header() == Packet_At(Position - Stride).Header())
            Identical++;
    }
    // Among N packets there are N - 1 comparisons, and only when each of them found the same
    // header is the place refused. No packet at all is no match either.
    return Count && Identical + 1 < Packets_To_Sync;
}

bool File_MpegTs::Sync_Seek()
{
    const bool Ends = Sync_First_Offset != Unknown && Buffer_Origin + Buffer_Length >= Input_Size;
    // Enough for the headers of all packets to be compared. Once synchronised before, the end of
    // the input is content with one whole stride. Either way it exceeds the prefix, so the
    // subtractions below can't wrap.
    const size_t Needed = Ends ? Stride : Stride * (Packets_To_Sync - 1) + Prefix_Size + 5;
    for (; Buffer_Length - Buffer_Cursor >= Needed; Buffer_Cursor++)
    {
        const uint8_t* const First = Buffer_Data + Buffer_Cursor + Prefix_Size;
        const auto* const Found =
            static_cast<const uint8_t*>(std::memchr(First, Sync_Byte, Buffer_Length - Buffer_Cursor - Prefix_Size));
        if (!Found)
        {
            // The last bytes are kept, because they may be the prefix of a packet whose sync byte
            // comes with the next data.
            Buffer_Cursor = Buffer_Length - Prefix_Size;
            return false;
        }
        Buffer_Cursor += static_cast<size_t>(Found - First);
        // The cursor stays at the candidate, so the search goes on there when more data has come.
        if (Buffer_Length - Buffer_Cursor < Needed)
            return false;
        if (Packets_Begin_At(Buffer_Cursor))
            return true;
    }
    return false;
}

void File_MpegTs::Sync_First_Found()
{
    Options_Changed();
    State = std::make_unique<Ts_Shared_State>();
    // For these two the PID and the table number are the same.
    for (const uint8_t Own_Table : {0, 1}) // the program association and conditional access tables
    {
        State->Pids[Own_Table].Sections_Open();
        State->Pids[Own_Table].Table_Want(Own_Table);
    }
    const uint64_t Position = Buffer_Origin + Buffer_Cursor;
    const uint64_t Head_Size = Library_Settings::Get().MpegTs_MaximumOffset_Read();
    Tail_Size = Window_Size;
    // When head and tail would meet, the file is read through. With a head of 64 MiB and a tail of
    // 16, a file of 60 MiB is read whole, while one of 100 has its head end 64 MiB after the first
    // packet. The inner minimum keeps the subtraction from wrapping.
    if (Input_Size == Unknown || Head_Size >= Input_Size - std::min(Position + Tail_Size, Input_Size))
        Head_End = Tail_Size = Input_Size;
    else
        Head_End = Position + Head_Size;
}

/// Passes over the packets that aren't wanted; true at one that is.
bool File_MpegTs::Sync_Verify()
{
    for (; Buffer_Length - Buffer_Cursor >= Stride; Buffer_Cursor += Stride)
    {
        const auto Current = Packet_At(Buffer_Cursor);
        if (Buffer_Data[Buffer_Cursor + Prefix_Size] != Sync_Byte)
        {
            // True here hands back control too, with the lock given up so that the grid is sought
            // anew.
            Sync_Locked = false;
            return true;
        }
        if (!Is_Accepted() && !Acceptance_Check(Current))
            return false;
        // Comes before the searches are looked at, so that a copy also gets packets nothing else
        // here wants.
        if (Duplicates.Is_Wanted())
            Duplicate_Write();
        auto& Record = State->Pids[Current.Pid()];
        if (!Record.Searching())
            continue;
        // Span_Header_Read takes the clock of a packet that is wanted; the lines below do so for
        // those passed over. A reading is thus counted once.
        if (Packet_Is_Wanted(Record, Current))
            return true;
        if (const auto Pcr = Current.Pcr())
            Pcr_Read(Record, *Pcr);
    }
    // Reached when the buffer holds no further whole packet. If the head has gone by without a
    // program association, the file is read again without one; the flag keeps that from happening
    // twice.
    if (!State->Transport_Stream_Id_Known && !Without_Programs && Head_End != Unknown &&
        Buffer_Origin + Buffer_Length >= std::min(Head_End, Input_Size))
        Without_Programs_Restart();
    return false;
}

/// Text may have the sync byte at regular places too: what tells a transport stream is a program association, or a
/// packet of a stream that begins. False when it is none.
bool File_MpegTs::Acceptance_Check(const Packet& Current)
{
    constexpr uint64_t Search_Limit = 1024 * 1024;
    const auto Payload = Current.Payload();
    if (Current.Starts_Unit() && Payload.size() >= 4)
    {
        // The first payload byte tells how far away the section begins. With 0 it is at index 1,
        // and an association then has 0x00 there and, for instance, 0xB0 next.
        const size_t Section = 1 + size_t{Payload[0]};
        const bool Is_Association = !Current.Pid() && Section + 1 < Payload.size() && !Payload[Section] &&
                                    (Payload[Section + 1] & 0xC0) == 0x80;
        if (Is_Association || Integer_BE<3>(Payload.data()) == 1)
        {
            Parse_Accept();
            return true;
        }
    }
    // Still undecided: the packet is handled as usual, and the next one is checked in turn.
    if (Buffer_Origin + Buffer_Cursor <= Sync_First_Offset + Search_Limit)
        return true;
    Parse_Reject();
    return false;
}

bool File_MpegTs::Packet_Is_Wanted(const Ts_Pid_Record& Record, const Packet& Current) const
{
    // These searches need packets from the middle of a unit too, so the start flag is of no
    // concern.
    if (Record.Searches(Ts_Search::Payload_Continue) || Record.Searches(Ts_Search::Timestamp_First) ||
        Record.Searches(Ts_Search::Timestamp_Last))
        return true;
    if (!Current.Starts_Unit() || !Record.Searches(Ts_Search::Payload_Start))
        return false;
    if (Record.Payload_Kind != Ts_Payload::Sections)
        return true;
    // Past the fixed allowance the number grows with the position: at 376,000,000 bytes 100,000
    // more are allowed, 150,000 in all.
    if (Sections_Begun > Sections_Always + (Buffer_Origin + Buffer_Cursor) / Section_Distance)
        return false;
    auto Payload = Current.Payload();
    if (Payload.empty() || Payload.size() <= Payload[0])
        return false;
    Payload = Payload.subspan(1 + Payload[0]);
    // Section_Size is at least 1 for what isn't empty, so the walk ends. One wanted section is
    // enough to take the packet.
    while (!Payload.empty() && Payload[0] != Table_Stuffing)
    {
        if (Section_Is_Wanted(Record, Payload))
            return true;
        Payload = Payload.subspan(Section_Size(Payload));
    }
    return false;
}

// ---- Copies for the host

void File_MpegTs::Options_Changed()
{
    if (!Settings)
        return;
    Duplicates.Requests_Read(*Settings);
    // Sync_First_Found calls this before State exists; later calls reach the parsers as well.
    if (State)
        for (auto& Record : State->Pids)
            if (Record.Pes_Parser)
                Record.Pes_Parser->Options_Changed();
}

uint64_t File_MpegTs::Output_Take_At(size_t Index)
{
    const auto Size = Settings ? Duplicates.Take_At(*Settings, Index) : std::nullopt;
    return Size ? *Size : Stream_Output_Take([&](File_MpegPs& Parser) { return Parser.Output_Take_At(Index); });
}

uint64_t File_MpegTs::Output_Take_For(const Text_String& Target)
{
    const auto Size = Duplicates.Take_For(Target);
    return Size ? *Size : Stream_Output_Take([&](File_MpegPs& Parser) { return Parser.Output_Take_For(Target); });
}

/// What isn't a copy of the transport stream may be one of a stream within it.
template<class Function>
uint64_t File_MpegTs::Stream_Output_Take(Function&& Take)
{
    // The first parser that gives a size above 0 ends the search.
    if (State)
        for (auto& Record : State->Pids)
            if (const uint64_t Size = Record.Pes_Parser ? Take(*Record.Pes_Parser) : 0)
                return Size;
    return 0;
}

/// The packet at the cursor may come here again.
void File_MpegTs::Duplicate_Write()
{
    const uint64_t Position = Buffer_Origin + Buffer_Cursor;
    if (Position < Duplicated_End)
        return;
    // The end of what was copied only moves forward, so a packet seen again, also after the jump
    // back to the start, isn't written twice. Prefix and suffix are left out.
    Duplicated_End = Position + Stride;
    Duplicates.Packet_Write(Ts_Duplicate::Packet(Buffer_Data + Buffer_Cursor + Prefix_Size, Packet_Size));
}

/// Whatever the PIDs carry, the packets within may tell.
void File_MpegTs::Without_Programs_Restart()
{
    Without_Programs = true;
    Parse_Jump(0);
    // Fresh records drop the parsers and searches of the first pass. Each PID from 32 up to the
    // one before the null packets is then tried as a packetized stream.
    State->Pids = std::vector<Ts_Pid_Record>(Ts_Pid_Count);
    constexpr size_t First = 32; ///< below are those of the service tables
    for (size_t Index = First; Index < Null_Pid; Index++)
    {
        auto& Record = State->Pids[Index];
        Record.Payload_Kind = Ts_Payload::Pes;
        for (const auto What : {Ts_Search::Payload_Start, Ts_Search::Pcr, Ts_Search::Timestamp_First})
            Record.Search(What);
    }
    Stream_Field_Set(0, General_Format_Profile, u"No PAT/PMT", Field_Write::Replace);
}

// ---- The clock

void File_MpegTs::Pcr_Read(Ts_Pid_Record& Record, uint64_t Pcr)
{
    if (!Record.Searches(Ts_Search::Pcr))
        return;
    Record.Pcr.Reading_Add(Pcr);
    // Where last timestamps are searched, only the PID marked as carrying the clock updates the
    // duration.
    if (Is_Filled() && (!Record.Searches(Ts_Search::Timestamp_Last) || Record.Is_Pcr))
        Duration_Update(Record);
    // Passes once for a clock, after more than eight seconds, so Head_Close isn't run for each
    // reading.
    if (Record.Pcr_Span_Done || Record.Pcr.Elapsed().value_or(0) <= Pcr_Span_Needed)
        return;
    Record.Pcr_Span_Done = true;
    Head_Close();
}

/// Once all clocks have run for a while and all streams are described, the beginning of the file tells nothing more.
void File_MpegTs::Head_Close()
{
    // A PID that has shown no clock holds nothing up, but a packetized stream does as long as its
    // beginnings are still searched.
    const bool Is_Done = std::ranges::none_of(State->Pids, [](const Ts_Pid_Record& Record) {
        const bool Clock_Is_New = Record.Pcr.First() && !Record.Pcr_Span_Done;
        return Clock_Is_New || (Record.Payload_Kind == Ts_Payload::Pes && Record.Searches(Ts_Search::Payload_Start));
    });
    // The tail becomes as long as the head was: closed at 5 MB, the last 5 MB are read after the
    // jump.
    if (Is_Done)
        Head_End = Tail_Size = Buffer_Origin + Buffer_Cursor;
}

/// How long the clock of the program ran that a PID belongs to, at 90 kHz.
std::optional<uint64_t> File_MpegTs::Program_Time(const Ts_Pid_Record& Record)
{
    // The first program counts when a PID belongs to several. Without one the clock of the PID
    // itself is used, and a clock not yet seen counts as 0.
    const auto* const Program =
        Record.Program_Numbers.empty() ? nullptr : State->Program_Find(Record.Program_Numbers.front());
    const auto& Clock = Program ? State->Pids[Program->Pcr_Pid].Pcr : Record.Pcr;
    const auto Elapsed = Clock.First() ? Clock.Elapsed() : 0;
    return Elapsed ? std::optional(*Elapsed / 300) : std::nullopt;
}

// ---- Packets

void File_MpegTs::Span_Header_Read()
{
    const auto Current = Packet_At(Buffer_Cursor);
    Pid = Current.Pid();
    Payload_Unit_Start = Current.Starts_Unit();
    auto& Record = State->Pids[Pid];
    if (const auto Pcr = Current.Pcr())
        Pcr_Read(Record, *Pcr);
    // Counts scrambled packets in a row; a clear one resets it. At 17 the count is past the limit
    // and stays there.
    if (Current.Has_Payload() && Record.Scrambled_Count <= Scrambled_Limit)
        Record.Scrambled_Count = Current.Is_Scrambled() ? Record.Scrambled_Count + 1 : 0;
    // Without a payload the whole packet is skipped, which leaves the suffix at most.
    Buffer_Skip_Bytes(Prefix_Size + (Current.Has_Payload() ? Current.Payload_Begin() : Packet_Size));
    Span_Code_Set(Pid);
    Span_Length_Set(Stride);
}

void File_MpegTs::Span_Data_Read()
{
    // Keeps the suffix out of what the parsers are fed.
    const Span_Narrow Payload(*this, Span_Left() - std::min(Suffix_Size, Span_Left()));
    auto& Record = State->Pids[Pid];
    if (Record.Payload_Kind == Ts_Payload::Pes)
        Pes_Read(Record);
    else if (Record.Payload_Kind == Ts_Payload::Sections && Span_Left())
        Sections_Read(Record);
}

void File_MpegTs::Pes_Read(Ts_Pid_Record& Record)
{
    // Goes back over the header, as the receiver gets the packet with it and the prefix.
    Demux_Send(Buffer_Data + Buffer_Cursor - Span_Header_Size, Stride - Suffix_Size);
    Record.Pes_Handled = true;
    if (Record.Is_Replaced)
        return; // the parser would only find chance codes
    if (Record.Scrambled_Count)
    {
        // Keeps the next packets coming, so that either a clear one turns up or the limit is
        // passed.
        Record.Search(Ts_Search::Payload_Continue);
        if (Record.Scrambled_Count > Scrambled_Limit)
            Pes_Give_Up(Record);
        return;
    }
    // A parser is made only at the start of a unit; what comes before belongs to one whose
    // beginning was missed.
    if (!Record.Pes_Parser && (!Payload_Unit_Start || !Pes_Parser_Make(Record)))
        return;

    auto& Parser = *Record.Pes_Parser;
    if (Payload_Unit_Start)
    {
        Parser.Packet_Announce();
        Parser.File_Time = Program_Time(Record);
    }
    Subparser_Feed_Rest(&Parser);
    // True when no jump will follow, because the tail reaches back to the head. The last timestamp
    // then has to be searched from here on; otherwise Input_Jumped starts that search.
    const bool Is_Window = Tail_Size >= Input_Size - std::min(Head_End, Input_Size);
    if (Is_Window && !Record.Searches(Ts_Search::Timestamp_Last) && Parser.Timestamp_Seen)
    {
        Record.Search_Stop(Ts_Search::Timestamp_First);
        Record.Search(Ts_Search::Timestamp_Last);
    }
    if (!Parser.Is_Described())
        return;
    if (Library_Settings::Get().ParseSpeed_Read() < 1)
        Payload_Stop(Record);
    Record.Search_Stop(Ts_Search::Timestamp_First);
}

/// False for a PID that carries nothing of interest.
bool File_MpegTs::Pes_Parser_Make(Ts_Pid_Record& Record)
{
    constexpr uint8_t Type_Private = 0x06;
    constexpr uint8_t Types_User = 0x80;
    const auto Registration = Program_Registration(Record);
    // Types are trusted to rule a stream out only once a program association is known. Private and
    // user types are tried whatever their number says.
    const bool Is_Of_No_Interest = State->Transport_Stream_Id_Known && Record.Stream_Type != Type_Private &&
                                   Record.Stream_Type < Types_User &&
                                   Ts_StreamType_Kind(Record.Stream_Type, Registration) == Stream_Kind::None &&
                                   Mpeg_Registration_Kind(Registration) == Stream_Kind::None;
    if (Is_Of_No_Interest || Pes_Parsers == Pes_Parsers_Limit)
    {
        Pes_Give_Up(Record);
        return false;
    }
    // Set before the parser is configured, which reads this search for Timestamp_Start_Wanted.
    if (Timestamps_First_Wanted)
        Record.Search(Ts_Search::Timestamp_First);
    Record.Search(Ts_Search::Payload_Continue);
    Record.Pes_Parser = std::make_unique<File_MpegPs>();
    Pes_Parsers++;
    auto& Parser = *Record.Pes_Parser;
    Parser.Pes_Only = Parser.Packets_Announced = true;
    Parser.Pes_Form = 2;
    Parser.Ts_Stream_Type = Record.Stream_Type;
    Parser.Ts_Registration = Record.Registration_Format;
    Parser.Timestamp_Start_Wanted = Record.Searches(Ts_Search::Timestamp_First);
    Parser.Finish_Held = true;
    // The exchange returns false the first time, so the first AVC stream alone is allowed the
    // copy.
    if (Record.Stream_Type == Ts_Pid_Record::Type_Avc)
        Parser.Copy_Allowed = !std::exchange(Has_Avc, true);
    if (Record.Linked_Pid && Library_Settings::Get().Demux_Read())
    {
        // The two linked streams share one queue: the parser made second takes that of the first,
        // and the first makes it.
        const auto& Other = State->Pids[Record.Linked_Pid].Pes_Parser;
        Parser.Mvc_Shared = Other && Other->Mvc_Shared ? Other->Mvc_Shared : std::make_shared<Mvc_Block_Queue>();
    }
    Subparser_Open(&Parser, Input_Size);
    return true;
}

/// No more payload is needed to describe the stream, but a host that has it copied wants all.
void File_MpegTs::Payload_Stop(Ts_Pid_Record& Record)
{
    if (Settings && Settings->Duplicate_Count())
        return;
    // The searches for clocks and timestamps go on, since the durations depend on them.
    Record.Search_Stop(Ts_Search::Payload_Start);
    Record.Search_Stop(Ts_Search::Payload_Continue);
}

void File_MpegTs::Pes_Give_Up(Ts_Pid_Record& Record)
{
    // The clock search isn't ended: a PID without a usable stream may still carry the clock of a
    // program.
    for (const auto What :
        {Ts_Search::Payload_Start, Ts_Search::Payload_Continue, Ts_Search::Timestamp_First, Ts_Search::Timestamp_Last})
        Record.Search_Stop(What);
}

/// Sections follow each other without regard to the packets: the first byte of a packet in which one begins tells how
/// many bytes belong to an earlier one.
void File_MpegTs::Sections_Read(Ts_Pid_Record& Record)
{
    if (!Payload_Unit_Start)
    {
        Section_Feed(Record, Span_Left());
        return;
    }
    const size_t pointer_field = Buffer_Read_Int8();
    // The limit covers a pointer that leads beyond the packet.
    Section_Feed(Record, std::min(pointer_field, Span_Left()));
    // A section that is still open after its announced rest can't be completed any more and is
    // dropped.
    Record.Section_Parser.reset();
    while (Span_Left() && Buffer_Peek_Int8() != Table_Stuffing)
    {
        const std::span Section(Buffer_Data + Buffer_Cursor + Span_Offset, Span_Left());
        if (Section_Is_Wanted(Record, Section))
        {
            Sections_Begun++;
            Record.Section_Parser = std::make_unique<File_Mpeg_Psi>();
            Record.Section_Parser->Shared_State = State.get();
            Record.Section_Parser->Section_Pid = Pid;
            Record.Section_Parser->Input_Name = Input_Name;
            Subparser_Open(Record.Section_Parser.get());
        }
        // Does for unwanted sections as well: without a parser the bytes are just skipped, which
        // brings the cursor to the next one.
        Section_Feed(Record, Section_Size(Section));
    }
}

void File_MpegTs::Section_Feed(Ts_Pid_Record& Record, size_t Size)
{
    if (!Record.Section_Parser)
    {
        Buffer_Skip_Bytes(Size);
        return;
    }
    Subparser_Feed_Bytes(Record.Section_Parser.get(), Size);
    if (!Record.Section_Parser->Is_Finished())
    {
        // The section goes on in a later packet that needn't have the start flag, so that one has
        // to be asked for.
        Record.Search(Ts_Search::Payload_Continue);
        return;
    }
    Record.Section_Parser.reset();
    // The section may have told that the PID isn't one of sections.
    if (Record.Payload_Kind == Ts_Payload::Sections)
        Record.Search_Stop(Ts_Search::Payload_Continue);
    if (!Is_Filled())
        return;
    // A large guide changes again and again, so the menus are rebuilt once per MiB at most.
    if ((State->Atsc_Events_Changed || State->Dvb_Events_Changed) && Span_Position() >= Guide_Due)
    {
        Guide_Due = Span_Position() + Guide_Interval;
        Menus_Update();
    }
    if (State->Times_Changed)
        Time_Update();
}

// ---- Long files

void File_MpegTs::Sampling_Checkpoint()
{
    constexpr uint64_t Head_Minimum = 32768;
    const uint64_t Position = Buffer_Origin + Buffer_Cursor;
    // Nothing to do when the file is read through or the tail has been reached. Testing Tail_Size
    // against the input first keeps the last subtraction from wrapping.
    if (!State || Position <= Head_Minimum || Position < Head_End || Tail_Size >= Input_Size ||
        Position >= Input_Size - Tail_Size)
        return;
    // Has to come before the jump, while the streams are as the head described them.
    Streams_Fill();
    if (!Settings || Settings->IsSeekable_Read())
    {
        // A parser made in the tail would otherwise take a timestamp from there for the first one
        // of its stream.
        Timestamps_First_Wanted = false;
        Parse_Jump(Input_Size - Tail_Size);
    }
    else
        Checkpoint_Done = true;
}

void File_MpegTs::Input_Jumped()
{
    if (!State)
        return;
    for (auto& Record : State->Pids)
    {
        // The rest of a section begun before the jump won't come.
        Record.Section_Parser.reset();
        Record.Pcr.Gap_Mark();
        // A clock that the head didn't show has no beginning to measure from, so the tail isn't
        // searched for it.
        if (!Record.Pcr.First())
            Record.Search_Stop(Ts_Search::Pcr);
        if (!Record.Pes_Parser)
            continue;
        Record.Search_Stop(Ts_Search::Timestamp_First);
        // Likewise a last timestamp is of use only where an earlier one was seen.
        if (Record.Pes_Parser->Timestamp_Seen)
            Record.Search(Ts_Search::Timestamp_Last);
        Record.Pes_Parser->Input_Reset();
    }
    // The next change to the guide updates the menus at once, wherever the last update was.
    Guide_Due = 0;
    // End time and durations so far were those of the head; cleared, they can be told anew by the
    // tail.
    State->End_Time.clear();
    Stream_Field_Erase(0, General_Duration);
    Stream_Field_Erase(0, General_Duration_End);
    for (size_t Pos = 0; Pos < Stream_Count_Query(Stream_Kind::Menu); Pos++)
        Stream_Field_Erase(Pos, Menu_Duration);
}
