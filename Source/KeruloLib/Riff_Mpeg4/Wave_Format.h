#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// Describes an Audio stream by the extension of an extensible WAVE format (tag 0xFFFE).
void WaveFormat_Extensible_Read(File__Analyze& Container, std::span<const uint8_t> Extension, size_t Pos);

/// Compressed audio has no resolution, whatever the container says.
void Audio_Resolution_Tidy(File__Analyze& Container, size_t Pos);
