#include "KeruloLib/Container/Codec_Parser.h"
#include "KeruloLib/Container/File_Mk.h"
#include "KeruloLib/Dv/Dv_Tracks.h"

#include <algorithm>
#include <ranges>
#include <utility>

namespace
{
constexpr uint64_t Blocks_Fed = 300;      ///< of a track whose parser never has enough
constexpr uint64_t Blocks_Examined = 100; ///< for a tape whose entry was lost
constexpr uint8_t Lacing_Flags = 6;       ///< among the flags of a block
constexpr size_t Times_Kept = 41;
constexpr size_t Stripped_Header_Maximum = 1024; ///< no codec's frames begin with as many bytes that never change
}

void File_Mk::Cluster_Begin()
{
    Cluster_Time = 0;
    Blocks_Await();
}

void File_Mk::Blocks_Await()
{
    if (std::exchange(Clusters_Started, true))
        return;
    for (auto& [Number, Track] : Tracks)
    {
        Track.Searching_Payload = Track.Parser && !Track.Parser->Is_Finished();
        Track.Searching_Codec = Track.Kind == Stream_Kind::Video && !Track.Parser;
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
        return Track.Searching_Payload || Track.Searching_Times || Track.Searching_Time_First || Track.Searching_Codec;
    };
    const auto Is_Video = [](const auto& Row) { return Row.second.Kind == Stream_Kind::Video; };
    const bool Is_Entry_Lost =
        Settings->DvDif_Analysis_Read() && Blocks_Searched < Blocks_Examined && std::ranges::none_of(Tracks, Is_Video);
    Is_Tape_Possible =
        Is_Entry_Lost || std::ranges::any_of(Tracks, [](const auto& Row) { return Is_Tape(Row.second); });
    if (!Is_Entry_Lost && std::ranges::none_of(Tracks, Is_Waiting))
        Lengths_Seek();
}

/// Whether tags tell how long each track is, and how large where that is sought.
bool File_Mk::Lengths_Known() const
{
    return std::ranges::all_of(Tracks, [this](const auto& Row) {
        const auto Told = Lengths_Told.find(Row.second.Uid);
        return Row.second.Kind == Stream_Kind::Text ||
               (Told != Lengths_Told.end() && (Told->second.Bytes || !Is_Size_Sought(Row.second)));
    });
}

/// The bit rate of an MP3 follows from its size where it is a variable one, and no header of the stream tells it.
bool File_Mk::Is_Size_Sought(const Mk_Track& Track)
{
    const auto Is = [&](Audio_Field Field, std::u16string_view Value) {
        return Track.Parser->Stream_Field_Get(0, Field) == Value;
    };
    return Track.Kind == Stream_Kind::Audio && Track.Parser && Is(Audio_Format, u"MPEG Audio") &&
           Is(Audio_BitRate_Mode, u"VBR") && Is(Audio_BitRate, u"");
}

/// Once everything else is known. The tags may stand behind the blocks; without them the last blocks tell it.
void File_Mk::Lengths_Seek()
{
    if (!Lengths_Known() && Tags_Position > Span_Position())
    {
        Span_Stack_Save();
        Parse_Jump(Tags_Position);
    }
    else if (!Last_Blocks_Wanted())
        Parse_Finish();
}

/// Whether the file is read on up to its last blocks.
bool File_Mk::Last_Blocks_Wanted() const
{
    return !Lengths_Known() && Library_Settings::Get().ParseSpeed_Read() >= 1;
}

/// At the end of the file: whether to go back to the blocks that were passed over.
bool File_Mk::Saved_Position_Wanted()
{
    Read_From = std::exchange(Tags_Position, 0);
    return Last_Blocks_Wanted();
}

void File_Mk::Cluster_Time_Read()
{
    Cluster_Time = static_cast<int64_t>(std::min<uint64_t>(Integer_Read(), INT64_MAX / 2));
}

void File_Mk::Block_Read()
{
    const auto Number = Buffer_Read_Ebml_Size();
    const int64_t Time = Cluster_Time + static_cast<int16_t>(Buffer_Read_Int16BE());
    const auto Flags = Buffer_Read_Int8();
    if (!Span_Is_Healthy())
        return;
    Blocks_Await(); // where the header of the first cluster was lost
    Codec_Search(Number);
    const auto Found = Tracks.find(Number);
    if (Found == Tracks.end())
    {
        Buffer_Skip_Rest();
        Tracks_Waiting_Update();
        return;
    }
    auto& Track = Found->second;
    Span_Code = Number; // which names what is demultiplexed
    const double Begin = Milliseconds(static_cast<double>(Time));
    Block_Begin = Begin;
    Track.Frame_Times.Add(Begin);
    if (Flags & Lacing_Flags && Span_Left()) // the number of the frames behind the first one
        Track.Frame_Times.Add(Begin + Buffer_Peek_Int8() * Track.Frame_Times.Frame_Length);
    Track.Bytes += Span_Left();
    if (!Track.Block_Count++)
        Dv_Track_Begin(Track.Parser.get(), std::views::values(Tracks), &Mk_Track::Pos);
    if (!Track.Searching_Payload && !Track.Searching_Times && !Track.Searching_Time_First && !Track.Searching_Codec)
        return;

    if (std::exchange(Track.Searching_Time_First, false))
        Track.Time_First = Time;
    if (Track.Searching_Times)
    {
        Track.Times.push_back(Time);
        Track.Searching_Times = Track.Times.size() < Times_Kept;
    }
    Track.Time = Begin;
    if (Track.Searching_Payload)
        for (const size_t Size : Lace_Sizes_Read((Flags & Lacing_Flags) >> 1))
            if (Track.Searching_Payload)
                Frame_Feed(Track, Size);
    Buffer_Skip_Rest();
    Tracks_Waiting_Update();
}

/// The last subtitle may be shown for longer than everything else lasts. GStreamer tells it before the block, which
/// begins little later than the one before it.
void File_Mk::Block_Duration_Read()
{
    Blocks_End = std::max(Blocks_End, Block_Begin + Milliseconds(static_cast<double>(Integer_Read())));
}

/// A video code that no parser belongs to may be one for DV, and so may be a track whose entry was lost: the first
/// frame tells.
void File_Mk::Codec_Search(uint64_t Number)
{
    const auto Found = Tracks.find(Number);
    const auto* const Frame = Buffer_Data + Buffer_Cursor + Span_Offset;
    if (Found == Tracks.end())
        Blocks_Searched++;
    else if (!Found->second.Searching_Codec || !Span_Left())
        return;
    else
        Found->second.Searching_Codec = false;
    if (!Is_Dv_Frame({Frame, Span_Left()}, Span_Left()))
        return;
    auto& Track = Tracks[Number];
    const bool Is_Listed = Track.Kind != Stream_Kind::None;
    if (!Is_Listed)
    {
        Track.Kind = Stream_Kind::Video;
        Track.Pos = Stream_Create(Stream_Kind::Video).Pos;
        Track.Searching_Time_First = true;
        Stream_Field_Set(Track.Pos, Video_ID, Number);
    }
    Track.Parser = Codec_Parser_Make(*this, {Stream_Kind::Video, Track.Pos}, u"DV", {});
    Subparser_Open(Track.Parser.get(), Input_Size);
    Dv_Track_Begin(Track.Parser.get(), std::views::values(Tracks), &Mk_Track::Pos, Is_Listed);
    Track.Searching_Payload = true;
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
    if (Is_Compressed || Size > Span_Left() || Track.Stripped_Header.size() > Stripped_Header_Maximum)
    {
        Track.Searching_Payload = false;
        return;
    }
    auto& Parser = *Track.Parser;
    const bool Is_Taped = Is_Tape(Track);
    if (Is_Taped)
        Tape_Sample_Begin(Track, Size);
    else
        Parser.Sample_Begin(Track.Samples++, {});
    if (Track.Compression == Compression_Header && !Track.Stripped_Header.empty())
    {
        auto Frame = Track.Stripped_Header;
        const auto Rest = Buffer_Read_Span(Size);
        Frame.insert(Frame.end(), Rest.begin(), Rest.end());
        Demux_Send(Frame.data(), Frame.size());
        Subparser_Feed_Buffer(&Parser, Frame.data(), Frame.size());
    }
    else
    {
        Demux_Send(Buffer_Data + Buffer_Cursor + Span_Offset, Size);
        Subparser_Feed_Bytes(&Parser, Size);
    }
    if (Is_Taped && Size)
        Track.Covered = Track.Time += Parser.Frame_Seconds() * 1000;
    const bool Is_Enough = Track.Block_Count >= Blocks_Fed &&
                           (Track.Kind != Stream_Kind::Audio || Library_Settings::Get().ParseSpeed_Read() < 1);
    Track.Searching_Payload = Parser.Is_All_Wanted() || !(Parser.Is_Filled() || Parser.Is_Finished() || Is_Enough);
}
