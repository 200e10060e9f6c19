/*
 * Builds small DPG, NUT and SKM files in memory and checks what their parsers report. The DPG and
 * SKM headers are written by hand around streams from Media_Read, so the expected values follow
 * from the numbers in the header and the sizes of the streams. Feed_Every_Way returns the report
 * as text, which is empty when the parser refuses the file.
 */
#include "KeruloLib/Container/File_Dpg.h"
#include "KeruloLib/Container/File_Nut.h"
#include "KeruloLib/Container/File_Skm.h"
#include "KeruloLib/Framework/Feed_Help.h"
#include "Support/Media.h"

using namespace std::string_literals;

namespace
{
/// A header, the video, and behind it the audio.
std::string Dpg(const std::string& Audio, const std::string& Video, uint32_t Reserved = 0)
{
    constexpr size_t Header_Size = 36;
    // Nine fields of four bytes make the 36 of Header_Size, so the video begins at 36 and the
    // audio at 36 + Video.size(). 47 frames at 6016 / 256 = 23.5 a second last 2 s.
    return "DPG0" + Bytes_LE(47, 4) + Bytes_LE(6016, 4) + Bytes_LE(32000, 4) + Bytes_LE(Reserved, 4) +
           Bytes_LE(Header_Size + Video.size(), 4) + Bytes_LE(Audio.size(), 4) + Bytes_LE(Header_Size, 4) +
           Bytes_LE(Video.size(), 4) + Video + Audio;
}
}

TEST(File_Dpg, Describes_Both_Sections)
{
    const auto Video = Media_Read("-f lavfi -i testsrc2=size=256x192:rate=24 -t 2 -c:v mpeg1video", "m1v");
    const auto Audio = Media_Read("-f lavfi -i sine=sample_rate=32000 -t 2 -c:a mp2 -b:a 96k", "mp2");
    const std::initializer_list<const char*> Fields = {
        "Format", "Width", "FrameRate", "FrameCount", "Duration", "BitRate", "SamplingRate", "StreamSize"};
    const auto Size = [](const std::string& Bytes) { return std::to_string(Bytes.size()) + "\n"; };
    // Rate and length come from the header, though the video was encoded at 24 frames a second.
    // Its size * 8 bits over 2 s is size * 4.
    const auto Video_Fields = "Format=MPEG Video\nDuration=2000\nBitRate=" + std::to_string(Video.size() * 4) +
                              "\nWidth=256\nFrameRate=23.500\nFrameCount=47\nStreamSize=" + Size(Video);

    // An MP2 frame holds 1152 samples, 36 ms at 32000 Hz; 2 s need 56 of them, hence 2016 ms.
    EXPECT_EQ(Lines_Of(Feed_Every_Way<File_Dpg>(Dpg(Audio, Video)), Fields),
        Video_Fields +
            "Format=MPEG Audio\nDuration=2016\nBitRate=96000\nSamplingRate=32000\nStreamSize=" + Size(Audio));
    EXPECT_EQ(Lines_Of(Feed_Every_Way<File_Dpg>(Dpg("", Video)), Fields), Video_Fields);
    EXPECT_EQ(Feed_Every_Way<File_Dpg>(Dpg("", Video, 1)), "");
    // Sections that no parser knows.
    Lines_Expect(Feed_Every_Way<File_Dpg>(Dpg("audio", "video")), {"General 0 Format=DPG", "Video 0 FrameCount=47"});
}

TEST(File_Nut, Signature)
{
    // The zero belongs to the signature, and the s suffix keeps it and what follows in the string.
    Lines_Expect(Feed_Every_Way<File_Nut>("nut/multimedia container\0more"s), {"General 0 Format=Nut"});
    EXPECT_EQ(Feed_Every_Way<File_Nut>("nut/multimedia container, not"), "");
}

TEST(File_Skm, First_Packet)
{
    const auto Video = Media_Read("-f lavfi -i testsrc2=size=176x144:rate=15 -frames:v 1 -c:v mpeg4 -f m4v", "m4v");
    // The size counts the payload alone, without the seven zeros before it. The start of a second
    // packet closes the first.
    const auto File = [](const std::string& Payload) {
        return "DMSKM\5\6\0\0\1\xE0\1"s + Bytes_BE(Payload.size(), 3) + std::string(7, '\0') + Payload +
               "\0\0\1\xE0\1"s;
    };
    Lines_Expect(Feed_Every_Way<File_Skm>(File(Video)),
        {"General 0 Format=SKM", "Video 0 Format=MPEG-4 Visual", "Video 0 Width=176"});
    Lines_Expect(Feed_Every_Way<File_Skm>(File("\0\0\1\xB6\x50\x55"s)), {"Video 0 Format=MPEG-4 Visual"});
    EXPECT_EQ(Feed_Every_Way<File_Skm>(File("other")).find("Video 0"), std::string::npos);
    Lines_Expect(Feed_Every_Way<File_Skm>("DMSKM and nothing else"), {"General 0 Format=SKM"});
}
