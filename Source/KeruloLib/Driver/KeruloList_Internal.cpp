/*
 * Works as a queue with one worker. Names_Add appends a name and, unless a body is already at
 * work, runs Body on a thread of its own or on the caller's. Body turns names into sources,
 * analyses these in turn and moves each finished analysis into Files, from which the queries
 * answer. List_Lock guards this shared state but is let go while a folder is listed or a source
 * analysed, so counts and progress can be read meanwhile. Opening_Lock is taken before it, never
 * after.
 */
#include "KeruloLib/Driver/KeruloList_Internal.h"

#include "KeruloLib/Driver/Folder_Structures.h"
#include "KeruloLib/Driver/KeruloList_Handle.h"
#include "KeruloLib/Driver/Kerulo_Internal.h"
#include "KeruloLib/Export/Report.h"
#include "TobalLib/Disk_Directory.h"
#include "TobalLib/Disk_File.h"

#include <algorithm>
#include <utility>

namespace
{
constexpr uint64_t Progress_Done = KeruloList_Handle::Progress_Done;

bool Is_Network_Address(const Text_String& Name)
{
    constexpr std::u16string_view Schemes[] = {u"http://", u"ftp://", u"mms://", u"mmsh://"};
    return std::ranges::any_of(Schemes, [&Name](std::u16string_view Scheme) { return Name.starts_with(Scheme); });
}
}

KeruloList_Internal::KeruloList_Internal(size_t Reserve)
{
    Library_Settings::Get().Defaults_Set();
    Files.reserve(Reserve);
}

KeruloList_Internal::~KeruloList_Internal()
{
    Files_Release();
}

size_t KeruloList_Internal::Names_Add(const Text_String& Name)
{
    const Section_Lock_Scope Opening_Scope(Opening_Lock);
    if (Name_Queue(Name))
    {
        // The last body may have found the queue empty and not quite returned.
        End_Wait();
        Idle_Set();
        if (!Threaded || Launch() != Thread_Launch_Result::Started)
            Body();
    }
    return Threaded ? 0 : Files_Count();
}

/// True when a body has to be started for the name.
bool KeruloList_Internal::Name_Queue(const Text_String& Name)
{
    const Section_Lock_Scope Scope(List_Lock);
    Names.push_back(Name);
    // The flag is tested and set under the lock under which Work_Is_Left clears it. A name is thus
    // either seen by the body at work or makes this caller start a new one.
    return !std::exchange(Worker_Active, true);
}

void KeruloList_Internal::Body()
{
    while (Work_Is_Left())
    {
        // Waiting names are looked up before the next source is analysed, so Total counts their
        // sources early. When this is false the queue has a source, as nothing else takes sources
        // out while the body runs.
        if (Name_Expand())
            continue;
        const Text_String Source = Current_Make();
        Current->Internal().Analysis_Start(Source);
        Current_Keep();
    }
}

/// When false the body has to end.
bool KeruloList_Internal::Work_Is_Left()
{
    const Section_Lock_Scope Scope(List_Lock);
    Worker_Active = !(Names.empty() && Queue.empty()) && !Stop_Is_Requested();
    return Worker_Active;
}

/// Queues the sources that the next name stands for; false when there is no name. Listing a folder can take long, so
/// it is done without the lock.
bool KeruloList_Internal::Name_Expand()
{
    Text_String Name;
    {
        const Section_Lock_Scope Scope(List_Lock);
        if (Names.empty())
            return false;
        // Copied, not taken out: the name stays in the list until its sources are counted, so that
        // Names_Count and Progress_Read don't lose it during a long listing. Others only append
        // meanwhile.
        Name = Names.front();
    }

    Text_List Sources, Name_Unopened;
    if (Is_Network_Address(Name) || Disk_File::Path_Exists(Name))
        Sources = {Name};
    else
    {
        Sources = Disk_Directory::Files_List(
            Name, Disk_Directory::List_Descend, &Name_Unopened, [this] { return Stop_Is_Requested(); });
        if (Sources.empty() && Name_Unopened.empty())
            Name_Unopened.push_back(Name);
        Folder_Structures::Names_Fold(Sources);
    }

    const Section_Lock_Scope Scope(List_Lock);
    Unopened.insert(Unopened.end(), Name_Unopened.begin(), Name_Unopened.end());
    Queue.insert(Queue.end(), Sources.begin(), Sources.end());
    // Under one lock the name's count of 1 is exchanged for that of its sources: 3 files raise
    // Names_Count by 2, none lower it by 1.
    Total += Sources.size();
    Names.pop_front();
    return true;
}

/// Prepares the analysis of the next source.
Text_String KeruloList_Internal::Current_Make()
{
    const Section_Lock_Scope Scope(List_Lock);
    Text_String Source = std::move(Queue.front());
    Queue.pop_front();

    Current = std::make_unique<Kerulo_Handle>();
    // The place is fixed now, because "create_dummy" can append to Files during the analysis. With
    // 2 files the index is 2; a dummy that comes meanwhile sits there until Current_Keep inserts
    // the analysis before it and moves it to 3.
    Current_Index = Files.size();
    for (const auto& [Key, Value] : File_Options)
        Current->Setting_Apply(Key, Value);
    Current->Internal().Runner_Set(*this);
    Current->Internal().File_Index_Set(static_cast<uint32_t>(Current_Index));
    return Source;
}

void KeruloList_Internal::Current_Keep()
{
    const Section_Lock_Scope Scope(List_Lock);
    Files.insert(Files.begin() + static_cast<ptrdiff_t>(Current_Index), std::move(Current));
    ++Done;
}

void KeruloList_Internal::Files_Release()
{
    const Section_Lock_Scope Opening_Scope(Opening_Lock);
    Stop_Request();
    // Has to come before List_Lock is taken, which the body needs in order to end.
    End_Wait();

    const Section_Lock_Scope Scope(List_Lock);
    Files.clear();
    Names.clear();
    Queue.clear();
    Unopened.clear();
    Done = 0;
    Total = 0;
}

size_t KeruloList_Internal::Files_Count() const
{
    const Section_Lock_Scope Scope(List_Lock);
    return Files.size();
}

size_t KeruloList_Internal::Names_Count() const
{
    const Section_Lock_Scope Scope(List_Lock);
    return Total + Names.size();
}

Text_List KeruloList_Internal::Names_Unopened() const
{
    const Section_Lock_Scope Scope(List_Lock);
    return Unopened;
}

uint64_t KeruloList_Internal::Progress_Read() const
{
    const Section_Lock_Scope Scope(List_Lock);
    const uint64_t Count = Total + Names.size();
    // An empty list counts as done too, which also keeps a Count of 0 out of the division below.
    if (Done == Count)
        return Progress_Done;
    uint64_t Sum = Done * Progress_Done;
    // An analysis counts as done once its results can be asked for.
    if (Current)
        Sum += std::min(static_cast<uint64_t>(Current->Internal().Progress_Read() * Progress_Done), Progress_Done - 1);
    // With 4 sources, 1 done and the current one half through, it is (10000 + 5000) / 4 = 3750.
    // The value can fall when a name turns out to be a folder: 1 of 2 is 5000, but 1 of 10 is
    // 1000.
    return Sum / Count;
}

/// The analysis of a file that has a description, else null.
Kerulo_Handle* KeruloList_Internal::Described_File(size_t File) const
{
    if (File >= Files.size() || !Files[File]->Internal().Field_Count(Stream_Kind::General))
        return nullptr;
    return Files[File].get();
}

size_t KeruloList_Internal::Audio_Count(size_t File) const
{
    const Section_Lock_Scope Scope(List_Lock);
    auto* const Analysis = Described_File(File);
    return Analysis ? Analysis->Internal().Field_Count(Stream_Kind::Audio) : 0;
}

Text_String KeruloList_Internal::Field_By_Name(size_t File, Stream_Kind Kind, size_t Pos, const Text_String& Name) const
{
    const Section_Lock_Scope Scope(List_Lock);
    auto* const Analysis = Described_File(File);
    return Analysis ? Analysis->Field_By_Name(Kind, Pos, Name) : Text_String();
}

Text_String KeruloList_Internal::Report_Build() const
{
    const Section_Lock_Scope Scope(List_Lock);
    std::vector<Text_String> Reports;
    for (size_t File = 0; File < Files.size(); ++File)
        if (auto* const Analysis = Described_File(File))
            Reports.push_back(Analysis->Report_Build());
    return Reports_Join(Reports);
}

Text_String KeruloList_Internal::Report_Build(size_t File) const
{
    const Section_Lock_Scope Scope(List_Lock);
    auto* const Analysis = Described_File(File);
    return Analysis ? Analysis->Report_Build() : Text_String();
}

Text_String KeruloList_Internal::Setting_Apply(const Text_String& Key, const Text_String& Value)
{
    const Section_Lock_Scope Scope(List_Lock);
    const auto Name = Text_String(Key).Case_Lower();
    if (Name.empty())
        return {};
    if (Name == u"language_update")
    {
        for (const auto& File : Files)
            File->Setting_Apply(Key, Value);
        return {};
    }
    if (Name == u"create_dummy")
    {
        Files.push_back(std::make_unique<Kerulo_Handle>());
        Files.back()->Setting_Apply(Key, Value);
        return {};
    }
    if (Name == u"thread")
    {
        Threaded = true;
        return {};
    }
    if (Name.starts_with(u"file_"))
    {
        // Kept under the lower-case name, so that another spelling replaces the value. An analysis
        // already at work or finished doesn't get it.
        File_Options[Name] = Value;
        return {};
    }
    // The key goes on as it was written, because two of the library-wide ones are matched by their
    // exact spelling.
    return Kerulo_Handle::Global_Setting_Apply(Key, Value);
}
