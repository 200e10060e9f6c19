/*
 * Feeds File_Mpegv with MPEG video, both really encoded and put together by hand, and compares
 * chosen lines of its report with expected text. Bit_Writer packs bit fields behind a start code;
 * Sequence, Gop and Picture build their elements with it, and the tests join the resulting strings
 * into streams. A handmade stream begins with a sequence header, and its pictures follow in coded
 * order, numbered by the order in which they are shown. Unless a test changes them, the defaults
 * give 720x576 MPEG-2 at 25 frames a second.
 */
#include "KeruloLib/Video/File_Mpegv.h"

#include "KeruloLib/Riff_Mpeg4/File_Riff.h"

#include "KeruloLib/Framework/Feed_Help.h"
#include "Support/Avi_File.h"
#include "Support/Media.h"

#include <sstream>

namespace
{
using namespace std::string_literals;

/// Bits put one after the other, and zeros up to a whole byte.
class Bit_Writer
{
public:
    // Appends the low Size bits of Value, the highest first: Put(4, 2) adds 0010. Higher bits are
    // dropped without notice, so a value that is too large wraps.
    Bit_Writer& Put(size_t Size, uint64_t Value)
    {
        // Size is already one lower inside the loop, so the last shift is by 0. With a Size of 0
        // nothing is added, which Picture relies on.
        while (Size--)
            Bits += Value >> Size & 1 ? '1' : '0';
        return *this;
    }
    std::string Element(uint8_t Code) const
    {
        // The s suffix keeps the zeros; a plain literal would end at the first of them.
        std::string Bytes = "\0\0\1"s + static_cast<char>(Code);
        // Seven zeros are enough, since the last piece holds at least one bit: 101 becomes
        // 10100000.
        for (size_t Pos = 0; Pos < Bits.size(); Pos += 8)
            Bytes += static_cast<char>(std::stoi((Bits.substr(Pos, 8) + "0000000").substr(0, 8), nullptr, 2));
        return Bytes;
    }

private:
    std::string Bits;
};

// Aspect and Rate are codes of the standard, not ratios: Rate 3 is 25 and 4 is 30000/1001 frames a
// second. The order of the members matters, as tests fill them without names.
struct Sequence
{
    unsigned Width = 720;
    unsigned Height = 576;
    unsigned Aspect = 2;
    unsigned Rate = 3;
    // Zero leaves the display extension out.
    unsigned Display_Width = 0;
    unsigned Display_Height = 0;
    bool Mpeg2 = true;

    std::string Bytes() const
    {
        auto Result = Bit_Writer()
                          .Put(12, Width)
                          .Put(12, Height)
                          .Put(4, Aspect)
                          .Put(4, Rate)
                          .Put(18, 20000)
                          .Put(1, 1)
                          .Put(10, 112)
                          .Put(3, 0)
                          .Element(0xB3);
        // Without this extension the stream is MPEG-1, where Aspect has another meaning.
        if (Mpeg2)
            Result +=
                Bit_Writer().Put(4, 1).Put(8, 0x48).Put(1, 0).Put(2, 1).Put(16, 0).Put(1, 1).Put(16, 0).Element(0xB5);
        if (Display_Width)
            Result +=
                Bit_Writer().Put(4, 2).Put(4, 0).Put(14, Display_Width).Put(1, 1).Put(14, Display_Height).Element(0xB5);
        return Result;
    }
};

// The hour is fixed at 10, so only minutes, seconds and frames tell groups apart.
std::string Gop(unsigned Minutes, unsigned Seconds, unsigned Frames, bool Drop_Frame = false)
{
    return Bit_Writer()
        .Put(1, Drop_Frame)
        .Put(5, 10)
        .Put(6, Minutes)
        .Put(1, 1)
        .Put(6, Seconds)
        .Put(6, Frames)
        .Put(2, 0)
        .Element(0xB8);
}

// Codes 1 and 2 mark slices; plain text stands in for their data, so nothing here can be decoded
// as a picture.
std::string Slices()
{
    return "\0\0\1\1slice\0\0\1\2slice"s;
}

struct Picture
{
    // Order of showing, in the 10 bits that Put keeps: 1024 would become 0.
    unsigned Number = 0;
    char Type = 'I';
    bool Top_First = true;
    bool Repeat = false;
    // 1 is a top field, 2 a bottom field and 3 a whole frame.
    unsigned Structure = 3;
    std::string User_Data = {};
    bool Mpeg2 = true;

    std::string Bytes() const
    {
        const auto Type_Code = "?IPB"s.find(Type);
        // Put returns a reference to a temporary, so auto has to make a copy here; a reference
        // would dangle.
        auto Header = Bit_Writer().Put(10, Number).Put(3, Type_Code).Put(16, 0xFFFF);
        Header.Put(Type == 'I' ? 0 : Type == 'P' ? 4 : 8, 0x77);
        // The bit for Top_First is set for whole frames only. For a single field Structure already
        // tells which one it is.
        const auto Extension = Bit_Writer()
                                   .Put(4, 8)
                                   .Put(18, 0x3FFFC)
                                   .Put(2, Structure)
                                   .Put(1, Structure == 3 && Top_First)
                                   .Put(5, 0)
                                   .Put(1, Repeat)
                                   .Put(3, 0)
                                   .Element(0xB5);
        return Header.Element(0) + (Mpeg2 ? Extension : "") + (User_Data.empty() ? "" : "\0\0\1\xB2"s + User_Data) +
               Slices();
    }
};

/// cc_data with a pair for the first field.
std::string Captions(std::string_view Pair)
{
    // The low five bits of 0x41 announce one triplet, and 0xFC marks it as valid. Pair must
    // therefore be exactly two bytes long.
    return "GA94\x03\x41\xFF\xFC"s + std::string(Pair) + "\xFF";
}
}

TEST(File_Mpegv, Real_Streams)
{
    const auto Fields = [](const std::string& Size, const std::string& Options, const std::string& Extension) {
        const auto Stream = File_Read(
            Media_Make("-f lavfi -i testsrc2=size=" + Size + " -t 3 -b:v 1M -bf 2 -g 12 " + Options, Extension));
        // Lines come in the order of the report, not of this list, and a field that isn't reported
        // gives no line, like Format_Profile for MPEG-1.
        return Lines_Of(Feed_Every_Way<File_Mpegv>(Stream),
            {"Format_Version", "Format_Profile", "Format_Settings_GOP", "Width", "Height", "DisplayAspectRatio",
                "FrameRate", "Duration", "ScanType", "ScanOrder", "BitRate_Mode", "BufferSize"});
    };
    // Two B pictures between the others give M=3, and -g 12 gives N=12.
    EXPECT_EQ(Fields("720x576:rate=25", "-aspect 16:9", "m2v"),
        "Format_Version=Version 2\nFormat_Profile=Main@Main\nFormat_Settings_GOP=M=3, N=12\nDuration=3000\n"
        "BitRate_Mode=VBR\nWidth=720\nHeight=576\nDisplayAspectRatio=1.778\nFrameRate=25.000\nScanType=Progressive\n"
        "BufferSize=34816\n");
    // 90 frames at 30000/1001 a second last 3003 ms, not 3000.
    EXPECT_EQ(Fields("720x480:rate=30000/1001", "-aspect 4:3 -flags +ildct+ilme -vf setfield=tff", "m2v"),
        "Format_Version=Version 2\nFormat_Profile=Main@Main\nFormat_Settings_GOP=M=3, N=12\nDuration=3003\n"
        "BitRate_Mode=VBR\nWidth=720\nHeight=480\nDisplayAspectRatio=1.333\nFrameRate=29.970\nScanType=Interlaced\n"
        "ScanOrder=TFF\nBufferSize=34816\n");
    EXPECT_EQ(Fields("352x288:rate=25", "", "m1v"),
        "Format_Version=Version 1\nDuration=3000\nBitRate_Mode=VBR\nWidth=352\nHeight=288\nDisplayAspectRatio=1.222\n"
        "FrameRate=25.000\nScanType=Progressive\nBufferSize=34816\n");
}

TEST(File_Mpegv, Aspect_Ratios)
{
    // In MPEG-2 Aspect is the shape of the display window, so a narrower window makes the whole
    // picture wider: 4/3 * 720/704 = 1.364. In MPEG-1 it is the shape of a pixel: 352/288 / 0.9157
    // = 1.335 for code 8. A height of 0 must give no ratio at all.
    const struct
    {
        Sequence Header;
        const char* Fields;
    } Cases[] = {
        {{720, 576, 2, 3, 720, 576}, "DisplayAspectRatio=1.333\n"},
        {{720, 576, 2, 3, 704, 576}, "DisplayAspectRatio=1.364\n"},
        {{720, 576, 3, 3, 540, 480}, "DisplayAspectRatio=1.778\n"}, // a window for pan and scan
        {{352, 288, 8, 3, 0, 0, false}, "DisplayAspectRatio=1.335\n"},
        {{352, 240, 12, 4, 0, 0, false}, "DisplayAspectRatio=1.339\n"},
        {{640, 480, 1, 3}, "DisplayAspectRatio=1.333\n"},
        {{640, 0, 2, 3}, ""},
    };
    for (const auto& Case : Cases)
    {
        File_Mpegv Parser;
        EXPECT_EQ(Lines_Of(Feed(Parser, Case.Header.Bytes() + Picture{.Mpeg2 = Case.Header.Mpeg2}.Bytes()),
                      {"DisplayAspectRatio"}),
            Case.Fields);
    }
}

TEST(File_Mpegv, Durations_From_Time_Codes)
{
    // Groups of 10 pictures.
    bool Is_Subparser = true; // a container may leave some out
    // Is_Subparser is captured by reference, so changing it further down changes what the later
    // calls test.
    const auto Duration = [&](unsigned Rate, std::initializer_list<std::string> Gops) {
        std::string Stream = Sequence{.Rate = Rate}.Bytes();
        for (const auto& Header : Gops)
        {
            Stream += Header;
            for (unsigned Number = 0; Number < 10; Number++)
                Stream += Picture{Number}.Bytes();
        }
        File_Mpegv Parser;
        Parser.Is_Subparser = Is_Subparser;
        return Lines_Of(Feed(Parser, Stream), {"Duration"});
    };
    EXPECT_EQ(Duration(3, {Gop(0, 0, 0)}), "Duration=400\n");
    // From frame 20 to frame 40 * 25 + 12 = 1012 are 992 frames, and the last group adds its own
    // 10: 1002 * 40 ms = 40080.
    EXPECT_EQ(Duration(3, {Gop(0, 0, 20), Gop(0, 40, 12)}), "Duration=40080\n");
    EXPECT_EQ(Duration(3, {Gop(0, 0, 0), Gop(0, 0, 0), Gop(0, 0, 0)}), ""); // stand still
    // Time codes that run backwards give no duration either, instead of one guessed from the
    // pictures.
    EXPECT_EQ(Duration(3, {Gop(1, 0, 0), Gop(0, 0, 0)}), "");
    // 1800 frames a minute without drop frame, 17982 in ten minutes with it.
    EXPECT_EQ(Duration(4, {Gop(0, 0, 0), Gop(1, 0, 0)}), "Duration=60394\n");
    // 17982 + 10 frames of 1001/30000 s last 600333 ms.
    EXPECT_EQ(Duration(4, {Gop(0, 0, 0, true), Gop(10, 0, 0, true)}), "Duration=600333\n");
    // Drop frame leaves out numbers 0 and 1 of this minute, so 1:00:02 comes right after 0:59:29:
    // 1 + 10 frames last 367 ms.
    EXPECT_EQ(Duration(4, {Gop(0, 59, 29, true), Gop(1, 0, 2, true)}), "Duration=367\n");

    // Recordings that were joined: all pictures are there.
    Is_Subparser = false;
    // Whether the second time code goes back or jumps ahead, the 20 pictures count, at 40 ms
    // apiece.
    for (const auto& Second : {Gop(0, 0, 0), Gop(0, 40, 12), Gop(2, 0, 0)})
        EXPECT_EQ(Duration(3, {Gop(1, 0, 0), Second}), "Duration=800\n");
}

TEST(File_Mpegv, Pulldown_And_Groups_Of_Pictures)
{
    std::string Film = Sequence{.Rate = 4}.Bytes();
    // Pictures last 3, 2, 3 and 2 fields. After three fields the next picture starts with the
    // other one, hence the changes of Top_First. Four pictures fill ten fields, or five frames, so
    // the rate is 29.970 * 4 / 5 = 23.976.
    const std::pair<bool, bool> Fields[] = {{true, true}, {false, false}, {false, true}, {true, false}};
    for (unsigned Number = 0; Number < 24; Number++)
    {
        const auto [Top_First, Repeat] = Fields[Number % 4];
        Film += Picture{Number, Number % 12 ? 'P' : 'I', Top_First, Repeat}.Bytes();
    }
    File_Mpegv Parser;
    EXPECT_EQ(Lines_Of(Feed(Parser, Film), {"FrameRate", "Format_Settings_GOP", "ScanOrder"}),
        "Format_Settings_GOP=M=1, N=12\nFrameRate=23.976\nScanOrder=2:3 Pulldown\n");

    // Fields coded apart: a letter for each frame.
    std::string Interlaced = Sequence().Bytes();
    for (unsigned Number = 0; Number < 13; Number++)
        for (const unsigned Structure : {1, 2})
            Interlaced +=
                Picture{.Number = Number, .Type = Number % 6 || Structure == 2 ? 'P' : 'I', .Structure = Structure}
                    .Bytes();
    File_Mpegv Parser_Interlaced;
    EXPECT_EQ(Lines_Of(Feed(Parser_Interlaced, Interlaced), {"ScanType", "ScanOrder", "Format_Settings_GOP"}),
        "Format_Settings_GOP=M=1, N=6\nScanType=Interlaced\nScanOrder=TFF\n");
}

TEST(File_Mpegv, Captions_Are_Text_Streams)
{
    const auto Texts = [](std::string_view Stream) {
        File_Mpegv Parser;
        return Lines_Of(Feed(Parser, Stream), {"ID", "MuxingMode"});
    };
    const std::string Found = "ID=608-1\nMuxingMode=EIA-708\n";
    const std::string_view Padding = "\x80\x80";
    // The control code for captions written straight to the screen; "Hi" is text only behind it.
    const std::string_view Direct = "\x14\x29";

    // Decoded as I0 P3 B1 B2; the text only makes sense in the order in which they are shown.
    const auto Group = [](std::initializer_list<std::string_view> Pairs, unsigned First = 0) {
        std::string Stream = Sequence().Bytes();
        // Pairs is indexed by the number of the picture, so callers list them in the order of
        // showing.
        for (const unsigned Number : {0, 3, 1, 2})
            Stream +=
                Picture{.Number = First + Number, .Type = "IBBP"[Number], .User_Data = Captions(Pairs.begin()[Number])}
                    .Bytes();
        return Stream;
    };
    // "Hi" belongs to P3, which is second in the stream, ahead of both Direct pairs in B1 and B2.
    // Read in coded order, it would come before its control code.
    EXPECT_EQ(Texts(Group({Padding, Direct, Direct, "Hi"})), Found);
    // Without headers of groups the numbers go on behind the next sequence header.
    EXPECT_EQ(
        Texts(Group({Padding, Padding, Padding, Padding}, 700) + Group({Padding, Direct, Direct, "Hi"}, 704)), Found);
    EXPECT_EQ(Texts(Group({Padding, Padding, Padding, Padding})), "");

    // Frames without captions hold the others up for a while only.
    std::string Late = Sequence().Bytes();
    // Pictures 0 to 11 have no captions, 12 to 15 carry Direct and the rest "Hi". Direct must
    // survive the wait, or "Hi" would have nothing in front of it.
    for (unsigned Number = 0; Number < 30; Number++)
        Late +=
            Picture{.Number = Number, .User_Data = Number < 12 ? "" : Captions(Number < 16 ? Direct : "Hi")}.Bytes();
    EXPECT_EQ(Texts(Late), Found);

    // Those that still wait for others are read at the end.
    std::string Held = Sequence().Bytes();
    for (const unsigned Number : {0, 1, 2, 3})
        Held += Picture{.Number = Number, .User_Data = Number < 2 ? "" : Captions(Number == 2 ? Direct : "Hi")}.Bytes();
    EXPECT_EQ(Texts(Held), Found);

    // The second field has its own.
    std::string Fields = Sequence().Bytes();
    // Both fields of a frame share a number. The top one carries only padding, so the text is lost
    // if the bottom one is dropped as a duplicate.
    for (const auto Pair : {Direct, std::string_view("Hi")})
        for (const unsigned Structure : {1, 2})
            Fields += Picture{.Number = Pair == Direct ? 0U : 1U,
                .Structure = Structure,
                .User_Data = Captions(Structure == 1 ? Padding : Pair)}
                          .Bytes();
    EXPECT_EQ(Texts(Fields), Found);

    // In AVI.
    const std::string Header = Riff_Chunk("strh", "vidsmpg2" + std::string(48, '\0')) +
                               Riff_Chunk("strf", std::string(16, '\0') + "mpg2" + std::string(20, '\0'));
    // The control code and the text lie in different chunks, and only the first has a sequence
    // header, so the parser must keep its state between chunks.
    const std::string Frames = Riff_Chunk("00dc", Sequence().Bytes() + Picture{.User_Data = Captions(Direct)}.Bytes()) +
                               Riff_Chunk("00dc", Picture{.Number = 1, .User_Data = Captions("Hi")}.Bytes());
    File_Riff Avi;
    EXPECT_EQ(Lines_Of(Feed(Avi, Riff_List("AVI ",
                                     Riff_List("hdrl", Riff_List("strl", Header)) + Riff_List("movi", Frames), "RIFF")),
                  {"ID", "MuxingMode"}),
        "ID=0\nID=0-608-1\nMuxingMode=MPEG Video / EIA-708\n");

    // From the container: a packet for each picture.
    Ancillary_Payload_Queue Packets;
    for (const auto Pair : {Direct, std::string_view("Hi"), Padding})
    {
        const auto Packet = "\x96\x69\x0D\x3F\x43\0\0\x72\xE1\xFC"s.append(Pair);
        Packets.emplace_back(Packet.begin(), Packet.end());
    }
    File_Mpegv Parser;
    // The parser works on the test's own queue through this pointer, so Packets has to outlive it
    // and shows afterwards what was taken.
    Parser.Anc_Cdp_Queue = &Packets;
    const auto Report = Feed(Parser, Sequence().Bytes() + Picture{0}.Bytes() + Picture{1}.Bytes());
    EXPECT_EQ(Lines_Of(Report, {"ID", "MuxingMode"}), "ID=608-1\nMuxingMode=CDP\n");
    // One packet goes with each of the two pictures, and the padding stays behind; emptying the
    // queue at once would leave 0.
    EXPECT_EQ(Packets.size(), 1);
}

TEST(File_Mpegv, Encoder_Texts)
{
    const struct
    {
        // The s suffix on a literal keeps zeros at its end, so the test can show that the report
        // drops them.
        std::string User_Data;
        const char* Fields;
    } Cases[] = {
        {"encoded by TMPGEnc (ver. 2.521.58.169)\0\0"s,
            "Encoded_Library=encoded by TMPGEnc (ver. 2.521.58.169)\nEncoded_Library/Name=TMPGEnc\n"
            "Encoded_Library/Version=2.521.58.169\n"},
        {"encoded by avi2mpg1 ver 1.2", "Encoded_Library=encoded by avi2mpg1 ver 1.2\nEncoded_Library/Name=avi2mpg1\n"
                                        "Encoded_Library/Version=1.2\n"},
        {"\x01\x02Some encoder", "Encoded_Library=Some encoder\nEncoded_Library/Name=Some encoder\n"},
        {"letters\xFE", ""},
        {"letters", ""},
        {"abc", ""},
    };
    // Control bytes in front are cut off too, and a text without a version becomes the name as a
    // whole. The last three texts must not pass for an encoder.
    for (const auto& Case : Cases)
    {
        File_Mpegv Parser;
        const auto Report = Feed(Parser, Sequence().Bytes() + Picture{.User_Data = Case.User_Data}.Bytes());
        EXPECT_EQ(
            Lines_Of(Report, {"Encoded_Library", "Encoded_Library/Name", "Encoded_Library/Version"}), Case.Fields);
    }
}
