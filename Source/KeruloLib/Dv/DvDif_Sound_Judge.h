#pragma once

#include "KeruloLib/Dv/DvDif_Records.h"

#include <vector>

/// Tells which error codes stand for sound that was lost. There are some too where nothing was recorded in a channel:
/// then its source packs say so. Where those of all channels do, that may be damage: it is, when the recording has
/// sound.
class DvDif_Sound_Judge
{
public:
    /// Of each frame in turn, whose system is known. It must stay in its place while something in it is unsure: those
    /// behind it may tell.
    void Frame_Add(DvDif_Frame_Record& Frame);
    /// Nothing more will tell of the frames so far.
    void All_Settle();

private:
    /// Of an audio channel.
    struct Channel_State
    {
        bool Is_Announced = false;                ///< some source pack told of it
        DvDif_Sound Told = DvDif_Sound::Untold;   ///< in this recording
        bool Is_Sounding = false;                 ///< the last one that told had sound, and no mark ended it
        std::vector<DvDif_Frame_Record*> Waiting; ///< for an answer: frames with error codes
        size_t Answered = 0;                      ///< of them, until the last source pack of this recording
    };

    bool Is_Recording_New(const DvDif_Frame_Record& Frame);
    void Recording_End(bool Is_Marked);
    void Settle(size_t Channel, bool Is_Lost, size_t Count);

    std::array<Channel_State, DvDif_Frame_Record::Audio_Channels_Max> Channels;

    /// What the last frame tells of its recording.
    struct
    {
        const DvDif_System* System = nullptr;
        DvDif_Time_Record Timecode = {};
        DvDif_Time_Record Rec_Time = {};
        uint8_t Sound_Form = 0;
        bool Is_Ended = false;
    } Recording;
};
