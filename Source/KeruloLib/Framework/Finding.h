#pragma once

#include "KeruloLib/Settings/Stream_Field.h"

#include <algorithm>
#include <concepts>
#include <span>

/// The name of a field outside the tables, by which the library tells what it found out itself. Only a name that is
/// listed here compiles, and no tag can fill a field of that name.
class Finding
{
public:
    template<std::convertible_to<std::u16string_view> Text>
    consteval Finding(const Text& Field)
        : Name(Field)
        , Is_Hidden(Is_Among(Hidden, Name))
    {
        if (!Is_Hidden && !Is_Among(Shown, Name))
            throw "a finding that isn't listed";
    }

    /// A tag of the whole file may have the name of what its streams show, such as "Source". The program cuts reports
    /// where a name begins like those of the statistics.
    static constexpr bool Is_Named(Stream_Kind Kind, std::u16string_view Field)
    {
        return Field.starts_with(u"Errors_Stats") || Is_Among(Hidden, Field) ||
               (Kind != Stream_Kind::General && Is_Among(Shown, Field));
    }

    std::u16string_view Name;
    bool Is_Hidden; ///< from the default report

private:
    static constexpr bool Is_Among(std::span<const std::u16string_view> Names, std::u16string_view Field)
    {
        return std::ranges::find(Names, Field) != Names.end();
    }

    static constexpr std::u16string_view Hidden[] = {
        u"Errors_Stats",
        u"Errors_Stats_03",
        u"Errors_Stats_05",
        u"Errors_Stats_09",
        u"Errors_Stats_10",
        u"Errors_Stats_Begin",
        u"Errors_Stats_End",
        u"Errors_Stats_End_03",
        u"Errors_Stats_End_05",
        u"FrameCount_Speed",
        u"Read_Failure",
        u"Source_DvTracks",
        u"compr",
        u"compr/String",
        u"data_partitioned",
        u"dialnorm",
        u"dialnorm/String",
        u"dynrng",
        u"dynrng/String",
        u"reversible_vlc",
    };
    static constexpr std::u16string_view Shown[] = {
        u"Alarm event",
        u"Pan / Tilt / Zoom / Status",
        u"Source",
        u"Source_Info",
        u"colour_primaries",
        u"matrix_coefficients",
        u"transfer_characteristics",
    };
};
