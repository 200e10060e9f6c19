/*
 * Checks the XML reports and the clips for editing programs against tapes made for the purpose.
 * The first test compares nearly the whole text of both for a tape with a different change in each
 * of four frames. The second looks at how file names with odd bytes are written, the third at the
 * rate and the times of clips made by ffmpeg. Each fills the list of a new core and then reads
 * only the texts that it returns.
 */
#include "Support/Dv_Frames.h"
#include "Support/File_Reports.h"
#include "Support/Media.h"
#include "Support/Temporary_Folder.h"

#include <gtest/gtest.h>

namespace
{
// Called for each frame, counted from 0. Frames 1 to 4 get one change each, the others stay as
// they are.
void Frame_Spoil(size_t Number, Dv_Frame& Frame)
{
    // At 25 frames a second a DIF channel has 12 sequences of 135 video blocks. Two channels make
    // 3240, of which 162 are the 5.00% expected below.
    if (Number == 1)
        Frame.Video_Conceal(162, 0xA);
    // This costs nine audio blocks of sequence 0 in the second DIF channel. An audio channel has 6
    // sequences of 9 blocks, so 9 of 54 give 16.67%, told of as CH3.
    if (Number == 2)
        Frame.Audio_Lose(0, 1, 1);
    if (Number == 3)
        Frame.Recording_Mark(true, false);
    // Without bytes the frame is missing from the stream. Seven frames are made and six reported:
    // the one with timecode 10:00:00:05 becomes frame 4 and has the jumps in timecode and
    // arbitrary bit.
    if (Number == 4)
        Frame.Bytes.clear();
}
}

TEST(Xml_Reports, Tell_Every_Fault)
{
    const Temporary_Folder Folder;
    Analysis_Core Core;
    Core.List().Names_Add(
        Folder.File_Make("a&b.dv", Dv_Stream_Make({.Dif_Channels = 2, .Recording = true}, 7, Frame_Spoil)));
    // Without the indents and the path of the folder.
    const auto Files_Part = [&Folder](std::string Text) {
        const std::string Path = Folder.Path("").Utf8_Encode();
        // After erasing, the search goes on at the same place, where the text that followed has
        // moved up.
        for (size_t Pos = Text.find(Path); Pos != std::string::npos; Pos = Text.find(Path, Pos))
            Text.erase(Pos, Path.size());
        std::erase(Text, '\t');
        return Text.substr(Text.find("<file"));
    };
    // The time goes by the count of frames, 4 * 40 ms = 00:00:00.160 for frame 4, while its
    // timecode has skipped one. The skip also ends the first edit at frame 3. A frame with a mark
    // but no event, like frame 3, has no type.
    EXPECT_EQ(Files_Part(Core.Xml_Report_Text()), R"(<file>
<filepath>a&amp;b.dv</filepath>
<frames>
<frame type="first">
<frame>0</frame>
<abs_time>00:00:00.000</abs_time>
<dv_timecode>10:00:00:00</dv_timecode>
<recdate_rectime>2024-05-17 14:30:00</recdate_rectime>
<arbitrary_bit>0</arbitrary_bit>
</frame>
<frame type="error">
<frame>1</frame>
<abs_time>00:00:00.040</abs_time>
<dv_timecode>10:00:00:01</dv_timecode>
<recdate_rectime>2024-05-17 14:30:00</recdate_rectime>
<arbitrary_bit>1</arbitrary_bit>
<events>
<event type="error" event_id="1" event_type="video error concealment">5.00% (162 "A" errors)</event>
</events>
</frame>
<frame type="error">
<frame>2</frame>
<abs_time>00:00:00.080</abs_time>
<dv_timecode>10:00:00:02</dv_timecode>
<recdate_rectime>2024-05-17 14:30:00</recdate_rectime>
<arbitrary_bit>2</arbitrary_bit>
<events>
<event type="error" event_id="2" event_type="audio error code">CH3: 16.67% (9 Dseq=0)</event>
</events>
</frame>
<frame>
<frame>3</frame>
<abs_time>00:00:00.120</abs_time>
<dv_timecode>10:00:00:03</dv_timecode>
<recdate_rectime>2024-05-17 14:30:00</recdate_rectime>
<arbitrary_bit>3</arbitrary_bit>
<flags>
<flag>REC_START</flag>
</flags>
</frame>
<frame type="info">
<frame>4</frame>
<abs_time>00:00:00.160</abs_time>
<dv_timecode>10:00:00:05</dv_timecode>
<recdate_rectime>2024-05-17 14:30:00</recdate_rectime>
<arbitrary_bit>5</arbitrary_bit>
<events>
<event type="info" event_id="NTC">non-consecutive DV timecode</event>
<event type="info" event_id="NAB">non-consecutive arbitrary bit</event>
</events>
</frame>
<frame type="last">
<frame>5</frame>
<abs_time>00:00:00.200</abs_time>
<dv_timecode>10:00:00:06</dv_timecode>
<recdate_rectime>2024-05-17 14:30:00</recdate_rectime>
<arbitrary_bit>6</arbitrary_bit>
</frame>
</frames>
<frames_count>6</frames_count>
<events_summary>
<event type="error" event_id="1" event_type="video error concealment">
<count>162</count>
<frames_count>1</frames_count>
</event>
<event type="error" event_id="2" event_type="audio error code" ch="3" >
<count>9</count>
<frames_count>1</frames_count>
<summary>       9 Dseq=0</summary>
</event>
</events_summary>
<reverse_edl>
<edit>
<frame_start>0</frame_start>
<frame_end>3</frame_end>
<abstime_start>00:00:00.000</abstime_start>
<timecode_start>10:00:00:00</timecode_start>
<timecode_end>10:00:00:03</timecode_end>
<recdatetime_start>2024-05-17 14:30:00</recdatetime_start>
<recdatetime_end>2024-05-17 14:30:00</recdatetime_end>
</edit>
<edit>
<frame_start>4</frame_start>
<frame_end>5</frame_end>
<abstime_start>00:00:00.160</abstime_start>
<timecode_start>10:00:00:05</timecode_start>
<timecode_end>10:00:00:06</timecode_end>
<recdatetime_start>2024-05-17 14:30:00</recdatetime_start>
<recdatetime_end>2024-05-17 14:30:00</recdatetime_end>
</edit>
</reverse_edl>
</file>
</vorlisk>
)");
    // The address looks odd because Files_Part has cut the folder out of it. Frames with an error
    // get a red marker, those with a mark or a jump a blue one; frames 0 and 5, listed above only
    // as first and last, get none.
    EXPECT_EQ(Files_Part(Core.Xmeml_Text(5)), R"(<file id="a&amp;b.dv 0">
<name>a&amp;b</name>
<pathurl>file://localhosta&amp;b.dv</pathurl>
</file>
<marker>
<name>video error concealment</name>
<comment>5.00% (162 "A" errors)</comment>
<in>1</in>
<out>-1</out>
<color>
<alpha>0</alpha>
<red>255</red>
<green>0</green>
<blue>0</blue>
</color>
</marker>
<marker>
<name>audio error code</name>
<comment>CH3: 16.67% (9 Dseq=0)</comment>
<in>2</in>
<out>-1</out>
<color>
<alpha>0</alpha>
<red>255</red>
<green>0</green>
<blue>0</blue>
</color>
</marker>
<marker>
<name>2024-05-17 14:30:00</name>
<comment>REC_START</comment>
<in>3</in>
<out>-1</out>
<color>
<alpha>0</alpha>
<red>0</red>
<green>0</green>
<blue>255</blue>
</color>
</marker>
<marker>
<name>10:00:00:05 - 5</name>
<comment>non-consecutive DV timecode - non-consecutive arbitrary bit</comment>
<in>4</in>
<out>-1</out>
<color>
<alpha>0</alpha>
<red>0</red>
<green>0</green>
<blue>255</blue>
</color>
</marker>
</clip>
</xmeml>
)");
}

/// The bytes of old names are shown as other text is, unless another file has that name.
TEST(Xml_Reports, Tell_Every_Name_Apart)
{
    const Temporary_Folder Folder;
    Analysis_Core Core;
    for (const auto* Name : {"b\u00E4r.dv", "B\xE4r.dv", "B\xFCr.dv", "\u00FCr.dv", "\xFCr.dv", "\x81r.dv"})
        Core.List().Names_Add(Folder.File_Make(Name, Dv_Stream_Make({}, 2)));
    const auto Technical = Core.Technical_Html();
    const auto Clips = Core.Xmeml_Text(5);
    std::string Names;
    // In the order of the files above. The lone byte FC is shown as a letter in the third name,
    // but as %FC in the fifth, because the fourth file already has that name. The byte 81, a
    // control code in Latin-1, is shown by its number too.
    for (const std::string Name : {"b\u00E4r.dv", "B\u00E4r.dv", "B\u00FCr.dv", "\u00FCr.dv", "%FCr.dv", "%81r.dv"})
    {
        const std::string Path = Folder.Path(Name).Utf8_Encode();
        Names += Path + "\n";
        EXPECT_NE(Technical.find(Path), std::string::npos) << Path;
        EXPECT_NE(Clips.find("<clip id=\"" + Path + "\">"), std::string::npos) << Path;
    }
    // One path a line, in the order in which the files were added.
    EXPECT_EQ(Core.File_Names_Text(), Names);
}

/// Memory cards hold fewer pictures a second than a tape of the same kind, and dropped frames lower the mean rate.
TEST(Xml_Reports, Go_By_The_Rate_Of_The_Clip)
{
    const struct
    {
        const char* Arguments;
        const char* Ending;
        const char* Rate;
        const char* Time; ///< of the last frame
    } Cases[] = {
        {"testsrc2=s=960x720:r=24 -pix_fmt yuv422p", "mov", "FALSE 24", "00:00:02.041"},
        {"testsrc2=s=960x720:r=24 -pix_fmt yuv422p", "mkv", "FALSE 24", "00:00:02.041"},
        {"testsrc2=s=960x720:r=25 -pix_fmt yuv422p", "mxf", "FALSE 25", "00:00:01.960"},
        {"testsrc2=s=720x576:r=25 -bsf:v 'noise=drop=eq(n\\,9)' -pix_fmt yuv420p", "mov", "FALSE 25", "00:00:01.960"},
        {"testsrc2=s=720x480:r=30000/1001 -pix_fmt yuv411p", "mov", "TRUE 30", "00:00:01.634"},
        // Ten minutes a frame, as by a flipped bit.
        {"testsrc2=s=720x480:r=1/610 -pix_fmt yuv411p", "mov", "TRUE 30", "00:00:01.634"},
        // Empty chunks fill the time of each frame: it is too short to tell whether they are 30 a second.
        {"testsrc2=s=720x480:r=30000/1001 -t 0.4 -pix_fmt yuv411p -enc_time_base 1/600", "avi", "TRUE 30",
            "00:00:00.367"},
    };
    // Takes the last element of that name, so abs_time is that of the last frame. The 2 stands for
    // the angle brackets.
    const auto Element = [](const std::string& Text, const std::string& Name) {
        const size_t Begin = Text.rfind("<" + Name + ">") + Name.size() + 2;
        return Text.substr(Begin, Text.find('<', Begin) - Begin);
    };
    for (const auto& Case : Cases)
    {
        Analysis_Core Core;
        Core.List().Names_Add(Text_String::Utf8_Make(
            Media_Make("-f lavfi -i " + std::string(Case.Arguments) + " -frames:v 50 -c:v dvvideo", Case.Ending)
                .native()));
        const std::string Clip = Core.Xmeml_Text(5);
        // Joined as "ntsc timebase": 30000/1001 frames a second are written as TRUE 30.
        EXPECT_EQ(Element(Clip, "ntsc") + " " + Element(Clip, "timebase"), Case.Rate) << Case.Arguments;
        // Times are cut to milliseconds, not rounded. The last of 50 frames is number 49, at 49/24
        // = 2.0416 s or 49 * 1001/30000 = 1.63497 s. In 0.4 s there are 12 frames, the last at 11
        // * 1001/30000 = 0.36703 s.
        EXPECT_EQ(Element(Core.Xml_Report_Text(), "abs_time"), Case.Time) << Case.Arguments;
    }
}
