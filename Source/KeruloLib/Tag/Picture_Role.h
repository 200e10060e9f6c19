#pragma once

#include <cstdint>
#include <string_view>

/// What an attached picture shows, by the numbers of ID3v2, which FLAC and Vorbis comments share; may be empty.
std::u16string_view Picture_Role_Text(uint8_t Role);
