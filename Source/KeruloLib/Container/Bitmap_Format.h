#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// The bitmap header by which Windows describes a video stream (BITMAPINFOHEADER), in AVI and in other containers.
struct Bitmap_Format
{
    static constexpr size_t Size = 40;
    static constexpr size_t Size_Read = 20; ///< the fields that say something

    uint32_t Width = 0;
    uint32_t Height = 0;
    uint16_t Bit_Count = 0;
    uint32_t Compression = 0; ///< as it stands in the file

    /// From at least Size_Read bytes, the first of which are the header's size.
    static Bitmap_Format Read(std::span<const uint8_t> Header);

    Text_String Codec() const;  ///< the number or the four characters of the compression; empty when they are neither
    Text_String Format() const; ///< of the codec, by the table of codecs
    void Describe(File__Analyze& Container, Stream_Place Place) const;
};
