#pragma once

#include "Core/Frame_Row.h"

#include <string>
#include <string_view>
#include <vector>

/// What the reports that read the frame rows back have in common.
namespace Report_Text
{
/// What a frame says of an error; empty without it. Its numbers are aligned for the frame table, here they aren't.
std::string Error_Comment(const Frame_Row& Row, size_t Error);

std::vector<std::string_view> Text_Split(std::string_view Text, char Delimiter); ///< at least one piece
/// Without the mark, Before and After are empty; Between is empty without either mark.
std::string_view Before(std::string_view Text, std::string_view Mark);
std::string_view After(std::string_view Text, std::string_view Mark);
std::string_view Between(std::string_view Text, std::string_view Begin, std::string_view End);
std::string_view Left_Trimmed(std::string_view Text);
std::string_view Right_Trimmed(std::string_view Text);
}
