/*
 * Puts damaged and overgrown files through the reports and checks that the text still names the
 * file. One suite takes its files from a folder and asks both the window and the library; the
 * other builds movies in memory, with one kind of entry repeated to about two million bytes, and
 * asks the window.
 */
#include "KeruloLib/Framework/Feed_Help.h"
#include "Support/File_Reports.h"
#include "Support/Mov_File.h"
#include "Support/Temporary_Folder.h"

// Files that no recorder writes: every report of them must come, and soon.

namespace
{
std::vector<std::string> Broken_Files()
{
    std::vector<std::string> Names;
    for (const auto& Entry : std::filesystem::directory_iterator(BROKEN_FILES_FOLDER))
        Names.push_back(Entry.path().filename().native());
    return Names;
}

class Broken_File : public testing::TestWithParam<std::string>
{};

TEST_P(Broken_File, Is_Reported)
{
    const auto Name = Platform::Name_From_Native(std::string(BROKEN_FILES_FOLDER "/") + GetParam());
    EXPECT_NE(File_Reports_Window(Name).find(GetParam()), std::string::npos);
    EXPECT_NE(File_Report_Library(Name).find(GetParam()), std::string::npos);
}

// The file name becomes the test's name, so it must be unique and hold nothing but letters, digits
// and underscores, as GoogleTest demands.
INSTANTIATE_TEST_SUITE_P(
    Data, Broken_File, testing::ValuesIn(Broken_Files()), [](const auto& Name) { return Name.param; });

std::string Repeated(const std::string& Piece)
{
    std::string Bytes;
    // Piece must not be empty, or the loop never ends. The last one stays whole: 12 bytes go in
    // 166667 times and make 2000004.
    while (Bytes.size() < 2000000)
        Bytes += Piece;
    return Bytes;
}

std::string Movie_Of(const std::string& Atoms)
{
    return Mov_Atom("ftyp", "qt  " + Bytes_BE(0, 4) + "qt  ") + Mov_Atom("moov", Atoms);
}

/// Each asks for more of one thing than any recording has: what takes time for each pair of them never ends here.
TEST(Overgrown_File, Is_Reported)
{
    const std::string Handler = Mov_Full_Atom("hdlr", "mhlrvide" + std::string(12, '\0') + "a");
    const std::string Track = Mov_Atom("trak", Mov_Atom("mdia", Handler));
    // A duration of 5, then a media time of -1, which marks an empty edit in QuickTime. The list
    // claims UINT32_MAX of them, far more than follow.
    const std::string Empty_Edit = Bytes_BE(5, 4) + Bytes_BE(UINT32_MAX, 4) + Bytes_BE(0, 4);
    const std::string Edits = Mov_Atom("edts", Mov_Full_Atom("elst", Bytes_BE(UINT32_MAX, 4) + Repeated(Empty_Edit)));
    const std::string Text = Mov_Full_Atom("hdlr", "mhlrtext" + std::string(12, '\0'));
    const std::string Descriptions = Mov_Full_Atom("stsd", Bytes_BE(UINT32_MAX, 4) + Repeated(Mov_Atom("text", "")));
    std::string Chapters(9, '\0');
    // An entry takes 10 bytes: 8 of time in units of 100 ns, the length 1 and the title. 200000
    // entries make two million bytes.
    for (uint64_t Second = 0; Second < 200000; Second++)
        Chapters += Bytes_BE(Second * 10000000, 8) + "\1a";

    const std::pair<const char*, std::string> Files[] = {
        {"Tracks", Movie_Of(Repeated(Track))},
        {"Handlers", Movie_Of(Mov_Atom("trak", Mov_Atom("mdia", Repeated(Handler))))},
        {"Edits", Movie_Of(Mov_Atom("trak", Mov_Atom("mdia", Handler) + Edits))},
        {"Descriptions",
            Movie_Of(Mov_Atom("trak", Mov_Atom("mdia", Text + Mov_Atom("minf", Mov_Atom("stbl", Descriptions)))))},
        {"Chapters", Movie_Of(Mov_Atom("udta", Mov_Atom("chpl", Chapters)))},
    };
    const Temporary_Folder Folder;
    for (const auto& [Name, Content] : Files)
        EXPECT_NE(File_Reports_Window(Folder.File_Make(Name, Content)).find(Name), std::string::npos);
}
}
