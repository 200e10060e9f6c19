#pragma once

#include "KeruloLib/Mpeg/File_Mpeg_Descriptors.h"

/// One section of the tables of a transport stream (ISO/IEC 13818-1, ETSI EN 300 468, ATSC A/65), or the program stream
/// map of a program stream. It makes no stream: what it reads goes to the shared state. Its creator makes one for each
/// section, sets the members below, feeds it until it has finished, and drops it.
class File_Mpeg_Psi : public File__Analyze
{
public:
    File_Mpeg_Psi();
    ~File_Mpeg_Psi() override;

    Ts_Shared_State* Shared_State = nullptr; ///< what the section writes to
    uint16_t Section_Pid = 0;                ///< which PID it came on
    /// Otherwise the input is the payload of a program_stream_map packet after its length, fed at once. The stream
    /// types go to the PID of their elementary_stream_id: a state with 256 of them will do.
    bool From_Transport_Stream = true;

    bool Section_Was_Read() const { return Section_Read; } ///< finished without that: it was no section

protected:
    void Span_Header_Read() override;
    void Span_Data_Read() override;

private:
    /// The sections that are read, by table_id.
    struct Table_Row
    {
        uint8_t First;
        uint8_t Last;
        void (File_Mpeg_Psi::*Read)();
    };
    static const Table_Row Tables_Read[];

    // ISO/IEC 13818-1
    void Pat_Read();
    void Program_Map_Forget(uint16_t Number, const Ts_Program_Record& Program);
    void Program_List(uint16_t Number, uint16_t Map_Pid);
    void Pmt_Read();
    void Elementary_Stream_Read(Ts_Program_Record& Program);
    void Elementary_Stream_List(Ts_Program_Record& Program, uint16_t Pid, uint8_t Stream_Type);
    uint16_t First_View_Find(uint16_t Second_View) const;
    void Service_Tables_Open();
    void Descriptors_Only_Read();
    void Program_Stream_Map_Read();
    // ETSI EN 300 468
    void Nit_Read();
    void Sdt_Read();
    void Eit_Read();
    void Tdt_Read();
    void Tot_Read();
    void Sit_Read();
    // ATSC A/65
    void Mgt_Read();
    void Vct_Read();
    void Rrt_Read();
    void Atsc_Eit_Read();
    void Atsc_Events_Read();
    void Aeit_Read();
    void Ett_Read();
    void Stt_Read();

    Text_String Utc_Time_Read();
    /// A descriptor loop with its length before it, in the low bits of two bytes. The context's elementary stream,
    /// program and event are those of this loop only.
    void Descriptors_Read(unsigned Length_Bits = 12);
    void Descriptors_Feed(size_t Size);

    Mpeg_Descriptors_Context Context; ///< of the next descriptor loop
    bool Long_Form = false;           ///< section_syntax_indicator
    uint8_t Version_Number = 0;
    uint8_t Section_Number = 0;
    uint8_t Last_Section_Number = 0;
    bool Section_Read = false;
};
