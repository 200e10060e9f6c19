#pragma once

#include "Core/Frame_Row.h"

#include <string>
#include <string_view>
#include <vector>

/// What the reports that read the frame rows back have in common.
namespace Report_Text
{
/// The errors that have an event of their own, in the order of their digits.
struct Error_Kind
{
    size_t Digit; ///< counted from 0
    std::string_view Name;
    bool Comment_Is_Padded; ///< its numbers are aligned for the frame table

    constexpr size_t Digit_Column() const { return Column_Error_First + Digit; }
    std::string Id() const { return std::string(1, static_cast<char>('1' + Digit)); }
    std::string Comment(const Frame_Row& Row) const;
};
inline constexpr Error_Kind Error_Kinds[] = {
    {0, "video error concealment", true},
    {1, "audio error code", true},
    {2, "DV timecode incoherency", false},
    {3, "DIF incoherency", false},
    {4, "Arbitrary bit inconsistency", false},
    {5, "Stts fluctuation", false},
};

std::vector<std::string_view> Text_Split(std::string_view Text, char Delimiter); ///< at least one piece
/// Without the mark, Before and After are empty; Between is empty without either mark.
std::string_view Before(std::string_view Text, std::string_view Mark);
std::string_view After(std::string_view Text, std::string_view Mark);
std::string_view Between(std::string_view Text, std::string_view Begin, std::string_view End);
std::string_view Left_Trimmed(std::string_view Text);
std::string_view Right_Trimmed(std::string_view Text);
}
