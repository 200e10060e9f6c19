#pragma once

#include "KeruloLib/Dv/DvDif_System.h"
#include "KeruloLib/Framework/Byte_Numbers.h"

#include <array>
#include <span>

// How the blocks of DV lie. Each begins with its ID: a byte with the section, one with the DIF sequence and the DIF
// channel, and the number of the block within the section.

enum DvDif_Section : uint8_t
{
    Section_Header,
    Section_Subcode,
    Section_Vaux,
    Section_Audio,
    Section_Video,
};

inline constexpr uint32_t DvDif_Id_Bits = 0xFFFFFF;
inline constexpr uint32_t DvDif_Id_Place_Bits = 0xFF00E0; ///< the section and the block's number within it

/// By the place in a DIF sequence: the header, two subcode and three VAUX blocks, then nine times an audio block and 15
/// video blocks.
inline constexpr std::array<uint32_t, DvDif_System::Sequence_Blocks> DvDif_Ids = [] {
    std::array<uint32_t, DvDif_System::Sequence_Blocks> Result = {};
    const auto Id = [](uint32_t Section, size_t Number) { return Section << 5 | static_cast<uint32_t>(Number) << 16; };
    for (size_t Place = 1; Place < 6; Place++)
        Result[Place] = Place < 3 ? Id(Section_Subcode, Place - 1) : Id(Section_Vaux, Place - 3);
    for (size_t Place = 6; Place < Result.size(); Place++)
    {
        const size_t Group = (Place - 6) / 16;
        const size_t Within = (Place - 6) % 16;
        Result[Place] = Within ? Id(Section_Video, 15 * Group + Within - 1) : Id(Section_Audio, Group);
    }
    return Result;
}();

inline constexpr size_t DvDif_Id_Read_Size = 4;

/// The three bytes of a block's ID, and above them the one behind it, which has the STA of a video block.
inline uint32_t DvDif_Id_Read(const uint8_t* Block)
{
    return static_cast<uint32_t>(Integer_LE<DvDif_Id_Read_Size>(Block));
}

/// Whether the block with this ID stands at that place of a DIF sequence.
inline bool DvDif_Id_Fits(uint32_t Id, size_t Place)
{
    return !((Id ^ DvDif_Ids[Place]) & DvDif_Id_Place_Bits) && (Id & DvDif_Id_Bits);
}

inline size_t DvDif_Place_After(size_t Place)
{
    return Place + 1 < DvDif_System::Sequence_Blocks ? Place + 1 : 0;
}

/// Where a block with this ID stands; Sequence_Blocks when there is no such block.
size_t DvDif_Place_Of(uint32_t Id);

/// Whether the next block follows the one that stands at this place.
bool DvDif_Next_Follows(const uint8_t* Block, size_t Place);

/// Whether three blocks follow one another here, which chance doesn't make.
bool DvDif_Blocks_Follow(const uint8_t* Block);
inline constexpr size_t DvDif_Blocks_Follow_Size = 2 * DvDif_System::Block_Size + DvDif_Id_Read_Size; ///< what it reads

/// The same at the beginning of a DIF sequence.
inline bool DvDif_Sequence_Begins(const uint8_t* Block)
{
    return DvDif_Id_Fits(DvDif_Id_Read(Block), 0) && DvDif_Blocks_Follow(Block);
}

/// How many blocks of its DIF channel stand before this one in a frame.
size_t DvDif_Position(const uint8_t* Block);

/// How far it is to the next place where anything may begin, a block or what a container has between them. Three zeros
/// begin nothing, and an interrupted copy leaves gigabytes of them. Reads eight bytes.
inline size_t DvDif_Step(const uint8_t* Bytes)
{
    return Integer_LE<8>(Bytes) ? 1 : 6;
}

/// Where DV begins in foreign bytes: some blocks that follow one another. The number of bytes when it doesn't.
size_t DvDif_Blocks_Find(std::span<const uint8_t> Bytes);

/// Whether the block may be the one of that number in a frame, of whatever system.
bool DvDif_Block_Fits(const uint8_t* Block, uint64_t Number);

/// Whether frames stand one behind the other here. A container of DV has something between them.
bool DvDif_Frames_Follow(std::span<const uint8_t> Bytes);

// ---- The sizes of frames

inline constexpr size_t DvDif_Frame_Smallest =
    std::ranges::min(DvDif_Systems, {}, &DvDif_System::Frame_Size).Frame_Size();
inline constexpr size_t DvDif_Frame_Largest =
    std::ranges::max(DvDif_Systems, {}, &DvDif_System::Frame_Size).Frame_Size();

bool Is_Dv_Frame_Size(uint64_t Size);

/// Whether a sample, which begins with these bytes and is that large, is a frame of DV. Asked for the first one with
/// data of a video whose codec has no parser: programs that rewrap DV give it names of their own.
bool Is_Dv_Frame(std::span<const uint8_t> Begin, uint64_t Size);
