/*
 * Turns the totals of the frame analysis into rows and then into text, and one frame with its
 * verdict into a line of a table. Error_Rows_Make and Range_Rows_Make choose and count; the
 * helpers in the unnamed namespace only lay out what these return. Summary_Make joins the blocks
 * and relies on each one being either empty or ended by a line break. Frame_Line_Make works
 * without the totals. Nothing is kept between calls.
 */
#include "KeruloLib/Dv/DvDif_Summary.h"

#include "KeruloLib/Dv/DvDif_Text.h"

#include <numeric>

// The order must stay that of the fields in Frame_Line_Make, which writes its cells without
// looking here.
const std::u16string_view Frame_Line_Titles =
    u"Frame # \tAbsolute time\tDV timecode\tN\tRecorded date/time     \tN\tA\tN\tS\tE"
    u"\t1\t2\t3\t4\t5\t6\t7\t8\t9\t0\t1\t2\t3\t4\t5\t6\t7\t8\t9\t0";

namespace
{
// Padded to the width of the cells below: two timecodes with their dash take 11 + 3 + 11 = 25
// characters.
constexpr std::u16string_view Range_Titles =
    u"Absolute time\tDV timecode range        \tRecorded date/time range                         \tFrame range&";

Text_String Name_Text(const char* Name)
{
    return Text_String::Utf8_Make(Name);
}

template<class Counts>
uint64_t Sum_Of(const Counts& All)
{
    // The start value sets the type of the sum; a plain 0 would add up in int.
    return std::accumulate(All.begin(), All.end(), uint64_t{0});
}

Text_String Frames_Line_Make(const Text_String& What, uint64_t Frames)
{
    return u"Frame count with " + What + u": " + Text_String::Number_Make(Frames) + u" frames &";
}

/// Empty when the stream is clean.
Text_String Counts_Make(const DvDif_Totals& Totals)
{
    Text_String Text;
    for (const DvDif_Error_Row& Row : Error_Rows_Make(Totals))
    {
        const Text_String Name = Name_Text(DvDif_Errors[Row.Error].Summary);
        const Text_String Channel = u"CH" + Text_String::Number_Make(Row.Channel);
        // Channel 0 means that the error has no channels. For channel 2 the lines begin with
        // "Frame count with CH2 " and the name, then "Total ", the name and " for CH2:".
        Text += Frames_Line_Make(Row.Channel ? Text_String(Channel + u" " + Name) : Name, Row.Frames);
        if (Row.Blocks)
            Text += u"Total " + Name + (Row.Channel ? Text_String(u" for " + Channel) : Text_String()) + u":  " +
                    Number_Padded(Row.Blocks, 8) + u" errors (" + Row.Blocks_List + u")&";
    }
    // Jumps between frames have no entry among the error rows, so their lines are added here.
    if (Totals.Timecode_Breaks)
        Text += Frames_Line_Make(Name_Text(DvDif_Jump::Timecode), Totals.Timecode_Breaks);
    if (Totals.Timecode_Repeats)
        Text += Frames_Line_Make(Name_Text(DvDif_Jump::Timecode_Repeated), Totals.Timecode_Repeats);
    if (Totals.Rec_Time_Breaks)
        Text += Frames_Line_Make(Name_Text(DvDif_Jump::Rec_Time), Totals.Rec_Time_Breaks);
    return Text;
}

Text_String Ranges_Make(const DvDif_Totals& Totals, double Frame_Rate)
{
    Text_String Text;
    for (const DvDif_Range_Row& Row : Range_Rows_Make(Totals, Frame_Rate))
    {
        // The titles wait for a first row, so that without ranges the text stays empty and
        // Summary_Make leaves the block out.
        if (Text.empty())
            Text = Range_Titles;
        Text.append(Row.Begin).append(u"\t");
        Text.append(Row.Timecode_First).append(u" - ").append(Row.Timecode_Last).append(u"\t");
        Text.append(Row.Recorded_First).append(u" - ").append(Row.Recorded_Last).append(u"\t");
        Text.append(Number_Padded(Row.First_Frame, 8)).append(u" - ");
        Text.append(Number_Padded(Row.Last_Frame, 8)).append(u"&");
    }
    return Text;
}

Text_String Percents_Make(const DvDif_Totals& Totals)
{
    const auto Line = [&Totals](const Text_String& What, uint64_t Frames) {
        return u"Percent of frames with " + What + u": " + Percent_Make(Frames, Totals.Frames) + u"%&";
    };
    // Line divides by Totals.Frames, which must not be 0 once there are frames with errors.
    if (!Totals.Error_Frames)
        return {};
    Text_String Text = Line(u"Error", Totals.Error_Frames_Without_Arb);
    Text += Line(u"Error (including Arbitrary bit inconsistency)", Totals.Error_Frames);
    for (size_t Error = 0; Error < DvDif_Error_Count; Error++)
        if (Totals.Frames_With[Error])
            Text += Line(Name_Text(DvDif_Errors[Error].Percent), Totals.Frames_With[Error]);
    return Text;
}
}

std::vector<DvDif_Error_Row> Error_Rows_Make(const DvDif_Totals& Totals)
{
    std::vector<DvDif_Error_Row> Rows;
    for (size_t Error = 0; Error < DvDif_Error_Count; Error++)
    {
        if (!Totals.Frames_With[Error])
            continue;
        switch (DvDif_Errors[Error].Details)
        {
        case DvDif_Details::None:
            Rows.push_back({.Error = Error, .Frames = Totals.Frames_With[Error]});
            break;
        case DvDif_Details::Concealment:
            Rows.push_back({.Error = Error,
                .Frames = Totals.Frames_With[Error],
                .Blocks = Sum_Of(Totals.Sta),
                .Blocks_List = Sta_List_Make(Totals.Sta)});
            break;
        case DvDif_Details::Audio_Channels:
            // One error can give several rows here, one for each channel with frames. Index 0
            // becomes channel 1, as 0 is kept for errors without channels.
            for (size_t Channel = 0; Channel < std::size(Totals.Audio); Channel++)
                if (const auto& Audio = Totals.Audio[Channel]; Audio.Frames)
                    Rows.push_back({.Error = Error,
                        .Channel = Channel + 1,
                        .Frames = Audio.Frames,
                        .Blocks = Sum_Of(Audio.Errors),
                        .Blocks_List = Sequence_List_Make(Audio.Errors, 8)});
            break;
        }
    }
    return Rows;
}

std::vector<DvDif_Range_Row> Range_Rows_Make(const DvDif_Totals& Totals, double Frame_Rate)
{
    std::vector<DvDif_Range_Row> Rows;
    // One range that begins with a date or a time is enough for all of them to be listed; the
    // others then show placeholders.
    if (std::ranges::none_of(Totals.Ranges,
            [](const DvDif_Range& Range) { return Range.First.Rec_Date.Valid || Range.First.Rec_Time.Valid; }))
        return Rows;
    for (const DvDif_Range& Range : Totals.Ranges)
    {
        const auto Recorded = [&Range](const DvDif_Range::Edge& Edge) {
            return Rec_Date_Text(Edge.Rec_Date) + u" " + Rec_Time_Text(Edge.Rec_Time, *Range.System, u"XX:XX:XX:XX ");
        };
        // In milliseconds, rounded down: frame 300 at 29.97 gives 300000 / 29.97, so 10010. The
        // rate must be above 0.
        const auto Begin = static_cast<uint64_t>(static_cast<double>(Range.First_Frame * 1000) / Frame_Rate);
        // End_Frame lies behind the range, but the row names the last frame in it: 100 up to 150
        // is shown as 100 - 149. An empty range at 0 would wrap around.
        Rows.push_back({Range.First_Frame, Range.End_Frame - 1, Text_String::Duration_Make(Begin),
            Timecode_Text(Range.First.Timecode), Timecode_Text(Range.Last.Timecode), Recorded(Range.First),
            Recorded(Range.Last)});
    }
    return Rows;
}

DvDif_Summary Summary_Make(const DvDif_Totals& Totals, double Frame_Rate)
{
    DvDif_Summary Summary;
    Summary.Counts = Counts_Make(Totals);
    if (Totals.Frames)
        Summary.All = u"Frame Count: " + Text_String::Number_Make(Totals.Frames) + u"&&";
    // Counts goes in while its last line break is still there. With the one added here, an empty
    // line parts the blocks.
    for (const Text_String& Block : {Summary.Counts, Ranges_Make(Totals, Frame_Rate), Percents_Make(Totals)})
        if (!Block.empty())
            Summary.All += Block + u"&";

    // Without the line break of the last line, and the empty line after it.
    if (Summary.All.size() > 2)
        Summary.All.resize(Summary.All.size() - 2);
    // This comes after the trimming, which would otherwise cut the message. In the other branch
    // Counts must hold at least one line, since pop_back needs a character: whatever makes the
    // totals unclean has to give a line in Counts_Make.
    if (Totals.Is_Clean())
    {
        Summary.Counts = u"No identified errors";
        Summary.All += u"&&No identified errors";
    }
    else
        Summary.Counts.pop_back();
    return Summary;
}

Text_String Frame_Line_Make(uint64_t Number, const DvDif_Frame_Record& Frame, const DvDif_Verdict& Verdict)
{
    const auto Mark = [](bool Is_Set, char16_t Char) { return Is_Set ? Char : u' '; };
    // A repeated value is marked R even when it is also flagged as not consecutive.
    const auto Repeated_Or_Not = [](const auto& Field) {
        return Field.Repeated ? u'R' : Field.Not_Consecutive ? u'N' : u' ';
    };

    const DvDif_System& System = *Frame.System;
    const bool Is_Non_Drop = Frame.Timecode.Valid && !Frame.Timecode.Drop_Frame;
    // With a valid non-drop timecode, 525/60 is timed at 30 frames a second instead of 29.97:
    // frame 1800 of a system with one picture stands at 60.000 s, not at 60.060 s. Without a valid
    // timecode the system's own rate is used.
    const double Rate = !System.Is_50 && Is_Non_Drop ? 30 * System.Pictures : System.Frame_Rate();
    const Event_DvDif_Frame& Event = Verdict.Event;

    Text_String Line = Number_Padded(Number, 8);
    Line.append(u"\t").append(
        Text_String::Duration_Make(static_cast<uint64_t>(static_cast<double>(Number * 1000) / Rate)));
    Line.append(u"\t").append(Timecode_Text(Frame.Timecode));
    Line.append({u'\t', Repeated_Or_Not(Event.Timecode), u'\t'});
    Line.append(Rec_Date_Text(Frame.Rec_Date)).append(u" ");
    Line.append(Rec_Time_Text(Frame.Rec_Time, System, u"XX:XX:XX.XXX"));
    Line.append({u'\t', Mark(Event.RecDateTime.Not_Consecutive, u'N'), u'\t'});
    Line.append(Event.Arb.Present ? Text_String::Number_Make(uint8_t{Event.Arb.Value}, 16) : u"X");
    Line.append({u'\t', Repeated_Or_Not(Event.Arb)});
    Line.append({u'\t', Mark(Frame.Recording_Starts, u'S'), u'\t', Mark(Frame.Recording_Ends, u'E'), u'\t'});
    for (size_t Column = 0; Column < DvDif_Error_Columns; Column++)
    {
        // The bound is tested first, so that Comments is not read for columns that have no error
        // yet; those stay blank.
        const bool Is_Set = Column < DvDif_Error_Count && !Verdict.Comments[Column].empty();
        Line.append({Mark(Is_Set, static_cast<char16_t>(DvDif_Error_Digit(Column))), u'\t'});
    }
    return Line + Comments_Line_Make(Verdict);
}

Text_String Comments_Line_Make(const DvDif_Verdict& Verdict)
{
    Text_String Line;
    Line.reserve(256);
    for (const Text_String& Comment : Verdict.Comments)
        Line.append(Comment).append(u"\t");
    // Empty comments got their TAB too, and the spare columns get theirs here, so the cells stay
    // aligned. There must not be fewer columns than errors, or the unsigned difference wraps.
    return Line.append(DvDif_Error_Columns - DvDif_Error_Count, u'\t');
}
