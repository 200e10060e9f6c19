/*
 * Translates the numeric codes of an AVC stream into display names. Each table pairs codes with
 * names, and Avc_Name_Find searches the one it is given, leaving gaps as empty text.
 * Avc_Profile_Name puts a fallback on top of that, and Avc_Level_Name computes its text without a
 * table.
 */
#pragma once

#include "TobalLib/Text_String.h"

#include <algorithm>
#include <span>

// The names of what AVC streams code (ITU-T H.264), which the descriptors of transport streams repeat.

struct Avc_Name
{
    uint8_t Code;
    std::u16string_view Name;
};

// The search goes from the front, so the order is free, but a code must not appear twice: the
// second entry would never be found.
inline constexpr Avc_Name Avc_Profiles[] = {
    {44, u"CAVLC 4:4:4 Intra"},
    {66, u"Baseline"},
    {77, u"Main"},
    {83, u"Scalable Baseline"},
    {86, u"Scalable High"},
    {88, u"Extended"},
    {100, u"High"},
    {110, u"High 10"},
    {118, u"Multiview High"},
    {122, u"High 4:2:2"},
    {128, u"Stereo High"},
    {144, u"High 4:4:4"},
    {244, u"High 4:4:4 Predictive"},
};

inline constexpr Avc_Name Avc_Colour_Primaries[] = {
    {1, u"BT.709-5, BT.1361, IEC 61966-2-4, SMPTE RP177"},
    {4, u"BT.470-6 system M, NTSC, FTC 73.682"},
    {5, u"BT.470-6 System B, BT.470-6 System G, BT.601-6 625, BT.1358 625, BT.1700 625 PAL, BT.1700 625 SECAM"},
    {6, u"BT.601-6 525, BT.1358 525, BT.1700 NTSC, SMPTE 170M"},
    {7, u"SMPTE 240M"},
    {8, u"Generic film"},
};

inline constexpr Avc_Name Avc_Transfers[] = {
    {1, u"BT.709-5, BT.1361"},
    {4, u"BT.470-6 System M, NTSC, FTC 73.682, BT.1700 625 PAL, BT.1700 625 SECAM"},
    {5, u"BT.470-6 System B, BT.470-6 System G"},
    {6, u"BT.601-6 525, BT.601-6 625, BT.1358 525, BT.1358 625, BT.1700 NTSC, SMPTE 170M"},
    {7, u"SMPTE 240M"},
    {8, u"Linear"},
    {9, u"Logarithmic (100:1)"},
    {10, u"Logarithmic (316.22777:1)"},
    {11, u"IEC 61966-2-4"},
    {12, u"BT.1361 extended colour gamut system"},
};

// Code 0 has a name here, so it can't stand for a missing value.
inline constexpr Avc_Name Avc_Matrices[] = {
    {0, u"RGB"},
    {1, u"BT.709-5, BT.1361, IEC 61966-2-4 709, SMPTE RP177"},
    {4, u"FTC 73.682"},
    {5, u"BT.470-6 System B, BT.470-6 System G, BT.601-6 625, BT.1358 625, BT.1700 625 PAL, BT.1700 625 SECAM, IEC "
        u"61966-2-4 601"},
    {6, u"BT.601-6 525, BT.1358 525, BT.1700 NTSC, SMPTE 170M"},
    {7, u"SMPTE 240M"},
    {8, u"YCgCo"},
};

/// Empty when the code has no name.
constexpr std::u16string_view Avc_Name_Find(std::span<const Avc_Name> Names, uint8_t Code)
{
    const auto Found = std::ranges::find(Names, Code, &Avc_Name::Code);
    return Found != Names.end() ? Found->Name : std::u16string_view();
}

constexpr std::u16string_view Avc_Profile_Name(uint8_t Profile)
{
    const auto Name = Avc_Name_Find(Avc_Profiles, Profile);
    // Code 100 gives "High", while 99 isn't in the table and gives "Unknown".
    return Name.empty() ? u"Unknown" : Name;
}

/// A level as it is spoken of: "4.1".
inline Text_String Avc_Level_Name(uint8_t Level)
{
    // Dividing by 10.0 keeps the fraction: 41 gives 4.1, where a whole-number division would give
    // 4.
    return Text_String::Number_Make(Level / 10.0, 1);
}
