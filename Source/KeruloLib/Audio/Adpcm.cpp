/*
 * Marks an Audio stream as ADPCM with constant bit rate and adds the profile or firm that its
 * codec identifier stands for. An identifier that isn't in the table still gets the general
 * fields.
 */
#include "KeruloLib/Audio/Adpcm.h"

void Adpcm_Describe(File__Analyze& Container, const Text_String& Codec, size_t Pos)
{
    constexpr struct
    {
        std::u16string_view Codec;
        std::u16string_view Profile;
        std::u16string_view Firm;
    } Rows[] = {
        {u"alaw", u"A-Law", u""},
        {u"ulaw", u"U-Law", u""},
        {u"ima4", u"", u"IMA"},
        {u"6", u"A-Law", u""},
        {u"7", u"U-Law", u""},
        {u"102", u"A-Law", u""},
        {u"171", u"U-Law", u"Unisys"},
        {u"172", u"A-Law", u"Unisys"},
    };

    const auto Set = [&](Field_Ref Field, std::u16string_view Value) {
        // An empty cell leaves the container's value alone: "ima4" sets the firm but doesn't touch
        // the profile.
        if (!Value.empty())
            Container.Stream_Field_Set(Pos, Field, Value, Field_Write::Replace);
    };
    Set(Audio_Format, u"ADPCM");
    Set(Audio_Codec, u"ADPCM");
    for (const auto& Row : Rows)
        if (Row.Codec == Codec)
        {
            Set(Audio_Format_Profile, Row.Profile);
            for (const auto Field :
                {Audio_Format_Settings, Audio_Format_Settings_Firm, Audio_Codec_Settings, Audio_Codec_Settings_Firm})
                Set(Field, Row.Firm);
        }
    Set(Audio_BitRate_Mode, u"CBR");
}
