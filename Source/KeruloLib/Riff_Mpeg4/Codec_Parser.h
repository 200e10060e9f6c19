#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// The parser that describes a container's stream by its data, or null when there is none. What the codec identifier
/// alone tells of uncompressed audio and ADPCM is set at once.
std::unique_ptr<File__Analyze> Codec_Parser_Make(
    File__Analyze& Container, Stream_Kind Kind, size_t Pos, const Text_String& Format, const Text_String& Codec);
