#pragma once

#include <algorithm>
#include <limits>
#include <utility>

/// When the frames of a track begin tells how long it is, unless it has a single one. All times are in milliseconds.
class Track_Times
{
public:
    double Frame_Length = 0; ///< where it is known; else the last frame lasts as long as the shortest one

    /// Frames come in the order in which they are decoded.
    void Add(double Time)
    {
        const double Step = Time - std::exchange(Latest, Time);
        if (Step > 0)
            Step_Shortest = std::min(Step_Shortest, Step);
        if (Step <= Pause)
            Step_Longest = std::max(Step_Longest, Step);
        Has_Gap |= First < Infinity && Step > Pause;
        First = std::min(First, Time);
        Last = std::max(Last, Time);
    }
    /// The frames up to the next one are passed over.
    void Jump() { Latest = Last = -Infinity; }

    /// How much may be missing at the end: where the frames aren't all alike, the last one may be longer than any
    /// other.
    double Doubt() const { return Step_Longest > Step_Shortest + Rounding ? 2 * Step_Longest : 0; }
    /// Whether something was passed over, or lost.
    bool Is_Gapless() const { return !Has_Gap; }
    double Begin() const { return First; }
    /// Before everything else when it isn't known.
    double End() const
    {
        if (Last <= First)
            return -Infinity;
        return Last + (Frame_Length > 0 ? Frame_Length : Step_Shortest < Pause ? Step_Shortest : 0);
    }
    /// 0 when it isn't known.
    double Length() const { return std::max(End() - First, 0.0); }

private:
    static constexpr double Infinity = std::numeric_limits<double>::infinity();
    static constexpr double Pause = 1000; ///< or longer, when all steps are
    static constexpr double Rounding = 2;

    double First = Infinity;
    double Latest = -Infinity;
    double Last = -Infinity;
    double Step_Shortest = Infinity;
    double Step_Longest = 0;
    bool Has_Gap = false;
};
