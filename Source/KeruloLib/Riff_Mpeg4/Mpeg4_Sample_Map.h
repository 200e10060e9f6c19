#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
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

    static void Value_Add(Value_Runs& Runs, uint32_t Count, uint32_t Value);
    static Value_Range Range_Of(const Value_Runs& Runs);

    std::vector<uint64_t> Chunk_Offsets;
    std::vector<Chunk_Run> Chunk_Runs;
    Value_Runs Sizes;
    Value_Runs Durations; ///< in the time scale of the media
};

/// The samples of several tracks in the order in which they are read: that of the file, but never another one than the
/// track's own. Only the chunks are held; the samples of one chunk are found while it is read.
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

    void Track_Add(uint32_t Track, Mpeg4_Sample_Table&& Table);
    /// After the last track: samples that begin at the end of the file or behind it are left out.
    void Begin(uint64_t File_Size);
    void Track_Drop(uint32_t Track);
    /// Where the first of all samples lies in the file.
    uint64_t Lowest_Offset() const { return Lowest; }

    /// The next sample; null when there is none left.
    const Sample* Next() const { return Chunk_Index < Chunks.size() ? &Current : nullptr; }
    void Advance();

private:
    using Value_Runs = Mpeg4_Sample_Table::Value_Runs;

    /// Where a sample stands among the sizes of its track.
    struct Size_Position
    {
        uint32_t Run = 0;
        uint32_t Used = 0;

        bool Skip(const Value_Runs& Sizes, uint32_t Count);
    };
    struct Chunk
    {
        uint64_t Offset;
        uint64_t Turn; ///< the offset that it is read at: no chunk before those that precede it in the track
        uint32_t Track;
        uint32_t Samples;
        uint32_t Number; ///< of the first sample
        Size_Position First;
    };

    void Chunk_Enter();
    bool Sample_Find();

    std::map<uint32_t, Value_Runs> Track_Sizes;
    std::vector<Chunk> Chunks;
    size_t Chunk_Index = 0;
    Chunk Rest = {}; ///< of the current chunk, from the current sample on
    Sample Current = {};
    uint64_t Input_Size = 0;
    uint64_t Lowest = 0;
    uint64_t Read_End = 0; ///< where the samples read so far end
    uint64_t Read_Again = 0;
};
