#pragma once

#include <array>
#include <cstdint>
#include <string_view>

/// What Flash files call codecs by number.
struct Flash_Codec
{
    std::u16string_view Format;
    std::u16string_view Profile;
    std::u16string_view Codec;
};

inline constexpr std::array<Flash_Codec, 8> Flash_Video_Codecs = {{
    {},
    {},
    {u"H.263", u"", u"Sorenson H263"},
    {u"Screen video", u"", u"Screen video"},
    {u"VP6", u"", u"On2 VP6"},
    {u"VP6", u"Alpha channel", u"On2 VP6 with alpha channel"},
    {u"Screen video 2", u"", u"Screen video 2"},
    {u"AVC", u"", u"AVC"},
}};

inline constexpr std::array<uint16_t, 4> Flash_Sampling_Rates = {5500, 11025, 22050, 44100};

/// Speech has a rate of its own, whatever the header says; 0 for other formats.
constexpr uint16_t Flash_Speech_Rate(uint8_t Sound_Format)
{
    constexpr std::array<uint16_t, 12> Rates = {0, 0, 0, 0, 16000, 8000, 0, 8000, 8000, 0, 0, 16000};
    return Sound_Format < Rates.size() ? Rates[Sound_Format] : 0;
}
