#include "KeruloLib/Dv/DvDif_Drop_Judge.h"

#include <algorithm>
#include <cmath>
#include <utility>

uint64_t DvDif_Drop_Judge::Missing_Before(
    const DvDif_System& System, std::optional<double> Begin, const DvDif_Time_Record& Frame_Timecode)
{
    // In frames.
    constexpr double Late_Most = 0.55;     // rounding to half frames, and once more to something finer
    constexpr double Spread_Most = 0.9995; // of rounding to whole frames: NTSC loses one in a thousand at 30 a second
    constexpr double Early_Most = 1.5;     // else the times begin anew
    constexpr uint64_t Repeats_Most = 3;   // two pictures may share a timecode, and joined pieces overlap

    const double Length = Frame_Seconds(System);
    const auto Last_Timecode = std::exchange(Timecode, Frame_Timecode);
    Repeats = Frame_Timecode.Frame_Equals(Last_Timecode) ? Repeats + 1 : 0;
    const double Due = Last_Begin ? *Last_Begin + Length : First_Due;
    if (!Begin)
    {
        Last_Begin = Due;
        return 0;
    }
    const double Passed = (*Begin - Due) / Length; // since the frame before was over
    const double Gap = std::max(std::floor(Passed + Late_Most), 0.0);
    Late += Passed;
    Room += Gap;
    double Lost = std::clamp(std::ceil(std::max(Late - Late_Most, Late - Earliest - Spread_Most)), 0.0, Room);
    Late -= Lost;
    Room -= Lost;
    // No rounding makes a frame so much shorter: pieces were joined there.
    if (!Last_Begin || Passed < -Late_Most || Late < -Early_Most)
        Late = Earliest = Room = 0;
    Earliest = std::min(Earliest, Late);
    Last_Begin = Begin;

    // The timecode may go on elsewhere, but then it goes farther than the times. One that stands still tells nothing.
    const auto [Least, Most] = Frame_Timecode.Frames_Since(Last_Timecode, System);
    if (Most >= 0 && Least <= Gap && Repeats <= Repeats_Most)
        Lost = std::clamp(Lost, Least, Most);
    const auto Count = static_cast<uint64_t>(std::min(Lost, 1e9));
    if (Count > std::min(Longest, DvDif_System::Tape_Frames_Most - Told))
    {
        Doubted += Count;
        return 0;
    }
    Told += Count;
    return Count;
}

uint64_t DvDif_Drop_Judge::Lacking(const DvDif_System& System, double Last_Promised) const
{
    const double Length = Frame_Seconds(System);
    const double Left = (Last_Promised + Length - Last_Begin.value_or(0)) / Length;
    return Doubted + static_cast<uint64_t>(std::clamp(std::round(Left), 0.0, 1e9));
}

/// A container's clock may be off, or that of film: its steps are even then. But a capture that is too slow may drop
/// every other frame. Of 720 lines a clip may have half as many pictures as a tape: then there is no room for another
/// one between them.
double DvDif_Drop_Judge::Frame_Seconds(const DvDif_System& System) const
{
    const double Own = System.Frame_Seconds();
    const double Most = Steps.Have_Room_For(Own) ? Own : System.Pictures * Own;
    const bool Are_Several = Steps.Usual > 1.5 * Most && Steps.Usual < Frame_Seconds_Most &&
                             std::abs(std::remainder(Steps.Usual, Own)) < 0.05 * Own;
    const bool Are_Even = std::abs(Steps.Usual - Steps.Mean) < std::abs(Own - Steps.Mean);
    return Steps.Usual > 0 && Are_Even && !Are_Several ? Steps.Usual : Own;
}
