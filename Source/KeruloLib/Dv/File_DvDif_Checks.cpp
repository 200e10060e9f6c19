/*
 * Checks the metadata of one frame against what the frames before it lead to expect, and notes
 * repeats and breaks in the frame's report. The capture methods gather values into Frame, the
 * check methods compare them with the expectations, and Expected_Update then moves the
 * expectations on to the next frame. The order matters: Arb_Find goes before Arb_Check, the checks
 * go before Expected_Update, and the checks must have renewed the edges before a range copies
 * them.
 */
#include "KeruloLib/Dv/File_DvDif.h"

#include <algorithm>
#include <utility>

namespace
{
/// Keeps the record that was the latest until now.
template<class Record>
void Record_Renew(Record& Current, Record& Previous, const Record& Latest)
{
    // Previous has to be saved first; the other way round both records would hold Latest.
    Previous = Current;
    Current = Latest;
}
}

// Carries into minutes and hours and wraps at midnight: 23:59:59 becomes 00:00:00.
void DvDif_Time_Record::Second_Advance()
{
    if (++Seconds < 60)
        return;
    Seconds = 0;
    if (++Minutes < 60)
        return;
    Minutes = 0;
    if (++Hours >= 24)
        Hours = 0;
}

/// The first timecode of a frame is kept; any other one makes the frame incoherent.
void File_DvDif::Timecode_Capture(const uint8_t* Payload)
{
    const DvDif_Time_Record Time(Payload);
    // A timecode with any number unset, or with four zero bytes, is passed over, so it can't make
    // the frame incoherent either.
    if (Time.Frames == Time.Frames_Unset || Time.Seconds == Time.Seconds_Unset || Time.Minutes == Time.Minutes_Unset ||
        Time.Hours == Time.Hours_Unset || std::all_of(Payload, Payload + 4, [](uint8_t Byte) { return !Byte; }))
        return;
    if (!Frame.Timecode.Valid)
        Frame.Timecode = Time;
    else if (!Time.Frame_Equals(Frame.Timecode) || Time.Drop_Frame != Frame.Timecode.Drop_Frame)
        Frame.Timecode.Incoherent = true;
}

/// The latest date of a frame is kept, until one that has nothing in common with it.
void File_DvDif::Rec_Date_Capture(const uint8_t* Payload)
{
    const DvDif_Date_Record Date(Payload);
    DvDif_Date_Record& Kept = Frame.Rec_Date;
    if (!Date.Valid || Kept.Incoherent)
        return;
    // Day, month and year must all differ: from 3 May to 4 May of one year, the later date just
    // replaces the kept one.
    if (Kept.Valid && Date.Day != Kept.Day && Date.Month != Kept.Month && Date.Year != Kept.Year)
        Kept.Incoherent = true;
    else
        Kept = Date;
}

void File_DvDif::Rec_Time_Capture(const uint8_t* Payload)
{
    const DvDif_Time_Record Time(Payload);
    DvDif_Time_Record& Kept = Frame.Rec_Time;
    // Times that reach Rec_Seconds_None are refused, so the seconds that are reported from here
    // stay below it. Unset frames pass, as Rec_Time_Check tests the frame number itself.
    if (Time.Seconds == Time.Seconds_Unset || Time.Minutes == Time.Minutes_Unset || Time.Hours == Time.Hours_Unset ||
        Time.Seconds_Of_Day() >= Event_DvDif_Frame::Rec_Seconds_None || Kept.Incoherent)
        return;
    if (Kept.Valid && Time.Frames != Kept.Frames && Time.Seconds != Kept.Seconds && Time.Minutes != Kept.Minutes &&
        Time.Hours != Kept.Hours)
        Kept.Incoherent = true;
    else
        Kept = Time;
}

void File_DvDif::Arb_Find()
{
    const auto Most_Frequent = std::ranges::max_element(Frame.Arb_Counts);
    // Cleared first, so that a frame without any counted value doesn't keep the one of the frame
    // before.
    Arb_Current = {};
    if (!*Most_Frequent)
        return;
    // The index is the value. On a tie max_element gives the first, so equal counts at 4 and 7
    // yield 4.
    Arb_Current.Value = static_cast<uint8_t>(Most_Frequent - Frame.Arb_Counts.begin());
    Arb_Current.Valid = true;
}

void File_DvDif::Timecode_Check(Frame_Report_Record& Report)
{
    DvDif_Time_Record& Time = Frame.Timecode;
    if (!Time.Valid)
        return;
    // Changed in the frame's own record, so that the edges and Expected_Update see the same flag
    // as the event.
    Time.Drop_Frame &= !Dsf;
    auto& Event = Report.Event.Timecode;
    Event.Drop_Frame = Time.Drop_Frame;
    Event.Seconds = Time.Seconds_Of_Day();
    Event.Frames = Time.Frames;
    Record_Renew(Edge_Current.Timecode, Edge_Previous.Timecode, Time);

    // Until it has counted, a timecode of zeros is no timecode.
    Timecode_Nonzero_Seen |= !Time.Is_Zero();
    if (!Timecode_Nonzero_Seen)
        return;
    const bool Was_Pair_Unsure = std::exchange(Timecode_Pair_Unsure, false);
    // Where two pictures share a timecode, the second one is due to be equal and is no repeat.
    if (Timecode_Previous.Valid && Time.Frame_Equals(Timecode_Previous) && !Timecode_Second_Due)
    {
        Event.Repeated = true;
        // In the first second of the day, as with 00:00:00:05 twice, a repeat is marked but not
        // counted as an error.
        if (Time.Seconds_Of_Day())
        {
            Report.Error = true;
            Timecode_Repeats++;
        }
    }
    else if (Timecode_Expected.Valid && !Time.Frame_Equals(Timecode_Expected))
    {
        // If the first picture seen said :05, a second :05 is due. When :06 comes instead, the
        // expectation advances to :06, matches, and no break is reported.
        if (Was_Pair_Unsure && Timecode_Second_Due)
        {
            // The picture before may have been the second one of its timecode.
            Timecode_Advance(Timecode_Expected);
            Timecode_Second_Due = false;
            if (Time.Frame_Equals(Timecode_Expected))
                return;
        }
        Event.Not_Consecutive = true;
        Report.Error = true;
        Report.Range_Ends = true;
        Timecode_Breaks++;
        // Counting restarts from the timecode found. Expected_Update then takes this picture as
        // the first of its pair, which is only a guess, hence the unsure flag.
        Timecode_Expected = Time;
        Timecode_Second_Due = false;
        Timecode_Pair_Unsure = true;
    }
}

void File_DvDif::Rec_Date_Check(Frame_Report_Record& Report)
{
    const DvDif_Date_Record& Date = Frame.Rec_Date;
    if (!Date.Valid)
        return;
    Report.Event.RecDateTime.Year = Date.Year;
    Report.Event.RecFramesDate.Month = Date.Month;
    Report.Event.RecFramesDate.Day = Date.Day;
    Record_Renew(Edge_Current.Rec_Date, Edge_Previous.Rec_Date, Date);
}

void File_DvDif::Rec_Time_Check(Frame_Report_Record& Report)
{
    const DvDif_Time_Record& Time = Frame.Rec_Time;
    if (!Time.Valid)
        return;
    Record_Renew(Edge_Current.Rec_Time, Edge_Previous.Rec_Time, Time);
    if (Time.Frames < Frames_In_Second()) // else none recorded, or damaged
        Report.Event.RecFramesDate.Frames = Time.Frames;
    Report.Event.RecDateTime.Seconds = Time.Seconds_Of_Day();

    // A second lasts many frames, so both the same and the next one are fine: after 10:20:59 come
    // 10:20:59 or 10:21:00, while 10:21:01 is a break.
    if (!Rec_Time_Next.Valid || Time.Second_Equals(Rec_Time_Next) || Time.Second_Equals(Rec_Time_Previous))
        return;
    Report.Event.RecDateTime.Not_Consecutive = true;
    // A jump where a recording starts is marked in the event, but is neither an error nor the end
    // of a range.
    if (!Frame.Recording_Starts)
    {
        Report.Error = true;
        Report.Range_Ends = true;
        Rec_Time_Breaks++;
    }
}

void File_DvDif::Arb_Check(Frame_Report_Record& Report)
{
    if (!Arb_Current.Valid)
        return;
    auto& Event = Report.Event.Arb;
    Event.Value = Arb_Current.Value;
    Event.Present = true;

    const bool Is_Repeated =
        Arb_Previous.Valid && Arb_Previous.Value == Arb_Current.Value && Arb_Current.Value != DvDif_Arb_Record::Unset;
    // Alternates while a value repeats: of 4, 4, 4 the second is shared with the first, and the
    // third is a true repeat.
    Arb_Shared = Is_Repeated && Is_720() && !Arb_Shared;
    Arb_Nonzero_Seen |= Arb_Current.Value != 0;
    if (Arb_Shared || !Arb_Nonzero_Seen)
        return;
    if (Is_Repeated)
    {
        Event.Repeated = true;
        // Makes Expected_Update start again from the repeated value.
        Arb_Expected.Valid = false;
    }
    else if (Arb_Expected.Valid && Arb_Expected.Value != Arb_Current.Value)
    {
        Event.Not_Consecutive = true;
        Arb_Expected = Arb_Current;
    }
    Report.Arb_Event |= Event.Repeated || Event.Not_Consecutive;
}

// With 30 frames in a second, drop-frame 00:00:59;29 is followed by 00:01:00;02, but 00:09:59;29
// by 00:10:00;00.
void File_DvDif::Timecode_Advance(DvDif_Time_Record& Time) const
{
    if (++Time.Frames < Frames_In_Second())
        return;
    Time.Frames = 0;
    Time.Second_Advance();
    // Drop-frame timecode leaves out two numbers a minute, but for every tenth (SMPTE 12M).
    if (Time.Drop_Frame && !Time.Seconds && Time.Minutes % 10)
        Time.Frames = 2;
}

/// What the next frame should say.
void File_DvDif::Expected_Update()
{
    if (!Timecode_Expected.Valid)
    {
        Timecode_Expected = Frame.Timecode;
        Timecode_Pair_Unsure = true;
    }
    // The expectation runs on by itself, even over frames without a timecode: after :05 and a
    // frame with none, :07 is expected.
    if (Timecode_Expected.Valid)
    {
        if (Frame.Timecode.Valid)
            Timecode_Expected.Drop_Frame = Frame.Timecode.Drop_Frame; // each recording may count in its own way
        Timecode_Second_Due = Is_720() && !Timecode_Second_Due;
        if (!Timecode_Second_Due)
            Timecode_Advance(Timecode_Expected);
    }
    Timecode_Previous = Frame.Timecode;

    // A frame without a valid time clears both, so the next frame has nothing to be compared with.
    Rec_Time_Previous = Rec_Time_Next = Frame.Rec_Time;
    if (Rec_Time_Next.Valid)
        Rec_Time_Next.Second_Advance();

    // The arbitrary bits count the frames from 0 to 11.
    if (Arb_Current.Value != DvDif_Arb_Record::Unset && !Arb_Shared)
    {
        if (!Arb_Expected.Valid)
            Arb_Expected = Arb_Current;
        Arb_Expected.Value = Arb_Expected.Value == 11 ? 0 : Arb_Expected.Value + 1;
    }
    Arb_Previous = Arb_Current;
}

void File_DvDif::Range_First_Add()
{
    if (!Ranges.empty() || !(Frame.Timecode.Valid || Frame.Rec_Date.Valid || Frame.Rec_Time.Valid))
        return;
    Ranges.emplace_back().Start = Edge_Current;
}

void File_DvDif::Range_Split()
{
    // The frame that breaks belongs to the new range, so the old one ends with the edge before it.
    // End.Frame is exclusive: with Frame_Count 100 the old range covers frames up to 99. Ranges
    // must not be empty here.
    Ranges.back().End = Edge_Previous;
    Ranges.back().End.Frame = Frame_Count;
    Ranges.emplace_back().Start = Edge_Current;
    Ranges.back().Start.Frame = Frame_Count;
}

void File_DvDif::Ranges_Close()
{
    const uint64_t First = Ranges.size() > 1 ? Ranges[Ranges.size() - 2].End.Frame : 0;
    DvDif_Range& Last = Ranges.back();
    Last.End = Frame_Count - First == 1 ? Last.Start : Edge_Current;
    // Set last, as the assignment above also copies the Frame of the other edge.
    Last.End.Frame = Frame_Count;
}
