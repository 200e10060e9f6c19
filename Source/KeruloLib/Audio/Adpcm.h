#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// Adds to a container's Audio stream what the codec identifier of its ADPCM track tells: a format tag of WAVE, or the
/// four characters of QuickTime.
void Adpcm_Describe(File__Analyze& Container, const Text_String& Codec, size_t Pos);
