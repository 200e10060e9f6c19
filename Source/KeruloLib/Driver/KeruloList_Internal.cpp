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

/// The sources that a name stands for; what hides or lacks them is added to Unopened.
Text_List Name_Expand(const Text_String& Name, Text_List& Unopened)
{
    if (Is_Network_Address(Name) || Disk_File::Path_Exists(Name))
        return {Name};
    auto Names = Disk_Directory::Files_List(Name, Disk_Directory::List_Descend, &Unopened);
    if (Names.empty() && Unopened.empty())
        Unopened.push_back(Name);
    Folder_Structures::Names_Fold(Names);
    return Names;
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
    Text_List Name_Unopened;
    const auto Names = Name_Expand(Name, Name_Unopened);
    if (Names_Queue(Names, Name_Unopened))
    {
        // The last body may have found the queue empty and not quite returned.
        End_Wait();
        Idle_Set();
        if (!Threaded || Launch() != Thread_Launch_Result::Started)
            Body();
    }
    return Threaded ? 0 : Files_Count();
}

/// True when a body has to be started for the names.
bool KeruloList_Internal::Names_Queue(const Text_List& Names, const Text_List& Names_Unopened)
{
    const Section_Lock_Scope Scope(List_Lock);
    Unopened.insert(Unopened.end(), Names_Unopened.begin(), Names_Unopened.end());
    Queue.insert(Queue.end(), Names.begin(), Names.end());
    Total += Names.size();
    return !Queue.empty() && !std::exchange(Worker_Active, true);
}

void KeruloList_Internal::Body()
{
    Text_String Name;
    while (Current_Make(Name))
    {
        Current->Internal().Analysis_Start(Name);
        Current_Keep();
    }
}

/// Prepares the analysis of the next name; false when the body has to end.
bool KeruloList_Internal::Current_Make(Text_String& Name)
{
    const Section_Lock_Scope Scope(List_Lock);
    if (Queue.empty() || Stop_Is_Requested())
    {
        Worker_Active = false;
        return false;
    }
    Name = std::move(Queue.front());
    Queue.pop_front();

    Current = std::make_unique<Kerulo_Handle>();
    Current_Index = Files.size();
    for (const auto& [Key, Value] : File_Options)
        Current->Setting_Apply(Key, Value);
    Current->Internal().Runner_Set(*this);
    Current->Internal().File_Index_Set(static_cast<uint32_t>(Current_Index));
    return true;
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
    End_Wait();

    const Section_Lock_Scope Scope(List_Lock);
    Files.clear();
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
    return Total;
}

Text_List KeruloList_Internal::Names_Unopened() const
{
    const Section_Lock_Scope Scope(List_Lock);
    return Unopened;
}

uint64_t KeruloList_Internal::Progress_Read() const
{
    const Section_Lock_Scope Scope(List_Lock);
    if (Done == Total)
        return Progress_Done;
    uint64_t Sum = Done * Progress_Done;
    // An analysis counts as done once its results can be asked for.
    if (Current)
        Sum += std::min(static_cast<uint64_t>(Current->Internal().Progress_Read() * Progress_Done), Progress_Done - 1);
    return Sum / Total;
}

/// The analysis of a file that has a description, else null.
Kerulo_Internal* KeruloList_Internal::Described_File(size_t File) const
{
    if (File >= Files.size())
        return nullptr;
    auto& Analysis = Files[File]->Internal();
    return Analysis.Field_Count(Stream_Kind::General) ? &Analysis : nullptr;
}

size_t KeruloList_Internal::Audio_Count(size_t File) const
{
    const Section_Lock_Scope Scope(List_Lock);
    auto* const Analysis = Described_File(File);
    return Analysis ? Analysis->Field_Count(Stream_Kind::Audio) : 0;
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
            Reports.push_back(::Report_Build(*Analysis));
    return Reports_Join(Reports);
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
        File_Options[Name] = Value;
        return {};
    }
    return Kerulo_Handle::Global_Setting_Apply(Key, Value);
}
