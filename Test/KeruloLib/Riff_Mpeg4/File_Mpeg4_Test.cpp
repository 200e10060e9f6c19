/*
 * Builds QuickTime and MP4 files atom by atom, or has ffmpeg write them, and checks what the
 * parser makes of them. For DV the yardstick is the raw parser, run over the joined frames:
 * neither the order of header, data and fragments nor wrong tables may change the events. Other
 * cases put atoms into the members of Mov_File and look for fields. Where media lie in other
 * files, or delays of streams are compared, the movie is written to disk and opened through
 * Kerulo_Internal, since a parser fed with bytes has no neighbouring files to look at.
 */
#include "KeruloLib/Driver/Kerulo_Internal.h"
#include "KeruloLib/Framework/Findings.h"
#include "KeruloLib/Riff_Mpeg4/File_Mpeg4.h"
#include "Support/Dv_Analysis.h"
#include "Support/Media.h"
#include "Support/Mov_File.h"
#include "Support/Temporary_Folder.h"

#include <fstream>
#include <sstream>
#include <zlib.h>

namespace
{
using Layout = Mov_File::Layout;
constexpr Layout Layouts[] = {Layout::Header_Last, Layout::Header_First, Layout::Fragments};

/// The numbers of the frames whose line holds a text.
std::vector<size_t> Frames_With(const std::string& Events, std::string_view Text)
{
    // A line's position is its number, from 0 on. Where a lost frame gets a line of its own, the
    // numbers behind it are one higher than those of the samples.
    std::vector<size_t> Found;
    std::istringstream Lines(Events);
    std::string Line;
    for (size_t Frame = 0; std::getline(Lines, Line); Frame++)
        if (Line.find(Text) != std::string::npos)
            Found.push_back(Frame);
    return Found;
}

std::string Track_Header(uint32_t Id)
{
    // Two times of 4 bytes stand before the ID; the 68 zeros behind it leave the duration and the
    // size of the picture at 0.
    return Mov_Full_Atom("tkhd", std::string(8, '\0') + Bytes_BE(Id, 4) + std::string(68, '\0'));
}

std::string TimeCode_Reference(uint32_t Id)
{
    // The inner atom has the code of the kind of reference, and its contents are the IDs of the
    // tracks that are meant.
    return Mov_Atom("tref", Mov_Atom("tmcd", Bytes_BE(Id, 4)));
}

/// A track with a timecode of 25 frames a second, which lasts a second by its header.
std::string TimeCode_Track(uint32_t Id, const std::string& Data_Reference, uint64_t Sample_Offset)
{
    // The 16 zeros take in the flags, so the timecode counts without dropping numbers. Then come
    // 25 units a second, 1 unit a frame, and 0x19 for 25 frames with a spare byte behind it.
    const auto Entry = Mov_Atom("tmcd", std::string(16, '\0') + Bytes_BE(25, 4) + Bytes_BE(1, 4) + Bytes_BE(0x1900, 2));
    // The one chunk offset leads to the sample. Data_Reference goes before the sample table, so it
    // can send the reader to another file, in which the offset then counts. It has to fit into 32
    // bits.
    return Mov_Atom("trak",
        Track_Header(Id) +
            Mov_Atom("mdia",
                Mov_Full_Atom("mdhd", std::string(8, '\0') + Bytes_BE(25, 4) + Bytes_BE(25, 4) + Bytes_BE(0, 4)) +
                    Mov_Full_Atom("hdlr", "mhlrtmcd" + std::string(12, '\0')) +
                    Mov_Atom("minf",
                        Mov_Atom("gmhd", Mov_Atom("tmcd", "")) + Data_Reference +
                            Mov_Atom("stbl", Mov_Full_Atom("stsd", Bytes_BE(1, 4) + Entry) +
                                                 Mov_Full_Atom("stco", Bytes_BE(1, 4) + Bytes_BE(Sample_Offset, 4))))));
}
}

TEST(File_Mpeg4, Frames_Are_Those_Of_The_Stream)
{
    // Eleven numbers give ten frames, as one is left out; hence the 10 and the 400 ms below.
    const auto Frames = Dv_Frames_Spoiled(11);
    const Dv_Analysis<File_DvDif> Raw(Dv_Frames_Join(Frames));
    // Equal texts prove nothing if both are empty, so the raw stream has to give its lines first.
    ASSERT_GE(std::ranges::count(Raw.Events, '\n'), Frames.size());
    const Mov_File File(Frames);
    for (const auto Order : Layouts)
        for (const auto& Way : {Feed_Way{65536}, Feed_Way{7001, 0}, Feed_Way{}})
        {
            const Dv_Analysis<File_Mpeg4> Movie(File.Bytes(Order), Way);
            EXPECT_EQ(Movie.Events, Raw.Events) << "layout " << int(Order) << ", pieces of " << Way.Piece;
            // The newline closes the value, or a count of 100 would pass for 10.
            EXPECT_NE(Movie.Fields.find("Video 0 FrameCount=10\n"), std::string::npos) << Movie.Fields;
            EXPECT_NE(Movie.Fields.find("Video 0 Duration=400\n"), std::string::npos) << Movie.Fields;
        }
}

TEST(File_Mpeg4, Frames_In_Files_Of_Other_Writers)
{
    const auto Tape = Media_Dv_Make();
    const auto Good = File_Read(Tape);
    constexpr size_t Frame_Size = 144000;
    // Frames 0, 5, 10, 15, 20 and 24 are changed, but none in its size. So they can take the
    // places of the good ones in the movie without a table becoming wrong.
    const auto Bad = Dv_Stream_Change(Good, [](size_t Number, Dv_Frame& Frame) {
        if (Number % 5 == 0)
            Frame.Video_Conceal(Number + 1, 0xF);
        if (Number == 24)
            Frame.Arb_Mix(3, 7);
    });
    const Dv_Analysis<File_DvDif> Raw(Bad);

    // The movie header stands behind the data, before it, or is split among fragments.
    for (const std::string Flags : {"", "-movflags +faststart", "-movflags frag_keyframe+empty_moov"})
    {
        auto Movie = File_Read(Media_Make(Dv_Input(Tape) + "-c copy " + Flags, "mov"));
        for (size_t Begin = 0, Found = 0; Begin < Good.size(); Begin += Frame_Size)
        {
            // ffmpeg copies the good frames as they are, so each is found by its bytes. The search
            // goes on from the last place, since their order is kept.
            Found = Movie.find(Good.substr(Begin, Frame_Size), Found);
            ASSERT_NE(Found, std::string::npos);
            Movie.replace(Found, Frame_Size, Bad, Begin, Frame_Size);
        }
        EXPECT_EQ(Dv_Analysis<File_Mpeg4>(Movie).Events, Raw.Events) << Flags;
    }
}

/// The first frame tells, when it isn't empty: no table knows all codes that DV was given.
TEST(File_Mpeg4, Dv_Without_Its_Name)
{
    auto Frames = Dv_Frames_Spoiled(6);
    // An empty first sample can't show what the format is, so the decision has to wait for the
    // second.
    Frames.front().clear();
    Mov_File File(Frames);
    for (const auto Order : Layouts)
    {
        File.Codec = "dvcp";
        const Dv_Analysis<File_Mpeg4> Named(File.Bytes(Order));
        // With a code that isn't known as DV the contents have to decide, and the events must
        // equal those under the known code.
        File.Codec = "AVd1";
        const Dv_Analysis<File_Mpeg4> Unnamed(File.Bytes(Order));
        // The empty frame has its line as well.
        EXPECT_EQ(std::ranges::count(Unnamed.Events, '\n'), 6);
        EXPECT_EQ(Unnamed.Events, Named.Events);
        EXPECT_NE(Unnamed.Fields.find("Video 0 Format=DV\n"), std::string::npos) << Unnamed.Fields;

        auto Other = File;
        // The usual frame size and the same code, but each byte is 0x10: without DV in the samples
        // no event may come, and the code itself is told as the format.
        Other.Frames.assign(4, std::string(Frames.back().size(), '\x10'));
        const Dv_Analysis<File_Mpeg4> Foreign(Other.Bytes(Order));
        EXPECT_EQ(Foreign.Events, "");
        EXPECT_NE(Foreign.Fields.find("Video 0 Format=AVd1\n"), std::string::npos) << Foreign.Fields;
    }
}

TEST(File_Mpeg4, All_Frames_At_Any_Parse_Speed)
{
    auto Frames = Dv_Frames_Spoiled(6);
    // 960 bytes are twelve DIF blocks. 394 such beginnings behind six whole frames give many
    // samples in a small file.
    Frames.resize(400, Frames.back().substr(0, 960)); // most of them cut short
    for (const auto Order : Layouts)
    {
        const auto Movie = Mov_File(Frames).Bytes(Order);
        // The last argument is the parse speed. At 0 a parser may skip much of a file, but with
        // the analysis on it must not skip a frame.
        const auto Events = Dv_Analysis<File_Mpeg4>(Movie, {65536}, u"1", u"0").Events;
        EXPECT_EQ(std::ranges::count(Events, '\n'), 400);
        EXPECT_EQ(Events, Dv_Analysis<File_Mpeg4>(Movie).Events);
    }
}

TEST(File_Mpeg4, Uneven_Durations_Mark_Their_Frames)
{
    // 1000 units are the 40 ms of a frame. 4 x 1000, 2 x 1070, 2 x 1000 and 2 x 930 add up to
    // 10000, thus 400 ms, and mark the frames 4, 5, 8 and 9. The first and the last sample have
    // more room: 900 at the start and 1900 at the end go unmarked, while 2000 at the end doesn't.
    const struct
    {
        Mov_File::Runs Durations;
        // The numbers of the marked frames. In the last case 960 is off by 40 units and passes for
        // rounding, whereas 70 units are too many. Its 9980 units are 399.2 ms.
        std::vector<size_t> Frames;
        const char* Length;
    } Cases[] = {
        {{{10, 1000}}, {}, "400"}, {{{4, 1000}, {2, 1070}, {2, 1000}, {2, 930}}, {4, 5, 8, 9}, "400"},
        {{{1, 900}, {9, 1000}}, {}, "396"}, {{{9, 1000}, {1, 1900}}, {}, "436"}, // a piece ends anywhere
        {{{9, 1000}, {1, 2000}}, {9}, "440"},
        {{{9, 1000}, {1, 3000}}, {9}, "480"},                     // nothing follows that would have been dropped
        {{{5, 1000}, {5, 1100}}, {1, 2, 3, 4}, "420"},            // the later one of two that are equally usual counts
        {{{3, 1000}, {2, 1010}, {1, 960}, {4, 1000}}, {}, "399"}, // rounded
    };
    Mov_File File(Dv_Frames_Spoiled(11));
    for (const auto& Case : Cases)
        for (const auto Order : Layouts)
        {
            File.Durations = Case.Durations;
            const Dv_Analysis<File_Mpeg4> Movie(File.Bytes(Order));
            // A mark adds no line here: ten frames, ten lines.
            EXPECT_EQ(std::ranges::count(Movie.Events, '\n'), 10);
            EXPECT_EQ(Frames_With(Movie.Events, "stts"), Case.Frames) << "layout " << int(Order);
            EXPECT_NE(Movie.Fields.find("Video 0 Duration=" + std::string(Case.Length) + "\n"), std::string::npos)
                << Movie.Fields;
        }
}

/// Where a unit of the time scale is a frame, a long sample is rounding or stands for a frame that was dropped.
TEST(File_Mpeg4, Rounding_Is_Half_A_Frame_At_The_Most)
{
    // At 30 units a second a PAL frame lasts 1.2 units, so each fifth sample is 2 by rounding; one
    // more 2 beside it, or a 3 in its place, is a dropped frame. An NTSC frame lasts 1.001 units,
    // so a 2 is due once in 1000 frames. Counted from the start, the first is due when half a unit
    // has gathered, which is behind 499 samples of 1.
    const struct
    {
        const char* Name;
        uint32_t TimeScale;
        Mov_File::Runs Durations;
        // Numbers of lines, not of samples. In the last case the second loss is at sample 9 + 1 +
        // 300 = 310, and the line added for the first loss makes it 311.
        std::vector<size_t> Before_Drop;
    } Cases[] = {
        {"PAL", 25, {{59, 1}, {1, 2}, {139, 1}}, {59}},
        {"PAL, in the middle", 25, {{99, 1}, {1, 2}, {99, 1}}, {99}},
        {"PAL, as if it were film", 25, {{12, 1}, {1, 2}, {8, 1}}, {12}},
        {"PAL in fields", 50, {{99, 2}, {1, 4}, {99, 2}}, {99}},
        {"sound PAL", 30, {{2, 1}, {1, 2}, {4, 1}, {1, 2}, {4, 1}, {1, 2}, {2, 1}}, {}},
        {"PAL, beside its rounding", 30, {{2, 1}, {1, 2}, {2, 1}, {2, 2}, {4, 1}, {1, 2}, {4, 1}, {1, 2}, {2, 1}}, {5}},
        {"PAL, at its rounding", 30, {{2, 1}, {1, 2}, {4, 1}, {1, 3}, {3, 1}, {1, 2}, {4, 1}, {1, 2}, {2, 1}}, {7}},
        {"NTSC", 30, {{59, 1}, {1, 2}, {139, 1}}, {59}},
        {"NTSC, with rounding", 30, {{59, 1}, {1, 2}, {438, 1}, {1, 2}, {999, 1}, {1, 2}, {9, 1}}, {59}},
        {"sound NTSC", 30, {{499, 1}, {1, 2}, {999, 1}, {1, 2}, {9, 1}}, {}},
        // Only the timecode tells that it begins between two roundings.
        {"a piece of it", 30, {{199, 1}, {1, 2}, {999, 1}, {1, 2}, {9, 1}}, {199}},
        {"a piece with a loss", 30, {{9, 1}, {1, 2}, {300, 1}, {1, 2}, {697, 1}, {1, 2}, {9, 1}}, {9, 311}},
    };
    for (const auto& Case : Cases)
    {
        // The name isn't just for messages: with "PAL" in it the frames are those of the system
        // with 50 fields, and without it those of the other.
        const bool Is_50 = std::string(Case.Name).find("PAL") != std::string::npos;
        const auto Frame = Dv_Frame({.Is_50 = Is_50}, 0).Bytes.substr(0, 960); // its beginning is enough
        size_t Samples = 0;
        for (const auto& [Count, Duration] : Case.Durations)
            Samples += Count;
        // All samples have the same bytes, so only the durations can tell of a loss.
        Mov_File File(std::vector(Samples, Frame));
        File.TimeScale = Case.TimeScale;
        File.Durations = Case.Durations;
        const auto Events = Dv_Analysis<File_Mpeg4>(File.Bytes(Layout::Header_First)).Events;
        EXPECT_EQ(Frames_With(Events, "stts"), Case.Before_Drop) << Case.Name;
        // Each loss adds a line for the frame that isn't there.
        EXPECT_EQ(std::ranges::count(Events, '\n'), Samples + Case.Before_Drop.size()) << Case.Name;
    }
}

TEST(File_Mpeg4, Media_Data_Is_Read_Once)
{
    const auto Frames = Dv_Frames_Spoiled(6);
    const Dv_Analysis<File_DvDif> Raw(Dv_Frames_Join(Frames));
    const Mov_File File(Frames);
    // An atom without contents is just 8 bytes of size and code.
    const auto Empty = Mov_Atom("mdat", "");
    const auto Data = File.Media_Data();
    const struct
    {
        const char* Name;
        std::string Before; ///< the movie header
        std::string After;
        // Where the first frame lies in the whole file: behind the 8 bytes that begin its own
        // atom, behind 16 with an empty atom before it, or behind the movie header too. The size
        // of that header doesn't depend on the values of the offsets, so two arbitrary ones serve
        // to measure it.
        uint64_t Data_Begin;
    } Cases[] = {
        {"empty data behind", Data, Empty, 8},
        {"empty data on both sides", Empty + Data, Empty, 16},
        {"data behind", Empty, Data, 16 + File.Movie({1, 2}).size()},
    };
    // Data read both by the tables and in passing would give its lines twice; an empty atom
    // mistaken for the data would give none.
    for (const auto& [Name, Before, After, Data_Begin] : Cases)
        EXPECT_EQ(
            Dv_Analysis<File_Mpeg4>(Before + File.Movie(File.Chunk_Offsets(Data_Begin)) + After).Events, Raw.Events)
            << Name;
}

/// The tables tell what the capture program didn't write into the headers at its end.
TEST(File_Mpeg4, Headers_Left_Unfinished)
{
    const auto Frames = Dv_Frames_Spoiled(6);
    const Dv_Analysis<File_DvDif> Raw(Dv_Frames_Join(Frames));
    for (const auto Order : {Layout::Header_Last, Layout::Header_First})
        for (const uint32_t Size : {0, 8, 400000, 0x7FFFFFFF})
        {
            auto Movie = Mov_File(Frames).Bytes(Order);
            // The size stands in the four bytes before the code. 0 means up to the end of the
            // file, 8 an empty atom; 400000 ends within the third of six frames, and the last
            // value lies far behind the end.
            Movie.replace(Movie.find("mdat") - 4, 4, Bytes_BE(Size, 4));
            Movie.replace(Movie.find("mdhd") + 20, 4, Bytes_BE(0, 4)); // the duration
            const Dv_Analysis<File_Mpeg4> Found(Movie, {7001, 0});
            EXPECT_EQ(Found.Events, Raw.Events) << int(Order) << " " << Size;
            // Six samples of 40 ms by the table, as the header now says 0.
            EXPECT_NE(Found.Fields.find("Video 0 Duration=240\n"), std::string::npos) << Found.Fields;
        }
}

TEST(File_Mpeg4, Frames_In_The_Order_Of_The_Track)
{
    auto Frames = Dv_Frames_Spoiled(6);
    const Dv_Analysis<File_DvDif> Raw(Dv_Frames_Join(Frames));
    const Mov_File File(Frames);
    std::ranges::rotate(Frames, Frames.begin() + 3); // the first chunk is written behind the second one
    auto Offsets = File.Chunk_Offsets(8);
    // The offsets were counted for frames in their right order. Both chunks hold three frames of
    // equal size, so exchanging the two offsets leads to the first frame again.
    std::ranges::reverse(Offsets);
    EXPECT_EQ(Dv_Analysis<File_Mpeg4>(Mov_File(Frames).Media_Data() + File.Movie(Offsets)).Events, Raw.Events);
}

/// The last frame of a copy that broke off is there in part.
TEST(File_Mpeg4, Cut_Short)
{
    const auto Frames = Dv_Frames_Spoiled(6);
    const auto Movie = Mov_File(Frames).Bytes(Layout::Header_First);
    const auto Data = Movie.find(Frames[0]);
    // Counted from the first byte of the first frame: one frame, two with 12000 bytes of the
    // third, and three with 5000 bytes of the fourth, before which 1000 bytes lie between the
    // chunks.
    for (const size_t Held : {size_t{144000}, size_t{300000}, size_t{144000 * 3 + 1000 + 5000}})
    {
        // The raw stream has nothing between its frames, so it is cut 1000 bytes earlier.
        const auto Gap = Held > 144000 * 3 ? 1000 : 0;
        EXPECT_EQ(Dv_Analysis<File_Mpeg4>(Movie.substr(0, Data + Held)).Events,
            Dv_Analysis<File_DvDif>(Dv_Frames_Join(Frames).substr(0, Held - Gap)).Events)
            << Held;
    }
}

TEST(File_Mpeg4, Compressed_Header)
{
    Mov_File File(Dv_Frames_Spoiled(6));
    // A text begins with its length and its language: 7 for "My clip", then 0. The year 2020 must
    // not displace the full date that is expected below.
    File.Movie_Atoms = Mov_Atom("udta", Mov_Atom("\251nam", Bytes_BE(7, 2) + Bytes_BE(0, 2) + "My clip") +
                                            Mov_Atom("\251day", Bytes_BE(4, 2) + Bytes_BE(0, 2) + "2020"));
    const auto Plain = File.Bytes(Layout::Header_Last);
    // Made once more, to be compressed and to learn its length. 28 has to be where Bytes puts the
    // first frame, or the offsets in the compressed header would lead elsewhere.
    const auto Header = File.Movie(File.Chunk_Offsets(28));
    // The size is given apart from the data, so that it can be a wrong one. compress needs room
    // for the worst case and returns in Size what it has used, to which the buffer is then cut.
    const auto Compress = [](const std::string& Inflated, size_t Size_Told) {
        std::string Deflated(compressBound(Inflated.size()), '\0');
        uLongf Size = Deflated.size();
        compress(reinterpret_cast<Bytef*>(Deflated.data()), &Size, reinterpret_cast<const Bytef*>(Inflated.data()),
            Inflated.size());
        Deflated.resize(Size);
        return Mov_Atom(
            "moov", Mov_Atom("cmov", Mov_Atom("dcom", "zlib") + Mov_Atom("cmvd", Bytes_BE(Size_Told, 4) + Deflated)));
    };
    const auto Data = Plain.substr(0, Plain.size() - Header.size());

    const Dv_Analysis<File_Mpeg4> Expected(Plain);
    const Dv_Analysis<File_Mpeg4> Compressed(Data + Compress(Header, Header.size()));
    EXPECT_EQ(Compressed.Events, Expected.Events);
    // Each line is sought in the plain file first, so that one which is missing there isn't blamed
    // on the compression.
    for (const std::string Line : {"General 0 Title=My clip\n", "General 0 Recorded_Date=2024-05-17 14:30:00\n",
             "Video 0 CodecID=dvcp\n", "Video 0 ID=1\n", "Video 0 Width=720\n"})
    {
        EXPECT_NE(Expected.Fields.find(Line), std::string::npos) << Expected.Fields;
        EXPECT_NE(Compressed.Fields.find(Line), std::string::npos) << Compressed.Fields;
    }
    EXPECT_NE(Compressed.Fields.find("General 0 Format_Settings=Compressed header\n"), std::string::npos);

    // Neither a wrong size nor a header within the header leads anywhere; the frames are found without it.
    for (const auto& Movie : {Compress(Header, Header.size() - 1), Compress(Header, 0xFFFFFFFF),
             Compress(Compress(Header, Header.size()), 4000)})
        EXPECT_EQ(Dv_Analysis<File_Mpeg4>(Data + Movie).Events, Expected.Events);
}

TEST(File_Mpeg4, Descriptions)
{
    // The blank at the end is needed, as further arguments are appended directly.
    const std::string Picture = "-f lavfi -i testsrc2=size=320x240:rate=30000/1001 -f lavfi -i sine=sample_rate=44100 ";
    // Some of the values can be reckoned. 30 frames of 1001/30000 s last 1001 ms. 44100 samples of
    // 16 bits are 705600 bits a second. A second of ADPCM fills 22 blocks of 1024 bytes, thus
    // 22528. The timecode 10:01:00;02 is 36060 s and two frames of 33.37 ms, cut to 36060066.
    const struct
    {
        std::string Arguments;
        const char* Extension;
        std::vector<std::string> Lines;
    } Cases[] = {
        {Picture + "-t 1 -c:v mpeg4 -c:a aac -metadata title=Clip -metadata artist=Me -metadata:s:a:0 language=fra "
                   "-timecode 01:00:00:00",
            "mp4",
            {"General 0 Format=MPEG-4", "General 0 CodecID=isom", "General 0 Title=Clip", "General 0 Performer=Me",
                "Video 0 ID=1", "Video 0 Format=MPEG-4 Visual", "Video 0 Width=320", "Video 0 FrameRate=29.970",
                "Video 0 FrameRate_Mode=CFR", "Video 0 FrameCount=30", "Video 0 Duration=1001", "Video 0 Delay=3600000",
                "Video 0 Delay_Settings=DropFrame=No / 24HourMax=No / IsVisual=No", "Audio 0 ID=2",
                "Audio 0 Format=AAC", "Audio 0 SamplingRate=44100", "Audio 0 Language=fr"}},
        {Picture + "-vn -t 1 -c:a aac -metadata track=3/12 -metadata genre=Jazz -metadata comment=Good "
                   "-metadata artist=Her -metadata album_artist=Band -metadata composer=Him -metadata grouping=Set",
            "m4a",
            {"General 0 CodecID=M4A ", "General 0 InternetMediaType=audio/mp4", "General 0 Track/Position=3",
                "General 0 Track/Position_Total=12", "General 0 Genre=Jazz", "General 0 Comment=Good",
                "General 0 Performer=Her", "General 0 Accompaniment=Band", "General 0 Composer=Him",
                "General 0 ContentType=Set", "Audio 0 Format=AAC"}},
        {Picture + "-t 1 -c:v mjpeg -c:a pcm_s16le -metadata title=Clip -metadata:s:a:0 language=ita", "mov",
            {"General 0 CodecID=qt  ", "General 0 Title=Clip", "Video 0 CodecID=jpeg", "Video 0 Format=M-JPEG",
                "Video 0 Resolution=8", "Audio 0 Language=it", "Audio 0 CodecID=sowt", "Audio 0 Format=PCM",
                "Audio 0 Channel(s)=1", "Audio 0 Resolution=16", "Audio 0 SamplingRate=44100", "Audio 0 BitRate=705600",
                "Audio 0 BitRate_Mode=CBR", "Audio 0 Format_Settings_Endianness=Little"}},
        {Picture + "-t 1 -c:v rawvideo -pix_fmt uyvy422 -c:a pcm_f32le", "mov",
            {"Video 0 DisplayAspectRatio=1.333", "Audio 0 Format=PCM", "Audio 0 Resolution=32"}},
        {Picture + "-t 1 -c:v vc2 -pix_fmt yuv422p -c:a flac -sample_fmt s32 -bits_per_raw_sample 24 -strict -2", "mp4",
            {"Video 0 Format=Dirac", "Video 0 Colorimetry=4:2:2", "Audio 0 Format=FLAC", "Audio 0 Resolution=24"}},
        {Picture + "-t 1 -c:v mpeg4 -an -movflags use_metadata_tags+frag_keyframe+empty_moov -metadata tape=A7", "mov",
            {"General 0 tape=A7", "Video 0 FrameCount=30"}},
        {"-f lavfi -i sine=sample_rate=16000 -t 1 -c:a libspeex", "mov", {"Audio 0 Format=Speex"}},
        {"-f lavfi -i sine -t 1 -c:a adpcm_ms", "mov", {"Audio 0 Format=ADPCM", "Audio 0 StreamSize=22528"}},
        {"-f lavfi -i sine -t 1 -c:a pcm_s24le", "mov",
            {"Audio 0 CodecID=in24", "Audio 0 Format_Settings=Little / Signed"}},
        {"-f lavfi -i sine=sample_rate=96000 -t 1 -c:a pcm_s24le", "mov",
            {"Audio 0 CodecID=lpcm", "Audio 0 Format=PCM", "Audio 0 Format_Settings=Little / Signed"}},
        {"-f lavfi -i sine=sample_rate=96000 -t 1 -c:a pcm_f64be", "mov",
            {"Audio 0 Format_Settings=Float", "Audio 0 Resolution=64"}},
        {"-f lavfi -i sine=sample_rate=96000 -t 1 -c:a alac", "m4a",
            {"Audio 0 Format=ALAC", "Audio 0 SamplingRate=96000"}},
        {"-f lavfi -i sine=sample_rate=96000 -t 1 -c:a alac", "mov",
            {"Audio 0 SamplingRate=96000", "Audio 0 Resolution=16"}},
        {"-f lavfi -i testsrc2=size=64x48:rate=24 -t 10 -c:v mpeg4 -video_track_timescale 30", "mp4",
            {"Video 0 FrameRate=24.000", "Video 0 FrameRate_Mode=CFR"}},
        {"-f lavfi -i testsrc2=size=64x48:rate=30000/1001 -t 10 -c:v mpeg4 -video_track_timescale 60", "mp4",
            {"Video 0 FrameRate=29.970"}},
        {"-f lavfi -i testsrc2=size=64x48:rate=30000/1001 -t 1 -c:v mpeg4 -timecode '10:01:00;02'", "mov",
            {"Video 0 Delay=36060066"}},
        // Longer than what the parser of the track gets to see.
        {"-f lavfi -i testsrc2=size=64x48:rate=25 -t 14 -c:v mpeg2video -tag:v hdv3", "mov",
            {"Video 0 Duration=14000", "Video 0 Format=MPEG Video", "Video 0 Colorimetry=4:2:0"}},
    };
    for (const auto& [Arguments, Extension, Lines] : Cases)
    {
        File_Mpeg4 Parser;
        // With a newline in front the first line can be found like the others, by a pattern that
        // spans a whole line.
        const auto Fields = "\n" + Feed(Parser, File_Read(Media_Make(Arguments, Extension)), {65536});
        for (const auto& Line : Lines)
            EXPECT_NE(Fields.find("\n" + Line + "\n"), std::string::npos) << Line << " is missing:" << Fields;
    }
}

/// The sample entry is that of AAC, and a descriptor names another codec.
TEST(File_Mpeg4, Codec_Of_A_Descriptor)
{
    File_Mpeg4 Parser;
    Feed(Parser, Media_Read("-f lavfi -i sine -t 1 -c:a dca -strict -2", "mp4"));
    EXPECT_EQ(Parser.Stream_Field_Get(0, Audio_Codec), u"DTS");
    EXPECT_EQ(Parser.Stream_Field_Get(0, Audio_Codec_Family), u"");
}

/// A timecode track that no other one refers to is that of the video, and of the audio within it.
TEST(File_Mpeg4, Timecode_Of_All_Tracks)
{
    auto Movie = File_Read(Media_Make(Dv_Input(Media_Dv_Make()) + "-c copy -timecode 01:00:00:00", "mov"));
    // Both codes have four letters, so no offset moves. A free atom is passed over, and with it
    // goes the reference to the timecode track. The last one is taken because the header stands
    // behind the media data, whose bytes could hold the same letters.
    Movie.replace(Movie.rfind("tref"), 4, "free");
    File_Mpeg4 Parser;
    const auto Fields = Feed(Parser, Movie, {65536});
    for (const std::string Line : {"Video 0 Delay=3600000\n", "Audio 1 MuxingMode=DV\n", "Audio 1 Delay=3600000\n"})
        EXPECT_NE(Fields.find(Line), std::string::npos) << Line << " is missing:" << Fields;
}

TEST(File_Mpeg4, Metadata)
{
    // Four bytes stand before the type, and behind it 12 reserved ones and an empty name.
    const auto Handler = [](const std::string& Type) {
        return Mov_Full_Atom("hdlr", Bytes_BE(0, 4) + Type + std::string(13, '\0'));
    };
    // The type tells how to read the value: 1 is UTF-8, 13 a JPEG picture, 21 a signed and 22 an
    // unsigned integer, 23 a float. So FF FE is -2 under 21 and 65534 under 22.
    const auto Data = [](uint32_t Type, const std::string& Value) {
        return Mov_Atom("data", Bytes_BE(Type, 4) + Bytes_BE(0, 4) + Value);
    };
    const auto Key = [](const std::string& Name) { return Mov_Atom("mdta", "com.apple.quicktime." + Name); };
    const auto User = [](const std::string& Atoms) { return Mov_Atom("udta", Atoms); };
    // 0x15C7 is "eng" with five bits a letter, each counted from 0x60: 5, 14 and 7.
    const auto Language_Text = [](const std::string& Code, const std::string& Text) {
        return Mov_Full_Atom(Code, Bytes_BE(0x15C7, 2) + Text);
    };
    // QuickTime counts seconds from 1904 on, and 2082844800 of them lead to 1970. The movie was
    // made one day after that and changed two days after it, which gives January 2nd and 3rd.
    constexpr uint32_t Day = 86400, Year_1970 = 2082844800;
    const auto Movie_Header =
        Mov_Full_Atom("mvhd", Bytes_BE(Year_1970 + Day, 4) + Bytes_BE(Year_1970 + 2 * Day, 4) + Bytes_BE(600, 4));
    // Several values are converted on the way. Chapter times count units of 100 ns, so 600000000
    // is a minute. Genre 18 is Rock, since the atom counts from 1 and ID3 from 0. 0x43700000 is
    // 240 as a float, and "/9j/" is FF D8 FF in Base64. The text 8E 74 is read as Mac Roman for
    // language 0, and 93 FA 96 7B as Japanese for language 11.
    const struct
    {
        std::string Atoms;
        std::string Lines;
    } Cases[] = {
        {User(Mov_Atom(
             "\251nam", Bytes_BE(5, 2) + Bytes_BE(0, 2) + "Hello" + Bytes_BE(5, 2) + Bytes_BE(1, 2) + "Salut")),
            "General 0 Title=Hello\n"},
        {User(Mov_Atom("\251nam", Bytes_BE(6, 2) + Bytes_BE(0, 2) + std::string("\xFF\xD8\xFF\xE0\0\x10", 6)) +
              Mov_Atom("\251nam", Bytes_BE(3, 2) + Bytes_BE(0, 2) + "Cat")),
            "General 0 Title=Cat\n"}, // a picture is no text
        {User(Mov_Atom("\251src", Bytes_BE(2, 2) + Bytes_BE(0x15C7, 2) + "\xE9t")),
            "General 0 DistributedBy=\u00E9t\n"},
        // In the scripts of the classic Mac OS, and in UTF-8 with the number of one of its languages.
        {User(Mov_Atom("\251src", Bytes_BE(2, 2) + Bytes_BE(0, 2) + "\x8Et")), "General 0 DistributedBy=\u00E9t\n"},
        {User(Mov_Atom("\251src", Bytes_BE(4, 2) + Bytes_BE(11, 2) + "\x93\xFA\x96\x7B")),
            "General 0 DistributedBy=\u65E5\u672C\n"},
        {User(Mov_Atom("\251src", Bytes_BE(3, 2) + Bytes_BE(0, 2) + "\u00E9t")), "General 0 DistributedBy=\u00E9t\n"},
        {User(Language_Text("albm", std::string("\xFE\xFF\0A\0B", 6))), "General 0 Album=AB\n"},
        {User(Language_Text("kywd", "\x02\x02"
                                    "dv\x04tape")),
            "General 0 Keywords=dv / tape\n"},
        {User(Mov_Full_Atom(
             "chpl", std::string(4, '\0') + "\x02" + Bytes_BE(0, 8) + "\1A" + Bytes_BE(600000000, 8) + "\1B")),
            "Menu 0 00:00:00.000=A\nMenu 0 00:01:00.000=B\n"},
        {User(Mov_Full_Atom(
             "meta", Handler("mdir") +
                         Mov_Atom("ilst",
                             Mov_Atom("covr", Data(13, "\xFF\xD8\xFF")) + Mov_Atom("gnre", Data(0, Bytes_BE(18, 2))) +
                                 Mov_Atom("tmpo", Data(21, Bytes_BE(99, 2))) + Mov_Atom("abcd", Data(21, "\xFF\xFE")) +
                                 Mov_Atom("----", Mov_Full_Atom("name", "Format") + Data(1, "none")) +
                                 Mov_Atom("----", Mov_Full_Atom("name", "MyKey") + Data(1, "x"))))),
            "General 0 Format=MPEG-4\nGeneral 0 Genre=Rock\nGeneral 0 Cover=Yes\nGeneral 0 Cover_Data=/9j/\nGeneral 0 "
            "abcd=-2\nGeneral 0 MyKey=x\n"},
        {Mov_Atom("meta",
             Handler("mdta") + Mov_Full_Atom("keys", Bytes_BE(2, 4) + Key("version") + Key("displayname")) +
                 Mov_Atom("ilst",
                     Mov_Atom(Bytes_BE(1, 4), Data(1, "7.6 (1290)")) + Mov_Atom(Bytes_BE(2, 4), Data(1, "Clip")))),
            "General 0 Title=Clip\nGeneral 0 Encoded_Library=Apple QuickTime 7.6\n"},
        {Mov_Atom("meta",
             Handler("mdir") +
                 Mov_Atom("ilst", Mov_Atom("\251ART", Data(1, "Bo") + Data(1, "Al")) +
                                      Mov_Atom("----", Mov_Full_Atom("name", "ISRC") + Data(1, "X1")) +
                                      Mov_Atom("----", Mov_Full_Atom("name", "ISRC") + Data(1, "X2")) +
                                      Mov_Atom("unsi", Data(22, "\xFF\xFE")) +
                                      Mov_Atom("fps ", Data(23, Bytes_BE(0x43700000, 4))) +
                                      Mov_Atom("sign", Data(67, "\xFF\xFF\xFF\xFE")) + Mov_Atom("none", Data(22, "")))),
            "General 0 Performer=Bo / Al\nGeneral 0 ISRC=X1 / X2\nGeneral 0 unsi=65534\nGeneral 0 fps "
            "=240.000\nGeneral 0 sign=-2\n"},
        {Movie_Header + User(Mov_Atom("\251day", Bytes_BE(4, 2) + Bytes_BE(0, 2) + "1901")),
            "General 0 Encoded_Date=UTC 1970-01-02 00:00:00\nGeneral 0 Recorded_Date=1901\n"},
        {Movie_Header + Movie_Header,
            "General 0 Encoded_Date=UTC 1970-01-02 00:00:00\nGeneral 0 Tagged_Date=UTC 1970-01-03 00:00:00\n"},
    };
    for (const auto& [Atoms, Lines] : Cases)
    {
        // The only frame isn't DV, so no field can come from a DV header.
        Mov_File File({"no DV"});
        File.Vendor = "appl";
        File.Movie_Atoms = Atoms;
        File_Mpeg4 Parser;
        const auto Fields = "\n" + Feed(Parser, File.Bytes(Layout::Header_First));
        std::istringstream Wanted(Lines);
        // A line has to match as a whole: if "Salut" were joined to the title, "Title=Hello" would
        // be missing. Fields beyond the wanted ones go unnoticed.
        for (std::string Line; std::getline(Wanted, Line);)
            EXPECT_NE(Fields.find("\n" + Line + "\n"), std::string::npos) << Line << " is missing:" << Fields;
    }
}

TEST(File_Mpeg4, Lost_Frames_Are_Told)
{
    const auto Frames = Dv_Frames_Spoiled(6);
    Mov_File Movie(Frames);
    // With nothing between the chunks the frames follow one another directly.
    Movie.Between.clear();
    for (const auto Order : Layouts)
        Frames_Lost_Expect_Told<File_Mpeg4>(Movie.Bytes(Order), Frames, 41);

    // With a second track, and with frames before the first fragment.
    const auto Dv = File_Read(Media_Dv_Make());
    std::vector<std::string> Dv_Frames;
    // Each frame of this tape has 144000 bytes, so the first four can be cut out by their place.
    // They are the ones that "-frames:v 4" copies below.
    for (size_t Frame = 0; Frame < 4; Frame++)
        Dv_Frames.push_back(Dv.substr(Frame * 144000, 144000));
    for (const std::string Flags : {"frag_keyframe+empty_moov", "frag_keyframe"})
        Frames_Lost_Expect_Told<File_Mpeg4>(
            File_Read(Media_Make(Dv_Input(Media_Dv_Make()) + "-frames:v 4 -map 0:v -c copy -movflags " + Flags, "mov")),
            Dv_Frames, 12);
}

TEST(File_Mpeg4, Samples_Without_A_Duration)
{
    // Those of the first fragment last up to the next one.
    Mov_File Movie(std::vector<std::string>(2 * Mov_File::Frames_Per_Chunk, "no DV"));
    // The durations of 0 tell nothing. But the second fragment starts Frames_Per_Chunk x 1000
    // units after the first, which leaves 1000 units, or 40 ms, for each sample before it.
    Movie.Durations = {{Mov_File::Frames_Per_Chunk, 0}, {Mov_File::Frames_Per_Chunk, 1000}};
    // The first time isn't 0 and must not be added to the duration.
    Movie.Fragment_Times = {70000, 70000 + Mov_File::Frames_Per_Chunk * 1000};
    File_Mpeg4 Parser;
    const auto Fields = Feed(Parser, Movie.Bytes(Layout::Fragments));
    const auto Duration = std::to_string(2 * Mov_File::Frames_Per_Chunk * 40);
    EXPECT_NE(Fields.find("Video 0 Duration=" + Duration + "\n"), std::string::npos) << Fields;
}

TEST(File_Mpeg4, Brand_Without_A_Row)
{
    File_Mpeg4 Parser;
    // The brand is kept as it stands, while the format falls back to MPEG-4. The movie gets no
    // chunk offsets, as no media data follows.
    const auto Fields = Feed(Parser, Mov_Atom("ftyp", "iso5" + Bytes_BE(0, 4)) + Mov_File({"x"}).Movie({}));
    EXPECT_NE(Fields.find("General 0 Format=MPEG-4\n"), std::string::npos) << Fields;
    EXPECT_NE(Fields.find("General 0 CodecID=iso5\n"), std::string::npos) << Fields;
}

/// HDV has the bit rate of another format.
TEST(File_Mpeg4, Names_Mpeg_Video_By_Its_Code)
{
    const std::string Video = "-f lavfi -i testsrc2=s=352x288:r=25:d=1 -c:v mpeg2video ";
    const auto Hd = Media_Read(Video + "-b:v 25M -minrate 25M -maxrate 25M -bufsize 2M", "mov");
    const auto Hd422 = Media_Read(Video + "-b:v 50M -minrate 50M -maxrate 50M -bufsize 4M -pix_fmt yuv422p", "mov");
    // Two movies are used under two codes each, so nothing but the code can tell their names
    // apart.
    for (auto [Movie, Code, Name] : {std::tuple(Hd, "xdv3", "XDCAM EX 25"), {Hd, "hdv3", "MPEG-2 Video"},
             {Hd422, "xdvc", "XDCAM EX422"}, {Hd422, "xd5c", "XDCAM HD422"}})
    {
        // The sample entry is in the header behind the data, so the last "m2v1" is meant. The new
        // code has four letters too, so nothing moves.
        Movie.replace(Movie.rfind("m2v1"), 4, Code);
        File_Mpeg4 Parser;
        Lines_Expect(Feed(Parser, Movie), {("Video 0 Format_Commercial=" + std::string(Name)).c_str()});
    }
}

/// A scan may have hundreds of megabytes.
TEST(File_Mpeg4, Jpeg_2000_Of_Any_Size)
{
    const auto Picture = Media_Read("-f lavfi -i testsrc2=s=64x48 -frames:v 1 -c:v jpeg2000", "jp2");
    // The size stands in the four bytes before the code, and the contents begin eight bytes after
    // Begin.
    const auto Begin = Picture.find("jp2c") - 4;
    // The box is written anew with a size that takes in two million bytes more. The picture's own
    // header comes before them, and the fields have to be told from that.
    const auto Scan =
        Picture.substr(0, Begin) + Mov_Atom("jp2c", Picture.substr(Begin + 8) + std::string(2'000'000, 'x'));
    Lines_Expect(Feed_Every_Way<File_Mpeg4>(Scan),
        {"General 0 Format=JPEG 2000", "Image 0 Format=JPEG 2000", "Image 0 Width=64", "Image 0 Height=48"});
}

TEST(File_Mpeg4, Padding_Behind_The_Sample_Entries)
{
    Mov_File File({"x"});
    File.Entry_Atoms = Mov_Atom("skip", std::string(100, '\0'));
    auto Movie = File.Bytes(Layout::Header_First);
    // Here the sample entry's size begins, four bytes before its code.
    const auto Entry = Movie.find(File.Codec) - 4;
    // The size of an entry without further atoms. The entry now ends before "skip", while the
    // table around it still includes those 108 bytes.
    const auto Size = Mov_Atom(File.Codec, Mov_File::Entry_Fields(720, 576)).size();
    Movie.replace(Entry, 4, Bytes_BE(Size, 4)); // which leaves the other atom beside it
    File_Mpeg4 Parser;
    const auto Fields = Feed(Parser, Movie);
    EXPECT_NE(Fields.find("Video 0 CodecID=dvcp\n"), std::string::npos) << Fields;
}

TEST(File_Mpeg4, Wrong_Tables_Lose_No_Frame)
{
    const auto Frames = Dv_Frames_Spoiled(6);
    const Dv_Analysis<File_DvDif> Raw(Dv_Frames_Join(Frames));
    const auto Movie = Mov_File(Frames).Bytes(Layout::Header_Last);
    // Code, version and flags take 8 bytes, so the count of a table stands at 8, and in stsz at
    // 12, behind the common sample size. In tkhd and mdhd two times follow first, which puts the
    // ID and the time scale at 16 and the duration at 20.
    const struct
    {
        const char* Atom;
        size_t Offset; ///< from its code on
        std::string Bytes;
    } Cases[] = {
        {"stts", 8, Bytes_BE(0xFFFFFFFF, 4)}, {"stsc", 8, Bytes_BE(0xFFFFFFFF, 4)},
        {"stsz", 12, Bytes_BE(0xFFFFFFFF, 4)}, {"stco", 8, Bytes_BE(0xFFFFFFFF, 4)},
        {"stts", 12, Bytes_BE(0xFFFFFFFF, 4)}, // samples without end
        {"tkhd", 16, Bytes_BE(0xFFFFFFFF, 4)}, // the track's ID
        {"mdhd", 16, Bytes_BE(0, 4)},          // no time scale
        {"mdhd", 20, Bytes_BE(0xFFFFFFFE, 4)}, // a duration without end
        {"dvcp", 36, Bytes_BE(0, 4)},          // no width, no height
        {"dvcp", 82, Bytes_BE(0, 2)},          // a colour table that isn't there
        {"hdlr", 12, "????"},                  // the stream comes from the media's header
    };
    for (const auto& [Atom, Offset, Bytes] : Cases)
    {
        auto Wrong = Movie;
        // The header is the last atom, so the search from the end finds its tables even if a frame
        // holds the same letters.
        Wrong.replace(Wrong.rfind(Atom) + Offset, Bytes.size(), Bytes);
        // The media data itself is whole, so all six frames have to be found, whatever the table
        // says.
        EXPECT_EQ(Dv_Analysis<File_Mpeg4>(Wrong).Events, Raw.Events) << Atom << " " << Offset;
    }
}

TEST(File_Mpeg4, Hostile_Atoms_End)
{
    // Built from the inside out, 6 bytes a layer. The size takes two bytes of seven bits each, the
    // first with its top bit set: for the outermost, 299 x 6 + 3 = 1797 bytes are 8E 05.
    std::string Nested;
    for (int Depth = 0; Depth < 300; Depth++) // ES descriptors, each with its size, a number and flags
        Nested = "\x03" + Bytes_BE(0x80 | (Nested.size() + 3) >> 7, 1) + Bytes_BE((Nested.size() + 3) & 0x7F, 1) +
                 std::string(3, '\0') + Nested;

    Mov_File File(Dv_Frames_Spoiled(4));
    File.Codec = std::string("DV\0\0", 4); // its name is that of the format, which makes it no DV
    File.Entry_Atoms = Mov_Atom("avcC", "\x01") + Mov_Full_Atom("esds", Nested);
    EXPECT_EQ(Dv_Analysis<File_Mpeg4>(File.Bytes(Layout::Header_Last)).Events, "");

    // Samples of one byte without number, in chunks that lie over one another.
    auto Movie = Mov_File(Dv_Frames_Spoiled(4)).Bytes(Layout::Header_Last);
    // Size and number of the samples stand side by side: seven bytes each, and 4294967295 of them.
    Movie.replace(Movie.rfind("stsz") + 8, 8, Bytes_BE(7, 4) + Bytes_BE(0xFFFFFFFF, 4));
    // The samples per chunk in the first entry: 2147483647, far more than the file has bytes.
    Movie.replace(Movie.rfind("stsc") + 16, 4, Bytes_BE(0x7FFFFFFF, 4));
    // The offset of the second chunk, which now begins two bytes behind the first one at 28.
    Movie.replace(Movie.rfind("stco") + 16, 4, Bytes_BE(30, 4));
    Dv_Analysis<File_Mpeg4> Overlapping(Movie);
    // What is found isn't compared; the parser only has to come to its end.
    EXPECT_TRUE(Overlapping.Parser.Is_Finished());
}

/// Sound that starts a second after the picture, which may start at a timecode of an hour.
TEST(File_Mpeg4, Delays_Of_One_Kind_Are_Compared)
{
    for (const auto& [Timecode, Delay] : {std::pair("", u"0"), {" -timecode 01:00:00:00", u"3600000"}})
    {
        Kerulo_Internal Analysis;
        // "-itsoffset" shifts the input that follows it, which is the sound. The timecode concerns
        // the picture.
        const auto File =
            Media_Make(Dv_Input(Media_Dv_Make()) +
                           "-itsoffset 1 -f lavfi -i sine -t 2 -map 0:v -map 1:a -c:v copy -c:a pcm_s16le" + Timecode,
                "mov");
        Analysis.Analysis_Start(Platform::Name_From_Native(File.native()));
        EXPECT_EQ(Analysis.Field_By_Name(Stream_Kind::Video, 0, u"Delay"), Delay);
        EXPECT_EQ(Analysis.Field_By_Name(Stream_Kind::Audio, 0, u"Delay"), u"1000");
        // The difference is that of the two starts within the file. The hour of the timecode isn't
        // subtracted, or the value would be far below zero.
        EXPECT_EQ(Analysis.Field_By_Name(Stream_Kind::Audio, 0, u"Video_Delay"), u"1000");
        EXPECT_EQ(Analysis.Field_By_Name(Stream_Kind::Audio, 0, u"Video_Delay/String"), u"1s 0ms");
    }
}

/// GStreamer tells the size on a screen with square pixels.
TEST(File_Mpeg4, An_Aperture_Is_Within_The_Picture)
{
    // The picture is 720 wide. 704 fits within and is taken; 768, the width of 4:3 at 576 lines
    // with square pixels, doesn't fit, so 720 stays.
    for (const auto& [Aperture, Width] : {std::pair(704, "704"), {768, "720"}})
    {
        Mov_File Movie({"a picture"});
        Movie.Codec = "v210";
        // Width and height are fractions, here over 1. The 16 zeros are the two offsets from the
        // middle, fractions as well.
        Movie.Entry_Atoms = Mov_Atom(
            "clap", Bytes_BE(Aperture, 4) + Bytes_BE(1, 4) + Bytes_BE(576, 4) + Bytes_BE(1, 4) + std::string(16, '\0'));
        File_Mpeg4 Parser;
        EXPECT_EQ(
            Lines_Of(Feed(Parser, Movie.Bytes(Layout::Header_First)), {"Width"}), "Width=" + std::string(Width) + "\n");
    }
}

TEST(File_Mpeg4, Length_Of_The_Last_Frame)
{
    Mov_File Movie(std::vector<std::string>(10, "a picture"));
    Movie.Codec = "v210";
    // 1000 units are 40 ms, so the 950 of the last frame are 38.
    Movie.Durations = {{9, 1000}, {1, 950}};
    File_Mpeg4 Parser;
    Lines_Expect(Feed(Parser, Movie.Bytes(Layout::Header_First)), {"Video 0 Duration_LastFrame=38"});
}

/// The picture starts a second after the sound: that is no start of the recording.
TEST(File_Mpeg4, Delay_Of_An_Edit_Is_Not_Kept)
{
    const auto File = Media_Make("-itsoffset 1 " + Dv_Input(Media_Dv_Make()) +
                                     "-f lavfi -i sine -t 2 -map 0:v -map 1:a -c:v copy -timecode 01:00:00:00",
        "mov");
    File_Mpeg4 Parser;
    Feed(Parser, File_Read(File), {65536});
    // Not 3601000: the second by which the edit shifts the picture isn't added to the timecode.
    EXPECT_EQ(Parser.Stream_Field_Get(0, Video_Delay), u"3600000");
    EXPECT_EQ(Parser.Stream_Field_Get(0, Video_Delay_Original), u"0"); // as the tape itself tells
}

TEST(File_Mpeg4, Media_In_Other_Files)
{
    const auto Frames = Dv_Frames_Spoiled(6);
    const Temporary_Folder Folder;
    const auto Stream = Dv_Frames_Join(Frames);
    Mov_File Movie(Frames);
    Movie.Media_Info = Mov_Alias("", "Self.mov");
    // Saved as Other.mov, it refers for its media to Self.mov, the very file that is analysed
    // below.
    const auto Back = Movie.Bytes(Layout::Header_First);
    Folder.File_Make("Other.mov", Back);
    for (const auto* Name : {"Tape/Clip.dv", "K\u00F6ln.dv", "Ein Tag in K\u00F6ln.dv"})
        Folder.File_Make(Name, Stream);
    // Names in an alias are in Mac Roman, where 9A is the o with two dots. If the folder is gone,
    // the name alone is sought beside the movie, though the movie itself is no match. A folder of
    // ".." or a slash within the name leads nowhere. Full_Name helps where the short name was
    // abbreviated, as in "Ein Tag#1A.dv".
    const struct
    {
        const char* Folder;
        const char* Name;
        const char* Source;
        const char* Source_Info;
        size_t Size; ///< of the other file
        std::u16string Full_Name = {};
    } Cases[] = {
        {"", "Self.mov", "", "", 0}, {"Tape", "Clip.dv", "Tape/Clip.dv", "", Stream.size()},
        {"", "Gone.dv", "Gone.dv", "Missing", 0}, {"..", "Clip.dv", "../Clip.dv", "Missing", 0},
        {"", "Tape/Clip.dv", "Tape/Clip.dv", "Missing", 0},
        {"", "Other.mov", "Other.mov", "Missing", Back.size()},   // there it is this file that can't be opened again
        {"Old", "K\x9Aln.dv", "K\u00F6ln.dv", "", Stream.size()}, // the folder has another name now
        {"Old", "Self.mov", "Old/Self.mov", "Missing", 0},
        {"", "Ein Tag#1A.dv", "Ein Tag in K\u00F6ln.dv", "", Stream.size(), u"Ein Tag in K\u00F6ln.dv"},
        {"", "K\x9Aln.dv", "K\u00F6ln.dv", "", Stream.size(), u"Ko\u0308ln.dv"}, // as a Mac has it, and others haven't
    };
    for (const auto& Case : Cases)
    {
        Movie.Media_Info = Mov_Alias(Case.Folder, Case.Name, Case.Full_Name);
        const auto Bytes = Movie.Bytes(Layout::Header_First);
        Kerulo_Internal Analysis;
        // Self.mov is written anew for each case, into the same folder as the files made above.
        ASSERT_NE(Analysis.Analysis_Start(Folder.File_Make("Self.mov", Bytes)), 0U);
        const auto Field = [&](Stream_Kind Kind, const char16_t* Name) {
            return Analysis.Field_By_Name(Kind, 0, Name).Utf8_Encode();
        };
        EXPECT_EQ(Field(Stream_Kind::Video, u"Source"), Case.Source);
        EXPECT_EQ(Field(Stream_Kind::Video, u"Source_Info"), Case.Source_Info) << Case.Source;
        // The other file counts with its whole size, even Other.mov, which is told as missing.
        const auto Size = Bytes.size() + Case.Size;
        EXPECT_EQ(Field(Stream_Kind::General, u"FileSize"), std::to_string(Size)) << Case.Source;
    }
}

/// The sound of the other file has a track of its own, too.
TEST(File_Mpeg4, Sound_In_Another_File)
{
    const Temporary_Folder Folder;
    Folder.File_Make("tape.mov", File_Read(Media_Make(Dv_Input(Media_Dv_Make()) + "-map 0:v -map 0:a -c copy", "mov")));
    Mov_File Movie(Dv_Frames_Spoiled(6));
    // This track has a handler and a reference, but neither a sample entry nor samples. What
    // describes its sound can only come from the other file.
    const auto Sound_Track = [](const std::string& Media_Info) {
        return Mov_Atom("trak", Mov_Full_Atom("tkhd", std::string(8, '\0') + Bytes_BE(2, 4) + std::string(68, '\0')) +
                                    Mov_Atom("mdia", Mov_Full_Atom("hdlr", "mhlrsoun" + std::string(12, '\0')) +
                                                         Mov_Atom("minf", Media_Info)));
    };
    // A file that exists but holds nothing counts as lost, like one that isn't there.
    Folder.File_Make("empty.mov", "");
    for (const auto& [Name, Lost] : {std::pair("tape.mov", ""), {"gone.mov", "Parts"}, {"empty.mov", "Parts"}})
    {
        Kerulo_Internal Analysis;
        Movie.Movie_Atoms = Sound_Track(Mov_Alias("", Name));
        Analysis.Analysis_Start(Folder.File_Make("movie.mov", Movie.Bytes(Layout::Header_First)));
        EXPECT_EQ(Analysis.Field_By_Name(Stream_Kind::General, 0, Finding.Read_Failure).Utf8_Encode(), Lost) << Name;
    }

    // Now picture and sound both refer to the same file, whose frames hold sound too. Neither of
    // the two sounds may be missing or come twice.
    Movie.Media_Info = Mov_Alias("", "tape.mov");
    Movie.Movie_Atoms = Sound_Track(Movie.Media_Info);
    Kerulo_Internal Analysis;
    Analysis.Analysis_Start(Folder.File_Make("movie.mov", Movie.Bytes(Layout::Header_First)));
    std::string Sounds;
    // The sound track has a codec and no way of muxing; with the sound in the frames it is the
    // other way round.
    for (size_t Pos = 0; Pos < Analysis.Field_Count(Stream_Kind::Audio); Pos++)
        Sounds += Analysis.Field_By_Name(Stream_Kind::Audio, Pos, u"CodecID").Utf8_Encode() + ";" +
                  Analysis.Field_By_Name(Stream_Kind::Audio, Pos, u"MuxingMode").Utf8_Encode() + "\n";
    EXPECT_EQ(Sounds, "sowt;\n;MPEG-4 / DV\n"); // the second one is within the frames
}

/// It gives the start, but neither describes the picture, which is here, nor adds the sound of that file.
TEST(File_Mpeg4, Timecode_In_Another_File)
{
    const auto Frames = Dv_Frames_Spoiled(6);
    const Temporary_Folder Folder;
    const auto Tape = Dv_Frames_Join(Frames);
    // 90000 frames at 25 a second are 3600 s. The number lies directly behind the frames, so its
    // offset is Tape.size(), as the timecode track says below.
    Folder.File_Make("tape.dv", Tape + Bytes_BE(90000, 4)); // frames: an hour
    Mov_File Movie(Frames);
    // Movie is captured by reference, so each call writes and analyses it as it is at that moment.
    // The text holds the number of videos and of sounds, the source of the video and of the menu,
    // and the delay.
    const auto Described = [&] {
        Kerulo_Internal Analysis;
        Analysis.Analysis_Start(Folder.File_Make("movie.mov", Movie.Bytes(Mov_File::Layout::Header_First)));
        std::string Result;
        for (const auto Kind : {Stream_Kind::Video, Stream_Kind::Audio})
            Result += std::to_string(Analysis.Field_Count(Kind)) + " ";
        for (const auto Kind : {Stream_Kind::Video, Stream_Kind::Menu})
            Result += Analysis.Field_By_Name(Kind, 0, u"Source").Utf8_Encode() + ";";
        return Result + Analysis.Field_By_Name(Stream_Kind::Video, 0, u"Delay").Utf8_Encode();
    };
    // This has to run before the atoms of the timecode are added, as it shows what the frames say
    // on their own.
    const auto Alone = Described();
    // The video refers to track 2 for its timecode.
    Movie.Track_Atoms = TimeCode_Reference(2);
    Movie.Movie_Atoms = TimeCode_Track(2, Mov_Alias("", "tape.dv"), Tape.size());
    // 36000000 ms are ten hours, the start by the timecode within the frames.
    EXPECT_EQ(Alone, "1 1 ;;36000000");
    // The hour from the other file takes precedence. Picture and sound are still counted once
    // each, though tape.dv has both.
    EXPECT_EQ(Described(), "1 1 ;tape.dv;3600000");
}

/// How long its one sample lasts says nothing of the Menu, whichever video it belongs to.
TEST(File_Mpeg4, Timecode_Of_The_Second_Video)
{
    Mov_File Movie({"a picture"});
    Movie.Codec = "apcn"; // without a parser
    // Track 2 refers to the timecode track 3, while the first video refers to none.
    const auto Second =
        Mov_Atom("trak", Track_Header(2) + TimeCode_Reference(3) +
                             Mov_Atom("mdia", Mov_Full_Atom("hdlr", "mhlrvide" + std::string(12, '\0'))));
    Movie.Movie_Atoms = Second + TimeCode_Track(3, "", 0);
    const Dv_Analysis<File_Mpeg4> Found(Movie.Bytes(Layout::Header_First));
    EXPECT_NE(Found.Fields.find("Video 1 ID=2\n"), std::string::npos) << Found.Fields;
    EXPECT_NE(Found.Fields.find("Menu 0 Format=TimeCode\n"), std::string::npos) << Found.Fields;
    // The header of the timecode track says a second, 25 units at 25 a second, which must not turn
    // up as a duration.
    EXPECT_EQ(Found.Fields.find("Menu 0 Duration"), std::string::npos) << Found.Fields;
}
