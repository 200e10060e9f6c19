#pragma once

#include "KeruloLib/Dv/DvDif_Drop_Judge.h"

#include <deque>
#include <functional>

/// Holds frames until the stream has told what judging them takes: its system, by a VAUX source pack, and which audio
/// channels have sound. At the beginning of a tape both may be lost. Where frames were dropped it adds their rows.
class DvDif_Frame_Queue
{
public:
    using Frame_Receiver = std::function<void(const DvDif_Frame_Record& Frame, bool Is_Last)>;
    explicit DvDif_Frame_Queue(Frame_Receiver Frame_Receive)
        : Receive(std::move(Frame_Receive))
    {}

    void Add(const DvDif_Frame_Record& Frame);
    void Finish(); ///< the frame added last was the last one

    /// More than a tape holds, so that no verdict depends on where this ends.
    static constexpr size_t Frames_Maximum = 500'000;

    DvDif_Drop_Judge Drops;

private:
    void Doubts_Settle(const DvDif_System& System);
    void System_Tell(const DvDif_System& System);
    void Frame_Settle(DvDif_Frame_Record& Frame);
    void Release(size_t Kept);
    void Dropped_Send(uint64_t Count, const DvDif_Frame_Record& Near, bool Are_Last);

    Frame_Receiver Receive;
    std::deque<DvDif_Frame_Record> Frames;
    bool Is_Begun = false; ///< the first frame was sent
    bool Is_System_Told = false;
    bool Is_Given_Up = false; ///< held too many: nothing waits any more
    uint8_t Audio_Valid = 0;  ///< a bit for each channel that had sound in some frame
    uint8_t Audio_Lost = 0;   ///< and that had nothing but error codes in some frame
};
