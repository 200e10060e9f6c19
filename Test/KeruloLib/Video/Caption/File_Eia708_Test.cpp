/*
 * Wraps EIA-708 caption codes into packets, feeds them two bytes at a time and checks the rows of
 * one service's screen and the streams found. Text needs a window, so the screen tests first send
 * a packet with Window_2_Rows, and the codes after it rely on the window and pen position left by
 * that packet. Decode uses a new parser for each call, so nothing of a screen passes from one
 * check to the next.
 */
#include "KeruloLib/Video/Caption/File_Eia708.h"

#include "KeruloLib/Framework/Feed_Help.h"

namespace
{
/// A packet with one service block.
std::string Packet(std::string_view Codes, uint8_t Service = 1)
{
    // Holds the place of the packet's header, which can be written only when the final size is
    // known.
    std::string Bytes(1, '\0');
    // Numbers from 7 on don't fit the three bits of a block header. Nine codes for service 9 give
    // 0xE9 and then 0x09. The size has five bits, so Codes may have at most 31 bytes.
    if (Service >= 7)
        Bytes += static_cast<char>(7 << 5 | Codes.size());
    Bytes += static_cast<char>(Service < 7 ? Service << 5 | Codes.size() : Service);
    Bytes += Codes;
    // The header counts pairs of bytes, so an odd packet gets a zero at its end: CDEFG makes 7
    // bytes, filled up to 8, with a header of 4.
    Bytes.resize((Bytes.size() + 1) / 2 * 2);
    Bytes[0] = static_cast<char>(Bytes.size() / 2);
    return Bytes;
}

struct Decoded
{
    std::string Shown; ///< the rows that hold something: "0:Hello"
    std::string Streams;
};

Decoded Decode(std::initializer_list<std::string> Packets, uint8_t Service = 1, float Aspect = 0)
{
    static Analysis_Settings Settings;
    Library_Settings::Get().Defaults_Set();
    Library_Settings::Get().Setting_Apply(u"ParseSpeed", u"1");
    File_Eia708 Parser;
    Parser.Stream_Tables_Attach(&Settings);
    Parser.Display_Aspect = Aspect;
    Parser.Input_Open();
    for (const auto& Bytes : Packets)
        for (size_t Pos = 0; Pos < Bytes.size(); Pos += 2)
        {
            // Has to be set before each call: true for the first pair of a packet and false for
            // the others, which is how a packet that was cut short can be told from its successor.
            Parser.Packet_Start = !Pos;
            Parser.Input_Feed(reinterpret_cast<const uint8_t*>(&Bytes[Pos]), 2);
        }

    Decoded Result{{}, Streams_Text(Parser)};
    if (const auto* const Screen = Parser.Screen_Read(Service))
        for (size_t Row = 0; Row < Screen->size(); Row++)
            if (Text_String Line = (*Screen)[Row]; !Line.Right_Strip(u' ').empty())
                Result.Shown += std::to_string(Row) + ":" + Line.Utf8_Encode() + "\n";
    return Result;
}

using namespace std::string_literals;
// The suffix keeps the zero bytes; a plain literal would end at the first of them.
const std::string Window_2_Rows = "\x98\x38\x00\x00\x01\x1F\x00"s;
}

TEST(File_Eia708, Codes_Fill_The_Screen)
{
    // Some literals are split because a hex escape would swallow a following C or D. In the last
    // case the text starts in column 30 of 32, so CD fits and E is lost.
    const struct
    {
        std::string Codes;
        const char* Shown;
    } Cases[] = {
        {"A=B\x7F\xE9", "0:AB\xE2\x99\xAA\xC3\xA9\n"},
        {"A\x10\x0A\x10\x0C\x10\x05\x10\x39", "0:ASOE..._\n"},
        {"A\x10\x92\x03xyzB\x10\x18xyzC\x18xyD\x97wxyzE", "0:ABCDE\n"},
        {"AB\x08"
         "C\x08\x08\x08",
            ""},
        {"AB\rC\rD", "0:C\n1:D\n"},
        {"AB\rC\x0E"
         "D",
            "0:AB\n1:D\n"},
        {"AB\x0C"
         "C",
            "0:C\n"},
        {"AB\x92\x01\x05"
         "C",
            "0:AB\n1:     C\n"},
        {"AB\x92\x0F\x3F"
         "C\x08\x0E\rD",
            "1:D\n"},                                         // from a pen outside
        {"AB\x8A\x01\x89\x01", ""},                           // hidden windows lose their text
        {"AB\x8B\x01\x8B\x01", "0:AB\n"},                     // unless they are toggled
        {"AB\x8C\x01"s + "CD", ""},                           // deleted
        {"AB\x88\x01"s + "CD", "0:CD\n"},                     // cleared
        {"AB\x99\x20\x46\xFF\x0F\x3F\x00"s + "CD", "0:AB\n"}, // beside the screen
        {"AB\x99\x20\x46\x96\x0F\x3F\x00"s + "CDE", "0:AB\n14:                              CD\n"},
    };
    for (const auto& Case : Cases)
    {
        SCOPED_TRACE(&Case - Cases);
        const auto Result = Decode({Packet(Window_2_Rows), Packet(Case.Codes)});
        EXPECT_EQ(Result.Shown, Case.Shown);
        EXPECT_NE(Result.Streams.find("Text 0 Format=EIA-708\n"), std::string::npos);
    }
}

TEST(File_Eia708, Packets_Are_Put_Together)
{
    // Text without a window is no caption.
    EXPECT_EQ(Decode({Packet("AB")}).Streams.find("Text"), std::string::npos);

    // A packet that the next one cuts short, and a block that claims more than its packet has.
    const auto Whole = Packet(Window_2_Rows + "AB");
    EXPECT_EQ(Decode({Whole, Packet("CDEFG").substr(0, 4), Packet("H")}).Shown, "0:ABH\n");
    // The block header 0x3F claims 31 bytes for service 1, but the packet of two pairs has just
    // two left, and these are still shown.
    EXPECT_EQ(Decode({Whole, "\x02\x3F"
                             "CD"})
                  .Shown,
        "0:ABCD\n");

    // Damaged packets don't undo what was found.
    const std::string Damaged = "\x04\xE2\xC5\xC5\x23\x98\xFF\xFF";
    EXPECT_NE(Decode({Whole, Damaged, Damaged, Damaged}).Streams.find("EIA-708"), std::string::npos);

    // Services have screens of their own: CD for service 1 leaves that of service 9 as it was. The
    // wide screen after it has more columns: the text starts in column 40 and C falls off.
    EXPECT_EQ(Decode({Packet(Window_2_Rows + "AB", 9), Packet("CD", 1)}, 9).Shown, "0:AB\n");
    EXPECT_EQ(Decode({Packet("\x98\x38\x00\xC8\x01\x1F\x00"s + "ABC")}, 1, 16.0f / 9).Shown,
        "0:                                        AB\n");
}
