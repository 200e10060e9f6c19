#pragma once

#include "KeruloLib/Settings/Analysis_Settings.h"
#include "KeruloLib/Settings/Library_Settings.h"
#include "KeruloLib/Settings/Stream_Field.h"

#include <array>
#include <memory>
#include <vector>

/// What an analysis has found: for each kind its streams, each with the values of its standard fields by row, and
/// with its extra fields, rows of a name, a value, an empty cell and the flags.
struct Stream_Tables
{
    std::array<std::vector<Text_List>, Stream_Kind_Count> Standard;
    std::array<std::vector<Text_Table>, Stream_Kind_Count> Extra;

    void Clear();
};

/// Columns of an extra field's row.
enum class Extra_Column : uint8_t
{
    Name = 0,
    Value = 1,
    Flags = 3,
};

/// The root of every parser: the streams it fills, and the questions that drivers and containers ask.
class File__Base
{
public:
    File__Base() = default;
    File__Base(const File__Base&) = delete;
    File__Base& operator=(const File__Base&) = delete;
    virtual ~File__Base() = default;

    /// Bytes written to a duplication target since the last call.
    virtual uint64_t Output_Take_At(size_t /*Index*/) { return 0; }
    virtual uint64_t Output_Take_For(const Text_String& /*Target*/) { return 0; }
    /// After a per-file option was set.
    virtual void Options_Changed() {}

    /// Gives the parser its settings and the tables it fills; without tables it makes its own. Only the first call
    /// counts.
    void Stream_Tables_Attach(Analysis_Settings* Parser_Settings, Stream_Tables* Shared = nullptr);
    void Stream_Tables_Clear();

    /// The number of streams of the kind, or with a position the number of fields of that stream.
    size_t Stream_Count_Query(Stream_Kind Kind, size_t Pos = Stream_None) const;
    /// Fields past the standard ones are the stream's extra fields.
    Text_String Stream_Field_Query(Stream_Kind Kind, size_t Pos, size_t Field, Field_Info Info) const;
    const Text_String& General_Field_By_Name(std::u16string_view Name) const;

    Text_String Input_Name;               ///< of the analysed file or source
    uint64_t Input_Size = Unknown;        ///< in bytes
    uint64_t Buffer_Origin = 0;           ///< offset in the input of the current buffer's first byte
    uint64_t Jump_Target = Unknown;       ///< where the parser asked parsing to go on
    uint64_t Sync_First_Offset = Unknown; ///< where synchronisation was first found

    static constexpr uint64_t Unknown = static_cast<uint64_t>(-1);

protected:
    Stream_Tables* Tables = nullptr;
    Analysis_Settings* Settings = nullptr;

private:
    std::unique_ptr<Stream_Tables> Tables_Owned;
};
