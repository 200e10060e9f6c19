/*
 * Reads bit fields and variable-length codes from the current element. Attaching binds a bit
 * reader to the element's unread bytes, and Span_Offset moves past what was used when it is
 * detached. Bits_Need guards the plain reads: when too few bits are left it calls Span_Data_Short
 * and the read gives 0, so a handler can check the element's health once at its end. The
 * fixed-point and 7-bit group readers go through the byte readers instead.
 */
#include "KeruloLib/Framework/File__Analyze.h"

#include <algorithm>
#include <utility>

void File__Analyze::Bits_Attach()
{
    Bits_Unbind();
    const size_t Left = Span_Left();
    // Stays unbound on an empty element, so a later Bits_Detach does nothing.
    if (!Left)
        return;
    Bits->Buffer_Bind(Buffer_Data + Buffer_Cursor + Span_Offset, Left);
    Bits_Bound = true;
}

void File__Analyze::Bits_Unbind()
{
    if (std::exchange(Bits_Bound, false))
        Bits->Buffer_Bind(nullptr, 0);
}

void File__Analyze::Bits_Consume()
{
    // A byte read in part counts as used: after 11 bits the position moves on by 2 bytes.
    Bits->Byte_Boundary_Align();
    Span_Offset += std::min(Bits->Bytes_Consumed(), Span_Left());
    Bits_Unbind();
}

void File__Analyze::Bits_Attach_LE()
{
    Bits = std::make_unique<BitStream_LE>();
    Bits_Little_Endian = true;
    Bits_Attach();
}

void File__Analyze::Bits_Detach_LE()
{
    // Detach first: the count of bytes used is lost with the reader that is replaced next.
    Bits_Detach();
    Bits = std::make_unique<BitStream>();
    Bits_Little_Endian = false;
}

size_t File__Analyze::Bits_Left() const
{
    if (!Bits_Little_Endian)
        return Bits->Bits_Left();
    // That reader doesn't know where it ends.
    const size_t Consumed = Bits->Bytes_Consumed() * 8 + Bits->Byte_Bits_Left();
    // Span_Offset still stands where the bits were attached, so this is the size of the whole
    // block.
    const size_t Total = Span_Left() * 8;
    return Consumed < Total ? Total - Consumed : 0;
}

bool File__Analyze::Bits_Need(size_t Count)
{
    if (Count <= Bits_Left())
        return true;
    Span_Data_Short();
    return false;
}

bool File__Analyze::Bits_Read_Flag()
{
    return Bits_Read_U32(1) != 0;
}

bool File__Analyze::Bits_Peek_Flag()
{
    return Bits_Need(1) && Bits->Bit_Look();
}

void File__Analyze::Bits_Skip_Flag()
{
    Bits_Skip(1);
}

void File__Analyze::Bits_Skip(size_t Count)
{
    if (Bits_Need(Count))
        Bits->Bits_Discard(Count);
}

uint8_t File__Analyze::Bits_Read_U8(size_t Count)
{
    return static_cast<uint8_t>(Bits_Read_U32(Count));
}

uint16_t File__Analyze::Bits_Read_U16(size_t Count)
{
    return static_cast<uint16_t>(Bits_Read_U32(Count));
}

uint32_t File__Analyze::Bits_Read_U32(size_t Count)
{
    return Bits_Need(Count) ? Bits->Bits_Read(Count) : 0;
}

void File__Analyze::Bits_Expect_Zero()
{
    if (Bits_Need(1) && Bits->Bits_Read(1))
        Span_Mark_Broken();
}

void File__Analyze::Bits_Expect_One()
{
    if (Bits_Need(1) && !Bits->Bits_Read(1))
        Span_Mark_Broken();
}

/// The zeros before the next 1, which is consumed too.
size_t File__Analyze::Golomb_Zeros_Count()
{
    if (!Bits_Need(1))
        return 0;
    size_t Zeros = 0;
    while (Bits_Left() && !Bits->Bits_Read(1))
        Zeros++;
    // More zeros would give a code beyond what the 32-bit callers can hold.
    if (Zeros <= 32)
        return Zeros;
    Span_Mark_Broken();
    return 0;
}

/// An Exp-Golomb code (ITU-T H.264, 9.1). A code cut by the end counts with zeros for what is missing.
uint64_t File__Analyze::Golomb_Code_Read()
{
    const size_t Zeros = Golomb_Zeros_Count();
    if (!Zeros)
        return 0;
    uint64_t Value = 0;
    if (Zeros <= Bits_Left())
        Value = Bits->Bits_Read(Zeros);
    else
        Bits->Bits_Discard(Bits_Left());
    // For the bits 00101, two zeros and then the value 1 give 1 + 4 - 1 = 4. With 32 zeros the sum
    // can pass 32 bits, hence the 64-bit type.
    return Value + (uint64_t{1} << Zeros) - 1;
}

uint32_t File__Analyze::Bits_Read_Golomb()
{
    return static_cast<uint32_t>(Golomb_Code_Read());
}

int32_t File__Analyze::Bits_Read_Golomb_Signed()
{
    const uint64_t Code = Golomb_Code_Read();
    // The largest code let through, 2^32 - 2, gives the magnitude 2^31 - 1, which just fits.
    if (Code >= UINT32_MAX)
    {
        Span_Mark_Broken();
        return 0;
    }
    const auto Magnitude = static_cast<int32_t>((Code + 1) / 2);
    // Codes 1, 2, 3, 4 become 1, -1, 2, -2.
    return Code % 2 ? Magnitude : -Magnitude;
}

void File__Analyze::Bits_Skip_Golomb()
{
    Golomb_Code_Read();
}

/// The interleaved code of Dirac: a bit that says whether the number goes on before each bit of it.
uint32_t File__Analyze::Bits_Read_Golomb_Interleaved()
{
    // Starts with the leading 1 that isn't stored: 0 1 0 0 1 makes it 3, then 6, and the result is
    // 5.
    uint32_t Value = 1;
    while (Bits_Left() && !Bits->Bits_Read(1))
    {
        if (!Bits_Need(1))
            return 0;
        Value = Value << 1 | Bits->Bits_Read(1);
    }
    return Value - 1;
}

/// The picture type of SMPTE 421M, advanced profile.
uint8_t File__Analyze::Bits_Read_Prefix_Code()
{
    // The bits 0, 10, 110 and 1110 give 1, 2, 0 and 3; 1111 gives 4.
    for (const uint8_t Type : {1, 2, 0, 3})
    {
        if (!Bits_Need(2))
            return 0;
        if (!Bits->Bits_Read(1))
            return Type;
    }
    return 4;
}

float File__Analyze::Bits_Read_Fixed32(int Integer_Bits)
{
    const auto Value = static_cast<int32_t>(Buffer_Read_Int32BE());
    // With 16 integer bits, sign included, 0x00018000 is 98304 / 65536 = 1.5.
    return static_cast<float>(Value / static_cast<double>(uint64_t{1} << (32 - Integer_Bits)));
}

/// A size in groups of 7 bits, each after a bit that says whether another one follows.
uint64_t File__Analyze::Bits_Read_Size7()
{
    uint64_t Value = 0;
    for (int Group = 0; Group < 8; Group++)
    {
        const uint8_t Byte = Buffer_Read_Int8();
        Value = Value << 7 | (Byte & 0x7F);
        // A short read gives a 0 byte, which ends the loop here; the health check then drops the
        // partial value. The bytes 81 00 give 128.
        if (!(Byte & 0x80))
            return Span_Is_Healthy() ? Value : 0;
    }
    Span_Mark_Broken();
    return 0;
}

void File__Analyze::Bits_Skip_Size7()
{
    Bits_Read_Size7();
}
