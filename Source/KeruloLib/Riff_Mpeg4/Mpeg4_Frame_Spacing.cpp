#include "KeruloLib/Riff_Mpeg4/Mpeg4_Frame_Spacing.h"

#include <algorithm>
#include <cmath>

namespace
{
using Value_Run = Mpeg4_Sample_Table::Value_Run;
using Value_Runs = Mpeg4_Sample_Table::Value_Runs;

/// The duration of most samples. Of two that are equally usual it is the later one.
uint32_t Duration_Usual(const Value_Runs& Durations)
{
    std::vector<Value_Run> Sorted(Durations.begin(), Durations.end());
    std::ranges::sort(Sorted, {}, &Value_Run::Value);
    uint64_t Usual_Count = 0;
    std::vector<uint32_t> Usual; // in their order
    for (auto Run = Sorted.begin(); Run != Sorted.end();)
    {
        const auto Value = Run->Value;
        uint64_t Count = 0;
        for (; Run != Sorted.end() && Run->Value == Value; Run++)
            Count += Run->Count;
        if (Count > Usual_Count)
            Usual.clear();
        if (Count >= Usual_Count)
            Usual.push_back(Value);
        Usual_Count = std::max(Usual_Count, Count);
    }
    const auto Latest = std::ranges::find_if(Durations.rbegin(), Durations.rend(),
        [&](const Value_Run& Run) { return std::ranges::binary_search(Usual, Run.Value); });
    return Latest != Durations.rend() ? Latest->Value : 0;
}
}

Mpeg4_Frame_Spacing::Mpeg4_Frame_Spacing(const Value_Runs& Durations, uint32_t TimeScale, bool Is_Dv)
{
    const auto Range = Mpeg4_Sample_Table::Range_Of(Durations);
    Sample_Count = Range.Count;
    const auto Usual = Duration_Usual(Durations);
    if (!Usual)
        return;
    Is_Unit_A_Frame = Usual == 1;
    const auto Scale = static_cast<double>(TimeScale);
    const auto Unit = std::max(Scale / 1000, 1.0);
    const auto Tolerance = std::min(Unit, 0.501 * Usual);
    Frame_Try(Durations, Usual, Tolerance);

    // Where rounding reaches half a frame, dropped frames can pass for that of a lower rate. A tape has none such.
    const bool Is_Rate_Fixed = Is_Dv && 2 * Tolerance >= Usual;

    // Rounded durations don't tell the exact one. It is that of a usual rate, or their mean.
    constexpr double Rates[] = {24000 / 1001.0, 24, 25, 29.97, 30000 / 1001.0, 30, 50, 60000 / 1001.0, 60};
    for (const double Rate : Rates)
    {
        if (std::abs(Scale / Rate - Usual) > Tolerance || (Is_Rate_Fixed && Rate < 25 && Scale >= 25))
            continue;
        Frame_Try(Durations, Scale / Rate, Tolerance);
        if (Is_Unit_A_Frame && Scale > Rate)
            Frame_Try(Durations, Scale / Rate, Tolerance, true);
    }
    if (Range.Count > 1 && !Is_Rate_Fixed && (!Is_Unit_A_Frame || Uneven_Count))
        Frame_Try(Durations,
            static_cast<double>(Range.Total - Durations.back().Value) / static_cast<double>(Range.Count - 1),
            Unit); // the mean is itself off by the rounding at the end
}

/// Takes the duration when fewer samples are uneven with it, or the even ones come closer.
///
/// Shifted, the track is a piece cut from another one, and its first long sample is taken for rounding wherever it
/// stands. That counts like an uneven one: it may be a dropped frame unless the next ones confirm it.
void Mpeg4_Frame_Spacing::Frame_Try(const Value_Runs& Durations, double Candidate, double Tolerance, bool Is_Shifted)
{
    constexpr double Rounding = 1e-6;
    std::vector<Stts_Range> Found;
    uint64_t Found_Count = Is_Shifted;
    const auto Add = [&](uint64_t First, uint64_t End, uint64_t Frames) {
        Found_Count += End - First;
        if (First < End && !Found.empty() && Found.back().End_Frame == First && Found.back().Frames == Frames)
            Found.back().End_Frame = End;
        else if (First < End)
            Found.push_back({First, End, Frames});
    };

    uint64_t First = 0;
    double Offset = 0; // of the next sample, from where it should begin
    if (Is_Shifted)
    {
        const auto Short = Durations.front().Value == 1 ? Durations.front().Count : 0;
        Offset = std::min(Short * (Candidate - 1), 1.0) - 0.5;
    }
    double Earliest = Offset;
    double Latest = Offset;
    const auto Run_Try = [&](uint32_t Count, uint32_t Duration) {
        const auto Offset_After = [&](double Frames) { return Offset + Count * (Duration - Frames * Candidate); };
        const auto Is_Even = [&](double At) { return std::abs(At) <= Tolerance + Rounding; };
        const auto End = First + Count;
        if (const auto Next = Offset_After(1); Is_Even(Next))
        {
            Offset = Next;
            Earliest = std::min(Earliest, Offset);
            Latest = std::max(Latest, Offset);
        }
        else
        {
            // A sample may last several frames, but nothing follows the last one.
            const auto Frames = std::max(std::round((Duration + (Is_Unit_A_Frame ? Offset : 0)) / Candidate), 1.0);
            const auto Last = End == Sample_Count ? End - 1 : End;
            Add(First, Last, static_cast<uint64_t>(Frames));
            Add(Last, End, 1);
            // What follows is compared with it, unless it goes on where frames were dropped.
            const auto Next_On = Offset_After(Frames);
            Offset = Is_Even(Next_On) ? Next_On : 0;
        }
        First = End;
    };
    for (const auto& [Count, Duration] : Durations)
    {
        // Of a few long samples one may be rounding and the next a dropped frame.
        constexpr uint32_t Few = 8;
        const uint32_t Step = Is_Unit_A_Frame && Duration > 1 && Count <= Few ? 1 : Count;
        for (uint32_t Left = Count; Left; Left -= Step)
            Run_Try(Step, Duration);
    }

    // Rounding to whole frames always comes near its limit: the right rate is the one that doesn't drift.
    const double Found_Deviation = Is_Unit_A_Frame ? Latest - Earliest : std::max(Latest, -Earliest);
    if (Found_Count > Uneven_Count || (Found_Count == Uneven_Count && Found_Deviation >= Deviation))
        return;
    Frame = Candidate;
    Uneven = std::move(Found);
    Uneven_Count = Found_Count;
    Deviation = Found_Deviation;
}
