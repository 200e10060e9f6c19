#include "Core/Report_Text.h"

namespace Report_Text
{
namespace
{
void Every_Replace(std::string& Text, std::string_view Searched, std::string_view Replacement)
{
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

std::string_view Before(std::string_view Text, std::string_view Mark)
{
    const size_t Pos = Text.find(Mark);
    return Pos == std::string_view::npos ? std::string_view() : Text.substr(0, Pos);
}

std::string_view After(std::string_view Text, std::string_view Mark)
{
    const size_t Pos = Text.find(Mark);
    return Pos == std::string_view::npos ? std::string_view() : Text.substr(Pos + Mark.size());
}

std::string_view Between(std::string_view Text, std::string_view Begin, std::string_view End)
{
    return Before(After(Text, Begin), End);
}
}
