/*
 * Checks File_Latm on an encoded sine tone and on a hand-built frame, by the lines each must give.
 */
#include "KeruloLib/Audio/Aac/File_Latm.h"

#include "KeruloLib/Framework/Feed_Help.h"
#include "Support/Media.h"

#include <sstream>

TEST(File_Latm, Real_Stream)
{
    const auto Path = Media_Make("-f lavfi -i sine=sample_rate=44100 -t 0.5 -ac 2 -c:a aac", "latm");
    std::ostringstream Content;
    Content << std::ifstream(Path, std::ios::binary).rdbuf();
    Lines_Expect(Feed_Every_Way<File_Latm>(Content.str()),
        {"Audio 0 Format=AAC", "Audio 0 Format_Profile=LC", "Audio 0 MuxingMode=LATM", "Audio 0 SamplingRate=44100",
            "Audio 0 Channel(s)=2"});
}

// The 16 among the fields is the configuration's length in bits: 5 + 4 + 4 + 3.
TEST(File_Latm, Configuration_With_Its_Size)
{
    // AAC LC, 48 kHz, stereo.
    const auto Element = Bits_BE({{0, 1}, {1, 1}, {0, 1}, {0, 2}, {0xFF, 8}, {1, 1}, {0, 13}, {0, 2}, {16, 8}, {2, 5},
                             {3, 4}, {2, 4}, {0, 3}}) +
                         std::string(20, '\x55');
    // An 11-bit sync word and a 13-bit length share the first three bytes; Element has 27 bytes,
    // so they are 56 E0 1B.
    const auto Frame = "\x56" + Bytes_BE(0xE000 | Element.size(), 2) + Element;
    Lines_Expect(Feed_Every_Way<File_Latm>(Frame + Frame + Frame + Frame),
        {"Audio 0 SamplingRate=48000", "Audio 0 Channel(s)=2"});
}
