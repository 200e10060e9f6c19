#pragma once

#include "KeruloLib/Framework/Duplicate_Output.h"

#include <bitset>
#include <map>
#include <set>
#include <vector>

/// Copies chosen programs of a transport stream to a target of the host. The program association and the program maps
/// are written anew, with nothing but what was chosen; the packets of the streams stay as they are.
class Ts_Duplicate
{
public:
    static constexpr size_t Packet_Size = 188;
    using Packet = std::span<const uint8_t, Packet_Size>; ///< from its sync byte on

    explicit Ts_Duplicate(const Text_String& Target) { Output.Target_Parse(Target); }

    /// "program_number=", "program_map_PID=" or "elementary_PID=" with a number; a number alone is that of a program.
    /// It holds from the next tables on. Without elementary PIDs all streams of the programs are copied.
    void Filter_Change(const Text_String& Item, bool Removed);
    void Packet_Write(Packet Bytes);
    uint64_t Take() { return Output.Take(); }

private:
    using Section = std::span<const uint8_t>;

    struct Program
    {
        uint16_t Map_Pid = 0;
        uint8_t Pat_Section = 0;   ///< that lists it
        std::set<uint16_t> Pids{}; ///< of its streams and its clock, from its map
    };
    struct Table_Version
    {
        uint8_t Read = 0;
        uint8_t Written = 0;
        unsigned Filter = 0; ///< Filter_Version when it was written
    };
    using Table_Versions = std::map<uint16_t, Table_Version>; ///< by table_id_extension

    void Sections_Read(uint16_t Pid, Packet Bytes);
    void Sections_Take(uint16_t Pid);
    void Section_Read(uint16_t Pid, Section Table);
    void Association_Write(Section Table);
    void Map_Write(uint16_t Pid, Section Table);
    void Section_Write(uint16_t Pid, Section Header, Section Body, Table_Versions& Versions);
    void Pids_Update();

    Duplicate_Output Output;
    std::set<uint16_t> Programs_Kept;
    std::set<uint16_t> Map_Pids_Kept;
    std::set<uint16_t> Stream_Pids_Kept;
    unsigned Filter_Version = 0;

    uint16_t Transport_Stream_Id = 0;
    std::map<uint16_t, Program> Programs; ///< those kept, by program_number
    std::bitset<8192> Map_Pids;
    std::bitset<8192> Copied_Pids;
    std::map<uint16_t, std::vector<uint8_t>> Sections_Begun; ///< by PID
    std::map<uint16_t, uint8_t> Counters;                    ///< the next continuity_counter, by PID
    Table_Versions Associations;
    Table_Versions Maps;
};

/// All copies that the host asked for with "file_duplicate".
class Ts_Duplicates
{
public:
    /// Reads what the host has set since the last time.
    void Requests_Read(const Analysis_Settings& Settings);
    bool Is_Wanted() const { return !Copies.empty(); }
    void Packet_Write(Ts_Duplicate::Packet Bytes);
    // Nothing for a target of none of them.
    std::optional<uint64_t> Take_At(const Analysis_Settings& Settings, size_t Index);
    std::optional<uint64_t> Take_For(const Text_String& Target);

private:
    void Request_Apply(const Text_String& Request);

    Duplicate_Requests Requests;
    std::map<Text_String, Ts_Duplicate> Copies; ///< by target
};
