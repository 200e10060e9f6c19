#include "KeruloLib/Dv/File_DvDif.h"

#include "KeruloLib/Video/Caption/File_Eia608.h"

#include <algorithm>

namespace
{
constexpr size_t Id_Size = 3;
constexpr size_t In_Order_Needed = 16;       ///< blocks that tell DV from anything else
constexpr size_t In_Order_Needed_Inside = 3; ///< when a container says that it is DV
}

File_DvDif::File_DvDif()
{
    Fed_Block_Size = DvDif_System::Block_Size;
}

File_DvDif::~File_DvDif() = default;

/// What a block tells of the whole stream.
void File_DvDif::Block_Describe(const uint8_t* Block)
{
    const uint8_t* const Data = Block + Id_Size;
    switch (Block[0] >> 5)
    {
    case Section_Header:
        Header_Block(Data);
        break;
    case Section_Subcode:
        for (size_t Ssyb = 0; Ssyb < 6 && !Tf3; Ssyb++)
            Pack_Dispatch(&Data[8 * Ssyb + 3]);
        break;
    case Section_Vaux:
        for (size_t Pack = 0; Pack < 15 && !Tf2; Pack++)
            Pack_Dispatch(&Data[5 * Pack]);
        break;
    case Section_Audio:
        if (!Tf1)
            Pack_Dispatch(Data);
        break;
    default:
        break;
    }

    const bool Is_Described = Header_Blocks_Seen || System.Is_Told();
    if (!Is_Accepted() && Is_Described && In_Order >= (Is_Subparser ? In_Order_Needed_Inside : In_Order_Needed))
    {
        Parse_Accept();
        if (!Is_Subparser)
            Stream_Field_Set(General_Format, u"DV", Field_Write::Replace);
    }
    if (Is_Accepted() && Block[0] >> 5 == Section_Video && Block[2] == DvDif_System::Sequence_Video_Blocks - 1 &&
        Header_Blocks_Seen >= Header_Blocks_Needed())
    {
        Streams_Fill();
        Is_Enough |= !Analysis_Enabled;
    }
}

void File_DvDif::Header_Block(const uint8_t* Data)
{
    Apt = Data[1] & 0x07;
    Tf1 = Data[2] & 0x80;
    Tf2 = Data[3] & 0x80;
    Tf3 = Data[4] & 0x80;
    if (Tf1 && Tf2)
        Tf1 = Tf2 = Tf3 = false; // recorders that set every flag write valid data nevertheless

    Header_Blocks_Seen++;
}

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
