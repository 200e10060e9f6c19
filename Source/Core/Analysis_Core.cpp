/*
 * Ties the library's list of analyses to the records kept of their frames. The constructor
 * registers Event_Receive together with the address of the object, and the events then arrive
 * there, possibly on another thread. The start of a file creates its record and makes it the
 * current one, to which the frames and totals that follow are added under Records_Lock. The
 * methods for fields and names ask the list instead, not these records.
 */
#include "Core/Analysis_Core.h"

#include "KeruloLib/Framework/Findings.h"
#include "KeruloLib/Settings/Event.h"
#include "TobalLib/Platform/Platform.h"

#include <algorithm>
#include <cstring>

namespace
{
Text_String Address_Text(uintptr_t Address)
{
    return u"memory://" + Text_String::Number_Make(Address);
}
}

Analysis_Core::Analysis_Core()
    : List_Handle(std::make_unique<KeruloList_Handle>())
{
    // The library gets the bare address of this object, which therefore must stay where it is
    // until the list is gone.
    List().Setting_Apply(u"File_Event_CallBackFunction",
        u"CallBack=" + Address_Text(reinterpret_cast<uintptr_t>(&Analysis_Core::Event_Receive)) + u";UserHandler=" +
            Address_Text(reinterpret_cast<uintptr_t>(this)));
    List().Setting_Apply(u"ParseSpeed", u"1.000");
    List().Setting_Apply(u"File_DvDif_Analysis", u"1");
}

// Members are destroyed in reverse order of declaration, so without the explicit reset the records
// and their lock would go before the list.
Analysis_Core::~Analysis_Core()
{
    // Stops every analysis: no frame may arrive while the records go.
    List_Handle.reset();
}

// The files go before the records: the other way round, one still being read could add to the
// cleared lists. Threaded must be set before the call.
void Analysis_Core::Session_Start()
{
    List().Files_Release();
    Records_Clear();
    if (Threaded)
        List().Setting_Apply(u"Thread", u"1");
}

// A record counts only when both its code and its exact size match; others are ignored. It is
// copied out byte by byte, so it needs no alignment.
void Analysis_Core::Event_Receive(const void* Record, uint64_t Size, uint64_t User_Handler)
{
    auto* const Core = reinterpret_cast<Analysis_Core*>(static_cast<uintptr_t>(User_Handler));
    uint32_t Code;
    if (Size < sizeof(Code))
        return;
    std::memcpy(&Code, Record, sizeof(Code));

    if (Code == Event_DvDif_Frame_Code && Size == sizeof(Event_DvDif_Frame))
    {
        Event_DvDif_Frame Event;
        std::memcpy(&Event, Record, sizeof(Event));
        Core->Frame_Add(Event);
    }
    else if (Code == Event_DvDif_Totals_Code && Size == sizeof(Event_DvDif_Totals))
    {
        Event_DvDif_Totals Event;
        std::memcpy(&Event, Record, sizeof(Event));
        // The event holds only a pointer to the totals; Totals_Set copies them before the callback
        // returns.
        Core->Totals_Set(*Event.Totals);
    }
    else if (Code == Event_File_Start_Code && Size == sizeof(Event_File_Start))
    {
        Event_File_Start Event;
        std::memcpy(&Event, Record, sizeof(Event));
        Core->File_Record_New(Event.File_Index);
    }
    else if (Code == Event_File_Open_Code && Size == sizeof(Event_File_Open))
    {
        Event_File_Open Event;
        std::memcpy(&Event, Record, sizeof(Event));
        // Locked here because the list is changed directly. The other branches call methods that
        // take the lock themselves, and the mutex can't be taken twice.
        const std::scoped_lock Scope(Core->Records_Lock);
        Core->Names_Read.push_back(Platform::Name_From_Native(Event.Name));
    }
}

std::vector<Text_String> Analysis_Core::Files_Read()
{
    const std::scoped_lock Scope(Records_Lock);
    // Returns a copy made under the lock, so the caller can go through it while more names arrive.
    return Names_Read;
}

void Analysis_Core::File_Record_New(size_t File)
{
    const std::scoped_lock Scope(Records_Lock);
    File_Current = File;
    if (File >= File_Frames_List.size())
        File_Frames_List.resize(File + 1);
    // A file that starts again loses its earlier record. When file 3 starts first, slots 0 to 2
    // stay null, which is why the methods below test the pointer.
    File_Frames_List[File] = std::make_unique<File_Frames>();
}

void Analysis_Core::Frame_Add(const Event_DvDif_Frame& Event)
{
    const std::scoped_lock Scope(Records_Lock);
    // Frames without a record are dropped. This also covers the time after Records_Clear, which
    // empties the list but leaves File_Current as it was.
    if (File_Current < File_Frames_List.size() && File_Frames_List[File_Current])
        File_Frames_List[File_Current]->Add(Event);
}

void Analysis_Core::Totals_Set(const DvDif_Totals& Totals)
{
    const std::scoped_lock Scope(Records_Lock);
    if (File_Current < File_Frames_List.size() && File_Frames_List[File_Current])
        File_Frames_List[File_Current]->Totals = Totals;
}

void Analysis_Core::Records_Clear()
{
    const std::scoped_lock Scope(Records_Lock);
    File_Frames_List.clear();
    Names_Read.clear();
}

std::string Analysis_Core::Field(size_t File, Stream_Kind Kind, size_t Pos, const Text_String& Name) const
{
    return List_Handle->Field_By_Name(File, Kind, Pos, Name).Utf8_Encode();
}

std::string Analysis_Core::General_Field(size_t File, const char16_t* Name) const
{
    return Field(File, Stream_Kind::General, 0, Name);
}

std::vector<size_t> Analysis_Core::Dv_Videos(size_t File) const
{
    std::vector<size_t> Found;
    const size_t Count = List_Handle->Field_By_Name(File, Stream_Kind::Video, 0, u"StreamCount").UInt64_Parse();
    for (size_t Pos = 0; Pos < Count; Pos++)
        if (Field(File, Stream_Kind::Video, Pos, u"Format") == "DV")
            Found.push_back(Pos);
    return Found;
}

/// The Video stream that the reports speak of: the one whose frames were analysed, or should have been.
size_t Analysis_Core::Video_Reported(size_t File) const
{
    // The first DV stream with a frame count wins, then the first DV stream, then position 0. With
    // DV at 1 and 2 and a count only at 2, the result is 2.
    const auto Videos = Dv_Videos(File);
    for (const size_t Pos : Videos)
        if (!Field(File, Stream_Kind::Video, Pos, Finding.FrameCount_Speed).empty())
            return Pos;
    return Videos.empty() ? 0 : Videos.front();
}

std::string Analysis_Core::Video_Field(size_t File, const char16_t* Name) const
{
    return Field(File, Stream_Kind::Video, Video_Reported(File), Name);
}

std::string Analysis_Core::File_Names_Text()
{
    std::string Output;
    const size_t File_Count = List().Files_Count();
    for (size_t File = 0; File < File_Count; File++)
    {
        // A line feed in a name would shift every later file.
        std::string Name = General_Field(File, u"CompleteName");
        std::ranges::replace(Name, '\n', ' ');
        Output.append(Name).append("\n");
    }
    return Output;
}
