/*
 * Recognises from a file's first bytes that it is an archive, picture, program or the like, so
 * that a search for a stream doesn't mistake its contents for one. Most kinds are known by a fixed
 * signature; bitmaps and tar archives have their numbers checked as well.
 */
#include "KeruloLib/Framework/Known_Signatures.h"

#include "KeruloLib/Framework/Byte_Numbers.h"

#include <algorithm>
#include <string_view>

using namespace std::string_view_literals;

namespace
{
/// The two letters may be there by chance, but not with sizes behind them that fit.
bool Bitmap_Header_Check(std::span<const uint8_t> Bytes)
{
    constexpr size_t File_Header_Size = 14;
    // Four bytes behind the file header are needed, as they hold the size of the next header. With
    // the usual 40 the picture can't begin before byte 54.
    if (Bytes.size() < File_Header_Size + 4 || Bytes[0] != 'B' || Bytes[1] != 'M')
        return false;
    const auto File_Size = Integer_LE<4>(&Bytes[2]);
    const auto Picture_Offset = Integer_LE<4>(&Bytes[10]);
    const auto Header_Size = Integer_LE<4>(&Bytes[File_Header_Size]);
    return Header_Size >= 12 && Header_Size <= 124 && Picture_Offset >= File_Header_Size + Header_Size &&
           Picture_Offset < File_Size;
}
}

bool Tar_Header_Check(std::span<const uint8_t> Bytes)
{
    constexpr size_t Old_Size = 257;
    constexpr size_t Sum_Offset = 148;
    constexpr size_t Sum_Size = 8;
    if (Bytes.size() < Old_Size)
        return false;

    bool Has_Digits = false;
    int64_t Stored = 0;
    for (const uint8_t Byte : Bytes.subspan(Sum_Offset, Sum_Size))
        if (Byte >= '0' && Byte <= '7')
        {
            Has_Digits = true;
            Stored = Stored * 8 + (Byte - '0');
        }
        else if (Byte && Byte != ' ')
            return false;
    // A field of blanks and zeros holds no checksum, and its value of 0 must not be compared as if
    // it did.
    if (!Has_Digits)
        return false;

    // The field itself counts as blanks. Some programs summed signed bytes.
    int64_t Unsigned_Sum = 0;
    int64_t Signed_Sum = 0;
    for (size_t Pos = 0; Pos < std::min(Bytes.size(), Tar_Header_Size); Pos++)
    {
        // Below the field the subtraction wraps to a huge number, so one comparison covers both
        // ends.
        const uint8_t Byte = Pos - Sum_Offset < Sum_Size ? ' ' : Bytes[Pos];
        Unsigned_Sum += Byte;
        // A byte of 0xE9 adds 233 to one sum and takes 23 from the other.
        Signed_Sum += static_cast<int8_t>(Byte);
        // Compared only at the two lengths a header may have; fewer than 512 bytes allow just the
        // first.
        if ((Pos + 1 == Old_Size || Pos + 1 == Tar_Header_Size) && (Stored == Unsigned_Sum || Stored == Signed_Sum))
            return true;
    }
    return false;
}

bool Holder_Signature_Check(std::span<const uint8_t> Bytes)
{
    // The sv suffix keeps zeros inside a signature, where a plain literal would end. ELF stands
    // apart because its E would be read as part of the hexadecimal escape.
    static constexpr std::string_view Signatures[] = {"\x7F"
                                                      "ELF"sv,
        "MZ"sv, "PK\3\4"sv, "\x1F\x8B\x08"sv, "BZh"sv, "Rar!"sv, "!<arch>\n"sv, "7z\xBC\xAF\x27\x1C"sv, "\x89PNG"sv,
        "\x8AMNG"sv, "\x8BJNG"sv, "\xFF\xD8\xFF"sv, "\xFF\x4F\xFF\x51"sv, "\0\0\0\x0CjP  \r\n\x87\n"sv, "GIF8"sv,
        "II*\0"sv, "MM\0*"sv, "fLaC"sv, "wvpk"sv};
    const std::string_view Text(reinterpret_cast<const char*>(Bytes.data()), Bytes.size());
    constexpr size_t Disc_Image_Offset = 0x8001; // behind sixteen sectors that are mostly empty
    // The size is checked first, as substr throws for an offset behind the end.
    if (Text.size() > Disc_Image_Offset && Text.substr(Disc_Image_Offset).starts_with("CD001"))
        return true;
    return std::ranges::any_of(Signatures, [&](std::string_view Signature) { return Text.starts_with(Signature); }) ||
           Bitmap_Header_Check(Bytes) || Tar_Header_Check(Bytes);
}

// Gives the full length if there are only zeros, and 0 for no bytes.
size_t Zeros_Count(std::span<const uint8_t> Bytes)
{
    return static_cast<size_t>(std::ranges::find_if(Bytes, [](uint8_t Byte) { return Byte; }) - Bytes.begin());
}
