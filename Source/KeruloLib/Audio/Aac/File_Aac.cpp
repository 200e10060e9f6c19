/*
 * Describes an AAC track from its codec identifier alone. Buffer_Parse accepts at once, sets
 * format and codec, looks the identifier up in a table for version, profile and extensions, and
 * finishes without reading a byte. Codec_Hint must therefore be set before parsing starts.
 */
#include "KeruloLib/Audio/Aac/File_Aac.h"

#include <algorithm>

namespace
{
struct Codec_Row
{
    std::u16string_view Codec;
    std::u16string_view Version;
    std::u16string_view Profile;
    std::u16string_view Sbr = {};
    std::u16string_view Ps = {};
};

// Identifiers are compared whole, so the order of the rows doesn't matter and "A_AAC/MPEG4/LC/SBR"
// can't end at the shorter LC row.
constexpr Codec_Row Codecs[] = {
    {u"A_AAC/MPEG2/MAIN", u"Version 2", u"Main"},
    {u"A_AAC/MPEG2/LC", u"Version 2", u"LC", u"No"},
    {u"A_AAC/MPEG2/LC/SBR", u"Version 2", u"LC", u"Yes"},
    {u"A_AAC/MPEG2/SSR", u"Version 2", u"SSR"},
    {u"A_AAC/MPEG4/MAIN", u"Version 4", u"Main"},
    {u"A_AAC/MPEG4/LC", u"Version 4", u"LC", u"No"},
    {u"A_AAC/MPEG4/LC/SBR", u"Version 4", u"LC", u"Yes", u"No"},
    {u"A_AAC/MPEG4/LC/SBR/PS", u"Version 4", u"LC", u"Yes", u"Yes"},
    {u"A_AAC/MPEG4/SSR", u"Version 4", u"SSR"},
    {u"A_AAC/MPEG4/LTP", u"Version 4", u"LTP"},
    {u"raac", {}, u"LC"},
    {u"racp", {}, u"LC", u"Yes", u"No"},
};
}

void File_Aac::Buffer_Parse()
{
    Parse_Accept();
    Stream_Create(Stream_Kind::Audio);
    Stream_Field_Set(Audio_Format, u"AAC");
    Stream_Field_Set(Audio_Codec, Codec_Hint.empty() ? Text_String(u"AAC") : Codec_Hint);

    const auto Row = std::ranges::find(Codecs, std::u16string_view(Codec_Hint), &Codec_Row::Codec);
    // An identifier that isn't listed still leaves a stream with format and codec.
    if (Row != std::end(Codecs))
    {
        Stream_Field_Set(Audio_Format_Version, Row->Version);
        Stream_Field_Set(Audio_Format_Profile, Row->Profile);
        if (Row->Sbr == u"Yes")
            Stream_Field_Set(Audio_Format_Settings, u"SBR");
        Stream_Field_Set(Audio_Format_Settings_SBR, Row->Sbr);
        if (Row->Ps == u"Yes")
            Stream_Field_Set(Audio_Format_Settings, u"PS");
        Stream_Field_Set(Audio_Format_Settings_PS, Row->Ps);
    }
    Parse_Finish();
}
