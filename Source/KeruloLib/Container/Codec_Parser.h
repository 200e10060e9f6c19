#pragma once

#include "KeruloLib/Container/Bitmap_Format.h"

/// The parser that describes a container's stream by its data, or null when there is none. What the codec identifier
/// alone tells of uncompressed audio and ADPCM is set at once.
std::unique_ptr<File__Analyze> Codec_Parser_Make(
    File__Analyze& Container, Stream_Place Place, const Text_String& Format, const Text_String& Codec);

/// The same for a Video stream that a bitmap header describes, opened, and given the codec's data behind the header.
std::unique_ptr<File__Analyze> Bitmap_Parser_Make(File__Analyze& Container, size_t Pos, const Bitmap_Format& Bitmap,
    std::span<const uint8_t> Configuration, uint64_t Input_Size);

/// Whether a sample, which begins with these bytes and is that large, is a frame of DV. Asked for the first one with
/// data of a video whose codec has no parser: programs that rewrap DV give it names of their own.
bool Is_Dv_Frame_Size(uint64_t Size);
bool Is_Dv_Frame(std::span<const uint8_t> Begin, uint64_t Size);
