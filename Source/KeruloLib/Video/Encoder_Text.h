#pragma once

#include "TobalLib/Text_String.h"

#include <span>

/// What an encoder writes about itself into the user data of a video stream.
struct Encoder_Text
{
    Text_String Text;              ///< empty: there is none
    std::span<const uint8_t> Rest; ///< what follows it
};

/// Looks for the first text in user data, which may begin with other bytes.
Encoder_Text Encoder_Text_Find(std::span<const uint8_t> Bytes);
