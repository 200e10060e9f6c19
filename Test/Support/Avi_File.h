/*
 * Builds an AVI in a string out of ready DV frames. The constructor cuts the frames into segments,
 * and each segment appends a RIFF form, the first one with the stream headers. Sizes and super
 * index slots are written as zeros and filled in place once their values are known, so bytes
 * already placed must not move. The entries gathered while a segment's chunks are added become its
 * indexes at the end.
 */
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Gives the low Count bytes of Value, lowest first, and drops the rest: 720 in 4 bytes is D0 02 00
// 00. Count may be at most 8.
inline std::string Number_LE(uint64_t Value, size_t Count)
{
    std::string Bytes;
    for (size_t Byte = 0; Byte < Count; Byte++)
        Bytes += static_cast<char>(Value >> Byte * 8);
    return Bytes;
}

// The size field leaves out the 8 bytes of header and the zero that pads an odd payload: 7 bytes
// take up 8 but are stored with size 7.
inline std::string Riff_Chunk(const std::string& Code, const std::string& Payload)
{
    return Code + Number_LE(Payload.size(), 4) + Payload + std::string(Payload.size() & 1, '\0');
}

inline std::string Riff_List(const std::string& Type, const std::string& Payload, const std::string& Code = "LIST")
{
    return Riff_Chunk(Code, Type + Payload);
}

/// An AVI of DV frames, as capture programs write it. A frame without data was dropped.
class Avi_File
{
public:
    struct Options
    {
        bool Type_1 = false;      ///< the audio is only in the DV data, else it also has a stream of its own
        size_t Segments = 1;      ///< more than one: OpenDML
        bool Interrupted = false; ///< nothing was written after the last frame: neither sizes nor indexes
        uint64_t Rate = 25;
        bool Repeated = false; ///< a dropped frame has no chunk: the index names the one before it again
    };

    Avi_File(const std::vector<std::string>& Frames, const Options& Chosen)
        : How(Chosen)
    {
        // Rounded up, so that no frame is left over: 10 frames in 3 segments are cut into 4, 4 and
        // 2.
        const size_t Frames_Per_Segment = (Frames.size() + How.Segments - 1) / How.Segments;
        for (size_t First = 0; First < Frames.size(); First += Frames_Per_Segment)
            Segment_Add(Frames, First, std::min(First + Frames_Per_Segment, Frames.size()));
    }

    std::string Bytes;
    std::vector<size_t> Frame_Offsets; ///< of the data

private:
    struct Entry
    {
        std::string Code;
        size_t Offset; ///< of the data
        size_t Size;
    };

    std::string Video_Code() const { return How.Type_1 ? "00__" : "00dc"; }

    std::string Stream_Header(const std::string& Type, uint64_t Scale, uint64_t Rate, size_t Length) const
    {
        return Riff_Chunk("strh", Type + "dvsd" + std::string(12, '\0') + Number_LE(Scale, 4) + Number_LE(Rate, 4) +
                                      std::string(4, '\0') + Number_LE(Length, 4) + std::string(20, '\0'));
    }

    /// Room for the offsets of the standard indexes, filled in as they are written.
    std::string Super_Index(const std::string& Code)
    {
        if (How.Segments == 1)
            return {};
        // The fixed part is 2 + 2 + 4 + 4 + 12 = 24 bytes, then come 16 for each segment.
        // Standard_Index_Add relies on both numbers and on free slots being zero.
        return Riff_Chunk("indx", Number_LE(4, 2) + Number_LE(0, 2) + Number_LE(How.Interrupted ? 0 : How.Segments, 4) +
                                      Code + std::string(12 + 16 * How.Segments, '\0'));
    }

    std::string Header(size_t Frames)
    {
        const size_t Length = How.Interrupted ? 0 : Frames;
        // The avih chunk counts only the frames of the first RIFF form, dmlh those of all.
        const size_t Length_First = (Length + How.Segments - 1) / How.Segments;
        const std::string Bitmap = Number_LE(40, 4) + Number_LE(720, 4) + Number_LE(576, 4) + Number_LE(1, 2) +
                                   Number_LE(24, 2) + "dvsd" + std::string(20, '\0');
        std::string Streams = Riff_List("strl", Stream_Header(How.Type_1 ? "iavs" : "vids", 1, How.Rate, Length) +
                                                    Riff_Chunk("strf", How.Type_1 ? std::string(32, '\0') : Bitmap) +
                                                    Super_Index("00dc"));
        if (!How.Type_1)
        {
            const std::string Wave = Number_LE(1, 2) + Number_LE(2, 2) + Number_LE(48000, 4) + Number_LE(192000, 4) +
                                     Number_LE(4, 2) + Number_LE(16, 2);
            // 1920 samples a frame are 48000 / 25, and at 4 bytes each they fill the 7680 bytes of
            // a 01wb chunk.
            Streams += Riff_List("strl",
                Stream_Header("auds", 1, 48000, Length * 1920) + Riff_Chunk("strf", Wave) + Super_Index("01wb"));
        }
        return Riff_List("hdrl", Riff_Chunk("avih", Number_LE(1000000 / How.Rate, 4) + std::string(12, '\0') +
                                                        Number_LE(Length_First, 4) + std::string(36, '\0')) +
                                     Streams + Riff_List("odml", Riff_Chunk("dmlh", Number_LE(Length, 4))));
    }

    void Segment_Add(const std::vector<std::string>& Frames, size_t First, size_t End)
    {
        const size_t Form = Bytes.size();
        Bytes +=
            First ? std::string("RIFF\0\0\0\0AVIX", 12) : std::string("RIFF\0\0\0\0AVI ", 12) + Header(Frames.size());
        const size_t List = Bytes.size();
        Bytes += std::string("LIST\0\0\0\0movi", 12);

        std::vector<Entry> Entries;
        const auto Chunk_Add = [&](const std::string& Code, const std::string& Payload) {
            Entries.push_back({Code, Bytes.size() + 8, Payload.size()});
            Bytes += Riff_Chunk(Code, Payload);
        };
        for (size_t Frame = First; Frame < End; Frame++)
        {
            if (!How.Type_1)
                Chunk_Add("01wb", std::string(7680, '\x55'));
            Frame_Offsets.push_back(Bytes.size() + 8);
            // The last video entry is one back, or two when this frame's sound has just been
            // entered. The segment must already hold a frame to repeat.
            if (How.Repeated && Frames[Frame].empty())
                Entries.push_back(Entries[Entries.size() - (How.Type_1 ? 1 : 2)]);
            else
                Chunk_Add(Video_Code(), Frames[Frame]);
        }
        // Only the last segment is cut short; those before it still get their sizes and indexes.
        if (How.Interrupted && End == Frames.size())
            return;

        if (How.Segments > 1)
        {
            Standard_Index_Add(Entries, Video_Code(), List);
            if (!How.Type_1)
                Standard_Index_Add(Entries, "01wb", List);
        }
        // The standard indexes are part of the movi list and idx1 is not, so the list's size is
        // set between them.
        Size_Write(List);
        if (!First)
        {
            // Offsets run from the word movi, at List + 8, to the chunk header: the first chunk,
            // with its data at List + 20, gets 4.
            std::string Index;
            for (const auto& [Code, Offset, Size] : Entries)
                Index += Code + Number_LE(16, 4) + Number_LE(Offset - 8 - (List + 8), 4) + Number_LE(Size, 4);
            Bytes += Riff_Chunk("idx1", Index);
        }
        Size_Write(Form);
    }

    void Standard_Index_Add(const std::vector<Entry>& Entries, const std::string& Code, size_t Base)
    {
        std::string Index;
        uint64_t Count = 0;
        for (const auto& Listed : Entries)
            if (Listed.Code == Code && ++Count)
                Index += Number_LE(Listed.Offset - Base, 4) + Number_LE(Listed.Size, 4);

        // The first free entry of the stream's super index.
        size_t Super = Bytes.find("indx");
        if (Code == "01wb")
            Super = Bytes.find("indx", Super + 4);
        // Skips the chunk header and the fixed part, then every slot of 16 bytes whose offset is
        // already set. In an interrupted file the offsets stay zero.
        for (Super += 8 + 24; Bytes.compare(Super, 8, std::string(8, '\0')) != 0; Super += 16)
            ;
        // Bytes ends where the index chunk is about to begin, so the offset must be taken before
        // that chunk is appended.
        if (!How.Interrupted)
            Bytes.replace(Super, 8, Number_LE(Bytes.size(), 8));
        Bytes += Riff_Chunk("ix" + Code.substr(0, 2), Number_LE(2, 2) + std::string("\0\1", 2) + Number_LE(Count, 4) +
                                                          Code + Number_LE(Base, 8) + std::string(4, '\0') + Index);
    }

    void Size_Write(size_t Begin) { Bytes.replace(Begin + 4, 4, Number_LE(Bytes.size() - Begin - 8, 4)); }

    Options How;
};
