#include "KeruloLib/Dv/DvDif_Frame_Queue.h"

#include <algorithm>
#include <utility>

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
    for (; Settled > Kept && !Frames.front().Audio_Unsure; Frames.pop_front(), Settled--)
    {
        DvDif_Frame_Record& Frame = Frames.front();
        const auto Missing_Before = [&](const DvDif_Frame_Record& Next) {
            return Drops.Missing_Before(*Next.System, Next.Begin, Next.Timecode);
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
