#pragma once

#include "KeruloLib/Settings/Stream_Field.h"

#include <memory>
#include <vector>

class KeruloList_Internal;

/// A list of sources analysed one after another: what a host holds of the library, and all it needs of it.
class KeruloList_Handle
{
public:
    static constexpr uint64_t Progress_Done = 10000;

    explicit KeruloList_Handle(size_t Reserve = 64);
    ~KeruloList_Handle(); ///< stops and releases every analysis

    /// Queues a file, the files of a folder or of a wildcard pattern, or a network address. With the option "Thread"
    /// the analysis runs in the background and the answer is 0, else it is the number of files analysed so far.
    size_t Names_Add(const Text_String& Name);
    void Files_Release();
    size_t Files_Count() const; ///< files whose analysis has ended
    size_t Names_Count() const; ///< files found so far, analysed or not, and names not looked up yet
    /// What was queued and led to no file: missing names, empty folders, and folders that could not be read.
    std::vector<Text_String> Names_Unopened() const;
    size_t Audio_Count(size_t File) const;
    uint64_t Progress_Read() const; ///< of the whole queue, up to Progress_Done

    Text_String Setting_Apply(const Text_String& Key, const Text_String& Value);
    Text_String Field_By_Name(size_t File, Stream_Kind Kind, size_t Pos, const Text_String& Name) const;
    Text_String Report_Build() const; ///< of every file
    Text_String Report_Build(size_t File) const;

private:
    std::unique_ptr<KeruloList_Internal> Driver;
};
