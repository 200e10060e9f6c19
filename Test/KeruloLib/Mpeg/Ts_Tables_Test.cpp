#include "KeruloLib/Mpeg/File_Mpeg_Psi.h"
#include "KeruloLib/Mpeg/Ts_Stream_Types.h"

#include "KeruloLib/Framework/Feed_Help.h"

namespace
{
constexpr uint32_t Identifier(const char (&Text)[5])
{
    return static_cast<uint32_t>(Text[0]) << 24 | static_cast<uint32_t>(Text[1]) << 16 |
           static_cast<uint32_t>(Text[2]) << 8 | static_cast<uint32_t>(Text[3]);
}
}

TEST(Ts_Stream_Types, Depend_On_The_Registration)
{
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
        SCOPED_TRACE(testing::Message() << int(Case.Stream_Type) << " " << Case.Format_Identifier);
        EXPECT_EQ(Ts_StreamType_Format(Case.Stream_Type, Case.Format_Identifier), Case.Format);
        EXPECT_EQ(Ts_StreamType_Codec(Case.Stream_Type, Case.Format_Identifier), Case.Codec);
        EXPECT_EQ(Ts_StreamType_Kind(Case.Stream_Type, Case.Format_Identifier), Case.Kind);
    }
}

TEST(File_Mpeg_Psi, Reads_The_Map_Of_A_Program_Stream)
{
    const auto Map = Bytes_BE(0xE1FF, 2) + Bytes_BE(2, 2) + "\x05" + Bytes_BE(0, 1) + Bytes_BE(4 + 6, 2) +
                     Bytes_BE(0x1BE00000, 4) + Bytes_BE(0x0FC00002, 4) + Bytes_BE(0x0500, 2) + Bytes_BE(0, 4);
    Ts_Shared_State State(256);
    File_Mpeg_Psi Parser;
    Parser.From_Transport_Stream = false;
    Parser.Shared_State = &State;
    Feed(Parser, Map);
    EXPECT_TRUE(Parser.Section_Was_Read());
    EXPECT_EQ(State.Pids[0xE0].Stream_Type, 0x1B);
    EXPECT_EQ(State.Pids[0xC0].Stream_Type, 0x0F);
}
