/*
 * Turns numbers, codes, identifiers, durations and dates into text and reads numbers back.
 * Digits_Make produces the digits of integers, and Padded_Append adds the leading zeros that the
 * time formats need. In the other direction Sign_Take strips white space and sign for both
 * Integer_Read and Float_Read, and Rounded_Read combines these two to round a fraction. The
 * integer Parse methods differ just in the type, the precision and the treatment of an exact half
 * that they hand to it.
 */
#include "TobalLib/Text_String.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <limits>

namespace
{
// 369 years with 89 leap days are 134,774 days of 86,400,000 milliseconds.
constexpr uint64_t Epoch_1601_To_1970_Ms = 11'644'473'600'000;

template<unsigned Radix>
Text_String Digits_Make(uint64_t Value, bool Negative = false)
{
    // The digits are written from the end backwards. The longest result is a 64-bit value in octal
    // with 22 digits; decimal needs 20 and a sign.
    char16_t Buffer[24];
    auto* const End = std::end(Buffer);
    auto* Begin = End;
    do
    {
        *--Begin = u"0123456789ABCDEF"[Value % Radix];
        Value /= Radix;
    } while (Value);
    if (Negative)
        *--Begin = u'-';
    return Text_String(Begin, End);
}

// Length is a minimum: with 2, the value 5 gives "05" and 123 stays "123".
void Padded_Append(Text_String& Text, uint64_t Value, size_t Length)
{
    const auto Digits = Digits_Make<10>(Value);
    if (Digits.size() < Length)
        Text.append(Length - Digits.size(), u'0');
    Text += Digits;
}

void Hex_Byte_Append(Text_String& Text, uint8_t Byte)
{
    Text += u"0123456789ABCDEF"[Byte >> 4];
    Text += u"0123456789ABCDEF"[Byte & 0x0F];
}

/// 36 characters; the order tells which byte of the value, the most significant being 0, stands where.
Text_String Identifier_Make(UInt128 Value, const uint8_t (&Order)[16])
{
    Text_String Result;
    Result.reserve(36);
    for (size_t Index = 0; Index < 16; ++Index)
    {
        // Hyphens after 4, 6, 8 and 10 bytes give groups of 8, 4, 4, 4 and 12 digits.
        if (Index == 4 || Index == 6 || Index == 8 || Index == 10)
            Result += u'-';
        const auto Byte = Order[Index];
        // Byte 0 of each half is shifted down by 56 bits and byte 7 by 0, so the lowest 8 bits are
        // the wanted byte.
        Hex_Byte_Append(Result, static_cast<uint8_t>((Byte < 8 ? Value.High : Value.Low) >> (56 - Byte % 8 * 8)));
    }
    return Result;
}

Text_String Code_Make(uint32_t Code, size_t Length)
{
    // The most significant byte is the first character: 0x61766331 reads "avc1".
    const char Bytes[4] = {static_cast<char>(Code >> 24), static_cast<char>(Code >> 16), static_cast<char>(Code >> 8),
        static_cast<char>(Code)};
    Text_String Result;
    // A shorter code drops bytes at the significant end. As a NUL ends the input, a code whose
    // first used byte is 0 becomes "(empty)".
    Result.Local_Assign_Sized(Bytes + 4 - Length, Length);
    return Result.empty() ? Text_String(u"(empty)") : Result;
}

/// "UTC year-month-day hour:minute:second".
Text_String Date_Make(
    const Text_String& Year, unsigned Month, unsigned Day, unsigned Hour, unsigned Minute, unsigned Second)
{
    Text_String Result = u"UTC " + Year;
    const std::pair<char16_t, unsigned> Fields[] = {
        {u'-', Month}, {u'-', Day}, {u' ', Hour}, {u':', Minute}, {u':', Second}};
    for (const auto& [Separator, Value] : Fields)
    {
        Result += Separator;
        Padded_Append(Result, Value, 2);
    }
    return Result;
}

bool Space_Is(char16_t Unit)
{
    return Unit == u' ' || (Unit >= u'\t' && Unit <= u'\r');
}

unsigned Digit_Value(char16_t Unit)
{
    if (Unit >= u'0' && Unit <= u'9')
        return Unit - u'0';
    if (Unit >= u'a' && Unit <= u'f')
        return Unit - u'a' + 10;
    if (Unit >= u'A' && Unit <= u'F')
        return Unit - u'A' + 10;
    // 16 is no digit in any supported radix, so it ends a number like any digit that is too large.
    return 16;
}

/// The text without leading white space and sign.
std::u16string_view Sign_Take(std::u16string_view Text, bool& Negative)
{
    while (!Text.empty() && Space_Is(Text.front()))
        Text.remove_prefix(1);
    // Just one sign is taken; a second one stays in the text and stops the reading there.
    Negative = Text.starts_with(u'-');
    if (Negative || Text.starts_with(u'+'))
        Text.remove_prefix(1);
    return Text;
}

/// Reads as the standard streams do: a negative text wraps in an unsigned type. False when nothing could be read
/// or the number is out of range.
template<class Integer>
bool Integer_Read(std::u16string_view Text, unsigned Radix, Integer& Result)
{
    bool Negative;
    Text = Sign_Take(Text, Negative);
    if (Radix == 16 && (Text.starts_with(u"0x") || Text.starts_with(u"0X")))
        Text.remove_prefix(2);

    // A negative signed number may be one larger in magnitude: 2147483648 instead of 2147483647
    // for int32_t.
    const uint64_t Limit =
        static_cast<uint64_t>(std::numeric_limits<Integer>::max()) + (std::is_signed_v<Integer> && Negative);
    uint64_t Value = 0;
    size_t Length = 0;
    for (; Length < Text.size(); ++Length)
    {
        const auto Digit = Digit_Value(Text[Length]);
        if (Digit >= Radix)
            break;
        // Tested before multiplying, so Value can't overflow. For uint32_t, 429496729 may be
        // followed by 5, as (4294967295 - 5) / 10 is 429496729, but not by 6, which gives
        // 429496728.
        if (Value > (Limit - Digit) / Radix)
            return false;
        Value = Value * Radix + Digit;
    }
    // The subtraction wraps in 64 bits and the cast keeps the low ones, so "-1" read as uint32_t
    // is 4294967295.
    Result = static_cast<Integer>(Negative ? 0 - Value : Value);
    return Length > 0;
}

template<class Float>
Float Float_Read(std::u16string_view Text)
{
    bool Negative;
    Text = Sign_Take(Text, Negative);
    // Words such as "infinity" are no numbers here.
    if (Text.empty() || (Text.front() != u'.' && Digit_Value(Text.front()) > 9))
        return 0;

    // Cutting at the first foreign unit leaves ASCII alone, so narrowing to char loses nothing.
    // std::from_chars then stops by itself where the number ends.
    const auto Length = std::min(Text.find_first_not_of(u"0123456789.eE+-"), Text.size());
    const std::string Digits(Text.begin(), Text.begin() + Length);
    Float Result = 0;
    const auto [End, Error] = std::from_chars(Digits.data(), Digits.data() + Digits.size(), Result);
    if (Error != std::errc())
        return 0;
    return Negative ? -Result : Result;
}

/// An integer, rounded up when the text has a fraction that is large enough in the precision of Float.
template<class Integer, class Float>
Integer Rounded_Read(const Text_String& Text, int Radix = 10, bool Half_Rounds_Up = true)
{
    Integer Result;
    // A radix other than 8 or 16 counts as 10.
    if (!Integer_Read(Text, Radix == 8 || Radix == 16 ? Radix : 10, Result))
        return 0;
    // The largest value is returned as it is, because adding 1 would overflow.
    if (Text.find(u'.') == Text_None || Result == std::numeric_limits<Integer>::max())
        return Result;
    // "2.5" leaves a Rest of 0.5, which gives 3, or 2 when Half_Rounds_Up is false.
    const Float Rest = Float_Read<Float>(Text) - static_cast<Float>(Result);
    return Rest > Float(0.5) || (Half_Rounds_Up && Rest == Float(0.5)) ? Result + 1 : Result;
}
}

Text_String Text_String::Unsigned_Make(uint64_t Value, int Radix)
{
    if (Radix == 16)
        return Digits_Make<16>(Value);
    if (Radix == 8)
        return Digits_Make<8>(Value);
    return Digits_Make<10>(Value);
}

Text_String Text_String::Signed_Make(int64_t Value, int Radix, size_t Size)
{
    const auto Bits = static_cast<uint64_t>(Value);
    // The cast to 64 bits extended the sign, so the mask cuts the value back to its own size: -1
    // in one byte gives "FF", not sixteen digits.
    if (Radix == 8 || Radix == 16)
        return Unsigned_Make(Bits & ~uint64_t{0} >> (64 - Size * 8), Radix);
    // Negating the unsigned bits also works for the smallest int64_t, whose magnitude no int64_t
    // can hold.
    return Digits_Make<10>(Value < 0 ? 0 - Bits : Bits, Value < 0);
}

Text_String Text_String::Number_Make(float Value, int Decimals)
{
    return Number_Make(static_cast<double>(Value), Decimals);
}

Text_String Text_String::Number_Make(double Value, int Decimals)
{
    // The largest value has 309 digits before the point.
    char Buffer[640];
    // At most a sign, 309 digits, a point and 255 decimals are 566 characters, so the clamp
    // guarantees that the buffer suffices.
    const auto End =
        std::to_chars(Buffer, std::end(Buffer), Value, std::chars_format::fixed, std::clamp(Decimals, 0, 255)).ptr;
    return Text_String(Buffer, End);
}

Text_String Text_String::Hex8_Make(uint8_t Value)
{
    Text_String Result;
    Hex_Byte_Append(Result, Value);
    return Result;
}

Text_String Text_String::Guid_Make(UInt128 Value)
{
    // A High of 0x0011223344556677 begins the text with "33221100-5544-7766".
    return Identifier_Make(Value, {3, 2, 1, 0, 5, 4, 7, 6, 8, 9, 10, 11, 12, 13, 14, 15});
}

Text_String Text_String::FourCC_Make(uint32_t Code)
{
    return Code_Make(Code, 4);
}

Text_String Text_String::ThreeCC_Make(uint32_t Code)
{
    return Code_Make(Code, 3);
}

Text_String Text_String::Duration_Make(uint64_t Milliseconds)
{
    Text_String Result;
    // Hours aren't wrapped into days: 90,061,001 milliseconds give "25:01:01.001".
    Padded_Append(Result, Milliseconds / 3'600'000, 2);
    Result += u':';
    Padded_Append(Result, Milliseconds / 60'000 % 60, 2);
    Result += u':';
    Padded_Append(Result, Milliseconds / 1000 % 60, 2);
    Result += u'.';
    Padded_Append(Result, Milliseconds % 1000, 3);
    return Result;
}

Text_String Text_String::Duration_Signed_Make(int64_t Milliseconds)
{
    const auto Bits = static_cast<uint64_t>(Milliseconds);
    return Milliseconds < 0 ? u'-' + Duration_Make(0 - Bits) : Duration_Make(Bits);
}

Text_String Text_String::Date_Sec1970_Make(uint32_t Seconds)
{
    using namespace std::chrono;
    // Whole days give the date, and the remainders of the seconds give the time: 86,399 is still
    // 1970-01-01, at 23:59:59.
    const year_month_day Date(sys_days(days(Seconds / 86'400)));
    return Date_Make(Number_Make(static_cast<int>(Date.year())), static_cast<unsigned>(Date.month()),
        static_cast<unsigned>(Date.day()), Seconds / 3600 % 24, Seconds / 60 % 60, Seconds % 60);
}

Text_String Text_String::Date_Ms1601_Make(uint64_t Milliseconds)
{
    // An earlier time would wrap in the unsigned subtraction below.
    if (Milliseconds < Epoch_1601_To_1970_Ms)
        return {};
    auto Result = Date_Sec1970_Make(static_cast<uint32_t>((Milliseconds - Epoch_1601_To_1970_Ms) / 1000));
    Result += u'.';
    // The distance between the epochs is a whole number of seconds, so the milliseconds can be
    // taken from the original value.
    Padded_Append(Result, Milliseconds % 1000, 3);
    return Result;
}

Text_String& Text_String::Date_Text8_Assign(const char* Text, size_t Length)
{
    if (!Text)
        return *this;
    Local_Assign_Sized(Text, Length);

    const auto Marks_Match = [this](std::initializer_list<std::pair<size_t, char16_t>> Marks) {
        return std::all_of(
            Marks.begin(), Marks.end(), [this](const auto& Mark) { return (*this)[Mark.first] == Mark.second; });
    };
    // The size is tested first, which keeps the marked positions in range. "2024-01-02T03:04:05Z"
    // becomes "UTC 2024-01-02 03:04:05"; the 23-unit form loses the three units between date and
    // time and one space. Other texts stay as decoded.
    if (size() == 20 && Marks_Match({{4, u'-'}, {7, u'-'}, {10, u'T'}, {13, u':'}, {16, u':'}, {19, u'Z'}}))
    {
        pop_back();
        (*this)[10] = u' ';
        // Inserted last, since it shifts the positions used above.
        insert(0, u"UTC ");
    }
    else if (size() == 23 && Marks_Match({{4, u'-'}, {7, u'-'}, {10, u' '}, {14, u' '}, {17, u':'}, {20, u':'}}))
        erase(10, 4);
    return *this;
}

Text_String Text_String::Date_Parts_Make(
    uint8_t Year, uint8_t Month, uint8_t Day, uint8_t Hour, uint8_t Minute, uint8_t Second)
{
    // Years below 100 count from 2000, so 24 is written "2024".
    return Date_Make(Number_Make(Year < 100 ? 2000 + Year : Year), Month, Day, Hour, Minute, Second);
}

uint8_t Text_String::UInt8_Parse(int Radix) const
{
    // The low 8 bits are kept, so "300" gives 44.
    return static_cast<uint8_t>(UInt32_Parse(Radix));
}

uint16_t Text_String::UInt16_Parse() const
{
    return static_cast<uint16_t>(UInt32_Parse());
}

int32_t Text_String::Int32_Parse() const
{
    // A double holds every int32_t exactly, so the conversion doesn't distort the fraction.
    return Rounded_Read<int32_t, double>(*this);
}

uint32_t Text_String::UInt32_Parse(int Radix) const
{
    return Rounded_Read<uint32_t, float>(*this, Radix);
}

int64_t Text_String::Int64_Parse() const
{
    // An exact half isn't rounded up here: "2.5" gives 2.
    return Rounded_Read<int64_t, float>(*this, 10, false);
}

uint64_t Text_String::UInt64_Parse() const
{
    return Rounded_Read<uint64_t, float>(*this);
}

float Text_String::Float32_Parse() const
{
    return Float_Read<float>(*this);
}

double Text_String::Float64_Parse() const
{
    return Float_Read<double>(*this);
}
