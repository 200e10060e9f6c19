#pragma once

#include "KeruloLib/Settings/Stream_Field.h"

// What the stream_type of a program map entry means, which depends on the format_identifier that the program has
// registered (0 without). Texts are empty and the kind is None where it says nothing.

std::u16string_view Ts_StreamType_Format(uint8_t Stream_Type, uint32_t Format_Identifier);
std::u16string_view Ts_StreamType_Codec(uint8_t Stream_Type, uint32_t Format_Identifier);
/// General for a PID that describes the whole file.
Stream_Kind Ts_StreamType_Kind(uint8_t Stream_Type, uint32_t Format_Identifier);
