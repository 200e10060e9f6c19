/*
 * Turns a mask into text, group by group: the name, then L, the single speaker's text and R, each
 * as its bits are set; a group with no bit set is left out.
 */
#include "KeruloLib/Audio/Speaker_Text.h"

Text_String Speaker_Positions(std::span<const Speaker_Group> Groups, uint16_t Mask)
{
    Text_String Text;
    for (const auto& Group : Groups)
    {
        const bool Has_Pair = Mask & Group.Pair;
        const bool Has_Single = Mask & Group.Single;
        if (!Has_Pair && !Has_Single)
            continue;
        if (&Group != Groups.data())
            Text += u", ";
        Text += Group.Name;
        if (Has_Pair)
            Text += u" L";
        if (Has_Single)
            Text += Group.Single_Text;
        if (Has_Pair)
            Text += u" R";
    }
    return Text;
}
