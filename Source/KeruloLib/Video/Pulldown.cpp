/*
 * Searches the text of fields for two cycles of repeated fields and gives a pointer into a static
 * table, which stays valid.
 */
#include "KeruloLib/Video/Pulldown.h"

#include <algorithm>

const Pulldown* Pulldown_Find(std::string_view Fields)
{
    // A field of every twelfth frame is repeated, or of every other one.
    static constexpr struct
    {
        std::string_view Patterns[2];
        // Four frames of "T2T3B2B3" fill ten fields, as many as five frames have: 24 of 30.
        Pulldown Found;
    } Pulldowns[] = {
        {{"T2T2T2T2T2T2T2T2T2T2T2T3B2B2B2B2B2B2B2B2B2B2B2B3", "B2B2B2B2B2B2B2B2B2B2B2B3T2T2T2T2T2T2T2T2T2T2T2T3"},
            {u"2:2:2:2:2:2:2:2:2:2:2:3 Pulldown", 24.0 / 25}},
        {{"T2T3B2B3T2T3B2B3", "B2B3T2T3B2B3T2T3"}, {u"2:3 Pulldown", 24.0 / 30}},
    };
    for (const auto& Row : Pulldowns)
        if (std::ranges::any_of(Row.Patterns, [&](auto Pattern) { return Fields.find(Pattern) != Fields.npos; }))
            return &Row.Found;
    return nullptr;
}
