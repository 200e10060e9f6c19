#include "Core/Frame_Rows.h"
#include "Core/Report_Text.h"
#include "TobalLib/Xml_Writer.h"

#include <optional>

namespace
{
using namespace Report_Text;

struct Info_Event
{
    size_t Column;
    std::string_view Mark;
    std::string_view Id;
    std::string_view Text;
};
constexpr Info_Event Info_Events[] = {
    {Column_Timecode_Flag, "N", "NTC", "non-consecutive DV timecode"},
    {Column_Timecode_Flag, "R", "RTC", "repeating DV timecode"},
    {Column_Rec_Flag, "N", "NRT", "non-consecutive recdate/rectime"},
    {Column_Arb_Flag, "N", "NAB", "non-consecutive arbitrary bit"},
    {Column_Arb_Flag, "R", "RAB", "repeating arbitrary bit"},
};

/// A line of the closing statistics that becomes an event of the summary.
struct Summary_Label
{
    std::string_view Label;
    std::string_view Id;
    std::string_view Type;
    std::string_view Channel;
    bool Has_Totals; ///< the next line belongs to it
};
constexpr Summary_Label Summary_Labels[] = {
    {"Frame count with video error concealment: ", "1", "video error concealment", "", true},
    {"Frame count with CH1 audio error code: ", "2", "audio error code", "1", true},
    {"Frame count with CH2 audio error code: ", "2", "audio error code", "2", true},
    {"Frame count with CH3 audio error code: ", "2", "audio error code", "3", true},
    {"Frame count with CH4 audio error code: ", "2", "audio error code", "4", true},
    {"Frame count with CH5 audio error code: ", "2", "audio error code", "5", true},
    {"Frame count with CH6 audio error code: ", "2", "audio error code", "6", true},
    {"Frame count with CH7 audio error code: ", "2", "audio error code", "7", true},
    {"Frame count with CH8 audio error code: ", "2", "audio error code", "8", true},
    {"Frame count with DV timecode incoherency: ", "3", "DV timecode incoherency", "", false},
    {"Frame count with DIF incoherency: ", "4", "DIF incoherency", "", false},
    {"Frame count with Arbitrary bit inconsistency: ", "5", "Arbitrary bit inconsistency", "", false},
    {"Frame count with stts fluctuation: ", "6", "stts fluctuation", "", false},
};

/// Rows of cells, as the statistics of the analysis are laid out.
std::vector<std::vector<std::string_view>> Statistics_Split(std::string_view Text)
{
    std::vector<std::vector<std::string_view>> Rows;
    if (Text.empty())
        return Rows;
    for (const std::string_view Line : Text_Split(Text, '&'))
        Rows.push_back(Text_Split(Line, '\t'));
    return Rows;
}

std::string_view Row_Type(const Frame_Row& Row, bool Is_First, bool Is_Last)
{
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
    for (const Info_Event& Event : Info_Events)
        if (Row.Cell_Is(Event.Column, Event.Mark))
            Xml.Element("event", Event.Text,
                Xml_Writer::Attribute("type", "info") + Xml_Writer::Attribute("event_id", Event.Id));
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

void Summary_Event_Write(
    Xml_Writer& Xml, const Summary_Label& Label, std::string_view Frames_Line, std::string_view Totals_Line)
{
    std::string Attributes = Xml_Writer::Attribute("type", "error") + Xml_Writer::Attribute("event_id", Label.Id) +
                             Xml_Writer::Attribute("event_type", Label.Type);
    if (!Label.Channel.empty())
        Attributes += Xml_Writer::Attribute("ch", Label.Channel) + " "; // readers expect the blank
    Xml.Begin("event", Attributes);
    if (Label.Has_Totals)
        Xml.Element("count", Left_Trimmed(Between(Totals_Line, ": ", " errors")));
    Xml.Element("frames_count", Between(Frames_Line, ": ", " frames"));
    if (!Label.Channel.empty())
        Xml.Element("summary", Between(Totals_Line, "(", ")"));
    Xml.End();
}

void Edit_Write(Xml_Writer& Xml, const std::vector<std::string_view>& Range)
{
    const auto Cell = [&Range](size_t Column) { return Column < Range.size() ? Range[Column] : std::string_view(); };
    Xml.Begin("edit");
    Xml.Element("frame_start", Left_Trimmed(Before(Cell(3), " -")));
    Xml.Element("frame_end", Left_Trimmed(After(Cell(3), "- ")));
    Xml.Element("abstime_start", Cell(0));
    Xml.Element("timecode_start", Before(Cell(1), " -"));
    Xml.Element("timecode_end", After(Cell(1), "- "));
    Xml.Element("recdatetime_start", Right_Trimmed(Before(Cell(2), " -")));
    Xml.Element("recdatetime_end", Right_Trimmed(After(Cell(2), "- ")));
    Xml.End();
}

/// The events of the closing statistics, then the ranges of recording.
void Statistics_Write(Xml_Writer& Xml, std::string_view Statistics)
{
    const auto Rows = Statistics_Split(Statistics);
    const auto Label_Of = [&Rows](size_t Row) { return Row < Rows.size() ? Rows[Row][0] : std::string_view(); };

    bool Summary_Is_Open = false;
    for (size_t Row = 0; Row < Rows.size(); Row++)
    {
        if (Label_Of(Row).empty() && Summary_Is_Open)
        {
            Xml.End();
            Summary_Is_Open = false;
        }
        for (const Summary_Label& Label : Summary_Labels)
            if (Label_Of(Row).starts_with(Label.Label))
            {
                if (!Summary_Is_Open)
                    Xml.Begin("events_summary");
                Summary_Is_Open = true;
                Summary_Event_Write(Xml, Label, Label_Of(Row), Label_Of(Row + 1));
                if (Label.Has_Totals)
                    Row++;
                break;
            }
        if (Label_Of(Row).starts_with("Absolute time"))
        {
            Xml.Begin("reverse_edl");
            while (!Label_Of(Row + 1).empty())
                Edit_Write(Xml, Rows[++Row]);
            Xml.End();
        }
    }
    if (Summary_Is_Open)
        Xml.End();
}
}

void Analysis_Core::Xml_File_Write(Xml_Writer& Xml, size_t File)
{
    Xml.Begin("file");
    Xml.Element("filepath", General_Field(File, u"CompleteName"));

    // A row is written once it is known whether another one follows.
    std::optional<Frame_Row> Held;
    bool Is_First = true;
    const auto Held_Write = [&](bool Is_Last) {
        Frame_Write(Xml, *Held, Is_First, Is_Last);
        Is_First = false;
    };
    Frame_Rows_Use(File, [&](const Frame_Row& Row) {
        if (Held)
            Held_Write(false);
        else
            Xml.Begin("frames");
        Held = Row;
    });
    if (Held)
    {
        Held_Write(true);
        Xml.End();

        const std::string Frame_Count = Video_Field(File, u"FrameCount");
        const std::string Frame_Count_Speed = Video_Field(File, u"FrameCount_Speed");
        if (!Frame_Count_Speed.empty())
        {
            Xml.Element("frames_count", Frame_Count_Speed);
            if (Video_Field(File, u"Format") == "DV" && Frame_Count_Speed != Frame_Count)
            {
                Xml.Begin("warnings");
                Xml.Element("warning",
                    "Warning, frame count is maybe incoherant (reported by Kerulo: " + Frame_Count + ")",
                    Xml_Writer::Attribute("code", "1"));
                Xml.End();
            }
        }
    }
    Statistics_Write(Xml, Closing_Stats(File));
    Xml.End();
}

std::string Analysis_Core::Xml_Report_Text()
{
    const std::string Header = Header_Line();
    std::string Output;
    Frame_Rows_Reserve(Output, 256);
    Xml_Writer Xml(Output);
    Xml.Line("<?xml version=\"1.0\" encoding=\"UTF-8\"?>");
    Xml.Begin("vorlisk");
    Xml.Begin("configuration");
    Xml.Element("company", After(Header, " by "));
    Xml.Element("version", Between(Header, "v.", " by "));
    Xml.Element("verbosity", Verbosity_Text());
    Xml.End();
    const size_t File_Count = List().Files_Count();
    for (size_t File = 0; File < File_Count; File++)
        Xml_File_Write(Xml, File);
    Xml.End();
    return Output;
}
