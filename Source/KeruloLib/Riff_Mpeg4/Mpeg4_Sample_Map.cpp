#include "KeruloLib/Riff_Mpeg4/Mpeg4_Sample_Map.h"

#include <algorithm>
#include <tuple>

void Mpeg4_Sample_Table::Value_Add(Value_Runs& Runs, uint32_t Count, uint32_t Value)
{
    if (!Count)
        return;
    if (!Runs.empty() && Runs.back().Value == Value && Count <= UINT32_MAX - Runs.back().Count)
        Runs.back().Count += Count;
    else
        Runs.push_back({Count, Value});
}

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

/// Passes over samples; false when none of them has any bytes.
bool Mpeg4_Sample_Map::Size_Position::Skip(const Value_Runs& Sizes, uint32_t Count)
{
    bool Has_Bytes = false;
    while (Count && Run < Sizes.size())
    {
        const auto Taken = std::min(Count, Sizes[Run].Count - Used);
        Has_Bytes |= Sizes[Run].Value != 0;
        Count -= Taken;
        Used += Taken;
        if (Used == Sizes[Run].Count)
        {
            Run++;
            Used = 0;
        }
    }
    return Has_Bytes;
}

void Mpeg4_Sample_Map::Track_Add(uint32_t Track, Mpeg4_Sample_Table&& Table)
{
    if (Table.Chunk_Runs.empty())
        return;
    auto& Sizes = Track_Sizes[Track] = std::move(Table.Sizes);
    Chunks.reserve(Chunks.size() + Table.Chunk_Offsets.size());
    Size_Position Position;
    uint32_t Number = 0;
    size_t Run = 0;
    uint64_t Turn = 0;
    for (size_t Index = 0; Index < Table.Chunk_Offsets.size() && Position.Run < Sizes.size(); Index++)
    {
        if (Index && Run + 1 < Table.Chunk_Runs.size() && Table.Chunk_Runs[Run + 1].First_Chunk <= Index + 1)
            Run++;
        const auto Samples = std::max(Table.Chunk_Runs[Run].Samples, uint32_t{1});
        const auto First = Position;
        const auto Offset = Table.Chunk_Offsets[Index];
        Turn = std::max(Turn, Offset);
        if (Position.Skip(Sizes, Samples))
            Chunks.push_back({Offset, Turn, Track, Samples, Number, First});
        Number += Samples;
    }
}

void Mpeg4_Sample_Map::Begin(uint64_t File_Size)
{
    Input_Size = File_Size;
    const auto Sort_By = [this](uint64_t Chunk::*Place) {
        std::ranges::sort(Chunks, {},
            [Place](const Chunk& Listed) { return std::tuple(Listed.*Place, Listed.Track, Listed.Number); });
    };
    Sort_By(&Chunk::Offset);
    // Of chunks at the same place only the last one is read.
    const auto Same = [](const Chunk& First, const Chunk& Second) { return First.Offset == Second.Offset; };
    Chunks.erase(Chunks.begin(), std::unique(Chunks.rbegin(), Chunks.rend(), Same).base());
    Chunks.shrink_to_fit();
    Lowest = Chunks.empty() ? 0 : Chunks.front().Offset;
    Sort_By(&Chunk::Turn);
    Chunk_Index = 0;
    Chunk_Enter();
}

void Mpeg4_Sample_Map::Track_Drop(uint32_t Track)
{
    Track_Sizes.erase(Track);
    if (Next() && Current.Track == Track)
        Chunk_Enter();
}

void Mpeg4_Sample_Map::Advance()
{
    if (!Next())
        return;
    // Tables that send the reader over the same bytes again and again are not those of a recording.
    const auto End = Current.Offset + Current.Size;
    if (Current.Offset < Read_End)
        Read_Again += std::min(End, Read_End) - Current.Offset;
    Read_End = std::max(Read_End, End);
    if (Read_Again > Input_Size)
    {
        Chunk_Index = Chunks.size();
        return;
    }

    Rest.Offset = End;
    Rest.Samples--;
    Rest.Number++;
    Rest.First.Skip(Track_Sizes[Current.Track], 1);
    if (!Sample_Find())
    {
        Chunk_Index++;
        Chunk_Enter();
    }
}

/// Goes to the first sample of the current chunk, or of the first one after it that has any.
void Mpeg4_Sample_Map::Chunk_Enter()
{
    for (; Chunk_Index < Chunks.size(); Chunk_Index++)
    {
        Rest = Chunks[Chunk_Index];
        if (Sample_Find())
            return;
    }
}

/// Finds the next sample with bytes in the rest of the current chunk.
bool Mpeg4_Sample_Map::Sample_Find()
{
    const auto Sizes = Track_Sizes.find(Rest.Track);
    if (Sizes == Track_Sizes.end() || Rest.Offset >= Input_Size)
        return false;
    const auto& Runs = Sizes->second;
    while (Rest.Samples && Rest.First.Run < Runs.size())
    {
        const auto& Run = Runs[Rest.First.Run];
        if (Run.Value)
        {
            Current = {Rest.Offset, Run.Value, Rest.Track, Rest.Number};
            return true;
        }
        const auto Empty = std::min(Rest.Samples, Run.Count - Rest.First.Used);
        Rest.First.Skip(Runs, Empty);
        Rest.Samples -= Empty;
        Rest.Number += Empty;
    }
    return false;
}
