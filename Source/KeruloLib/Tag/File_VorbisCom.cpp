/*
 * Turns a block of Vorbis comments into stream fields. The header step reads the encoder text and
 * the comment count, creates the streams and splits the encoder text into name, version and date.
 * Each comment is then cut into key and value; a table places the plain keys, and separate methods
 * take language, channel mask, cover and chapters. The count is kept between calls and ends the
 * parse at zero. The three stream kinds must be set before the header is read, because the streams
 * are created there.
 */
#include "KeruloLib/Tag/File_VorbisCom.h"

#include "KeruloLib/Framework/Channel_Mask.h"
#include "KeruloLib/Tag/Picture_Role.h"

#include <algorithm>

namespace
{
// A role, not a stream: Comment_Known turns it into one of the three kinds that the opener has
// set, so one table serves every container.
enum class Target : uint8_t
{
    Track,
    Counts,
    Tags,
};

enum class Form : uint8_t
{
    Text,
    // Drops what the field held before, so DATE wins over an earlier YEAR.
    Text_Replacing,
    // Skips only a value equal to the whole field; a different one is appended. ARTIST=X followed
    // by ALBUMARTIST=X leaves a single X.
    Text_Unless_There,
    Number,
    Gain,
    Peak,
    Player_Date,
};

struct Known_Key
{
    std::u16string_view Key;
    std::u16string_view Field;
    Target Stream = Target::Tags;
    Form Value_Form = Form::Text;
};

// Keys must be in upper case, since Comment_Set raises the name before the search. The search is
// linear and takes the first match, so the rows need no sorting, but a second row with the same
// key would have no effect.
constexpr Known_Key Known_Keys[] = {
    {u"ADDED_TIMESTAMP", u"Added_Date", Target::Tags, Form::Player_Date},
    {u"ALBUM ARTIST", u"Performer", Target::Tags, Form::Text_Unless_There},
    {u"ALBUM", u"Album"},
    {u"ALBUM_COMMENT", u"Comment"},
    {u"ALBUMARTIST", u"Performer", Target::Tags, Form::Text_Unless_There},
    {u"ARTIST", u"Performer", Target::Tags, Form::Text_Unless_There},
    {u"AUTHOR", u"WrittenBy"},
    {u"CLASS", u"ContentType"},
    {u"COMPOSER", u"Composer"},
    {u"COMMENT", u"Comment"},
    {u"COMMENTS", u"Comment"},
    {u"CONDUCTOR", u"Conductor"},
    {u"CONTACT", u"Publisher"},
    {u"COPYRIGHT", u"Copyright"},
    {u"DATE", u"Recorded_Date", Target::Tags, Form::Text_Replacing},
    {u"DESCRIPTION", u"Description"},
    {u"DISC", u"Part", Target::Tags, Form::Text_Replacing},
    {u"DISCNUMBER", u"Part", Target::Tags, Form::Text_Replacing},
    {u"ENCODEDBY", u"EncodedBy"},
    {u"ENCODER", u"Encoded_Application"},
    {u"ENCODED_USING", u"Encoded_Application"},
    {u"ENCODER_URL", u"Encoded_Application/Url"},
    {u"GENRE", u"Genre"},
    {u"FIRST_PLAYED_TIMESTAMP", u"Played_First_Date", Target::Tags, Form::Player_Date},
    {u"ISRC", u"ISRC", Target::Counts},
    {u"LABEL", u"Label"},
    {u"LAST_PLAYED_TIMESTAMP", u"Played_Last_Date", Target::Counts, Form::Player_Date},
    {u"LICENCE", u"TermsOfUse"},
    {u"LYRICS", u"Lyrics"},
    {u"LWING_GAIN", u"ReplayGain_Gain", Target::Counts, Form::Gain},
    {u"LOCATION", u"Recorded/Location"},
    {u"ORGANIZATION", u"Producer"},
    {u"PERFORMER", u"Performer"},
    {u"PLAY_COUNT", u"Played_Count", Target::Counts, Form::Number},
    {u"RATING", u"Rating", Target::Counts},
    {u"REPLAYGAIN_ALBUM_GAIN", u"Album_ReplayGain_Gain", Target::Tags, Form::Gain},
    {u"REPLAYGAIN_ALBUM_PEAK", u"Album_ReplayGain_Peak", Target::Tags, Form::Peak},
    {u"REPLAYGAIN_TRACK_GAIN", u"ReplayGain_Gain", Target::Track, Form::Gain},
    {u"REPLAYGAIN_TRACK_PEAK", u"ReplayGain_Peak", Target::Track, Form::Peak},
    {u"TITLE", u"Title"},
    {u"TOTALTRACKS", u"Track/Position_Total"},
    {u"TRACK_COMMENT", u"Comment", Target::Counts},
    {u"TRACKNUMBER", u"Track/Position", Target::Counts},
    {u"VERSION", u"Track/More"},
    {u"YEAR", u"Recorded_Date", Target::Tags, Form::Text_Unless_There},
};

Text_String Value_Convert(const Text_String& Value, Form Value_Form)
{
    switch (Value_Form)
    {
    case Form::Number:
        return Text_String::Number_Make(Value.UInt64_Parse());
    case Form::Gain:
        return Text_String::Number_Make(Value.Float64_Parse(), 2);
    case Form::Peak:
        return Text_String::Number_Make(Value.Float64_Parse(), 6);
    case Form::Player_Date: // tenths of microseconds since 1601
        // 10000 of these units make a millisecond: 10000000 becomes 1000 ms, one second after the
        // start of 1601.
        return Text_String::Date_Ms1601_Make(Value.UInt64_Parse() / 10000);
    default:
        return Value;
    }
}

struct Encoder
{
    Text_String Name;
    Text_String Version;
    Text_String Date;
};

/// "Xiph.Org libVorbis I 20020717", maybe with a version after the date.
Encoder Encoder_By_Date(const Text_String& Vendor)
{
    // The caller must have found " I " already: without it Mark is Text_None, and the offsets
    // below make no sense.
    const auto Mark = Vendor.find(u" I ");
    Encoder Found;
    Found.Name = Vendor.substr(0, Mark);
    Found.Date = Vendor.substr(Mark + 3);
    // Eight digits, a space and at least one more character. "20101101 (Schaufenugget)" gives the
    // version "(Schaufenugget)" and the date "20101101"; the bracket keeps any spaces in the
    // version from becoming dots.
    if (Found.Date.size() > 9)
    {
        Found.Version = Found.Date.substr(9);
        if (Found.Version.find(u'(') == Text_None)
            std::ranges::replace(Found.Version, u' ', u'.');
        Found.Date.resize(8);
    }
    return Found;
}

/// "reference libFLAC 1.2.1 20070917", and builds that name themselves.
Encoder Encoder_By_Name(const Text_String& Vendor)
{
    Encoder Found;
    // Ten characters leave at least one for the name before the separator and the eight digits. In
    // the example above, the name is first "reference libFLAC 1.2.1"; its last word starts with a
    // digit, so it moves to the version and "reference libFLAC" stays. A last word of a single
    // character stays in the name.
    if (Vendor.size() >= 10 && Text_String(Vendor.substr(Vendor.size() - 8)).UInt64_Parse() > 20000000)
    {
        Found.Name = Vendor.substr(0, Vendor.size() - 9);
        Found.Date = Vendor.substr(Vendor.size() - 8);
        const auto Space = Found.Name.rfind(u' ');
        if (Space != Text_None && Space + 2 < Found.Name.size() && Found.Name[Space + 1] >= u'0' &&
            Found.Name[Space + 1] <= u'9')
        {
            Found.Version = Found.Name.substr(Space + 1);
            Found.Name.resize(Space);
        }
        return Found;
    }
    // Builds without a date at the end put it in square brackets: "AO; aoTuV b5 [20061024]" gives
    // version "b5" and date "20061024". Lancer gets no version here, so Encoder_Find uses its date
    // instead. Any other text returns empty parts.
    const bool Is_Aotuv = Vendor.find(u"aoTuV ") != Text_None;
    if (!Is_Aotuv && Vendor.find(u"Lancer ") == Text_None)
        return Found;
    Found.Name = Is_Aotuv ? u"aoTuV" : u"Lancer";
    if (Is_Aotuv)
        Found.Version = Vendor.Between_Extract(u"aoTuV ", u"[").Right_Strip(u' ');
    Found.Date = Vendor.Between_Extract(u"[", u"]");
    return Found;
}

// Asks the library's version table first and takes the text apart only when that has no version.
// The key loses its semicolons, so table entries must be written without them. The table gives no
// name; that comes from the marks further down.
Encoder Encoder_Find(const Text_String& Vendor)
{
    auto Key = Vendor;
    Key.Occurrences_Replace(u";", u"", 0, Text_Option::All_Occurrences);
    auto& Known = Library_Settings::Get();
    Encoder Found;
    Found.Version = Known.Version_Table_Lookup(Version_Table::Vorbis, Key, 1);
    Found.Date = Known.Version_Table_Lookup(Version_Table::Vorbis, Key, 2);
    if (Found.Version.empty())
    {
        Found = Vendor.find(u" I ") == Text_None ? Encoder_By_Name(Vendor) : Encoder_By_Date(Vendor);
        // Must run before the date is rewritten: "20020717" stays as the version while the date
        // becomes "UTC 2002-07-17". Dates of another length are left as they are.
        if (Found.Version.empty())
            Found.Version = Found.Date;
        if (Found.Date.size() == 8)
            Found.Date =
                u"UTC " + Found.Date.substr(0, 4) + u"-" + Found.Date.substr(4, 2) + u"-" + Found.Date.substr(6);
    }

    // These names replace whatever the steps above found, so "Xiph.Org libVorbis" is shortened to
    // "libVorbis". The prefix checks after the loop come last and therefore win.
    constexpr std::pair<std::u16string_view, std::u16string_view> Names[] = {
        {u"libFLAC", u"libFLAC"},
        {u"libVorbis I", u"libVorbis"},
        {u"libTheora I", u"libTheora"},
    };
    for (const auto& [Mark, Name] : Names)
        if (Vendor.find(Mark) != Text_None)
            Found.Name = Name;
    if (Vendor.starts_with(u"AO; aoTuV"))
        Found.Name = u"aoTuV";
    if (Vendor.starts_with(u"BS; Lancer"))
        Found.Name = u"Lancer";
    return Found;
}
}

void File_VorbisCom::File_Header_Read()
{
    const auto Vendor = Buffer_Read_Text_Local(Buffer_Read_Int32LE());
    Comments_Left = Buffer_Read_Int32LE();
    // A block cut off within its header is not accepted, and no stream is created for it.
    if (!Span_Is_Healthy())
        return;
    Parse_Accept();
    if (Kind_Track != Stream_Kind::General)
        Stream_Create(Kind_Track);
    // Two roles may share a kind; creating it again would add a second stream, while all fields
    // are written to stream 0.
    if (Kind_Counts != Stream_Kind::General && Kind_Counts != Kind_Track)
        Stream_Create(Kind_Counts);
    // Video in Ogg files names the library of their sound.
    if (!Vendor.empty() && (Kind_Track == Stream_Kind::Audio || !Vendor.starts_with(u"Xiph.Org libVorbis")))
        Encoder_Set(Vendor);
    // With no comments the parse must end here: the data step decrements before it compares, and
    // an unsigned zero would wrap to 4294967295.
    if (!Comments_Left)
        Parse_Finish();
}

// Keeps the full encoder text beside its parts, so nothing is lost when the text can't be split.
void File_VorbisCom::Encoder_Set(const Text_String& Vendor)
{
    const auto Found = Encoder_Find(Vendor);
    const std::pair<std::u16string_view, const Text_String&> Fields[] = {
        {u"Encoded_Library", Vendor},
        {u"Encoded_Library/Name", Found.Name},
        {u"Encoded_Library/Version", Found.Version},
        {u"Encoded_Library/Date", Found.Date},
    };
    for (const auto& [Name, Value] : Fields)
        Stream_Field_Set_Named({Kind_Track, 0}, Name, Value);
}

void File_VorbisCom::Span_Header_Read()
{
    const auto Size = Buffer_Read_Int32LE();
    // Widened before the addition, so a size near the 32-bit limit doesn't wrap to a tiny element.
    Span_Length_Set(uint64_t{Size} + 4);
}

void File_VorbisCom::Span_Data_Read()
{
    const auto Comment = Buffer_Read_Text_Local(Span_Left());
    // Only the first equals sign separates, so "TITLE=a=b" has the value "a=b". Comments without a
    // sign or a value are dropped, but still counted below.
    const auto Equals = Comment.find(u'=');
    if (Equals != Text_None && Equals + 1 < Comment.size())
        Comment_Set(Comment.substr(0, Equals), Comment.substr(Equals + 1));
    if (--Comments_Left == 0)
        Parse_Finish();
}

void File_VorbisCom::Comment_Set(const Text_String& Name, const Text_String& Value)
{
    // Upper case serves comparison only; an unknown key is stored under the spelling it came with.
    const auto Key = Text_String(Name).Case_Upper();
    if (Comment_Known(Key, Value) || Key == u"BUYCDURL")
        return;
    if (Key == u"ENSEMBLE")
    {
        // Compares with the performer known so far, so the result depends on which comment comes
        // first.
        if (Value != Stream_Field_Get_Named({Kind_Tags, 0}, u"Performer"))
            Stream_Field_Set_Named({Kind_Tags, 0}, u"Accompaniment", Value);
    }
    else if (Key == u"LANGUAGE")
        Language_Set(Value);
    else if (Key == u"WAVEFORMATEXTENSIBLE_CHANNEL_MASK")
        Channel_Mask_Set(Value);
    else if (Key == u"METADATA_BLOCK_PICTURE") // a FLAC picture block in Base64
        Stream_Field_Set(0, General_Cover, u"Yes", Field_Write::Replace);
    else if (Key.starts_with(u"COVERART"))
        Cover_Set(Key, Value);
    else if (Key.starts_with(u"CHAPTER"))
        Chapter_Set(Key, Value);
    else if (Tag_Is_Wanted())
        Stream_Tag_Set({Stream_Kind::General, 0}, Name, Value);
}

// True means that the key is in the table, even if its value was skipped as a repeat; Comment_Set
// then looks no further.
bool File_VorbisCom::Comment_Known(const Text_String& Key, const Text_String& Value)
{
    const auto* const Known = std::ranges::find(Known_Keys, std::u16string_view(Key), &Known_Key::Key);
    if (Known == std::end(Known_Keys))
        return false;
    const auto Kind = Known->Stream == Target::Track    ? Kind_Track
                      : Known->Stream == Target::Counts ? Kind_Counts
                                                        : Kind_Tags;
    if (Known->Value_Form != Form::Text_Unless_There || Value != Stream_Field_Get_Named({Kind, 0}, Known->Field))
        Stream_Field_Set_Named({Kind, 0}, Known->Field, Value_Convert(Value, Known->Value_Form),
            Known->Value_Form == Form::Text_Replacing ? Field_Write::Replace : Field_Write::Append);
    return true;
}

/// "English [eng]", or what the sound is: "Director's commentary".
void File_VorbisCom::Language_Set(const Text_String& Value)
{
    // "English [eng]" is stored as "eng", a text without brackets whole. A commentary keeps its
    // full text in a field of its own.
    const bool Is_Commentary = Value.starts_with(u"Director");
    const auto Code = Value.Between_Extract(u"[", u"]");
    Stream_Field_Set_Named(
        {Kind_Track, 0}, Is_Commentary ? u"Language_More" : u"Language", Is_Commentary || Code.empty() ? Value : Code);
}

void File_VorbisCom::Channel_Mask_Set(const Text_String& Value)
{
    // Needs a digit after the prefix and an audio stream to write to; otherwise the comment is
    // ignored.
    if (!Value.starts_with(u"0x") || Value.size() < 3 || !Stream_Count_Query(Stream_Kind::Audio))
        return;
    // "0x3F" gives 63. Bits above the lowest 16 are cut off.
    const auto Mask = Text_String(Value.substr(2)).UInt32_Parse(16) & 0xFFFF;
    Stream_Field_Set(0, Audio_ChannelPositions, Text_String::Utf8_Make(Channel_Mask_Positions(Mask)));
    Stream_Field_Set(0, Audio_ChannelPositions_String2, Text_String::Utf8_Make(Channel_Mask_Counts(Mask)));
}

void File_VorbisCom::Cover_Set(const Text_String& Key, const Text_String& Value)
{
    // Prefixes are compared, so keys with a number at the end match too. A plain COVERART key
    // matches none of them and leaves no field.
    if (Key.starts_with(u"COVERARTMIME"))
        Stream_Field_Set(0, General_Cover_Mime, Value);
    else if (Key.starts_with(u"COVERARTFILELINK"))
        Stream_Field_Set(0, General_Cover_Data, u"file://" + Value);
    else if (Key.starts_with(u"COVERARTTYPE"))
        Stream_Field_Set(0, General_Cover_Type, Picture_Role_Text(Value.UInt8_Parse()));
}

/// CHAPTER001=00:00:00.000, then CHAPTER001NAME=Intro.
void File_VorbisCom::Chapter_Set(const Text_String& Key, const Text_String& Value)
{
    // Both edges hold the count of Menu stream 0 at the time of the call: the beginning is set
    // once, right after creation, the end again after every chapter comment.
    const auto Edge_Set = [this](Menu_Field Field) {
        Stream_Field_Set(0, Field, Stream_Count_Query(Stream_Kind::Menu, 0), Field_Write::Replace);
    };
    if (!Stream_Count_Query(Stream_Kind::Menu))
    {
        Stream_Create(Stream_Kind::Menu);
        Edge_Set(Menu_Chapters_Pos_Begin);
    }
    // The time waits in Chapter_Time and becomes the tag's name once the title arrives. Chapter
    // numbers are not compared, so each title must follow its own time; a time without a title is
    // overwritten by the next.
    if (Key.find(u"NAME") == Text_None)
        Chapter_Time = Value;
    else if (Tag_Is_Wanted())
        Stream_Tag_Set({Stream_Kind::Menu, 0}, Chapter_Time, Value);
    // Has to follow the tag above, so that the end takes it in.
    Edge_Set(Menu_Chapters_Pos_End);
}
