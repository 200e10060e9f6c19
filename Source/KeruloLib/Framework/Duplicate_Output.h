#pragma once

#include "KeruloLib/Settings/Analysis_Settings.h"
#include "TobalLib/Disk_File.h"

#include <memory>
#include <optional>
#include <span>
#include <utility>

/// Where a parser copies what it reads: a block of the host's memory ("memory://" address ":" size) or the end of a
/// file ("file://" path).
class Duplicate_Output
{
public:
    /// Takes another target; a text that is none changes nothing.
    void Target_Parse(const Text_String& Target);
    bool Has_Target() const { return Block || !File_Name.empty(); }
    /// What doesn't fit into the rest of the block goes to its beginning. Bytes that can't be written are lost.
    void Write(std::span<const uint8_t> Bytes);
    /// The bytes in the host's block. The next write begins there again.
    uint64_t Take() { return std::exchange(Block_Position, 0); }

private:
    uint8_t* Block = nullptr;
    uint64_t Block_Size = 0;
    uint64_t Block_Position = 0;
    Text_String File_Name;
    std::unique_ptr<Disk_File> File; ///< from the first write on
};

/// The values of "file_duplicate" that a parser wasn't told of yet. The host may set more at any time.
class Duplicate_Requests
{
public:
    std::optional<Text_String> Next(const Analysis_Settings& Settings);

private:
    size_t Count_Seen = 0;
};
