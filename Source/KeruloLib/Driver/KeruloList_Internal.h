#pragma once

#include "KeruloLib/Driver/Kerulo_Handle.h"
#include "TobalLib/Text_List.h"
#include "TobalLib/Thread.h"

#include <atomic>
#include <deque>
#include <map>
#include <vector>

/// Analyses queued names one after another, on a thread of its own when the host wants that, and keeps the results.
class KeruloList_Internal : public Thread
{
public:
    explicit KeruloList_Internal(size_t Reserve);
    ~KeruloList_Internal() override;

    size_t Names_Add(const Text_String& Name);
    void Files_Release();
    void Body() override;

    size_t Files_Count() const;
    size_t Names_Count() const;
    Text_List Names_Unopened() const;
    size_t Audio_Count(size_t File) const;
    uint64_t Progress_Read() const;

    Text_String Setting_Apply(const Text_String& Key, const Text_String& Value);
    Text_String Field_By_Name(size_t File, Stream_Kind Kind, size_t Pos, const Text_String& Name) const;
    Text_String Report_Build() const;
    Text_String Report_Build(size_t File) const;

private:
    bool Name_Queue(const Text_String& Name);
    bool Work_Is_Left();
    bool Name_Expand();
    Text_String Current_Make();
    void Current_Keep();
    Kerulo_Handle* Described_File(size_t File) const;

    std::atomic<bool> Threaded = false;
    Section_Lock Opening_Lock; ///< one call at a time queues or releases; taken before the lock below

    mutable Section_Lock List_Lock; ///< guards the members below
    std::vector<std::unique_ptr<Kerulo_Handle>> Files;
    std::deque<Text_String> Names; ///< as they were added; the body finds the sources that they stand for
    std::deque<Text_String> Queue; ///< sources
    Text_List Unopened;
    std::map<Text_String, Text_String> File_Options; ///< for every analysis that starts later
    std::unique_ptr<Kerulo_Handle> Current;          ///< the analysis at work
    size_t Current_Index = 0;                        ///< its place among the files
    uint64_t Done = 0;
    uint64_t Total = 0;
    bool Worker_Active = false; ///< the body will look at the queue once more
};
