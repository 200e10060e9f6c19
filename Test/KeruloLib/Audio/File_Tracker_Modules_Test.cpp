/*
 * Builds the headers of four tracker formats and checks title, version, tempo and stream count.
 * The builders take the one value that a test varies, and the rest stays fixed, so a changed
 * result can be traced to that value. Fields lie at fixed offsets, which is why texts are padded
 * to their full width.
 */
#include "KeruloLib/Audio/File_Tracker_Modules.h"

#include "KeruloLib/Framework/Feed_Help.h"

using namespace std::string_literals;

namespace
{
// Fills up with zeros, but also cuts a text that is longer than Size.
std::string Padded(std::string Text, size_t Size)
{
    Text.resize(Size);
    return Text;
}

std::string Extended_Module(uint16_t Channels)
{
    // The name takes 20 bytes, 12 of text and 8 spaces, and is expected back without the spaces
    // around it. The header size 276 counts from its own field to the end of the table: 4 + 4 + 2
    // + 6 + 2 + 2 + 256.
    return "Extended Module: "s + "  My Song   " + std::string(8, ' ') + "\x1A" + Padded("FastTracker v2.00 ", 20) +
           Bytes_LE(0x0104, 2) + Bytes_LE(276, 4) + Bytes_LE(1, 4) + Bytes_LE(Channels, 2) + Bytes_LE(0, 6) +
           Bytes_LE(6, 2) + Bytes_LE(125, 2) + std::string(256, '\0');
}
}

TEST(File_Tracker_Modules, Module)
{
    // The signature stands at offset 1080; a file of 1083 bytes therefore lacks its last letter.
    const auto Make = [](const std::string& Signature) { return std::string(1080, 'x') + Signature + "patterns"; };
    for (const auto* const Signature : {"M.K.", "M!K!", "4CHN", "6CHN", "FLT8", "8chN", "fLT4"})
        EXPECT_EQ(Feed_Every_Way<File_Module>(Make(Signature)).substr(0, 10), "General 0 ") << Signature;
    Lines_Expect(Feed_Every_Way<File_Module>(Make("M.K.")), {"General 0 Format=Module", "General 0 AudioCount=1"});
    for (const auto& Input : {Make("M.K "), Make("M.K.").substr(0, 1083)})
        EXPECT_EQ(Feed_Every_Way<File_Module>(Input), "");
}

TEST(File_Tracker_Modules, Scream_Tracker)
{
    // The top digit of Created names the program and the others its version: 0x1320 is Scream
    // Tracker 3.20, while 0x2320 belongs to another program and must give no application.
    const auto Make = [](uint16_t Created) {
        return Padded("Second Reality", 28) + "\x1A\x10\0\0"s + Bytes_LE(0, 8) + Bytes_LE(Created, 2) + Bytes_LE(2, 2) +
               "SCRM" + "\x40\x06\x7D"s + std::string(13, '\0');
    };
    const auto Found = Feed_Every_Way<File_ScreamTracker3>(Make(0x1320));
    Lines_Expect(
        Found, {"General 0 Format=Scream Tracker 3", "General 0 Track=Second Reality",
                   "General 0 Encoded_Application=Scream Tracker 3.20", "General 0 BPM=125", "General 0 AudioCount=1"});
    const auto Other = Feed_Every_Way<File_ScreamTracker3>(Make(0x2320));
    EXPECT_EQ(Other.find("Encoded_Application"), Other.npos) << Other;
    // The complete header has 64 bytes.
    EXPECT_EQ(Feed_Every_Way<File_ScreamTracker3>(Make(0x1320).substr(0, 60)), "");
}

TEST(File_Tracker_Modules, Impulse_Tracker)
{
    // Bit 0 of Flags means stereo, so 9 gives two channels and 8 gives one. The versions are
    // hexadecimal digits: 0x0217 reads 2.17.
    const auto Make = [](uint16_t Flags) {
        return "IMPM" + Padded("Song", 26) + std::string(10, '\0') + Bytes_LE(0x0217, 2) + Bytes_LE(0x0200, 2) +
               Bytes_LE(Flags, 2) + std::string(5, '\0') + "\x7D" + std::string(13, '\0');
    };
    Lines_Expect(Feed_Every_Way<File_ImpulseTracker>(Make(9)),
        {"General 0 Format=Impulse Tracker", "General 0 Format_Version=Version 2.00", "General 0 Track=Song",
            "General 0 Encoded_Application=Impulse Tracker 2.17", "General 0 BPM=125", "Audio 0 Channel(s)=2"});
    Lines_Expect(Feed_Every_Way<File_ImpulseTracker>(Make(8)), {"Audio 0 Channel(s)=1"});
}

TEST(File_Tracker_Modules, Extended_Module)
{
    Lines_Expect(Feed_Every_Way<File_ExtendedModule>(Extended_Module(4)),
        {"General 0 Format=Extended Module", "General 0 Format_Version=Version1.04", "General 0 Track=My Song",
            "General 0 Encoded_Application=FastTracker v2.00", "General 0 Tempo=6", "General 0 BPM=125",
            "General 0 AudioCount=4"});
    File_ExtendedModule Parser;
    // The channel count becomes the number of audio streams, and a header can claim 65535 of them;
    // the parser must stop at 256.
    Feed(Parser, Extended_Module(65535));
    EXPECT_EQ(Parser.Stream_Count_Query(Stream_Kind::Audio), 256U);
}
