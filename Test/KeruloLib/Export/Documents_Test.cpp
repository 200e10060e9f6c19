/*
 * Builds the MPEG-7 and PBCore reports from made-up streams and compares their text. Built selects
 * the format through the library's settings, builds the report and evens out line ends and the
 * present time. Two tests compare a whole document made from Film; the others hand tables of cases
 * to Check, which looks for pieces that must or must not occur. The settings are shared by the
 * whole process and outlast a test, so each document is built right after its format is set, and a
 * test that changes another setting has to put it back.
 */
#include "Fake_Analysis.h"

namespace
{
using Streams = std::vector<Fake_Analysis::Stream>;

class Documents : public testing::Test
{
protected:
    /// The document with "\n" as its line ends and the present time as "NOW".
    static std::string Built(const Text_String& Inform, const Streams& File)
    {
        Fake_Analysis Analysis(File);
        // Stays set afterwards. Nothing resets it, as each call sets the format it needs.
        Library_Settings::Get().Setting_Apply(u"inform", Inform);
        auto Text = Report_Build(Analysis).Utf8_Encode();
        // Every line has to end with "\r\n". Equal counts are checked before the "\r" are taken
        // out, since the expected texts have "\n" alone.
        EXPECT_EQ(std::ranges::count(Text, '\n'), std::ranges::count(Text, '\r'));
        std::erase(Text, '\r');
        constexpr size_t Size = 19; // "2026-01-02T03:04:05"
        std::string Result = Text;
        // MPEG-7 writes the present time with "+00:00", PBCore with "Z" in the comment that goes
        // on with "by". Looking for "Z by" and not for "Z" leaves the dates of the file itself in
        // place, such as 2008-01-02T03:04:05Z.
        for (const std::string End : {"+00:00", "Z by"})
            for (size_t At = Result.find(End); At != Result.npos; At = Result.find(End, At + 1))
                if (At >= Size && Result[At - 9] == 'T' && Result[At - 3] == ':')
                {
                    // At is where the ending starts, so the "T" of the time stands 9 before it and
                    // the last colon 3 before it. At >= Size keeps the indexes from running below
                    // 0.
                    Result.replace(At - Size, Size, "NOW");
                    // The text has shrunk by 16, so the ending has moved too: from 33 it goes to
                    // 17, right behind "NOW" at 14 to 16. The search then goes on one further.
                    At -= Size - 3;
                }
        return Result;
    }

    // Parts must all occur in the document, in whatever order; none of Absent may. Absent has a
    // default so that a case can leave it out.
    struct Case
    {
        Streams File;
        std::vector<std::string> Parts;
        std::vector<std::string> Absent = {};
    };
    static void Check(const Text_String& Inform, const std::vector<Case>& Cases)
    {
        for (const auto& [File, Parts, Absent] : Cases)
        {
            // A missing piece doesn't end the test: all cases are tried, and each failure prints
            // the whole document.
            const auto Text = Built(Inform, File);
            for (const auto& Part : Parts)
                EXPECT_NE(Text.find(Part), std::string::npos) << Part << "\nis not in\n" << Text;
            for (const auto& Part : Absent)
                EXPECT_EQ(Text.find(Part), std::string::npos) << Part << "\nis in\n" << Text;
        }
    }
};

constexpr auto General = Stream_Kind::General;
constexpr auto Video = Stream_Kind::Video;
constexpr auto Audio = Stream_Kind::Audio;

const Streams Film = {
    {General,
        {{u"CompleteName", u"/a/R&D.mpg"}, {u"FileName", u"R&D"}, {u"FileExtension", u"mpg"}, {u"Format", u"MPEG-PS"},
            {u"FileSize", u"1234"}, {u"OverallBitRate", u"6000000"}, {u"OverallBitRate_Mode", u"VBR"},
            {u"Album", u"\"A\" <1>"}, {u"Director", u"D"}, {u"Encoded_Date", u"UTC 2008-01-02 03:04:05"}}},
    {Video, {{u"ID", u"224"}, {u"Format", u"MPEG Video"}, {u"Format_Version", u"Version 2"},
                {u"Format_Profile", u"Main@Main"}, {u"Format_Settings_GOP", u"M=3, N=12"}, {u"BitRate_Mode", u"VBR"},
                {u"Width", u"720"}, {u"Height", u"576"}, {u"DisplayAspectRatio", u"1.333"}, {u"FrameRate", u"25.000"},
                {u"FrameCount", u"1500"}, {u"Standard", u"PAL"}, {u"ScanType", u"Interlaced"}, {u"Delay", u"1500"},
                {u"Delay/String3", u"00:00:01.500"}}},
    {Audio, {{u"Format", u"PCM"}, {u"Channel(s)", u"2"}, {u"SamplingRate", u"48000"}, {u"Resolution", u"16"},
                {u"Language", u"en-us"}, {u"Language/String3", u"eng"}, {u"Own <", u"a\u0001\uFFFF&"}}},
};
}

TEST_F(Documents, Mpeg7)
{
    // Compared to the byte, so tabs count, and so does the library's version, which appears twice.
    // Some values are worked out: a Delay of 1500 ms is 1 s and 0.5 * 90000 = 45000 parts, hence
    // T00:00:01:45000F90000. 1500 frames at 25 per second are 60 s, hence PT0H1M0S0N25F. N=12 and
    // M=3 of the GOP become the intra and anchor distances, and VBR becomes variable="true".
    EXPECT_EQ(Built(u"MPEG-7", Film), R"(<?xml version="1.0" encoding="UTF-8"?>
<!-- Generated at NOW+00:00 by KeruloLib - v0.7.32 -->
<mpeg7:Mpeg7 xmlns="urn:mpeg:mpeg7:schema:2004" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance" xmlns:mpeg7="urn:mpeg:mpeg7:schema:2004" xsi:schemaLocation="urn:mpeg:mpeg7:schema:2004 http://standards.iso.org/ittf/PubliclyAvailableStandards/MPEG-7_schema_files/mpeg7-v2.xsd">
	<mpeg7:DescriptionMetadata>
		<mpeg7:PrivateIdentifier>R&amp;D.mpg</mpeg7:PrivateIdentifier>
		<mpeg7:CreationTime>NOW+00:00</mpeg7:CreationTime>
		<mpeg7:Instrument>
			<mpeg7:Tool>
				<mpeg7:Name>KeruloLib - v0.7.32</mpeg7:Name>
			</mpeg7:Tool>
		</mpeg7:Instrument>
	</mpeg7:DescriptionMetadata>
	<mpeg7:Description xsi:type="CreationDescriptionType">
		<mpeg7:CreationInformation>
			<mpeg7:Creation>
				<mpeg7:Title type="albumTitle">&quot;A&quot; &lt;1&gt;</mpeg7:Title>
				<mpeg7:Creator>
					<mpeg7:Role href="urn:mpeg:mpeg7:cs:RoleCS:2001:PRODUCER"/>
					<mpeg7:Agent xsi:type="PersonGroupType">
						<mpeg7:Name>D</mpeg7:Name>
					</mpeg7:Agent>
				</mpeg7:Creator>
			</mpeg7:Creation>
		</mpeg7:CreationInformation>
	</mpeg7:Description>
	<mpeg7:Description xsi:type="ContentEntityType">
		<mpeg7:MultimediaContent xsi:type="AudioVisualType">
			<mpeg7:AudioVisual>
				<mpeg7:MediaInformation>
					<mpeg7:MediaProfile>
						<mpeg7:MediaFormat>
							<mpeg7:Content href="urn:mpeg:mpeg7:cs:ContentCS:2001:2">
								<mpeg7:Name xml:lang="en">Audiovisual</mpeg7:Name>
							</mpeg7:Content>
							<mpeg7:FileFormat href="urn:mpeg:mpeg7:cs:FileFormatCS:2001:3">
									<mpeg7:Name xml:lang="en">mpeg</mpeg7:Name>
									<mpeg7:Term termID="3.1">
										<mpeg7:Name xml:lang="en">mpeg-ps</mpeg7:Name>
									</mpeg7:Term>
							</mpeg7:FileFormat>
							<mpeg7:FileSize>1234</mpeg7:FileSize>
							<mpeg7:System href="urn:mpeg:mpeg7:cs:SystemCS:2001:1">
								<mpeg7:Name xml:lang="en">PAL</mpeg7:Name>
							</mpeg7:System>
							<mpeg7:BitRate variable="true">6000000</mpeg7:BitRate>
							<mpeg7:VisualCoding>
								<mpeg7:Format href="urn:mpeg:mpeg7:cs:VisualCodingFormatCS:2001:2">
									<mpeg7:Name xml:lang="en">MPEG-2 Video</mpeg7:Name>
									<mpeg7:Term termID="2.2">
										<mpeg7:Name xml:lang="en">MPEG-2 Video Main Profile</mpeg7:Name>
										<mpeg7:Term termID="2.2.2">
											<mpeg7:Name xml:lang="en">MPEG-2 Video Main Profile @ Main Level</mpeg7:Name>
										</mpeg7:Term>
									</mpeg7:Term>
								</mpeg7:Format>
								<mpeg7:Frame aspectRatio="1.333" height="576" width="720" rate="25.000" structure="interlaced"/>
							</mpeg7:VisualCoding>
							<mpeg7:AudioCoding>
								<mpeg7:Format href="urn:mpeg:mpeg7:cs:AudioCodingFormatCS:2001:8">
									<mpeg7:Name xml:lang="en">Linear PCM</mpeg7:Name>
								</mpeg7:Format>
								<mpeg7:AudioChannels>2</mpeg7:AudioChannels>
								<mpeg7:Sample rate="48000" bitsPer="16"/>
								<mpeg7:Presentation href="urn:mpeg:mpeg7:cs:AudioPresentationCS:2001:3">
									<mpeg7:Name>stereo</mpeg7:Name>
								</mpeg7:Presentation>
							</mpeg7:AudioCoding>
						</mpeg7:MediaFormat>
						<mpeg7:MediaTranscodingHints>
							<mpeg7:CodingHints intraFrameDistance="12" anchorFrameDistance="3"/>
						</mpeg7:MediaTranscodingHints>
					</mpeg7:MediaProfile>
				</mpeg7:MediaInformation>
				<mpeg7:MediaTime>
					<mpeg7:MediaTimePoint>T00:00:01:45000F90000</mpeg7:MediaTimePoint>
					<mpeg7:MediaDuration>PT0H1M0S0N25F</mpeg7:MediaDuration>
				</mpeg7:MediaTime>
			</mpeg7:AudioVisual>
		</mpeg7:MultimediaContent>
	</mpeg7:Description>
</mpeg7:Mpeg7>
)");
}

TEST_F(Documents, Mpeg7_Terms_And_Times)
{
    // There is no General stream here, so nothing but the video fields can lead to the term.
    const auto Mpeg2 = [](const char16_t* Profile) {
        return Streams{
            {Video, {{u"Format", u"MPEG Video"}, {u"Format_Version", u"Version 2"}, {u"Format_Profile", Profile}}}};
    };
    const auto Sound = [](const char16_t* Version, const char16_t* Layer) {
        return Streams{{General, {{u"Format", u"MPEG Audio"}}},
            {Audio, {{u"Format", u"MPEG Audio"}, {u"Format_Version", Version}, {u"Format_Profile", Layer}}}};
    };
    // The closing quote is part of it: the reference must end at the main term 2, and the finer
    // ones follow as nested terms such as 2.4 and 2.4.2.
    const std::string Coding = "VisualCodingFormatCS:2001:2\"";
    // Many pieces include the quote or bracket next to a value, so that a longer value doesn't
    // pass. "4:2:2@Main" gets no reference and keeps its plain format name. In the times,
    // 4147200001 samples at 48000 Hz are 86400 s and one sample: P1DT0H0M0S1N48000F. A rate of
    // 2^63 doesn't fit a signed 64-bit number and leaves the duration empty. Negative and huge
    // delays give a start of 0, and an original delay of 3600040 ms is one hour and 40 parts of
    // 1000. The parts are 90000 with MPEG-PS.
    Check(u"MPEG-7",
        {
            {{{General, {{u"Format", u"ZIP"}, {u"Director", u"D"}}}},
                {"<mpeg7:Multimedia>", "cs:ContentCS:2009:50\">\n\t\t\t\t\t\t\t\t<mpeg7:Name xml:lang=\"en\"></",
                    "CS:2001:10\"", ">zip<"},
                {"MediaTime", "Creat\"", "CreationInformation"}},
            {{{General, {{u"Format", u"Wave64"}}}}, {"urn:x-mpeg7-kerulo:cs:FileFormatCS:2009:53\"", ">wave64<"}},
            {{{Stream_Kind::Image, {}}, {Audio, {}}}, {"\"MultimediaType\"", ">Audiovisual<"}},
            {{{General, {{u"Format", u"Bitmap"}}}, {Stream_Kind::Image, {}}},
                {"\"ImageType\"", "ContentCS:2001:4.1\"", ">Image<", "FileFormatCS:2001:11\"", ">bmp<"}},
            {Mpeg2(u"Spatial Scalable@High 1440"), {Coding, "termID=\"2.4\"", "\"2.4.2\"", "@ High 1440 Level<"}},
            {Mpeg2(u"4:2:2@High"), {Coding, "termID=\"2.5.3\""}},
            {Mpeg2(u"4:2:2@Main"), {">MPEG Video<"}, {"VisualCodingFormatCS"}},
            {Sound(u"Version 1", u"Layer 3"), {">mp3<", ">MPEG-1 Audio Layer III<", ">none<"}},
            {Sound(u"Version 2", u"Layer 2"), {"<mpeg7:FileFormat>", ">MPEG Audio<", ">MPEG-2 Backward Compatible"}},
            {{{Video, {{u"Format", u"DV"}, {u"Colorimetry", u"4:2:0"}}}},
                {"<mpeg7:Format colorDomain=\"color\">", ">DV<",
                    "<mpeg7:ColorSampling> <!-- YUV 4:2:0 Interlaced -->\n",
                    "<mpeg7:Period horizontal=\"4.0\" vertical=\"2.0\"/>"}},
            {{{Audio, {{u"Channel(s)", u"6"}, {u"ChannelPositions/String2", u"3/2/0.1"}}}}, {">Home theater 5.1<"}},
            {{{Video, {{u"BitRate_Mode", u"CBR"}}}, {Audio, {{u"BitRate_Mode", u"VBR"}}},
                 {General, {{u"OverallBitRate", u"9"}}}},
                {"<mpeg7:BitRate>9<"}},
            {{{Audio, {{u"SamplingRate", u"48000"}, {u"SamplingCount", u"4147200001"}}}},
                {">T00:00:00:0F1000<", ">P1DT0H0M0S1N48000F<"}},
            {{{Audio, {{u"SamplingRate", u"9223372036854775808"}, {u"SamplingCount", u"5"}}}},
                {"<mpeg7:MediaDuration></"}},
            {{{Video, {{u"Delay", u"-3540000"}}}}, {">T00:00:00:0F1000<"}},
            {{{Video, {{u"Delay", u"0"}, {u"Delay_Original", u"3600040"}}}}, {">T01:00:00:40F1000<"}},
            {{{Video, {{u"Delay", u"3600000"}, {u"Delay_Settings", u"DropFrame=No"}, {u"Delay_Original", u"0"}}}},
                {">T01:00:00:0F1000<"}},
            {{{Video, {{u"Delay", u"1e30"}}}, {General, {{u"Format", u"MPEG-PS"}}}}, {">T00:00:00:0F90000<"}},
        });
}

TEST_F(Documents, Mpeg7_Replaces_What_The_Host_Asks_For)
{
    // The text before the semicolon is replaced by the one behind it, here within the URN of the
    // library's own terms.
    Library_Settings::Get().Setting_Apply(u"inform_replace", u"kerulo;own");
    Check(u"MPEG-7", {{{{General, {{u"Format", u"ZIP"}}}}, {"urn:x-mpeg7-own:"}}});
    // Replaces the word by itself, which undoes the setting. Otherwise later tests in the same
    // process would get "own", and the one that expects "x-mpeg7-kerulo" would fail if it ran
    // after this one.
    Library_Settings::Get().Setting_Apply(u"inform_replace", u"kerulo;kerulo");
}

TEST_F(Documents, PBCore)
{
    // Several fields change on their way. "UTC 2008-01-02 03:04:05" becomes 2008-01-02T03:04:05Z,
    // the start is taken from Delay/String3, and the track's language is the three-letter "eng",
    // while the annotation keeps "en-us". The annotation joins the fields with "|" and leaves out
    // those with a slash in their name. Two tracks are counted, as General is none. The audio
    // stream has no ID, so its track has no identifier.
    EXPECT_EQ(Built(u"PBCore", Film), R"(<?xml version="1.0" encoding="UTF-8"?>
<PBCoreDescriptionDocument xsi:schemaLocation="http://www.pbcore.org/PBCore/PBCoreNamespace.html http://www.pbcore.org/PBCore/PBCoreXSD_Ver_1-2-1.xsd" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance" xmlns="http://www.pbcore.org/PBCore/PBCoreNamespace.html">
	<!-- Generated at NOWZ by KeruloLib - v0.7.32 -->
	<!-- Warning: Kerulo outputs only pbcoreInstantiation, other mandatory PBCore data is junk -->
	<pbcoreIdentifier>
		<identifier>***</identifier>
		<identifierSource>***</identifierSource>
	</pbcoreIdentifier>
	<pbcoreTitle>
		<title>***</title>
	</pbcoreTitle>
	<pbcoreDescription>
		<description>***</description>
		<descriptionType>***</descriptionType>
	</pbcoreDescription>
	<pbcoreInstantiation>
		<pbcoreFormatID>
			<formatIdentifier>R&amp;D</formatIdentifier>
			<formatIdentifierSource version="PBCoreXSD_Ver_1.2_D1">File Name</formatIdentifierSource>
		</pbcoreFormatID>
		<formatDigital>video/x-mpeg-ps</formatDigital>
		<formatLocation>/a/R&amp;D.mpg</formatLocation>
		<dateCreated>2008-01-02T03:04:05Z</dateCreated>
		<formatMediaType version="PBCoreXSD_Ver_1.2_D1">Video</formatMediaType>
		<formatGenerations version="PBCoreXSD_Ver_1.2_D1" />
		<formatFileSize>1234</formatFileSize>
		<formatTimeStart>00:00:01.500</formatTimeStart>
		<formatDataRate>6000000 VBR</formatDataRate>
		<formatTracks>2</formatTracks>
		<pbcoreEssenceTrack>
			<essenceTrackType>Video</essenceTrackType>
			<essenceTrackIdentifier>224</essenceTrackIdentifier>
			<essenceTrackIdentifierSource>ID (Kerulo)</essenceTrackIdentifierSource>
			<essenceTrackStandard>PAL</essenceTrackStandard>
			<essenceTrackEncoding>MPEG Video Main@Main</essenceTrackEncoding>
			<essenceTrackFrameSize>720x576</essenceTrackFrameSize>
			<essenceTrackAspectRatio>1.333</essenceTrackAspectRatio>
			<essenceTrackFrameRate>25.000</essenceTrackFrameRate>
			<essenceTrackAnnotation>ID: 224|Format: MPEG Video|Format_Version: Version 2|Format_Profile: Main@Main|Format_Settings_GOP: M=3, N=12|BitRate_Mode: VBR|Width: 720|Height: 576|DisplayAspectRatio: 1.333|FrameRate: 25.000|FrameCount: 1500|Standard: PAL|ScanType: Interlaced|Delay: 1500</essenceTrackAnnotation>
		</pbcoreEssenceTrack>
		<pbcoreEssenceTrack>
			<essenceTrackType>Audio</essenceTrackType>
			<essenceTrackLanguage>eng</essenceTrackLanguage>
			<essenceTrackEncoding>PCM</essenceTrackEncoding>
			<essenceTrackBitDepth version="PBCoreXSD_Ver_1.2_D1">16</essenceTrackBitDepth>
			<essenceTrackSamplingRate>48000</essenceTrackSamplingRate>
			<essenceTrackAnnotation>Format: PCM|Channel(s): 2|SamplingRate: 48000|Resolution: 16|Language: en-us|Own &lt;: a&amp;</essenceTrackAnnotation>
		</pbcoreEssenceTrack>
	</pbcoreInstantiation>
</PBCoreDescriptionDocument>
)");
    // The plain name must mean version 1.2. Both texts are built anew, and they can be equal only
    // because Built has put "NOW" in place of the time.
    EXPECT_EQ(Built(u"PBCore", Film), Built(u"PBCore_1.2", Film));
}

TEST_F(Documents, PBCore_Of_Other_Files)
{
    // A file without streams gives 0 tracks and no essence part. A date gets its "Z" only if it
    // says UTC: "2004-11-25 12:30" becomes 2004-11-25T12:30, and a lone year stays as it is. A
    // language without its three-letter form is left out. The time code menu is shown as a track
    // but isn't counted, so the last case has 1 track with the text stream; the DVD menu doesn't
    // appear at all. Without an ID, the identifier comes from StreamKindID.
    Check(u"PBCore",
        {
            {{{General, {{u"Format", u"ZIP"}, {u"Recorded_Date", u"1999-01-30 03:28:45 UTC"}}}},
                {">application/x-zip<", ">application/octet-stream<", "<formatTracks>0<",
                    "<dateIssued>1999-01-30T03:28:45Z<"},
                {"essence", "dateCreated"}},
            {{{General, {{u"Format", u"X"}, {u"Encoded_Date", u"2004-11-25 12:30"}, {u"Recorded_Date", u"1901"}}},
                 {Stream_Kind::Image, {}}, {Audio, {{u"Language", u"Own"}}}},
                {">image/x-x<", ">Sound<", "<formatTracks>2<", "<dateCreated>2004-11-25T12:30<", "<dateIssued>1901<"},
                {"essenceTrackLanguage"}},
            {{{Stream_Kind::Text, {{u"Format", u"EIA-608"}, {u"StreamKindID", u"0"}}},
                 {Stream_Kind::Menu, {{u"Format", u"TimeCode"}}}, {Stream_Kind::Menu, {{u"Format", u"DVD"}}}},
                {">Text<", ">caption<", ">timecode<", "Source>StreamKindID (Kerulo)<", "<formatTracks>1<"}, {"DVD"}},
        });
}
