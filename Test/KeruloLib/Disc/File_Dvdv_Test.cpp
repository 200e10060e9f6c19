/*
 * Builds the information files of a DVD byte by byte and checks how File_Dvdv describes them.
 * Header_Sector turns a Disc_Options into the first sector, and Chains makes the table of program
 * chains that the header points to. A title set is the header, an empty sector and the chains, in
 * this order, because the header names sector 2 for the table. Streams are described by the
 * header, and the chains add which of them each title uses, reported as menus.
 */
#include "KeruloLib/Disc/File_Dvdv.h"

#include "KeruloLib/Framework/Feed_Help.h"

using namespace std::string_literals;

namespace
{
constexpr size_t Sector_Size = 2048;
constexpr size_t Chain_Size = 236;

// Tests override single members by name, which C++ allows only in the order of their declaration.
// The defaults describe a title set.
struct Disc_Options
{
    const char* Kind = "-VTS";
    // With 0 here, a file of the kind -VMG has no menu and so no video stream to report.
    uint32_t Menu_Sector = 1;
    uint32_t Last_Sector = 3;
    std::string Video = "\x51\0"s;
    // The second byte holds the channels less one: 1 gives 2 channels, 5 gives 6. The old language
    // code iw has to be reported as he, and the 4 marks the director's comments.
    std::vector<std::string> Audio = {"\0\1en\0\0\0\0"s, "\0\5iw\0\4\0\0"s};
    std::vector<std::string> Subpictures = {"\0\0de\0\2"s};
};

std::string Header_Sector(const Disc_Options& Disc)
{
    auto Sector = "DVDVIDEO"s + Disc.Kind;
    // Grows the sector with zeros when the field lies behind its end, so gaps read as zero. Bytes
    // that are already there are overwritten, not moved.
    const auto Put = [&](size_t Offset, const std::string& Bytes) {
        Sector.resize(std::max(Sector.size(), Offset + Bytes.size()));
        Sector.replace(Offset, Bytes.size(), Bytes);
    };
    Put(28, Bytes_BE(Disc.Last_Sector, 4));
    Put(192, Bytes_BE(Disc.Menu_Sector, 4));
    // Sector 2 is byte 4096 of the file, where the tests have to put Chains().
    Put(204, Bytes_BE(2, 4));
    // The s makes this a comparison of texts; two plain literals would be compared by address.
    const size_t Streams = Disc.Kind == "-VTS"s ? 512 : 256;
    Put(Streams, Disc.Video + Bytes_BE(Disc.Audio.size(), 2));
    for (size_t Index = 0; Index < Disc.Audio.size(); Index++)
        Put(Streams + 4 + Index * 8, Disc.Audio[Index]);
    Put(Streams + 84, Bytes_BE(Disc.Subpictures.size(), 2));
    for (size_t Index = 0; Index < Disc.Subpictures.size(); Index++)
        Put(Streams + 86 + Index * 6, Disc.Subpictures[Index]);
    Sector.resize(Sector_Size);
    return Sector;
}

/// Two titles with a chain of their own, and a third that shares the first one's.
std::string Chains(uint32_t Last_Byte = 8 + 3 * 8 + 2 * Chain_Size - 1)
{
    // Audio entries of two bytes begin at 12 and subpicture entries of four at 28, which leaves
    // room for eight audio entries.
    const auto Chain = [](const std::string& Audio, const std::string& Subpictures) {
        auto Bytes = std::string(12, '\0') + Audio;
        Bytes.resize(28);
        Bytes += Subpictures;
        Bytes.resize(Chain_Size);
        return Bytes;
    };
    auto Table = Bytes_BE(3, 2) + Bytes_BE(0, 2) + Bytes_BE(Last_Byte, 4);
    // Offsets count from the start of the table. The first chain lies right behind the entries, at
    // 8 + 3 * 8 = 32, and the second at 32 + 236 = 268.
    for (const size_t Offset : {size_t{32}, 32 + Chain_Size, size_t{32}})
        Table += Bytes_BE(0x81000000, 4) + Bytes_BE(Offset, 4);
    // The high bit marks an entry as used, and the low bits number the stream: 0x81, 0, 0x82 is
    // listed as 1 / 2. Stream 2 isn't in the header, so it turns up as a third audio stream with
    // little more than its ID.
    return Table + Chain("\x80\0\x81\0"s, "\x80\1\2\3"s) + Chain("\x81\0\0\0\x82\0"s, "");
}
}

TEST(File_Dvdv, Describes_Title_Sets)
{
    const auto Input = Header_Sector({}) + std::string(Sector_Size, '\0') + Chains();
    const auto Found = Feed_Every_Way<File_Dvdv>(Input);
    Lines_Expect(
        Found, {"General 0 Format=DVD Video", "General 0 Format_Profile=Program", "Video 0 ID/String=224 (0xE0)",
                   "Video 0 Format_Version=Version 2", "Video 0 Height=576", "Video 0 DisplayAspectRatio=1.333",
                   "Video 0 FrameRate=25.000", "Audio 0 ID/String=128 (0x80)", "Audio 0 Format=AC-3",
                   "Audio 0 Channel(s)=2", "Audio 0 Language=en", "Audio 1 ID=129", "Audio 1 Channel(s)=6",
                   "Audio 1 Language=he", "Audio 1 Language_More=Director's comments", "Audio 2 ID=2",
                   "Text 0 ID/String=32 (0x20)", "Text 0 Format=RLE", "Text 0 Language_More=Large",
                   "Menu 0 List (Audio)=0 / 1", "Menu 0 List (Subtitles Letterbox)=2", "Menu 1 List (Audio)=1 / 2"});
    // The third title points to offset 32 again, and a chain is listed only once.
    EXPECT_EQ(Found.find("Menu 2 "), std::string::npos);

    // A wide picture takes its subpicture's number from the second byte of the chain's entry, not
    // the first: 0x20 + 1 = 33 instead of 0x20 + 0 = 32.
    const auto Wide = Header_Sector({.Video = "\x5C\0"s, .Audio = {"\x40\1en\0\0\0\0"s}});
    Lines_Expect(Feed_Every_Way<File_Dvdv>(Wide + std::string(Sector_Size, '\0') + Chains()),
        {"Video 0 DisplayAspectRatio=1.778", "Audio 0 ID/String=192 (0xC0)", "Text 0 ID/String=33 (0x21)"});

    // What the tables say may be wrong.
    for (const auto Last_Byte : {0U, 40U, 0xFFFFFFFFU})
        Lines_Expect(Feed_Every_Way<File_Dvdv>(Header_Sector({}) + std::string(Sector_Size, '\0') + Chains(Last_Byte)),
            {"Audio 1 Channel(s)=6"});
    // Neither the chains nor the sectors announced are there, yet the header alone has to be
    // enough for the streams.
    Lines_Expect(Feed_Every_Way<File_Dvdv>(Header_Sector({.Last_Sector = 0xFFFFFFFF})), {"Audio 1 Channel(s)=6"});
    EXPECT_EQ(Feed_Every_Way<File_Dvdv>("DVDVIDEO-VOB" + Input), "");
}

TEST(File_Dvdv, Describes_Menus)
{
    // The first two bytes, 0x80 and 0x90, carry the format, the sampling rate and the resolution
    // expected below.
    Lines_Expect(Feed_Every_Way<File_Dvdv>(Header_Sector({.Kind = "-VMG", .Audio = {"\x80\x90\0\0\0\0\0\0"s}})),
        {"General 0 Format_Profile=Menu", "Video 0 Width=720", "Audio 0 Format=PCM", "Audio 0 SamplingRate=96000",
            "Audio 0 Resolution=24", "Text 0 Language=de"});
    // Reserved codes say nothing.
    const auto Reserved = Feed_Every_Way<File_Dvdv>(Header_Sector({.Kind = "-VMG", .Video = "\xFF\xFF"}));
    Lines_Expect(Reserved, {"Video 0 BitRate_Mode=CBR"});
    EXPECT_EQ(Reserved.find("Video 0 Width="), std::string::npos);
    EXPECT_EQ(Feed_Every_Way<File_Dvdv>(Header_Sector({.Kind = "-VMG", .Menu_Sector = 0})).find("Video 0"),
        std::string::npos);
}
