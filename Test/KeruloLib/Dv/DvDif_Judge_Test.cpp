/*
 * Builds frame records by hand and checks what the judge says of them and in which form the queue
 * releases them. Frame_Make() gives a sound frame that a test then spoils, Released() sends a list
 * through the queue, and Judged() writes verdicts as text. Tests of the judge alone skip the
 * queue; those of the queue pass its output to a judge, because what matters is how the frames are
 * judged once it has settled their system, their counting and their gaps. A judge gathers totals
 * over its frames, so each case has a new one.
 */
#include "KeruloLib/Dv/DvDif_Frame_Queue.h"
#include "KeruloLib/Dv/DvDif_Summary.h"

#include <gtest/gtest.h>

#include <cmath>

// Frames as the finder hands them over, without a byte of DV.

namespace
{
using Frame_Record = DvDif_Frame_Record;

constexpr const DvDif_System& Pal = DvDif_System_Find(true, 0, false, false);
constexpr const DvDif_System& Hd_1080 = DvDif_System_Find(true, 20, true, true);

// The default of 45 is no frame number in a second of video. Recorded times that are made with it
// are printed with blanks in its place, as "14:30:00    ".
DvDif_Time_Record Time_Make(int Hours, int Minutes, int Seconds, int Frames = 45)
{
    DvDif_Time_Record Time;
    Time.Hours = static_cast<uint8_t>(Hours);
    Time.Minutes = static_cast<uint8_t>(Minutes);
    Time.Seconds = static_cast<uint8_t>(Seconds);
    Time.Frames = static_cast<uint8_t>(Frames);
    Time.Valid = true;
    return Time;
}

// Days of May 2024: the year holds two digits and is printed as 2024.
DvDif_Date_Record Date_Make(int Day)
{
    DvDif_Date_Record Date;
    Date.Day = static_cast<uint8_t>(Day);
    Date.Month = 5;
    Date.Year = 24;
    Date.Valid = true;
    return Date;
}

/// A frame without a fault.
Frame_Record Frame_Make(const DvDif_System& System = Pal)
{
    Frame_Record Frame;
    Frame.System = &System;
    Frame.Is_System_Told = Frame.Has_Data = true;
    Frame.Blocks = System.Frame_Blocks();
    for (size_t Channel = 0; Channel < System.Dif_Channels; Channel++)
        Frame.Audio[Channel].Promised = 0xFFF;
    return Frame;
}

/// The frames as they leave the queue.
std::vector<Frame_Record> Released(const std::vector<Frame_Record>& Frames)
{
    std::vector<Frame_Record> Found;
    DvDif_Frame_Queue Queue([&](const Frame_Record& Frame, bool) { Found.push_back(Frame); });
    for (const auto& Frame : Frames)
        Queue.Add(Frame);
    // Lets out the frames that still wait at the end of the list; without it they would be absent
    // from Found.
    Queue.Finish();
    return Found;
}

/// Number, marks and comment of each frame that has some.
std::string Judged(DvDif_Judge& Judge, const std::vector<Frame_Record>& Frames)
{
    std::string Text;
    for (size_t Number = 0; Number < Frames.size(); Number++)
    {
        const auto Verdict = Judge.Frame_Judge(Frames[Number], false);
        // A timecode that is not consecutive hides that it is repeated, so a row has N or R but
        // not both.
        std::string Said = Verdict.Event.Timecode.Not_Consecutive ? " N" : Verdict.Event.Timecode.Repeated ? " R" : "";
        Said += Verdict.Event.RecDateTime.Not_Consecutive ? " recorded N" : "";
        // Several errors of one frame are put in one line, each behind its digit.
        for (size_t Error = 0; Error < DvDif_Error_Count; Error++)
            if (const auto Comment = Verdict.Comments[Error].Utf8_Encode(); !Comment.empty())
                Said += std::string(" ") + DvDif_Error_Digit(Error) + ": " + Comment;
        if (!Said.empty())
            Text += std::to_string(Number) + Said + "\n";
    }
    return Text;
}
}

TEST(DvDif_Judge, Each_Error_By_The_Shares_Of_Its_System)
{
    // Shares depend on the size of the system: 162 blocks are 10% of the 1620 video blocks in PAL
    // and 2.5% of the 6480 in 1080 lines. Sound is counted by channel instead: nine of the 54
    // blocks in six sequences are 16.67% in both. Entry 7 of the first pair belongs to the second
    // six sequences, hence CH2.
    const struct
    {
        std::function<void(Frame_Record&)> Spoil;
        const char* Of_Pal;
        const char* Of_1080;
    } Cases[] = {
        {[](Frame_Record&) {}, "", ""},
        {[](Frame_Record& Frame) { Frame.Sta_Counts[0xA] = 162; }, "0 1: 10.00% (     162 \"A\" errors)\n",
            "0 1:  2.50% (     162 \"A\" errors)\n"},
        {[](Frame_Record& Frame) { Frame.Audio[0].Errors[7] = 9; }, "0 2: CH2: 16.67% ( 9 Dseq=7)\n",
            "0 2: CH2: 16.67% ( 9 Dseq=7)\n"},
        {[](Frame_Record& Frame) { Frame.Audio[1].Errors[7] = 9; }, "", ""}, // nothing was recorded
        {[](Frame_Record& Frame) { Frame.Blocks -= 150; }, "0 4: 150 NULL DIFs\n", "0 4: 150 NULL DIFs\n"},
        {[](Frame_Record& Frame) { Frame.Blocks = Frame.Has_Data = 0; }, "0 4: 1800 NULL DIFs\n",
            "0 4: 7200 NULL DIFs\n"},
        {[](Frame_Record& Frame) { Frame.Arb_Counts = {1, 0, 1619}; }, "0 5: 1 Arb bit=\"0\", 1619 Arb bit=\"2\"\n",
            "0 5: 1 Arb bit=\"0\", 1619 Arb bit=\"2\"\n"},
        {[](Frame_Record& Frame) { Frame.Has_Other_Duration = true; }, "0 6: stts flucuation\n",
            "0 6: stts flucuation\n"},
    };
    for (const auto& Case : Cases)
        for (const auto* System : {&Pal, &Hd_1080})
        {
            // A new frame for each system, since the change is made in place.
            Frame_Record Frame = Frame_Make(*System);
            Frame.Audio_Lost = 0b11;
            Case.Spoil(Frame);
            DvDif_Judge Judge;
            const std::string Expected = System == &Pal ? Case.Of_Pal : Case.Of_1080;
            EXPECT_EQ(Judged(Judge, {Frame}), Expected);
            // The totals must agree with the text: clean exactly where no fault is expected.
            EXPECT_EQ(Judge.Totals_Read().Is_Clean(), Expected.empty());
        }
}

/// The camera's clock, with frames between that have lost it.
TEST(DvDif_Judge, Recordings_End_Where_The_Clock_Jumps)
{
    // Frames between have no clock, but their number tells how far it should go. With 99 between,
    // 100 frames of PAL pass, which are four seconds, so 4 and 5 fit while 0 and 7 start a new
    // range. Between neighbours one second is no jump, but two are.
    const struct
    {
        size_t Frames_Between;
        int Seconds;  ///< that the clock goes on
        bool Is_Told; ///< by the camera, in the first frame behind
        const char* Marks;
        size_t Ranges;
    } Cases[] = {
        {0, 0, false, "", 1},
        {0, 1, false, "", 1},
        {0, 2, false, "1 recorded N\n", 2},
        {0, -1, false, "1 recorded N\n", 2},
        {1, 1, false, "", 1},
        {1, 60, false, "2 recorded N\n", 2},
        {1, 60, true, "2 recorded N\n", 1},
        {99, 4, false, "", 1},
        {99, 5, false, "", 1},
        {99, 0, false, "100 recorded N\n", 2},
        {99, 7, false, "100 recorded N\n", 2},
    };
    for (const auto& Case : Cases)
    {
        // The two more are the first and the last, which have a clock.
        std::vector<Frame_Record> Frames(Case.Frames_Between + 2, Frame_Make());
        Frames.front().Rec_Time = Time_Make(14, 30, 10);
        // Splits the seconds by division toward zero: 60 gives 14:31:10, and -1 gives 14:30:09.
        Frames.back().Rec_Time = Time_Make(14, 30 + Case.Seconds / 60, 10 + Case.Seconds % 60);
        // With no frames between, this is the last frame itself.
        Frames[1].Recording_Starts = Case.Is_Told;
        DvDif_Judge Judge;
        EXPECT_EQ(Judged(Judge, Frames), Case.Marks) << Case.Frames_Between << " " << Case.Seconds;
        EXPECT_EQ(Judge.Totals_Read().Ranges.size(), Case.Ranges) << Case.Frames_Between << " " << Case.Seconds;
    }
}

// A range takes its texts from the frames that can be read, wherever they lie in it, and must not
// borrow from its neighbours what it lacks.
TEST(DvDif_Judge, Ranges_Tell_What_Their_Own_Frames_Say)
{
    // Frames 0, 3 and 8 stay without anything readable. Each falls to the recording beside it, so
    // the three ranges still cover all nine.
    std::vector<Frame_Record> Frames(9, Frame_Make());
    Frames[1].Timecode = Time_Make(10, 0, 0, 1); // the first recording: its first and last frame are unreadable
    Frames[2].Timecode = Time_Make(10, 0, 0, 2);
    Frames[1].Rec_Date = Frames[2].Rec_Date = Date_Make(17);
    Frames[2].Rec_Time = Time_Make(14, 30, 0);
    // The jump of the timecode from 10:00:00:02 to 11:00:00:00 starts this range. The date of the
    // 17th must not be carried over.
    Frames[4].Timecode = Time_Make(11, 0, 0, 0); // the second one has no date
    Frames[5].Rec_Time = Time_Make(14, 30, 0);
    // Starts the third range by the clock, which leaps from 14:30 to 16:00. The date comes from
    // the next frame, and both are joined in one text.
    Frames[6].Rec_Time = Time_Make(16, 0, 0); // the third one has no timecode
    Frames[7].Rec_Date = Date_Make(18);
    DvDif_Judge Judge;
    Judged(Judge, Frames);

    std::string Ranges;
    for (const auto& Row : Range_Rows_Make(Judge.Totals_Read(), 25))
    {
        Ranges += std::to_string(Row.First_Frame) + "-" + std::to_string(Row.Last_Frame);
        for (const auto* Text : {&Row.Timecode_First, &Row.Timecode_Last, &Row.Recorded_First, &Row.Recorded_Last})
            Ranges += "|" + Text->Utf8_Encode();
        Ranges += "\n";
    }
    // The blanks at the ends of these lines are part of the expected text, so an editor that
    // strips them breaks the test.
    EXPECT_EQ(Ranges, R"(0-3|10:00:00:01|10:00:00:02|2024-05-17 14:30:00    |2024-05-17 14:30:00    
4-5|11:00:00:00|11:00:00:00|XXXX-XX-XX 14:30:00    |XXXX-XX-XX 14:30:00    
6-8|XX:XX:XX:XX|XX:XX:XX:XX|2024-05-18 16:00:00    |2024-05-18 16:00:00    
)");
}

TEST(DvDif_Judge, A_Blank_Second_Is_A_Range_Of_Its_Own)
{
    // The order counts: the check at the end of the test takes what stands before Lost as free of
    // faults.
    enum class Untold : uint8_t
    {
        Blank,
        Worn, ///< only the subcode was lost
        Lost,
        Blank_Then_Lost, ///< most of them
    };
    // At 25 frames a second, 24 blank frames are too few for a range, while 25 are enough, even at
    // the very end. In the middle, frames that lost their subcode or all data stay in the range
    // around them, but at the beginning worn ones are set apart. Frame 40 has the timecode
    // 10:00:01:15, as 40 is 25 + 15.
    const struct
    {
        int First; ///< of the frames without timecode, date and clock
        int Count;
        Untold Why;
        const char* Ranges;
    } Cases[] = {
        {0, 40, Untold::Blank, "0-39 XX:XX:XX:XX, 40-249 10:00:01:15, "},
        {0, 40, Untold::Worn, "0-39 XX:XX:XX:XX, 40-249 10:00:01:15, "},
        {50, 100, Untold::Blank, "0-49 10:00:00:00, 50-149 XX:XX:XX:XX, 150-249 10:00:06:00, "},
        {50, 100, Untold::Worn, "0-249 10:00:00:00, "},
        {50, 100, Untold::Lost, "0-249 10:00:00:00, "},
        {50, 100, Untold::Blank_Then_Lost, "0-49 10:00:00:00, 50-149 XX:XX:XX:XX, 150-249 10:00:06:00, "},
        {50, 24, Untold::Blank, "0-249 10:00:00:00, "},
        {225, 25, Untold::Blank, "0-224 10:00:00:00, 225-249 XX:XX:XX:XX, "},
        {225, 25, Untold::Lost, "0-249 10:00:00:00, "},
    };
    for (const auto& Case : Cases)
    {
        DvDif_Judge Judge;
        for (int Number = 0; Number < 250; Number++)
        {
            Frame_Record Frame = Frame_Make();
            if (Number < Case.First || Number >= Case.First + Case.Count)
            {
                // The count goes on through the gap, so the timecode behind it fits and can't be
                // what parts the ranges.
                Frame.Timecode = Time_Make(10, 0, Number / 25, Number % 25);
                Frame.Rec_Date = Date_Make(17);
            }
            else if (Case.Why != Untold::Worn)
            {
                // Takes away the promise of sound. This tells a blank frame from a worn one, which
                // keeps its sound.
                Frame.Audio = {};
                // Of the 100 frames in the mixed case 40 are blank and 60 are lost. Both settings
                // are needed: no blocks and no data.
                if (Case.Why == Untold::Lost || (Case.Why == Untold::Blank_Then_Lost && Number >= Case.First + 40))
                    Frame.Blocks = Frame.Has_Data = 0;
            }
            // The second argument is true for the last of the 250 frames, unlike in Judged(),
            // which passes false throughout.
            Judge.Frame_Judge(Frame, Number == 249);
        }
        std::string Ranges;
        for (const auto& Row : Range_Rows_Make(Judge.Totals_Read(), 25))
            Ranges += std::to_string(Row.First_Frame) + "-" + std::to_string(Row.Last_Frame) + " " +
                      Row.Timecode_First.Utf8_Encode() + ", ";
        EXPECT_EQ(Ranges, Case.Ranges);
        // Blank and worn frames are no faults, but lost ones are, even where they make no range of
        // their own.
        EXPECT_EQ(Judge.Totals_Read().Is_Clean(), Case.Why < Untold::Lost);
    }
}

/// What the first frames don't say is known before they are judged.
TEST(DvDif_Frame_Queue, Frames_Wait_For_What_Judging_Takes)
{
    // Nine errors in each of the first six sequences are all 54 sound blocks of the first channel.
    const auto Lose = [](Frame_Record& Frame) { Frame.Audio[0].Errors = {9, 9, 9, 9, 9, 9}; };
    // Entry 2 is the third pair, so its first channel is CH5. Its promise is set here, because
    // this system has two DIF channels and Frame_Make() stops before entry 2.
    const auto Lose_Second_Pair = [](Frame_Record& Frame) {
        Frame.Audio[2].Errors = {9, 9, 9, 9, 9, 9};
        Frame.Audio[2].Promised = 0xFFF;
    };
    // The error gives the judge a share to work out: 1 of 1620 blocks is 0.06%, which needs the
    // system to be known.
    const auto Untell = [](Frame_Record& Frame) {
        Frame.System = &DvDif_System_Find(true, DvDif_System::Signal_Unknown, false, false);
        Frame.Is_System_Told = false;
        Frame.Sta_Counts[0xA] = 1;
    };
    // A record with 3600 of the 7200 blocks, as if four channels had been taken for two frames of
    // two.
    const auto Untell_Half = [](Frame_Record& Frame) {
        Frame.System = &DvDif_System_Find(true, DvDif_System::Signal_Unknown, true, true);
        Frame.Blocks = Hd_1080.Frame_Blocks() / 2;
        Frame.Is_System_Told = false;
        Frame.Is_Cut_Blindly = true;
    };
    const auto Untell_Other_Half = [&](Frame_Record& Frame) {
        Untell_Half(Frame);
        Frame.Is_Second_Pair = true;
    };
    // A wrong guess of the system that the later frames correct. The blocks are set to match it,
    // and no fault may come of the difference.
    const auto Untell_525 = [](Frame_Record& Frame) {
        Frame.System = &DvDif_System_Find(false, DvDif_System::Signal_Unknown, false, false);
        Frame.Is_System_Told = false;
        Frame.Blocks = Frame.System->Frame_Blocks();
    };
    // Count includes the spoiled frames, so it must not be below the number of changes. Four
    // halves and two sound frames are six records that leave as four frames. In the last case the
    // first half has no partner and lacks 3600 blocks, the next two are joined, and with two sound
    // ones that makes four again.
    const struct
    {
        const char* Name;
        const DvDif_System& System;
        std::vector<std::function<void(Frame_Record&)>> Changes; ///< of the first frames
        size_t Count;                                            ///< then sound ones follow
        const char* Faults;
        size_t Frames;
    } Cases[] = {
        {"sound lost", Pal, {Lose, Lose}, 3, "0 2: CH1: no valid DIF\n1 2: CH1: no valid DIF\n", 3},
        {"no sound at all", Pal, {Lose, Lose, Lose}, 3,
            "0 2: CH1: no valid DIF\n1 2: CH1: no valid DIF\n2 2: CH1: no valid DIF\n", 3},
        {"sound of the second of two pictures lost", DvDif_System_Find(true, 24, true, true),
            {[](Frame_Record&) {}, Lose_Second_Pair}, 3, "1 2: CH5: no valid DIF\n", 3},
        {"concealed", Pal, {Untell}, 3, "0 1:  0.06% (       1 \"A\" errors)\n", 3},
        {"no source pack at all", Pal, {Untell, Untell}, 2,
            "0 1:  0.06% (       1 \"A\" errors)\n1 1:  0.06% (       1 \"A\" errors)\n", 2},
        {"another system before it", Pal, {Untell_525}, 3, "", 3},
        {"cut in halves", Hd_1080, {Untell_Half, Untell_Other_Half, Untell_Half, Untell_Other_Half}, 6, "", 4},
        {"a half missing", Hd_1080, {Untell_Other_Half, Untell_Half, Untell_Other_Half}, 5, "0 4: 3600 NULL DIFs\n", 4},
    };
    for (const auto& Case : Cases)
    {
        std::vector<Frame_Record> Frames(Case.Count, Frame_Make(Case.System));
        for (size_t Number = 0; Number < Case.Changes.size(); Number++)
            Case.Changes[Number](Frames[Number]);
        // From here on the list is what the queue released, so the numbers in the text are those
        // of the output.
        Frames = Released(Frames);
        DvDif_Judge Judge;
        EXPECT_EQ(Judged(Judge, Frames), Case.Faults) << Case.Name;
        EXPECT_EQ(Frames.size(), Case.Frames) << Case.Name;
    }
}

/// Memory cards hold 24, 25 or 30 pictures a second, each with a timecode of its own. One of them is missing here.
/// The first seconds may have lost theirs, or all but a few.
TEST(DvDif_Frame_Queue, Clips_Are_Judged_By_Their_Own_Counting)
{
    constexpr const DvDif_System& Hd_720_50 = DvDif_System_Find(true, 24, true, true);
    constexpr const DvDif_System& Hd_720_60 = DvDif_System_Find(false, 24, true, true);
    // Two channels of 12 sequences have 3600 blocks, and with 10 sequences they have 3000.
    const char* const Told = "49 4: 3600 NULL DIFs\n";
    const char* const Told_60 = "49 4: 3000 NULL DIFs\n";
    // Without times from the container the gap can only be marked at the frame behind it, as "49
    // N". With times the queue puts in an empty frame 49, which is told as lost.
    const struct
    {
        const DvDif_System& System;
        int Rate;     ///< of the timecode
        int Pictures; ///< that share one
        double Step;  ///< in seconds; 0 when the container tells no times
        const char* Marks;
    } Cases[] = {
        {Hd_720_50, 25, 2, 0, "49 N\n"},
        {Hd_720_50, 25, 2, 0.02, Told},
        {Hd_720_50, 25, 1, 0, "49 N\n"},
        {Hd_720_50, 25, 1, 0.04, Told},
        {Hd_720_50, 25, 2, 0.04, Told}, // slow motion
        {Hd_720_60, 30, 1, 1.001 / 30, Told_60},
        {Hd_720_60, 24, 1, 0, "49 N\n"},
        {Hd_720_60, 24, 1, 1.001 / 24, Told_60},
        {DvDif_System_Find(false, 20, true, true), 24, 1, 0, "49 N\n"},
    };
    // Both beginnings without timecode are even in length, so pairs of pictures that share a
    // timecode are not torn at the first readable one.
    for (const auto& Case : Cases)
        for (const auto& [Untold, Are_Some_Told] : {std::pair(0, false), {40, false}, {100, false}, {100, true}})
        {
            std::vector<Frame_Record> Frames;
            for (int Number = -Untold; Number < 200; Number++)
            {
                Frame_Record Frame = Frame_Make(Case.System);
                // Counts from the very first picture, so the timecode at number 0 goes on from the
                // unreadable ones before it.
                const int Count = (Number + Untold) / Case.Pictures;
                // In the beginning of 100 pictures this lets 1, 2, 51 and 52 keep their timecode.
                // Where two pictures share one, 1 and 2 lie on both sides of a change.
                if (Number >= 0 || (Are_Some_Told && (Number + Untold + 1) % 50 / 2 == 1))
                    Frame.Timecode = Time_Make(10, 0, Count / Case.Rate, Count % Case.Rate);
                // Rounded to milliseconds as containers do, so the steps are not quite even.
                if (Case.Step > 0)
                    Frame.Begin = std::round((Number + Untold) * Case.Step * 1000) / 1000;
                // Left out after its time and timecode were counted, so both show the gap.
                if (Number != 49)
                    Frames.push_back(Frame);
            }
            Frames = Released(Frames);
            // Drops the beginning so that the missing picture has the number 49 in each case. This
            // relies on the queue passing on just as many frames there as went in.
            Frames.erase(Frames.begin(), Frames.begin() + Untold);
            DvDif_Judge Judge;
            EXPECT_EQ(Judged(Judge, Frames), Case.Marks)
                << Case.Rate << " " << Case.Pictures << " " << Case.Step << " " << Untold << " " << Are_Some_Told;
        }
}

/// However short the recordings are, and whatever the first frames lost.
TEST(DvDif_Frame_Queue, Recordings_Are_Marked_Where_They_Begin)
{
    constexpr const DvDif_System& Ntsc = DvDif_System_Find(false, 0, false, false);
    constexpr const DvDif_System& Hd_720 = DvDif_System_Find(true, 24, true, true);
    constexpr const DvDif_System& Hd_720_60 = DvDif_System_Find(false, 24, true, true);
    constexpr const DvDif_System& Clip = DvDif_System_Counted(Hd_720_60, DvDif_Counting::Pictures);
    constexpr const DvDif_System& Film =
        DvDif_System_Counted(DvDif_System_Find(false, 20, true, true), DvDif_Counting::Film);
    // A run of frames with a steady timecode. System says how the timecode counts, not how the
    // frame record is labelled.
    struct Recording
    {
        const DvDif_System& System;
        int Second; ///< of its first timecode
        int Frames;
        int First = 0; ///< timecode of that second
    };
    // With two pictures to a timecode, the first may be lost or unreadable without a jump. A third
    // one with the same timecode is a repeat: in the case of the picture that came twice, frames
    // 50 and 51 share 601 seconds, and 52 is marked. Where the first timecodes of a recording are
    // unreadable, the mark goes to the first readable one, 100 instead of 99.
    const struct
    {
        const char* Name;
        std::vector<Recording> Recordings;
        double Step;                ///< in seconds; 0 when the container tells no times
        std::vector<size_t> Untold; ///< frames that lost their timecode
        size_t Missing;             ///< a frame; 0 for none
        const char* Marks;
    } Cases[] = {
        {"short ones", {{Ntsc, 0, 20}, {Ntsc, 600, 20}, {Ntsc, 1200, 20}, {Ntsc, 1800, 200}}, 0, {}, 0,
            "20 N\n40 N\n60 N\n"},
        {"of film", {{Film, 0, 20}, {Film, 600, 20}, {Film, 1200, 20}, {Film, 1800, 200}}, 1.001 / 24, {}, 0,
            "20 N\n40 N\n60 N\n"},
        {"film at midnight", {{Film, 86398, 49}}, 0, {}, 0, ""},
        {"the second picture first", {{Hd_720, 600, 200}}, 0, {0, 2}, 0, ""},
        {"in a later recording", {{Hd_720, 600, 99}, {Hd_720, 0, 200}}, 0, {99, 101, 103}, 0, "100 N\n"},
        {"a picture missing behind zeros", {{Hd_720, 0, 200}}, 0, {}, 3, "3 N\n"},
        {"a picture that came twice", {{Hd_720, 600, 50}, {Hd_720, 601, 1}, {Hd_720, 601, 200}}, 0, {}, 0, "52 R\n"},
        {"a short clip of 720 lines before NTSC", {{Clip, 600, 40}, {Ntsc, 0, 200}}, 0, {}, 0, "40 N\n"},
        {"six pictures of 720 lines before PAL", {{Hd_720_60, 600, 6, 26}, {Pal, 0, 200}}, 0, {}, 0, "6 N\n"},
        {"720 lines behind a short recording of NTSC", {{Ntsc, 600, 70}, {Hd_720_60, 0, 200}}, 0, {}, 0, "70 N\n"},
        {"one missing behind another system", {{Pal, 600, 100}, {Hd_720, 604, 200}}, 0, {}, 101, "101 N\n"},
    };
    for (const auto& Case : Cases)
    {
        std::vector<Frame_Record> Frames;
        for (const auto& [System, Second, Count, First] : Case.Recordings)
            for (int Number = 0; Number < Count; Number++)
            {
                // Frames are labelled with the counting of a tape, whatever their timecode does,
                // so the queue has to find the right one by itself.
                Frame_Record Frame = Frame_Make(DvDif_System_Counted(System, DvDif_Counting::Tape));
                const int Timecode = First + Number / System.Pictures;
                // Wraps at midnight. The film case starts two seconds before it, so after 48
                // frames at 24 a second the last one has zero again, and this must not be marked.
                const int Time = (Second + Timecode / System.Timecode_Rate()) % 86400;
                Frame.Timecode = Time_Make(Time / 3600, Time / 60 % 60, Time % 60, Timecode % System.Timecode_Rate());
                // The size of the list is the number of this frame, so times run on across the
                // recordings and only the timecode tells where one ends.
                if (Case.Step > 0)
                    Frame.Begin = static_cast<double>(Frames.size()) * Case.Step;
                Frames.push_back(Frame);
            }
        // Done before a frame is taken out, so the numbers of the case mean places in the full
        // list.
        for (const size_t Number : Case.Untold)
            Frames[Number].Timecode = {};
        // Zero means none here, so a case can't take out the very first frame.
        if (Case.Missing)
            Frames.erase(Frames.begin() + static_cast<ptrdiff_t>(Case.Missing));
        DvDif_Judge Judge;
        EXPECT_EQ(Judged(Judge, Released(Frames)), Case.Marks) << Case.Name;
    }
}
