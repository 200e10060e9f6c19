/*
 * Turns the script tag of an FLV file into stream fields and general tags. Script_Tag reads the
 * event's name and then one value; Script_Value takes a type byte, reads what follows it and hands
 * the result to the function for numbers, flags, texts or dates, while objects and arrays come
 * back to it through Script_Properties or its own loop. Known numbers fill fields that are still
 * empty, and other named values become tags unless a list drops them. Metadata_Repeated has to be
 * settled before the values are read, since it decides whether a tag that is already there stays
 * as it was.
 */
#include "KeruloLib/Container/File_Flv.h"

#include <algorithm>
#include <cmath>

using namespace std::string_view_literals;

// Script data in the Action Message Format, version 0: the metadata that encoders write.

namespace
{
// Each nested object or array adds one, so values are read at depths 0 to 31 and the recursion
// can't exhaust the stack.
constexpr size_t Depth_Limit = 32;
constexpr size_t Key_Limit = 256;        ///< bytes of a name, with those of the objects around it
constexpr size_t Values_Limit = 300'000; ///< of the file: lists of key frames and cue points are long

enum Value_Type : uint8_t
{
    Number = 0,
    Boolean = 1,
    String = 2,
    Object = 3,
    Movie_Clip = 4,
    Reference = 7,
    Ecma_Array = 8,
    Object_End = 9,
    Strict_Array = 10,
    Date = 11,
    Long_String = 12,
    Record_Set = 14,
    Xml_Document = 15,
    Typed_Object = 16,
    Amf3_Switch = 17,
};

/// Where a number of the metadata goes, and with what factor.
struct Number_Row
{
    std::string_view Key;
    Stream_Kind Kind;
    std::u16string_view Field;
    // Turns kilobits into bits or seconds into milliseconds: an "audiodatarate" of 128 is stored
    // as 128000.
    int Factor = 1;
};
constexpr Number_Row Numbers[] = {
    {"width", Stream_Kind::Video, u"Width"},
    {"height", Stream_Kind::Video, u"Height"},
    {"audiodatarate", Stream_Kind::Audio, u"BitRate_Nominal", 1000},
    {"audiosize", Stream_Kind::Audio, u"StreamSize"},
    {"videosize", Stream_Kind::Video, u"StreamSize"},
    {"videodatarate", Stream_Kind::Video, u"BitRate_Nominal", 1000},
    {"audiodelay", Stream_Kind::Audio, u"Delay", 1000},
    {"audiosamplerate", Stream_Kind::Audio, u"SamplingRate"},
    {"audiosamplesize", Stream_Kind::Audio, u"Resolution"},
    {"totalduration", Stream_Kind::General, u"Duration", 1000},
    {"totaldatarate", Stream_Kind::General, u"OverallBitRate", 1000},
};

// Numbers that don't become tags. Key frame lists appear under two names, because an object
// "keyframes" gives its list "times" the key "keyframes_times", while an Ecma_Array passes no
// prefix on and leaves "times".
constexpr std::string_view Numbers_Ignored[] = {"datasize", "lasttimestamp", "lastkeyframetimestamp",
    "lastkeyframelocation", "audiocodecid", "canSeekToEnd", "keyframes_times", "keyframes_filepositions", "times",
    "filepositions", "bytelength"};
constexpr std::string_view Flags_Ignored[] = {"haskeyframes", "hasKeyframes", "hasVideo", "stereo", "canSeekToEnd",
    "hasAudio", "hasmetadata", "hasMetadata", "hasCuePoints", "canseekontime"};

bool Is_Among(std::span<const std::string_view> Keys, const std::string& Key)
{
    return std::ranges::find(Keys, std::string_view(Key)) != Keys.end();
}
}

void File_Flv::Script_Tag()
{
    const std::string_view Event(reinterpret_cast<const char*>(Buffer_Data + Buffer_Cursor), Span_Left());
    // A string value in its written form: type 2, then the length in two bytes, octal 12 being the
    // 10 letters of the name. The sv literal is needed because the text holds a zero byte.
    const bool Is_Metadata = Event.starts_with("\2\0\12onMetaData"sv);
    // Has to come before Metadata_Read is updated, or the first metadata would count as a
    // repetition of itself.
    Metadata_Repeated = Is_Metadata && Metadata_Read;
    Metadata_Read |= Is_Metadata;
    // Read to move past it: with an empty key, Meta_Tag_Set stores nothing.
    Script_Value({}, 0); // the event's name
    Script_Value({}, 0);
}

void File_Flv::Script_Value(const std::string& Key, size_t Depth)
{
    // Past a limit the rest of the tag is given up. That also ends the loops of the callers, which
    // run only while bytes are left.
    if (Depth >= Depth_Limit || Key.size() > Key_Limit || Script_Values_Read++ >= Values_Limit)
    {
        Buffer_Skip_Rest();
        return;
    }
    const auto Text_Read = [this](size_t Size) { return Buffer_Read_Text_Utf8(Size); };
    switch (const auto Type = Buffer_Read_Int8(); Type)
    {
    case Number:
        Script_Number(Key, Buffer_Read_F64BE());
        break;
    case Boolean:
        Script_Flag(Key, Buffer_Read_Int8());
        break;
    case String:
        if (auto Text = Text_Read(Buffer_Read_Int16BE()); !Text.empty())
        {
            // Only the first line is kept. Without a line break find_first_of gives npos, and the
            // smaller of the two is the full size.
            Text.resize(std::min(Text.size(), Text.find_first_of(u"\r\n")));
            Script_Text(Key, Text);
        }
        break;
    case Object:
    case Typed_Object:
        // The names of the objects around a value are part of its key: "b" in the object "a"
        // becomes "a_b".
        Script_Properties(Key + "_", Depth + 1);
        break;
    case Movie_Clip:
        if (const auto Text = Buffer_Read_Text_Local(Buffer_Read_Int16BE()); Text != u"unknown")
            Meta_Tag_Set(Text_String::Utf8_Make(Key), Text);
        break;
    case Reference:
        Meta_Tag_Set(Text_String::Utf8_Make(Key), Buffer_Read_Int16BE());
        break;
    case Ecma_Array:
        Buffer_Skip_Bytes(4); // the count, which is often wrong
        Script_Properties({}, Depth + 1);
        break;
    case Strict_Array:
    case Record_Set:
        // Elements have no names, so each gets the key of the array. The count comes from the file
        // and may be far too big, hence the check for bytes left in each round.
        for (auto Left = Buffer_Read_Int32BE(); Left && Span_Left() && Span_Is_Healthy(); Left--)
            Script_Value(Key, Depth + 1);
        break;
    case Date:
        Script_Date(Key, Buffer_Read_F64BE());
        Buffer_Skip_Bytes(2); // time zone
        break;
    case Long_String:
    case Xml_Document:
        // The text is read before the key is compared, so that the cursor passes it even when it
        // is dropped.
        if (const auto Text = Text_Read(Buffer_Read_Int32BE()); Key != "liveXML")
            Script_Text(Key, Text);
        break;
    case Amf3_Switch:
        if (Buffer_Read_Int32BE() > 3)
            Buffer_Skip_Rest();
        break;
    default:
        // How long the value of a higher type is can't be known, so reading on would be out of
        // step. The lower ones that get here take no more than their type byte.
        if (Type > Amf3_Switch)
            Buffer_Skip_Rest();
        break;
    }
}

/// Up to their end marker.
void File_Flv::Script_Properties(const std::string& Prefix, size_t Depth)
{
    while (Span_Left() && Span_Is_Healthy())
    {
        const auto Name = Buffer_Read_Bytes(Buffer_Read_Int16BE());
        // The marker is looked for after a name because an empty name stands before it: the end is
        // written as 00 00 09.
        if (Span_Left() && Buffer_Peek_Int8() == Object_End)
        {
            Buffer_Skip_Bytes(1);
            return;
        }
        Script_Value(Prefix + Name, Depth);
    }
}

/// Streaming servers repeat the metadata.
void File_Flv::Meta_Field_Set(Stream_Kind Kind, std::u16string_view Name, const Field_Value& Value)
{
    // The first value wins, and one for a kind that has no stream yet is dropped.
    if (!Span_Is_Healthy() || !Stream_Count_Query(Kind) || !Stream_Field_Get_Named({Kind, 0}, Name).empty())
        return;
    Stream_Field_Set_Named({Kind, 0}, Name, Value);
}

void File_Flv::Meta_Tag_Set(std::u16string_view Name, const Field_Value& Value)
{
    const Stream_Place General = {Stream_Kind::General, 0};
    // Only repeated metadata leaves existing tags alone; a key that comes twice in the first
    // metadata reaches Stream_Tag_Set both times.
    const bool Is_Known = Metadata_Repeated && !Stream_Field_Get_Named(General, Name).empty();
    if (Span_Is_Healthy() && !Name.empty() && !Is_Known && Tag_Is_Wanted())
        Stream_Tag_Set(General, Name, Value);
}

void File_Flv::Script_Number(const std::string& Key, double Value)
{
    // Zero is taken as not told, and NaN or infinity can't be stored as a number.
    if (!Span_Is_Healthy() || !std::isfinite(Value) || Value == 0 || Key.empty())
        return;
    const bool Is_Of_Video = Key == "width" || Key == "height" || Key == "framerate" || Key == "videosize" ||
                             Key == "videodatarate" || Key == "videocodecid";
    // The stream must exist before the value is stored, as Meta_Field_Set drops fields of a kind
    // without streams. "videocodecid" serves for nothing else here.
    if (Is_Of_Video)
    {
        Video.Wanted = true;
        if (!Stream_Count_Query(Stream_Kind::Video))
            Stream_Create(Stream_Kind::Video);
    }
    // Seconds become milliseconds, 12.5 giving 12500. The file size is checked before the cast,
    // since converting a double that the integer can't hold is undefined.
    if (Key == "duration")
        Meta_Duration = Value * 1000;
    else if (Key == "filesize")
        Meta_File_Size = Value > 0 && Value < 1e18 ? static_cast<uint64_t>(Value) : 0;
    else if (Key == "framerate")
    {
        Frame_Rate_Done = true;
        if (Value > 0)
            Meta_Field_Set(Stream_Kind::Video, u"FrameRate", Value);
    }
    else if (const auto* const Row = std::ranges::find(Numbers, std::string_view(Key), &Number_Row::Key);
        Row != std::end(Numbers))
    {
        // A negative number with a key of the table ends here and doesn't become a tag either.
        if (Value > 0)
            Meta_Field_Set(Row->Kind, Row->Field, Text_String::Number_Make(Value * Row->Factor, 0));
    }
    else if (Key != "videocodecid" && !Is_Among(Numbers_Ignored, Key))
        Meta_Tag_Set(Text_String::Utf8_Make(Key), Value);
}

void File_Flv::Script_Flag(const std::string& Key, bool Value)
{
    if (!Is_Among(Flags_Ignored, Key))
        Meta_Tag_Set(Text_String::Utf8_Make(Key), Value ? u"Yes" : u"No");
}

void File_Flv::Script_Text(const std::string& Key, Text_String Text)
{
    if (Text.empty() || Key == "sourcedata")
        return;
    // Stays empty for keys without a special name, which then become the tag's name themselves.
    std::u16string_view Name;
    if (Key == "creator" || Key == "encoder" || Key == "Encoded_With" || Key == "Encoded_By")
        Name = u"Encoded_Application";
    else if (Key == "metadatacreator")
        Name = u"Tagged_Application";
    else if (Key == "creationdate")
    {
        Name = u"Encoded_Date";
        Text.Date_Text8_Assign(Text.Utf8_Encode().c_str());
    }
    Meta_Tag_Set(Name.empty() ? Text_String::Utf8_Make(Key) : Text_String(Name), Text);
}

void File_Flv::Script_Date(const std::string& Key, double Milliseconds)
{
    // Written as a negation so that NaN, for which both comparisons are false, is refused too. The
    // upper bound keeps the cast within 32 bits.
    if (!(Milliseconds > 0 && Milliseconds / 1000 < UINT32_MAX))
        return;
    const auto Date = Text_String::Date_Sec1970_Make(static_cast<uint32_t>(Milliseconds / 1000));
    Meta_Tag_Set(Key == "metadatadate" ? Text_String(u"Tagged_Date") : Text_String::Utf8_Make(Key), Date);
}
