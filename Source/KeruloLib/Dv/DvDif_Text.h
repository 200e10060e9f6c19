/*
 * Formats numbers, dates, times and lists of counts for the analysis. The pieces keep fixed
 * widths, also for invalid values, so that columns line up as long as the numbers fit.
 */
#pragma once

#include "KeruloLib/Dv/DvDif_Records.h"
#include "TobalLib/Text_String.h"

#include <algorithm>

// Pieces of the analysis' texts.

inline void Number_Append(Text_String& Text, uint64_t Value, size_t Width, char16_t Fill = u' ')
{
    const Text_String Number = Text_String::Number_Make(Value);
    // The smaller of the two is subtracted, so a number wider than Width is written whole instead
    // of wrapping the unsigned difference.
    Text.append(Width - std::min(Width, Number.size()), Fill).append(Number);
}

inline Text_String Number_Padded(uint64_t Value, size_t Width, char16_t Fill = u' ')
{
    Text_String Text;
    Number_Append(Text, Value, Width, Fill);
    return Text;
}

inline Text_String Digits2_Make(uint64_t Value)
{
    return Number_Padded(Value, 2, u'0');
}

inline Text_String Clock_Make(const DvDif_Time_Record& Time)
{
    return Digits2_Make(Time.Hours) + u":" + Digits2_Make(Time.Minutes) + u":" + Digits2_Make(Time.Seconds);
}

inline Text_String Rec_Date_Text(const DvDif_Date_Record& Date)
{
    if (!Date.Valid)
        return u"XXXX-XX-XX";
    // Two-digit years turn at 75: 74 is shown as 2074, 75 as 1975.
    return Digits2_Make(Date.Year < 75 ? 20 : 19) + Digits2_Make(Date.Year) + u"-" + Digits2_Make(Date.Month) + u"-" +
           Digits2_Make(Date.Day);
}

inline Text_String Timecode_Text(const DvDif_Time_Record& Time)
{
    if (!Time.Valid)
        return u"XX:XX:XX:XX";
    return Clock_Make(Time) + (Time.Drop_Frame ? u";" : u":") + Digits2_Make(Time.Frames);
}

inline Text_String Rec_Time_Text(
    const DvDif_Time_Record& Time, const DvDif_System& System, std::u16string_view Placeholder)
{
    if (!Time.Valid)
        return Text_String(Placeholder);
    // The four spaces take the place of the point and three digits.
    if (Time.Frames >= System.Timecode_Rate()) // none recorded, or damaged
        return Clock_Make(Time) + u"    ";
    // Whole milliseconds for each frame: the last frame gives 24 * 40 = 960 or 29 * 33 = 957, so
    // three digits suffice.
    return Clock_Make(Time) + u"." + Number_Padded(Time.Frames * (System.Is_50 ? 40 : 33), 3, u'0');
}

inline Text_String Percent_Make(uint64_t Part, uint64_t Whole)
{
    // Whole must not be 0.
    return Text_String::Number_Make(static_cast<float>(Part) * 100 / static_cast<float>(Whole), 2);
}

/// One item for each count that isn't 0: the number at its width, then what Name_Append adds for its index.
template<class Counts, class Name>
Text_String Counts_Join(const Counts& All, size_t Width, Name Name_Append)
{
    Text_String Text;
    Text.reserve(20 * static_cast<size_t>(std::ranges::count_if(All, [](auto Count) { return Count != 0; })));
    for (size_t Index = 0; Index < All.size(); Index++)
        if (All[Index])
        {
            // Asks the text, not the index, as the first counts may be 0 and skipped. By sequence
            // at width 1, the counts 0, 3, 0, 2 give "3 Dseq=1, 2 Dseq=3".
            if (!Text.empty())
                Text += u", ";
            Number_Append(Text, All[Index], Width);
            Name_Append(Text, Index);
        }
    return Text;
}

/// `     135 "A" errors`
template<class Counts>
Text_String Sta_List_Make(const Counts& All)
{
    return Counts_Join(All, 8, [](Text_String& Text, size_t Sta) {
        Text.append(u" \"").append(Text_String::Number_Make(Sta, 16)).append(u"\" errors");
    });
}

/// ` 9 Dseq=0`
template<class Counts>
Text_String Sequence_List_Make(const Counts& All, size_t Width)
{
    return Counts_Join(All, Width, [](Text_String& Text, size_t Sequence) {
        Text.append(u" Dseq=").append(Text_String::Number_Make(Sequence, 16));
    });
}
