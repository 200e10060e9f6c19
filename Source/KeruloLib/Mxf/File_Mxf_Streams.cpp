/*
 * Turns the linked sets of the header metadata and the essences found while reading into described
 * streams. Streams_Conclude leads: it pairs tracks with essences, lets the packages make streams
 * from them, and then adds what the descriptors tell. An essence kept elsewhere is looked for and
 * merged from its own file. The general fields come last, since they build on finished streams.
 * The steps share Essences, whose Pos tells whether a stream is already made, and the maps
 * Numbers_Given, Addresses and External_Sizes, so their order matters.
 */
#include "KeruloLib/Dv/DvDif_Text.h"
#include "KeruloLib/Dv/Dv_Tracks.h"
#include "KeruloLib/Dv/Media_File.h"
#include "KeruloLib/Framework/Findings.h"
#include "KeruloLib/Framework/Muxed_Streams.h"
#include "KeruloLib/Mxf/File_Mxf.h"
#include "KeruloLib/Video/Mpegv_Names.h"
#include "TobalLib/Base64_Url.h"
#include "TobalLib/Disk_File.h"
#include "TobalLib/Platform/Platform.h"

#include <ranges>
#include <set>

namespace
{
constexpr auto Replace = Field_Write::Replace;
constexpr uint8_t Layout_Separate_Fields = 1;
constexpr size_t Addresses_Maximum = 10; ///< tried for a track; writers give one or two
constexpr size_t Missing_Maximum = 100;  ///< files looked for in vain, each in what may be a large folder
constexpr std::u16string_view Formats_Even[] = {u"RV24", u"VC-3", u"YUV"}; ///< all frames have the same size

/// Empty without a month: writers that have no clock leave all of it 0.
Text_String Timestamp_Text(uint64_t Time)
{
    // From the top there are 16 bits of year, then a byte each for month, day, hour, minute,
    // second and units of 4 ms: 0x07E803050A1E0019 gives 2024-03-05 10:30:00.100.
    const auto Part = [Time](int Shift) { return Digits2_Make(Time >> Shift & 0xFF); };
    if (!(Time >> 40 & 0xFF))
        return {};
    return Text_String::Number_Make(Time >> 48) + u"-" + Part(40) + u"-" + Part(32) + u" " + Part(24) + u":" +
           Part(16) + u":" + Part(8) + u"." + Number_Padded((Time & 0xFF) * 4, 3, u'0');
}

/// By the complexity of the items and of the packages.
Text_String Operational_Pattern_Name(UInt128 Label)
{
    // Both bytes must lie in 1 to 3: 1 and 1 give OP-1a, 3 and 2 give OP-3b. Other values, such as
    // 0x10, give an empty text.
    const auto Items = static_cast<uint8_t>(Label.Low >> 24);
    const auto Packages = static_cast<uint8_t>(Label.Low >> 16);
    if (!Items || Items > 3 || !Packages || Packages > 3)
        return {};
    return {u'O', u'P', u'-', static_cast<char16_t>(u'0' + Items), static_cast<char16_t>(u'a' + Packages - 1)};
}
}

void File_Mxf::Streams_Conclude()
{
    // Tracks_Number must run before the packages are concluded, since Essence_Find goes by the
    // numbers it gives. A package that is listed twice is concluded once.
    const auto Packages = Packages_Find();
    Tracks_Number(Packages);
    std::set<const Mxf_Set*> Concluded;
    for (const auto* const Package : Packages)
        if (Concluded.insert(Package).second)
            Package_Conclude(*Package);
    // The header metadata may be damaged. What is there is described nevertheless.
    for (auto& [Number, Track] : Essences)
        Essence_Conclude(Number, Track, {});
    // A lone stream gets the size of its essence when that makes up at least 98 percent of the
    // file: of 1,000,000 bytes, 980,000 or more. Streams from other files count too, so a second
    // one rules this out.
    if (const auto* const Only = Essence_Only();
        Only && Only->Pos != Stream_None && Only->Size <= Input_Size && Only->Size >= Input_Size / 50 * 49 &&
        Stream_Count_Query(Stream_Kind::Video) + Stream_Count_Query(Stream_Kind::Audio) == 1)
        Stream_Field_Set_Named({Only->Kind, Only->Pos}, u"StreamSize", Only->Size);
    Preface_Conclude();
    if (!External_Sizes.empty())
    {
        // External_Sizes is keyed by the resolved name, so a file that several descriptors lead to
        // is added once.
        auto Size = Input_Size;
        for (const auto& [Name, External_Size] : External_Sizes)
            Size += External_Size;
        Stream_Field_Set(0, General_FileSize, Size, Replace);
    }
    Commercial_Name_Conclude();
}

/// Without numbers the tracks take the essence that is of their kind, in turn.
void File_Mxf::Tracks_Number(const std::vector<const Mxf_Set*>& Packages)
{
    // One track whose own number leads to an essence is enough to go by the numbers of all; then
    // none are given out.
    for (const auto* const Package : Packages)
        for (const auto* const Track : Sets_Find(Package->Members))
            if (Essences.contains(Track->Track_Number))
                return;
    std::set<uint32_t> Taken;
    for (const auto* const Package : Packages)
        for (const auto* const Descriptor : Descriptors_Find(*Package))
            for (const auto* const Track : Sets_Find(Package->Members))
            {
                if (Track->Track_Id != Descriptor->Track_Id || Numbers_Given.contains(Track))
                    continue;
                const auto Kind = Descriptor->Kind();
                // Takes the first essence of the descriptor's kind that is still free. With two
                // sound essences, a third sound track finds none and stays without a number.
                const auto Found = std::ranges::find_if(Essences, [&](const auto& Known) {
                    return Known.second.Kind == Kind && Kind != Stream_Kind::None && !Taken.contains(Known.first);
                });
                if (Found != Essences.end())
                    Taken.insert(Numbers_Given[Track] = Found->first);
            }
}

File_Mxf::Essence* File_Mxf::Essence_Find(const Mxf_Set& Track)
{
    // A number from Tracks_Number goes before the track's own, which in that case leads to no
    // essence.
    const auto Given = Numbers_Given.find(&Track);
    const auto Found = Essences.find(Given != Numbers_Given.end() ? Given->second : Track.Track_Number);
    return Found != Essences.end() ? &Found->second : nullptr;
}

void File_Mxf::Package_Conclude(const Mxf_Set& Package)
{
    // The tracks go first, because Essence_Conclude makes the streams that the descriptors are
    // then applied to.
    const auto Tracks = Sets_Find(Package.Members);
    for (const auto* const Track : Tracks)
    {
        if (Package.Type != Mxf_Set::Material_Package)
        {
            if (auto* const Found = Essence_Find(*Track))
                Essence_Conclude(Track->Track_Number, *Found, *Track);
            continue;
        }
        // Each track with a known duration and rate replaces the field, so the last one stays. 250
        // edit units at 25 a second give 250 * 1000 / 25 = 10000 ms.
        const auto* const Sequence = Set_Find(Track->Link);
        if (Sequence && Sequence->Duration != Mxf_Set::Duration_Unknown && Track->Edit_Rate > 0)
            Stream_Field_Set(0, General_Duration,
                Text_String::Number_Make(static_cast<double>(Sequence->Duration) * 1000 / Track->Edit_Rate, 0),
                Replace);
    }
    // An essence in this file goes first. Another file is looked for only when the descriptor has
    // both a kind and locators.
    for (const auto* const Descriptor : Descriptors_Find(Package))
        if (const auto* const Found = Essence_Described(Tracks, *Descriptor))
            Descriptor_Apply(*Descriptor, {Found->Kind, Found->Pos});
        else if (Descriptor->Kind() != Stream_Kind::None && !Descriptor->Locators.empty())
            External_Conclude(*Descriptor, Tracks);
}

/// The file that a locator leads to, seen from the folder of this one; empty when there is none. Many programs write
/// URLs. Nothing leads out of the folder: of a place elsewhere the last name is looked for.
const Text_String& File_Mxf::Address_Resolve(const Text_String& Address)
{
    // Results are kept by the address as written, failures too, as empty texts. Known addresses
    // are still answered after the limit is reached; only new ones are then refused without a look
    // at the disk.
    if (const auto Known = Addresses.find(Address); Known != Addresses.end())
        return Known->second;
    if (Addresses_Missing >= Missing_Maximum)
        return Text_String::Empty();

    const auto Is_There = [this](const Text_String& Name) {
        return Name.find(u"..") == Text_None && Disk_File::Path_Exists(Media_File_Path(*this, Name));
    };
    auto& Found = Addresses[Address];
    // The address is first tried as it stands, because a percent sign can be part of a real file
    // name.
    if (!Address.starts_with(u'/') && Is_There(Address))
        return Found = Address;
    // D:\clips\A%20B.mxf is decoded and cut behind its last separator to "A B.mxf", while the
    // relative clips/A%20B.mxf keeps its folder.
    auto Name = Platform::Name_From_Native(Url_Percent_Decode(Platform::Native_Name(Address)));
    const bool Is_Absolute = Name.starts_with(u'/') || Name.starts_with(u'\\') || Name.find(u':') != Text_None;
    if (Is_Absolute)
        Name.erase(0, Name.find_last_of(u"/\\:") + 1);
    if (Is_There(Name))
        return Found = Name;
    Addresses_Missing++;
    return Found;
}

/// The essence is in another file. Its locators are tried in turn.
void File_Mxf::External_Conclude(const Mxf_Set& Descriptor, const std::vector<const Mxf_Set*>& Tracks)
{
    const auto Kind = Descriptor.Kind();
    const auto Locators = Sets_Find(Descriptor.Locators);
    const auto Has_Address = [](const auto* Locator) { return !Locator->Address.empty(); };
    // Without an address there is nothing to look for or to name as missing, so no stream is made.
    if (!std::ranges::any_of(Locators, Has_Address))
        return;
    const auto Place = Stream_Create(Kind);
    if (!Place)
        return;
    const auto Track = std::ranges::find(Tracks, Descriptor.Track_Id, &Mxf_Set::Track_Id);
    if (Track != Tracks.end())
    {
        Stream_Field_Set_Named(Place, u"ID", Descriptor.Track_Id);
        Duration_Set(Place, **Track);
    }
    // Only one track of DV is analysed, here or in another file.
    bool May_Be_Dv = Kind == Stream_Kind::Video && std::ranges::none_of(std::views::values(Essences), &Essence::Is_Dv);
    // Streams from other files have no entry in Essences, so the video streams made before this
    // one are checked by their format.
    for (size_t Before = 0; May_Be_Dv && Before < Place.Pos; Before++)
        May_Be_Dv = Stream_Field_Get(Before, Video_Format) != u"DV";
    bool Is_Found = false;
    // Empty addresses are filtered out before the count, so they don't use up the ten tries. The
    // first file that can be merged ends the search.
    for (const auto* const Locator : Locators | std::views::filter(Has_Address) | std::views::take(Addresses_Maximum))
    {
        const auto& Name = Address_Resolve(Locator->Address);
        if (Name.empty())
            continue;
        const auto Found = Media_File_Merge(*this, *Settings, Name, true, Place, May_Be_Dv);
        if (!Found.Is_Found)
            continue;
        Is_Found = true;
        Stream_Field_Erase_Named(Place, Finding.Source_Info);
        External_Sizes[Name] = Found.Size;
        if (Found.Format == u"MXF")
            Stream_Field_Set_Named(Place, u"MuxingMode", Found.Format, Replace);
        break;
    }
    if (!Is_Found)
    {
        Stream_Field_Set_Named(Place, u"Source", (*std::ranges::find_if(Locators, Has_Address))->Address, Replace);
        Stream_Field_Set_Named(Place, Finding.Source_Info, u"Missing", Replace);
    }
    // Comes after the merge, so that what the other file tells of itself goes before most of what
    // the descriptor says.
    Descriptor_Apply(Descriptor, Place);
}

/// Null when the essence isn't in this file.
File_Mxf::Essence* File_Mxf::Essence_Described(const std::vector<const Mxf_Set*>& Tracks, const Mxf_Set& Descriptor)
{
    // The first track with this ID that leads to an essence decides. If the kinds differ, as with
    // a sound descriptor and a video essence, the result is null and no other track is tried.
    for (const auto* const Track : Tracks)
        if (auto* const Found = Track->Track_Id == Descriptor.Track_Id ? Essence_Find(*Track) : nullptr)
            return Found->Kind == Descriptor.Kind() ? Found : nullptr;
    auto* const Only = Essence_Only();
    return Only && Only->Kind == Descriptor.Kind() ? Only : nullptr;
}

void File_Mxf::Essence_Conclude(uint32_t Number, Essence& Track, const Mxf_Set& Description)
{
    // Several packages and the last loop of Streams_Conclude can come here with the same essence.
    // The first call makes the stream, and later ones must not make another.
    if (Track.Pos != Stream_None || Track.Kind == Stream_Kind::None)
        return;
    auto* const Parser = Track.Parser.get();
    // Seconds of an edit unit, 0.04 at a rate of 25, or 0 when the rate is unknown. The DV parser
    // gets them before Parse_Finish ends its work.
    const double Step = Description.Edit_Rate > 0 ? 1 / Description.Edit_Rate : 0;
    if (auto* const Tape = dynamic_cast<File_DvDif*>(Parser))
        Tape->Sample_Steps_Set({Step, Step, Step});
    if (Parser)
        Parser->Parse_Finish();
    const auto Place = Stream_Create(Track.Kind);
    Track.Pos = Place.Pos;
    if (!Place)
        return;
    // Without a track the number of the essence serves as ID and is shown in hexadecimal:
    // 0x15010500 as 15010500, not as 352388352.
    const bool Has_Id = Description.Track_Id != Mxf_Set::None;
    Stream_Field_Set_Named(Place, u"ID", Has_Id ? Description.Track_Id : Number);
    if (!Has_Id)
        Stream_Field_Set_Named(Place, u"ID/String", Text_String::Number_Make(Number, 16), Replace);
    if (Track.Is_Dv && Description.Edit_Rate > 0)
        Stream_Field_Set(Track.Pos, Video_FrameRate, Description.Edit_Rate);
    Subparser_Stream_Merge(Parser, Place);
    if (Stream_Field_Get_Named(Place, u"Format").empty())
        Stream_Field_Set_Named(Place, u"Format", Track.Format);
    // Has to follow the merge, since the duration of the track replaces the parser's. The frame
    // count that it sets is read below.
    Duration_Set(Place, Description);
    if (Track.Is_Dv)
        Dv_Length_Set(*this, Track.Pos, Parser);
    const auto Frame_Count = Stream_Field_Get(Track.Pos, Video_FrameCount).Float64_Parse();
    // A single element may be a frame or a whole clip. It passes as a frame when enough of its
    // size fit in the file: for 100 frames in a file of 101 MB, 1 MB does and 100 MB doesn't.
    const bool Are_Frames =
        Track.Elements > 1 || (std::ranges::count(Formats_Even, std::u16string_view(Track.Format)) &&
                                  static_cast<double>(Track.Size) * Frame_Count <= Input_Size);
    const bool Is_Constant = Track.Kind == Stream_Kind::Video && Track.Is_Even && Are_Frames;
    if ((Track.Is_Dv || Is_Constant) && Stream_Field_Get(Track.Pos, Video_BitRate).empty())
    {
        // For a DV clip the size is spread over its frames; otherwise it counts as one frame.
        // 144000 * 8 * 25 gives 28800000 bit/s, and a clip of 36000000 bytes with 250 frames comes
        // to the same.
        const auto Frames = Track.Is_Dv && Track.Is_Clip ? Frame_Count : 1;
        if (Frames > 0 && Description.Edit_Rate > 0)
            Stream_Field_Set(Track.Pos, Video_BitRate,
                Text_String::Number_Make(static_cast<double>(Track.Size) * 8 / Frames * Description.Edit_Rate, 0));
    }
    if (Track.Kind == Stream_Kind::Video && Parser)
        Muxed_Streams_Merge(*this, *Parser, Track.Pos);
}

/// As the track promises it, which may be more than there is.
void File_Mxf::Duration_Set(Stream_Place Place, const Mxf_Set& Description)
{
    const auto [Kind, Pos] = Place;
    const auto* const Sequence = Set_Find(Description.Link);
    const bool Is_Known = Sequence && Sequence->Duration != Mxf_Set::Duration_Unknown;
    // A duration of 0 is treated like an unknown one, and the fields keep what they have. For
    // video an edit unit counts as a frame, so the frame count needs no rate, but the milliseconds
    // do.
    const auto Duration = Is_Known ? Sequence->Duration : 0;
    if (Duration && Kind == Stream_Kind::Video)
        Stream_Field_Set(Pos, Video_FrameCount, Duration, Replace);
    if (Duration && Description.Edit_Rate > 0)
        Stream_Field_Set(Place, Generic_Field::Duration,
            Text_String::Number_Make(static_cast<double>(Duration) * 1000 / Description.Edit_Rate, 0), Replace);
}

/// Adds what the stream itself doesn't tell.
void File_Mxf::Descriptor_Apply(const Mxf_Set& Descriptor, Stream_Place Place)
{
    if (!Place)
        return;
    const auto Pos = Place.Pos;
    // Writes only into an empty field, so what the stream tells goes first and, among the calls
    // below, the earlier one wins. Many numbers are passed as Is_Known too, which keeps a 0 from
    // being written.
    const auto Set = [&](std::u16string_view Name, const Field_Value& Value, bool Is_Known = true) {
        if (Is_Known && !Value.Text.empty() && Stream_Field_Get_Named(Place, Name).empty())
            Stream_Field_Set_Named(Place, Name, Value);
    };
    const auto Coding = Mxf_Coding_Find(Descriptor.Coding);
    Set(u"Format", Coding.Format);
    Set(u"Format_Version", Coding.Version);
    Set(u"Resolution", Descriptor.Resolution, Descriptor.Resolution);
    if (Descriptor.Duration != Mxf_Set::Duration_Unknown && Descriptor.Edit_Rate > 0)
        Set(u"Duration",
            Text_String::Number_Make(static_cast<double>(Descriptor.Duration) * 1000 / Descriptor.Edit_Rate, 0));
    if (Place.Kind == Stream_Kind::Audio)
    {
        Set(u"SamplingRate", Text_String::Number_Make(Descriptor.Sampling_Rate, 0), Descriptor.Sampling_Rate > 0);
        Set(u"Channel(s)", Descriptor.Channels, Descriptor.Channels);
        Set(u"BitRate", uint64_t{Descriptor.Bytes_Per_Second} * 8, Descriptor.Bytes_Per_Second);
        // PCM with 48000 samples, 2 channels and 24 bits has 2304000 bit/s. This is used only when
        // the bytes per second were not told. The format may have come from the coding label just
        // above.
        const auto Bit_Rate = Descriptor.Sampling_Rate * Descriptor.Channels * Descriptor.Resolution;
        if (Stream_Field_Get(Pos, Audio_Format) == u"PCM")
            Set(u"BitRate", Text_String::Number_Make(Bit_Rate, 0), Bit_Rate > 0);
        return;
    }

    // A stream of single fields tells a height of 540 where Height() gives the 1080 of the frame.
    // It is replaced directly because Set leaves a filled field alone.
    if (Descriptor.Frame_Layout == Layout_Separate_Fields &&
        Stream_Field_Get(Pos, Video_Height).UInt32_Parse() * uint64_t{2} == Descriptor.Height())
        Stream_Field_Set(Pos, Video_Height, Descriptor.Height(), Replace); // each picture is a field
    Set(u"Width", Descriptor.Width(), Descriptor.Width());
    Set(u"Height", Descriptor.Height(), Descriptor.Height());
    Set(u"FrameRate", Descriptor.Edit_Rate, Descriptor.Edit_Rate > 0);
    const bool Is_Variable = Stream_Field_Get(Pos, Video_BitRate_Mode) == u"VBR";
    // At a variable rate the descriptor's value counts as nominal. Otherwise it is the bit rate
    // itself, and the stream's nominal rate steps in when that is still empty.
    Set(Is_Variable ? u"BitRate_Nominal" : u"BitRate", Descriptor.Bit_Rate, Descriptor.Bit_Rate);
    Set(u"BitRate", Stream_Field_Get(Pos, Video_BitRate_Nominal), !Is_Variable);
    // Both groups of bits must be set: 0x48 passes with 0x40 and 0x08, but 0x85 has no bit of 0x70
    // and gets no profile.
    if (Descriptor.Profile_Level & 0x70 && Descriptor.Profile_Level & 0x0F)
        Set(u"Format_Profile", Mpegv_Profile_Level_Name(Descriptor.Profile_Level));
    if (Descriptor.Coded_Content == 1 || Descriptor.Coded_Content == 2)
        Set(u"ScanType", Descriptor.Coded_Content == 1 ? u"Progressive" : u"Interlaced");
    Set(u"ScanType", Descriptor.Frame_Layout ? u"Interlaced" : u"Progressive", Descriptor.Frame_Layout != UINT8_MAX);
    if (Descriptor.Aspect_Ratio <= 0)
        return;
    // The ratios are compared as texts. If they differ, the pixel ratio is erased, as it belongs
    // to the old shape, and the stream's own ratio is kept as the original one.
    const Field_Value Ratio = Descriptor.Aspect_Ratio;
    const auto Ratio_Own = Stream_Field_Get(Pos, Video_DisplayAspectRatio);
    if (Ratio_Own == Ratio.Text)
        return;
    Stream_Field_Erase(Pos, Video_PixelAspectRatio);
    Stream_Field_Set(Pos, Video_DisplayAspectRatio, Ratio, Replace);
    if (!Ratio_Own.empty())
        Stream_Field_Set(Pos, Video_DisplayAspectRatio_Original, Ratio_Own);
}

void File_Mxf::Preface_Conclude()
{
    const auto* const Found = Set_Find(Preface);
    if (!Found)
        return;
    Stream_Field_Set(0, General_Encoded_Date, Timestamp_Text(Found->Modified), Replace);
    Stream_Field_Set(0, General_Format_Profile, Operational_Pattern_Name(Found->Operational_Pattern));
    for (const auto* const Program : Sets_Find(Found->Members))
    {
        if (Program->Product.empty())
            continue;
        const auto Name =
            Program->Company.empty() ? Program->Product : Text_String(Program->Company + u" " + Program->Product);
        Text_String Version;
        // Joins the five numbers to a text like 2.1.0.4.1. When all are 0, the written version is
        // used instead of 0.0.0.0.0.
        for (const auto Number : Program->Version)
            Version += (Version.empty() ? u"" : u".") + Text_String::Number_Make(Number);
        if (Program->Version == Mxf_Version())
            Version = Program->Version_Text;
        Stream_Field_Set(
            0, General_Encoded_Application, Version.empty() ? Name : Text_String(Name + u" " + Version), Replace);
        Stream_Field_Set(0, General_Encoded_Library_Name, Name, Replace);
        Stream_Field_Set(0, General_Encoded_Library_Version, Version, Replace);
    }
}

/// A file with a single picture stream is known by the name of that.
void File_Mxf::Commercial_Name_Conclude()
{
    // Bit rates must match to the digit. Two rows share MPEG Video, 4:2:2 and 50000000, and only
    // Is_Intra tells them apart.
    constexpr struct
    {
        std::u16string_view Format;
        bool Is_Intra;
        std::u16string_view Colorimetry;
        std::u16string_view Bit_Rate;
        std::u16string_view Name;
    } Names[] = {
        {u"AVC", true, u"4:2:0", u"56064000", u"AVC-Intra 50"},
        {u"AVC", true, u"4:2:2", u"113664000", u"AVC-Intra 100"},
        {u"MPEG Video", true, u"4:2:2", u"30000000", u"XDCAM IMX 30"},
        {u"MPEG Video", true, u"4:2:2", u"40000000", u"XDCAM IMX 40"},
        {u"MPEG Video", true, u"4:2:2", u"50000000", u"XDCAM IMX 50"},
        {u"MPEG Video", false, u"4:2:0", u"18000000", u"XDCAM HD 18"},
        {u"MPEG Video", false, u"4:2:0", u"25000000", u"XDCAM HD 25"},
        {u"MPEG Video", false, u"4:2:0", u"35000000", u"XDCAM HD 35"},
        {u"MPEG Video", false, u"4:2:2", u"50000000", u"XDCAM HD422"},
    };

    if (Stream_Count_Query(Stream_Kind::Video) != 1)
        return;
    Streams_Complete_Pass(); // the names go by the bit rate
    Text_String Name = Stream_Field_Get(0, Video_Format_Commercial_IfAny);
    if (Name.empty() && Stream_Field_Get(0, Video_Format) == u"DV")
        Name = u"DV";
    // A name that the stream brings along, or DV, is also shown with the container in front. Of
    // the names in the table only those for AVC are.
    bool Has_Container = !Name.empty();
    // The test for an empty name protects one that is already known and stops the matching after
    // the first row that fits.
    for (const auto& Row : Names)
        if (Name.empty() && Stream_Field_Get(0, Video_Format) == Row.Format &&
            (Stream_Field_Get(0, Video_Format_Settings_GOP) == u"N=1") == Row.Is_Intra &&
            Stream_Field_Get(0, Video_Colorimetry) == Row.Colorimetry &&
            (Stream_Field_Get(0, Video_BitRate) == Row.Bit_Rate ||
                Stream_Field_Get(0, Video_BitRate_Nominal) == Row.Bit_Rate))
        {
            Name = Row.Name;
            Has_Container = Row.Format == u"AVC";
            Stream_Field_Set(0, Video_Format_Commercial_IfAny, Name);
        }
    if (Name.empty())
        return;
    Stream_Field_Set(0, General_Format_Commercial_IfAny, Name);
    if (Has_Container)
        Stream_Field_Set(0, General_Format_Commercial, u"MXF " + Name);
}
