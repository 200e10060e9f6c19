#include "KeruloLib/Audio/Lossless/File_Flac.h"

#include "KeruloLib/Framework/Feed_Help.h"

using namespace std::string_literals;

namespace
{
std::string Block(uint8_t Type, const std::string& Data)
{
    return Bytes_BE(Type, 1) + Bytes_BE(Data.size(), 3) + Data;
}

std::string Streaminfo(uint64_t Samples, uint32_t Rate = 44100, uint32_t Frame_Size_Least = 14)
{
    return Block(0, Bytes_BE(4096, 2) + Bytes_BE(4096, 2) + Bytes_BE(Frame_Size_Least, 3) + Bytes_BE(9000, 3) +
                        Bytes_BE(uint64_t{Rate} << 44 | uint64_t{1} << 41 | uint64_t{23} << 36 | Samples, 8) +
                        std::string(16, 'm'));
}

std::string Picture(uint32_t Role, const std::string& Description, uint32_t Size = 3)
{
    return Block(6, Bytes_BE(Role, 4) + Bytes_BE(9, 4) + "image/png" + Bytes_BE(Description.size(), 4) + Description +
                        std::string(16, '\0') + Bytes_BE(Size, 4) + "png");
}

std::string Comments(const std::string& Comment)
{
    return Block(4, Bytes_LE(7, 4) + "Encoder" + Bytes_LE(1, 4) + Bytes_LE(Comment.size(), 4) + Comment);
}

const auto Last_Padding = Block(0x81, std::string(100, '\0')) + std::string(50'000, 'a');
}

TEST(File_Flac, Describes_The_Audio)
{
    const auto File = "fLaC" + Streaminfo(88200) + Block(2, "id__data") + Picture(3, "Front") + Comments("TITLE=Song") +
                      Picture(4, "Back") + Streaminfo(1, 8000) + Last_Padding; // the first one counts
    const auto Found = Feed_Every_Way<File_Flac>(File);
    Lines_Expect(
        Found, {"Audio 0 Format=FLAC", "Audio 0 BitRate_Mode=VBR", "Audio 0 SamplingRate=44100", "Audio 0 Channel(s)=2",
                   "Audio 0 Resolution=24", "Audio 0 Duration=2000", "Audio 0 StreamSize=50000",
                   "Audio 0 BitRate=200000", "General 0 Title=Song", "Audio 0 Encoded_Library=Encoder",
                   "General 0 Cover=Yes / Yes", "General 0 Cover_Description=Front / Back",
                   "General 0 Cover_Mime=image/png / image/png", "General 0 Cover_Data=cG5n / cG5n"});
}

TEST(File_Flac, Its_Own_Comments_Win)
{
    const auto Frame = [](const std::string& Name, const std::string& Text) {
        return Name + Bytes_BE(Text.size() + 1, 4) + "\0\0\0"s + Text;
    };
    const auto Frames = Frame("TIT2", "Other") + Frame("TPE1", "Singer");
    const auto Id3v1 = "TAG"s + "Last" + std::string(121, '\0');
    const auto Found =
        Feed_Every_Way<File_Flac>("ID3\3\0\0\0\0\0"s + static_cast<char>(Frames.size()) + Frames + "fLaC" +
                                  Streaminfo(88200) + Comments("TITLE=Song") + Last_Padding + Id3v1);
    Lines_Expect(Found, {"General 0 Title=Song", "General 0 Track=Song", "General 0 Performer=Singer",
                            "Audio 0 StreamSize=50000", "Audio 0 BitRate=200000"});
}

/// Metadata larger than what the parser keeps hides nothing behind it.
TEST(File_Flac, Passes_Over_Large_Blocks)
{
    const std::string Large(5 << 20, 'x');
    File_Flac Parser;
    const auto Found = Feed(Parser,
        "fLaC" + Streaminfo(0) + Block(6, Large) + Comments("TITLE=Song") + Block(0x81, Large) + std::string(5000, 'a'),
        {65536, 0});
    Lines_Expect(Found, {"General 0 Title=Song", "Audio 0 StreamSize=5000"});
    EXPECT_EQ(Found.find(" Duration="), Found.npos) << Found;
}

TEST(File_Flac, Damaged_Blocks)
{
    const auto Found = Feed_Every_Way<File_Flac>(
        "fLaC" + Streaminfo(88200) + Picture(3, "Front", 4) + Comments("TITLE=Song") + Last_Padding);
    Lines_Expect(Found, {"General 0 Title=Song", "Audio 0 StreamSize=50000"});
    EXPECT_EQ(Found.find("Cover"), Found.npos) << Found;
    EXPECT_EQ(Feed_Every_Way<File_Flac>("fLaC" + Streaminfo(88200, 0) + Comments("TITLE=Song") + Last_Padding), "");
    EXPECT_EQ(Feed_Every_Way<File_Flac>("fLaX" + Streaminfo(88200) + Last_Padding), "");
}

TEST(File_Flac, Behind_The_Mapping_To_Ogg)
{
    File_Flac Parser;
    Parser.Ogg_Mapping_Prefix = true;
    Lines_Expect(Feed(Parser, "\x7F"
                              "FLAC\1\0\0\1fLaC"s +
                                  Streaminfo(88200, 44100, 9000) + Last_Padding),
        {"Audio 0 Format=FLAC", "Audio 0 BitRate_Mode=CBR"});
}
