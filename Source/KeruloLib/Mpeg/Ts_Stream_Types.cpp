/*
 * Tells format, codec and kind of a stream from its stream_type and the format_identifier of its
 * program. The identifier is first reduced to one of a few registrations, then the table is
 * searched for a row that fits both. The three public functions share this search, and only the
 * one for the kind treats an identifier, TSHV, on its own.
 */
#include "KeruloLib/Mpeg/Ts_Stream_Types.h"

#include "KeruloLib/Framework/Element_Table.h"

#include <array>

namespace
{
/// What a stream_type depends on, where it isn't one of ISO/IEC 13818-1.
enum class Registration : uint8_t
{
    // In a row: valid whatever the program has registered. As the result of Registration_Of: only
    // such rows fit.
    Any,
    Atsc,
    Hdmv,
    // Also stands for a program without a registration, whose identifier is 0.
    Other,
};

struct Type_Row
{
    uint8_t Stream_Type;
    Registration Registered;
    Stream_Kind Kind;
    std::u16string_view Format;
    // May be empty in a row that is otherwise known, so an empty codec doesn't mean an unknown
    // stream_type.
    std::u16string_view Codec;
};

// A stream_type may have one row for each registration, as 0x81 has, but one with a row for Any
// has no other. Keep it so: the search takes the first row that fits, and the order of the rows
// matters as soon as two of them do.
constexpr Type_Row Types[] = {
    {0x01, Registration::Any, Stream_Kind::Video, u"MPEG Video", u"MPEG-1V"},
    {0x02, Registration::Any, Stream_Kind::Video, u"MPEG Video", u"MPEG-2V"},
    {0x03, Registration::Any, Stream_Kind::Audio, u"MPEG Audio", u"MPEG-1A"},
    {0x04, Registration::Any, Stream_Kind::Audio, u"MPEG Audio", u"MPEG-2A"},
    {0x0F, Registration::Any, Stream_Kind::Audio, u"AAC", u"AAC"},
    {0x10, Registration::Any, Stream_Kind::Video, u"MPEG-4 Visual", u"MPEG-4V"},
    {0x11, Registration::Any, Stream_Kind::Audio, u"AAC", u"AAC"},
    {0x1B, Registration::Any, Stream_Kind::Video, u"AVC", u"AVC"},
    {0x1C, Registration::Any, Stream_Kind::Audio, u"AAC", u"AAC"},
    {0x1D, Registration::Any, Stream_Kind::Text, u"Timed Text", u"Text"},
    {0x1E, Registration::Any, Stream_Kind::Video, u"MPEG Video", u"MPEG-2V"},
    {0x1F, Registration::Any, Stream_Kind::Video, u"AVC", u"AVC"},
    {0x20, Registration::Any, Stream_Kind::Video, u"AVC", u"AVC"},
    {0x24, Registration::Any, Stream_Kind::Video, u"HEVC", u"HEVC"},
    {0x42, Registration::Any, Stream_Kind::Video, u"AVS Video", u"AVS Video"},
    {0x81, Registration::Atsc, Stream_Kind::Audio, u"AC-3", u"AC3"},
    {0x82, Registration::Atsc, Stream_Kind::Text, u"Text", u"Text"},
    {0x87, Registration::Atsc, Stream_Kind::Audio, u"E-AC-3", u"AC3+"},
    {0x80, Registration::Hdmv, Stream_Kind::Audio, u"PCM", u"PCM"},
    {0x81, Registration::Hdmv, Stream_Kind::Audio, u"AC-3", u"AC3"},
    {0x82, Registration::Hdmv, Stream_Kind::Audio, u"DTS", u"DTS"},
    {0x83, Registration::Hdmv, Stream_Kind::Audio, u"AC-3", u"AC3+"},
    {0x84, Registration::Hdmv, Stream_Kind::Audio, u"E-AC-3", u""},
    {0x85, Registration::Hdmv, Stream_Kind::Audio, u"DTS", u""},
    {0x86, Registration::Hdmv, Stream_Kind::Audio, u"DTS", u"DTS"},
    {0x90, Registration::Hdmv, Stream_Kind::Text, u"PGS", u"PGS"},
    {0xA1, Registration::Hdmv, Stream_Kind::Audio, u"AC-3", u""},
    {0xA2, Registration::Hdmv, Stream_Kind::Audio, u"DTS", u""},
    {0xEA, Registration::Hdmv, Stream_Kind::Video, u"VC-1", u"VC1"},
    {0x80, Registration::Other, Stream_Kind::Video, u"MPEG Video", u"MPEG-2V"},
    {0x81, Registration::Other, Stream_Kind::Audio, u"AC-3", u"AC3"},
    {0x87, Registration::Other, Stream_Kind::Audio, u"E-AC-3", u"AC3+"},
    {0x88, Registration::Other, Stream_Kind::Video, u"VC-1", u"VC-1"},
    {0xEA, Registration::Other, Stream_Kind::Video, u"VC-1", u"VC-1"},
    {0xD1, Registration::Other, Stream_Kind::Video, u"Dirac", u"Dirac"},
};

// Has to be constexpr, as its results are used as case labels.
constexpr uint32_t Code(Element_Code Text)
{
    return static_cast<uint32_t>(Text.Value);
}

Registration Registration_Of(uint32_t Format_Identifier)
{
    switch (Format_Identifier)
    {
    case Code("CUEI"):
    case Code("GA94"):
    case Code("S14A"):
    case Code("SCTE"):
        return Registration::Atsc;
    case Code("HDMV"):
        return Registration::Hdmv;
    // Leaves just the rows for Any: 0x1B is still AVC, while 0x81 is not found.
    case 0xFFFFFFFF:
        return Registration::Any;
    default:
        return Registration::Other;
    }
}

const Type_Row* Type_Find(uint8_t Stream_Type, uint32_t Format_Identifier)
{
    const auto Registered = Registration_Of(Format_Identifier);
    // For example 0x82 is DTS with HDMV, Text with GA94, and nothing with 0, because Other has no
    // row for it.
    const auto* const Found = std::ranges::find_if(Types, [&](const Type_Row& Row) {
        return Row.Stream_Type == Stream_Type && (Row.Registered == Registration::Any || Row.Registered == Registered);
    });
    // Points into the constant table, so it stays valid; null when no row fits.
    return Found != std::end(Types) ? Found : nullptr;
}
}

std::u16string_view Ts_StreamType_Format(uint8_t Stream_Type, uint32_t Format_Identifier)
{
    const auto* const Type = Type_Find(Stream_Type, Format_Identifier);
    return Type ? Type->Format : std::u16string_view();
}

std::u16string_view Ts_StreamType_Codec(uint8_t Stream_Type, uint32_t Format_Identifier)
{
    const auto* const Type = Type_Find(Stream_Type, Format_Identifier);
    return Type ? Type->Codec : std::u16string_view();
}

Stream_Kind Ts_StreamType_Kind(uint8_t Stream_Type, uint32_t Format_Identifier)
{
    const auto* const Type = Type_Find(Stream_Type, Format_Identifier);
    // With TSHV only the rows for Any give a kind: 0x02 is Video, but a row for Other, such as
    // 0x81, is passed over.
    if (Format_Identifier != Code("TSHV") || (Type && Type->Registered == Registration::Any))
        return Type ? Type->Kind : Stream_Kind::None;
    // Reached with TSHV alone. The same 0xA1 is Audio in a program registered as HDMV.
    return Stream_Type == 0xA0 || Stream_Type == 0xA1 ? Stream_Kind::General : Stream_Kind::None; // DV
}
