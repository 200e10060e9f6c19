/*
 * Reads an APE tag item by item and stores the values as stream fields. File_Header_Read passes
 * over the optional header; then Span_Header_Read takes the size, flags and key of an item, and
 * Span_Data_Read has Values_Read cut the data into values for Item_Set. Item_Key and Item_Is_Text
 * carry the key and the kind of value from the one step to the other, so they hold for the current
 * item only. The signature of the footer ends the parsing.
 */
#include "KeruloLib/Tag/File_ApeTag.h"

#include <algorithm>

namespace
{
constexpr size_t Edge_Size = 32; // of the header and of the footer
enum : uint64_t
{
    Item,
    Footer,
};

// Compared as a whole with Item_Key, which is in upper case, so a key with small letters here
// would never match.
constexpr struct
{
    std::u16string_view Key;
    General_Field Field;
} Keys[] = {
    {u"ALBUM", General_Album},
    {u"ARTIST", General_Performer},
    {u"AUTHOR", General_WrittenBy},
    {u"BAND", General_Performer},
    {u"COMMENT", General_Comment},
    {u"COMMENTS", General_Comment},
    {u"COMPOSER", General_Composer},
    {u"CONTENT GROUP DESCRIPTION", General_Title},
    {u"CONTENTGROUP", General_Genre},
    {u"COPYRIGHT", General_Copyright},
    {u"ENCODEDBY", General_EncodedBy},
    {u"GENRE", General_Genre},
    {u"ORIGARTIST", General_Original_Performer},
    {u"ORIGINAL ALBUM/MOVIE/SHOW TITLE", General_Original_Album},
    {u"ORIGINAL ARTIST(S)/PERFORMER(S)", General_Original_Performer},
    {u"TITLE", General_Title},
    {u"UNSYNCEDLYRICS", General_Lyrics},
    {u"WWW", General_Title_Url},
    {u"YEAR", General_Recorded_Date},
};
}

void File_ApeTag::File_Header_Read()
{
    // Only peeks, so a tag that begins with its first item loses no bytes.
    if (Buffer_Peek_Int64BE() == Signature)
        Buffer_Skip_Bytes(Edge_Size);
    if (!Span_Is_Healthy())
        return;
    Parse_Accept();
    Stream_Create(Stream_Kind::Audio);
}

void File_ApeTag::Span_Header_Read()
{
    if (Span_Left() >= 8 && Buffer_Peek_Int64BE() == Signature)
    {
        Span_Code_Set(Footer);
        Span_Length_Set(Edge_Size);
        return;
    }
    const auto Size = Buffer_Read_Int32LE();
    // Bits 1 and 2 tell the kind of value, and 0 is text: flags of 2 give 2 >> 1 & 3 = 1, which is
    // not text.
    Item_Is_Text = (Buffer_Read_Int32LE() >> 1 & 3) == 0;
    const uint8_t* const Key = Buffer_Data + Buffer_Cursor + Span_Offset;
    const uint8_t* const End = std::find(Key, Key + Span_Left(), 0);
    if (End == Key + Span_Left())
    {
        Span_Data_Short();
        return;
    }
    // One byte more than the key, to take its ending zero along: the value starts right behind it.
    Item_Key = Buffer_Read_Text_Utf8(static_cast<size_t>(End - Key) + 1).Case_Upper();
    if (Item_Key.starts_with(u"COVER ART"))
        Item_Is_Text = false; // whatever its flags say
    Span_Code_Set(Item);
    // Size counts the value alone, and Span_Offset adds what was read before it. For the key
    // "TITLE" and a value of 5 bytes that is 4 + 4 + 6 + 5 = 19. The sum has 64 bits, so a huge
    // Size does not wrap.
    Span_Length_Set(uint64_t{Size} + Span_Offset);
}

void File_ApeTag::Span_Data_Read()
{
    if (Span_Code == Footer)
        Parse_Finish();
    else if (Span_Whole_Or_Wait())
        Values_Read();
}

/// Text may be a list, with a zero between its values. Pictures have their names before the first zero.
void File_ApeTag::Values_Read()
{
    do
    {
        const uint8_t* const Begin = Buffer_Data + Buffer_Cursor + Span_Offset;
        const auto Size = static_cast<size_t>(std::find(Begin, Begin + Span_Left(), 0) - Begin);
        // Takes the zero along if there is one. In the three bytes "a", 0, "b" the first pass
        // takes min(2, 3) = 2 and the second min(2, 1) = 1, which ends the loop.
        const auto Value_Size = std::min(Size + 1, Span_Left());
        const auto Value = Item_Is_Text ? Buffer_Read_Text_Local(Value_Size) : Buffer_Read_Text_Utf8(Value_Size);
        if (!Value.empty() && Tag_Is_Wanted())
            Item_Set(Value);
    } while (Item_Is_Text && Span_Left());
}

void File_ApeTag::Item_Set(const Text_String& Value)
{
    // The table goes first, then the keys that need a conversion or another stream; what is left
    // is stored under its own key.
    if (const auto* const Known =
            std::ranges::find(Keys, std::u16string_view(Item_Key), [](const auto& Row) { return Row.Key; });
        Known != std::end(Keys))
        Stream_Field_Set(0, Known->Field, Value);
    else if (Item_Key == u"TRACK")
        Position_Set(General_Track_Position, General_Track_Position_Total, Value);
    else if (Item_Key == u"DISK")
        Position_Set(General_Part_Position, General_Part_Position_Total, Value);
    else if (Item_Key == u"MP3GAIN_MINMAX")
        Stream_Field_Set_Named({Stream_Kind::Audio, 0}, u"MP3Gain, Min/Max", Value);
    else if (Item_Key == u"MP3GAIN_UNDO")
        Stream_Field_Set_Named({Stream_Kind::Audio, 0}, u"MP3Gain, Undo", Value);
    else if (Item_Key == u"REPLAYGAIN_TRACK_GAIN")
        Stream_Field_Set(
            0, Audio_ReplayGain_Gain, Text_String::Number_Make(Value.Float64_Parse(), 2), Field_Write::Replace);
    else if (Item_Key == u"REPLAYGAIN_TRACK_PEAK")
        Stream_Field_Set(
            0, Audio_ReplayGain_Peak, Text_String::Number_Make(Value.Float64_Parse(), 6), Field_Write::Replace);
    else
        Stream_Tag_Set({Stream_Kind::General, 0}, Item_Key, Value);
}

/// "3/12" is the third of twelve.
void File_ApeTag::Position_Set(Field_Ref Position, Field_Ref Total, const Text_String& Value)
{
    const auto Slash = Value.find(u'/');
    if (Slash != Text_None)
        Stream_Field_Set(0, Total, Value.substr(Slash + 1));
    // Without a slash, Slash is Text_None, and the whole value is the position.
    Stream_Field_Set(0, Position, Value.substr(0, Slash));
}
