#include "KeruloLib/Dv/File_DvDif.h"

#include "KeruloLib/Video/Caption/File_Eia608.h"

#include <utility>

namespace
{
constexpr size_t Id_Size = 3;
constexpr size_t In_Order_Needed = 16;       ///< blocks that tell DV from anything else
constexpr size_t In_Order_Needed_Inside = 3; ///< when a container says that it is DV
}

File_DvDif::File_DvDif()
{
    Fed_Block_Size = Block_Size;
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

    const bool Is_Described = Header_Blocks_Seen || Is_System_Told();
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
    Is_50 = (Data[0] & 0x80) || (Headers_Overruled && Pack_Is_50);
    Apt = Data[1] & 0x07;
    Tf1 = Data[2] & 0x80;
    Tf2 = Data[3] & 0x80;
    Tf3 = Data[4] & 0x80;
    if (Tf1 && Tf2)
        Tf1 = Tf2 = Tf3 = false; // recorders that set every flag write valid data nevertheless

    Header_Blocks_Seen++;
    System_Update();
}

/// A tape may go on in another system, with other frames. One damaged pack doesn't tell so.
void File_DvDif::System_Follow(uint8_t Told)
{
    static constexpr uint8_t Packs_Convincing = 5;
    if (Told == System_Told)
        System_Other_Packs = 0;
    else if (Told != std::exchange(System_Other, Told))
        System_Other_Packs = 1;
    else if (++System_Other_Packs >= Packs_Convincing)
    {
        System_Told = Told;
        Is_50 = Told & 0x20;
        Fsc_Seen = Fsp_Zero_Seen = false;
        System_Update();
    }
}

/// A frame goes on behind its tenth sequence. When the source packs say 50 Hz too it is PAL: some recorders write the
/// headers of 525/60 on it.
void File_DvDif::Headers_Overrule()
{
    if (Is_50 || !Pack_Is_50)
        return;
    Is_50 = Headers_Overruled = true;
    System_Told |= 0x20;
    System_Update();
}

void File_DvDif::System_Update()
{
    const uint8_t Signal = Is_System_Told() ? System_Told & 0x1F : DvDif_System::Signal_Unknown;
    System = &DvDif_System_Find(Is_50, Signal, Fsc_Seen, Fsp_Zero_Seen);
}
