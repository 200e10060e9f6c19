/*
 * Reads numbers of up to 32 bits from a bound buffer, in either bit order. The first reader keeps
 * the last loaded byte and how many of its low bits are still unread, and loads more bytes only
 * when these don't suffice. The second one computes each value from a byte count and a bit
 * position. Neither copies the buffer, so it must outlive the reads.
 */
#include "TobalLib/BitStream.h"

#include <algorithm>

namespace
{
constexpr uint64_t Low_Bits(size_t Count)
{
    // Count must stay below 64; 32 is fine since the shift is done in 64 bits.
    return (uint64_t{1} << Count) - 1;
}
}

void BitStream::Buffer_Bind(const uint8_t* Data, size_t Size)
{
    if (Data == Cursor)
        return;
    Cursor = Data;
    Byte_Bits = 0;
    Bits_Unloaded = Bits_Total = Bits_Before_Last = Size * 8;
    // An empty buffer starts out in the error state, so the byte counts give 0.
    Error = Size == 0;
}

uint32_t BitStream::Bits_Read(size_t Count)
{
    if (Count == 0 || Count > 32)
        return 0;
    if (Count <= Byte_Bits)
    {
        Bits_Before_Last = Bits_Unloaded + Byte_Bits;
        Byte_Bits -= Count;
        return static_cast<uint32_t>(Byte_Current >> Byte_Bits & Low_Bits(Count));
    }

    const auto Missing = Count - Byte_Bits;
    if (Missing > Bits_Unloaded)
    {
        Error = true;
        Bits_Unloaded = Byte_Bits = 0;
        return 0;
    }
    // Taken before anything is loaded, for Bytes_Consumed_Before_Last.
    Bits_Before_Last = Bits_Unloaded + Byte_Bits;

    // With 3 bits left, a read of 12 misses 9: two bytes are loaded and 16 - 9 = 7 bits stay for
    // the next read.
    const auto Bytes = (Missing + 7) / 8;
    // Holds at most 40 bits: the old byte and four new ones. Bits of the old byte that were read
    // before are masked off at the end.
    uint64_t Value = Byte_Current;
    for (size_t Index = 0; Index < Bytes; ++Index)
        Value = Value << 8 | Cursor[Index];
    Cursor += Bytes;
    Bits_Unloaded -= Bytes * 8;
    Byte_Current = static_cast<uint8_t>(Value);
    Byte_Bits = Bytes * 8 - Missing;
    return static_cast<uint32_t>(Value >> Byte_Bits & Low_Bits(Count));
}

void BitStream::Bits_Discard(size_t Count)
{
    if (Count == 0)
        return;
    const auto Before = Bits_Unloaded + Byte_Bits;
    for (; Count > 32 && !Error; Count -= 32)
        BitStream::Bits_Read(32);
    // The calls name the class, so that an override of Bits_Read isn't used.
    BitStream::Bits_Read(Count);
    // The pieces each moved this mark; a discard counts as one read, whatever its length.
    Bits_Before_Last = Before;
}

uint32_t BitStream::Bits_Left() const
{
    return static_cast<uint32_t>(std::min<size_t>(Bits_Unloaded + Byte_Bits, UINT32_MAX));
}

void BitStream::Byte_Boundary_Align()
{
    Bits_Discard(Byte_Bits);
}

size_t BitStream::Bytes_Consumed() const
{
    return Error ? 0 : (Bits_Total - Bits_Unloaded) / 8;
}

size_t BitStream::Byte_Bits_Left() const
{
    return Error ? 0 : Byte_Bits;
}

size_t BitStream::Bytes_Consumed_Before_Last() const
{
    return Error ? 0 : (Bits_Total - Bits_Before_Last) / 8;
}

// The least-significant-first reader keeps its place elsewhere: there a look consumes the bits.
uint32_t BitStream::Bits_Look(size_t Count)
{
    // The error flag is saved too, so a look past the end gives 0 but leaves the reader usable.
    const auto Saved_Cursor = Cursor;
    const auto Saved_Unloaded = Bits_Unloaded;
    const auto Saved_Byte = Byte_Current;
    const auto Saved_Byte_Bits = Byte_Bits;
    const auto Saved_Error = Error;
    const auto Value = Bits_Read(Count);
    Cursor = Saved_Cursor;
    Bits_Unloaded = Saved_Unloaded;
    Byte_Current = Saved_Byte;
    Byte_Bits = Saved_Byte_Bits;
    Error = Saved_Error;
    return Value;
}

void BitStream_LE::Buffer_Bind(const uint8_t* Data, size_t Size)
{
    Start = Data;
    Size_Bytes = Size;
    Byte_Count = Byte_Count_Before_Last = Bit_Pos = 0;
}

uint32_t BitStream_LE::Bits_Read(size_t Count)
{
    Byte_Count_Before_Last = Byte_Count;
    if (Count == 0)
        return 0;

    const auto First_Byte = Byte_Count;
    const auto First_Bit = Bit_Pos;
    const auto End = Bit_Pos + Count;
    // The place moves before the bounds are checked, so reads past the end advance as well. From
    // bit 6, a read of 5 ends at 11: one byte on, at bit 3.
    Byte_Count += End / 8;
    Bit_Pos = End % 8;
    if (First_Byte >= Size_Bytes || End > (Size_Bytes - First_Byte) * 8)
        return UINT32_MAX;

    uint64_t Value = 0;
    // Five bytes suffice, as 7 bits of offset and 32 of value make 39. A larger Count moves the
    // whole way but gives only its first 32 bits.
    const auto Bytes = std::min<size_t>((End + 7) / 8, 5);
    for (size_t Index = 0; Index < Bytes; ++Index)
        Value |= uint64_t{Start[First_Byte + Index]} << Index * 8;
    return static_cast<uint32_t>(Value >> First_Bit & Low_Bits(std::min<size_t>(Count, 32)));
}

size_t BitStream_LE::Bytes_Consumed() const
{
    return Byte_Count;
}
