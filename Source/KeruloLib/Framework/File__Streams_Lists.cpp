/*
 * Keeps the stream counts in the General stream and, beside them, the joined texts of the formats,
 * codecs and languages of a kind's streams. Extending a list adds an empty place for a new stream,
 * and setting one of the source fields later fills that place. General_Lists remembers where the
 * items end, so that one item can be replaced without joining the rest again. When that memory
 * doesn't fit the text, the next update builds both anew.
 */
#include "KeruloLib/Framework/File__Streams.h"

namespace
{
// In the order in which they stand in the General stream, kind after kind.
enum General_List_Index : size_t
{
    List_Format,
    List_Format_WithHint,
    List_Codec,
    List_Language,
};

constexpr Field_Ref List_Field(Stream_Kind Kind, size_t List)
{
    // Four lists to a kind, beginning with video: the codec list of audio, kind 2, stands (2 - 1)
    // * 4 + 2 = 6 fields after the format list of video.
    return Field_Ref(General_Video_Format_List) + ((Index_Of(Kind) - Index_Of(Stream_Kind::Video)) * 4 + List);
}
static_assert(List_Field(Stream_Kind::Menu, List_Language) == General_Menu_Language_List);

constexpr Field_Ref Count_Field(Stream_Kind Kind)
{
    return Field_Ref(General_GeneralCount) + Index_Of(Kind);
}
static_assert(Count_Field(Stream_Kind::Menu) == General_MenuCount);
}

void File__Streams::General_Lists_Extend(Stream_Kind Kind)
{
    const auto Count = Stream_Count_Query(Kind);
    Field_Cell(0, Count_Field(Kind)).Number_Assign(Count);
    for (size_t List = 0; Count > 1 && List < General_List_Count; ++List)
    {
        auto& Cell = Field_Cell(0, List_Field(Kind, List));
        auto& Ends = General_Lists[Index_Of(Kind)][List].Ends;
        // Count is at least 2 here, so the first test keeps back() from being called on empty
        // Ends. Ends that don't fit are left for General_List_Update to rebuild.
        const bool Known = Ends.size() == Count - 1 && Ends.back() == Cell.size();
        Cell += Value_Separator;
        if (Known)
            Ends.push_back(Cell.size());
    }
}

void File__Streams::General_Lists_Update(size_t Pos, Field_Ref Field)
{
    const auto Kind = Field.Kind;
    if (Is_Subparser || Kind == Stream_Kind::General || Kind == Stream_Kind::Chapters ||
        !Stream_Exists({Stream_Kind::General, 0}))
        return;

    const auto Format = Generic_Field_Index(Kind, Generic_Field::Format);
    // The names of the codecs are for people.
    const auto Codec = Generic_Field_Index(
        Kind, Library_Settings::Get().ReadByHuman_Read() ? Generic_Field::Codec_String : Generic_Field::Codec);
    if (Field == Format || Field == Generic_Field_Index(Kind, Generic_Field::CodecID_Hint))
    {
        General_List_Update(List_Format, Pos, Format);
        General_List_Update(List_Format_WithHint, Pos, Format);
    }
    else if (Field == Codec)
        General_List_Update(List_Codec, Pos, Codec);
    else if (Library_Settings::Get().Field_Name(Field) == u"Language/String")
        General_List_Update(List_Language, Pos, Field);
}

void File__Streams::General_List_Update(size_t List, size_t Pos, Field_Ref Source)
{
    auto& Text = Field_Cell(0, List_Field(Source.Kind, List));
    auto& [Known_Source, Ends] = General_Lists[Index_Of(Source.Kind)][List];
    const auto Count = Stream_Count_Query(Source.Kind);
    // The codec list changes its source with the setting for readable texts, and offsets taken
    // from another source are of no use.
    if (Known_Source != Source || Ends.size() != Count || Ends.back() != Text.size())
    {
        Known_Source = Source;
        Ends.clear();
        Text.clear();
        for (size_t Index = 0; Index < Count; ++Index)
        {
            Text.append(Index ? Value_Separator : u"").append(General_List_Item(List, Index, Source));
            Ends.push_back(Text.size());
        }
        return;
    }

    // With items of 3 and 4 characters and a separator of 3, Ends holds 3 and 10, so the second
    // item begins at 3 + 3 = 6. Growing it to 5 characters makes Moved 1 and its end 11.
    const auto Begin = Pos ? Ends[Pos - 1] + Value_Separator.size() : 0;
    const auto Item = General_List_Item(List, Pos, Source);
    const auto Moved = Item.size() - (Ends[Pos] - Begin); // wraps when the item gets shorter
    Text.replace(Begin, Ends[Pos] - Begin, Item);
    for (auto Index = Pos; Moved && Index < Count; ++Index)
        Ends[Index] += Moved;
}

Text_String File__Streams::General_List_Item(size_t List, size_t Pos, Field_Ref Source) const
{
    auto Item = Stream_Field_Get(Pos, Source);
    const auto& Hint = Stream_Field_Get(Pos, Generic_Field_Index(Source.Kind, Generic_Field::CodecID_Hint));
    if (List == List_Format_WithHint && !Hint.empty())
        Item.append(u" (").append(Hint).append(u")");
    return Item;
}
