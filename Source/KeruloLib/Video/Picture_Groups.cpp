/*
 * Cuts the types at each I, names the groups by their distances, and gives the first name if
 * enough of the others agree with it.
 */
#include "KeruloLib/Video/Picture_Groups.h"

#include <algorithm>
#include <vector>

Text_String Picture_Groups_Name(std::u16string_view Types, uint64_t Frame_Count, bool Is_Long)
{
    std::vector<Text_String> Groups;
    size_t Largest_M = 0;
    size_t Begin = Types.find(u'I');
    const size_t First = Begin;
    while (Begin != Text_None)
    {
        const size_t End = Types.find(u'I', Begin + 1);
        if (End == Text_None)
            break;
        Text_String Group;
        // Without a P the search gives the largest size_t, which isn't below End, so M is left
        // out.
        if (const size_t P = Types.find(u'P', Begin); P < End)
        {
            Group = u"M=" + Text_String::Number_Make(P - Begin) + u", ";
            Largest_M = std::max(Largest_M, P - Begin);
        }
        Groups.push_back(Group + u"N=" + Text_String::Number_Make(End - Begin));
        Begin = End;
    }
    // The last one may be cut short.
    if (!Groups.empty() && Largest_M + (Begin - First) > Frame_Count)
        Groups.pop_back();
    if (Groups.empty())
        return {};
    // Up to two groups may differ from the first in a long stream, none in others.
    const auto Others = std::ranges::count_if(Groups, [&](const auto& Group) { return Group != Groups.front(); });
    return !Others || (Others <= 2 && Is_Long) ? Groups.front() : Text_String();
}
