/*
 * Writes the MPEG-7 description of an analysis as XML text. Mpeg7_Document_Build creates a
 * Mpeg7_Document, lets Write produce the text, then converts the line ends and applies the
 * replacements of the settings. The section methods append to one shared Output through one
 * writer, so the order of their calls is the order of the elements, and each Begin needs its End.
 * Values come from Document_Source, while Mpeg7_Terms supplies the numeric codes and names of the
 * classification terms.
 */
#include "KeruloLib/Export/Mpeg7_Document.h"

#include "KeruloLib/Export/Mpeg7_Terms.h"
#include "KeruloLib/Settings/Library_Settings.h"
#include "TobalLib/Xml_Writer.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace
{
constexpr std::string_view Language = " xml:lang=\"en\"";

std::string Attribute(std::string_view Name, std::string_view Value)
{
    return Xml_Writer::Attribute(Name, Value);
}
// Leaves the whole attribute out when there is no value, so that results can be joined and tested
// for being empty.
std::string Attribute_If_Set(std::string_view Name, std::string_view Value)
{
    return Value.empty() ? std::string() : Attribute(Name, Value);
}

// Scheme "RoleCS" and Id "AUTHOR" give an href of "urn:mpeg:mpeg7:cs:RoleCS:2001:AUTHOR".
std::string Term_Reference(std::string_view Scheme, const std::string& Id)
{
    return Attribute("href", std::string("urn:mpeg:mpeg7:cs:").append(Scheme).append(":2001:").append(Id));
}

/// Days, hours, minutes and seconds of a count of units, and the units left over.
struct Clock
{
    uint64_t Days, Hours, Minutes, Seconds, Units;

    // Rate is the number of units in a second. It must not be 0, and Rate * 86400 must fit in 64
    // bits. A count of 93784500 at rate 1000 gives 1 day, 2 hours, 3 minutes, 4 seconds and 500
    // units.
    Clock(uint64_t Count, uint64_t Rate)
        : Days(Count / (Rate * 86400))
        , Hours(Count / (Rate * 3600) % 24)
        , Minutes(Count / (Rate * 60) % 60)
        , Seconds(Count / Rate % 60)
        , Units(Count % Rate)
    {}
};

std::string Number(uint64_t Value)
{
    return Text_String::Number_Make(Value).Utf8_Encode();
}
// Pads 7 to "07"; a value of more than two digits is kept whole.
std::string Two_Digits(uint64_t Value)
{
    return (Value < 10 ? "0" : "") + Number(Value);
}

// Serves for one document: Write moves the text out of the object, so it is to be called once.
class Mpeg7_Document
{
public:
    explicit Mpeg7_Document(Nested_Analysis& Analysis)
        : Source(Analysis)
    {}

    std::string Write();

private:
    void Metadata_Write(const std::string& Time);
    void Creation_Write();
    void Creators_Write();
    void Content_Write();
    void Media_Format_Write();
    void Term_Write(std::string_view Name, const std::string& Reference, std::string_view Text);
    template<class Function>
    void Nested_Terms_Write(std::string_view Name, const std::string& Reference, const std::string& Attributes,
        uint32_t Code, Function Text);
    void FileFormat_Write();
    void VisualCoding_Write(size_t Pos);
    void ColorSampling_Write();
    void AudioCoding_Write(size_t Pos);
    void Media_Time_Write();

    std::string BitRate_Variable() const;
    std::string Coding_Hints(const Text_String& Gop) const;
    std::string Time_Point() const;
    std::string Duration() const;

    void Value_Write(std::string_view Name, Field_Ref Field, std::string_view Attributes = {})
    {
        Xml.Element(Name, Source.Value(Field), Attributes);
    }

    Document_Source Source;
    // Must stay before Xml, since members are initialised in the order of their declaration and
    // Xml is built on this string.
    std::string Output;
    Xml_Writer Xml{Output, 0, true};
};

std::string Mpeg7_Document::Write()
{
    // Read once, so that the comment at the top and the CreationTime element show the same moment.
    const auto Time = Document_Date_Now("+00:00");
    constexpr std::string_view Schema = "urn:mpeg:mpeg7:schema:2004";
    constexpr std::string_view Schema_Location =
        "urn:mpeg:mpeg7:schema:2004 "
        "http://standards.iso.org/ittf/PubliclyAvailableStandards/MPEG-7_schema_files/mpeg7-v2.xsd";

    Xml.Line("<?xml version=\"1.0\" encoding=\"UTF-8\"?>");
    Xml.Line("<!-- Generated at " + Time + " by " + Library_Settings::Version_Text().Utf8_Encode() + " -->");
    Xml.Begin("mpeg7:Mpeg7", Attribute("xmlns", Schema) + Attribute("xmlns:xsi", Schema_Instance_Namespace) +
                                 Attribute("xmlns:mpeg7", Schema) + Attribute("xsi:schemaLocation", Schema_Location));
    Metadata_Write(Time);
    constexpr Field_Ref Titles[] = {
        General_Movie, General_Track, General_Album, General_Encoded_Library, General_Performer};
    // The creation section needs at least one of these five fields. The other fields that
    // Creators_Write reads don't open it by themselves.
    if (std::ranges::any_of(Titles, [this](Field_Ref Field) { return !Source.Text(Field).empty(); }))
        Creation_Write();
    Content_Write();
    Xml.End();
    // Output is a member, so a plain return would copy it; the move spares that.
    return std::move(Output);
}

void Mpeg7_Document::Metadata_Write(const std::string& Time)
{
    auto Name = Source.Value(General_FileName);
    // The dot is added only with an extension: "clip" and "mov" give "clip.mov", "clip" alone
    // stays as it is.
    if (const auto Extension = Source.Value(General_FileExtension); !Extension.empty())
        Name.append(".").append(Extension);

    Xml.Begin("mpeg7:DescriptionMetadata");
    if (!Name.empty())
        Xml.Element("mpeg7:PrivateIdentifier", Name);
    Xml.Element("mpeg7:CreationTime", Time);
    Xml.Begin("mpeg7:Instrument");
    Xml.Begin("mpeg7:Tool");
    Xml.Element("mpeg7:Name", Library_Settings::Version_Text().Utf8_Encode());
    Xml.End();
    Xml.End();
    Xml.End();
}

void Mpeg7_Document::Creation_Write()
{
    Xml.Begin("mpeg7:Description", Attribute("xsi:type", "CreationDescriptionType"));
    Xml.Begin("mpeg7:CreationInformation");
    Xml.Begin("mpeg7:Creation");

    const auto Song = Attribute("type", "songTitle");
    if (!Source.Text(General_Movie).empty())
        Value_Write("mpeg7:Title", General_Movie, Song);
    if (!Source.Text(General_Track).empty())
        Value_Write("mpeg7:Title", General_Title, Song);
    if (!Source.Text(General_Album).empty())
        Value_Write("mpeg7:Title", General_Album, Attribute("type", "albumTitle"));
    Creators_Write();
    if (!Source.Text(General_Encoded_Library).empty())
    {
        Xml.Begin("mpeg7:CreationTool");
        Xml.Begin("mpeg7:Tool");
        Value_Write("mpeg7:Name", General_Encoded_Library);
        Xml.End();
        Xml.End();
    }

    // Closes Creation, CreationInformation and Description, in this order.
    Xml.End();
    Xml.End();
    Xml.End();
}

void Mpeg7_Document::Creators_Write()
{
    // The order of this table is the order of the Creator elements. A field is written as one name
    // under its role, even if its text lists several people.
    constexpr std::pair<Field_Ref, std::string_view> Roles[] = {
        {General_WrittenBy, "AUTHOR"},
        {General_Performer, "PERFORMER"},
        {General_ExecutiveProducer, "EXECUTIVE-PRODUCER"},
        {General_Producer, "PRODUCER"},
        {General_Director, "PRODUCER"},
        {General_Composer, "COMPOSER"},
        {General_CostumeDesigner, "COSTUME-SUPERVISOR"},
        {General_ProductionDesigner, "PRODUCTION-DESIGNER"},
        {General_Publisher, "PUBLISHER"},
        {General_DistributedBy, "DISTRIBUTOR"},
    };
    for (const auto& [Field, Role] : Roles)
    {
        if (Source.Text(Field).empty())
            continue;
        Xml.Begin("mpeg7:Creator");
        Xml.Line("<mpeg7:Role" + Term_Reference("RoleCS", std::string(Role)) + "/>");
        Xml.Begin("mpeg7:Agent", Attribute("xsi:type", "PersonGroupType"));
        Value_Write("mpeg7:Name", Field);
        Xml.End();
        Xml.End();
    }
}

void Mpeg7_Document::Content_Write()
{
    // The same word names the element and, with "Type" added, its xsi:type, so both change
    // together: "Video" would give mpeg7:Video within a content of type "VideoType".
    const std::string Type(Mpeg7_Terms::Content_Type(Source));
    Xml.Begin("mpeg7:Description", Attribute("xsi:type", "ContentEntityType"));
    Xml.Begin("mpeg7:MultimediaContent", Attribute("xsi:type", Type + "Type"));
    Xml.Begin("mpeg7:" + Type);
    Xml.Begin("mpeg7:MediaInformation");
    Xml.Begin("mpeg7:MediaProfile");
    Media_Format_Write();
    // Read from the first video stream only; without GOP settings there the hints are left out.
    if (const auto Gop = Source.Text(Video_Format_Settings_GOP); !Gop.empty())
    {
        Xml.Begin("mpeg7:MediaTranscodingHints");
        Xml.Line("<mpeg7:CodingHints" + Coding_Hints(Gop) + "/>");
        Xml.End();
    }
    // MediaProfile and MediaInformation have to be closed here, as MediaTime stands beside them
    // and not within.
    Xml.End();
    Xml.End();
    // One single stream of either kind is enough. With two videos and one sound the time is still
    // written, and Duration then counts the samples of the sound.
    if (Source.Count(Stream_Kind::Video) == 1 || Source.Count(Stream_Kind::Audio) == 1)
        Media_Time_Write();
    Xml.End();
    Xml.End();
    Xml.End();
}

void Mpeg7_Document::Media_Format_Write()
{
    Xml.Begin("mpeg7:MediaFormat");

    // Codes from First_Own_Code on aren't part of the standard's scheme, so they refer to a scheme
    // under a URN of their own.
    const auto Content = Mpeg7_Terms::Content_Code(Source);
    Term_Write("mpeg7:Content",
        Content < Mpeg7_Terms::First_Own_Code
            ? Term_Reference("ContentCS", Mpeg7_Terms::Id(Content))
            : Attribute("href", "urn:x-mpeg7-kerulo:cs:ContentCS:2009:" + Mpeg7_Terms::Id(Content)),
        Mpeg7_Terms::Content_Name(Content));
    if (!Source.Text(General_Format).empty())
        FileFormat_Write();
    Value_Write("mpeg7:FileSize", General_FileSize);
    if (!Source.Text(Video_Standard).empty())
    {
        const auto System = Mpeg7_Terms::System_Code(Source);
        // A code of 0 means that no term fits: the reference is dropped, but the name is still
        // written.
        Term_Write("mpeg7:System", System ? Term_Reference("SystemCS", Mpeg7_Terms::Id(System)) : std::string(),
            Mpeg7_Terms::System_Name(System));
    }
    // The variable attribute is missing when BitRate_Variable can't decide.
    if (!Source.Text(General_OverallBitRate).empty())
        Value_Write("mpeg7:BitRate", General_OverallBitRate, Attribute_If_Set("variable", BitRate_Variable()));
    for (size_t Pos = 0; Pos < Source.Count(Stream_Kind::Video); ++Pos)
        VisualCoding_Write(Pos);
    for (size_t Pos = 0; Pos < Source.Count(Stream_Kind::Audio); ++Pos)
        AudioCoding_Write(Pos);

    Xml.End();
}

/// An element that refers to its term by the whole identifier.
void Mpeg7_Document::Term_Write(std::string_view Name, const std::string& Reference, std::string_view Text)
{
    Xml.Begin(Name, Reference);
    Xml.Element("mpeg7:Name", Text, Language);
    Xml.End();
}

/// An element that refers to the first level of its term and holds the others, one in the other. Text gives the name
/// of a code.
template<class Function>
void Mpeg7_Document::Nested_Terms_Write(
    std::string_view Name, const std::string& Reference, const std::string& Attributes, uint32_t Code, Function Text)
{
    // The levels are digits of the code: 30102 gives 30000 for the element itself, 30100 for the
    // first nested term and 30102 for the one within it. 30100 stops after the second level and
    // 30000 has no nested term at all.
    constexpr size_t Terms_Depth = 9; // whatever the depth of the element
    // Without a code there is nothing to refer to, but the other attributes and the name remain.
    Xml.Begin(Name, (Code ? Reference : std::string()) + Attributes);
    // A second writer on the same Output, which lets the terms have an indentation of their own.
    // What it opens must be closed before Xml goes on, or the tags would cross.
    Xml_Writer Terms(Output, Terms_Depth, true);
    Terms.Element("mpeg7:Name", Text(Code / 10000 * 10000), Language);
    if (Code % 10000)
    {
        const auto Second = Code / 100 * 100;
        Terms.Begin("mpeg7:Term", Attribute("termID", Mpeg7_Terms::Id(Second)));
        Terms.Element("mpeg7:Name", Text(Second), Language);
        if (Code != Second)
        {
            Terms.Begin("mpeg7:Term", Attribute("termID", Mpeg7_Terms::Id(Code)));
            Terms.Element("mpeg7:Name", Text(Code), Language);
            Terms.End();
        }
        Terms.End();
    }
    Xml.End();
}

void Mpeg7_Document::FileFormat_Write()
{
    const auto Code = Mpeg7_Terms::FileFormat_Code(Source);
    // The href names only the first level; the deeper ones follow as nested terms.
    const auto Id = Mpeg7_Terms::Id(Code / 10000 * 10000);
    Nested_Terms_Write("mpeg7:FileFormat",
        Code < Mpeg7_Terms::First_Own_Code ? Term_Reference("FileFormatCS", Id)
                                           : Attribute("href", "urn:x-mpeg7-kerulo:cs:FileFormatCS:2009:" + Id),
        {}, Code, [this](uint32_t Level) { return Mpeg7_Terms::FileFormat_Name(Level, Source); });
}

void Mpeg7_Document::VisualCoding_Write(size_t Pos)
{
    Xml.Begin("mpeg7:VisualCoding");
    const auto Code = Mpeg7_Terms::VisualCoding_Code(Source, Pos);
    Nested_Terms_Write("mpeg7:Format", Term_Reference("VisualCodingFormatCS", Mpeg7_Terms::Id(Code / 10000 * 10000)),
        Attribute_If_Set("colorDomain", Mpeg7_Terms::ColorDomain(Source, Pos)), Code,
        [this, Pos](uint32_t Level) { return Mpeg7_Terms::VisualCoding_Name(Level, Source, Pos); });

    const auto Pixel = Attribute_If_Set("aspectRatio", Source.Value(Video_PixelAspectRatio, Pos)) +
                       Attribute_If_Set("bitsPer", Source.Value(Video_Resolution, Pos));
    // The element is written only if at least one of its two attributes has a value.
    if (!Pixel.empty())
        Xml.Line("<mpeg7:Pixel" + Pixel + "/>");
    // Unlike Pixel, this element is written for every video stream. The scan type is turned to
    // lower case, so "Progressive" becomes "progressive".
    Xml.Line("<mpeg7:Frame" + Attribute("aspectRatio", Source.Value(Video_DisplayAspectRatio, Pos)) +
             Attribute("height", Source.Value(Video_Height, Pos)) + Attribute("width", Source.Value(Video_Width, Pos)) +
             Attribute("rate", Source.Value(Video_FrameRate, Pos)) +
             Attribute("structure", Source.Text(Video_ScanType, Pos).Case_Lower().Utf8_Encode()) + "/>");
    if (Source.Text(Video_Colorimetry, Pos).find(u"4:2:0") != Text_None)
        ColorSampling_Write();
    Xml.End();
}

/// Where the samples of interlaced 4:2:0 lie, the same for every stream.
void Mpeg7_Document::ColorSampling_Write()
{
    struct Component
    {
        // The numbers are kept as text, so that they appear exactly as given here. Offset is the
        // vertical one; the horizontal offset is written as "0.0" for every component.
        std::string_view Name;
        std::string_view Offset;
        std::string_view Period_Horizontal;
        std::string_view Period_Vertical;
    };
    // The outer index is the field. The luminance of the second field starts one line below that
    // of the first (1.0 against 0.0), the chrominance two lines below (2.5 against 0.5).
    constexpr Component Fields[2][3] = {
        {{"Luminance", "0.0", "1.0", "2.0"}, {"ChrominanceBlueDifference", "0.5", "2.0", "4.0"},
            {"ChrominanceRedDifference", "0.5", "2.0", "4.0"}},
        {{"Luminance", "1.0", "1.0", "2.0"}, {"ChrominanceBlueDifference", "2.5", "2.0", "4.0"},
            {"ChrominanceRedDifference", "2.5", "4.0", "2.0"}},
    };
    // Ends the tag as well, so callers supply only its opening and name.
    const auto Place = [](std::string_view Horizontal, std::string_view Vertical) {
        return Attribute("horizontal", Horizontal) + Attribute("vertical", Vertical) + "/>";
    };

    // The text passed as attributes closes the tag itself and opens the comment; the ">" with
    // which Begin ends a tag then completes "-->".
    Xml.Begin("mpeg7:ColorSampling", "> <!-- YUV 4:2:0 Interlaced --"); // the comment stands on the line of the tag
    Xml.Line("<mpeg7:Lattice height=\"720\" width=\"486\"/>");
    for (size_t Field = 0; Field < std::size(Fields); ++Field)
    {
        // Both orders get the same number: field 0 is first in time and in position, field 1
        // second in both.
        Xml.Begin(
            "mpeg7:Field", Attribute("temporalOrder", Number(Field)) + Attribute("positionalOrder", Number(Field)));
        for (const auto& Part : Fields[Field])
        {
            Xml.Begin("mpeg7:Component");
            Xml.Element("mpeg7:Name", Part.Name);
            Xml.Line("<mpeg7:Offset" + Place("0.0", Part.Offset));
            Xml.Line("<mpeg7:Period" + Place(Part.Period_Horizontal, Part.Period_Vertical));
            Xml.End();
        }
        Xml.End();
    }
    Xml.End();
}

void Mpeg7_Document::AudioCoding_Write(size_t Pos)
{
    Xml.Begin("mpeg7:AudioCoding");
    const auto Code = Mpeg7_Terms::AudioCoding_Code(Source, Pos);
    Nested_Terms_Write("mpeg7:Format", Term_Reference("AudioCodingFormatCS", Mpeg7_Terms::Id(Code / 10000 * 10000)), {},
        Code, [this, Pos](uint32_t Level) { return Mpeg7_Terms::AudioCoding_Name(Level, Source, Pos); });
    Xml.Element("mpeg7:AudioChannels", Source.Value(Audio_Channel_s_, Pos));
    // The rate is given for every sound, the sample size only when it is known.
    Xml.Line("<mpeg7:Sample" + Attribute("rate", Source.Value(Audio_SamplingRate, Pos)) +
             Attribute_If_Set("bitsPer", Source.Value(Audio_Resolution, Pos)) + "/>");
    // Emphasis is asked for only with MPEG Audio; other formats get no such element.
    if (Source.Text(Audio_Format, Pos) == u"MPEG Audio")
        Xml.Element("mpeg7:Emphasis", Mpeg7_Terms::Emphasis(Source, Pos));
    // A code of 0 means that no presentation is known, and the element is left out.
    if (const auto Presentation = Mpeg7_Terms::AudioPresentation_Code(Source, Pos))
    {
        Xml.Begin("mpeg7:Presentation", Term_Reference("AudioPresentationCS", Mpeg7_Terms::Id(Presentation)));
        Xml.Element("mpeg7:Name", Mpeg7_Terms::AudioPresentation_Name(Presentation));
        Xml.End();
    }
    Xml.End();
}

void Mpeg7_Document::Media_Time_Write()
{
    Xml.Begin("mpeg7:MediaTime");
    Xml.Element("mpeg7:MediaTimePoint", Time_Point());
    Xml.Element("mpeg7:MediaDuration", Duration());
    Xml.End();
}

/// "true", "false", or nothing when the streams differ or don't tell.
std::string Mpeg7_Document::BitRate_Variable() const
{
    // Two flags are kept because a stream without a mode sets neither. A VBR video beside a sound
    // without a mode gives "true"; VBR beside CBR sets both flags, and equal flags give nothing.
    bool Variable = false;
    bool Constant = false;
    for (const auto Kind : {Stream_Kind::Video, Stream_Kind::Audio})
        for (size_t Pos = 0; Pos < Source.Count(Kind); ++Pos)
        {
            const auto Mode = Source.Value(Kind, Pos, u"BitRate_Mode");
            Variable |= Mode == "VBR";
            Constant |= Mode == "CBR";
        }
    return Variable == Constant ? "" : Variable ? "true" : "false";
}

/// "M=3, N=12": an anchor every 3 frames, an intra frame every 12.
std::string Mpeg7_Document::Coding_Hints(const Text_String& Gop) const
{
    // N stands last in the text and is read to its end, M up to the comma, so "M=3, N=12" gives an
    // intraFrameDistance of 12 and an anchorFrameDistance of 3.
    const auto Intra = Gop.Between_Extract(u"N=", u"");
    const auto Anchor = Gop.Between_Extract(u"M=", u",");
    return Attribute_If_Set("intraFrameDistance", Intra.Utf8_Encode()) +
           Attribute_If_Set("anchorFrameDistance", Anchor.Utf8_Encode());
}

// The start time as days if any, "T", hours, minutes, seconds and units, then "F" and the rate. A
// delay of 3723500 milliseconds at rate 1000 gives "T01:02:03:500F1000".
std::string Mpeg7_Document::Time_Point() const
{
    const bool Is_Program_Stream =
        Source.Count(Stream_Kind::Video) == 1 && Source.Text(General_Format) == u"MPEG-PS"; // ticks of 90 kHz
    const uint64_t Rate = Is_Program_Stream ? 90000 : 1000;
    // The clock of a container has no flags, as a timecode has: it tells less than the stream itself.
    const auto Original = Source.Text(Video_Delay_Original);
    const bool Is_Clock = !Is_Program_Stream && Source.Text(Video_Delay_Settings).empty();
    // The original delay is preferred only when the ordinary one is a plain clock without
    // settings, and only if it is set.
    const auto Delay = Is_Clock && !Original.empty() ? Original : Source.Text(Video_Delay);
    // The delay is in milliseconds: 500 of them are 45000 ticks at a rate of 90000.
    const double Ticks = Delay.Float64_Parse() * static_cast<double>(Rate) / 1000;
    // Converting a double outside the range of the integer type is undefined behaviour. Negative,
    // zero, too large and NaN values all fail this test, and the time starts at 0 instead.
    const bool Fits = Ticks > 0 && Ticks < static_cast<double>(std::numeric_limits<uint64_t>::max());
    // At rate 1000 the milliseconds are the count already, so they are parsed as an integer
    // without the detour through a double.
    const Clock Time(!Fits ? 0 : Is_Program_Stream ? static_cast<uint64_t>(Ticks) : Delay.UInt64_Parse(), Rate);
    return (Time.Days ? Number(Time.Days) : "") + "T" + Two_Digits(Time.Hours) + ":" + Two_Digits(Time.Minutes) + ":" +
           Two_Digits(Time.Seconds) + ":" + Number(Time.Units) + "F" + Number(Rate);
}

// The length as an ISO 8601-like duration with units and their rate at the end: 3010 frames at
// rate 25 are 2 minutes and 10 frames, written as "PT0H2M0S10N25F".
std::string Mpeg7_Document::Duration() const
{
    const bool Has_Frames = Source.Count(Stream_Kind::Video) == 1;
    // With exactly one video its frames are the units, otherwise the samples of the first sound.
    // Count and rate must come from the same choice. The conversion gives both branches the type
    // Field_Ref.
    const auto Count = Source.Text(Has_Frames ? Field_Ref(Video_FrameCount) : Audio_SamplingCount).UInt64_Parse();
    const auto Rate = Source.Text(Has_Frames ? Field_Ref(Video_FrameRate) : Audio_SamplingRate).UInt64_Parse();
    // Keeps what Clock requires: a rate of 0 would divide by zero, and a larger one than this
    // would overflow in Rate * 86400. The duration is then empty.
    if (!Rate || Rate > std::numeric_limits<uint64_t>::max() / 86400)
        return {};
    const Clock Time(Count, Rate);
    return "P" + (Time.Days ? Number(Time.Days) + "D" : "") + "T" + Number(Time.Hours) + "H" + Number(Time.Minutes) +
           "M" + Number(Time.Seconds) + "S" + Number(Time.Units) + "N" + Number(Rate) + "F";
}
}

Text_String Mpeg7_Document_Build(Nested_Analysis& Analysis)
{
    // The replacements come after the line ends are converted, so a pair that looks for a line
    // break has to name "\r\n".
    auto Result = Document_Finish(Mpeg7_Document(Analysis).Write());
    // The pairs are applied in turn to the whole text, markup included, so a later pair also sees
    // what an earlier one has put in.
    for (const auto& Pair : Library_Settings::Get().Inform_Replace_Read())
        Result.Occurrences_Replace(Pair.Item_Read(0), Pair.Item_Read(1), 0, Text_Option::All_Occurrences);
    return Result;
}
