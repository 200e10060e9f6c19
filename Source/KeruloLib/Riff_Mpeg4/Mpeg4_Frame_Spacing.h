#pragma once

#include "KeruloLib/Dv/File_DvDif.h"
#include "KeruloLib/Riff_Mpeg4/Mpeg4_Sample_Map.h"

/// How evenly the samples of a video follow one another.
///
/// Times are rounded to the time scale of the track, and to that of the file it was copied from: NTSC has frames of 20
/// and 21 units at a scale of 600. A sample is even when it begins where evenly spaced frames would, but for a
/// millisecond or, where that is coarser, one unit; but never for more than half a frame.
struct Mpeg4_Frame_Spacing
{
    Mpeg4_Frame_Spacing(const Mpeg4_Sample_Table::Value_Runs& Durations, uint32_t TimeScale, bool Is_Dv);

    /// Whether nothing but the last frame stays longer, or not as long.
    bool Is_Constant() const { return Uneven.empty() || Uneven.front().First_Frame + 1 == Sample_Count; }

    double Frame = 0;               ///< duration of a frame, in the time scale
    std::vector<Stts_Range> Uneven; ///< samples behind which the next one begins elsewhere

private:
    void Frame_Try(
        const Mpeg4_Sample_Table::Value_Runs& Durations, double Candidate, double Tolerance, bool Is_Shifted = false);

    bool Is_Unit_A_Frame = false; ///< of the time scale, for most samples
    uint64_t Sample_Count = 0;
    uint64_t Uneven_Count = UINT64_MAX;
    double Deviation = 0; ///< of the even samples
};
