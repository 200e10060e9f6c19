#pragma once

#include <cstdint>
#include <optional>

/// How long a clock ran that may be set anew, as where recordings were joined in one file.
class Clock_Sum
{
public:
    /// Readings begin anew at the range.
    Clock_Sum(uint64_t Ticks_In_Second, uint64_t Clock_Range)
        : Second(Ticks_In_Second)
        , Range(Clock_Range)
    {}

    /// Only how long the clock of the file itself ran, in the same ticks, tells a pause from a clock that was set anew.
    void Reading_Add(uint64_t Time, std::optional<uint64_t> File_Time = std::nullopt);
    /// Some of the readings before the next one are left out.
    void Gap_Mark() { Is_Behind_Gap = Time_First.has_value(); }

    const std::optional<uint64_t>& First() const { return Time_First; }
    /// From the first reading to the last one, in ticks; nothing when it can't be told.
    std::optional<uint64_t> Elapsed() const;
    /// Between the last two readings that followed each other.
    int64_t Step() const { return Step_Last.value_or(0); }

private:
    uint64_t Second;
    uint64_t Range;
    std::optional<uint64_t> Time_First;
    uint64_t Time_Last = 0;
    std::optional<uint64_t> File_Time_Last;
    std::optional<int64_t> Step_Last;
    int64_t Sum = 0;
    bool Is_Behind_Gap = false;
    bool Is_Lost = false; ///< set anew in a gap
};
