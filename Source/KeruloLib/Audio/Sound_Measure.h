#pragma once

#include <cmath>
#include <cstdint>

/// Adds up the frames of a sound that were read. What they have in the mean stands for those that weren't.
class Sound_Measure
{
public:
    void Frame_Add(uint64_t Frame_Size, double Frame_Seconds)
    {
        Size += Frame_Size;
        Seconds += Frame_Seconds;
    }

    uint64_t Bytes() const { return Size; }
    /// In bits per second; 0 before the first frame.
    uint64_t Bit_Rate() const { return Seconds > 0 ? std::llround(static_cast<double>(Size) * 8 / Seconds) : 0; }
    /// Of so many bytes, in milliseconds.
    uint64_t Duration_Of(uint64_t Some_Bytes) const
    {
        return Size ? std::llround(Seconds * 1000 * (static_cast<double>(Some_Bytes) / static_cast<double>(Size))) : 0;
    }

private:
    uint64_t Size = 0;
    double Seconds = 0;
};
