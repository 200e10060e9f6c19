#pragma once

#include "KeruloLib/Dv/DvDif_Event.h"
#include "KeruloLib/Dv/DvDif_Totals.h"

#include <deque>
#include <string>
#include <string_view>

/// The frames of one file as the analysis reported them, in order; the position is the frame number.
class File_Frames
{
public:
    void Add(Event_DvDif_Frame Event);

    size_t Count() const { return Frames.size(); }
    /// Its comment is valid as long as this object.
    const Event_DvDif_Frame& At(size_t Frame) const { return Frames[Frame]; }

    DvDif_Totals Totals; ///< that came behind the last frame

private:
    const char* Comment_Keep(std::string_view Comment);

    std::deque<Event_DvDif_Frame> Frames;
    std::deque<std::string> Comments; ///< blocks that never grow, so that no comment is moved
    std::string_view Comment_Last = "";
};
