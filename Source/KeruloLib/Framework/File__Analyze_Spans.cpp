#include "KeruloLib/Framework/File__Analyze.h"

#include <algorithm>

namespace
{
/// So much is read of an input that looks like the format but has yet to show its headers.
constexpr uint64_t Unaccepted_Limit = 128 * 1024 * 1024;

/// Sizes come from the file: a sum that doesn't fit means "up to the end".
uint64_t Sum_Saturated(uint64_t Position, uint64_t Size)
{
    return Size > UINT64_MAX - Position ? UINT64_MAX : Position + Size;
}
}

// ---- One element after the other

/// Reads one element; true while bytes remain.
bool File__Analyze::Span_Step()
{
    const uint64_t Position = Buffer_Origin + Buffer_Cursor;
    if (Position >= Span_Stack[Span_Level].End)
    {
        Span_Levels_Leave(Position);
        if (Position >= Input_Size)
            return false;
    }
    return (!Sync_Required || Sync_Phase()) && Span_Header_Phase() && Span_Data_Phase() &&
           Buffer_Cursor < Buffer_Length;
}

/// True when an element begins at the cursor.
bool File__Analyze::Sync_Phase()
{
    if (!Accepted && !Is_Subparser && Bytes_Consumed >= Unaccepted_Limit)
    {
        Parse_Reject(); // single start codes are found in many formats
        return false;
    }
    size_t Refused = Text_None;
    for (;;)
    {
        Sync_Span_Begin();
        if (Sync_Locked)
        {
            if (!Sync_Verify() || Parse_Stopped())
                return false;
            if (Sync_Locked)
                return true;
            Span_Stack[Span_Level].Complete = true;
            Span_Data_Short();
            Sync_Span_Begin();
            Refused = Buffer_Cursor;
        }
        if (Status.Finished)
            return false;

        const bool Found = Sync_Seek();
        if (Parse_Stopped())
            return false;
        if (!Found)
        {
            if (!Is_Subparser && Sync_First_Offset == Unknown && Bytes_Consumed + Buffer_Cursor >= Sync_Budget)
                Parse_Reject();
            return false;
        }
        if (Buffer_Cursor == Refused)
        {
            Buffer_Cursor++;
            Sync_Locked = false;
            Refused = Text_None;
            if (Buffer_Cursor >= Buffer_Length)
                return false;
            continue;
        }
        Sync_Locked = true;
        Sync_First_Mark();
    }
}

void File__Analyze::Sync_First_Mark()
{
    if (Sync_First_Offset != Unknown)
        return;
    Sync_First_Found();
    Sync_First_Bytes += Bytes_Consumed + Buffer_Cursor;
    Sync_First_Offset = Buffer_Origin + Buffer_Cursor;
}

/// Opens the next element; true when its header was read.
bool File__Analyze::Span_Header_Phase()
{
    if (Buffer_Cursor >= Buffer_Length)
        return false;
    if (!Span_Header_Ready())
    {
        Checkpoint_Run();
        return false;
    }

    if (++Elements_Begun > Elements_Limit)
    {
        Completeness.Part_Lose();
        Parse_Finish(); // made to keep the parser busy
        return false;
    }

    const uint64_t Position = Buffer_Origin + Buffer_Cursor;
    const size_t Parent_Level = Span_Level;
    auto& Parent = Span_Stack[Parent_Level];
    const uint64_t Left = Parent.End > Position ? Parent.End - Position : 0;
    Span_Offset = 0;
    Span_Size = std::min<uint64_t>(Left, Buffer_Length - Buffer_Cursor);
    Parent.Broken = Parent.Wait_More = false;
    Parent.Complete = Payload_Whole || Left == Span_Size;
    if (!Span_Size)
        return false;

    // The header has a level of its own, so that its errors are told from those of the data.
    // Every element comes through here, and Span_Open would take a tenth longer.
    for (int Opened = 0; Opened < 2; Opened++)
    {
        auto& Entry = Span_Stack[++Span_Level];
        Entry.Code = 0;
        Entry.Begin = Position;
        Entry.End = Parent.End;
        Entry.Wait_More = Entry.Broken = false;
        Entry.Complete = Parent.Complete;
    }
    Span_Header_Size = 0;
    Marked_Broken = false;
    Span_Header_Read();
    Bits_Detach();
    if (Parse_Stopped())
    {
        Span_Levels_Close(Parent_Level);
        return false;
    }
    Span_Header_Finish();

    const uint64_t End = Span_Stack[Parent_Level + 1].End;
    const bool Buffered = Payload_Whole || End <= Buffer_Origin + Buffer_Length;
    const auto& Header = Span_Stack[Span_Level];
    const bool Keepable = End == Unknown || End - Position <= Pending_Limit;
    if (Header.Wait_More || (Whole_Element_Wanted && !Buffered && Keepable && !Header.Broken))
    {
        Span_Levels_Close(Parent_Level);
        Span_Stack[Span_Level].Wait_More = true;
        Span_Offset = 0;
        return false;
    }

    Span_Header_Size = Span_Offset;
    Buffer_Cursor += Span_Offset;
    Span_Offset = 0;
    Span_Levels_Close(Parent_Level + 1);
    auto& Element = Span_Stack[Span_Level];
    Element.Begin = Buffer_Origin + Buffer_Cursor;
    Element.Complete = Buffered;
    Span_Size = std::min<uint64_t>(
        Element.End - (Buffer_Origin + Buffer_Cursor), Buffer_Length - std::min(Buffer_Cursor, Buffer_Length));
    return true;
}

/// Settles where the element ends.
void File__Analyze::Span_Header_Finish()
{
    const auto& Header = Span_Stack[Span_Level];
    auto& Element = Span_Stack[Span_Level - 1];
    const uint64_t Position = Buffer_Origin + Buffer_Cursor;
    if (Header.Broken)
    {
        // Nothing tells where the next element begins: the rest of the parent is passed over. A parser that can
        // search for it does so, unless the bytes ran out, whose remains would only be more errors.
        Element.Code = 0;
        Element.End = Span_Stack[Span_Level - 2].End;
        if (Sync_Required && Marked_Broken)
        {
            Span_Offset = 0;
            Element.End = Position + 1;
        }
    }
    Element.End = std::max(Element.End, Sum_Saturated(Position, Span_Offset));
}

/// Reads the data of the current element; true when the loop may go on.
bool File__Analyze::Span_Data_Phase()
{
    const size_t Level = Span_Level;
    Span_Into_Children = Stack_Restored = false;
    if (!Span_Stack[Level].Broken)
    {
        Span_Code = Span_Stack[Level].Code;
        Span_Data_Read();
        Bits_Detach();
    }
    if (Stack_Restored || Status.Finished)
        return false;
    Span_Levels_Close(Level);
    if (Jump_Target != Unknown)
    {
        // An element that is entered with a jump is the parent of what stands there.
        if (Span_Into_Children && Level < Span_Limit)
            Span_Stack[Level].Begin = std::min(Span_Stack[Level].Begin, Jump_Target);
        else if (Span_Level == Level)
            Span_Close();
        return false;
    }
    Span_Level = Level; // a handler may have left its element before a jump that was refused
    if (Span_Stack[Level].Wait_More)
    {
        Span_Close();
        Buffer_Cursor -= std::min(Span_Header_Size, Buffer_Cursor);
        Span_Offset = 0;
        return false;
    }
    return Span_Data_Next() && !Checkpoint_Run();
}

/// Moves into the element whose data was read, or past it; false when that is beyond the buffer.
bool File__Analyze::Span_Data_Next()
{
    const auto& Element = Span_Stack[Span_Level];
    const uint64_t Position = Buffer_Origin + Buffer_Cursor;
    uint64_t Next = Element.End;
    if (Span_Into_Children && !Element.Broken && Span_Level < Span_Limit)
        Next = std::min(Next, Sum_Saturated(Position, Span_Offset));
    else
        Span_Close();
    Span_Stack[Span_Level].Broken = false;
    Span_Offset = Span_Size = Span_Header_Size = 0;

    const uint64_t Buffer_End = Buffer_Origin + Buffer_Length;
    if (Next <= Buffer_End)
    {
        Buffer_Cursor = Next - Buffer_Origin;
        return true;
    }
    // An unknown end is no place to go to for a parser that takes whatever it is fed.
    if (!Payload_Whole && (Next != Unknown || Jump_Allowed()))
        Parse_Jump(Next);
    if (!Parse_Stopped())
    {
        if (!Payload_Whole && Next != Unknown)
            Skip_Left = Next - Buffer_End;
        Buffer_Cursor = Buffer_Length;
    }
    return false;
}

// ---- The stack of open elements

void File__Analyze::Span_Open(uint64_t Length)
{
    if (Span_Level + 3 >= Span_Levels)
    {
        Parse_Finish(); // no sound file is so deep
        return;
    }
    Span_Level++;
    const auto& Parent = Span_Stack[Span_Level - 1];
    auto& Level = Span_Stack[Span_Level];
    Level.Code = 0;
    Level.Begin = Span_Position();
    Level.End = Length == Unknown ? Parent.End : std::min(Parent.End, Sum_Saturated(Level.Begin, Length));
    Level.Wait_More = false;
    Level.Broken = Parent.Broken;
    Level.Complete = Parent.Complete;
    Level.Table_Children = nullptr;
}

void File__Analyze::Span_Close()
{
    if (!Span_Level)
        return;
    const auto& Closed = Span_Stack[Span_Level--];
    Span_Stack[Span_Level].Broken = Closed.Broken;
    Span_Stack[Span_Level].Wait_More = Closed.Wait_More;
}

void File__Analyze::Span_Levels_Close(size_t Down_To)
{
    while (Span_Level > Down_To)
        Span_Close();
}

/// Closes the levels that don't hold a position of the input.
void File__Analyze::Span_Levels_Leave(uint64_t Position)
{
    while (Span_Level && (Position < Span_Stack[Span_Level].Begin || Position >= Span_Stack[Span_Level].End))
        Span_Close();
}

void File__Analyze::Span_Code_Set(uint64_t Code)
{
    if (Span_Level)
        Span_Stack[Span_Level - 1].Code = Code;
}

void File__Analyze::Span_Length_Set(uint64_t Length)
{
    if (!Length)
        Span_Data_Short();
    if (!Span_Level || Span_Stack[Span_Level].Broken)
        return;
    auto& Element = Span_Stack[Span_Level - 1];
    // The file header may say where the input ends.
    const uint64_t Limit = Span_Level == 1 ? Input_Size : Span_Stack[Span_Level - 2].End;
    Element.End =
        std::min(Limit, Sum_Saturated(Buffer_Origin + Buffer_Cursor, std::max<uint64_t>(Length, Span_Offset)));
    Element.Complete = true;
}

uint64_t File__Analyze::Span_Remain_At(size_t Above) const
{
    const uint64_t End = Span_Stack[Span_Level - std::min(Above, Span_Level)].End;
    const uint64_t Position = Span_Position();
    return End > Position ? End - Position : 0;
}

bool File__Analyze::Span_Whole_Or_Wait()
{
    if (Span_Is_Complete())
        return true;
    const uint64_t End = Span_Stack[Span_Level].End;
    if (End == Unknown || Span_Header_Size + Span_Offset + Span_Remain_At(0) <= Pending_Limit)
        Span_Wait_More();
    return false;
}

void File__Analyze::Span_Mark_Broken()
{
    Span_Stack[Span_Level].Wait_More = false;
    Span_Stack[Span_Level].Complete = true;
    Span_Data_Short();
    Marked_Broken = true;
}

void File__Analyze::Span_Data_Short()
{
    auto& Level = Span_Stack[Span_Level];
    Span_Offset = Span_Size;
    Bits_Unbind();
    if (Parse_Stopped())
    {
        // A handler that reads on after a jump or a rejection finds nothing, and it is no error of the file.
        Level.Broken = true;
        return;
    }
    if (!Level.Broken)
    {
        if (!Level.Complete)
        {
            Level.Wait_More = true;
            return;
        }
        Level.Broken = true;
        Sync_Locked = false;
        if (Error_Budget)
            Error_Budget--;
    }
    if (!Error_Budget)
        Parse_Reject();
}

bool File__Analyze::Span_Code_Expected()
{
    if (std::ranges::binary_search(Span_Codes_Expected, Span_Code))
        return true;
    Span_Data_Short();
    return false;
}

void File__Analyze::Span_Stack_Save()
{
    Saved_Levels.assign(Span_Stack.begin(), Span_Stack.begin() + static_cast<ptrdiff_t>(Span_Level) + 1);
    Saved_Position = Span_Position();
}

void File__Analyze::Span_Stack_Restore()
{
    if (Saved_Levels.empty() || !Jump_Allowed())
        return;
    // Taken away first: the answer may be a jump to the end, which asks again.
    auto Levels = std::move(Saved_Levels);
    Saved_Levels.clear();
    if (!Saved_Position_Wanted())
    {
        Saved_Levels = std::move(Levels);
        return;
    }
    for (auto& Level : Levels)
    {
        Level.End = std::min(Level.End, Input_Size);
        Level.Wait_More = Level.Broken = Level.Complete = false;
    }
    Span_Level = Levels.size() - 1;
    std::ranges::copy(Levels, Span_Stack.begin());
    Stack_Restored = true;
    if (Jump_Target == Unknown)
        Jump_Target = Saved_Position;
}
