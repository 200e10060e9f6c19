/*
 * Compares each frame of a DV stream with what the frames before it led to expect, and makes a
 * verdict of it: an event, comments and a level. Frames have to come in order and once each, since
 * the expectations, the ranges and the totals carry over from one to the next. The checks leave
 * marks that decide whether a range begins and which level the frame gets. What the next frame
 * should say is set only behind the checks, and Totals.Frames grows last: until then it is the
 * number of the current frame, from 0.
 */
#include "KeruloLib/Dv/DvDif_Judge.h"

#include "KeruloLib/Dv/DvDif_Text.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

namespace
{
template<class Counts>
uint64_t Sum_Of(const Counts& All)
{
    return std::accumulate(All.begin(), All.end(), uint64_t{0});
}
}

DvDif_Verdict DvDif_Judge::Frame_Judge(const DvDif_Frame_Record& Frame, bool Is_Last)
{
    DvDif_Verdict Verdict;
    Event_DvDif_Frame& Event = Verdict.Event;
    Frame_Marks Marks;
    Timecode_Check(Frame, Event, Marks);
    Rec_Date_Tell(Frame, Event);
    Rec_Time_Check(Frame, Event, Marks);
    Arb_Check(Frame, Event, Marks);
    Event.RecDateTime.Start = Frame.Recording_Starts;
    Event.RecDateTime.End = Frame.Recording_Ends;
    // Stands behind the checks of timecode and recording time, since they tell whether a range
    // begins here.
    Range_Continue(Frame, Marks.Is_Range_Begun, Is_Last);
    Errors_Check(Frame, Verdict, Marks);

    // Totals.Frames is still 0 for the first frame, which is listed at the lowest level even
    // without an error.
    if (!Totals.Frames || Is_Last || Marks.Is_Error)
        Event.Level = Frame_Level::Error;
    else if (Frame.Recording_Starts || Frame.Recording_Ends)
        Event.Level = Frame_Level::Info;
    else if (Marks.Is_Arb_Event)
        Event.Level = Frame_Level::Arb;

    Timecode_Expect(Frame);
    Arb_Expect();
    if (Frame.Has_Data)
        Totals.Systems[Frame.System]++;
    Totals.Frames++;
    return Verdict;
}

// ---- Errors

void DvDif_Judge::Errors_Check(const DvDif_Frame_Record& Frame, DvDif_Verdict& Verdict, Frame_Marks& Marks)
{
    using Error_Check = Text_String (DvDif_Judge::*)(const DvDif_Frame_Record& Frame);
    // One index picks the check, the comment, the count and the entry of DvDif_Errors. The
    // assertion compares only the numbers of entries, so a new error has to be put at the same
    // place in both tables.
    static constexpr Error_Check Checks[] = {
        &DvDif_Judge::Video_Concealment_Check,
        &DvDif_Judge::Audio_Errors_Check,
        &DvDif_Judge::Timecode_Incoherency_Check,
        &DvDif_Judge::Blocks_Lost_Check,
        &DvDif_Judge::Arb_Inconsistency_Check,
        &DvDif_Judge::Stts_Fluctuation_Check,
    };
    static_assert(std::size(Checks) == DvDif_Error_Count, "each error has its check, in the order of the table");

    bool Is_Counted = false;
    for (size_t Error = 0; Error < DvDif_Error_Count; Error++)
    {
        const Error_Check Check = Checks[Error];
        Verdict.Comments[Error] = (this->*Check)(Frame);
        if (Verdict.Comments[Error].empty())
            continue;
        const bool Is_Of_Arb = DvDif_Errors[Error].Level == Frame_Level::Arb;
        // A frame with three errors is one error frame, but it counts in Frames_With for each of
        // the three.
        if (!std::exchange(Is_Counted, true))
        {
            Totals.Error_Frames++;
            Totals.Error_Frames_Without_Arb += !Is_Of_Arb;
        }
        Totals.Frames_With[Error]++;
        (Is_Of_Arb ? Marks.Is_Arb_Event : Marks.Is_Error) = true;
    }
}

Text_String DvDif_Judge::Video_Concealment_Check(const DvDif_Frame_Record& Frame)
{
    const uint64_t Sum = Sum_Of(Frame.Sta_Counts);
    if (!Sum)
        return {};
    for (size_t Sta = 0; Sta < Totals.Sta.size(); Sta++)
        Totals.Sta[Sta] += Frame.Sta_Counts[Sta];

    Text_String Percent = Percent_Make(Sum, Frame.System->Video_Blocks());
    if (Percent.size() < 5)
        Percent.insert(0, 5 - Percent.size(), u' ');
    return Percent + u"% (" + Sta_List_Make(Frame.Sta_Counts) + u")";
}

Text_String DvDif_Judge::Audio_Errors_Check(const DvDif_Frame_Record& Frame)
{
    const uint64_t All_Blocks = Frame.System->Audio_Blocks();
    Text_String Comment;
    for (size_t Channel = 0; Channel < Frame.Audio_Channels_Max; Channel++)
    {
        // Bit 0 stands for the channel that is shown as CH1. Error codes of a channel whose bit
        // isn't set are neither told nor counted.
        if (!(Frame.Audio_Lost >> Channel & 1))
            continue;
        const DvDif_Sequence_Counts Counts = Frame.Audio_Errors(Channel);
        const uint64_t Sum = Sum_Of(Counts);
        if (!Sum)
            continue;
        auto& Total = Totals.Audio[Channel];
        for (size_t Sequence = 0; Sequence < Counts.size(); Sequence++)
            Total.Errors[Sequence] += Counts[Sequence];
        Total.Frames++;

        if (!Comment.empty())
            Comment += u", ";
        Comment += u"CH" + Text_String::Number_Make(Channel + 1) + u": ";
        if (Sum < All_Blocks)
            Comment += Percent_Make(Sum, All_Blocks) + u"% (" + Sequence_List_Make(Counts, 2) + u")";
        else
            Comment += u"no valid DIF";
    }
    return Comment;
}

Text_String DvDif_Judge::Timecode_Incoherency_Check(const DvDif_Frame_Record& Frame)
{
    return Frame.Timecode.Incoherent ? u"Timecode incoherency, first detected value is used" : u"";
}

/// Lost blocks were left as NULL blocks, or they are missing; others may have come again in their place.
Text_String DvDif_Judge::Blocks_Lost_Check(const DvDif_Frame_Record& Frame)
{
    const uint64_t Usual = Frame.System->Frame_Blocks();
    uint64_t Lost = Frame.Null_Blocks;
    // A frame without any blocks has lost all the usual ones; one that has blocks but no data
    // counts just its NULL blocks. With 1500 usual blocks, 1490 found, 5 of them repeated and 2
    // NULL, that is 2 + 1500 - 1485 = 17. The minimum keeps the unsigned difference from wrapping
    // when there are too many blocks.
    if (Frame.Has_Data || !Frame.Blocks)
        Lost += Usual - std::min(Usual, Frame.Blocks - Frame.Repeated_Blocks);
    if (!Lost && (Frame.Has_Gap || Frame.Blocks > Usual))
        Lost = 1; // something was added, and what is behind it isn't where it should be
    return Lost ? Text_String::Number_Make(Lost) + u" NULL DIFs" : u"";
}

/// Every video block of a frame carries the same value; those without information don't count.
Text_String DvDif_Judge::Arb_Inconsistency_Check(const DvDif_Frame_Record& Frame)
{
    const auto Values = Frame.Arb_Counts.begin();
    // It takes two different values: 130 blocks of 5 and 5 blocks of 7 are inconsistent, 130 of 5
    // and 5 of Arb_None are not.
    if (std::count_if(Values, Values + Arb_None, [](uint64_t Count) { return Count; }) < 2)
        return {};
    return Counts_Join(Frame.Arb_Counts, 0, [](Text_String& Text, size_t Value) {
        Text.append(u" Arb bit=\"").append(Text_String::Number_Make(Value, 16)).append(u"\"");
    });
}

Text_String DvDif_Judge::Stts_Fluctuation_Check(const DvDif_Frame_Record& Frame)
{
    // The queue sets this flag too, where frames are missing behind this one and its duration was
    // rounded.
    return Frame.Has_Other_Duration ? u"stts flucuation" : u"";
}

// ---- Sequence of the frames

void DvDif_Judge::Timecode_Check(const DvDif_Frame_Record& Frame, Event_DvDif_Frame& Event, Frame_Marks& Marks)
{
    const DvDif_Time_Record& Time = Frame.Timecode;
    // A frame without a timecode is no break. Timecode_Expect still advances the expectation over
    // it, so the next valid timecode is checked against the frames that passed.
    if (!Time.Valid)
        return;
    Event.Timecode.Drop_Frame = Time.Drop_Frame;
    Event.Timecode.Seconds = Time.Seconds_Of_Day();
    Event.Timecode.Frames = Time.Frames;

    // Only where the second one is due do the two pictures of a timecode differ.
    const bool Is_Second_Unsure = Timecode_Second_Due && std::exchange(Timecode_Pair_Unsure, false);
    // Until it has counted, a timecode of zeros is no timecode.
    Timecode_Nonzero_Seen |= !Time.Is_Zero();
    if (!Timecode_Nonzero_Seen)
        return;
    // A repeat doesn't stop the expectation: at one picture for each timecode, 7 is due behind 5,
    // 5. Within the first second of the day a repeat is flagged in the event, but is no error.
    if (Timecode_Previous.Valid && Time.Frame_Equals(Timecode_Previous) && !Timecode_Second_Due)
    {
        Event.Timecode.Repeated = true;
        if (Time.Seconds_Of_Day())
        {
            Marks.Is_Error = true;
            Totals.Timecode_Repeats++;
        }
        if (Frame.System->Pictures == 2)
        {
            // This is taken for the second picture of its timecode, but it may be the first one.
            Timecode_Expected = Time;
            Timecode_Second_Due = Timecode_Pair_Unsure = true;
        }
    }
    else if (Timecode_Expected.Valid && !Time.Frame_Equals(Timecode_Expected))
    {
        // At two pictures for each timecode a stream may begin with a second one: 5, 6, 6, 7.
        // Behind the 5 another 5 is due, so at the first 6 the expectation moves on to 6 and no
        // break is told.
        if (Is_Second_Unsure)
        {
            // The picture before may have been the second one of its timecode.
            Timecode_Expected.Advance(*Frame.System);
            Timecode_Second_Due = false;
            if (Time.Frame_Equals(Timecode_Expected))
                return;
        }
        Event.Timecode.Not_Consecutive = true;
        Marks.Is_Error = true;
        Marks.Is_Range_Begun = true;
        Totals.Timecode_Breaks++;
        // Makes Timecode_Expect start anew from this frame, so that one jump is told once.
        Timecode_Expected = {};
    }
}

/// What the next frame should say.
void DvDif_Judge::Timecode_Expect(const DvDif_Frame_Record& Frame)
{
    if (!Timecode_Expected.Valid)
    {
        Timecode_Expected = Frame.Timecode;
        Timecode_Second_Due = false;
        Timecode_Pair_Unsure = Frame.System->Pictures == 2;
    }
    if (Timecode_Expected.Valid)
    {
        if (Frame.Timecode.Valid)
            Timecode_Expected.Drop_Frame = Frame.Timecode.Drop_Frame; // each recording may count in its own way
        // At one picture for each timecode this stays false, and the expectation advances with
        // each frame; at two it advances with every other one.
        Timecode_Second_Due = Frame.System->Pictures == 2 && !Timecode_Second_Due;
        if (!Timecode_Second_Due)
            Timecode_Expected.Advance(*Frame.System);
    }
    // An invalid timecode is kept as well, so a repeat is told only of frames that directly follow
    // one another.
    Timecode_Previous = Frame.Timecode;
}

void DvDif_Judge::Rec_Date_Tell(const DvDif_Frame_Record& Frame, Event_DvDif_Frame& Event)
{
    if (!Frame.Rec_Date.Valid)
        return;
    Event.RecDateTime.Year = Frame.Rec_Date.Year;
    Event.RecFramesDate.Month = Frame.Rec_Date.Month;
    Event.RecFramesDate.Day = Frame.Rec_Date.Day;
}

/// The clock of the camera goes on between two frames as long as those between them last; it tells whole seconds.
void DvDif_Judge::Rec_Time_Check(const DvDif_Frame_Record& Frame, Event_DvDif_Frame& Event, Frame_Marks& Marks)
{
    static constexpr uint32_t Day = 24 * 60 * 60;
    // Remembered until a frame with a valid recording time comes, as the start itself may have
    // none.
    Recording_Started |= Frame.Recording_Starts;
    const DvDif_Time_Record& Time = Frame.Rec_Time;
    if (!Time.Valid)
        return;
    if (Time.Frames < Frame.System->Timecode_Rate()) // else none recorded, or damaged
        Event.RecFramesDate.Frames = Time.Frames;
    Event.RecDateTime.Seconds = Time.Seconds_Of_Day();

    const auto Frames_Since = static_cast<double>(Totals.Frames - std::exchange(Rec_Time_Frame, Totals.Frames));
    const DvDif_Time_Record Last = std::exchange(Rec_Time_Last, Time);
    const bool Is_Started = std::exchange(Recording_Started, false);
    if (!Last.Valid)
        return;
    // Counted around midnight: from 23:59:59 to 00:00:00 it is 0 + 86400 - 86399 = 1. A clock that
    // goes back by one second gives 86399, which is a break. The remainder keeps a damaged time
    // beyond a day from wrapping the difference.
    const uint32_t Seconds = (Time.Seconds_Of_Day() + Day - Last.Seconds_Of_Day() % Day) % Day;
    const double Rate = Frame.System->Frame_Rate();
    // One frame of tolerance each way, then rounded outwards to whole seconds: at 29.97 a second,
    // 1 frame allows 0 to 1 seconds, and 60 frames allow 1 to 3.
    if (Seconds >= std::floor((Frames_Since - 1) / Rate) && Seconds <= std::ceil((Frames_Since + 1) / Rate))
        return;
    Event.RecDateTime.Not_Consecutive = true;
    // The event tells the jump in either case, but at the start of a recording it is expected and
    // no error.
    if (!Is_Started)
    {
        Marks.Is_Error = true;
        Marks.Is_Range_Begun = true;
        Totals.Rec_Time_Breaks++;
    }
}

void DvDif_Judge::Arb_Check(const DvDif_Frame_Record& Frame, Event_DvDif_Frame& Event, Frame_Marks& Marks)
{
    // Among values that are equally frequent the lowest one wins.
    const auto Most_Frequent = std::ranges::max_element(Frame.Arb_Counts);
    Arb_Current.reset();
    if (!*Most_Frequent)
        return;
    Arb_Current = static_cast<uint8_t>(Most_Frequent - Frame.Arb_Counts.begin());
    Event.Arb.Value = *Arb_Current;
    Event.Arb.Present = true;

    const bool Is_Repeated = Arb_Previous == Arb_Current && Arb_Current != Arb_None;
    // Of two pictures the second may carry the value of the first: in 4, 4, 4 the second is
    // shared, and only the third is a repeat.
    Arb_Shared = Is_Repeated && Frame.System->Pictures == 2 && !Arb_Shared;
    Arb_Nonzero_Seen |= Arb_Current != 0;
    if (Arb_Shared || !Arb_Nonzero_Seen)
        return;
    if (Is_Repeated)
    {
        Event.Arb.Repeated = true;
        // Lets Arb_Expect count on from the repeated value: behind 4, 4 a 5 is due. Otherwise it
        // would be 6, and the 5 would be told as a break.
        Arb_Expected.reset();
    }
    else if (Arb_Expected && Arb_Expected != Arb_Current)
    {
        Event.Arb.Not_Consecutive = true;
        Arb_Expected = Arb_Current;
    }
    Marks.Is_Arb_Event |= Event.Arb.Repeated || Event.Arb.Not_Consecutive;
}

/// The arbitrary bits count the frames from 0 to 11.
void DvDif_Judge::Arb_Expect()
{
    if (Arb_Current && Arb_Current != Arb_None && !Arb_Shared)
    {
        const uint8_t Last = Arb_Expected.value_or(*Arb_Current);
        Arb_Expected = static_cast<uint8_t>(Last == 11 ? 0 : Last + 1);
    }
    Arb_Previous = Arb_Current;
}

void DvDif_Judge::Range_Begin(const DvDif_Frame_Record& Frame, uint64_t Number)
{
    if (!Totals.Ranges.empty())
    {
        if (Totals.Ranges.back().First_Frame == Number)
            return;
        // End_Frame is the first frame behind a range, so this may also take back frames that the
        // last range had already been given.
        Totals.Ranges.back().End_Frame = Number;
    }
    Totals.Ranges.push_back({.First_Frame = Number, .System = Frame.System});
}

/// Where nothing was recorded for a second or more, that is a range of its own. Frames that merely lost their subcode,
/// or that were lost as a whole, belong to the recording around them, if it has begun.
void DvDif_Judge::Range_Continue(const DvDif_Frame_Record& Frame, bool Is_Begun, bool Is_Last)
{
    if (Totals.Ranges.empty())
        Range_Begin(Frame, 0);
    const bool Is_Untold = !Frame.Has_Time();
    Untold_Frames += Is_Untold;
    Blank_Frames += Frame.Is_Blank();
    Worn_Frames += Is_Untold && Frame.Has_Data && !Frame.Is_Blank();
    if (!Is_Untold || Is_Last)
    {
        // The first of the untold frames. If 100 to 129 are untold, it is 130 + 0 - 30 at frame
        // 130, which has a time, and 129 + 1 - 30 if 129 is the last frame: 100 both times.
        const uint64_t First = Totals.Frames + Is_Untold - Untold_Frames;
        const uint64_t Apart = First ? Blank_Frames : Untold_Frames; // else there is no recording to belong to
        // At 29.97 a second, 30 blank frames and 20 worn ones make a range of their own; 29 blank
        // ones don't, nor do 30 beside 40 worn ones.
        if (static_cast<double>(Apart) >= Frame.System->Frame_Rate() && Apart >= Worn_Frames)
        {
            Range_Begin(Frame, First);
            // A frame with a time ends the blank range and begins the next one; an untold last
            // frame still belongs to it.
            Is_Begun = !Is_Untold;
        }
        Untold_Frames = Blank_Frames = Worn_Frames = 0;
    }
    if (Is_Begun)
        Range_Begin(Frame, Totals.Frames);
    DvDif_Range& Range = Totals.Ranges.back();
    Range.End_Frame = Totals.Frames + 1;
    // The first valid record stays and the last one is replaced each time. Timecode, date and time
    // are kept apart, so they may come from different frames.
    const auto Tell = [](const auto& Record, auto& First, auto& Last) {
        if (!Record.Valid)
            return;
        if (!First.Valid)
            First = Record;
        Last = Record;
    };
    Tell(Frame.Timecode, Range.First.Timecode, Range.Last.Timecode);
    Tell(Frame.Rec_Date, Range.First.Rec_Date, Range.Last.Rec_Date);
    Tell(Frame.Rec_Time, Range.First.Rec_Time, Range.Last.Rec_Time);
}
