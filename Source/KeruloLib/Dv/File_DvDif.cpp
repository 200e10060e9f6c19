#include "KeruloLib/Dv/File_DvDif.h"

#include "KeruloLib/Video/Caption/File_Eia608.h"

#include <algorithm>

File_DvDif::File_DvDif()
{
    Fed_Block_Size = DvDif_System::Block_Size;
}

File_DvDif::~File_DvDif() = default;

bool File_DvDif::Analysis_Is_On()
{
    if (!Analysis_Enabled)
        Analysis_Enabled = Analysis_Is_Asked();
    return Analysis_Enabled;
}

/// A later track whose data came sooner gives way as long as none of its frames was found. Then it is too late: the
/// host may have heard of them.
void File_DvDif::Track_Begin(std::span<const Track_Place> Tracks, bool Is_Listed)
{
    const size_t Own = std::ranges::find(Tracks, this, &Track_Place::Parser)->Place;
    Track_First = std::ranges::none_of(Tracks, [&](const Track_Place& Track) {
        const File_DvDif& Other = *Track.Parser;
        if (!Other.Track_Begun)
            return Is_Listed && Track.Place < Own;
        return Other.Track_First && (Track.Place <= Own || Other.Frames_Found);
    });
    Track_Begun = true;
    for (const Track_Place& Track : Tracks)
        if (Track_First && Track.Parser != this)
            Track.Parser->Track_First = Track.Parser->Analysis_Enabled = false;
}
