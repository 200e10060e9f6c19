#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

class File__Streams;

/// Whether all of a file was there to be read. Its parser says what the bytes tell; this decides:
///  - the file is cut off when something tells that it, or an element begun in it, ends behind its last byte;
///  - it is unfinished when its size was never written, and what its writer adds last is missing though it is due.
/// Anything else is whole: a stream has no sizes, and nothing that its writer could have gone back to.
class File_Completeness
{
public:
    // What is missing, for whoever shows the file.
    static constexpr std::u16string_view All = u"All";
    static constexpr std::u16string_view Parts = u"Parts";

    // ---- What the bytes tell

    /// An element begins; its size is Unknown when it was never written. The file is level 0, or the latest of its
    /// parts is. The elements as deep or deeper that came before are over.
    void Element_Begin(size_t Level, uint64_t Begin, uint64_t Size);
    void Reach_Tell(uint64_t End); ///< the file should reach there, as a list tells of its end
    void Last_Expect() { Last_Is_Due = true; }
    void Last_Meet() { Last_Is_Met = true; }
    void Rest_Ignore() { Last_Is_Met = true; } ///< the parser knows enough before it comes to the end
    void Part_Lose() { Part_Is_Lost = true; }  ///< something is missing or unreadable, whatever else the bytes tell
    /// What the parser of a track couldn't read is missing from the file.
    void Track_Join(const File_Completeness& Track) { Part_Is_Lost |= Track.Part_Is_Lost; }

    // ---- The verdict

    bool Is_Cut(uint64_t File_Size) const;
    void Tell(File__Streams& File, uint64_t File_Size) const;

private:
    bool Is_Unfinished() const;

    std::vector<uint64_t> Ends; ///< of the open elements, by level
    uint64_t Reach = 0;
    bool Last_Is_Due = false;
    bool Last_Is_Met = false;
    bool Part_Is_Lost = false;
};
