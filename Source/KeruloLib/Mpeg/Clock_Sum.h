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

    void Reading_Add(uint64_t Time);
    void Gap_Mark() { Is_Behind_Gap = true; } ///< some of the readings before the next one are left out

    const std::optional<uint64_t>& First() const { return Time_First; }
    /// From the first reading to the last one, in ticks; nothing when it can't be told.
    std::optional<uint64_t> Elapsed() const;
    uint64_t Step() const { return Step_Last; } ///< between the last two readings that followed each other

private:
    uint64_t Second;
    uint64_t Range;
    std::optional<uint64_t> Time_First;
    uint64_t Time_Last = 0;
    uint64_t Step_Last = 0;
    int64_t Sum = 0;
    bool Is_Behind_Gap = false;
    bool Is_Lost = false; ///< set anew in a gap
};
