/*
 * Checks the text class on its way in and out: decoding bytes, encoding them again, writing and
 * reading numbers, dates and identifiers, then searching, replacing and comparing. Most tests run
 * a table of cases whose expected side is a plain UTF-16 string. The assigning methods return the
 * text they changed, so results are compared directly and calls can be chained. Input that cannot
 * be decoded empties the text, while null input leaves it as it was, and several tests start from
 * filled text to tell the two apart.
 */
#include "TobalLib/Text_String.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <clocale>
#include <limits>
#include <vector>

using namespace std::string_literals;

namespace
{
/// So that a failed comparison shows the text.
std::string Shown(const std::u16string& Text)
{
    return Text_String(Text).Utf8_Encode();
}
}

TEST(Text_String, Utf8_Is_Decoded_Strictly)
{
    // One malformed sequence empties the whole result, so the valid A before a truncated C3 is
    // lost too. A single leading byte-order mark is removed and a second one is kept as U+FEFF. F4
    // 90 80 80 would be 110000, one past the last code point.
    const std::pair<std::string, std::u16string> Cases[] = {
        {"", u""},
        {"plain text of more than eight bytes", u"plain text of more than eight bytes"},
        {"eight by\xC3\xA9 then more ASCII", u"eight by\u00E9 then more ASCII"},
        {"\xE2\x82\xAC\xF0\x9D\x84\x9E\xF4\x8F\xBF\xBF", u"\u20AC\U0001D11E\U0010FFFF"},
        {"\xEF\xBB\xBF\x41", u"A"},
        {"\xEF\xBB\xBF\xEF\xBB\xBF\x41", u"\uFEFF\u0041"},
        {"A\xC3", u""},            // truncated
        {"\xE2\x82", u""},         // truncated
        {"\xC3\x28", u""},         // no continuation
        {"\x80", u""},             // continuation alone
        {"\xC0\x80", u""},         // longer than needed
        {"\xE0\x9F\xBF", u""},     // longer than needed
        {"\xED\xA0\x80", u""},     // surrogate
        {"\xF4\x90\x80\x80", u""}, // past U+10FFFF
        {"\xFF", u""},
    };
    for (const auto& [Bytes, Expected] : Cases)
    {
        // Starting from other text shows that a failed decode clears what was there.
        Text_String Text = u"before";
        EXPECT_EQ(Text.Utf8_Assign_Sized(Bytes.data(), Bytes.size()), Expected) << Bytes;
        EXPECT_EQ(Text_String::Utf8_Make(Bytes), Expected) << Bytes;
    }
}

TEST(Text_String, Utf8_Is_Encoded)
{
    // The values sit on both sides of each change in length: 7F and 80, 7FF and 800, FFFF and
    // 10000.
    const Text_String Text = u"A\u007F\u0080\u07FF\u0800\uFFFF\U00010000\U0010FFFF";
    EXPECT_EQ(Text.Utf8_Encode(), "A\x7F\xC2\x80\xDF\xBF\xE0\xA0\x80\xEF\xBF\xBF\xF0\x90\x80\x80\xF4\x8F\xBF\xBF");
    EXPECT_EQ(Text_String::Utf8_Make(Text.Utf8_Encode()), Text);

    // A surrogate without its partner becomes U+FFFD and the letters around it survive. The high
    // one before b must not swallow the b.
    const Text_String Lone_Surrogates = {0xDC00, u'a', 0xD800, u'b', 0xD800};
    EXPECT_EQ(Lone_Surrogates.Utf8_Encode(), "\uFFFDa\uFFFDb\uFFFD");
    // Encoding stops at a zero unit, whether the text before it is plain ASCII or not.
    EXPECT_EQ(Text_String(u"ab\0cd"s).Utf8_Encode(), "ab");
    EXPECT_EQ(Text_String(u"\u00E9\0cd"s).Utf8_Encode(), "\xC3\xA9");
}

TEST(Text_String, Eight_Bit_Code_Pages)
{
    Text_String Text;
    // Byte 81 has no character in this code page and maps to U+0081, so that it can be written
    // back unchanged.
    EXPECT_EQ(Text.Local_Assign("\x80 \xE9 \x96 \x81"), u"\u20AC \u00E9 \u2013 \u0081");
    EXPECT_EQ(Text.Local_Encode(), "\x80 \xE9 \x96 \x81");
    // U+0080 cannot be written as byte 80, because that byte already stands for the euro sign, so
    // it becomes a question mark like the ideograph.
    EXPECT_EQ(Text_String(u"a\u0080\u4E00b").Local_Encode(), "a??b");
    EXPECT_EQ(Text.Latin1_Assign("\x80\xE9"), u"\u0080\u00E9");
}

TEST(Text_String, Text_Of_No_Declared_Encoding)
{
    // UTF-8 is tried first, and text that does not fit is read as the eight-bit code page. A
    // sequence cut off at the end is dropped if two of its bytes are there or an earlier letter is
    // valid UTF-8. A stray byte elsewhere, as in C3 BC 20 FC, turns the whole text over to the
    // code page.
    const std::pair<const char*, std::u16string> Cases[] = {
        {"M\xC3\xBCller", u"M\u00FCller"},
        {"M\xFCller", u"M\u00FCller"},
        {"\xEF\xBB\xBFtitle", u"title"},
        {"\xEF\xBB\xBF", u""},
        {"na\xC3\xAFve caf\xC3", u"na\u00EFve caf"}, // cut off by the length of a field
        {"10 \xE2\x82", u"10 "},
        {"caf\xE9", u"caf\u00E9"}, // a whole letter, and nothing else speaks for UTF-8
        {"\xC3\xBC \xFC", u"\u00C3\u00BC \u00FC"},
        {"\xC0\x80", u"\u00C0\u20AC"},
        {"\xBC", u"\u00BC"},
    };
    for (const auto& [Bytes, Expected] : Cases)
        EXPECT_EQ(Text_String().Local_Assign(Bytes), Expected);
}

TEST(Text_String, A_Nul_Ends_Sized_Input_And_Null_Changes_Nothing)
{
    Text_String Text;
    EXPECT_EQ(Text.Utf8_Assign_Sized("A\0B", 3), u"A");
    EXPECT_EQ(Text.Latin1_Assign_Sized("A\0B", 3), u"A");
    EXPECT_EQ(Text.Utf8_Assign_Sized("ABC", 2), u"AB");
    // Text_None as the size means that the text runs up to its terminating zero.
    EXPECT_EQ(Text.Utf8_Assign_Sized("ABC", Text_None), u"ABC");

    Text.Utf8_Assign_Sized(nullptr, 3).Local_Assign(nullptr).Latin1_Assign_Sized(nullptr, 3);
    Text.Utf16BE_Assign_Sized(nullptr, 2).Utf16_Bom_Assign(nullptr, 2).Date_Text8_Assign(nullptr);
    EXPECT_EQ(Text, u"ABC");
}

TEST(Text_String, Utf16_Input)
{
    // Without a byte-order mark the units are read as little-endian, and a zero unit ends the
    // text. An odd last byte counts as the high half of a big-endian unit, so 20 gives U+2000. A
    // single byte is too short for a unit and leaves the old text.
    const std::pair<std::string, std::u16string> Cases[] = {
        {"\xFF\xFE\x41\0"s, u"A"},
        {"\xFE\xFF\0\x41"s, u"A"},
        {"\x41\0\x42\0"s, u"AB"},
        {"\0\0\x41\0"s, u""},
        {"\xFF\xFE"s, u""},
        {"\xFE\xFF\x20"s, u"\u2000"}, // an odd last byte
        {"\x41"s, u"before"},
    };
    for (const auto& [Bytes, Expected] : Cases)
    {
        // Without a byte behind it, so that the sanitizer sees a read past the end.
        const std::vector<char> Exact(Bytes.begin(), Bytes.end());
        Text_String Text = u"before";
        EXPECT_EQ(Text.Utf16_Bom_Assign(Exact.data(), Exact.size()), Expected) << Shown(Expected);
    }
    Text_String Text;
    // The units are 0041, 0000 and 0042, so the zero in the middle ends the text after A.
    EXPECT_EQ(Text.Utf16BE_Assign_Sized("\0A\0\0\0B", 6), u"A");
}

TEST(Text_String, Numbers_Are_Written)
{
    // Base 2 is not supported and falls back to decimal. In base 16 a negative number shows its
    // two's complement at the width of its type, so an int32_t of -1 has eight digits.
    // Floating-point values get three decimals unless told otherwise.
    const std::pair<Text_String, std::u16string> Cases[] = {
        {Text_String::Number_Make(255u, 16), u"FF"},
        {Text_String::Number_Make(255u, 8), u"377"},
        {Text_String::Number_Make(255u, 2), u"255"},
        {Text_String::Number_Make(UINT64_MAX), u"18446744073709551615"},
        {Text_String::Number_Make(UINT64_MAX, 8), u"1777777777777777777777"},
        {Text_String::Number_Make(INT64_MIN), u"-9223372036854775808"},
        {Text_String::Number_Make(int8_t{-1}), u"-1"},
        {Text_String::Number_Make(int32_t{-1}, 16), u"FFFFFFFF"},
        {Text_String::Number_Make(1.5), u"1.500"},
        {Text_String::Number_Make(1.5, 0), u"2"},
        {Text_String::Number_Make(-0.0625f, 4), u"-0.0625"},
        {Text_String::Hex8_Make(5), u"05"},
    };
    for (const auto& [Text, Expected] : Cases)
        EXPECT_EQ(Text, Expected) << Shown(Text) << " instead of " << Shown(Expected);
    // The largest double has 309 digits before the point, so with the point and 255 decimals the
    // text has 565 units and none may be cut off.
    EXPECT_EQ(Text_String::Number_Make(std::numeric_limits<double>::max(), 255).size(), 309u + 1 + 255);
}

TEST(Text_String, Codes_And_Identifiers)
{
    // The code is read from its most significant byte: 64 76 73 64 is d v s d. Zero bytes at the
    // end are dropped, and a code of zero gets a text of its own.
    EXPECT_EQ(Text_String::FourCC_Make(0x64767364), u"dvsd");
    EXPECT_EQ(Text_String::FourCC_Make(0x41420000), u"AB");
    EXPECT_EQ(Text_String::FourCC_Make(0xA96E616D), u"\u00A9nam");
    EXPECT_EQ(Text_String::FourCC_Make(0), u"(empty)");
    EXPECT_EQ(Text_String::ThreeCC_Make(0x616263), u"abc");
    const UInt128 Identifier = {0x123456789ABCDEF0, 0x1122334455667788};
    // The first three groups are written with their bytes reversed, 12345678 as 78563412, while
    // the second half of the identifier keeps its order.
    EXPECT_EQ(Text_String::Guid_Make(Identifier), u"78563412-BC9A-F0DE-1122-334455667788");
}

TEST(Text_String, Durations_And_Dates)
{
    Text_String Text;
    // Hours do not roll over into days, so 256 stays 256. INT64_MIN has no positive counterpart in
    // int64_t, so its size cannot be had by plain negation. The 1601 count is 11644473600000 at
    // the start of 1970, and one millisecond less gives an empty text. The cases made through Text
    // copy it before the next assignment overwrites it.
    const std::pair<Text_String, std::u16string> Cases[] = {
        {Text_String::Duration_Make(0), u"00:00:00.000"},
        {Text_String::Duration_Make(3'723'004), u"01:02:03.004"},
        {Text_String::Duration_Make((256 * 60 + 5) * 60'000), u"256:05:00.000"},
        {Text_String::Duration_Signed_Make(-1500), u"-00:00:01.500"},
        {Text_String::Duration_Signed_Make(INT64_MIN), u"-2562047788015:12:55.808"},
        {Text_String::Date_Sec1970_Make(0), u"UTC 1970-01-01 00:00:00"},
        {Text_String::Date_Sec1970_Make(951'827'696), u"UTC 2000-02-29 12:34:56"},
        {Text_String::Date_Sec1970_Make(UINT32_MAX), u"UTC 2106-02-07 06:28:15"},
        {Text_String::Date_Ms1601_Make(11'644'473'600'000), u"UTC 1970-01-01 00:00:00.000"},
        {Text_String::Date_Ms1601_Make(11'644'473'601'005), u"UTC 1970-01-01 00:00:01.005"},
        {Text_String::Date_Ms1601_Make(11'644'473'599'999), u""},
        {Text_String::Date_Parts_Make(9, 5, 6, 12, 34, 56), u"UTC 2009-05-06 12:34:56"},
        {Text_String::Date_Parts_Make(10, 5, 6, 1, 2, 3), u"UTC 2010-05-06 01:02:03"},
        {Text.Date_Text8_Assign("2009-05-06T12:34:56Z"), u"UTC 2009-05-06 12:34:56"},
        {Text.Date_Text8_Assign("2009-05-06 CET 12:34:56"), u"2009-05-06 12:34:56"},
        {Text.Date_Text8_Assign("2009-05-06T12:34:56Z and more", 20), u"UTC 2009-05-06 12:34:56"},
        {Text.Date_Text8_Assign("2009-05-06"), u"2009-05-06"},
    };
    for (const auto& [Made, Expected] : Cases)
        EXPECT_EQ(Made, Expected) << Shown(Made) << " instead of " << Shown(Expected);
}

TEST(Text_String, Integers_Are_Read)
{
    struct Parse_Case
    {
        std::u16string Text;
        uint32_t As_UInt32;
        int64_t As_Int64;
    };
    // A fraction above a half rounds a positive number up, but -2.7 stays at -2. Digits must come
    // before the point, so .7 is 0 while 0.7 is 1. A negative number read as unsigned wraps, so -1
    // gives 4294967295. A value too large for int64_t gives 0 and not the nearest limit.
    const Parse_Case Cases[] = {
        {u"", 0, 0},
        {u"abc", 0, 0},
        {u" 42", 42, 42},
        {u"+12px", 12, 12},
        {u"41.5", 42, 41}, // the one parser that leaves a half alone
        {u"41.51", 42, 42},
        {u"2.49", 2, 2},
        {u".7", 0, 0},
        {u"0.7", 1, 1},
        {u"-2.7", 4294967294, -2},
        {u"-1", 4294967295, -1},
        {u"4294967296", 0, 4294967296},
        {u"4294967295.9", 4294967295, 4294967295}, // the fraction is judged in 32-bit precision
        {u"9223372036854775808", 0, 0},
        {u"-9223372036854775808", 0, INT64_MIN},
        {u"1\u06F2", 1, 1},
    };
    for (const auto& [Text, As_UInt32, As_Int64] : Cases)
    {
        EXPECT_EQ(Text_String(Text).UInt32_Parse(), As_UInt32) << Shown(Text);
        EXPECT_EQ(Text_String(Text).Int64_Parse(), As_Int64) << Shown(Text);
    }
    // The low eight bits remain: 300 - 256 = 44.
    EXPECT_EQ(Text_String(u"300").UInt8_Parse(), 44);
    EXPECT_EQ(Text_String(u"0x1fg").UInt8_Parse(16), 0x1F);
    // Reading stops at the first character that is no digit of the base. In octal that is the 8,
    // which leaves 17, or 15 in decimal.
    EXPECT_EQ(Text_String(u"178").UInt32_Parse(8), 017u);
    // Rounding up would leave the range here, so the limit itself is returned.
    EXPECT_EQ(Text_String(u"2147483647.9").Int32_Parse(), INT32_MAX);
    EXPECT_EQ(Text_String(u"18446744073709551615").UInt64_Parse(), UINT64_MAX);
    EXPECT_EQ(Text_String(u"18446744073709551616").UInt64_Parse(), 0u);
}

TEST(Text_String, Floats_Are_Read)
{
    // The longest number at the start counts and the rest is ignored, with the point as the
    // decimal sign, so 1,5 is 1. Words for infinity and NaN, a double sign and an overflowing
    // exponent give 0.
    const std::pair<std::u16string, double> Cases[] = {
        {u"", 0},
        {u"29.970 fps", 29.97},
        {u"-1.5e3", -1500},
        {u" +.5", 0.5},
        {u"+-5", 0},
        {u"1,5", 1},
        {u"inf", 0},
        {u"nan", 0},
        {u"1e999", 0},
    };
    for (const auto& [Text, Expected] : Cases)
        EXPECT_EQ(Text_String(Text).Float64_Parse(), Expected) << Shown(Text);
    EXPECT_EQ(Text_String(u"23.976").Float32_Parse(), 23.976f);
}

TEST(Text_String, Between_Extract)
{
    const Text_String Text = u"a[b]c";
    EXPECT_EQ(Text.Between_Extract(u"[", u"]"), u"b");
    EXPECT_EQ(Text.Between_Extract(u"[", u")"), u"");
    // Take_Rest forgives a missing end marker but not a missing start marker.
    EXPECT_EQ(Text.Between_Extract(u"[", u")", 0, Text_Option::Take_Rest), u"b]c");
    EXPECT_EQ(Text.Between_Extract(u"(", u"]", 0, Text_Option::Take_Rest), u"");
    EXPECT_EQ(Text.Between_Extract(u"[", u""), u"b]c");
    // An empty start marker begins at the position itself, and an empty end marker, as above,
    // takes the rest.
    EXPECT_EQ(Text.Between_Extract(u"", u"]", 1), u"[b");
    EXPECT_EQ(Text.Between_Extract(u"[", u"]", 2), u"");
}

TEST(Text_String, Occurrences_Replace)
{
    struct Replace_Case
    {
        std::u16string Text, Searched, Replacement;
        size_t Position;
        Text_Option Option;
        size_t Count;
        std::u16string Expected;
    };
    // The search goes on behind the inserted text, so replacing a by aa ends after one step and
    // aaaa becomes aa, not a. From position 2 the dash at 1 is left alone. An empty search text or
    // a position past the end changes nothing and counts 0.
    const Replace_Case Cases[] = {
        {u"aaaa", u"aa", u"a", 0, Text_Option::None, 1, u"aaa"},
        {u"aaaa", u"aa", u"a", 0, Text_Option::All_Occurrences, 2, u"aa"},
        {u"a", u"a", u"aa", 0, Text_Option::All_Occurrences, 1, u"aa"},
        {u"a-b-c-", u"-", u"", 2, Text_Option::All_Occurrences, 2, u"a-bc"},
        {u"abc", u"", u"x", 0, Text_Option::All_Occurrences, 0, u"abc"},
        {u"abc", u"a", u"x", 9, Text_Option::All_Occurrences, 0, u"abc"},
    };
    for (const auto& Case : Cases)
    {
        Text_String Text = Case.Text;
        EXPECT_EQ(Text.Occurrences_Replace(Case.Searched, Case.Replacement, Case.Position, Case.Option), Case.Count);
        EXPECT_EQ(Text, Case.Expected) << Shown(Text);
    }
}

TEST(Text_String, Strip)
{
    EXPECT_EQ(Text_String(u"///").Right_Strip(u'/'), u"");
    EXPECT_EQ(Text_String(u"///").Left_Strip(u'/'), u"");
    EXPECT_EQ(Text_String(u"  x ").Left_Strip(u' '), u"x ");
    EXPECT_EQ(Text_String(u" x  ").Right_Strip(u' '), u" x");
}

TEST(Text_String, Operator_Compare)
{
    struct Compare_Case
    {
        std::u16string A, B;
        std::vector<std::u16string> True_Operators;
    };
    // Two texts of digits compare as numbers, so 9 is less than 10, but 10 and 9x compare as text
    // without regard to case. IN asks whether A contains B, which holds for an empty B. The last
    // pair exceeds 64 bits and counts as equal although the final digits differ.
    const Compare_Case Cases[] = {
        {u"007", u"7", {u"==", u"<=", u">="}},
        {u"9", u"10", {u"<", u"<=", u"!=", u"<>"}},
        {u"10", u"9x", {u"<", u"<=", u"!=", u"<>"}},
        {u"10", u"1", {u">", u">=", u"!=", u"<>"}}, // numbers are never IN each other
        {u"Abc", u"aBC", {u"==", u"<=", u">=", u"IN"}},
        {u"xABCx", u"abc", {u">", u">=", u"!=", u"<>", u"IN"}},
        {u"ab", u"", {u">", u">=", u"!=", u"<>", u"IN"}},
        {u"ab", u"abc", {u"<", u"<=", u"!=", u"<>"}},
        {u"99999999999999999999", u"99999999999999999998", {u"==", u"<=", u">="}},
    };
    for (const auto& [A, B, True_Operators] : Cases)
    {
        // The last two operators appear in no list of expected ones, so an unknown operator must
        // give false.
        for (const std::u16string Operator : {u"==", u"IN", u"<", u"<=", u">=", u">", u"!=", u"<>", u"=", u" =="})
        {
            const bool Expected =
                std::find(True_Operators.begin(), True_Operators.end(), Operator) != True_Operators.end();
            EXPECT_EQ(Text_String(A).Operator_Compare(B, Operator), Expected)
                << Shown(A) << ' ' << Shown(Operator) << ' ' << Shown(B);
        }
    }
    EXPECT_FALSE(Text_String(u"").Digits_Only());
    EXPECT_FALSE(Text_String(u"-1").Digits_Only());
}

TEST(Text_String, Case_Changes_Only_Ascii_Whatever_The_Utf8_Locale)
{
    for (const auto* const Locale : {"C", "C.UTF-8"})
    {
        // A locale that the system does not have is skipped and does not fail the test.
        if (!std::setlocale(LC_ALL, Locale))
            continue;
        // The bracket directly follows Z in ASCII, as the brace below follows z, so a range one
        // too wide would show.
        EXPECT_EQ(Text_String(u"AbZ[\u00C9\u0130").Case_Lower(), u"abz[\u00C9\u0130");
        EXPECT_EQ(Text_String(u"aBz{\u00E9\u0131").Case_Upper(), u"ABZ{\u00E9\u0131");
    }
    // The locale belongs to the whole process, so it is set back for the tests that run later.
    std::setlocale(LC_ALL, "C");
}
