#pragma once

#include <cstdint>
#include <span>
#include <string_view>

class File__Analyze;

/// What an attached picture shows, by the numbers of ID3v2, which FLAC and Vorbis comments share; may be empty.
std::u16string_view Picture_Role_Text(uint8_t Role);

/// Adds an attached picture to the General stream.
void Cover_Data_Set(File__Analyze& Parser, std::span<const uint8_t> Picture);
