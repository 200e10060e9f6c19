/*
 * Computes the checksum of sections and keeps the records that tell which sections were read,
 * which tables a PID wants and which programs the current transport stream has. Finding and
 * creating are kept apart: Table_Want and Read_Mark may add entries, while Is_Read and the two
 * Find methods only look, so that asking never makes a record.
 */
#include "KeruloLib/Mpeg/Ts_Shared_State.h"

#include "KeruloLib/Mpeg/File_MpegPs.h"
#include "KeruloLib/Mpeg/File_Mpeg_Psi.h"

uint32_t Ts_Section_Crc(std::span<const uint8_t> Bytes)
{
    constexpr uint32_t Polynomial = 0x04C11DB7;
    uint32_t Result = 0xFFFFFFFF;
    for (const uint8_t Byte : Bytes)
    {
        Result ^= static_cast<uint32_t>(Byte) << 24;
        // Both sides use the old Result: its top bit is tested before the shift drops it.
        for (int Bit = 0; Bit < 8; Bit++)
            Result = Result << 1 ^ (Result >> 31 ? Polynomial : 0);
    }
    return Result;
}

bool Ts_Table_Record::Is_Read(uint16_t Extension, uint8_t Version, uint8_t Section_Number) const
{
    const auto Known = Extensions.find(Extension);
    // While new extensions are accepted an unknown one is unread; otherwise it counts as read, so
    // that its sections are passed over.
    if (Known == Extensions.end())
        return !Accept_New_Extensions;
    return Known->second.Version == Version && Known->second.Sections_Seen[Section_Number];
}

void Ts_Table_Record::Read_Mark(uint16_t Extension, uint8_t Version, uint8_t Section_Number)
{
    if (!Accept_New_Extensions && !Extensions.contains(Extension))
        return;
    auto& Sections = Extensions[Extension];
    // A fresh entry holds None, which no version_number equals, so the first mark comes through
    // here too. Another version forgets the sections seen of the last one.
    if (Sections.Version != Version)
        Sections = {Version, {}};
    Sections.Sections_Seen.set(Section_Number);
}

Ts_Mux_Record::Ts_Mux_Record() = default;
Ts_Mux_Record::~Ts_Mux_Record() = default;

Ts_Pid_Record::Ts_Pid_Record() = default;
Ts_Pid_Record::~Ts_Pid_Record() = default;
Ts_Pid_Record::Ts_Pid_Record(Ts_Pid_Record&&) noexcept = default;
Ts_Pid_Record& Ts_Pid_Record::operator=(Ts_Pid_Record&&) noexcept = default;

Ts_Table_Record& Ts_Pid_Record::Table_Want(uint8_t Table_Id)
{
    // The records are held by pointer, so references to them outlast this resize.
    if (Tables.size() <= Table_Id)
        Tables.resize(size_t{Table_Id} + 1);
    auto& Table = Tables[Table_Id];
    if (!Table)
        Table = std::make_unique<Ts_Table_Record>();
    return *Table;
}

void Ts_Pid_Record::Sections_Open()
{
    Payload_Kind = Ts_Payload::Sections;
    Search(Ts_Search::Payload_Start);
}

Ts_Shared_State::Ts_Shared_State(size_t Pid_Count)
    : Pids(Pid_Count)
{}

Ts_Shared_State::~Ts_Shared_State() = default;

Ts_Mux_Record* Ts_Shared_State::Mux_Current_Find()
{
    const auto Found = Transport_Streams.find(Transport_Stream_Id);
    // Transport_Stream_Id is 0 from the start, so an entry for 0 means nothing until the flag is
    // set.
    return Transport_Stream_Id_Known && Found != Transport_Streams.end() ? &Found->second : nullptr;
}

Ts_Program_Record* Ts_Shared_State::Program_Find(uint16_t Number)
{
    auto* const Mux = Mux_Current_Find();
    if (!Mux)
        return nullptr;
    const auto Found = Mux->Programs.find(Number);
    return Found != Mux->Programs.end() ? &Found->second : nullptr;
}

void Ts_Shared_State::Broadcast_Time_Set(const Text_String& Time)
{
    if (Start_Time.empty())
        Start_Time = Time;
    End_Time = Time;
    Times_Changed = true;
}
