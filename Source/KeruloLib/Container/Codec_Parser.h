#pragma once

#include "KeruloLib/Container/Bitmap_Format.h"

/// The parser that describes a container's stream by its data, or null when there is none. What the codec identifier
/// alone tells of uncompressed audio and ADPCM is set at once.
std::unique_ptr<File__Analyze> Codec_Parser_Make(
    File__Analyze& Container, Stream_Place Place, const Text_String& Format, const Text_String& Codec);

/// The same for a Video stream that a bitmap header describes, opened, and given the codec's data behind the header.
std::unique_ptr<File__Analyze> Bitmap_Parser_Make(File__Analyze& Container, size_t Pos, const Bitmap_Format& Bitmap,
    std::span<const uint8_t> Configuration, uint64_t Input_Size);
