/*
 * Takes an error's comment from a frame row and strips the blanks that align its numbers.
 */
#include "Core/Report_Text.h"

namespace Report_Text
{
namespace
{
void Every_Replace(std::string& Text, std::string_view Searched, std::string_view Replacement)
{
    // Pos stays put after a replacement, so three blanks become two, then one.
    for (size_t Pos = Text.find(Searched); Pos != std::string::npos; Pos = Text.find(Searched, Pos))
        Text.replace(Pos, Searched.size(), Replacement);
}
}

std::string Error_Comment(const Frame_Row& Row, size_t Error)
{
    std::string Text(Row.Cell(Column_Comment_First + Error));
    Every_Replace(Text, "  ", " ");
    Every_Replace(Text, "( ", "(");
    return Text;
}
}
