/*
 * Reads the headers of MPEG-4 Visual and works out the duration from the times of the pictures.
 * Layer_Read fills Video, which the picture headers need to be parsed; group headers set the clock
 * that Picture_Time_Count moves on. After enough pictures the fields are filled, and in a long
 * stream the parser jumps close to the end, where pictures are read only for their times.
 * Streams_Conclude then takes the span from the earliest to the latest time and adds the length of
 * one picture.
 */
#include "KeruloLib/Video/File_Mpeg4v.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace
{
constexpr uint64_t End_Size = 1024 * 1024; ///< what is read of the end of a long stream
constexpr size_t Times_Minimum = 5;        ///< that show a frame rate
}

File_Mpeg4v::File_Mpeg4v()
{
    Sync_Budget = 64 * 1024;
    Error_Factor = 2;
    // Also limits how many times are kept for Picture_Increment.
    Frame_Count_Limit = 30;
}

void File_Mpeg4v::Input_Jumped()
{
    // The seconds can't be carried over a gap. Times are ignored until the next group header sets
    // the clock again, while Time_First keeps its value from the beginning.
    Second.reset();
}

// ---- Elements

bool File_Mpeg4v::Code_Wanted(uint8_t Code) const
{
    switch (Code)
    {
    case 0:
    case Layer_First:
    case Sequence_Begin:
    case Visual_Object:
        return true;
    case Sequence_End:
        return Sequence_Seen;
    case User_Data:
        return Sequence_Seen || Visual_Object_Seen || Video;
    case Group_Header:
        return Video.has_value();
    case Picture:
        // The fields of a picture depend on the layer, so pictures wait for one unless the stream
        // is known to begin with a picture.
        return Video || Begins_With_Picture;
    default:
        return Code >= System_First || (Code <= Layer_Last && Visual_Object_Seen);
    }
}

void File_Mpeg4v::Span_Data_Read()
{
    // The ranges are tested in ascending order, and the second test relies on the first having
    // returned.
    if (Span_Code <= Video_Object_Last)
    {
        Zeros_Expect();
        return;
    }
    if (Span_Code <= Layer_Last)
    {
        Layer_Read();
        return;
    }
    switch (Span_Code)
    {
    case Sequence_Begin:
        Sequence_Begin_Read();
        break;
    case User_Data:
        User_Data_Read();
        break;
    case Group_Header:
        Group_Header_Read();
        break;
    case Visual_Object:
        Visual_Object_Read();
        break;
    case Picture:
        Picture_Read();
        break;
    default:
        if (Span_Code > Stuffing_Last)
            Span_Data_Short();
        break;
    }
}

void File_Mpeg4v::Sequence_Begin_Read()
{
    const auto Read = Buffer_Read_Int8();
    Zeros_Expect();
    if (!Span_Is_Healthy())
        return;
    Profile_Level = Read;
    Sequence_Seen = true;
}

void File_Mpeg4v::Visual_Object_Read()
{
    // Without a version of its own the object keeps the one known before. Layer_Read falls back on
    // it in the same way.
    uint8_t Version = Visual_Object_Version;
    Bits_Attach();
    if (Bits_Read_Flag())
    {
        Version = Bits_Read_U8(4);
        Bits_Skip(3);
    }
    const auto Type = Bits_Read_U8(4);
    if (Type == 1 || Type == 2) // video and still texture
    {
        if (Bits_Read_Flag())
        {
            Bits_Skip(4);
            if (Bits_Read_Flag())
                Bits_Skip(24); // colours
        }
        Zeros_Expect();
    }
    if (!Span_Is_Healthy())
        return;
    Visual_Object_Version = Version;
    Visual_Object_Seen = true;
}

/// The bits that vop_time_increment takes.
size_t File_Mpeg4v::Layer::Increment_Bits() const
{
    // The increment runs from 0 to the resolution minus one: 25 needs 5 bits, 30000 needs 15, and
    // 1 still takes one bit. A wrong width would shift everything behind it in the picture header.
    return Time_Resolution ? std::max<size_t>(1, std::bit_width(Time_Resolution - 1U)) : 0;
}

void File_Mpeg4v::Layer_Read()
{
    // Collected in a local layer, so a broken header leaves the earlier one in Video.
    Layer Read;
    Bits_Attach();
    Bits_Skip_Flag();
    const auto Object_Type = Bits_Read_U8(8);
    uint8_t Version = Visual_Object_Version;
    if (Bits_Read_Flag())
    {
        Version = Bits_Read_U8(4);
        Bits_Skip(3);
    }
    Read.Aspect_Ratio = Bits_Read_U8(4);
    if (Read.Aspect_Ratio == 15)
    {
        Read.Pixel_Width = Bits_Read_U8(8);
        Read.Pixel_Height = Bits_Read_U8(8);
    }
    Read.Low_Delay = Object_Type == 1; // the simple object type has no B pictures
    if (Bits_Read_Flag())
    {
        Read.Chroma_Format = Bits_Read_U8(2);
        Read.Low_Delay = Bits_Read_Flag();
        if (Bits_Read_Flag()) // bit rate and buffer
            for (const size_t Size : {15, 15, 15, 14, 15})
            {
                // The values are split so that a marker bit follows each part; 14 covers two short
                // fields that share one marker.
                Bits_Skip(Size);
                Bits_Expect_One();
            }
    }
    // Other shapes than the rectangle have no size here.
    if (Bits_Read_U8(2))
    {
        Span_Mark_Broken();
        return;
    }
    Bits_Expect_One();
    // Has to be read before the fixed increment, whose width Increment_Bits derives from it.
    Read.Time_Resolution = Bits_Read_U16(16);
    Bits_Expect_One();
    if (Bits_Read_Flag())
        Read.Fixed_Increment = Bits_Read_U32(Read.Increment_Bits());
    Bits_Expect_One();
    Read.Width = Bits_Read_U16(13);
    Bits_Expect_One();
    Read.Height = Bits_Read_U16(13);
    Bits_Expect_One();
    Read.Interlaced = Bits_Read_Flag();
    Bits_Skip_Flag();
    // Version 1 knows only static sprites and uses one bit; global motion needs the second.
    Read.Sprite_Kind = static_cast<Sprite>(Bits_Read_U8(Version == 1 ? 1 : 2));
    if (Read.Sprite_Kind == Sprite::Static)
        for (int Value = 0; Value < 4; Value++)
        {
            Bits_Skip(13);
            Bits_Expect_One();
        }
    if (Read.Sprite_Kind == Sprite::Static || Read.Sprite_Kind == Sprite::Global_Motion)
    {
        Read.Warping_Points = Bits_Read_U8(6);
        // Static sprites have one flag more than global motion.
        Bits_Skip(Read.Sprite_Kind == Sprite::Static ? 4 : 3);
    }
    if (Bits_Read_Flag())
    {
        Bits_Skip(4);
        Read.Pixel_Bits = Bits_Read_U8(4);
    }
    Read.Mpeg_Quantisation = Bits_Read_Flag();
    if (Read.Mpeg_Quantisation)
    {
        if (Bits_Read_Flag())
            Read.Intra_Matrix = Matrix_Read();
        if (Bits_Read_Flag())
            Read.Non_Intra_Matrix = Matrix_Read();
    }
    if (Version != 1)
        Read.Quarter_Pixel = Bits_Read_Flag();
    // The flag in the stream turns the estimation off, hence the negation.
    Read.Complexity_Estimated = !Bits_Read_Flag();
    if (Read.Complexity_Estimated)
        Read.Complexity = Estimation_Read();
    Bits_Skip_Flag();
    Read.Data_Partitioned = Bits_Read_Flag();
    if (Read.Data_Partitioned)
        Read.Reversible_Codes = Bits_Read_Flag();
    if (Version != 1)
    {
        Read.New_Prediction = Bits_Read_Flag();
        if (Read.New_Prediction)
            Bits_Skip(3);
        Read.Reduced_Resolution = Bits_Read_Flag();
    }
    if (Bits_Read_Flag()) // scalability
        Bits_Skip(27);
    Bits_Detach();

    const unsigned Width = Read.Width;
    const unsigned Height = Read.Height;
    // Rejects empty sizes and shapes beyond 10:1, which are more likely misread data: 720x70 fails
    // because 720 is greater than 700.
    if (!Width || !Height || Width > 10 * Height || Height > 10 * Width)
        Span_Mark_Broken();
    if (!Span_Is_Healthy())
        return;
    // From here on Code_Wanted lets group headers and pictures through.
    Video = std::move(Read);
    Parse_Accept();
}

/// Ends with a zero when the rest is like the last value.
Text_String File_Mpeg4v::Matrix_Read()
{
    constexpr size_t Digits = 2;
    constexpr size_t Values = 64;
    Text_String Text;
    while (Text.size() < Values * Digits)
    {
        // A zero ends the list early; after 64 values none is read.
        const auto Value = Bits_Read_U8(8);
        if (!Value)
            break;
        Text += Text_String::Hex8_Make(Value);
    }
    // Values of 8, 16 and 0 give "08" followed by "10" 63 times. If the first value is zero, the
    // text stays empty and there is nothing to repeat.
    const auto Last = Text.substr(Text.size() - std::min(Text.size(), Digits));
    while (!Text.empty() && Text.size() < Values * Digits)
        Text += Last;
    return Text;
}

File_Mpeg4v::Estimation File_Mpeg4v::Estimation_Read()
{
    const auto Method = Bits_Read_U8(2);
    if (Method > 1)
        return {};
    const auto Values_Read = [this](size_t Count) {
        std::array<size_t, 6> Sizes = {};
        // A set flag means that the whole group is absent. Otherwise each value has its own flag,
        // and one that is present takes 8 bits in the picture headers.
        if (!Bits_Read_Flag())
            for (size_t Value = 0; Value < Count; Value++)
                Sizes[Value] = Bits_Read_Flag() ? 8 : 0;
        return Sizes;
    };
    const auto Sum = [](const auto& Sizes) {
        size_t Total = 0;
        for (const size_t Size : Sizes)
            Total += Size;
        return Total;
    };
    const size_t Shape = Sum(Values_Read(6));
    const auto Blocks = Values_Read(4); // intra, inter, inter with four vectors, not coded
    Bits_Expect_One();
    auto Coefficients = Values_Read(4);
    Coefficients[3] /= 2; // the number of bits has four
    const auto Motion = Values_Read(6);
    Bits_Expect_One();
    if (Method == 1)
    {
        if (!Bits_Read_Flag())
            Bits_Skip(2);
        return {};
    }

    const size_t Interpolated = Motion[2];
    const size_t All = Sum(Blocks) + Sum(Coefficients) + Sum(Motion);
    // These are the bits that Picture_Scan_Read must skip, depending on the picture type. With
    // every value present, Shape is 48 and All is 32 + 28 + 48 = 108, so the four sums are 92,
    // 148, 156 and 108.
    return {Shape + Blocks[0] + Blocks[3] + Sum(Coefficients), Shape + All - Interpolated, Shape + All, All};
}

void File_Mpeg4v::Group_Header_Read()
{
    Bits_Attach();
    const auto Hours = Bits_Read_U8(5);
    const auto Minutes = Bits_Read_U8(6);
    Bits_Expect_One();
    const auto Seconds = Bits_Read_U8(6);
    Bits_Skip(2);
    Bits_Detach();
    // Both clocks restart together, so that B pictures right after the header count from it too.
    // 01:02:03 becomes 3723.
    if (Span_Is_Healthy())
        Second = Second_Before = (Hours * 60 + Minutes) * 60 + Seconds;
}

void File_Mpeg4v::Picture_Read()
{
    Picture_Count++;
    Frame_Counter++;
    Bits_Attach();
    const auto Type = static_cast<Picture_Type>(Bits_Read_U8(2));
    uint32_t Seconds = 0;
    // Whole seconds are written as that many ones before a zero.
    while (Bits_Read_Flag())
        Seconds++;
    Bits_Expect_One();
    if (Video)
    {
        const auto Increment = Bits_Read_U32(Video->Increment_Bits());
        Bits_Expect_One();
        const bool Is_Coded = Bits_Read_Flag();
        // Pictures that aren't coded still have a time and are counted, but their header ends
        // here, so there is no field order to read.
        if (Span_Is_Healthy())
            Picture_Time_Count(Type, Seconds, Increment, Is_Coded);
        if (Is_Coded)
            Picture_Scan_Read(Type);
    }
    // Once the fields are filled, as after the jump to the end, a picture has done its part with
    // its time.
    if (!Span_Is_Healthy() || Is_Filled())
        return;

    Bits_Detach();
    if (Picture_Count < Frame_Count_Limit && Span_End_At(Span_Level) < Input_Size)
        return;
    if (!Video)
        Parse_Accept(); // whoever feeds it knows what it is
    if (Is_Subparser || !Video)
    {
        Parse_Finish();
        return;
    }
    // The fields are filled before the jump, from the pictures at the beginning. A 10 MiB input
    // continues at 9 MiB; the size test guards the subtraction, and the position test avoids a
    // jump backwards.
    Streams_Fill();
    // The end tells how long it is.
    if (Input_Size != Unknown && Input_Size > End_Size && Span_Position() < Input_Size - End_Size)
        Parse_Jump(Input_Size - End_Size);
}

/// Reads the header of a coded picture up to the order of its fields.
void File_Mpeg4v::Picture_Scan_Read(Picture_Type Type)
{
    if (Video->New_Prediction)
    {
        // The picture number is three bits wider than the increment but at most 15: 5 bits give 8,
        // and 13 give 15.
        const size_t Id_Bits = std::min<size_t>(Video->Increment_Bits() + 3, 15);
        Bits_Skip(Id_Bits);
        if (Bits_Read_Flag())
            Bits_Skip(Id_Bits);
        Bits_Expect_One();
    }
    // The fields up to the field order exist only for some picture types and layer settings, and
    // each condition must match the stream, or the flag read at the end is a different bit.
    if (Type == Picture_Type::P || (Type == Picture_Type::S && Video->Sprite_Kind == Sprite::Global_Motion))
        Bits_Skip_Flag();
    if (Video->Reduced_Resolution && (Type == Picture_Type::P || Type == Picture_Type::I))
        Bits_Skip_Flag();
    const auto& Complexity = Video->Complexity;
    if (Type == Picture_Type::I)
        Bits_Skip(Complexity.Intra);
    else if (Type == Picture_Type::P)
        Bits_Skip(Complexity.Predicted);
    else if (Type == Picture_Type::B)
        Bits_Skip(Complexity.Bidirectional);
    else if (Video->Sprite_Kind == Sprite::Static)
        Bits_Skip(Complexity.Static_Sprite);
    Bits_Skip(3);
    if (!Video->Interlaced)
        return;
    const bool Top_First = Bits_Read_Flag();
    Bits_Skip_Flag();
    if (Span_Is_Healthy())
        (Top_First ? Top_First_Count : Bottom_First_Count)++;
}

/// Pictures count the seconds since the last one that isn't a B picture; those since the one before.
void File_Mpeg4v::Picture_Time_Count(Picture_Type Type, uint32_t Seconds, uint32_t Increment, bool Is_Coded)
{
    // Without a group header since the start or the last jump there is no clock, and a resolution
    // of zero couldn't be divided by.
    if (!Second || !Video->Time_Resolution)
        return;
    const bool Is_Referred = Type != Picture_Type::B;
    if (Is_Referred)
    {
        // Saved before the addition, because B pictures that follow are shown before this one.
        // From second 10, a P picture one second on makes it 11, but a B picture with 0 seconds
        // still belongs to 10; at a resolution of 25 and an increment of 24 its time is 274 ticks
        // or 10960 ms.
        Second_Before = *Second;
        *Second += Seconds;
    }
    const int64_t Whole_Seconds = Is_Referred ? *Second : Second_Before + Seconds;
    // Only the first pictures are kept, in ticks rather than milliseconds so that their distances
    // stay exact.
    if (Times.size() < Frame_Count_Limit)
        Times.push_back(Whole_Seconds * Video->Time_Resolution + Increment);
    const int64_t Time = Whole_Seconds * 1000 + int64_t{Increment} * 1000 / Video->Time_Resolution;
    Time_First = std::min(Time_First.value_or(Time), Time);
    Time_Last = std::max(Time_Last.value_or(Time), Time);
    // Only coded pictures that aren't B pictures are checked for rising times, since B pictures
    // arrive after later ones.
    if (!Is_Referred || !Is_Coded)
        return;
    // Some group headers always tell the same time.
    if (Time_Referred && Time <= *Time_Referred)
        Times_Go_On = false;
    Time_Referred = Time;
}

/// The distance of the pictures in Time_Resolution: 0 when the stream doesn't tell it and its pictures differ.
int64_t File_Mpeg4v::Picture_Increment() const
{
    if (Video->Fixed_Increment)
        return Video->Fixed_Increment;
    // The times are in decoding order and have to be sorted. Times 0, 3, 1, 2, 6 leave 0, 1, 2, 3
    // without the last, and so a distance of 1; with the 6 they would seem uneven.
    auto Shown = Times;
    std::ranges::sort(Shown);
    Shown.erase(std::ranges::unique(Shown).begin(), Shown.end()); // pictures that only repeat another
    if (Shown.size() < Times_Minimum)
        return 0;
    Shown.pop_back(); // some before it may be still to come
    // At least four times are left here, so both elements exist.
    const int64_t Increment = Shown[1] - Shown[0];
    const auto Differs = [=](int64_t One, int64_t Next) { return Next - One != Increment; };
    return std::ranges::adjacent_find(Shown, Differs) == Shown.end() ? Increment : 0;
}

void File_Mpeg4v::Streams_Conclude()
{
    if (Is_Subparser)
        return;
    if (Input_Size != Unknown)
        Stream_Field_Set(0, Video_StreamSize, Input_Size); // no container takes any of it
    // An empty Second means that no group header followed the jump, so Time_Last wouldn't tell the
    // end. Times that don't rise give no duration either.
    if (!Second || !Time_First || !Times_Go_On)
        return;
    double Duration = static_cast<double>(*Time_Last - *Time_First);
    // The last picture is shown for a while too: times from 0 to 9960 ms with an increment of 1 at
    // a resolution of 25 add 40 and give 10000 ms. An unknown increment adds nothing.
    Duration += 1000.0 * static_cast<double>(Picture_Increment()) / Video->Time_Resolution;
    if (Duration > 0)
        Stream_Field_Set(0, Video_Duration, std::llround(Duration));
}
