/*
 * Merges the run-length tables of several tracks into one sequence of samples that follows the
 * file. Tracks are added first; Begin then marks chunks that need no reading, enters the first
 * chunk of each track and puts its turn into an ordered set. The track at the front of that set is
 * read until its chunk has nothing more to read, when Chunk_Leave queues it again with its next
 * chunk. Next shows the current sample and Advance steps past it. The table functions before that
 * compute totals, usual values and times from the same runs of equal values.
 */
#include "KeruloLib/Riff_Mpeg4/Mpeg4_Sample_Map.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace
{
// A marked chunk stays in the table, so that its samples still count in the numbers and sizes of
// those after it. Chunk_Enter walks past it.
constexpr uint64_t Chunk_Dropped = uint64_t{1} << 63; ///< a mark in its offset
}

// Without runs all fields are zero. {2, 20} and {1, 21} give a count of 3 and a total of 61.
Mpeg4_Sample_Table::Value_Range Mpeg4_Sample_Table::Range_Of(const Value_Runs& Runs)
{
    Value_Range Range;
    if (Runs.empty())
        return Range;
    Range.Smallest = UINT32_MAX;
    for (const auto& [Count, Value] : Runs)
    {
        Range.Count += Count;
        Range.Total += uint64_t{Count} * Value;
        Range.Smallest = std::min(Range.Smallest, Value);
        Range.Largest = std::max(Range.Largest, Value);
    }
    return Range;
}

// Sorting a copy brings equal values of separate runs together, so that their counts add up. The
// original order then settles a tie: {2, 20}, {1, 21}, {1, 20}, {2, 21} has three samples of each,
// and the last run makes it 21.
uint32_t Mpeg4_Sample_Table::Value_Usual(const Value_Runs& Runs)
{
    auto Sorted = Runs;
    std::ranges::sort(Sorted, {}, &Value_Run::Value);
    uint64_t Usual_Count = 0;
    std::vector<uint32_t> Usual; // in their order
    for (auto Run = Sorted.begin(); Run != Sorted.end();)
    {
        const auto Value = Run->Value;
        uint64_t Count = 0;
        for (; Run != Sorted.end() && Run->Value == Value; Run++)
            Count += Run->Count;
        // A higher count discards the values found before, an equal one joins them. Values arrive
        // in ascending order, which the binary search below relies on.
        if (Count > Usual_Count)
            Usual.clear();
        if (Count >= Usual_Count)
            Usual.push_back(Value);
        Usual_Count = std::max(Usual_Count, Count);
    }
    const auto Latest = std::ranges::find_if(
        Runs.rbegin(), Runs.rend(), [&](const Value_Run& Run) { return std::ranges::binary_search(Usual, Run.Value); });
    return Latest != Runs.rend() ? Latest->Value : 0;
}

// Skips a tenth of the samples, counted from the smallest value. Of 5 samples of 10 and 95 of 20
// it skips 10: the first run uses up 5 of these, the second has more than the 5 left, so the
// result is 20. With fewer than ten samples it is the smallest value.
uint32_t Mpeg4_Sample_Table::Value_Low(Value_Runs Runs)
{
    std::ranges::sort(Runs, {}, &Value_Run::Value);
    uint64_t Left = Range_Of(Runs).Count / 10;
    for (const auto& [Count, Value] : Runs)
    {
        if (Count > Left)
            return Value;
        Left -= Count;
    }
    return 0;
}

DvDif_Sample_Steps Sample_Steps_Of(const Mpeg4_Sample_Table::Value_Runs& Durations, double Unit)
{
    const auto Range = Mpeg4_Sample_Table::Range_Of(Durations);
    if (Range.Count < 2)
        return {};
    // From the first sample's begin to that of the last one, which is one step less than there are
    // samples. {2, 20}, {1, 21}, {1, 500} gives 61 units over 3 steps.
    const auto Begins = static_cast<double>(Range.Total - Durations.back().Value);
    return {Mpeg4_Sample_Table::Value_Usual(Durations) * Unit, Begins / static_cast<double>(Range.Count - 1) * Unit,
        Mpeg4_Sample_Table::Value_Low(Durations) * Unit};
}

// Run, First and Begin only move forward, so a number must not be smaller than the one asked
// before, and Are_Known must hold. With {30, 20}, {30, 21} at a scale of 600, sample 31 begins at
// 600 + 21 units, or 1.035 seconds. Numbers behind the last run go on with its duration.
double Mpeg4_Sample_Times::Seconds_At(uint64_t Number)
{
    for (; Run + 1 < Durations.size() && Number - First >= Durations[Run].Count; Run++)
    {
        First += Durations[Run].Count;
        Begin += uint64_t{Durations[Run].Count} * Durations[Run].Value;
    }
    return static_cast<double>(Begin + (Number - First) * Durations[Run].Value) / TimeScale;
}

uint64_t Mpeg4_Sample_Table::Duration_Unchecked() const
{
    if (Durations.empty())
        return 0;
    uint64_t Length = 0;
    for (size_t Run = Run_Checked; Run < Durations.size(); Run++)
        Length += uint64_t{Durations[Run].Count} * Durations[Run].Value;
    // Value_Add may have lengthened the run in which the last check ended, so only its checked
    // samples are taken off again.
    return Length - uint64_t{Samples_Checked} * Durations[Run_Checked].Value;
}

uint64_t Mpeg4_Sample_Table::Duration_Total() const
{
    const auto Range = Range_Of(Durations);
    // Samples of duration zero make the sum too short. The time between the first and the latest
    // check, plus what was added since, then replaces it if it is longer.
    if (Range.Smallest || Time_Checked <= Time_First)
        return Range.Total;
    return std::max(Range.Total, Time_Checked - Time_First + Duration_Unchecked());
}

// Compares the samples added since the last call with the time that passed between the two calls.
// If {4, 20}, {1, 50} were added and 100 units passed, they are 30 too long, and the single sample
// of 50 is cut to 20. Only a run of one sample that stays longer than zero is changed.
void Mpeg4_Sample_Table::Duration_Check(uint64_t Time)
{
    const auto Begin = std::exchange(Time_Checked, Time);
    if (Durations.empty())
    {
        Time_First = Time;
        return;
    }
    const auto Length = Duration_Unchecked();
    const auto Expected = Time - std::min(Time, Begin);
    // A run that was checked in part is left out, since a change of its value would alter checked
    // samples too.
    const auto Unchecked = Durations.begin() + static_cast<ptrdiff_t>(Run_Checked + (Samples_Checked ? 1 : 0));
    const auto Longest = std::max_element(Unchecked, Durations.end(),
        [](const Value_Run& Left, const Value_Run& Right) { return Left.Value < Right.Value; });
    if (Length > Expected && Longest != Durations.end() && Longest->Count == 1 && Longest->Value > Length - Expected)
        Longest->Value -= static_cast<uint32_t>(Length - Expected);
    // What is there now counts as checked, whether or not a duration was mended.
    Run_Checked = Durations.size() - 1;
    Samples_Checked = Durations.back().Count;
}

void Mpeg4_Sample_Table::Samples_Limit(uint32_t Count)
{
    auto Run = Sizes.begin();
    // Cuts the run in which the limit falls and erases those behind it: 12 samples of {10, A},
    // {10, B} leave {10, A}, {2, B}. The chunks stay as they are, because Chunk_Enter stops where
    // the sizes end.
    for (; Run != Sizes.end() && Count; ++Run)
        Count -= Run->Count = std::min(Run->Count, Count);
    Sizes.erase(Run, Sizes.end());
}

/// Passes over samples of the chunk; false when none of them is to be read.
bool Mpeg4_Sample_Map::Track_Position::Samples_Pass(uint32_t Count)
{
    bool Are_Read = false;
    // Count must not be above Samples_Left, or the subtraction wraps around.
    Number += Count;
    Samples_Left -= Count;
    while (Count && Size_Run < Table.Sizes.size())
    {
        const auto Size = Table.Sizes[Size_Run].Value;
        const auto Passed = std::min(Count, Size_Run_Left());
        Are_Read |= Size >= Smallest_Sample;
        Offset += uint64_t{Passed} * Size;
        Count -= Passed;
        Size_Run_Used += Passed;
        if (!Size_Run_Left())
        {
            Size_Run++;
            Size_Run_Used = 0;
        }
    }
    return Are_Read;
}

/// Goes to the next chunk; false when there is none left.
bool Mpeg4_Sample_Map::Track_Position::Chunk_Enter()
{
    const auto& Runs = Table.Chunk_Runs;
    do
    {
        // Unread samples of the chunk being left must be passed first, or the sizes would no
        // longer belong to the chunk entered next.
        Samples_Pass(Samples_Left);
        if (Chunk == Table.Chunk_Offsets.size() || Size_Run == Table.Sizes.size())
            return false;
        // Chunk is still the index from 0 of the chunk to enter, while First_Chunk counts from 1.
        // A run that begins at chunk 3 is taken up when Chunk is 2.
        if (Chunk && Chunk_Run + 1 < Runs.size() && Runs[Chunk_Run + 1].First_Chunk <= Chunk + 1)
            Chunk_Run++;
        Samples_Left = std::max(Runs[Chunk_Run].Samples, uint32_t{1});
        Offset = Table.Chunk_Offsets[Chunk++];
        // The turn never goes down: offsets of 100, 50 and 200 get the turns 100, 100 and 200.
        // This keeps the chunks of a track in their own order even where the file has them in
        // another.
        Turn = std::max(Turn, Offset & ~Chunk_Dropped);
    } while (Offset & Chunk_Dropped);
    return true;
}

/// Goes to the next sample to read in the rest of the chunk.
bool Mpeg4_Sample_Map::Track_Position::Sample_Find()
{
    while (Samples_Left && Size_Run < Table.Sizes.size())
    {
        if (Table.Sizes[Size_Run].Value >= Smallest_Sample)
            return true;
        Samples_Pass(std::min(Samples_Left, Size_Run_Left()));
    }
    return false;
}

// Checks first that the chunk runs ascend and hold enough samples for the sizes, then that no
// chunk lies at offset 0. Runs {1, 10}, {3, 5} over 4 chunks hold 2 * 10 + 2 * 5 = 30 samples.
bool Mpeg4_Sample_Map::Is_Whole(const Mpeg4_Sample_Table& Table, uint64_t Least_Size)
{
    const auto& Offsets = Table.Chunk_Offsets;
    const auto& Runs = Table.Chunk_Runs;
    const auto& Sizes = Table.Sizes;
    uint64_t Samples = 0;
    for (size_t Run = 0; Run < Runs.size(); Run++)
    {
        const uint64_t Begin = Runs[Run].First_Chunk;
        const uint64_t End = Run + 1 < Runs.size() ? Runs[Run + 1].First_Chunk : Offsets.size() + 1;
        if (!Begin || End < Begin)
            return false;
        Samples += (End - Begin) * Runs[Run].Samples;
    }
    const auto Range = Mpeg4_Sample_Table::Range_Of(Sizes);
    if (Sizes.empty() || Samples < Range.Count || std::ranges::count(Offsets, 0))
        return false;
    if (Range.Smallest)
        return true;

    // A chunk of samples without data leaves no room for any.
    Track_Position Track = {.Table = Table};
    while (Track.Chunk_Enter())
    {
        const auto Begin = Track.Offset;
        const auto Count = Track.Samples_Left;
        // The last chunk has no successor to measure the gap with, so it passes. For others, 10
        // samples without data and a least size of 100 fail when the next chunk begins 1000 bytes
        // later or more.
        const auto Next = Track.Chunk < Offsets.size() ? Offsets[Track.Chunk] : Begin;
        if (!Track.Samples_Pass(Count) && Next > Begin && Next - Begin >= Count * Least_Size)
            return false;
    }
    return true;
}

/// The chunk ends no later than the media data in which it begins: GStreamer counts as many samples for every frame,
/// though one may have less. Where samples are only counted it ends just there.
uint64_t Mpeg4_Sample_Map::Last_End(const Mpeg4_Sample_Table& Table, bool Are_Bytes, uint64_t Media_End)
{
    if (Table.Chunk_Offsets.empty())
        return 0;
    const uint64_t Begin = Table.Chunk_Offsets.back();
    const bool Is_Within = Media_End != UINT64_MAX && Begin < Media_End;
    if (Table.Chunk_Runs.empty() || !Are_Bytes)
        return Is_Within && !Are_Bytes ? Media_End : Begin + 1;
    Track_Position Track = {.Table = Table};
    while (Track.Chunk_Enter())
        Track.Samples_Pass(Track.Samples_Left);
    // The walk ends behind the last chunk that still had sizes. If these ran out early, that lies
    // before the last chunk, of which at least one byte is then counted.
    const uint64_t End = std::max(Begin + 1, Track.Offset);
    return Is_Within ? std::min(End, Media_End) : End;
}

void Mpeg4_Sample_Map::Track_Add(uint32_t Track, Mpeg4_Sample_Table&& Table, uint32_t Smallest_Sample)
{
    // Chunk_Enter reads Chunk_Runs without a check, so a track without them is not taken. The
    // smallest sample must not be 0, as Chunks_Unread_Drop divides by it.
    if (!Table.Chunk_Runs.empty())
        Tracks[Track] = {.Table = std::move(Table), .Smallest_Sample = Smallest_Sample};
}

void Mpeg4_Sample_Map::Begin(uint64_t File_Size)
{
    Input_Size = File_Size;
    // The order matters: this pass sets the marks that Chunks_Repeated_Drop looks at and rewinds
    // each track, and only after both are the first chunks entered.
    for (auto& [Id, Track] : Tracks)
        Chunks_Unread_Drop(Track);
    Chunks_Repeated_Drop();
    for (auto& [Id, Track] : Tracks)
        if (Track.Chunk_Enter())
            Turns.emplace(Track.Turn, Id);
    Sample_Next();
}

/// Drops chunks that have nothing to read, and those for which the file is too small even if it is read twice.
void Mpeg4_Sample_Map::Chunks_Unread_Drop(Track_Position& Track)
{
    // A chunk that is kept has at least one sample of the smallest size. A file of 1,000,000 bytes
    // with samples of 1000 or more may keep 2001 chunks.
    auto Chunks_Left = Input_Size / Track.Smallest_Sample * 2 + 1;
    while (Chunks_Left && Track.Chunk_Enter())
    {
        auto& Offset = Track.Table.Chunk_Offsets[Track.Chunk - 1];
        if (Track.Samples_Pass(Track.Samples_Left) && Offset < Input_Size)
        {
            Chunks_Left--;
            Highest = std::max(Highest, Track.Offset);
        }
        else
            Offset |= Chunk_Dropped;
    }
    // Cuts off the chunks that were not reached, because the sizes or the allowance ran out. The
    // track is then built anew around its table, which puts its position back to the start.
    Track.Table.Chunk_Offsets.resize(Track.Chunk);
    Track = {.Table = std::move(Track.Table), .Smallest_Sample = Track.Smallest_Sample};
}

/// Of chunks at the same place only the last one is read.
void Mpeg4_Sample_Map::Chunks_Repeated_Drop()
{
    size_t Count = 0;
    for (const auto& [Id, Track] : Tracks)
        Count += Track.Table.Chunk_Offsets.size();
    std::vector<uint64_t> Offsets;
    Offsets.reserve(Count);
    for (const auto& [Id, Track] : Tracks)
        std::ranges::copy_if(Track.Table.Chunk_Offsets, std::back_inserter(Offsets),
            [](uint64_t Offset) { return !(Offset & Chunk_Dropped); });
    std::ranges::sort(Offsets);
    Lowest = Offsets.empty() ? 0 : Offsets.front();

    size_t Repeated = 0;
    // Keeps, in place, one copy of each offset that occurs more than once: 100, 200, 200, 200, 300
    // becomes just 200.
    for (size_t Index = 1; Index < Offsets.size(); Index++)
        if (Offsets[Index] == Offsets[Index - 1] && (!Repeated || Offsets[Repeated - 1] != Offsets[Index]))
            Offsets[Repeated++] = Offsets[Index];
    Offsets.resize(Repeated);
    if (!Repeated)
        return;

    std::vector<bool> Seen(Repeated);
    // Going backwards from the highest track number, the first chunk met at an offset is the one
    // to keep, and those met later are marked.
    for (auto Track = Tracks.rbegin(); Track != Tracks.rend(); ++Track)
    {
        auto& Track_Offsets = Track->second.Table.Chunk_Offsets;
        for (auto Offset = Track_Offsets.rbegin(); Offset != Track_Offsets.rend(); ++Offset)
        {
            const auto Found = std::ranges::lower_bound(Offsets, *Offset);
            if (Found == Offsets.end() || *Found != *Offset)
                continue;
            const auto Index = static_cast<size_t>(Found - Offsets.begin());
            if (Seen[Index])
                *Offset |= Chunk_Dropped;
            Seen[Index] = true;
        }
    }
}

void Mpeg4_Sample_Map::Track_Drop(uint32_t Track)
{
    const auto Dropped = Tracks.find(Track);
    if (Dropped == Tracks.end())
        return;
    // The set is searched by turn and track together, so the track's Turn must match its entry.
    // Chunk_Leave changes both at once for this reason.
    Turns.erase({Dropped->second.Turn, Track});
    Tracks.erase(Dropped);
    if (Current.Track == Track)
        Sample_Next();
}

void Mpeg4_Sample_Map::Advance()
{
    if (!Next())
        return;
    // Tables that send the reader over the same bytes again and again are not those of a recording.
    constexpr uint64_t Step_Back_Cost = 0x10000; // the least that is read from a new place, half a frame of DV
    const auto End = Current.Offset + Current.Size;
    // A step back costs the bytes read twice, but at least 0x10000. Once the sum is above the size
    // of the file, clearing the turns makes Next return null: for a file of 1 MiB that is at the
    // 17th small step.
    if (Current.Offset < Read_End)
        Read_Again += std::max(std::min(End, Read_End) - Current.Offset, Step_Back_Cost);
    Read_End = std::max(Read_End, End);
    if (Read_Again > Input_Size)
    {
        Turns.clear();
        return;
    }
    Tracks[Current.Track].Samples_Pass(1);
    Sample_Next();
}

/// Leaves the chunk that is being read: the track takes its next turn.
void Mpeg4_Sample_Map::Chunk_Leave()
{
    // The key of a set cannot change in place, so the entry is taken out and put back with the new
    // turn. A track without further chunks stays out.
    auto Turn = Turns.extract(Turns.begin());
    auto& Track = Tracks[Turn.value().second];
    if (!Track.Chunk_Enter())
        return;
    Turn.value().first = Track.Turn;
    Turns.insert(std::move(Turn));
}

/// Finds the next sample, in the current chunk or in those after it.
void Mpeg4_Sample_Map::Sample_Next()
{
    for (; !Turns.empty(); Chunk_Leave())
    {
        const auto Id = Turns.begin()->second;
        auto& Track = Tracks[Id];
        // Offsets only grow within a chunk, so when one sample begins at or behind the end of the
        // file, the rest of its chunk can be left too.
        if (!Track.Sample_Find() || Track.Offset >= Input_Size)
            continue;
        Current = {Track.Offset, Track.Table.Sizes[Track.Size_Run].Value, Id, Track.Number};
        return;
    }
}
