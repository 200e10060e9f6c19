/*
 * Finds the format for a coding label by looking up its last eight bytes in a table of inclusive
 * ranges. The ranges don't overlap, so the order of the rows has no effect.
 */
#include "KeruloLib/Mxf/Mxf_Set.h"

namespace
{
constexpr uint64_t Label_Begin = 0x060E2B34040101; ///< behind it stands the version of the registry

constexpr struct
{
    uint64_t First; ///< the last eight bytes of the labels
    uint64_t Last;
    Mxf_Coding Coding;
} Codings[] = {
    {0x0401020101000000, 0x0401020102FFFFFF, {u"YUV", u""}},
    {0x040102017F000000, 0x040102017F000000, {u"RV24", u""}},
    {0x0401020201010000, 0x04010202010FFFFF, {u"MPEG Video", u"Version 2"}},
    {0x0401020201200000, 0x04010202012FFFFF, {u"MPEG-4 Visual", u""}},
    {0x0401020201310000, 0x04010202013FFFFF, {u"AVC", u""}},
    {0x0401020202000000, 0x0401020202FFFFFF, {u"DV", u""}},
    {0x0401020203010000, 0x040102020301FFFF, {u"M-JPEG 2000", u""}},
    {0x0401020203060000, 0x040102020306FFFF, {u"ProRes", u""}},
    {0x0401020271000000, 0x0401020271FFFFFF, {u"VC-3", u""}},
    {0x040202017F000000, 0x040202017F000000, {u"PCM", u""}},
    {0x0402020203010100, 0x0402020203010100, {u"A-law", u""}},
};
}

Mxf_Coding Mxf_Coding_Find(UInt128 Label)
{
    // The shift drops the version byte, so labels of any registry version match. A low half of
    // 0x0401020202010100 then falls in the range of DV.
    if (Label.High >> 8 == Label_Begin)
        for (const auto& Row : Codings)
            if (Label.Low >= Row.First && Label.Low <= Row.Last)
                return Row.Coding;
    return {};
}
