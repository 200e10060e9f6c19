#pragma once

#include "KeruloLib/Dv/DvDif_Judge.h"

// What the totals of the frame analysis say, in rows and in the texts that hosts read: "&" is their line break, TAB
// stands between columns.

/// An error that some frames have; each audio channel has a row of its own.
struct DvDif_Error_Row
{
    size_t Error;       ///< in DvDif_Errors
    size_t Channel = 0; ///< counted from 1
    uint64_t Frames = 0;
    uint64_t Blocks = 0; ///< and what they are, when the error has details
    Text_String Blocks_List = {};
};
std::vector<DvDif_Error_Row> Error_Rows_Make(const DvDif_Totals& Totals);

/// A range as it is shown, its recording times with their dates.
struct DvDif_Range_Row
{
    uint64_t First_Frame;
    uint64_t Last_Frame;
    Text_String Begin; ///< time since the beginning of the stream
    Text_String Timecode_First;
    Text_String Timecode_Last;
    Text_String Recorded_First;
    Text_String Recorded_Last;
};
/// Empty when nothing tells when the stream was recorded: only recordings of a camera have ranges.
std::vector<DvDif_Range_Row> Range_Rows_Make(const DvDif_Totals& Totals, double Frame_Rate);

struct DvDif_Summary
{
    Text_String Counts; ///< of the frames with errors
    Text_String All;    ///< these, the ranges and the percentages
};
DvDif_Summary Summary_Make(const DvDif_Totals& Totals, double Frame_Rate);

/// The titles of a frame's columns.
extern const std::u16string_view Frame_Line_Titles;
Text_String Frame_Line_Make(uint64_t Number, const DvDif_Frame_Record& Frame, const DvDif_Verdict& Verdict);
/// The last columns of it, which the event has too.
Text_String Comments_Line_Make(const DvDif_Verdict& Verdict);
