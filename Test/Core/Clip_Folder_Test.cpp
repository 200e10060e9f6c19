/*
 * Builds the folders of P2 cards, XDCAM discs and Blu-ray discs in a temporary folder and checks
 * that the analysis takes each for one recording. The media come from ffmpeg, the XML and the
 * binary Blu-ray files are put together here byte by byte. Tests write their files first, then
 * open the folder or one file in it, and read single fields or whole reports. Where media and
 * description both exist, their values are chosen to differ or to complete each other, so that a
 * field shows where it came from.
 */
#include "Core/Analysis_Core.h"
#include "Support/Media.h"
#include "Support/Temporary_Folder.h"

#include <map>

// Cards and discs of cameras: one recording in many files.

namespace
{
class Clip_Folder : public testing::Test
{
protected:
    void Media_Copy(const std::string& Name, const std::string& Arguments) const
    {
        std::filesystem::create_directories((Folder.Root / Name).parent_path());
        std::filesystem::copy_file(Media_Make(Arguments, "mxf"), Folder.Root / Name);
    }
    // Can be called again after the folder has changed: a session starts anew and the folder is
    // read again, with one file expected in the list as before.
    void Open()
    {
        Core.Verbosity = 1;
        Core.Session_Start();
        Core.List().Names_Add(Folder.Path());
    }
    std::string Field(Stream_Kind Kind, size_t Pos, const char16_t* Name)
    {
        return Core.List().Field_By_Name(0, Kind, Pos, Name).Utf8_Encode();
    }

    /// A file of a Blu-ray disc: its header, then the blocks by number, each behind its length.
    void Disc_File_Make(
        const std::string& Name, const std::string& Type, const std::map<int, std::string>& Blocks) const
    {
        // Eight places of 4 bytes follow the 8 bytes of type and version, so the data begins at
        // 40. With 10 bytes in block 1, block 2 is at 40 + 4 + 10 = 54. A block that isn't given
        // has the place 0.
        std::string Places;
        std::string Data;
        for (int Block = 1; Block <= 8; Block++)
        {
            const auto Found = Blocks.find(Block);
            Places += Number(Found != Blocks.end() ? 40 + Data.size() : 0, 4);
            if (Found != Blocks.end())
                Data += Number(Found->second.size(), 4) + Found->second;
        }
        Folder.File_Make("BDMV/" + Name, Type + "0200" + Places + Data);
    }
    /// A clip of one video.
    void Clip_Make(const std::string& Name, uint16_t Pid, const std::string& Attributes) const
    {
        using namespace std::string_literals;
        // One program with one stream. The 5 is the length of what follows it: the two zeros and
        // Attributes, which therefore must have three bytes.
        Disc_File_Make("CLIPINF/" + Name, "HDMV",
            {{2, "\0\1"s + std::string(6, '\0') + "\1\0"s + Number(Pid, 2) + "\5"s + Attributes + "\0\0"s}});
    }
    /// An item of a play list, its times in ticks of 45 kHz.
    static std::string Item_Make(const std::string& Clip, uint64_t Begin, uint64_t End, const std::string& Streams,
        const std::string& Angles = {})
    {
        // The 0x10 announces the angles and must be set exactly when they are there, because they
        // stand between the fixed fields and the streams and would otherwise be read as such.
        const auto Data = Clip + "M2TS" + Number(Angles.empty() ? 0 : 0x10, 2) + std::string(1, '\0') +
                          Number(Begin, 4) + Number(End, 4) + std::string(12, '\0') + Angles +
                          Number(Streams.size(), 2) + Streams;
        // The length doesn't count its own two bytes: without angles it is 34 and the size of
        // Streams.
        return Number(Data.size(), 2) + Data;
    }
    static std::string Number(uint64_t Value, size_t Size)
    {
        std::string Bytes;
        // Highest byte first: Number(0x1011, 2) shifts by 8 and gives 0x10, then by 0 and gives
        // 0x11. What doesn't fit into Size bytes is lost at the top.
        while (Size--)
            Bytes += static_cast<char>(Value >> Size * 8);
        return Bytes;
    }

    // 0.4 seconds at 25 frames a second are the 10 frames that the tests look for in the summary.
    static constexpr const char* Picture = "-f lavfi -i testsrc2=size=720x576:rate=25 -t 0.4 -c:v dvvideo";
    // An OP-Atom file holds a single track, so a card needs one file for each sound.
    static constexpr const char* Sound = "-f lavfi -i sine=r=48000 -t 0.4 -c:a pcm_s16le -f mxf_opatom";
    // Declared before Core, so that Core is destroyed first, while the folder still exists.
    const Temporary_Folder Folder;
    Analysis_Core Core;
};
}

TEST_F(Clip_Folder, Of_A_P2_Card_Is_One_Recording)
{
    Media_Copy("CONTENTS/VIDEO/0001AB.MXF", Picture);
    Media_Copy("CONTENTS/AUDIO/0001AB00.MXF", Sound);
    Media_Copy("CONTENTS/AUDIO/0001AB01.MXF", Sound);
    Folder.File_Make("CONTENTS/CLIP/0001AB.XML",
        "<?xml version=\"1.0\"?><P2Main><ClipContent><GlobalClipID>urn:1</GlobalClipID><Duration>300</Duration>"
        "<EditUnit>1001/30000</EditUnit><EssenceList><Video><StartTimecode>01:00:00:12</StartTimecode>"
        "<FrameRate>50i</FrameRate></Video><Audio/><Audio/></EssenceList><ClipMetadata>"
        "<Access><CreationDate>2009-05-12T10:20:30+00:00</CreationDate></Access><Device/></ClipMetadata>"
        "</ClipContent></P2Main>");
    Open();
    ASSERT_EQ(Core.List().Files_Count(), 1);
    EXPECT_EQ(Field(Stream_Kind::General, 0, u"Format"), "P2 Clip");
    // 300 units of 1001/30000 seconds are 10.01 seconds. The media last 0.4, so this can come from
    // nothing but the description.
    EXPECT_EQ(Field(Stream_Kind::General, 0, u"Duration"), "10010");
    EXPECT_EQ(Field(Stream_Kind::General, 0, u"Recorded_Date"), "UTC 2009-05-12 10:20:30");
    EXPECT_EQ(Field(Stream_Kind::Video, 0, u"Format"), "DV");
    EXPECT_EQ(Field(Stream_Kind::Audio, 1, u"SamplingRate"), "48000");
    EXPECT_NE(Core.Summary_Text().find("Frame Count: 10"), std::string::npos) << Core.Summary_Text();
    EXPECT_NE(Core.Xmeml_Text(5).find("/CONTENTS/VIDEO/0001AB.MXF</pathurl>"), std::string::npos) << Core.Xmeml_Text(5);

    constexpr const char* Warning = "Warning, parts of this file could not be read";
    EXPECT_EQ(Core.Summary_Text().find(Warning), std::string::npos) << Core.Summary_Text();
    // A lost sound leaves a recording with a warning. Without the picture, or with an empty file
    // in its place, the message is a different one, checked below.
    std::filesystem::remove(Folder.Root / "CONTENTS/AUDIO/0001AB01.MXF");
    Open();
    EXPECT_NE(Core.Summary_Text().find(Warning), std::string::npos) << Core.Summary_Text();

    std::filesystem::remove(Folder.Root / "CONTENTS/VIDEO/0001AB.MXF");
    Open();
    EXPECT_NE(Core.Summary_Text().find("could not be read: "), std::string::npos) << Core.Summary_Text();
    Folder.File_Make("CONTENTS/VIDEO/0001AB.MXF", "");
    Open();
    EXPECT_NE(Core.Summary_Text().find("could not be read: "), std::string::npos) << Core.Summary_Text();
}

TEST_F(Clip_Folder, Keeps_A_Video_Whose_Description_Is_Damaged)
{
    Media_Copy("CONTENTS/VIDEO/0001AB.MXF", Picture);
    // One description is empty, the other closes P2Main while ClipContent is still open. The video
    // must be analysed regardless.
    for (const char* const Description : {"", "<?xml version=\"1.0\"?><P2Main><ClipContent></P2Main>"})
    {
        Folder.File_Make("CONTENTS/CLIP/0001AB.XML", Description);
        Open();
        EXPECT_NE(Core.Summary_Text().find("Frame Count: 10"), std::string::npos) << Core.Summary_Text();
    }
}

TEST_F(Clip_Folder, Of_An_Xdcam_Disc_Is_One_Recording)
{
    for (const char* const Name : {"Edit", "General", "Sub"})
        Folder.File_Make(std::string(Name) + "/file");
    Media_Copy("Clip/NEWS00001.MXF", Picture);
    // More than 100000 bytes of breaks stand before LastUpdate and Device, so the fields checked
    // from those show that the description was read beyond the table.
    std::string Breaks; // in the timecode of a tape
    while (Breaks.size() < 100000)
        Breaks += "<LtcChange frameCount=\"0\" value=\"00000000\" status=\"increment\"/>";
    Folder.File_Make("Clip/NEWS00001M01.XML",
        "<?xml version=\"1.0\"?><NonRealTimeMeta><Duration value=\"1500\"/><LtcChangeTable tcFps=\"25\">" + Breaks +
            "</LtcChangeTable>"
            "<CreationDate/><LastUpdate value=\"2009-05-12\"/><Device manufacturer=\"Maker\" "
            "modelName=\"Model\"/></NonRealTimeMeta>");
    Open();
    ASSERT_EQ(Core.List().Files_Count(), 1);
    EXPECT_EQ(Field(Stream_Kind::General, 0, u"Format"), "XDCAM Clip");
    EXPECT_EQ(Field(Stream_Kind::General, 0, u"Encoded_Application"), "Maker Model");
    EXPECT_EQ(Field(Stream_Kind::General, 0, u"Tagged_Date"), "2009-05-12");
    EXPECT_EQ(Field(Stream_Kind::Video, 0, u"Format"), "DV");
    EXPECT_NE(Core.Summary_Text().find("Frame Count: 10"), std::string::npos) << Core.Summary_Text();
    EXPECT_NE(Core.Xmeml_Text(5).find("/Clip/NEWS00001.MXF</pathurl>"), std::string::npos) << Core.Xmeml_Text(5);

    // The description is still there and well formed, but can't stand in for the media.
    std::filesystem::remove(Folder.Root / "Clip/NEWS00001.MXF");
    Open();
    EXPECT_NE(Core.Summary_Text().find("could not be read: "), std::string::npos) << Core.Summary_Text();
}

TEST_F(Clip_Folder, Of_A_Blu_Ray_Disc_Is_Its_Longest_Title)
{
    using namespace std::string_literals;
    const auto Playlist_Make = [&](const std::string& Name, uint32_t Ticks, bool Has_Angles) {
        // The 9 counts what follows it up to the attributes: the type, two bytes of Pid and six
        // zeros. The attributes have a length of their own.
        const auto Stream = [](uint16_t Pid, const std::string& Attributes) {
            return "\x09\x01"s + Number(Pid, 2) + std::string(6, '\0') + Number(Attributes.size(), 1) + Attributes;
        };
        // Each secondary sound lists the streams that it may be played with.
        const auto Streams = "\0\0\1\1\0\0\2\0\0\0\0\0\0\0"s + Stream(0x1011, "\x1B\x63"s) +
                             Stream(0x1100, "\x86\x31"
                                            "eng"s) +
                             Stream(0x1A00, "\xA1\x31"
                                            "eng"s) +
                             "\1\0\0\0"s +
                             Stream(0x1A01, "\xA2\x31"
                                            "deu"s) +
                             "\1\0\0\0"s;
        // Two angles, the item's own clip and 00002. The literal is in two parts because an octal
        // escape takes up to three digits and would swallow the first zeros of the clip's name.
        const auto Angles = "\2\0"
                            "00002M2TS\0"s;
        const auto Item = Item_Make("00001", 45000, 45000 + Ticks, Streams, Has_Angles ? Angles : "");
        // Times are on the clock of the clip, which starts at 45000 here. The second mark, at
        // 45000 + 45000 * 90, is thus 90 seconds into the title and becomes the chapter at
        // 00:01:30.
        const auto Mark = [](uint32_t Time) { return "\0\1\0\0"s + Number(Time, 4) + std::string(6, '\0'); };
        Disc_File_Make("PLAYLIST/" + Name, "MPLS",
            {{1, Number(0, 2) + Number(1, 2) + Number(0, 2) + Item},
                {2, Number(2, 2) + Mark(45000) + Mark(45000 + 45000 * 90)}});
    };
    // One list lasts a second, the other 100 seconds. The expected duration of 100000 ms tells
    // that the second was chosen.
    Playlist_Make("00000.mpls", 45000, false);
    Playlist_Make("00001.mpls", 45000 * 100, true);
    Clip_Make("00001.clpi", 0x1011, "\x1B\x61\x30"s);
    Disc_File_Make("index.bdmv", "INDX", {});
    Disc_File_Make("MovieObject.bdmv", "MOBJ", {});
    Folder.File_Make("BDMV/BDJO/00000.bdjo");
    Folder.File_Make("BDMV/STREAM/00002.m2ts");
    Open();
    ASSERT_EQ(Core.List().Files_Count(), 1);
    EXPECT_EQ(Field(Stream_Kind::General, 0, u"Format"), "Blu-ray movie");
    EXPECT_EQ(Field(Stream_Kind::General, 0, u"Format_Profile"), "BD-Java");
    EXPECT_EQ(Field(Stream_Kind::General, 0, u"Duration"), "100000");
    EXPECT_EQ(Field(Stream_Kind::Video, 0, u"Format"), "AVC");
    EXPECT_EQ(Field(Stream_Kind::Video, 0, u"ID"), "4113");
    // The play list gives two bytes for the video, without a ratio; this comes from the third byte
    // in the description of clip 00001.
    EXPECT_EQ(Field(Stream_Kind::Video, 0, u"DisplayAspectRatio"), "1.778");
    EXPECT_EQ(Field(Stream_Kind::Audio, 0, u"Format_Profile"), "MA");
    EXPECT_EQ(Field(Stream_Kind::Audio, 0, u"Language"), "en");
    EXPECT_EQ(Field(Stream_Kind::General, 0, u"AudioCount"), "3");
    // 6657 is 0x1A01. To get there the reader has to step over the list of partners behind the
    // sound 0x1A00.
    EXPECT_EQ(Field(Stream_Kind::Audio, 2, u"ID"), "6657");
    EXPECT_EQ(Field(Stream_Kind::Menu, 0, u"00:01:30.000"), "Chapter 2");
}

TEST_F(Clip_Folder, Of_A_Blu_Ray_Disc_Describes_Each_Item_Of_A_Title_By_Its_Own_Clip)
{
    using namespace std::string_literals;
    // The two clips differ in the last byte alone, 0x20 for 4:3 and 0x30 for 16:9, while the play
    // list describes both items alike.
    Clip_Make("00001.clpi", 0x1011, "\x1B\x61\x20"s);
    Clip_Make("00002.clpi", 0x1011, "\x1B\x61\x30"s);
    const auto Item = [](const std::string& Clip, uint32_t Seconds) {
        return Item_Make(Clip, 45000, 45000 + 45000 * Seconds,
            "\0\0\1"s + std::string(11, '\0') + "\x09\x01\x10\x11"s + std::string(6, '\0') + "\5\x1B\x61\0\0\0"s);
    };
    const auto Mark = [](uint16_t Item_Number, uint32_t Time) {
        return "\0\1"s + Number(Item_Number, 2) + Number(Time, 4) + std::string(6, '\0');
    };
    // The first item lasts 2 seconds and the second 3. A mark counts from the beginning of its
    // item, to which the items before it are added: the last one is at 2 + (90000 - 45000) / 45000
    // = 3 seconds.
    Disc_File_Make("PLAYLIST/00000.mpls", "MPLS",
        {{1, Number(0, 2) + Number(2, 2) + Number(0, 2) + Item("00001", 2) + Item("00002", 3)},
            {2, Number(3, 2) + Mark(0, 45000) + Mark(1, 45000) + Mark(1, 45000 * 2)}});
    Disc_File_Make("index.bdmv", "INDX", {});
    Disc_File_Make("MovieObject.bdmv", "MOBJ", {});
    Open();
    ASSERT_EQ(Core.List().Files_Count(), 1);
    EXPECT_EQ(Field(Stream_Kind::General, 0, u"Duration"), "5000");
    EXPECT_EQ(Field(Stream_Kind::General, 0, u"OverallBitRate"), ""); // the play list's own size says nothing
    EXPECT_EQ(Field(Stream_Kind::Video, 0, u"Duration"), "2000");
    EXPECT_EQ(Field(Stream_Kind::Video, 0, u"DisplayAspectRatio"), "1.333");
    EXPECT_EQ(Field(Stream_Kind::Video, 1, u"Duration"), "3000");
    EXPECT_EQ(Field(Stream_Kind::Video, 1, u"DisplayAspectRatio"), "1.778");
    // Each clip has a clock of its own.
    EXPECT_EQ(Field(Stream_Kind::Menu, 0, u"00:00:00.000"), "Chapter 1");
    EXPECT_EQ(Field(Stream_Kind::Menu, 0, u"00:00:02.000"), "Chapter 2");
    EXPECT_EQ(Field(Stream_Kind::Menu, 0, u"00:00:03.000"), "Chapter 3");
}

TEST_F(Clip_Folder, Of_A_Blu_Ray_Disc_Knows_Both_Views_Of_A_Stereoscopic_Video)
{
    using namespace std::string_literals;
    Clip_Make("00001.clpi", 0x1011, "\x1B\x61\x30"s);
    Clip_Make("00002.clpi", 0x1012, "\x20\x61\x30"s);
    const auto Streams =
        "\0\0\1"s + std::string(11, '\0') + "\x09\x01\x10\x11"s + std::string(6, '\0') + "\5\x1B\x61\0\0\0"s;
    const auto Item = Item_Make("00001", 0, 45000, Streams);
    // The second view is in an extension: a path of its own, with one item.
    const auto Path = "\0\x08\0\0\0\1"s + Number(5, 2) + "00002";
    // The number of paths, then the length of the one path: 2 + 4 + 13 bytes make 19.
    const auto Paths = Number(1, 2) + Number(Path.size(), 4) + Path;
    // The data of the extension is at 24, counted from the length that Disc_File_Make puts before
    // the block: 4 bytes of length, 8 up to the number of entries and 12 for the entry itself. Its
    // size includes the 4 bytes of its own length, so it is 23 for 19 bytes of paths.
    Disc_File_Make("PLAYLIST/00000.mpls", "MPLS",
        {{1, Number(0, 2) + Number(1, 2) + Number(0, 2) + Item},
            {3, std::string(7, '\0') + "\1"s + Number(0x00020002, 4) + Number(24, 4) + Number(Paths.size() + 4, 4) +
                    Number(Paths.size(), 4) + Paths}});

    std::string Media;
    // A packet of 192 bytes: 4 before the sync byte G, 3 more of header and 184 of payload, filled
    // up with 0xFF. Payload must not be longer than 184, or the subtraction wraps. 0x4000 marks
    // the start of a unit.
    const auto Packet = [&](uint16_t Pid, const std::string& Payload) {
        Media += std::string(4, '\0') + "G" + Number(0x4000 | Pid, 2) + "\x10" + Payload +
                 std::string(184 - Payload.size(), '\xFF');
    };
    // The 9 stands for the five bytes before Body and the four behind it, all of which the
    // section's length has to count.
    const auto Section = [&](uint16_t Pid, char Table_Id, const std::string& Body) {
        Packet(Pid, "\0"s + Table_Id + Number(0xB000 | (Body.size() + 9), 2) + "\0\1\xC1\0\0"s + Body + "CRC.");
    };
    for (int Count = 0; Count < 12; Count++)
    {
        Section(0, 0, Number(1, 2) + Number(0xE100, 2));
        // The table lists the stream 0x1012 and no other. Packets of 0x1011 come too, but what
        // that stream is can be learned from the files of the disc alone.
        Section(0x100, 2, Number(0xF001, 2) + Number(0xF000, 2) + "\x20"s + Number(0xF012, 2) + Number(0xF000, 2));
        for (const uint16_t Pid : {0x1011, 0x1012})
            Packet(Pid, "\0\0\1\xE0\0\0\x80\0\0"s + "picture");
    }
    Core.Verbosity = 1;
    Core.Session_Start();
    Core.List().Names_Add(Folder.File_Make("BDMV/STREAM/SSIF/00001.ssif", Media));
    ASSERT_EQ(Core.List().Files_Count(), 1);
    EXPECT_EQ(Field(Stream_Kind::General, 0, u"Format"), "BDAV");
    EXPECT_EQ(Field(Stream_Kind::General, 0, u"VideoCount"), "1");
    EXPECT_EQ(Field(Stream_Kind::Video, 0, u"Format"), "AVC");
    // 0x1012 and 0x1011: both views are joined in one video, as the count of 1 above demands.
    EXPECT_EQ(Field(Stream_Kind::Video, 0, u"ID"), "4114 / 4113");
}

TEST_F(Clip_Folder, Of_A_Blu_Ray_Disc_Adds_To_What_The_Media_Of_A_Clip_Tells)
{
    using namespace std::string_literals;
    // The stream gets the number 4352, which is 0x1100, so that it meets the sound in the clip's
    // description. The -f in the arguments makes this a transport stream, although Media_Copy asks
    // for mxf.
    Media_Copy("BDMV/STREAM/00001.m2ts", "-f lavfi -i sine=r=48000 -t 2 -c:a ac3 -streamid 0:4352 -f mpegts");
    const auto Program = [](uint16_t Pid, const std::string& Attributes) {
        return "\0\1"s + std::string(6, '\0') + "\1\0"s + Number(Pid, 2) + "\5"s + Attributes;
    };
    // The second view of a stereoscopic video has a program of its own, in an extension.
    const auto Second = Program(0x1012, "\x20\x61\x30\0\0"s);
    // The extension is laid out as in a play list, its data again at 24, but in a clip's
    // description it is block 5.
    Disc_File_Make("CLIPINF/00001.clpi", "HDMV",
        {{2, Program(0x1100, "\x81\x31"
                             "deu"s)},
            {5, std::string(7, '\0') + "\1"s + Number(0x00020005, 4) + Number(24, 4) + Number(Second.size() + 4, 4) +
                    Number(Second.size(), 4) + Second}});
    Core.Verbosity = 1;
    Core.Session_Start();
    Core.List().Names_Add(Folder.Path("BDMV/CLIPINF/00001.clpi"));
    ASSERT_EQ(Core.List().Files_Count(), 1);
    // Media and description tell of the same sound, which must not be counted twice: the constant
    // bit rate comes from the media, the language from the description. The video is in the
    // extension alone.
    EXPECT_EQ(Field(Stream_Kind::General, 0, u"AudioCount"), "1");
    EXPECT_EQ(Field(Stream_Kind::Audio, 0, u"ID"), "4352");
    EXPECT_EQ(Field(Stream_Kind::Audio, 0, u"BitRate_Mode"), "CBR");
    EXPECT_EQ(Field(Stream_Kind::Audio, 0, u"Language"), "de");
    EXPECT_EQ(Field(Stream_Kind::Video, 0, u"ID"), "4114");
}

TEST_F(Clip_Folder, Survives_Descriptions_That_Say_Nothing)
{
    // Nothing here leads to any media: a bare declaration, an empty root, a timecode without
    // digits and a duration without a value. The file must stay in the list all the same.
    for (const char* const Content :
        {"<?xml?>", "<?xml version=\"1.0\"?><P2Main/>",
            "<?xml version=\"1.0\"?><P2Main><ClipContent><EssenceList><Video><StartTimecode>ab:cd:ef:gh</StartTimecode>"
            "</Video><Audio/></EssenceList></ClipContent></P2Main>",
            "<?xml version=\"1.0\"?><NonRealTimeMeta><Duration/></NonRealTimeMeta>"})
    {
        Folder.File_Make("a.xml", Content);
        Open();
        EXPECT_EQ(Core.List().Files_Count(), 1) << Content;
    }
}
