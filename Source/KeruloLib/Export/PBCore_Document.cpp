/*
 * Writes an analysed file as one XML document in a single pass over its streams. Write drives
 * everything: the header, the placeholders, then the instantiation, which writes the file's own
 * fields and afterwards one essence track for each stream that has a track type. All parts append
 * to the same Output through one Xml_Writer, so the order of calls is the order of elements, and
 * each Begin needs its End in the same method. Many optional values are left out when the analysis
 * has none.
 */
#include "KeruloLib/Export/PBCore_Document.h"

#include "KeruloLib/Export/Document_Source.h"
#include "KeruloLib/Settings/Library_Settings.h"
#include "TobalLib/Xml_Writer.h"

#include <utility>

namespace
{
// Starts with a space because it is put directly behind an element name, as in formatGenerations.
constexpr std::string_view Vocabulary = " version=\"PBCoreXSD_Ver_1.2_D1\"";

class PBCore_Document
{
public:
    explicit PBCore_Document(Nested_Analysis& Analysis)
        : Source(Analysis)
    {}

    std::string Write();

private:
    void Placeholders_Write();
    void Instantiation_Write();
    void Track_Write(Stream_Kind Kind, size_t Pos);
    void Track_Identifier_Write(Stream_Kind Kind, size_t Pos);
    void Track_Common_Write(Stream_Kind Kind, size_t Pos);
    void Track_Annotation_Write(Stream_Kind Kind, size_t Pos);

    std::string Digital_Format() const;
    std::string_view Media_Type() const;
    std::string_view Track_Type(Stream_Kind Kind, size_t Pos) const;

    // Keeps elements without content out of the document; their attributes are dropped with them.
    void Element_If_Set(std::string_view Name, const std::string& Value, std::string_view Attributes = {})
    {
        if (!Value.empty())
            Xml.Element(Name, Value, Attributes);
    }

    Document_Source Source;
    // Has to stay declared before Xml, which is constructed from it and writes into it.
    std::string Output;
    Xml_Writer Xml{Output, 0, true};
};

/// A value and, when there is one, what qualifies it.
std::string Qualified(std::string Value, const std::string& Qualifier)
{
    // A qualifier never stands alone: an empty value stays empty whatever qualifies it, so
    // Element_If_Set can drop the whole element. "25" and "CFR" give "25 CFR".
    if (!Value.empty() && !Qualifier.empty())
        Value.append(" ").append(Qualifier);
    return Value;
}

std::string PBCore_Document::Write()
{
    constexpr std::string_view Namespace = "http://www.pbcore.org/PBCore/PBCoreNamespace.html";
    constexpr std::string_view Schema_Location = "http://www.pbcore.org/PBCore/PBCoreNamespace.html "
                                                 "http://www.pbcore.org/PBCore/PBCoreXSD_Ver_1-2-1.xsd";

    Xml.Line("<?xml version=\"1.0\" encoding=\"UTF-8\"?>");
    Xml.Begin("PBCoreDescriptionDocument", Xml_Writer::Attribute("xsi:schemaLocation", Schema_Location) +
                                               Xml_Writer::Attribute("xmlns:xsi", Schema_Instance_Namespace) +
                                               Xml_Writer::Attribute("xmlns", Namespace));
    Xml.Line("<!-- Generated at " + Document_Date_Now("Z") + " by " + Library_Settings::Version_Text().Utf8_Encode() +
             " -->");
    Xml.Line("<!-- Warning: Kerulo outputs only pbcoreInstantiation, other mandatory PBCore data is junk -->");
    Placeholders_Write();
    Instantiation_Write();
    Xml.End();
    // Gives the buffer away, so one object can write one document; PBCore_Document_Build makes a
    // temporary for each call.
    return std::move(Output);
}

void PBCore_Document::Placeholders_Write()
{
    constexpr std::string_view Placeholder = "***";
    Xml.Begin("pbcoreIdentifier");
    Xml.Element("identifier", Placeholder);
    Xml.Element("identifierSource", Placeholder);
    Xml.End();
    Xml.Begin("pbcoreTitle");
    Xml.Element("title", Placeholder);
    Xml.End();
    Xml.Begin("pbcoreDescription");
    Xml.Element("description", Placeholder);
    Xml.Element("descriptionType", Placeholder);
    Xml.End();
}

void PBCore_Document::Instantiation_Write()
{
    Xml.Begin("pbcoreInstantiation");
    Xml.Begin("pbcoreFormatID");
    Xml.Element("formatIdentifier", Source.Value(General_FileName));
    Xml.Element("formatIdentifierSource", "File Name", Vocabulary);
    Xml.End();
    Xml.Element("formatDigital", Digital_Format());
    Xml.Element("formatLocation", Source.Value(General_CompleteName));
    if (const auto Date = Source.Text(General_Encoded_Date); !Date.empty())
        Xml.Element("dateCreated", Document_Date(Date, "Z"));
    if (const auto Date = Source.Text(General_Recorded_Date); !Date.empty())
        Xml.Element("dateIssued", Document_Date(Date, "Z"));
    Xml.Element("formatMediaType", Media_Type(), Vocabulary);
    Xml.Line("<formatGenerations" + std::string(Vocabulary) + " />");
    Element_If_Set("formatFileSize", Source.Value(General_FileSize));
    const auto Start = Source.Value(Video_Delay_Original_String3);
    // The original delay is preferred; the other one is used only when that is empty, and with
    // neither the element is left out.
    Element_If_Set("formatTimeStart", Start.empty() ? Source.Value(Video_Delay_String3) : Start);
    Element_If_Set("formatDuration", Source.Value(General_Duration_String3));
    Element_If_Set(
        "formatDataRate", Qualified(Source.Value(General_OverallBitRate), Source.Value(General_OverallBitRate_Mode)));

    size_t Tracks = 0;
    for (const auto Kind : {Stream_Kind::Image, Stream_Kind::Text, Stream_Kind::Audio, Stream_Kind::Video})
        Tracks += Source.Count(Kind);
    Xml.Element("formatTracks", Text_String::Number_Make(Tracks).Utf8_Encode());
    // Menus are passed on as well, because Track_Write itself drops those without a track type.
    for (const auto Kind : {Stream_Kind::Video, Stream_Kind::Audio, Stream_Kind::Text, Stream_Kind::Menu})
        for (size_t Pos = 0; Pos < Source.Count(Kind); ++Pos)
            Track_Write(Kind, Pos);
    Xml.End();
}

std::string PBCore_Document::Digital_Format() const
{
    // A media type known to the analysis is taken as it is. Otherwise one is made from the first
    // kind of stream found and the format in lower case: a file with video and the format "AVI"
    // gives "video/x-avi".
    if (const auto Type = Source.Value(General_InternetMediaType); !Type.empty())
        return Type;
    const std::string Prefix = Source.Has(Stream_Kind::Video)   ? "video"
                               : Source.Has(Stream_Kind::Image) ? "image"
                               : Source.Has(Stream_Kind::Audio) ? "audio"
                                                                : "application";
    return Prefix + "/x-" + Source.Text(General_Format).Case_Lower().Utf8_Encode();
}

std::string_view PBCore_Document::Media_Type() const
{
    // The order is the priority: a file with video and audio is "Video", and one with audio and
    // images is "Sound".
    return Source.Has(Stream_Kind::Video)   ? "Video"
           : Source.Has(Stream_Kind::Audio) ? "Sound"
           : Source.Has(Stream_Kind::Image) ? "Static Image"
           : Source.Has(Stream_Kind::Text)  ? "Text"
                                            : "application/octet-stream";
}

/// Empty for menus that are no track.
std::string_view PBCore_Document::Track_Type(Stream_Kind Kind, size_t Pos) const
{
    if (Kind == Stream_Kind::Video)
        return "Video";
    if (Kind == Stream_Kind::Audio)
        return "Audio";
    // A menu counts as a track only with the format "TimeCode"; any other menu gets an empty type,
    // at which Track_Write stops.
    if (Kind == Stream_Kind::Menu)
        return Source.Text(Menu_Format, Pos) == u"TimeCode" ? "timecode" : "";
    const auto Format = Source.Text(Text_Format, Pos);
    return Format == u"EIA-608" || Format == u"EIA-708" ? "caption" : "text";
}

void PBCore_Document::Track_Write(Stream_Kind Kind, size_t Pos)
{
    // Asked before Begin, so that a stream without a type leaves no empty element behind.
    const auto Type = Track_Type(Kind, Pos);
    if (Type.empty())
        return;
    Xml.Begin("pbcoreEssenceTrack");
    Xml.Element("essenceTrackType", Type);
    Track_Common_Write(Kind, Pos);
    if (Kind == Stream_Kind::Video)
    {
        if (const auto Width = Source.Value(Video_Width, Pos); !Width.empty())
            Xml.Element("essenceTrackFrameSize", Width + "x" + Source.Value(Video_Height, Pos));
        Element_If_Set("essenceTrackAspectRatio", Source.Value(Video_DisplayAspectRatio, Pos));
        Element_If_Set("essenceTrackFrameRate",
            Qualified(Source.Value(Video_FrameRate, Pos), Source.Value(Video_FrameRate_Mode, Pos)));
    }
    else if (Kind == Stream_Kind::Audio)
        Element_If_Set("essenceTrackSamplingRate", Source.Value(Audio_SamplingRate, Pos));
    Track_Annotation_Write(Kind, Pos);
    Xml.End();
}

void PBCore_Document::Track_Identifier_Write(Stream_Kind Kind, size_t Pos)
{
    // The names are tried in this order and the first one with a value wins, so a track gets at
    // most one identifier. The source element names the field it came from, for example "UniqueID"
    // when "ID" is empty.
    for (const char16_t* const Name : {u"ID", u"UniqueID", u"StreamKindID"})
        if (const auto Identifier = Source.Value(Kind, Pos, Name); !Identifier.empty())
        {
            Xml.Element("essenceTrackIdentifier", Identifier);
            Xml.Element("essenceTrackIdentifierSource", Text_String(Name).Utf8_Encode() + " (Kerulo)");
            return;
        }
}

void PBCore_Document::Track_Common_Write(Stream_Kind Kind, size_t Pos)
{
    // Fields are looked up by name because the same code serves every kind of track; references
    // such as Video_Standard belong to a single kind.
    const auto Value = [&](const char16_t* Name) { return Source.Value(Kind, Pos, Name); };
    Track_Identifier_Write(Kind, Pos);
    if (Kind == Stream_Kind::Video)
        Element_If_Set("essenceTrackStandard", Source.Value(Video_Standard, Pos));
    Element_If_Set("essenceTrackLanguage", Value(u"Language/String3"));

    auto Encoding = Qualified(Value(u"Format"), Value(u"Format_Profile"));
    // The codec is appended in brackets to what is there: "AVC", "High" and "avc1" become "AVC
    // High (avc1)". Without a format, Encoding is empty, Qualified keeps it so, and the codec
    // isn't written either.
    if (const auto Codec = Value(u"CodecID"); !Codec.empty())
        Encoding = Qualified(std::move(Encoding), "(" + Codec + ")");
    Element_If_Set("essenceTrackEncoding", Encoding);
    Element_If_Set("essenceTrackDataRate", Qualified(Value(u"BitRate"), Value(u"BitRate_Mode")));
    Element_If_Set("essenceTrackDuration", Value(u"Duration"));
    Element_If_Set("essenceTrackBitDepth", Value(u"Resolution"), Vocabulary);
}

/// Every field of the stream but the texts made for people.
void PBCore_Document::Track_Annotation_Write(Stream_Kind Kind, size_t Pos)
{
    // An earlier report of the stream is nothing that describes it. The field has the same row in every kind.
    constexpr auto Inform = Field_Ref(General_Inform).Index;

    std::string Annotation;
    const auto Count = Source.Analysis.Field_Count(Kind, Pos);
    for (size_t Field = 0; Field < Count; ++Field)
    {
        const auto Value = Source.Analysis.Field_By_Index(Kind, Pos, Field);
        if (Value.empty() || Field == Inform)
            continue;
        const auto Name = Source.Analysis.Field_By_Index(Kind, Pos, Field, Field_Info::Name);
        if (Name.find(u"String") != Text_None)
            continue;
        // The separator goes before each entry but the first, so the text doesn't begin with it:
        // "Format: AVC|Width: 1920".
        Annotation.append(Annotation.empty() ? "" : "|").append(Name.Utf8_Encode());
        Annotation.append(": ").append(Value.Utf8_Encode());
    }
    Element_If_Set("essenceTrackAnnotation", Annotation);
}
}

Text_String PBCore_Document_Build(Nested_Analysis& Analysis)
{
    return Document_Finish(PBCore_Document(Analysis).Write());
}
