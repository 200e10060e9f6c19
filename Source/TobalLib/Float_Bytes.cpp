/*
 * Reads big-endian floating-point numbers of 4, 8 and 10 bytes, whatever the byte order of the
 * machine.
 */
#include "TobalLib/Float_Bytes.h"

#include <bit>
#include <cmath>

namespace
{
uint64_t Big_Endian_Read(const uint8_t* Bytes, int Count)
{
    uint64_t Value = 0;
    for (int Index = 0; Index < Count; ++Index)
        Value = Value << 8 | Bytes[Index];
    return Value;
}
}

float Float32BE_From_Bytes(const uint8_t* Bytes)
{
    const auto Value = std::bit_cast<float>(static_cast<uint32_t>(Big_Endian_Read(Bytes, 4)));
    // Infinities, NaNs and denormal numbers become 0, so callers don't have to handle them.
    return std::isnormal(Value) ? Value : 0;
}

double Float64BE_From_Bytes(const uint8_t* Bytes)
{
    const auto Value = std::bit_cast<double>(Big_Endian_Read(Bytes, 8));
    return std::isnormal(Value) ? Value : 0;
}

double Float80BE_From_Bytes(const uint8_t* Bytes)
{
    const auto Sign_And_Exponent = static_cast<int>(Big_Endian_Read(Bytes, 2));
    const auto Exponent = Sign_And_Exponent & 0x7FFF;
    // These exponents mark zero and denormal numbers, or infinities and NaNs.
    if (Exponent == 0 || Exponent == 0x7FFF)
        return 0;
    // The integer bit is taken as set, whatever the file says.
    const auto Significand = Big_Endian_Read(Bytes + 2, 8) | uint64_t{1} << 63;
    // For 0x400E and a significand that begins with 0xAC44, the power is 16398 - 16383 - 63 = -48,
    // which gives 44100.
    const auto Value = std::ldexp(static_cast<double>(Significand), Exponent - 16383 - 63);
    return Sign_And_Exponent & 0x8000 ? -Value : Value;
}
