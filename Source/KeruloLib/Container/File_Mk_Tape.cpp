#include "KeruloLib/Container/File_Mk.h"
#include "KeruloLib/Dv/DvDif_Drop_Judge.h"
#include "KeruloLib/Dv/DvDif_Layout.h"
#include "KeruloLib/Framework/Known_Signatures.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

namespace
{
constexpr size_t Id_Size = 4;
constexpr size_t Header_Maximum = 32; ///< of a group and its block
constexpr size_t Lookahead = Header_Maximum + DvDif_Blocks_Follow_Size;
constexpr uint64_t Block_Maximum = 1024 * 1024; ///< where chance may have made its size
constexpr uint64_t Numbers_Usual = 8;           ///< of tracks, whose entries may be lost

struct Ebml_Number
{
    uint64_t Value = 0;
    size_t Size = 0; ///< 0: there is none
};

Ebml_Number Ebml_Number_At(std::string_view Bytes)
{
    const size_t Size = Bytes.empty() ? 0 : static_cast<size_t>(std::countl_zero(static_cast<uint8_t>(Bytes[0]))) + 1;
    if (!Size || Size > 8 || Size > Bytes.size())
        return {};
    uint64_t Value = 0;
    for (const char Byte : Bytes.substr(0, Size))
        Value = Value << 8 | static_cast<uint8_t>(Byte);
    return {Value & ((uint64_t{1} << 7 * Size) - 1), Size};
}

std::string_view From(std::string_view Bytes, uint64_t Offset)
{
    return Bytes.substr(std::min<uint64_t>(Offset, Bytes.size()));
}

/// Whether a frame of DV begins there.
bool Dv_Begins(std::string_view Bytes)
{
    const auto* const Block = reinterpret_cast<const uint8_t*>(Bytes.data());
    return Bytes.size() >= DvDif_Blocks_Follow_Size && DvDif_Sequence_Begins(Block) && !DvDif_Position(Block);
}
}

bool File_Mk::Is_Tape(const Mk_Track& Track)
{
    return Track.Parser && Track.Parser->Frame_Seconds() > 0 && Track.Parser->Is_All_Wanted();
}

// ---- Where elements begin

/// What the first bytes look like.
File_Mk::Element_Place File_Mk::Element_At(std::string_view Bytes) const
{
    constexpr std::string_view Sections[] = {"\x1F\x43\xB6\x75", "\x1C\x53\xBB\x6B", "\x12\x54\xC3\x67",
        "\x11\x4D\x9B\x74", "\x15\x49\xA9\x66", "\x16\x54\xAE\x6B", "\x10\x43\xA7\x70", "\x19\x41\xA4\x69",
        "\x18\x53\x80\x67", "\x1A\x45\xDF\xA3"};
    const auto Id = static_cast<uint8_t>(Bytes.empty() ? 0 : Bytes[0]);
    if (Id >= 0x10 && Id < 0x20)
    {
        if (std::ranges::find(Sections, Bytes.substr(0, Id_Size)) == std::end(Sections))
            return {};
        const auto Size = Ebml_Number_At(Bytes.substr(Id_Size));
        return {Element_Place::Section, Id_Size + Size.Size + Size.Value};
    }

    const auto Size = Ebml_Number_At(From(Bytes, 1));
    Element_Place Place = {Element_Place::Value, 1 + Size.Size + Size.Value};
    size_t Header_Size = 1 + Size.Size;
    switch (Size.Size ? Id : 0)
    {
    case 0xEC: // Void
        return Place;
    case 0xE7: // the cluster's time, its position, the size of the one before it, a checksum
    case 0xA7:
    case 0xAB:
    case 0xBF:
        return Size.Value && Size.Value <= 8 ? Place : Element_Place();
    case 0xA0: // a group, whose duration may stand before its block
    {
        auto Inner_Size = Ebml_Number_At(From(Bytes, Header_Size + 1));
        if (From(Bytes, Header_Size).starts_with('\x9B') && Inner_Size.Size && Inner_Size.Value <= 8)
        {
            Header_Size += 1 + Inner_Size.Size + Inner_Size.Value;
            Inner_Size = Ebml_Number_At(From(Bytes, Header_Size + 1));
        }
        if (!From(Bytes, Header_Size).starts_with('\xA1') || !Inner_Size.Size || Inner_Size.Value > Size.Value)
            return {};
        Header_Size += 1 + Inner_Size.Size;
        break;
    }
    case 0xA3:
        break;
    default:
        return {};
    }
    const auto Number = Ebml_Number_At(From(Bytes, Header_Size));
    constexpr size_t Time_Size = 2;
    const auto Flags = From(Bytes, Header_Size + Number.Size + Time_Size);
    const bool Is_Known = Number.Value && (Number.Value < Numbers_Usual || Tracks.contains(Number.Value));
    constexpr uint8_t Flags_Reserved = 0x70;
    if (!Is_Known || Flags.empty() || Flags[0] & Flags_Reserved)
        return {};
    Place.Is = Element_Place::Block;
    Place.Frame_Offset = Header_Size + Number.Size + Time_Size + 1;
    Place.Track_Number = Number.Value;
    return Place;
}

/// Behind damage chance may make an element of other data: it must hold a frame of DV, or another one must follow.
File_Mk::Element_Check File_Mk::Element_Is_Certain(std::string_view Bytes, bool Is_All) const
{
    const auto Place = Element_At(Bytes);
    if (Place.Is == Element_Place::None || (Place.Is < Element_Place::Section && Place.Length > Block_Maximum))
        return Element_Check::Bad;
    if (Place.Is == Element_Place::Section ||
        (Place.Is == Element_Place::Block && Dv_Begins(From(Bytes, Place.Frame_Offset))))
        return Element_Check::Good;
    const auto Next = From(Bytes, Place.Length);
    if (Next.size() < Header_Maximum && !Is_All)
        return Element_Check::Unknown;
    const bool Is_Last = Place.Length == Bytes.size();
    return Is_Last || Element_At(Next).Is >= Element_Place::Block ? Element_Check::Good : Element_Check::Bad;
}

/// An element of a kind that isn't read is one when another follows. A large one may be a block with a damaged ID.
File_Mk::Element_Check File_Mk::Element_Is_Other(std::string_view Bytes, bool Is_All, uint64_t& Length) const
{
    constexpr uint64_t Other_Maximum = 65536;
    const auto Id = Ebml_Number_At(Bytes);
    const auto Size = Ebml_Number_At(From(Bytes, Id.Size));
    Length = Id.Size + Size.Size + Size.Value;
    if (!Id.Size || Id.Size > Id_Size || !Size.Size || Length > Other_Maximum)
        return Element_Check::Bad;
    const auto Next = From(Bytes, Length);
    if (Next.size() < Header_Maximum && !Is_All)
        return Element_Check::Unknown;
    return Element_At(Next).Is >= Element_Place::Block ? Element_Check::Good : Element_Check::Bad;
}

/// The next place where an element may begin that isn't there by chance, or up to where there is none.
size_t File_Mk::Element_Search(std::string_view Bytes, size_t Begin, size_t Limit, bool Is_All) const
{
    const size_t End = std::min(Limit, Is_All ? Bytes.size() : Bytes.size() - std::min(Bytes.size(), Lookahead - 1));
    for (size_t Offset = Begin; Offset < End; Offset++)
    {
        const auto Id = static_cast<uint8_t>(Bytes[Offset]);
        const bool Is_Possible = Id == 0xA3 || Id == 0xA0 || Id == 0xE7 || (Id >= 0x10 && Id < 0x20);
        if (Is_Possible && Element_Is_Certain(Bytes.substr(Offset), Is_All) != Element_Check::Bad)
            return Offset;
    }
    return std::max(Begin, End);
}

/// A file that begins with lost sectors is known by the frames of DV that come later.
bool File_Mk::File_Header_Probe()
{
    constexpr size_t Search_Size = 1000 * 1024;
    const std::string_view Bytes(reinterpret_cast<const char*>(Buffer_Data), Buffer_Length);
    const auto Zeros = Zeros_Count({Buffer_Data, Buffer_Length});
    if (!Settings->DvDif_Analysis_Read() || (Zeros < Lost_Sector_Size && Zeros < Bytes.size()))
        return true;

    const bool Is_All = Buffer_Origin + Buffer_Length >= Input_Size;
    const size_t End = Bytes.size() - std::min(Bytes.size(), Lookahead);
    for (Scan_Offset = std::max(Scan_Offset, Zeros); Scan_Offset < End; Scan_Offset++)
    {
        const auto Id = static_cast<uint8_t>(Bytes[Scan_Offset]);
        if (Id != 0xA3 && Id != 0xA0)
            continue;
        const auto Place = Element_At(Bytes.substr(Scan_Offset));
        if (Place.Is != Element_Place::Block || !Dv_Begins(Bytes.substr(Scan_Offset + Place.Frame_Offset)))
            continue;
        if (Holder_Signature_Check({Buffer_Data, Buffer_Length}))
            break;
        Is_Headless = true;
        Format_Accept();
        // Nothing is left that tells how many frames there were.
        Completeness.Part_Lose();
        return true;
    }
    if (Is_All || Bytes.size() >= Search_Size || Scan_Offset < End)
        Parse_Reject();
    return false;
}

/// The header of an element of the segment or of a cluster. What lies between them where the tape was damaged is made
/// an element of its own.
void File_Mk::Tape_Header_Read(std::string_view Bytes)
{
    bool Is_All = Span_Is_Complete();
    if (Bytes.size() < Lookahead && !Is_All)
    {
        Span_Wait_More();
        return;
    }
    const auto Place = Element_At(Bytes);
    if (Is_All && Place.Is >= Element_Place::Block && Place.Length > Bytes.size() && Span_End_At(1) < Input_Size)
    {
        Span_Parent_End(Input_Size - Span_Position()); // the segment goes on, whatever its damaged size says
        Bytes = {Bytes.data(), Buffer_Length - Buffer_Cursor};
        Is_All = Buffer_Origin + Buffer_Length >= Input_Size;
    }
    const bool Is_Full = Is_All || Bytes.size() >= Buffered_Limit / 2;
    auto Length = Place.Length;
    auto Check = Place.Is == Element_Place::None ? Element_Check::Bad : Element_Check::Good;
    if (Gap_Open)
        Check = Element_Is_Certain(Bytes, Is_Full);
    else if (Check == Element_Check::Bad)
        Check = Element_Is_Other(Bytes, Is_Full, Length);
    if (Check == Element_Check::Good && Place.Is == Element_Place::Block &&
        !(Length = Block_Length(Bytes, Place, Is_Full)))
        Check = Element_Check::Unknown;
    if (Check == Element_Check::Unknown)
    {
        Span_Wait_More();
        return;
    }
    if (Check == Element_Check::Bad)
    {
        Span_Code_Set(Filler);
        Span_Length_Set(Element_Search(Bytes, 1, Bytes.size(), Is_All));
        return;
    }

    const auto Code = Buffer_Read_Ebml_Size();
    Span_Code_Set(Code);
    if (Buffer_Peek_Int8()) // else it is one of the zeros that took what follows
        Buffer_Read_Ebml_Size();
    End_Tell(Code, Length - std::min<uint64_t>(Length, Span_Offset));
    Span_Length_Set(Code == Cluster ? Span_Offset : Length);
}

/// A frame that lost some bytes ends where the next element begins; a damaged size is that of the track's last frame.
/// 0: more must be known first.
uint64_t File_Mk::Block_Length(std::string_view Bytes, const Element_Place& Place, bool Is_All)
{
    const auto Next = From(Bytes, Place.Length);
    if (Next.size() < Header_Maximum && !Is_All)
        return 0;
    const auto Found = Tracks.find(Place.Track_Number);
    if (Place.Length == Bytes.size() || Element_At(Next).Is != Element_Place::None)
    {
        if (Found != Tracks.end())
        {
            auto& Track = Found->second;
            (Place.Length < DvDif_Frame_Smallest ? Track.Block_Size_Small : Track.Block_Size) = Place.Length;
        }
        return Place.Length;
    }

    const auto Within = Bytes.substr(0, std::min<uint64_t>(Bytes.size(), Place.Length));
    for (size_t Offset = Place.Frame_Offset; Offset < Within.size(); Offset++)
    {
        Offset = Element_Search(Bytes, Offset, Within.size(), Is_All);
        if (Offset >= Within.size())
            break;
        switch (Element_Is_Certain(Bytes.substr(Offset), Is_All))
        {
        case Element_Check::Good:
            return Offset;
        case Element_Check::Unknown:
            return 0;
        default:
            break;
        }
    }
    if (Found == Tracks.end() || Place.Length == Found->second.Block_Size_Small)
        return Place.Length;
    const uint64_t Usual = Found->second.Block_Size;
    const bool Is_Usual = Place.Length > Usual / 16 * 15 && Place.Length < Usual / 16 * 17;
    return Usual && !Is_Usual ? Usual : Place.Length;
}

// ---- What lies between

/// Bytes that belong to no element. A frame whose block lost its beginning ends with them.
void File_Mk::Gap_Keep()
{
    if (!std::exchange(Gap_Open, true))
        for (auto& [Number, Track] : Tracks)
            if (Is_Tape(Track) && Track.Frame_Size)
                Gap_Frames_Feed(Track); // of the gap before this one
    if (Gap.Is_Empty())
        Gap_Begin = static_cast<double>(Span_Position());
    Gap.Keep(Buffer_Read_Span(Span_Left()));
}

void File_Mk::Gap_End()
{
    if (!std::exchange(Gap_Open, false))
        return;
    Gap_Stop = static_cast<double>(Span_Position() - Span_Header_Size);
    for (auto& [Number, Track] : Tracks)
        Track.Is_Damaged = true;
}

/// The frames whose blocks began in the gap: the last one as far as it is there. Its size tells how many they are, and
/// the time of the next frame, if it is known, how many exactly.
void File_Mk::Gap_Frames_Feed(Mk_Track& Track, std::optional<double> Missing)
{
    if (Gap.Is_Empty())
        return;
    constexpr double Overhead = 1.06; // sound of the usual kind
    double Step = Overhead * static_cast<double>(Track.Frame_Size);
    if (Track.Frames_Placed > 1)
        Step = (Track.Place_Last - Track.Place_First) / static_cast<double>(Track.Frames_Placed - 1);
    Step = std::max(Step, double{DvDif_Frame_Smallest});
    if (!Track.Frames_Placed)
    {
        Track.Place_First = Gap_Begin;
        Track.Place_Last = Gap_Begin - Step;
    }
    double Lost = std::round((Gap_Stop - Track.Place_Last) / Step) - 1;
    if (Missing && std::abs(*Missing - Lost) < 3 + Lost / 8)
        Lost = std::round(*Missing);
    if (Lost > 0)
    {
        const auto Count = static_cast<uint64_t>(Lost);
        Gap.Feed(*this, *Track.Parser, Track.Samples, Count, Step, Track.Frame_Size);
        Track.Samples += Count;
        Track.Frames_Placed += Count;
        Track.Place_Last += Lost * Step;
        Track.Covered += Lost * Track.Parser->Frame_Seconds() * 1000;
    }
    Gap.Clear();
}

// ---- Frames and their times

void File_Mk::Tape_Sample_Begin(Mk_Track& Track, size_t Size)
{
    const auto Begin = [&] { return (Track.Time - Milliseconds(static_cast<double>(*Track.Time_First))) / 1000; };
    const double Step = Begin() - std::exchange(Track.Begin_Last, Begin());
    const double Frame_Seconds = Track.Parser->Frame_Seconds();
    const bool Was_Damaged = Track.Is_Damaged || !Gap.Is_Empty(); // before its first block too
    if (!Size && !Was_Damaged && Step > 0 && DvDif_Sample_Is_Filler(Step, Frame_Seconds))
        Track.Filler_Seconds = Step;
    if (!Size && Track.Filler_Seconds > 0)
    {
        Track.Parser->Samples_End(Begin() + Track.Filler_Seconds, Track.Filler_Seconds);
        return;
    }

    if (Size)
        Track.Frame_Size = Size;
    Track.Is_Damaged = false;
    if (Was_Damaged && Track.Frame_Size)
    {
        const auto Missing = [&] { return (Track.Time - Track.Covered) / (Frame_Seconds * 1000); };
        Gap_Frames_Feed(Track, Track.Samples ? std::optional(Missing()) : std::nullopt);
        if (Track.Samples && Missing() < -0.5 && Time_Scale)
        {
            // The time of the cluster was lost.
            const double Behind = (Track.Covered - Track.Time) / Milliseconds(1);
            Cluster_Time = static_cast<int64_t>(std::min(static_cast<double>(Cluster_Time) + Behind, 0x1p62));
            Track.Time = Track.Covered;
        }
    }
    if (!Size)
    {
        Track.Parser->Samples_End(Begin() + Frame_Seconds, Frame_Seconds);
        return;
    }
    Track.Parser->Sample_Begin(Track.Samples++, Begin());
    Track.Place_Last = static_cast<double>(Span_Position());
    if (!Track.Frames_Placed++)
        Track.Place_First = Track.Place_Last;
}
