#pragma once

#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>

/// An unsigned value of 128 bits: GUIDs, UUIDs and the labels of KLV files.
struct UInt128
{
    uint64_t High = 0;
    uint64_t Low = 0;

    constexpr auto operator<=>(const UInt128&) const = default;
};

/// "Up to the terminating NUL" as a length, "not found" and "none" as a position.
inline constexpr size_t Text_None = static_cast<size_t>(-1);

enum class Text_Option : uint8_t
{
    None = 0,
    Take_Rest = 4,       ///< Between_Extract: without the end marker, take the rest of the text
    All_Occurrences = 8, ///< Occurrences_Replace: replace every occurrence, not only the first
};

/// The text of the whole system: UTF-16 code units in a standard string, with operations and no data added.
/// Lengths and positions count code units. Assign operations replace the text and return it; Make operations
/// return a new one; Parse operations never fail, an unreadable text is 0.
class Text_String : public std::u16string
{
public:
    using std::u16string::u16string;
    Text_String() = default;
    Text_String(const std::u16string& Other)
        : std::u16string(Other)
    {}
    Text_String(std::u16string&& Other) noexcept
        : std::u16string(std::move(Other))
    {}
    Text_String(std::u16string_view Other)
        : std::u16string(Other)
    {}

    /// The shared text that failed lookups answer.
    static const Text_String& Empty();

    // Encoded input. A null pointer leaves the text unchanged; a NUL ends the input.
    /// Malformed input gives an empty text, a leading mark is dropped.
    Text_String& Utf8_Assign_Sized(const char* Text, size_t Length);
    static Text_String Utf8_Make(const char* Text);
    static Text_String Utf8_Make(std::string_view Text);
    /// Text of no declared encoding: UTF-8 when it is valid, though its end may be cut off; else Windows-1252.
    Text_String& Local_Assign(const char* Text);
    Text_String& Local_Assign_Sized(const char* Text, size_t Length);
    Text_String& Latin1_Assign(const char* Text);
    Text_String& Latin1_Assign_Sized(const char* Text, size_t Length);
    Text_String& Utf16BE_Assign_Sized(const char* Bytes, size_t Length);
    Text_String& Utf16LE_Assign_Sized(const char* Bytes, size_t Length);
    Text_String& Utf16_Bom_Assign(const char* Bytes, size_t Length);

    // Up to the first NUL.
    std::string Utf8_Encode() const;
    std::string Local_Encode() const;

    // Numbers. Integers take a radix of 8, 10 or 16 (upper-case digits); floats a number of decimals.
    template<std::integral T>
    static Text_String Number_Make(T Value, int Radix = 10)
    {
        if constexpr (std::is_signed_v<T>)
            return Signed_Make(Value, Radix, sizeof(T));
        else
            return Unsigned_Make(Value, Radix);
    }
    static Text_String Number_Make(float Value, int Decimals = 3);
    static Text_String Number_Make(double Value, int Decimals = 3);
    template<class T>
    Text_String& Number_Assign(T Value, int Radix_Or_Decimals)
    {
        return *this = Number_Make(Value, Radix_Or_Decimals);
    }
    template<class T>
    Text_String& Number_Assign(T Value)
    {
        return *this = Number_Make(Value);
    }

    // Codes and identifiers.
    static Text_String Hex8_Make(uint8_t Value);
    static Text_String Guid_Make(UInt128 Value); ///< first three groups byte-reversed
    static Text_String FourCC_Make(uint32_t Code);
    static Text_String ThreeCC_Make(uint32_t Code);

    // Durations and dates.
    static Text_String Duration_Make(uint64_t Milliseconds);
    static Text_String Duration_Signed_Make(int64_t Milliseconds);
    static Text_String Date_Sec1970_Make(uint32_t Seconds);
    static Text_String Date_Ms1601_Make(uint64_t Milliseconds); ///< empty before 1970
    Text_String& Date_Text8_Assign(const char* Text, size_t Length = Text_None);
    static Text_String Date_Parts_Make(
        uint8_t Year, uint8_t Month, uint8_t Day, uint8_t Hour, uint8_t Minute, uint8_t Second);

    // A text with a fraction is rounded to the nearest integer.
    uint8_t UInt8_Parse(int Radix = 10) const;
    uint16_t UInt16_Parse() const;
    int32_t Int32_Parse() const;
    uint32_t UInt32_Parse(int Radix = 10) const;
    int64_t Int64_Parse() const;
    uint64_t UInt64_Parse() const;
    float Float32_Parse() const;
    double Float64_Parse() const;

    // Editing, searching and comparing.
    Text_String Between_Extract(std::u16string_view Begin, std::u16string_view End, size_t Position = 0,
        Text_Option Option = Text_Option::None) const;
    size_t Occurrences_Replace(std::u16string_view Searched, std::u16string_view Replacement, size_t Position = 0,
        Text_Option Option = Text_Option::None);
    bool Digits_Only() const;
    Text_String& Case_Lower();
    Text_String& Case_Upper();
    Text_String& Left_Strip(char16_t Char);
    Text_String& Right_Strip(char16_t Char);
    /// Operator is one of == < <= >= > != <> IN; two texts of digits compare as numbers, others without case.
    bool Operator_Compare(const Text_String& Other, std::u16string_view Operator) const;

private:
    static Text_String Unsigned_Make(uint64_t Value, int Radix);
    static Text_String Signed_Make(int64_t Value, int Radix, size_t Size);
};
