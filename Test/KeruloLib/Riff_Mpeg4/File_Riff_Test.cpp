/*
 * Feeds RIFF-family input to File_Riff and compares the lines it reports, such as "Audio 0
 * Duration=1000", with those expected. The input is either media made from encoder arguments or
 * bytes put together from chunks, for which Wave_Make and Avi_Make supply the outer form.
 * Hand-made input can hold sizes, rates and tags that contradict each other, so the tests fix
 * which source wins. Ancillary_Packets sets up its own parser because it checks a queue instead of
 * report lines, and the Channel_Mask test needs no parser.
 */
#include "KeruloLib/Framework/Channel_Mask.h"
#include "KeruloLib/Framework/Feed_Help.h"
#include "KeruloLib/Riff_Mpeg4/File_Riff.h"
#include "Support/Avi_File.h"
#include "Support/Media.h"

#include <fstream>
#include <sstream>

using namespace std::string_literals;

namespace
{
// With one channel, 8 bits and 8000 Hz a byte of Data is one sample, so 8000 bytes last 1000 ms.
// Chunks_Before goes ahead of "fmt ", Chunks_After behind the data.
std::string Wave_Make(const std::string& Chunks_Before, const std::string& Data, const std::string& Chunks_After = {})
{
    // 8000 Hz, mono, 8 bits
    const std::string Format =
        Number_LE(1, 2) + Number_LE(1, 2) + Number_LE(8000, 4) + Number_LE(8000, 4) + Number_LE(1, 2) + Number_LE(8, 2);
    return Riff_List(
        "WAVE", Chunks_Before + Riff_Chunk("fmt ", Format) + Riff_Chunk("data", Data) + Chunks_After, "RIFF");
}

std::string Avi_Make(const std::string& Chunks)
{
    return Riff_List("AVI ", Chunks, "RIFF");
}
}

TEST(File_Riff, Audio_Files)
{
    // The arguments of a case are appended to this text, hence the space at its end. Two channels
    // of 16 bits at 8000 Hz make the 256000 bits per second expected below.
    const std::string Tone = "-f lavfi -i sine=sample_rate=8000 -t 2 -ac 2 ";
    const struct
    {
        std::string Arguments;
        std::string Extension;
        const char* Format;
    } Cases[] = {
        {"", "wav", "General 0 Format=Wave"},
        {"-rf64 always", "wav", "General 0 Format_Profile=RF64"},
        {"", "w64", "General 0 Format=Wave64"},
        {"", "aiff", "General 0 Format=AIFF"},
    };
    for (const auto& [Arguments, Extension, Format] : Cases)
    {
        const auto Found = Feed_Every_Way<File_Riff>(File_Read(Media_Make(Tone + Arguments, Extension)));
        Lines_Expect(Found, {Format, "General 0 Duration=2000", "Audio 0 Format=PCM", "Audio 0 BitRate=256000",
                                "Audio 0 Channel(s)=2", "Audio 0 SamplingRate=8000", "Audio 0 Resolution=16"});
    }

    const auto Extensible = Feed_Every_Way<File_Riff>(File_Read(Media_Make(Tone + "-c:a pcm_s24le", "wav")));
    Lines_Expect(Extensible, {"Audio 0 Format=PCM", "Audio 0 CodecID=00000001-0000-0010-8000-00AA00389B71",
                                 "Audio 0 ChannelPositions=Front: L R", "Audio 0 Duration=2000"});
    // This coder packs 64 samples of a channel into a packet, so two seconds at 8000 Hz are 250
    // packets. Taking packets for samples would give about 31 ms.
    const auto Packets = Feed_Every_Way<File_Riff>(File_Read(Media_Make(Tone + "-c:a adpcm_ima_qt", "aiff")));
    Lines_Expect(Packets, {"Audio 0 Format=ADPCM", "Audio 0 Duration=2000.000"});
}

TEST(File_Riff, Five_Channels)
{
    // Only the tag differs between the two calls: a header with 5 channels stays at 5 for PCM, but
    // gives 6 for AC-3.
    const auto Wave = [](uint16_t Tag) {
        return Feed_Every_Way<File_Riff>(Riff_List("WAVE",
            Riff_Chunk("fmt ", Number_LE(Tag, 2) + Number_LE(5, 2) + Number_LE(8000, 4) + Number_LE(80000, 4) +
                                   Number_LE(10, 2) + Number_LE(16, 2)) +
                Riff_Chunk("data", std::string(80000, '\x55')),
            "RIFF"));
    };
    Lines_Expect(Wave(1), {"Audio 0 Format=PCM", "Audio 0 Channel(s)=5"});
    Lines_Expect(Wave(0x2000), {"Audio 0 Format=AC-3", "Audio 0 Channel(s)=6"});
}

/// The duration is that of the sound, whatever else is in the file; a recording that was interrupted has no sizes.
TEST(File_Riff, Wave_Duration)
{
    const std::string Second(8000, '\x80');
    const auto Picture = Riff_Chunk("junk", std::string(100000, 'x'));
    // The size of the data is the 4 bytes before its 8000, hence 8004 from the end. This holds
    // only while no chunk follows the data.
    auto Unwritten = Wave_Make({}, Second);
    Unwritten.replace(4, 4, 4, '\0');
    Unwritten.replace(Unwritten.size() - 8004, 4, "\xFF\xFF\xFF\xFF");
    // Sizes from before any sound was written: 36 is "WAVE" (4), the "fmt " chunk (8 + 16) and the
    // header of the data chunk (8).
    auto Begun = Wave_Make({}, Second);
    Begun.replace(4, 4, Number_LE(36, 4));
    Begun.replace(Begun.size() - 8004, 4, 4, '\0');
    for (const auto& File :
        {Wave_Make({}, Second), Wave_Make(Picture, Second), Wave_Make({}, Second, Picture), Unwritten, Begun})
        Lines_Expect(Feed_Every_Way<File_Riff>(File), {"Audio 0 StreamSize=8000", "Audio 0 Duration=1000"});
}

TEST(File_Riff, Wrong_Byte_Rates)
{
    const auto Format = [](uint16_t Tag, uint32_t Byte_Rate) {
        return Number_LE(Tag, 2) + Number_LE(2, 2) + Number_LE(8000, 4) + Number_LE(Byte_Rate, 4) + Number_LE(256, 2) +
               Number_LE(4, 2);
    };
    // By the byte rate of 80000 the data lasts one second, but 80000 samples at 8000 Hz last ten,
    // and 80000 * 8 / 10 is the bit rate of 64000.
    const auto Wave = [&](uint16_t Tag, uint32_t Byte_Rate, uint32_t Samples) {
        return Feed_Every_Way<File_Riff>(Riff_List("WAVE",
            Riff_Chunk("fmt ", Format(Tag, Byte_Rate)) + Riff_Chunk("fact", Number_LE(Samples, 4)) +
                Riff_Chunk("data", std::string(80000, '\x55')),
            "RIFF"));
    };
    // Ten seconds that the byte rate makes one: ADPCM and G.722.
    for (const uint16_t Tag : {0x11, 0x28F})
        Lines_Expect(Wave(Tag, 80000, 80000), {"Audio 0 Duration=10000", "Audio 0 BitRate=64000"});
    // A number of samples that was never written, and one that is wrong.
    Lines_Expect(Wave(0x28F, 8000, UINT32_MAX), {"Audio 0 Duration=10000", "Audio 0 BitRate=64000"});
    Lines_Expect(Wave(0x55, 8000, 8000), {"Audio 0 Duration=10000", "Audio 0 BitRate=64000"});

    const auto Header = "auds" + std::string(16, '\0') + Number_LE(1, 4) + Number_LE(8000, 4) + std::string(24, '\0');
    Lines_Expect(Feed_Every_Way<File_Riff>(Avi_Make(Riff_List(
                     "hdrl", Riff_List("strl", Riff_Chunk("strh", Header) + Riff_Chunk("strf", Format(0x55, 0)))))),
        {"Audio 0 Format=MPEG Audio", "Audio 0 SamplingRate=8000"});
}

TEST(File_Riff, Broadcast_Wave)
{
    const auto Text = [](std::string Value, size_t Size) {
        Value.resize(Size);
        return Value;
    };
    // Date and time stand side by side without a separator; the report puts a space between them.
    // The 16000 counts samples, which at 8000 Hz gives the delay of 2.
    const auto Extension =
        Riff_Chunk("bext", Text("Interview", 256) + Text("Archive", 32) + Text("", 32) + "2010-01-0203:04:05" +
                               Number_LE(16000, 8) + Text("", 256) + Text("A=PCM,F=8000", 98));
    Lines_Expect(Feed_Every_Way<File_Riff>(Wave_Make(Extension, std::string(8000, '\x80'))),
        {"General 0 Description=Interview", "General 0 Producer=Archive", "General 0 Encoded_Date=2010-01-02 03:04:05",
            "General 0 Encoded_Library_Settings=A=PCM,F=8000", "Audio 0 Delay=2", "Audio 0 Duration=1000"});

    // The chunk after one that is too short is read all the same.
    Lines_Expect(Feed_Every_Way<File_Riff>(Wave_Make(Riff_Chunk("bext", "Interview"), std::string(8000, '\x80'))),
        {"Audio 0 Duration=1000"});
}

TEST(File_Riff, Tags)
{
    // IENG and ITCH lead to the same field, so their values are joined with " / ". IXYZ appears
    // under its own name. The lone byte EB is not valid UTF-8 and is read as Latin-1. The s suffix
    // keeps the zero bytes after the title, which the parser has to drop.
    const auto Info = Riff_List("INFO",
        Riff_Chunk("INAM", "My film\0\0\0"s) + Riff_Chunk("ICRD", "2009-05-06T07:08:09Z") + Riff_Chunk("IXYZ", "abc") +
            Riff_Chunk("IENG", "A") + Riff_Chunk("ITCH", "B") + Riff_Chunk("ICOP", "Zo\xEB") + Riff_Chunk("IGNR", ""));
    Lines_Expect(Feed_Every_Way<File_Riff>(Avi_Make(Info + Riff_Chunk("JUNK", "Some Writer"))),
        {"General 0 Title=My film", "General 0 Recorded_Date=UTC 2009-05-06 07:08:09", "General 0 IXYZ=abc",
            "General 0 EncodedBy=A / B", "General 0 Copyright=Zo\xC3\xAB", "General 0 Encoded_Library=Some Writer"});

    // The artist of a film is its director, that of a sound its performer.
    const auto Artist = Riff_List("INFO", Riff_Chunk("IART", "Jo"));
    Lines_Expect(Feed_Every_Way<File_Riff>(Avi_Make(Artist)), {"General 0 Director=Jo"});
    Lines_Expect(Feed_Every_Way<File_Riff>(Wave_Make(Artist, "d")), {"General 0 Performer=Jo"});

    const auto Texts = "Song\0Singer\0Album\0x\0Genre\0Comment\0"s;
    // The trailer lies behind the RIFF form. Its size counts the texts (34 bytes) and the three
    // 4-byte fields after them, 46 in all, which leads from the end back to "Song".
    const auto Trailer = Texts + Number_LE(7, 4) + Number_LE(Texts.size() + 12, 4) + "W3DI";
    Lines_Expect(Feed_Every_Way<File_Riff>(Avi_Make(Info) + Trailer),
        {"General 0 Track=Song", "General 0 Album=Album", "General 0 Track/Position=7"});

    // An ID3v2 tag of version 3 with the frame TCOP, before and after other tags.
    const auto Id3v2 = [](const std::string& Text) {
        // Each size is written as one byte: for "First" the frame holds 6 bytes, encoding and
        // text, and the tag 16 with the 10-byte frame header. Text must stay below 117 bytes,
        // since a size byte of the tag has 7 usable bits.
        const auto Size = static_cast<char>(Text.size());
        return "ID3\3\0\0\0\0\0"s + static_cast<char>(Size + 11) + "TCOP\0\0\0"s + static_cast<char>(Size + 1) +
               "\0\0\0"s + Text;
    };
    // The first ID3 tag wins over a second one and over ICOP, whether the INFO list comes before
    // or after it. EncodedBy, which the tag lacks, still comes from INFO.
    for (const auto& Found : {Feed_Every_Way<File_Riff>(Wave_Make(
                                  Riff_Chunk("id3 ", Id3v2("First")) + Riff_Chunk("ID3 ", Id3v2("Second")), "d", Info)),
             Feed_Every_Way<File_Riff>(Wave_Make(Info, "d", Riff_Chunk("ID3 ", Id3v2("First"))))})
        Lines_Expect(Found, {"General 0 Copyright=First", "General 0 EncodedBy=A / B"});
}

/// Where a file has several parts, the movie header counts the frames of the first one.
TEST(File_Riff, Sound_Lasts_As_Long_As_The_Video)
{
    auto Input = Media_Read("-f lavfi -i testsrc2=s=64x48:r=25:d=3 -f lavfi -i sine=d=3 -c:a libmp3lame -q:a 4", "avi");
    const auto Whole = Lines_Of(Feed_Every_Way<File_Riff>(Input), {"Duration"});
    // The frame count is 16 bytes into the content of "avih", after the chunk's name and size,
    // hence 24. It now says 20 instead of 75, and the durations must not follow it.
    Input.replace(Input.find("avih") + 24, 4, Number_LE(20, 4));
    EXPECT_EQ(Lines_Of(Feed_Every_Way<File_Riff>(Input), {"Duration"}), Whole);
}

TEST(File_Riff, Subtitles)
{
    std::string Text;
    for (const std::string Number : {"1", "2", "3", "4", "5", "6", "7", "8", "9"})
        Text += Number + "\n00:00:0" + Number + ",000 --> 00:00:0" + Number + ",900\nWhat somebody says there\n\n";
    const auto Chunk =
        "GAB2\0\2\0"s + Number_LE(8, 4) + "n\0a\0m\0e\0"s + Number_LE(4, 2) + Number_LE(Text.size(), 4) + Text;
    // The stream header is zero after "txts" and the format chunk is empty, so SubRip can be found
    // only from the text in the "00tx" chunk.
    const auto Stream = Riff_List("strl", Riff_Chunk("strh", "txts" + std::string(52, '\0')) + Riff_Chunk("strf", ""));
    Lines_Expect(
        Feed_Every_Way<File_Riff>(Avi_Make(
            Riff_List("hdrl", Stream) + Riff_List("movi", Riff_Chunk("00tx", Chunk)) + Riff_Chunk("idx1", ""))),
        {"Text 0 Format=SubRip"});
}

/// Without a parser for the video the headers and indexes tell its size, shape and duration.
TEST(File_Riff, Video_Counted)
{
    const auto Video =
        File_Read(Media_Make("-f lavfi -i testsrc2=size=64x48:rate=25 -t 2 -vf setsar=4/3 -c:v ffv1", "avi"));
    Lines_Expect(Feed_Every_Way<File_Riff>(Video),
        {"Video 0 Format=FFV1", "Video 0 Width=64", "Video 0 DisplayAspectRatio=1.778", "Video 0 FrameRate=25.000",
            "Video 0 FrameCount=50"});
}

TEST(File_Riff, Other_Forms)
{
    const auto Header_Midi = "MThd" + Bytes_BE(6, 4) + "\0\1\0\2\0\x60"s;
    // Only 30000 bytes follow the header, so the expected size of 1000000 has to come from the
    // header's numbers and not from the data at hand.
    const auto Smv = "SMV0"
                     "02"
                     "000" +
                     Number_LE(128, 3) + Number_LE(96, 3) + std::string(6, '\0') + Number_LE(9997, 3) +
                     Number_LE(12, 3) + Number_LE(99, 3) + std::string(21, '\0') + std::string(30000, '\1');
    const auto Qlcm = "\1\0\x41\x6D\x7F\x5E\x15\xB1\xD0\x11"s + std::string(90, '\0') + Number_LE(13000, 2) +
                      std::string(4, '\0') + Number_LE(8000, 2) + Number_LE(16, 2) + Number_LE(5, 4) +
                      std::string(36, '\0');
    const struct
    {
        std::string File;
        std::initializer_list<const char*> Lines;
    } Cases[] = {
        {Header_Midi + "MTrk" + Bytes_BE(4, 4) + "abcd", {"General 0 Format=MIDI", "Audio 0 Format=MIDI"}},
        {Smv, {"General 0 Format_Profile=SMV v2", "Video 0 Width=128", "Video 0 FrameCount=100",
                  "Video 0 StreamSize=1000000"}},
        {Riff_List("QLCM", Riff_Chunk("fmt ", Qlcm), "RIFF"), {"Audio 0 Format=QCELP", "Audio 0 SamplingRate=8000"}},
        {Riff_List("PAL ", "colours", "RIFF"), {"General 0 Format=RIFF Palette"}},
    };
    for (const auto& [File, Lines] : Cases)
        Lines_Expect(Feed_Every_Way<File_Riff>(File), Lines);
}

TEST(File_Riff, Ancillary_Packets)
{
    // A value takes two bytes, the low one first. The third pair holds the count 3, and the low
    // bytes of the next three pairs are the payload expected at the end.
    const auto Packet = "\x61\2\1\2\3\1\x96\2\x69\1\x55\2\x2C\1"s;
    const auto Form = Riff_List("rcrd", Riff_List("fld ", Riff_List("anc ", Riff_Chunk("pyld", Packet))), "RIFF");
    // The queue starts with an old entry and the form is fed twice, yet one packet remains: new
    // content replaces what the queue held. Captions is declared before Parser and so outlives the
    // pointer to it.
    Ancillary_Payload_Queue Captions = {{1, 2, 3}};
    File_Riff Parser;
    Parser.Ancillary_Cdp_Target = &Captions;
    Feed(Parser, Form + Form);
    EXPECT_EQ(Captions, Ancillary_Payload_Queue({{0x96, 0x69, 0x55}}));
}

TEST(File_Riff, Other_Formats_Refused)
{
    for (const auto& File : {std::string(70000, '\0'), "RIFF\x10\0\0\0ABCDxxxxxxxxxxxx"s, "abc"s})
        EXPECT_EQ(Feed_Every_Way<File_Riff>(File), "");
}

TEST(Channel_Mask, Texts)
{
    // The counts are front/side/back, with .1 for the LFE: 0x3F has its pair at the back and gives
    // 3/0/2.1, 0x60F has it at the side and gives 3/2/0.1. Without front channels the text begins
    // with a comma, and the bits of 0x840 add neither text nor count.
    const struct
    {
        uint32_t Mask;
        const char* Positions;
        const char* Counts;
    } Cases[] = {
        {0x3F, "Front: L C R, Back: L R, LFE", "3/0/2.1"},
        {0x60F, "Front: L C R, Side: L R, LFE", "3/2/0.1"},
        {0x600, ", Side: L R", "0/2/0"},
        {0x8, ", LFE", "0/0/0.1"},
        {0x840, "", "0/0/0"},
    };
    for (const auto& [Mask, Positions, Counts] : Cases)
    {
        EXPECT_EQ(Channel_Mask_Positions(Mask), Positions);
        EXPECT_EQ(Channel_Mask_Counts(Mask), Counts);
    }
}
