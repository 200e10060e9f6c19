#include "KeruloLib/Dv/DvDif_Frame_Queue.h"

#include <algorithm>
#include <numeric>
#include <utility>

void DvDif_Frame_Queue::Add(const DvDif_Frame_Record& Frame)
{
    if (Frame.System->Is_50)
        Doubts_Settle(*Frame.System);
    Frames.push_back(Frame);
    if (Frame.Is_System_Told && !std::exchange(Is_System_Told, true))
        System_Tell(*Frame.System);
    else if (Is_System_Told)
        Frame_Settle(Frames.back());

    Is_Given_Up |= Frames.size() > Frames_Maximum;
    if (Is_Given_Up || (Is_System_Told && !Frame.May_Be_50 && !(Audio_Lost & ~Audio_Valid)))
        Release(1);
}

void DvDif_Frame_Queue::Finish()
{
    Release(0);
}

void DvDif_Frame_Queue::Release(size_t Kept)
{
    for (size_t Frame = 0; !Is_System_Told && Frame < Frames.size(); Frame++)
        Frame_Settle(Frames[Frame]);
    for (; Frames.size() > Kept; Frames.pop_front())
    {
        DvDif_Frame_Record& Frame = Frames.front();
        Frame.Audio_Valid = Audio_Valid;
        if (!Frame.Is_System_Told)
            Frame.Sta_Counts = {}; // the stream doesn't follow the standard, so they may be anything
        const auto Missing_Before = [&](const DvDif_Frame_Record& Next) {
            return Drops.Missing_Before(*Next.System, Next.Begin, Next.Timecode);
        };
        if (!std::exchange(Is_Begun, true))
            Dropped_Send(Missing_Before(Frame), Frame, false);
        const bool Is_Last = Frames.size() == 1;
        const uint64_t Missing = Is_Last ? Drops.Missing_Before(*Frame.System, Drops.End) : Missing_Before(Frames[1]);
        Frame.Has_Other_Duration |= Missing && Frame.Has_Rounded_Duration;
        Receive(Frame, Is_Last && !Missing);
        Dropped_Send(Missing, Frame, Is_Last);
    }
}

void DvDif_Frame_Queue::Dropped_Send(uint64_t Count, const DvDif_Frame_Record& Near, bool Are_Last)
{
    DvDif_Frame_Record Dropped;
    Dropped.System = Near.System;
    Dropped.Is_System_Told = Near.Is_System_Told;
    Dropped.Audio_Valid = Near.Audio_Valid;
    for (; Count; Count--)
        Receive(Dropped, Are_Last && Count == 1);
}

/// The last frames, whose headers were doubted, are of this system.
void DvDif_Frame_Queue::Doubts_Settle(const DvDif_System& System)
{
    for (auto Frame = Frames.rbegin(); Frame != Frames.rend() && std::exchange(Frame->May_Be_50, false); ++Frame)
    {
        Frame->System = &System;
        if (Is_System_Told)
            Frame_Settle(*Frame);
    }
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
    {
        if (Frame.System->Is_50 == System.Is_50) // else another recording began between them
            Frame.System = &System;
        Frame.Is_System_Told = true;
        Frame_Settle(Frame);
    }
}

/// A frame whose system is known: learns from it which audio channels have sound.
void DvDif_Frame_Queue::Frame_Settle(DvDif_Frame_Record& Frame)
{
    const DvDif_System& System = *Frame.System;
    Frame.Timecode.Drop_Frame &= !System.Is_50;
    for (size_t Channel = 0; Channel < 2 && !System.Is_Hd; Channel++)
        Frame.Audio[Channel].Join(std::exchange(Frame.Audio[Channel + 2], {})); // FSP has no meaning
    for (size_t Channel = 0; Channel < Frame.Audio_Channels_Max; Channel++)
    {
        const DvDif_Audio_Record& Audio = Frame.Audio[Channel / 2];
        const uint16_t Sequences = Frame.Audio_Sequences(Channel);
        const auto Errors = Frame.Audio_Errors(Channel);
        const auto Bit = static_cast<uint8_t>(1u << Channel);
        if (std::accumulate(Errors.begin(), Errors.end(), uint64_t{0}) >= System.Audio_Blocks())
            Audio_Lost |= Bit;
        if (Audio.Told & Sequences && Audio.Heard & ~Audio.Silent & Sequences)
            Audio_Valid |= Bit;
    }
}
