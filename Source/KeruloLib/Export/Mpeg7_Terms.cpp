/*
 * Turns the fields of an analysed file into numeric terms of classification schemes, and turns
 * such codes back into names. Functions that return a code compare texts from a Document_Source
 * with the tables here and give 0 when nothing fits. Their counterparts split the code into its
 * levels and use these as table indexes; several fall back to the text of the analysis when a code
 * has no name. Nothing is kept between calls, so code and name agree only when both are asked with
 * the same source and position.
 */
#include "KeruloLib/Export/Mpeg7_Terms.h"

#include <algorithm>

namespace Mpeg7_Terms
{
namespace
{
// Not reduced by a modulus, so own codes keep their full number: 530000 gives 53, while 20101
// gives 2.
constexpr uint32_t Level_1(uint32_t Code)
{
    return Code / 10000;
}
constexpr uint32_t Level_2(uint32_t Code)
{
    return Code / 100 % 100;
}
constexpr uint32_t Level_3(uint32_t Code)
{
    return Code % 100;
}

// An index past the end yields an empty view instead of reading outside the table, so callers need
// to test only for emptiness.
template<size_t Count>
std::string_view Name_At(const std::string_view (&Names)[Count], size_t Index)
{
    return Index < Count ? Names[Index] : std::string_view();
}

constexpr std::string_view Video_Formats[] = {
    "AVI", "DV", "MPEG-4", "MPEG-PS", "MPEG-TS", "QuickTime", "Windows Media"};
constexpr std::string_view Audio_Formats[] = {"MPEG Audio", "Wave"};
constexpr std::string_view Image_Formats[] = {"Bitmap", "GIF", "JPEG", "JPEG 2000", "M-JPEG 2000", "PNG", "TIFF"};

struct Content
{
    std::string_view Type;
    uint32_t Code;
};

/// Streams decide; a file without any is judged by its format.
Content Content_Of(const Document_Source& Source)
{
    const bool Video = Source.Has(Stream_Kind::Video);
    const bool Audio = Source.Has(Stream_Kind::Audio);
    // Image is tested first, so an image next to video or audio makes the file multimedia, and the
    // later tests see only files without images.
    if (Source.Has(Stream_Kind::Image))
        return Video || Audio ? Content{"Multimedia", 20000} : Content{"Image", 40100};
    if (Video)
        return Audio ? Content{"AudioVisual", 20000} : Content{"Video", 40200};
    if (Audio)
        return {"Audio", 10000};

    const auto Format = Source.Value(General_Format);
    const auto Is_In = [&Format](
                           const auto& Formats) { return std::ranges::find(Formats, Format) != std::end(Formats); };
    // A format in none of the lists becomes multimedia with the library's own code 500000.
    // Content_Name has no text for it: level 1 is 50, past its table, so the name is empty.
    return Is_In(Video_Formats)   ? Content{"Video", 40200}
           : Is_In(Audio_Formats) ? Content{"Audio", 10000}
           : Is_In(Image_Formats) ? Content{"Image", 40100}
                                  : Content{"Multimedia", First_Own_Code};
}

struct File_Format
{
    std::string_view Format;
    uint32_t Code;
};
// Searched by the exact format text. Level 1 of each code is also the index into
// File_Format_Names, so a new row needs its name there or a branch in FileFormat_Name, as Wave64
// with level 53 has.
constexpr File_Format File_Formats[] = {
    {"JPEG", 10000},
    {"JPEG 2000", 20000},
    {"M-JPEG 2000", 20000},
    {"MPEG-PS", 30100},
    {"MPEG-TS", 30200},
    {"MPEG Audio", 40000},
    {"MPEG-4", 50000},
    {"DV", 60000},
    {"AVI", 70000},
    {"Wave", 90000},
    {"ZIP", 100000},
    {"Bitmap", 110000},
    {"GIF", 120000},
    {"PNG", 150000},
    {"QuickTime", 160000},
    {"TIFF", 180000},
    {"Windows Media", 190000},
    {"Wave64", 530000},
};

/// By level 1.
constexpr std::string_view File_Format_Names[] = {"", "jpeg", "JPEG 2000", "mpeg", "mp3", "mp4", "dv", "avi", "bdf",
    "wav", "zip", "bmp", "gif", "photocd", "ppm", "png", "quicktime", "spiff", "tiff", "asf", "iff", "miff", "pcx"};

/// By level 2, then by level 3.
constexpr std::string_view Mpeg2_Video_Names[][5] = {
    {"MPEG-2 Video"},
    {"MPEG-2 Video Simple Profile", "MPEG-2 Video Simple Profile @ Main Level"},
    {"MPEG-2 Video Main Profile", "MPEG-2 Video Main Profile @ Low Level", "MPEG-2 Video Main Profile @ Main Level",
        "MPEG-2 Video Main Profile @ High 1440 Level", "MPEG-2 Video Main Profile @ High Level"},
    {"MPEG-2 Video SNR Scalable Profile", "MPEG-2 Video SNR Scalable Profile @ Low Level",
        "MPEG-2 Video SNR Scalable Profile @ Main Level"},
    {"MPEG-2 Video Spatial Scalable Profile", "MPEG-2 Video Spatial Scalable Profile @ Main Level",
        "MPEG-2 Video Spatial Scalable Profile @ High 1440 Level",
        "MPEG-2 Video Spatial Scalable Profile @ High Level"},
    {"MPEG-2 Video High Profile", "MPEG-2 Video High Profile @ Main Level",
        "MPEG-2 Video High Profile @ High 1440 Level", "MPEG-2 Video High Profile @ High Level"},
    {"MPEG-2 Video Multiview Profile", "MPEG-2 Video Multiview Profile @ Main Level"},
    {"MPEG-2 Video 4:2:2 Profile", "MPEG-2 Video 4:2:2 Profile @ Main Level"},
};

/// The code of the first profile and level whose texts are all part of the stream's profile.
struct Mpeg2_Profile
{
    std::string_view Profile;
    std::string_view Level;
    uint32_t Code;
};
// The first matching row wins, so order matters. "High 1440" precedes "High", which it contains,
// and an empty level, found in every text, closes its group. The "Main@" rows precede the "High"
// rows because "Main@High" contains both "High" and "Main" and would otherwise become 20501. The
// level "@Main" keeps its sign since a bare "Main" is already met by the profile part: "Main@High"
// would then give 20202 instead of 20204.
constexpr Mpeg2_Profile Mpeg2_Profiles[] = {
    {"Simple", "Main", 20101},
    {"Simple", "", 20100},
    {"Main@", "Low", 20201},
    {"Main@", "@Main", 20202},
    {"Main@", "High 1440", 20203},
    {"Main@", "High", 20204},
    {"Main@", "", 20200},
    {"SNR Scalable", "Low", 20301},
    {"SNR Scalable", "Main", 20302},
    {"SNR Scalable", "", 20300},
    {"Spatial Scalable", "Main", 20401},
    {"Spatial Scalable", "High 1440", 20402},
    {"Spatial Scalable", "High", 20403},
    {"Spatial Scalable", "", 20400},
    {"High", "Main", 20501},
    {"High", "High 1440", 20502},
    {"High", "", 20503},
};

bool Has_Part(const std::string& Text, std::string_view Part)
{
    return Text.find(Part) != std::string::npos;
}
}

std::string Id(uint32_t Code)
{
    auto Text = Text_String::Number_Make(Level_1(Code));
    // Level 2 is written whenever either lower level is set, so level 3 keeps its place: 40100
    // gives "4.1", 20101 gives "2.1.1" and 10000 gives "1".
    if (Code % 10000)
        Text += u'.' + Text_String::Number_Make(Level_2(Code));
    if (Level_3(Code))
        Text += u'.' + Text_String::Number_Make(Level_3(Code));
    return Text.Utf8_Encode();
}

std::string_view Content_Type(const Document_Source& Source)
{
    return Content_Of(Source).Type;
}

uint32_t Content_Code(const Document_Source& Source)
{
    return Content_Of(Source).Code;
}

std::string_view Content_Name(uint32_t Code)
{
    constexpr std::string_view Names[] = {"", "Audio", "Audiovisual", "Scene"};
    constexpr std::string_view Visual_Names[] = {"", "Image", "Video", "Graphics"};
    return Level_1(Code) == 4 ? Name_At(Visual_Names, Level_2(Code)) : Name_At(Names, Level_1(Code));
}

uint32_t FileFormat_Code(const Document_Source& Source)
{
    const auto Format = Source.Value(General_Format);
    const auto* const Found = std::ranges::find(File_Formats, Format, &File_Format::Format);
    if (Found == std::end(File_Formats))
        return 0;
    // The terms are those of MP3 and of plain PCM, not of their whole families.
    const auto Profile = Source.Value(Audio_Format_Profile);
    // MPEG Audio needs a "3" in its profile and Wave needs an empty one; other formats fit as they
    // are. A Wave file whose audio has a profile therefore gets 0, and FileFormat_Name then
    // answers with the plain format text.
    const bool Fits = Format == "MPEG Audio" ? Has_Part(Profile, "3") : Format != "Wave" || Profile.empty();
    return Fits ? Found->Code : 0;
}

std::string FileFormat_Name(uint32_t Code, const Document_Source& Source)
{
    if (Level_1(Code) == 53)
        return "wave64";
    // Both stream types share level 1, for which the table has just "mpeg", so level 2 tells them
    // apart before the lookup.
    if (Level_1(Code) == 3 && Level_2(Code) == 1)
        return "mpeg-ps";
    if (Level_1(Code) == 3 && Level_2(Code) == 2)
        return "mpeg-ts";
    const auto Name = Name_At(File_Format_Names, Level_1(Code));
    return Name.empty() ? Source.Value(General_Format) : std::string(Name);
}

constexpr std::string_view System_Names[] = {"", "PAL", "SECAM", "NTSC"};

uint32_t System_Code(const Document_Source& Source)
{
    // The position in the table is level 1: "SECAM" is at 2 and gives 20000. An empty standard
    // matches the empty first entry and so gives 0, like a standard that isn't listed.
    const auto* const Found = std::ranges::find(System_Names, Source.Value(Video_Standard));
    return Found == std::end(System_Names) ? 0 : static_cast<uint32_t>(Found - System_Names) * 10000;
}

std::string_view System_Name(uint32_t Code)
{
    return Name_At(System_Names, Level_1(Code));
}

uint32_t VisualCoding_Code(const Document_Source& Source, size_t Pos)
{
    if (Source.Value(Video_Format, Pos) != "MPEG Video")
        return 0;
    const auto Version = Source.Value(Video_Format_Version, Pos);
    if (Has_Part(Version, "1"))
        return 10000;
    if (!Has_Part(Version, "2"))
        return 0;
    const auto Profile = Source.Value(Video_Format_Profile, Pos);
    const auto* const Found = std::ranges::find_if(Mpeg2_Profiles,
        [&](const Mpeg2_Profile& Row) { return Has_Part(Profile, Row.Profile) && Has_Part(Profile, Row.Level); });
    return Found == std::end(Mpeg2_Profiles) ? 0 : Found->Code;
}

std::string VisualCoding_Name(uint32_t Code, const Document_Source& Source, size_t Pos)
{
    if (Level_1(Code) == 1)
        return "MPEG-1 Video";
    if (Level_1(Code) != 2)
        return Source.Value(Video_Format, Pos);
    // A level 2 outside the table uses row 0. Rows with fewer than five texts are padded with
    // empty views, so an unnamed level 3 falls back to the bare profile: 20203 reads row 2, entry
    // 3, while 20109 would give "MPEG-2 Video Simple Profile".
    const auto& Names = Mpeg2_Video_Names[Level_2(Code) < std::size(Mpeg2_Video_Names) ? Level_2(Code) : 0];
    const auto Name = Name_At(Names, Level_3(Code));
    return std::string(Name.empty() ? Names[0] : Name);
}

std::string_view ColorDomain(const Document_Source& Source, size_t Pos)
{
    const auto Colorimetry = Source.Value(Video_Colorimetry, Pos);
    return Has_Part(Colorimetry, "4:") ? "color" : Colorimetry == "Gray" ? "graylevel" : "";
}

uint32_t AudioCoding_Code(const Document_Source& Source, size_t Pos)
{
    const auto Format = Source.Value(Audio_Format, Pos);
    if (Format == "AC-3")
        return 10000;
    if (Format == "DTS")
        return 20000;
    if (Format == "PCM")
        return 80000;
    if (Format != "MPEG Audio")
        return 0;

    const auto Version = Source.Value(Audio_Format_Version, Pos);
    const auto Layer = Source.Value(Audio_Format_Profile, Pos);
    // The version makes level 1 and the layer makes level 2: a version with "1" and a layer with
    // "3" give 30000 + 300 = 30300. Without a recognized version the layer isn't looked at and the
    // result is 0.
    const uint32_t Base = Has_Part(Version, "1") ? 30000 : Has_Part(Version, "2") ? 40000 : 0;
    if (!Base)
        return 0;
    return Base + (Has_Part(Layer, "1") ? 100 : Has_Part(Layer, "2") ? 200 : Has_Part(Layer, "3") ? 300 : 0);
}

std::string AudioCoding_Name(uint32_t Code, const Document_Source& Source, size_t Pos)
{
    constexpr std::string_view Layers[] = {"", " Layer I", " Layer II", " Layer III"};
    switch (Level_1(Code))
    {
    case 1:
        return "AC3";
    case 2:
        return "DTS";
    case 3:
        return std::string("MPEG-1 Audio").append(Name_At(Layers, Level_2(Code)));
    case 4:
        return Level_2(Code) == 1   ? "MPEG-2 Audio Low Sampling Rate"
               : Level_2(Code) == 2 ? "MPEG-2 Backward Compatible Multi-Channel"
                                    : "MPEG-2 Audio";
    case 8:
        return "Linear PCM";
    default:
        return Source.Value(Audio_Format, Pos);
    }
}

uint32_t AudioPresentation_Code(const Document_Source& Source, size_t Pos)
{
    const auto Channels = Source.Value(Audio_Channel_s_, Pos);
    const auto Positions = Source.Value(Audio_ChannelPositions_String2, Pos);
    // For six or eight channels the count alone doesn't decide: the positions must match too, in
    // either of two spellings for six. Other layouts of these end with 0, whose name is empty.
    if (Channels == "6" && (Positions == "3/2.1" || Positions == "3/2/0.1"))
        return 50000;
    if (Channels == "8" && Positions == "3/2/2.1")
        return 60000;
    return Channels == "2" ? 30000 : Channels == "1" ? 20000 : 0;
}

std::string_view AudioPresentation_Name(uint32_t Code)
{
    constexpr std::string_view Names[] = {"", "", "mono", "stereo", "", "Home theater 5.1", "Movie theater"};
    return Name_At(Names, Level_1(Code));
}

std::string_view Emphasis(const Document_Source& Source, size_t Pos)
{
    const auto Emphasis = Source.Value(Audio_Format_Settings_Emphasis, Pos);
    // Every unlisted value, an empty one included, becomes "none", so the result is never empty.
    return Emphasis == "50/15ms"    ? "50over15Microseconds"
           : Emphasis == "CCITT"    ? "ccittJ17"
           : Emphasis == "Reserved" ? "reserved"
                                    : "none";
}
}
