/*
 * Feeds small MXF files, put together set by set, to the parser and checks the fields that come
 * out. Picture_File lays out the chain from the preface to one track and its descriptor, so a case
 * changes only the number in the essence key, the items of the descriptor or the essence itself.
 * Other cases make the references endless, or let the program play packages whose files are gone;
 * the latter needs a real folder and the whole analysis.
 */
#include "KeruloLib/Mxf/File_Mxf.h"

#include "KeruloLib/Driver/Kerulo_Internal.h"
#include "KeruloLib/Framework/Findings.h"
#include "Support/Dv_Analysis.h"
#include "Support/Media.h"
#include "Support/Mxf_File.h"
#include "Support/Temporary_Folder.h"

namespace
{
using namespace std::string_literals;

std::string Label(std::string_view End)
{
    // These are eight of a label's sixteen bytes, so End has to bring the other eight.
    return "\x06\x0E\x2B\x34\4\1\1\1"s + std::string(End);
}

std::string Text_Item(uint16_t Tag, std::string_view Text)
{
    // Text is stored in units of 16 bits, high byte first: "A" becomes 00 41. The cast keeps a
    // char above 0x7F from being extended with its sign.
    std::string Value;
    for (const char Char : Text)
        Value += Bytes_BE(static_cast<uint8_t>(Char), 2);
    return Mxf_Item(Tag, Value);
}

/// A file with a single track, two frames long.
std::string Picture_File(uint32_t Number, const std::string& Descriptor, const std::string& Essence)
{
    // Sets refer to one another by number: preface 1 names storage 2, which names package 20,
    // which names track 40 and descriptor 60. A number without its set breaks the chain. Each of
    // the two essence elements is a frame, which makes 80 ms.
    return Mxf_Partition(2) + Mxf_Set_Make(0x2F, 1, Mxf_Item(0x3B03, Mxf_Uid(2))) +
           Mxf_Set_Make(0x18, 2, Mxf_Item(0x1901, Mxf_Uids({20}))) +
           Mxf_Set_Make(0x37, 20, Mxf_Item(0x4403, Mxf_Uids({40})) + Mxf_Item(0x4701, Mxf_Uid(60))) +
           Mxf_File::Track_Make(40, 2, Number, 2) +
           Mxf_Set_Make(0x28, 60, Mxf_Item(0x3006, Bytes_BE(2, 4)) + Descriptor) +
           Mxf_File::Essence_Make(Number, Essence) + Mxf_File::Essence_Make(Number, Essence);
}

std::string Jpeg_2000(uint32_t Height)
{
    // The length 0x29 of the size marker is 41: 2 for itself, 2 of capabilities, 8 for width and
    // height, 24 zeros, 2 for the number of components and 3 for the only one.
    return "\xFF\x4F\xFF\x51\0\x29\0\0"s + Bytes_BE(64, 4) + Bytes_BE(Height, 4) + std::string(24, '\0') +
           "\0\1\7\1\1\xFF\x93"s + std::string(50, '\x55');
}
}

/// The keys are those of many formats; what the pictures are stands in the descriptor.
TEST(File_Mxf, Codec_Of_Pictures)
{
    // The number 0x15010500 goes with AVC, with MPEG Video and with nothing known, as the label
    // decides; 0x05010100 is enough without a label.
    const struct
    {
        uint32_t Number;
        std::string Coding; ///< the end of its label
        std::string Format;
    } Cases[] = {
        {0x15010500, "\4\1\2\2\1\x32\x31\2"s, "AVC"},
        {0x15010500, "\4\1\2\2\1\1\1\1"s, "MPEG Video"},
        {0x15010600, "\4\1\2\2\1\1\1\1"s, "MPEG Video"},
        {0x15010600, "\4\1\2\2\x71\3\0\0"s, "VC-3"},
        {0x15011700, "\4\1\2\2\3\6\4\0"s, "ProRes"},
        {0x15010200, "\4\1\2\1\1\2\1\1"s, "YUV"},
        {0x15010600, "\4\1\2\2\x7E\0\0\0"s, ""},
        {0x15010500, "", ""},
        {0x05010100, "", "MPEG Video"},
    };
    for (const auto& [Number, Coding, Format] : Cases)
    {
        const auto Descriptor = Coding.empty() ? "" : Mxf_Item(0x3201, Label(Coding));
        const auto Fields = Feed_Every_Way<File_Mxf>(Picture_File(Number, Descriptor, std::string(500, '\x55')));
        Lines_Expect(Fields, {"Video 0 ID=2", "Video 0 Duration=80"});
        const std::string Field = "Video 0 Format=";
        const auto Found = Fields.find(Field);
        // A missing field counts as an empty format, so the cases with "" demand that nothing is
        // guessed from the key.
        EXPECT_EQ(
            Found != Fields.npos ? Fields.substr(Found, Fields.find('\n', Found) - Found) : Field, Field + Format);
    }
}

/// Some writers leave a label that isn't one.
TEST(File_Mxf, Codec_Without_A_Label)
{
    // Sixteen bytes of 6 lack the beginning of a label, so format and height have to come from the
    // codestream.
    const auto Descriptor = Mxf_Item(0x3201, std::string(16, '\6'));
    Lines_Expect(Feed_Every_Way<File_Mxf>(Picture_File(0x15010800, Descriptor, Jpeg_2000(64))),
        {"Video 0 Format=M-JPEG 2000", "Video 0 Height=64"});
}

TEST(File_Mxf, Bit_Rate)
{
    // 500 bytes a frame, 8 bits a byte and 25 frames a second make 100000.
    auto Even = Picture_File(0x15010600, Mxf_Item(0x3201, Label("\4\1\2\2\x71\3\0\0"s)), std::string(500, '\x55'));
    Lines_Expect(Feed_Every_Way<File_Mxf>(Even), {"Video 0 Format=VC-3", "Video 0 BitRate=100000"});
    // Avid's editors have keys of their own.
    for (size_t Key = 0; (Key = Even.find("\x0D\1\3\1"s, Key)) != Even.npos;)
        Even.replace(Key, 4, "\x0E\4\3\1");
    // Each run of these four bytes has been changed, so both pictures now have the other key, and
    // the sum must be the same.
    Lines_Expect(Feed_Every_Way<File_Mxf>(Even), {"Video 0 Format=VC-3", "Video 0 BitRate=100000"});

    // The descriptor tells no more than the limit of a variable one.
    File_Mxf Parser;
    const auto Variable = Feed(Parser,
        Media_Read(
            "-f lavfi -i testsrc2=s=352x288:r=25:d=2 -c:v mpeg2video -b:v 35M -maxrate 35M -bufsize 8M -bf 2", "mxf"));
    Lines_Expect(Variable, {"Video 0 BitRate_Nominal=35000000", "Video 0 Format_Commercial=XDCAM HD 35"});
}

/// A field may have a picture of its own.
TEST(File_Mxf, Height_Of_Fields)
{
    // Layout 1 stores the two fields apart, so its 32 lines count twice; 0 and 3 store all 64
    // together. Only 0 is progressive.
    for (const auto& [Layout, Height] : {std::pair{0, 64}, std::pair{1, 32}, std::pair{3, 64}})
    {
        const auto Descriptor = Mxf_Item(0x3202, Bytes_BE(Height, 4)) + Mxf_Item(0x3203, Bytes_BE(64, 4)) +
                                Mxf_Item(0x320C, Bytes_BE(Layout, 1));
        const char* const Scan = Layout ? "Video 0 ScanType=Interlaced" : "Video 0 ScanType=Progressive";
        for (const uint32_t Number : {0x15010800, 0x15010100}) // JPEG 2000, uncompressed
            Lines_Expect(Feed_Every_Way<File_Mxf>(Picture_File(Number, Descriptor, Jpeg_2000(Height))),
                {"Video 0 Width=64", "Video 0 Height=64", Scan});
    }
}

TEST(File_Mxf, Written_By)
{
    // Five numbers of 16 bits, which come out joined by dots as 1.2.0.3.4.
    const auto Version = Bytes_BE(1, 2) + Bytes_BE(2, 2) + Bytes_BE(0, 2) + Bytes_BE(3, 2) + Bytes_BE(4, 2);
    const auto File_Make = [&](const std::string& Date) {
        return Mxf_Partition(4) + Mxf_Set_Make(0x2F, 1, Mxf_Item(0x3B06, Mxf_Uids({2})) + Mxf_Item(0x3B02, Date)) +
               Mxf_Set_Make(0x30, 2, Text_Item(0x3C01, "Acme") + Text_Item(0x3C02, "Tool") + Mxf_Item(0x3C03, Version));
    };
    // Behind the year come month, day, hour, minute, second and units of 4 ms: 0x0E is 14 hours,
    // 0x0A is 40 ms.
    const auto Found = Feed_Every_Way<File_Mxf>(File_Make(Bytes_BE(2009, 2) + "\3\5\x0E\7\x09\x0A"));
    Lines_Expect(Found, {"General 0 Encoded_Date=2009-03-05 14:07:09.040", "General 0 Encoded_Library/Name=Acme Tool",
                            "General 0 Encoded_Application=Acme Tool 1.2.0.3.4"});
    // A date of zeros was never set and gives no field.
    EXPECT_EQ(Feed_Every_Way<File_Mxf>(File_Make(std::string(8, '\0'))).find("Encoded_Date"), std::string::npos);
}

/// Keys stand in other files too, such as those that list the signatures of formats.
TEST(File_Mxf, Begins_With_A_Partition)
{
    // Half a partition key within text isn't enough, and 70000 blanks go beyond the 65536 bytes
    // within which a file has to begin. A whole pack behind 3000 other bytes is accepted.
    EXPECT_EQ(Feed_Every_Way<File_Mxf>("MXF: \x06\x0E\x2B\x34\2\5\1\1 and so on" + std::string(70000, ' ')), "");
    Lines_Expect(Feed_Every_Way<File_Mxf>(std::string(3000, 'x') + Mxf_Partition(2)), {"General 0 Format=MXF"});
}

TEST(File_Mxf, Sets_That_Refer_To_Themselves)
{
    // The list claims 4294967295 entries of 16 bytes and holds one. Package 20 names itself in it
    // as its track, and descriptor 60 lists itself; followed blindly, neither would end.
    const auto Endless = Bytes_BE(UINT32_MAX, 4) + Bytes_BE(16, 4) + Mxf_Uid(20);
    const auto File = Mxf_Partition(2) + Mxf_Set_Make(0x2F, 1, Mxf_Item(0x3B03, Mxf_Uid(2))) +
                      Mxf_Set_Make(0x18, 2, Mxf_Item(0x1901, Endless)) +
                      Mxf_Set_Make(0x37, 20, Mxf_Item(0x4403, Endless) + Mxf_Item(0x4701, Mxf_Uid(60))) +
                      Mxf_Set_Make(0x44, 60, Mxf_Item(0x3F01, Mxf_Uids({60, 20})) + Mxf_Item(0x2F01, Mxf_Uids({60}))) +
                      Mxf_File::Essence_Make(0x15010100, "x");
    Lines_Expect(Feed_Every_Way<File_Mxf>(File), {"Video 0 Format=RV24"});
}

/// Editors list what a tape was made from too. Only what the finished program plays can be missing.
TEST(File_Mxf, Made_From_Another_File)
{
    const auto Tape = Mxf_File{Mxf_File::Wrapping::Clip}.Bytes(Dv_Frames_Spoiled(11));
    // A package is known by 32 bytes: here 16 for the number 0 and 16 for Number.
    const auto Package = [](uint16_t Tag, uint64_t Number) { return Mxf_Item(Tag, Mxf_Uid(0) + Mxf_Uid(Number)); };
    const auto Locators = Mxf_Item(0x2F01, Mxf_Uids({74}));
    // Package 1 is the tape itself. Package 2 is what it was made from, with two descriptors that
    // both point to a clip on another drive.
    const auto Packages =
        Mxf_Set_Make(
            0x37, 20, Package(0x4401, 1) + Mxf_Item(0x4403, Mxf_Uids({40, 50})) + Mxf_Item(0x4701, Mxf_Uid(60))) +
        Mxf_Set_Make(0x37, 70, Package(0x4401, 2) + Mxf_Item(0x4403, Mxf_Uids({80})) + Mxf_Item(0x4701, Mxf_Uid(71))) +
        Mxf_Set_Make(0x44, 71, Mxf_Item(0x3F01, Mxf_Uids({72, 73}))) +
        Mxf_Set_Make(0x28, 72, Mxf_Item(0x320E, Bytes_BE(16, 4) + Bytes_BE(9, 4)) + Locators) +
        Mxf_Set_Make(0x48, 73, Mxf_Item(0x3D07, Bytes_BE(2, 4)) + Locators) +
        Mxf_Set_Make(0x32, 74, Text_Item(0x4001, "file:///D:/Old/Clip%201.mov"));
    const struct
    {
        uint64_t First; ///< packages that the program plays
        uint64_t Second;
        const char* Lost;
    } Cases[] = {
        {1, 1, ""},                       // the tape's own
        {1, 2, "Parts"}, {3, 3, "Parts"}, // none that is there
    };
    const Temporary_Folder Folder;
    // Parts are missing as soon as one clip plays package 2, whose file is gone, or package 3,
    // which no set describes.
    for (const auto& [First, Second, Lost] : Cases)
    {
        auto File = Tape;
        // Sequence 31 lists the clips 32 and 33, which play First and Second.
        File.insert(File.find(Mxf_Fill(400)), Packages + Mxf_Set_Make(0x0F, 31, Mxf_Item(0x1001, Mxf_Uids({32, 33}))) +
                                                  Mxf_Set_Make(0x11, 32, Package(0x1101, First)) +
                                                  Mxf_Set_Make(0x11, 33, Package(0x1101, Second)));
        Kerulo_Internal Analysis;
        Analysis.Analysis_Start(Folder.File_Make("tape.mxf", File));
        EXPECT_EQ(Analysis.Field_By_Name(Stream_Kind::General, 0, Finding.Read_Failure).Utf8_Encode(), Lost);
        if (!*Lost)
        {
            // The 16:9 stands in a descriptor of the other package and must not replace the tape's
            // 4:3.
            EXPECT_EQ(Analysis.Field_By_Name(Stream_Kind::Video, 0, u"DisplayAspectRatio"), u"1.333");
        }
    }
}
