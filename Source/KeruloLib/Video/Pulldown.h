#pragma once

#include <string_view>

/// How film was fitted to the frame rate of television.
struct Pulldown
{
    std::u16string_view Name;
    double Frames_Kept; ///< of the rate of television
};

/// Looks for a pattern in the fields of frames as they are shown: for each "T" or "B", whichever is first, and "3" when
/// that one is repeated, else "2". Null when there is none.
const Pulldown* Pulldown_Find(std::string_view Fields);
