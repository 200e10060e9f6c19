/*
 * Checks that File_Frames gives back by index what was added, and that many short files stay small
 * in memory. The first test reads 50,000 events back; the second compares the heap before and
 * after.
 */
#include "Core/File_Frames.h"

#include <gtest/gtest.h>

#include <malloc.h>

TEST(File_Frames, Every_Frame_Keeps_Its_Comment)
{
    // Some faults go on for several frames, some frames have none, and one comment is very long.
    const auto Comment = [](size_t Frame) {
        return Frame == 5000 ? std::string(1'000'000, 'x') : Frame % 7 ? std::to_string(Frame / 3) : "";
    };
    constexpr size_t Count = 50000;
    File_Frames Frames;
    for (size_t Frame = 0; Frame < Count; Frame++)
    {
        // Text is gone after each pass and its two tabs are not expected back, so Add has to keep
        // a copy without them.
        const std::string Text = Comment(Frame) + "\t\t";
        Event_DvDif_Frame Event;
        Event.Comment = Frame % 7 ? Text.c_str() : nullptr;
        Event.RecDateTime.Seconds = static_cast<uint32_t>(Frame);
        Frames.Add(Event);
    }

    ASSERT_EQ(Frames.Count(), Count);
    for (size_t Frame = 0; Frame < Count; Frame++)
    {
        const Event_DvDif_Frame& Event = Frames.At(Frame);
        ASSERT_EQ(Event.RecDateTime.Seconds, Frame);
        ASSERT_EQ(Event.Comment ? std::string(Event.Comment) : "", Frame % 7 ? Comment(Frame) : "") << Frame;
    }
}

TEST(File_Frames, Short_Files_Take_Little_Memory)
{
    // Big blocks are mapped apart from the heap and counted in hblkhd, so both numbers are needed.
    const auto Memory = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
    const size_t Before = Memory();
    std::vector<File_Frames> Files(1000);
    for (File_Frames& Frames : Files)
        for (size_t Frame = 0; Frame < 10; Frame++)
        {
            Event_DvDif_Frame Event;
            Event.Comment = "5.00%\t";
            Frames.Add(Event);
        }
    EXPECT_LT(Memory() - Before, Files.size() * 10'000);
}
