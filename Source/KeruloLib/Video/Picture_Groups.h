#pragma once

#include "TobalLib/Text_String.h"

/// The distances between I and P pictures and between I pictures ("M=3, N=12"), when the groups are alike; else an
/// empty text. The types are those of the frames in the order in which they are shown. In a long stream a few groups
/// may differ.
Text_String Picture_Groups_Name(std::u16string_view Types, uint64_t Frame_Count, bool Is_Long);
