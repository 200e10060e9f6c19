/*
 * Checks that a file with several tracks gives the reports of its first DV track, and that a
 * warning is added only if there is a second DV track. The expected text comes from a plain DV
 * file that holds the frames of that track alone. Files with the same frames are then made by
 * ffmpeg or put together by hand, opened, and compared with it through Reports. The cases vary the
 * container, the order and kind of the tracks, the file that holds the media, and single damaged
 * bits.
 */
#include "Core/Analysis_Core.h"
#include "Support/Avi_File.h"
#include "Support/Dv_Analysis.h"
#include "Support/Media.h"
#include "Support/Mkv_File.h"
#include "Support/Mov_File.h"
#include "Support/Mxf_File.h"
#include "Support/Temporary_Folder.h"

// The reports of a file are those of its first DV track, whatever else it holds.

namespace
{
const std::string Warning = "Warning, only the first DV track of this file was analysed";

class Several_Tracks : public testing::Test
{
protected:
    void Open(const std::string& Name)
    {
        Core.Verbosity = 1;
        Core.Session_Start();
        Core.List().Names_Add(Folder.Path(Name));
    }
    /// What the open file's reports say of a tape; the window takes its table from the last one.
    std::string Reports(const std::string& End = {})
    {
        // With the warning as End, the reports of a lone tape become those expected of a file with
        // two DV tracks. The table gets no End, as it carries no warning.
        return Core.Summary_Text() + End + Core.ByFrame_Text() + End + Core.ByFrame_Table_Text(0);
    }
    // The "<" after the text makes sure that the warning element holds nothing more.
    bool Xml_Warns() { return Core.Xml_Report_Text().find("<warning code=\"3\">" + Warning + "<") != Text_None; }

    const Temporary_Folder Folder;
    Analysis_Core Core;
};

TEST_F(Several_Tracks, The_First_Of_Dv_Is_Analysed)
{
    // The number serves both as the frame to spoil and as the count of concealed blocks, so the
    // two tapes differ in place and in amount.
    const auto Tape_Make = [](size_t Concealed) {
        return Dv_Stream_Change(File_Read(Media_Dv_Make()), [=](size_t Number, Dv_Frame& Frame) {
            if (Number == Concealed)
                Frame.Video_Conceal(Concealed, 0xA);
        });
    };
    Folder.File_Make("a.dv", Tape_Make(20));
    Folder.File_Make("b.dv", Tape_Make(7));
    Open("a.dv");
    const auto Alone = Reports();
    const auto First_Of_Two = Reports("\n" + Warning + "\n");

    const auto First = Dv_Input("a.dv");
    const auto Second = Dv_Input("b.dv");
    const std::string Other = "-f lavfi -i testsrc2=size=64x48:rate=30:duration=1 ";
    // The DV is copied, not encoded, so its reports can be compared as text. Where mpeg4 is asked
    // for, it applies to the first video alone, which puts a track of another kind before the DV.
    const struct
    {
        std::string Arguments;
        std::vector<std::string> Extensions;
        // Whether two of the tracks are DV, not merely whether there are two tracks.
        bool Has_Two;
    } Cases[] = {
        {First + Second + "-map 0:v -map 1:v -c copy", {"mov", "avi", "mkv", "asf"}, true},
        {"-itsoffset 0.4 " + First + Second + "-map 0:v -map 1:v -c copy", {"mov", "mkv"}, true}, // it begins later
        {First + Second + "-map 0:v -map 1:v -c copy -tag:v:0 AVd1 -strict -2", {"mov", "avi"},
            true}, // without its name
        {Other + First + "-map 0:v -map 1:v -c copy -c:v:0 mpeg4", {"mov", "avi", "mkv", "asf"}, false},
        {Other + First + Second + "-map 0:v -map 1:v -map 2:v -c copy -c:v:0 mpeg4", {"mov", "avi", "mkv"}, true},
        {First + "-map 0 -c copy", {"mov", "avi", "mkv"}, false}, // with its sound
    };
    for (const auto& Case : Cases)
        for (const auto& Extension : Case.Extensions)
        {
            // The arguments name the tapes without a folder, so the command runs inside it. Later
            // cases write the same names again, hence -y.
            const auto Command = "ffmpeg -nostdin -v error -y " + Case.Arguments + " tracks." + Extension;
            // A failure ends the test, since the tracks file of an earlier case could otherwise be
            // checked in its place.
            ASSERT_EQ(std::system(("cd '" + Folder.Root.native() + "' && " + Command).c_str()), 0) << Command;
            Open("tracks." + Extension);
            EXPECT_EQ(Reports(), Case.Has_Two ? First_Of_Two : Alone) << Command;
            EXPECT_EQ(Xml_Warns(), Case.Has_Two) << Command;
            // The first tape has its fault in frame 20, the second in frame 7.
            EXPECT_NE(Core.Xmeml_Text(5).find("<in>20</in>"), std::string::npos) << Command;

            // The warning has to come through when the tracks lie in a file that another one
            // names.
            Folder.File_Make("outer.mxf", Mxf_File{.Duration = 25, .Address = "tracks." + Extension}.Bytes({}));
            Open("outer.mxf");
            EXPECT_EQ(Reports(), Case.Has_Two ? First_Of_Two : Alone) << "through another file: " << Command;
        }
}

TEST_F(Several_Tracks, In_Mxf_And_In_Other_Files)
{
    const auto Frames = Dv_Frames_Spoiled(8);
    Folder.File_Make("a.dv", Dv_Frames_Join(Frames));
    Folder.File_Make("b.dv", Dv_Stream_Make({}, 8));
    Open("a.dv");
    const auto Expected = Reports("\n" + Warning + "\n");

    // The frames of the track that the header lists come second.
    const Mxf_File Listed = {.Duration = Frames.size()};
    auto Mxf = Listed.Header_Make();
    // Before each listed frame lies a copy of frame 0 under another number. Taking the track that
    // comes first in the data would give eight equal frames.
    for (const auto& Frame : Frames)
        Mxf += Mxf_File::Essence_Make(0x18010100, Frames[0]) + Mxf_File::Essence_Make(Listed.Video_Number(), Frame);

    // A movie's own track behind one in another file, and the other way round.
    const auto Movie_Make = [&](const std::vector<std::string>& Own, const std::string& Name, bool Is_Own_First) {
        Mov_File Reference(Frames);
        Reference.Media_Info = Mov_Alias("", Name);
        Mov_File Local(Own);
        auto& First = Is_Own_First ? Local : Reference;
        // Of the second movie only the track is kept, from its size field on, and added to the
        // header of the first. Both get the offsets of Local, whose media is the only one in the
        // file.
        const auto Second = (Is_Own_First ? Reference : Local).Movie(Local.Chunk_Offsets(8));
        First.Movie_Atoms = Second.substr(Second.find("trak") - 4);
        return Local.Media_Data() + First.Movie(Local.Chunk_Offsets(8));
    };
    // In all three the spoiled frames belong to the first track, so one expected text serves them
    // all.
    for (const auto& [Name, Bytes] : {std::pair{"two.mxf", Mxf}, {"own.mov", Movie_Make(Frames, "b.dv", true)},
             {"other.mov", Movie_Make(std::vector(8, Frames[0]), "a.dv", false)}})
    {
        Folder.File_Make(Name, Bytes);
        Open(Name);
        EXPECT_EQ(Reports(), Expected) << Name;
    }
}

/// A damaged number makes a track of one frame, or leaves the listed one without any. The tape is still analysed.
TEST_F(Several_Tracks, That_Damage_Made)
{
    const auto Frames = Dv_Frames_Spoiled(8);
    const auto Mkv = Mkv_Dv_File(Frames);
    const auto Mxf = Mxf_File{.Duration = Frames.size()}.Bytes(Frames);
    const auto Avi = Avi_File(Frames, {}).Bytes;
    // Each offset is counted from something that can be found in the bytes. In the Matroska block
    // the track number lies 4 bytes before the frame; in the AVI chunk the second digit of the
    // stream number lies 7 before it, as 4 characters of name and 4 bytes of size precede the
    // data.
    const struct
    {
        const char* Name;
        std::string Bytes;
        size_t Offset;
    } Cases[] = {
        {"entry.mkv", Mkv, Mkv.find(Mkv_Number(0xD7, 1)) + 16},
        {"block.mkv", Mkv, Mkv.find(Frames[0]) - 4},
        {"key.mxf", Mxf, Mxf.find(Frames[0]) - 5},
        {"chunk.avi", Avi, Avi.find(Frames[0]) - 7},
    };
    for (auto Case : Cases)
    {
        // One flipped bit is enough: a digit '0' becomes '4', and a track number 1 becomes 5.
        Case.Bytes[Case.Offset] ^= 4;
        Folder.File_Make(Case.Name, Case.Bytes);
        Open(Case.Name);
        const auto Summary = Core.Summary_Text();
        // The spoiled frame must still be counted, and the summary must also have a line on
        // incoherency.
        EXPECT_NE(Summary.find("video error concealment: 1 frames"), std::string::npos) << Case.Name << Summary;
        EXPECT_NE(Summary.find("DIF incoherency: "), std::string::npos) << Case.Name << Summary;
    }
}
}
