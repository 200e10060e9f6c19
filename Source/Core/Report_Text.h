#pragma once

#include "Core/Frame_Row.h"

#include <string>
#include <string_view>

/// What the reports that read the frame rows back have in common.
namespace Report_Text
{
/// What a frame says of an error; empty without it. Its numbers are aligned for the frame text, here they aren't.
std::string Error_Comment(const Frame_Row& Row, size_t Error);

/// A cell that doesn't follow from the frame before, and the cell that tells it.
struct Jump
{
    bool Is_In(const Frame_Row& Row) const { return Row.Cell_Is(Flag_Column, Flag); }

    Frame_Column Column;
    Frame_Column Flag_Column;
    std::string_view Flag;
    std::string_view Id; ///< in the XML report
    std::string_view Name;
};
inline constexpr Jump Jumps[] = {
    {Column_Timecode, Column_Timecode_Flag, "N", "NTC", DvDif_Jump::Timecode},
    {Column_Timecode, Column_Timecode_Flag, "R", "RTC", DvDif_Jump::Timecode_Repeated},
    {Column_Rec_Date_Time, Column_Rec_Flag, "N", "NRT", DvDif_Jump::Rec_Time},
    {Column_Arb, Column_Arb_Flag, "N", "NAB", DvDif_Jump::Arb},
    {Column_Arb, Column_Arb_Flag, "R", "RAB", DvDif_Jump::Arb_Repeated},
};
}
