#pragma once

#include "KeruloLib/Framework/File__Analyze.h"
#include "KeruloLib/Mpeg/Ts_Duplicate.h"
#include "KeruloLib/Mpeg/Ts_Shared_State.h"

/// MPEG transport streams (ISO/IEC 13818-1): packets of 188 bytes. Those of programs go to one parser for each PID,
/// those of tables to one for each section; all others are passed over.
class File_MpegTs : public File__Analyze
{
public:
    /// Other bytes may stand before and after each packet.
    explicit File_MpegTs(size_t Prefix_Size = 0, size_t Suffix_Size = 0);
    ~File_MpegTs() override;

    void Options_Changed() override;
    uint64_t Output_Take_At(size_t Index) override;
    uint64_t Output_Take_For(const Text_String& Target) override;

protected:
    void Input_Jumped() override;
    bool Sync_Seek() override;
    bool Sync_Verify() override;
    void Sync_First_Found() override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;
    void Sampling_Checkpoint() override;
    void Streams_Populate() override;
    void Streams_Conclude() override;

private:
    static constexpr size_t Packet_Size = 188;
    static constexpr size_t Packets_To_Sync = 8;

    /// A packet, from its sync byte on.
    class Packet;

    Packet Packet_At(size_t Position) const;
    bool Packets_Begin_At(size_t Position) const;
    bool Acceptance_Check(const Packet& Current);
    bool Packet_Is_Wanted(const Ts_Pid_Record& Record, const Packet& Current) const;
    void Duplicate_Write();
    template<class Function>
    uint64_t Stream_Output_Take(Function&& Take);
    void Pcr_Read(Ts_Pid_Record& Record, uint64_t Pcr);
    std::optional<uint64_t> Program_Time(const Ts_Pid_Record& Record);
    void Head_Close();
    void Payload_Stop(Ts_Pid_Record& Record);
    void Without_Programs_Restart();

    // What a packet carries
    void Pes_Read(Ts_Pid_Record& Record);
    bool Pes_Parser_Make(Ts_Pid_Record& Record);
    void Pes_Give_Up(Ts_Pid_Record& Record);
    void Sections_Read(Ts_Pid_Record& Record);
    void Section_Feed(Ts_Pid_Record& Record, size_t Size);

    // Streams
    void Stream_Populate(uint16_t Stream_Pid);
    Stream_Place Stream_Create_By_Type(Ts_Pid_Record& Record);
    void Stream_Identify(uint16_t Stream_Pid, Stream_Place Place);
    void Stream_Conclude(uint16_t Stream_Pid);
    void Views_Join(const Ts_Pid_Record& Record);
    void Captions_Merge(const Ts_Pid_Record& Record);
    void Duration_Update(Ts_Pid_Record& Record);
    uint32_t Program_Registration(const Ts_Pid_Record& Record);

    // Programs and their guide
    using Guide = std::map<Text_String, Text_String>; ///< events by the time of their beginning
    void Menus_Populate();
    void Menu_Populate(uint16_t Number, Ts_Program_Record& Program);
    size_t Menu_Of(Ts_Program_Record& Program);
    bool Menu_Is_Wanted(const Ts_Program_Record& Program);
    void Menus_Update();
    void Guide_Write(const Guide& Events, size_t Pos, Field_Ref Begin, Field_Ref End);
    void Guide_Add(Guide& Events, const Ts_Atsc_Source& Source) const;
    void Time_Update();

    const size_t Prefix_Size;
    const size_t Suffix_Size;
    const size_t Stride;
    std::unique_ptr<Ts_Shared_State> State; ///< from the first synchronisation on
    uint16_t Pid = 0;                       ///< of the current packet
    bool Payload_Unit_Start = false;
    bool Without_Programs = false; ///< no table tells what the PIDs are
    // Of long files only the beginning and the end are read, when not all of it is wanted.
    uint64_t Head_End = 0;
    uint64_t Tail_Size = 0;
    size_t Pes_Parsers = 0;
    uint64_t Sections_Begun = 0;
    bool Timestamps_First_Wanted = true; ///< until the end of the file was jumped to
    Ts_Duplicates Duplicates;
    bool Has_Avc = false;        ///< the first such stream may be copied
    uint64_t Guide_Due = 0;      ///< not before that offset is the guide written again
    uint64_t Duplicated_End = 0; ///< the packets before that offset were copied
};

/// With a time before each packet, as on Blu-ray discs.
class File_Bdav : public File_MpegTs
{
public:
    File_Bdav()
        : File_MpegTs(4, 0)
    {}
};

/// With the parity bytes of broadcasting after each packet.
class File_MpegTs_Parity : public File_MpegTs
{
public:
    File_MpegTs_Parity()
        : File_MpegTs(0, 16)
    {}
};
