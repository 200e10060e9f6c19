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
    void Program_Stream_Map_Read();

    Mpeg_Descriptors_Context Context; ///< of the next descriptor loop
    bool Long_Form = false;           ///< section_syntax_indicator
    bool Section_Read = false;
};
