/*
 * Checks the SWF parser on one movie made in memory, stored as it is or compressed by zlib. Both
 * forms have the same body and differ in how it follows the first eight bytes, whose size field
 * counts the whole file before compression. The second test puts wrong values in that field.
 */
#include "KeruloLib/Container/File_Swf.h"

#include "KeruloLib/Framework/Feed_Help.h"

#include <zlib.h>

using namespace std::string_literals;

namespace
{
std::string Tag(uint16_t Code, const std::string& Data)
{
    // Six low bits that are all set announce a 32-bit length, which is used here even for empty
    // data.
    return Bytes_LE(Code << 6 | 0x3F, 2) + Bytes_LE(Data.size(), 4) + Data;
}

/// A stage of 550 x 400 pixels (5 bits that say 15, then 0, 11000, 0 and 8000), 12.5 frames a second, 100 frames.
const auto Movie = "\x78\0\x05\x5F\0\0\x0F\xA0\0"s + Bytes_LE(0x0C80, 2) + Bytes_LE(100, 2) +
                   Tag(39, Bytes_LE(1, 4) + Tag(45, "\0\x2F\1\0\0\0"s) + Tag(0, "")) + Tag(18, "\0\x2F\0\0\0\0"s) +
                   Tag(60, Bytes_LE(7, 2) + Bytes_LE(50, 2) + Bytes_LE(320, 2) + Bytes_LE(240, 2) + "\0\2"s) +
                   Tag(14, Bytes_LE(9, 2) + "\x5F" + Bytes_LE(0, 4));

std::string Compressed(uint32_t Declared_Size)
{
    std::string Body(compressBound(Movie.size()), '\0');
    uLongf Size = Body.size();
    compress(
        reinterpret_cast<uint8_t*>(Body.data()), &Size, reinterpret_cast<const uint8_t*>(Movie.data()), Movie.size());
    return "CWS\x08" + Bytes_LE(Declared_Size, 4) + Body.substr(0, Size);
}
}

TEST(File_Swf, Describes_The_Movie_And_What_It_Defines)
{
    const auto Size = static_cast<uint32_t>(Movie.size() + 8);
    for (const auto& Input : {"FWS\x08" + Bytes_LE(Size, 4) + Movie, Compressed(Size)})
        Lines_Expect(Feed_Every_Way<File_Swf>(Input),
            {"General 0 Format=ShockWave", "Video 0 Width=550", "Video 0 Height=400", "Video 0 FrameRate=12.500",
                "Video 0 FrameCount=100", "Audio 0 Format=MPEG Audio", "Video 1 Format=H.263", "Video 1 ID=7",
                "Audio 1 ID=9", "Audio 1 SamplingRate=8000"});
    // The rate is a fixed-point number with 8 bits of fraction: 0x0C80 is 12 + 128 / 256 = 12.5.
    // For version 6 only the whole 12 is expected.
    Lines_Expect(Feed_Every_Way<File_Swf>("FWS\x06" + Bytes_LE(Size, 4) + Movie), {"Video 0 FrameRate=12.000"});
}

TEST(File_Swf, Believes_No_Size_That_It_Cant_Be)
{
    // Eight bytes fewer than the body inflates to, and nothing at all may be reported.
    EXPECT_EQ(Feed_Every_Way<File_Swf>(Compressed(static_cast<uint32_t>(Movie.size()))), "");
    for (const uint32_t Declared : {0U, 8U, 0xFFFFFFFFU})
        Lines_Expect(Feed_Every_Way<File_Swf>(Compressed(Declared)), {"General 0 Format=ShockWave"});
}
