/*
 * Tests listing, opening, reading, writing and dating of files against a real file system. The
 * fixture gives each test a folder of its own, and its helpers turn names below that folder into
 * the full names that Disk_Directory and Disk_File take. Some tests change what belongs to the
 * whole process, namely the current directory, the effective user, the limit of open files or the
 * time zone. These have to be put back before the next test runs.
 */
#include "TobalLib/Disk_Directory.h"
#include "TobalLib/Disk_File.h"
#include "TobalLib/Platform/Platform.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <barrier>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <thread>

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace
{
class Disk : public testing::Test
{
protected:
    Disk()
    {
        std::string Pattern = testing::TempDir() + "Disk_Test_XXXXXX";
        // Links are resolved, as a listing from the current directory is compared with names below
        // Root.
        Root = fs::canonical(mkdtemp(Pattern.data()));
    }
    ~Disk() override
    {
        // A test may have made Root the current directory, and the process shouldn't stay in one
        // that is gone.
        fs::current_path("/");
        fs::remove_all(Root);
    }

    void File_Make(const std::string& Name, const std::string& Content = "x") const
    {
        fs::create_directories((Root / Name).parent_path());
        std::ofstream(Root / Name) << Content;
    }
    Text_String Path(const std::string& Name) const { return Platform::Name_From_Native((Root / Name).native()); }
    std::string Content(const std::string& Name) const
    {
        std::string Result;
        EXPECT_TRUE(Disk_File::Content_Read(Path(Name), Result));
        return Result;
    }
    /// The listed names below the root, joined with blanks.
    std::string Listing(const std::string& Name, unsigned Options = 0) const
    {
        std::string Result;
        // Cuts off Root and the slash behind it, so "/tmp/x/top/a" becomes "top/a" if Root is
        // "/tmp/x".
        for (const auto& File : Disk_Directory::Files_List(Path(Name), Options))
            Result += (Result.empty() ? "" : " ") + Platform::Native_Name(File).substr(Root.native().size() + 1);
        return Result;
    }

    fs::path Root;
};

// Returns how many bytes the file took, which is 0 for one opened for reading.
size_t Write(Disk_File& File, std::string_view Text)
{
    return File.Bytes_Write(Text.data(), Text.size());
}
}

TEST_F(Disk, Wildcards_Match_Whole_Names)
{
    for (const auto* Name : {"b.dv", "A.DV", "c.dv.txt", "tape [1].dv", "noext", "dir.dv/inner.dv"})
        File_Make(Name);

    // Letter case doesn't count, brackets stand for themselves, and "*.*" finds names without a
    // dot too. "*d*d*" would fit "dir.dv", but that is a directory. "b.d" fits only the beginning
    // of a name and so finds nothing.
    const struct
    {
        const char* Pattern;
        const char* Files;
    } Cases[] = {
        {"", "A.DV b.dv c.dv.txt noext tape [1].dv"},
        {"*.*", "A.DV b.dv c.dv.txt noext tape [1].dv"},
        {"*.dv", "A.DV b.dv tape [1].dv"},
        {"?.dv", "A.DV b.dv"},
        {"*.d*t", "c.dv.txt"},
        {"tape [1]*", "tape [1].dv"},
        {"*d*d*", ""},
        {"b.dv", "b.dv"},
        {"b.d", ""},
        {"missing/*", ""},
    };
    for (const auto& Case : Cases)
        EXPECT_EQ(Listing(Case.Pattern), Case.Files) << Case.Pattern;

    // A relative pattern is looked up in the current directory and still gives full names. An
    // entirely empty name lists nothing, unlike Path(""), which is Root with a slash behind it.
    fs::current_path(Root);
    EXPECT_EQ(Disk_Directory::Files_List(u"?.dv"), (Text_List{Path("A.DV"), Path("b.dv")}));
    EXPECT_TRUE(Disk_Directory::Files_List(u"").empty());
}

TEST_F(Disk, Listing_Descends_Once_And_Leaves_Out_What_Is_No_File)
{
    for (const auto* Name :
        {"top/.hidden", "top/a", "top/.sub/b", "top/$RECYCLE.BIN/c", "top/z/.d", "top/z/d", "beside"})
        File_Make(Name);
    // Both links lead back up, to "top" and to Root. Followed without care they would never end,
    // or would bring in "beside" from outside the listed folder.
    fs::create_directory_symlink("..", Root / "top/z/up");
    fs::create_directory_symlink("../..", Root / "top/z/further_up");
    // A link without a target is still listed, but a pipe is not.
    fs::create_symlink("/missing/drive/tape.dv", Root / "top/lost");
    ASSERT_EQ(mkfifo((Root / "top/pipe").c_str(), 0600), 0);

    EXPECT_EQ(Listing("top"), "top/a top/lost");
    EXPECT_EQ(Listing("top/"), "top/a top/lost");
    EXPECT_EQ(Listing("top", Disk_Directory::List_Hidden), "top/.hidden top/a top/lost");
    EXPECT_EQ(Listing("top", Disk_Directory::List_Descend), "top/a top/lost top/z/d");
    // What counts as hidden are names with a leading dot and "$RECYCLE.BIN". For directories the
    // option decides whether their content is listed.
    EXPECT_EQ(Listing("top", Disk_Directory::List_Hidden | Disk_Directory::List_Descend),
        "top/$RECYCLE.BIN/c top/.hidden top/.sub/b top/a top/lost top/z/.d top/z/d");
}

TEST_F(Disk, Directories_Linked_With_Each_Other_Are_Listed_In_Short_Time)
{
    constexpr int Count = 12; // 12! ways lead through them
    for (int From = 0; From < Count; From++)
    {
        const auto Directory = "top/" + std::to_string(From);
        File_Make((Directory + "/file").c_str());
        // Each directory gets a link to every one, itself included.
        for (int To = 0; To < Count; To++)
            fs::create_directory_symlink("../" + std::to_string(To), Root / Directory / ("to" + std::to_string(To)));
    }
    const auto Files = Disk_Directory::Files_List(Path("top"), Disk_Directory::List_Descend);
    // Each file must appear under its direct name. Up to 24 results are allowed, so a few may come
    // a second time through a link.
    for (int Number = 0; Number < Count; Number++)
        EXPECT_NE(std::ranges::find(Files, Path("top/" + std::to_string(Number) + "/file")), Files.end());
    EXPECT_LE(Files.size(), 2 * Count);
}

TEST_F(Disk, A_Listing_Can_Be_Stopped)
{
    for (const auto* Name : {"top/a", "top/b/c", "top/b/d", "top/e"})
        File_Make(Name);
    // The fourth question is answered with a stop. With one question for each entry these are a,
    // b, b/c and b/d, so what was found before b/d is still returned.
    int Entries = 0;
    const auto Files = Disk_Directory::Files_List(
        Path("top"), Disk_Directory::List_Descend, nullptr, [&Entries] { return ++Entries > 3; });
    EXPECT_EQ(Files, (Text_List{Path("top/a"), Path("top/b/c")}));
}

TEST_F(Disk, Unreadable_Directories_Are_Told)
{
    File_Make("top/a");
    File_Make("top/closed/b");
    // mkdtemp makes a folder that only its owner may enter, but the listing below may run as
    // another user.
    fs::permissions(Root, fs::perms(0755));
    fs::permissions(Root / "top/closed", fs::perms::none);
    Text_List Unread;
    const bool Is_Root = geteuid() == 0; // who may read everything
    // Root reads directories whatever their permissions, so the effective user changes for the
    // listing and changes back before anything else is done.
    ASSERT_EQ(Is_Root ? seteuid(65534) : 0, 0);
    const auto Files = Disk_Directory::Files_List(Path("top"), Disk_Directory::List_Descend, &Unread);
    Disk_Directory::Files_List(Path("missing/*"), Disk_Directory::List_Descend, &Unread);
    ASSERT_EQ(Is_Root ? seteuid(0) : 0, 0);
    // Without this the fixture couldn't empty the directory when it removes Root.
    fs::permissions(Root / "top/closed", fs::perms::owner_all);
    EXPECT_EQ(Files, Text_List{Path("top/a")});
    // A directory that doesn't exist is not told as unreadable.
    EXPECT_EQ(Unread, Text_List{Path("top/closed")});
}

TEST_F(Disk, Odd_Names_Survive)
{
    // Wildcards and a backslash within real names, broken or cut UTF-8, a byte order mark and an
    // encoded surrogate: all must come through the conversion to Text_String and back unchanged.
    // Each file contains its own name, so opening a wrong one shows.
    const std::string Names[] = {"a*b?.dv", "back\\slash.dv", "latin1_\xE9.dv", "cut_\xE2\x82",
        "\xC3\xA9\xFF\xF0\x9F\x8E\x9E", "\xEF\xBB\xBFmark", "\xED\xA0\x80surrogate"};
    for (const auto& Name : Names)
        File_Make(Name, Name);
    // Fits "a*b?.dv" as a pattern. The listing must still give just the file of exactly that name.
    File_Make("a_lot_b_.dv");

    for (const auto& Name : Names)
    {
        EXPECT_TRUE(Disk_File::Path_Exists(Path(Name))) << Name;
        EXPECT_EQ(Content(Name), Name);
        EXPECT_EQ(Listing(Name), Name);
    }
    EXPECT_EQ(Disk_Directory::Files_List(Path("")).size(), std::size(Names) + 1);
    // Valid UTF-8 becomes the character itself: the two bytes C3 A9 are one U+00E9.
    EXPECT_EQ(Path("\xC3\xA9"), Path("") + u"\u00E9");
}

TEST_F(Disk, Case_Matters_Only_When_Creating)
{
    File_Make("Disc/Bdmv/stream/00001.m2ts", "lower");
    EXPECT_TRUE(Disk_Directory::Path_Is_Directory(Path("Disc/BDMV/STREAM")));
    EXPECT_EQ(Content("Disc/BDMV/STREAM/00001.M2TS"), "lower");
    EXPECT_FALSE(Disk_File::Path_Exists(Path("Disc/BDMV/STREAM/00002.M2TS")));
    // The exact name now exists, as a link to nothing. It must be taken as it is, without falling
    // back to the file that differs in case.
    fs::create_symlink("missing", Root / "Disc/Bdmv/stream/00001.M2ts");
    EXPECT_FALSE(Disk_File::Path_Exists(Path("Disc/Bdmv/stream/00001.M2ts")));

    Disk_File File;
    // For writing, a name that differs in case makes a new file, where reading would have found
    // "00001.m2ts" and a write would have spoiled it.
    ASSERT_TRUE(File.Path_Open(Path("Disc/Bdmv/stream/00001.M2TS"), Disk_File_Mode::Write));
    Write(File, "upper");
    // File is still open here, so written bytes must be visible to other readers at once.
    EXPECT_EQ(Content("Disc/Bdmv/stream/00001.m2ts"), "lower");
    EXPECT_EQ(Content("Disc/Bdmv/stream/00001.M2TS"), "upper");
}

TEST_F(Disk, Modes_Keep_Or_Replace_The_Content)
{
    File_Make("f", "0123456789");
    Disk_File File;

    ASSERT_TRUE(File.Path_Open(Path("f"), Disk_File_Mode::Append));
    EXPECT_EQ(File.Byte_Size(), 10u);
    EXPECT_EQ(File.Position_Read(), 10u);
    EXPECT_EQ(Write(File, "ab"), 2u);
    EXPECT_EQ(Write(File, "cd"), 2u);
    EXPECT_EQ(File.Byte_Size(), 14u);
    EXPECT_EQ(File.Position_Read(), 14u);

    // Write begins at 0 but keeps what is there: "0123456789abcd" becomes "W123456789abcd".
    ASSERT_TRUE(File.Path_Open(Path("f"), Disk_File_Mode::Write));
    Write(File, "W");
    ASSERT_TRUE(File.Path_Open(Path("f"), Disk_File_Mode::Read_Write));
    ASSERT_TRUE(File.Position_Move(3));
    EXPECT_EQ(File.Position_Read(), 3u);
    char Bytes[4];
    // Reading and writing share one position: two bytes read from 3 lead to 5, where "RW" replaces
    // "56".
    EXPECT_EQ(File.Bytes_Read(Bytes, 2), 2u);
    EXPECT_EQ(File.Position_Read(), 5u);
    Write(File, "RW");
    EXPECT_EQ(Content("f"), "W1234RW789abcd");

    ASSERT_TRUE(File.Path_Open(Path("f")));
    EXPECT_FALSE(File.Position_Move(Disk_File::Unknown));
    ASSERT_TRUE(File.Position_Move(12));
    // Two of the 14 bytes are left at 12, so a read of four gives two and doesn't fail.
    EXPECT_EQ(File.Bytes_Read(Bytes, 4), 2u);
    EXPECT_EQ(Write(File, "no"), 0u);

    File_Make("long", std::string(200000, 'l'));
    std::string Start;
    // The last argument limits what is read; a longer file is cut there and still counts as
    // success.
    EXPECT_TRUE(Disk_File::Content_Read(Path("long"), Start, 100000));
    EXPECT_EQ(Start, std::string(100000, 'l'));
    EXPECT_EQ(Disk_File::Size_Of_Path(Path("long")), 200000u);
}

TEST_F(Disk, What_Is_No_File_Is_Refused_At_Once)
{
    // Opening a pipe for reading normally waits for a writer, and here none comes. The time
    // measured below covers all the refusals together.
    ASSERT_EQ(mkfifo((Root / "pipe").c_str(), 0600), 0);
    const auto Start = std::chrono::steady_clock::now();
    for (const auto* Name : {"", "pipe", "missing", "missing/below"})
    {
        Disk_File File(Path(Name));
        EXPECT_FALSE(File.Is_Open()) << Name;
        EXPECT_EQ(File.Byte_Size(), 0u) << Name;
        EXPECT_EQ(File.Modified_Local_Text(), u"") << Name;
    }
    EXPECT_FALSE(Disk_File().Path_Open(Path("missing/below"), Disk_File_Mode::Write));
    EXPECT_FALSE(Disk_File::Path_Exists(Path("")));
    EXPECT_FALSE(Disk_File::Path_Exists(u""));
    EXPECT_LT(std::chrono::steady_clock::now() - Start, std::chrono::milliseconds(900));
}

TEST_F(Disk, A_Passing_Refusal_Gets_A_Second_Chance)
{
    File_Make("f");
    rlimit Before;
    ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &Before), 0);
    std::barrier Step(2);
    std::thread Other([&] {
        Step.arrive_and_wait();
        Step.arrive_and_wait();
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        setrlimit(RLIMIT_NOFILE, &Before);
    });

    // The first meeting makes sure that the thread runs before the limit falls, the second starts
    // its 200 ms after that.
    Step.arrive_and_wait(); // a thread that starts needs files itself under the sanitizers
    // With a limit of 0 no further file can be opened. The hard limit stays, so the old value can
    // be set again.
    const rlimit None = {0, Before.rlim_max};
    setrlimit(RLIMIT_NOFILE, &None);
    Step.arrive_and_wait();
    // The first try must fail, so this succeeds only if opening is tried again after the limit is
    // back.
    EXPECT_TRUE(Disk_File().Path_Open(Path("f")));
    Other.join();
}

TEST_F(Disk, Dates_Follow_The_Time_Zone)
{
    File_Make("f");
    const char* Before = getenv("TZ");
    // Copied, because setenv may invalidate what getenv returned.
    const std::string Zone_Before = Before ? Before : "";
    const auto Modified_Set = [&](time_t Seconds) {
        // Access time first, modification time second; the fraction of .250 shows that the second
        // is used.
        const timespec Times[] = {{Seconds, 0}, {Seconds, 250000000}};
        ASSERT_EQ(utimensat(AT_FDCWD, (Root / "f").c_str(), Times, 0), 0);
    };
    Modified_Set(1241611200); // 2009-05-06 12:00:00 UTC

    Disk_File File(Path("f"));
    // In TZ the sign is reversed: EAST-1 is an hour ahead of UTC, and WEST3:30 turns 12:00 into
    // 08:30.
    setenv("TZ", "EAST-1", 1);
    EXPECT_EQ(File.Modified_Utc_Text(), u"UTC 2009-05-06 12:00:00.250");
    EXPECT_EQ(File.Modified_Local_Text(), u"2009-05-06 13:00:00.250");
    setenv("TZ", "WEST3:30", 1);
    EXPECT_EQ(File.Modified_Local_Text(), u"2009-05-06 08:30:00.250");
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1); // the time of year that counts is the file's
    EXPECT_EQ(File.Modified_Local_Text(), u"2009-05-06 14:00:00.250");
    // 120 days earlier, in winter: the same zone now adds one hour where it added two in May. File
    // stays open, so the date must be read anew with each call.
    Modified_Set(1231243200);
    EXPECT_EQ(File.Modified_Local_Text(), u"2009-01-06 13:00:00.250");
    // A day before 1970 gives no text at all.
    Modified_Set(-86400);
    EXPECT_EQ(File.Modified_Utc_Text(), u"");
    EXPECT_EQ(File.Modified_Local_Text(), u"");

    Before ? setenv("TZ", Zone_Before.c_str(), 1) : unsetenv("TZ");
}
