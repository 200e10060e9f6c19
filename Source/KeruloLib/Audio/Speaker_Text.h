#pragma once

#include "TobalLib/Text_String.h"

#include <cstdint>
#include <span>

/// Loudspeakers on one side of the listener, by the bits of a mask.
struct Speaker_Group
{
    std::u16string_view Name;
    uint16_t Pair = 0;
    uint16_t Single = 0;
    std::u16string_view Single_Text = u" C";
};

/// "Front: L C R, Side: L R, LFE"; the groups are told in their order.
Text_String Speaker_Positions(std::span<const Speaker_Group> Groups, uint16_t Mask);
