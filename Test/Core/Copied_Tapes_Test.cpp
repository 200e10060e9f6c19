#include "Core/Analysis_Core.h"
#include "Support/Dv_Frames.h"
#include "Support/Media.h"
#include "Support/Temporary_Folder.h"

// Tapes are copied from one file into another, and each program writes its times and its empty frames in its own way.
// What was wrong with the transfer is the same in every copy.

using namespace std::string_literals;

namespace
{
struct Copy_Way
{
    std::string Name;
    std::string Extension;
    std::string Options = {};
};
const Copy_Way Ways[] = {
    {"avi", "avi"},
    {"avi600", "avi", "-r 600"}, // as ffmpeg 6 and 7 do of themselves: empty chunks fill the time of each frame
    {"mov", "mov"},
    {"mov600", "mov", "-video_track_timescale 600"},
    {"mkv", "mkv"},
    {"mxf", "mxf"},
};

std::string Reports_Of(const Text_String& Name)
{
    Analysis_Core Core;
    Core.Verbosity = 1;
    Core.Session_Start();
    Core.List().Names_Add(Name);
    return Core.Summary_Text() + Core.ByFrame_Table_Text(0);
}

class Copied_Tape : public testing::TestWithParam<std::tuple<std::string, bool>>
{
protected:
    /// Copies a file in every way at once, and gives the names of the copies.
    std::vector<std::string> Copy(const std::string& Source, bool With_Sound, const std::string& Cut = {})
    {
        const bool Is_Filled = Source.ends_with("600.avi"); // ffmpeg can't copy that into every container
        std::vector<std::string> Names;
        const auto Path = [this](const std::string& Name) { return " '" + (Folder.Root / Name).native() + "'"; };
        const bool Is_Pal = std::get<0>(GetParam()) == "pal";
        std::string Command = "ffmpeg -nostdin -v error " + Cut + " ";
        Command += Source == "tape.dv" ? Dv_Input(Folder.Root / Source, Is_Pal) : "-i" + Path(Source);
        for (const auto& Way : Ways)
        {
            if (Is_Filled && Way.Extension != "avi" && Way.Extension != "mkv")
                continue;
            Names.push_back(Source + "." + Way.Name + "." + Way.Extension);
            Command += " -map 0:v" + std::string(With_Sound ? " -map 0:a" : "") + " -c copy " + Way.Options +
                       // From rounded times ffmpeg 6 gets a rate that MXF has no place for.
                       (Way.Extension == "mxf" ? Is_Pal ? " -r 25" : " -r 30000/1001" : "") + Path(Names.back());
        }
        EXPECT_EQ(std::system(Command.c_str()), 0) << Command;
        return Names;
    }

    const Temporary_Folder Folder;
};

TEST_P(Copied_Tape, Has_The_Rows_And_Summary_Of_The_Tape)
{
    const auto& [System, With_Sound] = GetParam();
    const bool Is_Pal = System == "pal";
    // NTSC needs some frames until the rounding shows.
    const auto Tape = Media_Read("-f lavfi -i testsrc2=size=720x576:rate=" + std::string(Is_Pal ? "25" : "30000/1001") +
                                     " -f lavfi -i sine -t " + (Is_Pal ? "0.4" : "1.1") + " -target " + System + "-dv",
        "dv");
    const auto Spoiled = Dv_Stream_Change(Tape, [](size_t Number, Dv_Frame& Frame) {
        if (Number % 3 == 1)
            Frame.Video_Conceal(200, 0xA);
        if (Number == 4)
            Frame.Audio_Lose(3, 2);
        if (Number == 6)
            Frame.Blocks_Clear(500, 20);
    });
    const auto Expected = Reports_Of(Folder.File_Make("tape.dv", Spoiled));
    EXPECT_NE(Expected.find("DIF incoherency: 1 frames"), std::string::npos) << Expected;

    for (const auto& Name : Copy("tape.dv", With_Sound))
    {
        EXPECT_EQ(Reports_Of(Folder.Path(Name)), Expected) << Name;
        for (const auto& Again : Copy(Name, With_Sound))
        {
            EXPECT_EQ(Reports_Of(Folder.Path(Again)), Expected) << Again;
            std::filesystem::remove(Folder.Root / Again);
        }
    }
}

/// A piece is cut where no frame of the new container begins, so its times are rounded anew.
TEST_P(Copied_Tape, Has_Sound_Pieces)
{
    const auto& [System, With_Sound] = GetParam();
    const auto Tape =
        Media_Make("-f lavfi -i testsrc2=size=720x576:rate=" + std::string(System == "pal" ? "25" : "30000/1001") +
                       " -f lavfi -i sine -t 1.1 -target " + System + "-dv",
            "dv");
    std::filesystem::copy(Tape, Folder.Root / "tape.dv");
    for (const auto& Name : Copy("tape.dv", With_Sound))
        for (const auto& Piece : Copy(Name, With_Sound, "-ss 0.31"))
        {
            const auto Reports = Reports_Of(Folder.Path(Piece));
            EXPECT_NE(Reports.find("No identified errors"), std::string::npos) << Piece << "\n" << Reports;
            EXPECT_EQ(Reports.find("Warning"), std::string::npos) << Piece << "\n" << Reports;
        }
}

/// Zeros took the beginning of a frame, and the empty chunks that fill the time of the one before it.
TEST(Copied_Tape_Damaged, Between_Two_Frames_Has_Them_All)
{
    const auto Tape = Media_Dv_Make();
    const auto Avi = Media_Make(Dv_Input(Tape) + "-map 0 -c copy -r 600", "avi");
    const auto Mkv = Media_Make("-i '" + Avi.native() + "' -map 0 -c copy", "mkv");
    const Temporary_Folder Folder;
    for (const auto& Copy : {Avi, Mkv})
        for (const size_t Number : {0, 1, 12, 24})
        {
            auto Bytes = File_Read(Copy);
            const auto Frame = Bytes.find(File_Read(Tape).substr(Number * 144000, 144000));
            Bytes.replace(Frame - 400, 512, 512, '\0');
            const auto Reports = Reports_Of(Folder.File_Make("tape" + Copy.extension().native(), Bytes));
            const auto Place = Copy.extension().native() + " " + std::to_string(Number) + "\n" + Reports;
            EXPECT_TRUE(Reports.starts_with("Frame Count: 25\n")) << Place;
            EXPECT_NE(Reports.find("DIF incoherency: 1 frames"), std::string::npos) << Place;
            // Before the first frame of a Matroska file that took the entry of the sound, too.
            EXPECT_EQ(Reports.find("Warning") != std::string::npos, Copy == Mkv && !Number) << Place;
        }
}

TEST(Copied_Tape_Described, Keeps_Its_Date_And_Captions)
{
    const Temporary_Folder Folder;
    const auto Tape = Media_Read("-f lavfi -i testsrc2=size=720x480:rate=30000/1001 -t 0.5 -target ntsc-dv", "dv");
    Folder.File_Make("tape.dv", Dv_Stream_Change(Tape, [](size_t Number, Dv_Frame& Frame) {
        // The date, the time and captions, which roll up.
        const auto Packs = "\x62\xFF\xC5\x05\x24\x63\xFF\x80\xB0\xD4\x65"s + (Number ? "HI" : "\x14\x25") + "\x80\x80";
        for (size_t Pos = 0; (Pos = Frame.Bytes.find("\x62\xFF\xC1\x01\x70", Pos)) != std::string::npos;)
            Frame.Bytes.replace(Pos, Packs.size(), Packs);
    }));
    const auto Path = [&](const std::string& Name) { return " '" + (Folder.Root / Name).native() + "'"; };
    for (const std::string Extension : {"avi", "mov", "mkv", "mxf", "asf", "gxf"})
    {
        const auto Name = "copy." + Extension;
        const auto Command =
            "ffmpeg -nostdin -v error " + Dv_Input(Folder.Root / "tape.dv", false) + "-map 0:v -c copy" + Path(Name);
        ASSERT_EQ(std::system(Command.c_str()), 0);
        KeruloList_Handle List;
        List.Names_Add(Folder.Path(Name));
        const auto Field = [&](Stream_Kind Kind, const char16_t* Field_Name) {
            return List.Field_By_Name(0, Kind, 0, Field_Name).Utf8_Encode();
        };
        EXPECT_EQ(Field(Stream_Kind::General, u"Recorded_Date"), "2024-05-05 14:30:00") << Name;
        EXPECT_EQ(Field(Stream_Kind::Text, u"Format"), "EIA-608") << Name;
    }
}

INSTANTIATE_TEST_SUITE_P(
    Systems, Copied_Tape, testing::Combine(testing::Values("pal", "ntsc"), testing::Bool()), [](const auto& Case) {
        return std::get<0>(Case.param) + (std::get<1>(Case.param) ? "_With_Sound" : "_Without_Sound");
    });
}
