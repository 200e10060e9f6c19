#include "KeruloLib/Mpeg/Clock_Sum.h"

#include <utility>

namespace
{
constexpr uint64_t Step_Maximum = 10;       ///< seconds between two readings that follow each other
constexpr uint64_t Gap_Maximum = 16 * 3600; ///< seconds: what is longer went back
}

void Clock_Sum::Reading_Add(uint64_t Time)
{
    if (!Time_First)
        Time_First = Time_Last = Time;
    const uint64_t Ahead = Time >= Time_Last ? Time - Time_Last : Time + Range - Time_Last;
    const uint64_t Back = Time_Last >= Time ? Time_Last - Time : 0;
    Time_Last = Time;
    if (std::exchange(Is_Behind_Gap, false))
    {
        Is_Lost |= Ahead > Gap_Maximum * Second;
        Sum += static_cast<int64_t>(Ahead);
    }
    else if (Ahead <= Step_Maximum * Second)
        Sum += static_cast<int64_t>(Step_Last = Ahead);
    else if (Back && Back <= Second / 2)
        Sum -= static_cast<int64_t>(Back); // pictures in the order of their transmission
    else
        Sum += static_cast<int64_t>(Step_Last); // set anew: the last reading lasts as long as the one before
}

std::optional<uint64_t> Clock_Sum::Elapsed() const
{
    if (!Time_First || Is_Behind_Gap || Is_Lost || Sum < 0)
        return std::nullopt;
    return static_cast<uint64_t>(Sum);
}
