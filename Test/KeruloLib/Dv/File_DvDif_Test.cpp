/*
 * Runs the parser over whole DV streams and compares three things: the events, one line for each
 * frame; the statistics; and the fields that describe the streams. Most streams are built frame by
 * frame, with a callback that damages frames by their number, so the expected lines can be worked
 * out by hand. Other tests compare two runs instead, such as a damaged stream fed in pieces of
 * several sizes. Real encoded files come near the end, to show that the built frames are not the
 * only ones that are understood.
 */
#include "Support/Dv_Analysis.h"
#include "Support/Media.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <sstream>

namespace
{
using Analysis = Dv_Analysis<File_DvDif>;

/// Tabs show as "|", and the line breaks of the statistics as themselves.
std::string Visible(std::string Text)
{
    std::ranges::replace(Text, '&', '\n');
    std::ranges::replace(Text, '\t', '|');
    return Text;
}

/// The events, each with the number of its frame.
std::string Frames_Of(const std::string& Events)
{
    std::istringstream Lines(Visible(Events));
    std::string Frames;
    std::string Line;
    // The number is counted here from the lines and does not come from the parser, so a frame that
    // is missing or reported twice shifts all the numbers behind it.
    for (int Number = 0; std::getline(Lines, Line); Number++)
        Frames += std::to_string(Number) + " " + Line + "\n";
    return Frames;
}

std::string Field(const File_DvDif& Parser, Stream_Kind Kind, const char16_t* Name, size_t Pos = 0)
{
    return Parser.Stream_Field_Get_Named({Kind, Pos}, Name).Utf8_Encode();
}

std::string Statistics(const File_DvDif& Parser, const char16_t* Name)
{
    return Visible(Field(Parser, Stream_Kind::Video, Name));
}

/// Every field of every stream that comes from the stream itself.
std::string Description(const File_DvDif& Parser)
{
    std::string Text;
    const auto Fields_Add = [&](Stream_Kind Kind, size_t Pos, std::initializer_list<const char16_t*> Names) {
        for (const char16_t* Name : Names)
            Text += Field(Parser, Kind, Name, Pos) + "; ";
        Text += '\n';
    };
    Fields_Add(Stream_Kind::General, 0, {u"Format", u"Format_Commercial_IfAny", u"Recorded_Date"});
    Fields_Add(Stream_Kind::Video, 0,
        {u"Width", u"Height", u"Standard", u"FrameRate", u"ScanType", u"DisplayAspectRatio", u"Colorimetry", u"BitRate",
            u"BitRate_Maximum", u"Delay"});
    // One line for each audio stream that was found, so a stream too many or too few changes the
    // text as much as a wrong field does.
    for (size_t Pos = 0; Pos < Parser.Stream_Count_Query(Stream_Kind::Audio); Pos++)
        Fields_Add(
            Stream_Kind::Audio, Pos, {u"Format", u"Channel(s)", u"SamplingRate", u"Resolution", u"BitRate", u"Delay"});
    return Text;
}

/// Every fault that the analysis finds, each in a frame of its own.
void Frame_Spoil(size_t Number, Dv_Frame& Frame)
{
    switch (Number)
    {
    case 2:
        // 135 of the 1620 video blocks of a PAL frame, which is 8.33%.
        Frame.Video_Conceal(135, 0xA);
        break;
    case 3:
        // In PAL the first channel has sequences 0 to 5 and the second one 6 to 11. This takes
        // sequence 0, the next call 5 to 11, so the first channel loses two of six (33.33%) and
        // the second one everything.
        Frame.Audio_Lose(0, 1);
        Frame.Audio_Lose(5, 7); // all of the second channel
        break;
    case 4:
        // The frame's own timecode ends in 4. The expected line keeps 4, because the value found
        // first is the one used.
        Frame.Timecode_Break(3, {10, 0, 0, 7, false});
        break;
    case 5:
        Frame.Blocks_Clear(400, 10);
        break;
    case 6:
        Frame.Arb_Mix(20, 3);
        break;
    case 8:
        Frame.Recording_Mark(false, true);
        break;
    case 9:
        Frame.Recording_Mark(true, false);
        break;
    case 10:
        // An empty frame adds no bytes, so the next one follows with a timecode and an Arb that
        // each skip a number.
        Frame.Bytes.clear(); // a frame was dropped
        break;
    case 13:
        Frame.Video_Conceal(1620, 0xF);
        break;
    default:
        break;
    }
}

// The sums follow from Frame_Spoil: 135 + 1620 = 1755 concealed blocks, and nine audio blocks a
// sequence, so 2 * 9 = 18 and 6 * 9 = 54. The blanks at the ends of the lines belong to the
// expected text; an editor that strips them makes the tests fail.
const std::string Spoiled_Counts = R"(Frame count with video error concealment: 2 frames 
Total video error concealment:      1755 errors (     135 "A" errors,     1620 "F" errors)
Frame count with CH1 audio error code: 1 frames 
Total audio error code for CH1:        18 errors (       9 Dseq=0,        9 Dseq=5)
Frame count with CH2 audio error code: 1 frames 
Total audio error code for CH2:        54 errors (       9 Dseq=6,        9 Dseq=7,        9 Dseq=8,        9 Dseq=9,)"
                                   R"(        9 Dseq=A,        9 Dseq=B)
Frame count with DV timecode incoherency: 1 frames 
Frame count with DIF incoherency: 1 frames 
Frame count with Arbitrary bit inconsistency: 1 frames 
Frame count with non-consecutive DV timecode: 1 frames )";
}

TEST(File_DvDif, Undamaged_Streams_Show_No_Fault)
{
    // The starting times are chosen so that 30 frames cross a boundary. From 0:00:59;20 the tenth
    // frame on is 0:01:00;02, as drop-frame skips two numbers there; the recording time passes a
    // full hour, and the last format passes midnight.
    const Dv_Format Formats[] = {
        {.Is_50 = true},
        {.Is_50 = false},
        {.Is_50 = true, .Recording = true},
        {.Is_50 = false, .Recording = true, .Timecode = {0, 0, 59, 20, true}, .Recorded = {10, 59, 59, 20, false}},
        {.Is_50 = true, .Dif_Channels = 2},
        {.Is_50 = false, .Dif_Channels = 2, .Timecode = {23, 59, 59, 20, false}},
    };
    for (const Dv_Format& Format : Formats)
    {
        const Analysis Found(Dv_Stream_Make(Format, 30));
        std::ostringstream Expected;
        Dv_Clock Timecode = Format.Timecode;
        Dv_Clock Recorded = Format.Recorded;
        for (int Number = 0; Number < 30; Number++)
        {
            // The second figure is 3 for the first and the last frame even when nothing is wrong
            // with them, and 10 for the plain ones between. A semicolon before the frames tells
            // drop-frame timecode.
            Expected << Number << (Number == 0 || Number == 29 ? " 3 " : " 10 ") << Timecode.Seconds_Of_Day()
                     << (Timecode.Drop_Frame ? ";" : ":") << Timecode.Frames << " ";
            if (Format.Recording)
                Expected << Recorded.Seconds_Of_Day() << "d";
            else
                Expected << Event_DvDif_Frame::Rec_Seconds_None;
            // The last figure is the Arb, which counts from 0 to 11 and starts again.
            Expected << " " << Number % 12 << "\n";
            Timecode.Advance(Format.Rate());
            Recorded.Advance(Format.Rate());
        }
        EXPECT_EQ(Frames_Of(Found.Events), Expected.str());
        EXPECT_EQ(Statistics(Found.Parser, u"Errors_Stats_End_03"), "No identified errors");
    }
}

TEST(File_DvDif, A_Tape_May_Go_On_In_Another_System)
{
    // The PAL formats differ only in the number of DIF channels, so a change of frame size without
    // a change of system is covered as well.
    const Dv_Format Formats[] = {
        {.Is_50 = true},
        {.Is_50 = false, .Timecode = {10, 0, 59, 0, true}},
        {.Is_50 = true, .Dif_Channels = 2},
        {.Is_50 = true, .Dif_Channels = 4},
    };
    for (const Dv_Format& First : Formats)
        for (const Dv_Format& Second : Formats)
        {
            if (&First == &Second)
                continue;
            const Analysis Found(Dv_Stream_Make(First, 40) + Dv_Stream_Make(Second, 40));
            // No frame may be lost or made up at the seam. The one fault left is the timecode,
            // which does not go on from the first part to the second.
            EXPECT_EQ(std::ranges::count(Found.Events, '\n'), 80);
            EXPECT_EQ(Statistics(Found.Parser, u"Errors_Stats_End_03"),
                "Frame count with non-consecutive DV timecode: 1 frames ");
        }
}

/// The source packs and the number of the sequences outvote the headers; neither does it alone.
TEST(File_DvDif, Pal_With_The_Headers_Of_Ntsc)
{
    // Applies the change to the first Count frames. With a count of 0 the change is never called,
    // which is why an empty function may be passed; calling one would throw.
    const auto In_First = [](size_t Count, const std::function<void(Dv_Frame&)>& Change) -> Dv_Frame_Change {
        return [=](size_t Number, Dv_Frame& Frame) {
            if (Number < Count)
                Change(Frame);
        };
    };
    const Dv_Format Ntsc = {.Is_50 = false, .Timecode = {9, 0, 0, 0, true}};
    // A frame cut to 120000 bytes has exactly the size of an NTSC frame, ten sequences instead of
    // twelve, so its size speaks for the wrong system too. Clearing 300 blocks from block 1500 on
    // does the same with the size kept.
    const struct
    {
        const char* Name;
        Dv_Frame_Change Change;
        std::string Before = {};
        std::string After = {};
    } Cases[] = {
        {"sound", In_First(0, {})},
        {"damaged", Frame_Spoil},
        {"last sequences missing", In_First(2, [](Dv_Frame& Frame) { Frame.Bytes.resize(120000); })},
        {"last sequences NULL", In_First(1, [](Dv_Frame& Frame) { Frame.Blocks_Clear(1500, 300); })},
        {"blank at first", In_First(30, &Dv_Frame::Vaux_Lose)},
        {"between NTSC", In_First(0, {}), Dv_Stream_Make(Ntsc, 8), Dv_Stream_Make(Ntsc, 32)},
    };
    for (const auto& Case : Cases)
    {
        const auto Tape_Make = [&](bool Is_Mislabelled) {
            // The headers are relabelled before the fault goes in, so the fault has the last word
            // on the bytes.
            return Case.Before + Dv_Stream_Make({.Recording = true}, 40, [&](size_t Number, Dv_Frame& Frame) {
                if (Is_Mislabelled)
                    Frame.Headers_Say_525();
                Case.Change(Number, Frame);
            }) + Case.After;
        };
        // The same tape with true headers gives the expected result, so no text has to be written
        // down for these cases.
        const Analysis Expected(Tape_Make(false));
        const Analysis Found(Tape_Make(true));
        EXPECT_EQ(Found.Events, Expected.Events) << Case.Name;
        EXPECT_EQ(Description(Found.Parser), Description(Expected.Parser)) << Case.Name;
    }

    const auto Sound = Dv_Stream_Make(Ntsc, 40);
    auto Misleading = Sound;
    // The other way round: blocks 3 to 5 of a sequence hold the video packs, and byte 6 is the
    // third payload byte of a block's first pack. With bit 0x20 set there the packs speak for PAL,
    // while the headers and the ten sequences still say NTSC.
    for (size_t Sequence = 0; Sequence < Sound.size(); Sequence += DvDif_System::Sequence_Size)
        for (size_t Block = 3; Block < 6; Block++)
            Misleading[Sequence + Block * DvDif_System::Block_Size + 6] |= 0x20; // 50 Hz, says the source pack
    EXPECT_EQ(Analysis(Misleading).Events, Analysis(Sound).Events);
}

TEST(File_DvDif, Every_Fault_Is_Found_In_Its_Frame)
{
    // Fifteen frames are built and fourteen arrive, as frame 10 is left out.
    const std::string Stream = Dv_Stream_Make({.Recording = true}, 15, Frame_Spoil);
    const Analysis Found(Stream);
    // N stands behind a value that does not follow the one before, S and E behind the time of a
    // frame where a recording starts or ends. Faults and jumps of the timecode bring the second
    // figure down to 3, the marks of a recording to 5, and a mixed Arb to 9.
    EXPECT_EQ(Frames_Of(Found.Events), R"(0 3 36000:0 52200d 0
1 10 36000:1 52200d 1
2 3 36000:2 52200d 2  8.33% (     135 "A" errors)||||||||||
3 3 36000:3 52200d 3 |CH1: 33.33% ( 9 Dseq=0,  9 Dseq=5), CH2: no valid DIF|||||||||
4 3 36000:4 52200d 4 ||Timecode incoherency, first detected value is used||||||||
5 3 36000:5 52200d 5 |||10 NULL DIFs|||||||
6 9 36000:6 52200d 6 ||||20 Arb bit="3", 1600 Arb bit="6"||||||
7 10 36000:7 52200d 7
8 5 36000:8 52200dE 8
9 5 36000:9 52200dS 9
10 3 36000:11N 52200d 11N
11 10 36000:12 52200d 0
12 3 36000:13 52200d 1 100.00% (    1620 "F" errors)||||||||||
13 3 36000:14 52200d 2
)");
    EXPECT_EQ(Statistics(Found.Parser, u"Errors_Stats_End_03"), Spoiled_Counts);
    // Five of the 14 frames have errors (2, 3, 4, 5 and 12), which is 35.71%; the mixed Arb of
    // frame 6 makes it six, 42.86%. The jump at frame 10 counts in neither, but it begins a new
    // range, at 10 / 25 = 0.4 seconds.
    EXPECT_EQ(Statistics(Found.Parser, u"Errors_Stats_End_05"), "Frame Count: 14\n\n" + Spoiled_Counts + R"(

Absolute time|DV timecode range        |Recorded date/time range                         |Frame range
00:00:00.000|10:00:00:00 - 10:00:00:09|2024-05-17 14:30:00     - 2024-05-17 14:30:00    |       0 -        9
00:00:00.400|10:00:00:11 - 10:00:00:14|2024-05-17 14:30:00     - 2024-05-17 14:30:00    |      10 -       13

Percent of frames with Error: 35.71%
Percent of frames with Error (including Arbitrary bit inconsistency): 42.86%
Percent of frames with Video Error Concealment: 14.29%
Percent of frames with Audio Errors: 7.14%
Percent of frames with Timecode Incoherency: 7.14%
Percent of frames with DIF Incoherency: 7.14%
Percent of frames with Arbitrary bit inconsistency: 7.14%)");

    // Pieces of 7 bytes cut through blocks and packs, so this shows that nothing depends on where
    // the input is split.
    for (const size_t Piece : {size_t{7}, size_t{4096}, Stream.size()})
    {
        const Analysis In_Pieces(Stream, {Piece}, u"1", u"0");
        EXPECT_EQ(In_Pieces.Events, Found.Events) << Piece;
        EXPECT_EQ(
            Statistics(In_Pieces.Parser, u"Errors_Stats_End_05"), Statistics(Found.Parser, u"Errors_Stats_End_05"))
            << Piece;
        EXPECT_EQ(Description(In_Pieces.Parser), Description(Found.Parser)) << Piece;
    }
}

TEST(File_DvDif, Each_Dif_Channel_Has_Its_Own_Audio)
{
    // Two DIF channels of ten sequences have 2700 video blocks, so 270 are 10%. Each DIF channel
    // carries two audio channels of five sequences: the first five lost are all of CH1, and
    // sequence 5 of the second DIF channel is one fifth of CH4.
    const auto Spoil = [](size_t Number, Dv_Frame& Frame) {
        if (Number == 1)
            Frame.Video_Conceal(270, 1);
        if (Number == 2)
            Frame.Audio_Lose(0, 5);
        if (Number == 3)
            Frame.Audio_Lose(5, 1, 1);
    };
    EXPECT_EQ(Frames_Of(Analysis(Dv_Stream_Make({.Is_50 = false, .Dif_Channels = 2}, 5, Spoil)).Events),
        R"(0 3 36000:0 131071 0
1 3 36000:1 131071 1 10.00% (     270 "1" errors)||||||||||
2 3 36000:2 131071 2 |CH1: no valid DIF|||||||||
3 3 36000:3 131071 3 |CH4: 20.00% ( 9 Dseq=5)|||||||||
4 3 36000:4 131071 4
)");
}

TEST(File_DvDif, Audio_That_Was_Never_Recorded_Is_Not_Lost)
{
    // The second channel is left out here and not damaged. The next part starts at frame 5 of the
    // same second, so that the timecode runs on and no jump hides the answer.
    const std::string Silent = Dv_Stream_Make({}, 5, [](size_t, Dv_Frame& Frame) { Frame.Audio_Leave_Out(6, 6); });
    const std::string Sound = Dv_Stream_Make({.Timecode = {10, 0, 0, 5, false}}, 5);
    const Analysis First(Silent + Sound);
    EXPECT_EQ(Statistics(First.Parser, u"Errors_Stats_End_03"), "No identified errors");
    // Now the silent part comes last, and one sequence of the first channel is really lost in it.
    // Only that one may be reported.
    const Analysis Last(
        Sound + Dv_Stream_Make({.Timecode = {10, 0, 0, 10, false}}, 5, [](size_t Number, Dv_Frame& Frame) {
            Frame.Audio_Leave_Out(6, 6);
            if (Number == 2)
                Frame.Audio_Lose(1, 1);
        }));
    EXPECT_EQ(Statistics(Last.Parser, u"Errors_Stats_End_03"),
        "Frame count with CH1 audio error code: 1 frames \nTotal audio "
        "error code for CH1:         9 errors (       9 Dseq=1)");
}

TEST(File_DvDif, Two_Pictures_Of_720_Lines_Share_A_Timecode)
{
    std::vector<std::string> Pictures;
    Dv_Clock Timecode = {10, 0, 0, 0, false};
    // Each timecode and Arb is used for two pictures, which differ in bit 0x04 of the second byte
    // of their blocks: set in the first, clear in the second.
    for (uint8_t Number = 0; Number < 5; Number++, Timecode.Advance(30))
        for (const char Fsp : {'\x04', '\0'})
        {
            std::string Picture = Dv_Frame({.Is_50 = false, .Dif_Channels = 2, .Timecode = Timecode}, Number).Bytes;
            // The low six bits of the pack's last byte go from 0x04 to 0x18, another signal type.
            // The search goes on from the same position; it ends because the changed pack no
            // longer matches.
            for (size_t Pos = 0; (Pos = Picture.find("\x60\xFF\xFF\xC4", Pos)) != std::string::npos;)
                Picture[Pos + 3] = '\xD8';
            for (size_t Block = 0; Block < Picture.size(); Block += Dv_Frame::Block_Size)
                Picture[Block + 1] = static_cast<char>((Picture[Block + 1] & ~0x04) | Fsp);
            Pictures.push_back(Picture);
        }
    // Joins the pictures as they are at the time of the call, so the second call sees the ones
    // erased in between.
    const auto Frames = [&] {
        std::string Stream;
        for (const auto& Picture : Pictures)
            Stream += Picture;
        return Frames_Of(Analysis(Stream).Events);
    };

    EXPECT_EQ(Frames(), R"(0 3 36000:0 131071 0
1 10 36000:0 131071 0
2 10 36000:1 131071 1
3 10 36000:1 131071 1
4 10 36000:2 131071 2
5 10 36000:2 131071 2
6 10 36000:3 131071 3
7 10 36000:3 131071 3
8 10 36000:4 131071 4
9 3 36000:4 131071 4
)");
    // The first picture is missing, and one that shows in the timecode.
    Pictures.erase(Pictures.begin() + 5);
    Pictures.erase(Pictures.begin());
    // Position 5 was the second picture of 10:00:00:02, so :03 comes one picture early and gets
    // the N. The picture missing at the very beginning leaves no mark, as nothing stands before
    // it.
    EXPECT_EQ(Frames(), R"(0 3 36000:0 131071 0
1 10 36000:1 131071 1
2 10 36000:1 131071 1
3 10 36000:2 131071 2
4 3 36000:3N 131071 3
5 10 36000:3 131071 3
6 10 36000:4 131071 4
7 3 36000:4 131071 4
)");
}

TEST(File_DvDif, Marks_Follow_The_Sequence)
{
    struct Moment
    {
        Dv_Clock Timecode;
        Dv_Clock Recorded;
        uint8_t Arb;
    };
    // R marks a value that repeats and N one that does not follow. A recording time may stay or go
    // on by a second; back from 39600 to 39599 is N. Going from 59;29 to 60;2 is no jump in
    // drop-frame, but 60;3 behind a repeated 60;2 gets an N. Timecodes and Arbs that are zero from
    // the first frame on get no mark.
    const struct
    {
        bool Is_50;
        std::vector<Moment> Moments;
        const char* Frames;
    } Cases[] = {
        {true,
            {{{10, 0, 0, 24}, {10, 59, 59}, 11}, {{10, 0, 1, 0}, {11, 0, 0}, 0}, {{10, 0, 1, 0}, {10, 59, 59}, 0},
                {{10, 0, 3, 0}, {11, 0, 5}, 5}},
            "0 3 36000:24 39599d 11\n1 10 36001:0 39600d 0\n2 3 36001:0R 39599dN 0R\n3 3 36003:0N 39605dN 5N\n"},
        {false,
            {{{0, 0, 59, 29, true}, {}, 3}, {{0, 1, 0, 2, true}, {}, 7}, {{0, 1, 0, 2, true}, {0, 0, 3}, 15},
                {{0, 1, 0, 3, true}, {0, 0, 4}, 15}},
            "0 3 59;29 0d 3\n1 9 60;2 0d 7N\n2 3 60;2R 3dN 15N\n3 3 60;3N 4d 15\n"},
        {false, // drop-frame from the second frame on
            {{{0, 0, 59, 28, false}, {}, 3}, {{0, 0, 59, 29, true}, {}, 4}, {{0, 1, 0, 2, true}, {}, 5}},
            "0 3 59:28 0d 3\n1 10 59;29 0d 4\n2 3 60;2 0d 5\n"},
        {false, // every tenth minute has all its numbers
            {{{0, 9, 59, 29, true}, {}, 3}, {{0, 10, 0, 0, true}, {}, 4}}, "0 3 599;29 0d 3\n1 3 600;0 0d 4\n"},
        {false, // no timecode was recorded
            {{{}, {}, 0}, {{}, {}, 0}, {{}, {}, 0}}, "0 3 0:0 0d 0\n1 10 0:0 0d 0\n2 3 0:0 0d 0\n"},
    };
    for (const auto& Case : Cases)
    {
        std::string Stream;
        for (const Moment& Now : Case.Moments)
            Stream += Dv_Frame(
                {.Is_50 = Case.Is_50, .Recording = true, .Timecode = Now.Timecode, .Recorded = Now.Recorded}, Now.Arb)
                          .Bytes;
        EXPECT_EQ(Frames_Of(Analysis(Stream).Events), Case.Frames);
    }
}

TEST(File_DvDif, Impossible_Recording_Times_Count_As_None)
{
    const auto Spoil = [](size_t Number, Dv_Frame& Frame) {
        // These are the bytes for 2024-05-17 and 14:30:00, the recording time that the frames have
        // by default. With another default nothing would be found and replaced, and the expected
        // lines would not come out.
        const std::string_view Date = "\xFF\xD7\xE5\x24";
        const std::string_view Time = "\xFF\x80\xB0\xD4";
        if (Number == 1)
            for (size_t Pos = 0; (Pos = Frame.Bytes.find(Time, Pos)) != std::string::npos;)
                Frame.Bytes.replace(Pos, 4, "\xFF\xFE\xFE\xFE");
        if (Number == 2)
            for (size_t Pos = 0; (Pos = Frame.Bytes.find(Date, Pos)) != std::string::npos;)
                Frame.Bytes.replace(Pos, 4, "\xFF\xD7\xE5\xFF");
    };
    // The "d" tells that there is a date. Frame 1 keeps it and loses the time, which shows as
    // 131071, the value for none; frame 2 keeps the time and loses the "d".
    EXPECT_EQ(Frames_Of(Analysis(Dv_Stream_Make({.Recording = true}, 4, Spoil)).Events),
        "0 3 36000:0 52200d 0\n1 10 36000:1 131071d 1\n2 10 36000:2 52200 2\n3 3 36000:3 52200d 3\n");
}

TEST(File_DvDif, Stts_Ranges_Mark_Their_Frames)
{
    struct Track_Parser : File_DvDif
    {
        // The end of a range is not part of it: {0, 1} marks one frame and {3, 6} three, which
        // makes the four expected. The last range lies beyond the eight frames and adds nothing.
        Track_Parser() { Stts_Ranges = {{0, 1}, {3, 6}, {20, 30}}; }
    };
    const Dv_Analysis<Track_Parser> Found(Dv_Stream_Make({}, 8));
    EXPECT_EQ(Statistics(Found.Parser, u"Errors_Stats_End_03"), "Frame count with stts fluctuation: 4 frames ");
    EXPECT_NE(Frames_Of(Found.Events).find("\n3 3 36000:3 131071 3 |||||stts flucuation|||||\n"), std::string::npos);
}

TEST(File_DvDif, A_Bad_Beginning_Is_Still_Recognised)
{
    // Clears blocks 4, 17, 30 and so on in the first frame only. As 13 does not divide 150, the
    // damage falls on other places in each sequence.
    const auto Spoil = [](size_t Number, Dv_Frame& Frame) {
        for (size_t Block = 4; Block < 1800 && !Number; Block += 13)
            Frame.Blocks_Clear(Block, 1);
    };
    const std::string Stream = Dv_Stream_Make({}, 3, Spoil);
    EXPECT_TRUE(Analysis(Stream).Parser.Is_Accepted());
    // Starts 100 blocks into a sequence, so recognition can't rely on a header at the first byte.
    EXPECT_TRUE(Analysis(Stream.substr(100 * Dv_Frame::Block_Size)).Parser.Is_Accepted());
    EXPECT_TRUE(Analysis(Dv_Stream_Make({}, 3).substr(100 * Dv_Frame::Block_Size)).Parser.Is_Accepted());
}

TEST(File_DvDif, A_Damaged_Block_Does_Not_Change_The_Description)
{
    const std::string Expected = Description(Analysis(Dv_Stream_Make({}, 4)).Parser);
    const auto Vaux_Lose = [](size_t Number, Dv_Frame& Frame) {
        if (!Number)
            Frame.Vaux_Lose();
    };
    // Sets bit 0x08 in the ID of one header, that of sequence 7 in the third frame, so this block
    // claims to be of a second DIF channel. One such block must not turn the description into that
    // of a stream with two.
    const auto Fsc_Set = [](size_t Number, Dv_Frame& Frame) {
        if (Number == 2)
            Frame.Bytes[7 * Dv_Frame::Sequence_Blocks * Dv_Frame::Block_Size + 1] |= 0x08;
    };
    EXPECT_NE(Description(Analysis(Dv_Stream_Make({}, 4, Vaux_Lose)).Parser).find("720; 576; PAL; 25.000;"),
        std::string::npos);
    EXPECT_EQ(Description(Analysis(Dv_Stream_Make({}, 4, Fsc_Set)).Parser), Expected);
}

TEST(File_DvDif, Progressive_Video_Has_The_Name_That_Its_Term_Has)
{
    // Only bit 0x10 of the pack's last byte changes, from 0xFC to 0xEC, and it does so in each
    // frame.
    const std::string Stream = Dv_Stream_Make({}, 4, [](size_t, Dv_Frame& Frame) {
        for (size_t Pos = 0; (Pos = Frame.Bytes.find("\x61\x3F\xC8\xFC", Pos)) != std::string::npos;)
            Frame.Bytes[Pos + 3] = '\xEC';
    });
    EXPECT_EQ(Field(Analysis(Stream).Parser, Stream_Kind::Video, u"Interlacement"), "PPF");
}

TEST(File_DvDif, Ranges_Begin_With_The_First_Frame)
{
    // The end of another recording stands before it.
    const Dv_Format Other = {.Recording = true, .Timecode = {1, 0, 0, 0, false}};
    // Of the other frame 44000 bytes are left. Its timecode is 01:00:00:00, so it would show if
    // the range began with what these bytes say.
    const std::string Stream = Dv_Frame(Other, 0).Bytes.substr(100000) + Dv_Stream_Make({.Recording = true}, 3);
    EXPECT_NE(Statistics(Analysis(Stream).Parser, u"Errors_Stats_End_05").find(R"(|Frame range
00:00:00.000|10:00:00:00 - 10:00:00:02|2024-05-17 14:30:00     - 2024-05-17 14:30:00    |       0 -        2
)"),
        std::string::npos);
}

TEST(File_DvDif, Files_Of_Other_Formats_Leave_No_Frames)
{
    // What looks like subcode before NULL blocks ends a frame each time.
    std::string Foreign;
    for (int Number = 0; Number < 400; Number++)
        Foreign += std::string(80, '\x21') + std::string(80, '\0');
    // Containers have something before the first frame.
    const std::string Sound = Dv_Stream_Make({}, 4);
    // The length is given because the text has NULs in it; without it the string would be empty.
    const std::string Movie = std::string("\0\0\0\x14", 4) + "ftypqt  " + std::string(24, '\x20') + Sound;
    const std::string Other = std::string(4000, '\x1F') + Sound;
    for (const std::string& Content : {Foreign, Movie, Other, std::string(200000, '\0'), std::string(200000, '\xFF')})
    {
        const Analysis Found(Content);
        // It is not enough to refuse the file: frames reported before the decision would show in
        // the events, and there must be none, even where whole frames follow the foreign bytes.
        EXPECT_FALSE(Found.Parser.Is_Accepted());
        EXPECT_EQ(Found.Events, "");
    }
}

TEST(File_DvDif, Foreign_Bytes_Before_The_First_Frame_Are_Passed_Over)
{
    struct Late_Parser : File_DvDif
    {
        Late_Parser() { May_Begin_Late = true; }
    };
    const std::string Tape = Dv_Stream_Make({.Recording = true}, 14, Frame_Spoil);
    const Analysis Sound(Tape);
    // 65536 bytes are still passed over; further down 70000 are too many and the file is refused.
    const std::string Foreign[] = {
        "\x55", std::string(512, '\0'), std::string(1000, '\xFF'), std::string(65536, '\x12')};
    for (const std::string& Bytes : Foreign)
        for (const size_t Piece : {size_t{4096}, size_t{1} << 20})
        {
            const Dv_Analysis<Late_Parser> Found(Bytes + Tape, {Piece});
            EXPECT_EQ(Found.Events, Sound.Events) << Bytes.size();
            EXPECT_EQ(Description(Found.Parser), Description(Sound.Parser)) << Bytes.size();
        }

    // A container has something before each frame; others hold a tape as it is.
    std::string Container;
    // Five bytes go before each PAL frame of 144000 bytes, so the frames are whole but don't
    // follow each other directly.
    for (size_t Begin = 0; Begin < Tape.size(); Begin += 144000)
        Container += "frame" + Tape.substr(Begin, 144000);
    // FAT16 has its name at byte 54 of the first sector. This and the signatures of archives below
    // lead to a refusal, although the tape behind them could be read.
    const std::string Disk = std::string(54, '\0') + "FAT16   " + std::string(20000, '\0');
    for (const std::string& Other : {Container, "!<arch>\n" + Tape, "\x71\xC7" + std::string(30, '\0') + Tape,
             "xar!" + std::string(2000, '\x12') + Tape, "\x20\x12-lh0-" + std::string(30, '\x12') + Tape, Disk + Tape,
             std::string(70000, '\x12') + Tape})
        EXPECT_FALSE(Dv_Analysis<Late_Parser>(Other).Parser.Is_Accepted());
}

TEST(File_DvDif, A_Ruined_Tape_Is_Read_To_Its_End)
{
    const size_t Count = 400;
    // The first frame stays whole. Later ones lose three blocks in each of twelve sequences, which
    // are the 36 NULL DIFs; blocks 2 and 4 remain, and the timecode is still found.
    const auto Spoil = [](size_t Number, Dv_Frame& Frame) {
        for (size_t Sequence = 0; Number && Sequence < 12; Sequence++)
            for (const size_t Block : {1, 3, 5})
                Frame.Blocks_Clear(Sequence * Dv_Frame::Sequence_Blocks + Block, 1);
    };
    const Analysis Found(Dv_Stream_Make({}, Count, Spoil));
    EXPECT_EQ(std::ranges::count(Found.Events, '\n'), Count);
    // The last frame is 399 = 15 * 25 + 24, hence 36015:24, and its Arb is 399 % 12 = 3.
    EXPECT_NE(Frames_Of(Found.Events).find("399 3 36015:24 131071 3 |||36 NULL DIFs|||||||\n"), std::string::npos);
}

TEST(File_DvDif, A_Stream_Of_Nothing_But_Frame_Starts_Is_Given_Up)
{
    const std::string Sound = Dv_Stream_Make({}, 4);
    std::string Stream = Sound;
    // Three blocks are only the beginning of a sequence, so 30000 frames seem to start and none
    // goes on.
    for (int Number = 0; Number < 30000; Number++)
        Stream.append(Sound, 0, 3 * Dv_Frame::Block_Size);
    const auto Frames = std::ranges::count(Analysis(Stream).Events, '\n');
    // The limits are wide on purpose of the count: the parser has to go on for a good while, yet
    // stop well before the 30000 starts are used up.
    EXPECT_GT(Frames, 10000);
    EXPECT_LT(Frames, 15000);
}

TEST(File_DvDif, Real_Files)
{
    // The frames are those of one second, and the descriptions end in one line for each audio
    // stream: one for plain DV, two for DV50, four of one channel for the 1080-line stream, and
    // none for the raw video without sound. Blanks at the ends of lines count here too.
    const struct
    {
        const char* Options;
        size_t Frames;
        const char* Description;
    } Cases[] = {
        {"-target pal-dv", 25, R"(DV; ; 2070-01-01 00:00:00; 
720; 576; PAL; 25.000; Interlaced; 1.333; 4:2:0; 24441600; ; 0; 
PCM; 2; 48000; 16; 1536000; 0; 
)"},
        {"-target ntsc-dv", 29, R"(DV; DVCPRO; 2070-01-01 00:00:00; 
720; 480; NTSC; 29.970; Interlaced; 1.333; 4:1:1; 24417183; ; 0; 
PCM; 2; 48000; 16; 1536000; 0; 
)"},
        {"-target pal-dv50", 25, R"(DV; DVCPRO 50; 2070-01-01 00:00:00; 
720; 576; PAL; 25.000; Interlaced; 1.333; 4:2:2; 48883200; ; 0; 
PCM; 2; 48000; 16; 1536000; 0; 
PCM; 2; 48000; 16; 1536000; 0; 
)"},
        {"-c:v dvvideo -pix_fmt yuv422p -s 1280x1080 -r 30000/1001 -ac 2 -f dv", 29,
            R"(DV; DVCPRO HD; 2070-01-01 00:00:00; 
1280; 1080; NTSC; 29.970; Interlaced; 1.778; 4:2:2; 97668732; ; 0; 
PCM; 1; 48000; 16; 768000; 0; 
PCM; 1; 48000; 16; 768000; 0; 
PCM; 1; 48000; 16; 768000; 0; 
PCM; 1; 48000; 16; 768000; 0; 
)"},
        {"-map 0 -c:v dvvideo -pix_fmt yuv422p -s 960x720 -r 50 -f rawvideo", 50, R"(DV; DVCPRO HD; ; 
960; 720; PAL; 50.000; Progressive; 1.778; 4:2:2; 97766400; ; ; 
)"},
    };
    for (const auto& Case : Cases)
    {
        SCOPED_TRACE(Case.Options);
        const std::string Source = "-f lavfi -i testsrc2=size=720x576:rate=25 -f lavfi -i sine=sample_rate=48000 -t 1 ";
        const std::string Stream = File_Read(Media_Make(Source + Case.Options, "dv"));
        const Analysis Found(Stream);
        EXPECT_EQ(Statistics(Found.Parser, u"Errors_Stats_End_03"), "No identified errors");
        EXPECT_EQ(std::ranges::count(Found.Events, '\n'), Case.Frames);
        EXPECT_EQ(Description(Found.Parser), Case.Description);
        EXPECT_EQ(Description(Analysis(Stream, {65536}, u"0", u"0").Parser), Case.Description);

        // The first frames don't tell which system they are of.
        Dv_Frame Lost(Stream.substr(0, 3 * Stream.size() / Case.Frames));
        Lost.Vaux_Lose();
        // The first three frames have lost their video packs and the rest is as it was. For PAL
        // they are 3 * 3600000 / 25 = 432000 bytes. Neither the number of frames nor the
        // statistics may change.
        const Analysis Blind(Lost.Bytes + Stream.substr(Lost.Bytes.size()));
        EXPECT_EQ(Statistics(Blind.Parser, u"Errors_Stats_End_03"), "No identified errors");
        EXPECT_EQ(std::ranges::count(Blind.Events, '\n'), Case.Frames);
    }

    // The same faults in an encoded file have to give the same counts as in built frames.
    const Analysis Spoiled(Dv_Stream_Change(File_Read(Media_Dv_Make()), Frame_Spoil));
    EXPECT_EQ(Statistics(Spoiled.Parser, u"Errors_Stats_End_03"), Spoiled_Counts);
}

TEST(File_DvDif, Lines_Without_A_Callback)
{
    // Declared before the parser, which gets its address, and so destroyed after it.
    Analysis_Settings Settings;
    Settings.Setting_Apply(u"File_DvDif_Analysis", u"1");
    File_DvDif Parser;
    Parser.Stream_Tables_Attach(&Settings);
    Feed(Parser, Dv_Stream_Make({.Is_50 = false, .Recording = true}, 5, Frame_Spoil));
    const std::string First =
        "       0|00:00:00.000|10:00:00:00| |2024-05-17 14:30:00    | |0| | | | | | | | | | | | | |||||||||||\n";
    const std::string Second =
        "       1|00:00:00.033|10:00:00:01| |2024-05-17 14:30:00    | |1| | | | | | | | | | | | | |||||||||||\n";
    // In NTSC the same faults weigh differently: 135 of 1350 video blocks are 10%, and a channel
    // has five sequences. Sequence 5 belongs to the second channel here, so the first one loses
    // only one of five.
    const std::string Others =
        R"(       2|00:00:00.066|10:00:00:02| |2024-05-17 14:30:00    | |2| | | |1| | | | | | | | | |10.00% (     135 "A" errors)||||||||||
       3|00:00:00.100|10:00:00:03| |2024-05-17 14:30:00    | |3| | | | |2| | | | | | | | ||CH1: 20.00% ( 9 Dseq=0), CH2: no valid DIF|||||||||
       4|00:00:00.133|10:00:00:04| |2024-05-17 14:30:00    | |4| | | | | |3| | | | | | | |||Timecode incoherency, first detected value is used||||||||
)";
    EXPECT_EQ(Statistics(Parser, u"Errors_Stats_10"), First + Second + Others);
    // Frame 1 is the only plain one and is missing here; the first frame stays although it has no
    // fault.
    EXPECT_EQ(Statistics(Parser, u"Errors_Stats_03"), First + Others);
}
