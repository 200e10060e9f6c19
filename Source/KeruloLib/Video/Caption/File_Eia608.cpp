/*
 * Decodes pairs of caption bytes into three grids of characters: the captions shown, those being
 * loaded and the text service. Pair_Read sorts a pair into extended data, control codes or plain
 * characters. Control codes move the cursor, set the pen and choose the memory; characters then go
 * through Char_Write into the cell under the cursor. Cursor and pen are shared by the three grids,
 * so the order of the pairs matters. The first character written fills the stream.
 */
#include "KeruloLib/Video/Caption/File_Eia608.h"

#include <algorithm>
#include <span>

namespace
{
// While Xds_Buffer isn't empty, Pair_Read hands pairs to Xds_Gather, so a packet whose end got
// lost is dropped beyond this size and the captions can go on.
constexpr size_t Xds_Limit = 64;

// Codes from 0x30 on.
constexpr char16_t Special_Chars[] = u"\u2122\u00B0\u00BD\u00BF\u00A9\u00A2\u00A3\u266A"
                                     u"\u00E0 \u00E8\u00E2\u00EA\u00EE\u00F4\u00FB";
// Codes from 0x20 on, without their accents.
constexpr char16_t Extended_Chars_1[] = u"AEOUUu'!*'_CSx\"\"AACEEEeIIiOUuU\"\"";
constexpr char16_t Extended_Chars_2[] = u"AaIIiOoOo{}\\^_|~AaOosY |AaOo    ";
// The extra one is the terminating zero. Codes index these tables directly, so a missing character
// would shift those behind it.
static_assert(std::size(Special_Chars) == 16 + 1);
static_assert(std::size(Extended_Chars_1) == 32 + 1 && std::size(Extended_Chars_2) == 32 + 1);

// The basic set is ASCII but for the codes listed here.
char16_t Basic_Char(uint8_t Code)
{
    switch (Code)
    {
    case 0x2A:
        return u'\u00E1';
    case 0x5C:
        return u'\u00E9';
    case 0x5E:
        return u'\u00ED';
    case 0x5F:
        return u'\u00F3';
    case 0x60:
        return u'\u00FA';
    case 0x7B:
        return u'\u00E7';
    case 0x7C:
        return u'\u00F7';
    case 0x7D:
        return u'\u00D1';
    case 0x7E:
        return u'\u00F1';
    case 0x7F:
        return u'\u25A0';
    default:
        return Code;
    }
}
}

File_Eia608::File_Eia608()
{
    Timing_Wanted = true;
}

void File_Eia608::Input_Jumped()
{
    // The rest of a packet won't follow after a jump; kept, its beginning would swallow the next
    // caption pairs.
    Xds_Buffer.clear();
}

void File_Eia608::Streams_Populate()
{
    Stream_Create(Stream_Kind::Text);
    Stream_Field_Set(Text_Format, u"EIA-608");
    Stream_Field_Set(Text_StreamSize, 0);
}

void File_Eia608::Buffer_Parse()
{
    if (!Is_Accepted())
        Parse_Accept();
    const uint8_t First = Buffer_Read_Int8();
    const uint8_t Second = Buffer_Read_Int8();
    Pair_Read(First & 0x7F, Second & 0x7F); // without the parity
    Span_Offset = Span_Size;
}

void File_Eia608::Pair_Read(uint8_t First, uint8_t Second)
{
    // Control pairs are sent twice, for safety.
    if (Last_Control[0] && (First == Last_Control[0] || Second == Last_Control[1]))
    {
        Last_Control = {};
        return;
    }

    if ((First >= 0x01 && First <= 0x0F) || !Xds_Buffer.empty())
        Xds_Gather(First, Second);
    else if (First >= 0x10 && First <= 0x1F)
        Control_Dispatch(First & 0x17, Second); // both data channels share the memories
    else if (First >= 0x20 && Sync_Locked)
    {
        // Plain characters count only after a control pair or a complete extended data packet,
        // since stray bytes could look like text.
        Basic_Write(First);
        if (Second >= 0x20)
            Basic_Write(Second);
    }
}

void File_Eia608::Xds_Gather(uint8_t First, uint8_t Second)
{
    Text_Mode = false;
    Xds_Buffer.insert(Xds_Buffer.end(), {First, Second});
    if (First == 0x0F)
    {
        // An opening and a closing pair make 4 bytes; a closing pair alone proves nothing.
        Sync_Locked |= Xds_Buffer.size() >= 4;
        Xds_Buffer.clear();
    }
    if (Xds_Buffer.size() > Xds_Limit)
        Xds_Buffer.clear();
}

void File_Eia608::Control_Dispatch(uint8_t Code, uint8_t Second)
{
    if (Second >= 0x40)
        Preamble_Read(Code, Second);
    else if (Second >= 0x20)
        switch (Code)
        {
        case 0x11:
            Midrow_Read(Second);
            break;
        case 0x12:
            Char_Write(Extended_Chars_1[Second - 0x20]);
            break;
        case 0x13:
            Char_Write(Extended_Chars_2[Second - 0x20]);
            break;
        case 0x14:
        case 0x15:
            Miscellaneous_Read(Second);
            break;
        case 0x17:
            // These codes move right by 1 to 3 columns: 0x22 leads from column 8 to 10, and from
            // 31 it stays there.
            if (Second >= 0x21 && Second <= 0x23)
                Cursor_Column = std::min(Cursor_Column + Second - 0x20, Columns - 1);
            break;
        default:
            break;
        }
    Last_Control = {Code, Second};
    Sync_Locked = true;
}

void File_Eia608::Preamble_Read(uint8_t Code, uint8_t Second)
{
    // Each code stands for two neighbouring rows, and bit 0x20 picks the lower: 0x14 with 0x60
    // gives 13 + 1, the last row.
    static constexpr std::array<uint8_t, 8> First_Rows = {10, 0, 2, 11, 13, 4, 6, 8};
    if (!Text_Mode)
        Cursor_Row = std::min<size_t>(First_Rows[Code & 7] + (Second >> 5 & 1), Rows - 1);

    // These three bits hold an indent in steps of four columns or a style: 0x56 gives 3 and so
    // column 12, 0x4E gives 7 and so italics.
    const uint8_t Style = Second >> 1 & 7;
    if (Second & 0x10)
    {
        Pen_Attribute = 0;
        Cursor_Column = 4 * Style;
    }
    else
        Pen_Attribute = Style == 7 ? Pen_Italics : Style;
    if (Second & 1)
        Pen_Attribute |= Pen_Underline;
}

void File_Eia608::Midrow_Read(uint8_t Second)
{
    if (Second >= 0x30)
    {
        Char_Write(Special_Chars[Second - 0x30]);
        return;
    }
    // Italics are added to the colour in use, while a colour replaces the whole attribute and so
    // ends italics.
    const uint8_t Style = Second >> 1 & 7;
    if (Style == 7)
        Pen_Attribute |= Pen_Italics;
    else
        Pen_Attribute = Style;
    if (Second & 1)
        Pen_Attribute |= Pen_Underline;
}

void File_Eia608::Miscellaneous_Read(uint8_t Second)
{
    auto& Row = Caption_Memory()[Cursor_Row];
    switch (Second)
    {
    case 0x20: // resume caption loading
        Text_Mode = false;
        Load_Nondisplayed = true;
        break;
    case 0x21: // backspace
        if (Cursor_Column)
            Cursor_Column--;
        Row[Cursor_Column].Char = u' ';
        break;
    case 0x24: // delete to end of row
        for (size_t Column = Cursor_Column; Column < Columns; Column++)
            Row[Column].Char = u' ';
        break;
    case 0x25: // roll-up captions of 2, 3 or 4 rows
    case 0x26:
    case 0x27:
        Text_Mode = false;
        Rollup_Rows = Second - 0x23;
        Load_Nondisplayed = false;
        break;
    case 0x29: // resume direct captioning
        Text_Mode = false;
        Load_Nondisplayed = false;
        break;
    case 0x2A: // text restart
        // This has to be set before Roll_Up, which chooses the memory to move by it.
        Text_Mode = true;
        Rollup_Rows = Rows;
        Cursor_Row = Rows - 1;
        Pen_Attribute = 0;
        Roll_Up();
        break;
    case 0x2B: // resume text display
        Text_Mode = true;
        break;
    case 0x2C: // erase displayed memory
        Displayed_Memory = {};
        break;
    case 0x22:
    case 0x2D: // carriage return
        Roll_Up();
        break;
    case 0x2E: // erase non-displayed memory
        Nondisplayed_Memory = {};
        break;
    case 0x2F: // end of caption
        Text_Mode = false;
        // The caption shown so far is now in the other memory and stays there until it is erased
        // or overwritten.
        std::swap(Displayed_Memory, Nondisplayed_Memory);
        break;
    default:
        break;
    }
}

/// Moves the rows of the window that ends at the cursor up by one.
void File_Eia608::Roll_Up()
{
    Memory& Rolled = Text_Mode ? Text_Memory : Displayed_Memory;
    // With the cursor in row 14 and 3 rows, the window covers rows 12 to 14. It is cut at the top
    // of the screen, and without a roll-up size it is the cursor's row alone.
    const size_t Above = std::min(Cursor_Row, Rollup_Rows ? Rollup_Rows - 1 : 0);
    const auto Window = std::span(Rolled).subspan(Cursor_Row - Above, Above + 1);
    // The ranges overlap, which is fine for a copy towards the front; the top row of the window is
    // lost.
    std::ranges::copy(Window.subspan(1), Window.begin());
    Window.back() = {};
    Cursor_Column = 0;
}

void File_Eia608::Basic_Write(uint8_t Code)
{
    if (Code != 0x3D)
        Char_Write(Basic_Char(Code));
}

void File_Eia608::Char_Write(char16_t Char)
{
    // Behind a full row the cursor stands at 32, so further characters overwrite the last column
    // instead of leaving the row.
    Cursor_Column = std::min(Cursor_Column, Columns - 1);
    Memory& Written = Text_Mode ? Text_Memory : Caption_Memory();
    Written[Cursor_Row][Cursor_Column++] = {Char, Pen_Attribute};

    if (Is_Filled())
        return;
    Streams_Fill();
    if (Library_Settings::Get().ParseSpeed_Read() < 1.0f)
        Parse_Finish();
}
