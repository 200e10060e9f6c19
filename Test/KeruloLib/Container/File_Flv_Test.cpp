#include "KeruloLib/Container/File_Flv.h"

#include "KeruloLib/Container/File_Rm.h"
#include "KeruloLib/Framework/Feed_Help.h"
#include "Support/Media.h"

#include <bit>

using namespace std::string_literals;

namespace
{
std::string Tag(uint8_t Type, uint32_t Time, const std::string& Data)
{
    return Bytes_BE(Type, 1) + Bytes_BE(Data.size(), 3) + Bytes_BE(Time & 0xFFFFFF, 3) + Bytes_BE(Time >> 24, 1) +
           Bytes_BE(0, 3) + Data + Bytes_BE(Data.size() + 11, 4);
}

std::string Number(const std::string& Name, double Value)
{
    return Bytes_BE(Name.size(), 2) + Name + "\0"s + Bytes_BE(std::bit_cast<uint64_t>(Value), 8);
}

std::string Script(const std::string& Value)
{
    return Tag(18, 0, "\2\0\12onMetaData"s + Value);
}

const auto Header = "FLV\1\5\0\0\0\11\0\0\0\0"s;
const auto Screen_Picture = "\x13\x11\x60\x11\x20"s; // 352 x 288

/// 31 pictures and then some, 40 ms apart, with sound that begins later.
std::string Screen_Video(const std::string& Metadata, uint32_t Late = 0, uint32_t Begin = 0)
{
    auto Input = Header + Metadata;
    for (uint32_t Picture = 0; Picture < 50; Picture++)
        Input += Tag(9, Begin + Picture * 40 + (Picture > 20 ? Late : 0), Screen_Picture) +
                 (Picture == 1 ? Tag(8, Begin + 40, "\x5F speech") : "");
    return Input;
}
}

TEST(File_Flv, Describes_Tags_And_Their_Times)
{
    Lines_Expect(Feed_Every_Way<File_Flv>(Screen_Video("")),
        {"General 0 Format=Flash Video", "Video 0 Format=Screen video", "Video 0 Width=352", "Video 0 Height=288",
            "Video 0 FrameRate=25.000", "Video 0 FrameRate_Mode=CFR", "Video 0 Duration=2000", "Audio 0 Delay=40",
            "Audio 0 SamplingRate=8000", "Audio 0 Channel(s)=1"});
    Lines_Expect(Feed_Every_Way<File_Flv>(Header + Tag(8, 0, "\x82 speech")), {"Audio 0 SamplingRate=8000"}); // G.711
    Lines_Expect(Feed_Every_Way<File_Flv>(Screen_Video("", 40)), {"Video 0 FrameRate_Mode=VFR"});
    // Recordings of running streams begin late, but for the configuration of the codec.
    Lines_Expect(Feed_Every_Way<File_Flv>(Screen_Video(Tag(8, 0, "\xAF\0\x12\x10"s), 0, 1000000)),
        {"General 0 Duration=2000", "Video 0 Delay=1000000"});
    // Where the end was cut off only the metadata tell how long it was.
    const auto Whole = Screen_Video(Script("\10\0\0\0\1"s + Number("duration", 60) + "\0\0\11"s));
    Lines_Expect(Feed_Every_Way<File_Flv>(Whole.substr(0, Whole.size() - 7)), {"General 0 Duration=60000"});
    EXPECT_EQ(Feed_Every_Way<File_Flv>("FLV\0\5\0\0\0\11\0\0\0\0 and more"s), "");
    EXPECT_EQ(Feed_Every_Way<File_Flv>("FLW\1\5\0\0\0\11\0\0\0\0 and more"s), "");
}

TEST(File_Flv, Reads_The_Metadata)
{
    const auto Nested = [](size_t Depth) {
        std::string Value;
        for (size_t Level = 0; Level < Depth; Level++)
            Value += "\12\0\0\0\1"s; // an array that holds one value
        return Value;
    };
    const auto Values =
        Number("framerate", 29.97) + Number("filesize", -1e300) + "\0\4cues\10\0\0\0\0"s + // its count is wrong
        Number("start", 1) + "\0\0\11"s + Number("gain", 2.5) + "\0\7creator\2\0\10A\nsecond\0\6Format\2\0\4none"s;
    const auto Metadata = Script("\10\0\0\0\4"s + Values + "\0\0\11"s);
    Lines_Expect(Feed_Every_Way<File_Flv>(Screen_Video(Metadata + Metadata)), // as servers repeat it
        {"Video 0 FrameRate=29.970", "General 0 gain=2.500", "General 0 Encoded_Application=A",
            "General 0 Format=Flash Video"});
    // They say 93.75 of a sound of 96 Kbps.
    Lines_Expect(Feed_Every_Way<File_Flv>(Media_Read("-f lavfi -i sine=d=2 -c:a libmp3lame -b:a 96k", "flv")),
        {"Audio 0 BitRate=96000"});
    // Sound of a high rate that ends at once leaves the rest of the file to the video.
    const auto Sound = Tag(8, 0, "\x5F speech") + Tag(8, 10, "\x5F speech");
    const auto Rates = Script("\10\0\0\0\1"s + Number("audiodatarate", 100) + "\0\0\11"s);
    const auto Pictures = Screen_Video("").substr(Header.size()) + Tag(9, 2000, Screen_Picture + std::string(9000, 0));
    File_Flv Parser;
    EXPECT_NE(Feed(Parser, Header + Rates + Sound + Pictures, {.Reads_All = true}).find("Video 0 BitRate="),
        std::string::npos);
    // A count that the tag can't hold, and values within values without end.
    Lines_Expect(Feed_Every_Way<File_Flv>(Screen_Video(Script("\12\xFF\xFF\xFF\xFF\5"s) + Script(Nested(10000)))),
        {"Video 0 Width=352"});
    // Names that grow with each object, and would be copied for every value within.
    const auto Object = Bytes_BE(200, 2) + std::string(200, 'k') + "\3";
    const auto Found = Feed_Every_Way<File_Flv>(
        Screen_Video(Script("\10\0\0\0\1"s + Object + Number("near", 1) + Object + Number("far", 1))));
    EXPECT_NE(Found.find("k_near=1.000"), std::string::npos) << Found;
    EXPECT_EQ(Found.find("k_far"), std::string::npos) << Found;
}

/// As they are shown, which isn't when the first one is decoded.
TEST(File_Flv, Compares_The_Sound_With_The_Pictures)
{
    const auto Input = Media_Read("-f lavfi -i testsrc2=s=64x48:r=25 -f lavfi -i sine -t 2 "
                                  "-c:v libx264 -bf 3 -b:v 5M -c:a aac",
        "flv");
    Lines_Expect(Feed_Every_Way<File_Flv>(Input), {"Audio 0 Video_Delay=-23", "Video 0 BitRate_Nominal=5000000"});
}

TEST(File_Flv, Goes_To_The_Last_Tags_When_The_Streams_Are_Known)
{
    // Sound alone, whose configuration isn't a part of it.
    auto Sound = "FLV\1\4\0\0\0\11\0\0\0\0"s + Tag(8, 0, "\xAF\0\x12\x10"s);
    for (uint32_t Frame = 0; Frame <= 100; Frame++)
        Sound += Tag(8, 500 + Frame * 20, "\xAF\1 sound"s);
    for (const bool Reads_All : {false, true})
    {
        const auto Found = [Reads_All](const std::string& Input) {
            File_Flv Parser;
            return Feed(Parser, Input, {.Piece = 1000, .Read_Through = 0, .Reads_All = Reads_All});
        };
        // What ends an H.264 stream has no time of its own.
        Lines_Expect(Found(Screen_Video("") + Tag(8, 9000, "\x5F speech") + Tag(9, 20000, "\x17\2\0\0\0"s)),
            {"General 0 Duration=9000"});
        Lines_Expect(Found(Sound), {"General 0 Duration=2020"});
    }
}

TEST(File_Rm, Describes_The_Streams_Before_The_Data)
{
    const auto Chunk = [](const std::string& Id, const std::string& Data) {
        return Id + Bytes_BE(Data.size() + 8, 4) + Data;
    };
    const auto Stream = [&](uint16_t Number, const std::string& Type, const std::string& Specific) {
        return Chunk("MDPR", Bytes_BE(0, 2) + Bytes_BE(Number, 2) + Bytes_BE(0, 4) + Bytes_BE(64000, 4) +
                                 Bytes_BE(0, 8) + Bytes_BE(120, 4) + Bytes_BE(0, 4) + Bytes_BE(5000, 4) + "\4name" +
                                 Bytes_BE(Type.size(), 1) + Type + Bytes_BE(Specific.size(), 4) + Specific);
    };
    const auto Video = Bytes_BE(0, 8) + "RV40" + Bytes_BE(320, 2) + Bytes_BE(240, 2) + Bytes_BE(0, 6) +
                       Bytes_BE(0x1DF852, 4) + Bytes_BE(0, 8);
    const auto Audio = ".ra\xFD"s + Bytes_BE(4, 2) + std::string(26, '\0') + Bytes_BE(480000, 4) +
                       std::string(12, '\0') + Bytes_BE(44100, 2) + Bytes_BE(0, 2) + Bytes_BE(16, 2) + Bytes_BE(2, 2) +
                       "\4Int4\4cook";
    const auto Input = Chunk(".RMF", std::string(10, '\0')) + Stream(0, "video/x-pn-realvideo", Video) +
                       Stream(1, "audio/x-pn-realaudio", Audio) + Stream(2, "logical-fileinfo", "") +
                       Chunk("DATA", "packets") + Chunk("CONT", "never read");
    Lines_Expect(Feed_Every_Way<File_Rm>(Input),
        {"General 0 Format=RealMedia", "Video 0 CodecID=RV40", "Video 0 FrameRate=29.970", "Video 0 Delay=120",
            "Audio 0 ID=1", "Audio 0 CodecID=cook", "Audio 0 BitRate=64000", "Audio 0 Duration=5000"});
    EXPECT_EQ(Feed_Every_Way<File_Rm>("any other file, with some bytes more"), "");
}
