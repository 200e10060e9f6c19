/*
 * Reads the XML description of an XDCAM or P2 clip and joins it with what the MXF files of the
 * clip tell. File_Header_Probe checks the document, then hands its root to the Clip_Read of the
 * derived class, which calls Media_Analyse for the media it expects. That call leaves two things
 * behind in the object: Media_Name, which the callers write as the source or report as missing,
 * and Total_Size, which becomes the file size once Clip_Read is done.
 */
#include "KeruloLib/Mxf/File_Clips.h"

#include "KeruloLib/Dv/Nested_Frames.h"
#include "KeruloLib/Framework/Findings.h"
#include "KeruloLib/Framework/Nested_Analysis.h"
#include "TobalLib/Disk_File.h"
#include "TobalLib/Platform/Platform.h"

#include <cmath>
#include <cstring>
#include <tinyxml2.h>

namespace
{
constexpr uint64_t Size_Limit = 1024 * 1024; ///< a copied tape may have thousands of breaks in its timecode
constexpr std::u16string_view Extension = u".MXF";

// tinyxml2 gives null for an element without text and for an absent attribute; both become an
// empty text.
Text_String Text_Make(const char* Text)
{
    return Text ? Text_String::Utf8_Make(Text) : Text_String();
}

/// "2009-05-12T10:20:30+00:00"
Text_String Date_Make(Text_String Text)
{
    // The length of "2009-05-12 10:20:30". The example above becomes "UTC 2009-05-12 10:20:30"; a
    // time with another offset loses only its T and keeps the offset.
    constexpr size_t Size = 19;
    if (Text.size() > 10 && Text[10] == u'T')
        Text[10] = u' ';
    if (Text.size() >= Size && Text.find(u"+00:00") != Text.npos)
        Text = u"UTC " + Text.substr(0, Size);
    return Text;
}
}

// Name_End has to be in lower case, because it is compared with the lowered file name. Folder_Name
// is compared as it is.
File__Clip::File__Clip(const char* Root_Name, std::u16string_view Folder_Name, std::u16string_view Name_End)
    : Document_Name(Root_Name)
    , Clip_Folder(Folder_Name)
    , Description_End(Name_End)
{}

bool File__Clip::File_Header_Probe()
{
    constexpr std::string_view Begin = "<?xml";
    // Leaves the decision open while the buffer holds less than the input could give. An input
    // shorter than the five characters goes on and is rejected below.
    if (Span_Left() < Begin.size() && Input_Size >= Begin.size())
        return false;
    tinyxml2::XMLDocument Document;
    // The cheap look at the buffer comes first, so that only what begins like XML is read as a
    // whole. The document is then read by its name, not from the buffer.
    if (Span_Left() < Begin.size() || std::memcmp(Buffer_Data + Buffer_Cursor, Begin.data(), Begin.size()) != 0 ||
        !Document_Read(Input_Name, Document_Name, Document))
    {
        Parse_Reject();
        return true;
    }

    Parse_Accept();
    // Media_Analyse adds the size of each media file to that of the description, so this has to be
    // set before Clip_Read.
    Total_Size = Input_Size;
    Clip_Read(*Document.RootElement());
    // Differs only if media was found. Replace is needed as a size may already have come with the
    // imported streams.
    if (Total_Size != Input_Size)
        Stream_Field_Set(0, General_FileSize, Total_Size, Field_Write::Replace);
    Parse_Finish();
    return true;
}

bool File__Clip::Document_Read(const Text_String& Name, const char* Root_Name, tinyxml2::XMLDocument& Document)
{
    std::string Content;
    // The order matters: the size is checked before the content is loaded, and the root is tested
    // for null before its name is read. tinyxml2 parses a copy of its own, so Content may end with
    // this function.
    return Disk_File::Size_Of_Path(Name) <= Size_Limit && Disk_File::Content_Read(Name, Content, Size_Limit) &&
           Document.Parse(Content.data(), Content.size()) == tinyxml2::XML_SUCCESS && Document.RootElement() &&
           std::strcmp(Document.RootElement()->Name(), Root_Name) == 0;
}

Text_String File__Clip::Text_Of(const tinyxml2::XMLElement& Parent, std::initializer_list<const char*> Path)
{
    // Follows the first child of each name in turn. Once one is absent, Element stays null to the
    // end of the path and the result is empty.
    const auto* Element = &Parent;
    for (const char* const Name : Path)
        if (Element)
            Element = Element->FirstChildElement(Name);
    return Element ? Text_Make(Element->GetText()) : Text_String();
}

Text_String File__Clip::Attribute_Of(const tinyxml2::XMLElement& Parent, const char* Child, const char* Name)
{
    const auto* const Element = Parent.FirstChildElement(Child);
    return Element ? Text_Make(Element->Attribute(Name)) : Text_String();
}

void File__Clip::General_Set(General_Field Field, const Text_String& Value)
{
    // Lets callers pass on the text of an absent element without a test of their own.
    if (!Value.empty())
        Stream_Field_Set(0, Field, Value);
}

// Builds the path of a media file from that of the description and analyses it. With "/" as
// separator, "/Card/CONTENTS/CLIP/0001AB.xml", the folder AUDIO and the end "00" give
// "/Card/CONTENTS/AUDIO/0001AB00.MXF". A null result has two meanings: Media_Name is still empty
// if the description doesn't lie in a clip folder, and is set if the file was expected but gave
// nothing usable.
std::unique_ptr<Nested_Analysis> File__Clip::Media_Analyse(
    Stream_Kind Kind, std::u16string_view Folder, std::u16string_view Name_End)
{
    const Text_String Clip_End =
        Platform::Path_Separator + static_cast<std::u16string>(Clip_Folder) + Platform::Path_Separator;
    // Without a separator rfind gives npos, and adding 1 wraps to 0, which the next test refuses.
    const size_t Folder_End = Input_Name.rfind(Platform::Path_Separator) + 1;
    const auto Name = Input_Name.substr(Folder_End);
    if (Folder_End <= Clip_End.size() || !Input_Name.substr(0, Folder_End).ends_with(Clip_End) ||
        Name.size() <= Description_End.size() || !Text_String(Name).Case_Lower().ends_with(Description_End))
        return {};
    // The 1 keeps the separator before the clip folder: above, 20 - 6 + 1 = 15 characters,
    // "/Card/CONTENTS/".
    Media_Name = Input_Name.substr(0, Folder_End - Clip_End.size() + 1);
    Media_Name.append(Folder).append(1, Platform::Path_Separator);
    Media_Name.append(Name, 0, Name.size() - Description_End.size()).append(Name_End).append(Extension);

    Nested_Frames Frames(*Settings);
    auto Other =
        Nested_Analysis::Create(*Settings, {.DvDif_Analysis = Settings->DvDif_Analysis_Read()}, Frames.Events());
    // A file that opens but has no stream of the wanted kind counts as missing too, and its size
    // isn't added.
    if (!Other->Analysis_Start(Media_Name) || !Other->Field_Count(Kind))
        return {};
    Total_Size += Other->Field_By_Name(Stream_Kind::General, 0, u"FileSize").UInt64_Parse();
    return Other;
}

void File__Clip::Media_Missing_Set(Stream_Place Place)
{
    // No path was built, so there is nothing that could be called missing.
    if (Media_Name.empty())
        return;
    Stream_Field_Set_Named(Place, u"Source", Media_Name);
    Stream_Field_Set_Named(Place, Finding.Source_Info, u"Missing");
}

// ---- XDCAM

File_Xdcam_Clip::File_Xdcam_Clip()
    : File__Clip(Root_Name, u"Clip", u"m01.xml")
{}

void File_Xdcam_Clip::Clip_Read(const tinyxml2::XMLElement& Root)
{
    Stream_Field_Set(General_Format, u"XDCAM Clip");
    // Description and video share a folder here: C0001M01.XML belongs to C0001.MXF. Media_Analyse
    // has made sure of a video stream, so the one at 0 can take the source.
    if (const auto Media = Media_Analyse(Stream_Kind::Video, u"Clip", u""))
    {
        Stream_Import_All(*Media);
        Stream_Field_Set_Named({Stream_Kind::Video, 0}, u"Source", Media_Name);
    }
    else if (!Media_Name.empty())
        Media_Missing_Set(Stream_Create(Stream_Kind::Video));

    // The video tells more of itself, but not always all.
    const auto Add = [&](General_Field Field, const Text_String& Value) {
        // Fills gaps only, so the import has to come first.
        if (Stream_Field_Get(0, Field).empty())
            General_Set(Field, Value);
    };
    Add(General_Recorded_Date, Attribute_Of(Root, "CreationDate", "value"));
    Add(General_Tagged_Date, Attribute_Of(Root, "LastUpdate", "value"));
    const auto Frames = Attribute_Of(Root, "Duration", "value").UInt64_Parse();
    const auto Rate = Attribute_Of(Root, "LtcChangeTable", "tcFps").UInt64_Parse();
    // Both must be known, as Rate is the divisor: 1500 frames at 25 give 60000 ms.
    if (Frames && Rate)
        Add(General_Duration,
            Text_String::Number_Make(static_cast<double>(Frames) * 1000 / static_cast<double>(Rate), 0));
    const auto Device = Attribute_Of(Root, "Device", "manufacturer") + u" " + Attribute_Of(Root, "Device", "modelName");
    // A single character is just the space between two absent attributes.
    if (Device.size() > 1)
        Stream_Field_Set(0, General_Encoded_Application, Device, Field_Write::Replace);
}

// ---- P2

File_P2_Clip::File_P2_Clip()
    : File__Clip(Root_Name, u"CLIP", u".xml")
{}

void File_P2_Clip::Clip_Read(const tinyxml2::XMLElement& Root)
{
    Stream_Field_Set(General_Format, u"P2 Clip");
    const auto* const Content = Root.FirstChildElement("ClipContent");
    if (!Content)
        return;
    General_Set(General_UniqueID, Text_Of(*Content, {"GlobalClipID"}));
    const auto Length = Text_Of(*Content, {"Duration"}).Float64_Parse();
    const auto Unit = Text_Of(*Content, {"EditUnit"}); // 1001/30000
    // Without a slash this is the whole length, and the min for the denominator keeps substr
    // within the text, where it takes an empty rest.
    const size_t Slash = std::min(Unit.find(u'/'), Unit.size());
    const auto Numerator = Text_String(Unit.substr(0, Slash)).Float64_Parse();
    const auto Denominator = Text_String(Unit.substr(std::min(Slash + 1, Unit.size()))).Float64_Parse();
    // EditUnit is the length of one frame in seconds: 300 frames of 1001/30000 last 300 * 1000 *
    // 1001 / 30000 = 10010 ms.
    if (Length > 0 && Numerator > 0 && Denominator > 0)
        Stream_Field_Set(General_Duration, Text_String::Number_Make(Length * 1000 * Numerator / Denominator, 0));

    // The order of the list counts: Audio_Read takes nothing from its element and numbers the
    // files by the streams made so far.
    if (const auto* const List = Content->FirstChildElement("EssenceList"))
        for (const auto* Essence = List->FirstChildElement(); Essence; Essence = Essence->NextSiblingElement())
        {
            if (std::strcmp(Essence->Name(), "Video") == 0)
                Video_Read(*Essence);
            else if (std::strcmp(Essence->Name(), "Audio") == 0)
                Audio_Read();
        }

    const auto* const Metadata = Content->FirstChildElement("ClipMetadata");
    if (!Metadata)
        return;
    // Gives nothing unless both parts are there, so no half of a pair is written.
    const auto Pair_Of = [&](const char* Parent, const char* First, const char* Second, std::u16string_view Between) {
        const auto* const Element = Metadata->FirstChildElement(Parent);
        const auto Begin = Element ? Text_Of(*Element, {First}) : Text_String();
        const auto End = Element ? Text_Of(*Element, {Second}) : Text_String();
        return Begin.empty() || End.empty() ? Text_String()
                                            : Text_String(Begin + static_cast<std::u16string>(Between) + End);
    };
    General_Set(General_Recorded_Date, Date_Make(Text_Of(*Metadata, {"Access", "CreationDate"})));
    General_Set(General_Tagged_Date, Date_Make(Text_Of(*Metadata, {"Access", "LastUpdateDate"})));
    General_Set(General_Encoded_Application, Pair_Of("Device", "Manufacturer", "ModelName", u" "));
    General_Set(General_Duration_Start, Date_Make(Text_Of(*Metadata, {"Shoot", "StartDate"})));
    General_Set(General_Duration_End, Date_Make(Text_Of(*Metadata, {"Shoot", "EndDate"})));
    if (const auto* const Shoot = Metadata->FirstChildElement("Shoot"))
    {
        const auto Latitude = Text_Of(*Shoot, {"Location", "Latitude"});
        const auto Longitude = Text_Of(*Shoot, {"Location", "Longitude"});
        if (!Latitude.empty() && !Longitude.empty())
            General_Set(General_Recorded_Location, Latitude + u", " + Longitude);
    }
    General_Set(General_Title, Text_Of(*Metadata, {"Scenario", "ProgramName"}));
    // Fields that are set by name; another one needs only a row here.
    static constexpr struct
    {
        const char* Parent;
        const char* Element;
        std::u16string_view Field;
    } Notes[] = {
        {"Scenario", "SceneNo.", u"Scene Number"},
        {"Scenario", "TakeNo.", u"Take Number"},
        {"News", "Reporter", u"Reporter"},
        {"News", "Purpose", u"Purpose"},
        {"News", "Object", u"Object"},
    };
    for (const auto& Note : Notes)
        if (const auto Text = Text_Of(*Metadata, {Note.Parent, Note.Element}); !Text.empty())
            Stream_Field_Set_Named({Stream_Kind::General, 0}, Note.Field, Text);
}

void File_P2_Clip::Video_Read(const tinyxml2::XMLElement& Essence)
{
    const auto Place = Stream_Create(Stream_Kind::Video);
    if (!Place)
        return;
    // Eleven characters as in "01:00:10:12", with the numbers at 0, 3, 6 and 9. What stands
    // between them isn't checked.
    if (const auto Timecode = Text_Of(Essence, {"StartTimecode"}); Timecode.size() == 11)
    {
        const auto Part = [&](size_t Begin) { return Text_String(Timecode.substr(Begin, 2)).UInt64_Parse(); };
        uint64_t Delay = (Part(0) * 3600 + Part(3) * 60 + Part(6)) * 1000;
        const auto Rate_Text = Text_Of(Essence, {"FrameRate"});
        // Cuts at the first character that is no part of a number: "59.94i" gives 59.94, which is
        // halved below to 29.97 frames.
        auto Rate = Text_String(Rate_Text.substr(0, Rate_Text.find_first_not_of(u"0123456789."))).Float64_Parse();
        if (Rate_Text.find(u'i') != Text_None)
            Rate /= 2; // of the fields
        // The frames need the rate; without one the delay stays at whole seconds. "01:00:10:12" at
        // "50i" gives 3610000 + 12 * 1000 / 25 = 3610480 ms.
        if (Rate > 0)
            Delay += static_cast<uint64_t>(std::lround(static_cast<double>(Part(9)) * 1000 / Rate));
        Stream_Field_Set(Place.Pos, Video_Delay, Delay);
    }
    const auto Media = Media_Analyse(Stream_Kind::Video, u"VIDEO", u"");
    if (!Media)
    {
        // The stream stays, with the delay from the description.
        Media_Missing_Set(Place);
        return;
    }
    Stream_Import_One(*Media, Place);
    Stream_Field_Set_Named(Place, u"Source", Media_Name);
    const auto Commercial = Media->Field_By_Name(Stream_Kind::General, 0, u"Format_Commercial_IfAny");
    if (Commercial.empty())
        return;
    // Both replace what General had; only the second names the clip as well.
    Stream_Field_Set(0, General_Format_Commercial_IfAny, Commercial, Field_Write::Replace);
    Stream_Field_Set(0, General_Format_Commercial, u"P2 Clip " + Commercial, Field_Write::Replace);
}

void File_P2_Clip::Audio_Read()
{
    const auto Place = Stream_Create(Stream_Kind::Audio);
    if (!Place)
        return;
    // The position of the new stream is the number of its file, with two digits at least: "00" for
    // the first, "10" for the eleventh. A missing file keeps its stream, so the files after it are
    // still numbered rightly.
    const auto Number = Text_String::Number_Make(Place.Pos);
    const auto Media = Media_Analyse(Stream_Kind::Audio, u"AUDIO", (Number.size() < 2 ? u"0" : u"") + Number);
    if (!Media)
    {
        Media_Missing_Set(Place);
        return;
    }
    Stream_Import_One(*Media, Place);
    Stream_Field_Set_Named(Place, u"Source", Media_Name);
}
