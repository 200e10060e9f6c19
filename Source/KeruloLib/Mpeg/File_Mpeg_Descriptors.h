#pragma once

#include "KeruloLib/Framework/File__Analyze.h"
#include "KeruloLib/Mpeg/Ts_Shared_State.h"

#include <optional>

/// Where a descriptor loop stands, and what it describes.
struct Mpeg_Descriptors_Context
{
    Ts_Shared_State* Shared_State = nullptr; ///< what the descriptors write to
    uint16_t Transport_Stream_Id = 0;        ///< of the entry in the network's or the event table
    uint16_t Section_Pid = 0;
    uint8_t Table_Id = 0;
    uint16_t Table_Id_Extension = 0;
    std::optional<uint16_t> Elementary_Pid; ///< when the loop belongs to an elementary stream
    std::optional<uint16_t> Program_Number; ///< ... to a program, service or virtual channel
    std::optional<uint16_t> Event_Id;       ///< ... to an event
};

/// One descriptor loop of the tables of a transport stream (ISO/IEC 13818-1, ETSI EN 300 468, ATSC A/65). It makes no
/// stream: what it reads goes to the shared state. The section parser feeds it a whole loop at once.
class File_Mpeg_Descriptors : public File__Analyze
{
public:
    explicit File_Mpeg_Descriptors(const Mpeg_Descriptors_Context& Loop_Context);

protected:
    void Span_Header_Read() override;
    void Span_Data_Read() override;

private:
    const Mpeg_Descriptors_Context Context;
};
