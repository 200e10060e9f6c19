#include "KeruloLib/Dv/File_DvDif.h"
#include "KeruloLib/Framework/Known_Signatures.h"
#include "KeruloLib/Riff_Mpeg4/File_Mpeg4.h"
#include "TobalLib/Path_Text.h"

// A bad sector leaves zeros or garbage. Where it took what tells the places of the frames, DV is still found by its own
// order.

/// Whether damage made it: the names of atoms and codecs are text.
bool File_Mpeg4::Name_Is_Spoiled(uint64_t Code)
{
    for (int Shift = 0; Shift < 32; Shift += 8)
        if (const auto Char = Code >> Shift & 0xFF; Char < 0x20 || (Char > 0x7E && Char != 0xA9))
            return true;
    return false;
}

/// Damage may begin or end within the header. Some atoms are never large, nor do they last up to the end of the file.
bool File_Mpeg4::Header_Is_Spoiled(uint32_t Code, uint64_t Size)
{
    constexpr uint64_t Short_Size_Maximum = 0x1000000;
    const bool Is_Short = Code == Element_Code("moof").Value || Code == Element_Code("wide").Value;
    return Name_Is_Spoiled(Code) || (Is_Short && (!Size || Size > Short_Size_Maximum));
}

/// Whether the atom that begins here is one of those that tell of the media data, which have no numbers for names. The
/// others may, or end their list with a zero.
bool File_Mpeg4::Is_Of_Movie(uint32_t Code) const
{
    if (Span_Level == 2)
        return !Header_Met || !Media_Met;
    if (Span_Level == 3)
        return Span_Code_At(1) == Element_Code("moov").Value;
    return Span_Code_At(2) == Element_Code("trak").Value && Code >> 24;
}

/// Whether the atom that begins here belongs to a list that tells of the tracks: without its name one may be lost.
bool File_Mpeg4::Is_Track_Part() const
{
    constexpr Element_Code Lists[] = {"moov", "trak", "mdia", "minf", "stbl"};
    return std::ranges::count(Lists, Span_Code_At(Span_Level - 2), &Element_Code::Value);
}

/// Zeros stand where an atom should begin. When a lost sector begins the file its name tells what it was.
void File_Mpeg4::Damage_Note()
{
    constexpr std::u16string_view Extensions[] = {u"m4v", u"mov", u"mp4", u"qt"};
    Header_Damaged = true;
    if (Span_Position() != Span_Offset || Zeros_Count({Buffer_Data, Buffer_Length}) < Lost_Sector_Size ||
        !std::ranges::count(Extensions, std::u16string_view(Path_Extension_Copy(Input_Name).Case_Lower())))
        return;
    Format_Accept(u"QuickTime");
    Media_Met = true; // as far as anybody can tell
}

/// Nothing tells where the next atom begins. At the end of the file it is known what the others hold.
void File_Mpeg4::Damage_Pass()
{
    if (Header_Damaged)
        Span_Stack_Save();
    Span_Skip();
}

/// Whether the file has frames of DV that the headers don't tell of, because some of them are lost.
bool File_Mpeg4::Dv_Is_Untold() const
{
    bool Is_Other = false;
    bool Is_Lost = Header_Damaged || (!Header_Met && Media_Met);
    for (const auto& [Id, Track] : Tracks)
    {
        if (!Track.File_Name.empty())
            return false;
        if (dynamic_cast<const File_DvDif*>(Track.Parser.get()))
            return !Mpeg4_Sample_Map::Is_Whole(Track.Samples, DvDif_Frame_Smallest) ||
                   (Header_Damaged && Fragment_Offset && Media_Unlisted() >= DvDif_Frame_Smallest);
        if (Track.Stream.Kind == Stream_Kind::Video)
            (Stream_Field_Get(Track.Stream.Pos, Video_CodecID).empty() ? Is_Lost : Is_Other) = true;
    }
    return Is_Lost && !Is_Other;
}

/// An element is the DIF sequence that begins here, or what lies before the next frame.
void File_Mpeg4::Dv_Header_Find()
{
    constexpr uint64_t Search_Limit = 0x4000000; ///< a movie of another codec isn't searched to its end
    constexpr size_t Sequence_Size = DvDif_System::Sequence_Size;
    constexpr size_t Kept = 2 * Sequence_Size; // the next frame may lack its beginning
    const std::span Left(Buffer_Data + Buffer_Cursor, Span_Left());
    const bool Is_End = Span_Position() + Left.size() >= Input_Size;
    if (Left.size() <= Kept && !Is_End)
    {
        Span_Wait_More();
        return;
    }
    const size_t Found = DvDif_Blocks_Find(Left);
    const bool Is_Found = Found < Left.size();
    const size_t Frame_Part = Is_Found ? DvDif_Position(&Left[Found]) * DvDif_System::Block_Size : 0;
    const size_t Begin = Frame_Part <= Found ? Found - Frame_Part : Found % DvDif_System::Block_Size;
    if (Is_Found && !Begin)
    {
        Span_Code_Set(Sample_Found);
        Span_Length_Set(Found + Sequence_Size - Frame_Part % Sequence_Size);
        return;
    }
    Span_Code_Set(Sample_Gap);
    if (!Is_Found && !Dv_Found && Span_Position() >= Search_Limit)
        Span_Length_Set(Unknown);
    else
        Span_Length_Set(Is_Found ? Begin : Is_End ? Left.size() : Left.size() - Kept);
}

void File_Mpeg4::Dv_Found_Read()
{
    auto Track = std::ranges::find_if(
        Tracks, [](const auto& Row) { return dynamic_cast<const File_DvDif*>(Row.second.Parser.get()); });
    if (Track == Tracks.end())
        Track = std::ranges::find(Tracks, Stream_Kind::Video, [](const auto& Row) { return Row.second.Stream.Kind; });
    Track_Id = Track != Tracks.end() ? Track->first : Track_Id_Provisional;
    auto& Current = Track_Current();
    if (Current.Stream.Kind == Stream_Kind::None)
        Current.Stream = Current.Target = Stream_Create(Stream_Kind::Video);
    if (!Current.Parser)
        Track_Parser_Set(std::make_unique<File_DvDif>());
    Dv_Found = true;
    Track_Data_Begin(Current, false);
    Subparser_Feed_Rest(Current.Parser.get());
    if (Current.Parser->Is_Finished())
        Parse_Jump(Input_Size);
}
