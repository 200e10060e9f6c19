#pragma once

#include "KeruloLib/Dv/DvDif_Event.h"
#include "KeruloLib/Dv/DvDif_Totals.h"

#include <deque>
#include <string>
#include <string_view>
#include <vector>

/// The frames of one file as the analysis reported them, in order; the position is the frame number.
class File_Frames
{
public:
    void Add(Event_DvDif_Frame Event);

    size_t Count() const { return Blocks.empty() ? 0 : (Blocks.size() - 1) * Block_Frames + Blocks.back().size(); }
    /// Its comment is valid as long as this object.
    const Event_DvDif_Frame& At(size_t Frame) const { return Blocks[Frame / Block_Frames][Frame % Block_Frames]; }

    DvDif_Totals Totals; ///< that came behind the last frame

private:
    static constexpr size_t Block_Frames = 8192;

    const char* Comment_Keep(std::string_view Comment);

    // Large blocks that never grow: neither frames nor comments are moved, or allocated one by one.
    std::vector<std::vector<Event_DvDif_Frame>> Blocks;
    std::deque<std::string> Comments;
    std::string_view Comment_Last = "";
};
