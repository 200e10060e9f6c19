#pragma once

#include "KeruloLib/Mpeg/Clock_Sum.h"
#include "KeruloLib/Settings/Stream_Field.h"

#include <bitset>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <vector>

class File__Analyze;
class File_MpegPs;
class File_Mpeg_Psi;

// What the tables of a transport stream say (ISO/IEC 13818-1, ETSI EN 300 468, ATSC A/65). The section and descriptor
// parsers write it, the transport stream parser routes its packets by it and makes the streams from it. It belongs to
// one parser and its thread.

inline constexpr size_t Ts_Pid_Count = 8192;

/// The CRC_32 of the bytes of a section; 0 when they end with their own.
uint32_t Ts_Section_Crc(std::span<const uint8_t> Bytes);

/// Fields by name, for a stream that isn't there yet.
using Ts_Infos = std::map<std::u16string, Text_String, std::less<>>;

/// The sections of a table that were read, for one table_id_extension.
struct Ts_Table_Version
{
    static constexpr uint8_t None = 0xFF; ///< no version_number of 5 bits

    uint8_t Version = None;
    std::bitset<256> Sections_Seen; ///< by section_number
};

/// A table_id whose sections are wanted on a PID.
struct Ts_Table_Record
{
    std::map<uint16_t, Ts_Table_Version> Extensions; ///< by table_id_extension
    bool Accept_New_Extensions = true;               ///< others than those already in the map

    /// Whether a section was read, or belongs to an extension that isn't wanted.
    bool Is_Read(uint16_t Extension, uint8_t Version, uint8_t Section_Number) const;
    void Read_Mark(uint16_t Extension, uint8_t Version, uint8_t Section_Number);
};

/// A DVB event.
struct Ts_Event_Record
{
    Text_String Start_Time; ///< "UTC 1993-10-13 12:45:00"
    Text_String Duration;   ///< "01:30:00"
    Text_String Name;       ///< "en:News"
    Text_String Text;
    Text_String Content; ///< genres
    Text_String Running_Status;
};

struct Ts_Atsc_Event_Record
{
    uint32_t Start_Time = 0; ///< GPS seconds
    Text_String Duration;
    Text_String Title;
    Text_String Language;                  ///< of its first caption service
    std::map<uint16_t, Text_String> Texts; ///< by the extended text table's table_id_extension
};

/// What the guide tells of an ATSC source_id.
struct Ts_Atsc_Source
{
    std::map<uint16_t, Text_String> Channel_Texts; ///< by the extended text table's table_id_extension
    std::map<uint16_t, std::map<uint16_t, Ts_Atsc_Event_Record>>
        Blocks; ///< by Ts_Pid_Record::Atsc_Table_Type, event_id
    bool Changed = false;
};

struct Ts_Program_Record
{
    Ts_Infos Infos; ///< for its Menu stream
    std::set<uint16_t> Elementary_Pids;
    size_t Menu_Stream_Pos = Stream_None;
    uint32_t Registration_Format = 0; ///< format_identifier
    /// The section of the program association that lists it. Other tables may know a program that isn't listed.
    std::optional<uint8_t> Pat_Section;
    uint16_t Pmt_Pid = 0;
    uint16_t Pcr_Pid = 0;
    uint16_t Source_Id = 0; ///< of its ATSC virtual channel
    bool Pmt_Parsed = false;
    std::map<uint8_t, std::map<uint16_t, Ts_Event_Record>> Events; ///< by table_id, event_id
    bool Events_Changed = false;
};

/// One transport stream of the network.
struct Ts_Mux_Record
{
    Ts_Mux_Record();
    ~Ts_Mux_Record();
    Ts_Mux_Record(const Ts_Mux_Record&) = delete;
    Ts_Mux_Record& operator=(const Ts_Mux_Record&) = delete;

    Ts_Infos Infos;                                 ///< for the General stream
    std::map<uint16_t, Ts_Program_Record> Programs; ///< by program_number
    /// By ES_ID: the parser that the initial object descriptor has configured for an elementary stream.
    std::map<uint16_t, std::unique_ptr<File__Analyze>> Iod_Es;
    uint16_t Source_Id = 0; ///< of an ATSC virtual channel without a program
};

enum class Ts_Payload : uint8_t
{
    Unknown,
    Pes,
    Sections,
};

/// What is still wanted of a PID.
enum class Ts_Search : uint8_t
{
    Payload_Start = 1 << 0,    ///< packets that begin a payload unit
    Payload_Continue = 1 << 1, ///< all packets
    Pcr = 1 << 2,
    Timestamp_First = 1 << 3, ///< the first timestamps of its PES packets
    Timestamp_Last = 1 << 4,
};

/// One PID. It owns the parsers of what the PID carries: keep no reference to it while the list of PIDs is rebuilt.
class Ts_Pid_Record
{
public:
    Ts_Pid_Record();
    ~Ts_Pid_Record();
    Ts_Pid_Record(Ts_Pid_Record&&) noexcept;
    Ts_Pid_Record& operator=(Ts_Pid_Record&&) noexcept;

    bool Searching() const { return Searched != 0; } ///< otherwise its packets are passed over unread
    bool Searches(Ts_Search What) const { return (Searched & static_cast<uint8_t>(What)) != 0; }
    void Search(Ts_Search What) { Searched |= static_cast<uint8_t>(What); }
    void Search_Stop(Ts_Search What) { Searched &= static_cast<uint8_t>(~static_cast<uint8_t>(What)); }

    /// The wanted table with that table_id, or null.
    Ts_Table_Record* Table_Find(uint8_t Table_Id) const
    {
        return Table_Id < Tables.size() ? Tables[Table_Id].get() : nullptr;
    }
    Ts_Table_Record& Table_Want(uint8_t Table_Id); ///< a table already wanted keeps what it knows
    /// The second view of a stereoscopic video is described with the first.
    bool Is_Second_View() const { return Linked_Pid && Stream_Type == Type_Mvc; }
    /// Makes a PID of no known use one of sections, and looks for them.
    void Sections_Open();

    std::unique_ptr<File_Mpeg_Psi> Section_Parser; ///< of a section that isn't whole yet
    std::unique_ptr<File_MpegPs> Pes_Parser;
    std::vector<uint16_t> Program_Numbers;      ///< of the programs that list it, in the order of their maps
    Ts_Infos Infos;                             ///< for its stream
    std::vector<Text_String> Caption_Languages; ///< by ATSC caption service
    Stream_Kind Kind = Stream_Kind::None;       ///< of its stream; descriptors may know it first
    size_t Stream_Pos = Stream_None;
    Ts_Payload Payload_Kind = Ts_Payload::Unknown;
    uint8_t Stream_Type = 0;
    bool Is_Replaced = false;         ///< its program has put another coding in its place
    uint16_t Linked_Pid = 0;          ///< with the other view of a stereoscopic video
    uint32_t Registration_Format = 0; ///< format_identifier
    uint16_t Atsc_Table_Type = 0;     ///< in the master guide table; extended texts have that of their events
    uint16_t Fmc_Es_Id = 0;           ///< the elementary stream in Ts_Mux_Record::Iod_Es ...
    bool Fmc_Es_Id_Known = false;     ///< ... if there is one
    bool Is_Pcr = false;              ///< carries the clock of a program
    bool Pes_Handled = false;         ///< a PES packet was met
    uint64_t Scrambled_Count = 0;     ///< packets
    static constexpr uint8_t Type_Avc = 0x1B;
    static constexpr uint8_t Type_Mvc = 0x20;
    Clock_Sum Pcr = {27'000'000, (uint64_t{1} << 33) * 300};
    bool Pcr_Span_Done = false; ///< the clock went on long enough to know the streams

private:
    std::vector<std::unique_ptr<Ts_Table_Record>> Tables; ///< by table_id
    uint8_t Searched = 0;
};

class Ts_Shared_State
{
public:
    explicit Ts_Shared_State(size_t Pid_Count = Ts_Pid_Count);
    ~Ts_Shared_State();
    Ts_Shared_State(const Ts_Shared_State&) = delete;
    Ts_Shared_State& operator=(const Ts_Shared_State&) = delete;

    /// Null for a number that is no PID here: not all numbers that name one have 13 bits.
    Ts_Pid_Record* Pid_Find(size_t Pid) { return Pid < Pids.size() ? &Pids[Pid] : nullptr; }

    Ts_Mux_Record& Mux_Get(uint16_t Id) { return Transport_Streams[Id]; }
    Ts_Mux_Record& Mux_Current() { return Mux_Get(Transport_Stream_Id); }
    Ts_Mux_Record* Mux_Current_Find(); ///< null before the first program association
    Ts_Program_Record& Program_Get(uint16_t Mux_Id, uint16_t Number) { return Mux_Get(Mux_Id).Programs[Number]; }
    Ts_Program_Record& Program_Get(uint16_t Number) { return Program_Get(Transport_Stream_Id, Number); }
    Ts_Program_Record* Program_Find(uint16_t Number); ///< of the current transport stream

    void Broadcast_Time_Set(const Text_String& Time);

    std::vector<Ts_Pid_Record> Pids;
    uint16_t Transport_Stream_Id = 0;
    bool Transport_Stream_Id_Known = false;
    size_t Associations_Read = 0; ///< sections
    size_t Damaged_Sections = 0;
    Text_String Original_Network_Name;
    Text_String Network_Name;
    Text_String Start_Time; ///< the first broadcast time
    Text_String End_Time;   ///< the latest
    bool Times_Changed = false;
    std::map<Text_String, Text_String> Time_Zones;       ///< local time offsets by country
    std::map<uint16_t, Ts_Mux_Record> Transport_Streams; ///< by transport_stream_id
    uint8_t Gps_Utc_Offset = 0;                          ///< in seconds
    std::map<uint16_t, Ts_Atsc_Source> Atsc_Sources;
    bool Atsc_Events_Changed = false;
    bool Dvb_Events_Changed = false;
};
