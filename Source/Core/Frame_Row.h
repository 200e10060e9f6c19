#pragma once

#include "Core/Analysis_Core.h"
#include "KeruloLib/Dv/DvDif_Errors.h"

#include <array>

/// Columns of a frame's row in every by-frame report. After Error_First come the digits, after Comment_First the
/// comments that belong to them.
enum Frame_Column : size_t
{
    Column_Frame,
    Column_Absolute_Time,
    Column_Timecode,
    Column_Timecode_Flag,
    Column_Rec_Date_Time,
    Column_Rec_Flag,
    Column_Arb,
    Column_Arb_Flag,
    Column_Start,
    Column_End,
    Column_Error_First,
    Column_Comment_First = Column_Error_First + DvDif_Error_Columns,
    Column_Count = Column_Comment_First + DvDif_Error_Columns,
};

/// The cells of one frame, UTF-8. Cells keep their buffers, so that one row serves for a whole file.
class Frame_Row
{
public:
    /// The rates are those of the clip and of its tape.
    void Fill(const Event_DvDif_Frame& Event, size_t Frame, double Frame_Rate, double Tape_Rate);

    int64_t Frame() const { return Frame_Number; }
    /// TAB-separated, without trailing blank cells.
    void Text_Append(std::string& Target) const;
    /// Without leading and trailing spaces.
    std::string_view Cell(size_t Column) const;
    bool Cell_Is(size_t Column, std::string_view Text) const { return Cell(Column) == Text; }
    bool Cell_Is_Filled(size_t Column) const { return !Cell(Column).empty(); }

private:
    void Timecode_Fill(const Event_DvDif_Frame& Event);
    void Rec_Date_Time_Fill(const Event_DvDif_Frame& Event, double Tape_Rate);
    void Comment_Fill(const char* Comment);

    std::array<std::string, Column_Count> Cells;
    int64_t Frame_Number = 0;
    bool Has_Comment = false;
};
