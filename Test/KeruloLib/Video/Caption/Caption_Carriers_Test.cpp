/*
 * Tests the parsers that unwrap captions and picture format data from their carriers. The caption
 * tests build a payload around shared byte pairs, feed it to a fresh parser and compare the Text
 * streams by ID, format and carrier. A stream is expected where a decoder received text, so
 * padding and unusable payloads add none. The last test feeds several payloads to one parser and
 * checks which of them stands.
 */
#include "KeruloLib/Video/Caption/File_Cdp.h"
#include "KeruloLib/Video/Caption/File_DtvccTransport.h"
#include "KeruloLib/Video/Caption/File_Scte20.h"
#include "KeruloLib/Video/File_AfdBarData.h"

#include "KeruloLib/Framework/Feed_Help.h"

namespace
{
using namespace std::string_literals;

/// The Text streams of one payload: "608-1 EIA-608 CDP".
std::string Texts_Show(File__Analyze& Parser, std::string_view Payload)
{
    Feed(Parser, Payload);
    std::string Shown;
    for (size_t Pos = 0; Pos < Parser.Stream_Count_Query(Stream_Kind::Text); Pos++)
        Shown += Parser.Stream_Field_Get(Pos, Text_ID).Utf8_Encode() + " " +
                 Parser.Stream_Field_Get(Pos, Text_Format).Utf8_Encode() + " " +
                 Parser.Stream_Field_Get(Pos, Text_MuxingMode).Utf8_Encode() + "\n";
    return Shown;
}

/// Each pair behind the byte that says whose it is.
std::string Items(char Mark, std::string_view Pairs)
{
    std::string Bytes;
    // Pairs must have an even length. With FC as the mark, 94 29 48 69 becomes FC 94 29 FC 48 69.
    for (size_t Pos = 0; Pos < Pairs.size(); Pos += 2)
        Bytes += Mark + std::string(Pairs.substr(Pos, 2));
    return Bytes;
}

const std::string Line_21 = "\x94\x29Hi"; // direct captioning, then text
const std::string Padding = "\x80\x80\x80\x80";
// The 06 announces a packet of 12 bytes, the six pairs here; FF starts it and FE continues it. 29
// is service 1 with 9 bytes, in which 98 defines a window with six bytes of settings and 41 is the
// letter A.
const std::string Digital = Items('\xFF', "\x06\x29") + Items('\xFE', "\x98\x38\0\0\x01\x1F\0\x41\0\0"s);
}

TEST(Caption_Carriers, Each_Decoder_With_Text_Is_A_Stream)
{
    const auto Atsc = [](const std::string& Data, size_t Count, char Flags = '\x40') {
        File_DtvccTransport Parser(File_DtvccTransport::Carrier::Atsc);
        // The count shares its byte with the flags and has to fit into five bits.
        return Texts_Show(Parser, static_cast<char>(Flags | Count) + "\xFF"s + Data + "\xFF");
    };
    // FC marks the first field and FD the second; F8 is FC without the valid bit.
    EXPECT_EQ(Atsc(Items('\xFC', Line_21) + Items('\xFD', Padding), 4), "608-1 EIA-608 EIA-708\n");
    EXPECT_EQ(Atsc(Items('\xFD', Line_21) + Digital, 8), "608-2 EIA-608 EIA-708\n1 EIA-708 EIA-708\n");
    EXPECT_EQ(Atsc(Items('\xF8', Line_21), 2), "");                         // not valid
    EXPECT_EQ(Atsc(Items('\xFC', Line_21), 2, '\x00'), "");                 // not to be processed
    EXPECT_EQ(Atsc(Items('\xFC', Line_21), 31), "608-1 EIA-608 EIA-708\n"); // cut short

    // On DVD the marks FF and FE tell the two fields apart, while in the ATSC data above they
    // carry digital captions.
    File_DtvccTransport Dvd(File_DtvccTransport::Carrier::Dvd);
    EXPECT_EQ(Texts_Show(Dvd, "\x84" + Items('\xFE', Line_21) + Items('\xFF', Line_21)),
        "DVD-1 EIA-608 DVD-Video\nDVD-2 EIA-608 DVD-Video\n");
    File_DtvccTransport First_Field(File_DtvccTransport::Carrier::Dvd);
    EXPECT_EQ(
        Texts_Show(First_Field, "\x84" + Items('\xFF', Line_21) + Items('\xFE', Padding)), "DVD-1 EIA-608 DVD-Video\n");

    const auto Cdp = [](const std::string& Sections) {
        File_Cdp Parser;
        return Texts_Show(Parser, "\x96\x69\x20\x4F\x43\x00\x01"s + Sections);
    };
    const std::string Time_Code = "\x71\xC0\x80\x00\x00"s;
    // The low five bits behind 72 count the items, 8 in E8 and 2 in E2. The FF before the section
    // has to be skipped.
    EXPECT_EQ(Cdp(Time_Code + "\xFF\x72\xE8" + Items('\xFC', Line_21) + Digital + "\x74\x00\x01\x00"s),
        "608-1 EIA-608 CDP\n1 EIA-708 CDP\n");
    EXPECT_EQ(Cdp("\x75\x02xy\x72\xE2" + Items('\xFD', Line_21)), "608-2 EIA-608 CDP\n");
    EXPECT_EQ(Cdp("\x00\x72\xE2"s + Items('\xFC', Line_21)), "");
}

TEST(Caption_Carriers, Scte20_Follows_The_Fields_Of_The_Picture)
{
    // Two entries of 26 bits: field, then the pair with its last bits first.
    const auto Payload = [](unsigned Field) {
        // Turns the order of the bits round: 0x94 becomes 0x29.
        const auto Reversed = [](uint8_t Byte) {
            uint64_t Bits = 0;
            for (int Bit = 0; Bit < 8; Bit++)
                Bits = Bits << 1 | (Byte >> Bit & 1);
            return Bits;
        };
        // Thirteen bits wait at the start: eight ones and the count 2 in five bits. With two
        // entries and 7 bits of filling they make 72, nine whole bytes.
        uint64_t Bits = 0xFF << 5 | 2;
        std::string Bytes;
        size_t Count = 13;
        const auto Put = [&](uint64_t Value, size_t Size) {
            Bits = Bits << Size | Value;
            for (Count += Size; Count >= 8; Count -= 8)
                Bytes += static_cast<char>(Bits >> (Count - 8));
        };
        for (size_t Pos = 0; Pos < Line_21.size(); Pos += 2)
        {
            Put(Field, 4);
            Put(0, 5);
            Put(Reversed(Line_21[Pos]), 8);
            Put(Reversed(Line_21[Pos + 1]), 8);
            Put(1, 1);
        }
        Put(0, 7);
        return Bytes;
    };
    // Structure 3 is a whole frame, where field 1 is the one shown first: 608-1 if the top field
    // leads, otherwise 608-2. A progressive sequence ignores that order. Structure 2 is a bottom
    // field alone, hence 608-2.
    const struct
    {
        uint8_t Structure;
        bool Progressive;
        bool Top_First;
        unsigned Field;
        const char* Found;
    } Cases[] = {
        {3, false, true, 1, "608-1 EIA-608 SCTE 20\n"},
        {3, false, true, 2, "608-2 EIA-608 SCTE 20\n"},
        {3, false, false, 1, "608-2 EIA-608 SCTE 20\n"},
        {3, false, false, 2, "608-1 EIA-608 SCTE 20\n"},
        {3, true, false, 1, "608-1 EIA-608 SCTE 20\n"},
        {2, false, true, 1, "608-2 EIA-608 SCTE 20\n"},
        {2, false, true, 0, ""},
        {0, false, true, 1, ""},
    };
    for (const auto& Case : Cases)
    {
        SCOPED_TRACE(&Case - Cases);
        File_Scte20 Parser;
        Parser.Picture_Structure = Case.Structure;
        Parser.Progressive_Sequence = Case.Progressive;
        Parser.Top_Field_First = Case.Top_First;
        EXPECT_EQ(Texts_Show(Parser, Payload(Case.Field)), Case.Found);
    }
}

TEST(Caption_Carriers, Active_Format_Keeps_The_Last_Sound_Payload)
{
    // Static, so that the lambda below can use it without a capture.
    static Analysis_Settings Settings;
    Library_Settings::Get().Defaults_Set();
    Library_Settings::Get().Setting_Apply(u"ParseSpeed", u"1");
    const auto Read = [](File_AfdBarData::Carrier Kind, std::initializer_list<std::string_view> Payloads) {
        File_AfdBarData Parser(Kind);
        Parser.Stream_Tables_Attach(&Settings);
        Parser.Input_Open();
        for (const auto Payload : Payloads)
            Parser.Input_Feed(reinterpret_cast<const uint8_t*>(Payload.data()), Payload.size());
        return Parser.Description_Read();
    };
    using Carrier = File_AfdBarData::Carrier;
    // The low four bits of F8 give 8. C1 has its top bit set and the lone 41 lacks its second
    // byte, so neither replaces it.
    EXPECT_EQ(Read(Carrier::Afd, {"\x41\xF8", "\xC1\xF9", "\x41"}).Active_Format, 8);
    // 01 is a sound payload without a format, so it clears the 8.
    EXPECT_EQ(Read(Carrier::Afd, {"\x41\xF8", "\x01"}).Active_Format, std::nullopt);

    // 0x54 holds format 10 in bits 6 to 3 and the wide flag in bit 2. C0 announces top and bottom
    // bars; without their two marker bits C048 is 72 and C1F8 is 504. The second payload lacks
    // those bits in 0048, so the first one stands.
    const auto Bars = Read(Carrier::Ancillary, {"\x54\0\0\xC0\xC0\x48\xC1\xF8"s, "\x54\0\0\xC0\x00\x48\xC1\xF8"s});
    EXPECT_EQ(Bars.Active_Format, 10);
    EXPECT_EQ(Bars.Wide, true);
    EXPECT_EQ(Bars.Top_Bar_End, 72);
    EXPECT_EQ(Bars.Bottom_Bar_Start, 504);
    EXPECT_EQ(Bars.Left_Bar_End, std::nullopt);
}
