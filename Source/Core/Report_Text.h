#pragma once

#include "Core/Frame_Row.h"

#include <string>
#include <string_view>

/// What the reports that read the frame rows back have in common.
namespace Report_Text
{
/// What a frame says of an error; empty without it. Its numbers are aligned for the frame table, here they aren't.
std::string Error_Comment(const Frame_Row& Row, size_t Error);
}
