#include "KeruloLib/Dv/Dv_Tracks.h"
#include "KeruloLib/Framework/Nested_Analysis.h"
#include "KeruloLib/Mxf/File_Mxf.h"

#include <algorithm>
#include <ranges>
#include <utility>

namespace
{
constexpr size_t Essences_Maximum = 200;
constexpr uint64_t Description_Maximum = 64 * 1024 * 1024; ///< read of a file that is only described

constexpr uint8_t Item_Picture = 0x15;
constexpr uint8_t Item_Dv = 0x18;

/// What a stream is, by the item type of SMPTE ST 379 in its key.
Stream_Kind Kind_Of_Item(uint8_t Item)
{
    switch (Item)
    {
    case 0x05:
    case Item_Picture:
        return Stream_Kind::Video;
    case 0x06:
    case 0x16:
        return Stream_Kind::Audio;
    default:
        return Stream_Kind::None;
    }
}

/// The item and element types whose format is known without a label.
struct Essence_Row
{
    uint8_t Item;
    uint8_t Element_First;
    uint8_t Element_Last;
    std::u16string_view Format; ///< none: the stream itself may tell
    std::u16string_view Parser; ///< none: the format says all there is
};
constexpr Essence_Row Essence_Rows[] = {
    {0x05, 0x01, 0x01, u"MPEG Video", u"Mpegv"},
    {0x06, 0x10, 0x10, u"PCM", u""},
    {Item_Picture, 0x01, 0x01, u"RV24", u""},
    {Item_Picture, 0x05, 0x05, u"", u"Mpegv"},
    {Item_Picture, 0x06, 0x06, u"", u"Avc"},
    {Item_Picture, 0x07, 0x07, u"", u"Mpeg4v"},
    {Item_Picture, 0x08, 0x08, u"M-JPEG 2000", u"Mjpeg"},
    {0x16, 0x01, 0x04, u"PCM", u""},
    {0x16, 0x05, 0x05, u"MPEG Audio", u"Mpega"},
    {0x16, 0x0A, 0x0A, u"A-law", u""},
    {Item_Dv, 0x01, 0x02, u"DV", u"DvDif"},
};

/// The parsers of the formats that labels name.
struct Format_Row
{
    std::u16string_view Format;
    std::u16string_view Parser;
};
constexpr Format_Row Format_Rows[] = {
    {u"MPEG Video", u"Mpegv"},
    {u"AVC", u"Avc"},
    {u"MPEG-4 Visual", u"Mpeg4v"},
    {u"M-JPEG 2000", u"Mjpeg"},
};
constexpr uint8_t Element_Type_Clip = 2; ///< of DV
}

void File_Mxf::Essence_Begin()
{
    const auto Number = static_cast<uint32_t>(Element.Key_End);
    if (Number != Number_Guessed && Number >> 24 == Item_Dv && !Essences.contains(Number))
        if (auto Guessed = Essences.extract(std::exchange(Number_Guessed, 0)))
        {
            Guessed.key() = Number;
            Essences.insert(std::move(Guessed));
        }
    if (Essences.size() >= Essences_Maximum && !Essences.contains(Number))
    {
        Essence_Is_Endless = false;
        Span_Skip();
        return;
    }
    auto& Track = Essences[Number];
    Essence_Current = &Track;
    if (!Track.Elements++)
        Essence_Open(Track, Number);
    Track.Is_Even &= Element.Value_Size == Track.Size;
    if (!Essence_Is_Wanted(Track))
    {
        if (!Essence_End_Check())
            Span_Skip();
        return;
    }
    const bool Is_Cut_Off = Span_Remain_At(0) < std::min<uint64_t>(Element.Value_Size, DvDif_System::Block_Size);
    if (!Track.Is_Clip && !Is_Cut_Off)
        Track.Parser->Sample_Begin(Track.Elements - 1, {});
}

/// Hands on what the buffer holds of an element; the rest of it comes with the next buffers.
void File_Mxf::Essence_Feed()
{
    Demux_Send(Buffer_Data + Buffer_Cursor, Span_Left());
    if (Essence_Is_Wanted(*Essence_Current))
        Subparser_Feed_Rest(Essence_Current->Parser.get());
    if (!Essence_End_Check() && !Essence_Is_Endless && !Essence_Is_Wanted(*Essence_Current))
        Parse_Jump(Span_End_At(Span_Level - 1));
}

void File_Mxf::Essence_Open(Essence& Track, uint32_t Number)
{
    const auto Item = static_cast<uint8_t>(Number >> 24);
    const auto Type = static_cast<uint8_t>(Number >> 8);
    const auto* const Row = std::ranges::find_if(Essence_Rows, [&](const auto& Known) {
        return Known.Item == Item && Type >= Known.Element_First && Type <= Known.Element_Last;
    });
    Track.Kind = Kind_Of_Item(Item);
    std::u16string_view Parser;
    if (Row != std::end(Essence_Rows))
    {
        Track.Kind = Item == Item_Dv ? Stream_Kind::Video : Track.Kind;
        Track.Format = Row->Format;
        Parser = Row->Parser;
    }
    if (const auto Label = Essence_Label(Number); Item == Item_Picture && Label != UInt128())
    {
        // The same element types serve for many formats. Where the label isn't known the stream may tell.
        const auto Format = Mxf_Coding_Find(Label).Format;
        Track.Format = Format;
        const auto* const Known = std::ranges::find(Format_Rows, Format, &Format_Row::Format);
        if (!Format.empty())
            Parser = Known != std::end(Format_Rows) ? Known->Parser : u"";
    }

    Track.Size = Essence_Is_Endless ? Input_Size - std::min(Input_Size, Span_Position()) : Element.Value_Size;
    // Some writers call a clip a frame. A single frame may be either.
    const bool Is_Called_Clip = Item == Item_Dv && Type == Element_Type_Clip;
    Track.Is_Clip = Is_Called_Clip || Track.Size > DvDif_Frame_Largest || Track.Size >= Input_Size / 2;
    Track.Parser = Parser_Make(Parser);
    Track.Is_Dv = Parser == u"DvDif";
    Subparser_Open(Track.Parser.get(), Input_Size);
    if (Track.Is_Dv)
        Track.Place = Essence_Place(Number);
    Dv_Track_Begin(Track.Parser.get(), std::views::values(Essences), &Essence::Place);
}

size_t File_Mxf::Essence_Place(uint32_t Number) const
{
    size_t Place = 0;
    for (const auto* const Package : Packages_Find())
        for (const auto* const Track : Sets_Find(Package->Members))
        {
            if (Track->Track_Number == Number)
                return Place;
            Place++;
        }
    return Stream_None;
}

/// Of the coding, from the descriptor of its track; without the numbers of the tracks any picture's does.
UInt128 File_Mxf::Essence_Label(uint32_t Number) const
{
    UInt128 Any;
    for (const auto* const Package : Packages_Find())
    {
        const auto Tracks = Sets_Find(Package->Members);
        const auto Track = std::ranges::find(Tracks, Number, &Mxf_Set::Track_Number);
        for (const auto* const Descriptor : Descriptors_Find(*Package))
        {
            if (Track != Tracks.end() && (*Track)->Track_Id == Descriptor->Track_Id)
                return Descriptor->Coding;
            if (Descriptor->Is_Picture)
                Any = Descriptor->Coding;
        }
    }
    return Any;
}

bool File_Mxf::Essence_Is_Wanted(const Essence& Track) const
{
    if (!Track.Parser || Track.Parser->Is_Finished())
        return false;
    return !Track.Parser->Is_Filled() || Track.Parser->Is_All_Wanted();
}

/// DV is made of whole sequences, and a frame isn't longer than frames are.
bool File_Mxf::Essence_Size_Is_Possible(uint32_t Number, uint64_t Size) const
{
    if (Number >> 24 == Item_Dv && Size != Unknown && Size % DvDif_System::Sequence_Size)
        return false;
    const auto Track = Essences.find(Number);
    return Track == Essences.end() || !Track->second.Is_Dv || Track->second.Is_Clip || Size <= DvDif_Frame_Largest;
}

/// All frames of DV are as large as the first one. What else has no length lasts until the next element.
uint64_t File_Mxf::Essence_Size_Usual(uint32_t Number) const
{
    const auto Track = Essences.find(Number);
    return Track != Essences.end() && Track->second.Is_Dv && !Track->second.Is_Clip ? Track->second.Size : Unknown;
}

void File_Mxf::Dv_Number_Note(uint32_t Number)
{
    if (!Dv_Number_Told && Number >> 24 == Item_Dv)
        Dv_Number_Told = Number;
}

/// Of the track that is DV, for a frame that doesn't tell.
uint32_t File_Mxf::Dv_Number()
{
    for (const auto& [Number, Track] : Essences)
        if (Track.Is_Dv)
            return Number;
    if (Dv_Number_Told)
        return Dv_Number_Told;
    return Number_Guessed = 0x18010101;
}

/// A file that is only described is left when its streams are. The end of it may know more of them than its beginning.
bool File_Mxf::Essence_End_Check()
{
    const auto Is_Stream = [](const auto& Track) { return Track.second.Kind != Stream_Kind::None; };
    const auto Is_Picture = [](const auto& Track) { return Track.second.Kind == Stream_Kind::Video; };
    const auto Is_Wanted = [this](const auto& Track) { return Essence_Is_Wanted(Track.second); };
    // DV may still come, behind the sound.
    const bool May_Come = Settings->DvDif_Analysis_Read() && std::ranges::none_of(Essences, Is_Picture);
    const bool Is_Complete = Streams_Described && Essences.size() >= Streams_Described && !May_Come &&
                             std::cmp_greater_equal(std::ranges::count_if(Essences, Is_Stream), Streams_Described) &&
                             std::ranges::none_of(Essences, Is_Wanted);
    const auto Is_All_Wanted = [](const auto& Track) {
        return Track.second.Parser && Track.second.Parser->Is_All_Wanted();
    };
    const bool Is_Enough =
        Span_Position() >= Description_Maximum && !May_Come && std::ranges::none_of(Essences, Is_All_Wanted);
    if (!Is_Complete && !Is_Enough)
        return false;
    if (const auto Footer = std::exchange(Footer_Position, 0); Footer > Span_Position())
        Parse_Jump(Footer);
    else
    {
        if (Span_Position() < Input_Size) // or else it was the end of the file that finished the parsers
            Completeness.Rest_Ignore();
        Parse_Finish();
    }
    return true;
}
