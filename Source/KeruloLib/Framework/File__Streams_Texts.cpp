/*
 * Turns the raw numbers of a stream's fields into texts for people, and pulls measured rates onto
 * the nominal values they stand for. The derived texts stand at fixed distances behind their
 * source field, so Field + 1 and the following ones rely on the order of the field tables.
 * Generic_Fields lets the same code address a field such as the stream size in streams of
 * different kinds. Sizes, bit rates, durations and plain units each have a method that reads one
 * field and rewrites those behind it. The snapping methods change the source field itself, so
 * texts derived before them would show the old number.
 */
#include "KeruloLib/Framework/File__Streams.h"

#include <algorithm>
#include <span>

namespace
{
constexpr auto Replace = Field_Write::Replace;

/// The field of each kind; a Chapters stream has none of these.
constexpr Field_Ref Generic_Fields[][Stream_Kind_Count] = {
    {General_Format, Video_Format, Audio_Format, Text_Format, {}, Image_Format, Menu_Format},
    {General_Format_Info, Video_Format_Info, Audio_Format_Info, Text_Format_Info, {}, Image_Format_Info,
        Menu_Format_Info},
    {General_Format_Url, Video_Format_Url, Audio_Format_Url, Text_Format_Url, {}, Image_Format_Url, Menu_Format_Url},
    {General_Format_Commercial, Video_Format_Commercial, Audio_Format_Commercial, Text_Format_Commercial, {},
        Image_Format_Commercial, Menu_Format_Commercial},
    {General_Format_Commercial_IfAny, Video_Format_Commercial_IfAny, Audio_Format_Commercial_IfAny,
        Text_Format_Commercial_IfAny, {}, Image_Format_Commercial_IfAny, Menu_Format_Commercial_IfAny},
    {General_Format_Version, Video_Format_Version, Audio_Format_Version, Text_Format_Version, {}, Image_Format_Version,
        Menu_Format_Version},
    {General_Format_Profile, Video_Format_Profile, Audio_Format_Profile, Text_Format_Profile, {}, Image_Format_Profile,
        Menu_Format_Profile},
    {General_Format_Settings, Video_Format_Settings, Audio_Format_Settings, Text_Format_Settings, {}, {},
        Menu_Format_Settings},
    {General_InternetMediaType, Video_InternetMediaType, Audio_InternetMediaType, Text_InternetMediaType, {},
        Image_InternetMediaType, {}},
    {General_CodecID, Video_CodecID, Audio_CodecID, Text_CodecID, {}, Image_CodecID, Menu_CodecID},
    {General_CodecID_Info, Video_CodecID_Info, Audio_CodecID_Info, Text_CodecID_Info, {}, Image_CodecID_Info,
        Menu_CodecID_Info},
    {General_CodecID_Hint, Video_CodecID_Hint, Audio_CodecID_Hint, Text_CodecID_Hint, {}, Image_CodecID_Hint,
        Menu_CodecID_Hint},
    {General_CodecID_Url, Video_CodecID_Url, Audio_CodecID_Url, Text_CodecID_Url, {}, Image_CodecID_Url,
        Menu_CodecID_Url},
    {General_CodecID_Description, Video_CodecID_Description, Audio_CodecID_Description, Text_CodecID_Description, {},
        Image_CodecID_Description, Menu_CodecID_Description},
    {General_Codec, Video_Codec, Audio_Codec, Text_Codec, {}, Image_Codec, Menu_Codec},
    {General_Codec_String, Video_Codec_String, Audio_Codec_String, Text_Codec_String, {}, Image_Codec_String,
        Menu_Codec_String},
    {General_Codec_Info, Video_Codec_Info, Audio_Codec_Info, Text_Codec_Info, {}, Image_Codec_Info, Menu_Codec_Info},
    {General_Codec_Url, Video_Codec_Url, Audio_Codec_Url, Text_Codec_Url, {}, Image_Codec_Url, Menu_Codec_Url},
    {{}, Video_Codec_CC, Audio_Codec_CC, Text_Codec_CC, {}, {}, {}},
    {General_Duration, Video_Duration, Audio_Duration, Text_Duration, {}, {}, {}},
    {General_Duration_String, Video_Duration_String, Audio_Duration_String, Text_Duration_String, {}, {}, {}},
    {General_Duration_String1, Video_Duration_String1, Audio_Duration_String1, Text_Duration_String1, {}, {}, {}},
    {General_Duration_String2, Video_Duration_String2, Audio_Duration_String2, Text_Duration_String2, {}, {}, {}},
    {General_Duration_String3, Video_Duration_String3, Audio_Duration_String3, Text_Duration_String3, {}, {}, {}},
    {{}, Video_BitRate_Mode, Audio_BitRate_Mode, Text_BitRate_Mode, {}, {}, {}},
    {{}, Video_BitRate_Mode_String, Audio_BitRate_Mode_String, Text_BitRate_Mode_String, {}, {}, {}},
    {{}, Video_BitRate, Audio_BitRate, Text_BitRate, {}, {}, {}},
    {{}, Video_BitRate_String, Audio_BitRate_String, Text_BitRate_String, {}, {}, {}},
    {{}, Video_BitRate_Minimum, Audio_BitRate_Minimum, Text_BitRate_Minimum, {}, {}, {}},
    {{}, Video_BitRate_Minimum_String, Audio_BitRate_Minimum_String, Text_BitRate_Minimum_String, {}, {}, {}},
    {{}, Video_BitRate_Nominal, Audio_BitRate_Nominal, Text_BitRate_Nominal, {}, {}, {}},
    {{}, Video_BitRate_Nominal_String, Audio_BitRate_Nominal_String, Text_BitRate_Nominal_String, {}, {}, {}},
    {{}, Video_BitRate_Maximum, Audio_BitRate_Maximum, Text_BitRate_Maximum, {}, {}, {}},
    {{}, Video_BitRate_Maximum_String, Audio_BitRate_Maximum_String, Text_BitRate_Maximum_String, {}, {}, {}},
    {General_StreamSize, Video_StreamSize, Audio_StreamSize, Text_StreamSize, {}, Image_StreamSize, {}},
    {General_StreamSize_String, Video_StreamSize_String, Audio_StreamSize_String, Text_StreamSize_String, {},
        Image_StreamSize_String, {}},
    {General_StreamSize_String1, Video_StreamSize_String1, Audio_StreamSize_String1, Text_StreamSize_String1, {},
        Image_StreamSize_String1, {}},
    {General_StreamSize_String2, Video_StreamSize_String2, Audio_StreamSize_String2, Text_StreamSize_String2, {},
        Image_StreamSize_String2, {}},
    {General_StreamSize_String3, Video_StreamSize_String3, Audio_StreamSize_String3, Text_StreamSize_String3, {},
        Image_StreamSize_String3, {}},
    {General_StreamSize_String4, Video_StreamSize_String4, Audio_StreamSize_String4, Text_StreamSize_String4, {},
        Image_StreamSize_String4, {}},
    {General_StreamSize_String5, Video_StreamSize_String5, Audio_StreamSize_String5, Text_StreamSize_String5, {},
        Image_StreamSize_String5, {}},
    {General_StreamSize_Proportion, Video_StreamSize_Proportion, Audio_StreamSize_Proportion,
        Text_StreamSize_Proportion, {}, Image_StreamSize_Proportion, {}},
};
// The rows are indexed by the value of Generic_Field, so they must stand in its order. This checks
// only their number: two swapped rows would still compile.
static_assert(std::size(Generic_Fields) == static_cast<size_t>(Generic_Field::StreamSize_Proportion) + 1);

/// A number that stands for a nominal value when it lies between two bounds.
struct Nominal_Value
{
    uint32_t Target;
    uint32_t From;
    uint32_t To;

    constexpr Nominal_Value(uint32_t Value, uint32_t First, uint32_t Last)
        : Target(Value)
        , From(First)
        , To(Last)
    {}
    // Two percent to either side: 64000 / 50 is 1280, which gives 62720 to 65280. Dividing first
    // keeps the products small, and it is exact for the plain numbers in the tables below, which
    // are multiples of 50. The constructor isn't explicit, so that a table can list a plain
    // number.
    constexpr Nominal_Value(uint32_t Value)
        : Nominal_Value(Value, Value / 50 * 49, Value / 50 * 51)
    {}
};

// The low rates have wider bounds of their own, as two percent of 8000 would be only 160. The
// ranges don't overlap, so the order of the entries doesn't affect the result.
constexpr Nominal_Value Mpeg_Bit_Rates[] = {{8000, 7500, 8500}, {16000, 15000, 17000}, {24000, 23000, 25000},
    {32000, 31000, 33000}, {40000, 38000, 42000}, {48000, 46000, 50000}, {56000, 54000, 58000}, 64000, 80000, 96000,
    112000, 128000, 160000, 192000, 224000, 256000, 288000, 320000, 352000, 384000, 416000, 448000};
constexpr Nominal_Value Ac3_Bit_Rates[] = {{32000, 31000, 33000}, {40000, 39000, 41000}, {48000, 46000, 50000},
    {56000, 54000, 58000}, 64000, 80000, 96000, 112000, 128000, 160000, 192000, 224000, 256000, 320000, 384000, 448000,
    512000, 576000, 640000};
// The range of 1411200 is given by hand: it starts a little lower than two percent would, at
// 1379840 instead of 1382976, and still ends before that of 1472000 begins at 1442560.
constexpr Nominal_Value Dts_Bit_Rates[] = {{32000, 31000, 33000}, {56000, 54000, 58000}, 64000, 96000, 112000, 128000,
    192000, 224000, 256000, 320000, 384000, 448000, 512000, 576000, 640000, 768000, 960000, 1024000, 1152000, 1280000,
    1344000, {1411200, 1379840, 1439424}, 1472000, 1536000, 1920000, 2048000, 3072000, 3840000};
constexpr Nominal_Value Aac_Bit_Rates[] = {{48000, 46000, 50000}, 66150, 72000, 96000, 132300, 144000, 192000, 264600,
    288000, 352800, 384000, 529200, 576000, 661500};
constexpr Nominal_Value Pcm_Bit_Rates[] = {64000, 88200, 128000, 176400, 192000, 256000, 352800, 384000, 512000, 705600,
    768000, 1024000, 1152000, 1411200, 1536000};
constexpr Nominal_Value Adpcm_Bit_Rates[] = {
    {44100, 42000, 46000}, 64000, 88200, 128000, 176400, 192000, 256000, 352800, 384000};

/// Above the first bound, up to the second.
constexpr struct
{
    // Neighbouring ranges may share a bound, which belongs to the lower one: 23.988 becomes
    // 23.976, while anything above it up to 24.012 becomes 24.
    double Above;
    double To;
    double Target;
} Frame_Rates[] = {
    {9.99, 10.01, 10},
    {14.99, 15.01, 15},
    {23.964, 23.988, 23.976},
    {23.988, 24.012, 24},
    {24.988, 25.012, 25},
    {29.955, 29.985, 29.97},
    {29.985, 30.015, 30},
    {47.928, 47.976, 47.952},
    {47.976, 48.024, 48},
    {49.976, 50.024, 50},
    {59.91, 59.97, 59.94},
    {59.97, 60.03, 60},
};

/// The family of sampling rates of the compact disc doesn't round to whole thousands.
constexpr std::pair<uint32_t, std::u16string_view> Disc_Rates[] = {{11024, u"11.024"}, {11025, u"11.025"},
    {22050, u"22.05"}, {44100, u"44.1"}, {66150, u"66.15"}, {88200, u"88.2"}, {132300, u"132.3"}, {176400, u"176.4"},
    {264600, u"264.6"}, {352800, u"352.8"}, {529200, u"529.2"}, {705600, u"705.6"}, {1411200, u"1411.2"}};

/// A rate with its unit: "48.0 KHz".
Text_String Rate_Text(uint64_t Rate, const Text_String& Measure)
{
    const auto Scaled = [&Measure](const Text_String& Number, char16_t Scale) {
        auto Unit = Measure;
        // The scale goes behind the first character of the measure, so " Hz" becomes " KHz". The
        // measure must therefore begin with its blank.
        Unit.insert(1, 1, Scale);
        return Library_Settings::Get().Number_With_Unit(Number, Unit, true);
    };
    // Only exact rates are found here. Without the table 176400 would fall to the rule for
    // thousands below, which gives no decimals above 100,000, and would lose its .4.
    const auto Disc_Rate = std::find_if(
        std::begin(Disc_Rates), std::end(Disc_Rates), [Rate](const auto& Known) { return Known.first == Rate; });
    if (Disc_Rate != std::end(Disc_Rates))
        return Scaled(Disc_Rate->second, u'K');
    if (Rate <= 10'000)
        return Library_Settings::Get().Number_With_Unit(Text_String::Number_Make(Rate), Measure, true);
    // One decimal up to 100,000 and none above: 48000 gives 48.0 and 128000 gives 128. The step to
    // millions comes only after 10,000,000, so that rates of a few millions are still told in
    // thousands.
    if (Rate <= 10'000'000)
        return Scaled(Text_String::Number_Make(static_cast<float>(Rate) / 1000, Rate <= 100'000 ? 1 : 0), u'K');
    return Scaled(Text_String::Number_Make(static_cast<float>(Rate) / 1'000'000, Rate <= 100'000'000 ? 1 : 0), u'M');
}
}

Field_Ref File__Streams::Generic_Field_Index(Stream_Kind Kind, Generic_Field Field)
{
    // A stream without a kind has no column in the table, so it is answered before the lookup. A
    // field that a kind doesn't have comes back as the same empty reference.
    return Kind == Stream_Kind::None ? Field_Ref() : Generic_Fields[static_cast<size_t>(Field)][Index_Of(Kind)];
}

Text_List File__Streams::Values_Split(const Text_String& Text)
{
    Text_List Values;
    // Delimiter and Quote govern the split, so both are set before it.
    Values.Delimiter = Value_Separator;
    Values.Quote.clear();
    Values.Text_Split(Text);
    return Values;
}

// Writes the texts of a size at one to four digits, and for a stream's size its share of the file.
// 1,536,000 bytes are scaled twice to 1.4648, which gives 1 MiB, 1.5 MiB, 1.46 MiB and 1.465 MiB.
// Field + 1 gets the version with three digits, followed by the share where there is one.
void File__Streams::Size_Texts_Derive(size_t Pos, Field_Ref Field)
{
    const auto& Text = Stream_Field_Get(Pos, Field);
    if (Text.empty())
        return;
    const auto Size = static_cast<float>(Text.Int64_Parse());
    auto Scaled = Size;
    size_t Scale = 0;
    for (; Scaled >= 1024; ++Scale)
        Scaled /= 1024;
    constexpr std::u16string_view Units[] = {u" Byte", u" KiB", u" MiB", u" GiB", u" TiB"};
    const Text_String Unit = Units[std::min<size_t>(Scale, 4)];
    const auto Size_Text = [&](int Decimals) {
        return Library_Settings::Get().Number_With_Unit(Text_String::Number_Make(Scaled, Decimals), Unit, Scale != 0);
    };

    // From one to four digits, as far as the scale gives them. Bytes are whole.
    const auto Digits = [Scaled, Scale](int Wanted) {
        // The digits before the point are taken off those wanted: for 14.6 with three wanted, one
        // decimal is left. The clamp covers numbers that have more digits before the point than
        // wanted, such as 150 with two.
        return Scale ? std::clamp(Wanted - (Scaled >= 100 ? 3 : Scaled >= 10 ? 2 : 1), 0, 3) : 0;
    };
    const auto Short = Size_Text(Digits(3));
    Stream_Field_Set(Pos, Field + 2, Size_Text(0), Replace);
    Stream_Field_Set(Pos, Field + 3, Size_Text(Digits(2)), Replace);
    Stream_Field_Set(Pos, Field + 4, Short, Replace);
    Stream_Field_Set(Pos, Field + 5, Size_Text(Digits(4)), Replace);

    auto Summary = Short;
    // A share makes sense only for the size of the stream itself, not for other sizes that pass
    // through here. The size of the input must be known, and it must not be zero because it is the
    // divisor.
    if (Input_Size != 0 && Input_Size != Unknown && Field == Generic_Field_Index(Field.Kind, Generic_Field::StreamSize))
    {
        const auto Whole = static_cast<float>(Input_Size);
        const auto Percent = Size * 100 / Whole;
        // A stream that seems larger than its file gets no share, and its summary stays the plain
        // size. With 1,536,000 of 6,144,000 bytes the proportion is 0.25 and the summary reads
        // 1.46 MiB (25%).
        if (Percent <= 100)
        {
            Stream_Field_Set(Pos, Generic_Field_Index(Field.Kind, Generic_Field::StreamSize_Proportion),
                Text_String::Number_Make(Size / Whole, 5), Replace);
            Summary.append(u" (").append(Text_String::Number_Make(Percent, 0)).append(u"%)");
            Stream_Field_Set(Pos, Field + 6, Summary, Replace);
        }
    }
    Stream_Field_Set(Pos, Field + 1, Summary, Replace);
}

void File__Streams::Rate_Texts_Derive(size_t Pos, Field_Ref Field)
{
    const auto Rates = Values_Split(Stream_Field_Get(Pos, Field));
    const auto& Measure = Library_Settings::Get().Field_Measure(Field);
    // The loop writes without Replace, one text for each item, so the field must be empty before
    // it starts.
    Stream_Field_Erase(Pos, Field + 1);
    for (const auto& Item : Rates)
    {
        const auto Rate = Item.UInt64_Parse();
        // An item that parses as zero is taken for a word and translated instead of being given a
        // unit.
        Stream_Field_Set(
            Pos, Field + 1, Rate ? Rate_Text(Rate, Measure) : Library_Settings::Get().Value_Translate(Item));
    }
}

// Writes a duration in milliseconds as a short text, a long one and one made by
// Duration_Signed_Make. With untranslated units 3,725,040 gives 1h 2mn and 1h 2mn 5s 40ms. For
// zero both the short and the long text are empty.
void File__Streams::Duration_Texts_Derive(size_t Pos, Field_Ref Field)
{
    // Held in 64 bits although 32 are parsed, so that even the lowest negative number can be
    // negated.
    const int64_t Duration = Stream_Field_Get(Pos, Field).Int32_Parse();
    const auto Length = Duration < 0 ? -Duration : Duration;

    const std::pair<int64_t, std::u16string_view> Parts[] = {
        {Length / 3'600'000, u"h"}, {Length / 60'000 % 60, u"mn"}, {Length / 1000 % 60, u"s"}, {Length % 1000, u"ms"}};
    Text_String Long, Short;
    for (const auto& [Number, Unit] : Parts)
    {
        // Only leading zeros are skipped. Once a part is there the zeros behind it stay, so
        // 3,600,500 gives 1h 0mn 0s 500ms.
        if (Number == 0 && Long.empty())
            continue;
        const auto Part = Text_String::Number_Make(Number) + Library_Settings::Get().Value_Translate(Unit);
        // Parts are added while the text is shorter than five characters, which usually leaves
        // two: 1h is followed by 2mn, and then the text is long enough. The length is that of the
        // translated units, so another language may stop earlier.
        if (Short.size() < 5)
            Short.append(Short.empty() ? u"" : u" ").append(Part);
        Long.append(Long.empty() ? u"" : u" ").append(Part);
    }
    // The sign comes last, because the loop tells by an empty text whether a part is the first and
    // measures the short one.
    if (Duration < 0)
    {
        Long.insert(0, u"-");
        Short.insert(0, u"-");
    }
    Stream_Field_Set(Pos, Field + 1, Short, Replace);
    Stream_Field_Set(Pos, Field + 2, Long, Replace);
    Stream_Field_Set(Pos, Field + 3, Short, Replace);
    Stream_Field_Set(Pos, Field + 4, Text_String::Duration_Signed_Make(Duration), Replace);
}

void File__Streams::Translated_Text_Derive(size_t Pos, Field_Ref Field)
{
    Stream_Field_Set(Pos, Field + 1, Library_Settings::Get().Value_Translate(Stream_Field_Get(Pos, Field)), Replace);
}

void File__Streams::Unit_Texts_Derive(size_t Pos, Field_Ref Field)
{
    const auto Values = Values_Split(Stream_Field_Get(Pos, Field));
    const auto& Measure = Library_Settings::Get().Field_Measure(Field);
    // As with the rates, the old text must go before the loop adds one item after another.
    Stream_Field_Erase(Pos, Field + 1);
    for (const auto& Value : Values)
        Stream_Field_Set(Pos, Field + 1, Library_Settings::Get().Number_With_Unit(Value, Measure));
}

// Replaces a measured frame rate by the standard one whose range holds it: 23.98 becomes 23.976. A
// field with several values stays as it is, since it can't be read as one number.
void File__Streams::Frame_Rate_Snap(size_t Pos, Field_Ref Field)
{
    const auto& Text = Stream_Field_Get(Pos, Field);
    if (Text.find(Value_Separator) != Text_None)
        return;
    const auto Rate = Text.Float64_Parse();
    const auto Known = std::find_if(std::begin(Frame_Rates), std::end(Frame_Rates),
        [Rate](const auto& Range) { return Rate > Range.Above && Rate <= Range.To; });
    // A rate that already equals its target isn't written again, so its text keeps the form it
    // had.
    if (Known != std::end(Frame_Rates) && Known->Target != Rate)
        Stream_Field_Set(Pos, Field, Known->Target, Replace);
}

namespace
{
/// The standard bit rates of what an audio codec belongs to.
std::span<const Nominal_Value> Bit_Rates_Of(
    const Text_String& Codec, const Text_String& Codec_Name, const Text_String& Format)
{
    // The order of the tests decides. A codec whose family begins with MPEG- gets the MPEG rates
    // even if its name begins with AAC. The PCM test compares beginnings, so ADPCM passes it and
    // reaches its own test below. A codec that matches nothing gets an empty list, with which no
    // rate is changed.
    auto& Settings = Library_Settings::Get();
    const auto& Family = Settings.Codec_Table_Lookup_By_Kind(Codec, 4, Stream_Kind::Audio);
    const auto& Name = Settings.Codec_Table_Lookup_By_Kind(Codec, 1, Stream_Kind::Audio);
    if (Family.starts_with(u"MPEG-") || Codec_Name.starts_with(u"MPEG-"))
        return Mpeg_Bit_Rates;
    if (Name.starts_with(u"AC3"))
        return Ac3_Bit_Rates;
    if (Name.starts_with(u"DTS"))
        return Dts_Bit_Rates;
    if (Name.starts_with(u"AAC"))
        return Aac_Bit_Rates;
    if (Codec == u"PCM" || Codec == u"QDM2" || Name.starts_with(u"PCM"))
        return Pcm_Bit_Rates;
    if (Name.starts_with(u"ADPCM") || Name.starts_with(u"U-Law") || Family == u"ADPCM" || Family == u"U-Law" ||
        Format == u"ADPCM")
        return Adpcm_Bit_Rates;
    return {};
}
}

// Moves an audio bit rate to the standard one of its codec: for an MPEG codec 127,500 lies between
// 125,440 and 130,560 and becomes 128,000. An empty field or one with several values is left
// alone.
void File__Streams::Audio_Bit_Rate_Snap(size_t Pos, Field_Ref Field)
{
    const auto& Text = Stream_Field_Get(Pos, Field);
    if (Text.empty() || Text.find(Value_Separator) != Text_None)
        return;
    const auto Known = Bit_Rates_Of(Stream_Field_Get(Pos, Audio_Codec), Stream_Field_Get(Pos, Audio_Codec_String),
        Stream_Field_Get(Pos, Audio_Format));
    // Only the MPEG table is exempt for variable rates, whose average may lie near a standard rate
    // by chance. The comparison of addresses works because Bit_Rates_Of returns a view of the
    // table itself and not a copy.
    if (Known.data() == Mpeg_Bit_Rates && Stream_Field_Get(Pos, Audio_BitRate_Mode) == u"VBR")
        return;
    const auto Rate = Text.UInt32_Parse();
    const auto Nominal = std::find_if(
        Known.begin(), Known.end(), [Rate](const auto& Range) { return Rate >= Range.From && Rate <= Range.To; });
    if (Nominal != Known.end() && Nominal->Target != Rate)
        Stream_Field_Set(Pos, Field, Nominal->Target, Replace);
}

// Fills the format fields of a stream from the table entry of its codec identifier. An identifier
// without a format name in the table serves as the format itself.
void File__Streams::Codec_Id_Fill(const Text_String& Id, Stream_Place Place, CodecID_Family Family)
{
    const auto Cell = [&](size_t Column) {
        Text_String Value = Library_Settings::Get().CodecID_Table_Lookup(Place.Kind, Family, Id, Column);
        return Value.Right_Strip(u' '); // "fl32" is called "PCM "
    };
    // The pairs own their texts, so each lookup with Id is finished before the first field is
    // written.
    const std::pair<Generic_Field, Text_String> Values[] = {
        {Generic_Field::CodecID, Id},
        {Generic_Field::Format, Cell(1).empty() ? Id : Cell(1)},
        {Generic_Field::CodecID_Info, Cell(3)},
        {Generic_Field::CodecID_Hint, Cell(2)},
        {Generic_Field::CodecID_Url, Cell(4)},
        {Generic_Field::Format_Version, Cell(6)},
        {Generic_Field::Format_Profile, Cell(5)},
    };
    // The identifier may be a stored field, which the first of these moves.
    const bool Ten_Bits = Place.Kind == Stream_Kind::Video && (Id == u"v210" || Id == u"V210");
    for (const auto& [Field, Value] : Values)
        Stream_Field_Set(Place, Field, Value, Replace);
    // The identifier alone tells the depth here, as v210 is a format with ten bits for each
    // sample.
    if (Ten_Bits)
        Stream_Field_Set(Place.Pos, Video_Resolution, 10);
}
