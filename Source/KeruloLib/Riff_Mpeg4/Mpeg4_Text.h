#pragma once

#include "TobalLib/Text_String.h"

// Texts of the codes that QuickTime and MPEG-4 files use.

Text_String Handler_Vendor_Name(uint32_t Code);
Text_String Codec_Vendor_Name(uint32_t Code);

/// Three letters packed in 15 bits (ISO 639-2/T), or a number of the classic Mac OS; empty when not specified.
Text_String Language_Code_Text(uint16_t Code);

/// Text in the script that the classic Mac OS had for a language, though newer programs write UTF-8 there. In any other
/// language it has no declared encoding.
Text_String Classic_Text_Make(std::string_view Bytes, uint16_t Language = 0);

/// A date given in seconds since 1904; empty before 1970, where only clocks that were never set are.
Text_String Date_Sec1904_Make(uint64_t Seconds);
