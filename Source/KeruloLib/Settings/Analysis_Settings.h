#pragma once

#include "TobalLib/Text_List.h"
#include "TobalLib/Thread.h"

#include <map>
#include <memory>
#include <set>

/// The host function that receives events: the record, its size in bytes, and the handler registered with it.
/// It runs on the thread that analyses the file and must not call the library.
using Event_Callback = void (*)(const void* Record, uint64_t Size, uint64_t User_Handler);

struct Event_Receiver
{
    Event_Callback Callback = nullptr;
    uint64_t User_Handler = 0;
};

/// The switches of one analysis.
struct Analysis_Options
{
    bool IsSeekable = true;
    bool IsSub = false;
    bool KeepInfo = false;
    bool StopAfterFilled = false;
    bool MpegTs_ForceMenu = false;
    bool Bdmv_ParseTargetedFile = true;
    bool DvDif_Analysis = false;
    // Only for an analysis within another one:
    bool Bdmv_VideoOnly = false; ///< a play list needs no more of its clips
    uint64_t Sync_Budget = 0;    ///< how far to look for the beginning of any format; 0: as far as its parser does

    bool operator==(const Analysis_Options&) const = default;
};

/// What a driver hands from an analysis to those within it.
struct Analysis_Context;

/// The settings of one analysis: its "file_" options, the host's callback, and the progress.
class Analysis_Settings
{
public:
    Analysis_Settings() = default;
    Analysis_Settings(const Analysis_Options& Switches, const Event_Receiver& Events,
        std::shared_ptr<Analysis_Context> Drivers_Context)
        : Context(std::move(Drivers_Context))
        , Options(Switches)
        , Receiver(Events)
    {}

    const std::shared_ptr<Analysis_Context> Context; ///< null when a parser works without a driver

    /// Keys are compared in lower case; an unknown one answers "Option not known".
    Text_String Setting_Apply(const Text_String& Key, const Text_String& Value);

    Analysis_Options Options_Read() const { return Value_Read(Options); }
    bool IsSeekable_Read() const { return Value_Read(Options.IsSeekable); }
    bool IsSub_Read() const { return Value_Read(Options.IsSub); }
    bool KeepInfo_Read() const { return Value_Read(Options.KeepInfo); }
    bool StopAfterFilled_Read() const { return Value_Read(Options.StopAfterFilled); }
    bool MpegTs_ForceMenu_Read() const { return Value_Read(Options.MpegTs_ForceMenu); }
    bool Bdmv_ParseTargetedFile_Read() const { return Value_Read(Options.Bdmv_ParseTargetedFile); }
    bool Bdmv_VideoOnly_Read() const { return Value_Read(Options.Bdmv_VideoOnly); }
    bool DvDif_Analysis_Read() const { return Value_Read(Options.DvDif_Analysis); }
    uint64_t Sync_Budget_Read() const { return Value_Read(Options.Sync_Budget); }
    Text_String ForceParser_Read() const { return Value_Read(ForceParser); }

    void Filter_Add(uint16_t Id);
    bool Filter_Accepts(uint16_t Id) const; ///< an empty filter accepts everything

    Text_String Duplicate_Set(const Text_String& Value);
    size_t Duplicate_Count() const; ///< of the values set
    Text_String Duplicate_Target(size_t Index) const;
    size_t Duplicate_Target_Index(const Text_String& Target) const;

    void Curl_Set(const Text_String& Value);
    Text_String Curl_Read(const Text_String& Name) const;

    Text_String Callback_Set(const Text_String& Value);
    bool Callback_Is_Set() const { return Value_Read(Receiver.Callback) != nullptr; }
    void Event_Send(const void* Record, size_t Size) const;
    /// With a callback the Event_Demux record goes there; else its payload is appended to a ".raw" file.
    void Demux_Event_Send(const void* Event, const Text_String& Source_Name) const;

    /// From 0.0 to 1.0. Only the driver, when it is done, writes 1.0; what a parser reports stays below it.
    float Progress_Read() const { return Value_Read(Progress); }
    void Progress_Set(float Value);
    /// What a parser calls: offset and size may be 0 or unknown.
    void Progress_Report(uint64_t Offset, uint64_t Size);

    /// Index of this analysis in the list it belongs to; 0 for an analysis of its own.
    uint32_t File_Index_Read() const { return Value_Read(File_Index); }
    void File_Index_Set(uint32_t Index);

private:
    template<class Type>
    Type Value_Read(const Type& Member) const
    {
        const Section_Lock_Scope Scope(Lock);
        return Member;
    }

    mutable Section_Lock Lock;
    Analysis_Options Options;
    Text_String ForceParser;
    std::set<uint16_t> Filter;
    Text_List Duplicate_Values;  ///< every "file_duplicate" value, whole and in the order given
    Text_List Duplicate_Targets; ///< one slot a target; a removed one leaves an empty slot
    std::map<Text_String, Text_String> Curl;
    Event_Receiver Receiver;
    float Progress = 0;
    uint32_t File_Index = 0;
};
