/*
 * Drives a KeruloList_Handle as a program would: names go in, and fields are asked for by the
 * index of the file. Without the Thread option the files are read within Names_Add, with it on a
 * thread of the list, so threaded tests wait for Progress_Done before they judge the fields. The
 * fixture keeps the folder with the files, the list, and an Event_Log that receives the list's
 * events through a callback.
 */
#include "KeruloLib/Driver/KeruloList_Handle.h"

#include "KeruloLib/Framework/File__Base.h"
#include "KeruloLib/Settings/Event.h"
#include "Support/Media.h"
#include "Support/Temporary_Folder.h"
#include "TobalLib/Thread.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstring>
#include <map>
#include <mutex>
#include <thread>

#include <sys/stat.h>

namespace
{
/// Keeps the codes of the events by the file they belong to, and the sizes that the files were announced with.
struct Event_Log
{
    // Static, because the list knows only a plain address to call; the log itself comes back as
    // the number in User_Handler. The lock is needed as events can arrive on the thread that reads
    // the files.
    static void Receive(const void* Record, uint64_t, uint64_t User_Handler)
    {
        auto& Log = *reinterpret_cast<Event_Log*>(User_Handler);
        const std::scoped_lock Scope(Log.Lock);
        uint32_t Code;
        // Each record begins with its code. Copying the bytes avoids any demand on the alignment
        // of Record.
        std::memcpy(&Code, Record, sizeof(Code));
        if (Code == Event_File_Start_Code)
        {
            Event_File_Start Start;
            std::memcpy(&Start, Record, sizeof(Start));
            // Events that follow are booked under this file until the next one starts. This holds
            // only as long as the files are read one after another.
            Log.File = Start.File_Index;
            Log.Sizes[Log.File].push_back(Start.File_Size);
        }
        Log.Codes[Log.File].push_back(Code);
    }

    // Hands over both addresses as decimal numbers in a text. The log must not be moved or
    // destroyed while the list may still send events.
    Text_String Option() const
    {
        return u"CallBack=memory://" + Text_String::Number_Make(reinterpret_cast<uint64_t>(&Receive)) +
               u";UserHandler=memory://" + Text_String::Number_Make(reinterpret_cast<uint64_t>(this));
    }

    std::mutex Lock;
    uint32_t File = 0;
    std::map<uint32_t, std::vector<uint32_t>> Codes;
    std::map<uint32_t, std::vector<uint64_t>> Sizes;
};

/// False when the list doesn't come to its end.
bool Wait(const KeruloList_Handle& List)
{
    // The steady clock isn't affected when the time of the system is set. The limit turns a list
    // that hangs into a failed test.
    const auto Limit = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    while (List.Progress_Read() != KeruloList_Handle::Progress_Done)
    {
        if (std::chrono::steady_clock::now() > Limit)
            return false;
        Sleep_Milliseconds(1);
    }
    return true;
}

// Members are destroyed in reverse order, so the list goes first, while the folder and the log
// that it may still use are there.
class KeruloList : public testing::Test
{
protected:
    /// The files of the list, without the test's folder, joined with blanks.
    std::string Names() const
    {
        std::string Result;
        for (size_t File = 0; File < List.Files_Count(); ++File)
        {
            auto Name = List.Field_By_Name(File, Stream_Kind::General, 0, u"CompleteName").Utf8_Encode();
            if (Name.starts_with(Folder.Root.native()))
                Name.erase(0, Folder.Root.native().size() + 1);
            Result += (Result.empty() ? "" : " ") + Name;
        }
        return Result;
    }

    const Temporary_Folder Folder;
    Event_Log Events; // outlives the list
    KeruloList_Handle List;
};

TEST_F(KeruloList, Opens_Files_Folders_And_Patterns_In_A_Mix)
{
    // A file really called real*.txt has to be taken by its name and not as a pattern, which would
    // also bring in realer.txt. Names with a leading dot are opened when asked for directly, but
    // passed over within a folder.
    for (const auto* Name : {"single", ".hidden", "tape/2", "tape/1", "tape/.skipped", "tape/deep/3", "c1.txt",
             "c2.txt", "c2.bin", "real*.txt", "realer.txt"})
        Folder.File_Make(Name);
    // The link leads from tape/deep back to tape, so a search that followed it would go round in
    // circles.
    std::filesystem::create_directory_symlink("..", Folder.Root / "tape/deep/loop");

    // The order matters: the option can't be switched off again, so the pass without a thread
    // comes first.
    for (const bool Threaded : {false, true})
    {
        if (Threaded)
            List.Setting_Apply(u"Thread", u"0"); // switches it on, whatever the value
        List.Files_Release();
        size_t Answer = 0;
        for (const auto* Name : {".hidden", "tape", "missing", "c?.txt", "real*.txt", "no*match"})
            Answer = List.Names_Add(Folder.Path(Name));
        List.Names_Add(u"http://host/video.dv");
        List.Names_Add(Folder.Path("single"));
        ASSERT_TRUE(Wait(List));
        EXPECT_EQ(Names(), ".hidden tape/1 tape/2 tape/deep/3 c1.txt c2.txt real*.txt http://host/video.dv single");
        // Without a thread the answer is the number of files so far: .hidden, three in tape, two
        // for c?.txt and real*.txt make 7, and the last pattern adds none. With a thread it is 0.
        EXPECT_EQ(Answer, Threaded ? 0U : 7U);
    }
}

TEST_F(KeruloList, Answers_Options)
{
    // Info_Version is known in either case of its letters, but Info_Capacities only as written
    // here. Unknown names beginning with File_ are answered with an empty text instead of an
    // error.
    const struct
    {
        const char16_t* Key;
        const char16_t* Answer;
    } Cases[] = {
        {u"", u""},
        {u"Info_Version", u"KeruloLib - v0.7.32"},
        {u"info_version", u"KeruloLib - v0.7.32"},
        {u"Info_Capacities", u"Option disactivated for this version, will come back soon!"},
        {u"info_capacities", u"Option not known"},
        {u"File_Anything", u""},
        {u"Nonsense", u"Option not known"},
    };
    for (const auto& Case : Cases)
        EXPECT_EQ(List.Setting_Apply(Case.Key, {}), Case.Answer) << Text_String(Case.Key).Utf8_Encode();

    // Adds an entry without a file. Index 5 lies behind the end of the list, which gives empty
    // answers and no failure.
    List.Setting_Apply(u"create_dummy", {});
    EXPECT_EQ(List.Files_Count(), 1U);
    EXPECT_EQ(List.Field_By_Name(0, Stream_Kind::General, 0, u"CompleteName"), u"");
    EXPECT_EQ(List.Field_By_Name(5, Stream_Kind::General, 0, u"CompleteName"), u"");
    EXPECT_EQ(List.Audio_Count(5), 0U);
}

TEST_F(KeruloList, Reopens_Again_And_Again)
{
    constexpr int Openings = 300;

    Folder.File_Make("some/1");
    Folder.File_Make("some/2");
    Folder.File_Make("3", "");
    const auto Dv = Platform::Name_From_Native(Media_Dv_Make().native());
    List.Setting_Apply(u"Thread", u"1");
    List.Setting_Apply(u"File_Event_CallBackFunction", Events.Option());

    // A window that asks all the time, as the progress dialog does.
    std::atomic<bool> Over = false;
    // These calls meet the releasing and adding below at any moment, so the list has to stand
    // being used by two threads at once.
    std::thread Window([this, &Over] {
        while (!Over)
        {
            List.Progress_Read();
            List.Report_Build();
            List.Audio_Count(0);
            Sleep_Milliseconds(1);
        }
    });
    for (int Opening = 0; Opening < Openings; ++Opening)
    {
        List.Files_Release();
        ASSERT_EQ(List.Files_Count(), 0U);
        // Every third opening is left without waiting, so the next Files_Release interrupts it.
        // The pause grows from 0 to 2970 microseconds, which moves the release to ever later
        // stages of the reading.
        if (Opening % 3 == 0)
        {
            List.Names_Add(Dv); // released while it is read
            std::this_thread::sleep_for(std::chrono::microseconds(Opening * 10));
            continue;
        }
        List.Names_Add(Folder.Path("some"));
        // Adding the last name about when the thread runs out of work checks that it isn't
        // forgotten. The openings with an odd number add it at once.
        if (Opening % 2 == 0)
            std::this_thread::sleep_for(std::chrono::microseconds(Opening * 5)); // about when the first ones end
        List.Names_Add(Folder.Path("3"));
        const bool Ended = Wait(List);
        // Noted and left by break, not by a return, because Window has to be stopped and joined
        // first: destroying a running std::thread ends the program.
        EXPECT_TRUE(Ended) << Opening;
        if (!Ended)
            break;
        EXPECT_EQ(Names(), "some/1 some/2 3");
    }
    Over = true;
    Window.join();
}

TEST_F(KeruloList, Tells_Which_File_An_Event_Belongs_To)
{
    List.Setting_Apply(u"File_Event_CallBackFunction", Events.Option());
    List.Setting_Apply(u"Thread", u"1");
    Folder.File_Make("first", "12345");
    Folder.File_Make("empty", "");
    List.Names_Add(Folder.Path("first"));
    List.Names_Add(u"ftp://host/1.dv"); // can't be opened, but takes a place in the list
    List.Names_Add(Folder.Path("empty"));
    List.Names_Add(Platform::Name_From_Native(Media_Dv_Make().native()));
    ASSERT_TRUE(Wait(List));

    using Sizes = std::map<uint32_t, std::vector<uint64_t>>;
    // The address that can't be opened is announced with size 0, just like the empty file, and
    // keeps index 1. Otherwise the events of the files behind it would be booked under the wrong
    // number.
    EXPECT_EQ(Events.Sizes, (Sizes{{0, {5}}, {1, {0}}, {2, {0}}, {3, {3600000}}}));
    // Even files without a known format go through the whole sequence: the start comes first, the
    // parser's end last, and in between it accepts exactly once.
    for (const auto& [File, Codes] : Events.Codes)
    {
        EXPECT_EQ(Codes.front(), Event_File_Start_Code) << File;
        EXPECT_EQ(Codes.back(), Event_Parser_End_Code) << File;
        EXPECT_EQ(std::ranges::count(Codes, Event_Parser_Accept_Code), 1) << File;
    }
    EXPECT_EQ(List.Field_By_Name(3, Stream_Kind::General, 0, u"Format"), u"DV");
    EXPECT_EQ(List.Field_By_Name(2, Stream_Kind::General, 0, u"Format"), u"");
    EXPECT_EQ(List.Field_By_Name(2, Stream_Kind::General, 0, u"FileSize"), u"0");
}

TEST_F(KeruloList, Lists_A_File_That_Cannot_Be_Read_With_Its_Name_Only)
{
    // A pipe refuses even the superuser.
    ASSERT_EQ(mkfifo((Folder.Root / "pipe").c_str(), 0600), 0);
    // No thread is switched on, so the file is finished when this returns. An ordinary open of a
    // pipe for reading would wait here for somebody to write.
    List.Names_Add(Folder.Path("pipe"));
    EXPECT_EQ(Names(), "pipe");

    auto Report = List.Report_Build().Utf8_Encode();
    EXPECT_NE(Report.find("Complete name"), Report.npos) << Report;
    // Each field of the report has a colon, so a single one means that nothing but the name is
    // listed.
    EXPECT_EQ(std::ranges::count(Report, ':'), 1) << Report;
}

TEST_F(KeruloList, Progress_Follows_The_Files)
{
    List.Setting_Apply(u"Thread", u"1");
    for (int File = 0; File < 3; ++File)
        List.Names_Add(Platform::Name_From_Native(Media_Dv_Make().native()));
    uint64_t Last = 0;
    while (Last != KeruloList_Handle::Progress_Done)
    {
        // The count has to be read before the progress. In the other order a file that ends in
        // between would be counted while its share, a third of Progress_Done, is still missing
        // from the older value.
        const size_t Files = List.Files_Count();
        const uint64_t Progress = List.Progress_Read();
        ASSERT_GE(Progress, Last);
        ASSERT_GE(Progress, Files * KeruloList_Handle::Progress_Done / 3);
        Last = Progress;
    }
    EXPECT_EQ(List.Files_Count(), 3U);
}
}
