/*
 * Checks conversions between raw bytes and readable or numeric forms: Base64, percent-encoding,
 * character sets, big-endian floats, path parts and single bits. The conversion tests send tables
 * of input and expected output through free functions. The bit readers keep a position, so where a
 * test steps through one buffer, the order of its reads decides the expected values.
 */
#include "TobalLib/Base64_Url.h"
#include "TobalLib/BitStream.h"
#include "TobalLib/Charset.h"
#include "TobalLib/Float_Bytes.h"
#include "TobalLib/Path_Text.h"

#include <gtest/gtest.h>

#include <limits>
#include <vector>

using namespace std::string_literals;

TEST(Encoding, Base64)
{
    // The s suffix keeps the zero byte of the last input. FB FF 00 splits into the six-bit groups
    // 62, 63, 60 and 0, which are +, /, 8 and A.
    const std::pair<std::string, std::string> Cases[] = {
        {"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {"foob", "Zm9vYg=="}, {"\xFB\xFF\0"s, "+/8A"}};
    for (const auto& [Bytes, Expected] : Cases)
        EXPECT_EQ(Base64_Encode(Bytes), Expected);
}

TEST(Encoding, Url)
{
    EXPECT_EQ(Url_Percent_Encode("/dir/a b#1?%\x7F\xC3\xA9~_-.dv\n"), "/dir/a%20b%231%3f%25%7f%c3%a9~_-.dv%0a");
    // A percent sign without two hex digits behind it stays as it is, as in %%2g and the cut off
    // %4, and a plus does not become a space.
    EXPECT_EQ(Url_Percent_Decode("/dir/a%20b%C3%A9%2F+100%%2g%4"), "/dir/a b\xC3\xA9/+100%%2g%4");
    EXPECT_EQ(Url_Percent_Encode("\"<>[\\]^`{|}\0"s), "%22%3c%3e%5b%5c%5d%5e%60%7b%7c%7d%00");
}

TEST(Encoding, Character_Sets)
{
    // A zero byte ends the decoded text. An unknown set gives nullopt, which differs from the
    // empty text of the lone half letter C7.
    const struct
    {
        const char* Charset;
        std::string Bytes;
        std::optional<Text_String> Text;
    } Cases[] = {
        {"MACINTOSH", "Sch\x8Atze\0 "s, u"Sch\u00E4tze"},
        {"MACINTOSH", std::string(1000, '\xA9'), std::u16string(1000, u'\u00A9')},
        {"EUC-KR", "\xC7\xD1\xFF.\xB1", u"\uD55C\uFFFD."}, // an undefined byte, and half a letter
        {"EUC-KR", "\xC7", u""},
        {"CP1255", "\xE0", u"\u05D0"}, // a point could follow
        {"No such set", "Text", std::nullopt},
    };
    for (const auto& [Charset, Bytes, Text] : Cases)
        EXPECT_EQ(Charset_Decode(Charset, Bytes), Text) << Charset;
}

TEST(Encoding, Big_Endian_Floats)
{
    using Bytes = std::vector<uint8_t>;
    // The denormal, the infinities and the NaN read as 0. In the ten-byte 44100, the exponent 400E
    // less the bias 3FFF is 15, so the top bit of the mantissa AC44 is worth 2^15.
    const std::pair<Bytes, double> Cases[] = {
        {{0x3F, 0x80, 0, 0}, 1},
        {{0xC0, 0, 0, 0}, -2},
        {{0, 0, 0, 1}, 0},
        {{0x7F, 0x80, 0, 0}, 0},
        {{0x7F, 0xC0, 0, 0}, 0},
        {{0x41, 0x9D, 0x6F, 0x34, 0x54, 0, 0, 0}, 123456789},
        {{0x7F, 0xF0, 0, 0, 0, 0, 0, 0}, 0},
        {{0x40, 0x0E, 0xAC, 0x44, 0, 0, 0, 0, 0, 0}, 44100},
        {{0xBF, 0xFE, 0x80, 0, 0, 0, 0, 0, 0, 0}, -0.5},
        {{0x3F, 0xFF, 0, 0, 0, 0, 0, 0, 0, 0}, 1}, // the integer bit is taken as set
        {{0x7F, 0xFF, 0x80, 0, 0, 0, 0, 0, 0, 0}, 0},
        {{0x7F, 0xFE, 0x80, 0, 0, 0, 0, 0, 0, 0}, std::numeric_limits<double>::infinity()},
    };
    for (const auto& [Value, Expected] : Cases)
    {
        const double Read = Value.size() == 4   ? Float32BE_From_Bytes(Value.data())
                            : Value.size() == 8 ? Float64BE_From_Bytes(Value.data())
                                                : Float80BE_From_Bytes(Value.data());
        EXPECT_EQ(Read, Expected);
    }
}

TEST(Encoding, Paths)
{
    struct Path_Case
    {
        std::u16string Path, Directory, Name, Extension;
    };
    // The extension starts at the last dot behind the last slash, so the dot in /dir.d/file does
    // not count.
    const Path_Case Cases[] = {
        {u"/dir/file.tar.gz", u"/dir", u"file.tar", u"gz"},
        {u"/dir.d/file", u"/dir.d", u"file", u""},
        {u"file.txt", u"", u"file", u"txt"},
        {u"file.", u"", u"file", u""},
        {u"/dir/", u"/dir", u"", u""},
        {u"", u"", u"", u""},
    };
    for (const auto& Case : Cases)
    {
        EXPECT_EQ(Path_Directory_Extract(Case.Path), Case.Directory);
        EXPECT_EQ(Path_Name_Extract(Case.Path), Case.Name);
        EXPECT_EQ(Path_Extension_Copy(Case.Path), Case.Extension);
    }
}

TEST(BitStream, Bits_Come_Most_Significant_First)
{
    const uint8_t Data[] = {0xA5, 0x0F};
    BitStream Bits;
    EXPECT_TRUE(Bits.Error_Read());
    Bits.Buffer_Bind(Data, sizeof(Data));
    EXPECT_EQ(Bits.Bits_Look(3), 5u);
    EXPECT_EQ(Bits.Bits_Read(4), 0xAu);
    EXPECT_EQ(Bits.Bits_Read(0), 0u);
    // More than 32 bits are refused with 0 and without moving, so the next read of 8 starts at bit
    // 4 and joins 0101 and 0000 to 50.
    EXPECT_EQ(Bits.Bits_Read(33), 0u);
    EXPECT_EQ(Bits.Bits_Left(), 12u);
    EXPECT_EQ(Bits.Bits_Read(8), 0x50u);
    EXPECT_EQ(Bits.Bytes_Consumed(), 2u);
    EXPECT_EQ(Bits.Bytes_Consumed_Before_Last(), 0u);
    EXPECT_EQ(Bits.Byte_Bits_Left(), 4u);

    EXPECT_EQ(Bits.Bits_Look(5), 0u); // a look past the end leaves no trace
    EXPECT_FALSE(Bits.Error_Read());
    // One bit too many fails the whole read. From then on the consumed count is 0 and even a
    // single bit reads as 0, though the four bits left were ones.
    EXPECT_EQ(Bits.Bits_Read(5), 0u);
    EXPECT_TRUE(Bits.Error_Read());
    EXPECT_EQ(Bits.Bytes_Consumed(), 0u);
    EXPECT_EQ(Bits.Bits_Read(1), 0u);
}

TEST(BitStream, Every_Width_At_Every_Offset)
{
    std::vector<uint8_t> Data(13);
    std::string Written;
    for (size_t Index = 0; Index < Data.size(); ++Index)
    {
        Data[Index] = static_cast<uint8_t>(Index * 151 + 89);
        for (int Bit = 7; Bit >= 0; --Bit)
            Written += Data[Index] >> Bit & 1 ? '1' : '0';
    }
    for (size_t Offset = 0; Offset < 40; ++Offset)
    {
        for (size_t Width = 1; Width <= 32; ++Width)
        {
            BitStream Bits;
            Bits.Buffer_Bind(Data.data(), Data.size());
            Bits.Bits_Discard(Offset);
            ASSERT_EQ(Bits.Bits_Read(Width), std::stoul(Written.substr(Offset, Width), nullptr, 2))
                << Width << " bits at " << Offset;
            ASSERT_EQ(Bits.Bits_Left(), Written.size() - Offset - Width);
            Bits.Byte_Boundary_Align();
            ASSERT_EQ(Bits.Bytes_Consumed(), (Offset + Width + 7) / 8);
        }
    }
}

TEST(BitStream, Binding_And_Discarding)
{
    const std::vector<uint8_t> Data(20, 0xFF);
    BitStream Bits;
    Bits.Buffer_Bind(Data.data(), 10);
    Bits.Buffer_Bind(Data.data(), 20); // the same pointer changes nothing
    EXPECT_EQ(Bits.Bits_Left(), 80u);
    Bits.Bits_Discard(79);
    EXPECT_TRUE(Bits.Bit_Look());
    Bits.Bits_Discard(2);
    EXPECT_TRUE(Bits.Error_Read());
    // Binding null in between makes the pointer differ, so the 20 bytes are taken and the error is
    // gone.
    Bits.Buffer_Bind(nullptr, 0);
    Bits.Buffer_Bind(Data.data(), 20);
    EXPECT_EQ(Bits.Bits_Read(32), UINT32_MAX);
}

TEST(BitStream, Least_Significant_First)
{
    const std::vector<uint8_t> Data = {0xA5, 0x0F, 0x12, 0x34, 0x56, 0x78};
    BitStream_LE Bits;
    Bits.Buffer_Bind(Data.data(), Data.size());
    EXPECT_EQ(Bits.Bits_Read(4), 0x5u);
    EXPECT_EQ(Bits.Bits_Read(8), 0xFAu);
    EXPECT_EQ(Bits.Bytes_Consumed(), 1u);
    EXPECT_EQ(Bits.Byte_Bits_Left(), 4u);
    // Bits 12 to 43 are the high half of 0F, then 12, 34, 56 and the low half of 78, with later
    // bits placed higher.
    EXPECT_EQ(Bits.Bits_Read(32), 0x85634120u); // five bytes touched
    EXPECT_EQ(Bits.Bits_Read(5), UINT32_MAX);
    EXPECT_EQ(Bits.Bits_Read(0), 0u);
    EXPECT_EQ(Bits.Bits_Read(32), UINT32_MAX);
    // Failed reads still move the position here: 4 + 8 + 32 + 5 + 32 = 81 bits, or 10 whole bytes,
    // from a buffer of 6.
    EXPECT_EQ(Bits.Bytes_Consumed(), 10u);
}
