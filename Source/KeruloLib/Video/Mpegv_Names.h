/*
 * Turns coded values of MPEG video headers into frame rates and names. Both arrays are indexed by
 * the code itself, so a caller must keep it below 16 or 4; codes behind the last listed rate give
 * 0.
 */
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

// The names of what MPEG video headers code (ISO/IEC 13818-2), which the descriptors of transport streams repeat.

inline constexpr std::array<double, 16> Mpegv_Frame_Rates = {
    0, 24000.0 / 1001, 24, 25, 30000.0 / 1001, 30, 50, 60000.0 / 1001, 60};

inline constexpr std::array<std::u16string_view, 4> Mpegv_Chroma_Formats = {u"", u"4:2:0", u"4:2:2", u"4:4:4"};

/// The name of a profile_and_level_indication: "Main@High 1440".
inline std::u16string Mpegv_Profile_Level_Name(uint8_t Indication)
{
    switch (Indication)
    {
    case 0x82:
        return u"4:2:2@High";
    case 0x85:
        return u"4:2:2@Main";
    case 0x8A:
        return u"Multi-view@High";
    case 0x8B:
        return u"Multi-view@High-1440";
    case 0x8D:
        return u"Multi-view@Main";
    case 0x8E:
        return u"Multi-view@Low";
    default:
        break;
    }
    // Such values have no name here, and the shift below would index past the eight profiles.
    if (Indication & 0x80)
        return {};

    static constexpr std::u16string_view Profiles[] = {
        u"0", u"High", u"Spatial Scalable", u"SNR Scalable", u"Main", u"Simple", u"6", u"7"};
    static constexpr std::u16string_view Levels[] = {u"0", u"1", u"2", u"3", u"High", u"4", u"High 1440", u"5", u"Main",
        u"6", u"Low", u"7", u"8", u"9", u"10", u"11"};
    // 0x5A takes profile 5 and level 10: "Simple@Low".
    return std::u16string(Profiles[Indication >> 4]).append(u"@").append(Levels[Indication & 0x0F]);
}
