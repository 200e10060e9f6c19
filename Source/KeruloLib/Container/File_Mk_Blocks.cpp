#include "KeruloLib/Container/File_Mk.h"
#include "KeruloLib/Dv/File_DvDif.h"

#include <algorithm>
#include <utility>

namespace
{
constexpr uint64_t Blocks_Fed = 300; ///< of a track whose parser never has enough
constexpr size_t Times_Kept = 41;
}

void File_Mk::Cluster_Begin()
{
    Cluster_Time = 0;
    if (std::exchange(Clusters_Started, true))
        return;
    for (auto& [Number, Track] : Tracks)
    {
        Track.Searching_Payload = Track.Parser && !Track.Parser->Is_Finished();
        Is_Tape |= Settings->DvDif_Analysis_Read() && dynamic_cast<File_DvDif*>(Track.Parser.get());
        Track.Searching_Time_First = Track.Kind == Stream_Kind::Video || Track.Kind == Stream_Kind::Audio;
        Track.Searching_Times =
            Track.Kind == Stream_Kind::Video && Stream_Field_Get(Track.Pos, Video_FrameRate).empty();
    }
    Tracks_Waiting_Update();
}

/// Nothing more is read when every track has told what it has to.
void File_Mk::Tracks_Waiting_Update()
{
    const auto Is_Waiting = [](const auto& Row) {
        const Mk_Track& Track = Row.second;
        return Track.Searching_Payload || Track.Searching_Times || Track.Searching_Time_First;
    };
    if (std::ranges::none_of(Tracks, Is_Waiting))
        Parse_Finish();
}

void File_Mk::Cluster_Time_Read()
{
    Cluster_Time = static_cast<int64_t>(std::min<uint64_t>(Integer_Read(), INT64_MAX / 2));
}

void File_Mk::Block_Read()
{
    const auto Found = Tracks.find(Buffer_Read_Ebml_Size());
    if (Found == Tracks.end())
        return;
    auto& Track = Found->second;
    Track.Block_Count++;
    if (!Track.Searching_Payload && !Track.Searching_Times && !Track.Searching_Time_First)
        return;
    const int64_t Time = Cluster_Time + static_cast<int16_t>(Buffer_Read_Int16BE());
    const auto Flags = Buffer_Read_Int8();
    if (!Span_Is_Healthy())
        return;

    if (std::exchange(Track.Searching_Time_First, false))
        Track.Time_First = Time;
    if (Track.Searching_Times)
    {
        Track.Times.push_back(Time);
        Track.Searching_Times = Track.Times.size() < Times_Kept;
    }
    if (Track.Searching_Payload)
        for (const size_t Size : Lace_Sizes_Read(Flags >> 1 & 3))
            if (Track.Searching_Payload)
                Frame_Feed(Track, Size);
    Buffer_Skip_Rest();
    Tracks_Waiting_Update();
}

/// The sizes of the block's frames.
std::vector<size_t> File_Mk::Lace_Sizes_Read(uint8_t Lacing)
{
    enum : uint8_t
    {
        None,
        Xiph,
        Fixed,
        Ebml,
    };
    if (Lacing == None)
        return {Span_Left()};
    const size_t Count = Buffer_Read_Int8();
    if (Lacing == Fixed)
        return std::vector<size_t>(Count + 1, Span_Left() / (Count + 1));

    std::vector<size_t> Sizes;
    uint64_t Sum = 0;
    for (size_t Frame = 0; Frame < Count && Span_Is_Healthy(); Frame++)
    {
        uint64_t Size = 0;
        if (Lacing == Xiph)
            for (uint8_t Byte = 255; Byte == 255 && Span_Is_Healthy(); Size += Byte)
                Byte = Buffer_Read_Int8();
        else
            Size = Sizes.empty() ? Buffer_Read_Ebml_Size()
                                 : Sizes.back() + static_cast<uint64_t>(Buffer_Read_Ebml_Signed());
        if (Size > Span_Left())
            return {SIZE_MAX}; // nothing fits
        Sizes.push_back(Size);
        Sum += Size;
    }
    if (!Span_Is_Healthy())
        return {};
    Sizes.push_back(Sum <= Span_Left() ? Span_Left() - Sum : SIZE_MAX);
    return Sizes;
}

void File_Mk::Frame_Feed(Mk_Track& Track, size_t Size)
{
    const bool Is_Compressed = Track.Compression != Compression_None && Track.Compression != Compression_Header;
    if (Is_Compressed || Size > Span_Left())
    {
        Track.Searching_Payload = false;
        return;
    }
    Demux_Send(Buffer_Data + Buffer_Cursor + Span_Offset, Size);
    auto* const Dv = dynamic_cast<File_DvDif*>(Track.Parser.get());
    if (Dv)
        Dv->Sample_Begin(Track.Block_Count - 1);
    if (Track.Compression == Compression_Header && !Track.Stripped_Header.empty())
    {
        auto Frame = Track.Stripped_Header;
        const auto Rest = Buffer_Read_Span(Size);
        Frame.insert(Frame.end(), Rest.begin(), Rest.end());
        Subparser_Feed_Buffer(Track.Parser.get(), Frame.data(), Frame.size());
    }
    else
        Subparser_Feed_Bytes(Track.Parser.get(), Size);
    // Every frame of a tape counts.
    const bool Is_Enough =
        Dv ? Dv->Is_Finished()
           : Track.Parser->Is_Filled() || Track.Parser->Is_Finished() || Track.Block_Count >= Blocks_Fed;
    Track.Searching_Payload = !Is_Enough;
}
