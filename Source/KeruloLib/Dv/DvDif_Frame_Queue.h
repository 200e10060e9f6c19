#pragma once

#include "KeruloLib/Dv/DvDif_Drop_Judge.h"

#include <deque>
#include <functional>

/// Holds frames until the stream has told what judging them takes: its system, by a VAUX source pack, and which error
/// codes stand for sound that was lost. Where a tape is worn both may be missing. Where frames were dropped it adds
/// their rows.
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
    /// Of an audio channel.
    struct Sound_State
    {
        bool Is_Announced = false;              ///< some source pack told of it
        DvDif_Sound Told = DvDif_Sound::Untold; ///< in this recording
        uint64_t Unsure_First = 0;              ///< number of the first frame whose error codes may wait for an answer
    };

    void Doubts_Settle(const DvDif_System& System);
    void System_Tell(const DvDif_System& System);
    void Frames_Settle();
    void Frame_Settle(DvDif_Frame_Record& Frame);
    void Sounds_Check(DvDif_Frame_Record& Frame);
    bool Is_Recording_New(const DvDif_Frame_Record& Frame);
    void Recording_End(uint64_t End);
    void Sound_Settle(size_t Channel, bool Is_Lost, uint64_t End);
    void All_Settle();
    void Release(size_t Kept);
    void Dropped_Send(uint64_t Count, const DvDif_System& System, bool Are_Last);

    Frame_Receiver Receive;
    std::deque<DvDif_Frame_Record> Frames;
    uint64_t Released = 0; ///< frames before these
    size_t Settled = 0;    ///< of these, whose system is known
    bool Is_System_Told = false;
    bool Is_Given_Up = false; ///< held too many: nothing waits any more
    std::array<Sound_State, DvDif_Frame_Record::Audio_Channels_Max> Sounds;

    /// What the frame settled last tells of its recording.
    struct
    {
        const DvDif_System* System = nullptr;
        DvDif_Time_Record Timecode = {};
        DvDif_Time_Record Rec_Time = {};
        uint8_t Sound_Form = 0;
        bool Is_Ended = false;
    } Recording;
};
