#pragma once

#include "TobalLib/Text_String.h"

// Pieces of the analysis' texts.

inline Text_String Number_Padded(uint64_t Value, size_t Width, char16_t Fill = u' ')
{
    Text_String Text = Text_String::Number_Make(Value);
    if (Text.size() < Width)
        Text.insert(0, Width - Text.size(), Fill);
    return Text;
}

inline Text_String Digits2_Make(uint64_t Value)
{
    return Number_Padded(Value, 2, u'0');
}

inline Text_String Percent_Make(uint64_t Part, uint64_t Whole)
{
    return Text_String::Number_Make(static_cast<float>(Part) * 100 / static_cast<float>(Whole), 2);
}

/// One item for each count that isn't 0, made from its index and itself.
template<class Counts, class Make>
Text_String Counts_Join(const Counts& All, Make Item_Make)
{
    Text_String Text;
    for (size_t Index = 0; Index < All.size(); Index++)
        if (All[Index])
        {
            if (!Text.empty())
                Text += u", ";
            Text += Item_Make(Index, All[Index]);
        }
    return Text;
}

/// `     135 "A" errors`
template<class Counts>
Text_String Sta_List_Make(const Counts& All)
{
    return Counts_Join(All, [](size_t Sta, uint64_t Count) {
        return Number_Padded(Count, 8) + u" \"" + Text_String::Number_Make(Sta, 16) + u"\" errors";
    });
}

/// ` 9 Dseq=0`
template<class Counts>
Text_String Sequence_List_Make(const Counts& All, size_t Width)
{
    return Counts_Join(All, [Width](size_t Sequence, uint64_t Count) {
        return Number_Padded(Count, Width) + u" Dseq=" + Text_String::Number_Make(Sequence, 16);
    });
}
