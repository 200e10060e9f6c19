/*
 * Feeds the drop judge with frame times as containers round them and checks how many frames it
 * finds missing before each one. The first test simulates whole tapes: Missing_Of() drops frames,
 * rounds the times in one or more copies and turns the judge's answers back into frame numbers.
 * The second test gives single rows with timecodes, where the timecode has to overrule the time.
 * The judge remembers what came before, so each tape and each table gets one of its own and is fed
 * in order.
 */
#include "KeruloLib/Dv/DvDif_Drop_Judge.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <vector>

namespace
{
constexpr size_t Pal_Hours = 2 * 60 * 60 * 25;
constexpr size_t Ntsc_Hours = 2 * 60 * 60 * 30;

/// A tape as it stands in a container, or in a copy of a copy.
struct Tape
{
    const char* Name;
    bool Is_50;
    std::vector<double> Clocks; ///< units a second that the times were rounded to, in each copy
    size_t Count;
    std::vector<size_t> Dropped = {};
    size_t Cut = 0;        ///< frames left out at the beginning, by the second copy
    bool Is_Known = false; ///< the table of all samples
    double Speed = 1;      ///< of the container's clock
    uint8_t Signal = 0;
};

// Fields a second in NTSC, about 59.94.
constexpr double Half_Frames = 60000 / 1001.0;

// Dropped must be sorted, as it is searched by halves. Speed stretches the step of the system:
// 1.25 turns 1001/30000 of a second into 1001/24000, which is 1001 units at 24000 a second. With 1
// / 1.001 a step is a 30th of a second.
const Tape Tapes[] = {
    {"PAL", true, {25}, 200},
    {"PAL, dropped frames", true, {25}, 200, {1, 60, 61, 62, 100, 198}},
    {"PAL, every other frame dropped", true, {25}, 12, {1, 3, 5, 7, 9}, 0, true},
    {"PAL in half frames", true, {50}, 200, {60}},
    {"PAL at 30 units", true, {30}, 200, {60, 100}, 0, true},
    {"PAL, two hours", true, {1000}, Pal_Hours, {2, 90000, 90001, Pal_Hours - 2}},
    {"NTSC in milliseconds", false, {1000}, 200, {1, 60, 61, 62, 100, 198}},
    {"NTSC at 600 units", false, {600}, 2000, {60, 999, 1500}, 0, true},
    {"NTSC, rounded twice", false, {600, 1000}, 2000, {60, 999, 1500}, 0, true},
    {"NTSC, a piece in half frames", false, {1000, Half_Frames}, 1000, {800, 803}, 751},
    {"NTSC, a copy of such a piece", false, {1000, Half_Frames, 1000}, 1000, {800, 803}, 751},
    {"NTSC at 30 units, two hours", false, {30}, Ntsc_Hours, {}, 0, true},
    {"NTSC at 30 units, dropped frames", false, {30}, 2000, {60, 61, 100}, 0, true},
    {"NTSC, two hours", false, {1000}, Ntsc_Hours, {2, 100000, 100001, Ntsc_Hours - 2}},
    {"NTSC at 30 frames a second, two hours", false, {90000}, Ntsc_Hours, {}, 0, true, 1 / 1.001},
    {"NTSC at 29.97 frames a second, two hours", false, {2997}, Ntsc_Hours, {5, 200000}, 0, true, 30 / 1.001 / 29.97},
    {"NTSC at 25 frames a second", false, {25}, 500, {60, 400}, 0, true, 1.2 / 1.001},
    {"film in NTSC", false, {24000}, 500, {60, 400}, 0, true, 1.25},
    {"film in NTSC, without a table", false, {1000}, 500, {}, 0, false, 1.25},
    {"25 pictures of 720 lines", true, {50}, 200, {1, 60, 61}, 0, true, 2, 24},
    {"24 pictures of 720 lines", false, {24000}, 200, {1, 60, 61}, 0, true, 2.5, 24},
    {"50 pictures of 720 lines, most others dropped", true, {50}, 14, {1, 3, 5, 7, 9}, 0, true, 1, 24},
    {"PAL by a damaged clock", true, {25}, 200, {1, 60, 61}, 0, true, 65537},
    {"PAL by a slow clock, two hours", true, {1000}, Pal_Hours, {2, 90000, 90001, Pal_Hours - 2}, 0, false, 1.0001},
};

/// The numbers of the frames that are missing.
std::vector<size_t> Missing_Of(const Tape& Told)
{
    const DvDif_System& System = DvDif_System_Find(Told.Is_50, Told.Signal, false, false);
    std::vector<double> Times;
    // The times of the frames left over keep their gaps, which are all that the judge gets to see.
    for (size_t Frame = 0; Frame < Told.Count; Frame++)
        if (!std::ranges::binary_search(Told.Dropped, Frame))
            Times.push_back(static_cast<double>(Frame) * System.Frame_Seconds() * Told.Speed);
    // By reference, because the next check compares addresses to learn which copy this is.
    for (const double& Clock : Told.Clocks)
    {
        // A cut belongs to the second copy, so a tape with one needs two clocks at least. Cut
        // counts entries, which are frame numbers as long as nothing was dropped before it: 751
        // lies before 800 and 803.
        if (&Clock == &Told.Clocks[Told.Cut ? 1 : 0])
            Times.erase(Times.begin(), Times.begin() + static_cast<ptrdiff_t>(Told.Cut));
        // Taken before the loop, which sets the first time to zero.
        const double Begin = Times.front();
        // Each copy rounds what the copy before has rounded, so errors add up. At 1000 units the
        // NTSC frames 1 and 2 come to 0.033 and 0.067.
        for (double& Time : Times)
            Time = std::round((Time - Begin) * Clock) / Clock;
    }

    DvDif_Drop_Judge Judge;
    if (Told.Is_Known)
    {
        std::map<double, size_t> Steps; // in units
        // Counts in whole units, as steps in seconds would differ in their last bits and not fall
        // together.
        for (size_t Frame = 1; Frame < Times.size(); Frame++)
            Steps[std::round((Times[Frame] - Times[Frame - 1]) * Told.Clocks.back())]++;
        // Of steps that are equally frequent the shortest is taken, since the map is sorted and
        // the first maximum wins.
        const auto Usual = std::ranges::max_element(Steps, {}, [](const auto& Step) { return Step.second; });
        // The most frequent step, the mean and the shortest. With every other of 12 frames
        // dropped, these are 0.08, 11 / 6 * 0.04 = 0.073 and 0.04 seconds: the most frequent one
        // alone would hide the gaps.
        Judge.Steps = {Usual->first / Told.Clocks.back(), Times.back() / static_cast<double>(Times.size() - 1),
            Steps.begin()->first / Told.Clocks.back()};
    }
    std::vector<size_t> Missing;
    // Starts behind the cut, so that the numbers found are those of the first tape.
    size_t Number = Told.Cut;
    for (const double Time : Times)
    {
        // Gives a number to each missing frame before the present one takes its own.
        for (auto Count = Judge.Missing_Before(System, Time); Count; Count--)
            Missing.push_back(Number++);
        Number++;
    }
    return Missing;
}

/// What a table of rows with timecodes says.
struct Timecode_Row
{
    double Begin;
    int Timecode; ///< -1: none
    uint64_t Missing;
};
}

TEST(DvDif_Drop_Judge, Finds_What_Was_Dropped_And_Nothing_Else)
{
    for (const auto& Told : Tapes)
        EXPECT_EQ(Missing_Of(Told), Told.Dropped) << Told.Name;
}

/// Some programs put the first frame of a piece too early, and a clock that is fast hides what was dropped.
TEST(DvDif_Drop_Judge, Timecode_Has_The_Last_Word)
{
    // In the first table 0.08 seconds pass where 0.04 are usual, but the timecode goes from 3 to
    // 4, so nothing is missing. In the second one three steps pass, and the timecode from 3 to 5
    // leaves one frame. Where it is absent or stands still, the time has to decide.
    const struct
    {
        uint8_t Signal;
        std::vector<Timecode_Row> Rows;
    } Tables[] = {
        {0, {{0, 3, 0}, {0.08, 4, 0}, {0.12, 5, 0}, {0.2, 7, 1}, {0.24, 8, 0}}},
        {0, {{0, 3, 0}, {0.12, 5, 1}, {0.16, 6, 0}}},
        {0, {{0, 3, 0}, {0.033, 4, 0}, {0.067, 5, 0}, {0.1, 6, 0}, {0.167, 8, 1}, {0.2, 9, 0}}},
        {0, {{0, -1, 0}, {0.08, 4, 1}, {0.12, 5, 0}}}, {0, {{0, 4, 0}, {0.08, 4, 1}, {0.12, 4, 0}}},
        {0, {{0, 4, 0}, {0.04, 9, 0}, {0.12, 20, 1}, {0.16, 5, 0}}},              // it jumps
        {0, {{0, 4, 0}, {3.04, 5, 0}, {0.08, 6, 0}, {0.16, 8, 1}}},               // a damaged time
        {24, {{0, 4, 0}, {0.02, 4, 0}, {0.06, 5, 1}, {0.08, 6, 0}}},              // two frames share one
        {24, {{0, 4, 0}, {0.02, 4, 0}, {0.04, 4, 0}, {0.08, 4, 0}}},              // pieces that overlap
        {24, {{0, 4, 0}, {0.02, 4, 0}, {0.04, 4, 0}, {0.06, 4, 0}, {0.1, 4, 1}}}, // it stands still
        {0, {{0, -1, 0}, {0.018, -1, 0}, {0.0979, -1, 0}, {0.1382, -1, 1}}},      // rounding hid a gap at first
        {0, {{0, -1, 0}, {0.04, -1, 0}, {0.0432, -1, 0}, {0.0832, -1, 0}, {0.2028, -1, 2}}}, // a piece was joined
    };
    for (const auto& [Signal, Rows] : Tables)
    {
        const DvDif_System& Pal = DvDif_System_Find(true, Signal, false, false);
        // A fresh one for each table, as the rows build on each other.
        DvDif_Drop_Judge Judge;
        for (const auto& [Begin, Frame, Missing] : Rows)
        {
            DvDif_Time_Record Timecode;
            // Packs the frame number as two decimal digits, 20 becoming 0x20, with the hours in
            // the last byte. The temporary array lasts until the end of this statement. Without a
            // timecode the record stays as it was made.
            if (Frame >= 0)
                Timecode = DvDif_Time_Record(
                    std::array<uint8_t, 4>{static_cast<uint8_t>(Frame / 10 << 4 | Frame % 10), 0, 0, 1}.data());
            EXPECT_EQ(Judge.Missing_Before(Pal, Begin, Timecode), Missing) << Rows.size() << " rows, at " << Begin;
        }
    }
}
