#pragma once

#include "KeruloLib/Dv/DvDif_Drop_Judge.h"
#include "KeruloLib/Dv/DvDif_Sound_Judge.h"

#include <deque>
#include <functional>

/// Holds frames until the stream has told what judging them takes: its system, by a VAUX source pack, and which error
/// codes stand for sound that was lost. Where a tape is worn both may be missing. The first seconds that have a
/// timecode tell how the frames are counted. Where frames were dropped it adds their rows.
class DvDif_Frame_Queue
{
public:
    using Frame_Receiver = std::function<void(const DvDif_Frame_Record& Frame, bool Is_Last)>;
    explicit DvDif_Frame_Queue(Frame_Receiver Frame_Receive)
        : Receive(std::move(Frame_Receive))
    {}

    void Add(const DvDif_Frame_Record& Frame);
    void Finish(); ///< the frame added last was the last one

    DvDif_Drop_Judge Drops;

private:
    void Doubts_Settle(const DvDif_System& System);
    void System_Tell(const DvDif_System& System);
    void Frames_Settle();
    void Frame_Settle(DvDif_Frame_Record& Frame);
    void All_Settle();
    bool Counting_Awaits(bool Are_More_Coming);
    void Steps_Tell();
    void Counting_Tell(size_t Pairs_Least);
    void Release(size_t Kept);
    void Dropped_Send(uint64_t Count, const DvDif_System& System, bool Are_Last);

    Frame_Receiver Receive;
    std::deque<DvDif_Frame_Record> Frames; ///< a deque: Sounds points at some of them
    size_t Settled = 0;                    ///< of these, whose system is known
    bool Is_Begun = false;                 ///< some frame was released
    bool Is_Counted = false;               ///< Counting is known
    DvDif_Counting Counting = DvDif_Counting::Tape;
    bool Is_System_Told = false;
    bool Is_Given_Up = false; ///< held too many: nothing waits any more
    DvDif_Sound_Judge Sounds;
};
