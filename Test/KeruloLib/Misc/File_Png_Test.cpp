/*
 * Builds small PNG, MNG and JNG files in memory and checks what File_Png reports about them. Chunk
 * and Png assemble the bytes, and Feed_Every_Way or Feed returns the findings as text, which the
 * tests search for lines such as "Image 0 Width=100". The last test drives the parser by hand,
 * since it checks Jump_Target and not the text.
 */
#include "KeruloLib/Misc/File_Png.h"

#include "KeruloLib/Framework/Feed_Help.h"

using namespace std::string_literals;

namespace
{
const auto Png_Signature = "\x89PNG\r\n\x1A\n"s;

// Adds 12 bytes to the data: length, type and checksum. "csum" is no real checksum, so these tests
// hold only while the parser does not verify it.
std::string Chunk(const std::string& Type, const std::string& Data)
{
    return Bytes_BE(Data.size(), 4) + Type + Data + "csum";
}

std::string Png(uint8_t Bit_Depth, uint8_t Colour_Type, const std::string& Extra = {})
{
    // Without Extra the header has the 13 bytes that PNG prescribes: 4 + 4 + 1 + 1 + 3.
    const auto Header =
        Bytes_BE(100, 4) + Bytes_BE(50, 4) + Bytes_BE(Bit_Depth, 1) + Bytes_BE(Colour_Type, 1) + Bytes_BE(0, 3) + Extra;
    return Png_Signature + Chunk("tEXt", std::string(5000, 't')) + Chunk("IHDR", Header) + Chunk("IEND", "");
}
}

TEST(File_Png, Describes_The_Image)
{
    const auto Found = Feed_Every_Way<File_Png>(Png(8, 6));
    for (const std::string Line :
        {"General 0 Format=PNG", "General 0 ImageCount=1", "Image 0 Format=LZ77", "Image 0 Codec=LZ77 variant",
            "Image 0 Width=100", "Image 0 Width/String=100 pixels", "Image 0 Height=50", "Image 0 Resolution=32"})
        EXPECT_NE(Found.find(Line + "\n"), Found.npos) << Line << " is missing in\n" << Found;
}

TEST(File_Png, Counts_The_Bits_Of_A_Pixel)
{
    // Resolution is depth times channels: {16, 2} gives 16 * 3 = 48 and {8, 4} gives 8 * 2 = 16,
    // while a palette index (type 3) counts once. PNG has no colour types 5 and 200, so null
    // expects no such line.
    constexpr struct
    {
        uint8_t Bit_Depth, Colour_Type;
        const char* Resolution;
    } Cases[] = {{8, 0, "8"}, {16, 2, "48"}, {4, 3, "4"}, {8, 4, "16"}, {8, 5, nullptr}, {8, 200, nullptr}};
    for (const auto& Case : Cases)
    {
        File_Png Parser;
        const auto Found = Feed(Parser, Png(Case.Bit_Depth, Case.Colour_Type));
        // For null the text stops at "=", so that a Resolution of whatever value fails the case.
        const auto Line = "Image 0 Resolution="s + (Case.Resolution ? Case.Resolution + "\n"s : "");
        EXPECT_EQ(Found.find(Line) != Found.npos, Case.Resolution != nullptr) << Found;
    }
}

TEST(File_Png, Tells_The_Family_Apart)
{
    EXPECT_NE(Feed_Every_Way<File_Png>("\x8AMNG\r\n\x1A\n"s).find("Image 0 Format=MNG\n"), std::string::npos);
    EXPECT_NE(Feed_Every_Way<File_Png>("\x8BJNG\r\n\x1A\nrest"s).find("Image 0 Format=JNG\n"), std::string::npos);
    for (const auto& Input : {""s, "\x89PNG"s, "\x89PNG\r\n\x1A\0"s, "\x8CPNG\r\n\x1A\n"s})
        EXPECT_EQ(Feed_Every_Way<File_Png>(Input), "");
}

TEST(File_Png, Takes_Nothing_From_A_Header_Of_Another_Size)
{
    EXPECT_EQ(Feed_Every_Way<File_Png>(Png(8, 6, "x")).find("Width"), std::string::npos);
}

TEST(File_Png, Tells_That_It_Is_Cut_Off)
{
    const auto Image = Chunk("IHDR", std::string(13, '\1')) + Chunk("IDAT", "data") + Chunk("IEND", "");
    // An MNG holds whole images, so the IEND of either one must not count as its end; only MEND
    // does.
    for (const auto& Whole : {Png_Signature + Image, "\x8BJNG\r\n\x1A\n"s + Chunk("JDAT", "data") + Chunk("IEND", ""),
             "\x8AMNG\r\n\x1A\n"s + Image + Image + Chunk("MEND", "")})
    {
        const auto Is_Cut = [](const std::string& Input) {
            return Feed_Every_Way<File_Png>(Input).find("Read_Failure=Parts") != std::string::npos;
        };
        for (auto Size = Png_Signature.size(); Size < Whole.size(); Size++)
            EXPECT_TRUE(Is_Cut(Whole.substr(0, Size))) << Whole.substr(0, Size);
        EXPECT_FALSE(Is_Cut(Whole));
        EXPECT_FALSE(Is_Cut(Whole + "and more"));
    }
}

TEST(File_Png, Is_Not_Read_To_Its_End)
{
    const auto Data = Chunk("IDAT", std::string(1000, 'd'));
    const auto Image = Png_Signature + Chunk("IHDR", std::string(13, '\1')) + Data + Data + Chunk("IEND", "");
    Analysis_Settings Settings;
    File_Png Parser;
    Parser.Stream_Tables_Attach(&Settings);
    Parser.Input_Open(Image.size());
    Parser.Input_Feed(reinterpret_cast<const uint8_t*>(Image.data()), 100);
    // The 100 bytes end inside the first IDAT, which spans 33 to 1045, so the second is still
    // unseen. The target, 2069 - 12 = 2057, therefore depends on the size given to Input_Open.
    EXPECT_EQ(Parser.Jump_Target, Image.size() - Chunk("IEND", "").size());
}
