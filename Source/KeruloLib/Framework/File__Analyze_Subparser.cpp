/*
 * Runs one parser inside another: the child gets the settings and the chain of parsers above it,
 * then pieces of the parent's current span. Subparser_Open comes first, as the feeds only set
 * positions and pass bytes on. Feeding by count moves the parent's Span_Offset on, while feeding a
 * buffer leaves it alone.
 */
#include "KeruloLib/Framework/File__Analyze.h"

#include <algorithm>

void File__Analyze::Subparser_Open(File__Analyze* Child, uint64_t Size)
{
    if (!Child)
        return;
    Child->Stream_Tables_Attach(Settings);
    Child->Is_Subparser = true;
    Child->Input_Open(Size);

    // Chain_Depth keeps counting past Chain_Limit while the copies stop at the limit, so the
    // writes below compare the two first.
    const size_t Known = std::min(Chain_Depth, Chain_Limit);
    std::copy_n(Chain_Codes.begin(), Known, Child->Chain_Codes.begin());
    std::copy_n(Chain_Ids.begin(), Known, Child->Chain_Ids.begin());
    if (Chain_Depth <= Chain_Limit)
        Child->Chain_Ids[Chain_Depth - 1] = Parser_Id;
    if (Chain_Depth < Chain_Limit)
    {
        Child->Chain_Codes[Chain_Depth] = Span_Code;
        Child->Chain_Ids[Chain_Depth] = Child->Parser_Id;
    }
    Child->Chain_Depth = Chain_Depth + 1;
    Child->Chain_Name = Is_Subparser ? Chain_Name : Input_Name;
}

void File__Analyze::Subparser_Feed_Buffer(File__Analyze* Child, const uint8_t* Data, size_t Size)
{
    if (!Child)
        return;
    const auto Feed = [Child](uint64_t Position, const uint8_t* Begin, size_t Count) {
        // The bytes it kept and the new ones form one range of the input.
        const uint64_t Kept = std::min<uint64_t>(Child->Buffer_Length, Position);
        Child->Jump_Target = Unknown;
        // Kept is at most Position, or this unsigned difference would wrap.
        Child->Buffer_Origin = Position - Kept;
        Child->Input_Feed(Begin, Count);
    };
    // A block that it has the beginning of is completed with a few others, so that the rest needs no copy.
    const size_t Block = Child->Fed_Block_Size;
    // With blocks of 188 bytes and 100 bytes kept, 752 - 100 = 652 bytes go first, which brings
    // the buffer to four whole blocks.
    size_t Few = Block && Child->Buffer_Length ? 4 * Block - Child->Buffer_Length % Block : 0;
    if (Few && Few < Size)
        Feed(Span_Position(), Data, Few);
    else
        Few = 0;
    Feed(Span_Position() + Few, Data + Few, Size - Few);
}

void File__Analyze::Subparser_Feed_Bytes(File__Analyze* Child, size_t Count)
{
    if (Count > Span_Left())
    {
        Span_Data_Short();
        return;
    }
    Subparser_Feed_Buffer(Child, Buffer_Data + Buffer_Cursor + Span_Offset, Count);
    Span_Offset += Count;
}

void File__Analyze::Subparser_Feed_Rest(File__Analyze* Child)
{
    Subparser_Feed_Bytes(Child, Span_Left());
}

void File__Analyze::Subparser_Populate(File__Analyze* Child)
{
    if (Child)
        Child->Streams_Fill();
}
