/*
 * Turns the texts in atoms of the user data into General fields, and chapter lists into a Menu
 * stream. A table links four-character codes to field names and payload layouts;
 * User_Data_Text_Read looks up the code of the current atom, picks the reader for its layout and
 * stores the result. Chapters, classifications, ratings, keywords and years have methods of their
 * own. The reads share one cursor, so they must follow the order of the bytes, and Span_Is_Healthy
 * is tested after them, before a text is stored.
 */
#include "KeruloLib/Riff_Mpeg4/File_Mpeg4.h"
#include "KeruloLib/Riff_Mpeg4/Mpeg4_Text.h"

namespace
{
enum class Payload : uint8_t
{
    List,     ///< texts of QuickTime, one for each language
    Language, ///< a text of 3GPP with its language
    Plain,
    None, ///< read elsewhere, if at all
};

struct Code_Name
{
    uint32_t Code;
    std::u16string_view Name;
    Payload Kind = Payload::List;

    // Takes four characters and the closing null, so a literal that is longer or shorter doesn't
    // compile.
    constexpr Code_Name(const char (&Text)[5], std::u16string_view Field, Payload Layout = Payload::List)
        : Code(static_cast<uint32_t>(Element_Code(Text).Value))
        , Name(Field)
        , Kind(Layout)
    {}
};

// \251 is the copyright sign.
constexpr Code_Name Code_Names[] = {
    {"\251ART", u"Performer"},
    {"\251PRD", u"Product"},
    {"\251alb", u"Album"},
    {"\251aut", u"Performer"},
    {"\251cmt", u"Comment"},
    {"\251cpy", u"Copyright"},
    {"\251day", u"Recorded_Date"},
    {"\251des", u"Title/More"},
    {"\251dir", u"Director"},
    {"\251dis", u"TermsOfUse"},
    {"\251edl", u"Tagged_Date"},
    {"\251enc", u"Encoded_Application"},
    {"\251fmt", u"Origin"},
    {"\251gen", u"Genre"},
    {"\251grp", u"ContentType"},
    {"\251hos", u"HostComputer"},
    {"\251inf", u"Title/More"},
    {"\251key", u"Keywords"},
    {"\251mak", u"Make"},
    {"\251mod", u"Model"},
    {"\251nam", u"Title"},
    {"\251prd", u"Producer"},
    {"\251prf", u"Performer"},
    {"\251req", u"Comment"},
    {"\251src", u"DistributedBy"},
    {"\251swr", u"Encoded_Application"},
    {"\251too", u"Encoded_Application"},
    {"\251wrn", u"Warning"},
    {"\251wrt", u"Composer"},
    {"aART", u"Accompaniment", Payload::Language},
    {"albm", u"Album", Payload::Language},
    {"auth", u"Performer", Payload::Language},
    {"cpil", {}, Payload::None},
    {"cprt", u"Copyright", Payload::Language},
    {"disk", u"Part", Payload::None},
    {"dscp", u"Title/More", Payload::Language},
    {"gnre", u"Genre", Payload::Language},
    {"name", u"Title"},
    {"perf", u"Performer", Payload::Language},
    {"pgap", {}, Payload::None},
    {"titl", u"Title", Payload::Language},
    {"tmpo", {}, Payload::None},
    {"tool", u"Encoded_Application", Payload::Plain},
    {"trkn", u"Track", Payload::None},
    {"year", u"Recorded_Date", Payload::Language},
};

// Null when the table lacks the code. Otherwise the pointer is into the static table and stays
// valid.
const Code_Name* Code_Name_Find(uint32_t Code)
{
    const auto Found = std::ranges::find(Code_Names, Code, &Code_Name::Code);
    return Found != std::end(Code_Names) ? &*Found : nullptr;
}

/// Cameras keep data of their own among the texts.
bool Is_Text(std::span<const uint8_t> Bytes)
{
    // Zeros at the end are padding, not a sign of binary data: "Ab" and two zeros pass, a zero
    // between two letters doesn't.
    while (!Bytes.empty() && !Bytes.back())
        Bytes = Bytes.first(Bytes.size() - 1);
    // Bytes from 0x80 up pass, as UTF-8 and code pages use them for letters.
    return std::ranges::none_of(
        Bytes, [](uint8_t Byte) { return Byte < ' ' && Byte != '\t' && Byte != '\n' && Byte != '\r'; });
}
}

/// The field that an atom of the user data, or an item of a metadata list, stands for; its code when there is none.
Text_String File_Mpeg4::User_Field_Name(uint32_t Code)
{
    // A known code may have an empty name, as "cpil" does; User_Data_Text_Read stops at that
    // instead of using the code as a name.
    const auto* Known = Code_Name_Find(Code);
    return Known ? Text_String(Known->Name) : Text_String::FourCC_Make(Code);
}

/// Written as UTF-8 these days, in a code page before.
Text_String File_Mpeg4::Text_Read(size_t Size)
{
    // The peek has to come before the read, which moves past these bytes.
    const auto Local = Buffer_Peek_Text_Local(Size);
    const auto Text = Buffer_Read_Text_Utf8(Size);
    return Text.empty() ? Local : Text;
}

/// 3GPP writes UTF-8, or UTF-16 after a byte order mark.
Text_String File_Mpeg4::Text_3gpp_Read(size_t Size)
{
    // The size is tested first, so that a text of one byte isn't judged by a byte behind it.
    const bool Is_Wide = Size >= 2 && Buffer_Peek_Int16BE() == 0xFEFF;
    return Is_Wide ? Buffer_Read_Text_Utf16(Size) : Buffer_Read_Text_Utf8(Size);
}

void File_Mpeg4::User_Data_Text_Read()
{
    if (!Span_Left() || !Tag_Is_Wanted())
        return;
    const auto Code = static_cast<uint32_t>(Span_Code);
    const auto Name = User_Field_Name(Code);
    // The first text wins: when "titl" and "\251nam" both occur, the later one finds Title filled
    // and is left out.
    if (Name.empty() || !Stream_Field_Get_Named({Stream_Kind::General, 0}, Name).empty())
        return;

    const auto* Known = Code_Name_Find(Code);
    Text_String Text;
    // Unknown codes are tried as lists, where Is_Text keeps out binary data.
    switch (Known ? Known->Kind : Payload::List)
    {
    case Payload::List:
        Text = Text_List_Read();
        break;
    case Payload::Language:
        Buffer_Skip_Bytes(6); // version, flags, language
        Text = Text_3gpp_Read(Span_Left());
        break;
    case Payload::Plain:
        Buffer_Skip_Bytes(4); // version and flags
        Text = Buffer_Read_Text_Utf8(Span_Left());
        break;
    // Nothing is stored here, but the names of such rows still serve User_Field_Name.
    case Payload::None:
        return;
    }
    if (Span_Is_Healthy())
        General_Field_Set(Name, Text);
}

/// The first text of a list. Each has its length and language before it, or a long length only.
Text_String File_Mpeg4::Text_List_Read()
{
    Text_String Text;
    // Empty texts are passed over. Each round takes at least the four bytes of a header, so the
    // loop ends.
    while (Text.empty() && Span_Left() > 4)
    {
        // Both layouts are tried on the same four bytes. 00 05 15 C7 before "Hello" is 333255 as a
        // long length, more than the 5 bytes that follow, so the length is the first half, 5. 00
        // 00 00 05 fits and is taken as long.
        size_t Size = Buffer_Peek_Int32BE();
        const bool Is_Long = Size && Size <= Span_Left() - 4;
        if (!Is_Long)
            Size = Buffer_Peek_Int16BE();
        // Either header is four bytes. After a long length, Language is just its lower half and
        // goes unused.
        Buffer_Skip_Bytes(2);
        const auto Language = Buffer_Read_Int16BE();
        // The length must be checked before Is_Text looks at the bytes, or it would read beyond
        // the atom.
        if (Size > Span_Left() || !Is_Text({Buffer_Data + Buffer_Cursor + Span_Offset, Size}))
            break;
        Text = Is_Long ? Text_Read(Size) : Classic_Text_Make(Buffer_Read_Bytes(Size), Language);
    }
    return Text;
}

void File_Mpeg4::Chapter_List_Read()
{
    constexpr uint64_t Units_Per_Ms = 10000;

    const auto Place = Stream_Create(Stream_Kind::Menu);
    if (!Place)
        return;
    // Stores the count of the menu as it is at the call, so one call must come before the first
    // chapter and one after the last.
    const auto Edge_Set = [&](Field_Ref Field) {
        Stream_Field_Set(Place.Pos, Field, Stream_Count_Query(Place.Kind, Place.Pos), Field_Write::Replace);
    };
    // The number of chapters isn't relied on; the loop runs to the end of the atom.
    Buffer_Skip_Bytes(9); // version, flags, reserved, number of chapters
    Edge_Set(Menu_Chapters_Pos_Begin);
    while (Span_Left() && Tag_Is_Wanted())
    {
        const auto Start = Buffer_Read_Int64BE();
        const auto Title = Text_Read(Buffer_Read_Int8());
        // Leaves the loop, not the method, so that the end is still set for the chapters read so
        // far.
        if (!Span_Is_Healthy())
            break;
        // The time is the name of the field and the title its value: a start of 600000000 gives
        // 60000 ms, one minute.
        Stream_Field_Set_Named(Place, Text_String::Duration_Make(Start / Units_Per_Ms), Title);
    }
    Edge_Set(Menu_Chapters_Pos_End);
}

void File_Mpeg4::Classification_Read()
{
    Buffer_Skip_Bytes(4); // version and flags
    const auto Entity = Buffer_Read_Int32BE();
    Buffer_Skip_Bytes(4); // table, language
    const auto Text = Text_3gpp_Read(Span_Left());
    // Tested once everything is read, so that the code and its reason are stored together or not
    // at all.
    if (!Span_Is_Healthy() || !Tag_Is_Wanted())
        return;
    General_Field_Set(u"Classification", Text_String::FourCC_Make(Entity));
    General_Field_Set(u"Classification_Reason", Text);
}

void File_Mpeg4::Rating_Read()
{
    Buffer_Skip_Bytes(8); // version, flags, entity
    // Kept as a four-character code, while the entity before it is dropped.
    const auto Criteria = Buffer_Read_Int32BE();
    Buffer_Skip_Bytes(2); // language
    const auto Text = Text_3gpp_Read(Span_Left());
    if (!Span_Is_Healthy() || !Tag_Is_Wanted())
        return;
    Stream_Field_Set(General_LawRating, Text_String::FourCC_Make(Criteria));
    Stream_Field_Set(General_LawRating_Reason, Text);
}

void File_Mpeg4::Keywords_Read()
{
    Buffer_Skip_Bytes(6); // version, flags, language
    // Ends at the stated count or at the end of the atom, whichever comes first, so a count that
    // is too high does no harm.
    for (auto Count = Buffer_Read_Int8(); Count && Span_Left() && Tag_Is_Wanted(); Count--)
    {
        const auto Keyword = Text_3gpp_Read(Buffer_Read_Int8());
        if (Span_Is_Healthy() && !Keyword.empty())
            Stream_Field_Set(General_Keywords, Keyword);
    }
}

void File_Mpeg4::Recording_Year_Read()
{
    Buffer_Skip_Bytes(4); // version and flags
    // The year is a binary number, not a text: 07 D8 is 2008.
    const auto Year = Buffer_Read_Int16BE();
    if (Span_Is_Healthy())
        Stream_Field_Set(General_Released_Date, Year);
}
