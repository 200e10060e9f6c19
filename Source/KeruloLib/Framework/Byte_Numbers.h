#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

/// A number of so many bytes; 0 without them.
template<std::endian Order, size_t Count>
uint64_t Integer_At(const uint8_t* Bytes)
{
    if (!Bytes)
        return 0;
    uint64_t Value = 0;
    std::memcpy(&Value, Bytes, Count);
    if constexpr (Order != std::endian::native)
        Value = __builtin_bswap64(Value);
    return Order == std::endian::big ? Value >> (64 - Count * 8) : Value;
}

template<size_t Count>
uint64_t Integer_BE(const uint8_t* Bytes)
{
    return Integer_At<std::endian::big, Count>(Bytes);
}

template<size_t Count>
uint64_t Integer_LE(const uint8_t* Bytes)
{
    return Integer_At<std::endian::little, Count>(Bytes);
}
