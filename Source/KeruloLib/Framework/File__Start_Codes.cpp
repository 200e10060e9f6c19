#include "KeruloLib/Framework/File__Start_Codes.h"

#include <algorithm>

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
    constexpr size_t Prefix_Size = 4;
    // Goes on where the bytes ran out the last time.
    const size_t Begin = std::max(Scan_Offset, Buffer_Cursor + Prefix_Size);
    size_t End = Start_Code_Find(Begin);
    if (End == Text_None || End + Prefix_Size > Buffer_Length)
    {
        if (!Payload_Whole && Buffer_Origin + Buffer_Length < Input_Size)
        {
            Scan_Offset = std::max(Begin, Buffer_Length - std::min<size_t>(Buffer_Length, Prefix_Size - 1));
            return false;
        }
        End = Buffer_Length;
    }
    Scan_Offset = 0;
    Span_Length_Set(End - Buffer_Cursor);
    return true;
}
