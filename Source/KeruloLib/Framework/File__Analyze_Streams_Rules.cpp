/*
 * Keeps the fields of a stream in step: when one is set, those that depend on it are derived or
 * corrected, such as texts for people, ratios, codec descriptions and delays against the video.
 * Field_Rules_Run builds a Field_Rules for the one change, and Run goes through the rules that a
 * lookup by kind and index holds for the field. That lookup is made once from two tables of field
 * names. Set goes through Stream_Field_Set and so leads back here for the field it writes, which
 * means that rules setting each other's fields, or their own, must come to rest. Writing to
 * Field_Cell runs no rules.
 */
#include "KeruloLib/Framework/File__Analyze.h"

#include <algorithm>
#include <utility>

namespace
{
constexpr auto Replace = Field_Write::Replace;
constexpr std::u16string_view Value_Separator = u" / ";

using Kind_Set = uint8_t;
// One bit for each kind, at its index, so that sets combine with | and & ~.
constexpr Kind_Set Only(Stream_Kind Kind)
{
    return static_cast<Kind_Set>(1 << Index_Of(Kind));
}
constexpr Kind_Set General = Only(Stream_Kind::General);
constexpr Kind_Set Video = Only(Stream_Kind::Video);
constexpr Kind_Set Audio = Only(Stream_Kind::Audio);
constexpr Kind_Set Text = Only(Stream_Kind::Text);
// Seven bits for the kinds with index 0 to 6. A further kind has to be added here, and an index of
// 8 would no longer fit in Kind_Set.
constexpr Kind_Set All = 0x7F;
constexpr Kind_Set Described = All & ~Only(Stream_Kind::Chapters); // what has the generic fields
constexpr Kind_Set Listed = Described & ~General;                  // what the General stream has lists of

/// The fields of an encoder stand together in every kind that has them.
constexpr Field_Ref Encoder_Fields[] = {General_Encoded_Library, Video_Encoded_Library, Audio_Encoded_Library,
    Text_Encoded_Library, {}, Image_Encoded_Library, {}};
// Encoder_Describe reaches the text, name, version and date by adding 1 to 4 to the library field.
// Moving the date away from its place stops the build here.
static_assert(Field_Ref(General_Encoded_Library_Date) == Field_Ref(General_Encoded_Library) + 4 &&
              Field_Ref(Video_Encoded_Library_Date) == Field_Ref(Video_Encoded_Library) + 4 &&
              Field_Ref(Audio_Encoded_Library_Date) == Field_Ref(Audio_Encoded_Library) + 4 &&
              Field_Ref(Text_Encoded_Library_Date) == Field_Ref(Text_Encoded_Library) + 4 &&
              Field_Ref(Image_Encoded_Library_Date) == Field_Ref(Image_Encoded_Library) + 4);

/// Pixel aspect ratios that a rounded one may stand for. Each is tried on the result of those before it.
constexpr float Pixel_Ratios[] = {12.0f / 11, 10.0f / 11, 16.0f / 11, 40.0f / 33, 24.0f / 11, 20.0f / 11, 32.0f / 11,
    80.0f / 33, 18.0f / 11, 15.0f / 11, 64.0f / 33, 160.0f / 99, 4.0f / 3, 3.0f / 2, 2.0f, 59.0f / 54};

constexpr struct
{
    double Above;
    double Below;
    std::u16string_view Name;
} Display_Ratios[] = {
    {1.23, 1.27, u"5:4"},
    {1.3, 1.37, u"4:3"},
    {1.45, 1.55, u"3:2"},
    {1.7, 1.85, u"16:9"},
    {2.1, 2.22, u"2.2:1"},
    {2.23, 2.3, u"2.25:1"},
    {2.3, 2.4, u"2.35:1"},
    {2.37, 2.45, u"2.40:1"},
};

Text_String Translate(const Text_String& Term)
{
    return Library_Settings::Get().Term_Translate(Term);
}

/// The translation of a prefixed term; without one the term itself, unprefixed.
Text_String Translate(const Text_String& Prefix, const Text_String& Term)
{
    // A key without a translation comes back with its prefix, which is how it is recognised:
    // FrameRate_Mode_X then ends up as X.
    const auto Result = Translate(Prefix + Term);
    return Result.starts_with(Prefix) ? Term : Result;
}

float Pixel_Ratio_Snap(float Ratio)
{
    // The order of the table matters, as the loop goes on after a match: 1.081 becomes 12/11 and
    // from there 59/54, though it was itself just outside the 1 % around 59/54. A ratio near none
    // of them, such as 1, stays as it is.
    for (const auto Known : Pixel_Ratios)
        if (Ratio > Known * 0.99 && Ratio < Known * 1.01)
            Ratio = Known;
    return Ratio;
}

/// Both hold one value, the second within that part of the first.
bool Nearly_Equal(const Text_String& First, const Text_String& Second, float Tolerance)
{
    // A list of several values can't be compared as one number.
    if (First.find(Value_Separator) != Text_None || Second.find(Value_Separator) != Text_None)
        return false;
    const auto Value = First.Float32_Parse();
    const auto Other = Second.Float32_Parse();
    // The range is measured from First and excludes its ends, so a First of 0 equals nothing. With
    // 1000 and a tolerance of 0.03, Second has to lie between 970 and 1030.
    return Other > Value * (1 - Tolerance) && Other < Value * (1 + Tolerance);
}

bool Language_Is_Unknown(const Text_String& Code)
{
    constexpr std::u16string_view Codes[] = {u"mis", u"und", u"???", u"   ", u"  "};
    return std::find(std::begin(Codes), std::end(Codes), Code) != std::end(Codes);
}

/// The shortest code for a language given by a code or by its English name; an unknown name stays as it is.
Text_String Language_Code_Normalise(const Text_String& Given)
{
    auto& Settings = Library_Settings::Get();
    auto Code = Given;
    Code.Case_Lower();
    if (Code.size() == 3)
    {
        // "eng" becomes "en" when the table has a short code; otherwise the three letters stay, in
        // lower case.
        const auto& Short = Settings.Language_Code_Short(Code);
        return Short.empty() ? Code : Short;
    }
    if (Code.size() < 3)
        return Code;
    const auto Found = Settings.Language_Code_From_Name(Code);
    if (!Found.empty())
        return Found;
    // "en_US", but not the first letters of a name.
    const Text_String Start = Code.substr(0, 2);
    // Code is in lower case by now, so a third character outside a to z is no plain letter: the
    // "_" of "en_us" allows the cut, the "i" of "frisian" doesn't. From 0x80 on it may be an
    // accented letter of a name. The start must also have a translation as a language, or Given
    // goes back with its case untouched.
    const bool Cut = (Code[2] < u'a' || Code[2] > u'z') && Code[2] < 0x80;
    return Cut && !Translate(u"Language_" + Start).starts_with(u"Language_") ? Start : Given;
}
}

// Made for one change of one field and dropped after Run. Parser and Value are references, so both
// must outlive it.
class File__Analyze::Field_Rules
{
public:
    Field_Rules(File__Analyze& Owner, size_t Stream_Pos, Field_Ref Set_Field, const Text_String& Set_Value)
        : Parser(Owner)
        , Pos(Stream_Pos)
        , Field(Set_Field)
        , Value(Set_Value)
    {}
    void Run();

private:
    enum class Stage : uint8_t
    {
        Always,
        Human,     ///< not in the parser of a track, and only when texts for people are wanted
        Top_Level, ///< not in the parser of a track
    };
    struct Rule
    {
        Stage When;
        void (Field_Rules::*Apply)();
    };
    // Ties a rule to a field by its name, in each kind of Kinds. A kind that has no field of that
    // name gets no rule, and nothing reports it.
    struct Named_Rule
    {
        std::u16string_view Name;
        Kind_Set Kinds;
        Rule Action;
    };
    using Rules_By_Field = std::array<std::vector<std::vector<Rule>>, Stream_Kind_Count>;

    // They run before the texts that the measure asks for and, being Always, in the parser of a
    // track too.
    static const Named_Rule First_Rules[];
    // The order of rows is part of the result. A video BitRate first gets the texts of its measure
    // if it has one, then Bit_Rate_Tidy, then Bits_Per_Pixel_Derive, which therefore works with
    // the tidied rate.
    static const Named_Rule Rules[];
    static Rules_By_Field Rules_By_Field_Make();

    // Finds, in the kind of Field, the counterpart of a field that several kinds share.
    Field_Ref Generic(Generic_Field Which) const { return Generic_Field_Index(Field.Kind, Which); }
    // This is a reference, and a later Set or Erase may change the text behind it. A rule that
    // needs the old text after writing takes a copy first.
    const Text_String& Get(Field_Ref Which) const { return Parser.Stream_Field_Get(Pos, Which); }
    void Set(Field_Ref Which, const Field_Value& New) { Parser.Stream_Field_Set(Pos, Which, New, Replace); }
    void Erase(Field_Ref Which) { Parser.Stream_Field_Erase(Pos, Which); }

    void Pixel_Ratio_Derive();
    void Display_Ratio_Derive();
    void Display_Ratio_Name();
    void Commercial_Name_Follow();
    void Measure_Texts_Derive();
    void General_Lists_Follow() { Parser.General_Lists_Update(Pos, Field); }
    void Bit_Rate_Mode_Translate();
    void Encoder_Describe();
    // The text for people goes to Field + 1 here and in the similar rules below, so it must stand
    // directly after the raw value in the list of fields.
    void Matrix_Translate() { Set(Field + 1, Translate(u"Format_Settings_Matrix_", Value)); }
    void Frame_Rate_Mode_Translate() { Set(Field + 1, Translate(u"FrameRate_Mode_", Value)); }
    void Scan_Translate() { Set(Field + 1, Translate(u"Interlaced_", Value)); }
    void Interlacement_Translate();
    void General_Format_Follow();
    void Id_Describe() { Set(Field + 1, Value); }
    void Format_Describe();
    void Codec_Copy_Follow();
    void Codec_Describe();
    void Description_Tidy();
    void Bit_Rate_Tidy();
    void Video_Delay_Follow();
    void Delay_To_Video_Derive();
    void Delay_To_Video_Set(Stream_Kind Kind, size_t Track, const Text_String& Delay, const Text_String& Reference);
    void Size_Proportions_Follow();
    void Language_Describe();
    void Language_Texts_Set(const std::vector<Text_List>& Tags);
    void Service_Prefix_Remove();
    void Frame_Rate_Tidy();
    void Bits_Per_Pixel_Derive();
    void Channels_Assume();
    void Audio_Bit_Rate_Tidy() { Parser.Audio_Bit_Rate_Snap(Pos, Field); }

    File__Analyze& Parser;
    const size_t Pos;
    const Field_Ref Field;
    const Text_String& Value; ///< as given; the field may hold earlier ones before it
};

const File__Analyze::Field_Rules::Named_Rule File__Analyze::Field_Rules::First_Rules[] = {
    {u"DisplayAspectRatio", Video, {Stage::Always, &Field_Rules::Pixel_Ratio_Derive}},
    {u"PixelAspectRatio", Video, {Stage::Always, &Field_Rules::Display_Ratio_Derive}},
    {u"Format", Described, {Stage::Always, &Field_Rules::Commercial_Name_Follow}},
    {u"Format_Commercial_IfAny", Described, {Stage::Always, &Field_Rules::Commercial_Name_Follow}},
};

// Those of one field run in this order, after the texts that its measure asks for.
const File__Analyze::Field_Rules::Named_Rule File__Analyze::Field_Rules::Rules[] = {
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

// Goes through the fields of every kind and collects the rules whose name and kind fit:
// First_Rules, then the rule for the measure, then Rules. Run can then index by kind and field
// without comparing names.
File__Analyze::Field_Rules::Rules_By_Field File__Analyze::Field_Rules::Rules_By_Field_Make()
{
    Rules_By_Field Result;
    for (size_t Kind = 0; Kind < Stream_Kind_Count; ++Kind)
    {
        Result[Kind].resize(Library_Settings::Field_Count(Stream_Kind(Kind)));
        for (size_t Index = 0; Index < Result[Kind].size(); ++Index)
        {
            const Field_Ref Which(Stream_Kind(Kind), Index);
            const auto Append = [&](const Named_Rule& Named) {
                // The shift binds tighter than &, so this tests the bit of Kind in the set.
                if (Named.Kinds >> Kind & 1 && Named.Name == Library_Settings::Get().Field_Name(Which))
                    Result[Kind][Index].push_back(Named.Action);
            };
            std::for_each(std::begin(First_Rules), std::end(First_Rules), Append);
            if (!Library_Settings::Get().Field_Measure(Which).empty())
                Result[Kind][Index].push_back({Stage::Human, &Field_Rules::Measure_Texts_Derive});
            std::for_each(std::begin(Rules), std::end(Rules), Append);
        }
    }
    return Result;
}

void File__Analyze::Field_Rules::Run()
{
    // Made on the first call and kept, so the names and measures of the fields must be loaded by
    // then. The wish for human texts is read on each run instead, and a change of it takes effect
    // at once.
    static const auto By_Field = Rules_By_Field_Make();
    for (const auto& [When, Apply] : By_Field[Index_Of(Field.Kind)][Field.Index])
        if (When == Stage::Always ||
            (!Parser.Is_Subparser && (When == Stage::Top_Level || Library_Settings::Get().ReadByHuman_Read())))
            (this->*Apply)();
}

void File__Analyze::Field_Rules_Run(size_t Pos, Field_Ref Field, const Text_String& Value)
{
    Field_Rules(*this, Pos, Field, Value).Run();
}

void File__Analyze::Field_Rules::Pixel_Ratio_Derive()
{
    // Setting the pixel ratio calls Display_Ratio_Derive, and that one calls this. Each stops when
    // its target is filled, which ends the circle and keeps a ratio that was given.
    if (Value.empty() || !Get(Video_PixelAspectRatio).empty())
        return;
    const auto& Display = Get(Video_DisplayAspectRatio);
    // The field holds a rounded ratio, and the two common ones are taken exactly: 1.778 at
    // 1920x1080 gives a pixel ratio of 1, where the rounded number would give 1.0001.
    const auto Ratio = Display == u"1.778" ? 16.0f / 9 : Display == u"1.333" ? 4.0f / 3 : Display.Float32_Parse();
    const auto Width = Get(Video_Width).Float32_Parse();
    const auto Height = Get(Video_Height).Float32_Parse();
    if (Ratio != 0 && Width != 0 && Height != 0)
        Set(Video_PixelAspectRatio, Ratio / (Width / Height));
}

void File__Analyze::Field_Rules::Display_Ratio_Derive()
{
    if (Value.empty() || !Get(Video_DisplayAspectRatio).empty())
        return;
    // Snapped first, so that the rounding isn't carried on: 1.455 becomes 16/11, and 720x576 then
    // gives 1.25 * 1.4545 = 1.818. A width, height or ratio of 0 sets nothing.
    const auto Ratio = Pixel_Ratio_Snap(Get(Video_PixelAspectRatio).Float32_Parse());
    const auto Width = Get(Video_Width).Float32_Parse();
    const auto Height = Get(Video_Height).Float32_Parse();
    if (Ratio != 0 && Width != 0 && Height != 0)
        Set(Video_DisplayAspectRatio, Width / Height * Ratio);
}

void File__Analyze::Field_Rules::Display_Ratio_Name()
{
    if (Value.empty())
        return;
    const auto Ratio = Get(Field).Float32_Parse();
    const auto Found = std::find_if(std::begin(Display_Ratios), std::end(Display_Ratios),
        [Ratio](const auto& Known) { return Ratio > Known.Above && Ratio < Known.Below; });
    // A ratio outside the table is shown as its number.
    auto Name = Found == std::end(Display_Ratios) ? Text_String::Number_Make(Ratio) : Text_String(Found->Name);
    Name.Occurrences_Replace(u".", Translate(u"  Config_Text_FloatSeparator"));
    // French writes 16/9, but ratios to 1 such as 2.35:1 keep their colon.
    if (Translate(u"  Language_ISO639") == u"fr" && Name.find(u":1") == Text_None)
        Name.Occurrences_Replace(u":", u"/");
    Set(Field + 1, Name);
}

void File__Analyze::Field_Rules::Commercial_Name_Follow()
{
    // Format and Format_Commercial_IfAny both lead here and the later one wins, so a commercial
    // name given after the format replaces it.
    Set(Generic(Generic_Field::Format_Commercial), Value);
}

void File__Analyze::Field_Rules::Measure_Texts_Derive()
{
    // The leading space is part of the measure and of the comparison. Fields without a measure
    // don't get this rule, and a measure not named here is treated as a plain unit.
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

void File__Analyze::Field_Rules::Bit_Rate_Mode_Translate()
{
    auto Modes = Values_Split(Get(Field));
    for (auto& Mode : Modes)
        Mode = Translate(u"BitRate_Mode_" + Mode);
    const auto Joined = Modes.Text_Join();
    // The field may hold several modes, each translated by itself. If the joined text still begins
    // with the prefix, there was no translation, and the value is stored as given.
    Set(Field + 1, Joined.starts_with(u"BitRate_Mode_") ? Value : Joined);
}

void File__Analyze::Field_Rules::Encoder_Describe()
{
    // Each of the four source fields calls this, and the text is built anew from all that is
    // there, so they may arrive in any order. Name A, version 2 and date D give "A 2 (D)"; without
    // a name the library field is taken as it is.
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

void File__Analyze::Field_Rules::Interlacement_Translate()
{
    const auto Stored = Get(Field);
    // Values of three letters are looked up with the prefix, longer ones as they stand.
    const auto Name = Translate(Stored.size() == 3 ? Text_String(u"Interlaced_" + Stored) : Stored);
    Set(Field + 1, Name.empty() ? Stored : Name);
}

void File__Analyze::Field_Rules::General_Format_Follow()
{
    // The first format given fills an empty General format; those of later tracks leave it alone.
    if (!Value.empty() && Parser.Stream_Exists(Stream_Kind::General, 0) &&
        Parser.Stream_Field_Get(0, General_Format).empty())
        Parser.Stream_Field_Set(0, General_Format, Value);
}

void File__Analyze::Field_Rules::Format_Describe()
{
    auto& Settings = Library_Settings::Get();
    // A copy, since the calls of Set below write to the same stream while the text is still
    // needed. The numbers passed with it are columns of the format table.
    const auto Format = Get(Field);
    Set(Generic(Generic_Field::Format_Info), Settings.Format_Table_Lookup(Format, 5));
    Set(Generic(Generic_Field::Format_Url), Settings.Format_Table_Lookup(Format, 8));
    Set(Generic(Generic_Field::InternetMediaType), Settings.Format_Table_Lookup(Format, 7));
    if (Field.Kind != Stream_Kind::General)
        return;
    Set(General_Format_Extensions, Settings.Format_Table_Lookup(Value, 6));
    Set(General_Format_String, Value);
    Set(General_Codec, Value);
    // Set after General_Codec, whose own rule, Codec_Describe, writes the codec's text as well.
    // The other way round, a name from the codec table could replace the format.
    Set(General_Codec_String, Value);
}

void File__Analyze::Field_Rules::Codec_Copy_Follow()
{
    constexpr std::pair<General_Field, General_Field> Copies[] = {
        {General_Format_Info, General_Codec_Info},
        {General_Format_Url, General_Codec_Url},
        {General_Format_Extensions, General_Codec_Extensions},
        {General_Format_Settings, General_Codec_Settings},
    };
    // Written straight to the cell, so the copy sets off no rules of its own.
    for (const auto& [Source, Copy] : Copies)
        if (Field == Source)
            Parser.Field_Cell(Pos, Copy) = Value;
}

void File__Analyze::Field_Rules::Codec_Describe()
{
    auto& Settings = Library_Settings::Get();
    const auto Codec = Get(Field);
    // The table has codecs without an identifier too.
    const auto& Name = Codec.empty() ? Text_String::Empty() : Settings.Codec_Table_Lookup_By_Kind(Codec, 1, Field.Kind);
    // A codec that the table doesn't know is shown by its value as given. Menus collect the texts
    // of their codecs, where other kinds hold just the latest.
    Parser.Stream_Field_Set(Pos, Generic(Generic_Field::Codec_String), Name.empty() ? Value : Name,
        Field.Kind == Stream_Kind::Menu ? Field_Write::Append : Replace);
    // Nothing is known about the codec, so family, info and address are left as they were.
    if (Name.empty())
        return;
    const auto& Family = Settings.Codec_Table_Lookup_By_Kind(Codec, 4, Field.Kind);
    Parser.Stream_Field_Set_Named(Field.Kind, Pos, u"Codec/Family", Family, Replace);
    Set(Generic(Generic_Field::Codec_Info), Settings.Codec_Table_Lookup_By_Kind(Codec, 6, Field.Kind));
    Set(Generic(Generic_Field::Codec_Url), Settings.Codec_Table_Lookup_By_Kind(Codec, 7, Field.Kind));
}

void File__Analyze::Field_Rules::Description_Tidy()
{
    const auto Description = Generic(Generic_Field::CodecID_Description);
    // A description that only repeats the info just set is dropped.
    if (Get(Description) == Value)
        Erase(Description);
}

void File__Analyze::Field_Rules::Bit_Rate_Tidy()
{
    const auto Nominal = Generic(Generic_Field::BitRate_Nominal);
    const auto Nominal_Value = Get(Nominal);
    if (!Nearly_Equal(Get(Generic(Generic_Field::BitRate)), Nominal_Value, 0.03f))
        return;
    // Erased before the rate is set, because that runs this rule again: with the nominal still
    // there the two would be equal each time, and it would never end. A rate of 127000 with a
    // nominal of 128000 becomes 128000, since the two are less than 3 % apart.
    Erase(Nominal);
    Set(Generic(Generic_Field::BitRate), Nominal_Value);
}

void File__Analyze::Field_Rules::Video_Delay_Follow()
{
    // Delays are measured against the first video stream only. This covers the tracks whose delay
    // came before that of the video; Delay_To_Video_Derive covers those that come after, so the
    // order of the two doesn't matter.
    if (Pos != 0)
        return;
    for (const Field_Ref Delay : {Field_Ref(Audio_Delay), Field_Ref(Text_Delay)})
        for (size_t Track = 0; Track < Parser.Stream_Count_Query(Delay.Kind); ++Track)
            Delay_To_Video_Set(Delay.Kind, Track, Parser.Stream_Field_Get(Track, Delay), Value);
}

void File__Analyze::Field_Rules::Delay_To_Video_Derive()
{
    const auto& Reference = Parser.Stream_Field_Get(0, Video_Delay);
    if (!Reference.empty() && !Get(Field).empty())
        Delay_To_Video_Set(Field.Kind, Pos, Value, Reference);
}

void File__Analyze::Field_Rules::Delay_To_Video_Set(
    Stream_Kind Kind, size_t Track, const Text_String& Delay, const Text_String& Reference)
{
    if (Delay.empty())
        return;
    // Track minus video: 120 against 80 gives 40, and a track that begins earlier gets a negative
    // number. The subtraction is unsigned because extreme values from a file would overflow a
    // signed one, which is undefined; unsigned it wraps.
    const auto Difference = static_cast<int64_t>(
        static_cast<uint64_t>(Delay.Int64_Parse()) - static_cast<uint64_t>(Reference.Int64_Parse()));
    const bool Is_Audio = Kind == Stream_Kind::Audio;
    for (const auto Target : {Is_Audio ? Field_Ref(Audio_Video_Delay) : Field_Ref(Text_Video_Delay),
             Is_Audio ? Field_Ref(Audio_Video0_Delay) : Field_Ref(Text_Video0_Delay)})
    {
        Parser.Stream_Field_Set(Track, Target, Difference, Replace);
        // No text is shown for a difference of 0. The four cells after the field are cleared after
        // the Set, which may have filled them.
        for (size_t Row = 1; Difference == 0 && Row <= 4; ++Row)
            Parser.Field_Cell(Track, Target + Row).clear();
    }
}

void File__Analyze::Field_Rules::Size_Proportions_Follow()
{
    // The size texts are derived again with the size just given standing in as Input_Size.
    const auto Input_Size = std::exchange(Parser.Input_Size, Value.UInt64_Parse());
    for (const Field_Ref Size : {Field_Ref(Video_StreamSize), Field_Ref(Audio_StreamSize), Field_Ref(Text_StreamSize),
             Field_Ref(Image_StreamSize)})
        for (size_t Track = 0; Track < Parser.Stream_Count_Query(Size.Kind); ++Track)
            Parser.Size_Texts_Derive(Track, Size);
    // Must be put back: the reading loop uses Input_Size as the end of the input.
    Parser.Input_Size = Input_Size;
}

void File__Analyze::Field_Rules::Language_Describe()
{
    const auto Stored = Get(Field);
    auto Languages = Values_Split(Stored);
    std::vector<Text_List> Tags;
    for (auto& Language : Languages)
    {
        Text_List Tag;
        Tag.Delimiter = u"-";
        Tag.Quote.clear();
        // "ENG-US" is split at the hyphen, its first part becomes "en" and its second "us", which
        // are joined again as "en-us".
        Tag.Text_Split(Language);
        if (!Tag.empty())
            Tag[0] = Language_Code_Normalise(Tag[0]);
        if (Tag.size() > 1)
            Tag[1].Case_Lower();
        // An unknown language loses its region too, but its empty entry stays, so the places in
        // the list still match.
        if (!Tag.empty() && Language_Is_Unknown(Tag[0]))
            Tag.clear();
        Language = Tag.Text_Join();
        Tags.push_back(std::move(Tag));
    }

    // The normalised languages come back here, and stay.
    const auto Normalised = Languages.Text_Join();
    // The texts are written only in the second run, when nothing changes any more. Normalising a
    // result again must therefore give the same result, or the two would call each other without
    // end.
    if (Normalised != Stored)
        Set(Field, Normalised);
    else
        Language_Texts_Set(Tags);
}

void File__Analyze::Field_Rules::Language_Texts_Set(const std::vector<Text_List>& Tags)
{
    // Begun as copies of an empty split, so that they are joined with the same separator as the
    // field. Each tag adds one entry to every list, empty or not, which keeps the entries of the
    // lists side by side.
    Text_List Names = Values_Split({}), Codes2 = Names, Codes3 = Names, Full = Names;
    for (const auto& Tag : Tags)
    {
        const auto& Code = Tag.Item_Read(0);
        Names.push_back(Code.empty() ? Code : Translate(u"Language_", Code));
        if (Tag.size() > 1)
            Names.back().append(u" (").append(Text_String(Tag[1]).Case_Upper()).append(u")");
        const bool Short = Code.size() == 2;
        Codes2.push_back(Short ? Code : Text_String());
        // The tag "en", "us" gives the name "English (US)", the codes "en" and "eng", and "en-us"
        // in full. A language known by three letters only has neither the short code nor the full
        // text.
        Codes3.push_back(Code.size() == 3 ? Code : Library_Settings::Get().Language_Code_Long(Code));
        Full.push_back(Short ? Tag.Text_Join() : Text_String());
    }

    const auto Name = Names.Text_Join();
    const Text_String Texts[] = {Name, Name, Codes2.Text_Join(), Codes3.Text_Join(), Full.Text_Join()};
    // Chapters have the first of these fields only.
    const auto Count = std::min(std::size(Texts), Library_Settings::Field_Count(Field.Kind) - Field.Index - 1);
    // Written from the last to the first, so the name right after Field comes when the other texts
    // are in place. The test before the decrement keeps the unsigned index from wrapping.
    for (size_t Index = Count; Index-- > 0;)
        Set(Field + (Index + 1), Texts[Index]);
}

void File__Analyze::Field_Rules::Service_Prefix_Remove()
{
    // "fr:" and "fra:" before the name of a service say in which language it is.
    const auto& Stored = Get(Field);
    const auto Colon = Stored.find(u':');
    // "fr:Name" becomes "Name", while a text with " - " in it is left whole. The cell is changed
    // directly, so this rule isn't called again.
    if ((Colon == 2 || Colon == 3) && Stored.find(u" - ") == Text_None)
        Parser.Field_Cell(Pos, Field).erase(0, Colon + 1);
}

void File__Analyze::Field_Rules::Frame_Rate_Tidy()
{
    const bool Original = Field == Video_FrameRate_Original;
    const auto Nominal = Get(Video_FrameRate_Nominal);
    // A rate of 25.05 with a nominal of 25 is within 0.5 %, so the nominal is taken as the true
    // rate. It is erased first for the same reason as in Bit_Rate_Tidy: setting the rate comes
    // back here.
    if (!Original && Nearly_Equal(Get(Video_FrameRate), Nominal, 0.005f))
    {
        Erase(Video_FrameRate_Nominal);
        if (Field == Video_FrameRate)
            Set(Video_FrameRate, Nominal);
    }
    Parser.Frame_Rate_Snap(Pos, Field);
    // Compared after the snap, which may have made two rates equal that differed before.
    if (Get(Video_FrameRate_Nominal) == Get(Video_FrameRate))
        Erase(Video_FrameRate_Nominal);
    if (!Original && Get(Video_FrameRate_Original) == Get(Video_FrameRate))
        Erase(Video_FrameRate_Original);
}

void File__Analyze::Field_Rules::Bits_Per_Pixel_Derive()
{
    // Called for each field of the formula and does nothing until all are known. The nominal rate
    // stands in for a missing one: 1000000 bits at 1280x720 and 25 frames make 1000000 / 23040000
    // = 0.043.
    auto Bit_Rate = Get(Video_BitRate).Float32_Parse();
    if (Bit_Rate == 0)
        Bit_Rate = Get(Video_BitRate_Nominal).Float32_Parse();
    // Multiplied as floats, since the product of large sizes would overflow an int.
    const auto Pixels = static_cast<float>(Get(Video_Width).Int32_Parse()) *
                        static_cast<float>(Get(Video_Height).Int32_Parse()) * Get(Video_FrameRate).Float32_Parse();
    if (Bit_Rate != 0 && Pixels != 0)
        Set(Video_Bits__Pixel_Frame_, Bit_Rate / Pixels);
}

void File__Analyze::Field_Rules::Channels_Assume()
{
    // AMR and QCELP carry one channel.
    constexpr std::u16string_view Speech[] = {u"samr", u"sawb", u"7A21", u"7A22"};
    // Fills a gap only: a number of channels that is already there stays.
    if (Get(Audio_Channel_s_).empty() && std::find(std::begin(Speech), std::end(Speech), Value) != std::end(Speech))
        Set(Audio_Channel_s_, 1);
}
