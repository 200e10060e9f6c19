/*
 * Builds MPEG-4 Visual streams from bit fields and checks the sizes, durations, frame rates and
 * encoder or camera texts that the parser finds. A stream begins with the headers of a Layer,
 * which set a clock of 30000 ticks a second. Group then gives a minute and a second, and each
 * Picture its ticks within the current second, so that the time of a picture depends on what came
 * before it.
 */
#include "KeruloLib/Video/File_Mpeg4v.h"

#include "KeruloLib/Framework/Feed_Help.h"

using namespace std::string_literals;

namespace
{
std::string Element(uint8_t Code, const std::string& Data)
{
    return "\0\0\1"s + static_cast<char>(Code) + Data;
}

struct Layer
{
    unsigned Width = 352;
    unsigned Height = 288;
    unsigned Aspect = 1;
    unsigned Object_Type = 1;
    std::string Intra_Matrix = {}; ///< none: the quantisation of H.263
    bool Is_Rate_Fixed = true;     ///< pictures of 1001/30000 s

    std::string Bytes() const
    {
        // A width of 0 adds no bits, so the fixed duration disappears if the flag before it is 0.
        // Values below 30000 need 15 bits, the same width that Picture uses for its ticks.
        Bit_Fields Fields = {{0, 1}, {Object_Type, 8}, {0, 1}, {Aspect, 4}, {0, 3}, {1, 1}, {30000, 16}, {1, 1},
            {Is_Rate_Fixed, 1}, {1001, Is_Rate_Fixed ? 15 : 0}, {1, 1}, {Width, 13}, {1, 1}, {Height, 13}, {1, 1},
            {0b0100, 4}};
        if (Intra_Matrix.empty())
            Fields.push_back({0, 1});
        else
        {
            // One bit for the kind of quantisation and one for an intra matrix that follows. The 0
            // after the values says that there is no second matrix.
            Fields.push_back({0b11, 2});
            for (const char Value : Intra_Matrix)
                Fields.push_back({static_cast<uint8_t>(Value), 8});
            Fields.push_back({0, 1});
        }
        Fields.push_back({0b1100, 4});
        return Element(0xB0, "\x03") + Element(0xB5, "\x09") + Element(0, "") + Element(0x20, Bits_BE(Fields));
    }
};

std::string Group(unsigned Minute, unsigned Second)
{
    return Element(0xB3, Bits_BE({{0, 5}, {Minute, 6}, {1, 1}, {Second, 6}, {0b10, 2}}));
}

/// A P picture, so many 30000ths after the second of the one before, or in the next second.
std::string Picture(unsigned Increment, bool Next_Second = false)
{
    // A 1 for each second that has passed, closed by a 0: binary 10 for the next second and a
    // single 0 for the same one. A picture can thus move on by one second at most.
    return Element(0xB6,
        Bits_BE({{1, 2}, {Next_Second ? 2 : 0, Next_Second ? 2 : 1}, {1, 1}, {Increment, 15}, {0b11, 2}, {0, 40}}));
}

std::string Describe(const std::string& Stream, std::initializer_list<const char*> Fields)
{
    return Lines_Of(Feed_Every_Way<File_Mpeg4v>(Stream), Fields);
}
}

TEST(File_Mpeg4v, Headers)
{
    const auto Fields = [](const Layer& Header) {
        return Describe(Header.Bytes() + Picture(0),
            {"Format_Profile", "Format_Settings_BVOP", "PixelAspectRatio", "DisplayAspectRatio", "FrameRate"});
    };
    // The ratio 40:33 is 1.212, and 352 / 288 * 1.212 = 1.481.
    EXPECT_EQ(Fields({.Aspect = 5}), "Format_Profile=Simple@L3\nFormat_Settings_BVOP=No\nPixelAspectRatio=1.212\n"
                                     "DisplayAspectRatio=1.481\nFrameRate=29.970\n");
    EXPECT_EQ(Fields({.Object_Type = 17}),
        "Format_Profile=Simple@L3\nFormat_Settings_BVOP=Yes\nPixelAspectRatio=1.000\n"
        "DisplayAspectRatio=1.222\nFrameRate=29.970\n");
    // A width of ten times the height is still accepted, but one pixel more rejects the stream.
    EXPECT_NE(Fields({.Width = 1000, .Height = 100}), "");
    EXPECT_EQ(Fields({.Width = 1001, .Height = 100}), "");
    EXPECT_EQ(Fields({.Width = 0}), "");

    std::string Matrix = "0810";
    // The zero ends the list early and the last value, 0x10, fills the rest: 64 values of two
    // digits make 128.
    while (Matrix.size() < 128)
        Matrix += "10";
    EXPECT_EQ(Describe(Layer{.Intra_Matrix = "\x08\x10\0"s}.Bytes() + Picture(0), {"Format_Settings_Matrix_Data"}),
        "Format_Settings_Matrix_Data=" + Matrix + " / Default\n");
}

TEST(File_Mpeg4v, Durations_From_Group_Headers)
{
    // In the first check below, the pictures run from 59.5 s to 62 + 1 + 0.5 = 63.5 s. That is
    // 4000 ms, and the last picture adds 33.
    const auto Duration = [](const std::string& Pictures) {
        return Describe(Layer().Bytes() + Pictures, {"Duration"});
    };
    // With the 33 ms of the last picture.
    EXPECT_EQ(
        Duration(Group(0, 59) + Picture(15000) + Group(1, 2) + Picture(0) + Picture(15000, true)), "Duration=4033\n");
    // A single header, and more seconds than fit 16 bits.
    std::string Long = Group(0, 0) + Picture(0);
    for (int Second = 0; Second < 70; Second++)
        Long += Picture(0, true);
    EXPECT_EQ(Duration(Long), "Duration=70033\n");
    // The second header repeats the time of the first, so the clock doesn't advance and no
    // duration is given. Without a header, as in the next check, there is none either.
    EXPECT_EQ(Duration(Group(0, 0) + Picture(0) + Picture(3000) + Group(0, 0) + Picture(0) + Picture(3000)), "");
    EXPECT_EQ(Duration(Picture(0) + Picture(3000)), "");
}

TEST(File_Mpeg4v, Frame_Rates_From_Picture_Times)
{
    const auto Fields = [](std::initializer_list<unsigned> Times) {
        std::string Stream = Layer{.Is_Rate_Fixed = false}.Bytes() + Group(0, 0);
        for (const unsigned Time : Times)
            Stream += Picture(Time);
        return Describe(Stream, {"FrameRate", "Duration"});
    };
    // 1200 ticks are 40 ms, so 25 pictures a second. The last one starts at 200 ms and lasts 40
    // more.
    EXPECT_EQ(Fields({0, 1200, 2400, 3600, 4800, 6000}), "Duration=240\nFrameRate=25.000\n");
    // One step is twice as long, so no rate is given. The last picture then has no known length,
    // and 7200 ticks are the whole 240 ms.
    EXPECT_EQ(Fields({0, 1200, 2400, 4800, 6000, 7200}), "Duration=240\n");
    // Three pictures are too few for a rate, even with equal steps.
    EXPECT_EQ(Fields({0, 1200, 2400}), "Duration=80\n");
}

TEST(File_Mpeg4v, Encoder_And_Camera_Texts)
{
    const struct
    {
        // Each entry becomes an element of its own; the texts of two are joined with a space.
        std::vector<std::string> User_Data;
        // A build that isn't known, such as 1393, is itself given as the version and has no date.
        const char* Fields; ///< text, name, version, date
    } Cases[] = {
        {{"DivX503b1031p"}, "DivX503b1031p\nDivX\n5.1.1 (Maupiti)\nUTC 2003-11-19\n"},
        {{"DivX503b1393p"}, "DivX503b1393p\nDivX\n1393\n"},
        {{"DivX503b1031p", "build 2001"}, "DivX503b1031p build 2001\nDivX\n5.1.1 (Maupiti)\nUTC 2003-11-19\n"},
        {{"DivX501 Build481"}, "DivX501 Build481\nDivX\n5.0.2\nUTC 2002-05-16\n"},
        {{"\0\1XviD0050"s}, "XviD0050\nXviD\n1.2.1\nUTC 2008-12-04\n"},
        {{"XviD 1.1 build=2004/05/09"}, "XviD 1.1 build=2004/05/09\nXviD\n 1.1 build=2004/05/09\nUTC 2004-05-09\n"},
        {{"abc"}, ""},
    };
    for (const auto& Case : Cases)
    {
        std::string Stream = Layer().Bytes();
        for (const auto& Text : Case.User_Data)
            Stream += Element(0xB2, Text);
        std::string Found = Describe(Stream + Picture(0),
            {"Encoded_Library", "Encoded_Library/Name", "Encoded_Library/Version", "Encoded_Library/Date"});
        std::string Values;
        std::istringstream Lines(Found);
        // Only the values are kept, so a missing field shows as a missing line.
        for (std::string Line; std::getline(Lines, Line);)
            Values += Line.substr(Line.find('=') + 1) + "\n";
        EXPECT_EQ(Values, Case.Fields);
    }

    auto Camera = "CamTim: 2010-05-01T10:20:30Z\r\nFrmRate: 25\r\nCamPos: 000000A00B00C00M\r\nTimStamp: 40\r\nPad: "s;
    // The filling goes into the open Pad entry and brings the block to exactly 130 bytes.
    Camera.resize(130, 'x');
    Lines_Expect(Feed_Every_Way<File_Mpeg4v>(Layer().Bytes() + Element(0xB2, Camera) + Picture(0)),
        {"General 0 Recorded_Date=UTC 2010-05-01 10:20:30", "Video 0 Delay=40",
            "Video 0 Pan / Tilt / Zoom / Status=10 / 176 / 0 / Move"});
}
