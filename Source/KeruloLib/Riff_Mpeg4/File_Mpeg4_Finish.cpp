/*
 * Turns what the tracks have gathered into the final fields once reading is over. Streams_Conclude
 * leads: it finishes the parser of each track, merges it into its stream and adds what a
 * referenced file tells. Only then are the delays compared, as merging can change them, and the
 * fields of the whole movie come last. Tracks is shared by the merging and the delay steps, so it
 * must stay filled until both are done.
 */
#include "KeruloLib/Container/Wave_Format.h"
#include "KeruloLib/Framework/Muxed_Streams.h"
#include "KeruloLib/Riff_Mpeg4/File_Mpeg4.h"
#include "KeruloLib/Riff_Mpeg4/Mpeg4_Text.h"

#include <ranges>

namespace
{
constexpr auto Replace = Field_Write::Replace;
}

void File_Mpeg4::Streams_Conclude()
{
    if (Header_Inflated)
        return; // the tracks go on in the parser of the file
    // What still waits belongs to a track without a stream.
    Stream_Await();
    for (auto& [Id, Track] : Tracks)
    {
        if (Track.Stream.Kind == Stream_Kind::Menu && Stream_Count_Query(Stream_Kind::Video))
        {
            // Of a timecode: those of its one sample.
            Stream_Field_Erase(Track.Stream.Pos, Menu_Duration);
            Stream_Field_Erase_Named(Track.Stream, u"StreamSize");
        }
        // Goes before the merge, which finishes the parser: the sample from the other file has to
        // reach it while it still reads.
        TimeCode_File_Read(Track);
        if (Track.Parser)
        {
            // Frames dropped at the end of a tape are told to the parser here, so that the merge
            // below takes them along.
            Tape_Conclude(Track);
            Track_Merge(Track);
        }
        if (!Track.File_Name.empty())
            Track_File_Merge(Track);
    }
    // Needs the edit delays of the tracks, and so comes before they are cleared.
    Delays_To_Video_Correct();
    Tracks.clear();

    if (Dv_Found)
        Completeness.Part_Lose(); // the tables that tell where the frames are
    if (Media_Met && !Header_Met)
        Completeness.Last_Expect(); // recorders write the movie header behind the media
    Encoder_Vendor_Set();
    // The sizes are kept by name, so a file that several tracks share counts once: a movie of 1000
    // bytes with two tracks in one file of 5000 gives 6000.
    if (!Referenced_Sizes.empty())
    {
        auto Size = Input_Size;
        for (const auto& [Name, Referenced_Size] : Referenced_Sizes)
            Size += Referenced_Size;
        Stream_Field_Set(General_FileSize, Size, Replace);
    }
    if (!Stream_Count_Query(Stream_Kind::Video) && !Stream_Count_Query(Stream_Kind::Image) &&
        Stream_Count_Query(Stream_Kind::Audio))
        Stream_Field_Set(General_InternetMediaType, u"audio/mp4", Replace);
    // The commercial names are read from video 0 and given to the whole movie, which would be
    // wrong with a second video.
    if (Stream_Count_Query(Stream_Kind::Video) == 1)
    {
        Streams_Complete_Pass(); // the names go by the bit rate
        Commercial_Name_Set();
    }
}

// The target decides how far the result spreads: General means the stream of every track, anything
// else just one stream. The recording date is taken from the first video alone.
void File_Mpeg4::Track_Merge(const Track_Record& Track)
{
    auto* Parser = Track.Parser.get();
    Parser->Parse_Finish();
    if (Track.Target.Kind == Stream_Kind::General)
    {
        // A timecode that no track refers to is that of all tracks.
        for (const auto& [Id, Other] : Tracks)
            Stream_Merge(Parser, Other.Stream);
        return;
    }
    Stream_Merge(Parser, Track.Target);
    if (Track.Target.Kind != Stream_Kind::Video)
        return;
    // When a tape was recorded stands on it; a tag may tell when it was copied.
    if (const auto& Date = Parser->Stream_Field_Get(0, General_Recorded_Date); !Date.empty() && !Track.Target.Pos)
        Stream_Field_Set(General_Recorded_Date, Date, Replace);
    Muxed_Streams_Merge(*this, *Parser, Track.Target.Pos);
}

void File_Mpeg4::Stream_Merge(File__Analyze* Parser, Stream_Place Place)
{
    const auto [Kind, Pos] = Place;
    // Copied before the merge, which may put another delay in its place; the comparison below
    // needs both.
    const auto Delay = Kind == Stream_Kind::Video ? Stream_Field_Get(Pos, Video_Delay) : Text_String();
    Subparser_Stream_Merge(Parser, Place);
    if (Kind == Stream_Kind::Audio)
        Audio_Resolution_Tidy(*this, Pos);
    if (Kind != Stream_Kind::Video)
        return;

    if (!Delay.empty() && Delay != Stream_Field_Get(Pos, Video_Delay))
        Delay_Keep(Pos, Delay);
}

/// Where the delay of the video is a timecode, tracks that are delayed by their edit list are compared with that of the
/// video.
void File_Mpeg4::Delays_To_Video_Correct()
{
    const auto Video = std::ranges::find_if(Tracks,
        [](const auto& Track) { return Track.second.Stream.Kind == Stream_Kind::Video && !Track.second.Stream.Pos; });
    if (Video == Tracks.end())
        return;
    const auto Video_Edit = Video->second.Edit_Delay;
    const bool Is_Any_Late = std::ranges::any_of(Tracks, [](const auto& Track) { return Track.second.Edit_Delay > 0; });
    // Without this a video that starts at once would have no delay, and the late tracks nothing to
    // be compared with.
    if (Stream_Field_Get(0, Video_Delay).empty() && Is_Any_Late)
        Stream_Field_Set(0, Video_Delay, 0); // it has no empty edit
    // True while the delay of a stream is still the one from its edit list, and not one that a
    // timecode brought.
    const auto Is_Edit = [this](const Track_Record& Track) {
        return Stream_Field_Get_Named(Track.Stream, u"Delay") == Text_String::Number_Make(Track.Edit_Delay);
    };
    // If the delay of the video comes from its own edit list as well, nothing is corrected.
    if (Stream_Field_Get(0, Video_Delay).empty() || Is_Edit(Video->second))
        return;
    for (const auto& [Id, Track] : Tracks)
    {
        const auto Kind = Track.Stream.Kind;
        if ((Kind != Stream_Kind::Audio && Kind != Stream_Kind::Text) || !Is_Edit(Track))
            continue;
        // Edits of 120 for the sound and 40 for the video give 80; a track that starts before the
        // video gets a negative value. With no difference both fields are erased and not set to
        // zero.
        const auto Difference = static_cast<int64_t>(Track.Edit_Delay - Video_Edit);
        for (const auto Name : {u"Video_Delay", u"Video0_Delay"})
            if (Difference)
                Stream_Field_Set_Named(Track.Stream, Name, Difference, Replace);
            else
                Stream_Field_Erase_Named(Track.Stream, Name);
    }
}

/// A timecode found later is that of the recording: the one known before stays as the original one, and the streams
/// within the video follow.
void File_Mpeg4::Delay_Keep(size_t Video_Pos, const Text_String& Delay)
{
    // A former delay that merely repeats the edit of this video is no timecode and isn't kept as
    // the original. An edit of zero doesn't count here.
    const bool Is_Edit = std::ranges::any_of(std::views::values(Tracks), [&](const Track_Record& Track) {
        return Track.Stream.Kind == Stream_Kind::Video && Track.Stream.Pos == Video_Pos && Track.Edit_Delay &&
               Delay == Text_String::Number_Make(Track.Edit_Delay);
    });
    if (!Is_Edit)
        Stream_Field_Set(Video_Pos, Video_Delay_Original, Delay);
    const auto Current_Delay = Stream_Field_Get(Video_Pos, Video_Delay);
    // The text on muxing tells which streams lie within this video. They would otherwise keep the
    // delay from before the merge, and no longer agree with their video.
    for (const auto Kind : {Stream_Kind::Audio, Stream_Kind::Text})
        for (size_t Pos = 0; Pos < Stream_Count_Query(Kind); Pos++)
            if (Stream_Field_Get_Named({Kind, Pos}, u"MuxingMode_MoreInfo") == Muxed_Text(Video_Pos))
                Stream_Field_Set_Named({Kind, Pos}, u"Delay", Current_Delay, Replace);
}

void File_Mpeg4::Encoder_Vendor_Set()
{
    // Zero and all bits set both stand for no vendor, and then a version alone isn't told either.
    if (!Encoder_Vendor || Encoder_Vendor == UINT32_MAX)
        return;
    const auto Name = Handler_Vendor_Name(Encoder_Vendor);
    Stream_Field_Set(
        General_Encoded_Library, Encoder_Version.empty() ? Name : Text_String(Name + u" " + Encoder_Version));
    Stream_Field_Set(General_Encoded_Library_Name, Name);
    if (!Encoder_Version.empty())
        Stream_Field_Set(General_Encoded_Library_Version, Encoder_Version);
}

// A name that the video already has is passed on to the movie. Otherwise the format, colorimetry
// and bit rate of an MPEG video are looked up in the table, and without a matching row no name is
// set.
void File_Mpeg4::Commercial_Name_Set()
{
    if (const auto Name = Stream_Field_Get(0, Video_Format_Commercial_IfAny); !Name.empty())
    {
        Stream_Field_Set(General_Format_Commercial_IfAny, Name);
        Stream_Field_Set(General_Format_Commercial, Stream_Field_Get(0, General_Format) + u" " + Name);
        return;
    }

    // The first row that fits wins. Two rows ask for 4:2:2 at 50000000, so the one that is bound
    // to xd5 has to stand before the other. The rates are compared as text and must be equal to
    // the digit.
    constexpr struct
    {
        std::u16string_view Codes; ///< as they begin
        std::u16string_view Colorimetry;
        std::u16string_view Bit_Rate;
        std::u16string_view Name;
    } Xdcam[] = {
        {u"xd5", u"4:2:2", u"50000000", u"XDCAM HD422"},
        {u"", u"4:2:0", u"18000000", u"XDCAM EX 18"},
        {u"", u"4:2:0", u"25000000", u"XDCAM EX 25"},
        {u"", u"4:2:0", u"35000000", u"XDCAM EX 35"},
        {u"", u"4:2:2", u"50000000", u"XDCAM EX422"},
    };
    const auto& Code = Stream_Field_Get(0, Video_CodecID);
    // Videos of intra frames only (N=1) and those whose code begins with hdv can share these
    // rates, but get no name from the table.
    if (Stream_Field_Get(0, Video_Format) != u"MPEG Video" ||
        Stream_Field_Get(0, Video_Format_Settings_GOP) == u"N=1" || Code.starts_with(u"hdv"))
        return;
    for (const auto& Row : Xdcam)
    {
        if (!Code.starts_with(Row.Codes))
            continue;
        // For 4:2:2 the nominal rate is enough: 49900000 measured and 50000000 nominal still fits.
        // For 4:2:0 the bit rate itself has to match.
        const bool Is_Nominal =
            Row.Colorimetry == u"4:2:2" && Stream_Field_Get(0, Video_BitRate_Nominal) == Row.Bit_Rate;
        if (Stream_Field_Get(0, Video_Colorimetry) != Row.Colorimetry ||
            (Stream_Field_Get(0, Video_BitRate) != Row.Bit_Rate && !Is_Nominal))
            continue;
        Stream_Field_Set(General_Format_Commercial_IfAny, Row.Name);
        Stream_Field_Set(0, Video_Format_Commercial_IfAny, Row.Name);
        return;
    }
}
