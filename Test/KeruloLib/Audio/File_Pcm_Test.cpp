/*
 * Checks PCM streams whose description comes from the container: from the codec name, from a
 * resolution hint, or from a few header bytes in front of the sound. A parser gets its hints
 * before it is fed, so this test creates one for each case.
 */
#include "KeruloLib/Audio/File_Pcm.h"
#include "KeruloLib/Framework/Feed_Help.h"

using namespace std::string_literals;

TEST(File_Pcm, Described_By_Its_Container)
{
    // The VOB byte 0x91 packs 24 bits, 96000 Hz and two channels: 2 * 96000 * 24 = 4608000 bit/s.
    // In M2TS an odd number of channels is padded to an even one, so mono has the 1536000 bit/s of
    // stereo, and five channels have the rate of six.
    const struct
    {
        const char16_t* Codec;
        std::string Payload;
        std::initializer_list<const char*> Lines;
        // Zero where the case gives no resolution; for codec 1 it decides the sign, as 8 bits are
        // unsigned and 16 signed.
        uint8_t Resolution = 0;
    } Cases[] = {
        {u"1", "", {"Format=PCM", "Format_Settings=Little / Signed", "BitRate_Mode=CBR"}, 16},
        {u"1", "", {"Format_Settings=Little / Unsigned"}, 8},
        {u"45", "", {"Format_Settings=Microsoft / G.726", "Format_Settings_ITU=G.726"}},
        {u"in24", "", {"Format_Settings=Big / Signed", "Resolution=24"}},
        {u"SOWT", "", {"Format=PCM"}},
        {u"VOB", "\1\0\4\0\5\x80"s,
            {"Channel(s)=6", "SamplingRate=48000", "BitRate=4608000", "ChannelPositions=Front: L C R, Side: L R, LFE",
                "Resolution=16"}},
        {u"VOB", "\1\0\4\0\x91\x80"s, {"SamplingRate=96000", "BitRate=4608000", "Resolution=24"}},
        {u"M2TS", "\0\0\x31\x40"s, {"Channel(s)=2", "BitRate=1536000", "Resolution=16"}},
        {u"M2TS", "\0\0\x11\x40"s, {"Channel(s)=1", "BitRate=1536000", "ChannelPositions=Front: C"}},
        {u"M2TS", "\0\0\x71\x40"s, {"Channel(s)=4", "ChannelPositions=Front: L R, Side: L R"}},
        {u"M2TS", "\0\0\x81\x40"s, {"Channel(s)=5", "BitRate=4608000"}},
        {u"M2TS", "\0\0\x2F\xC0"s, {"Channel(s)=0", "SamplingRate=0"}},
    };
    for (const auto& [Codec, Payload, Lines, Resolution] : Cases)
    {
        File_Pcm Parser;
        Parser.Codec_Hint = Codec;
        Parser.Resolution_Hint = Resolution;
        const auto Found = Feed(Parser, Payload);
        for (const std::string Line : Lines)
            EXPECT_NE(Found.find("Audio 0 " + Line + "\n"), std::string::npos) << Line << "\nin\n" << Found;
    }
}
