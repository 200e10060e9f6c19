/*
 * Reads numbers, texts and blocks from the current element. Bytes_Take gives no pointer when the
 * bytes run out, and the numeric readers built on it then return 0, so a handler can read on and
 * leave the shortage to the state of the element. Span_Narrow and Span_Substitute change for their
 * lifetime what the readers see: a part of the element, or other bytes in its place. Their
 * destructors put the outer state back, so nested ones must end in reverse order.
 */
#include "KeruloLib/Framework/File__Analyze.h"
#include "TobalLib/Float_Bytes.h"

#include <bit>

namespace
{
const char* Chars(const uint8_t* Bytes)
{
    return reinterpret_cast<const char*>(Bytes);
}
}

// ---- Numbers

UInt128 File__Analyze::Buffer_Read_Int128BE()
{
    const uint8_t* Bytes = Bytes_Take(16);
    return Bytes ? UInt128{Integer_BE<8>(Bytes), Integer_BE<8>(Bytes + 8)} : UInt128{};
}

UInt128 File__Analyze::Buffer_Read_Guid()
{
    const uint8_t* Bytes = Bytes_Take(16);
    // The first half is one little-endian number: 01 02 ... 08 become 0x0807060504030201. The
    // second half keeps its order.
    return Bytes ? UInt128{Integer_LE<8>(Bytes), Integer_BE<8>(Bytes + 8)} : UInt128{};
}

float File__Analyze::Buffer_Read_F32BE()
{
    const uint8_t* Bytes = Bytes_Take(4);
    return Bytes ? Float32BE_From_Bytes(Bytes) : 0;
}

double File__Analyze::Buffer_Read_F64BE()
{
    const uint8_t* Bytes = Bytes_Take(8);
    return Bytes ? Float64BE_From_Bytes(Bytes) : 0;
}

double File__Analyze::Buffer_Read_F80BE()
{
    const uint8_t* Bytes = Bytes_Take(10);
    return Bytes ? Float80BE_From_Bytes(Bytes) : 0;
}

/// Sizes coded like those of EBML (RFC 8794): the first 1 bit of the first byte tells the length.
uint64_t File__Analyze::Buffer_Read_Ebml_Size()
{
    // As an ordinary number 0xFF would be 127.
    if (Span_Left() && Buffer_Peek_Int8() == 0xFF)
    {
        const uint64_t To_End = Input_Size - Span_Position(); // unknown size: everything that follows
        Span_Offset++;
        return To_End;
    }
    return Ebml_Number_Read().first;
}

int64_t File__Analyze::Buffer_Read_Ebml_Signed()
{
    const auto [Value, Length] = Ebml_Number_Read();
    // The bias puts 0 in the middle: one byte has 63 taken off, so 0x80 is -63, 0xBF is 0 and 0xFF
    // is 64.
    return Length ? static_cast<int64_t>(Value) - ((int64_t{1} << (7 * Length - 1)) - 1) : 0;
}

/// The number and the bytes it took; 0 bytes when there is none.
std::pair<uint64_t, size_t> File__Analyze::Ebml_Number_Read()
{
    const uint8_t* First = Bytes_Peek(1);
    if (!First)
        return {};
    // 0x40 has one leading zero and so takes 2 bytes; 0x00 gives 9 and is refused.
    const auto Length = static_cast<size_t>(std::countl_zero(*First)) + 1;
    if (Length > 8)
    {
        Span_Mark_Broken(); // more bytes won't make it a number
        return {};
    }
    const uint8_t* Bytes = Bytes_Take(Length);
    if (!Bytes)
        return {};
    uint64_t Value = 0;
    for (size_t Pos = 0; Pos < Length; Pos++)
        Value = Value << 8 | Bytes[Pos];
    // Drops the length bit: 40 02 is 0x4002, and its low 14 bits are 2.
    return {Value & ((uint64_t{1} << 7 * Length) - 1), Length};
}

// ---- Texts and bytes

Text_String File__Analyze::Buffer_Read_Text_Utf8(size_t Size)
{
    return Text_String().Utf8_Assign_Sized(Chars(Bytes_Take(Size)), Size);
}

Text_String File__Analyze::Buffer_Read_Text_Local(size_t Size)
{
    return Text_String().Local_Assign_Sized(Chars(Bytes_Take(Size)), Size);
}

Text_String File__Analyze::Buffer_Peek_Text_Local(size_t Size)
{
    return Text_String().Local_Assign_Sized(Chars(Bytes_Peek(Size)), Size);
}

Text_String File__Analyze::Buffer_Read_Text_Utf16(size_t Size)
{
    return Text_String().Utf16_Bom_Assign(Chars(Bytes_Take(Size)), Size);
}

Text_String File__Analyze::Buffer_Read_Text_Utf16BE(size_t Size)
{
    return Text_String().Utf16BE_Assign_Sized(Chars(Bytes_Take(Size)), Size);
}

std::string File__Analyze::Buffer_Read_Bytes(size_t Size)
{
    const uint8_t* Bytes = Bytes_Take(Size);
    return Bytes ? std::string(Chars(Bytes), Size) : std::string();
}

// A view into the buffer, not a copy: it must not be used once the buffer is gone.
std::span<const uint8_t> File__Analyze::Buffer_Read_Span(size_t Size)
{
    const uint8_t* Bytes = Bytes_Take(Size);
    return Bytes ? std::span(Bytes, Size) : std::span<const uint8_t>();
}

void File__Analyze::Buffer_Skip_Bytes(size_t Size)
{
    Bytes_Take(Size);
}

// ---- A block of the element

File__Analyze::Span_Narrow::Span_Narrow(File__Analyze& Owner, size_t Size)
    : Parser(Owner)
    , Outer_Size(Owner.Span_Size)
    , Outer_Locked(Owner.Sync_Locked)
{
    const bool Fits = Size <= Parser.Span_Left();
    // Must come before the flags are saved: it sets Broken or Wait_More on the element, and the
    // destructor has to keep them. The block is then empty.
    if (!Fits)
        Parser.Span_Data_Short();
    auto& Level = Parser.Span_Stack[Parser.Span_Level];
    Outer_Level = Parser.Span_Level;
    Outer_Complete = Level.Complete;
    Outer_Broken = Level.Broken;
    Outer_Waiting = Level.Wait_More;
    Block_End = Fits ? Parser.Span_Offset + Size : Parser.Span_Offset;
    Parser.Span_Size = Block_End;
    if (Fits)
    {
        // The block is all there, so reading past its end is an error and no reason to wait.
        Level.Complete = true;
        Level.Broken = Level.Wait_More = false;
    }
    else
        Outer_Locked = Parser.Sync_Locked;
}

File__Analyze::Span_Narrow::~Span_Narrow()
{
    Parser.Bits_Unbind();
    if (Parser.Parse_Stopped())
        return; // the element is gone
    Parser.Span_Size = Outer_Size;
    // The block counts as read however much was taken: one of 20 bytes from offset 10 ends at 30.
    // Its errors end with it, except for what they took from Error_Budget.
    Parser.Span_Offset = Block_End;
    Parser.Sync_Locked = Outer_Locked;
    auto& Level = Parser.Span_Stack[Outer_Level];
    Level.Complete = Outer_Complete;
    Level.Broken = Outer_Broken;
    Level.Wait_More = Outer_Waiting;
}

File__Analyze::Span_Substitute::Span_Substitute(File__Analyze& Owner, std::span<const uint8_t> Bytes)
    : Parser(Owner)
    , Outer{Owner.Buffer_Data, Owner.Buffer_Length, Owner.Buffer_Cursor, Owner.Span_Offset, Owner.Span_Size,
          Owner.Buffer_Origin}
    , Outer_Level(Owner.Span_Level)
{
    Parser.Bits_Unbind();
    auto& Level = Parser.Span_Stack[Outer_Level];
    Outer_End = Level.End;
    Outer_Complete = Level.Complete;
    // Positions go on from where the substitute stands: origin 1000, cursor 50 and offset 10 give
    // 1060, and 200 bytes then end at 1260.
    Parser.Buffer_Origin += Outer.Cursor + Outer.Offset;
    // Not copied, so the bytes must outlive this object.
    Parser.Buffer_Data = Bytes.data();
    Parser.Buffer_Length = Parser.Span_Size = Bytes.size();
    Parser.Buffer_Cursor = Parser.Span_Offset = 0;
    Level.End = Parser.Buffer_Origin + Bytes.size();
    Level.Complete = true;
}

File__Analyze::Span_Substitute::~Span_Substitute()
{
    Parser.Bits_Unbind();
    Parser.Buffer_Data = Outer.Data;
    Parser.Buffer_Origin = Outer.Origin;
    auto& Level = Parser.Span_Stack[Outer_Level];
    // Broken is not put back, unlike in Span_Narrow: an error in the substitute is one of the
    // element.
    Level.End = Outer_End;
    Level.Complete = Outer_Complete;
    if (Parser.Jump_Target != Unknown)
        return; // the buffer was given up
    Parser.Buffer_Length = Outer.Length;
    Parser.Buffer_Cursor = Outer.Cursor;
    Parser.Span_Offset = Outer.Offset;
    Parser.Span_Size = Outer.Size;
}
