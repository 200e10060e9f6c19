#pragma once

#include "KeruloLib/Dv/DvDif_Frame_Queue.h"
#include "KeruloLib/Dv/DvDif_Judge.h"

class Analysis_Settings;
class File__Analyze;

/// Judges the frames of a DV stream once they can be judged, and reports them: to the host as an Event_DvDif_Frame
/// each, or else in a line each.
class DvDif_Frame_Reporter
{
public:
    /// Whether there is a host to tell. Asked once for each buffer: the answer takes a lock.
    void Host_Check(const Analysis_Settings& Settings);
    void Frame_Add(const DvDif_Frame_Record& Frame) { Frames.Add(Frame); }
    DvDif_Drop_Judge& Drops() { return Frames.Drops; }
    const DvDif_Drop_Judge& Drops() const { return Frames.Drops; }
    uint64_t Frames_Expected(const DvDif_System& System, double Last_Begin) const;
    /// Nothing comes behind the last frame.
    void Frames_End() { Frames.Finish(); }
    const DvDif_Totals& Totals_Read() const { return Judge.Totals_Read(); }
    /// Behind that: the totals, as an Event_DvDif_Totals and as fields of the parser's Video stream.
    void Finish(File__Analyze& Parser, const Analysis_Settings& Settings);

private:
    void Frame_Report(const DvDif_Frame_Record& Judged, bool Is_Last);
    void Frame_Send(const DvDif_Verdict& Verdict);
    void Frame_Lines_Add(const DvDif_Frame_Record& Judged, const DvDif_Verdict& Verdict);

    const Analysis_Settings* Host = nullptr; ///< that hears of the frames
    DvDif_Frame_Queue Frames{[this](const DvDif_Frame_Record& Judged, bool Is_Last) { Frame_Report(Judged, Is_Last); }};
    DvDif_Judge Judge;

    // A line for each frame, by level; only without a host.
    Text_String Lines_03;
    Text_String Lines_05;
    Text_String Lines_09;
    Text_String Lines_10;
};
