#include "KeruloLib/Dv/DvDif_Frame_Queue.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

namespace
{
/// By the frames of a container without a table. Those that last about as long as the system says tell nothing new.
DvDif_Sample_Steps Steps_Of(std::vector<double> Steps, double Frame_Seconds)
{
    if (Steps.empty())
        return {};
    const auto Least = Steps.begin() + static_cast<ptrdiff_t>(Steps.size() / 10);
    std::ranges::nth_element(Steps, Least);
    const double Near = *Least; // what is longer stands before dropped frames
    std::erase_if(Steps, [=](double Step) { return Step < Near / 1.2 || Step > Near * 1.2; });
    const double Usual = std::accumulate(Steps.begin(), Steps.end(), 0.0) / static_cast<double>(Steps.size());
    return Usual > 1.1 * Frame_Seconds ? DvDif_Sample_Steps{Usual, Usual, Usual} : DvDif_Sample_Steps{};
}
}

void DvDif_Frame_Queue::Add(const DvDif_Frame_Record& Frame)
{
    if (Frame.System->Is_50)
        Doubts_Settle(*Frame.System);
    Frames.push_back(Frame);
    if (Frame.Is_System_Told && !std::exchange(Is_System_Told, true))
        System_Tell(*Frame.System);
    if (Is_System_Told && !Frame.May_Be_50)
        Frames_Settle();

    Is_Given_Up |= Frames.size() > DvDif_System::Tape_Frames_Most;
    if (Is_Given_Up)
        All_Settle();
    Release(1);
}

void DvDif_Frame_Queue::Finish()
{
    All_Settle();
    Release(0);
}

void DvDif_Frame_Queue::Release(size_t Kept)
{
    const auto System_Of = [this](const DvDif_Frame_Record& Frame) {
        return &DvDif_System_Counted(*Frame.System, Counting);
    };
    for (; Settled > Kept && !Frames.front().Audio_Unsure; Frames.pop_front(), Settled--)
    {
        DvDif_Frame_Record& Frame = Frames.front();
        Is_Counted |= Frame.System->Is_50 && Frame.System->Pictures == 1; // in but one way
        if (!Is_Counted && Counting_Awaits(Kept))
            return;
        Frame.System = System_Of(Frame);
        const auto Missing_Before = [&](const DvDif_Frame_Record& Next) {
            return Drops.Missing_Before(*System_Of(Next), Next.Begin, Next.Timecode);
        };
        if (!std::exchange(Is_Begun, true))
            Dropped_Send(Missing_Before(Frame), *Frame.System, false);
        const bool Is_Last = Frames.size() == 1;
        const uint64_t Missing = Is_Last ? Drops.Missing_Before(*Frame.System, Drops.End) : Missing_Before(Frames[1]);
        Frame.Has_Other_Duration |= Missing && Frame.Has_Rounded_Duration;
        Receive(Frame, Is_Last && !Missing);
        Dropped_Send(Missing, *Frame.System, Is_Last);
    }
}

/// Whether the first frame needs to know how it is counted, and more of them may tell.
bool DvDif_Frame_Queue::Counting_Awaits(bool Are_More_Coming)
{
    constexpr size_t Frames_Compared = 75; // of film three seconds: a bad spot may take the end of one
    constexpr size_t Frames_Most = 600;    // that wait where few have a timecode
    if (Are_More_Coming && Frames.size() <= Frames_Compared)
        return true;
    if (!Is_Begun)
        Steps_Tell();
    if (!Frames.front().Timecode.Valid)
        return false;
    const bool May_Wait = Are_More_Coming && Frames.size() <= Frames_Most;
    Counting_Tell(May_Wait ? Frames_Compared : 1);
    return !Is_Counted && May_Wait;
}

/// How the frames follow one another, by the first ones, where no table of the container tells.
void DvDif_Frame_Queue::Steps_Tell()
{
    if (Drops.Steps.Usual > 0)
        return;
    std::vector<double> Steps;
    for (size_t Number = 1; Number < Frames.size(); Number++)
        if (Frames[Number - 1].Begin && Frames[Number].Begin)
            Steps.push_back(*Frames[Number].Begin - *Frames[Number - 1].Begin);
    Drops.Steps = Steps_Of(std::move(Steps), Frames.back().System->Frame_Seconds());
}

/// The first frames that have a timecode tell it of all, once there are enough of them: from one to the next but one it
/// goes on by one on a tape, and by two in a clip.
void DvDif_Frame_Queue::Counting_Tell(size_t Pairs_Least)
{
    const DvDif_System& System = *Frames.back().System;
    const DvDif_System& Film = DvDif_System_Counted(System, DvDif_Counting::Film);
    size_t Pairs = 0; // of frames with another one between them
    size_t Slow_Pairs = 0;
    size_t Second_Ends = 0; // two of them for each
    bool Is_Film = true;
    int Clip_Votes = 0; // of frames that would share a timecode on a tape
    for (size_t Number = 2; Number < Frames.size(); Number++)
    {
        const DvDif_Time_Record& Last = Frames[Number - 2].Timecode;
        const DvDif_Time_Record& Next = Frames[Number].Timecode;
        if (!Last.Valid || !Next.Valid)
            continue;
        Pairs++;
        // Elsewhere a step back is the beginning of another recording.
        Second_Ends += Next.Frames < Last.Frames && Next.Frames_Since(Last, Film).first == 1;
        Is_Film &= Next.Frames < 24;
        DvDif_Time_Record Due = Last;
        Due.Advance(*Frames[Number - 2].System);
        const bool Is_Slow = Next.Frame_Equals(Due) || Next.Frame_Equals(Last);
        Slow_Pairs += Is_Slow;
        if (Frames[Number - 2].System->Pictures == 2 && Frames[Number].System->Pictures == 2)
            Clip_Votes += Is_Slow ? -1 : 1;
    }
    Is_Counted = Pairs >= Pairs_Least;
    if (!Is_Counted)
        return;

    const bool Are_Dropped =
        Drops.Steps.Mean > 1.5 * System.Frame_Seconds() && Drops.Steps.Have_Room_For(System.Frame_Seconds());
    if (Slow_Pairs > Pairs / 8 || (System.Pictures == 2 && Are_Dropped))
        return;
    // The clock of the container may tell. Else a single second of a tape may have lost its last six frames.
    const bool Has_Film_Clock = std::abs(24 * Drops.Frame_Seconds(System) - 1) < 0.01;
    Is_Film &= (Has_Film_Clock || Second_Ends > 2) && !System.Is_50;
    if (Is_Film)
        Counting = DvDif_Counting::Film;
    else if (Clip_Votes > 0) // else some that share one may still follow
        Counting = DvDif_Counting::Pictures;
}

/// Nothing more will tell.
void DvDif_Frame_Queue::All_Settle()
{
    Frames_Settle();
    Sounds.All_Settle();
}

void DvDif_Frame_Queue::Dropped_Send(uint64_t Count, const DvDif_System& System, bool Are_Last)
{
    DvDif_Frame_Record Dropped;
    Dropped.System = &System;
    for (; Count; Count--)
        Receive(Dropped, Are_Last && Count == 1);
}

/// The last frames, whose headers were doubted, are of this system.
void DvDif_Frame_Queue::Doubts_Settle(const DvDif_System& System)
{
    for (auto Frame = Frames.rbegin(); Frame != Frames.rend() && std::exchange(Frame->May_Be_50, false); ++Frame)
        Frame->System = &System;
}

/// The frames that are held are of this system. Those of 1080 lines were cut in halves, as pictures of 720 lines are.
void DvDif_Frame_Queue::System_Tell(const DvDif_System& System)
{
    std::deque<DvDif_Frame_Record> Cut = std::exchange(Frames, {});
    const bool Are_Pairs_Told = std::ranges::any_of(Cut, &DvDif_Frame_Record::Is_Second_Pair);
    bool Is_Half = false;
    for (DvDif_Frame_Record& Frame : Cut)
    {
        const bool Is_Other_Half = Is_Half && Frame.Is_Cut_Blindly &&
                                   (Frame.Is_Second_Pair || !Frame.Has_Data || !Are_Pairs_Told) &&
                                   Frames.back().Blocks + Frame.Blocks <= System.Frame_Blocks();
        if (Is_Other_Half)
            Frames.back().Join(Frame);
        else
            Frames.push_back(Frame);
        Is_Half = !Is_Other_Half && Frame.Is_Cut_Blindly && !Frame.Is_Second_Pair && System.Dif_Channels == 4;
    }
    for (DvDif_Frame_Record& Frame : Frames)
        if (Frame.System->Is_50 == System.Is_50) // else another recording began between them
            Frame.System = &System;
}

void DvDif_Frame_Queue::Frames_Settle()
{
    while (Settled < Frames.size())
        Frame_Settle(Frames[Settled++]);
}

/// A frame whose system is known.
void DvDif_Frame_Queue::Frame_Settle(DvDif_Frame_Record& Frame)
{
    Frame.Timecode.Drop_Frame &= !Frame.System->Is_50;
    for (size_t Channel = 0; Channel < 2 && !Frame.System->Is_Hd; Channel++)
        Frame.Audio[Channel].Join(std::exchange(Frame.Audio[Channel + 2], {})); // FSP has no meaning
    Sounds.Frame_Add(Frame);
}
