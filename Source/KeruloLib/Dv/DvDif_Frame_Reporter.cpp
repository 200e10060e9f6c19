/*
 * Takes the frames that the queue releases, has each one judged and passes the verdict on: to the
 * host as an event, or else as text that is collected by report level. Finish comes last: it sends
 * the totals and writes the collected text and the summary into the Video stream. The queue holds
 * frames back, so Frames_End has to be called before it, or the last frames are missing from the
 * totals.
 */
#include "KeruloLib/Dv/DvDif_Frame_Reporter.h"

#include "KeruloLib/Dv/DvDif_Summary.h"
#include "KeruloLib/Framework/File__Analyze.h"
#include "KeruloLib/Framework/Findings.h"

#include <algorithm>
#include <cmath>

void DvDif_Frame_Reporter::Host_Check(const Analysis_Settings& Settings)
{
    Host = Settings.Callback_Is_Set() ? &Settings : nullptr;
}

void DvDif_Frame_Reporter::Frame_Report(const DvDif_Frame_Record& Judged, bool Is_Last)
{
    // Judging also counts the frame in the totals, so it is done exactly once here, with a host or
    // without.
    const DvDif_Verdict Verdict = Judge.Frame_Judge(Judged, Is_Last);
    if (Host)
        Frame_Send(Verdict);
    else
        Frame_Lines_Add(Judged, Verdict);
}

void DvDif_Frame_Reporter::Frame_Send(const DvDif_Verdict& Verdict)
{
    Event_DvDif_Frame Event = Verdict.Event;
    // Declared out here because Event.Comment points into it: the text has to live until
    // Event_Send returns.
    std::string Comments;
    if (std::ranges::any_of(Verdict.Comments, [](const Text_String& Comment) { return !Comment.empty(); }))
    {
        Comments = Comments_Line_Make(Verdict).Local_Encode();
        Event.Comment = Comments.c_str();
    }
    Host->Event_Send(&Event, sizeof(Event));
}

void DvDif_Frame_Reporter::Frame_Lines_Add(const DvDif_Frame_Record& Judged, const DvDif_Verdict& Verdict)
{
    // The judge has counted this frame already, so one less is its number, from 0.
    const Text_String Line = Frame_Line_Make(Judge.Totals_Read().Frames - 1, Judged, Verdict) + u"&";
    Lines_10 += Line;
    // A frame of level Info (5) goes into Lines_10, Lines_09 and Lines_05, but not into Lines_03.
    if (Verdict.Event.Level <= Frame_Level::Arb)
        Lines_09 += Line;
    if (Verdict.Event.Level <= Frame_Level::Info)
        Lines_05 += Line;
    if (Verdict.Event.Level <= Frame_Level::Error)
        Lines_03 += Line;
}

uint64_t DvDif_Frame_Reporter::Frames_Expected(const DvDif_System& System, double Last_Begin) const
{
    const uint64_t Found = Judge.Totals_Read().Frames;
    return Found ? Found + Frames.Drops.Lacking(System, Last_Begin) : 0;
}

void DvDif_Frame_Reporter::Finish(File__Analyze& Parser, const Analysis_Settings& Settings)
{
    DvDif_Totals Totals = Judge.Totals_Read();
    double Frame_Seconds = Frames.Drops.Frame_Seconds(Totals.System());
    // Such steps would give a rate below 0.5, so the system's own frame length is taken.
    if (Frame_Seconds > DvDif_Drop_Judge::Frame_Seconds_Most)
        Frame_Seconds = Totals.System().Frame_Seconds();
    // Three decimals are kept: 1001/30000 of a second gives 29.97.
    Totals.Frame_Rate = std::round(1000 / Frame_Seconds) / 1000;
    Event_DvDif_Totals Event;
    Event.Totals = &Totals;
    Settings.Event_Send(&Event, sizeof(Event));

    const DvDif_Summary Summary = Summary_Make(Totals, Totals.Frame_Rate);
    const float Verbosity = Library_Settings::Get().Verbosity_Read();
    if (!Parser.Stream_Count_Query(Stream_Kind::Video))
        Parser.Stream_Create(Stream_Kind::Video);
    const auto Field_Set = [&Parser](std::u16string_view Name, const Text_String& Value) {
        // Where a host took the frames no lines were collected, and their fields stay unset.
        if (Value.empty())
            return;
        Parser.Stream_Field_Set_Named({Stream_Kind::Video, 0}, Name, Value);
        Parser.Stream_Field_Flags_Set({Stream_Kind::Video, 0}, Name, u"N NT");
    };
    Field_Set(Finding.Errors_Stats_Begin, Text_String(Frame_Line_Titles));
    Field_Set(Finding.Errors_Stats_03, Lines_03);
    Field_Set(Finding.Errors_Stats_05, Lines_05);
    Field_Set(Finding.Errors_Stats_09, Lines_09);
    Field_Set(Finding.Errors_Stats_10, Lines_10);
    Field_Set(Finding.Errors_Stats, Verbosity >= 1.0f   ? Lines_10
                                    : Verbosity >= 0.9f ? Lines_09
                                    : Verbosity >= 0.5f ? Lines_05
                                                        : Lines_03);
    Field_Set(Finding.Errors_Stats_End_03, Summary.Counts);
    Field_Set(Finding.Errors_Stats_End_05, Summary.All);
    Field_Set(Finding.Errors_Stats_End, Verbosity >= 0.5f ? Summary.All : Summary.Counts);
    Field_Set(Finding.FrameCount_Speed, Text_String::Number_Make(Totals.Frames));
}
