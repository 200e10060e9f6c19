/*
 * Encodes bytes as Base64 and percent-encodes or decodes text for URLs, byte by byte and without
 * regard to the character set.
 */
#include "TobalLib/Base64_Url.h"

#include <charconv>
#include <cstdint>

std::string Base64_Encode(std::string_view Bytes)
{
    constexpr char Alphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    std::string Result;
    Result.reserve((Bytes.size() + 2) / 3 * 4);
    for (size_t Position = 0; Position < Bytes.size(); Position += 3)
    {
        const auto Group = Bytes.substr(Position, 3);
        uint32_t Bits = 0;
        // Bytes missing from a short last group count as zeros, so the shifts below are the same
        // for each group.
        for (size_t Index = 0; Index < 3; ++Index)
            Bits = Bits << 8 | (Index < Group.size() ? static_cast<uint8_t>(Group[Index]) : 0);
        // A group of n bytes gives n + 1 letters, then padding: the single byte "M" (0x4D) becomes
        // "TQ==".
        for (size_t Index = 0; Index < 4; ++Index)
            Result += Index <= Group.size() ? Alphabet[Bits >> (18 - 6 * Index) & 0x3F] : '=';
    }
    return Result;
}

std::string Url_Percent_Encode(std::string_view Text)
{
    constexpr char Digits[] = "0123456789abcdef";
    // "%" must be among them, or decoding would change a text that already holds something like
    // "%41".
    constexpr std::string_view Unsafe = "\"#%<>?[\\]^`{|}\x7F";
    std::string Result;
    for (const auto Char : Text)
    {
        // A plain char may be signed; bytes from 0x80 up would then be negative and make a wrong
        // index into Digits.
        const auto Byte = static_cast<uint8_t>(Char);
        if (Byte <= 0x20 || Byte >= 0x80 || Unsafe.find(Char) != Unsafe.npos)
            Result.append({'%', Digits[Byte >> 4], Digits[Byte & 0x0F]});
        else
            Result += Char;
    }
    return Result;
}

std::string Url_Percent_Decode(std::string_view Text)
{
    std::string Result;
    for (size_t Position = 0; Position < Text.size(); ++Position)
    {
        uint8_t Byte = 0;
        const auto* const Digits = Text.data() + Position + 1;
        // Both digits must lie within the text and both must be hexadecimal: "%4G" and a final
        // "%4" are copied as they are.
        if (Text[Position] == '%' && Text.size() - Position > 2 &&
            std::from_chars(Digits, Digits + 2, Byte, 16).ptr == Digits + 2)
        {
            Result += static_cast<char>(Byte);
            Position += 2;
        }
        else
            Result += Text[Position];
    }
    return Result;
}
