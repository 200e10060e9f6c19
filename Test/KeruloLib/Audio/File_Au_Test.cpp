/*
 * Feeds .snd files made from a header and filler to the parser, and checks for each both the lines
 * that must appear and one text that must not.
 */
#include "KeruloLib/Audio/File_Au.h"
#include "KeruloLib/Framework/Feed_Help.h"

TEST(File_Au, Header)
{
    // The header takes 24 bytes, so an offset of 32 leaves room for the eight of "take two". The
    // data size 0xFFFFFFFF means unknown, and the duration follows from the bytes: 32000 / (8000 *
    // 2 channels * 2 bytes) = 1000 ms.
    const auto Header = [](uint32_t Offset, uint32_t Encoding, uint32_t Channels) {
        return ".snd" + Bytes_BE(Offset, 4) + Bytes_BE(0xFFFFFFFF, 4) + Bytes_BE(Encoding, 4) + Bytes_BE(8000, 4) +
               Bytes_BE(Channels, 4);
    };
    const struct
    {
        const char* What;
        std::string Bytes;
        std::initializer_list<const char*> Lines;
        // Must not be empty, since an empty text is found at position 0 of whatever the parser
        // returns.
        const char* Absent;
    } Cases[] = {
        {"a comment", Header(32, 3, 2) + "take two" + std::string(32000, '\0'),
            {"General 0 Comment=take two", "Audio 0 Format=PCM", "Audio 0 Duration=1000", "Audio 0 StreamSize=32000"},
            "Audio 0 none="},
        {"mu-law", Header(24, 1, 1) + std::string(4000, '\0'),
            {"Audio 0 Format=ADPCM", "Audio 0 CodecID=8-bit mu-law", "Audio 0 Duration=500"}, "Comment="},
        {"no channels", Header(24, 3, 0) + std::string(4000, '\0'), {"Audio 0 Channel(s)=0"}, "Duration="},
        {"audio behind the end", Header(0xFFFFFFF0, 3, 1) + std::string(4000, '\0'), {"Audio 0 Format=PCM"},
            "Duration="},
    };
    for (const auto& [What, Bytes, Lines, Absent] : Cases)
    {
        const auto Found = Feed_Every_Way<File_Au>(Bytes);
        for (const std::string Line : Lines)
            EXPECT_NE(Found.find(Line + "\n"), std::string::npos) << What << ": " << Line << "\nin\n" << Found;
        EXPECT_EQ(Found.find(Absent), std::string::npos) << What << "\n" << Found;
    }
}
