/*
 * Cuts the buffer into elements that run from one start code to the next. Sync_Verify passes over
 * unwanted codes, and Span_Header_Read takes a code and lets Start_Code_Span_Size look for the
 * element's end. Both paths count through Code_Count, so a parser that never accepts its input
 * gives up in the end.
 */
#include "KeruloLib/Framework/File__Start_Codes.h"

#include <algorithm>

namespace
{
constexpr size_t Prefix_Size = 4; ///< with the code
/// The first pictures of a recording tell what it is, and none are that large.
constexpr uint64_t Unaccepted_Limit = 16 * 1024 * 1024;
constexpr size_t Unaccepted_Codes_Limit = 50'000; ///< half an hour of pictures
}

bool File__Start_Codes::Sync_Verify()
{
    if (Span_Left() < 3)
        return false;
    if (Buffer_Peek_Int24BE() != 1)
    {
        Sync_Locked = false;
        return true;
    }
    while (Buffer_Length - Buffer_Cursor >= Prefix_Size)
    {
        if (Code_Wanted(Buffer_Data[Buffer_Cursor + Prefix_Size - 1]))
            return true;
        if (!Code_Count())
            return false;
        Buffer_Cursor += Prefix_Size;
        Sync_Locked = false;
        if (!Start_Code_Seek())
            break;
    }
    return false;
}

/// False when the parser gives up.
bool File__Start_Codes::Code_Count()
{
    // The count stops at acceptance; before it, code number 50,001 makes the parser give up.
    if (Is_Accepted() || ++Unaccepted_Codes <= Unaccepted_Codes_Limit)
        return true;
    Parse_Reject();
    return false;
}

void File__Start_Codes::Zeros_Expect()
{
    Bits_Detach();
    if (std::ranges::any_of(Buffer_Read_Span(Span_Left()), [](uint8_t Byte) { return Byte != 0; }))
        Span_Mark_Broken();
}

void File__Start_Codes::Span_Header_Read()
{
    Buffer_Skip_Bytes(3);
    const auto Code = Buffer_Read_Int8();
    if (!Start_Code_Span_Size())
    {
        Span_Wait_More();
        return;
    }
    Span_Code_Set(Code);
}

bool File__Start_Codes::Start_Code_Span_Size()
{
    if (!Is_Subparser && !Is_Accepted() && Span_Position() - Sync_First_Offset > Unaccepted_Limit)
    {
        Parse_Reject();
        return false;
    }
    // Goes on where the bytes ran out the last time.
    const size_t Begin = std::max(Scan_Offset, Buffer_Cursor + Prefix_Size);
    size_t End = Start_Code_Find(Begin);
    if (End == Text_None || End + Prefix_Size > Buffer_Length)
    {
        if (!Payload_Whole && Buffer_Origin + Buffer_Length < Input_Size)
        {
            // The last three bytes may begin a prefix: in a buffer of 1000 bytes the next search
            // starts at 997, unless Begin is later.
            Scan_Offset = std::max(Begin, Buffer_Length - std::min<size_t>(Buffer_Length, Prefix_Size - 1));
            return false;
        }
        End = Buffer_Length;
    }
    Scan_Offset = 0;
    // Counted only once the end is known, so that waiting for more bytes doesn't count an element
    // twice.
    if (!Code_Count())
        return false;
    // The length includes the element's own prefix and code.
    Span_Length_Set(End - Buffer_Cursor);
    return true;
}
