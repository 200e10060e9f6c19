#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// Closed captions of one video field (CEA-608): each buffer is one pair of bytes.
///
/// The decoder follows the captions in its memories, but all it tells is that there are some: it is filled from the
/// first character on.
class File_Eia608 : public File__Analyze
{
public:
    File_Eia608();

    static constexpr size_t Rows = 15;
    static constexpr size_t Columns = 32;

    struct Cell
    {
        char16_t Char = u' ';
        uint8_t Attribute = 0; ///< the pen it was written with
    };
    using Memory = std::array<std::array<Cell, Columns>, Rows>;

    const Memory& Displayed_Read() const { return Displayed_Memory; }
    const Memory& Text_Read() const { return Text_Memory; }

protected:
    void Input_Jumped() override;
    void Buffer_Parse() override;
    void Streams_Populate() override;

private:
    static constexpr uint8_t Pen_Underline = 0x10;
    static constexpr uint8_t Pen_Italics = 0x20;

    void Pair_Read(uint8_t First, uint8_t Second);
    void Xds_Gather(uint8_t First, uint8_t Second);
    void Control_Dispatch(uint8_t Code, uint8_t Second);
    void Preamble_Read(uint8_t Code, uint8_t Second);
    void Midrow_Read(uint8_t Second);
    void Miscellaneous_Read(uint8_t Second);
    void Roll_Up();
    void Basic_Write(uint8_t Code);
    void Char_Write(char16_t Char);

    Memory& Caption_Memory() { return Load_Nondisplayed ? Nondisplayed_Memory : Displayed_Memory; }

    std::vector<uint8_t> Xds_Buffer; ///< the packet of extended data service being gathered
    Memory Displayed_Memory;
    Memory Nondisplayed_Memory;
    Memory Text_Memory;
    bool Text_Mode = false;
    bool Load_Nondisplayed = false;
    uint8_t Pen_Attribute = 0; ///< the colour, with Pen_Underline and Pen_Italics
    size_t Cursor_Column = 0;  ///< Columns: past the last one
    size_t Cursor_Row = Rows - 1;
    size_t Rollup_Rows = 0;
    std::array<uint8_t, 2> Last_Control = {};
};
