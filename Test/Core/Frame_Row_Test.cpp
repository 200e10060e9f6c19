/*
 * Fills a row from a hand-made event and compares its whole text, tabs included. The second test
 * changes one event step by step, so values set earlier still count in later checks until it is
 * reset.
 */
#include "Core/Frame_Row.h"

#include <gtest/gtest.h>

namespace
{
std::string Row_Text(const Event_DvDif_Frame& Event, size_t Frame, double Frame_Rate)
{
    Frame_Row Row;
    Row.Fill(Event, Frame, Frame_Rate, Frame_Rate);
    std::string Text;
    Row.Text_Append(Text);
    return Text;
}
}

TEST(Frame_Row, Absent_Values_Are_Placeholders)
{
    EXPECT_EQ(Row_Text({}, 0, 25), "       0\t00:00:00.000\tXX:XX:XX:XX\t \tXXXX-XX-XX XX:XX:XX.XXX\t \tX");
}

TEST(Frame_Row, Every_Value_Has_Its_Column)
{
    Event_DvDif_Frame Event;
    Event.Timecode.Seconds = 10 * 3600;
    Event.Timecode.Frames = 0;
    Event.RecDateTime.Year = 9;
    Event.RecFramesDate.Month = 5;
    Event.RecFramesDate.Day = 12;
    Event.RecDateTime.Seconds = 14 * 3600 + 30 * 60 + 5;
    Event.RecFramesDate.Frames = 0;
    Event.Arb.Present = 1;
    Event.Arb.Value = 3;
    EXPECT_EQ(Row_Text(Event, 0, 25), "       0\t00:00:00.000\t10:00:00:00\t \t2009-05-12 14:30:05.000\t \t3");

    // Drop frame puts a semicolon before the frames; 3723 seconds are 1 hour, 2 minutes and 3
    // seconds, hence 01:02:03;04.
    Event.Timecode.Drop_Frame = 1;
    Event.Timecode.Seconds = 3723;
    Event.Timecode.Frames = 4;
    Event.Timecode.Repeated = 1;
    // Years have two digits: 9 came out as 2009, 75 does as 1975.
    Event.RecDateTime.Year = 75;
    Event.RecDateTime.Not_Consecutive = 1;
    Event.RecDateTime.Start = 1;
    Event.RecFramesDate.Frames = 12;
    Event.Arb.Value = 11;
    Event.Arb.Not_Consecutive = 1;
    Event.Comment = "3.70% (      50 \"A\" errors)\t\t\t\t\tlonger\t\t\t\t\t";
    EXPECT_EQ(Row_Text(Event, 1001, 29.97F),
        "    1001\t00:00:33.400\t01:02:03;04\tR\t1975-05-12 14:30:05.400\tN\tB\tN\tS\t \t"
        "1\t \t \t \t \t6\t \t \t \t \t3.70% (      50 \"A\" errors)\t\t\t\t\tlonger");

    Event = {};
    // Without a frame number the fraction stays blank, but a time of 0 is shown. 123,456,789 / 25
    // is 4,938,271.56 seconds, or 1371:44:31.560.
    Event.RecDateTime.Seconds = 0;
    EXPECT_EQ(
        Row_Text(Event, 123456789, 25), "123456789\t1371:44:31.560\tXX:XX:XX:XX\t \tXXXX-XX-XX 00:00:00    \t \tX");
}
