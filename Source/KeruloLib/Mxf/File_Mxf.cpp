#include "KeruloLib/Mxf/File_Mxf.h"

#include "KeruloLib/Dv/DvDif_Layout.h"
#include "KeruloLib/Framework/Known_Signatures.h"
#include "TobalLib/Path_Text.h"

#include <algorithm>
#include <string_view>

using namespace std::string_view_literals;

namespace
{
constexpr size_t Key_Size = 16;
constexpr size_t Header_Minimum = Key_Size + 1;
constexpr size_t Header_Maximum = Key_Size + 9;
constexpr size_t Run_In_Maximum = 65536;
constexpr auto Key_Begin = "\x06\x0E\x2B\x34"sv;
constexpr auto Partition_Begin = "\x06\x0E\x2B\x34\x02\x05\x01"sv;

// The codes of the elements.
constexpr uint64_t Element_Other = 0;
constexpr uint64_t Element_Partition = 1;
constexpr uint64_t Element_Primer = 2;
constexpr uint64_t Element_Set = 3;
constexpr uint64_t Element_Essence = 4;
constexpr uint64_t Essence_Piece = 5;
constexpr uint64_t Essence_Endless = 6; ///< a piece of one whose length isn't known

/// Avid's editors have keys of their own for it.
bool Key_Is_Essence(uint64_t Key_End)
{
    return Key_End >> 32 == 0x0D010301 || Key_End >> 32 == 0x0E040301;
}

/// Structural metadata, essence, and fill. Compressed video holds the first four bytes of a key by chance, not these.
bool Key_Is_Structural(uint64_t Key_End)
{
    const uint64_t Category = Key_End >> 40;
    return (Category >= 0x0D0101 && Category <= 0x0D0103) || Category == 0x030102 || Key_Is_Essence(Key_End);
}

/// The registry keeps a version in the eighth byte, which doesn't count.
uint64_t Element_Code_Of(uint32_t Category, uint64_t Key_End)
{
    switch (Category)
    {
    case 0x010201:
        return Key_Is_Essence(Key_End) ? Element_Essence : Element_Other;
    case 0x020501:
        if (Key_End >> 24 == 0x0D01020101)
        {
            const auto Kind = static_cast<uint8_t>(Key_End >> 16);
            return Kind >= 2 && Kind <= 4 ? Element_Partition : Kind == 5 ? Element_Primer : Element_Other;
        }
        return Element_Other;
    case 0x025301:
        return Key_End >> 16 == 0x0D0101010101 ? Element_Set : Element_Other;
    default:
        return Element_Other;
    }
}
}

const Element_Table<File_Mxf> File_Mxf::Elements = {
    {Element_Partition, &File_Mxf::Partition_Read},
    {Element_Primer, &File_Mxf::Primer_Read},
    {Element_Set, &File_Mxf::Set_Read},
    {Element_Essence, &File_Mxf::Essence_Begin, {{Essence_Piece, &File_Mxf::Essence_Feed, Element_Wait::Header}}},
    {Essence_Endless, &File_Mxf::Essence_Feed, Element_Wait::Header},
};

File_Mxf::File_Mxf()
{
    Whole_Element_Wanted = false; // the essence is most of a file
}

File_Mxf::~File_Mxf() = default;

/// Lists of signatures hold the key too; a partition tells its version, 1, behind its length.
bool File_Mxf::Partition_Version_Check(size_t Begin) const
{
    const size_t Length = Begin + Key_Size;
    if (Length >= Buffer_Length)
        return false;
    const size_t Length_Size = Buffer_Data[Length] < 0x80 ? 0 : Buffer_Data[Length] & 0x7F;
    const size_t Version = Length + 1 + Length_Size;
    return Length_Size <= 8 && Version + 2 <= Buffer_Length && Integer_BE<2>(Buffer_Data + Version) == 1;
}

/// A file begins with a partition; some bytes of something else may stand before it.
bool File_Mxf::File_Header_Probe()
{
    const std::string_view Bytes(
        reinterpret_cast<const char*>(Buffer_Data), std::min(Buffer_Length, Run_In_Maximum + Key_Size));
    for (size_t Begin = 0; (Begin = Bytes.find(Partition_Begin, Begin)) != Bytes.npos; Begin++)
        if (Bytes.size() - Begin >= Key_Size &&
            Element_Code_Of(0x020501, Integer_BE<8>(Buffer_Data + Begin + 8)) == Element_Partition)
        {
            if (Begin && (Holder_Signature_Check({Buffer_Data, Buffer_Length}) || !Partition_Version_Check(Begin)))
                break;
            Begin_Accept();
            return true;
        }
    const size_t Zeros = Zeros_Begin();
    if (Buffer_Length < std::min<uint64_t>(Zeros + Run_In_Maximum + Key_Size, Input_Size))
        return false;
    const bool Has_Sets = Sets_Follow(Bytes);
    if (!(Has_Sets || Dv_Follows(Zeros)) || Holder_Signature_Check({Buffer_Data, Buffer_Length}))
    {
        Parse_Reject();
        return true;
    }
    Begin_Accept();
    if (!Has_Sets)
    {
        // Nothing is left that tells how many frames there were.
        Completeness.Part_Lose();
    }
    return true;
}

void File_Mxf::Begin_Accept()
{
    Parse_Accept();
    Stream_Field_Set(General_Format, u"MXF");
}

/// Damage may have taken the partition; then the sets of its header metadata still follow one another.
bool File_Mxf::Sets_Follow(std::string_view Bytes)
{
    for (size_t Begin = 0; (Begin = Bytes.find(Key_Begin, Begin)) != Bytes.npos; Begin++)
    {
        if (Bytes.size() - Begin < Header_Maximum)
            break;
        const auto Set = Header_At(Begin);
        const size_t Left = Bytes.size() - Begin - Set.Size;
        if (Set.Size && Set.Code == Element_Set && Set.Value_Size < Left &&
            Bytes.substr(Bytes.size() - Left + Set.Value_Size).starts_with(Key_Begin))
            return true;
    }
    return false;
}

/// How many bytes damage took from the beginning of a file that is MXF by its name.
size_t File_Mxf::Zeros_Begin() const
{
    constexpr size_t Zeros_Maximum = 768 * 1024;
    if (Path_Extension_Copy(Input_Name).Case_Lower() != u"mxf")
        return 0;
    return Zeros_Count({Buffer_Data, std::min(Buffer_Length, Zeros_Maximum)});
}

/// When nothing is left of the header metadata there is the essence.
bool File_Mxf::Dv_Follows(size_t Zeros) const
{
    const std::span Rest(Buffer_Data + Zeros, Buffer_Length - Zeros);
    return Zeros >= Lost_Sector_Size && DvDif_Blocks_Find(Rest) < Rest.size();
}

// ---- Elements

/// Between two elements may stand what damage left of others.
void File_Mxf::Span_Header_Read()
{
    if (Span_Level > 2)
    {
        Piece_Header_Read();
        return;
    }

    const size_t Left = Span_Left();
    const bool Is_Rest = Span_Is_Complete();
    const size_t Needed = Is_Rest ? Header_Minimum : DvDif_Blocks_Follow_Size + 1;
    if (Left < Needed && !Is_Rest)
    {
        Span_Wait_More();
        return;
    }
    const std::string_view Bytes(reinterpret_cast<const char*>(Buffer_Data + Buffer_Cursor), Left);
    const size_t End = Left - std::min(Left, Needed - 1);
    Element_Header Header = {};
    size_t Offset = 0;
    for (; Offset < End; Offset++)
    {
        Offset = std::min(Bytes.find(Key_Begin, Offset), End);
        if (Offset < End && (Header = Header_At(Offset)).Size &&
            (!Essence_Is_Endless || Key_Is_Structural(Header.Key_End)))
            break;
        Header = {};
    }
    if (Offset || !Header.Size)
    {
        if (!Essence_Is_Endless && Headless_Begin(Bytes.substr(0, Header.Size ? Offset : Left), Header.Size || Is_Rest))
            return;
        Span_Code_Set(Essence_Is_Endless ? Essence_Endless : Element_Other);
        Span_Length_Set(Header.Size || !Is_Rest ? Offset : Left);
        return;
    }
    Element_Begin(Header);
}

void File_Mxf::Element_Begin(const Element_Header& Header)
{
    Element = Header;
    Essence_Is_Endless = Element.Code == Element_Essence && Element.Value_Size == Unknown;
    Span_Offset = Element.Size;
    Essence_Data_Begin = Span_Position();
    Span_Code_Set(Element.Code);
    Completeness.Element_Begin(1, Essence_Data_Begin, Element.Value_Size);
    const auto Size = Essence_Is_Endless ? 0 : Element.Value_Size;
    Span_Length_Set(Size > Unknown - Element.Size ? Unknown : Element.Size + Size);
}

/// DV whose header is lost, among bytes that no element begins in. It ends where they do. When that is farther than
/// a frame is long it is a clip, whose first frame may have lost more than the header.
bool File_Mxf::Headless_Begin(std::string_view Bytes, bool Is_Whole)
{
    const uint64_t Position = Buffer_Origin + Buffer_Cursor;
    const auto Rest = Bytes.substr(1); // something is left of the header
    size_t Begin = Headless_Found > Position
                       ? Headless_Found - Position
                       : 1 + DvDif_Blocks_Find({reinterpret_cast<const uint8_t*>(Rest.data()), Rest.size()});
    Headless_Found = 0;
    if (Begin >= Bytes.size())
        return false;
    constexpr size_t Lead_Maximum = 256 * 1024;
    if (Begin > Lead_Maximum)
    {
        Span_Code_Set(Element_Other);
        Span_Length_Set(Begin - Lead_Maximum);
    }
    else if (Is_Whole)
        Element_Begin({Begin, Element_Essence, Bytes.size() - Begin, Dv_Number()});
    else if (Bytes.size() - Begin <= DvDif_Frame_Largest)
    {
        Headless_Found = Position + Begin;
        Span_Wait_More();
    }
    else
    {
        // The zeros end anywhere within a block.
        while (Begin > 2 * DvDif_System::Block_Size &&
               Bytes.substr(Begin - 2 * DvDif_System::Block_Size, DvDif_System::Block_Size).find_first_not_of('\0') ==
                   Bytes.npos)
            Begin -= DvDif_System::Block_Size;
        Element_Begin({Begin, Element_Essence, Unknown, Dv_Number()});
    }
    return true;
}

/// Damage must not make an element that takes the rest of the file with it.
File_Mxf::Element_Header File_Mxf::Header_At(size_t Offset)
{
    const uint8_t* const Key = Buffer_Data + Buffer_Cursor + Offset;
    const size_t Left = Span_Left() - Offset;
    constexpr uint8_t Categories = 4; ///< of keys (SMPTE ST 336)
    if (!Key[4] || Key[4] > Categories)
        return {};
    Element_Header Header = {Header_Minimum, 0, Key[Key_Size], Integer_BE<8>(Key + 8)};
    Header.Code = Element_Code_Of(static_cast<uint32_t>(Integer_BE<4>(Key + 4) >> 8), Header.Key_End);
    if (Header.Value_Size & 0x80)
    {
        const size_t Count = Header.Value_Size & 0x7F;
        if (Count > 8 || Count > Left - Header_Minimum)
            return {};
        Header.Size += Count;
        Header.Value_Size = 0;
        for (size_t Byte = Header_Minimum; Byte < Header.Size; Byte++)
            Header.Value_Size = Header.Value_Size << 8 | Key[Byte];
    }

    const uint64_t Begin = Buffer_Origin + Buffer_Cursor + Offset + Header.Size;
    if (Header.Code != Element_Essence)
    {
        if (Header.Value_Size <= Input_Size - std::min(Input_Size, Begin))
            return Header;
        Completeness.Element_Begin(1, Begin, Header.Value_Size); // unless others follow
        return {};
    }
    const auto Number = static_cast<uint32_t>(Header.Key_End);
    if (!(Number >> 8 & 0xFF))
        return {}; // every kind of essence has a number; zeros took it
    // The length is written last: an interrupted recording has none. Without any data the next element follows.
    const std::string_view Next(reinterpret_cast<const char*>(Key + Header.Size), Left - Header.Size);
    if (!Header.Value_Size && !Next.starts_with(Key_Begin))
        Header.Value_Size = Essence_Size_Usual(Number);
    return Essence_Size_Is_Possible(Number, Header.Value_Size) ? Header : Element_Header();
}

/// The next bytes of an element. A frame that lost some ends where the next element begins, and doesn't take that
/// along.
void File_Mxf::Piece_Header_Read()
{
    const std::string_view Bytes(reinterpret_cast<const char*>(Buffer_Data + Buffer_Cursor), Span_Left());
    const auto& Track = *Essence_Current;
    const uint64_t Blocks = (Span_Position() - Essence_Data_Begin + Bytes.size()) / DvDif_System::Block_Size;
    const uint64_t Last = Essence_Data_Begin + (Blocks - 1) * DvDif_System::Block_Size;
    size_t Length = Bytes.size();
    if (Track.Is_Dv && !Track.Is_Clip && Blocks && Last >= Span_Position() &&
        !DvDif_Block_Fits(Buffer_Data + (Last - Buffer_Origin), Blocks - 1))
        for (size_t Next = 1; (Next = Bytes.find(Key_Begin, Next)) < Length && Length - Next >= Header_Minimum; Next++)
            if (Header_At(Next).Size)
            {
                Length = Next;
                Span_Parent_End(Next);
            }
    Span_Code_Set(Essence_Piece);
    Span_Length_Set(Length);
}

void File_Mxf::Partition_Read()
{
    Buffer_Skip_Bytes(24); // version, alignment, this partition, the previous one
    const auto Footer = Buffer_Read_Int64BE();
    if (!Span_Is_Healthy())
        return;
    if (Footer)
        Footer_Position = Footer;
    Completeness.Reach_Tell(Footer);

    constexpr uint8_t Kind_Header = 2;
    constexpr uint8_t Kind_Footer = 4;
    const auto Kind = static_cast<uint8_t>(Element.Key_End >> 16);
    const bool Is_Open = Element.Key_End >> 8 & 1; // to be written again
    if (Kind == Kind_Footer)
        Completeness.Last_Meet();
    else if (Kind == Kind_Header && (Is_Open || Footer))
        Completeness.Last_Expect();
}

/// The tags of MPEG video descriptors are assigned by each file. The others that matter are fixed.
void File_Mxf::Primer_Read()
{
    constexpr size_t Item_Size = 2 + Key_Size;
    Buffer_Skip_Bytes(8); // number of the items and their size
    while (Span_Left() >= Item_Size)
    {
        const auto Tag = Buffer_Read_Int16BE();
        const auto Label = Buffer_Read_Int128BE();
        if (Tag >= 0x8000 && Label.Low >> 24 == 0x0401060201)
            Primer[Tag] = static_cast<uint8_t>(Label.Low >> 16);
    }
}
