/*
 * Completes and tidies fields after one has been set. Two tables tie field names and stream kinds
 * to rules; they are turned once into a list of rules for each field, which Run goes through in
 * order. Most rules write through Set, which leads back to the field store and so may run the
 * rules of the written field. A rule that sets its own trigger must therefore reach a state in
 * which it does nothing. Rules that write straight into a cell avoid that round.
 */
#include "KeruloLib/Framework/File__Streams_Rules.h"

#include <algorithm>
#include <utility>

namespace
{
constexpr auto Replace = Field_Write::Replace;

using Kind_Set = uint8_t;
constexpr Kind_Set Only(Stream_Kind Kind)
{
    // Audio, kind 2, becomes 1 << 2 = 4, so Audio | Text is 4 | 8 = 12.
    return static_cast<Kind_Set>(1 << Index_Of(Kind));
}
constexpr Kind_Set General = Only(Stream_Kind::General);
constexpr Kind_Set Video = Only(Stream_Kind::Video);
constexpr Kind_Set Audio = Only(Stream_Kind::Audio);
constexpr Kind_Set Text = Only(Stream_Kind::Text);
constexpr Kind_Set All = 0x7F;
constexpr Kind_Set Described = All & ~Only(Stream_Kind::Chapters); // what has the generic fields
// General is left out because its own format and codec aren't items of the lists it holds.
constexpr Kind_Set Listed = Described & ~General;                  // what the General stream has lists of

/// The fields of an encoder stand together in every kind that has them.
constexpr Field_Ref Encoder_Fields[] = {General_Encoded_Library, Video_Encoded_Library, Audio_Encoded_Library,
    Text_Encoded_Library, {}, Image_Encoded_Library, {}};
// Encoder_Describe finds the text, name, version and date by adding 1 to 4 to the first field, so
// a field inserted among them must stop the build.
static_assert(Field_Ref(General_Encoded_Library_Date) == Field_Ref(General_Encoded_Library) + 4 &&
              Field_Ref(Video_Encoded_Library_Date) == Field_Ref(Video_Encoded_Library) + 4 &&
              Field_Ref(Audio_Encoded_Library_Date) == Field_Ref(Audio_Encoded_Library) + 4 &&
              Field_Ref(Text_Encoded_Library_Date) == Field_Ref(Text_Encoded_Library) + 4 &&
              Field_Ref(Image_Encoded_Library_Date) == Field_Ref(Image_Encoded_Library) + 4);
}

// These run in the parsers of tracks too, and before the texts of a measure are derived. What they
// write is thus there for a merge into the container's stream.
const File__Streams::Field_Rules::Named_Rule File__Streams::Field_Rules::First_Rules[] = {
    {u"DisplayAspectRatio", Video, {Stage::Always, &Field_Rules::Pixel_Ratio_Derive}},
    {u"PixelAspectRatio", Video, {Stage::Always, &Field_Rules::Display_Ratio_Derive}},
    {u"Format", Described, {Stage::Always, &Field_Rules::Commercial_Name_Follow}},
    {u"Format_Commercial_IfAny", Described, {Stage::Always, &Field_Rules::Commercial_Name_Follow}},
};

// Those of one field run in this order, after the texts that its measure asks for.
const File__Streams::Field_Rules::Named_Rule File__Streams::Field_Rules::Rules[] = {
    {u"BitRate_Mode", All, {Stage::Human, &Field_Rules::Bit_Rate_Mode_Translate}},
    {u"OverallBitRate_Mode", General, {Stage::Human, &Field_Rules::Bit_Rate_Mode_Translate}},
    {u"Encoded_Library", All, {Stage::Human, &Field_Rules::Encoder_Describe}},
    {u"Encoded_Library/Name", All, {Stage::Human, &Field_Rules::Encoder_Describe}},
    {u"Encoded_Library/Version", All, {Stage::Human, &Field_Rules::Encoder_Describe}},
    {u"Encoded_Library/Date", All, {Stage::Human, &Field_Rules::Encoder_Describe}},
    {u"Format_Settings_Matrix", Video, {Stage::Human, &Field_Rules::Matrix_Translate}},
    {u"FrameRate_Mode", Video, {Stage::Human, &Field_Rules::Frame_Rate_Mode_Translate}},
    {u"ScanType", Video, {Stage::Human, &Field_Rules::Scan_Translate}},
    {u"ScanOrder", Video, {Stage::Human, &Field_Rules::Scan_Translate}},
    {u"Interlacement", Video, {Stage::Human, &Field_Rules::Interlacement_Translate}},

    {u"Codec", Listed, {Stage::Top_Level, &Field_Rules::General_Lists_Follow}},
    {u"Codec/String", Listed, {Stage::Top_Level, &Field_Rules::General_Lists_Follow}},
    {u"Language/String", Listed, {Stage::Top_Level, &Field_Rules::General_Lists_Follow}},
    {u"Format", Listed, {Stage::Top_Level, &Field_Rules::General_Lists_Follow}},
    {u"CodecID/Hint", Listed, {Stage::Top_Level, &Field_Rules::General_Lists_Follow}},
    {u"Format", Described, {Stage::Top_Level, &Field_Rules::General_Format_Follow}},
    {u"ID", All, {Stage::Top_Level, &Field_Rules::Id_Describe}},
    {u"Format", Described, {Stage::Top_Level, &Field_Rules::Format_Describe}},
    {u"Format/Info", General, {Stage::Top_Level, &Field_Rules::Codec_Copy_Follow}},
    {u"Format/Url", General, {Stage::Top_Level, &Field_Rules::Codec_Copy_Follow}},
    {u"Format/Extensions", General, {Stage::Top_Level, &Field_Rules::Codec_Copy_Follow}},
    {u"Format_Settings", General, {Stage::Top_Level, &Field_Rules::Codec_Copy_Follow}},
    {u"Codec", Described, {Stage::Top_Level, &Field_Rules::Codec_Describe}},
    {u"CodecID/Info", Described, {Stage::Top_Level, &Field_Rules::Description_Tidy}},
    {u"BitRate", All, {Stage::Top_Level, &Field_Rules::Bit_Rate_Tidy}},
    {u"BitRate_Nominal", All, {Stage::Top_Level, &Field_Rules::Bit_Rate_Tidy}},
    {u"Delay", Video, {Stage::Top_Level, &Field_Rules::Video_Delay_Follow}},
    {u"Delay", Audio | Text, {Stage::Top_Level, &Field_Rules::Delay_To_Video_Derive}},
    {u"FileSize", General, {Stage::Human, &Field_Rules::Size_Proportions_Follow}},
    {u"Language", All, {Stage::Top_Level, &Field_Rules::Language_Describe}},
    {u"ServiceName", All, {Stage::Top_Level, &Field_Rules::Service_Prefix_Remove}},
    {u"ServiceProvider", All, {Stage::Top_Level, &Field_Rules::Service_Prefix_Remove}},
    {u"FrameRate", Video, {Stage::Top_Level, &Field_Rules::Frame_Rate_Tidy}},
    {u"FrameRate_Original", Video, {Stage::Top_Level, &Field_Rules::Frame_Rate_Tidy}},
    {u"FrameRate_Nominal", Video, {Stage::Top_Level, &Field_Rules::Frame_Rate_Tidy}},
    {u"BitRate", Video, {Stage::Top_Level, &Field_Rules::Bits_Per_Pixel_Derive}},
    {u"BitRate_Nominal", Video, {Stage::Top_Level, &Field_Rules::Bits_Per_Pixel_Derive}},
    {u"Width", Video, {Stage::Top_Level, &Field_Rules::Bits_Per_Pixel_Derive}},
    {u"Height", Video, {Stage::Top_Level, &Field_Rules::Bits_Per_Pixel_Derive}},
    {u"FrameRate", Video, {Stage::Top_Level, &Field_Rules::Bits_Per_Pixel_Derive}},
    {u"DisplayAspectRatio", Video, {Stage::Top_Level, &Field_Rules::Display_Ratio_Name}},
    {u"DisplayAspectRatio_Original", Video, {Stage::Top_Level, &Field_Rules::Display_Ratio_Name}},
    {u"CodecID", Audio, {Stage::Top_Level, &Field_Rules::Channels_Assume}},
    {u"BitRate", Audio, {Stage::Top_Level, &Field_Rules::Audio_Bit_Rate_Tidy}},
    {u"BitRate_Nominal", Audio, {Stage::Top_Level, &Field_Rules::Audio_Bit_Rate_Tidy}},
};

// Matches the names once, so that setting a field costs no search through the tables. A name that
// a kind doesn't have adds nothing, which is why rows may name more kinds than have the field.
File__Streams::Field_Rules::Rules_By_Field File__Streams::Field_Rules::Rules_By_Field_Make()
{
    Rules_By_Field Result;
    for (size_t Kind = 0; Kind < Stream_Kind_Count; ++Kind)
    {
        // Only the fields of the library get a list. Additional fields, whose index is beyond
        // these, must not reach Run.
        Result[Kind].resize(Library_Settings::Field_Count(Stream_Kind(Kind)));
        for (size_t Index = 0; Index < Result[Kind].size(); ++Index)
        {
            const Field_Ref Which(Stream_Kind(Kind), Index);
            const auto Append = [&](const Named_Rule& Named) {
                // The shift binds first, then the mask: 12 >> 2 & 1 is 1 for audio, while 12 >> 1
                // & 1 is 0 for video.
                if (Named.Kinds >> Kind & 1 && Named.Name == Library_Settings::Get().Field_Name(Which))
                    Result[Kind][Index].push_back(Named.Action);
            };
            std::for_each(std::begin(First_Rules), std::end(First_Rules), Append);
            // Placed between the two tables, so that a rule from the second can still correct or
            // clear the texts derived here.
            if (!Library_Settings::Get().Field_Measure(Which).empty())
                Result[Kind][Index].push_back({Stage::Human, &Field_Rules::Measure_Texts_Derive});
            std::for_each(std::begin(Rules), std::end(Rules), Append);
        }
    }
    return Result;
}

void File__Streams::Field_Rules::Run()
{
    // Built at the first call and kept. The setting for readable texts is not part of it but asked
    // at each run, so changing it takes effect at once.
    static const auto By_Field = Rules_By_Field_Make();
    for (const auto& [When, Apply] : By_Field[Index_Of(Field.Kind)][Field.Index])
        if (When == Stage::Always ||
            (!Parser.Is_Subparser && (When == Stage::Top_Level || Library_Settings::Get().ReadByHuman_Read())))
            (this->*Apply)();
}

void File__Streams::Field_Rules_Run(size_t Pos, Field_Ref Field, const Text_String& Value)
{
    Field_Rules(*this, Pos, Field, Value).Run();
}

Text_String File__Streams::Field_Rules::Translate(const Text_String& Term)
{
    return Library_Settings::Get().Value_Translate(Term);
}

Text_String File__Streams::Field_Rules::Translate(const Text_String& Prefix, const Text_String& Term)
{
    const auto Result = Translate(Prefix + Term);
    // A term missing from the translations comes back with its prefix, which nobody should read.
    return Result.starts_with(Prefix) ? Term : Result;
}

bool File__Streams::Field_Rules::Nearly_Equal(const Text_String& First, const Text_String& Second, float Tolerance)
{
    // Several joined values can't be compared as one number.
    if (First.find(Value_Separator) != Text_None || Second.find(Value_Separator) != Text_None)
        return false;
    // The margin is taken from the first value: for 1000 and 0.03 the second must lie between 970
    // and 1030, ends excluded. A first value of 0 is near nothing, not even another 0.
    const auto Value = First.Float32_Parse();
    const auto Other = Second.Float32_Parse();
    return Other > Value * (1 - Tolerance) && Other < Value * (1 + Tolerance);
}

// Runs for Format and for Format_Commercial_IfAny, so the one set last gives the name. A specific
// commercial name has to be set after the format, or the format takes its place.
void File__Streams::Field_Rules::Commercial_Name_Follow()
{
    Set(Generic(Generic_Field::Format_Commercial), Value);
}

void File__Streams::Field_Rules::Measure_Texts_Derive()
{
    // The field is asked instead of Value, since it may hold earlier values before the one just
    // given.
    if (Get(Field).empty())
        return Erase(Field); // the texts of the value that stood there go too
    const auto& Measure = Library_Settings::Get().Field_Measure(Field);
    if (Measure == u" byte")
        Parser.Size_Texts_Derive(Pos, Field);
    else if (Measure == u" bps" || Measure == u" Hz")
        Parser.Rate_Texts_Derive(Pos, Field);
    else if (Measure == u" ms")
        Parser.Duration_Texts_Derive(Pos, Field);
    else if (Measure == u"Yes")
        Parser.Translated_Text_Derive(Pos, Field);
    else
        Parser.Unit_Texts_Derive(Pos, Field);
}

// A field may hold several modes, which are translated one by one and joined again. If the joined
// text still begins with the prefix, the first mode has no translation, and the value is shown as
// given.
void File__Streams::Field_Rules::Bit_Rate_Mode_Translate()
{
    auto Modes = Values_Split(Get(Field));
    for (auto& Mode : Modes)
        Mode = Translate(u"BitRate_Mode_" + Mode);
    const auto Joined = Modes.Text_Join();
    Set(Field + 1, Joined.starts_with(u"BitRate_Mode_") ? Value : Joined);
}

// Any of the four source fields runs this, so they may arrive in any order and the last one
// completes the text. Name "Enc", version "1.2" and date "D" give "Enc 1.2 (D)". Without a name,
// the raw library text is used alone, and version and date are left out.
void File__Streams::Field_Rules::Encoder_Describe()
{
    const auto Encoder = Encoder_Fields[Index_Of(Field.Kind)];
    const auto& Version = Get(Encoder + 3);
    const auto& Date = Get(Encoder + 4);
    auto Description = Get(Encoder + 2);
    if (Description.empty())
        Description = Get(Encoder);
    else
    {
        if (!Version.empty())
            Description.append(u" ").append(Version);
        if (!Date.empty())
            Description.append(u" (").append(Date).append(u")");
    }
    Set(Encoder + 1, Description);
}

// The first stream with a format lends it to a file that has none of its own. A general format
// already there is never replaced.
void File__Streams::Field_Rules::General_Format_Follow()
{
    if (!Value.empty() && Parser.Stream_Exists({Stream_Kind::General, 0}) &&
        Parser.Stream_Field_Get(0, General_Format).empty())
        Parser.Stream_Field_Set(0, General_Format, Value);
}

void File__Streams::Field_Rules::Format_Describe()
{
    auto& Settings = Library_Settings::Get();
    const auto Format = Get(Field);
    // In the General stream, setting this field and the address and extensions below also runs
    // Codec_Copy_Follow, which carries them to the codec fields.
    Set(Generic(Generic_Field::Format_Info), Settings.Format_Table_Lookup(Format, 5));
    Set(Generic(Generic_Field::Format_Url), Settings.Format_Table_Lookup(Format, 8));
    Set(Generic(Generic_Field::InternetMediaType), Settings.Format_Table_Lookup(Format, 7));
    if (Field.Kind != Stream_Kind::General)
        return;
    Set(General_Format_Extensions, Settings.Format_Table_Lookup(Value, 6));
    Set(General_Format_String, Value);
    Set(General_Codec, Value);
    // After the codec, because setting that one runs Codec_Describe, which writes a text for it as
    // well; here the format itself has to stand.
    Set(General_Codec_String, Value);
}

void File__Streams::Field_Rules::Codec_Copy_Follow()
{
    constexpr std::pair<General_Field, General_Field> Copies[] = {
        {General_Format_Info, General_Codec_Info},
        {General_Format_Url, General_Codec_Url},
        {General_Format_Extensions, General_Codec_Extensions},
        {General_Format_Settings, General_Codec_Settings},
    };
    // Written straight into the cell, so no rules run for the copy.
    for (const auto& [Source, Copy] : Copies)
        if (Field == Source)
            Parser.Field_Cell(Pos, Copy) = Value;
}

void File__Streams::Field_Rules::Codec_Describe()
{
    auto& Settings = Library_Settings::Get();
    const auto Codec = Get(Field);
    // The table has codecs without an identifier too.
    const auto& Name = Codec.empty() ? Text_String::Empty() : Settings.Codec_Table_Lookup_By_Kind(Codec, 1, Field.Kind);
    // A codec that the table doesn't know is shown as given. Menus collect the texts of their
    // codecs, while other kinds keep the latest.
    Parser.Stream_Field_Set(Pos, Generic(Generic_Field::Codec_String), Name.empty() ? Value : Name,
        Field.Kind == Stream_Kind::Menu ? Field_Write::Append : Replace);
    // Without an entry there is nothing to look up, and the family, info and address keep what
    // they hold.
    if (Name.empty())
        return;
    const auto& Family = Settings.Codec_Table_Lookup_By_Kind(Codec, 4, Field.Kind);
    Parser.Stream_Field_Set_Named({Field.Kind, Pos}, u"Codec/Family", Family, Replace);
    Set(Generic(Generic_Field::Codec_Info), Settings.Codec_Table_Lookup_By_Kind(Codec, 6, Field.Kind));
    Set(Generic(Generic_Field::Codec_Url), Settings.Codec_Table_Lookup_By_Kind(Codec, 7, Field.Kind));
}

// A description that only repeats the info is dropped.
void File__Streams::Field_Rules::Description_Tidy()
{
    const auto Description = Generic(Generic_Field::CodecID_Description);
    if (Get(Description) == Value)
        Erase(Description);
}

// Runs for both rates, so either may come first. A measured 127000 beside a nominal 128000 is
// within 3 percent (123190 to 130810): the stream then gets 128000 as its bit rate and no nominal
// one.
void File__Streams::Field_Rules::Bit_Rate_Tidy()
{
    const auto Nominal = Generic(Generic_Field::BitRate_Nominal);
    // A copy, since Get returns a reference and the field is erased before the value is used.
    const auto Nominal_Value = Get(Nominal);
    if (!Nearly_Equal(Get(Generic(Generic_Field::BitRate)), Nominal_Value, 0.03f))
        return;
    // Before the set below, which runs this rule again: with the nominal rate still there, the two
    // would match each time and the rule would never end.
    Erase(Nominal);
    Set(Generic(Generic_Field::BitRate), Nominal_Value);
}

// Only the first video stream is the reference. Tracks whose delay came before the video's are
// caught up here; those that come later go through Delay_To_Video_Derive.
void File__Streams::Field_Rules::Video_Delay_Follow()
{
    if (Pos != 0)
        return;
    for (const Field_Ref Delay : {Field_Ref(Audio_Delay), Field_Ref(Text_Delay)})
        for (size_t Track = 0; Track < Parser.Stream_Count_Query(Delay.Kind); ++Track)
            Delay_To_Video_Set(Delay.Kind, Track, Parser.Stream_Field_Get(Track, Delay), Value);
}

void File__Streams::Field_Rules::Delay_To_Video_Derive()
{
    // Until the video delay is known nothing is derived, and Video_Delay_Follow does it
    // afterwards.
    const auto& Reference = Parser.Stream_Field_Get(0, Video_Delay);
    if (!Reference.empty() && !Get(Field).empty())
        Delay_To_Video_Set(Field.Kind, Pos, Value, Reference);
}

void File__Streams::Field_Rules::Delay_To_Video_Set(
    Stream_Kind Kind, size_t Track, const Text_String& Delay, const Text_String& Reference)
{
    if (Delay.empty())
        return;
    // Subtracted without a sign, so that extreme delays wrap around instead of overflowing, which
    // is undefined for signed numbers. A track at 200 against a video at 500 gives -300.
    const auto Difference = static_cast<int64_t>(
        static_cast<uint64_t>(Delay.Int64_Parse()) - static_cast<uint64_t>(Reference.Int64_Parse()));
    const bool Is_Audio = Kind == Stream_Kind::Audio;
    for (const auto Target : {Is_Audio ? Field_Ref(Audio_Video_Delay) : Field_Ref(Text_Video_Delay),
             Is_Audio ? Field_Ref(Audio_Video0_Delay) : Field_Ref(Text_Video0_Delay)})
    {
        Parser.Stream_Field_Set(Track, Target, Difference, Replace);
        // No difference needs no texts. The four fields after the target are cleared after the
        // set, since the rules it runs may have filled them.
        for (size_t Row = 1; Difference == 0 && Row <= 4; ++Row)
            Parser.Field_Cell(Track, Target + Row).clear();
    }
}

// Stream sizes may be set before the file size is, so their texts are derived again now. For that
// time Input_Size holds the new file size, and then gets its former value back, so this rule
// doesn't change what the parser itself works with.
void File__Streams::Field_Rules::Size_Proportions_Follow()
{
    const auto Input_Size = std::exchange(Parser.Input_Size, Value.UInt64_Parse());
    for (const Field_Ref Size : {Field_Ref(Video_StreamSize), Field_Ref(Audio_StreamSize), Field_Ref(Text_StreamSize),
             Field_Ref(Image_StreamSize)})
        for (size_t Track = 0; Track < Parser.Stream_Count_Query(Size.Kind); ++Track)
            Parser.Size_Texts_Derive(Track, Size);
    Parser.Input_Size = Input_Size;
}

void File__Streams::Field_Rules::Service_Prefix_Remove()
{
    // "fr:" and "fra:" before the name of a service say in which language it is.
    const auto& Stored = Get(Field);
    // "fr:Name" has its colon at 2 and becomes "Name"; in "Service: Name" it stands at 7 and the
    // text stays. A text with " - " in it is left whole as well.
    const auto Colon = Stored.find(u':');
    if ((Colon == 2 || Colon == 3) && Stored.find(u" - ") == Text_None)
        Parser.Field_Cell(Pos, Field).erase(0, Colon + 1);
}

void File__Streams::Field_Rules::Channels_Assume()
{
    // AMR and QCELP carry one channel.
    constexpr std::u16string_view Speech[] = {u"samr", u"sawb", u"7A21", u"7A22"};
    // Only fills a gap: a channel count already known is kept. The identifier has to match
    // exactly, including its case.
    if (Get(Audio_Channel_s_).empty() && std::find(std::begin(Speech), std::end(Speech), Value) != std::end(Speech))
        Set(Audio_Channel_s_, 1);
}
