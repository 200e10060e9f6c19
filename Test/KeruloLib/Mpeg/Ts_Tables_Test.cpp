/*
 * Checks the lookups and text decoders that the descriptor parsing rests on, each called directly
 * with its input, and one program stream map that goes through File_Mpeg_Psi itself. The lookups
 * answer a value that they don't know with an empty or a reserved name, so many cases sit at the
 * edges and in the gaps of the tables. The two text decoders differ on broken input:
 * Dvb_Text_Decode returns what it can, Atsc_Text_Decode returns no value.
 */
#include "KeruloLib/Mpeg/File_Mpeg_Psi.h"
#include "KeruloLib/Mpeg/Mpeg_Descriptor_Names.h"
#include "KeruloLib/Mpeg/Ts_Stream_Types.h"

#include "KeruloLib/Framework/Feed_Help.h"

namespace
{
// Packs four ASCII letters with the first one highest, as a registration descriptor carries them:
// "HDMV" gives 0x48444D56. The array of 5 counts the terminator, so a text of another length
// doesn't compile.
constexpr uint32_t Identifier(const char (&Text)[5])
{
    return static_cast<uint32_t>(Text[0]) << 24 | static_cast<uint32_t>(Text[1]) << 16 |
           static_cast<uint32_t>(Text[2]) << 8 | static_cast<uint32_t>(Text[3]);
}
}

TEST(Ts_Stream_Types, Depend_On_The_Registration)
{
    // Type 0x80 shows the rule: MPEG-2 video without a registration, PCM under HDMV, and nothing
    // under an identifier that gives it no meaning. Standard types such as 0x1B and 0x02 keep
    // theirs under a registration. Format and kind are looked up apart, so 0x88 under TSHV has a
    // format but no kind.
    const struct
    {
        uint8_t Stream_Type;
        uint32_t Format_Identifier;
        std::u16string_view Format;
        std::u16string_view Codec;
        Stream_Kind Kind;
    } Cases[] = {
        {0x1B, Identifier("HDMV"), u"AVC", u"AVC", Stream_Kind::Video},
        {0x24, 0, u"HEVC", u"HEVC", Stream_Kind::Video},
        {0x06, 0, u"", u"", Stream_Kind::None},
        {0x81, Identifier("GA94"), u"AC-3", u"AC3", Stream_Kind::Audio},
        {0x80, Identifier("GA94"), u"", u"", Stream_Kind::None},
        {0x80, 0, u"MPEG Video", u"MPEG-2V", Stream_Kind::Video},
        {0x80, Identifier("HDMV"), u"PCM", u"PCM", Stream_Kind::Audio},
        {0x80, 0xFFFFFFFF, u"", u"", Stream_Kind::None},
        {0xA0, Identifier("TSHV"), u"", u"", Stream_Kind::General},
        {0x88, Identifier("TSHV"), u"VC-1", u"VC-1", Stream_Kind::None},
        {0x02, Identifier("TSHV"), u"MPEG Video", u"MPEG-2V", Stream_Kind::Video},
    };
    for (const auto& Case : Cases)
    {
        // The type is converted to int because a uint8_t would be printed as a character.
        SCOPED_TRACE(testing::Message() << int(Case.Stream_Type) << " " << Case.Format_Identifier);
        EXPECT_EQ(Ts_StreamType_Format(Case.Stream_Type, Case.Format_Identifier), Case.Format);
        EXPECT_EQ(Ts_StreamType_Codec(Case.Stream_Type, Case.Format_Identifier), Case.Codec);
        EXPECT_EQ(Ts_StreamType_Kind(Case.Stream_Type, Case.Format_Identifier), Case.Kind);
    }
}

TEST(Mpeg_Descriptor_Names, Cover_The_Gaps_Of_The_Tables)
{
    // A gap may lie inside a known group, as genre 4 with 12, or be a whole group, as 13. Service
    // type 0xFF is reserved although 0x80 is user defined.
    const std::pair<std::u16string_view, std::u16string_view> Cases[] = {
        {Dvb_Content_Genre(4, 15), u"user defined"},
        {Dvb_Content_Genre(4, 12), u"reserved for future use"},
        {Dvb_Content_Genre(2, 5), u"reserved for future use"},
        {Dvb_Content_Genre(0, 7), u"undefined"},
        {Dvb_Content_Genre(13, 2), u"reserved for future use"},
        {Dvb_Service_Type_Name(0x1B), u"advanced codec HD NVOD reference"},
        {Dvb_Service_Type_Name(0x80), u"user defined"},
        {Dvb_Service_Type_Name(0xFF), u"reserved for future use"},
        {Dvb_Original_Network_Name(0x0000), u""},
        {Dvb_Original_Network_Name(0x00A3), u"News Datacom"},
        {Dvb_Original_Network_Name(0x00CE), u""},
        {Dvb_Original_Network_Name(0xFBFE), u"TPS"},
        {Dvb_Original_Network_Name(0xFFFF), u""},
        {Mpeg_Registration_Format(Identifier("DTS2")), u"DTS"},
        {Mpeg_Registration_Format(Identifier("ABCD")), u""},
    };
    for (const auto& [Found, Expected] : Cases)
        EXPECT_EQ(Found, Expected);
    EXPECT_EQ(Mpeg4_Audio_Profile_Level_Name(0x29), u"Synthesis@L2");
    EXPECT_EQ(Mpeg4_Audio_Profile_Level_Name(0x14), u"");
}

TEST(Dvb_Text, Is_Decoded_By_Its_Character_Table)
{
    using namespace std::string_view_literals;
    // The sv suffix keeps the zero bytes, at which a plain literal would end. A first byte below
    // 0x20 selects the table; without one, valid UTF-8 is taken as such and other bytes fall back
    // to Latin letters. The emphasis marks 0x86 and 0x87 vanish, 0x8A becomes a space, and a
    // selector cut short gives an empty text.
    const std::pair<std::string_view, std::u16string_view> Cases[] = {
        {""sv, u""}, {"Arte"sv, u"Arte"},
        {"\x10\x00\x02\xA3\xF3\x64\xBC"sv, u"\u0141\u00F3d\u017A"}, // Central European
        {"\x03\xC5\xD1\xD4\xAE"sv, u"\u0395\u03A1\u03A4\uFFFD"},    // Greek, and a byte that it leaves undefined
        {"\x05\x86\xC4\x87\x8A\x41"sv, u"\u00C4 A"},                // emphasised, and a line end
        {"\x11\x04\x1F\x00\x31"sv, u"\u041F1"}, {"\x15\xC4\x8D"sv, u"\u010D"}, {"\x10\x00"sv, u""},
        {"\x86ZDF\x87"sv, u"ZDF"}, {"M\xFCnchen\0"sv, u"M\u00FCnchen"}, {"\u010CT"sv, u"\u010CT"},
        {"\x13\xD6\xD0\xB9\xFA"sv, u"\u4E2D\u56FD"}, {"\x12\xC7\xD1"sv, u"\uD55C"},
        {"\x14Text"sv, u"Text"}, // a table that isn't known
    };
    for (const auto& [Bytes, Expected] : Cases)
        EXPECT_EQ(Dvb_Text_Decode(Bytes), Expected);
}

TEST(Atsc_Text, Joins_Its_Strings)
{
    using namespace std::string_literals;
    const auto Decode = [](const std::string& Bytes) {
        return Atsc_Text_Decode({reinterpret_cast<const uint8_t*>(Bytes.data()), Bytes.size()});
    };
    // Two strings of two segments each. The blank segment after "Hi" leaves no trace, mode 0x3F
    // holds UTF-16, and the last segment is compressed and has no bytes.
    const auto Two = "\x02"
                     "eng\x02\x00\x00\x02Hi\x00\x00\x01 "
                     "fre\x02\x00\x3F\x02\x00\xE9\x01\x00\x00"s;
    EXPECT_EQ(Decode(Two), u"en:Hi - fr:\u00E9 - (Compressed)");
    // A count of zero strings is a complete text and gives an empty one, unlike the cut texts
    // below, which give no value.
    EXPECT_EQ(Decode("\0"s), u"");
    EXPECT_EQ(Decode("\x01"
                     "eng\x01\x00\x3E\x01x"s),
        u"en:(Encoded with mode=0x3E)");
    // Even the longest prefix is incomplete: it lacks just the final zero, the length of the empty
    // last segment.
    for (size_t Size = 0; Size < Two.size(); Size++)
        EXPECT_EQ(Decode(Two.substr(0, Size)), std::nullopt) << Size;
}

TEST(File_Mpeg_Psi, Reads_The_Map_Of_A_Program_Stream)
{
    // The 4 + 6 bytes of the stream map are an entry for 0xE0 without descriptors and one for 0xC0
    // with an empty descriptor of two bytes. The checksum is zero, and the map is read all the
    // same.
    const auto Map = Bytes_BE(0xE1FF, 2) + Bytes_BE(2, 2) + "\x05" + Bytes_BE(0, 1) + Bytes_BE(4 + 6, 2) +
                     Bytes_BE(0x1BE00000, 4) + Bytes_BE(0x0FC00002, 4) + Bytes_BE(0x0500, 2) + Bytes_BE(0, 4);
    // Streams are numbered by a one-byte id here, so 256 records are enough.
    Ts_Shared_State State(256);
    File_Mpeg_Psi Parser;
    // Has to be set before Feed, as the bytes have the layout of a program stream map and not of a
    // table section.
    Parser.From_Transport_Stream = false;
    Parser.Shared_State = &State;
    Feed(Parser, Map);
    EXPECT_TRUE(Parser.Section_Was_Read());
    EXPECT_EQ(State.Pids[0xE0].Stream_Type, 0x1B);
    EXPECT_EQ(State.Pids[0xC0].Stream_Type, 0x0F);
}
