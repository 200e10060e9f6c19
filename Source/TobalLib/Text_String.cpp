/*
 * Converts between byte texts and the UTF-16 units of Text_String. On the way in, UTF-8 is decoded
 * strictly: one malformed character rejects the whole text, and the callers then take an empty
 * text or, in Local_Assign_Sized, read the bytes as Windows-1252. On the way out, Utf8_Encode
 * copes with lone surrogates and with the escapes that Platform makes for bytes of file names, and
 * Local_Encode writes "?" for units without a Windows-1252 byte. Texts end at the first zero, and
 * a null pointer leaves the target of an assignment as it was.
 */
#include "TobalLib/Text_String.h"

#include <algorithm>
#include <cstring>
#include <optional>

namespace
{
constexpr char16_t Byte_Order_Mark = 0xFEFF;

// Windows-1252 from 0x80 to 0x9F; the five unassigned bytes keep their value.
constexpr char16_t Local_Units[32] = {0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030,
    0x0160, 0x2039, 0x0152, 0x008D, 0x017D, 0x008F, 0x0090, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014,
    0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178};

constexpr char16_t Local_Letter(uint8_t Byte)
{
    return Byte >= 0x80 && Byte < 0xA0 ? Local_Units[Byte - 0x80] : Byte;
}

std::string_view Text_Until_Nul(const char* Text, size_t Length)
{
    return {Text, Length == Text_None ? std::strlen(Text) : strnlen(Text, Length)};
}

/// Widens the ASCII bytes at the start of a text and returns how many there were.
size_t Ascii_Widen(std::string_view Text, char16_t* Output)
{
    size_t Position = 0;
    for (; Text.size() - Position >= 8; Position += 8)
    {
        uint64_t Bytes;
        std::memcpy(&Bytes, Text.data() + Position, 8);
        // One test covers 8 bytes: a set top bit means a byte past ASCII, and the loop below takes
        // those before it.
        if (Bytes & 0x8080808080808080)
            break;
        for (size_t Index = 0; Index < 8; ++Index)
            Output[Position + Index] = static_cast<uint8_t>(Text[Position + Index]);
    }
    for (; Position < Text.size() && static_cast<uint8_t>(Text[Position]) < 0x80; ++Position)
        Output[Position] = static_cast<uint8_t>(Text[Position]);
    return Position;
}

/// Takes the character of several bytes at the start of the text off it; 0 when it is malformed: truncated,
/// longer than needed, a surrogate or past U+10FFFF.
char32_t Utf8_Character_Take(std::string_view& Text)
{
    const auto Lead = static_cast<uint8_t>(Text.front());
    const size_t Length = Lead >= 0xF0 ? 4 : Lead >= 0xE0 ? 3 : 2;
    // 0xC0 and 0xC1 could begin only overlong forms, and leads above 0xF4 pass U+10FFFF;
    // continuation bytes lie below 0xC2 too.
    if (Lead < 0xC2 || Lead > 0xF4 || Text.size() < Length)
        return 0;

    // The shift leaves the payload bits of the lead: 0x1F, 0x0F or 0x07. For C3 A9 that is 3, and
    // 3 << 6 | 0x29 gives 0xE9, "é".
    char32_t Character = Lead & (0x7F >> Length);
    for (size_t Index = 1; Index < Length; ++Index)
    {
        const auto Byte = static_cast<uint8_t>(Text[Index]);
        if ((Byte & 0xC0) != 0x80)
            return 0;
        Character = Character << 6 | (Byte & 0x3F);
    }
    Text.remove_prefix(Length);

    constexpr char32_t Smallest[] = {0, 0, 0x80, 0x800, 0x10000};
    // Indexed by length: E0 80 80 has 3 bytes, but its value 0 lies below 0x800.
    if (Character < Smallest[Length] || Character > 0x10FFFF || (Character >= 0xD800 && Character < 0xE000))
        return 0;
    return Character;
}

/// Nothing when a character is malformed; without a leading mark.
std::optional<std::u16string> Utf8_Decode(std::string_view Text)
{
    // No text has more units than bytes.
    std::u16string Result(Text.size(), u'\0');
    char16_t* Output = Result.data();
    for (;;)
    {
        const auto Ascii_Length = Ascii_Widen(Text, Output);
        Output += Ascii_Length;
        Text.remove_prefix(Ascii_Length);
        if (Text.empty())
            break;

        const auto Character = Utf8_Character_Take(Text);
        if (Character == 0)
            return std::nullopt;
        // 0xD7C0 is 0xD800 less 0x10000 >> 10, which saves a subtraction: U+1F600 gives D83D DE00.
        if (Character >= 0x10000)
        {
            *Output++ = static_cast<char16_t>(0xD7C0 + (Character >> 10));
            *Output++ = static_cast<char16_t>(0xDC00 + (Character & 0x3FF));
        }
        else
            *Output++ = static_cast<char16_t>(Character);
    }
    Result.resize(Output - Result.data());
    if (Result.starts_with(Byte_Order_Mark))
        Result.erase(0, 1);
    return Result;
}

/// The bytes of a character that the end of the text cuts off.
size_t Utf8_Cut_Length(std::string_view Text)
{
    // Steps back over continuation bytes, 2 at most, to the byte that should be the lead. An empty
    // text leaves Cut at 1, past its size.
    size_t Cut = 1;
    while (Cut < std::min<size_t>(Text.size(), 3) && (static_cast<uint8_t>(Text[Text.size() - Cut]) & 0xC0) == 0x80)
        ++Cut;
    if (Cut > Text.size())
        return 0;
    const auto Begun = Text.substr(Text.size() - Cut);
    const auto Lead = static_cast<uint8_t>(Begun.front());
    const size_t Length = Lead >= 0xF0 ? 4 : Lead >= 0xE0 ? 3 : 2;
    // Fills up the missing bytes with the lowest or the highest continuation to see whether some
    // ending could be valid: after E0 only the high one works, after ED only the low one.
    const auto Is_Begun = [&](char Continuation) {
        const std::string Whole = std::string(Begun).append(Length - Cut, Continuation);
        std::string_view Rest = Whole;
        return Utf8_Character_Take(Rest) != 0;
    };
    // Cut < Length has to be tested before Is_Begun, where the difference would wrap around.
    return Lead >= 0xC2 && Cut < Length && (Is_Begun('\x80') || Is_Begun('\xBF')) ? Cut : 0;
}

/// Text of no declared encoding, when its bytes are those of UTF-8.
std::optional<std::u16string> Undeclared_Utf8_Decode(std::string_view Text)
{
    // A text cut to a fixed size may end inside a character. C3 A9 C3 loses its last byte and
    // reads as "é"; otherwise that byte would make the whole text Windows-1252.
    const size_t Cut = Utf8_Cut_Length(Text);
    Text.remove_suffix(Cut);
    // After nothing but ASCII a single byte is the last letter of "café" in Windows-1252.
    if (Cut == 1 && std::ranges::all_of(Text, [](char Byte) { return static_cast<uint8_t>(Byte) < 0x80; }))
        return std::nullopt;
    return Utf8_Decode(Text);
}

void Utf8_Character_Append(std::string& Text, char32_t Character)
{
    const auto Continuation_Append = [&](int Shift) { Text += static_cast<char>(0x80 | (Character >> Shift & 0x3F)); };
    if (Character < 0x80)
        Text += static_cast<char>(Character);
    else if (Character < 0x800)
        Text += static_cast<char>(0xC0 | Character >> 6);
    else if (Character < 0x10000)
        Text += static_cast<char>(0xE0 | Character >> 12);
    else
        Text += static_cast<char>(0xF0 | Character >> 18);

    // The continuation bytes follow from the high bits to the low: U+20AC has the lead E2, then 82
    // and AC.
    if (Character >= 0x10000)
        Continuation_Append(12);
    if (Character >= 0x800)
        Continuation_Append(6);
    if (Character >= 0x80)
        Continuation_Append(0);
}

/// The units up to the first zero one; an odd last byte is completed with a zero.
std::u16string Utf16_Decode(const char* Bytes, size_t Length, bool Big_Endian)
{
    std::u16string Result;
    Result.reserve(Length / 2 + Length % 2);
    for (size_t Position = 0; Position < Length; Position += 2)
    {
        const auto First = static_cast<uint8_t>(Bytes[Position]);
        const auto Second = Length - Position > 1 ? static_cast<uint8_t>(Bytes[Position + 1]) : uint8_t{0};
        const auto Unit = Big_Endian ? First << 8 | Second : Second << 8 | First;
        if (Unit == 0)
            break;
        Result += static_cast<char16_t>(Unit);
    }
    return Result;
}
}

const Text_String& Text_String::Empty()
{
    // Lives until the program ends, so lookups can return it by reference.
    static const Text_String Shared;
    return Shared;
}

Text_String& Text_String::Utf8_Assign_Sized(const char* Text, size_t Length)
{
    if (Text)
        *this = Utf8_Decode(Text_Until_Nul(Text, Length)).value_or(std::u16string());
    return *this;
}

Text_String Text_String::Utf8_Make(const char* Text)
{
    return Text ? Utf8_Decode(Text).value_or(std::u16string()) : std::u16string();
}

Text_String Text_String::Utf8_Make(std::string_view Text)
{
    // The answer is empty for a malformed text too, which Name_Make in Platform_Path.cpp takes as
    // the sign to escape a byte.
    return Utf8_Decode(Text.substr(0, Text.find('\0'))).value_or(std::u16string());
}

Text_String& Text_String::Local_Assign(const char* Text)
{
    return Local_Assign_Sized(Text, Text_None);
}

Text_String& Text_String::Local_Assign_Sized(const char* Text, size_t Length)
{
    if (!Text)
        return *this;
    if (auto Decoded = Undeclared_Utf8_Decode(Text_Until_Nul(Text, Length)))
        return *this = std::move(*Decoded);
    // First a unit per byte, then 0x80 to 0x9F get their Windows-1252 letters: 0x80 becomes
    // U+20AC. The units fit uint8_t, so Local_Letter loses nothing.
    Latin1_Assign_Sized(Text, Length);
    std::ranges::transform(*this, begin(), Local_Letter);
    return *this;
}

Text_String& Text_String::Latin1_Assign(const char* Text)
{
    return Latin1_Assign_Sized(Text, Text_None);
}

Text_String& Text_String::Latin1_Assign_Sized(const char* Text, size_t Length)
{
    if (!Text)
        return *this;
    const auto Source = Text_Until_Nul(Text, Length);
    resize(Source.size());
    // Without the cast a signed char 0xE9 would widen to 0xFFE9.
    std::transform(Source.begin(), Source.end(), begin(), [](char Byte) { return static_cast<uint8_t>(Byte); });
    return *this;
}

Text_String& Text_String::Utf16BE_Assign_Sized(const char* Bytes, size_t Length)
{
    if (Bytes)
        *this = Utf16_Decode(Bytes, Length, true);
    return *this;
}

Text_String& Text_String::Utf16LE_Assign_Sized(const char* Bytes, size_t Length)
{
    if (Bytes)
        *this = Utf16_Decode(Bytes, Length, false);
    return *this;
}

Text_String& Text_String::Utf16_Bom_Assign(const char* Bytes, size_t Length)
{
    if (!Bytes || Length < 2)
        return *this;
    const std::string_view Mark(Bytes, 2);
    if (Mark == "\xFF\xFE")
        return Utf16LE_Assign_Sized(Bytes + 2, Length - 2);
    if (Mark == "\xFE\xFF")
        return Utf16BE_Assign_Sized(Bytes + 2, Length - 2);
    // Without a mark the bytes are taken as little endian, from the first one on.
    return Utf16LE_Assign_Sized(Bytes, Length);
}

std::string Text_String::Utf8_Encode() const
{
    std::string Result(size(), '\0');
    size_t Position = 0;
    // Less 1, NUL wraps to the largest value, so a single comparison ends the ASCII run at NUL and
    // at 0x80.
    for (; Position < size() && (*this)[Position] - 1u < 0x7F; ++Position)
        Result[Position] = static_cast<char>((*this)[Position]);
    Result.resize(Position);

    for (; Position < size() && (*this)[Position]; ++Position)
    {
        char32_t Character = (*this)[Position];
        if (Character >= 0xD800 && Character < 0xE000)
        {
            // The terminating NUL is no low surrogate: reading one unit further is safe.
            const char32_t Low = (*this)[Position + 1];
            if (Character < 0xDC00 && Low >= 0xDC00 && Low < 0xE000)
            {
                Character = 0x10000 + ((Character - 0xD800) << 10) + (Low - 0xDC00);
                ++Position;
            }
            else if ((Character & 0xFE80) == 0xDC80) // a byte of a file name
            {
                // The mask ignores the bit that tells the two escape ranges apart. U+DCE4 becomes
                // "ä"; U+DC81 has no letter and U+DDE4 is set to 0, so they come out as "%81" and
                // "%E4".
                const auto Byte = static_cast<uint8_t>(Character);
                Character = Character < 0xDD00 ? Local_Letter(Byte) : 0;
                if (Character < 0xA0) // it has no letter, or another name has the same
                {
                    Result += '%' + Hex8_Make(Byte).Utf8_Encode();
                    continue;
                }
            }
            else
                Character = 0xFFFD;
        }
        Utf8_Character_Append(Result, Character);
    }
    return Result;
}

std::string Text_String::Local_Encode() const
{
    std::string Result(std::min(size(), find(u'\0')), '\0');
    std::transform(begin(), begin() + Result.size(), Result.begin(), [](char16_t Unit) {
        if (Unit < 0x80 || (Unit >= 0xA0 && Unit < 0x100))
            return static_cast<char>(Unit);
        const auto* const Found = std::find(std::begin(Local_Units), std::end(Local_Units), Unit);
        return static_cast<char>(Found != std::end(Local_Units) ? 0x80 + (Found - Local_Units) : '?');
    });
    return Result;
}
