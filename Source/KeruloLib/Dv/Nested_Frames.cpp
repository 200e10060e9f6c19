/*
 * Passes the DV frame and totals events of a nested analysis on to the host, and turns the frames
 * counted into progress.
 */
#include "KeruloLib/Dv/Nested_Frames.h"

#include "KeruloLib/Dv/DvDif_Event.h"

#include <cstring>

Nested_Frames::Nested_Frames(Analysis_Settings& Host_Settings, uint64_t Frames_Expected)
    : Host(Host_Settings)
    , Frame_Count(Frames_Expected)
{}

Event_Receiver Nested_Frames::Events()
{
    if (!Host.DvDif_Analysis_Read() || !Host.Callback_Is_Set())
        return {};
    // The receiver holds this object's address, which is why the class can't be copied.
    return {&Receive, reinterpret_cast<uintptr_t>(this)};
}

void Nested_Frames::Receive(const void* Record, uint64_t Size, uint64_t User_Handler)
{
    uint32_t Code;
    std::memcpy(&Code, Record, sizeof(Code));
    if (Code != Event_DvDif_Frame_Code && Code != Event_DvDif_Totals_Code)
        return; // the host knows nothing of the other file
    auto& Receiver = *reinterpret_cast<Nested_Frames*>(User_Handler);
    Receiver.Host.Event_Send(Record, Size);
    // Totals aren't counted, and frames beyond the expected number report no progress.
    if (Code == Event_DvDif_Frame_Code && ++Receiver.Frames <= Receiver.Frame_Count)
        Receiver.Host.Progress_Report(Receiver.Frames, Receiver.Frame_Count);
}
