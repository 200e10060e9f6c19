/*
 * Writes the error statistics of the analysis as text into named fields of the first video stream.
 * Stats_Build asks for three blocks, the counts, the ranges and the percentages, and joins them
 * into a summary; each comes back empty when it has nothing to tell. It belongs after the last
 * frame, since making the ranges closes the last one.
 */
#include "KeruloLib/Dv/DvDif_Text.h"
#include "KeruloLib/Dv/File_DvDif.h"

#include <numeric>

namespace
{
// Tabs part the columns, "&" the lines.
constexpr std::u16string_view Column_Titles =
    u"Frame # \tAbsolute time\tDV timecode\tN\tRecorded date/time     \tN\tA\tN\tS\tE"
    u"\t1\t2\t3\t4\t5\t6\t7\t8\t9\t0\t1\t2\t3\t4\t5\t6\t7\t8\t9\t0";
// The padding makes each title as wide as its column, and the closing "&" lets the range lines
// follow directly.
constexpr std::u16string_view Range_Titles =
    u"Absolute time\tDV timecode range        \tRecorded date/time range                         \tFrame range&";

/// A line of the counts, when there is something to count.
Text_String Frames_Line_Make(std::u16string_view What, uint64_t Frames)
{
    // Empty text lets callers append the line without testing the count themselves.
    if (!Frames)
        return {};
    return Text_String(u"Frame count with ").append(What) + u": " + Text_String::Number_Make(Frames) + u" frames &";
}

template<class Counts>
Text_String Total_Line_Make(const Text_String& What, const Counts& Totals, const Text_String& List)
{
    if (List.empty())
        return {};
    // Starting from a uint64_t makes the whole sum 64 bits wide, whatever the type of the
    // counters.
    const uint64_t Sum = std::accumulate(Totals.begin(), Totals.end(), uint64_t{0});
    return u"Total " + What + u":  " + Number_Padded(Sum, 8) + u" errors (" + List + u")&";
}
}

Text_String File_DvDif::Timecode_Text(const DvDif_Time_Record& Time) const
{
    if (!Time.Valid)
        return u"XX:XX:XX:XX";
    // A semicolon marks drop-frame timecode, as in 01:00:00;02.
    return Clock_Make(Time) + (Time.Drop_Frame ? u";" : u":") + Digits2_Make(Time.Frames);
}

Text_String File_DvDif::Rec_Time_Text(const DvDif_Time_Record& Time, std::u16string_view Placeholder) const
{
    if (!Time.Valid)
        return Text_String(Placeholder);
    // The four spaces take the place of a point and three digits, so the columns stay in line.
    if (Time.Frames >= Frames_In_Second()) // none recorded, or damaged
        return Clock_Make(Time) + u"    ";
    // A frame lasts 40 or about 33 ms: frame 12 becomes .480 or .396.
    return Clock_Make(Time) + u"." + Number_Padded(Time.Frames * (Is_50() ? 40 : 33), 3, u'0');
}

void File_DvDif::Stats_Build()
{
    // Made once and used twice, inside the summary and as a field of its own.
    Text_String Counts = Stats_Counts_Make();
    Text_String Summary;
    if (Frame_Count)
        Summary += u"Frame Count: " + Text_String::Number_Make(Frame_Count) + u"&&";
    // Each block ends its last line with "&", and the one added here makes an empty line between
    // blocks.
    for (const Text_String& Block : {Counts, Stats_Ranges_Make(), Stats_Percents_Make()})
        if (!Block.empty())
            Summary += Block + u"&";

    // Without the line break of the last line, and the empty line after it.
    if (Summary.size() > 2)
        Summary.resize(Summary.size() - 2);
    if (!Counts.empty())
        Counts.pop_back();
    else
    {
        // No counts means no errors. A summary trimmed to "Frame Count: 10" then goes on after an
        // empty line with this sentence.
        Counts = u"No identified errors";
        Summary += u"&&No identified errors";
    }

    const float Verbosity = Library_Settings::Get().Verbosity_Read();
    // The named fields need a stream to go to, even if none was created before.
    if (!Stream_Count_Query(Stream_Kind::Video))
        Stream_Create(Stream_Kind::Video);
    Stats_Field_Set(u"Errors_Stats_Begin", Column_Titles);
    Stats_Field_Set(u"Errors_Stats_03", Lines_03);
    Stats_Field_Set(u"Errors_Stats_05", Lines_05);
    Stats_Field_Set(u"Errors_Stats_09", Lines_09);
    Stats_Field_Set(u"Errors_Stats_10", Lines_10);
    // A verbosity of 0.7 selects Lines_05. The numbered fields above are written at any verbosity.
    Stats_Field_Set(u"Errors_Stats", Verbosity >= 1.0f   ? Lines_10
                                     : Verbosity >= 0.9f ? Lines_09
                                     : Verbosity >= 0.5f ? Lines_05
                                                         : Lines_03);
    Stats_Field_Set(u"Errors_Stats_End_03", Counts);
    Stats_Field_Set(u"Errors_Stats_End_05", Summary);
    Stats_Field_Set(u"Errors_Stats_End", Verbosity >= 0.5f ? Summary : Counts);
    Stats_Field_Set(u"FrameCount_Speed", Text_String::Number_Make(Frame_Count));
}

void File_DvDif::Stats_Field_Set(std::u16string_view Name, const Text_String& Value)
{
    // Nothing is written for an empty text, so a field without lines is simply missing.
    if (Value.empty())
        return;
    Stream_Field_Set_Named(Stream_Kind::Video, 0, Name, Value);
    Stream_Field_Flags_Set(Stream_Kind::Video, 0, Name, u"N NT");
}

// The result is empty when every counter is zero, and Stats_Build takes that as no identified
// errors. Digit 1, the audio errors, isn't used here because the audio lines are told by channel.
Text_String File_DvDif::Stats_Counts_Make() const
{
    Text_String Text = Frames_Line_Make(u"video error concealment", Error_Digit_Frames[0]);
    Text += Total_Line_Make(u"video error concealment", Sta_Totals, Sta_List_Make(Sta_Totals));
    for (size_t Channel = 0; Channel < Audio_Channels_Max; Channel++)
    {
        const Text_String Name = u"CH" + Text_String::Number_Make(Channel + 1);
        const Sequence_Counts& Totals = Audio_Error_Totals[Channel];
        Text += Frames_Line_Make(Name + u" audio error code", Audio_Error_Frames[Channel]);
        Text += Total_Line_Make(u"audio error code for " + Name, Totals, Sequence_List_Make(Totals, 8));
    }
    Text += Frames_Line_Make(u"DV timecode incoherency", Error_Digit_Frames[2]);
    Text += Frames_Line_Make(u"DIF incoherency", Error_Digit_Frames[3]);
    Text += Frames_Line_Make(u"Arbitrary bit inconsistency", Error_Digit_Frames[4]);
    Text += Frames_Line_Make(u"stts fluctuation", Error_Digit_Frames[5]);
    Text += Frames_Line_Make(u"non-consecutive DV timecode", Timecode_Breaks);
    Text += Frames_Line_Make(u"repeating DV timecode", Timecode_Repeats);
    Text += Frames_Line_Make(u"non-consecutive recdate/rectime", Rec_Time_Breaks);
    return Text;
}

/// A line for each range of continuous timecode and recording time; only recordings of a camera have them.
Text_String File_DvDif::Stats_Ranges_Make()
{
    // The edges keep the last valid date and time, so a single frame that had one is enough. The
    // test for empty also protects Ranges_Close, which needs a last range.
    if (Ranges.empty() || (!Edge_Current.Rec_Date.Valid && !Edge_Current.Rec_Time.Valid))
        return {};
    Ranges_Close();

    const auto Date_Time = [this](const DvDif_Range_Edge& Edge) {
        return Rec_Date_Text(Edge.Rec_Date) + u" " + Rec_Time_Text(Edge.Rec_Time, u"XX:XX:XX:XX");
    };
    Text_String Text = Range_Titles;
    uint64_t First = 0;
    for (const DvDif_Range& Range : Ranges)
    {
        // The range that starts at frame 250 begins at 250 * 1000 / 25 = 10000 ms when
        // Picture_Rate is 25.
        const auto Start_Ms = static_cast<uint64_t>(First * 1000 / Picture_Rate);
        Text.append(Text_String::Duration_Make(Start_Ms)).append(u"\t");
        Text.append(Timecode_Text(Range.Start.Timecode))
            .append(u" - ")
            .append(Timecode_Text(Range.End.Timecode))
            .append(u"\t");
        Text.append(Date_Time(Range.Start)).append(u" - ").append(Date_Time(Range.End)).append(u"\t");
        // End.Frame is the first frame after the range, hence the - 1.
        Text.append(Number_Padded(First, 8)).append(u" - ").append(Number_Padded(Range.End.Frame - 1, 8)).append(u"&");
        First = Range.End.Frame;
    }
    return Text;
}

Text_String File_DvDif::Stats_Percents_Make() const
{
    // The order has to match the digits that index Error_Digit_Frames, as the loop below uses one
    // index for both.
    static constexpr std::array<std::u16string_view, Error_Digits> Names = {u"Video Error Concealment", u"Audio Errors",
        u"Timecode Incoherency", u"DIF Incoherency", u"Arbitrary bit inconsistency", u"Stts Fluctuation"};
    const auto Line = [this](std::u16string_view What, uint64_t Frames) {
        return Text_String(u"Percent of frames with ").append(What) + u": " + Percent_Make(Frames, Frame_Count) + u"%&";
    };

    if (!Error_Frames)
        return {};
    // Frames whose only error is the arbitrary bits are left out of this line and counted in the
    // next.
    Text_String Text = Line(u"Error", Error_Frames_Without_Arb);
    Text += Line(u"Error (including Arbitrary bit inconsistency)", Error_Frames);
    for (size_t Digit = 0; Digit < Error_Digits; Digit++)
        if (Error_Digit_Frames[Digit])
            Text += Line(Names[Digit], Error_Digit_Frames[Digit]);
    return Text;
}
