/*
 * Keeps the settings of an analysis and passes its events on. Setting_Apply takes a key and a
 * value as text, finds the key in one of two tables and either sets a switch or calls the member
 * that handles it. Members that touch shared state take the same lock, and some do so while a
 * caller already holds it, so the lock has to allow repeated entry by one thread. Events go to the
 * registered callback; demuxed payloads can go to a file when there is none.
 */
#include "KeruloLib/Settings/Analysis_Settings.h"

#include "KeruloLib/Settings/Event.h"
#include "KeruloLib/Settings/Library_Settings.h"
#include "TobalLib/Disk_File.h"

#include <algorithm>

namespace
{
/// The number after a prefix such as "CallBack=memory://".
bool Address_Parse(const Text_String& Item, std::u16string_view Prefix, uint64_t& Address)
{
    // Address stays untouched when the prefix does not match, so callers may use it only after
    // true.
    if (!Item.starts_with(Prefix))
        return false;
    Address = Text_String(Item.substr(Prefix.size())).UInt64_Parse();
    return true;
}

/// The source, then the chain of element codes that the payload was found in.
Text_String Demux_File_Name(const Event_Demux& Event, const Text_String& Source_Name)
{
    auto Name = Source_Name;
    // Each level adds its code to the name, so payloads from different chains go to different
    // files. With a depth of 0 only the extension is added.
    for (uint64_t Level = 0; Level < Event.Chain_Depth; ++Level)
        Name.append(u".").append(Text_String::Number_Make(Event.Chain_Codes[Level], 16));
    return Name + u".raw";
}
}

// The answer is empty when a switch was set, the value for a key that ends in "_get", or an error
// text for an unknown key.
Text_String Analysis_Settings::Setting_Apply(const Text_String& Key, const Text_String& Value)
{
    using Self = Analysis_Settings;
    // Pointers to members let one loop serve both the setting and the "_get" key of each switch.
    static constexpr std::pair<std::u16string_view, bool Analysis_Options::*> Switches[] = {
        {u"file_isseekable", &Analysis_Options::IsSeekable},
        {u"file_issub", &Analysis_Options::IsSub},
        {u"file_keepinfo", &Analysis_Options::KeepInfo},
        {u"file_stopafterfilled", &Analysis_Options::StopAfterFilled},
        {u"file_mpegts_forcemenu", &Analysis_Options::MpegTs_ForceMenu},
        {u"file_bdmv_parsetargetedfile", &Analysis_Options::Bdmv_ParseTargetedFile},
        {u"file_dvdif_analysis", &Analysis_Options::DvDif_Analysis},
    };
    // These have their "_get" keys as rows of their own. Answer starts empty, so an entry that
    // does not write it reports success.
    static constexpr std::pair<std::u16string_view, void (*)(Self&, const Text_String&, Text_String&)> Others[] = {
        {u"file_forceparser", [](Self& It, const Text_String& Text, Text_String&) { It.ForceParser = Text; }},
        {u"file_forceparser_get", [](Self& It, const Text_String&, Text_String& Answer) { Answer = It.ForceParser; }},
        {u"file_filter", [](Self& It, const Text_String& Text,
                             Text_String&) { It.Filter_Add(static_cast<uint16_t>(Text.UInt64_Parse())); }},
        {u"file_filter_get", [](Self&, const Text_String&, Text_String&) {}},
        {u"file_duplicate",
            [](Self& It, const Text_String& Text, Text_String& Answer) { Answer = It.Duplicate_Set(Text); }},
        {u"file_duplicate_get", [](Self&, const Text_String&, Text_String& Answer) { Answer = u"1"; }},
        {u"file_curl", [](Self& It, const Text_String& Text, Text_String&) { It.Curl_Set(Text); }},
        {u"file_curl_get", [](Self& It, const Text_String& Text, Text_String& Answer) { Answer = It.Curl_Read(Text); }},
        {u"file_event_callbackfunction",
            [](Self& It, const Text_String& Text, Text_String& Answer) { Answer = It.Callback_Set(Text); }},
    };

    // The keys in the tables are in lower case and must stay so to be found. The value keeps its
    // case.
    const auto Name = Text_String(Key).Case_Lower();
    const Section_Lock_Scope Scope(Lock);
    for (const auto& [Switch_Key, Switch] : Switches)
    {
        if (Name == Switch_Key)
        {
            // Only an empty value and "0" switch off; any other text, even "false", switches on.
            Options.*Switch = !Value.empty() && Value != u"0";
            return {};
        }
        if (Name.starts_with(Switch_Key) && Name.substr(Switch_Key.size()) == u"_get")
            return Options.*Switch ? u"1" : u"0";
    }
    for (const auto& [Option_Key, Apply] : Others)
        if (Name == Option_Key)
        {
            Text_String Answer;
            Apply(*this, Value, Answer);
            return Answer;
        }
    return u"Option not known";
}

void Analysis_Settings::Filter_Add(uint16_t Id)
{
    const Section_Lock_Scope Scope(Lock);
    Filter.insert(Id);
}

bool Analysis_Settings::Filter_Accepts(uint16_t Id) const
{
    const Section_Lock_Scope Scope(Lock);
    // As long as no filter was added, every number is accepted.
    return Filter.empty() || Filter.contains(Id);
}

Text_String Analysis_Settings::Duplicate_Set(const Text_String& Value)
{
    const Section_Lock_Scope Scope(Lock);
    // The whole text is kept here, which is what Duplicate_Count and Duplicate_Target read. The
    // single targets below go into a list of their own, whose positions are the slot numbers.
    Duplicate_Values.push_back(Value);
    Options.IsSeekable = false; // no part of a duplicated source is left out

    Text_List Slots;
    for (auto Item : Text_List(Value))
    {
        const bool Removed = Item.starts_with(u'-');
        if (Removed)
            Item.erase(0, 1);
        // Items of another kind are passed over and get no number in the answer.
        if (!Item.starts_with(u"memory:") && !Item.starts_with(u"file:"))
            continue;

        auto Slot = Duplicate_Target_Index(Item);
        if (Removed)
        {
            // The slot is emptied, not erased, so that the numbers of the targets behind it stay
            // valid. The answer for a removed item is Text_None in place of a slot.
            if (Slot != Text_None)
                Duplicate_Targets[Slot].clear();
            Slot = Text_None;
        }
        else if (Slot == Text_None)
        {
            // Takes the first empty slot, or the one behind the last if none is empty. With
            // "file:a", an empty slot and "file:c", a new "file:b" gets slot 1. A target that is
            // already there keeps its slot.
            Slot = std::find(Duplicate_Targets.begin(), Duplicate_Targets.end(), u"") - Duplicate_Targets.begin();
            Duplicate_Targets.Item_Set(Item, Slot);
        }
        Slots.push_back(Text_String::Number_Make(Slot));
    }
    return Slots.Text_Join();
}

size_t Analysis_Settings::Duplicate_Count() const
{
    const Section_Lock_Scope Scope(Lock);
    return Duplicate_Values.size();
}

Text_String Analysis_Settings::Duplicate_Target(size_t Index) const
{
    const Section_Lock_Scope Scope(Lock);
    return Duplicate_Values.Item_Read(Index);
}

size_t Analysis_Settings::Duplicate_Target_Index(const Text_String& Target) const
{
    const Section_Lock_Scope Scope(Lock);
    const auto Found = std::ranges::find(Duplicate_Targets, Target); // names of files differ by case too
    return Found == Duplicate_Targets.end() ? Text_None : Found - Duplicate_Targets.begin();
}

void Analysis_Settings::Curl_Set(const Text_String& Value)
{
    // The first comma separates name and value, and a semicolon does so only where there is no
    // comma: "Agent,a;b" stores "a;b" under "agent". Text with neither is ignored.
    auto Cut = Value.find(u',');
    if (Cut == Text_None)
        Cut = Value.find(u';');
    if (Cut == Text_None)
        return;
    const Section_Lock_Scope Scope(Lock);
    Curl[Text_String(Value.substr(0, Cut)).Case_Lower()] = Value.substr(Cut + 1);
}

Text_String Analysis_Settings::Curl_Read(const Text_String& Name) const
{
    const Section_Lock_Scope Scope(Lock);
    // Names are put in lower case here as in Curl_Set, so their case does not matter. An unknown
    // name gives an empty text.
    const auto Found = Curl.find(Text_String(Name).Case_Lower());
    return Found == Curl.end() ? Text_String() : Found->second;
}

Text_String Analysis_Settings::Callback_Set(const Text_String& Value)
{
    const Text_List Items(Value);
    const Section_Lock_Scope Scope(Lock);
    // A value without items unregisters the callback and its user handler together.
    if (Items.empty())
        Receiver = {};
    // Items take effect one by one: those before a faulty item stay set, and a part that is not
    // named keeps its former value.
    for (const auto& Item : Items)
    {
        uint64_t Address;
        if (Address_Parse(Item, u"CallBack=memory://", Address))
            Receiver.Callback = reinterpret_cast<Event_Callback>(static_cast<uintptr_t>(Address));
        else if (Address_Parse(Item, u"UserHandler=memory://", Address))
            Receiver.User_Handler = Address;
        else
            return u"Problem during Event_CallBackFunction value parsing";
    }
    return {};
}

void Analysis_Settings::Event_Send(const void* Record, size_t Size) const
{
    // The lock is held while the callback runs, so events of several threads reach it one at a
    // time, and a slow callback holds up other users of the settings.
    const Section_Lock_Scope Scope(Lock);
    if (Receiver.Callback)
        Receiver.Callback(Record, Size, Receiver.User_Handler);
}

void Analysis_Settings::Demux_Event_Send(const void* Event, const Text_String& Source_Name) const
{
    const Section_Lock_Scope Scope(Lock);
    // A registered callback takes the place of the file, even when writing files is switched on.
    if (Receiver.Callback)
        return Receiver.Callback(Event, sizeof(Event_Demux), Receiver.User_Handler);

    const auto& Record = *static_cast<const Event_Demux*>(Event);
    constexpr uint32_t Event_Bits = 0x00FFFF00;
    // Only the middle 16 bits of the code are compared; codes that differ in the highest or lowest
    // byte alone still match. Event must point to an Event_Demux, since its fields are read
    // through the cast.
    if ((Record.Code & Event_Bits) != (Event_Demux_Code & Event_Bits) || Source_Name.empty() ||
        !Library_Settings::Get().Demux_Read())
        return;
    Disk_File File;
    // Appending joins the payloads of one chain in a single file, in the order of their events. If
    // the file cannot be opened, the payload is dropped without a message.
    if (File.Path_Open(Demux_File_Name(Record, Source_Name), Disk_File_Mode::Append))
        File.Bytes_Write(Record.Payload, Record.Payload_Size);
}

void Analysis_Settings::Progress_Set(float Value)
{
    const Section_Lock_Scope Scope(Lock);
    // Stored as given, without a limit, so that 1.0 can be set here while Progress_Report stays
    // below it.
    Progress = Value;
}

void Analysis_Settings::Progress_Report(uint64_t Offset, uint64_t Size)
{
    // 1.0 means that the analysis has ended, which a file that grows while it is read must not pretend.
    constexpr float Nearly_Done = 0.9999F;
    constexpr auto Unknown = static_cast<uint64_t>(-1);
    // A size of 0 would divide by zero, and all bits set stand for an unknown size or offset;
    // these cases report 0. An offset of 250 in 1000 gives 0.25, and one at or behind the end
    // gives Nearly_Done.
    const bool Known = Size != 0 && Size != Unknown && Offset != Unknown;
    Progress_Set(Known ? std::min(static_cast<float>(Offset) / static_cast<float>(Size), Nearly_Done) : 0.0F);
}

void Analysis_Settings::File_Index_Set(uint32_t Index)
{
    const Section_Lock_Scope Scope(Lock);
    File_Index = Index;
}
