#include "KeruloLib/Dv/File_DvDif.h"

#include "KeruloLib/Video/File_Eia608.h"

#include <utility>

namespace
{
constexpr uint64_t Null_Block = static_cast<uint64_t>(-1); ///< code of a block whose ID bytes are all 0
constexpr size_t Id_Size = 3;
}

File_DvDif::File_DvDif()
{
    Element_Size_Usual = Block_Size / 2; // a tape may begin with hours of NULL blocks
}

File_DvDif::~File_DvDif() = default;

void File_DvDif::Span_Header_Read()
{
    Section = Section_None;
    if (Span_Left() < Block_Size)
    {
        Span_Wait_More();
        return;
    }
    if (!Buffer_Peek_Int24BE())
    {
        Span_Code_Set(Null_Block);
        Span_Length_Set(Block_Size);
        return;
    }

    const auto Id = Buffer_Read_Span(Id_Size);
    Section = Id[0] >> 5;
    Dseq = Id[1] >> 4;
    Fsc = Id[1] & 0x08;
    Fsp = Id[1] & 0x04;
    Dbn = Id[2];
    Span_Code_Set(Section);
    Span_Length_Set(Block_Size);
}

void File_DvDif::Span_Data_Read()
{
    const bool Is_After_Gap = std::exchange(Gap_Seen, Section == Section_None);
    if (Section == Section_None)
        return;

    Fsc_Seen |= Fsc && Video_Stype; // type 0 has one DIF channel: a damaged block
    Fsp_Zero_Seen |= !Fsp;
    if (!Is_Accepted() && !Is_Subparser && !Order_Check()) // a container knows what it holds
    {
        if (!Is_After_Gap) // and a tape may begin with a frame full of holes
            Span_Data_Short();
        return;
    }
    const auto Data = Buffer_Read_Span(Block_Size - Id_Size);
    if (!Span_Is_Healthy())
        return;

    switch (Section)
    {
    case Section_Header:
        Header_Block(Data.data());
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
            Pack_Dispatch(Data.data());
        break;
    case Section_Video:
        Video_Block();
        break;
    default:
        break;
    }
}

/// Whether a block may follow those before it. It tells DV from anything else, so it only matters until the stream is
/// accepted, and not where a container says that it is DV; a damaged stream has its blocks in any order.
bool File_DvDif::Order_Check()
{
    bool Is_In_Order = true;
    if (Header_Seen)
    {
        Is_In_Order = Dseq || Dseq == Dseq_Last || Dseq_Last == Sequences(Dsf) - 1;
        Dseq_Last = Dseq;
    }

    if (Section <= Section_Video)
    {
        static constexpr std::array<uint8_t, 5> Block_Counts = {1, 2, 3, Audio_Blocks, Video_Blocks};
        const uint8_t Expected = Dbn_Last[Section] + 1;
        const bool Is_Next = Dbn == (Expected == Block_Counts[Section] ? 0 : Expected);
        switch (Section)
        {
        case Section_Header:
            Is_In_Order &= !Dbn && Section_Last == Section_Video;
            break;
        case Section_Audio:
            Is_In_Order &= Is_Next && Section_Last == (Dbn ? Section_Video : Section_Vaux);
            break;
        case Section_Video:
            Is_In_Order &= Is_Next && (Section_Last == Section_Audio || Section_Last == Section_Video);
            break;
        default:
            Is_In_Order &= Is_Next && Section_Last == (Dbn ? Section : Section - 1);
            break;
        }
    }
    Section_Last = Section;
    Dbn_Last[Section] = Dbn;
    return Is_In_Order;
}

void File_DvDif::Header_Block(const uint8_t* Data)
{
    Dsf = Data[0] & 0x80;
    Apt = Data[1] & 0x07;
    Tf1 = Data[2] & 0x80;
    Tf2 = Data[3] & 0x80;
    Tf3 = Data[4] & 0x80;
    if (Tf1 && Tf2)
        Tf1 = Tf2 = Tf3 = false; // recorders that set every flag write valid data nevertheless

    Header_Seen = true;
    Header_Blocks_Seen++;
    Dseq_Last = static_cast<uint8_t>(Sequences(Dsf) - 1);
    Frame_Bytes = Sequences(Dsf) * 150 * Block_Size;
}

void File_DvDif::Video_Block()
{
    if (Dbn != Video_Blocks - 1)
        return;

    if (!Is_Accepted())
    {
        Parse_Accept();
        if (!Is_Subparser)
            Stream_Field_Set(General_Format, u"DV", Field_Write::Replace);
        Frames_Held_Send();
    }
    if (Is_Filled() || Header_Blocks_Seen < Header_Blocks_Needed())
        return;
    if (Analysis_Is_On())
        Streams_Fill();
    else
        Parse_Finish();
}
