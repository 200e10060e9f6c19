#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// "TFF" or "BFF" when the pictures of a stream agree on which field comes first, else empty.
std::u16string_view Field_Order_Name(uint64_t Top_First_Count, uint64_t Bottom_First_Count);

/// Says in the current Video stream how its pictures are scanned ("Progressive", "Interlaced" ...) and, unless it is
/// empty, in which order their fields are shown. "Interlacement" has both in one text.
void Video_Scan_Set(File__Analyze& Parser, std::u16string_view Type, std::u16string_view Order = {},
    Field_Write Write = Field_Write::Append);
