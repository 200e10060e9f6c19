#pragma once

#include <cstdint>

// By the codes of ATSC A/52, which the descriptors of transport streams use too.

inline constexpr uint32_t Ac3_SamplingRate[4] = {48000, 44100, 32000, 0};               ///< by fscod
inline constexpr uint16_t Ac3_BitRate[32] = {32, 40, 48, 56, 64, 80, 96, 112, 128, 160, ///< in kbit/s, by half of
    192, 224, 256, 320, 384, 448, 512, 576, 640};                                       ///< frmsizecod
inline constexpr uint8_t Ac3_Channels[8] = {2, 1, 2, 3, 3, 4, 4, 5};                    ///< without LFE, by acmod
