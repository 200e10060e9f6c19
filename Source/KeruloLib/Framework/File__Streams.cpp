/*
 * Creates streams in the tables and writes, reads and erases their fields. A field set before its
 * stream exists waits in Fields_Pending, and Stream_Create replays it through the same setters
 * once the stream has its identity. Names that the library knows lead to a standard row, others to
 * the stream's extra table. When a kind is full, Kind_Refused makes fields without a stream vanish
 * instead of waiting, until the next Stream_Create or Stream_Await. Standard and Extra grow
 * together, so one position serves both.
 */
#include "KeruloLib/Framework/File__Streams.h"
#include "KeruloLib/Framework/Findings.h"
#include "TobalLib/Disk_File.h"
#include "TobalLib/Path_Text.h"
#include "TobalLib/Platform/Platform.h"

#include <algorithm>
#include <array>
#include <bit>
#include <utility>

namespace
{
constexpr std::u16string_view Extra_Flags = u"Y NT"; // shown, a text

// More than any recording has. A file can ask for millions, each of them a little slower than the one before.
constexpr size_t Streams_Limit = 500; ///< of a kind
// Fields beyond this number are dropped while no stream is there to take them.
constexpr size_t Fields_Held_Limit = 1000;

/// The first fields stand at the same rows in every kind.
constexpr Field_Ref Shared_Field(Stream_Kind Kind, General_Field Field)
{
    return {Kind, static_cast<size_t>(Field)};
}

bool Lines_Hold(std::u16string_view Text)
{
    return std::ranges::any_of(Text, [](char16_t Char) { return Char == '\r' || Char == '\n'; });
}

Text_String Lines_Join(Text_String Text)
{
    // The pair goes first, or it would leave two separators: a, CR LF, b, LF becomes a, one
    // separator, b. Value_Separator itself must hold no line end, since the setters call
    // themselves again with the joined text and would never finish.
    for (const auto Line_End : {u"\r\n", u"\r", u"\n"})
        Text.Occurrences_Replace(Line_End, Value_Separator, 0, Text_Option::All_Occurrences);
    if (Text.ends_with(Value_Separator))
        Text.resize(Text.size() - Value_Separator.size());
    return Text;
}

Text_String& Extra_Column_Write(Text_Table& Fields, size_t Row, Extra_Column Column)
{
    return Fields.Cell_At_Grow(Row, static_cast<size_t>(Column));
}

/// How many of the fields after this one are texts made from it.
size_t Derived_Count(Field_Ref Field)
{
    // The numbers must match the rows that follow such a field in the library's table, because
    // Stream_Field_Erase clears that many after it.
    const auto& Measure = Library_Settings::Get().Field_Measure(Field);
    if (Measure == u" byte")
        return 5;
    if (Measure == u" ms")
        return 4;
    return Measure.empty() ? 0 : 1;
}

/// Whether the library tells the program by a field of that name what it found out.
bool Is_Finding(std::u16string_view Name)
{
    using Names = std::array<const char16_t*, sizeof(Finding) / sizeof(const char16_t*)>;
    // The cast reads Finding as an array of its pointers, so the struct may have no members but
    // such pointers. A new name added there is then covered here as well. Errors_Stats is compared
    // as a beginning, the names as a whole.
    return Name.starts_with(Finding.Errors_Stats) || std::ranges::count(std::bit_cast<Names>(Finding), Name);
}

/// An address without the password that stands before its host.
Text_String Password_Remove(Text_String Address, size_t Scheme_End)
{
    const auto Colon = Address.find(u':', Scheme_End + 3);
    const auto Host_Mark = Address.find(u'@');
    // A colon after the @ belongs to the host's port and stays. With the colon at 10 and the @ at
    // 13, three characters go, and the user name and the @ remain.
    if (Host_Mark != Text_None && Colon < Host_Mark)
        Address.erase(Colon, Host_Mark - Colon);
    return Address;
}
}

bool File__Streams::Stream_Exists(Stream_Place Place) const
{
    return Tables && Place.Kind != Stream_Kind::None && Place.Pos < Tables->Standard[Index_Of(Place.Kind)].size();
}

size_t File__Streams::Pos_Last(Stream_Kind Kind) const
{
    // General fields go to the first General stream, even while it doesn't exist yet; the setters
    // then hold them.
    if (Kind == Stream_Kind::General)
        return 0;
    // Without streams, 0 - 1 wraps to the largest position, which Stream_Exists turns down. A
    // refused kind gives no position either, or the fields of the refused stream would be written
    // into the last one that was created.
    return Kind == Kind_Refused ? Stream_None : Stream_Count_Query(Kind) - 1;
}

Text_String& File__Streams::Field_Cell(size_t Pos, Field_Ref Field)
{
    // Nothing is checked here: the caller makes sure that the stream exists. The stream's list
    // grows up to the field if it is shorter.
    return Tables->Standard[Index_Of(Field.Kind)][Pos].Item_At_Grow(Field.Index);
}

void File__Streams::Field_Count_Update(Stream_Place Place)
{
    // Standard fields count even when empty, so the number changes only when an extra row is added
    // or removed, and whoever does that has to call this.
    Field_Cell(Place.Pos, Shared_Field(Place.Kind, General_Count))
        .Number_Assign(Stream_Count_Query(Place.Kind, Place.Pos));
}

Stream_Place File__Streams::Stream_Create(Stream_Kind Kind)
{
    // Two failures look different to the caller: here the place has no kind, while a full kind
    // comes back with its kind and Stream_None.
    if (!Accepted || !Tables || Kind == Stream_Kind::None)
        return {};
    // A refusal lasts only until the next creation, of whatever kind.
    Kind_Refused = Stream_Kind::None;
    if (Stream_Count_Query(Kind) >= Streams_Limit)
    {
        // These fields were meant for the refused stream and would otherwise end up in the next
        // one.
        Fields_Pending.clear();
        Kind_Refused = Kind;
        return {Kind, Stream_None};
    }
    const auto Pos = Tables->Standard[Index_Of(Kind)].size();
    Tables->Standard[Index_Of(Kind)].emplace_back();
    // Every stream needs its extra table, even an empty one: the other methods check a position
    // against Standard only and then use it on Extra.
    Tables->Extra[Index_Of(Kind)].emplace_back();
    Stream_Identity_Fill(Kind, Pos);
    if (Kind == Stream_Kind::General)
        General_Input_Describe(Pos);
    else if (!Is_Subparser && Stream_Exists({Stream_Kind::General, 0}))
        General_Lists_Extend(Kind);

    // The exchange empties Fields_Pending before the first field is set, so the list being walked
    // can't change underneath the loop.
    for (const auto& Pending : std::exchange(Fields_Pending, {}))
        if (Pending.Field.Kind == Kind)
            Stream_Field_Set(Pos, Pending.Field, Pending.Value);
        else // the rows of another kind mean other fields
            Stream_Field_Set_Named({Kind, Pos}, Pending.Name, Pending.Value);
    return {Kind, Pos};
}

// Forgets the fields held so far and ends a refusal, so that Field_Hold collects again for a
// stream yet to come.
void File__Streams::Stream_Await()
{
    Fields_Pending.clear();
    Kind_Refused = Stream_Kind::None;
}

void File__Streams::Stream_Identity_Fill(Stream_Kind Kind, size_t Pos)
{
    const auto Name =
        Library_Settings::Get().Field_Definition_Cell(Kind, static_cast<size_t>(General_StreamKind), Field_Info::Value);
    Field_Count_Update({Kind, Pos});
    Field_Cell(Pos, Shared_Field(Kind, General_StreamKind)) = Name;
    Field_Cell(Pos, Shared_Field(Kind, General_StreamKind_String)) = Library_Settings::Get().Value_Translate(Name);
    Field_Cell(Pos, Shared_Field(Kind, General_StreamKindID)).Number_Assign(Pos);

    // Only a kind with several streams numbers them, so the first learns its number from the second.
    const auto Count = Text_String::Number_Make(Pos + 1);
    // Each new stream changes the count of all: when the third is created, streams 0, 1 and 2 are
    // all set to 3. The third itself gets the ID 2, counted from zero, and the position 3, counted
    // from one.
    for (size_t Other = 0; Other <= Pos; ++Other)
        Field_Cell(Other, Shared_Field(Kind, General_StreamCount)) = Count;
    if (Pos == 0)
        return;
    Field_Cell(0, Shared_Field(Kind, General_StreamKindPos)) = u"1";
    Field_Cell(Pos, Shared_Field(Kind, General_StreamKindPos)) = Count;
}

void File__Streams::General_Input_Describe(size_t Pos)
{
    const auto Scheme_End = Input_Name.find(u"://");
    // An input with a scheme is an address: it gets its complete name, but no folder, file name or
    // dates.
    if (!Is_Subparser && !Input_Name.empty() && Scheme_End != Text_None)
        Stream_Field_Set(Pos, General_CompleteName, Password_Remove(Input_Name, Scheme_End));
    else if (!Is_Subparser && !Input_Name.empty())
    {
        const auto Name = Platform::Name_Told_Apart(Input_Name);
        Stream_Field_Set(Pos, General_CompleteName, Name);
        Stream_Field_Set(Pos, General_FolderName, Path_Directory_Extract(Name));
        Stream_Field_Set(Pos, General_FileName, Path_Name_Extract(Name));
        Stream_Field_Set(Pos, General_FileExtension, Path_Extension_Copy(Name).Case_Lower());

        // The dates are asked for under Input_Name as it was given, not under the Name that the
        // fields show.
        const Disk_File File(Input_Name);
        Stream_Field_Set(Pos, General_File_Created_Date, File.Created_Utc_Text());
        Stream_Field_Set(Pos, General_File_Created_Date_Local, File.Created_Local_Text());
        Stream_Field_Set(Pos, General_File_Modified_Date, File.Modified_Utc_Text());
        Stream_Field_Set(Pos, General_File_Modified_Date_Local, File.Modified_Local_Text());
    }
    // A subparser tells its size only if it has an input name of its own.
    if (Input_Size != Unknown && (!Is_Subparser || !Input_Name.empty()))
        Stream_Field_Set(Pos, General_FileSize, Input_Size);
}

/// For the next stream created.
void File__Streams::Field_Hold(Field_Pending Field)
{
    // After a refusal the fields belong to a stream that will never exist, so they are dropped.
    if (Kind_Refused == Stream_Kind::None && Fields_Pending.size() < Fields_Held_Limit)
        Fields_Pending.push_back(std::move(Field));
}

void File__Streams::Stream_Field_Set(Field_Ref Field, const Field_Value& Value, Field_Write Write)
{
    // Without a position the last stream of the kind is meant; if there is none, the field is
    // held.
    Stream_Field_Set(Pos_Last(Field.Kind), Field, Value, Write);
}

void File__Streams::Stream_Field_Set(
    Stream_Place Place, Generic_Field Field, const Field_Value& Value, Field_Write Write)
{
    Stream_Field_Set(Place.Pos, Generic_Field_Index(Place.Kind, Field), Value, Write);
}

// Writes a standard field of one stream. Before acceptance, or with a row past the standard ones,
// the call does nothing. Line ends are joined first, so that held values are free of them too.
void File__Streams::Stream_Field_Set(size_t Pos, Field_Ref Field, const Field_Value& Value, Field_Write Write)
{
    if (!Accepted || Field.Index >= Library_Settings::Field_Count(Field.Kind))
        return;
    if (Lines_Hold(Value.Text))
        return Stream_Field_Set(Pos, Field, Lines_Join(Value.Text), Write);
    if (!Stream_Exists({Field.Kind, Pos}))
    {
        // Neither the position nor Write is held: on replay the field goes to the stream just
        // created, with the default way of writing. The name is kept in case that stream is of
        // another kind.
        Field_Hold({Field, Library_Settings::Get().Field_Name(Field), Value.Text});
        return;
    }

    // A commercial name says what the stream is: there is only one.
    const bool Single = Field == Generic_Field_Index(Field.Kind, Generic_Field::Format_Commercial) ||
                        Field == Generic_Field_Index(Field.Kind, Generic_Field::Format_Commercial_IfAny);
    auto& Cell = Field_Cell(Pos, Field);
    // An empty value can clear a cell by replacing it, and the rules still run; as an addition it
    // changes nothing and returns early. The limit is checked before appending, so a cell may pass
    // it by one last value.
    if (Cell.empty() || Single || Write == Field_Write::Replace)
        Cell = Value.Text;
    else if (Value.Text.empty() || Cell.size() > Appended_Limit)
        return;
    else
        Cell.append(Library_Settings::Get().TagSeparator_Read()).append(Value.Text);
    // The rules get the value just written, not the joined text of the cell.
    Field_Rules_Run(Pos, Field, Value.Text);
}

void File__Streams::Stream_Field_Set_Named(
    Stream_Place Place, std::u16string_view Name, const Field_Value& Value, Field_Write Write)
{
    if (!Accepted || Name.empty())
        return;
    if (Lines_Hold(Value.Text))
        return Stream_Field_Set_Named(Place, Name, Lines_Join(Value.Text), Write);
    if (!Stream_Exists(Place))
    {
        Field_Hold({{}, Name, Value.Text});
        return;
    }

    const auto Index = Library_Settings::Get().Field_Find(Place.Kind, Name);
    // Standard names take the path by row, so the rules run for them too; only extra fields change
    // the stream's field count.
    if (Index != Text_None)
        return Stream_Field_Set(Place.Pos, {Place.Kind, Index}, Value, Write);
    Extra_Field_Set(Place, Name, Value.Text, Write);
    Field_Count_Update(Place);
}

/// Whether a tag may fill the field of that name. The General table begins with what the library tells of the file;
/// what describes the content follows.
bool File__Streams::Tag_Name_Is_Free(Stream_Kind Kind, std::u16string_view Name)
{
    if (Lines_Hold(Name) || Is_Finding(Name)) // a line of its own could say anything
        return false;
    auto& Library = Library_Settings::Get();
    const Field_Ref Field = {Stream_Kind::General, Library.Field_Find(Stream_Kind::General, Name)};
    // A name that General doesn't know gives Text_None, which lies above every row and so passes
    // the comparison.
    if (Field.Index < static_cast<size_t>(General_Album_ReplayGain_Gain) || File_Owns(Field))
        return false;
    // For other kinds the name must not be a standard field of that kind, so such a tag can only
    // become an extra field.
    return Kind == Stream_Kind::General || Library.Field_Find(Kind, Name) == Text_None;
}

void File__Streams::Stream_Tag_Set(
    Stream_Place Place, std::u16string_view Name, const Field_Value& Value, Field_Write Write)
{
    // Unlike other fields, a tag without a stream isn't held but dropped.
    if (Stream_Exists(Place) && Tag_Name_Is_Free(Place.Kind, Name))
        Stream_Field_Set_Named(Place, Name, Value, Write);
}

void File__Streams::Extra_Field_Set(
    Stream_Place Place, const Text_String& Name, const Text_String& Value, Field_Write Write)
{
    auto& Fields = Tables->Extra[Index_Of(Place.Kind)][Place.Pos];
    auto Row = Fields.Row_Find(Name);
    if (Value.empty())
    {
        // Removing a row moves the later ones up, so their field numbers fall by one.
        // Field_Count_Update is left to the caller.
        if (Write == Field_Write::Replace && Row != Text_None)
            Fields.erase(Fields.begin() + Row);
        return;
    }

    if (Row == Text_None)
    {
        Row = Fields.size();
        Extra_Column_Write(Fields, Row, Extra_Column::Name) = Name;
    }
    auto& Cell = Extra_Column_Write(Fields, Row, Extra_Column::Value);
    // A value that was emptied by Stream_Field_Erase_Named isn't appended to but written anew,
    // with its flags.
    if (!Cell.empty() && Write == Field_Write::Append)
    {
        if (Cell.size() <= Appended_Limit)
            Cell.append(Library_Settings::Get().TagSeparator_Read()).append(Value);
        return;
    }
    Cell = Value;
    // Replacing a value resets the flags, so Stream_Field_Flags_Set has to come after it.
    // Appending leaves them as they are.
    Extra_Column_Write(Fields, Row, Extra_Column::Flags) = Extra_Flags;
}

void File__Streams::Stream_Field_Flags_Set(Stream_Place Place, std::u16string_view Name, std::u16string_view Flags)
{
    if (!Stream_Exists(Place))
        return;
    auto& Fields = Tables->Extra[Index_Of(Place.Kind)][Place.Pos];
    const auto Row = Fields.Row_Find(Name);
    // Only extra fields carry flags of their own; for a standard or unknown name nothing happens.
    if (Row != Text_None)
        Extra_Column_Write(Fields, Row, Extra_Column::Flags) = Flags;
}

const Text_String& File__Streams::Stream_Field_Get(Field_Ref Field) const
{
    return Stream_Field_Get(Pos_Last(Field.Kind), Field);
}

const Text_String& File__Streams::Stream_Field_Get(size_t Pos, Field_Ref Field) const
{
    // Fields still held for a coming stream aren't seen here: the answer is empty until the stream
    // exists.
    return Stream_Exists({Field.Kind, Pos}) ? Tables->Standard[Index_Of(Field.Kind)][Pos].Item_Read(Field.Index)
                                            : Text_String::Empty();
}

const Text_String& File__Streams::Stream_Field_Get(Stream_Place Place, Generic_Field Field) const
{
    return Stream_Field_Get(Place.Pos, Generic_Field_Index(Place.Kind, Field));
}

const Text_String& File__Streams::Stream_Field_Get_Named(Stream_Place Place, std::u16string_view Name) const
{
    if (!Stream_Exists(Place) || Name.empty())
        return Text_String::Empty();
    const auto Index = Library_Settings::Get().Field_Find(Place.Kind, Name);
    if (Index != Text_None)
        return Stream_Field_Get(Place.Pos, {Place.Kind, Index});
    const auto& Fields = Tables->Extra[Index_Of(Place.Kind)][Place.Pos];
    return Fields.Cell_Read(Fields.Row_Find(Name), static_cast<size_t>(Extra_Column::Value));
}

void File__Streams::Stream_Field_Erase(size_t Pos, Field_Ref Field)
{
    if (!Stream_Exists({Field.Kind, Pos}))
        return;
    const auto Standard_Count = Library_Settings::Field_Count(Field.Kind);
    // Rows past the standard ones are extra fields: with 100 standard fields, 103 is extra row 3.
    // The whole row goes, so the later fields move up by one.
    if (Field.Index >= Standard_Count)
    {
        auto& Fields = Tables->Extra[Index_Of(Field.Kind)][Pos];
        if (Field.Index - Standard_Count < Fields.size())
            Fields.erase(Fields.begin() + (Field.Index - Standard_Count));
        Field_Count_Update({Field.Kind, Pos});
        return;
    }

    auto& Values = Tables->Standard[Index_Of(Field.Kind)][Pos];
    // The list reaches only as far as fields were written, so a row beyond it is empty already.
    if (Field.Index >= Values.size())
        return;
    const auto Derived = Library_Settings::Get().ReadByHuman_Read() ? Derived_Count(Field) : 0;
    // The texts made from a value must go with it: for a field in bytes at row 40, rows 40 to 45
    // are cleared, or fewer if the list ends earlier.
    for (size_t Index = Field.Index; Index < Values.size() && Index - Field.Index <= Derived; ++Index)
        Values[Index].clear();
    General_Lists_Update(Pos, Field);
}

void File__Streams::Stream_Field_Erase_Named(Stream_Place Place, std::u16string_view Name)
{
    if (!Stream_Exists(Place) || Name.empty())
        return;
    const auto Index = Library_Settings::Get().Field_Find(Place.Kind, Name);
    if (Index != Text_None)
        return Stream_Field_Erase(Place.Pos, {Place.Kind, Index});
    auto& Fields = Tables->Extra[Index_Of(Place.Kind)][Place.Pos];
    const auto Row = Fields.Row_Find(Name);
    // Only the value is emptied. The row keeps its name and flags, so field numbers and the field
    // count stay the same, unlike with Stream_Field_Erase.
    if (Row != Text_None)
        Extra_Column_Write(Fields, Row, Extra_Column::Value).clear();
}
