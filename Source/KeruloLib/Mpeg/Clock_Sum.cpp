#include "KeruloLib/Mpeg/Clock_Sum.h"

#include <algorithm>
#include <utility>

namespace
{
// In seconds.
constexpr int64_t Lead_Maximum = 10;        ///< of a step before the clock of the file
constexpr int64_t Still_Lead_Maximum = 60;  ///< of still pictures (ISO/IEC 13818-1)
constexpr uint64_t Gap_Maximum = 16 * 3600; ///< what is longer went back
}

void Clock_Sum::Reading_Add(uint64_t Time, std::optional<uint64_t> File_Time)
{
    if (!Time_First)
    {
        Time_First = Time_Last = Time;
        File_Time_Last = File_Time;
        return;
    }
    const auto One_Second = static_cast<int64_t>(Second);
    const uint64_t Ahead = Time >= Time_Last ? Time - Time_Last : Time + Range - Time_Last;
    const auto Step = static_cast<int64_t>(Ahead <= Range / 2 ? Ahead : Ahead - Range);
    const int64_t Passed =
        File_Time && File_Time_Last ? static_cast<int64_t>(*File_Time) - static_cast<int64_t>(*File_Time_Last) : 0;
    const bool Is_Still = File_Time && Step_Last.value_or(Step) > Lead_Maximum * One_Second;
    const int64_t Step_Maximum = Passed + (Is_Still ? Still_Lead_Maximum : Lead_Maximum) * One_Second;
    Time_Last = Time;
    File_Time_Last = File_Time;
    if (std::exchange(Is_Behind_Gap, false))
    {
        Is_Lost |= Ahead > Gap_Maximum * Second;
        Sum += static_cast<int64_t>(Ahead);
    }
    else if (Step < -One_Second / 2 || Step > Step_Maximum)
        // Set anew: the last reading lasts as long as the one before, or as the clock of the file tells.
        Sum += Passed > One_Second ? Passed : std::min(Step_Last.value_or(0), One_Second);
    else
    {
        Sum += Step;
        if (Step >= 0) // others are pictures in the order of their transmission
            Step_Last = Step;
    }
}

std::optional<uint64_t> Clock_Sum::Elapsed() const
{
    if (!Time_First || Is_Behind_Gap || Is_Lost || Sum < 0)
        return std::nullopt;
    return static_cast<uint64_t>(Sum);
}
