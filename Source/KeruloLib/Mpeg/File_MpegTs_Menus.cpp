/*
 * Turns the programs gathered from the tables into Menu streams, and their events into a row of
 * fields. Menus_Populate writes lists with one place for each handled elementary PID, taking the
 * kind and position that Stream_Identify left in the PID records, so the streams have to be made
 * first. Menus_Update writes the guides and may run again: Guide_Write clears the fields of the
 * earlier guide, and change flags spare the programs that have nothing new. Both reach a program's
 * menu through Menu_Of, which creates it on first need.
 */
#include "KeruloLib/Mpeg/File_MpegTs.h"

#include "KeruloLib/Framework/Number_Format.h"

namespace
{
constexpr std::u16string_view Separator = u" / ";
constexpr size_t Guide_Limit = 3000;        ///< events of a program: more than eight days of five minutes each
// These are 3657 days of 86,400 seconds, without leap seconds; Guide_Add takes those off through
// Gps_Utc_Offset.
constexpr uint32_t Gps_Epoch = 315'964'800; ///< 1980-01-06, in seconds since 1970

/// Texts that keep their places, the empty ones too.
class Slots
{
public:
    // The count decides on the separator, not the text: AVC, an empty item and AC-3 give "AVC /  /
    // AC-3", so the third item stays third.
    void Add(const Text_String& Item)
    {
        if (Count++)
            Text += Separator;
        Text += Item;
    }
    operator const Text_String&() const { return Text; }

private:
    Text_String Text;
    size_t Count = 0;
};

// Joins in the order of the keys: 1 with News and 2 with Sport give "News - Sport".
Text_String Texts_Join(const std::map<uint16_t, Text_String>& Texts)
{
    Text_String Result;
    for (const auto& [Id, Text] : Texts)
        Result += (Result.empty() ? u"" : u" - ") + Text;
    return Result;
}
}

void File_MpegTs::Menus_Populate()
{
    for (auto& [Number, Program] : State->Mux_Current().Programs)
        if (Program.Pmt_Parsed)
            Menu_Populate(Number, Program);
}

void File_MpegTs::Menu_Populate(uint16_t Number, Ts_Program_Record& Program)
{
    // The lists run in parallel: an entry at one place belongs to the same PID in each of them. A
    // new list therefore needs an Add for every PID that passes the test below, if only of an
    // empty text.
    Slots Formats;
    Slots Codecs;
    Slots Kinds;
    Slots Positions;
    Slots Pids;
    Slots Languages;
    Slots Descriptions;
    Text_String Delay;
    for (const auto Elementary_Pid : Program.Elementary_Pids)
    {
        const auto& Record = State->Pids[Elementary_Pid];
        // Leaving before the first Add keeps this PID out of all the lists alike.
        if (!Record.Pes_Handled)
            continue;
        const bool Has_Stream = Record.Stream_Pos != Stream_None;
        const auto Field_Get = [&](std::u16string_view Name) {
            return Has_Stream ? Stream_Field_Get_Named({Record.Kind, Record.Stream_Pos}, Name) : Text_String();
        };
        const auto Format = Field_Get(u"Format");
        const auto Language = Field_Get(u"Language/String");
        Formats.Add(Format);
        Codecs.Add(Field_Get(u"Codec"));
        Kinds.Add(Has_Stream ? Text_String::Number_Make(Index_Of(Record.Kind)) : Text_String());
        Positions.Add(Has_Stream ? Text_String::Number_Make(Record.Stream_Pos) : Text_String());
        Pids.Add(Text_String::Number_Make(Elementary_Pid));
        Languages.Add(Language);
        Descriptions.Add(
            Number_Format_DecHex(Elementary_Pid) + u" (" + Format + (Language.empty() ? u"" : u", ") + Language + u")");
    }
    // The clock counts at 27 MHz, so 27,000 ticks are a millisecond: a first value of 2,700,000
    // gives a delay of 100. Without a clock the text stays empty.
    if (const auto& Clock = State->Pids[Program.Pcr_Pid]; Clock.Is_Pcr && Clock.Pcr.First())
        Delay = Text_String::Number_Make(static_cast<double>(*Clock.Pcr.First()) / 27'000, 6);

    if (Menu_Is_Wanted(Program))
    {
        const size_t Menu = Menu_Of(Program);
        Stream_Field_Set(Menu, Menu_ID, Program.Pmt_Pid);
        Stream_Field_Set(Menu, Menu_ID_String, Number_Format_DecHex(Program.Pmt_Pid), Field_Write::Replace);
        Stream_Field_Set(Menu, Menu_MenuID, Number);
        Stream_Field_Set(Menu, Menu_MenuID_String, Number_Format_DecHex(Number));
        for (const auto& [Name, Value] : Program.Infos)
            Stream_Field_Set_Named({Stream_Kind::Menu, Menu}, Name, Value);
        for (const auto& [Field, Value] : {std::pair<Menu_Field, const Slots&>{Menu_Format, Formats},
                 {Menu_Codec, Codecs}, {Menu_List_StreamKind, Kinds}, {Menu_List_String, Descriptions},
                 {Menu_List, Pids}, {Menu_List_StreamPos, Positions}, {Menu_Language, Languages}})
            Stream_Field_Set(Menu, Field, static_cast<const Text_String&>(Value));
        Stream_Field_Set(Menu, Menu_Delay, Delay);
    }
    // With several programs each has a delay of its own.
    if (State->Mux_Current().Programs.size() == 1)
        Stream_Field_Set(0, General_Delay, Delay);
}

/// A single program that has no name and no events tells nothing that the file doesn't.
bool File_MpegTs::Menu_Is_Wanted(const Ts_Program_Record& Program)
{
    // The answer can turn from false to true while tables arrive, so Menus_Update asks again. A
    // source known under the program's Source_Id is enough, even before it has events.
    return State->Mux_Current().Programs.size() != 1 || !Program.Infos.empty() || !Program.Events.empty() ||
           State->Atsc_Sources.contains(Program.Source_Id) || (Settings && Settings->MpegTs_ForceMenu_Read());
}

size_t File_MpegTs::Menu_Of(Ts_Program_Record& Program)
{
    // The position is kept in the program, so later guides go into the same menu instead of a new
    // one.
    if (Program.Menu_Stream_Pos == Stream_None)
        Program.Menu_Stream_Pos = Stream_Create(Stream_Kind::Menu).Pos;
    return Program.Menu_Stream_Pos;
}

// ---- The guide

void File_MpegTs::Menus_Update()
{
    // Without a current mux nothing is written, and the change flags stay set for a later call.
    auto* const Mux = State->Mux_Current_Find();
    if (!Mux)
        return;
    if (const auto Source = State->Atsc_Sources.find(Mux->Source_Id); Source != State->Atsc_Sources.end())
    {
        Guide Events;
        Guide_Add(Events, Source->second);
        // An empty guide leaves the earlier one standing here, while that of a program below is
        // cleared.
        if (!Events.empty())
            Guide_Write(Events, 0, General_EPG_Positions_Begin, General_EPG_Positions_End);
    }
    for (auto& [Number, Program] : Mux->Programs)
    {
        if (!Program.Pmt_Parsed || !Menu_Is_Wanted(Program))
            continue;
        const auto Source = State->Atsc_Sources.find(Program.Source_Id);
        const bool Has_Source = Source != State->Atsc_Sources.end();
        if (Has_Source && !Source->second.Channel_Texts.empty())
            Stream_Field_Set(
                Menu_Of(Program), Menu_ServiceProvider, Texts_Join(Source->second.Channel_Texts), Field_Write::Replace);
        if (!Program.Events_Changed && !(Has_Source && Source->second.Changed))
            continue;

        // The start time is the key, so of two events that begin together the one read last
        // remains. Each value has six places, empty ones included, as in Guide_Add.
        Guide Events;
        for (const auto& [Table_Id, Table] : Program.Events)
            for (const auto& [Id, Event] : Table)
                Events[Event.Start_Time] = Event.Name + Separator.data() + Event.Text + Separator.data() +
                                           Event.Content + u" /  / " + Event.Duration + Separator.data() +
                                           Event.Running_Status;
        if (Has_Source)
            Guide_Add(Events, Source->second);
        Program.Events_Changed = false;
        Guide_Write(Events, Menu_Of(Program), Menu_Chapters_Pos_Begin, Menu_Chapters_Pos_End);
    }
    // Several programs may share a source, so its flag falls only after the loop; otherwise the
    // second of them would keep its old guide.
    for (auto& [Id, Source] : State->Atsc_Sources)
        Source.Changed = false;
    State->Atsc_Events_Changed = State->Dvb_Events_Changed = false;
}

void File_MpegTs::Guide_Add(Guide& Events, const Ts_Atsc_Source& Source) const
{
    constexpr uint32_t Time_None = 0xFFFFFFFF;
    // Start times count from the GPS epoch: 1,000,000,000 with an offset of 18 becomes
    // 1,315,964,782 seconds since 1970. Events with a start of 0 or Time_None are left out.
    for (const auto& [Type, Block] : Source.Blocks)
        for (const auto& [Id, Event] : Block)
            if (Event.Start_Time && Event.Start_Time != Time_None)
                Events[Text_String::Date_Sec1970_Make(Event.Start_Time - State->Gps_Utc_Offset + Gps_Epoch)] =
                    Event.Title + Separator.data() + Texts_Join(Event.Texts) + u" /  /  / " + Event.Duration +
                    Separator.data();
}

/// The events are extra fields in a row; those of an earlier guide make room.
void File_MpegTs::Guide_Write(const Guide& Events, size_t Pos, Field_Ref Begin, Field_Ref End)
{
    const size_t First = Stream_Field_Get(Pos, Begin).UInt32_Parse();
    // Erasing from the back keeps the remaining positions valid: with Begin 40 and End 43 the
    // fields 42, 41 and 40 go. A Begin of 0 means that no guide was written yet.
    for (size_t Last = Stream_Field_Get(Pos, End).UInt32_Parse(); First && Last > First; Last--)
        Stream_Field_Erase(Pos, {Begin.Kind, Last - 1});
    // The count before the events is the beginning and the count after them the end, so End is one
    // past the last event.
    Stream_Field_Set(Pos, Begin, Stream_Count_Query(Begin.Kind, Pos), Field_Write::Replace);
    size_t Left = Guide_Limit;
    for (auto Event = Events.begin(); Event != Events.end() && Left; ++Event, --Left)
        Stream_Field_Set_Named({Begin.Kind, Pos}, Event->first, Event->second, Field_Write::Replace);
    Stream_Field_Set(Pos, End, Stream_Count_Query(Begin.Kind, Pos), Field_Write::Replace);
}

void File_MpegTs::Time_Update()
{
    // A later call may bring a later end, so the field is replaced; the flag falls so that the
    // same time isn't written again.
    Stream_Field_Set(0, General_Duration_End, State->End_Time, Field_Write::Replace);
    State->Times_Changed = false;
}
