/*
 * Writes copies of a transport stream that hold just the chosen programs and streams.
 * Ts_Duplicates turns requests into one copy for each target and hands every packet to all of
 * them. In a copy, the packets of the association table and of the program maps are put together
 * into sections, cut down to what is kept and written as new packets, while other packets are
 * passed on unchanged or dropped. Programs holds what the kept tables tell, and Pids_Update
 * derives from it which PIDs are read and which are copied. So a program's streams pass only after
 * its entry and then its map have been read.
 */
#include "KeruloLib/Mpeg/Ts_Duplicate.h"

#include "KeruloLib/Mpeg/Ts_Shared_State.h"
#include "TobalLib/Text_List.h"

#include <algorithm>

// The packets and sections of ISO/IEC 13818-1.
namespace
{
constexpr uint8_t Table_Association = 0x00;
constexpr uint8_t Table_Map = 0x02;
constexpr uint8_t Stuffing = 0xFF;
constexpr uint16_t Null_Pid = 0x1FFF;
constexpr size_t Length_End = 3; ///< of section_length, which counts what follows
constexpr size_t Header_Size = 8;
constexpr size_t Crc_Size = 4;
constexpr size_t Packet_Header_Size = 4;

// Doesn't test the size: callers have to make sure that both bytes are there.
uint16_t Number_At(std::span<const uint8_t> Bytes, size_t Pos)
{
    return static_cast<uint16_t>(Bytes[Pos] << 8 | Bytes[Pos + 1]);
}

uint16_t Pid_At(std::span<const uint8_t> Bytes, size_t Pos)
{
    return Number_At(Bytes, Pos) & 0x1FFF;
}

size_t Length_At(std::span<const uint8_t> Bytes, size_t Pos)
{
    return Number_At(Bytes, Pos) & 0x0FFF;
}

void Append(std::vector<uint8_t>& Bytes, std::span<const uint8_t> More)
{
    Bytes.insert(Bytes.end(), More.begin(), More.end());
}
}

void Ts_Duplicate::Filter_Change(const Text_String& Item, bool Removed)
{
    // The empty name has to stay last. Every item starts with it, so the search always finds a
    // row, and a plain "5" counts as a program number.
    const std::pair<std::u16string_view, std::set<uint16_t>*> Filters[] = {
        {u"program_number=", &Programs_Kept},
        {u"program_map_PID=", &Map_Pids_Kept},
        {u"elementary_PID=", &Stream_Pids_Kept},
        {u"", &Programs_Kept},
    };
    const auto& [Name, Kept] =
        *std::ranges::find_if(Filters, [&](const auto& Filter) { return Item.starts_with(Filter.first); });
    const uint16_t Number = Text_String(Item.substr(Name.size())).UInt16_Parse();
    if (Removed)
        Kept->erase(Number);
    else
        Kept->insert(Number);
    // Makes Section_Write give the tables a new version, as their content may differ from now on
    // although the source hasn't changed.
    Filter_Version++;
}

void Ts_Duplicate::Packet_Write(Packet Bytes)
{
    const uint16_t Pid = Pid_At(Bytes, 1);
    // The association table is always on PID 0, so it is read before any program is known.
    if (!Pid || Map_Pids[Pid])
        Sections_Read(Pid, Bytes);
    else if (Copied_Pids[Pid])
        Output.Write(Bytes);
}

// ---- Sections

void Ts_Duplicate::Sections_Read(uint16_t Pid, Packet Bytes)
{
    const bool Is_Scrambled = Bytes[3] & 0xC0;
    const bool Has_Payload = Bytes[3] & 0x10;
    // With an adaptation field, its length stands in byte 4 and the payload begins after it: a
    // length of 7 gives 12. A field that fills the packet is refused below, so the payload has at
    // least one byte.
    const size_t Begin = Bytes[3] & 0x20 ? size_t{5} + Bytes[4] : Packet_Header_Size;
    if (Is_Scrambled || !Has_Payload || Begin >= Packet_Size)
        return;
    // Does something only for the first such packet of a PID. The copy starts with the counter of
    // the source and then counts its own packets in Section_Write, since it may write more or
    // fewer of them.
    Counters.try_emplace(Pid, Bytes[3] & 0x0F);

    Section Payload = Bytes.subspan(Begin);
    auto& Begun = Sections_Begun[Pid];
    const bool Starts_Section = Bytes[1] & 0x40;
    if (Starts_Section)
    {
        const size_t pointer_field = Payload[0];
        Payload = Payload.subspan(1);
        // The bytes before the place pointer_field names are the end of the section begun earlier.
        // It is finished first, and whatever is still incomplete after that is dropped so that it
        // can't mix with the new one.
        if (!Begun.empty())
        {
            Append(Begun, Payload.first(std::min(pointer_field, Payload.size())));
            Sections_Take(Pid);
            Begun.clear();
        }
        Payload = Payload.subspan(std::min(pointer_field, Payload.size()));
    }
    else if (Begun.empty())
        return;
    Append(Begun, Payload);
    Sections_Take(Pid);
}

/// Reads the sections that are whole, and keeps what is there of the next one.
void Ts_Duplicate::Sections_Take(uint16_t Pid)
{
    auto& Begun = Sections_Begun[Pid];
    // A view into Begun, which therefore must not change before the loop is done. Several short
    // sections may stand one behind the other, and each is read in turn.
    Section Left = Begun;
    while (Left.size() >= Length_End && Left[0] != Stuffing)
    {
        const size_t Size = Length_End + Length_At(Left, 1);
        if (Size > Left.size())
            break;
        Section_Read(Pid, Left.first(Size));
        Left = Left.subspan(Size);
    }
    // A 0xFF where the next table_id would stand means that only filling follows, so nothing is
    // kept for the next packet.
    if (!Left.empty() && Left[0] == Stuffing)
        Left = {};
    Begun.erase(Begun.begin(), Begun.end() - static_cast<ptrdiff_t>(Left.size()));
}

void Ts_Duplicate::Section_Read(uint16_t Pid, Section Table)
{
    // The CRC taken over a section with its own CRC_32 at the end is 0 if the section is intact.
    // The size is tested first, since the header is read without further tests from here on.
    if (Table.size() < Header_Size + Crc_Size || Ts_Section_Crc(Table))
        return;
    const bool Is_Current = Table[5] & 1;
    if (!Is_Current)
        return;
    if (!Pid && Table[0] == Table_Association)
        Association_Write(Table);
    else if (Pid && Table[0] == Table_Map)
        Map_Write(Pid, Table);
}

void Ts_Duplicate::Association_Write(Section Table)
{
    constexpr size_t Entry_Size = 4;
    // Table_id_extension of this table is the number of the stream.
    if (const uint16_t Id = Number_At(Table, 3); Id != Transport_Stream_Id)
    {
        // The numbers now stand for other programs.
        Transport_Stream_Id = Id;
        Programs.clear();
        Filter_Version++;
    }
    const uint8_t Section_Number = Table[6];
    const uint8_t Last_Section_Number = Table[7];
    std::vector<uint8_t> Body;
    std::set<uint16_t> Listed;
    // Stops before the CRC_32, which is as long as an entry and would otherwise be read as one.
    for (auto Left = Table.subspan(Header_Size); Left.size() >= Entry_Size + Crc_Size; Left = Left.subspan(Entry_Size))
    {
        const uint16_t program_number = Number_At(Left, 0);
        const uint16_t Pid = Pid_At(Left, 2);
        if (!Programs_Kept.contains(program_number) && !Map_Pids_Kept.contains(Pid))
            continue;
        Append(Body, Left.first(Entry_Size));
        Listed.insert(program_number);
        auto& Entry = Programs[program_number];
        // The streams known so far came from a map on another PID, so they are forgotten until the
        // new map is read.
        if (Entry.Map_Pid != Pid)
            Entry = {Pid};
        Entry.Pat_Section = Section_Number;
    }
    // One section tells only about its own programs. Those of other sections stay, unless the
    // table has become shorter: if the last section is now 0, the programs listed in section 1 go.
    std::erase_if(Programs, [&](const auto& Entry) {
        const uint8_t Own_Section = Entry.second.Pat_Section;
        return Own_Section > Last_Section_Number || (Own_Section == Section_Number && !Listed.contains(Entry.first));
    });
    Pids_Update();
    Section_Write(0, Table.first(Header_Size), Body, Associations);
}

void Ts_Duplicate::Map_Write(uint16_t Pid, Section Table)
{
    constexpr size_t Program_Size = 4;
    constexpr size_t Entry_Size = 5;
    const auto Found = Programs.find(Number_At(Table, 3));
    if (Found == Programs.end() || Found->second.Map_Pid != Pid)
        return;
    auto Left = Table.subspan(Header_Size, Table.size() - Header_Size - Crc_Size);
    // The size is tested first because the subtraction would wrap around for fewer than four
    // bytes.
    if (Left.size() < Program_Size || Length_At(Left, 2) > Left.size() - Program_Size)
        return;
    const uint16_t PCR_PID = Pid_At(Left, 0);
    const size_t Program_End = Program_Size + Length_At(Left, 2);
    std::vector<uint8_t> Body(Left.begin(), Left.begin() + static_cast<ptrdiff_t>(Program_End));
    Left = Left.subspan(Program_End);

    std::set<uint16_t> Pids;
    // A clock on a PID that no stream of the map uses would be missed by the loop, so that PID is
    // added after it. 0x1FFF means that there is no clock.
    bool Clock_Has_Own_Pid = PCR_PID != Null_Pid;
    while (Left.size() >= Entry_Size)
    {
        const uint16_t elementary_PID = Pid_At(Left, 1);
        const size_t ES_info_length = Length_At(Left, 3);
        // A broken entry gives up the whole table. Nothing has been changed by then, so the
        // streams from the last good map go on being copied.
        if (ES_info_length > Left.size() - Entry_Size)
            return;
        if (elementary_PID == PCR_PID)
            Clock_Has_Own_Pid = false;
        // With no streams chosen, all of the program are kept.
        if (Stream_Pids_Kept.empty() || Stream_Pids_Kept.contains(elementary_PID))
        {
            Append(Body, Left.first(Entry_Size + ES_info_length));
            Pids.insert(elementary_PID);
        }
        Left = Left.subspan(Entry_Size + ES_info_length);
    }
    if (Clock_Has_Own_Pid)
        Pids.insert(PCR_PID);
    Found->second.Pids = std::move(Pids);
    Pids_Update();
    Section_Write(Pid, Table.first(Header_Size), Body, Maps);
}

/// Begins a packet of its own.
void Ts_Duplicate::Section_Write(uint16_t Pid, Section Header, Section Body, Table_Versions& Versions)
{
    constexpr uint8_t Version_Mask = 0x3E;
    const uint8_t version_number = (Header[5] & Version_Mask) >> 1;
    const auto [Known, Is_New] = Versions.try_emplace(Number_At(Header, 3));
    auto& Version = Known->second;
    if (Is_New)
        Version.Written = version_number;
    // The copy counts versions of its own, so that a receiver notices a change of the filters too.
    // If the source sends version 5, the copy has 6 and keeps it while 5 is repeated; after a
    // change of the filters it has 7. The field has five bits, so 31 is followed by 0.
    if (Is_New || Version.Read != version_number || Version.Filter != Filter_Version)
        Version = {version_number, static_cast<uint8_t>((Version.Written + 1) % 32), Filter_Version};

    std::vector<uint8_t> Table(Header.begin(), Header.end());
    Append(Table, Body);
    // Counts what follows the first three bytes, with the CRC_32 still to come: a header of 8 and
    // one association of 4 give 8 + 4 + 4 - 3 = 13.
    const size_t section_length = Table.size() + Crc_Size - Length_End;
    Table[1] = static_cast<uint8_t>((Table[1] & 0xF0) | section_length >> 8);
    Table[2] = static_cast<uint8_t>(section_length);
    Table[5] = static_cast<uint8_t>((Table[5] & ~Version_Mask) | Version.Written << 1);
    // Has to wait until length and version are in place, as it covers both. The pointer_field is
    // put in front only afterwards because it isn't part of the section.
    const uint32_t CRC_32 = Ts_Section_Crc(Table);
    for (int Shift = 24; Shift >= 0; Shift -= 8)
        Table.push_back(static_cast<uint8_t>(CRC_32 >> Shift));
    Table.insert(Table.begin(), 0); // pointer_field

    std::vector<uint8_t> Packets;
    auto& Counter = Counters[Pid];
    for (Section Left = Table; !Left.empty();)
    {
        const uint8_t Start = Packets.empty() ? 0x40 : 0;
        const uint8_t Packet_Header[Packet_Header_Size] = {0x47, static_cast<uint8_t>(Start | Pid >> 8),
            static_cast<uint8_t>(Pid), static_cast<uint8_t>(0x10 | Counter)};
        Counter = (Counter + 1) % 16;
        Append(Packets, Packet_Header);
        const size_t Size = std::min(Left.size(), Packet_Size - Packet_Header_Size);
        Append(Packets, Left.first(Size));
        Left = Left.subspan(Size);
    }
    // Fills the last packet up: 208 bytes become 376, two packets of 188.
    Packets.resize((Packets.size() + Packet_Size - 1) / Packet_Size * Packet_Size, Stuffing);
    Output.Write(Packets);
}

void Ts_Duplicate::Pids_Update()
{
    // Built anew each time, because programs may share a PID and taking one program's PIDs out
    // could stop another's.
    Map_Pids.reset();
    Copied_Pids.reset();
    for (const auto& [Number, Entry] : Programs)
    {
        // Number 0 stands for the tables of the network.
        (Number ? Map_Pids : Copied_Pids).set(Entry.Map_Pid);
        for (const uint16_t Pid : Entry.Pids)
            Copied_Pids.set(Pid);
    }
}

// ---- All copies

void Ts_Duplicates::Requests_Read(const Analysis_Settings& Settings)
{
    while (const auto Request = Requests.Next(Settings))
        Request_Apply(*Request);
}

void Ts_Duplicates::Request_Apply(const Text_String& Request)
{
    constexpr std::u16string_view Parser = u"parser=";
    struct Change
    {
        Text_String Item;
        bool Removed;
    };
    std::vector<Change> Targets;
    std::vector<Change> Filters;
    bool Is_Own = true;
    bool Filters_Removed = false;
    // The items may come in any order, so they are only sorted here and applied once all are
    // known.
    for (auto Item : Text_List(Request))
    {
        const bool Removed = Item.starts_with(u'-');
        if (Removed)
            Item.erase(0, 1);
        if (Item.starts_with(u"file:") || Item.starts_with(u"memory:"))
            Targets.push_back({Item, Removed});
        else if (Item.starts_with(Parser))
            Is_Own = Item.substr(Parser.size()) == u"MpegTs";
        else if (Item == u"0")
            Filters_Removed = true;
        else
            Filters.push_back({Item, Removed});
    }
    if (!Is_Own)
        return;
    for (const auto& Target : Targets)
    {
        // Drops the copy together with its filters; the filters of this request aren't applied to
        // it.
        if (Target.Removed)
        {
            Copies.erase(Target.Item);
            continue;
        }
        // A copy that already exists is kept with its filters and state, so a later request adds
        // to it.
        auto& Copy = Copies.try_emplace(Target.Item, Target.Item).first->second;
        for (const auto& Filter : Filters)
            Copy.Filter_Change(Filter.Item, Filter.Removed || Filters_Removed);
    }
}

void Ts_Duplicates::Packet_Write(Ts_Duplicate::Packet Bytes)
{
    for (auto& [Target, Copy] : Copies)
        Copy.Packet_Write(Bytes);
}

// Nothing means that no copy has this index, which is looked up in the settings by the name of the
// target.
std::optional<uint64_t> Ts_Duplicates::Take_At(const Analysis_Settings& Settings, size_t Index)
{
    for (auto& [Target, Copy] : Copies)
        if (Settings.Duplicate_Target_Index(Target) == Index)
            return Copy.Take();
    return std::nullopt;
}

std::optional<uint64_t> Ts_Duplicates::Take_For(const Text_String& Target)
{
    const auto Found = Copies.find(Target);
    return Found != Copies.end() ? std::optional(Found->second.Take()) : std::nullopt;
}
