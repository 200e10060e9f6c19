/*
 * Holds the stream tables of a parser and answers questions about them by kind, position and
 * field. Stream_Tables_Attach decides whether the tables are the parser's own or shared ones;
 * before it the queries find nothing. A stream's field numbers run through the standard fields and
 * then its extra ones, and Stream_Count_Query and Stream_Field_Query rely on that same numbering.
 */
#include "KeruloLib/Framework/File__Base.h"

void Stream_Tables::Clear()
{
    for (auto& Streams : Standard)
        Streams.clear();
    for (auto& Streams : Extra)
        Streams.clear();
}

void File__Base::Stream_Tables_Attach(Analysis_Settings* Parser_Settings, Stream_Tables* Shared)
{
    if (Settings)
        return;
    Settings = Parser_Settings;
    if (!Shared && !Tables_Owned)
        Tables_Owned = std::make_unique<Stream_Tables>();
    Tables = Shared ? Shared : Tables_Owned.get();
}

void File__Base::Stream_Tables_Clear()
{
    if (Tables)
        Tables->Clear();
}

size_t File__Base::Stream_Count_Query(Stream_Kind Kind, size_t Pos) const
{
    if (!Tables || Kind == Stream_Kind::None)
        return 0;
    const auto& Streams = Tables->Standard[Index_Of(Kind)];
    if (Pos == Stream_None)
        return Streams.size();
    if (Pos >= Streams.size())
        return 0;
    // Standard fields count whether filled or not: with 100 of them and 3 extra ones the answer is
    // 103, and the last field is number 102.
    return Library_Settings::Field_Count(Kind) + Tables->Extra[Index_Of(Kind)][Pos].size();
}

Text_String File__Base::Stream_Field_Query(Stream_Kind Kind, size_t Pos, size_t Field, Field_Info Info) const
{
    // Without a position Stream_Count_Query would give the number of streams, which is no bound
    // for a field.
    if (Pos == Stream_None || Field >= Stream_Count_Query(Kind, Pos))
        return {};
    const auto Standard_Count = Library_Settings::Field_Count(Kind);
    if (Field >= Standard_Count && Info == Field_Info::Label)
        return Library_Settings::Get().Term_Translate(Stream_Field_Query(Kind, Pos, Field, Field_Info::Name));
    if (Field >= Standard_Count)
        return Tables->Extra[Index_Of(Kind)][Pos].Cell_Read(Field - Standard_Count, static_cast<size_t>(Info));
    // Only the value belongs to the stream; the other cells come from the library's definition of
    // the field.
    if (Info == Field_Info::Value)
        return Tables->Standard[Index_Of(Kind)][Pos].Item_Read(Field);
    return Library_Settings::Get().Field_Definition_Cell(Kind, Field, Info);
}

const Text_String& File__Base::General_Field_By_Name(std::u16string_view Name) const
{
    if (!Stream_Count_Query(Stream_Kind::General))
        return Text_String::Empty();
    const auto Field = Library_Settings::Get().Field_Find(Stream_Kind::General, Name);
    if (Field != Text_None)
        return Tables->Standard[Index_Of(Stream_Kind::General)][0].Item_Read(Field);
    const auto& Extra = Tables->Extra[Index_Of(Stream_Kind::General)][0];
    return Extra.Cell_Read(Extra.Row_Find(Name), static_cast<size_t>(Extra_Column::Value));
}
