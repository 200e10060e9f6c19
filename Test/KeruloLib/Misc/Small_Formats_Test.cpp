/*
 * Feeds tiny handmade files to the parsers of many small formats and compares the resulting text
 * with expected lines. Builder functions such as Jpeg, Tar and N19 produce the bytes, Case ties
 * them to a parser, and one parameterized test runs the whole table. Rejection is tested the same
 * way: a case without lines demands an empty result. The tests after the table cover what it
 * cannot express, such as a line that must be absent, packets fed one by one, or a parser that has
 * to refuse files of other formats.
 */
#include "KeruloLib/Framework/Feed_Help.h"
#include "KeruloLib/Misc/File_Archives.h"
#include "KeruloLib/Misc/File_Executables.h"
#include "KeruloLib/Misc/File_Images.h"
#include "KeruloLib/Misc/File_Jpeg.h"
#include "KeruloLib/Misc/File_N19.h"
#include "KeruloLib/Misc/File_Other.h"
#include "KeruloLib/Misc/File_OtherText.h"
#include "KeruloLib/Misc/File_Subtitle_Streams.h"

using namespace std::string_literals;

namespace
{
// One row of the table. Feed_It is a plain function pointer, which lets parsers of different types
// share a single test.
struct Format_Case
{
    const char* Name;
    std::string (*Feed_It)(std::string_view Input);
    std::string Input;
    std::vector<std::string> Lines; ///< that the result holds; none when the input is rejected
};

class Small_Format_Files : public testing::TestWithParam<Format_Case>
{};

// The length counts its own two bytes but not the marker: "JFIF\0" has 5 bytes and is stored with
// length 7.
std::string Segment(uint16_t Marker, const std::string& Data)
{
    return Bytes_BE(Marker, 2) + Bytes_BE(Data.size() + 2, 2) + Data;
}

// The frame segment (0xFFC0) stores the precision 8, then the height 240 before the width 720.
// Application goes directly behind the start marker, where a case can put an AVI1 segment or fill
// bytes.
std::string Jpeg(const std::string& Application)
{
    return "\xFF\xD8"s + Application + Segment(0xFFDB, std::string(65, 'q')) +
           Segment(0xFFC0, "\x08"s + Bytes_BE(240, 2) + Bytes_BE(720, 2) + "\1abc"s) + Segment(0xFFDA, "\1ab123"s) +
           "data";
}

// Transformation is the last of the ten bytes in segment 0xFF52: 1 is expected as Reversible, 0 as
// Irreversible.
std::string Jpeg_2000(char Transformation)
{
    return "\xFF\x4F"s +
           Segment(0xFF51, Bytes_BE(0, 2) + Bytes_BE(1920, 4) + Bytes_BE(1080, 4) + std::string(24, '\0') +
                               Bytes_BE(1, 2) + "\7\1\1"s) +
           Segment(0xFF52, std::string(9, '\0') + Transformation) + "\xFF\x93";
}

// The file header takes 14 bytes, so Bmp(40, 48) is 54 bytes long and says so; an Excess of 1
// makes it claim 55. Header_Size must be at least 20, the bytes of the fields written here, or the
// unsigned subtraction wraps to a huge filler. A negative height, which marks rows stored from the
// top down, is written as its two's complement.
std::string Bmp(uint32_t Header_Size, int32_t Height, uint32_t Excess = 0)
{
    const auto Rest = Bytes_LE(Header_Size, 4) + Bytes_LE(64, 4) + Bytes_LE(static_cast<uint32_t>(Height), 4) +
                      Bytes_LE(1, 2) + Bytes_LE(24, 2) + Bytes_LE(0, 4) + std::string(Header_Size - 20, 'x');
    return "BM" + Bytes_LE(Rest.size() + 14 + Excess, 4) + Bytes_LE(0, 4) + Bytes_LE(Header_Size + 14, 4) + Rest;
}

// The directory takes 6 + 2 * 16 = 38 bytes, so "image" lies at 38 and "123" at 43. The file ends
// at 50: a Second_Offset of 48 with size 3 reaches 51, one byte too far. A stored width of 0 means
// 256.
std::string Ico(uint32_t Second_Offset)
{
    return Bytes_LE(0, 2) + Bytes_LE(1, 2) + Bytes_LE(2, 2) + "\x10\x10\0\0\1\0\x20\0"s + Bytes_LE(5, 4) +
           Bytes_LE(38, 4) + "\0\0\0\0\1\0\x08\0"s + Bytes_LE(3, 4) + Bytes_LE(Second_Offset, 4) + "image123more";
}

// Fields start at offset 16, behind the identification. A Byte_Order of 1 means little-endian and
// 2 big-endian. "\x7F" stands apart from "ELF" because the E would otherwise be read as another
// hex digit.
std::string Elf(char Byte_Order, const std::string& Fields)
{
    return "\x7F" + "ELF\2"s + Byte_Order + "\1" + std::string(9, '\0') + Fields;
}

// The offset of the PE header is stored at 60, and that header follows at 64, so only Mz(64)
// points to it. The time 86400 is one day after the epoch, 1970-01-02. In 0x2002 the bit 0x2000
// marks a DLL and 0x0002 an executable; DLL is what the result must show.
std::string Mz(uint32_t Pe_Offset)
{
    return "MZ" + std::string(58, '\0') + Bytes_LE(Pe_Offset, 4) + "PE\0\0"s + Bytes_LE(0x8664, 2) + "\0\0"s +
           Bytes_LE(86400, 4) + std::string(10, '\0') + Bytes_LE(0x2002, 2);
}

/// With the checksum of so many bytes.
std::string Tar(size_t Summed, const std::string& Name = "name")
{
    std::string Header = Name + std::string(512 - Name.size(), '\0');
    // The checksum field counts as eight spaces while the sum is taken, so it has to be filled
    // before the loop.
    Header.replace(148, 8, 8, ' ');
    Header.replace(257, 5, "ustar");
    unsigned Sum = 0;
    // A sum over 257 bytes stops just before "ustar". With the default name it is 417 + 256 = 673,
    // written as octal 001241; all 512 bytes give 1232, or 002320.
    for (const char Byte : Header.substr(0, Summed))
        Sum += static_cast<uint8_t>(Byte);
    // Six octal digits are enough, as 512 * 255 is below 8^6. With the closing zero they replace
    // seven bytes, and the eighth stays a space.
    char Text[8];
    std::snprintf(Text, sizeof(Text), "%06o", Sum);
    return Header.replace(148, 7, Text, 7) + std::string(512, '\0');
}

// Begin comes before the first number and can hold a byte order mark or a whole line of another
// format. The quotation mark in the first subtitle is never closed, and the text must be
// recognized all the same.
std::string Srt(const std::string& Begin, const std::string& Times, const std::string& End = "\r\n")
{
    auto Text = Begin + "1" + End + Times + End + "\"An unclosed quotation" + End + End + "2" + End;
    for (int Line = 0; Line < 20; Line++)
        Text += "A line of text that goes on for a while" + End;
    return Text;
}

// The header has 1024 bytes and each subtitle 5 + 4 + 4 + 115 = 128. Code_Page must have three
// characters and Date six, or all later fields shift. Times are hours, minutes, seconds and
// frames, 25 to the second: the first subtitle begins at 1 s and 12 frames, 1480 ms. With an end
// at 5 s the duration is 5000 - 1480 = 3520. The second subtitle has odd times, which must affect
// neither value.
std::string N19(const std::string& Date, const std::string& Last_Time_Out, const std::string& Code_Page = "850",
    const std::string& Editor = "")
{
    std::string Information(1024, ' ');
    Information.replace(0, 3, Code_Page).replace(309, Editor.size(), Editor);
    Information.replace(3, 8, "STL25.01").replace(14, 2, "69").replace(16, 5, "Title").replace(230, 6, Date);
    Information.replace(251, 4, "4023").replace(274, 3, "JPN");
    const auto Subtitle = [](const std::string& Time_In, const std::string& Time_Out) {
        return std::string(5, '\0') + Time_In + Time_Out + std::string(115, ' ');
    };
    return Information + Subtitle("\0\0\1\x0C"s, "\0\0\2\0"s) + Subtitle("\0\0\0\0"s, "\xFF\0\0\0"s) +
           Subtitle("\0\0\4\0"s, Last_Time_Out);
}

template<class Parser>
Format_Case Case(const char* Name, std::string Input, std::vector<std::string> Lines = {})
{
    return {Name, &Feed_Every_Way<Parser>, std::move(Input), std::move(Lines)};
}
}

// The added line break keeps "Width=64" from matching "Width=640". The final comparison works both
// ways: a case with lines needs some result, and one without must give none.
TEST_P(Small_Format_Files, Are_Described_Or_Rejected)
{
    const auto Found = GetParam().Feed_It(GetParam().Input);
    for (const auto& Line : GetParam().Lines)
        EXPECT_NE(Found.find(Line + "\n"), Found.npos) << Line << " is missing in\n" << Found;
    EXPECT_EQ(Found.empty(), GetParam().Lines.empty()) << Found;
}

// Some rows make sense only in pairs. The same AVI1 bytes give a height of 480 as video, where two
// fields of 240 lines make a frame, but 240 as an image. The N19 rows expect the same "ü" from
// 0x81 in code page 850, from UTF-8 although 850 is declared, and from 0xFC when the code page is
// blank. Case names become test names, so they must be unique and free of spaces.
INSTANTIATE_TEST_SUITE_P(Files, Small_Format_Files,
    testing::Values(Case<File_Jpeg>("Jpeg", Jpeg(Segment(0xFFE0, "JFIF\0"s)),
                        {"Image 0 Format=JPEG", "Image 0 Width=720", "Image 0 Height=240", "Image 0 Resolution=8"}),
        Case<File_Jpeg>("Jpeg_With_Fill_Bytes", Jpeg("\xFF\xFF\xFF"s + Segment(0xFFE0, "JFIF\0"s) + "\xFF"),
            {"Image 0 Format=JPEG", "Image 0 Width=720"}),
        Case<File_Jpeg_Video>("Jpeg_Fields", Jpeg(Segment(0xFFE0, "AVI1\1"s + std::string(7, '\0'))),
            {"Video 0 Format=M-JPEG", "Video 0 Height=480", "Video 0 ScanOrder=TFF"}),
        Case<File_Jpeg>("Jpeg_Of_A_Field", Jpeg(Segment(0xFFE0, "AVI1\1"s + std::string(7, '\0'))),
            {"General 0 StreamCount=1", "Image 0 Height=240"}),
        Case<File_Jpeg>("Jpeg_Without_Frame", "\xFF\xD8"s + Segment(0xFFFE, "comment")),
        Case<File_Jpeg>("Jpeg_2000", Jpeg_2000(1),
            {"Image 0 Format=JPEG 2000", "Image 0 Width=1920", "Image 0 Format_Profile=Reversible"}),
        Case<File_Jpeg_Video>("Jpeg_2000_Video", Jpeg_2000(0),
            {"Video 0 Format=M-JPEG 2000", "Video 0 Height=1080", "Video 0 Format_Profile=Irreversible"}),
        Case<File_Gif>("Gif", "GIF89a"s + Bytes_LE(320, 2) + Bytes_LE(200, 2) + "\0\0\0;"s,
            {"Image 0 Codec=GIF89a", "Image 0 Width=320", "Image 0 Height=200"}),
        Case<File_Gif>("Gif_Cut_Short", "GIF89a\1"),
        Case<File_Bmp>("Bitmap", Bmp(40, -48), {"General 0 Format=Bitmap", "Image 0 Format=RGB", "Image 0 Height=48"}),
        Case<File_Bmp>("Bitmap_With_Long_Header", Bmp(124, 48), {"Image 0 Width=64", "Image 0 Resolution=24"}),
        Case<File_Bmp>("Bitmap_Of_Another_Size", Bmp(40, 48, 1)),
        Case<File_Tiff>("Tiff", "MM\0*directory"s, {"Image 0 Format=TIFF"}),
        Case<File_Ico>(
            "Icon", Ico(43), {"General 0 Format=ICO", "Image 0 Width=16", "Image 1 Width=256", "Image 1 StreamSize=3"}),
        Case<File_Ico>("Icon_Reaching_Past_The_End", Ico(48)),
        Case<File_Ico>("Icon_Without_Images", "\0\0\1\0\0\0 and more than sixteen bytes"s),
        Case<File_Elf>("Elf", Elf(1, "\2\0\x3E\0\1\0\0\0"s), {"General 0 Format_Profile=Executable / AMD x86-64"}),
        Case<File_Elf>("Elf_Of_Another_Byte_Order", Elf(2, "\2\0\x3E\0\1\0\0\0"s)),
        Case<File_Mz>("Mz", Mz(64),
            {"General 0 Format_Profile=DLL / AMD x86-64", "General 0 Encoded_Date=UTC 1970-01-02 00:00:00"}),
        Case<File_Mz>("Mz_Pointing_Nowhere", Mz(0xFFFFFFF0)),
        Case<File_Gzip>(
            "Gzip", "\x1F\x8B\x08\0\0\0\0\0"s, {"General 0 Format=GZip", "General 0 Format_Profile=deflate"}),
        Case<File_Ace>("Ace", "1234567**ACE**", {"General 0 Format=ACE"}),
        Case<File_Rar>("Rar_In_Capitals", "RAR!1234"), Case<File_Tar>("Tar", Tar(512), {"General 0 Format=Tar"}),
        Case<File_Tar>("Tar_With_Old_Sum", Tar(257), {"General 0 Format=Tar"}),
        Case<File_Tar>("Tar_Without_Sum", std::string(1024, '\0')),
        Case<File_Other>("Other", "MThd and the rest", {"General 0 Format=MIDI"}),
        Case<File_Other>(
            "Other_Stream", "ajkg\2 and the rest", {"General 0 Format_Version=2", "Audio 0 Format=Shorten"}),
        Case<File_Other>("Other_Far_In", std::string(256, 'x') + "SEGA", {"General 0 Format=MegaDrive"}),
        Case<File_Other>("None_Of_Them", "Nothing that anybody knows"),
        Case<File_OtherText>("SubRip", Srt("", "01:00:01,000 --> 10:00:04,000"), {"Text 0 Format=SubRip"}),
        Case<File_OtherText>(
            "SubRip_With_Mark", Srt("\xEF\xBB\xBF", "00:00:01,000 --> 00:00:04,000", "\n"), {"Text 0 Format=SubRip"}),
        Case<File_OtherText>("SubRip_With_Points", Srt("", "00:00:01.000 --> 00:00:04.000")),
        Case<File_OtherText>("Adobe_Encore", Srt("00:00:01:00 00:00:02:00 text\r\n", ""),
            {"General 0 Format=Adobe encore DVD", "Text 0 Codec=Adobe"}),
        Case<File_N19>("N19", N19("991231", "\0\0\5\0"s),
            {"General 0 Title=Title", "General 0 Recorded_Date=1999-12-31", "General 0 Country=jpn",
                "Text 0 Language=ja", "Text 0 Width/String=40 characters", "Text 0 Delay=1480",
                "Text 0 Duration=3520"}),
        Case<File_N19>("N19_In_Code_Page_850", N19("991231", "\0\0\5\0"s, "850", "F\x81r J\x84ger"),
            {"General 0 DistributedBy=F\u00FCr J\u00E4ger"}),
        Case<File_N19>(
            "N19_In_Utf8", N19("991231", "\0\0\5\0"s, "850", "F\u00FCr"), {"General 0 DistributedBy=F\u00FCr"}),
        Case<File_N19>(
            "N19_Without_Code_Page", N19("991231", "\0\0\5\0"s, "   ", "F\xFCr"), {"General 0 DistributedBy=F\u00FCr"}),
        Case<File_N19>("N19_Without_Date", N19("      ", "\0\0\5\0"s), {"General 0 Format=N19"})),
    [](const auto& Info) { return std::string(Info.param.Name); });

// The last subtitle ends at frame 1, 40 ms, before the first begins at 1480 ms, so the difference
// would be negative.
TEST(Small_Formats, Give_No_Duration_When_The_Last_Subtitle_Comes_First)
{
    const auto Found = Feed_Every_Way<File_N19>(N19("200101", "\0\0\0\1"s));
    EXPECT_NE(Found.find("Text 0 Delay=1480\n"), Found.npos) << Found;
    EXPECT_EQ(Found.find("Text 0 Duration="), Found.npos) << Found;
}

// Language and category are zero-padded fields of 16 bytes at offsets 32 and 48 of a 64-byte
// packet.
TEST(Small_Formats, Describe_Overlays_By_Their_First_Packet)
{
    File_Kate Parser;
    const auto Found =
        Feed(Parser, std::string(32, 'k') + "en" + std::string(14, '\0') + "SUB" + std::string(13, '\0'));
    EXPECT_NE(Found.find("Text 0 Language=en\n"), Found.npos) << Found;
    EXPECT_NE(Found.find("Text 0 Language_More=Subtitles\n"), Found.npos) << Found;
}

TEST(Small_Formats, Read_The_Head_Of_Annotations_Once_It_Comes)
{
    Analysis_Settings Settings;
    File_Cmml Parser;
    Parser.Stream_Tables_Attach(&Settings);
    Parser.Payload_Whole = true;
    Parser.Input_Open();
    for (const auto& Packet :
        {"CMML"s + std::string(25, '\0'), "<head><title>A title</title></head>"s, "<clip id='1'/>"s})
    {
        // Checked before each packet, so neither the identification nor the head may finish the
        // parser; the first clip has to.
        EXPECT_FALSE(Parser.Is_Finished());
        Parser.Input_Feed(reinterpret_cast<const uint8_t*>(Packet.data()), Packet.size());
    }
    EXPECT_TRUE(Parser.Is_Finished());
    EXPECT_EQ(Parser.Stream_Field_Get(0, Text_Title), u"A title");
}

namespace
{
/// Searches for its beginning, as parsers of audio do.
class Searching_Parser : public File__Analyze
{
public:
    Searching_Parser() { Sync_Required = true; }

protected:
    // Accepts whatever reaches it, so an empty result shows that the base class refused the data
    // beforehand.
    void Span_Data_Read() override { Parse_Accept(); }
};
}

// Archives and images must be refused by their signatures, while a mere beginning such as "PK\3"
// or "BM" must not suffice. The bitmap has 138 bytes and claims 600 more, which the appended
// filler supplies, so its stated size of 738 matches the input.
TEST(Small_Formats, Are_Not_Taken_For_What_They_Hold)
{
    EXPECT_EQ(Feed_Every_Way<Searching_Parser>(Tar(512)), "");
    EXPECT_EQ(Feed_Every_Way<Searching_Parser>("PK\3\4"s + std::string(600, 'x')), "");
    EXPECT_EQ(Feed_Every_Way<Searching_Parser>("!<arch>\n"s + std::string(600, 'x')), "");
    EXPECT_NE(Feed_Every_Way<Searching_Parser>("PK\3"s + std::string(600, 'x')), "");
    for (const auto& Image : {"\x8AMNG"s, "\x8BJNG"s, Jpeg_2000(1), "\0\0\0\x0CjP  \r\n\x87\n"s, Bmp(124, 48, 600)})
        EXPECT_EQ(Feed_Every_Way<Searching_Parser>(Image + std::string(600, 'x')), "") << Image;
    EXPECT_NE(Feed_Every_Way<Searching_Parser>("BM"s + std::string(600, 'x')), "");
}
