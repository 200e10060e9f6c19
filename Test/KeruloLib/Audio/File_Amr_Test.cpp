/*
 * Builds small AMR and TwinVQ files in memory, feeds them to the parsers and looks for lines of
 * the form "kind index field=value" in the text that comes back. The AMR cases mix frames of
 * different sizes, so the expected bit rates follow from the bytes and the playing time together.
 * The TwinVQ case nests its fields in chunks with a size in front.
 */
#include "KeruloLib/Audio/File_Amr.h"
#include "KeruloLib/Audio/File_TwinVQ.h"
#include "KeruloLib/Framework/Feed_Help.h"

using namespace std::string_literals;

TEST(File_Amr, Files)
{
    // Size includes the header byte, so it must be at least 1: with 0, Size - 1 would wrap around.
    const auto Frames = [](size_t Count, char Header, size_t Size) {
        std::string Bytes;
        while (Count--)
            Bytes += Header + std::string(Size - 1, '\x55');
        return Bytes;
    };
    // A frame lasts 20 ms, so 100 frames of 32 bytes are 3200 bytes in 2000 ms, or 12800 bit/s.
    const auto Constant = Feed_Every_Way<File_Amr>("#!AMR\n" + Frames(100, '\x3C', 32));
    Lines_Expect(Constant, {"General 0 StreamSize=6", "Audio 0 Format=AMR", "Audio 0 Format_Profile=Narrow band",
                               "Audio 0 Codec=samr", "Audio 0 BitRate_Mode=CBR", "Audio 0 BitRate=12800",
                               "Audio 0 SamplingRate=8000", "Audio 0 Resolution=13", "Audio 0 Duration=2000"});
    // Silence takes less room, and may come late.
    const auto Mixed = Feed_Every_Way<File_Amr>("#!AMR\n" + Frames(40, '\x3C', 32) + Frames(60, '\x44', 6));
    EXPECT_EQ(Mixed.find("BitRate_Mode"), std::string::npos) << Mixed;
    // 40 * 32 + 60 * 6 = 1640 bytes in two seconds give 6560 bit/s.
    Lines_Expect(Mixed, {"Audio 0 BitRate=6560", "Audio 0 Duration=2000"});
    Lines_Expect(Feed_Every_Way<File_Amr>("#!AMR-WB\n" + Frames(50, '\x04', 18) + Frames(50, '\x44', 61)),
        {"General 0 StreamSize=9", "Audio 0 Format_Profile=Wide band", "Audio 0 SamplingRate=16000",
            "Audio 0 BitRate=15800", "Audio 0 Duration=2000"});
    Lines_Expect(Feed_Every_Way<File_Amr>("#!AMR_MC1.0\n" + Bytes_BE(2, 4)), {"Audio 0 Channel(s)=2"});
    EXPECT_EQ(Feed_Every_Way<File_Amr>("#!/bin/sh\nexit 0\n"), "");

    File_Amr Hinted;
    // Without a single byte of input, the profile can come from nothing but this hint, which has
    // to be set before feeding.
    Hinted.Codec_Hint = u"sawb";
    Lines_Expect(Feed(Hinted, ""), {"Audio 0 Format_Profile=Wide band", "Audio 0 Channel(s)=1"});
}

TEST(File_TwinVQ, Chunks)
{
    const auto Chunk = [](const std::string& Code, const std::string& Data) {
        return Code + Bytes_BE(Data.size(), 4) + Data;
    };
    // COMM holds the channels minus one and the rates in thousands: 1 means two channels, 48 means
    // 48000 bit/s, and 44 stands for 44100 Hz.
    const auto Bytes = "TWIN97012000"s + Bytes_BE(60, 4) +
                       Chunk("COMM", Bytes_BE(1, 4) + Bytes_BE(48, 4) + Bytes_BE(44, 4) + Bytes_BE(0, 4)) +
                       Chunk("NAME", "Song") + "DATA" + std::string(500, '\x55');
    Lines_Expect(
        Feed_Every_Way<File_TwinVQ>(Bytes), {"General 0 Title=Song", "Audio 0 Format=TwinVQ", "Audio 0 Channel(s)=2",
                                                "Audio 0 BitRate=48000", "Audio 0 SamplingRate=44100"});
}
