/*
 * Turns what reading a Matroska file has gathered about its tracks, chapters and attachments into
 * the final fields of each stream. Streams_Conclude closes what is still open, then takes the
 * tracks one by one through Track_Conclude. There the container's duration is set first, the
 * parser is finished and merged, and what needs the merged fields follows: aspect ratio, frame
 * rate, PCM bit rate and delay. The steps share the stream fields as their state: several of them
 * write just where a field is still empty, so their order decides which source wins.
 */
#include "KeruloLib/Container/File_Mk.h"
#include "KeruloLib/Container/Wave_Format.h"
#include "KeruloLib/Dv/Dv_Tracks.h"
#include "KeruloLib/Framework/Muxed_Streams.h"

#include <algorithm>
#include <cmath>

void File_Mk::Streams_Conclude()
{
    if (Entry_Open)
        Track_Complete();
    // Must come before the tracks: it sets Gap_Stop, from which Gap_Frames_Feed counts the lost
    // frames, and marks the tracks as damaged, which changes how Track_Conclude reckons the length
    // of a tape.
    Gap_End();
    if (Segment_Duration > 0 && Time_Scale)
        Stream_Field_Set(General_Duration, Text_String::Number_Make(Milliseconds(Segment_Duration), 0));
    for (auto& [Number, Track] : Tracks)
        Track_Conclude(Track);
    if (Time_Scale)
        for (const auto& Atoms : Editions)
            Chapters_Populate(Atoms);
    for (const auto& Attached : Attachments)
        if (Attached.Is_Picture && !Attached.Description.empty())
            Stream_Field_Set(0, General_Cover, Attached.Description);
}

// What the parser may overwrite is read before the merge and put back or erased behind it.
void File_Mk::Track_Conclude(Mk_Track& Track)
{
    const auto Duration_Field = Generic_Field_Index(Track.Kind, Generic_Field::Duration);
    const auto Codec_Field = Generic_Field_Index(Track.Kind, Generic_Field::Codec);
    Text_String Bit_Rate;
    // Comes before the parser is merged, so that Is_Length_Known below tells whether the container
    // itself gave a length.
    Duration_Set(Track);
    if (Track.Parser)
    {
        const bool Is_Length_Known = !Stream_Field_Get(Track.Pos, Duration_Field).empty();
        const Text_String Codec = Stream_Field_Get(Track.Pos, Codec_Field);
        const bool Is_Taped = Is_Tape(Track);
        // The frames of the last gap have to reach the parser before Parse_Finish.
        if (Is_Taped)
            Gap_Frames_Feed(Track);
        // The measured rate is better than what the stream says of itself, but for a tape's.
        if (Track.Parser->Frame_Seconds() <= 0)
            Frame_Rate_Test(Track);
        Track.Parser->Parse_Finish();
        // The rate of the blocks is rounded, and lower where frames were dropped: only a clip of another rate than its
        // tape's needs it.
        const double Rate = Stream_Field_Get(Track.Pos, Video_FrameRate).Float64_Parse();
        const double Tape_Rate = Track.Parser->Stream_Field_Get(0, Video_FrameRate).Float64_Parse();
        // With Frame_Seconds of 0.04 the parser runs at 25 frames per second. A container rate of
        // 25 then stays if the tape's own rate doesn't match it, and is erased if that is 25 too.
        if (Is_Taped &&
            (!DvDif_Rates_Match(Rate, 1 / Track.Parser->Frame_Seconds()) || DvDif_Rates_Match(Rate, Tape_Rate)))
            Stream_Field_Erase(Track.Pos, Video_FrameRate);
        if (Track.Kind == Stream_Kind::Audio && Track.Parser->Stream_Count_Query(Stream_Kind::Audio))
        {
            Bit_Rate = Track.Parser->Stream_Field_Get(0, Audio_BitRate);
            // Kept for Delay_Set, which turns skipped bytes into time with it.
            if (Bit_Rate.empty())
                Bit_Rate = Track.Parser->Stream_Field_Get(0, Audio_BitRate_Nominal);
            Sound_Size_Set(Track);
        }
        Subparser_Stream_Merge(Track.Parser.get(), {Track.Kind, Track.Pos});
        if (!Is_Length_Known) // the parser has seen but a few frames
            Stream_Field_Erase(Track.Pos, Duration_Field);
        // The container's codec wins over what the merge may have written.
        if (Track.Kind == Stream_Kind::Video && !Codec.empty())
            Stream_Field_Set(Track.Pos, Codec_Field, Codec, Field_Write::Replace);
        // The segment lasts as long as its longest track, which tells of a tape when its end is lost. Its last block
        // counts as a frame there, even an empty one.
        const double Lasts = Segment_Duration - static_cast<double>(Track.Time_First.value_or(0));
        const double Frame_Seconds = Track.Parser->Frame_Seconds();
        const double Excess = Track.Filler_Seconds > 0 ? Frame_Seconds - Track.Filler_Seconds : 0;
        const bool Is_Lost = Track.Is_Damaged || Completeness.Is_Cut(Input_Size);
        // For a segment of 10 s whose first block is at 0, with frames of 0.04 s and a filler of
        // 0.03 s, this gives 10 - 0.04 - 0.01 = 9.95 s. Where nothing is lost, 0 is handed over
        // instead.
        Dv_Length_Set(
            *this, Track.Pos, Track.Parser.get(), Is_Lost ? Milliseconds(Lasts) / 1000 - Frame_Seconds - Excess : 0);
        if (Track.Kind == Stream_Kind::Video)
            Muxed_Streams_Merge(*this, *Track.Parser, Track.Pos);
    }

    if (Track.Kind == Stream_Kind::Video)
    {
        if (Track.Display_Aspect > 0)
        {
            // The shape of the pixels has to agree with the replaced ratio: 720x576 shown at 1.778
            // gives 576 * 1.778 / 720 = 1.422.
            Stream_Field_Set(Track.Pos, Video_DisplayAspectRatio, Track.Display_Aspect, Field_Write::Replace);
            const double Width = Stream_Field_Get(Track.Pos, Video_Width).Float64_Parse();
            const double Height = Stream_Field_Get(Track.Pos, Video_Height).Float64_Parse();
            if (Width > 0 && Height > 0)
                Stream_Field_Set(
                    Track.Pos, Video_PixelAspectRatio, Height * Track.Display_Aspect / Width, Field_Write::Replace);
        }
        // For tracks without a parser, or whose parser brought no rate. Where the field is filled
        // by now, it returns at once.
        Frame_Rate_Test(Track);
    }
    else if (Track.Kind == Stream_Kind::Audio)
    {
        Audio_Resolution_Tidy(*this, Track.Pos);
        Pcm_Bit_Rate_Set(Track.Pos);
    }
    if (Track.Time_First && Time_Scale)
        Delay_Set(Track, Bit_Rate);
}

/// A track of unknown length lasts as long as the file, and so does one that was cut short, as far as the header knows.
void File_Mk::Duration_Set(const Mk_Track& Track)
{
    if (Track.Kind == Stream_Kind::Text)
        return;
    const double Longest = Milliseconds(Segment_Duration);
    double Length = 0;
    // A tag may tell the time of the end instead of a length: an end at 10000 ms with a first
    // block at 500 ms makes 9500 ms.
    if (const auto Told = Lengths_Told.find(Track.Uid); Told != Lengths_Told.end())
        Length = Told->second.Milliseconds -
                 (Told->second.Is_End ? Milliseconds(static_cast<double>(Track.Time_First.value_or(0))) : 0);
    else if (Last_Blocks_Met() && !(Longest > 0 && Completeness.Is_Cut(Input_Size)))
        Length = Longest > 0 ? std::min(Track.Frame_Times.Length(), Longest) : Track.Frame_Times.Length();
    if (Length > 0)
        Stream_Field_Set({Track.Kind, Track.Pos}, Generic_Field::Duration, Text_String::Number_Make(Length, 0));
}

/// Whether the tracks were read up to their ends: behind damage none is read on.
bool File_Mk::Last_Blocks_Met() const
{
    // The last block begins before the segment ends, so one percent is forgiven: of 100 s, more
    // than 99 must be reached. With a duration of 0, anything later than 0 is enough.
    const double Nearly_All = 0.99 * Milliseconds(Segment_Duration);
    const auto Reaches_End = [=](const auto& Row) { return Row.second.Frame_Times.End() > Nearly_All; };
    return Last_Blocks_Wanted() && (Blocks_End > Nearly_All || std::ranges::any_of(Tracks, Reaches_End));
}

/// With the duration it gives the bit rate, if all of the track was there to be read.
void File_Mk::Sound_Size_Set(const Mk_Track& Track)
{
    if (!Is_Size_Sought(Track) || Completeness.Is_Cut(Input_Size))
        return;
    const auto Told = Lengths_Told.find(Track.Uid);
    // The tag's size goes first. The counted bytes stand in for it if the blocks were read to the
    // end without gaps; Block_Read adds them up even after the parser has had enough.
    if (Told != Lengths_Told.end() && Told->second.Bytes)
        Stream_Field_Set(Track.Pos, Audio_StreamSize, Told->second.Bytes);
    else if (Last_Blocks_Met() && Track.Frame_Times.Is_Gapless())
        Stream_Field_Set(Track.Pos, Audio_StreamSize, Track.Bytes);
}

/// Matroska doesn't tell it, but it follows from the rest. For ADPCM many writers get it wrong.
void File_Mk::Pcm_Bit_Rate_Set(size_t Pos)
{
    const auto Number = [&](Field_Ref Field) { return Stream_Field_Get(Pos, Field).UInt32_Parse(); };
    // The first factor is widened so that the product can't overflow 32 bits at usual values: 2 *
    // 48000 * 16 = 1536000. If one of the three is missing, the product is 0 and nothing is
    // written.
    const auto Bit_Rate = uint64_t{Number(Audio_Channel_s_)} * Number(Audio_SamplingRate) * Number(Audio_Resolution);
    const auto& Format = Stream_Field_Get(Pos, Audio_Format);
    const auto Known = Stream_Field_Get(Pos, Audio_BitRate).Float64_Parse();
    const auto Rate = static_cast<double>(Bit_Rate);
    // Stereo ADPCM at 44100 Hz and 4 bits makes 352800; a known rate of 1411200 is far more than a
    // tenth off and gets replaced. An ADPCM track without a known rate is left as it is.
    const bool Is_Wrong = Known > 0 && Number(Audio_Resolution) <= 8 && (Known < 0.9 * Rate || Known > 1.1 * Rate);
    if (Bit_Rate && ((Format == u"PCM" && Known <= 0) || (Format == u"ADPCM" && Is_Wrong)))
        Stream_Field_Set(Pos, Audio_BitRate, Bit_Rate, Field_Write::Replace);
}

// Writes a rate if the blocks are evenly spaced, and just the mode if they aren't. A rate that is
// already there is left alone.
void File_Mk::Frame_Rate_Test(Mk_Track& Track)
{
    constexpr size_t Frames_Compared = 30;
    if (Track.Times.size() < 2 || !Stream_Field_Get(Track.Pos, Video_FrameRate).empty())
        return;
    std::ranges::sort(Track.Times); // frames come in the order in which they are decoded
    int64_t Shortest = INT64_MAX;
    int64_t Longest = 0;
    // When all 41 times are there, the last ones are left out: a frame shown between them may be
    // decoded later, and its absence would look like a longer step.
    for (size_t Frame = 1; Frame < Track.Times.size() && Frame <= Frames_Compared + 1; Frame++)
    {
        Shortest = std::min(Shortest, Track.Times[Frame] - Track.Times[Frame - 1]);
        Longest = std::max(Longest, Track.Times[Frame] - Track.Times[Frame - 1]);
    }
    // Times are rounded to ticks, so steps of 33 and 34 still count as constant, since 34 is below
    // 36.3, while 33 and 67 don't. Two equal times make the shortest step 0, which counts as
    // variable.
    if (static_cast<double>(Longest) >= 1.1 * static_cast<double>(Shortest))
    {
        Stream_Field_Set(Track.Pos, Video_FrameRate_Mode, u"VFR", Field_Write::Replace);
        return;
    }
    if (Track.Times.size() <= Frames_Compared)
        return;
    // The mean over 30 steps evens out the rounding: 1001 ms / 30 = 33.367 ms, which is 29.97
    // frames per second.
    const double Frame_Duration =
        Milliseconds(static_cast<double>(Track.Times[Frames_Compared] - Track.Times.front()) / Frames_Compared);
    if (Frame_Duration <= 0)
        return;
    Stream_Field_Set(Track.Pos, Video_FrameRate, 1000 / Frame_Duration);
    Stream_Field_Set(Track.Pos, Video_FrameRate_Mode, u"CFR", Field_Write::Replace);
}

// Time_First must be set, as Track_Conclude checks.
void File_Mk::Delay_Set(Mk_Track& Track, const Text_String& Bit_Rate)
{
    double Delay = Milliseconds(static_cast<double>(*Track.Time_First));
    if (Track.Kind == Stream_Kind::Audio && Track.Parser && Track.Parser->Is_Accepted() &&
        Stream_Count_Query(Stream_Kind::Video) == 1)
    {
        // What the parser passed over is sound too.
        const auto Skipped = static_cast<double>(Track.Parser->Bytes_Before_Sync());
        const double Bytes_Per_Second =
            Track.Bytes_Per_Second ? Track.Bytes_Per_Second : static_cast<double>(Bit_Rate.UInt64_Parse()) / 8;
        // At 128000 bits, or 16000 bytes, per second, 4000 skipped bytes move the start of the
        // sound by 250 ms.
        if (Skipped > 0 && Bytes_Per_Second > 0)
            Delay += Skipped * 1000 / Bytes_Per_Second;
    }
    const auto Text = Text_String::Number_Make(Delay, 0);
    // The delay that is there by now has to be moved before the container's replaces it below.
    if (Track.Kind == Stream_Kind::Video && Stream_Field_Get(Track.Pos, Video_Delay) != Text)
    {
        // That of the recording.
        Stream_Field_Set(Track.Pos, Video_Delay_Original, Stream_Field_Get(Track.Pos, Video_Delay));
        Stream_Field_Set(Track.Pos, Video_Delay_Original_Settings, Stream_Field_Get(Track.Pos, Video_Delay_Settings));
        Stream_Field_Erase(Track.Pos, Video_Delay_Settings);
    }
    Stream_Field_Set_Named({Track.Kind, Track.Pos}, u"Delay", Text, Field_Write::Replace);
    if (Stream_Count_Query(Stream_Kind::Video) && Stream_Field_Get(0, Video_Delay).empty())
        Stream_Field_Set(0, Video_Delay, 0, Field_Write::Replace);
}

void File_Mk::Chapters_Populate(const std::vector<Mk_Chapter_Atom>& Atoms)
{
    const auto Pos = Stream_Create(Stream_Kind::Menu).Pos;
    if (Pos == Stream_None)
        return;
    // Begin and end are the counts of fields before and after the chapters, so the end is one past
    // the last: 100 and 103 for three added to 100.
    Stream_Field_Set(Pos, Menu_Chapters_Pos_Begin, Stream_Count_Query(Stream_Kind::Menu, Pos), Field_Write::Replace);
    for (const auto& Atom : Atoms)
    {
        if (Atom.Time_Start == Unknown || !Tag_Is_Wanted())
            continue;
        Text_String Value;
        for (const auto& [Language, Name] : Atom.Displays)
        {
            if (!Value.empty())
                Value += u" - ";
            // The code "und" stands for an undetermined language, so such a name gets no prefix.
            // Several names are joined, as in "en:Start - de:Anfang".
            if (!Language.empty() && Language != u"und")
            {
                const auto& Short = Library_Settings::Get().Language_Code_Short(Language);
                Value += (Short.empty() ? Language : Short) + u":";
            }
            Value += Name;
        }
        // Chapter times are in nanoseconds: 90000000000 becomes 90000 ms.
        Stream_Field_Set_Named(
            {Stream_Kind::Menu, Pos}, Text_String::Duration_Make(Atom.Time_Start / 1'000'000), Value);
    }
    Stream_Field_Set(Pos, Menu_Chapters_Pos_End, Stream_Count_Query(Stream_Kind::Menu, Pos), Field_Write::Replace);
}
