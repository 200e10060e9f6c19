#pragma once

#include <cstdint>
#include <string>

/// What the loudspeaker mask of an extensible WAVE format says: "Front: L C R, Back: L R, LFE".
/// The two between the centre and the sides are only told by those who count them as centres too.
std::string Channel_Mask_Positions(uint32_t Mask, bool Inner_Are_Centres = false);
/// The same as counts of front, side and back loudspeakers: "3/0/2.1".
std::string Channel_Mask_Counts(uint32_t Mask, bool Inner_Are_Centres = false);
