#include "KeruloLib/Framework/Channel_Mask.h"

#include <bit>
#include <string_view>

namespace
{
constexpr uint32_t Mask_Lfe = 0x8;
constexpr uint32_t Mask_Inner = 0xC0;

/// Loudspeakers on one side of the listener; other bits of the mask are not told.
constexpr struct
{
    std::string_view Name;
    uint32_t Left;
    uint32_t Centre;
    uint32_t Right;

    constexpr uint32_t All() const { return Left | Centre | Right; }
} Groups[] = {
    {"Front:", 0x1, 0x4 | Mask_Inner, 0x2},
    {", Side:", 0x200, 0, 0x400},
    {", Back:", 0x10, 0x100, 0x20},
};
}

std::string Channel_Mask_Positions(uint32_t Mask, bool Inner_Are_Centres)
{
    if (!Inner_Are_Centres)
        Mask &= ~Mask_Inner;
    std::string Result;
    for (const auto& Group : Groups)
    {
        if (Mask & Group.All())
            Result += Group.Name;
        if (Mask & Group.Left)
            Result += " L";
        for (int Centres = std::popcount(Mask & Group.Centre); Centres; Centres--)
            Result += " C";
        if (Mask & Group.Right)
            Result += " R";
    }
    if (Mask & Mask_Lfe)
        Result += ", LFE";
    return Result;
}

std::string Channel_Mask_Counts(uint32_t Mask, bool Inner_Are_Centres)
{
    if (!Inner_Are_Centres)
        Mask &= ~Mask_Inner;
    std::string Result;
    for (const auto& Group : Groups)
    {
        if (!Result.empty())
            Result += '/';
        Result += static_cast<char>('0' + std::popcount(Mask & Group.All()));
    }
    if (Mask & Mask_Lfe)
        Result += ".1";
    return Result;
}
