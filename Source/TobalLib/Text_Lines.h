#pragma once

#include <string_view>

/// Calls an action with every line that holds a ";", and with the position of the first one. Lines are cut at "\n".
template<class Action_Type>
void Keyed_Lines_Walk(std::u16string_view Text, Action_Type Action)
{
    while (!Text.empty())
    {
        const auto Line = Text.substr(0, Text.find(u'\n'));
        const auto Key_Length = Line.find(u';');
        if (Key_Length != Line.npos)
            Action(Line, Key_Length);
        Text.remove_prefix(Line.size() == Text.size() ? Line.size() : Line.size() + 1);
    }
}
