/*
 * Turns what was gathered from the headers, indexes and chunks of a RIFF file into the final
 * fields of its streams. Streams_Conclude drives the rest: for each stream it finishes the parser,
 * settles how many chunks and bytes there are, merges the parser's findings, and only then derives
 * duration, delay and interleaving. The stream records carry the state between these steps, above
 * all Index_Count and Index_Size, which some steps correct for the later ones. What concerns the
 * whole file, such as interleaving and the commercial name, comes after the loop because it reads
 * the finished fields.
 */
#include "KeruloLib/Container/Wave_Format.h"
#include "KeruloLib/Dv/Dv_Tracks.h"
#include "KeruloLib/Framework/Muxed_Streams.h"
#include "KeruloLib/Riff_Mpeg4/File_Riff.h"

#include <algorithm>
#include <cmath>
#include <functional>

// The order inside the loop matters: counts are corrected first, then parser fields are merged,
// then the fallbacks from the headers fill what is still empty, and the durations use the
// corrected counts and merged rates.
void File_Riff::Streams_Conclude()
{
    Subparser_Stream_Merge(Id3v2_Parser.get(), {Stream_Kind::General, 0});
    if (Rf64)
        Stream_Field_Set(General_Format_Profile, u"RF64");
    if (const auto Sampling_Rate = Stream_Field_Get(0, Audio_SamplingRate).UInt64_Parse();
        Sampling_Rate && Bext_Time_Reference != Unknown)
        Stream_Field_Set(0, Audio_Delay, Bext_Time_Reference / Sampling_Rate);

    for (auto& Stream : Stream_Records)
    {
        if (Stream.Kind == Stream_Kind::None)
            continue;
        if (Stream.Parser)
        {
            Stream.Parser->Finish_Held = false;
            Stream.Parser->Parse_Finish();
        }
        // Saved_Position_Wanted tells the steps only when the indexes were read ahead of the movie
        // data. When they were met in file order, Frame_Chunks is complete only now.
        Sample_Steps_Tell(Stream);
        // Remembers whether an index counted anything, before the fallback below puts the count of
        // chunks read in its place.
        const auto Listed = Stream.Index_Count;
        // Has to come before Fillers_Conclude, which turns Index_Count from chunks into frames,
        // while Tape_Last_Begin compares it with Packet_Count, still in chunks.
        const double Last_Begin = Stream.Is_Dv ? Tape_Last_Begin(Stream) : 0;
        if (Stream.Index_Count < Stream.Packet_Count)
        {
            // The capture was interrupted, or the file was cut short.
            Stream.Index_Count = Stream.Packet_Count;
            // Count and size are replaced together, so that both describe the same chunks.
            Stream.Index_Size = Stream.Packet_Size;
        }
        if (Stream.Index_Size)
            Stream_Field_Set({Stream.Kind, Stream.Pos}, Generic_Field::StreamSize, Stream.Index_Size);
        if (Stream.Is_Dv)
            Fillers_Conclude(Stream);
        if (Stream.Parser)
            Parser_Conclude(Stream);
        // Stands after Parser_Conclude, so a ratio that the parser found wins over the one of the
        // container.
        if (Stream.Kind == Stream_Kind::Video && Stream.Display_Aspect > 0 &&
            Stream_Field_Get(Stream.Pos, Video_DisplayAspectRatio).empty() &&
            Stream_Field_Get(Stream.Pos, Video_PixelAspectRatio).empty())
            Stream_Field_Set(Stream.Pos, Video_DisplayAspectRatio, Stream.Display_Aspect);
        // A file that was cut short keeps the duration of its header, which shows that something is missing.
        const auto Duration = Generic_Field_Index(Stream.Kind, Generic_Field::Duration);
        // An index that counted chunks may overrule the duration of the header, but only in a file
        // that isn't cut. Otherwise a duration is only filled in where there is none.
        if (Stream.Index_Count &&
            ((Listed && !Completeness.Is_Cut(Input_Size)) || Stream_Field_Get(Stream.Pos, Duration).empty()))
            Duration_Conclude(Stream);
        if (Stream.Is_Dv)
            Dv_Length_Set(*this, Stream.Pos, Stream.Parser.get(), Last_Begin);
        // Without pictures there is no number of frames that could confirm the length of the sound.
        if (Stream.Kind == Stream_Kind::Audio && !Stream_Count_Query(Stream_Kind::Video) && Stream.Frame_Rate > 0 &&
            Stream.Length && Stream_Field_Get(Stream.Pos, Audio_Duration).empty())
            Stream_Field_Set(
                Stream.Pos, Audio_Duration, Text_String::Number_Make(Stream.Length * 1000.0 / Stream.Frame_Rate, 0));
        if (Stream.Kind == Stream_Kind::Audio && Stream.Index_Size &&
            Stream_Field_Get(Stream.Pos, Audio_Format) == u"ADPCM")
            Audio_Rate_Check(Stream.Pos, Stream.Index_Size); // many writers get its byte rate wrong
        if (Stream.Parser && Stream.Kind == Stream_Kind::Video)
            Muxed_Streams_Merge(*this, *Stream.Parser, Stream.Pos);
        // Interleave_Conclude divides by Index_Count, so a stream without chunks must not get
        // there.
        if (Stream.Index_Count && Stream.Kind == Stream_Kind::Audio)
            Interleave_Conclude(Stream);
    }

    if (Dmlh_Total_Frames && Stream_Count_Query(Stream_Kind::Video) && Stream_Field_Get(0, Video_Duration).empty())
        Stream_Field_Set(0, Video_FrameCount, Dmlh_Total_Frames, Field_Write::Replace);
    if (Has_Rec_Lists)
        Stream_Field_Set(General_Format_Settings, u"rec");

    const auto* const First = Stream_Numbered(0);
    const auto* const Second = Stream_Numbered(1);
    // A stream with a single indexed chunk has the same first and last position and spans nothing,
    // so no answer is given for it.
    if (First && Second && First->Index_First < First->Index_Last && Second->Index_First < Second->Index_Last)
    {
        // With chunks at 100 to 9000 in one stream and 200 to 9100 in the other, 200 lies within
        // the first span: interleaved. With 100 to 4000 and 5000 to 9000 neither begins within the
        // other, and the answer is "No".
        const auto Begins_Within = [](const auto& Inner, const auto& Outer) {
            return Outer.Index_First < Inner.Index_First && Inner.Index_First < Outer.Index_Last;
        };
        const bool Is_Interleaved = Begins_Within(*First, *Second) || Begins_Within(*Second, *First);
        Stream_Field_Set(General_Interleaved, Is_Interleaved ? u"Yes" : u"No");
    }
    Commercial_Name_Conclude();
}

/// When the last frame should begin. Several places tell how many there should be, and one of them alone may be
/// damaged, old, or that of the first part of the file. 0 when all are there.
double File_Riff::Tape_Last_Begin(const Riff_Stream_Record& Stream) const
{
    // Who can't go back to the header leaves a number there that no recording has.
    constexpr uint64_t Length_Maximum = 10000000;
    const uint64_t Length = Stream.Length <= Length_Maximum ? Stream.Length : 0;
    // An index that was lost with its chunks confirms nothing.
    const uint64_t Listed = Stream.Index_Count > Stream.Packet_Count ? Stream.Index_Count : 0;
    // A source that tells nothing is 0 here. Packet_Count takes part too, so the largest value is
    // never below what was read.
    std::array Promised = {Length, uint64_t{Avih_Total_Frames}, uint64_t{Dmlh_Total_Frames}, Listed,
        Stream.Super_Index_Length, Stream.Packet_Count};
    std::ranges::sort(Promised, std::greater());
    // In descending order equal values stand side by side, so this finds the largest number that
    // two sources agree on. From 2500, 2500, 1000, 900, 0, 0 it takes 2500. When only the zeros
    // agree, the largest single value is used instead.
    const auto Confirmed = std::ranges::adjacent_find(Promised);
    const auto Told = Confirmed != Promised.end() && *Confirmed ? *Confirmed : Promised.front();
    if (Told <= Stream.Packet_Count)
        return 0;
    // The last frame begins one frame before the end: 2500 chunks of 0.04 s and frames of 0.04 s
    // give 99.96 s.
    return static_cast<double>(Told) * Stream.Chunk_Seconds() - Stream.Parser->Frame_Seconds();
}

/// In copies from another container some chunks only fill the time of a frame: then what counts chunks is made to count
/// frames.
void File_Riff::Fillers_Conclude(Riff_Stream_Record& Stream)
{
    // From 0.95 frames in a chunk upwards the difference counts as inexact clocks, and each chunk
    // is taken for a frame.
    constexpr double Clock_Error = 0.05;
    const double Frame_Seconds = Stream.Parser->Frame_Seconds();
    const double Frames_Per_Chunk = Stream.Chunk_Seconds() / Frame_Seconds;
    if (Frames_Per_Chunk > 1 - Clock_Error)
        return;
    // Count and frame rate must change together, because Duration_Conclude divides one by the
    // other. 1000 chunks at 50 per second with frames of 0.04 s become 500 frames at 25 per
    // second, still 20 s.
    Stream.Index_Count = static_cast<uint64_t>(std::llround(Stream.Index_Count * Frames_Per_Chunk));
    // Whole chunks round the rate of the frames.
    const double Tape_Rate = Stream.Parser->Stream_Field_Get(0, Video_FrameRate).Float64_Parse();
    // The rate measured from chunks is only approximate, so the one the tape itself names is
    // preferred when the two match.
    const bool Is_Of_Tape = DvDif_Rates_Match(1 / Frame_Seconds, Tape_Rate);
    Stream_Field_Set(Stream.Pos, Video_FrameRate, Is_Of_Tape ? Tape_Rate : 1 / Frame_Seconds, Field_Write::Replace);
}

/// Adds what the stream's parser found, and what only the container knows of it.
void File_Riff::Parser_Conclude(Riff_Stream_Record& Stream)
{
    const auto Size_Field = Generic_Field_Index(Stream.Kind, Generic_Field::StreamSize);
    // Copies, not references: the merge below may change both fields, and the values of the
    // container are put back afterwards.
    const Text_String Size = Stream_Field_Get(Stream.Pos, Size_Field);
    const Text_String Codec = Stream.Kind == Stream_Kind::Video ? Stream_Field_Get(Stream.Pos, Video_Codec) : u"";

    Subparser_Stream_Merge(Stream.Parser.get(), {Stream.Kind, Stream.Pos});
    // The ID is the place among all streams of the file, from 0, while Pos counts within one kind.
    // The subtraction only works on an element of Stream_Records itself, not on a copy.
    const auto Number = static_cast<size_t>(&Stream - Stream_Records.data());
    Stream_Field_Set_Named({Stream.Kind, Stream.Pos}, u"ID", Number, Field_Write::Replace);
    Stream_Field_Set(Stream.Pos, Size_Field, Size, Field_Write::Replace);
    // Without a codec from the container, whatever the merge left stays.
    if (!Codec.empty())
        Stream_Field_Set(Stream.Pos, Video_Codec, Codec, Field_Write::Replace);

    if (Stream.Kind == Stream_Kind::Video)
        Video_Conclude(Stream);
    else if (Stream.Kind == Stream_Kind::Audio)
        Audio_Conclude(Stream);
}

void File_Riff::Video_Conclude(Riff_Stream_Record& Stream)
{
    auto& Settings_Shared = Library_Settings::Get();
    const auto Pos = Stream.Pos;
    const Text_String Frame_Rate = Stream_Field_Get(Pos, Video_FrameRate);
    // 120 is the common multiple of both rates: a film picture lasts 5 ticks and a video picture
    // 4. The numeric rate stays 120; only its text and the range tell of the mixture.
    if (Frame_Rate.UInt32_Parse() == 120)
    {
        // Film and video pictures, each a multiple of its time.
        Stream_Field_Set(Pos, Video_FrameRate_String,
            Settings_Shared.Number_With_Unit(Frame_Rate + u" (24/30)", u" fps"), Field_Write::Replace);
        Stream_Field_Set(Pos, Video_FrameRate_Minimum, 24, Field_Write::Replace);
        Stream_Field_Set(Pos, Video_FrameRate_Maximum, 30, Field_Write::Replace);
        Stream_Field_Set(Pos, Video_FrameRate_Mode, u"VFR");
    }

    const auto& Family = Settings_Shared.Codec_Table_Lookup(Text_String::FourCC_Make(Stream.Compression), 4);
    if (Family.starts_with(u"MPEG-4V"))
    {
        // The same threshold lets Movi_Need_Check stop reading such a stream early, so the two
        // have to agree.
        const bool Is_Packed = Stream.Parser->Frame_Counter >= 2;
        if (Is_Packed)
        {
            Stream_Field_Set(Pos, Video_MuxingMode, Settings_Shared.Value_Translate(u"MuxingMode_PackedBitstream"));
            Stream_Field_Set(Pos, Video_Codec_Settings, u"Packed Bitstream");
        }
        Stream_Field_Set(Pos, Video_Codec_Settings_PacketBitStream, Is_Packed ? u"Yes" : u"No");
    }
}

void File_Riff::Audio_Conclude(Riff_Stream_Record& Stream)
{
    const auto Pos = Stream.Pos;
    const auto Video_Count = Stream_Count_Query(Stream_Kind::Video);
    if (Video_Count)
    {
        // Movi_Chunk_Feed clears Chunks_Aligned as soon as the parser keeps bytes after a chunk
        // has ended, so one such chunk is enough for "Split".
        Stream_Field_Set(Pos, Audio_Alignment, Stream.Chunks_Aligned ? u"Aligned" : u"Split");
        Stream_Field_Set(Pos, Audio_Alignment_String,
            Library_Settings::Get().Value_Translate(Stream.Chunks_Aligned ? u"Alignment_Aligned" : u"Alignment_Split"));
    }
    if (Video_Count == 1 && Stream.Rate && Stream.Parser->Is_Accepted())
    {
        // In milliseconds: 800 bytes before the first sync, a Start of 0 and a Rate of 16000 give
        // 50. The widening keeps the sum from overflowing 32 bits.
        const double Delay = (Stream.Parser->Bytes_Before_Sync() + uint64_t{Stream.Start}) * 1000.0 / Stream.Rate;
        Stream_Field_Set(Pos, Audio_Delay, Text_String::Number_Make(Delay, 0), Field_Write::Replace);
        // The delay of the sound is relative to the picture, which therefore gets 0.
        Stream_Field_Set(0, Video_Delay, 0, Field_Write::Replace);
    }
    Audio_Resolution_Tidy(*this, Pos);
}

// ---- From the indexes

void File_Riff::Duration_Conclude(const Riff_Stream_Record& Stream)
{
    if (Stream.Kind == Stream_Kind::Video)
    {
        // In a cut file the count may cover only the part that is there, so a larger total from
        // the header wins: 900 chunks but 2500 promised at 25 frames per second give 100000 ms.
        const auto Frames =
            std::max<uint64_t>(Stream.Index_Count, Completeness.Is_Cut(Input_Size) ? Dmlh_Total_Frames : 0);
        if (const double Frame_Rate = Stream_Field_Get(Stream.Pos, Video_FrameRate).Float64_Parse(); Frame_Rate > 0)
            Stream_Field_Set(Stream.Pos, Video_Duration, Text_String::Number_Make(Frames * 1000.0 / Frame_Rate, 0),
                Field_Write::Replace);
    }
    else if (Stream.Kind == Stream_Kind::Audio)
    {
        const double Sampling_Rate = Stream_Field_Get(Stream.Pos, Audio_SamplingRate).Float64_Parse();
        const auto Samples = Audio_Samples_Estimate(Stream);
        // An estimate of 0 leaves an existing duration as it is.
        if (Samples && Sampling_Rate > 0)
            Stream_Field_Set(Stream.Pos, Audio_Duration, Text_String::Number_Make(Samples * 1000.0 / Sampling_Rate, 0),
                Field_Write::Replace);
    }
}

/// 0 when the format doesn't tell.
uint64_t File_Riff::Audio_Samples_Estimate(const Riff_Stream_Record& Stream) const
{
    const auto& Format = Stream_Field_Get(Stream.Pos, Audio_Format);
    const auto Resolution = Stream_Field_Get(Stream.Pos, Audio_Resolution).UInt64_Parse();
    const auto Channels = Stream_Field_Get(Stream.Pos, Audio_Channel_s_).UInt64_Parse();
    if (!Resolution || !Channels || (Format != u"PCM" && Format != u"ADPCM"))
        return 0;
    // Bytes to samples per channel: 192000 bytes of 16 bits in 2 channels are 48000 samples.
    const uint64_t Samples = Stream.Index_Size * 8 / Resolution / Channels;
    const auto& Profile = Stream_Field_Get(Stream.Pos, Audio_Format_Profile);
    // These profiles have no block headers to allow for, so the plain count holds.
    if (Format == u"PCM" || Profile == u"A-Law" || Profile == u"U-Law")
        return Samples;

    // Blocks of ADPCM begin with a header. A result that the video confirms adds nothing.
    const auto Estimate = static_cast<uint64_t>(Samples * 0.98);
    const double Sampling_Rate = Stream_Field_Get(Stream.Pos, Audio_SamplingRate).Float64_Parse();
    const double Duration = Sampling_Rate > 0 ? Estimate * 1000.0 / Sampling_Rate : 0;
    const double Video_Length = Avih_Frame_Rate > 0 ? Avih_Total_Frames / Avih_Frame_Rate * 1000 : 0;
    // 47040 samples at 48000 Hz last 980 ms. Beside 1000 ms of video that lies between 100 and
    // 1100, so 0 is returned; beside 500 ms it is above 550 and the estimate is used. Without a
    // video length the range is empty, and the estimate is returned as well.
    return Duration > 0.1 * Video_Length && Duration < 1.1 * Video_Length ? 0 : Estimate;
}

/// How much video there is to a chunk of audio, and how much audio comes before the video.
void File_Riff::Interleave_Conclude(const Riff_Stream_Record& Stream)
{
    const auto* const First = Stream_Numbered(0);
    if (!First || !First->Index_Count || !Stream_Count_Query(Stream_Kind::Video))
        return;

    auto& Settings_Shared = Library_Settings::Get();
    const auto Unit = u" " + Settings_Shared.Value_Translate(u"ms");
    // The cast keeps the fraction: 2500 chunks of stream 0 to 1000 of audio are 2.5 frames, not 2.
    // At 25 frames per second that makes 100 ms.
    const double Frames = static_cast<double>(First->Index_Count) / Stream.Index_Count;
    const auto Frames_Text = Text_String::Number_Make(Frames, 2);
    Stream_Field_Set(Stream.Pos, Audio_Interleave_VideoFrames, Frames_Text);
    if (const double Frame_Rate = Stream_Field_Get(0, Video_FrameRate).Float64_Parse(); Frame_Rate > 0)
    {
        const auto Duration = Text_String::Number_Make(Frames * 1000 / Frame_Rate, 0);
        Stream_Field_Set(Stream.Pos, Audio_Interleave_Duration, Duration);
        Stream_Field_Set(Stream.Pos, Audio_Interleave_Duration_String,
            Duration + Unit + u" (" + Settings_Shared.Number_With_Unit(Frames_Text, u" video frames") + u")");
    }
    // Preload_Size holds the bytes of this stream that the indexes place before the first chunk of
    // stream 0. 96000 of them at 192000 bytes per second are 500 ms.
    if (Stream.Preload_Size && Stream.Avg_Bytes_Per_Sec)
    {
        const auto Preload = Text_String::Number_Make(Stream.Preload_Size * 1000 / Stream.Avg_Bytes_Per_Sec);
        Stream_Field_Set(Stream.Pos, Audio_Interleave_Preload, Preload);
        Stream_Field_Set(Stream.Pos, Audio_Interleave_Preload_String, Preload + Unit);
    }
}

/// A file with a single picture stream is known by the name of that.
void File_Riff::Commercial_Name_Conclude()
{
    if (Stream_Count_Query(Stream_Kind::Video) != 1)
        return;
    Streams_Complete_Pass();

    Text_String Name = Stream_Field_Get(0, Video_Format_Commercial_IfAny);
    if (Name.empty() && Stream_Field_Get(0, Video_Format) == u"DV")
        Name = u"DV";
    if (!Name.empty())
    {
        Stream_Field_Set(General_Format_Commercial_IfAny, Name);
        Stream_Field_Set(General_Format_Commercial, u"AVI " + Name);
        return;
    }

    // MPEG IMX has no name of its own in the stream and is recognised by its constraints: intra
    // pictures only, 4:2:2, and exactly one of three bit rates. 50000000 becomes "MPEG IMX 50"; a
    // rate that is slightly off gets no name.
    const auto Bit_Rate = Stream_Field_Get(0, Video_BitRate).UInt64_Parse();
    if (Stream_Field_Get(0, Video_Format) == u"MPEG Video" &&
        Stream_Field_Get(0, Video_Format_Settings_GOP) == u"N=1" &&
        Stream_Field_Get(0, Video_Colorimetry) == u"4:2:2" &&
        (Bit_Rate == 30000000 || Bit_Rate == 40000000 || Bit_Rate == 50000000))
    {
        Name = u"MPEG IMX " + Text_String::Number_Make(Bit_Rate / 1000000);
        Stream_Field_Set(General_Format_Commercial_IfAny, Name);
        Stream_Field_Set(0, Video_Format_Commercial_IfAny, Name);
    }
}
