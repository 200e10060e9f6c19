#pragma once

#include "KeruloLib/Dv/DvDif_Drop_Judge.h"

#include <cstddef>
#include <cstdint>
#include <map>
#include <set>
#include <utility>
#include <vector>

/// What the tables of a track tell of its samples. Equal values that follow one another are kept once: most tapes
/// have frames of one size and one duration.
struct Mpeg4_Sample_Table
{
    struct Chunk_Run
    {
        uint32_t First_Chunk; ///< counted from 1
        uint32_t Samples;     ///< in each chunk, up to the next run
    };
    struct Value_Run
    {
        uint32_t Count;
        uint32_t Value;
    };

    using Value_Runs = std::vector<Value_Run>;

    struct Value_Range
    {
        uint64_t Count = 0;
        uint64_t Total = 0;
        uint32_t Smallest = 0;
        uint32_t Largest = 0;
    };

    static void Value_Add(Value_Runs& Runs, uint32_t Count, uint32_t Value)
    {
        if (!Count)
            return;
        if (!Runs.empty() && Runs.back().Value == Value && Count <= UINT32_MAX - Runs.back().Count)
            Runs.back().Count += Count;
        else
            Runs.push_back({Count, Value});
    }
    static Value_Range Range_Of(const Value_Runs& Runs);
    /// That of most samples. Of two that are equally usual it is the later one.
    static uint32_t Value_Usual(const Value_Runs& Runs);
    /// A tenth of the samples have none that is larger.
    static uint32_t Value_Low(Value_Runs Runs);

    /// Takes the time at which the samples that follow begin, and mends with it the duration of one that would last
    /// longer.
    void Duration_Check(uint64_t Time);
    /// How long all samples last. Where some have no duration the times of the fragments tell it.
    uint64_t Duration_Total() const;

    /// Forgets the samples behind the first ones.
    void Samples_Limit(uint32_t Count);

    std::vector<uint64_t> Chunk_Offsets;
    std::vector<Chunk_Run> Chunk_Runs;
    Value_Runs Sizes;
    Value_Runs Durations; ///< in the time scale of the media

private:
    uint64_t Duration_Unchecked() const;

    uint64_t Time_First = 0; ///< of the first sample
    // Up to where the durations were checked: the run, its samples, and the time.
    size_t Run_Checked = 0;
    uint32_t Samples_Checked = 0;
    uint64_t Time_Checked = 0;
};

/// Of a tape whose samples last so many units each. The last one tells nothing: no other follows it.
DvDif_Sample_Steps Sample_Steps_Of(const Mpeg4_Sample_Table::Value_Runs& Durations, double Unit);

/// When the samples of a track begin, asked in their order.
class Mpeg4_Sample_Times
{
public:
    Mpeg4_Sample_Times() = default;
    Mpeg4_Sample_Times(Mpeg4_Sample_Table::Value_Runs&& Sample_Durations, uint32_t Sample_TimeScale)
        : Durations(std::move(Sample_Durations))
        , TimeScale(Sample_TimeScale)
    {}

    bool Are_Known() const { return TimeScale && !Durations.empty(); }
    double Seconds_At(uint64_t Number);

private:
    Mpeg4_Sample_Table::Value_Runs Durations;
    uint32_t TimeScale = 0;
    size_t Run = 0;
    uint64_t First = 0; ///< sample of the run, and when it begins
    uint64_t Begin = 0;
};

/// The samples of several tracks in the order in which they are read: that of the file, but never another one than the
/// track's own. Nothing is held but the tables of the tracks; chunks and samples are found while they are read.
class Mpeg4_Sample_Map
{
public:
    struct Sample
    {
        uint64_t Offset;
        uint32_t Size;
        uint32_t Track;
        uint32_t Number; ///< within the track
    };

    /// Whether the tables tell the place of every sample. Samples are larger than the least size, or have no data.
    static bool Is_Whole(const Mpeg4_Sample_Table& Table, uint64_t Least_Size);
    /// The file should reach there for the last chunk of a track, whose sizes may count samples in place of bytes. The
    /// media data tells its own end, or Unknown.
    static uint64_t Last_End(const Mpeg4_Sample_Table& Table, bool Are_Bytes, uint64_t Media_End);

    /// Smaller samples than the smallest one are passed over.
    void Track_Add(uint32_t Track, Mpeg4_Sample_Table&& Table, uint32_t Smallest_Sample = 1);
    /// After the last track: samples that begin at the end of the file or behind it are left out.
    void Begin(uint64_t File_Size);
    void Track_Drop(uint32_t Track);
    /// Where the first of all samples lies in the file.
    uint64_t Lowest_Offset() const { return Lowest; }
    uint64_t Highest_End() const { return Highest; } ///< where the last one ends

    /// The next sample; null when there is none left.
    const Sample* Next() const { return Turns.empty() ? nullptr : &Current; }
    void Advance();

private:
    /// A track and where its next sample stands in its tables.
    struct Track_Position
    {
        bool Chunk_Enter();
        bool Samples_Pass(uint32_t Count);
        bool Sample_Find();
        uint32_t Size_Run_Left() const { return Table.Sizes[Size_Run].Count - Size_Run_Used; }

        Mpeg4_Sample_Table Table;
        uint32_t Smallest_Sample = 1;
        uint32_t Number = 0;       ///< of the next sample
        uint32_t Samples_Left = 0; ///< of its chunk
        uint64_t Offset = 0;
        uint64_t Turn = 0; ///< the offset that its chunk is read at: no chunk before those that precede it in the track
        size_t Chunk = 0;  ///< the next one
        size_t Chunk_Run = 0;
        size_t Size_Run = 0;
        uint32_t Size_Run_Used = 0;
    };

    void Chunks_Unread_Drop(Track_Position& Track);
    void Chunks_Repeated_Drop();
    void Chunk_Leave();
    void Sample_Next();

    std::map<uint32_t, Track_Position> Tracks;
    std::set<std::pair<uint64_t, uint32_t>> Turns; ///< of the tracks that have chunks left; the first one is read
    Sample Current = {};
    uint64_t Input_Size = 0;
    uint64_t Lowest = 0;
    uint64_t Highest = 0;
    uint64_t Read_End = 0; ///< where the samples read so far end
    uint64_t Read_Again = 0;
};
