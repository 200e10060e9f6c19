/*
 * Gathers pairs of bytes into packets, splits these into service blocks and runs the codes of each
 * block on the windows of its service. Buffer_Parse drops what can't belong to a packet,
 * Span_Header_Read tells the length, and Span_Data_Read points Spoken_To at the service before
 * Code_Read goes through the block. A window keeps its own text; the methods of Service copy its
 * cells to the screen as long as it is visible. Text goes to the current window, so one must be
 * defined before characters have an effect.
 */
#include "KeruloLib/Video/Caption/File_Eia708.h"

#include <algorithm>

File_Eia708::File_Eia708()
{
    Error_Factor = 64; // a damaged packet doesn't undo the captions that others had
}

const File_Eia708::Screen* File_Eia708::Screen_Read(uint8_t Service_Number) const
{
    // The map keeps its elements in place, so the pointer stays good when other services are
    // added.
    const auto Found = Services.find(Service_Number);
    return Found != Services.end() ? &Found->second.Shown : nullptr;
}

void File_Eia708::Streams_Populate()
{
    Stream_Create(Stream_Kind::Text);
    Stream_Field_Set(Text_ID, 1);
    Stream_Field_Set(Text_Format, u"EIA-708");
    Stream_Field_Set(Text_StreamSize, 0);
}

// ---- Packets and service blocks

void File_Eia708::Buffer_Parse()
{
    // Pairs that come before the first packet start can't be framed and are dropped below.
    if (Packet_Start)
    {
        if (!Is_Accepted())
            Parse_Accept();
        // The last two bytes are the new pair and stay: of 8 bytes in the buffer, 6 are skipped.
        Buffer_Skip_Bytes(Span_Left() - std::min<size_t>(Span_Left(), 2)); // of a packet that was never completed
    }
    else if (!Is_Accepted())
        Buffer_Skip_Rest();
}

void File_Eia708::Span_Header_Read()
{
    // The size counts pairs, with this header byte included: 5 gives 10 bytes, and 0 stands for
    // the largest packet of 128.
    const uint8_t Size_Code = Buffer_Read_Int8() & 0x3F;
    Span_Code_Set(0);
    Span_Length_Set(Size_Code ? Size_Code * 2 : 128);
}

void File_Eia708::Span_Data_Read()
{
    while (Span_Left())
    {
        const uint8_t Header = Buffer_Read_Int8();
        uint8_t Number = Header >> 5;
        // 7 means that the real number is in the next byte, whose two top bits must be clear.
        if (Number == 7)
        {
            Number = Buffer_Read_Int8();
            if (Number & 0xC0)
                Span_Mark_Broken();
            if (!Span_Is_Healthy())
                return;
        }
        // A null header has no block behind it; the loop goes on with the next byte.
        if (!Number)
            continue;

        // A block that claims more than its packet holds is cut at the packet's end.
        const Span_Narrow Block(*this, std::min<size_t>(Header & 0x1F, Span_Left()));
        const auto [Found, Created] = Services.try_emplace(Number);
        Spoken_To = &Found->second;
        // The rows need their full width now, because Cell_Show ignores columns beyond it. An
        // aspect of 1.78 gives 42 columns; 1.33 or an unknown one gives 32.
        if (Created)
            Spoken_To->Shown.fill(std::u16string(Display_Aspect > 1.5f ? 42 : 32, u' '));
        while (Span_Left())
            Code_Read();
    }
}

// ---- Codes

void File_Eia708::Code_Read()
{
    const uint8_t Code = Buffer_Read_Int8();
    if (Code < 0x20)
        Control_Read(Code);
    else if (Code == 0x7F)
        Char_Write(u'\u266A');
    else if (Code >= 0x80 && Code < 0xA0)
        Command_Read(Code);
    else if (Code != 0x3D)
        Char_Write(Code);
}

void File_Eia708::Control_Read(uint8_t Code)
{
    if (Code == 0x10)
    {
        Extended_Read();
        return;
    }
    if (Code > 0x10)
    {
        // Operands are skipped before the window is looked up; without a current window they would
        // otherwise be read as codes.
        Buffer_Skip_Bytes(Code < 0x18 ? 1 : 2);
        return;
    }

    auto* const Current = Spoken_To->Current_Window();
    if (!Current)
        return;
    Window& Written = *Current;
    switch (Code)
    {
    case 0x08: // backspace
        // At the first column there is nothing to take back. A pen outside the window just moves.
        if (!Written.Pen_Column)
            break;
        Written.Pen_Column--;
        if (Written.Pen_Row < Written.Rows.size() && Written.Pen_Column < Written.Rows[Written.Pen_Row].size())
        {
            Written.Rows[Written.Pen_Row][Written.Pen_Column] = u' ';
            Spoken_To->Cell_Show(Written, Written.Pen_Row, Written.Pen_Column, u' ');
        }
        break;
    case 0x0C: // form feed
        Spoken_To->Window_Clear(Written);
        break;
    case 0x0D:
        Carriage_Return(Written);
        break;
    case 0x0E: // horizontal carriage return
        if (Written.Pen_Row < Written.Rows.size())
            Spoken_To->Row_Blank(Written, Written.Pen_Row);
        Written.Pen_Column = 0;
        break;
    default:
        break;
    }
}

void File_Eia708::Extended_Read()
{
    const uint8_t Code = Buffer_Read_Int8();
    if (!Span_Is_Healthy())
        return;
    if ((Code >= 0x08 && Code < 0x20 && Code != 0x0A && Code != 0x0C) || (Code >= 0x81 && Code < 0x90))
    {
        Buffer_Skip_Bytes(Code < 0x10 ? 1 : Code < 0x18 ? 2 : Code < 0x20 ? 3 : Code < 0x88 ? 4 : 5);
        return;
    }
    if (Code >= 0x90 && Code < 0xA0)
    {
        // The low five bits tell how many bytes follow: 0x06 skips 6.
        const uint8_t Length = Buffer_Read_Int8();
        if (Length & 0x20)
            Span_Mark_Broken();
        else
            Buffer_Skip_Bytes(Length & 0x1F);
        return;
    }

    // Without their accents and lines.
    static constexpr struct
    {
        uint8_t First;
        uint8_t Last;
        std::u16string_view Text;
    } Chars[] = {
        {0x00, 0x01, u" "},
        {0x05, 0x05, u"..."},
        {0x0A, 0x0A, u"S"},
        {0x0C, 0x0C, u"OE"},
        {0x30, 0x30, u" "},
        {0x31, 0x34, u"'"},
        {0x35, 0x35, u"."},
        {0x3A, 0x3A, u"s"},
        {0x3F, 0x3F, u"Y"},
        {0x7A, 0x7F, u"+"},
        {0x00, 0xFF, u"_"},
    };
    // The first match wins. The last row covers all codes, so something is found for each one and
    // Found needs no check; that row has to stay last.
    const auto* const Found =
        std::ranges::find_if(Chars, [Code](const auto& Row) { return Code >= Row.First && Code <= Row.Last; });
    for (const char16_t Char : Found->Text)
        Char_Write(Char);
}

void File_Eia708::Command_Read(uint8_t Code)
{
    // The window needn't exist yet: until it is defined, Current_Window gives null and its text is
    // dropped.
    if (Code < 0x88) // make a window the current one
        Spoken_To->Current = Code - 0x80;
    else if (Code < 0x8D)
        Windows_Change(Code, Buffer_Read_Int8());
    else if (Code == 0x8D) // delay
        Buffer_Skip_Bytes(1);
    else if (Code == 0x90) // pen attributes
        Buffer_Skip_Bytes(2);
    else if (Code == 0x91) // pen colour
    {
        if (Buffer_Read_Int24BE() & 0xC0)
            Span_Mark_Broken();
    }
    else if (Code == 0x92)
        Pen_Move();
    else if (Code == 0x97) // window attributes
        Buffer_Skip_Bytes(4);
    else if (Code >= 0x98)
        Window_Define(Code - 0x98);
}

void File_Eia708::Windows_Change(uint8_t Code, uint8_t Selected)
{
    // Bit n selects window n: 0x05 means windows 2 and 0. Going down from 7, the lowest number is
    // drawn last and covers the others where they overlap.
    for (size_t Index = 8; Index--;)
    {
        if (!(Selected >> Index & 1))
            continue;
        // Deleting comes before the check for a missing window because Window_Delete copes with
        // one itself.
        if (Code == 0x8C)
        {
            Spoken_To->Window_Delete(Index);
            continue;
        }
        if (!Spoken_To->Windows[Index])
            continue;
        Window& Changed = *Spoken_To->Windows[Index];
        if (Code == 0x88)
            Spoken_To->Window_Clear(Changed);
        else if (Code == 0x8B)
            Spoken_To->Window_Toggle(Changed);
        else if (Code == 0x89 && !Changed.Visible)
            Spoken_To->Window_Toggle(Changed);
        else if (Code == 0x8A && Changed.Visible)
        {
            for (size_t Row = 0; Row < Changed.Rows.size(); Row++)
                Spoken_To->Row_Blank(Changed, Row);
            Changed.Visible = false;
        }
    }
}

void File_Eia708::Window_Define(size_t Index)
{
    const uint64_t Packed = Buffer_Read_Int48BE();
    if (Packed & 0xC0000000C0C0)
        Span_Mark_Broken();
    // A damaged definition leaves both the window and the choice of the current one as they were.
    if (!Span_Is_Healthy())
        return;
    auto& Slot = Spoken_To->Windows[Index];
    if (!Slot)
        Slot = Window();
    Spoken_To->Current = Index;
    Slot->Visible = Packed >> 45 & 1;
    // Anchors lie on a grid five times as fine as the cells: 70 gives row 14.
    Slot->Anchor_Row = (Packed >> 32 & 0x7F) / 5;
    Slot->Anchor_Column = (Packed >> 24 & 0xFF) / 5;
    Slot->Pen_Row = Slot->Pen_Column = 0;
    // A window that is defined again keeps the text that still fits; resizing cuts cells or adds
    // blank ones. There is at least one row and one column.
    Slot->Rows.resize((Packed >> 16 & 0x0F) + 1);
    for (auto& Row : Slot->Rows)
        Row.resize((Packed >> 8 & 0x3F) + 1, u' ');
}

void File_Eia708::Pen_Move()
{
    const uint16_t Place = Buffer_Read_Int16BE();
    if (Place & 0xF0C0)
        Span_Mark_Broken();
    auto* const Current = Spoken_To->Current_Window();
    if (!Span_Is_Healthy() || !Current)
        return;
    // The place isn't held against the size of the window, so whoever writes at the pen has to
    // check it.
    Current->Pen_Row = Place >> 8;
    Current->Pen_Column = Place & 0x3F;
}

void File_Eia708::Carriage_Return(Window& Scrolled)
{
    Scrolled.Pen_Column = 0;
    if (++Scrolled.Pen_Row < Scrolled.Rows.size())
        return;
    // Past the last row the text moves up: the first row is taken round to the end and blanked
    // there. With 3 rows, a pen in row 2 stays in row 2.
    std::ranges::rotate(Scrolled.Rows, Scrolled.Rows.begin() + 1);
    std::ranges::fill(Scrolled.Rows.back(), u' ');
    Scrolled.Pen_Row = Scrolled.Rows.size() - 1;
    // All rows have moved, so the whole window is drawn again.
    Spoken_To->Cells_Show(Scrolled);
}

void File_Eia708::Char_Write(char16_t Char)
{
    auto* const Current = Spoken_To->Current_Window();
    if (!Current)
        return;
    Window& Written = *Current;
    // There is no wrapping: a character beyond the row or the window is dropped, though it still
    // counts as a caption below.
    if (Written.Pen_Row < Written.Rows.size() && Written.Pen_Column < Written.Rows[Written.Pen_Row].size())
    {
        Written.Rows[Written.Pen_Row][Written.Pen_Column] = Char;
        Spoken_To->Cell_Show(Written, Written.Pen_Row, Written.Pen_Column, Char);
        Written.Pen_Column++;
    }

    if (Is_Filled())
        return;
    Streams_Fill();
    if (Library_Settings::Get().ParseSpeed_Read() < 1.0f)
        Parse_Finish();
}

// ---- Windows over the screen of their service

File_Eia708::Window* File_Eia708::Service::Current_Window()
{
    // An index of 8 means none, and a valid index may still point to a window that was deleted or
    // never defined.
    return Current < Windows.size() && Windows[Current] ? &*Windows[Current] : nullptr;
}

void File_Eia708::Service::Cell_Show(const Window& Shown_Window, size_t Row, size_t Column, char16_t Char)
{
    // Cells beyond the screen are left out: row 4 of a window anchored at row 12 would be 16,
    // while the last is 14. A hidden window changes nothing.
    Row += Shown_Window.Anchor_Row;
    Column += Shown_Window.Anchor_Column;
    if (Shown_Window.Visible && Row < Shown.size() && Column < Shown[Row].size())
        Shown[Row][Column] = Char;
}

void File_Eia708::Service::Cells_Show(const Window& Shown_Window)
{
    for (size_t Row = 0; Row < Shown_Window.Rows.size(); Row++)
        for (size_t Column = 0; Column < Shown_Window.Rows[Row].size(); Column++)
            Cell_Show(Shown_Window, Row, Column, Shown_Window.Rows[Row][Column]);
}

void File_Eia708::Service::Cells_Hide(const Window& Shown_Window)
{
    for (size_t Row = 0; Row < Shown_Window.Rows.size(); Row++)
        for (size_t Column = 0; Column < Shown_Window.Rows[Row].size(); Column++)
            Cell_Show(Shown_Window, Row, Column, u' ');
}

void File_Eia708::Service::Row_Blank(Window& Blanked, size_t Row)
{
    for (size_t Column = 0; Column < Blanked.Rows[Row].size(); Column++)
    {
        Blanked.Rows[Row][Column] = u' ';
        Cell_Show(Blanked, Row, Column, u' ');
    }
}

void File_Eia708::Service::Window_Clear(Window& Cleared)
{
    for (size_t Row = 0; Row < Cleared.Rows.size(); Row++)
        Row_Blank(Cleared, Row);
    Cleared.Pen_Row = Cleared.Pen_Column = 0;
}

void File_Eia708::Service::Window_Delete(size_t Index)
{
    // The cells must be blanked while the window still exists, since its anchor and size tell
    // where they are.
    if (Windows[Index])
        Cells_Hide(*Windows[Index]);
    Windows[Index].reset();
    if (Current == Index)
        Current = Windows.size();
}

void File_Eia708::Service::Window_Toggle(Window& Toggled)
{
    // Cell_Show ignores hidden windows, so just one of the two calls has an effect: the first on a
    // window that was visible, the second on one that becomes so. The flag must change between
    // them.
    Cells_Hide(Toggled);
    Toggled.Visible = !Toggled.Visible;
    Cells_Show(Toggled);
}
