#pragma once

#include "KeruloLib/Dv/DvDif_Errors.h"
#include "KeruloLib/Dv/DvDif_Records.h"

#include <map>
#include <vector>

/// Frames of continuous timecode and recording time. What begins and ends it is told by the first and the last of its
/// frames that have a timecode, a date, a time.
struct DvDif_Range
{
    struct Edge
    {
        DvDif_Time_Record Timecode;
        DvDif_Date_Record Rec_Date;
        DvDif_Time_Record Rec_Time;
    };

    uint64_t First_Frame = 0;
    uint64_t End_Frame = 0; ///< the first one behind it
    const DvDif_System* System = &DvDif_Systems[0];
    Edge First = {};
    Edge Last = {};
};

/// What the frame analysis counted in a whole stream.
struct DvDif_Totals
{
    /// Whether no frame has an error, or doesn't follow the one before it.
    bool Is_Clean() const { return !Error_Frames && !Timecode_Breaks && !Timecode_Repeats && !Rec_Time_Breaks; }

    /// What most frames with data are of.
    const DvDif_System& System() const
    {
        const auto Most = std::ranges::max_element(Systems, {}, [](const auto& Row) { return Row.second; });
        return Most == Systems.end() ? DvDif_Systems[0] : *Most->first;
    }

    uint64_t Frames = 0;
    double Frame_Rate = 0;                           ///< by the times of the frames, also where some were dropped
    std::map<const DvDif_System*, uint64_t> Systems; ///< frames with data of each
    uint64_t Error_Frames = 0;
    uint64_t Error_Frames_Without_Arb = 0; ///< the first error isn't one of the arbitrary bits
    std::array<uint64_t, DvDif_Error_Count> Frames_With = {};
    std::array<uint64_t, 16> Sta = {};
    struct
    {
        uint64_t Frames = 0;
        std::array<uint64_t, 16> Errors = {}; ///< by DIF sequence
    } Audio[DvDif_Frame_Record::Audio_Channels_Max];
    uint64_t Timecode_Breaks = 0; ///< frames that don't follow the one before them, and that repeat it
    uint64_t Timecode_Repeats = 0;
    uint64_t Rec_Time_Breaks = 0;
    std::vector<DvDif_Range> Ranges;
};
