/*
 * Checks that a movie which names another file as the place of its DV is reported as that file
 * would be, for MOV and for MXF. A test writes tape and movie into one temporary folder, opens the
 * tape alone, keeps its reports, then opens the movie and compares. Opening starts a new session,
 * so a text to compare has to be fetched before the next file is opened. Later steps shorten,
 * empty or remove the tape, or change the address, and look for the words that tell of it.
 */
#include "Support/Dv_Analysis.h"
#include "Support/File_Reports.h"
#include "Support/Mov_File.h"
#include "Support/Mxf_File.h"
#include "Support/Temporary_Folder.h"

// Movies whose media lies in other files, as editing programs write them.

namespace
{
/// A movie whose tracks all name one file.
std::string Reference_Make(const std::vector<std::string>& Frames, const std::string& Name, size_t Tracks)
{
    Mov_File Movie(Frames);
    Movie.Media_Info = Mov_Alias("", Name);
    const auto Header = Movie.Movie({0});
    // An atom begins with its four-byte size, ahead of the type found here.
    const auto Track = Header.find("trak") - 4;
    // The header has one track already, so 3 tracks take two copies. Each copy runs from the track
    // to the end of the header, which relies on the track being the last atom there.
    for (size_t More = 1; More < Tracks; More++)
        Movie.Movie_Atoms += Header.substr(Track, Header.size() - Track);
    return Movie.Bytes(Mov_File::Layout::Header_First);
}

class Reference_Movie : public testing::Test
{
protected:
    void Open(const std::string& Name)
    {
        Core.Verbosity = 1;
        // General asks for file 0 of the list, so the session starts anew before the name is
        // added.
        Core.Session_Start();
        Core.List().Names_Add(Folder.Path(Name));
    }
    std::string General(const char16_t* Field)
    {
        return Core.List().Field_By_Name(0, Stream_Kind::General, 0, Field).Utf8_Encode();
    }

    // Declared before the core, so that it is destroyed after it.
    const Temporary_Folder Folder;
    const std::vector<std::string> Frames = Dv_Frames_Spoiled(8);
    Analysis_Core Core;
};

TEST_F(Reference_Movie, Has_The_Frames_Of_The_Other_File)
{
    const auto Stream = Dv_Frames_Join(Frames);
    const auto Movie = Reference_Make(Frames, "tape.dv", 3);
    Folder.File_Make("tape.dv", Stream);
    Folder.File_Make("movie.mov", Movie);
    Open("tape.dv");
    const auto Summary = Core.Summary_Text();
    const auto Rows = Core.ByFrame_Text();
    // The fault has to show in the tape's own summary, or the comparisons below would prove
    // little.
    EXPECT_NE(Summary.find("video error concealment: 1 frames"), std::string::npos) << Summary;
    Open("movie.mov");
    const std::string Warning = "\nWarning, only the first DV track of this file was analysed\n";
    EXPECT_EQ(Core.Summary_Text(), Summary + Warning);
    EXPECT_EQ(Core.ByFrame_Text(), Rows + Warning);
    // Three tracks name the tape, yet its size counts once.
    EXPECT_EQ(General(u"FileSize"), std::to_string(Movie.size() + Stream.size()));

    // The header still promises 8 frames while half of their bytes are there.
    Folder.File_Make("tape.dv", std::string_view(Stream).substr(0, Stream.size() / 2));
    Open("movie.mov");
    EXPECT_NE(Core.Summary_Text().find("(reported by Kerulo: 8)"), std::string::npos) << Core.Summary_Text();

    std::filesystem::remove(Folder.Root / "tape.dv");
    Open("movie.mov");
    EXPECT_NE(Core.Summary_Text().find("lies in another one, which could not be read: tape.dv"), std::string::npos);
}

TEST_F(Reference_Movie, Mxf_Without_Essence)
{
    const auto Stream = Dv_Frames_Join(Frames);
    const auto Movie = Mxf_File{.Duration = Frames.size(), .Address = "tape.dv"}.Bytes({});
    Folder.File_Make("tape.dv", Stream);
    Folder.File_Make("movie.mxf", Movie);
    Open("tape.dv");
    const auto Rows = Core.ByFrame_Text();
    Open("movie.mxf");
    EXPECT_EQ(Core.ByFrame_Text(), Rows);
    EXPECT_EQ(General(u"FileSize"), std::to_string(Movie.size() + Stream.size()));
    EXPECT_EQ(General(u"Format_Commercial"), "MXF DV");

    // An empty file is told of like a missing one.
    Folder.File_Make("tape.dv", "");
    Open("movie.mxf");
    EXPECT_NE(Core.Summary_Text().find("could not be read: tape.dv"), std::string::npos) << Core.Summary_Text();
    // Needed again at the end, where an address that leads to this very file is refused.
    Folder.File_Make("tape.dv", Stream);

    // The other file may have sound of its own, beside that of the DV.
    Folder.File_Make("tape.mxf", Mxf_File{.Duration = Frames.size()}.Bytes(Frames));
    Folder.File_Make("movie.mxf", Mxf_File{.Duration = Frames.size(), .Address = "tape.mxf"}.Bytes({}));
    Open("movie.mxf");
    EXPECT_EQ(Core.ByFrame_Text(), Rows);
    const auto Sound = [&](size_t Pos, const char16_t* Name) {
        return Core.List().Field_By_Name(0, Stream_Kind::Audio, Pos, Name).Utf8_Encode();
    };
    // The sound inside the DV has an ID made of two numbers, that of the MXF track a plain one.
    EXPECT_EQ(Sound(0, u"ID") + ", " + Sound(0, u"MuxingMode"), "2-0, MXF / DV");
    EXPECT_EQ(Sound(1, u"ID") + ", " + Sound(1, u"MuxingMode"), "3, MXF");

    Folder.File_Make("tape 1%.dv", Stream);
    // The folders in these addresses do not matter: the last name is looked for beside the movie.
    // In a URL it is unescaped first, so tape%201%25.dv becomes "tape 1%.dv"; in a plain path the
    // percent sign stands for itself.
    for (const char* const Address : {"tape 1%.dv", "./tape%201%25.dv", "file:///Volumes/My%20Disk/tape%201%25.dv",
             "file://server/tape%201%25.dv", "D:\\Media\\tape 1%.dv", "/media/tape 1%.dv"})
    {
        Folder.File_Make("movie.mxf", Mxf_File{.Duration = Frames.size(), .Address = Address}.Bytes({}));
        Open("movie.mxf");
        EXPECT_EQ(Core.ByFrame_Text(), Rows) << Address;
    }

    // In turn a missing file, the movie itself, a last name that unescapes to "..", and a path
    // that leaves the folder and comes back to a tape that exists.
    for (const auto& Address : {std::string("none.dv"), std::string("movie.mxf"), std::string("file:///media/%2e%2e"),
             "../" + Folder.Root.filename().native() + "/tape.dv"})
    {
        Folder.File_Make("movie.mxf", Mxf_File{.Duration = Frames.size(), .Address = Address}.Bytes({}));
        Open("movie.mxf");
        EXPECT_NE(
            Core.Summary_Text().find("lies in another one, which could not be read: " + Address), std::string::npos)
            << Core.Summary_Text();
    }
}

/// Opened by its bare name the movie has no folder to put before the address.
TEST_F(Reference_Movie, Mxf_Leads_Not_Out_Of_The_Current_Folder)
{
    const auto Address = Folder.File_Make("elsewhere/tape.dv", Dv_Frames_Join(Frames)).Utf8_Encode();
    Folder.File_Make("movie.mxf", Mxf_File{.Duration = Frames.size(), .Address = Address}.Bytes({}));
    const auto Before = std::filesystem::current_path();
    std::filesystem::current_path(Folder.Root);
    // Not through Open, which would put the folder before the name.
    Core.Session_Start();
    Core.List().Names_Add(u"movie.mxf");
    // The current folder belongs to the whole process, so it is put back at once.
    std::filesystem::current_path(Before);
    EXPECT_NE(Core.Summary_Text().find("could not be read: " + Address), std::string::npos) << Core.Summary_Text();
}

/// Analysed for each track that names it, the last one would be opened half a million times.
TEST_F(Reference_Movie, Of_Reference_Movies)
{
    // Each movie names the next one in three tracks, so twelve steps would lead to movie12.mov
    // 3^12 = 531,441 times.
    for (int Movie = 0; Movie < 12; Movie++)
        Folder.File_Make("movie" + std::to_string(Movie) + ".mov",
            Reference_Make(Frames, "movie" + std::to_string(Movie + 1) + ".mov", 3));
    Folder.File_Make("movie12.mov", Mov_File(Frames).Bytes(Mov_File::Layout::Header_First));
    Open("movie0.mov");
    EXPECT_NE(Core.Summary_Text().find("Frame Count: 8\n"), std::string::npos) << Core.Summary_Text();
}
}
