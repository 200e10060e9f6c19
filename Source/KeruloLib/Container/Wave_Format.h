#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// The format by which Windows describes an audio stream (WAVEFORMATEX), in WAVE and in other containers.
struct Wave_Format
{
    static constexpr size_t Size = 16; ///< without the size of the extension, and the extension
    static constexpr uint16_t Tag_Extensible = 0xFFFE;
    static constexpr size_t Extensible_Size = 22; ///< of its extension; that of the codec itself may follow

    uint16_t Tag = 0;
    uint16_t Channels = 0;
    uint32_t Sampling_Rate = 0;
    uint32_t Bytes_Per_Second = 0;
    uint16_t Resolution = 0;

    /// Older headers end before the resolution, or before the block size that stands in front of it.
    static Wave_Format Read(std::span<const uint8_t> Header);

    Text_String Codec() const;  ///< the tag, in hexadecimal
    Text_String Format() const; ///< of the codec, by the table of codecs
    void Describe(File__Analyze& Container, size_t Pos) const;
};

/// Describes an Audio stream by the extension of an extensible WAVE format (tag 0xFFFE).
void WaveFormat_Extensible_Read(File__Analyze& Container, std::span<const uint8_t> Extension, size_t Pos);

/// Compressed audio has no resolution, whatever the container says.
void Audio_Resolution_Tidy(File__Analyze& Container, size_t Pos);
