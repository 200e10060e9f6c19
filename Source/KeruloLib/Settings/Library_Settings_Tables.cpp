/*
 * Turns the built-in table texts into lookup tables on first use and answers lookups in them. The
 * getters pass a cache slot and its text to Table_Get, which parses under Lock and then sets the
 * slot's Loaded flag; later calls get the finished content back without locking there. The lookups
 * pick a cell by key and column, while the field functions go by a row's number or its name.
 * Stream_Kind::None has no row in the arrays by kind, so it has to be turned away before they are
 * indexed.
 */
#include "KeruloLib/Settings/Library_Settings.h"

#include "KeruloLib/Settings/Tables.h"

namespace
{
// Group is the last of Field_Info, so its number plus one is the count of columns: 8 + 1 = 9.
constexpr size_t Definition_Columns = static_cast<size_t>(Field_Info::Group) + 1;

// In the order of Stream_Kind, since Index_Of picks the entry: Audio is 2 and gets Fields_Audio.
// These are pointers because the texts are defined elsewhere: their addresses are constants here,
// their contents are not.
constexpr const std::string_view* Field_Literals[Stream_Kind_Count] = {&Tables::Fields_General, &Tables::Fields_Video,
    &Tables::Fields_Audio, &Tables::Fields_Text, &Tables::Fields_Chapters, &Tables::Fields_Image, &Tables::Fields_Menu};

// By kind, then by family: Matroska, MPEG-4, RealMedia, RIFF.
constexpr const std::string_view* Codec_Id_Literals[Stream_Kind_Count][CodecID_Family_Count] = {
    {nullptr, &Tables::Mpeg4_Brands, nullptr, nullptr},
    {&Tables::Matroska_Video, &Tables::Mpeg4_Video, &Tables::Real_Video, &Tables::Riff_Video},
    {&Tables::Matroska_Audio, &Tables::Mpeg4_Audio, &Tables::Real_Audio, &Tables::Riff_Audio},
    {&Tables::Matroska_Text, &Tables::Mpeg4_Text, nullptr, &Tables::Riff_Text},
};

// Must stand in the order of Version_Table, whose number is the index.
constexpr const std::string_view* Version_Literals[] = {
    &Tables::DivX_Versions, &Tables::XviD_Versions, &Tables::Avc_Encoder_Versions, &Tables::Vorbis_Versions};
}

// Load runs with Lock held, so whatever it calls runs under the lock too.
template<class Table_Type, class Load_Type>
const Table_Type& Library_Settings::Table_Get(Lazy_Table<Table_Type>& Table, Load_Type Load)
{
    // Pairs with the release store below: a thread that sees true also sees the whole content.
    if (!Table.Loaded.load(std::memory_order_acquire))
    {
        const Section_Lock_Scope Scope(Lock);
        // Another thread may have loaded the table while this one waited. Relaxed is enough here,
        // as the lock orders the two.
        if (!Table.Loaded.load(std::memory_order_relaxed))
        {
            Table.Content = Table_Type(); // an earlier loading may have run out of memory
            Load(Table.Content);
            // Comes after Load, so that a loading that throws leaves the flag false and the next
            // call starts anew.
            Table.Loaded.store(true, std::memory_order_release);
        }
    }
    return Table.Content;
}

void Library_Settings::Rows_Load(Text_Table& Rows, std::string_view Literal)
{
    Text_Table Lines;
    Lines.Delimiter_Set(0, u"\n");
    Lines.Text_Split(Text_String::Utf8_Make(Literal));
    Rows = Lines;
}

// The text is parsed only until the slot is loaded; later calls ignore Literal, so a slot must go
// with the same one each time.
const Text_Keyed_Table& Library_Settings::Keyed_Table_Get(Lazy_Table<Text_Keyed_Table>& Table, std::string_view Literal)
{
    return Table_Get(
        Table, [Literal](Text_Keyed_Table& Content) { Content.Text_Load(Text_String::Utf8_Make(Literal)); });
}

const Text_Dictionary& Library_Settings::English_Get()
{
    return Table_Get(
        English, [](Text_Dictionary& Content) { Content.Text_Load(Text_String::Utf8_Make(Tables::English_Terms)); });
}

// Kind must not be None: its number is 7, one past the end of Field_Literals. The callers here
// test for it first.
const Library_Settings::Field_Table& Library_Settings::Fields_Get(Stream_Kind Kind)
{
    return Table_Get(Fields[Index_Of(Kind)], [this, Kind](Field_Table& Table) {
        Rows_Load(Table.Rows, *Field_Literals[Index_Of(Kind)]);
        for (size_t Row = 0; Row < Table.Rows.size(); ++Row)
        {
            // Every cell exists from now on: no row moves while another thread reads it.
            Table.Rows[Row].resize(Definition_Columns);
            // The name leads to the row's number, the same that Field_Ref::Index holds.
            Table.Rows_By_Name.emplace(Table.Rows[Row][0], Row);
        }
        // Still before Loaded is set, so its changes to the rows are done when the first reader
        // comes without the lock.
        Field_Labels_Build(Table.Rows);
    });
}

const Text_Keyed_Table& Library_Settings::Format_Table()
{
    return Keyed_Table_Get(Formats, Tables::Formats);
}

const Text_String& Library_Settings::Format_Table_Lookup(std::u16string_view Name, size_t Column)
{
    return Format_Table().Field_Get(Name, Column);
}

const Text_Keyed_Table& Library_Settings::Codec_Table()
{
    return Keyed_Table_Get(Codecs, Tables::Codecs);
}

// Codec goes through Key_Find to get the table's key, whereas Format_Table_Lookup takes its name
// as the key itself.
const Text_String& Library_Settings::Codec_Table_Lookup(std::u16string_view Codec, size_t Column)
{
    const auto& Table = Codec_Table();
    return Table.Field_Get(Table.Key_Find(Codec), Column);
}

// Letters has one letter a kind, in the order of Stream_Kind: Audio takes substr(2, 1), "A", and
// None takes the blank at 7.
const Text_String& Library_Settings::Codec_Table_Lookup_By_Kind(
    std::u16string_view Codec, size_t Column, Stream_Kind Kind)
{
    constexpr std::u16string_view Letters = u"GVATCIM "; // no entry has the blank of "no kind"
    const auto& Table = Codec_Table();
    return Table.Field_Get_If(Table.Key_Find(Codec), Column, Letters.substr(Index_Of(Kind), 1));
}

const Text_String& Library_Settings::CodecID_Table_Lookup(
    Stream_Kind Kind, CodecID_Family Family, std::u16string_view Id, size_t Column)
{
    const auto Family_Index = static_cast<size_t>(Family);
    // None is tested first, since 7 would read past the array. Chapters, Image and Menu have no
    // row in the initialiser, so their pointers are null and the answer is the empty text.
    if (Kind == Stream_Kind::None || !Codec_Id_Literals[Index_Of(Kind)][Family_Index])
        return Text_String::Empty();
    const auto& Table =
        Keyed_Table_Get(Codec_Ids[Index_Of(Kind)][Family_Index], *Codec_Id_Literals[Index_Of(Kind)][Family_Index]);
    return Table.Field_Get(Table.Key_Find(Id), Column);
}

const Text_String& Library_Settings::Version_Table_Lookup(Version_Table Table, std::u16string_view Key, size_t Column)
{
    const auto Index = static_cast<size_t>(Table);
    return Keyed_Table_Get(Versions[Index], *Version_Literals[Index]).Field_Get(Key, Column);
}

// Lowers a copy, so "ENG" is looked up as "eng"; column 1 has the short code.
const Text_String& Library_Settings::Language_Code_Short(const Text_String& Code)
{
    return Keyed_Table_Get(Language_Codes_Short, Tables::Iso639_Long_To_Short)
        .Field_Get(Text_String(Code).Case_Lower(), 1);
}

const Text_String& Library_Settings::Language_Code_Long(const Text_String& Code)
{
    return Keyed_Table_Get(Language_Codes_Long, Tables::Iso639_Short_To_Long)
        .Field_Get(Text_String(Code).Case_Lower(), 1);
}

// Returns a copy made under Lock, where Field_Cell hands out a reference without it. Fields_Get
// comes before the lock is taken here, because it may take the same one to load the table.
Text_String Library_Settings::Field_Definition_Cell(Stream_Kind Kind, size_t Row, Field_Info Column)
{
    if (Kind == Stream_Kind::None)
        return {};
    const auto& Rows = Fields_Get(Kind).Rows;
    const Section_Lock_Scope Scope(Lock);
    return Rows.Cell_Read(Row, static_cast<size_t>(Column));
}

const Text_String& Library_Settings::Field_Cell(Field_Ref Field, Field_Info Column)
{
    return Field.Kind == Stream_Kind::None
               ? Text_String::Empty()
               : Fields_Get(Field.Kind).Rows.Cell_Read(Field.Index, static_cast<size_t>(Column));
}

const Text_String& Library_Settings::Field_Name(Field_Ref Field)
{
    return Field_Cell(Field, Field_Info::Name);
}

const Text_String& Library_Settings::Field_Measure(Field_Ref Field)
{
    return Field_Cell(Field, Field_Info::Measure);
}

// Gives Text_None both for the kind None and for a name without a row; test for it before using
// the result as an index.
size_t Library_Settings::Field_Find(Stream_Kind Kind, std::u16string_view Name)
{
    if (Kind == Stream_Kind::None)
        return Text_None;
    const auto& Rows = Fields_Get(Kind).Rows_By_Name;
    const auto Found = Rows.find(Name);
    return Found == Rows.end() ? Text_None : Found->second;
}
