#include "Core/Analysis_Core.h"
#include "Support/Media.h"
#include "Support/Temporary_Folder.h"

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

    static constexpr const char* Picture = "-f lavfi -i testsrc2=size=720x576:rate=25 -t 0.4 -c:v dvvideo";
    static constexpr const char* Sound = "-f lavfi -i sine=r=48000 -t 0.4 -c:a pcm_s16le -f mxf_opatom";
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
    EXPECT_EQ(Field(Stream_Kind::General, 0, u"Duration"), "10010");
    EXPECT_EQ(Field(Stream_Kind::General, 0, u"Recorded_Date"), "UTC 2009-05-12 10:20:30");
    EXPECT_EQ(Field(Stream_Kind::Video, 0, u"Format"), "DV");
    EXPECT_EQ(Field(Stream_Kind::Audio, 1, u"SamplingRate"), "48000");
    EXPECT_NE(Core.Summary_Text().find("Frame Count: 10"), std::string::npos) << Core.Summary_Text();
}

TEST_F(Clip_Folder, Of_An_Xdcam_Disc_Is_One_Recording)
{
    for (const char* const Name : {"Edit", "General", "Sub"})
        Folder.File_Make(std::string(Name) + "/file");
    Media_Copy("Clip/C0001.MXF", Picture);
    Folder.File_Make("Clip/C0001M01.XML",
        "<?xml version=\"1.0\"?><NonRealTimeMeta><Duration value=\"1500\"/><LtcChangeTable tcFps=\"25\"/>"
        "<CreationDate/><Device manufacturer=\"Maker\" modelName=\"Model\"/></NonRealTimeMeta>");
    Open();
    ASSERT_EQ(Core.List().Files_Count(), 1);
    EXPECT_EQ(Field(Stream_Kind::General, 0, u"Format"), "XDCAM Clip");
    EXPECT_EQ(Field(Stream_Kind::General, 0, u"Encoded_Application"), "Maker Model");
    EXPECT_EQ(Field(Stream_Kind::Video, 0, u"Format"), "DV");
    EXPECT_NE(Core.Summary_Text().find("Frame Count: 10"), std::string::npos) << Core.Summary_Text();
}

TEST_F(Clip_Folder, Survives_Descriptions_That_Say_Nothing)
{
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
