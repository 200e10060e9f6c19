#include "KeruloLib/Riff_Mpeg4/File_Mpeg4.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace
{
/// How evenly the samples of a video follow one another.
struct Frame_Spacing
{
    double Frame = 0; ///< that each sample but the last one lasts, in the time scale; 0 when they differ
    bool Is_Last_Other = false;
};

/// Rounded durations don't tell the exact one. It is that of a usual rate, or their mean.
Frame_Spacing Frame_Spacing_Of(const Mpeg4_Sample_Table::Value_Runs& Durations, double Scale)
{
    const auto Usual = Mpeg4_Sample_Table::Value_Usual(Durations);
    Frame_Spacing Best;
    std::pair Best_Order(true, std::numeric_limits<double>::infinity());
    const auto Frame_Try = [&](double Frame, double Tolerance, bool May_Be_Piece = false) {
        constexpr double Rounding = 1e-6;
        const double Offset_Most = (May_Be_Piece ? 2 : 1) * Tolerance + Rounding;
        double Offset = 0; // of the next sample, from where it should begin
        double Earliest = 0;
        double Latest = 0;
        bool Is_Last_Other = false;
        for (const auto& Run : Durations)
        {
            const double Next = Offset + Run.Count * (Run.Value - Frame);
            Is_Last_Other = &Run == &Durations.back() && Run.Count == 1 && std::abs(Next) > Offset_Most;
            if (Is_Last_Other)
                break;
            Offset = Next;
            Earliest = std::min(Earliest, Offset);
            Latest = std::max(Latest, Offset);
        }
        const std::pair Order(Is_Last_Other, May_Be_Piece ? (Latest - Earliest) / 2 : std::max(Latest, -Earliest));
        if (Order.second > Tolerance + Rounding || Order >= Best_Order)
            return;
        Best = {Frame, Is_Last_Other};
        Best_Order = Order;
    };
    if (!Usual)
        return Best;

    const double Unit = std::max(Scale / 1000, 1.0);
    const double Tolerance = std::min(Unit, 0.501 * Usual);
    Frame_Try(Usual, Tolerance);
    // Where a unit is a frame the track may be a piece, which begins anywhere between two roundings.
    for (const double Rate : {24000 / 1001.0, 24.0, 25.0, 29.97, 30000 / 1001.0, 30.0, 50.0, 60000 / 1001.0, 60.0})
        if (std::abs(Scale / Rate - Usual) <= Tolerance)
            Frame_Try(Scale / Rate, Tolerance, Usual == 1 && Scale > Rate);
    const auto Range = Mpeg4_Sample_Table::Range_Of(Durations);
    if (Range.Count > 1)
        Frame_Try(static_cast<double>(Range.Total - Durations.back().Value) / static_cast<double>(Range.Count - 1),
            Unit); // the mean is itself off by the rounding at the end
    return Best;
}

/// Makes room for a table's entries and no more; false when the track has that table already.
template<class Entry>
bool Table_Begin(std::vector<Entry>& Table, size_t Count)
{
    if (!Table.empty())
        return false;
    Table.reserve(Count);
    return true;
}
}

/// Reads how many entries a table has, or what the atom has room for when that is less.
uint32_t File_Mpeg4::Table_Count_Read(size_t Entry_Size)
{
    const uint64_t Count = Buffer_Read_Int32BE();
    return Table_Entries_Take(std::min<uint64_t>(Count, Span_Left() / Entry_Size));
}

uint32_t File_Mpeg4::Table_Entries_Take(uint64_t Count)
{
    // DV has four entries at most for a frame, which is 120,000 bytes or more; half a day of it reaches the maximum.
    const auto Limit = std::clamp<uint64_t>(Media_Size() / 64, 1000000, 5000000);
    const auto Taken = std::min(Count, Limit - std::min(Limit, Table_Entries_Read));
    Table_Entries_Read += Taken;
    return static_cast<uint32_t>(Taken);
}

void File_Mpeg4::Chunk_Offsets_Read()
{
    Buffer_Skip_Bytes(4); // version and flags
    const auto Count = Table_Count_Read(4);
    auto& Offsets = Track_Current().Samples.Chunk_Offsets;
    if (!Table_Begin(Offsets, Count))
        return;
    for (size_t Index = 0; Index < Count; Index++)
        Offsets.push_back(Buffer_Read_Int32BE());
}

void File_Mpeg4::Chunk_Offsets64_Read()
{
    Buffer_Skip_Bytes(4); // version and flags
    const auto Count = Table_Count_Read(8);
    auto& Offsets = Track_Current().Samples.Chunk_Offsets;
    if (!Table_Begin(Offsets, Count))
        return;
    for (size_t Index = 0; Index < Count; Index++)
        Offsets.push_back(Buffer_Read_Int64BE());
}

void File_Mpeg4::Sample_To_Chunk_Read()
{
    Buffer_Skip_Bytes(4); // version and flags
    const auto Count = Table_Count_Read(12);
    auto& Runs = Track_Current().Samples.Chunk_Runs;
    if (!Table_Begin(Runs, Count))
        return;
    for (size_t Index = 0; Index < Count; Index++)
    {
        const auto First_Chunk = Buffer_Read_Int32BE();
        Runs.push_back({First_Chunk, Buffer_Read_Int32BE()});
        Buffer_Skip_Bytes(4); // sample description
    }
}

void File_Mpeg4::Sample_Sizes_Read()
{
    Buffer_Skip_Bytes(4); // version and flags
    const auto Size = Buffer_Read_Int32BE();
    auto& Sizes = Track_Current().Samples.Sizes;
    auto Count = Size ? Buffer_Read_Int32BE() : Table_Count_Read(4);
    if (!Table_Begin(Sizes, Size ? 1 : Count))
        return;
    if (Size)
        Mpeg4_Sample_Table::Value_Add(Sizes, Count, Size);
    else
        for (; Count; Count--)
            Mpeg4_Sample_Table::Value_Add(Sizes, 1, Buffer_Read_Int32BE());
    if (!Span_Is_Healthy())
        return;
    Sample_Sizes_Describe(Sizes);
    if (Stream_Current().Kind == Stream_Kind::Video)
        Frame_Count_Raise(Stream_Current().Pos, Mpeg4_Sample_Table::Range_Of(Sizes).Count);
}

/// What the sizes of all samples tell of the current stream.
void File_Mpeg4::Sample_Sizes_Describe(const Value_Runs& Sizes)
{
    const auto Range = Mpeg4_Sample_Table::Range_Of(Sizes);
    if (Range.Count > 1 && Field_Get(Generic_Field::BitRate_Mode).empty())
        Field_Set(Generic_Field::BitRate_Mode, Range.Largest > Range.Smallest * 1.0099999999999998 ? u"VBR" : u"CBR");
    const bool Are_Samples_Counted = Range.Largest == 1 && Packet_Samples; // in place of bytes
    if (Range.Total)
        Field_Set(Generic_Field::StreamSize,
            Are_Samples_Counted ? Range.Count * Packet_Size / Packet_Samples
                                : Range.Total * std::max<uint64_t>(Pcm_Factor_Find(Range.Total), 1),
            Field_Write::Replace);
}

/// Tables of uncompressed audio may count the bytes of one channel, or something else, as the sample: the duration
/// tells by how much the size is too small. 0 when nothing does.
uint64_t File_Mpeg4::Pcm_Factor_Find(uint64_t Size) const
{
    const auto Place = Stream_Current();
    if (Place.Kind != Stream_Kind::Audio)
        return 0;
    const auto& Codec = Field_Get(Generic_Field::CodecID);
    if (Codec != u"raw " && !Library_Settings::Get().Codec_Table_Lookup(Codec, 4).starts_with(u"PCM"))
        return 0;

    const auto Number = [this, Place](Field_Ref Field) { return Stream_Field_Get(Place.Pos, Field).UInt32_Parse(); };
    const auto Expected = double{1} * Number(Audio_Channel_s_) * Number(Audio_SamplingRate) * Number(Audio_Resolution) *
                          Number(Audio_Duration) / 8 / 1000;
    for (uint64_t Factor = 1; Factor <= 32; Factor++)
    {
        const auto Corrected = static_cast<double>(Size) * static_cast<double>(Factor);
        if (Corrected > Expected * 0.995 && Corrected < Expected * 1.005)
            return Factor;
    }
    return 0;
}

void File_Mpeg4::Time_To_Sample_Read()
{
    Buffer_Skip_Bytes(4); // version and flags
    auto& Durations = Track_Current().Samples.Durations;
    auto Count = Table_Count_Read(8);
    if (!Table_Begin(Durations, Count))
        return;
    for (; Count; Count--)
    {
        const auto Samples = Buffer_Read_Int32BE();
        Mpeg4_Sample_Table::Value_Add(Durations, Samples, Buffer_Read_Int32BE());
    }
    if (!Span_Is_Healthy())
        return;
    if (!Media_Duration_Ms)
        Media_Duration_Set(Mpeg4_Sample_Table::Range_Of(Durations).Total); // the header was written before the media
    if (Stream_Current().Kind == Stream_Kind::Video)
        Sample_Durations_Describe(Durations);
}

void File_Mpeg4::Media_Duration_Set(uint64_t Duration)
{
    const auto Milliseconds = Media_TimeScale ? static_cast<double>(Duration) * 1000 / Media_TimeScale : 0;
    Media_Duration_Ms = Milliseconds < UINT32_MAX ? static_cast<uint32_t>(Milliseconds) : 0;
    if (Media_Duration_Ms)
        Field_Set(Generic_Field::Duration, Media_Duration_Ms, Field_Write::Replace);
}

/// Several tables tell how many frames there should be; the one that tells less has lost some.
void File_Mpeg4::Frame_Count_Raise(size_t Video_Pos, uint64_t Count)
{
    if (Count > Stream_Field_Get(Video_Pos, Video_FrameCount).UInt64_Parse())
        Stream_Field_Set(Video_Pos, Video_FrameCount, Count, Field_Write::Replace);
}

/// What the durations of all samples tell of the current Video stream.
void File_Mpeg4::Sample_Durations_Describe(const Value_Runs& Durations)
{
    constexpr auto Replace = Field_Write::Replace;
    const auto TimeScale = static_cast<float>(Media_TimeScale);
    const auto Range = Mpeg4_Sample_Table::Range_Of(Durations);
    const auto Pos = Stream_Current().Pos;
    Frame_Count_Raise(Pos, Range.Count);
    if (!Media_TimeScale)
        return;

    const auto Spacing = Frame_Spacing_Of(Durations, Media_TimeScale);
    if (Spacing.Frame > 0)
    {
        if (Spacing.Is_Last_Other)
            Stream_Field_Set(Pos, Video_Duration_LastFrame,
                Text_String::Number_Make(Durations.back().Value * 1000.0 / Media_TimeScale, 0), Replace);
        Stream_Field_Set(Pos, Video_FrameRate, TimeScale / static_cast<float>(Spacing.Frame), Replace);
        Stream_Field_Set(Pos, Video_FrameRate_Mode, u"CFR", Replace);
        return;
    }
    if (!Range.Smallest)
        return;
    Stream_Field_Set(Pos, Video_FrameRate_Minimum, TimeScale / static_cast<float>(Range.Largest), Replace);
    Stream_Field_Set(Pos, Video_FrameRate_Maximum, TimeScale / static_cast<float>(Range.Smallest), Replace);
    if (Media_Duration_Ms)
        Stream_Field_Set(Pos, Video_FrameRate,
            static_cast<float>(Range.Count) / static_cast<float>(Media_Duration_Ms) * 1000, Replace);
    Stream_Field_Set(Pos, Video_FrameRate_Mode, u"VFR", Replace);
}
