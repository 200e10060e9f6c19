/*
 * Feeds program streams to File_MpegPs and compares chosen lines of the text that comes out. Small
 * builders join pack headers, packets and DVD audio byte by byte, so that a test can choose times,
 * stream ids and damage; other tests encode real media first. Times given to the builders count in
 * units of 1/90000 second, while the expected durations and delays are in milliseconds: 900000
 * becomes 10000. The byte strings contain zeros, so they need the "s" suffix, without which they
 * would end at the first one.
 */
#include "KeruloLib/Mpeg/File_MpegPs.h"

#include "KeruloLib/Framework/Feed_Help.h"
#include "Support/Media.h"

#include <sstream>

namespace
{
using namespace std::string_literals;

// The fields after the start code add up to 80 bits, so a pack header has 14 bytes. The time is
// cut into 3, 15 and 15 bits with a marker bit after each part, and the final 3 bits say that no
// stuffing follows.
std::string Pack(uint64_t Time = 0)
{
    // In units of 50 bytes per second, thus 1,000,000 bytes per second.
    constexpr uint32_t Mux_Rate = 20000;
    return "\0\0\1\xBA"s + Bits_BE({{1, 2}, {Time >> 30, 3}, {1, 1}, {Time >> 15 & 0x7FFF, 15}, {1, 1},
                               {Time & 0x7FFF, 15}, {1, 1}, {0, 9}, {1, 1}, {Mux_Rate, 22}, {3, 2}, {31, 5}, {0, 3}});
}

// Yields 40 bits, which are the 5 bytes that Packet announces as its header length. Time must be
// below 2^33 to fit its three parts.
std::string Timestamp(uint8_t Prefix, uint64_t Time)
{
    return Bits_BE(
        {{Prefix, 4}, {Time >> 30, 3}, {1, 1}, {Time >> 15 & 0x7FFF, 15}, {1, 1}, {Time & 0x7FFF, 15}, {1, 1}});
}

/// An MPEG-2 packet with a PTS.
std::string Packet(uint8_t Id, uint64_t Time, const std::string& Payload, bool Is_Bounded = true)
{
    // The flags 0x80 0x80 announce a PTS without a DTS, to which the prefix 2 belongs, and 5 is
    // the length of the header data.
    const auto Rest = "\x80\x80\x05"s + Timestamp(2, Time) + Payload;
    // The length counts what follows it: a payload of 5 bytes gives 3 + 5 + 5 = 13. An unbounded
    // packet has 0 there and lasts until the next packet begins. A bounded payload may have at
    // most 65527 bytes, or the two bytes overflow.
    return "\0\0\1"s + static_cast<char>(Id) + Bytes_BE(Is_Bounded ? Rest.size() : 0, 2) + Rest;
}

/// A tenth of a second of DVD audio, 48 kHz and mono; the first unit begins after some bytes of the one before.
std::string Pcm(size_t Before = 0)
{
    // 48000 samples of 2 bytes make 96000 bytes per second, so 9600 bytes last 100 ms. The pointer
    // counts from its own last byte: 4 skips the three header bytes after it, and Before is added
    // for the rest of the earlier unit.
    return "\xA0\x01"s + Bytes_BE(4 + Before, 2) + "\0\0\x80"s + std::string(Before + 9600, '\0');
}
}

TEST(File_MpegPs, Real_Files)
{
    const auto Make = [](const std::string& Options, const char* Extension) {
        return File_Read(Media_Make("-f lavfi -i testsrc2=size=176x144:rate=25 -f lavfi -i sine=sample_rate=48000 -t 2 "
                                    "-b:v 150k " +
                                        Options,
            Extension));
    };
    // A single pass in pieces of 4096 bytes, for the variants that needn't go through
    // Feed_Every_Way.
    const auto Fields = [&](const std::string& Options, const char* Extension) {
        File_MpegPs Parser;
        return Feed(Parser, Make(Options, Extension), {4096});
    };
    // The sound ends after the picture because it consists of whole frames: 2 seconds need 63 AC-3
    // frames of 32 ms, which is 2016 ms, and General takes the longer of the two.
    Lines_Expect(Feed_Every_Way<File_MpegPs>(Make("-bf 2 -c:v mpeg2video -c:a ac3 -b:a 96k", "vob")),
        {"General 0 Format=MPEG-PS", "General 0 Duration=2016", "Video 0 ID=224", "Video 0 ID/String=224 (0xE0)",
            "Video 0 Format=MPEG Video", "Video 0 Duration=2000", "Video 0 FrameCount=50", "Video 0 Delay=540.000",
            "Audio 0 ID=128", "Audio 0 Format=AC-3", "Audio 0 Duration=2016", "Audio 0 BitRate=96000"});
    // DTS frames have 512 samples here, so 188 of them are needed, or 2005 ms.
    Lines_Expect(Fields("-c:v mpeg2video -c:a dca -strict -2 -ac 2", "vob"),
        {"Audio 0 ID=136", "Audio 0 Format=DTS", "Audio 0 Duration=2005"});
    // 84 frames of 24 ms make the 2016 ms of the audio.
    Lines_Expect(Fields("-bf 2 -c:v mpeg1video -c:a mp2 -b:a 64k -f mpeg", "mpg"),
        {"General 0 InternetMediaType=video/mpeg", "Video 0 Format_Version=Version 1", "Video 0 Duration=2000",
            "Audio 0 ID=192", "Audio 0 Format=MPEG Audio", "Audio 0 Duration=2016"});
    Lines_Expect(Fields("-c:v mpeg1video -an", "vob"), {"Video 0 Format_Version=Version 1"});
    // MPEG-4 may leave the frame rate open.
    Lines_Expect(
        Fields("-bf 2 -c:v mpeg4 -an -f vob", "mpg"), {"Video 0 Format=MPEG-4 Visual", "Video 0 Duration=2000"});
    Lines_Expect(Fields("-bf 2 -c:v libx264 -an -f vob", "mpg"),
        {"Video 0 Format=AVC", "Video 0 Duration=2000", "Video 0 FrameCount=50"});
    // A still picture takes next to nothing of the rate that the stream may have.
    Lines_Expect(Feed_Every_Way<File_MpegPs>(Media_Read("-f lavfi -i color=s=176x144:r=25:d=4 -c:v mpeg2video "
                                                        "-b:v 9000k -maxrate 9000k -bufsize 1835k",
                     "vob")),
        {"Video 0 Duration=4000"});
}

TEST(File_MpegPs, A_Single_Picture)
{
    for (const auto& [Codec, Format] :
        {std::pair{"mpeg2video", "Video 0 Format=MPEG Video"}, {"libx264", "Video 0 Format=AVC"}})
    {
        // With one picture there is no second timestamp to subtract, so the 40 ms must come from
        // the frame rate of 25.
        const auto Options = "-f lavfi -i testsrc2=size=176x144:rate=25 -frames:v 1 -f vob -c:v "s + Codec;
        Lines_Expect(Feed_Every_Way<File_MpegPs>(Media_Read(Options, "vob")),
            {Format, "Video 0 Width=176", "Video 0 Duration=40"});
    }
}

TEST(File_MpegPs, Long_Files_Are_Sampled)
{
    const auto File = File_Read(Media_Make("-f lavfi -i testsrc2=size=352x288:rate=25 -f lavfi -i sine "
                                           "-t 50 -bf 2 -b:v 1500k -minrate 1500k -maxrate 1500k -bufsize 400k "
                                           "-c:v mpeg2video -c:a ac3 -b:a 96k",
        "vob"));
    // Stops the test if the encoder stays below this size, since a short file would not show how
    // long ones are treated.
    ASSERT_GT(File.size(), 8u * 1024 * 1024);
    File_MpegPs Parser;
    Lines_Expect(Feed(Parser, File, {0x1E000}), {"Video 0 Duration=50000", "Video 0 FrameCount=1250"});
    // Wherever the parser went on reading, the place of the first sync must still be the start of
    // the file.
    EXPECT_LT(Parser.Sync_First_Offset, 1u);
}

TEST(File_MpegPs, Dvd_Packets)
{
    // The audio packets are 9000 units, or 100 ms, apart and last 100 ms each, which gives 200.
    // The two 0xBF packets must count as one menu, and the first payload byte, 0x20 or 0xA0,
    // becomes the ID 32 or 160.
    const auto Found = Feed_Every_Way<File_MpegPs>(Pack() + Packet(0xBD, 900000, Pcm()) + "\0\0\1\xBF\0\4menu"s +
                                                   "\0\0\1\xBF\0\4menu"s + Packet(0xBD, 903000, "\x20picture"s) +
                                                   Pack() + Packet(0xBD, 909000, Pcm(100)) + "\0\0\1\xB9"s);
    Lines_Expect(Found, {"General 0 MenuCount=1", "Menu 0 Format=DVD-Video", "Text 0 ID=32", "Text 0 Format=RLE",
                            "Audio 0 ID=160", "Audio 0 Format=PCM", "Audio 0 Delay=10000.000", "Audio 0 Duration=200"});
}

TEST(File_MpegPs, Clock_Set_Anew)
{
    // Four packets of 100 ms each.
    constexpr uint64_t Range = uint64_t{1} << 33;
    // The clock overflows its 33 bits in the first case, falls back to 0 in the second and leaps
    // ahead by an hour in the third. Only the 4 × 100 ms of sound may count.
    for (const auto& Times : {std::array<uint64_t, 4>{Range - 18000, Range - 9000, 0, 9000},
             {900'000, 909'000, 0, 9000}, {0, 9000, 90000 * 60 * 60, 90000 * 60 * 60 + 9000}})
    {
        auto Stream = Pack();
        for (const auto Time : Times)
            Stream += Packet(0xBD, Time, Pcm());
        Lines_Expect(Feed_Every_Way<File_MpegPs>(Stream), {"Audio 0 Duration=400"});
    }
}

TEST(File_MpegPs, Pauses_Of_Subtitles)
{
    // The clock goes on, or begins anew, 60 seconds after the first subtitle.
    for (const uint64_t Behind : {60, 0, 3600})
    {
        std::string Stream;
        // Each round has a minute of sound and subtitles at its seconds 0 and 40. Played one after
        // the other, the subtitles come at 0, 40, 60 and 100 seconds, hence 100000 whatever the
        // clock does between the rounds.
        for (const uint64_t Begin : {uint64_t{0}, Behind})
            for (uint64_t Second = Begin; Second < Begin + 60; Second++)
            {
                Stream += Pack(Second * 90000) + Packet(0xC0, Second * 90000, "sound");
                if (Second == Begin || Second == Begin + 40)
                    Stream += Packet(0xBD, Second * 90000, "\x20picture"s);
            }
        Lines_Expect(Feed_Every_Way<File_MpegPs>(Stream), {"Text 0 Duration=100000"});
    }
    // In a file of their own there is nothing in the pauses.
    std::string Alone;
    // Without sound to tell a pause from a leap of the clock, the times are taken as they stand:
    // 300 - 1 = 299 seconds.
    for (const uint64_t Second : {1, 5, 45, 300})
        Alone += Pack(Second * 90000) + Packet(0xBD, Second * 90000, "\x20picture"s);
    Lines_Expect(Feed_Every_Way<File_MpegPs>(Alone), {"Text 0 Duration=299000"});
}

TEST(File_MpegPs, Durations_That_The_Size_Contradicts)
{
    // The timestamps are 10 seconds apart, but the two packets hold only about 200 ms of samples.
    const auto Found = Feed_Every_Way<File_MpegPs>(Pack() + Packet(0xBD, 0, Pcm()) + Packet(0xBD, 90000 * 10, Pcm()));
    Lines_Expect(Found, {"Audio 0 Duration=201"}); // by its size
}

TEST(File_MpegPs, Stream_Map)
{
    // The length 0x12 covers 6 bytes of fields, two entries of 4 bytes and 4 bytes in the place of
    // the CRC. The entries give 0xE0 the type 0x1B, which is AVC, and 0xBD the type 0x81.
    const auto Map = "\0\0\1\xBC\0\x12\xE0\xFF\0\0\0\x08\x1B\xE0\0\0\x81\xBD\0\0\0\0\0\0"s;
    // The rate bound in 0x809C41 is 20000 once the marker bits at both ends are taken off, the
    // same as Mux_Rate.
    const auto System = "\0\0\1\xBB\0\x09\x80\x9C\x41\x04\x21\x7F\xE0\xE0\xE8"s;
    // The video payload is plain text, so its format can come only from the map. The audio must
    // appear once, under the ID of its substream and not as 0xBD.
    const auto Found = Feed_Every_Way<File_MpegPs>(
        Pack() + System + Map + Packet(0xE0, 90000, "no video"s) + Packet(0xBD, 90000, Pcm()));
    Lines_Expect(Found,
        {"General 0 VideoCount=1", "General 0 AudioCount=1", "Video 0 ID=224", "Video 0 Format=AVC", "Audio 0 ID=160"});
}

TEST(File_MpegPs, Packets_Alone)
{
    const auto Video = File_Read(Media_Make("-f lavfi -i testsrc2=size=352x288:rate=25 -t 0.4 -b:v 150k", "m2v"));
    // There is no pack header, and the length 0 leaves the end of each packet open. The video is
    // full of start codes of its own, which must not end a packet. The cut at byte 5000 falls
    // anywhere within the video.
    const auto Found = Feed_Every_Way<File_MpegPs>(
        Packet(0xE0, 90000, Video.substr(0, 5000), false) + Packet(0xE0, 93600, Video.substr(5000), false));
    Lines_Expect(Found,
        {"General 0 Format=MPEG-PS", "Video 0 Format=MPEG Video", "Video 0 Width=352", "Video 0 Delay=1000.000"});
}

TEST(File_MpegPs, Video_That_Begins_Damaged)
{
    auto File = Media_Read("-f lavfi -i testsrc2=size=176x144:rate=25 -t 2 -c:v mpeg2video", "vob");
    std::string Damage;
    // Puts each possible start code before bytes of 0xFF, those of packs and packets included. The
    // packet around them is bounded, so they are still payload.
    for (int Code = 0; Code <= 0xFF; Code++)
        Damage += "\0\0\1"s + static_cast<char>(Code) + std::string(4, '\xFF');
    File.insert(File.find("\0\0\1\xE0"s), Packet(0xE0, 45000, Damage));
    Lines_Expect(Feed_Every_Way<File_MpegPs>(File), {"Video 0 Format=MPEG Video", "Video 0 Width=176"});
}

TEST(File_MpegPs, Chance_Start_Codes)
{
    // In the third input "x" is 0x78: its upper bits 01 look like an MPEG-2 pack, but the marker
    // bit in the same byte is 0.
    const std::string Inputs[] = {
        Pack() + "x" + Packet(0xC0, 0, "audio"), // something else than a start code follows
        "x" + Packet(0xE0, 0, "video"),
        "x\0\0\1\xBAxxxxxxxxxxxx\0\0\1\xE0"s,
    };
    for (const auto& Input : Inputs)
        EXPECT_EQ(Feed_Every_Way<File_MpegPs>(Input), "");

    // Whatever comes then, a program stream has begun long before.
    Library_Settings::Get().Setting_Apply(u"ParseSpeed", u"1");
    static Analysis_Settings Settings;
    File_MpegPs Parser;
    Parser.Stream_Tables_Attach(&Settings);
    // Announces 1 GiB, of which the loop feeds at most 20 pieces of 1 MiB.
    Parser.Input_Open(1 << 30);
    const std::string Block = "\0\0\1\xE0"s + std::string((1 << 20) - 4, 'x');
    size_t Blocks = 0;
    // The first piece lacks its first byte, so the input doesn't begin with a start code; the
    // later pieces do.
    for (; !Parser.Is_Finished() && Blocks < 20; Blocks++)
        Parser.Input_Feed(reinterpret_cast<const uint8_t*>(Block.data()) + (Blocks ? 0 : 1), Block.size() - !Blocks);
    // An ASSERT would leave the test here on failure and skip the reset below, and the changed
    // ParseSpeed would reach other tests.
    EXPECT_LT(Blocks, 12u);
    Library_Settings::Get().Defaults_Set();
}

TEST(File_MpegPs, Recording_Date_Of_Camcorders)
{
    File_MpegPs Parser;
    Parser.Pes_Only = true;
    Parser.Pes_Form = 2;
    Parser.Ts_Registration = 0x54534856;
    Parser.Ts_Stream_Type = 0xA1;
    // The digits are binary-coded decimals from the smallest unit up: day 24, month 12, year 09,
    // then after 0xFF second 56, minute 34, hour 21. One packet gives both the first and the last
    // date.
    const auto Date = std::string(36, '\0') + "\x24\x12\x09\xFF\x56\x34\x21\xFF"s;
    Lines_Expect(Feed(Parser, "\0\0\1\xBF"s + Bytes_BE(Date.size(), 2) + Date),
        {"General 0 Encoded_Date=UTC 2009-12-24 21:34:56", "General 0 Duration_End=UTC 2009-12-24 21:34:56"});
}
