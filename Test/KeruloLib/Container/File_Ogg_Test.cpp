/*
 * Builds small Ogg files byte by byte, feeds them to the parser and looks for the lines it should
 * report. Page wraps data in one page of a numbered stream, and a test strings such pages together
 * in file order: first the header of each stream, then its comments, then data. The last test
 * leaves out the pages and hands the same kind of packets to two parsers that get their sizes in
 * other ways.
 */
#include "KeruloLib/Container/File_Ogg.h"

#include "KeruloLib/Framework/Feed_Help.h"
#include "Support/Media.h"

using namespace std::string_literals;

namespace
{
enum Page_Flag : uint8_t
{
    Continued = 1,
    First = 2,
    Last = 4,
};

/// The packet ends with the page, unless it is said to go on.
std::string Page(uint32_t Serial, uint8_t Flags, uint64_t Granule, const std::string& Data, bool Goes_On = false)
{
    // The lacings add up to the size of the data: 510 bytes that go on give FF FF, 629 that end
    // give FF FF 77. A value below 255 ends the packet, so a multiple of 255 gets a closing zero.
    // With Goes_On the size must be such a multiple, or its rest would belong to no segment.
    std::string Lacings(Data.size() / 255, '\xFF');
    if (!Goes_On)
        Lacings += static_cast<char>(Data.size() % 255);
    // The eight filler bytes stand where page number and checksum belong. The count of lacings has
    // one byte, so a page takes 255 at most.
    return "OggS\0"s + static_cast<char>(Flags) + Bytes_LE(Granule, 8) + Bytes_LE(Serial, 4) + std::string(8, 'c') +
           static_cast<char>(Lacings.size()) + Lacings + Data;
}

const auto Theora_Header = "\x80theora\3\2\1"s + Bytes_BE(0, 4) + Bytes_BE(320, 3) + Bytes_BE(240, 3) + Bytes_BE(0, 2) +
                           Bytes_BE(25, 4) + Bytes_BE(1, 4) + std::string(12, '\0');
const auto Vorbis_Header = "\1vorbis"s + Bytes_LE(0, 4) + "\2" + Bytes_LE(44100, 4) + Bytes_LE(0, 4) +
                           Bytes_LE(128000, 4) + Bytes_LE(0, 4) + "\xB8\1"s;

std::string Comments(const std::string& Signature, const std::string& Comment)
{
    return Signature + Bytes_LE(3, 4) + "Lib" + Bytes_LE(1, 4) + Bytes_LE(Comment.size(), 4) + Comment + "\1";
}
}

TEST(File_Ogg, Describes_Every_Stream_By_Its_Packets)
{
    // The packet has 629 bytes and is cut at 510, a multiple of 255. A Theora page comes between
    // its parts, so unfinished packets must be kept apart by stream.
    const auto Title = Comments("\3vorbis", "TITLE=" + std::string(600, 'T'));
    const auto Input = Page(9, First, 0, "OpusHead and the rest") + Page(7, First, 0, Theora_Header) +
                       Page(8, First, 0, Vorbis_Header) + Page(8, 0, 0, Title.substr(0, 510), true) +
                       Page(7, 0, 0, Comments("\x81theora", "LANGUAGE=en")) + Page(8, Continued, 0, Title.substr(510)) +
                       Page(8, 0, 44100, "\5vorbis setup") + Page(7, Last, 50, "\0 data"s) +
                       Page(8, Last, 88200, "\0 data"s);
    const auto Title_Line = "General 0 Title=" + std::string(600, 'T');
    const auto Found = Feed_Every_Way<File_Ogg>(Input);
    Lines_Expect(Found,
        {"General 0 Format=OGG", "General 0 ID=9", Title_Line.c_str(), "Video 0 Format=Theora", "Video 0 Width=320",
            "Video 0 ID=7", "Audio 0 Format=Vorbis", "Audio 0 ID/String=8 (0x8)", "Audio 0 Duration=2000"});

    // A file that ends within a page.
    Lines_Expect(Feed_Every_Way<File_Ogg>(Input.substr(0, Input.size() - 4)), {"Audio 0 Format=Vorbis"});
}

/// However large the comments are, which may hold a cover, and whenever the recording of a running stream began.
TEST(File_Ogg, Finds_The_Length_At_The_End_Of_A_Long_File)
{
    const std::string Cover = "COVER=" + std::string(400000, 'c');
    const auto Packet = "\3vorbis" + Bytes_LE(3, 4) + "Lib" + Bytes_LE(2, 4) + Bytes_LE(Cover.size(), 4) + Cover +
                        Bytes_LE(11, 4) + "TITLE=Title\1";
    auto Headers = Page(8, First, 0, Vorbis_Header);
    // The most that 255 lacings can cover. The packet of 400044 bytes takes seven pages, the last
    // of which ends it.
    constexpr size_t Page_Size = 255 * 255;
    for (size_t Begin = 0; Begin < Packet.size(); Begin += Page_Size)
        Headers +=
            Page(8, Begin ? Continued : 0, 0, Packet.substr(Begin, Page_Size), Begin + Page_Size < Packet.size());
    // The same 30 seconds are expected from both starts, so the last granule alone can't be the
    // length.
    for (const uint64_t Begin : {0, 3600 * 44100})
    {
        auto Input = Headers + Page(8, 0, 0, "\5vorbis setup");
        for (uint64_t Second = 1; Second <= 30; Second++)
            Input += Page(8, Second == 30 ? Last : 0, Begin + Second * 44100, std::string(60000, '\0'));
        for (const uint64_t Read_Through : {0, 0x20000})
        {
            File_Ogg Parser;
            Lines_Expect(
                Feed(Parser, Input, {65536, Read_Through}), {"Audio 0 Duration=30000", "General 0 Title=Title"});
        }
    }
    for (const auto* const Begin : {"0", "0.2", "1", "1000"})
    {
        const auto Theora = "-f lavfi -i testsrc2=s=64x48:r=25:d=2 -c:v libtheora -output_ts_offset "s + Begin;
        Lines_Expect(Feed_Every_Way<File_Ogg>(Media_Read(Theora, "ogv")), {"Video 0 Duration=2000"});
    }
}

TEST(File_Ogg, Reads_Packets_Without_Pages)
{
    const auto Headers = {Theora_Header, Comments("\x81theora", "TITLE=Title"), "\x82theora setup"s};
    std::string Sized;
    std::string Laced(1, '\2');
    std::string Packets;
    for (const auto& Header : Headers)
    {
        Sized += Bytes_BE(Header.size(), 2) + Header;
        // For three packets there are only two sizes, since the last packet is what remains:
        // Packets has 0, 42 and then 76 bytes here, against a limit of 52. Each size is below 255
        // and fits one byte.
        if (Packets.size() < Theora_Header.size() + 10)
            Laced += static_cast<char>(Header.size());
        Packets += Header;
    }
    File_Ogg_Sized By_Size;
    Lines_Expect(Feed(By_Size, Sized), {"Video 0 Width=320", "Video 0 Title=Title"});
    File_Ogg_Laced By_Lacing;
    Lines_Expect(Feed(By_Lacing, Laced + Packets), {"Video 0 Width=320", "General 0 Title=Title"});
    File_Ogg_Laced Damaged;
    Lines_Expect(Feed(Damaged, Laced + Theora_Header), {"Video 0 Width=320"});
}
