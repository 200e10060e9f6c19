#pragma once

#include "KeruloLib/Dv/DvDif_Records.h"

/// How the samples of a track follow one another, in seconds. A table of them all tells it best.
struct DvDif_Sample_Steps
{
    /// Whether some frames that last so long follow one another at once, or could.
    bool Have_Room_For(double Frame_Seconds) const
    {
        return Least > 0.75 * Frame_Seconds && Least < 1.5 * Frame_Seconds;
    }

    double Usual = 0; ///< 0 when it isn't known
    double Mean = 0;
    double Least = 0; ///< but for a few
};

/// An empty sample that is shorter than a frame stands for no dropped one: it fills the time of the frame before it.
constexpr bool DvDif_Sample_Is_Filler(double Seconds, double Frame_Seconds)
{
    return Seconds < 0.75 * Frame_Seconds;
}

/// Tells the frames that the capture dropped, by when the frames around them begin.
///
/// A tape knows how long its frames last, so each one is due when those before it are over. Every container rounds the
/// times to a unit of its own, some to whole frames: then a frame comes early, and as late as the first one later on.
/// What is later than that stands behind dropped frames, if there was a gap: a slow clock makes none. Where the
/// timecode tells how many there can be, it is right.
class DvDif_Drop_Judge
{
public:
    /// Of each frame in turn, and of the end of the track: how many are missing behind the frame before. Where a frame
    /// has no time it follows at once.
    uint64_t Missing_Before(
        const DvDif_System& System, std::optional<double> Begin, const DvDif_Time_Record& Frame_Timecode = {});

    /// Behind the end: the frames that are missing without having been told. They can't be believed, or the file ends
    /// before them: the last one should begin then.
    uint64_t Lacking(const DvDif_System& System, double Last_Promised) const;
    /// That a frame lasts by the container's clock.
    double Frame_Seconds(const DvDif_System& System) const;
    static constexpr double Frame_Seconds_Most = 2; ///< longer ones are damage, but still tell what was dropped

    DvDif_Sample_Steps Steps;
    double First_Due = 0;          ///< when the first frame should begin
    std::optional<double> End;     ///< of the track, as its container tells
    uint64_t Longest = UINT64_MAX; ///< more in one place can't be believed

private:
    // Of the last frame.
    std::optional<double> Last_Begin;
    DvDif_Time_Record Timecode;
    uint64_t Repeats = 0; ///< frames before it that had the same one

    // In frames.
    double Late = 0;     ///< the last one
    double Earliest = 0; ///< that one came: 0 or less
    double Room = 0;     ///< in the gaps, but for what was told
    // Of those that are missing.
    uint64_t Told = 0;
    uint64_t Doubted = 0;
};
