/*
 * Fills in what the streams still lack once parsing is over, by arithmetic on the fields they
 * already have. The pass over the streams links size, duration, bit rate, frame count and sample
 * count; the pass over the General stream then sums those results up and works out the picture's
 * bit rate from what the rest of the file leaves. All of it goes through the stored fields, so a
 * value written by one step is the input of the next and the order of the steps matters. Writing
 * appends by default, which is why a step first checks that its target is empty, or replaces it
 * outright.
 */
#include "KeruloLib/Framework/File__Streams.h"

#include <algorithm>

namespace
{
// False for an empty text as well as for several values joined by the separator: neither can be
// used as one number.
bool Is_Single(const Text_String& Text)
{
    return !Text.empty() && Text.find(Value_Separator) == Text_None;
}

/// Of a stream, or else of the whole, in milliseconds.
int64_t Duration_Of(const File__Streams& Parser, size_t Pos, Field_Ref Field)
{
    const auto Duration = Parser.Stream_Field_Get(Pos, Field).Int64_Parse();
    return Duration ? Duration : Parser.Stream_Field_Get(0, General_Duration).Int64_Parse();
}

/// Bytes of a stream from its bits per second and its milliseconds.
uint64_t Size_Of(uint64_t Bit_Rate, uint64_t Duration)
{
    return Bit_Rate * Duration / 8 / 1000;
}

/// What a container adds to its streams, taken off in this order to find the bit rate of the picture.
struct Container_Overhead
{
    std::u16string_view Format;
    double Overall;
    double Overall_Less;
    double Audio;
    double Audio_Less;
    double Text;
    double Text_Less;
    double Video;
    double Video_Less;
    uint64_t Duration_Least = 4000; ///< shorter files are too much header to tell, where there is a nominal rate
};
// The last entry serves every format that no other entry names. The search stops before it and
// falls back on it by position, so new containers go above it.
constexpr Container_Overhead Overheads[] = {
    {u"MPEG-TS", 0.99, 0, 0.96, 0, 0.96, 0, 0.97, 0},
    {u"MPEG-PS", 0.99, 0, 0.99, 0, 0.99, 0, 0.99, 0},
    {u"Matroska", 0.99, 0, 0.99, 0, 0.99, 0, 0.99, 0},
    {u"Flash Video", 1, 0, 1, 0, 1, 0, 0.98, 0, 1000},
    {u"MXF", 1, 190'000, 1, 50'000, 1, 0, 1, 0, 1000}, // each element is filled up to a whole sector
    {u"", 0.98, 5000, 0.98, 2000, 0.98, 2000, 0.98, 2000},
};
}

// The common step runs first for all kinds, so that the video and audio steps find the rates and
// durations it derives. A video duration found only by the later step comes too late for a size in
// the same run.
void File__Streams::Streams_Complete_Pass()
{
    for (size_t Kind = 0; Kind < Stream_Kind_Count; ++Kind)
        for (size_t Pos = 0; Pos < Stream_Count_Query(Stream_Kind(Kind)); ++Pos)
            Stream_Complete_Common(Stream_Kind(Kind), Pos);
    for (size_t Pos = 0; Pos < Stream_Count_Query(Stream_Kind::Video); ++Pos)
        Video_Complete(Pos);
    for (size_t Pos = 0; Pos < Stream_Count_Query(Stream_Kind::Audio); ++Pos)
        Audio_Complete(Pos);
}

void File__Streams::Stream_Complete_Common(Stream_Kind Kind, size_t Pos)
{
    const auto Size_Field = Generic_Field_Index(Kind, Generic_Field::StreamSize);
    const auto Duration_Field = Generic_Field_Index(Kind, Generic_Field::Duration);
    const auto Bit_Rate_Field = Generic_Field_Index(Kind, Generic_Field::BitRate);
    // A kind without a bit rate field has no third value to work with.
    if (Bit_Rate_Field.Kind == Stream_Kind::None)
        return;
    const auto& Size = Stream_Field_Get(Pos, Size_Field);
    const auto& Duration = Stream_Field_Get(Pos, Duration_Field);
    const auto& Bit_Rate = Stream_Field_Get(Pos, Bit_Rate_Field);

    // Two of the three give the third.
    if (Bit_Rate.empty() && !Size.empty() && !Duration.empty())
    {
        // Frames divided by their rate are finer than the stored milliseconds: 100 frames at
        // 23.976 last 4170.8 ms. The stored duration remains in use when either is unknown.
        auto Milliseconds = Duration.Float64_Parse();
        if (Kind == Stream_Kind::Video)
        {
            const auto Frames = Stream_Field_Get(Pos, Video_FrameCount).UInt64_Parse();
            const auto Rate = Stream_Field_Get(Pos, Video_FrameRate).Float64_Parse();
            if (Frames != 0 && Rate != 0)
                Milliseconds = static_cast<double>(Frames) * 1000 / Rate;
        }
        const auto Bytes = Size.UInt64_Parse();
        // 1,000,000 bytes in 8,000 ms make 1,000,000 bit/s. Zero would divide by nothing or give a
        // rate of no meaning, so the field then stays empty.
        if (Milliseconds > 0 && Bytes != 0)
            Stream_Field_Set(
                Pos, Bit_Rate_Field, Text_String::Number_Make(static_cast<double>(Bytes) * 8000 / Milliseconds, 0));
    }
    else if (Duration.empty() && !Size.empty() && !Bit_Rate.empty())
    {
        const auto Bytes = Size.UInt64_Parse();
        const auto Rate = Bit_Rate.UInt64_Parse();
        const auto Streams = Stream_Count_Query(Stream_Kind::Video) + Stream_Count_Query(Stream_Kind::Audio);
        // 2,000,000 bytes at 128,000 bit/s last 125,000 ms. A lone video or audio stream gets no
        // duration this way.
        if (Streams >= 2 && Bytes != 0 && Rate != 0)
            Stream_Field_Set(Pos, Duration_Field, Bytes * 8000 / Rate);
    }
    else if (Size.empty() && Is_Single(Bit_Rate) && !Duration.empty())
    {
        const auto Rate = Bit_Rate.UInt64_Parse();
        const auto Milliseconds = Duration.UInt64_Parse();
        // A variable rate may be no more than what the encoder aimed at.
        const bool Is_Estimate =
            Stream_Field_Get(Pos, Generic_Field_Index(Kind, Generic_Field::BitRate_Mode)) == u"VBR";
        // An estimate that would make the stream larger than the whole file is dropped, and the
        // size stays unknown.
        if (Rate != 0 && Milliseconds != 0 && !(Is_Estimate && Size_Of(Rate, Milliseconds) > Input_Size))
            Stream_Field_Set(Pos, Size_Field, Size_Of(Rate, Milliseconds));
    }
}

void File__Streams::Video_Complete(size_t Pos)
{
    // 10,000 ms at 25 frames a second give 250 frames. A stream without a duration of its own
    // borrows that of the whole file.
    if (Stream_Field_Get(Pos, Video_FrameCount).empty())
    {
        const auto Duration = Duration_Of(*this, Pos, Video_Duration);
        const auto Rate = Stream_Field_Get(Pos, Video_FrameRate).Float64_Parse();
        if (Duration != 0 && Rate != 0)
            Stream_Field_Set(
                Pos, Video_FrameCount, Text_String::Number_Make(static_cast<double>(Duration) * Rate / 1000, 0));
    }
    // A frame count just derived from the duration of the whole file brings that duration to the
    // stream here: 250 frames at 25 are 10,000 ms again.
    if (Stream_Field_Get(Pos, Video_Duration).empty())
    {
        const auto Frames = Stream_Field_Get(Pos, Video_FrameCount).UInt64_Parse();
        const auto Rate = Stream_Field_Get(Pos, Video_FrameRate).Float64_Parse();
        if (Frames != 0 && Rate != 0)
            Stream_Field_Set(
                Pos, Video_Duration, Text_String::Number_Make(static_cast<double>(Frames) / Rate * 1000, 0));
    }
    // Pixels count as square unless the stream says otherwise.
    if (Stream_Field_Get(Pos, Video_PixelAspectRatio).empty())
        Stream_Field_Set(Pos, Video_PixelAspectRatio, 1.0);
    Video_Standard_Complete(Pos);

    // DVCPRO HD fills up to its constant rate.
    const auto Maximum = Stream_Field_Get(Pos, Video_BitRate_Maximum);
    if (Stream_Field_Get(Pos, Video_Format_Commercial_IfAny) == u"DVCPRO HD" && !Maximum.empty() &&
        Stream_Field_Get(Pos, Video_BitRate).UInt32_Parse() >= Maximum.UInt32_Parse())
    {
        // Maximum is a copy, so it outlives the field erased here. A measured rate at or above it
        // becomes the maximum itself, which then needs no field of its own.
        Stream_Field_Erase(Pos, Video_BitRate_Maximum);
        Stream_Field_Set(Pos, Video_BitRate, Maximum, Field_Write::Replace);
        Stream_Field_Set(Pos, Video_BitRate_Mode, u"CBR", Field_Write::Replace);
    }

    if (Stream_Count_Query(Stream_Kind::Video) == 1 && Stream_Count_Query(Stream_Kind::Audio) == 0 &&
        Stream_Field_Get(0, General_Format) == u"MXF")
    {
        // Measured rates of intra-only material, within two per cent.
        const auto Rate = Stream_Field_Get(0, Video_BitRate).UInt32_Parse();
        // Dividing before multiplying keeps the bounds within 32 bits, which 113,664,000 times 51
        // would exceed. For 56,064,000 they are 54,942,720 and 57,185,280; the two ranges don't
        // overlap, so at most one rate is chosen.
        for (const uint32_t Nominal : {56'064'000, 113'664'000})
            if (Rate != Nominal && Rate >= Nominal / 50 * 49 && Rate <= Nominal / 50 * 51)
                Stream_Field_Set(0, Video_BitRate, Nominal, Field_Write::Replace);
    }
}

// Judges by the frame size alone and leaves a standard that is already set. Half the height counts
// only at a width of 352: 352x288 is PAL, while 720x288 stays without a standard.
void File__Streams::Video_Standard_Complete(size_t Pos)
{
    if (!Stream_Field_Get(Pos, Video_Standard).empty())
        return;
    const auto& Width = Stream_Field_Get(Pos, Video_Width);
    const auto& Height = Stream_Field_Get(Pos, Video_Height);
    const bool Full = Width == u"720" || Width == u"704";
    const bool Quarter = Width == u"352";
    if ((Full || Quarter) && (Height == u"576" || (Quarter && Height == u"288")))
        Stream_Field_Set(Pos, Video_Standard, u"PAL");
    else if ((Full || Quarter) && (Height == u"480" || (Quarter && Height == u"240")))
        Stream_Field_Set(Pos, Video_Standard, u"NTSC");
}

void File__Streams::Audio_Complete(size_t Pos)
{
    // 2,000 ms at 48,000 Hz give 96,000 samples, where the duration may again be that of the whole
    // file.
    if (Stream_Field_Get(Pos, Audio_SamplingCount).empty())
    {
        const auto Duration = Duration_Of(*this, Pos, Audio_Duration);
        const auto Rate = Stream_Field_Get(Pos, Audio_SamplingRate).Float32_Parse();
        if (Duration != 0 && Rate != 0)
            Stream_Field_Set(
                Pos, Audio_SamplingCount, Text_String::Number_Make(static_cast<double>(Duration) / 1000 * Rate, 0));
    }
    // This must follow the sample count, through which a stream without a duration takes over that
    // of the file.
    if (Stream_Field_Get(Pos, Audio_Duration).empty())
    {
        const auto Rate = Stream_Field_Get(Pos, Audio_SamplingRate).UInt64_Parse();
        const auto Duration = Rate ? Stream_Field_Get(Pos, Audio_SamplingCount).UInt64_Parse() * 1000 / Rate : 0;
        if (Duration != 0)
            Stream_Field_Set(Pos, Audio_Duration, Duration);
    }
    // The common step has already run without a duration that was derived only just above, so a
    // constant rate gets its size here.
    if (Stream_Field_Get(Pos, Audio_StreamSize).empty() && Stream_Field_Get(Pos, Audio_BitRate_Mode) == u"CBR")
    {
        const auto Rate = Stream_Field_Get(Pos, Audio_BitRate).UInt64_Parse();
        const auto Duration = Stream_Field_Get(Pos, Audio_Duration).UInt64_Parse();
        if (Rate != 0 && Duration != 0)
            Stream_Field_Set(Pos, Audio_StreamSize, Size_Of(Rate, Duration));
    }
    // A mode found in the codec table comes after the size step above, which therefore doesn't see
    // it in this run.
    if (Stream_Field_Get(Pos, Audio_BitRate_Mode).empty() && !Stream_Field_Get(Pos, Audio_Codec).empty())
    {
        const auto& Mode = Library_Settings::Get().Codec_Table_Lookup_By_Kind(
            Stream_Field_Get(Pos, Audio_Codec), 5, Stream_Kind::Audio);
        if (!Mode.empty())
            Stream_Field_Set(Pos, Audio_BitRate_Mode, Mode);
    }
}

// The closing loop goes by field index, so the lists from General_Video_Format_List to
// General_Menu_Language_List have to stay next to one another.
void File__Streams::General_Complete_Pass()
{
    // Fields set without a General stream would wait for the next stream created, whatever its
    // kind.
    if (!Stream_Exists({Stream_Kind::General, 0}))
        return;
    // Each step feeds the next: the duration gives the overall bit rate, and the overall bit rate
    // gives that of the picture.
    General_Duration_Complete();
    General_Size_Complete(false);
    General_Bit_Rate_Complete();
    Video_Bit_Rate_Complete();
    // Tried again because the step before may have found the size of the video, without which the
    // first attempt gave up. It does nothing if the first attempt succeeded.
    General_Size_Complete(true);
    General_Title_Tidy();
    // Streams of which none has a value leave nothing but separators.
    for (Field_Ref List = General_Video_Format_List; List.Index <= Field_Ref(General_Menu_Language_List).Index;
        List = List + 1)
        if (const auto& Text = Stream_Field_Get(0, List); !Text.empty() && Text.find_first_not_of(u" /") == Text_None)
            Stream_Field_Erase(0, List);
}

void File__Streams::General_Duration_Complete()
{
    if (!Stream_Field_Get(0, General_Duration).empty())
        return;
    // The longest stream decides, as tracks may end at different moments. Zero at the end means
    // that no stream had a duration, and the field stays empty.
    uint64_t Longest = 0;
    for (const Field_Ref Duration : {Field_Ref(Video_Duration), Field_Ref(Audio_Duration), Field_Ref(Text_Duration)})
        for (size_t Pos = 0; Pos < Stream_Count_Query(Duration.Kind); ++Pos)
            Longest = std::max(Longest, Stream_Field_Get(Pos, Duration).UInt64_Parse());
    if (Longest != 0)
        Stream_Field_Set(0, General_Duration, Longest);
}

// A file of 1,000,000 bytes with 900,000 of video and 80,000 of audio leaves 20,000. With
// Text_May_Lack, a text stream of unknown size counts as nothing, and a rest of zero or of the
// whole file is accepted too.
void File__Streams::General_Size_Complete(bool Text_May_Lack)
{
    if (Input_Size == Unknown || !Stream_Field_Get(0, General_StreamSize).empty())
        return;
    // What the streams leave of the file belongs to the container.
    auto Rest = Input_Size;
    for (const Field_Ref Size : {Field_Ref(Video_StreamSize), Field_Ref(Audio_StreamSize), Field_Ref(Text_StreamSize),
             Field_Ref(Image_StreamSize)})
        for (size_t Pos = 0; Pos < Stream_Count_Query(Size.Kind); ++Pos)
        {
            const auto Bytes = Stream_Field_Get(Pos, Size).UInt64_Parse();
            // One unknown size spoils the sum, since its bytes would be taken for the container's.
            // Sizes that exceed the rest contradict the file, and subtracting them would wrap
            // around.
            if (Bytes > Rest || (Bytes == 0 && !(Text_May_Lack && Size.Kind == Stream_Kind::Text)))
                return;
            Rest -= Bytes;
        }
    if (Text_May_Lack || (Rest != 0 && Rest != Input_Size))
        Stream_Field_Set(0, General_StreamSize, Rest);
}

void File__Streams::General_Bit_Rate_Complete()
{
    // Read anew each time: a field that is set may move the others.
    const auto Get = [this](General_Field Field) -> const Text_String& { return Stream_Field_Get(0, Field); };
    // In a file with a single audio stream and no video, the audio rate stands in for the overall
    // one. The last step below can then find the duration from the file size.
    if (Get(General_Duration).empty() && Get(General_OverallBitRate).empty() &&
        Stream_Count_Query(Stream_Kind::Video) == 0 && Stream_Count_Query(Stream_Kind::Audio) == 1 &&
        Stream_Field_Get(0, Audio_BitRate).UInt64_Parse() != 0)
        Stream_Field_Set(0, General_OverallBitRate, Stream_Field_Get(0, Audio_BitRate));

    // A copy, because it is used again after the overall bit rate may have been set.
    const auto Size = Get(General_FileSize);
    const auto Duration = Get(General_Duration).UInt64_Parse();
    // 5,000,000 bytes in 10,000 ms make 4,000,000 bit/s.
    if (Get(General_OverallBitRate).empty() && !Size.empty() && Duration != 0)
        Stream_Field_Set(0, General_OverallBitRate, Size.UInt64_Parse() * 8000 / Duration);

    const auto Bit_Rate = Get(General_OverallBitRate);
    // The reverse of the step above, for a file whose duration is still unknown: 4,000,000 bytes
    // at 128,000 bit/s last 250,000 ms.
    if (Get(General_Duration).empty() && !Size.empty() && Is_Single(Bit_Rate) && Bit_Rate.UInt64_Parse() != 0)
        Stream_Field_Set(0, General_Duration,
            Text_String::Number_Make(Size.Float64_Parse() * 8 * 1000 / Bit_Rate.Float64_Parse(), 0));
}

void File__Streams::Video_Bit_Rate_Complete()
{
    // With several video streams there is no telling how they share what is left.
    if (Stream_Count_Query(Stream_Kind::Video) != 1 || !Stream_Field_Get(0, Video_BitRate).empty())
        return;
    const auto Duration = Stream_Field_Get(0, General_Duration).UInt64_Parse();
    const auto& Nominal = Stream_Field_Get(0, Video_BitRate_Nominal);
    const auto& Overhead = *std::find_if(std::begin(Overheads), std::end(Overheads) - 1,
        [&](const auto& Known) { return Known.Format == Stream_Field_Get(0, General_Format); });
    if (Duration < Overhead.Duration_Least && !Nominal.empty())
    {
        // Nominal refers to the stored field, so its value has to be written before that field is
        // erased.
        Stream_Field_Set(0, Video_BitRate, Nominal);
        Stream_Field_Erase(0, Video_BitRate_Nominal);
        return;
    }

    // What the other streams and the container leave of the whole, each for as long as it lasts.
    const auto& Overall = Stream_Field_Get(0, General_OverallBitRate);
    // This also keeps a duration of zero out of the divisions below. Fewer than five digits mean
    // less than 10,000 bit/s, the least that is accepted for the picture.
    if (Duration < 1000 || Overall.size() < 5)
        return;
    // Audio of 30 s in a file of 60 s counts half, but 57 s count as the whole, and so does an
    // unknown length.
    const auto Part_Of_File = [&](size_t Pos, Field_Ref Length) {
        const auto Part = Stream_Field_Get(Pos, Length).Float64_Parse() / static_cast<double>(Duration);
        return Part > 0 && Part < 0.9 ? Part : 1; // tracks seldom end at the same moment
    };
    // For Matroska, 5,000,000 bit/s overall become 4,950,000. Audio of 192,000 takes 193,939 of
    // them, and 0.99 of the remaining 4,756,061 is a video rate of 4,708,500.
    auto Rest = Overall.Float64_Parse() * Overhead.Overall - Overhead.Overall_Less;
    for (size_t Pos = 0; Pos < Stream_Count_Query(Stream_Kind::Audio); ++Pos)
    {
        auto Rate = Stream_Field_Get(Pos, Audio_BitRate).Float64_Parse();
        if (Rate <= 0)
            Rate = Stream_Field_Get(Pos, Audio_BitRate_Nominal).Float64_Parse();
        // Without a rate for every audio stream, the missing share would be credited to the
        // picture, so nothing is derived. Text streams are small enough to go on without theirs.
        if (Rate <= 0)
            return;
        Rest -= (Rate / Overhead.Audio + Overhead.Audio_Less) * Part_Of_File(Pos, Audio_Duration);
    }
    for (size_t Pos = 0; Pos < Stream_Count_Query(Stream_Kind::Text); ++Pos)
        Rest -= Stream_Field_Get(Pos, Text_BitRate).Float64_Parse() / Overhead.Text + Overhead.Text_Less;
    // So little, or less than nothing, shows that the known rates don't fit together.
    if (Rest < 10'000)
        return;

    // Here the part divides: a video that fills half the duration needs twice the rate while it
    // lasts.
    const auto Rate = Rest / Part_Of_File(0, Video_Duration) * Overhead.Video - Overhead.Video_Less;
    Stream_Field_Set(0, Video_BitRate, Text_String::Number_Make(Rate, 0));
    const auto Video_Length = Stream_Field_Get(0, Video_Duration).UInt64_Parse();
    // Bits become bytes by 0.125. The size set here is what the second attempt at the container's
    // share relies on.
    if (Stream_Field_Get(0, Video_StreamSize).empty() && Video_Length != 0)
        Stream_Field_Set(
            0, Video_StreamSize, Text_String::Number_Make(Rate * 0.125 * static_cast<double>(Video_Length) / 1000, 0));
}

void File__Streams::General_Title_Tidy()
{
    struct Title_Fields
    {
        Field_Ref Title;
        Field_Ref Movie;
        Field_Ref Track;
    };
    constexpr Title_Fields Fields[] = {
        {General_Title, General_Movie, General_Track},
        {General_Title_More, General_Movie_More, General_Track_More},
        {General_Title_Url, General_Movie_Url, General_Track_Url},
    };
    // Any video stream makes the title that of a movie, otherwise it is that of a track.
    const bool Is_Movie = Stream_Count_Query(Stream_Kind::Video) != 0;
    for (const auto& [Title, Movie, Track] : Fields)
    {
        // The copy goes on to the movie or track field only when both are empty, so a name given
        // there is kept. An empty title is filled the other way, from the movie before the track.
        const auto Text = Stream_Field_Get(0, Title);
        if (!Text.empty() && Stream_Field_Get(0, Movie).empty() && Stream_Field_Get(0, Track).empty())
            Stream_Field_Set(0, Is_Movie ? Movie : Track, Text);
        else if (Text.empty())
            Stream_Field_Set(0, Title, Stream_Field_Get(0, Stream_Field_Get(0, Movie).empty() ? Track : Movie));
    }

    // Numbered genres, as tags write them. A decade such as "80s" is none.
    auto Genres = Values_Split(Stream_Field_Get(0, General_Genre));
    for (auto& Genre : Genres)
    {
        if (Genre.empty() || Genre.size() > 3 || Genre[0] < u'0' || Genre[0] > u'9')
            continue;
        // The number is padded to three digits: "5" looks up "Genre_005". Longer values were
        // skipped above, so the subtraction can't wrap around.
        const Text_String Term = u"Genre_" + Text_String(3 - Genre.size(), u'0') + Genre;
        const auto Name = Library_Settings::Get().Value_Translate(Term);
        // Three characters that have no translation stay as they were, which is how "80s"
        // survives.
        if (Name != Term || Genre.size() < 3)
            Genre = Name;
    }
    // Replaced, because appending would put the names after the numbers they stand for.
    if (const auto Names = Genres.Text_Join(); Names != Stream_Field_Get(0, General_Genre))
        Stream_Field_Set(0, General_Genre, Names, Field_Write::Replace);
}
