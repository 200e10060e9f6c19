/*
 * Makes synthetic DV streams, spoils chosen frames and compares the event rows that the raw DV,
 * AVI, QuickTime and Matroska parsers give. The parameterized test takes its damage from one
 * table, holds the raw rows against the expected faults and then measures the containers by those
 * raw rows. Faults() cuts rows down to frame number and comment, so that expectations stay short.
 * The later tests turn to what happens in the container itself: dropped frames, wrong durations,
 * bytes cut out of the file and zeroed sectors.
 */
#include "KeruloLib/Container/File_Mk.h"
#include "KeruloLib/Riff_Mpeg4/File_Mpeg4.h"
#include "KeruloLib/Riff_Mpeg4/File_Riff.h"
#include "Support/Avi_File.h"
#include "Support/Dv_Analysis.h"
#include "Support/Mkv_File.h"
#include "Support/Mov_File.h"

#include <sstream>

// The same damaged frames, as a raw file and in each container, are the same rows.

namespace
{
// The expected text of the case that cuts the last frame short has 39 written into it, so a new
// count needs a new text there.
constexpr size_t Frames_Count = 40;
constexpr size_t Concealed = 37; ///< shows that the frames behind the damage keep their number

// A row of the table. An empty Change leaves the stream whole, and Faults has the form that
// Faults() below builds, one line for a frame.
struct Damage
{
    const char* Name;
    Dv_Frame_Change Change;
    const char* Faults; ///< number and comment of each frame that has one, but for that of the concealed one
    Dv_Format Format = {.Recording = true};
};

// 150 blocks of 80 bytes are 12000 bytes. A frame of 12 sequences thus has 1800 blocks or 144000
// bytes, which the offsets in the table are counted in.
constexpr size_t Sequence_Size = Dv_Frame::Sequence_Blocks * Dv_Frame::Block_Size;

/// Changes one frame.
Dv_Frame_Change In_Frame(size_t Wanted, const std::function<void(Dv_Frame&)>& Change)
{
    // Captures by copy, because the returned function is called long after the parameters are
    // gone.
    return [=](size_t Number, Dv_Frame& Frame) {
        if (Number == Wanted)
            Change(Frame);
    };
}

// Clears one block of each kind in a sequence: header, subcode, VAUX, audio and, as the last one,
// video. Five blocks in 12 sequences make the 60 that the table expects.
void Holes_Make(Dv_Frame& Frame)
{
    for (size_t Sequence = 0; Sequence < 12; Sequence++)
        for (const size_t Block : {0, 2, 5, 6, 149})
            Frame.Blocks_Clear(Sequence * Dv_Frame::Sequence_Blocks + Block, 1);
}

// Keeps the size, so that the frame still takes its full room in the stream and in its container.
void All_Clear(Dv_Frame& Frame)
{
    Frame.Bytes.assign(Frame.Bytes.size(), '\0');
}

// Expected counts are whole blocks of 80 bytes. A byte cut out at 30040 hits block 375, the 76th
// of its sequence, and costs the 74 behind it, until the next sequence header gives a new hold.
// Cutting 2001 bytes from 23000 on hits block 287: the 12 behind it and the 150 of the next
// sequence, whose header is gone, make 162. Bytes that are added in the same place cost as much as
// the one cut out.
const Damage Damages[] = {
    {"None", {}, ""},
    {"Holes_In_All_Sequences", In_Frame(5, Holes_Make), "5 60 NULL DIFs\n"},
    {"Holes_In_The_First_Frame", In_Frame(0, Holes_Make), "0 60 NULL DIFs\n"},
    {"Ten_Null_Blocks", In_Frame(5, [](Dv_Frame& Frame) { Frame.Blocks_Clear(400, 10); }), "5 10 NULL DIFs\n"},
    {"Null_Frames",
        [](size_t Number, Dv_Frame& Frame) {
            // Each such frame must be told with its full 12 * 150 = 1800 blocks, and the frames
            // behind must not move up.
            if (Number >= 5 && Number < 8)
                All_Clear(Frame);
        },
        "5 1800 NULL DIFs\n6 1800 NULL DIFs\n7 1800 NULL DIFs\n"},
    {"Null_Frames_First",
        [](size_t Number, Dv_Frame& Frame) {
            if (Number < 2)
                All_Clear(Frame);
        },
        "0 1800 NULL DIFs\n1 1800 NULL DIFs\n"},
    {"Null_Frames_525",
        [](size_t Number, Dv_Frame& Frame) {
            // A 525 line frame has 10 sequences, thus 1500 blocks. The first two are lost before
            // any frame has told the system, yet they must not be counted as 1800.
            if (Number < 2 || Number == 5)
                All_Clear(Frame);
        },
        "0 1500 NULL DIFs\n1 1500 NULL DIFs\n5 1500 NULL DIFs\n", {.Is_50 = false}},
    {"Null_Frames_Of_Two_Channels",
        [](size_t Number, Dv_Frame& Frame) {
            // Two channels double the frame to 3600 blocks. Frame 0 stays whole here, so the
            // number of channels can be known before the first loss.
            if (Number == 1 || Number == 5)
                All_Clear(Frame);
        },
        "1 3600 NULL DIFs\n5 3600 NULL DIFs\n", {.Dif_Channels = 2}},
    {"Header_Null", In_Frame(5, [](Dv_Frame& Frame) { Frame.Blocks_Clear(0, 1); }), "5 1 NULL DIFs\n"},
    {"Header_Missing", In_Frame(5, [](Dv_Frame& Frame) { Frame.Bytes.erase(0, 80); }), "5 1 NULL DIFs\n"},
    {"First_Header_Null", In_Frame(0, [](Dv_Frame& Frame) { Frame.Blocks_Clear(0, 1); }), "0 1 NULL DIFs\n"},
    {"All_Headers_Null",
        In_Frame(5,
            [](Dv_Frame& Frame) {
                // Without a single header in the frame its borders must still be found: just the
                // 12 headers are missing, not what lies between them.
                for (size_t Sequence = 0; Sequence < 12; Sequence++)
                    Frame.Blocks_Clear(Sequence * Dv_Frame::Sequence_Blocks, 1);
            }),
        "5 12 NULL DIFs\n"},
    {"Blocks_Missing", In_Frame(5, [](Dv_Frame& Frame) { Frame.Bytes.erase(8000, 800); }), "5 10 NULL DIFs\n"},
    {"Blocks_Missing_Behind_A_Timecode", In_Frame(5, [](Dv_Frame& Frame) { Frame.Bytes.erase(160, 16000); }),
        "5 200 NULL DIFs\n"},
    {"Sequence_Numbers_Damaged",
        In_Frame(5,
            [](Dv_Frame& Frame) {
                // Flips one bit in the second byte of the header, where the sequence number
                // stands: 0 becomes 4, 3 becomes 7 and 10 becomes 14. No block is lost by that, so
                // no fault is expected.
                for (const size_t Sequence : {0, 3, 10})
                    Frame.Bytes[Sequence * Sequence_Size + 1] ^= 0x40;
            }),
        ""},
    {"End_And_Next_Header_Missing",
        [](size_t Number, Dv_Frame& Frame) {
            // Leaves 100000 / 80 = 1250 of 1800 blocks, so 550 are missing at the end.
            if (Number == 5)
                Frame.Bytes.resize(100000);
            // Takes the first 20000 / 80 = 250 blocks. The gap spans the border of two frames, and
            // its 800 blocks must be split between them as 550 and 250.
            if (Number == 6)
                Frame.Bytes.erase(0, 20000);
        },
        "5 550 NULL DIFs\n6 250 NULL DIFs\n"},
    {"Cut_Short", In_Frame(Frames_Count - 1, [](Dv_Frame& Frame) { Frame.Bytes.resize(100010); }),
        "39 550 NULL DIFs\n"},
    {"Byte_Cut_Out", In_Frame(5, [](Dv_Frame& Frame) { Frame.Bytes.erase(30040, 1); }), "5 74 NULL DIFs\n"},
    {"Byte_Cut_Out_At_The_Beginning", In_Frame(0, [](Dv_Frame& Frame) { Frame.Bytes.erase(10, 1); }),
        "0 150 NULL DIFs\n"},
    {"Bytes_Cut_Out_At_The_End", In_Frame(5, [](Dv_Frame& Frame) { Frame.Bytes.erase(143950, 9); }), "5 1 NULL DIFs\n"},
    {"Bytes_Cut_Out_Of_Two_Sequences",
        In_Frame(5, [](Dv_Frame& Frame) { Frame.Bytes.erase(2 * Sequence_Size - 1000, 2001); }), "5 162 NULL DIFs\n"},
    {"Header_Cut", In_Frame(5, [](Dv_Frame& Frame) { Frame.Bytes.erase(2, 7); }), "5 150 NULL DIFs\n"},
    {"Timecode_Cut", In_Frame(5, [](Dv_Frame& Frame) { Frame.Bytes.erase(80 + 32, 1); }), "5 149 NULL DIFs\n"},
    {"Bytes_Added", In_Frame(5, [](Dv_Frame& Frame) { Frame.Bytes.insert(30040, std::string(999, '\x55')); }),
        "5 74 NULL DIFs\n"},
    {"Bytes_Added_Between_Sequences",
        In_Frame(5, [](Dv_Frame& Frame) { Frame.Bytes.insert(5 * Sequence_Size, std::string(99, '\x55')); }),
        "5 1 NULL DIFs\n"},
    {"Packet_Twice", In_Frame(5, [](Dv_Frame& Frame) { Frame.Bytes.insert(30240, Frame.Bytes, 30240, 480); }),
        "5 1 NULL DIFs\n"},
    {"Foreign_Frames",
        [](size_t Number, Dv_Frame& Frame) {
            // The bytes are not null but are no DIF blocks either, so they count as lost like
            // cleared ones.
            if (Number == 5 || Number == 6)
                Frame.Bytes.assign(Frame.Bytes.size(), '\xF5');
        },
        "5 1800 NULL DIFs\n6 1800 NULL DIFs\n"},
};

/// The comment of each frame that has one.
std::string Faults(const std::string& Events)
{
    // Expects one line for a frame, in order: the number put before the comment is the count of
    // lines and is not read from the row.
    std::istringstream Lines(Events);
    std::string Found;
    std::string Line;
    for (size_t Frame = 0; std::getline(Lines, Line); Frame++)
    {
        // Tabs would otherwise stay in the comment and spoil the comparison.
        std::erase(Line, '\t');
        size_t Begin = 0;
        // Looks for the fourth space behind the first character, where the comment begins. The
        // check against npos matters: npos + 1 is 0, and the search would start again at the front
        // of the line.
        for (int Column = 0; Column < 4 && Begin != Line.npos; Column++)
            Begin = Line.find(' ', Begin + 1);
        // A row with fewer spaces has no comment and is left out. The space found is kept, so it
        // parts the number from the comment, as in "5 60 NULL DIFs".
        if (Begin != Line.npos)
            Found += std::to_string(Frame) + Line.substr(Begin) + "\n";
    }
    return Found;
}

class Damaged_Frames : public testing::TestWithParam<Damage>
{};

// GoogleTest takes only letters, digits and underscores in these names, and no name twice.
INSTANTIATE_TEST_SUITE_P(
    All, Damaged_Frames, testing::ValuesIn(Damages), [](const auto& Info) { return std::string(Info.param.Name); });
}

// Spoils the frames once and feeds the same copies to each format, so a difference can only come
// from the container or its parser.
TEST_P(Damaged_Frames, Keep_Their_Rows)
{
    std::vector<std::string> Frames;
    Dv_Stream_Make(GetParam().Format, Frames_Count, [&](size_t Number, Dv_Frame& Frame) {
        // Conceals a single video block, in a frame that no case of the table damages.
        if (Number == Concealed)
            Frame.Video_Conceal(1, 0xA);
        // The case without damage has an empty function, and calling that would throw.
        if (GetParam().Change)
            GetParam().Change(Number, Frame);
        // The copy is taken after the change, with the size that the frame has by then.
        Frames.push_back(Frame.Bytes);
    });

    const auto Stream = Dv_Frames_Join(Frames);
    const Dv_Analysis<File_DvDif> Raw(Stream);
    EXPECT_EQ(std::ranges::count(Raw.Events, '\n'), Frames_Count);
    std::string Found = Faults(Raw.Events);
    // One concealed block is 0.06% of the 1620 video blocks of a PAL frame, 0.07% in 525 lines and
    // 0.03% with two channels, so this beginning fits all formats. The number is that of
    // Concealed, written out.
    const size_t Concealment = Found.find("37  0.0");
    ASSERT_NE(Concealment, std::string::npos) << Found;
    // Takes out the whole line with its line break, so that what is left can be compared with the
    // table.
    Found.erase(Concealment, Found.find('\n', Concealment) + 1 - Concealment);
    EXPECT_EQ(Found, GetParam().Faults);
    // Rows must not depend on how the bytes are handed to the parser.
    EXPECT_EQ(Dv_Analysis<File_DvDif>(Stream, {77}).Events, Raw.Events);

    const auto Avi = Avi_File(Frames, {}).Bytes;
    EXPECT_EQ(Dv_Analysis<File_Riff>(Avi).Events, Raw.Events);
    EXPECT_EQ(Dv_Analysis<File_Riff>(Avi, {7001, 0}).Events, Raw.Events);
    for (const auto Order : {Mov_File::Layout::Header_Last, Mov_File::Layout::Fragments})
        EXPECT_EQ(Dv_Analysis<File_Mpeg4>(Mov_File(Frames).Bytes(Order)).Events, Raw.Events) << int(Order);
    // The file is told whether it holds 50 or 60 field video, as one case of the table has 525
    // lines.
    for (const bool Are_Grouped : {false, true})
        EXPECT_EQ(Dv_Analysis<File_Mk>(Mkv_Dv_File(Frames, GetParam().Format.Is_50, Are_Grouped)).Events, Raw.Events);
}

/// AVI has an empty chunk for a frame that the capture dropped, QuickTime an empty sample or one that lasts longer.
TEST(Dropped_Frames, Have_Their_Own_Rows)
{
    // The first frame, two neighbours in the middle and the last of the twelve.
    const std::vector<size_t> Dropped = {0, 5, 6, 11};
    std::vector<std::string> Frames;
    Dv_Stream_Make({.Recording = true}, 12, [&](size_t Number, Dv_Frame& Frame) {
        // An empty string stands for a dropped frame, and keeps the place of the others in the
        // list.
        Frames.push_back(std::ranges::count(Dropped, Number) ? "" : Frame.Bytes);
    });
    const std::string Expected = "0 1800 NULL DIFs\n5 1800 NULL DIFs\n6 1800 NULL DIFs\n11 1800 NULL DIFs\n";

    const Dv_Analysis<File_Riff> Avi(Avi_File(Frames, {}).Bytes);
    EXPECT_EQ(Faults(Avi.Events), Expected);
    EXPECT_NE(Avi.Fields.find("Errors_Stats_End_03=Frame count with DIF incoherency: 4 frames \n"), std::string::npos)
        << Avi.Fields;
    for (const auto Order : {Mov_File::Layout::Header_First, Mov_File::Layout::Fragments})
        EXPECT_EQ(Dv_Analysis<File_Mpeg4>(Mov_File(Frames).Bytes(Order)).Events, Avi.Events) << int(Order);

    // Matroska begins with the first frame that is there, and ends with the last one.
    const auto Rest = [](const std::string& Events) { return Events.substr(Events.find('\n') + 1); };
    // Frame 0 is empty and is left out, so the dropped frames 5, 6 and 11 become 4, 5 and 10.
    const Dv_Analysis<File_Mk> Mkv(Mkv_Dv_File({Frames.begin() + 1, Frames.end()}));
    EXPECT_EQ(Faults(Mkv.Events), "4 1800 NULL DIFs\n5 1800 NULL DIFs\n10 1800 NULL DIFs\n");
    // The first row of the Matroska file is not compared. Its rows from 1 on must equal those from
    // 2 on in AVI, which still has the row of the dropped frame 0.
    EXPECT_EQ(Rest(Mkv.Events), Rest(Rest(Avi.Events)));
    EXPECT_NE(Mkv.Fields.find("Video 0 FrameCount=11\n"), std::string::npos) << Mkv.Fields;

    // Eight frames are left, with no sign of the gaps but the durations that follow.
    std::erase(Frames, "");
    Mov_File Movie(Frames);
    // The fourth frame lasts 3000 instead of 1000, so two rows are put in behind row 3. The sum of
    // 10000 makes the 10 frames that are expected as the count.
    Movie.Durations = {{3, 1000}, {1, 3000}, {4, 1000}};
    for (const auto Order : {Mov_File::Layout::Header_First, Mov_File::Layout::Fragments})
    {
        const Dv_Analysis<File_Mpeg4> Found(Movie.Bytes(Order));
        EXPECT_EQ(Faults(Found.Events), "3 stts flucuation\n4 1800 NULL DIFs\n5 1800 NULL DIFs\n");
        EXPECT_NE(Found.Fields.find("Video 0 FrameCount=10\n"), std::string::npos) << Found.Fields;
        EXPECT_NE(Found.Fields.find("Video 0 FrameCount_Speed=10\n"), std::string::npos) << Found.Fields;
    }
}

/// Whatever the rate of the clip is: here it is slower than the tape.
TEST(Dropped_Frames, None_Are_Missing_Behind_A_Blank_Beginning)
{
    std::vector<std::string> Frames;
    Dv_Stream_Make({.Is_50 = false, .Recording = true}, 90, [&](size_t Number, Dv_Frame& Frame) {
        // No timecode can be read in the first 70 frames, and 20 sound ones follow.
        if (Number < 70)
            All_Clear(Frame);
        Frames.push_back(Frame.Bytes);
    });
    const auto Found = Faults(Dv_Analysis<File_Mk>(Mkv_Dv_File(Frames)).Events);
    // The 70 cleared frames have their faults. One more would mean that frames were made up to
    // fill the distance in time.
    EXPECT_EQ(std::ranges::count(Found, '\n'), 70) << Found;
}

/// The first frame doesn't tell that it has 1080 lines, made of two pairs of DIF channels.
TEST(Damaged_Frames, No_Block_Of_1080_Lines_Is_Taken_For_Another)
{
    std::vector<std::string> Frames;
    Dv_Stream_Make({.Is_50 = false, .Dif_Channels = 4}, 3, [&](size_t Number, Dv_Frame& Frame) {
        // Changes the first frame alone; the two behind it still say what the picture is. No block
        // was lost, so no fault may be shown.
        if (!Number)
            Frame.Vaux_Lose();
        Frames.push_back(Frame.Bytes);
    });
    EXPECT_EQ(Faults(Dv_Analysis<File_Mpeg4>(Mov_File(Frames).Bytes(Mov_File::Layout::Header_First)).Events), "");
}

/// Bytes that were lost within a frame cost none of those behind it, whether it is the last one of its cluster or not.
TEST(Damaged_Frames, Matroska_Goes_On_Behind_Lost_Bytes)
{
    for (const size_t Number : {5, 9})
    {
        auto Frames = Dv_Frames_Spoiled(15);
        auto File = Mkv_Dv_File(Frames);
        // Cuts five sequences out of the file, behind the first two of the frame, while the sizes
        // in the container stay as they were. This must come before the next line, or the frame
        // could no longer be found.
        File.erase(File.find(Frames[Number]) + 24000, 60000);
        Frames[Number].erase(24000, 60000);
        EXPECT_EQ(Dv_Analysis<File_Mk>(File).Events, Dv_Analysis<File_DvDif>(Dv_Frames_Join(Frames)).Events) << Number;
    }
}

/// Sectors that a rescued drive lost cost what lay in them: the rest of each frame is shown, though its block or all
/// that describes the track is gone.
TEST(Damaged_Frames, Matroska_Goes_On_Behind_Lost_Sectors)
{
    std::vector<std::string> Frames;
    Dv_Stream_Make({.Recording = true}, 50, [&](size_t, const Dv_Frame& Frame) { Frames.push_back(Frame.Bytes); });
    const auto File = Mkv_Dv_File(Frames);
    // Searches the undamaged file, whose offsets hold for the damaged copy too. It needs frames
    // that differ from each other, as the first match is taken.
    const auto Begin_Of = [&](size_t Frame) { return File.find(Frames[Frame]); };
    // Offsets reach a few bytes before a frame to hit the header of its block. The hole before
    // frame 10 takes the last 400 bytes at most of what precedes it and over 100 of the frame
    // itself. Five megabytes are more than 36 frames of 144000 bytes.
    const struct
    {
        const char* Name;
        size_t Begin;
        size_t Size;
    } Holes[] = {
        {"head", 0, 512},
        {"beginning", 0, 8192},
        {"beginning and two frames", 0, 300000},
        {"entry of the track", 60, 100},
        {"size of a block", Begin_Of(5) - 11, 200},
        {"end of a frame, the next cluster and its first block", Begin_Of(10) - 400, 512},
        {"five megabytes", Begin_Of(4) + 1000, 5 * 1024 * 1024},
        {"block of the last frame", Begin_Of(49) - 12, 512},
    };
    for (const auto& Hole : Holes)
    {
        auto Damaged = File;
        // Writes as many zeros as it takes away, so nothing behind the hole moves.
        Damaged.replace(Hole.Begin, Hole.Size, Hole.Size, '\0');
        std::string Raw;
        // Gathers what is left of each frame at its old place. A raw stream with the same zeros
        // gives the rows that the container must match.
        for (size_t Frame = 0; Frame < Frames.size(); Frame++)
            Raw += Damaged.substr(Begin_Of(Frame), Frames[Frame].size());
        const auto Expected = Dv_Analysis<File_DvDif>(Raw).Events;
        for (const auto& Way : {Feed_Way{122880}, Feed_Way{7001, 0}})
            EXPECT_EQ(Dv_Analysis<File_Mk>(Damaged, Way).Events, Expected) << Hole.Name;
    }
    Frames.resize(12);
    Frames_Lost_Expect_Told<File_Mk>(Mkv_Dv_File(Frames), Frames, 1);
}

/// A damaged duration is no tape full of dropped frames.
TEST(Dropped_Frames, Not_By_A_Damaged_Duration)
{
    std::vector<std::string> Frames;
    Dv_Stream_Make({.Recording = true}, 11, [&](size_t, Dv_Frame& Frame) { Frames.push_back(Frame.Bytes); });
    Mov_File Dropped(Frames);
    // Takes out frames 5 and 6, so the timecode of this movie has a real gap of two.
    Dropped.Frames.erase(Dropped.Frames.begin() + 5, Dropped.Frames.begin() + 7);
    Frames.resize(9);
    Mov_File Movie(Frames);
    Mov_File Timeless(std::vector(9, Frames.front())); // their timecode stands still
    // One bit too many, 1 << 24, in the duration of the fifth frame. The sum is 4000 + 16778216 +
    // 4000 = 16786216 units, or 16786 frames of 1000.
    Movie.Durations = Timeless.Durations = {{4, 1000}, {1, 1000 + (1 << 24)}, {4, 1000}};
    for (const auto Order : {Mov_File::Layout::Header_First, Mov_File::Layout::Fragments})
    {
        const Dv_Analysis<File_Mpeg4> Found(Movie.Bytes(Order));
        // The timecode goes on without a gap, which refutes the duration: the row is marked, but
        // the count stays at nine.
        EXPECT_EQ(Faults(Found.Events), "4 stts flucuation\n");
        EXPECT_NE(Found.Fields.find("Video 0 FrameCount=9\n"), std::string::npos) << Found.Fields;

        const Dv_Analysis<File_Mpeg4> Doubted(Timeless.Bytes(Order));
        EXPECT_EQ(Faults(Doubted.Events), "4 stts flucuation\n");
        // Without a timecode that moves, nothing refutes the duration. No rows are made up, but
        // the count shows the 16786.
        EXPECT_NE(Doubted.Fields.find("Video 0 FrameCount=16786\n"), std::string::npos) << Doubted.Fields; // a warning
    }

    // Where the next fragment tells when it begins, the duration is known all the same.
    Movie.Fragment_Times = {0, 3000, 6000};
    const Dv_Analysis<File_Mpeg4> Mended(Movie.Bytes(Mov_File::Layout::Fragments));
    EXPECT_EQ(Faults(Mended.Events), "");

    // Frames that were dropped are told with and without these times.
    Dropped.Durations = {{4, 1000}, {1, 3000}, {4, 1000}};
    // The second fragment lasts 1000 + 3000 + 1000 = 5000 units, from 73000 to 78000, so times and
    // durations agree about the gap. The times need not begin at zero.
    Dropped.Fragment_Times = {70000, 73000, 78000};
    const Dv_Analysis<File_Mpeg4> Told(Dropped.Bytes(Mov_File::Layout::Fragments));
    EXPECT_EQ(Faults(Told.Events), "4 stts flucuation\n5 1800 NULL DIFs\n6 1800 NULL DIFs\n");
}
