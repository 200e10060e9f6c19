/*
 * Builds DV captures wrapped in AVI and checks that the AVI parser reports the same frame events
 * as the raw DV parser does on the bare frames. A typical test makes frames, lets Avi_File wrap
 * them, damages, cuts or patches the bytes, and runs Dv_Analysis over both forms. Events holds one
 * line per reported frame, while Fields holds the stream's description as text lines.
 * Frame_Offsets ties the two sides together: it gives where each frame's data begins in the AVI
 * bytes, so damage can be placed exactly and mirrored in the expectation.
 */
#include "KeruloLib/Riff_Mpeg4/File_Riff.h"
#include "Support/Avi_File.h"
#include "Support/Dv_Analysis.h"
#include "Support/Media.h"

#include <fstream>
#include <sstream>

using namespace std::string_literals;

namespace
{
constexpr size_t Frames_Count = 12;

struct Avi_Case
{
    const char* Name;
    // The designated initializers used below must follow the order in which Avi_File::Options
    // declares its members, or C++ rejects them.
    Avi_File::Options Options;
};

// Adds nothing to the fixture; it only gives the parameterized tests a name and their Avi_Case.
class File_Riff_Dv : public testing::TestWithParam<Avi_Case>
{};

// The lambda turns Name into the test's suffix, so a new case needs a unique name of letters,
// digits and underscores.
INSTANTIATE_TEST_SUITE_P(Captures, File_Riff_Dv,
    testing::Values(Avi_Case{"Type_1", {.Type_1 = true}}, Avi_Case{"Type_2", {}},
        Avi_Case{"OpenDml_Type_1", {.Type_1 = true, .Segments = 3}}, Avi_Case{"OpenDml_Type_2", {.Segments = 3}},
        Avi_Case{"Interrupted", {.Interrupted = true}},
        Avi_Case{"OpenDml_Interrupted", {.Segments = 3, .Interrupted = true}}),
    [](const auto& Info) { return Info.param.Name; });
}

TEST_P(File_Riff_Dv, Every_Frame_Once)
{
    const auto Frames = Dv_Frames_Spoiled(Frames_Count);
    const Dv_Analysis<File_DvDif> Raw(Dv_Frames_Join(Frames));
    // Guards the comparisons below: two empty event texts would be equal too and prove nothing.
    ASSERT_GE(std::ranges::count(Raw.Events, '\n'), Frames.size());

    const Avi_File File(Frames, GetParam().Options);
    // The way of feeding must not change the result. A piece of 7001 bytes is 87 DIF blocks of 80
    // bytes and 41 more, so its borders keep shifting through blocks and chunk headers.
    for (const auto& Way : {Feed_Way{65536}, Feed_Way{7001, 0}, Feed_Way{}})
    {
        const Dv_Analysis<File_Riff> Avi(File.Bytes, Way);
        EXPECT_EQ(Avi.Events, Raw.Events) << "pieces of " << Way.Piece;
        EXPECT_NE(Avi.Fields.find("Video 0 Duration=440\n"), std::string::npos) << Avi.Fields;
    }
}

TEST(File_Riff_Dv_Described, Written_By_Ffmpeg)
{
    const auto Dv = Media_Dv_Make();
    const Dv_Analysis<File_DvDif> Raw(File_Read(Dv));
    const Dv_Analysis<File_Riff> Avi(File_Read(Media_Make(Dv_Input(Dv) + "-c copy", "avi")));
    // A stream copy leaves the DV data as it is, so the events can be compared with those of the
    // source file; the count makes sure that there is something to compare.
    EXPECT_EQ(std::ranges::count(Avi.Events, '\n'), 25);
    EXPECT_EQ(Avi.Events, Raw.Events);

    // Behind each frame of a movie it puts an empty chunk.
    const auto Movie = Media_Make(Dv_Input(Dv) + "-c copy", "mov");
    // The empty chunks must count neither as frames nor as time: 25 frames at 25 a second remain
    // 1000 ms, with each combination of the two settings.
    const auto Copy = File_Read(Media_Make("-i '" + Movie.native() + "' -c copy", "avi"));
    for (const auto* const Frames_On : {u"0", u"1"})
        for (const auto* const Speed : {u"0", u"1"})
            Lines_Expect(Dv_Analysis<File_Riff>(Copy, {65536}, Frames_On, Speed).Fields,
                {"Video 0 FrameCount=25", "Video 0 Duration=1000", "Video 0 FrameRate=25.000"});
}

/// In the bitmap header; what the stream's header calls the handler says nothing.
TEST(File_Riff_Dv_Described, By_Any_Code_Of_Dv)
{
    const auto Frames = Dv_Frames_Spoiled(2);
    const auto File = Avi_File(Frames, {}).Bytes;
    for (const std::string Code : {"DVSD", "dv25", "dvcp", "dvis", "dvc ", "CDVC", "dv50", "dvh1", "Xyz1"})
    {
        auto Renamed = File;
        // The position is looked up in the untouched file, from the end, because the code stands
        // in the stream's header as well and the later one is meant. Each replacement has four
        // characters, so no size or offset moves.
        Renamed.replace(File.rfind("dvsd"), 4, Code);
        EXPECT_EQ(std::ranges::count(Dv_Analysis<File_Riff>(Renamed).Events, '\n'), 2) << Code;
    }
}

/// A copy that broke off holds every frame up to there, the last one in part.
TEST_P(File_Riff_Dv, Cut_Short)
{
    const auto Frames = Dv_Frames_Spoiled(Frames_Count);
    const Avi_File File(Frames, GetParam().Options);
    // The cuts fall at a fixed size, right behind a chunk header with no byte of its frame, 144000
    // bytes into a frame, which is a full PAL frame, and in the middle of an 80-byte block.
    for (const size_t Cut :
        {size_t{300000}, File.Frame_Offsets[5], File.Frame_Offsets[7] + 144000, File.Frame_Offsets[9] + 40})
    {
        std::string Held;
        // Rebuilds what is left of the video. A frame that begins exactly at the cut adds nothing,
        // and substr shortens only the frame that the cut goes through.
        for (size_t Frame = 0; Frame < Frames.size() && File.Frame_Offsets[Frame] < Cut; Frame++)
            Held += Frames[Frame].substr(0, Cut - File.Frame_Offsets[Frame]);
        const Dv_Analysis<File_DvDif> Raw(Held);
        const Dv_Analysis<File_Riff> Avi(std::string_view(File.Bytes).substr(0, Cut));
        EXPECT_EQ(Avi.Events, Raw.Events) << "cut at " << Cut;
        // What the file should hold differs from what it does.
        if (!GetParam().Options.Interrupted)
        {
            // The count can't come from the frames present: even the last cut leaves fewer than 11
            // that have any data.
            EXPECT_NE(Avi.Fields.find("Video 0 FrameCount=11\n"), std::string::npos) << Avi.Fields;
        }
    }
}

TEST(File_Riff_Dv_Described, Audio_Within_The_Video)
{
    const Dv_Analysis<File_Riff> Avi(Avi_File(Dv_Frames_Spoiled(Frames_Count), {.Type_1 = true}).Bytes);
    for (const char* Line : {"Audio 0 ID=0-0\n", "Audio 0 MuxingMode=DV\n", "Audio 0 Duration=440\n"})
        EXPECT_NE(Avi.Fields.find(Line), std::string::npos) << Line << Avi.Fields;
}

/// The index may be all that tells of a frame that was dropped. A copy from another container may count twice as fast:
/// then an empty chunk fills the time behind each frame.
TEST(File_Riff_Dv_Damaged, Dropped_Frames)
{
    auto Frames = Dv_Frames_Spoiled(15);
    // An empty string stands for a dropped frame. Two of them are neighbours and one is alone, so
    // that runs of empty chunks are tried as well.
    for (const size_t Dropped : {4, 5, 9})
        Frames[Dropped].clear();
    const Avi_File Whole(Frames, {});
    const Dv_Analysis<File_Riff> Empty(Whole.Bytes);
    ASSERT_EQ(std::ranges::count(Empty.Events, '\n'), 14);
    // The bytes end before the later frames and what follows them, yet the count stays at 14, and
    // 14 times 40 ms gives the 560.
    for (const size_t Cut : {5, 7, 12})
        Lines_Expect(Dv_Analysis<File_Riff>(Whole.Bytes.substr(0, Whole.Frame_Offsets[Cut])).Fields,
            {"Video 0 FrameCount=14", "Video 0 Duration=560"});

    // Fifteen frames become 31 chunks. The dropped frames 4 and 5 turn into the four empty chunks
    // 8 to 11, which at 50 a second last as long as two frames at 25, so an empty chunk may be
    // filler or a real gap.
    std::vector<std::string> Filled;
    for (const auto& Frame : Frames)
        Filled.insert(Filled.end(), {Frame, ""});
    Filled.emplace_back(); // as in a copy of the copy
    // However the chunks are laid out, each case must give the events of the plain file above.
    const std::pair<std::vector<std::string>, Avi_File::Options> Cases[] = {
        {Frames, {.Repeated = true}},
        {Frames, {.Type_1 = true, .Repeated = true}},
        {Frames, {.Segments = 2, .Repeated = true}},
        {Filled, {.Rate = 50}},
        {Filled, {.Type_1 = true, .Segments = 2, .Rate = 50}},
    };
    for (const auto& [Chunks, Options] : Cases)
        for (const auto& Way : {Feed_Way{65536}, Feed_Way{7001, 0}})
        {
            const Dv_Analysis<File_Riff> Avi(Avi_File(Chunks, Options).Bytes, Way);
            EXPECT_EQ(Avi.Events, Empty.Events) << Options.Rate << " a second, " << Options.Segments << " segments";
            Lines_Expect(Avi.Fields, {"Video 0 FrameRate=25.000", "Video 0 FrameCount=14", "Video 0 Duration=560"});
        }
}

/// Bytes were lost where a chunk begins: its frame lacks them.
TEST(File_Riff_Dv_Damaged, Chunk_Header_Lost)
{
    auto Frames = Dv_Frames_Spoiled(Frames_Count);
    Avi_File File(Frames, {});
    // The zeros cover 92 bytes before the chunk header, its 8 bytes and the first 100 of the
    // frame. Only those last 100 are repeated in the expected frame. The length stays the same, so
    // the other offsets remain valid.
    File.Bytes.replace(File.Frame_Offsets[5] - 100, 200, 200, '\0');
    Frames[5].replace(0, 100, 100, '\0');
    const Dv_Analysis<File_DvDif> Raw(Dv_Frames_Join(Frames));
    for (const auto& Way : {Feed_Way{65536}, Feed_Way{7001, 0}})
        EXPECT_EQ(Dv_Analysis<File_Riff>(File.Bytes, Way).Events, Raw.Events) << "pieces of " << Way.Piece;
}

/// A rescued drive has zeros in place of what it couldn't read. Every frame is shown, and those that lack blocks tell
/// it.
TEST(File_Riff_Dv_Damaged, Sectors_Lost)
{
    std::vector<std::string> Frames;
    Dv_Stream_Make({.Recording = true}, 4, [&](size_t, const Dv_Frame& Frame) { Frames.push_back(Frame.Bytes); });
    const auto Lines = [](const std::string& Events) {
        std::vector<std::string> Found;
        std::istringstream Stream(Events);
        for (std::string Line; std::getline(Stream, Line);)
            Found.push_back(Line);
        return Found;
    };
    // Works on a copy, so each loss starts from the intact file. ASSERT_EQ leaves only this
    // lambda, which therefore has to return void; the loops that call it go on.
    const auto Expect_Told = [&](const Avi_File& File, size_t Begin, size_t Size) {
        auto Bytes = File.Bytes;
        Bytes.replace(Begin, Size, Size, '\0');
        const auto Rows = Lines(Dv_Analysis<File_Riff>(Bytes).Events);
        ASSERT_EQ(Rows.size(), Frames.size()) << Size << " zeros at " << Begin;
        for (size_t Frame = 0; Frame < Rows.size(); Frame++)
        {
            const size_t Offset = File.Frame_Offsets[Frame];
            // Rounds up to the first block whose beginning is lost, as a block that keeps its
            // beginning isn't told. Zeros from byte 100 of a frame give (100 + 79) / 80 = 2, the
            // block at 160. The maximum keeps the unsigned difference from wrapping when the zeros
            // begin before the frame.
            const size_t Blocks = (std::max(Begin, Offset) - Offset + Dv_Frame::Block_Size - 1) / Dv_Frame::Block_Size;
            const size_t Block = Blocks * Dv_Frame::Block_Size; // the first that lacks its beginning
            // The zeros must reach that block, and it must still belong to this frame: a loss of
            // just the last 2 bytes of 144000 rounds up to 144000, which is past the end, so it's
            // no hit.
            const bool Is_Hit = Block < Frames[Frame].size() && Offset + Block < Begin + Size;
            EXPECT_EQ(Rows[Frame].find("NULL DIFs") != std::string::npos, Is_Hit)
                << Size << " zeros at " << Begin << ", frame " << Frame << ": " << Rows[Frame];
        }
    };
    constexpr size_t Sector = 512;
    for (const auto& Options :
        {Avi_File::Options(), Avi_File::Options{.Type_1 = true}, Avi_File::Options{.Type_1 = true, .Segments = 2}})
    {
        const Avi_File File(Frames, Options);
        // One sector at a time, through the first 5120 bytes.
        for (size_t Begin = 0; Begin < 10 * Sector; Begin += Sector)
            Expect_Told(File, Begin, Sector);
        // From 1024 up to 8192 zeros at the very start, which takes the form's own header away.
        // The frames must be found all the same.
        for (size_t Size = 2 * Sector; Size <= 16 * Sector; Size *= 2)
            Expect_Told(File, 0, Size);
        // Losing 1 to 8 bytes leaves part of the chunk header or nothing of it; 9 and 10 also
        // reach into what stands before it. The rest of the sector hits the frame itself.
        for (const size_t Frame : File.Frame_Offsets)
            for (size_t Lost = 1; Lost <= 10; Lost++) // of the chunk's header
                Expect_Told(File, Frame - Lost, Sector);
    }
}

TEST(File_Riff_Dv_Damaged, Lost_Frames_Are_Told)
{
    const auto Frames = Dv_Frames_Spoiled(6);
    for (const size_t Segments : {1, 3})
        Frames_Lost_Expect_Told<File_Riff>(Avi_File(Frames, {.Segments = Segments}).Bytes, Frames, 41);
}

/// What capture programs and accidents put between the frames, and leave out.
TEST(File_Riff_Dv_Damaged, Movie_Data)
{
    const auto Frames = Dv_Frames_Spoiled(5);
    // Used only within the inserted data, never as a regular frame, so its events show whether
    // that data was taken for video.
    const auto& Last = Frames.back();
    const auto Audio = Riff_Chunk("01wb", std::string(7680, '\x55'));
    const auto Frame = [&](size_t Number) { return Riff_Chunk("00dc", Frames[Number]); };
    // Holds "00dc" followed by 4096, which looks like the header of a frame's chunk. The literal
    // needs its s suffix, or it would end at the first zero byte.
    const auto Index = Riff_Chunk("ix00",
        "\2\0\0\1"s + Number_LE(1, 4) + "00dc" + Number_LE(4096, 8) + "0000" + Number_LE(8, 4) + Number_LE(9, 4));
    // Some entries disturb the step to the next chunk by padding, unknown data or a wrong size;
    // others contain a frame's code where no frame is.
    const struct
    {
        const char* Name;
        std::string Between; ///< the frames 2 and 3
        // What of Between must be reported as video, empty if nothing. The frame without its end
        // has 100010 bytes, of which 1250 whole blocks, or 100000 bytes, count.
        std::string Seen;
    } Cases[] = {
        {"odd size", Riff_Chunk("01wb", "odd"), ""},
        {"odd size without padding", "01wb" + Number_LE(3, 4) + "odd", ""},
        {"odd size with other padding", "01wb" + Number_LE(3, 4) + "odd!", ""},
        {"index after zeros", std::string(100, '\0') + Index, ""},
        {"chunk that nobody knows", Riff_Chunk("abcd", "00db") + "abcdefgh", ""},
        {"index without its header", "00dc"s + Number_LE(16, 4) + Number_LE(4, 4) + Number_LE(144000, 4), ""},
        {"audio of the first stream", Riff_Chunk("00wb", std::string(7680, '\x55')), ""},
        {"wrong size of the audio", "01wb\xFF\xFF\xFF\x7F"s + std::string(7680, '\x55'), ""},
        {"wrong size of a frame", "00dc\xFF\xFF\xFF\x7F"s + Last, Last},
        {"frame without its end", Riff_Chunk("00dc", Last.substr(0, 100010)), Last.substr(0, 100000)},
    };
    const Avi_File File(Frames, {.Interrupted = true});
    // Keeps everything through the list's type, so that chunks put together by hand can follow
    // directly.
    const auto Header = File.Bytes.substr(0, File.Bytes.find("movi") + 4);
    for (const auto& [Name, Between, Seen] : Cases)
    {
        const Dv_Analysis<File_DvDif> Raw(Frames[0] + Frames[1] + Frames[2] + Seen + Frames[3]);
        const auto Bytes = Header + Frame(0) + Frame(1) + Frame(2) + Between + Frame(3);
        for (const auto& Way : {Feed_Way{65536}, Feed_Way{7001, 0}})
            EXPECT_EQ(Dv_Analysis<File_Riff>(Bytes, Way).Events, Raw.Events) << Name << ", pieces of " << Way.Piece;
    }
}

/// The sizes of the form and its list are too small: those of a capture that went on, or the rest of more than 4 GiB.
TEST(File_Riff_Dv_Damaged, List_Size_Too_Small)
{
    const auto Frames = Dv_Frames_Spoiled(Frames_Count);
    const Dv_Analysis<File_DvDif> Raw(Dv_Frames_Join(Frames));
    Avi_File File(Frames, {});
    // The list's code and size, 4 bytes each, stand before its type.
    const size_t List = File.Bytes.find("movi") - 8;
    // The announced end falls on a chunk's border, before it, or inside a frame. Each turn
    // overwrites the same two size fields, so nothing has to be restored.
    for (const size_t End : {File.Frame_Offsets[5] - 8, File.Frame_Offsets[5] - 1000, File.Frame_Offsets[5] + 1000})
    {
        // RIFF sizes don't count the 8 bytes of code and size, hence the subtraction here and for
        // the list.
        File.Bytes.replace(4, 4, Number_LE(End - 8, 4));
        File.Bytes.replace(List + 4, 4, Number_LE(End - List - 8, 4));
        for (const auto& Way : {Feed_Way{65536}, Feed_Way{7001, 0}})
            EXPECT_EQ(Dv_Analysis<File_Riff>(File.Bytes, Way).Events, Raw.Events) << "pieces of " << Way.Piece;
    }
}

/// Without the analysis a few frames describe the stream, and the indexes count the others.
TEST(File_Riff_Dv_Described, Indexes_Count)
{
    for (const size_t Segments : {1, 3})
    {
        const Avi_File File(Dv_Frames_Spoiled(Frames_Count), {.Segments = Segments});
        for (const auto& Way : {Feed_Way{65536}, Feed_Way{7001, 0}})
        {
            // The last argument turns the analysis of the frames off, which is why no events are
            // expected.
            const Dv_Analysis<File_Riff> Avi(File.Bytes, Way, u"0");
            EXPECT_EQ(Avi.Events, "");
            // The values agree with each other: 11 frames of 144000 bytes are 1584000, and at 40
            // ms each they last 440.
            for (const char* Line : {"Video 0 FrameCount=11\n", "Video 0 StreamSize=1584000\n",
                     "Video 0 Standard=PAL\n", "Audio 0 Duration=440\n", "Audio 0 Interleave_VideoFrames=1.00\n",
                     "Audio 0 Interleave_Preload=40\n", "General 0 Interleaved=Yes\n"})
                EXPECT_NE(Avi.Fields.find(Line), std::string::npos) << Line << Avi.Fields;
        }
    }
}

/// A file written to a pipe has no index, and keeps the number of frames that was put there for the time being.
TEST(File_Riff_Dv_Described, Without_The_Rest)
{
    const auto Avi = Avi_File(Dv_Frames_Spoiled(30), {}).Bytes;
    // Declared before the parser, which gets a pointer to it, so that it is destroyed after the
    // parser.
    Analysis_Settings Settings;
    File_Riff Parser;
    Parser.Stream_Tables_Attach(&Settings);
    Parser.Input_Open(Avi.size());
    size_t Read = 0;
    // Feeds from the start until the parser asks to continue elsewhere. Read includes the piece
    // that led to the request, and the first condition keeps each piece within the buffer. A
    // parser that never asks would get nearly the whole file and fail the check below.
    for (constexpr size_t Piece = 65536; Read + Piece < Avi.size() && Parser.Jump_Target == Parser.Unknown;
        Read += Piece)
        Parser.Input_Feed(reinterpret_cast<const uint8_t*>(Avi.data()) + Read, Piece);
    EXPECT_LT(Read, Avi.size() / 2);
}

TEST(File_Riff_Dv_Described, Written_To_A_Pipe)
{
    auto Bytes = Avi_File(Dv_Frames_Spoiled(Frames_Count), {.Interrupted = true}).Bytes;
    // The stream header's length field lies 32 bytes behind the start of its type "vids". The huge
    // number there must give way to the 11 frames, with the analysis or without.
    Bytes.replace(Bytes.find("vids") + 32, 4, Number_LE(0x40000000, 4));
    for (const auto* const Analysis : {u"0", u"1"})
    {
        const Dv_Analysis<File_Riff> Avi(Bytes, {}, Analysis);
        EXPECT_NE(Avi.Fields.find("Video 0 FrameCount=11\n"), std::string::npos) << Avi.Fields;
    }
}
