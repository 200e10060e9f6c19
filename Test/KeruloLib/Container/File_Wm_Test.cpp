/*
 * Puts together ASF files from nested objects and checks what the parser tells of their streams,
 * tags and timing. Object gives each part its identifier and size, other functions fill in the
 * header's objects and the packets, and Wm joins header, data and index. Times in the packets
 * start at 3000 ms, the preroll that File_Properties declares, and Packet has to agree with
 * Extended_Stream on the extra bytes of a payload. The tests of DV and of codecs with files of
 * their own read whole files from Media_Make instead.
 */
#include "KeruloLib/Container/File_Wm.h"

#include "Support/Dv_Analysis.h"
#include "Support/Media.h"

#include <fstream>
#include <sstream>

using namespace std::string_literals;

namespace
{
/// Of a GUID only the first three groups count.
std::string Guid(uint32_t Group_1, uint16_t Group_2, uint16_t Group_3)
{
    return Bytes_LE(Group_1, 4) + Bytes_LE(Group_2, 2) + Bytes_LE(Group_3, 2) + "endsalso";
}

std::string Object(const std::string& Id, const std::string& Data)
{
    // The size includes the 24 bytes of identifier and size: 8 bytes of data give 32.
    return Id + Bytes_LE(Data.size() + 24, 8) + Data;
}

std::string Zeros(size_t Count)
{
    return std::string(Count, '\0');
}

std::string Wide(const std::string& Text)
{
    std::string Bytes;
    // The closing zero is part of the text, so "de" takes 6 bytes. Putting a zero after each
    // character is right for plain ASCII.
    for (const char Char : Text + '\0')
        Bytes += {Char, '\0'};
    return Bytes;
}

const auto Audio = Guid(0xF8699E40, 0x5B4D, 0x11CF);
const auto Video = Guid(0xBC19EFC0, 0x5B4D, 0x11CF);
constexpr uint32_t Packet_Size = 200;

// Duration is in units of 100 ns and includes the preroll: 50000000 is 5000 ms, and less 3000 it
// leaves the 2000 that the tests expect.
std::string File_Properties(uint64_t Created = 0, uint64_t Duration = 50000000, uint32_t Bit_Rate = 64000)
{
    return Object(Guid(0x8CABDCA1, 0xA947, 0x11CF),
        Zeros(24) + Bytes_LE(Created, 8) + Bytes_LE(0, 8) + Bytes_LE(Duration, 8) + Bytes_LE(0, 8) + Bytes_LE(3000, 8) +
            Bytes_LE(2, 4) + Bytes_LE(Packet_Size, 4) + Bytes_LE(Packet_Size, 4) + Bytes_LE(Bit_Rate, 4));
}

// The low bits of Flags are the stream's number and the top bit says that it is encrypted, so
// 0x8001 is encrypted stream 1.
std::string Stream_Properties(const std::string& Type, uint16_t Flags, const std::string& Format)
{
    return Object(Guid(0xB7DC0791, 0xA9B7, 0x11CF),
        Type + Zeros(24) + Bytes_LE(Format.size(), 4) + Bytes_LE(0, 4) + Bytes_LE(Flags, 2) + Bytes_LE(0, 4) + Format);
}

std::string Wave(uint16_t Tag, const std::string& Extension = "")
{
    return Bytes_LE(Tag, 2) + Bytes_LE(2, 2) + Bytes_LE(44100, 4) + Bytes_LE(16000, 4) + Bytes_LE(1, 2) +
           Bytes_LE(16, 2) + Bytes_LE(Extension.size(), 2) + Extension;
}

// The first size covers the 40 bytes of the bitmap header and the configuration, the second the
// header alone. A negative Height is stored as two's complement, and for -240 a height of 240 is
// expected.
std::string Bitmap(const std::string& Codec, int32_t Height = 240, const std::string& Configuration = "")
{
    return Zeros(9) + Bytes_LE(40 + Configuration.size(), 2) + Bytes_LE(40, 4) + Bytes_LE(320, 4) +
           Bytes_LE(static_cast<uint32_t>(Height), 4) + Bytes_LE(1, 2) + Bytes_LE(24, 2) + Codec + Zeros(20) +
           Configuration;
}

// The last four of the 22 zeros are the size of the nested objects, which stays 0 even when some
// follow.
std::string Extension(const std::string& Objects)
{
    return Object(Guid(0x5FBF03B5, 0xA92E, 0x11CF), Zeros(22) + Objects);
}

// Declares 42 extra bytes for each payload, the length of Timing in Packet: change one and the
// other must follow. Frame_Duration is in units of 100 ns, so 400000 is 40 ms. Embedded can hold
// the stream's properties, which then don't stand in the header by themselves.
std::string Extended_Stream(uint16_t Stream, uint64_t Frame_Duration, const std::string& Embedded = "")
{
    return Object(Guid(0x14E6A5CB, 0xC672, 0x4332),
        Zeros(16) + Bytes_LE(96000, 4) + Zeros(28) + Bytes_LE(Stream, 2) + Bytes_LE(0, 2) +
            Bytes_LE(Frame_Duration, 8) + Bytes_LE(1, 2) + Bytes_LE(1, 2) + Bytes_LE(0, 2) + Bytes_LE(4, 2) + "name" +
            Guid(0x1135BEB7, 0x3A39, 0x478A) + Bytes_LE(42, 2) + Bytes_LE(0, 4) + Embedded);
}

/// A packet with one payload that is a whole frame.
std::string Packet(uint8_t Stream, uint32_t Time, const std::string& Picture = "")
{
    // These are 10 + 8 + 24 = 42 bytes. The 1200000 units of 100 ns are the 120 ms expected as
    // Delay.
    const auto Timing = Zeros(10) + Bytes_LE(1200000, 8) + Zeros(24);
    auto Bytes = "\x82\0\0\0\x5D"s + Bytes_LE(0, 6) + Bytes_LE(Stream, 1) + Bytes_LE(0, 1) + Bytes_LE(0, 4) +
                 Bytes_LE(8 + Timing.size(), 1) + Bytes_LE(10, 4) + Bytes_LE(Time, 4) + Timing + Picture;
    // Packets have a fixed size. The fields before Picture take 68 bytes, so a Picture of more
    // than 132 would be cut.
    Bytes.resize(Packet_Size, 'x');
    return Bytes;
}

std::string Wm(const std::string& Header, const std::string& Packets = "")
{
    // The counts of header objects and of packets are left at 0, so only the sizes tell where
    // things end.
    return Object(Guid(0x75B22630, 0x668E, 0x11CF), Bytes_LE(0, 6) + Header) +
           Object(Guid(0x75B22636, 0x668E, 0x11CF), Zeros(26) + Packets) +
           Object(Guid(0x33000890, 0xE5B1, 0x11CF), "an index");
}

std::string Tag(const std::string& Name, uint16_t Type, const std::string& Value)
{
    return Bytes_LE(Wide(Name).size(), 2) + Wide(Name) + Bytes_LE(Type, 2) + Bytes_LE(Value.size(), 2) + Value;
}

std::string Tags(std::initializer_list<std::string> List)
{
    auto Data = Bytes_LE(List.size(), 2);
    for (const auto& Item : List)
        Data += Item;
    return Object(Guid(0xD2D0A440, 0xE307, 0x11D2), Data);
}
}

TEST(File_Wm, Describes_Streams)
{
    const auto Languages = Object(Guid(0x7C4346A9, 0xEFE0, 0x4BFC), Bytes_LE(1, 2) + Bytes_LE(6, 1) + Wide("de"));
    std::string Packets;
    for (uint32_t Frame = 0; Frame < 400; Frame++)
        Packets += Packet(2, 3000 + Frame * 40);
    // The 400 packets of 200 bytes are 640000 bits, or 320000 a second over the 2 seconds
    // declared. A maximum of 640000 can be true, one of 64000 can't and must be left out.
    const auto File_Make = [&](uint32_t Bit_Rate) {
        return Wm(
            File_Properties(0, 50000000, Bit_Rate) + Stream_Properties(Audio, 0x8001, Wave(0x161, Zeros(10))) +
                Extension(Languages + Extended_Stream(2, 400000, Stream_Properties(Video, 2, Bitmap("WMV2", -240)))),
            Packets);
    };
    const auto Input = File_Make(640000);
    Lines_Expect(Feed_Every_Way<File_Wm>(Input),
        {"General 0 Format=Windows Media", "General 0 Duration=2000", "General 0 OverallBitRate_Maximum=640000",
            "Audio 0 ID=1", "Audio 0 Format=WMA", "Audio 0 Encryption=Encrypted", "Audio 0 SamplingRate=44100",
            "Audio 0 BitRate=128000", "Video 0 ID=2", "Video 0 Format=WMV2", "Video 0 Width=320", "Video 0 Height=240",
            "Video 0 Language=de", "Video 0 FrameRate=25.000", "Video 0 BitRate=96000", "Video 0 Delay=120"});

    // The packets alone take more than that.
    EXPECT_EQ(Feed_Every_Way<File_Wm>(File_Make(64000)).find("OverallBitRate_Maximum"), std::string::npos);

    EXPECT_EQ(Feed_Every_Way<File_Wm>(Object(Guid(1, 2, 3), Input)), "");
    // Damaged and cut off, for the sanitizers.
    for (size_t Size = 0; Size < 3000; Size += 13)
    {
        auto Spoiled = Input.substr(0, 3000);
        // Spoils one byte in each round. Header and first packets both lie within these 3000
        // bytes, and no result is compared, as the parser only has to get through.
        Spoiled[Size] = '\xFF';
        for (const auto& Bad : {Input.substr(0, Size), Spoiled})
        {
            File_Wm Parser;
            Feed(Parser, Bad, {97});
        }
    }
}

TEST(File_Wm, Finds_The_Frame_Rate)
{
    // The header declares 666667 units of 100 ns a frame, which is 15 a second. Steps of 33, 33
    // and 34 ms average 33.3 and must give 30 instead, while a rare 80 among steps of 40 must
    // leave the declared rate.
    const struct
    {
        std::vector<uint32_t> Steps; ///< repeated
        std::vector<const char*> Lines;
    } Cases[] = {
        {{33, 33, 34}, {"FrameRate=30.000", "FrameRate_Nominal=15.000"}},
        {{40, 80, 120}, {"FrameRate_Mode=VFR", "FrameRate_Nominal=15.000"}},
        {{40, 40, 40, 40, 40, 40, 40, 40, 40, 40, 40, 40, 40, 40, 40, 80}, {"FrameRate=15.000"}},
    };
    for (const auto& [Steps, Lines] : Cases)
    {
        std::string Packets;
        // Frame advances within the index, after Time has been used for the packet, so the steps
        // take turns.
        for (uint32_t Frame = 0, Time = 3000; Frame < 310; Time += Steps[Frame++ % Steps.size()])
            Packets += Packet(1, Time);
        File_Wm Parser;
        const auto Found = Feed(Parser,
            Wm(File_Properties() + Stream_Properties(Video, 1, Bitmap("WMV1")) + Extension(Extended_Stream(1, 666667)),
                Packets));
        for (const std::string Line : Lines)
            Lines_Expect(Found, {("Video 0 " + Line).c_str()});
    }
}

/// The last object has no length: where they are uneven it may be longer than any other.
TEST(File_Wm, Finds_The_End_Of_The_Sound)
{
    // With steps of 20 and 40 the last object begins at 1500, and 1520 is expected; with 46 and 47
    // it begins at 1488, and 1534 is expected. After the pause it begins at 1220, and the 1100
    // must not count as its length. Steps of 250, 100 and 400 are too uneven, so the header's 2000
    // stands.
    const struct
    {
        std::vector<uint32_t> Steps; ///< repeated, for 1.5 of 2 seconds
        const char* Line;
    } Cases[] = {
        {{250, 100, 400}, "Audio 0 Duration=2000"}, {{46, 47}, "Audio 0 Duration=1534"},
        {{20, 40}, "Audio 0 Duration=1520"}, {{20, 40, 1100}, "Audio 0 Duration=1240"}, // it pauses
    };
    for (const auto& [Steps, Line] : Cases)
    {
        std::string Packets;
        size_t Number = 0;
        for (uint32_t Time = 0; Time <= 1500; Time += Steps[Number++ % Steps.size()])
            Packets += Packet(1, 3000 + Time);
        File_Wm Parser;
        Lines_Expect(Feed(Parser, Wm(File_Properties() + Stream_Properties(Audio, 1, Wave(0x161, Zeros(10))), Packets),
                         {.Reads_All = true}),
            {Line});
    }
}

TEST(File_Wm, Reads_Tags)
{
    const auto Text = [](const char* Name, const char* Value) { return Tag(Name, 0, Wide(Value)); };
    const auto Number = [](const char* Name, uint64_t Value) { return Tag(Name, 4, Bytes_LE(Value, 8)); };
    // WM/Track counts from 0, so 4 becomes 5, and WM/TrackNumber wins over it. What is said twice
    // must appear once: genre 17 is Rock, and Ann is both author and album artist. From 1601 to
    // 1970 there are 11644473600 seconds, so 86400 more give January 2; the larger EncodingTime is
    // in units of 100 ns.
    const struct
    {
        std::string Header;
        const char* Line;
    } Cases[] = {
        {Tags({Text("WM/Track", "4")}), "Track/Position=5"},
        {Tags({Text("WM/Track", "0"), Text("WM/TrackNumber", "5")}), "Track/Position=5"},
        {Tags({Text("WM/GenreID", "(17)"), Text("WM/Genre", "Rock"), Text("WM/GenreID", "(17)")}), "Genre=Rock"},
        {Tags({Text("WM/ToolName", "Encoder"), Text("WM/ToolVersion", "9.0")}), "Encoded_Application=Encoder 9.0"},
        {Tags({Text("WM/UniqueFileIdentifier", "a;b;c")}), "UniqueID=a / b;c"},
        {Tags({Tag("IsVBR", 2, Bytes_LE(1, 4))}), "OverallBitRate_Mode=VBR"},
        {Tags({Tag("WM/Picture", 1, "picture")}), "Cover=Y"},
        {Tags({Tag("Mine", 7, "x"), Text("Format", "none")}), "Mine=(Unknown)"},
        {Tags({Number("WM/EncodingTime", 11644473600 + 86400)}), "Encoded_Date=UTC 1970-01-02 00:00:00"},
        // In the units that real files have, and with the same date in the file's properties.
        {File_Properties(128547164135310000) + Tags({Number("WM/EncodingTime", 128547164135310000)}),
            "Encoded_Date=UTC 2008-05-08 10:33:33.531"},
        {Object(Guid(0x75B22633, 0x668E, 0x11CF),
             Bytes_LE(6, 2) + Bytes_LE(8, 2) + Bytes_LE(0, 6) + Wide("Ti") + Wide("Ann")) +
                Tags({Text("WM/AlbumArtist", "Ann"), Text("WM/AlbumArtist", "Bob")}),
            "Performer=Ann / Bob"},
    };
    for (const auto& [Header, Line] : Cases)
        Lines_Expect(Feed_Every_Way<File_Wm>(Wm(Header)), {("General 0 "s + Line).c_str()});

    // Other than in Tag, a stream number comes before the name, and the value's length has four
    // bytes and precedes the name too.
    const auto Metadata = [](const char* Name, uint16_t Type, const std::string& Value) {
        return Bytes_LE(0, 2) + Bytes_LE(1, 2) + Bytes_LE(Wide(Name).size(), 2) + Bytes_LE(Type, 2) +
               Bytes_LE(Value.size(), 4) + Wide(Name) + Value;
    };
    // The 7 must match the number of Metadata calls. Width=9 comes before the bitmap's 320 and
    // still must not win, while the unknown Reel is kept under its own name.
    const auto Found = Feed_Every_Way<File_Wm>(
        Wm(Extension(Object(Guid(0xC5F8CBEA, 0x5BAF, 0x4877),
               Bytes_LE(7, 2) + Metadata("AspectRatioX", 3, Bytes_LE(4, 4)) +
                   Metadata("AspectRatioY", 3, Bytes_LE(3, 4)) + Metadata("IsVBR", 2, Bytes_LE(1, 2)) +
                   Metadata("DeviceConformanceTemplate", 0, Wide("MP@ML")) + Metadata("Width", 3, Bytes_LE(9, 4)) +
                   Metadata("FrameCount_Speed", 3, Bytes_LE(90000, 4)) + Metadata("Reel", 3, Bytes_LE(7, 4)))) +
            Stream_Properties(Video, 1, Bitmap("WMV1"))));
    Lines_Expect(Found, {"Video 0 PixelAspectRatio=1.333", "Video 0 BitRate_Mode=VBR", "Video 0 Format_Profile=MP@ML",
                            "Video 0 Width=320", "Video 0 Reel=7"});
    EXPECT_EQ(Found.find("FrameCount_Speed"), std::string::npos) << Found;
}

/// Frames of DV are spread over many packets.
TEST(File_Wm, Analyses_Dv)
{
    const auto Dv = Media_Dv_Make();
    const Dv_Analysis<File_DvDif> Raw(File_Read(Dv));
    const auto Asf = File_Read(Media_Make(Dv_Input(Dv) + "-c copy", "asf"));
    EXPECT_EQ(std::ranges::count(Raw.Events, '\n'), 25);
    for (const auto& Way : {Feed_Way{65536}, Feed_Way{7001, 0}})
        for (const auto* const Speed : {u"0", u"1"})
            EXPECT_EQ(Dv_Analysis<File_Wm>(Asf, Way, u"1", Speed).Events, Raw.Events);

    // A frame whose packets are lost has its row, and the others keep theirs.
    auto Damaged = Asf;
    // Only the first 8 bytes can be searched for, as Guid makes up the rest. The first packet lies
    // 50 bytes on, after 24 of object header and 26 of fields. The loop below needs packets of
    // 3200 bytes to hit the start of each.
    const size_t Packets = Asf.find(Guid(0x75B22636, 0x668E, 0x11CF).substr(0, 8)) + 50;
    for (size_t Lost = 500; Lost < 620; Lost++)
        Damaged.replace(Packets + Lost * 3200, 20, 20, '\0');
    const Dv_Analysis<File_Wm> Found(Damaged);
    EXPECT_EQ(std::ranges::count(Found.Events, '\n'), 25);
    Lines_Expect(Found.Fields, {"Video 0 FrameCount=25", "Video 0 FrameCount_Speed=25"});

    // A copy that broke off may have been made as large as the whole beforehand.
    Damaged = Asf;
    // The size of the file and its header stay as they were, so 25 frames are still expected as
    // the count, though only about half can have rows.
    std::ranges::fill(Damaged.begin() + static_cast<ptrdiff_t>(Asf.size() / 2), Damaged.end(), '\0');
    const Dv_Analysis<File_Wm> Half(Damaged);
    EXPECT_LT(std::ranges::count(Half.Events, '\n'), 14);
    Lines_Expect(Half.Fields, {"Video 0 FrameCount=25"});
}

TEST(File_Wm, Describes_Codecs_Like_Their_Own_Files)
{
    const auto Found = [](const std::string& Codecs, const char* Tag = nullptr) {
        const auto Path =
            Media_Make("-f lavfi -i testsrc=s=320x240:r=25:d=2,format=yuvj420p -f lavfi -i sine=d=2 " + Codecs, "asf");
        auto Content = File_Read(Path);
        // Four bytes replace four, so no size or offset in the file shifts. If the text weren't
        // found, replace would throw.
        if (Tag)
            Content.replace(Content.find("mpg2"), 4, Tag);
        File_Wm Parser;
        return Feed(Parser, Content);
    };
    for (const auto* const Tag : {"mpg2", "YMPG"})
        Lines_Expect(Found("-c:v mpeg2video -pix_fmt yuv420p -c:a ac3", Tag),
            {"Video 0 Format=MPEG Video", "Video 0 Format_Profile=Main@Main", "Video 0 FrameRate=25.000",
                "Audio 0 Format=AC-3", "Audio 0 ChannelPositions=Front: C"});
    Lines_Expect(Found("-c:v mjpeg -c:a pcm_s16le"),
        {"Video 0 Format=M-JPEG", "Video 0 FrameRate=25.000", "Audio 0 Format_Settings_Sign=Signed"});
}

// Bits_BE takes pairs of value and width. In the advanced header the two leading 3s are profile
// and level, hence AP@L3, and 159 and 119 are 320 / 2 - 1 and 240 / 2 - 1. The single 1 bit soon
// after them says interlaced.
TEST(File_Wm, Describes_Vc1)
{
    // Main profile: four bytes say it all.
    Lines_Expect(Feed_Every_Way<File_Wm>(
                     Wm(File_Properties() + Stream_Properties(Video, 1, Bitmap("WMV3", 240, "\x4E\x29\x1A\x01")))),
        {"Video 0 Format=VC-1", "Video 0 Format_Profile=MP", "Video 0 Width=320"});

    // Advanced profile, interlaced: the header has start codes, the frames may lack them.
    const auto Configuration =
        "\x25\0\0\1\x0F"s +
        Bits_BE({{3, 2}, {3, 3}, {1, 2}, {0, 9}, {159, 12}, {119, 12}, {0, 1}, {1, 1}, {0, 4}, {0, 2}, {1, 1}}) +
        "\0\0\1\x0E"s + Bits_BE({{0, 16}, {1, 1}});
    for (const auto& Start_Code : {""s, "\0\0\1\x0D"s})
    {
        std::string Packets;
        // No Extended_Stream declares a rate here, so the 25 frames a second have to come from the
        // 40 ms between packets.
        for (uint32_t Frame = 0; Frame < 40; Frame++)
        {
            Packets +=
                Packet(1, 3000 + Frame * 40, Start_Code + Bits_BE({{0b11, 2}, {2, 3}, {0x5555, 16}})); // two fields
        }
        Lines_Expect(Feed_Every_Way<File_Wm>(Wm(
                         File_Properties() + Stream_Properties(Video, 1, Bitmap("WVC1", 240, Configuration)), Packets)),
            {"Video 0 Format_Profile=AP@L3", "Video 0 ScanType=Interlaced", "Video 0 FrameRate=25.000"});
    }
}
