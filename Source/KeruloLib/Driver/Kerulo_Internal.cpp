/*
 * Runs one analysis and answers questions about its streams. Analysis_Start passes a name through
 * Source_Analyse, which refuses files that are already open or nested too deep, to the reading of
 * the file; the parser fills Streams, and the queries read them through Fields or directly. An
 * analysis within another one shares its Analysis_Context: the open files, the results so far and
 * the first analysis, whose host hears of opened files and whose runner can stop the work.
 * Instance_Lock is taken for single accesses to the streams, not for the whole analysis.
 */
#include "KeruloLib/Driver/Kerulo_Internal.h"

#include "KeruloLib/Export/Report.h"
#include "KeruloLib/Settings/Event.h"
#include "TobalLib/Platform/Platform.h"

#include <algorithm>
#include <exception>

namespace
{
// Counts the host's own file too: with 16 files open, one more is refused.
constexpr size_t Nested_Limit = 16;

struct Old_Name
{
    std::u16string_view Old;
    std::u16string_view Current;
    bool General_Only = false;
};
constexpr Old_Name Old_Names[] = {
    {u"Channels", u"Channel(s)"},
    {u"Artist", u"Performer"},
    {u"AspectRatio", u"DisplayAspectRatio"},
    {u"AspectRatio/String", u"DisplayAspectRatio/String"},
    {u"Chroma", u"Colorimetry"},
    {u"PlayTime", u"Duration"},
    {u"PlayTime/String", u"Duration/String"},
    {u"PlayTime/String1", u"Duration/String1"},
    {u"PlayTime/String2", u"Duration/String2"},
    {u"PlayTime/String3", u"Duration/String3"},
    {u"BitRate", u"OverallBitRate", true},
    {u"BitRate/String", u"OverallBitRate/String", true},
    {u"BitRate_Minimum", u"OverallBitRate_Minimum", true},
    {u"BitRate_Minimum/String", u"OverallBitRate_Minimum/String", true},
    {u"BitRate_Nominal", u"OverallBitRate_Nominal", true},
    {u"BitRate_Nominal/String", u"OverallBitRate_Nominal/String", true},
    {u"BitRate_Maximum", u"OverallBitRate_Maximum", true},
    {u"BitRate_Maximum/String", u"OverallBitRate_Maximum/String", true},
};

/// Hosts may write "_" for the "/" of derived texts, and use the names of earlier versions.
Text_String Field_Name_Current(Stream_Kind Kind, Text_String Name)
{
    // Comes before the search, as the table has the names with "/": "PlayTime_String1" becomes
    // "PlayTime/String1" and then "Duration/String1".
    Name.Occurrences_Replace(u"_String", u"/String", 0, Text_Option::All_Occurrences);
    const auto Found = std::ranges::find(Old_Names, std::u16string_view(Name), &Old_Name::Old);
    // "BitRate" becomes "OverallBitRate" for the General stream, but stays as it is for an audio
    // stream.
    if (Found == std::end(Old_Names) || (Found->General_Only && Kind != Stream_Kind::General))
        return Name;
    return Found->Current;
}
}

Kerulo_Internal::Kerulo_Internal(
    const Analysis_Options& Options, const Event_Receiver& Events, std::shared_ptr<Analysis_Context> Outer)
    : Settings(Options, Events, Outer ? std::move(Outer) : std::make_shared<Analysis_Context>(*this))
{
    Library_Settings::Get().Defaults_Set();
    Fields.Stream_Tables_Attach(&Settings, &Streams);
}

Text_String Kerulo_Internal::Setting_Apply(const Text_String& Key, const Text_String& Value)
{
    const Section_Lock_Scope Scope(Instance_Lock);
    const auto Name = Text_String(Key).Case_Lower();
    if (Name.empty())
        return {};
    if (Name == u"language_update")
    {
        // Buffer_End drops the parser unless the settings keep it; once it is gone, no language is
        // loaded here.
        if (Parser && !Parser->General_Field_By_Name(u"CompleteName").empty())
            Library_Settings::Get().Language_Load(Text_Table(Value));
        return {};
    }
    if (Name == u"create_dummy")
    {
        Parser.reset();
        return {};
    }
    if (Name == u"thread")
        return {}; // an analysis runs on the thread of whoever starts it
    if (Name == u"info_capacities")
        return u"Option removed";
    if (Name.starts_with(u"file_"))
    {
        const auto Answer = Settings.Setting_Apply(Key, Value);
        if (Parser)
            Parser->Options_Changed();
        return Answer;
    }
    return Library_Settings::Get().Setting_Apply(Key, Value);
}

size_t Kerulo_Internal::Analysis_Start(const Text_String& Name)
{
    Settings.Progress_Set(0);
    // Read before Source_Analyse adds the file to Open: an empty list means that no other analysis
    // is waiting for this one.
    const bool Is_First = Settings.Context->Open.empty();
    bool Analysed = false;
    try
    {
        Analysed = Source_Analyse(Name);
    }
    catch (const std::exception&)
    {
        // Memory that ran out, as a rule. It ends the file that the host opened, with those that it refers to, but not
        // the host.
        if (!Is_First)
            throw;
        // The exception skipped the removals in Source_Analyse. Entries left behind would make the
        // next analysis look like a nested one.
        Settings.Context->Open.clear();
        Analysis_Abandon(Name);
    }
    if (Is_First)
        Settings.Context->Results.clear();
    Settings.Progress_Set(1);
    return Analysed ? Field_Count(Stream_Kind::General) : 0;
}

bool Kerulo_Internal::Source_Analyse(const Text_String& Name)
{
    auto& Open = Settings.Context->Open;
    const auto Identity = Platform::Directory_Identity(Name);
    // If A refers to B and B back to A, Open holds A and B when A comes up again, and the circle
    // ends here.
    if (Open.size() >= Nested_Limit || std::ranges::find(Open, Identity) != Open.end())
        return false;
    Open.push_back(Identity);
    // Open has this file by now, so a size of 1 means the host's own file. Its result isn't
    // stored: while it is open, a reference to it is refused above.
    const bool Analysed = Open.size() == 1 ? File_Analyse(Name) : File_Analyse_Once(Name, Identity);
    Open.pop_back();
    return Analysed;
}

/// An analysis within another one, which may have met the file before.
bool Kerulo_Internal::File_Analyse_Once(const Text_String& Name, const UInt128& Identity)
{
    const auto Options = Settings.Options_Read();
    auto& Results = Settings.Context->Results;
    // Options belong to the key, since the same file may yield other streams under other ones. A
    // hit copies the streams and opens nothing, so no event is sent for the file again.
    const auto Known = std::ranges::find_if(
        Results, [&](const auto& Result) { return Result.Identity == Identity && Result.Options == Options; });
    if (Known != Results.end())
    {
        const Section_Lock_Scope Scope(Instance_Lock);
        Streams = Known->Streams;
        return true;
    }
    if (!File_Analyse(Name))
        return false;
    const Section_Lock_Scope Scope(Instance_Lock);
    Results.push_back({Identity, Options, Streams});
    return true;
}

/// Only the first analysis has a host that hears of every file.
void Kerulo_Internal::File_Open_Send(const Text_String& Name) const
{
    // Has to live until the event is sent, which points into its text.
    const auto Native = Platform::Existing_Native_Name(Name);
    Event_File_Open Event;
    Event.Name = Native.c_str();
    Settings.Context->First.Settings.Event_Send(&Event, sizeof(Event));
}

/// Whoever stops the first analysis stops those within it.
bool Kerulo_Internal::Stop_Is_Wanted() const
{
    const auto* const First_Runner = Settings.Context->First.Runner;
    return First_Runner && First_Runner->Stop_Is_Requested();
}

size_t Kerulo_Internal::Field_Count(Stream_Kind Kind, size_t Pos)
{
    const Section_Lock_Scope Scope(Instance_Lock);
    return Fields.Stream_Count_Query(Kind, Pos);
}

Text_String Kerulo_Internal::Field_By_Index(Stream_Kind Kind, size_t Pos, size_t Field, Field_Info Info)
{
    const Section_Lock_Scope Scope(Instance_Lock);
    return Fields.Stream_Field_Query(Kind, Pos, Field, Info);
}

Text_String Kerulo_Internal::Field_By_Name(Stream_Kind Kind, size_t Pos, const Text_String& Name)
{
    return Field_By_Name(Kind, Pos, Name, Field_Info::Value);
}

Text_String Kerulo_Internal::Field_By_Name(Stream_Kind Kind, size_t Pos, const Text_String& Asked_Name, Field_Info Info)
{
    const auto Name = Field_Name_Current(Kind, Asked_Name);
    // Done before the lock is taken: Inform_Refresh locks for its stores only, so that a parser at
    // work isn't held up for the whole report.
    if (Name == u"Inform")
        Inform_Refresh(Kind, Pos);

    const Section_Lock_Scope Scope(Instance_Lock);
    if (Pos >= Fields.Stream_Count_Query(Kind))
        return {};
    const size_t Field = Library_Settings::Get().Field_Find(Kind, Name);
    if (Field != Text_None)
        return Fields.Stream_Field_Query(Kind, Pos, Field, Info);
    // Names outside the standard table are looked for among the stream's extra fields, where Info
    // gives the column. The check of Pos above keeps this index in range.
    const auto& Extra = Streams.Extra[Index_Of(Kind)][Pos];
    return Extra.Cell_Read(Extra.Row_Find(Name), static_cast<size_t>(Info));
}

/// Stores the report of a stream in its field "Inform". The old report goes first, so that the new one can't hold it.
void Kerulo_Internal::Inform_Refresh(Stream_Kind Kind, size_t Pos)
{
    const auto Inform_Set = [this, Kind, Pos](const Text_String& Text) {
        const Section_Lock_Scope Scope(Instance_Lock);
        // The parser may have dropped the stream since it was last seen.
        if (Pos < Fields.Stream_Count_Query(Kind))
            Streams.Standard[Index_Of(Kind)][Pos].Item_Set(Text, Library_Settings::Get().Field_Find(Kind, u"Inform"));
    };
    Inform_Set({});
    Inform_Set(Stream_Report(*this, Kind, Pos));
}
