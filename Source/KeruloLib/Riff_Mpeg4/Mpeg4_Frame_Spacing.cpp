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

Mpeg4_Frame_Spacing::Mpeg4_Frame_Spacing(const Value_Runs& Durations, uint32_t TimeScale)
{
    const auto Range = Mpeg4_Sample_Table::Range_Of(Durations);
    Sample_Count = Range.Count;
    const auto Usual = Duration_Usual(Durations);
    if (!Usual)
        return;
    const auto Scale = static_cast<double>(TimeScale);
    const auto Tolerance = std::max(Scale / 1000, 1.0);
    Frame_Try(Durations, Usual, Tolerance);

    // Rounded durations don't tell the exact one. It is that of a usual rate, or their mean.
    constexpr double Rates[] = {24000 / 1001.0, 24, 25, 30000 / 1001.0, 30, 50, 60000 / 1001.0, 60};
    for (const double Rate : Rates)
        if (std::abs(Scale / Rate - Usual) <= Tolerance)
            Frame_Try(Durations, Scale / Rate, Tolerance);
    if (Range.Count > 1)
        Frame_Try(Durations,
            static_cast<double>(Range.Total - Durations.back().Value) / static_cast<double>(Range.Count - 1),
            Tolerance);
}

/// Takes the duration when fewer samples are uneven with it, or the even ones come closer.
void Mpeg4_Frame_Spacing::Frame_Try(const Value_Runs& Durations, double Candidate, double Tolerance)
{
    constexpr double Rounding = 1e-6;
    std::vector<Stts_Range> Found;
    uint64_t Found_Count = 0;
    double Found_Deviation = 0;
    const auto Add = [&](uint64_t First, uint64_t End, uint64_t Frames) {
        Found_Count += End - First;
        if (First < End && !Found.empty() && Found.back().End_Frame == First && Found.back().Frames == Frames)
            Found.back().End_Frame = End;
        else if (First < End)
            Found.push_back({First, End, Frames});
    };

    uint64_t First = 0;
    double Offset = 0; // of the next sample, from where it should begin
    for (const auto& [Count, Duration] : Durations)
    {
        const auto Offset_After = [&](double Frames) { return Offset + Count * (Duration - Frames * Candidate); };
        const auto Is_Even = [&](double At) { return std::abs(At) <= Tolerance + Rounding; };
        const auto End = First + Count;
        if (const auto Next = Offset_After(1); Is_Even(Next))
        {
            Offset = Next;
            Found_Deviation = std::max(Found_Deviation, std::abs(Offset));
        }
        else
        {
            // A sample may last several frames, but nothing follows the last one.
            const auto Frames = std::max(std::round(Duration / Candidate), 1.0);
            const auto Last = End == Sample_Count ? End - 1 : End;
            Add(First, Last, static_cast<uint64_t>(Frames));
            Add(Last, End, 1);
            // What follows is compared with it, unless it goes on where frames were dropped.
            const auto Next_On = Offset_After(Frames);
            Offset = Is_Even(Next_On) ? Next_On : 0;
        }
        First = End;
    }
    if (Found_Count > Uneven_Count || (Found_Count == Uneven_Count && Found_Deviation >= Deviation))
        return;
    Frame = Candidate;
    Uneven = std::move(Found);
    Uneven_Count = Found_Count;
    Deviation = Found_Deviation;
}
