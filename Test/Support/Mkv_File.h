#pragma once

#include "Dv_Frames.h"

#include <string>
#include <utility>
#include <vector>

// Matroska files made in the test.

/// An element: its ID as it stands in the file, its size in eight bytes, its data.
inline std::string Mkv_Element(uint32_t Id, const std::string& Data)
{
    std::string Bytes;
    for (int Shift = 24; Shift >= 0; Shift -= 8)
        if (Id >> Shift)
            Bytes += static_cast<char>(Id >> Shift);
    for (int Shift = 56; Shift >= 0; Shift -= 8)
        Bytes += static_cast<char>((Data.size() | uint64_t{1} << 56) >> Shift);
    return Bytes + Data;
}

inline std::string Mkv_Number(uint32_t Id, uint64_t Value)
{
    std::string Data;
    for (int Shift = 56; Shift >= 0; Shift -= 8)
        Data += static_cast<char>(Value >> Shift);
    return Mkv_Element(Id, Data);
}

inline std::string Mkv_File(const std::string& Segment)
{
    return Mkv_Element(0x1A45DFA3, Mkv_Element(0x4282, "matroska")) + Mkv_Element(0x18538067, Segment);
}

/// A block of track 1 without lacing, its time relative to its cluster's.
inline std::string Mkv_Block(uint16_t Time, const std::string& Frame)
{
    return Mkv_Element(0xA3, std::string("\x81", 1) + static_cast<char>(Time >> 8) + static_cast<char>(Time) +
                                 std::string("\x80", 1) + Frame);
}

/// A DV track, ten frames in a cluster. Each frame may have a group, where its duration stands before the block.
inline std::string Mkv_Dv_File(const std::vector<std::string>& Frames, bool Is_50 = true, bool Are_Grouped = false)
{
    using namespace std::string_literals;
    const auto Bitmap_Header = "\x28\0\0\0\xD0\2\0\0\x40\2\0\0\1\0\x18\0dvsd"s + std::string(20, '\0');
    auto Segment = Mkv_Element(0x1654AE6B,
        Mkv_Element(0xAE, Mkv_Number(0xD7, 1) + Mkv_Number(0x83, 1) + Mkv_Element(0x86, "V_MS/VFW/FOURCC") +
                              Mkv_Element(0x63A2, Bitmap_Header) + Mkv_Number(0x23E383, Is_50 ? 40000000 : 33366667)));
    const auto Time = [Is_50](size_t Frame) { return Is_50 ? Frame * 40 : (Frame * 1001 + 15) / 30; };
    std::string Cluster;
    for (size_t Frame = 0; Frame < Frames.size(); Frame++)
    {
        if (Cluster.empty())
            Cluster = Mkv_Number(0xE7, Time(Frame));
        auto Block = Mkv_Block(static_cast<uint16_t>(Time(Frame) - Time(Frame / 10 * 10)), Frames[Frame]);
        if (Are_Grouped)
            Block = Mkv_Element(0xA0, Mkv_Number(0x9B, 40) + Block.replace(0, 1, "\xA1"));
        Cluster += Block;
        if (Frame % 10 == 9 || Frame + 1 == Frames.size())
            Segment += Mkv_Element(0x1F43B675, std::exchange(Cluster, ""));
    }
    return Mkv_File(Segment);
}
