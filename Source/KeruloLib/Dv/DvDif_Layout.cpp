/*
 * Tells from block IDs where DV blocks stand and whether bytes are DV. An ID gives a place in the
 * DIF sequence, and blocks are believed when their places follow one another. The search through
 * foreign bytes and the check of a run of frames build on that, while a single sample is judged by
 * its size and its sequence headers.
 */
#include "KeruloLib/Dv/DvDif_Layout.h"

namespace
{
constexpr size_t Block_Size = DvDif_System::Block_Size;
constexpr size_t Sequence_Blocks = DvDif_System::Sequence_Blocks;
constexpr size_t Sequence_Size = DvDif_System::Sequence_Size;
}

// Audio and video blocks alternate, so a number moves on by the blocks of the other kind before
// it: video block 15 stands at 7 + 15 + 1 = 23.
size_t DvDif_Place_Of(uint32_t Id)
{
    constexpr std::array<size_t, 8> Firsts = {0, 1, 3, 6, 7};
    const size_t Number = Id >> 16 & 0xFF;
    const size_t Section = Id >> 5 & 7;
    const size_t Between = Section == Section_Audio ? 15 * Number : Section == Section_Video ? Number / 15 : 0;
    const size_t Place = Firsts[Section] + Number + Between;
    // The bound comes first because DvDif_Id_Fits indexes its table with the place. Comparing the
    // ID with that entry turns away unknown sections and numbers too large for theirs: subcode
    // block 2 would land on place 3, a VAUX block.
    return Place < Sequence_Blocks && DvDif_Id_Fits(Id, Place) ? Place : Sequence_Blocks;
}

bool DvDif_Next_Follows(const uint8_t* Block, size_t Place)
{
    const uint8_t* const Next = Block + Block_Size;
    const size_t Place_Next = DvDif_Place_After(Place);
    // The byte with sequence and channel may change only where a sequence begins.
    return DvDif_Id_Fits(DvDif_Id_Read(Next), Place_Next) && (Next[1] == Block[1] || !Place_Next);
}

bool DvDif_Blocks_Follow(const uint8_t* Block)
{
    const size_t Place = DvDif_Place_Of(DvDif_Id_Read(Block));
    return Place < Sequence_Blocks && DvDif_Next_Follows(Block, Place) &&
           DvDif_Next_Follows(Block + Block_Size, DvDif_Place_After(Place));
}

size_t DvDif_Position(const uint8_t* Block)
{
    // Place 5 of sequence 2 gives 2 * 150 + 5 = 305. The block must have a valid ID, since any
    // other adds 150.
    return (Block[1] >> 4) * Sequence_Blocks + DvDif_Place_Of(DvDif_Id_Read(Block));
}

size_t DvDif_Blocks_Find(std::span<const uint8_t> Bytes)
{
    // Before a sequence, which has a number of its own, chance makes what looks like the last block of another one.
    for (size_t Begin = 0; Begin + DvDif_Blocks_Follow_Size <= Bytes.size(); Begin += DvDif_Step(&Bytes[Begin]))
        if (DvDif_Blocks_Follow(&Bytes[Begin]) && DvDif_Place_After(DvDif_Place_Of(DvDif_Id_Read(&Bytes[Begin]))))
            return Begin;
    return Bytes.size();
}

bool DvDif_Block_Fits(const uint8_t* Block, uint64_t Number)
{
    const uint64_t Sequence = Number / Sequence_Blocks;
    const uint64_t Told = Block[1] >> 4;
    // Number runs through all DIF channels, but the told sequence starts again in each, after 10
    // or 12: sequence 11 is told as 1 or 11.
    return DvDif_Id_Fits(DvDif_Id_Read(Block), Number % Sequence_Blocks) &&
           (Told == Sequence % 10 || Told == Sequence % 12);
}

bool DvDif_Frames_Follow(std::span<const uint8_t> Bytes)
{
    const uint8_t* Block = Bytes.data();
    const uint8_t* const End = Block + Bytes.size();
    size_t Foreign_Size = 0;
    size_t Frames_Ended = 0;
    size_t Place = DvDif_Place_Of(DvDif_Id_Read(Block));
    while (static_cast<size_t>(End - Block) >= Block_Size + DvDif_Id_Read_Size)
    {
        const uint8_t* const Next = Block + Block_Size;
        const uint32_t Id = DvDif_Id_Read(Next);
        Place = DvDif_Place_After(Place);
        // A NULL block fits any place, so the place is counted on, not read.
        if (!(Id & DvDif_Id_Bits) || DvDif_Id_Fits(Id, Place))
        {
            Frames_Ended += !Place && (Next[1] & 0xFC) == 0x04; // sequence 0 of the first DIF channel
            Block = Next;
            continue;
        }
        Block = Next + DvDif_Blocks_Find({Next, End});
        Foreign_Size += static_cast<size_t>(Block - Next);
        if (Block == End)
            break;
        Place = DvDif_Place_Of(DvDif_Id_Read(Block));
        // Without foreign bytes some blocks were merely lost. Foreign bytes right before position
        // 0 are what a container puts there.
        if (Block != Next && !DvDif_Position(Block))
            return false;
    }
    // The last block has no successor that could show a frame's end.
    const bool Is_Ended = static_cast<size_t>(End - Block) == Block_Size && Place + 1 == Sequence_Blocks;
    return (Frames_Ended || Is_Ended) && Foreign_Size <= Bytes.size() / 8;
}

bool Is_Dv_Frame_Size(uint64_t Size)
{
    return std::ranges::find(DvDif_Systems, Size, &DvDif_System::Frame_Size) != std::end(DvDif_Systems);
}

bool Is_Dv_Frame(std::span<const uint8_t> Begin, uint64_t Size)
{
    if (!Is_Dv_Frame_Size(Size))
        return false;
    // A damaged frame lacks some of the headers that its sequences begin with.
    size_t Sequence = 0;
    size_t Fitting = 0;
    for (; Begin.size() >= Sequence * Sequence_Size + Block_Size; Sequence++)
        Fitting += DvDif_Block_Fits(&Begin[Sequence * Sequence_Size], Sequence * Sequence_Blocks);
    // Of ten headers six must fit. When Begin holds no whole block, 0 > 0 is false.
    return Fitting * 2 > Sequence;
}
