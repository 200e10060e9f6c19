/*
 * Turns the records gathered for the elementary streams into output streams with IDs, delays,
 * frame rates and durations. Streams_Populate creates the streams: for a record it asks the parser
 * first, then the stream type, then the range of the ID, and stores the resulting kind and
 * position in the record. Streams_Conclude later finishes the parsers, merges their results into
 * those same streams, adds the captions and works out the durations. The stored Kind and Pos link
 * the two passes, and a Kind of None means that the record has no stream.
 */
#include "KeruloLib/Mpeg/File_MpegPs.h"

#include "KeruloLib/Framework/Muxed_Streams.h"
#include "KeruloLib/Mpeg/Ts_Stream_Types.h"

#include <algorithm>
#include <cmath>

template<class Function>
void File_MpegPs::Records_Each(Function&& Each)
{
    // The order of the maps decides the order in which streams are created, and so their
    // positions. Records go by reference because the callbacks write to them.
    for (auto* const Records : {&Streams, &Private1_Streams, &Extension_Streams})
        for (auto& [Id, Record] : *Records)
            Each(Id, Record);
}

void File_MpegPs::Streams_Populate()
{
    if (!Is_Subparser && !Is_Sampling)
        Payloads_End();
    Records_Each([this](uint8_t Id, Es_Record& Record) { Stream_Populate(Id, Record); });
    // This has to follow the loop above, which sets Kind and Pos of the core records. A core that
    // got no audio stream is passed over.
    if (const auto Hd = Extension_Streams.find(Hd_Part); Hd != Extension_Streams.end() && Hd->second.Found)
        for (const auto Core : {Core_Dts, Core_Ac3})
        {
            const auto Found = Extension_Streams.find(Core);
            if (Found == Extension_Streams.end() || Found->second.Kind != Stream_Kind::Audio)
                continue;
            Stream_Field_Set(Found->second.Pos, Audio_MuxingMode, u"Stream extension", Field_Write::Replace);
            if (!Is_Subparser)
                Stream_Field_Set(Found->second.Pos, Audio_MuxingMode_MoreInfo,
                    u"HD part is in stream extension 114 (0x72)", Field_Write::Replace);
        }
    if (!Stream_Count_Query(Stream_Kind::Video))
        return;
    Stream_Field_Set(0, General_Encoded_Library, Stream_Field_Get(0, Video_Encoded_Library));
    Frame_Rate_Check();
    if (Stream_Count_Query(Stream_Kind::Video) == 1 && Stream_Field_Get(0, Video_Format_Version) == u"Version 1")
        Stream_Field_Set(0, General_InternetMediaType, u"video/mpeg", Field_Write::Replace);
}

void File_MpegPs::Stream_Populate(uint8_t Id, Es_Record& Record)
{
    // Place stays empty until one of the sources yields a stream; a later source is asked only
    // when the earlier ones gave nothing.
    Stream_Place Place;
    if (auto* const Parser = Record.Parser(); Parser && Parser->Is_Accepted())
    {
        Subparser_Populate(Parser);
        if (Parser->Stream_Count_Query(Stream_Kind::Video) && Parser->Stream_Count_Query(Stream_Kind::Text))
        {
            // The captions follow when all of them are known.
            Place = Stream_Create(Stream_Kind::Video);
            Subparser_Stream_Merge(Parser, Place);
        }
        else
            Place = Subparser_Streams_Merge(Parser);
    }
    if (!Place)
    {
        // What the map says of private stream 1 is told by the streams within it.
        if (Id == Private_1 && &Record == &Streams[Id] &&
            std::ranges::any_of(Private1_Streams, [](const auto& Row) { return Row.second.Parser() != nullptr; }))
            Record.Stream_Type = 0;
        // A stream type with a known kind wins over the ID. The ID ranges below count only for
        // records with Found set.
        const auto Kind = Ts_StreamType_Kind(Record.Stream_Type, 0);
        if (Kind != Stream_Kind::None)
            Place = Stream_Create(Kind);
        else if (Record.Found && Id >= Audio_First && Id <= Audio_Last)
            Place = Stream_Create(Stream_Kind::Audio);
        else if (Record.Found && Id >= Video_First && Id <= Video_Last)
            Place = Stream_Create(Stream_Kind::Video);
    }
    if (!Place)
        return;

    const auto Kind = Record.Kind = Place.Kind;
    const auto Pos = Record.Pos = Place.Pos;
    // Reads the fields through Kind and Pos, so it can't come before the two assignments above.
    Unit_Durations_Keep(Record);
    const auto Number = Text_String::Number_Make(Id);
    Stream_Field_Set_Named(Place, u"ID", Number, Field_Write::Replace);
    // ID 114 gives "114 (0x72)".
    Stream_Field_Set_Named(
        Place, u"ID/String", Number + u" (0x" + Text_String::Number_Make(Id, 16) + u")", Field_Write::Replace);
    // Names from the stream type only fill gaps: a format or codec that a parser has already
    // written stays.
    for (const auto& [Field, Name] : {std::pair{Generic_Field::Format, Ts_StreamType_Format(Record.Stream_Type, 0)},
             {Generic_Field::Codec, Ts_StreamType_Codec(Record.Stream_Type, 0)}})
        if (Stream_Field_Get(Place, Field).empty())
            Stream_Field_Set(Place, Field, Name);

    if (Record.Pts_First == Unknown)
        for (const auto Name : {u"Delay", u"Delay_Settings"})
            Stream_Field_Erase_Named(Place, Name);
    else
    {
        // The delay merged from the parser has to be copied before the lines below overwrite it
        // with the one from the timestamps.
        if (Kind == Stream_Kind::Video)
            for (const auto& [Name, Original] :
                {std::pair{u"Delay", u"Delay_Original"}, {u"Delay_Settings", u"Delay_Original_Settings"}})
                if (const auto Value = Stream_Field_Get_Named(Place, Name); !Value.empty())
                    Stream_Field_Set_Named(Place, Original, Value, Field_Write::Replace);
        // Timestamps run at 90 ticks per millisecond: a first one of 63000 gives a delay of 700.
        Stream_Field_Set_Named(Place, u"Delay", static_cast<double>(Record.Pts_First) / 90, Field_Write::Replace);
        Stream_Field_Set_Named(Place, u"Delay_Settings", u"", Field_Write::Replace);
    }
    if (Kind == Stream_Kind::Audio && Id == Sl_Stream && Ts_Stream_Type == 0x11)
        Stream_Field_Set(Pos, Audio_MuxingMode, u"LATM", Field_Write::Replace);
}

/// Some encoders write the rate of the fields for that of the frames: a rate above 30 has to fit the times.
void File_MpegPs::Frame_Rate_Check()
{
    const auto Video = std::ranges::find_if(
        Streams, [](const auto& Row) { return Row.second.Kind == Stream_Kind::Video && !Row.second.Pos; });
    // Twelve times less four at either end leave four, hence three steps. The second shortest and
    // the second longest are then the same middle step. The minimum also keeps the indexes into
    // Steps valid.
    constexpr size_t Times_Minimum = 12;
    constexpr size_t Times_Dropped = 4; ///< at either end
    const double Rate = Stream_Field_Get(0, Video_FrameRate).Float64_Parse();
    if (Video == Streams.end() || Video->second.Picture_Times.size() < Times_Minimum || Rate <= 30)
        return;
    // A copy is sorted, so the record keeps its list and the order of arrival doesn't matter. What
    // is dropped are the earliest and latest times, not the first and last read.
    auto Times = Video->second.Picture_Times;
    std::ranges::sort(Times);
    Times.erase(Times.end() - Times_Dropped, Times.end());
    Times.erase(Times.begin(), Times.begin() + Times_Dropped);
    std::vector<uint64_t> Steps;
    for (size_t Pos = 1; Pos < Times.size(); Pos++)
        Steps.push_back(Times[Pos] - Times[Pos - 1]);
    std::ranges::sort(Steps);
    // Taking the second from either end lets one odd step each way pass.
    const auto Shortest = static_cast<double>(Steps[1]);
    const auto Longest = static_cast<double>(Steps[Steps.size() - 2]);
    // Steps that differ by a tenth or more tell no rate. A shortest step of zero ends here too,
    // which keeps the span in the division below above zero.
    if (Longest <= Shortest * 0.9 || Longest >= Shortest * 1.1)
        return;

    // Steps per second over the whole span: at 90 kHz, 3 steps in 10800 ticks give 25.
    double Measured =
        static_cast<double>(Clock) * static_cast<double>(Steps.size()) / static_cast<double>(Times.back() - Times[0]);
    // Interlaced video is taken to have two times to a frame, so a measured 50 becomes 25.
    if (Stream_Field_Get(0, Video_ScanType) == u"Interlaced")
        Measured /= 2;
    // The band isn't symmetric, so both directions are tried. 55.5 lies above 50 * 1.1, but 50
    // lies within a tenth of 55.5, whose lower bound is 49.95.
    const auto Is_Near = [](double One, double Other) { return One >= Other * 0.9 && One <= Other * 1.1; };
    if (Is_Near(Measured, Rate) || Is_Near(Rate, Measured))
        return;
    // Rate was read at the top, so the old value outlives the erasure and can be kept as the
    // original one.
    Stream_Field_Erase(0, Video_FrameRate);
    Stream_Field_Set(0, Video_FrameRate, Measured);
    Stream_Field_Set(0, Video_FrameRate_Original, Rate, Field_Write::Replace);
}

void File_MpegPs::Streams_Conclude()
{
    Payloads_End();
    uint64_t Longest = 0;
    Records_Each([&](uint8_t Id, Es_Record& Record) {
        Stream_Conclude(Id, Record);
        if (Record.Kind == Stream_Kind::None)
            return;
        // Stream_Conclude has to run first, because it refreshes the unit durations used here. A
        // result of 0 leaves an earlier Duration field as it is.
        const uint64_t Duration = Duration_Of(Record);
        if (!Duration)
            return;
        Stream_Field_Set_Named({Record.Kind, Record.Pos}, u"Duration", Duration / 90, Field_Write::Replace);
        Longest = std::max(Longest, Duration);
    });
    if (!Is_Subparser)
        Durations_Check(Longest);
}

void File_MpegPs::Stream_Conclude(uint8_t Id, Es_Record& Record)
{
    auto* const Parser = Record.Parser();
    if (!Parser)
        return;
    // A record that got no stream in Streams_Populate has a second chance here, now that its
    // parser may know more.
    if (Record.Kind == Stream_Kind::None)
        Stream_Populate(Id, Record);
    if (Record.Kind == Stream_Kind::None)
        return;
    // The order matters: the merge takes what the parser holds after Parse_Finish, and the unit
    // durations are then read from the merged fields.
    Parser->Finish_Held = false;
    Parser->Parse_Finish();
    Subparser_Stream_Merge(Parser, {Record.Kind, Record.Pos});
    Unit_Durations_Keep(Record);
    if (Record.Kind == Stream_Kind::Video)
        Captions_Merge(Record);
}

// Expects the record of a video stream that has a parser. It runs last because the captions borrow
// the format, ID and delay of the video, which have to be in place by then.
void File_MpegPs::Captions_Merge(const Es_Record& Record)
{
    auto* const Parser = Record.Parser();
    for (size_t Pos = 0; Pos < Parser->Stream_Count_Query(Stream_Kind::Text); Pos++)
    {
        // Read for the combined ID: a video "224" with a caption "CC1" gives "224-CC1".
        const auto Own_Id = Parser->Stream_Field_Get(Pos, Text_ID);
        const auto Place = Stream_Create(Stream_Kind::Text);
        if (!Subparser_Stream_Merge(Parser, Place, Pos))
            return;
        const size_t Text = Place.Pos;
        const Text_String Muxing =
            Stream_Field_Get(Record.Pos, Video_Format) + u" / " + Stream_Field_Get(Text, Text_MuxingMode);
        Stream_Field_Set(Text, Text_MuxingMode, Muxing, Field_Write::Replace);
        if (!Is_Subparser)
            Stream_Field_Set(Text, Text_MuxingMode_MoreInfo, Muxed_Text(Record.Pos), Field_Write::Replace);
        Stream_Field_Set(Text, Text_ID, Stream_Field_Get(Record.Pos, Video_ID) + u"-" + Own_Id, Field_Write::Replace);
        Stream_Field_Set(
            Text, Text_ID_String, Stream_Field_Get(Record.Pos, Video_ID_String) + u"-" + Own_Id, Field_Write::Replace);
        Stream_Field_Set(Text, Text_Delay, Stream_Field_Get(Record.Pos, Video_Delay), Field_Write::Replace);
    }
}

/// Before a container takes the fields that tell them.
void File_MpegPs::Unit_Durations_Keep(Es_Record& Record) const
{
    // At 90 kHz a frame at 25 per second lasts 3600 ticks, and the 8 bits of a byte at 192000
    // bit/s last 3.75. A missing rate gives 0.
    const auto Ticks_Of = [](const Text_String& Rate, double Units) {
        const double Value = Rate.Float64_Parse();
        return Value > 0 ? Units * Clock / Value : 0;
    };
    // The longer value wins, so a later call that finds no rate doesn't wipe what an earlier one
    // kept.
    if (Record.Kind == Stream_Kind::Video)
        Record.Frame_Duration =
            std::max(Record.Frame_Duration, Ticks_Of(Stream_Field_Get(Record.Pos, Video_FrameRate), 1));
    else if (Record.Kind == Stream_Kind::Audio)
    {
        Record.Byte_Duration = std::max(Record.Byte_Duration, Ticks_Of(Stream_Field_Get(Record.Pos, Audio_BitRate), 8));
        if (const auto* const Parser = Record.Parser())
            Record.Frame_Duration = Parser->Frame_Seconds() * Clock;
    }
}

/// 0 when it isn't known. What the last timestamp stands for lasts too: the frames counted since then, or else as long
/// as its bytes do, one step at most. How long a subtitle stays its bytes don't tell.
uint64_t File_MpegPs::Duration_Of(const Es_Record& Record)
{
    // An elapsed time of 0 is not the same as none: it still gets the rest added below.
    const auto Elapsed = Record.Dts.Elapsed();
    if (!Elapsed)
        return 0;
    const auto Bytes = static_cast<double>(std::max<int64_t>(Record.Bytes_After_Last, 0));
    const auto Frames = static_cast<double>(Record.Frames_After_Last);
    // The best known unit is used. Video counts as one frame at least, even when none was counted.
    // Failing that, a share of the last step is taken: 1000 bytes, where a step of 3600 ticks took
    // 4000, add 900.
    double Rest = 0;
    if (Record.Byte_Duration > 0)
    {
        // The packets of program streams begin anywhere within a frame.
        Rest = Bytes * Record.Byte_Duration;
        // Only whole frames count: 2000 bytes at 3.75 ticks are 7500 ticks, and with frames of
        // 2160 ticks three of them, 6480, remain.
        if (Record.Frame_Duration > 0)
            Rest = std::floor(Rest / Record.Frame_Duration) * Record.Frame_Duration;
    }
    else if (Record.Frame_Duration > 0 && (Frames > 0 || Record.Kind == Stream_Kind::Video))
        Rest = std::max(Frames, 1.0) * Record.Frame_Duration;
    else if (Record.Bytes_Of_Step > 0 && Record.Kind != Stream_Kind::Text)
        Rest =
            std::min(Bytes / static_cast<double>(Record.Bytes_Of_Step), 1.0) * static_cast<double>(Record.Dts.Step());
    return *Elapsed + static_cast<uint64_t>(std::llround(Rest));
}

/// A clock that was set anew within the file tells nothing: the durations have to fit the size of the file.
void File_MpegPs::Durations_Check(uint64_t Longest)
{
    uint64_t Rates = 0;
    uint64_t Audio_Rates = 0; ///< of video a maximum is told, and still pictures are far below
    for (const auto& [Kind, Rate, Nominal] :
        {std::tuple<Stream_Kind, Field_Ref, Field_Ref>{Stream_Kind::Video, Video_BitRate, Video_BitRate_Nominal},
            {Stream_Kind::Audio, Audio_BitRate, Audio_BitRate_Nominal}})
        for (size_t Pos = 0; Pos < Stream_Count_Query(Kind); Pos++)
        {
            uint64_t Value = Stream_Field_Get(Pos, Rate).UInt64_Parse();
            if (!Value)
                Value = Stream_Field_Get(Pos, Nominal).UInt64_Parse();
            // One stream without a rate would make the sum too low to compare with, so the
            // durations are left alone.
            if (!Value)
                return;
            Rates += Value;
            if (Kind == Stream_Kind::Audio)
                Audio_Rates += Value;
        }
    if (!Rates || !Longest || Input_Size == Unknown)
        return;
    // Bits per second over the longest duration: 9,000,000 bytes in 10 seconds are 7.2 Mbit/s.
    const double Overall = static_cast<double>(Input_Size) * 8 * Clock / static_cast<double>(Longest);
    // With 4 Mbit/s of video and 0.2 of audio, anything between 10 kbit/s and 12.6 Mbit/s passes.
    // Had the clock told one second for the file above, 72 Mbit/s would fail and the durations
    // would go.
    if (Overall < static_cast<double>(Rates) * 3 && Overall > static_cast<double>(Audio_Rates) / 20)
        return;
    for (const auto Kind : {Stream_Kind::General, Stream_Kind::Video, Stream_Kind::Audio, Stream_Kind::Text})
        for (size_t Pos = 0; Pos < Stream_Count_Query(Kind); Pos++)
            Stream_Field_Erase(Pos, Generic_Field_Index(Kind, Generic_Field::Duration));
}
