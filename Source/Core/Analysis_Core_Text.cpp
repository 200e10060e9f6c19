/*
 * Builds the plain-text reports: a summary of each file, and a table with a row for each listed
 * frame. Both walk the files in order and append an optional header, the body and the warnings to
 * one string, noting in Marks where each part begins. The XML report uses the same frame rate,
 * verbosity and marks. File_Frames_List is read under Records_Lock, which Frame_Rate takes itself,
 * so callers get the rate before they lock.
 */
#include "Core/Frame_Rows.h"
#include "KeruloLib/Dv/DvDif_Summary.h"
#include "KeruloLib/Framework/Findings.h"

#include <algorithm>
#include <cmath>

std::string Maker_Text()
{
    constexpr std::string_view Address = VORLISK_MAKER_URL;
    std::string Text = "Orvane, Inc.";
    if (!Address.empty())
        Text.append(" ").append(Address);
    return Text;
}

std::string Header_Line()
{
    return "Vorlisk v." VORLISK_VERSION " by " + Maker_Text();
}

namespace
{
/// The analysis' statistics come with "&" as their line break.
std::string Line_Breaks_Fix(std::string Statistics)
{
    std::ranges::replace(Statistics, '&', '\n');
    return Statistics;
}
}

float Analysis_Core::Field_Number(size_t File, const char16_t* Name) const
{
    return List_Handle->Field_By_Name(File, Stream_Kind::Video, Video_Reported(File), Name).Float32_Parse();
}

/// Many containers count only the frames that are there: where some were dropped, their times tell the rate. In a clip
/// that is too short to tell, 30 frames a second are 29.97.
double Analysis_Core::Frame_Rate(size_t File)
{
    const double Told = Field_Number(File, u"FrameRate");
    const double Tape = Tape_Rate(File);
    const std::scoped_lock Scope(Records_Lock);
    // Without counted frames there is nothing to check the container's rate against: it is used if
    // it is positive, and the tape's rate otherwise.
    if (File >= File_Frames_List.size() || !File_Frames_List[File] || !File_Frames_List[File]->Totals.Frames)
        return Told > 0 ? Told : Tape;
    const DvDif_Totals& Totals = File_Frames_List[File]->Totals;
    const double Rate = DvDif_Rates_Match(Told, Totals.Frame_Rate) ? Told : Totals.Frame_Rate;
    // Over the whole clip the two rates must drift apart by less than one frame. With 30 against
    // 29.97, 998 frames give about 0.999 and pass, 1000 frames give about 1.001 and do not.
    const bool Is_Of_Tape = std::abs(Rate / Tape - 1) * static_cast<double>(Totals.Frames) < 1;
    // A single frame would pass the drift test even with 25 against 29.97, which gives 0.17, so
    // the rates must match as well.
    return Is_Of_Tape && DvDif_Rates_Match(Rate, Tape) ? Tape : Rate;
}

double Analysis_Core::Tape_Rate(size_t File) const
{
    const float Original = Field_Number(File, u"FrameRate_Original");
    const float Rate = Original > 0 ? Original : Field_Number(File, u"FrameRate");
    // Positive in every case, because Frame_Rate divides by it.
    return Rate > 0 ? Rate : 29.97F;
}

int Analysis_Core::Level_Listed() const
{
    // The cast cuts off decimals, so half is added first to round: 0.3 becomes 3.5 and then 3.
    return static_cast<int>(Verbosity * 10 + 0.5F);
}

std::string Analysis_Core::Verbosity_Text() const
{
    return Text_String::Number_Make(Verbosity * 10, 0).Utf8_Encode();
}

void Analysis_Core::Frame_Rows_Reserve(std::string& Target, size_t Row_Size)
{
    const int Level = Level_Listed();
    const std::scoped_lock Scope(Records_Lock);
    size_t Rows = 0;
    // An entry can be null and then adds no rows. The sum only sets a capacity, so a poor guess at
    // Row_Size costs memory or time but no text.
    for (const auto& Frames : File_Frames_List)
        for (size_t Frame = 0; Frames && Frame < Frames->Count(); Frame++)
            Rows += static_cast<int>(Frames->At(Frame).Level) <= Level;
    Target.reserve(Rows * Row_Size);
}

void Analysis_Core::Mark_Add(Report_Part Part, size_t Begin) const
{
    if (Marks)
        Marks->push_back({Part, Begin});
}

void Analysis_Core::Frame_Rows_Append(std::string& Target, size_t File)
{
    Frame_Rows_Use(File, [&](const Frame_Row& Row) {
        // Taken before the row is appended, so that the mark is the offset of the row's first
        // byte.
        Mark_Add({File, Row.Frame()}, Target.size());
        Row.Text_Append(Target);
        Target += '\n';
    });
}

std::string Analysis_Core::Closing_Stats(size_t File)
{
    if (Verbosity < 0.3F || Video_Field(File, Finding.FrameCount_Speed).empty())
        return {};
    const double Rate = Frame_Rate(File);
    const std::scoped_lock Scope(Records_Lock);
    if (File >= File_Frames_List.size() || !File_Frames_List[File])
        return {};
    const DvDif_Summary Summary = Summary_Make(File_Frames_List[File]->Totals, Rate);
    // From 0.5 on the whole summary is given, from 0.3 up to there only its counts.
    return (Verbosity >= 0.5F ? Summary.All : Summary.Counts).Utf8_Encode();
}

void Analysis_Core::File_Header_Append(std::string& Target, size_t File)
{
    Target.append(General_Field(File, u"CompleteName")).append("\n\n");
}

/// The file's warnings, and the line before the next file.
void Analysis_Core::File_End_Append(std::string& Target, size_t File, size_t File_Count, std::string_view Said)
{
    // A warning that equals Said is left out, since the caller has already written it in place of
    // the statistics.
    for (const std::string& Warning : Warning_Texts(File, Said))
        Target.append("\n").append(Warning).append("\n");
    if (File + 1 < File_Count)
        Target.append("\n").append(75, '*').append("\n\n");
}

std::string Analysis_Core::Summary_Text()
{
    std::string Output;
    const size_t File_Count = List().Files_Count();
    for (size_t File = 0; File < File_Count; File++)
    {
        Mark_Add({File}, Output.size());
        if (Show_Header)
        {
            Output.append(Header_Line()).append("\n\n");
            File_Header_Append(Output, File);
        }
        const std::string Lacking = Frames_Lacking_Text(File);
        Output.append(Lacking.empty() ? Line_Breaks_Fix(Closing_Stats(File)) : Lacking);
        Output.append("\n");
        File_End_Append(Output, File, File_Count, Lacking);
    }
    return Output;
}

std::string Analysis_Core::ByFrame_Text()
{
    std::string Output;
    const size_t File_Count = List().Files_Count();
    for (size_t File = 0; File < File_Count; File++)
    {
        Mark_Add({File}, Output.size());
        if (Show_Header)
        {
            Output.append(Header_Line()).append(", verbosity is ").append(Verbosity_Text()).append("\n\n");
            File_Header_Append(Output, File);
            Output.append(Line_Breaks_Fix(Video_Field(File, Finding.Errors_Stats_Begin))).append("\n");
        }
        Frame_Rows_Append(Output, File);
        if (Show_Closing_Stats)
            Output.append("\n").append(Line_Breaks_Fix(Closing_Stats(File)));
        File_End_Append(Output, File, File_Count);
    }
    return Output;
}

std::string Analysis_Core::ByFrame_Table_Text(size_t File)
{
    // Neither header, closing statistics nor warnings go in, whatever Show_Header and
    // Show_Closing_Stats say.
    std::string Text = Line_Breaks_Fix(Video_Field(File, Finding.Errors_Stats_Begin)) + "\n";
    Frame_Rows_Append(Text, File);
    return Text;
}
