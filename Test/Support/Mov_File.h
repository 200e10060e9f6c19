/*
 * Builds QuickTime files in memory as nested strings, so that the size of an atom follows from the
 * content put into it. A test sets the public members of Mov_File and calls Bytes, which joins
 * file type, movie header and media data in the order asked for. Header and fragments are both
 * written from Frames and Durations, so these two must agree in number. Chunk offsets count from
 * the beginning of the file, which is why they differ between the layouts.
 */
#pragma once

#include "KeruloLib/Framework/Feed_Help.h"

#include <utility>
#include <vector>

inline std::string Mov_Atom(const std::string& Code, const std::string& Content)
{
    // The size counts its own four bytes and the four of Code: an empty atom says 8.
    return Bytes_BE(Content.size() + 8, 4) + Code + Content;
}

/// An atom that begins with a version and flags.
inline std::string Mov_Full_Atom(const std::string& Code, const std::string& Content, uint32_t Flags = 0)
{
    // The first of the four bytes is the version, which stays 0 for Flags below 0x1000000.
    return Mov_Atom(Code, Bytes_BE(Flags, 4) + Content);
}

/// The reference of a track whose media is in another file.
inline std::string Mov_Alias(const std::string& Folder, const std::string& Name, const std::u16string& Full_Name = {})
{
    // The two zero bytes at offset 4 hold the place of the record's size, known only at the end.
    // The length of Name stands at offset 50.
    std::string Record =
        Bytes_BE(0, 4) + Bytes_BE(0, 2) + Bytes_BE(2, 2) + std::string(42, '\0') + Bytes_BE(Name.size(), 1) + Name;
    // The tagged entries must begin at 150. Name begins at 51, so 99 bytes of it fit before the
    // cut.
    Record.resize(150, '\0');
    // An entry is a tag, a length and data. The length leaves out the zero that pads an odd
    // Folder: "abc" says 3 and takes 4 bytes.
    if (!Folder.empty())
        Record += Bytes_BE(0, 2) + Bytes_BE(Folder.size(), 2) + Folder + std::string(Folder.size() % 2, '\0');
    if (!Full_Name.empty())
        Record += Bytes_BE(14, 2) + Bytes_BE(Full_Name.size() * 2 + 2, 2) + Bytes_BE(Full_Name.size(), 2);
    for (const auto Unit : Full_Name)
        Record += Bytes_BE(Unit, 2);
    Record += Bytes_BE(0xFFFF, 2) + Bytes_BE(0, 2);
    // Without Folder and Full_Name this is 154: the fixed part and the four bytes of the closing
    // entry.
    Record.replace(4, 2, Bytes_BE(Record.size(), 2));
    return Mov_Atom("dinf", Mov_Full_Atom("dref", Bytes_BE(1, 4) + Mov_Full_Atom("alis", Record)));
}

/// A QuickTime movie of one DV track, 25 frames a second, with other data between its chunks.
class Mov_File
{
public:
    enum class Layout
    {
        Header_Last, ///< as cameras and capture programs write it
        Header_First,
        Fragments,
    };
    using Runs = std::vector<std::pair<uint32_t, uint32_t>>; ///< numbers of samples, and a value for each

    static constexpr size_t Frames_Per_Chunk = 3;

    explicit Mov_File(std::vector<std::string> Track_Frames)
        : Frames(std::move(Track_Frames))
    {
        // Track_Frames has been moved from by now, so the member is asked. 1000 ticks at 25000 a
        // second last one frame.
        Durations = {{static_cast<uint32_t>(Frames.size()), 1000}};
    }

    std::string Bytes(Layout Order) const
    {
        const std::string Type = Mov_Atom("ftyp", "qt  " + Bytes_BE(0, 4) + "qt  ");
        if (Order == Layout::Fragments)
            return Type + Movie({}) + Fragments();
        // The file type takes 20 bytes and the head of "mdat" 8, so the first chunk begins at 28.
        if (Order == Layout::Header_Last)
            return Type + Media_Data() + Movie(Chunk_Offsets(Type.size() + 8));
        // An offset takes four bytes whatever its value, so a header with provisional ones already
        // has the final size.
        const auto Header_Size = Movie(Chunk_Offsets(0)).size();
        return Type + Movie(Chunk_Offsets(Type.size() + Header_Size + 8)) + Media_Data();
    }

    /// The movie header, with what describes the track replaced or added by the members below.
    std::string Movie(const std::vector<uint64_t>& Offsets) const
    {
        // Without offsets the tables stay but are empty, and "mvex" announces fragments. A movie
        // without frames has no offsets either.
        const bool Is_Whole = !Offsets.empty();
        std::string Time_Table;
        uint64_t Length = 0;
        for (const auto& [Count, Duration] : Durations)
        {
            Time_Table += Bytes_BE(Count, 4) + Bytes_BE(Duration, 4);
            Length += uint64_t{Count} * Duration;
        }
        std::string Sizes;
        for (const auto& Frame : Frames)
            Sizes += Bytes_BE(Frame.size(), 4);
        std::string Chunks;
        for (const auto Offset : Offsets)
            Chunks += Bytes_BE(Offset, 4);
        const auto Table = [Is_Whole](const std::string& Code, const std::string& Before, size_t Count,
                               const std::string& Entries) {
            return Mov_Full_Atom(Code, Before + Bytes_BE(Is_Whole ? Count : 0, 4) + (Is_Whole ? Entries : ""));
        };
        // The zero before the count in "stsz" says that the samples have sizes of their own. The
        // one "stsc" entry holds from chunk 1 on; with 10 frames the fourth chunk has a single
        // sample.
        const std::string Sample_Table =
            Mov_Full_Atom("stsd", Bytes_BE(1, 4) + Mov_Atom(Codec, Entry_Fields(720, 576) + Entry_Atoms)) +
            Table("stts", "", Durations.size(), Time_Table) +
            Table("stsc", "", 1, Bytes_BE(1, 4) + Bytes_BE(Frames_Per_Chunk, 4) + Bytes_BE(1, 4)) +
            Table("stsz", Bytes_BE(0, 4), Frames.size(), Sizes) + Table("stco", "", Offsets.size(), Chunks);

        // The identity matrix: 1.0 is 0x10000 in the first two columns, 0x40000000 in the third.
        const std::string Matrix = Bytes_BE(0x10000, 4) + std::string(12, '\0') + Bytes_BE(0x10000, 4) +
                                   std::string(12, '\0') + Bytes_BE(0x40000000, 4);
        const std::string Track = Mov_Full_Atom("tkhd", std::string(8, '\0') + Bytes_BE(1, 4) + std::string(24, '\0') +
                                                            Matrix + Bytes_BE(720 << 16, 4) + Bytes_BE(576 << 16, 4));
        const std::string Media =
            Mov_Full_Atom("mdhd",
                std::string(8, '\0') + Bytes_BE(TimeScale, 4) + Bytes_BE(Is_Whole ? Length : 0, 4) + Bytes_BE(0, 4)) +
            Mov_Full_Atom("hdlr", "mhlrvide" + Vendor + std::string(8, '\0')) +
            Mov_Atom("minf", Mov_Full_Atom("vmhd", std::string(8, '\0')) + Media_Info + Mov_Atom("stbl", Sample_Table));
        return Mov_Atom("moov",
            Mov_Full_Atom("mvhd", std::string(8, '\0') + Bytes_BE(1000, 4)) +
                Mov_Atom("trak", Track + Track_Atoms + Mov_Atom("mdia", Media)) +
                (Is_Whole ? "" : Mov_Atom("mvex", Mov_Full_Atom("trex", Bytes_BE(1, 4) + std::string(16, '\0')))) +
                Movie_Atoms);
    }

    /// The fixed fields of a video sample description.
    static std::string Entry_Fields(uint16_t Width, uint16_t Height)
    {
        return std::string(6, '\0') + Bytes_BE(1, 2) + std::string(16, '\0') + Bytes_BE(Width, 2) +
               Bytes_BE(Height, 2) + std::string(14, '\0') + std::string(32, '\0') + Bytes_BE(24, 2) +
               Bytes_BE(0xFFFF, 2);
    }

    std::string Media_Data() const
    {
        std::string Data;
        for (size_t Frame = 0; Frame < Frames.size(); Frame++)
            Data += Frames[Frame] + (Is_Last_Of_Chunk(Frame) ? Between : "");
        return Mov_Atom("mdat", Data);
    }

    // Must advance just as Media_Data writes: seven frames of 100 bytes, with 1000 between chunks
    // and Data_Begin 28, give 28, 1328 and 2628.
    std::vector<uint64_t> Chunk_Offsets(uint64_t Data_Begin) const
    {
        std::vector<uint64_t> Offsets;
        for (size_t Frame = 0; Frame < Frames.size(); Frame++)
        {
            if (Frame % Frames_Per_Chunk == 0)
                Offsets.push_back(Data_Begin);
            Data_Begin += Frames[Frame].size() + (Is_Last_Of_Chunk(Frame) ? Between.size() : 0);
        }
        return Offsets;
    }

    std::vector<std::string> Frames;
    uint32_t TimeScale = 25000;
    Runs Durations;
    // When it isn't empty, it needs a time for each fragment: at() throws if there are too few.
    std::vector<uint32_t> Fragment_Times; ///< of each fragment's first sample
    std::string Codec = "dvcp";
    std::string Vendor = "adsp";
    std::string Entry_Atoms;
    std::string Media_Info;
    std::string Track_Atoms;
    std::string Movie_Atoms;
    std::string Between = std::string(1000, '\x1F');

private:
    static bool Is_Last_Of_Chunk(size_t Frame) { return Frame % Frames_Per_Chunk == Frames_Per_Chunk - 1; }

    std::string Fragments() const
    {
        // One duration for each frame, to be found by index; the counts in Durations must cover
        // all Frames.
        std::vector<uint32_t> Frame_Durations;
        for (const auto& [Count, Duration] : Durations)
            Frame_Durations.insert(Frame_Durations.end(), Count, Duration);

        std::string Result;
        for (size_t First = 0; First < Frames.size(); First += Frames_Per_Chunk)
        {
            std::string Entries;
            std::string Data;
            uint32_t Count = 0;
            for (size_t Frame = First; Frame < Frames.size() && Count < Frames_Per_Chunk; Frame++, Count++)
            {
                Entries += Bytes_BE(Frame_Durations[Frame], 4) + Bytes_BE(Frames[Frame].size(), 4);
                Data += Frames[Frame];
            }
            const std::string Time =
                Fragment_Times.empty()
                    ? ""
                    : Mov_Full_Atom("tfdt", Bytes_BE(Fragment_Times.at(First / Frames_Per_Chunk), 4));
            // Flag 0x020000 makes Offset count from the beginning of "moof". The size doesn't
            // depend on its value, so a first call measures and a second writes: three frames
            // without "tfdt" make 76 bytes, and their data begins at 84.
            const auto Fragment = [&](size_t Offset) {
                return Mov_Atom(
                    "moof", Mov_Atom("traf",
                                Mov_Full_Atom("tfhd", Bytes_BE(1, 4), 0x020000) + Time +
                                    Mov_Full_Atom("trun", Bytes_BE(Count, 4) + Bytes_BE(Offset, 4) + Entries, 0x301)));
            };
            Result += Fragment(Fragment(0).size() + 8) + Mov_Atom("mdat", Data);
        }
        return Result;
    }
};
