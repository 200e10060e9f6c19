/*
 * Reads the descriptive objects of the header: the fixed description, the named tags of the file,
 * the named values of single streams, markers and encryption. Tags of the whole file go through
 * Tag_Set to the general stream at once. Values of single streams wait in the Items and Tags of
 * their Stream until Stream_Conclude writes them, so the order of the objects in the header
 * doesn't matter to them. Language_Tag waits in the same way, for streams without a listed
 * language. Several sources can fill one field, so the helpers here decide which of them wins or
 * whether a repeat is dropped.
 */
#include "KeruloLib/Container/File_Wm.h"

#include <algorithm>

namespace
{
// The numbers are those of the file, counted from 0 (text) to 5 (two-byte integer), so the order
// must stay.
enum Value_Type : uint16_t
{
    Value_Text,
    Value_Bytes,
    Value_Flag,
    Value_Int32,
    Value_Int64,
    Value_Int16,
};

// Where a tag goes when it needs nothing more than another name. Tags that need their value
// changed or weighed are handled in Tag_Set.
struct Tag_Row
{
    std::u16string_view Name;
    std::u16string_view Field; ///< empty: says nothing of the content
    // Replace lets the better source win whatever the order: WM/Genre over WM/GenreID,
    // WM/TrackNumber over WM/Track, WM/Comments over the fixed description.
    Field_Write Write = Field_Write::Append;
};
// Names with an empty field are listed so that they are recognised and dropped; without their row
// they would show up as custom tags.
constexpr Tag_Row Tags[] = {
    {u"ASFLeakyBucketPairs", u""},
    {u"Agility FPS", u""},
    {u"Buffer Average", u""},
    {u"DVR File Version", u""},
    {u"DVR Index Granularity", u""},
    {u"VBR Peak", u""},
    {u"WM/AlbumTitle", u"Album"},
    {u"WM/ArtistSortOrder", u"Performer/Sort"},
    {u"WM/AuthorURL", u"Author/Url"},
    {u"WM/BeatsPerMinute", u"BPM"},
    {u"WM/Comments", u"Comment", Field_Write::Replace},
    {u"WM/Composer", u"Composer"},
    {u"WM/Conductor", u"Conductor"},
    {u"WM/EncodedBy", u"EncodedBy"},
    {u"WM/EncoderSettings", u"Encoded_Library_Settings"},
    {u"WM/Genre", u"Genre", Field_Write::Replace},
    {u"WM/MCDI", u""},
    {u"WM/MediaCredits", u"ThanksTo"},
    {u"WM/MediaPrimaryClassID", u""},
    {u"WM/ModifiedBy", u"RemixedBy"},
    {u"WM/OriginalAlbumTitle", u"Original/Album"},
    {u"WM/OriginalReleaseTime", u"Original/Released_Date"},
    {u"WM/ParentalRating", u"LawRating"},
    {u"WM/ParentalRatingReason", u"LawRating_Reason"},
    {u"WM/Provider", u"Provider"},
    {u"WM/Publisher", u"Publisher"},
    {u"WM/RadioStationName", u"ServiceName"},
    {u"WM/RadioStationOwner", u"ServiceProvider"},
    {u"WM/SubTitle", u"Title/More"},
    {u"WM/SubTitleDescription", u"Title/More"},
    {u"WM/ToolName", u"Encoded_Application"},
    {u"WM/TrackNumber", u"Track/Position", Field_Write::Replace},
    {u"WM/Writer", u"WrittenBy"},
    {u"WM/Year", u"Recorded_Date"},
    {u"WMFSDKNeeded", u""},
    {u"WMFSDKVersion", u""},
};
// Tag_Set searches by halves and would miss rows out of order. The order is by code unit:
// "ASFLeakyBucketPairs" stands before "Agility FPS", as capitals come before small letters.
static_assert(std::ranges::is_sorted(Tags, {}, &Tag_Row::Name));

/// Seconds since 1601 by the letter of the format; what writes them counts units of 100 ns.
Text_String Encoding_Time_Text(uint64_t Time)
{
    // From the start of 1601 to the start of 1970.
    constexpr uint64_t Seconds_To_1970 = 11644473600;
    // A value that as seconds lies beyond the 32-bit range after 1970 must be in units of 100 ns.
    // 125911584000000000 becomes 12591158400, which is 946684800 after 1970: the start of 2000.
    if (Time >= Seconds_To_1970 && Time - Seconds_To_1970 > UINT32_MAX)
        Time /= 10000000;
    // Neither reading gives a date that fits. The empty text makes Encoded_Date_Set do nothing.
    if (Time < Seconds_To_1970 || Time - Seconds_To_1970 > UINT32_MAX)
        return {};
    return Text_String::Date_Sec1970_Make(static_cast<uint32_t>(Time - Seconds_To_1970));
}
}

Text_String File_Wm::Text_Read(size_t Size)
{
    // Size counts bytes, not characters; a caller that has characters must double it first, as
    // Codecs_Read does.
    const auto Bytes = Buffer_Read_Span(Size);
    return Text_String().Utf16LE_Assign_Sized(reinterpret_cast<const char*>(Bytes.data()), Bytes.size());
}

void File_Wm::Performer_Set(const Text_String& Name)
{
    // The fixed description and WM/AlbumArtist often hold the same name, which shall not be listed
    // twice.
    if (!Name.empty() && Name != Stream_Field_Get(General_Performer))
        Stream_Field_Set(General_Performer, Name);
}

/// Two places of the header may tell the same second.
void File_Wm::Encoded_Date_Set(const Text_String& Date)
{
    // 23 characters, up to the seconds. A date already set that goes on behind them still counts
    // as the same.
    constexpr size_t Length = std::u16string_view(u"UTC 2000-01-01 00:00:00").size();
    if (!Date.empty() && !Stream_Field_Get(General_Encoded_Date).starts_with(Date.substr(0, Length)))
        Stream_Field_Set(General_Encoded_Date, Date);
}

void File_Wm::Content_Description_Read()
{
    // In the order of the file, which has all five sizes first and then the five texts; hence two
    // loops over one list.
    constexpr Field_Ref Fields[] = {
        General_Title, General_Performer, General_Copyright, General_Comment, General_Rating};
    uint16_t Sizes[std::size(Fields)];
    for (auto& Size : Sizes)
        Size = Buffer_Read_Int16LE();
    for (size_t Index = 0; Index < std::size(Fields); Index++)
    {
        const auto Text = Text_Read(Sizes[Index]);
        if (Fields[Index] == General_Performer)
            Performer_Set(Text);
        else if (!Text.empty())
            Stream_Field_Set(Fields[Index], Text);
    }
}

/// Flags have four bytes in some objects and two in others.
File_Wm::Tag_Value File_Wm::Tag_Value_Read(uint16_t Type, size_t Size, bool Is_Flag_Long)
{
    uint64_t Number = 0;
    switch (Type)
    {
    case Value_Text:
        return {Text_Read(Size)};
    // The placeholder isn't empty, so a picture passes the check for empty text and Tag_Set can
    // still note that there is a cover.
    case Value_Bytes:
        Buffer_Skip_Bytes(Size);
        return {u"(Binary)"};
    case Value_Flag:
        // The caller's object decides the width here; Size isn't consulted for flags and integers.
        Number = Is_Flag_Long ? Buffer_Read_Int32LE() : Buffer_Read_Int16LE();
        return {Number ? u"Yes" : u"No", Number};
    case Value_Int32:
        Number = Buffer_Read_Int32LE();
        break;
    case Value_Int64:
        Number = Buffer_Read_Int64LE();
        break;
    case Value_Int16:
        Number = Buffer_Read_Int16LE();
        break;
    // Skipped by its size, so that the next entry is still found.
    default:
        Buffer_Skip_Bytes(Size);
        return {u"(Unknown)"};
    }
    return {Text_String::Number_Make(Number), Number};
}

void File_Wm::Extended_Content_Description_Read()
{
    // The count comes from the file, so the end of the span stops the loop too.
    for (auto Count = Buffer_Read_Int16LE(); Count && Span_Left(); Count--)
    {
        const auto Name = Text_Read(Buffer_Read_Int16LE());
        const auto Type = Buffer_Read_Int16LE();
        const auto Size = Buffer_Read_Int16LE();
        const auto Value = Tag_Value_Read(Type, Size, true);
        // After a read past the end the position means nothing, so the remaining entries are given
        // up.
        if (!Span_Is_Healthy())
            return;
        if (!Value.Text.empty() && Tag_Is_Wanted())
            Tag_Set(Name, Value);
    }
}

void File_Wm::Tag_Set(const Text_String& Name, const Tag_Value& Value)
{
    const auto& Text = Value.Text;
    // Gives the first row that isn't smaller, which may be another tag: "WM/Lyrics" lands on
    // "WM/MCDI". Hence the comparison that follows.
    const auto Row = std::ranges::lower_bound(Tags, std::u16string_view(Name), {}, &Tag_Row::Name);
    if (Row != std::end(Tags) && Row->Name == Name)
    {
        if (!Row->Field.empty())
            Stream_Field_Set_Named({Stream_Kind::General, 0}, Row->Field, Text, Row->Write);
    }
    else if (Name == u"IsVBR")
        Stream_Field_Set(General_OverallBitRate_Mode, Value.Number ? u"VBR" : u"CBR");
    else if (Name == u"WM/AlbumArtist")
        Performer_Set(Text);
    else if (Name == u"WM/Binary" || Name == u"WM/Picture")
        Stream_Field_Set(General_Cover, u"Y", Field_Write::Replace);
    else if (Name == u"WM/EncodingTime")
        Encoded_Date_Set(Encoding_Time_Text(Value.Number));
    else if (Name == u"WM/GenreID")
    {
        // A number from a fixed list says less than a written genre, so it only fills a gap.
        if (Stream_Field_Get(General_Genre).empty())
            Stream_Field_Set(General_Genre, Text);
    }
    else if (Name == u"WM/Language")
        Language_Tag = Text;
    else if (Name == u"WM/ToolVersion")
        Stream_Field_Set(General_Encoded_Application, Stream_Field_Get(General_Encoded_Application) + u" " + Text,
            Field_Write::Replace);
    else if (Name == u"WM/Track")
    {
        // Counted from 0, unlike the newer WM/TrackNumber.
        if (Stream_Field_Get(General_Track_Position).empty())
            Stream_Field_Set(General_Track_Position, uint64_t{Text.UInt32_Parse()} + 1);
    }
    else if (Name == u"WM/UniqueFileIdentifier")
    {
        // A copy, because the test below needs the text as it came. Just the first semicolon is
        // replaced: with " / " as separator, "a;b;c" becomes "a / b;c". A text that begins with
        // one has nothing before it and is left out.
        Text_String Id = Text;
        if (const auto Separator = Id.find(u';'); Separator != Text_None)
            Id.replace(Separator, 1, Library_Settings::Get().TagSeparator_Read());
        if (!Text.starts_with(u';'))
            Stream_Field_Set(General_UniqueID, Id);
    }
    else
        Stream_Tag_Set({Stream_Kind::General, 0}, Name, Text);
}

/// The same for single streams.
void File_Wm::Metadata_Read()
{
    // X and Y come as entries of their own, in either order, so each waits here for the other.
    float Aspect_X = 0;
    float Aspect_Y = 0;
    for (auto Count = Buffer_Read_Int16LE(); Count && Span_Left(); Count--)
    {
        Buffer_Skip_Bytes(2);
        const auto Number = Buffer_Read_Int16LE();
        const auto Name_Size = Buffer_Read_Int16LE();
        const auto Type = Buffer_Read_Int16LE();
        // Four bytes here, two in the extended content description; the name also stands behind
        // the sizes here, not before them.
        const auto Size = Buffer_Read_Int32LE();
        const auto Name = Text_Read(Name_Size);
        const auto Value = Tag_Value_Read(Type, Size, false);
        if (!Span_Is_Healthy() || !Tag_Is_Wanted())
            return;

        // Creates the entry if the properties of the stream haven't been read yet; they will find
        // and keep these values.
        auto& Described = Stream_Numbered(Number);
        auto& Items = Described.Items;
        if (Name == u"IsVBR")
            Items[u"BitRate_Mode"] = Value.Number ? u"VBR" : u"CBR";
        else if (Name == u"AspectRatioX" || Name == u"AspectRatioY")
        {
            (Name.ends_with(u'X') ? Aspect_X : Aspect_Y) = Value.Text.Float32_Parse();
            // Both must be there, which also rules out a division by zero. 10 and 11 give 0.909.
            if (Aspect_X > 0 && Aspect_Y > 0)
                Items[u"PixelAspectRatio"] = Text_String::Number_Make(Aspect_X / Aspect_Y);
        }
        else if (Name == u"DeviceConformanceTemplate")
        {
            // Keeps values like "MP@ML"; a lone "@" or a text without one names no profile and
            // level.
            if (Value.Text != u"@" && Value.Text.find(u'@') != Text_None)
                Items[u"Format_Profile"] = Value.Text;
        }
        else if (!Name.starts_with(u"WM/WMADRC")) // loudness of the encoder's own
            Described.Tags[Name] = Value.Text;
    }
}

void File_Wm::Markers_Read()
{
    Buffer_Skip_Bytes(16);
    // The number of markers. A menu is created if there are some, but they aren't read one by one.
    if (Buffer_Read_Int32LE())
        Stream_Create(Stream_Kind::Menu);
}

void File_Wm::Content_Encryption_Read()
{
    // Each block stands behind its own length of four bytes.
    for (int Skipped = 0; Skipped < 3; Skipped++) // secret data, kind of protection, key
        Buffer_Skip_Bytes(Buffer_Read_Int32LE());
    const auto Address = Buffer_Read_Text_Local(Buffer_Read_Int32LE());
    if (Span_Is_Healthy() && !Address.empty())
        Stream_Field_Set_Named({Stream_Kind::General, 0}, u"Encryption", Address);
}
