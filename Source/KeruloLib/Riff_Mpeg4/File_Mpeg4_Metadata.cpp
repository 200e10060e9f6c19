/*
 * Turns the metadata items of a movie into fields of the General stream. The handler, the list of
 * keys and the item's name are only remembered; Meta_Data_Read then combines them with the code of
 * the element around it to choose a field. Covers, track and disk numbers and genres have binary
 * layouts and are stored directly, while other values become text according to their type number.
 * Meta_Items records the items that already had a value, which decides between replacing and
 * appending.
 */
#include "KeruloLib/Riff_Mpeg4/File_Mpeg4.h"
#include "KeruloLib/Tag/Picture_Role.h"

#include <cmath>

namespace
{
constexpr auto Replace = Field_Write::Replace;

constexpr auto Handler_Itunes = Element_Code("mdir").Value;
constexpr auto Handler_Keys = Element_Code("mdta").Value;
constexpr auto Handler_User = Element_Code("meta").Value;

struct Key_Name
{
    std::u16string_view Key;
    std::u16string_view Name; ///< empty: not stored
};
constexpr Key_Name Key_Names[] = {
    {u"com.apple.finalcutstudio.media.history.uuid", u"Media/History/UUID"},
    {u"com.apple.finalcutstudio.media.uuid", u"Media/UUID"},
    {u"com.apple.quicktime.comment", u"Comment"},
    {u"com.apple.quicktime.copyright", u"Copyright"},
    {u"com.apple.quicktime.description", u"Description"},
    {u"com.apple.quicktime.displayname", u"Title"},
    {u"iTunNORM", {}},
    {u"iTunSMPB", {}},
    {u"iTunes_CDDB_IDs", {}},
};

Text_String Key_Field_Name(const Text_String& Key)
{
    // The match is exact. A key without a row is returned unchanged, while one with an empty name
    // gives an empty text, which General_Field_Set drops.
    const auto Found = std::ranges::find(Key_Names, std::u16string_view(Key), &Key_Name::Key);
    return Found != std::end(Key_Names) ? Text_String(Found->Name) : Key;
}
}

// An atom starts with four bytes of size and four of code, so the low half of the eight peeked
// bytes is the code of a first atom. If that is hdlr, nothing is consumed; otherwise a nonzero
// version skips the element.
void File_Mpeg4::Meta_Start()
{
    // MPEG-4 begins it with a version and flags, QuickTime with the first atom.
    if (Span_Remain_At(0) >= 8 && static_cast<uint32_t>(Buffer_Peek_Int64BE()) != Element_Code("hdlr").Value)
        if (Buffer_Read_Int32BE() >> 24)
            return Span_Skip();
    // User data needs no handler atom. Elsewhere 0 matches no handler, so Meta_Data_Read stores no
    // text until one is read.
    Meta_Handler = Span_Code_At(2) == Element_Code("udta").Value ? Handler_User : 0;
    Meta_Items.clear();
}

void File_Mpeg4::Meta_Handler_Read()
{
    Buffer_Skip_Bytes(8); // version, flags, reserved
    Meta_Handler = Buffer_Read_Int32BE();
}

void File_Mpeg4::Meta_Key_Read()
{
    // The handler has to be known by now. Order matters too, since items refer to keys by
    // position.
    if (Meta_Handler == Handler_Keys)
        Meta_Keys.push_back(Text_Read(Span_Left()));
}

void File_Mpeg4::Meta_Name_Read()
{
    Buffer_Skip_Bytes(4); // version and flags
    // Stays until the next name. It is the key of "----" items, and helps Meta_Items to tell them
    // apart.
    Meta_Item_Name = Text_Read(Span_Left());
}

void File_Mpeg4::Meta_Data_Read()
{
    // The parent element is the item; its code is four characters or, with mdta, a number.
    const auto Code = static_cast<uint32_t>(Span_Code_At(Span_Level - 1));
    const auto Type = Buffer_Read_Int32BE();
    Buffer_Skip_Bytes(4); // locale
    if (!Span_Is_Healthy() || !Tag_Is_Wanted() || Meta_Binary_Read(Type, Code))
        return;
    const auto Value = Meta_Value_Read(Type, Code);
    // Leaving before the item is recorded lets its next usable value still replace.
    if (!Span_Is_Healthy() || Value.empty())
        return;

    // Several artists are several values; what another list said is replaced.
    const auto Write = Meta_Items.emplace(Code, Meta_Item_Name).second ? Replace : Field_Write::Append;
    if (Meta_Handler == Handler_Keys)
    {
        // The items are numbered like the keys, from 1.
        if (Code && Code <= Meta_Keys.size())
            Meta_Key_Value_Set(Meta_Keys[Code - 1], Value, Write);
    }
    else if (Meta_Handler == Handler_Itunes && Code == Element_Code("----").Value)
        General_Field_Set(Key_Field_Name(Meta_Item_Name), Value, Write);
    else if (Meta_Handler == Handler_Itunes || Meta_Handler == Handler_User)
        General_Field_Set(User_Field_Name(Code), Value, Write);
}

/// Items with a layout of their own; false for any other one.
bool File_Mpeg4::Meta_Binary_Read(uint32_t Type, uint32_t Code)
{
    if (Type != 0 && Type != 13 && Type != 14) // binary, JPEG, PNG
        return false;
    const bool Is_Track = Code == Element_Code("trkn").Value;
    if (Code == Element_Code("covr").Value)
    {
        Cover_Data_Set(*this, Buffer_Read_Span(Span_Left()));
        Stream_Field_Set(General_Cover, u"Yes");
        return true;
    }
    // JPEG and PNG types outside covr end up as an empty text in Meta_Value_Read.
    if (Type)
        return false;
    if (Is_Track || Code == Element_Code("disk").Value)
    {
        // Bytes 00 00 00 03 00 0C give position 3 of 12; a total of 0 is not stored.
        Buffer_Skip_Bytes(2);
        const auto Position = Buffer_Read_Int16BE();
        const auto Total = Buffer_Read_Int16BE();
        if (!Span_Is_Healthy())
            return true;
        Stream_Field_Set(Is_Track ? General_Track_Position : General_Part_Position, Position, Replace);
        if (Total)
            Stream_Field_Set(Is_Track ? General_Track_Position_Total : General_Part_Position_Total, Total, Replace);
        return true;
    }
    if (Code != Element_Code("gnre").Value)
        return false;
    // The number counts from 1, so 18 is stored as 17, and 0 means no genre.
    if (Span_Left() == 2)
        if (const auto Genre = Buffer_Read_Int16BE())
            Stream_Field_Set(General_Genre, Genre - 1);
    return true;
}

Text_String File_Mpeg4::Meta_Value_Read(uint32_t Type, uint32_t Code)
{
    switch (Type)
    {
    case 1:
        if (Code == Element_Code("\251day").Value)
        {
            const auto Date = Buffer_Read_Bytes(Span_Left());
            return Text_String().Date_Text8_Assign(Date.c_str(), Date.size());
        }
        return Buffer_Read_Text_Utf8(Span_Left());
    case 2:
        return u"UTF-16 encoding not yet supported";
    case 3:
        return Buffer_Read_Text_Local(Span_Left());
    case 21:
    case 65:
    case 66:
    case 67:
    case 74:
        return Meta_Integer_Read(true);
    case 22:
    case 75:
    case 76:
    case 77:
    case 78:
        return Meta_Integer_Read(false);
    case 23:
    case 24:
        return Meta_Real_Read();
    default:
        return {}; // neither a text nor a number
    }
}

Text_String File_Mpeg4::Meta_Integer_Read(bool Is_Signed)
{
    const auto Size = Span_Left();
    if (!Size || Size > 8)
        return {};
    uint64_t Value = 0;
    while (Span_Left())
        Value = Value << 8 | Buffer_Read_Int8();
    // Moves the sign bit to the top and back: a single byte FF has 56 unused bits and gives -1 if
    // signed, 255 if not. The size check above keeps the shift between 0 and 56.
    const auto Unused_Bits = 64 - 8 * Size;
    return Is_Signed ? Text_String::Number_Make(static_cast<int64_t>(Value << Unused_Bits) >> Unused_Bits)
                     : Text_String::Number_Make(Value);
}

Text_String File_Mpeg4::Meta_Real_Read()
{
    const auto Size = Span_Left();
    // The length chooses the precision, whichever of the two types was given.
    if (Size != 4 && Size != 8)
        return {};
    const auto Value = Size == 4 ? Buffer_Read_F32BE() : Buffer_Read_F64BE();
    return std::isfinite(Value) ? Text_String::Number_Make(Value) : Text_String();
}

void File_Mpeg4::Meta_Key_Value_Set(const Text_String& Key, const Text_String& Value, Field_Write Write)
{
    if (Key == u"com.apple.quicktime.version" || Key == u"com.apple.quicktime.player.version")
        Encoder_Version = Value.Between_Extract(u"", u" ");
    else
        General_Field_Set(Key_Field_Name(Key), Value, Write);
}

void File_Mpeg4::General_Field_Set(const Text_String& Name, const Text_String& Value, Field_Write Write)
{
    const Stream_Place General = {Stream_Kind::General, 0};
    // The comparison is with the whole field, so a single value given twice stays single even when
    // appending.
    if (!Name.empty() && !Value.empty() && Value != Stream_Field_Get_Named(General, Name))
        Stream_Tag_Set(General, Name, Value, Write);
}
