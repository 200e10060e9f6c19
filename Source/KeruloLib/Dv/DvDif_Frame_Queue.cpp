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

    Is_Given_Up |= Frames.size() > Frames_Maximum;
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
    for (; Settled > Kept && !Frames.front().Audio_Unsure; Frames.pop_front(), Settled--, Released++)
    {
        DvDif_Frame_Record& Frame = Frames.front();
        const auto Missing_Before = [&](const DvDif_Frame_Record& Next) {
            return Drops.Missing_Before(*Next.System, Next.Begin, Next.Timecode);
        };
        if (!Released)
            Dropped_Send(Missing_Before(Frame), *Frame.System, false);
        const bool Is_Last = Frames.size() == 1;
        const uint64_t Missing = Is_Last ? Drops.Missing_Before(*Frame.System, Drops.End) : Missing_Before(Frames[1]);
        Frame.Has_Other_Duration |= Missing && Frame.Has_Rounded_Duration;
        Receive(Frame, Is_Last && !Missing);
        Dropped_Send(Missing, *Frame.System, Is_Last);
    }
}

/// Nothing more will tell. A channel that no source pack announces isn't there, unless all of them are lost.
void DvDif_Frame_Queue::All_Settle()
{
    Frames_Settle();
    const bool Is_Any_Announced = std::ranges::any_of(Sounds, &Sound_State::Is_Announced);
    for (size_t Channel = 0; Channel < Sounds.size(); Channel++)
    {
        const Sound_State& State = Sounds[Channel];
        const bool Is_There = State.Is_Announced || !Is_Any_Announced;
        Sound_Settle(Channel, State.Told == DvDif_Sound::Untold && Is_There, Released + Settled);
    }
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
    Sounds_Check(Frame);
}

/// Error codes stand for lost sound, unless nothing was recorded in the channel. Then the source packs say so. Where
/// all of them do, that may be damage too: it is, when the recording has sound.
void DvDif_Frame_Queue::Sounds_Check(DvDif_Frame_Record& Frame)
{
    if (Is_Recording_New(Frame))
        Recording_End(Released + Settled - 1);
    bool Has_Promise = false;
    for (size_t Channel = 0; Channel < Sounds.size(); Channel++)
        Has_Promise |= Frame.Sound_Told(Channel) == DvDif_Sound::Promised;
    for (size_t Channel = 0; Channel < Sounds.size(); Channel++)
    {
        Sound_State& State = Sounds[Channel];
        if (std::ranges::any_of(Frame.Audio_Errors(Channel), [](uint32_t Count) { return Count; }))
            Frame.Audio_Unsure |= static_cast<uint8_t>(1u << Channel);
        const DvDif_Sound Told = Frame.Sound_Told(Channel);
        if (Told != DvDif_Sound::Untold && (Has_Promise || State.Told == DvDif_Sound::Untold))
            State.Told = Told;
        if (State.Told == DvDif_Sound::Promised || (Has_Promise && Told == DvDif_Sound::None))
            Sound_Settle(Channel, State.Told == DvDif_Sound::Promised, Released + Settled);
        State.Is_Announced |= Told != DvDif_Sound::Untold;
    }
}

/// What its source packs say holds. The last frames may lack them because they belong to the next one.
void DvDif_Frame_Queue::Recording_End(uint64_t End)
{
    for (size_t Channel = 0; Channel < Sounds.size(); Channel++)
    {
        if (std::exchange(Sounds[Channel].Told, DvDif_Sound::Untold) != DvDif_Sound::None)
            continue;
        uint64_t Told_End = End;
        while (Told_End > Released && Frames[Told_End - 1 - Released].Sound_Told(Channel) == DvDif_Sound::Untold)
            Told_End--;
        Sound_Settle(Channel, false, Told_End);
    }
}

/// Whether another recording begins with the frame. Where nothing was recorded there is no timecode.
bool DvDif_Frame_Queue::Is_Recording_New(const DvDif_Frame_Record& Frame)
{
    const auto Last =
        std::exchange(Recording, {.System = Frame.System,
                                     .Timecode = Frame.Timecode,
                                     .Rec_Time = Frame.Rec_Time.Valid ? Frame.Rec_Time : Recording.Rec_Time,
                                     .Sound_Form = Frame.Sound_Form.value_or(Recording.Sound_Form),
                                     .Is_Ended = Frame.Recording_Ends});
    const auto Jumps = [](const DvDif_Time_Record& From, const DvDif_Time_Record& To) {
        return From.Valid && To.Valid && To.Seconds_Of_Day() - From.Seconds_Of_Day() > 1;
    };
    const bool Is_Clock_Other = Frame.Timecode.Valid != Last.Timecode.Valid || Jumps(Last.Timecode, Frame.Timecode) ||
                                Jumps(Last.Rec_Time, Frame.Rec_Time);
    return Last.Is_Ended || Frame.Recording_Starts || Is_Clock_Other || Last.System != Recording.System ||
           Last.Sound_Form != Recording.Sound_Form;
}

/// The frames before the given one whose error codes wait for an answer.
void DvDif_Frame_Queue::Sound_Settle(size_t Channel, bool Is_Lost, uint64_t End)
{
    const auto Bit = static_cast<uint8_t>(1u << Channel);
    const uint64_t First = std::exchange(Sounds[Channel].Unsure_First, End);
    for (uint64_t Number = std::max(First, Released); Number < End; Number++)
    {
        DvDif_Frame_Record& Frame = Frames[Number - Released];
        if (Is_Lost)
            Frame.Audio_Lost |= Frame.Audio_Unsure & Bit;
        Frame.Audio_Unsure &= static_cast<uint8_t>(~Bit);
    }
}
