/*
 * Wraps content in the sectors of a CDXA file and checks that File_Cdxa takes them off again and
 * has the content described by the parser that knows it. Sectors does the wrapping, and Video_Cd
 * supplies an MPEG program stream to put in. The last test also runs a plain file through
 * Kerulo_Internal, where no parser is chosen beforehand.
 */
#include "KeruloLib/Disc/File_Cdxa.h"

#include "KeruloLib/Driver/Kerulo_Internal.h"
#include "KeruloLib/Framework/Feed_Help.h"
#include "Support/Media.h"
#include "Support/Temporary_Folder.h"

#include <sstream>

namespace
{
using namespace std::string_literals;

/// A file as it is copied from a Video CD.
std::string Sectors(const std::string& Content)
{
    std::string Data;
    for (size_t Pos = 0; Pos < Content.size(); Pos += 2324)
    {
        auto Payload = Content.substr(Pos, 2324);
        Payload.resize(2324, '\0');
        // A sector has 12 + 12 + 2324 + 4 = 2352 bytes. Its last four look like the start of an
        // MPEG pack and would disturb the stream if they were taken for content.
        Data += "\0\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\0"s + std::string(12, '\2') + Payload + "\0\0\1\xBA"s;
    }
    // The 36 bytes between the RIFF size and Data are 4 for CDXA, 8 + 16 for fmt and 8 for the
    // head of data.
    return "RIFF" + Bytes_LE(Data.size() + 36, 4) + "CDXAfmt \x10\0\0\0"s + std::string(6, '\0') + "XA" +
           std::string(8, '\0') + "data" + Bytes_LE(Data.size(), 4) + Data;
}

std::string Video_Cd(const std::string& Seconds)
{
    const auto Path = Media_Make("-f lavfi -i testsrc2=size=352x288:rate=25 -f lavfi -i sine=sample_rate=44100 "
                                 "-target pal-vcd -t " +
                                     Seconds,
        "mpg");
    std::ostringstream Content;
    Content << std::ifstream(Path, std::ios::binary).rdbuf();
    return Content.str();
}
}

TEST(File_Cdxa, Video_Cd)
{
    Lines_Expect(Feed_Every_Way<File_Cdxa>(Sectors(Video_Cd("1"))),
        {"General 0 Format=CDXA/MPEG-PS", "General 0 VideoCount=1", "General 0 AudioCount=1", "Video 0 ID=224",
            "Video 0 Format=MPEG Video", "Video 0 Duration=1000", "Audio 0 Format=MPEG Audio"});
}

TEST(File_Cdxa, Long_Files_Are_Sampled)
{
    const auto File = Sectors(Video_Cd("60"));
    File_Cdxa Parser;
    Lines_Expect(Feed(Parser, File, {0x1E000}), {"General 0 Format=CDXA/MPEG-PS", "Video 0 Duration=60000"});
}

TEST(File_Cdxa, Other_Contents)
{
    // The line break in the text makes sure that nothing like /MPEG-PS follows the name.
    EXPECT_NE(Feed_Every_Way<File_Cdxa>(Sectors(std::string(20000, 'x'))).find("General 0 Format=CDXA\n"), Text_None);
    auto Wrong = Sectors("x");
    // This is the lowest byte of the RIFF size: 2352 + 36 = 2388 becomes 2389, which no longer
    // fits the file.
    Wrong[4]++;
    EXPECT_EQ(Feed_Every_Way<File_Cdxa>(Wrong), "");
}

TEST(File_Cdxa, Content_Behind_Empty_Sectors)
{
    // The zeros fill 86 sectors of 2324 bytes and 136 bytes of the next one, so the video begins
    // in the middle of a sector.
    const std::string Empty(200000, '\0');
    File_Cdxa Parser;
    Lines_Expect(Feed(Parser, Sectors(Empty + Video_Cd("1")), {0x1E000}), {"General 0 Format=CDXA/MPEG-PS"});

    // Other files are looked through no further than before.
    const Temporary_Folder Folder;
    const auto Name = Folder.File_Make("text", std::string(200000, 'x') + Media_Read("-f lavfi -i sine -t 1", "ac3"));
    Kerulo_Internal Analysis;
    Analysis.Analysis_Start(Name);
    EXPECT_EQ(Analysis.Field_By_Name(Stream_Kind::General, 0, u"Format"), u"");
}
