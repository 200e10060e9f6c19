#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

inline constexpr size_t Tar_Header_Size = 512;

/// Whether the bytes begin with the header of a tar archive: its checksum is that of the whole header, or in old
/// archives that of the fields up to the link's name.
bool Tar_Header_Check(std::span<const uint8_t> Bytes);

/// Whether a file that begins with these bytes is an archive, an image, a program or lossless sound, which may hold
/// anything: whoever searches for the beginning of a stream must not take it for its contents.
bool Holder_Signature_Check(std::span<const uint8_t> Bytes);

/// Where damage took the beginning of a file there are zeros, of one sector at least.
inline constexpr size_t Lost_Sector_Size = 512;
size_t Zeros_Count(std::span<const uint8_t> Bytes);
