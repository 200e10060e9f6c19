#include "KeruloLib/Framework/Empty_Samples.h"

#include <algorithm>
#include <utility>

void Empty_Samples::Sample_Begin(File__Analyze& Parser, uint64_t Number, double Seconds, bool Is_Empty)
{
    Before_Seconds = std::exchange(Last_Seconds, Seconds);
    if (Is_Empty)
    {
        if (!Count++)
        {
            First = Number;
            First_Seconds = Seconds;
        }
        return;
    }
    Dropped_Begin(Parser, Seconds);
    Frame_Begin = Seconds;
    Parser.Sample_Begin(Number);
}

void Empty_Samples::Track_End(File__Analyze& Parser)
{
    Dropped_Begin(Parser, Last_Seconds + (Last_Seconds - Before_Seconds));
}

/// The track goes on at that time.
void Empty_Samples::Dropped_Begin(File__Analyze& Parser, double Seconds)
{
    constexpr double Length_Usual = 0.8; ///< of samples that last as long as frames, but for rounding
    constexpr double Remainder = 0.45;   ///< less than half a frame, which is rounding too

    const uint64_t Empty = std::exchange(Count, 0);
    uint64_t Dropped = Empty;
    const double Frame = Parser.Frame_Seconds();
    const double Length = Seconds - Frame_Begin.value_or(First_Seconds - Frame);
    const bool Is_Early = Length < Length_Usual * Frame * static_cast<double>(Empty + 1);
    if (Is_Early && !Empty)
        Frames_Early++;
    else if (Is_Early && Frames_Early <= Fillers) // else the container's times are wrong
        Dropped = static_cast<uint64_t>(std::max(Length / Frame + Remainder, 1.0)) - 1;
    Fillers += Empty - Dropped;
    for (uint64_t Sample = 0; Sample < Dropped; Sample++)
        Parser.Sample_Begin(First + Sample);
}
