/*
 * Turns the numbers of AAC headers into names and stream fields. Two tables, indexed by object
 * type and by channel configuration, supply the words, and Describe writes them to the parser's
 * current audio stream. Aac_Program_Config::Read takes a program config element bit by bit from a
 * reader, and Positions and Counts put its channel groups into words.
 */
#include "KeruloLib/Audio/Aac/Aac_Stream.h"

#include <algorithm>

namespace
{
// The index is the object type, so unnamed types need their empty rows to keep the later ones in
// place. Row 0 also serves types beyond the table.
constexpr Mpeg4_Audio_Names Names[] = {
    {},
    {u"AAC", u"Main", u"A_AAC/MPEG4/MAIN"},
    {u"AAC", u"LC", u"A_AAC/MPEG4/LC"},
    {u"AAC", u"SSR", u"A_AAC/MPEG4/SSR"},
    {u"AAC", u"LTP", u"A_AAC/MPEG4/LTP"},
    {u"SBR", {}, u"SBR"},
    {u"AAC Scalable", {}, u"AAC Scalable"},
    {u"TwinVQ", {}, u"TwinVQ"},
    {u"CELP", {}, u"CELP"},
    {u"HVXC", {}, u"HVXC"},
    {},
    {},
    {u"TTSI", {}, u"TTSI"},
    {u"Main synthetic", {}, u"Main synthetic"},
    {u"Wavetable synthesis", {}, u"Wavetable synthesis"},
    {u"General MIDI", {}, u"General MIDI"},
    {u"Algorithmic Synthesis and Audio FX", {}, u"Algorithmic Synthesis and Audio FX"},
    {u"ER AAC", u"LC", u"ER AAC LC"},
    {},
    {u"ER AAC", u"LTP", u"ER AAC LTP"},
    {u"ER AAC", {}, u"ER AAC Scalable"},
    {u"ER TwinVQ", {}, u"ER TwinVQ"},
    {u"ER BSAC", {}, u"ER BSAC"},
    {u"ER AAC LD", {}, u"ER AAC LD"},
    {u"ER CELP", {}, u"ER CELP"},
    {u"ER HVXC", {}, u"ER HVXC"},
    {u"ER HILN", {}, u"ER HILN"},
    {u"ER Parametric", {}, u"ER Parametric"},
    {u"SSC", {}, u"SSC"},
    {u"ParametricStereo", {}, u"PS"},
    {},
    {{}, {}, u"(escape)"},
    {u"Layer-1", {}, u"Layer-1"},
    {u"Layer-2", {}, u"Layer-2"},
    {u"Layer-3", {}, u"Layer-3"},
    {u"DST", {}, u"DST"},
    {u"ALS", {}, u"ALS"},
    {u"SLS", {}, u"SLS"},
    {u"SLS non-core", {}, u"SLS non-core"},
    {u"ER AAC ELD", {}, u"ER AAC ELD"},
    {u"SMR Simple", {}, u"SMR Simple"},
    {u"SMR Main", {}, u"SMR Main"},
};
// A row lost or added would shift the names of the types after it.
static_assert(std::size(Names) == 42);

/// By the channel configuration.
constexpr struct
{
    // Zero marks a configuration without a fixed layout, for which Describe sets no channel
    // fields. The count isn't always the index: configuration 7 has 8 channels.
    uint8_t Count;
    std::u16string_view Positions;
    std::u16string_view Counts;
} Channels[16] = {
    {},
    {1, u"Front: C", u"1/0/0"},
    {2, u"Front: L R", u"2/0/0"},
    {3, u"Front: L C R", u"3/0/0"},
    {4, u"Front: L C R, Side: C", u"3/1/0"},
    {5, u"Front: L C R, Side: L R", u"3/2/0"},
    {6, u"Front: L C R, Side: L R, LFE", u"3/2/0.1"},
    {8, u"Front: L C R, Side: L R, Back: L R, LFE", u"3/2/2.1"},
    {},
    {},
    {},
    {7, u"Front: L C R, Side: L R, Back: C, LFE", u"3/2/1.1"},
    {8, u"Front: L C R, Side: L R, Back: L R, LFE", u"3/2/2.1"},
    {24, {}, {}},
    {8, u"Front: L C R, Side: L R, High: L R, LFE", u"3/2/2.1"},
};

/// The channels of one to three loudspeakers have names.
Text_String Group_Text(std::u16string_view Name, size_t Count)
{
    // The index is the count, so 2 gives "Front: L R", while 5 lies beyond the table and gives
    // "Front: 5".
    constexpr std::u16string_view Loudspeakers[] = {{}, u"C", u"L R", u"L C R"};
    const auto Text =
        Count < std::size(Loudspeakers) ? Text_String(Loudspeakers[Count]) : Text_String::Number_Make(Count);
    return Text_String(Name) + u": " + Text;
}
}

// An unknown type gets the empty names of row 0, and the reference stays valid as the table is
// static.
const Mpeg4_Audio_Names& Mpeg4_Audio_Names_Of(uint8_t Object_Type)
{
    return Names[Object_Type < std::size(Names) ? Object_Type : 0];
}

// The plain values are written first, and those for SBR and PS then replace what they contradict.
// An audio stream must exist by then.
void Aac_Stream::Describe(File__Analyze& Parser) const
{
    constexpr auto Replace = Field_Write::Replace;
    const auto& [Format, Profile, Codec] = Mpeg4_Audio_Names_Of(Object_Type);
    Parser.Stream_Field_Set(Audio_Format, Format);
    Parser.Stream_Field_Set(Audio_Format_Version, Is_Mpeg2 ? u"Version 2" : u"Version 4");
    Parser.Stream_Field_Set(Audio_Format_Profile, Profile);
    if (Object_Type == 2)
        Parser.Stream_Field_Set(Audio_Format_Settings_SBR, u"No");
    // Type 2 with both extensions gives "A_AAC/MPEG4/LC/SBR/PS".
    Parser.Stream_Field_Set(Audio_Codec, Text_String(Codec) + (Sbr ? u"/SBR" : u"") + (Ps ? u"/PS" : u""));
    Parser.Stream_Field_Set(Audio_SamplingRate, Sampling_Rate);
    // The mask keeps the index within the 16 rows.
    if (const auto& Layout = Channels[Channel_Configuration & 15]; Layout.Count)
    {
        Parser.Stream_Field_Set(Audio_Channel_s_, Layout.Count);
        Parser.Stream_Field_Set(Audio_ChannelPositions, Layout.Positions);
        Parser.Stream_Field_Set(Audio_ChannelPositions_String2, Layout.Counts);
    }
    if (Sbr)
    {
        Parser.Stream_Field_Set(Audio_Format_Settings, u"SBR");
        Parser.Stream_Field_Set(Audio_Format_Settings_SBR, u"Yes", Replace);
        Parser.Stream_Field_Set(Audio_Format_Settings_PS, u"No");
    }
    if (Ps)
    {
        // Parametric stereo makes two channels out of one coded channel, so the count and
        // positions from the table no longer hold.
        Parser.Stream_Field_Set(Audio_Channel_s_, 2, Replace);
        Parser.Stream_Field_Set(Audio_Format_Settings, u"PS");
        Parser.Stream_Field_Set(Audio_Format_Settings_PS, u"Yes", Replace);
        Parser.Stream_Field_Set(Audio_ChannelPositions, u"Front: L R", Replace);
    }
}

// Three front channels, two at the side and one LFE give "Front: L C R, Side: L R, LFE"; with two
// LFE channels the end is "LFE= 2".
Text_String Aac_Program_Config::Positions() const
{
    auto Text = Front ? Group_Text(u"Front", Front) : Text_String();
    if (Side)
        Text += u", " + Group_Text(u"Side", Side);
    if (Back)
        Text += u", " + Group_Text(u"Back", Back);
    if (Lfe)
        Text += Lfe == 1 ? Text_String(u", LFE") : u", LFE= " + Text_String::Number_Make(Lfe);
    return Text;
}

// The same three, two and one give "3/2/0.1".
Text_String Aac_Program_Config::Counts() const
{
    const auto Number = [](size_t Value) { return Text_String::Number_Make(Value); };
    return Number(Front) + u"/" + Number(Side) + u"/" + Number(Back) + (Lfe ? u".1" : u"");
}

// The fields have no markers between them, so each must be read or skipped in this order; one
// wrong width would shift all that follow. The element counts come first, and the lists they
// measure come later.
Aac_Program_Config Aac_Program_Config::Read(BitStream& Bits)
{
    Aac_Program_Config Config;
    Bits.Bits_Discard(4); // instance tag
    // The two bits hold 0 to 3 and the MPEG-4 types begin at 1, so 1 becomes 2, which is LC.
    Config.Object_Type = static_cast<uint8_t>(Bits.Bits_Read(2) + 1);
    Config.Sampling_Index = static_cast<uint8_t>(Bits.Bits_Read(4));
    const auto Front_Elements = Bits.Bits_Read(4);
    const auto Side_Elements = Bits.Bits_Read(4);
    const auto Back_Elements = Bits.Bits_Read(4);
    Config.Lfe = Bits.Bits_Read(2);
    const auto Data_Elements = Bits.Bits_Read(3);
    const auto Coupling_Elements = Bits.Bits_Read(4);
    // Each mixdown has a flag of its own, and its bits are there only if the flag is set.
    for (const size_t Mixdown_Bits : {4, 4, 3}) // mono, stereo, matrix
        if (Bits.Bits_Read(1))
            Bits.Bits_Discard(Mixdown_Bits);

    // An element takes five bits, a pair flag and a tag of four. A single one and a pair thus make
    // three channels out of ten bits.
    const auto Group_Read = [&Bits](size_t Elements) {
        size_t Group_Channels = 0;
        while (Elements--)
        {
            Group_Channels += Bits.Bits_Read(1) ? 2 : 1; // a pair or a single one
            Bits.Bits_Discard(4);
        }
        return Group_Channels;
    };
    Config.Front = Group_Read(Front_Elements);
    Config.Side = Group_Read(Side_Elements);
    Config.Back = Group_Read(Back_Elements);
    // These elements have a tag but no pair flag.
    Bits.Bits_Discard(4 * (Config.Lfe + Data_Elements));
    Bits.Bits_Discard(5 * Coupling_Elements);

    // The comment's length byte begins on a whole byte. It allows up to 255 characters, and zero
    // leaves the comment empty.
    Bits.Byte_Boundary_Align();
    std::string Comment(Bits.Bits_Read(8), '\0');
    for (auto& Char : Comment)
        Char = static_cast<char>(Bits.Bits_Read(8));
    Config.Comment.Local_Assign_Sized(Comment.data(), Comment.size());
    return Config;
}
