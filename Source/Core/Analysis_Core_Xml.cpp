/*
 * Writes the XML report: the configuration, then for each file its frames, frame count, warnings
 * and totals. Frame rows arrive one at a time through a callback, and Xml_File_Write holds each
 * back until it knows whether it was the last. Row_Type then sorts the row, and its type decides
 * whether events are written with it. Each Begin needs its End, so the early returns stand where
 * no element of their function is open.
 */
#include "Core/Frame_Rows.h"
#include "Core/Report_Text.h"
#include "KeruloLib/Dv/DvDif_Summary.h"
#include "KeruloLib/Framework/Findings.h"
#include "TobalLib/Xml_Writer.h"

#include <optional>

namespace
{
using namespace Report_Text;

std::string Number_Text(uint64_t Number)
{
    return Text_String::Number_Make(Number).Utf8_Encode();
}

std::string Right_Trimmed(std::string Text)
{
    // For a text of blanks alone the search gives npos, and adding 1 wraps to 0, which leaves an
    // empty string.
    Text.resize(Text.find_last_not_of(' ') + 1);
    return Text;
}

std::string_view Row_Type(const Frame_Row& Row, bool Is_First, bool Is_Last)
{
    // An error outranks the info flags, and these outrank the place in the file, so a last frame
    // with an error is of type error. A file's only row, if it has neither, is first rather than
    // last.
    for (size_t Error = 0; Error < DvDif_Error_Columns; Error++)
        if (Row.Cell_Is_Filled(Column_Error_First + Error))
            return "error";
    if (Row.Cell_Is_Filled(Column_Timecode_Flag) || Row.Cell_Is_Filled(Column_Rec_Flag) ||
        Row.Cell_Is_Filled(Column_Arb_Flag))
        return "info";
    return Is_First ? "first" : Is_Last ? "last" : "";
}

void Flags_Write(Xml_Writer& Xml, const Frame_Row& Row)
{
    // Returns before Begin, so that a frame with neither mark gets no empty flags element.
    if (!Row.Cell_Is_Filled(Column_Start) && !Row.Cell_Is_Filled(Column_End))
        return;
    Xml.Begin("flags");
    if (Row.Cell_Is_Filled(Column_Start))
        Xml.Element("flag", "REC_START");
    if (Row.Cell_Is_Filled(Column_End))
        Xml.Element("flag", "REC_END");
    Xml.End();
}

void Events_Write(Xml_Writer& Xml, const Frame_Row& Row)
{
    Xml.Begin("events");
    for (const Jump& Jump : Jumps)
        if (Jump.Is_In(Row))
            Xml.Element(
                "event", Jump.Name, Xml_Writer::Attribute("type", "info") + Xml_Writer::Attribute("event_id", Jump.Id));
    for (size_t Error = 0; Error < DvDif_Error_Count; Error++)
        if (Row.Cell_Is_Filled(Column_Error_First + Error))
            Xml.Element("event", Error_Comment(Row, Error),
                Xml_Writer::Attribute("type", "error") +
                    Xml_Writer::Attribute("event_id", std::string(1, DvDif_Error_Digit(Error))) +
                    Xml_Writer::Attribute("event_type", DvDif_Errors[Error].Event));
    Xml.End();
}

void Frame_Write(Xml_Writer& Xml, const Frame_Row& Row, bool Is_First, bool Is_Last)
{
    const std::string_view Type = Row_Type(Row, Is_First, Is_Last);
    Xml.Begin("frame", Type.empty() ? std::string() : Xml_Writer::Attribute("type", Type));
    // Cell drops the blanks that pad the number for the text table: frame 42 is written without
    // the six before it.
    Xml.Element("frame", Row.Cell(Column_Frame));
    Xml.Element("abs_time", Row.Cell(Column_Absolute_Time));
    Xml.Element("dv_timecode", Row.Cell(Column_Timecode));
    Xml.Element("recdate_rectime", Row.Cell(Column_Rec_Date_Time));
    Xml.Element("arbitrary_bit", Row.Cell(Column_Arb));
    Flags_Write(Xml, Row);
    if (Type == "error" || Type == "info")
        Events_Write(Xml, Row);
    Xml.End();
}

void Error_Row_Write(Xml_Writer& Xml, const DvDif_Error_Row& Row)
{
    const DvDif_Error& Error = DvDif_Errors[Row.Error];
    std::string Attributes = Xml_Writer::Attribute("type", "error") +
                             Xml_Writer::Attribute("event_id", std::string(1, DvDif_Error_Digit(Row.Error))) +
                             Xml_Writer::Attribute("event_type", Error.Summary);
    // Channel 0 stands for no channel: then neither the attribute nor the list of blocks is
    // written.
    if (Row.Channel)
        Attributes += Xml_Writer::Attribute("ch", Number_Text(Row.Channel)) + " "; // readers expect the blank
    Xml.Begin("event", Attributes);
    if (Row.Blocks)
        Xml.Element("count", Number_Text(Row.Blocks));
    Xml.Element("frames_count", Number_Text(Row.Frames));
    if (Row.Channel)
        Xml.Element("summary", Row.Blocks_List.Utf8_Encode());
    Xml.End();
}

void Range_Row_Write(Xml_Writer& Xml, const DvDif_Range_Row& Row)
{
    Xml.Begin("edit");
    Xml.Element("frame_start", Number_Text(Row.First_Frame));
    Xml.Element("frame_end", Number_Text(Row.Last_Frame));
    Xml.Element("abstime_start", Row.Begin.Utf8_Encode());
    Xml.Element("timecode_start", Row.Timecode_First.Utf8_Encode());
    Xml.Element("timecode_end", Row.Timecode_Last.Utf8_Encode());
    Xml.Element("recdatetime_start", Right_Trimmed(Row.Recorded_First.Utf8_Encode()));
    Xml.Element("recdatetime_end", Right_Trimmed(Row.Recorded_Last.Utf8_Encode()));
    Xml.End();
}
}

/// The errors of the closing statistics, then the ranges of recording.
void Analysis_Core::Xml_Totals_Write(Xml_Writer& Xml, size_t File)
{
    // Asked for ahead of the lock: Frame_Rate takes Records_Lock too, and a mutex that is not
    // recursive would block for good.
    const double Rate = Frame_Rate(File);
    const std::scoped_lock Scope(Records_Lock);
    if (Verbosity < 0.3F || File >= File_Frames_List.size() || !File_Frames_List[File])
        return;
    const DvDif_Totals& Totals = File_Frames_List[File]->Totals;
    if (const auto Rows = Error_Rows_Make(Totals); !Rows.empty())
    {
        Xml.Begin("events_summary");
        for (const DvDif_Error_Row& Row : Rows)
            Error_Row_Write(Xml, Row);
        Xml.End();
    }
    // As in Closing_Stats, the ranges need a verbosity of 0.5, while the errors above need only
    // 0.3.
    if (Verbosity < 0.5F)
        return;
    if (const auto Rows = Range_Rows_Make(Totals, Rate); !Rows.empty())
    {
        Xml.Begin("reverse_edl");
        for (const DvDif_Range_Row& Row : Rows)
            Range_Row_Write(Xml, Row);
        Xml.End();
    }
}

void Analysis_Core::Xml_File_Write(Xml_Writer& Xml, size_t File)
{
    Mark_Add({File}, Xml.Size());
    Xml.Begin("file");
    Xml.Element("filepath", General_Field(File, u"CompleteName"));

    // A row is written once it is known whether another one follows.
    std::optional<Frame_Row> Held;
    bool Is_First = true;
    const auto Held_Write = [&](bool Is_Last) {
        Mark_Add({File, Held->Frame()}, Xml.Size());
        Frame_Write(Xml, *Held, Is_First, Is_Last);
        Is_First = false;
    };
    Frame_Rows_Use(File, [&](const Frame_Row& Row) {
        // Of three rows, the first opens the frames element and is held, the second writes the
        // first, the third writes the second, and the third itself is written after the loop. A
        // file without rows gets no frames element.
        if (Held)
            Held_Write(false);
        else
            Xml.Begin("frames");
        // A copy, as the row passed in is only lent for the call and may be filled again for the
        // next frame.
        Held = Row;
    });
    if (Held)
    {
        Held_Write(true);
        Xml.End();
    }

    // Without a written row the count is left out even if the field has one, and the form then
    // keeps File_Warnings from comparing a count that the report does not show.
    const std::string Frame_Count = Held ? Video_Field(File, Finding.FrameCount_Speed) : "";
    if (!Frame_Count.empty())
        Xml.Element("frames_count", Frame_Count);
    const auto Warnings = File_Warnings(File, Frame_Count.empty() ? Report_Form::Xml_Without_Count : Report_Form::Xml);
    if (!Warnings.empty())
    {
        Xml.Begin("warnings");
        for (const File_Warning& Warning : Warnings)
            Xml.Element("warning", Warning.Text, Xml_Writer::Attribute("code", Warning.Code));
        Xml.End();
    }
    Xml_Totals_Write(Xml, File);
    Xml.End();
}

std::string Analysis_Core::Xml_Report_Text()
{
    std::string Output;
    // A guess at the size of a frame's element, made before the writer starts, to spare the string
    // regrowth; longer output still fits.
    Frame_Rows_Reserve(Output, 256);
    Xml_Writer Xml(Output);
    Xml.Line("<?xml version=\"1.0\" encoding=\"UTF-8\"?>");
    Xml.Begin("vorlisk");
    Xml.Begin("configuration");
    Xml.Element("company", Maker_Text());
    Xml.Element("version", VORLISK_VERSION);
    Xml.Element("verbosity", Verbosity_Text());
    Xml.End();
    const size_t File_Count = List().Files_Count();
    for (size_t File = 0; File < File_Count; File++)
        Xml_File_Write(Xml, File);
    Xml.End();
    return Output;
}
