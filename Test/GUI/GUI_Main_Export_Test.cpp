/*
 * Drives the Export menu as a user would and checks the saved files, the messages, and that other
 * files stay as they were. Dialogs hold up the command that opens them, so the answers are put in
 * place first and the command is chosen last. Message holds what the window has said, Reply the
 * answer to its questions, and Meanwhile what to do while a message is up. Tests that save twice
 * empty Message or remove the saved file in between, so that one step does not show in the next.
 */
#include "Support/Mxf_File.h"
#include "Window_Driver.h"

#include <QLabel>

#include <csignal>
#include <optional>

#include <sys/resource.h>
#include <unistd.h>

namespace
{
class GUI_Main_Export_Test : public Window_Driver
{
protected:
    void Save(const QString& Command, const QString& Name)
    {
        File_Dialog_Answer(Name);
        Choose("&Export", Command);
    }
    /// The dialog comes back for another name.
    void Save_Refused(const QString& Name)
    {
        // Leaves only what this attempt says to be found below.
        Message.clear();
        Meanwhile = [this] { File_Dialog_Answer(Path("Other")); };
        Save("DV analysis summary...", Name);
        EXPECT_NE(Message.find("analysed"), std::string::npos);
        // True only if the file was there, so this also proves that the second name was taken.
        // Removing it lets the next call save without a question.
        EXPECT_TRUE(std::filesystem::remove(Folder.Root / "Other.txt"));
    }
};

/// While it exists, a file takes no more than 100 bytes.
class Full_Disk
{
public:
    Full_Disk()
    {
        // By default this signal ends the process when a file passes the limit. Ignored, it lets
        // the write fail with an error instead.
        std::signal(SIGXFSZ, SIG_IGN);
        getrlimit(RLIMIT_FSIZE, &Limit);
        // The hard limit stays as it was, since without privileges a lowered one could not be
        // raised again.
        const rlimit Small = {100, Limit.rlim_max};
        setrlimit(RLIMIT_FSIZE, &Small);
    }
    ~Full_Disk() { setrlimit(RLIMIT_FSIZE, &Limit); }
    Full_Disk(const Full_Disk&) = delete;
    Full_Disk& operator=(const Full_Disk&) = delete;

private:
    rlimit Limit;
};

std::string Line_Ends_Windows(QString Text)
{
    // The text of a view lacks the last line end that the saved file has.
    return Text.replace('\n', "\r\n").toStdString() + "\r\n";
}

TEST_F(GUI_Main_Export_Test, A_Saved_Report_Is_What_Its_View_Shows)
{
    // The index is that of the tab which shows the report.
    constexpr const char* Commands[] = {
        "DV analysis summary...",
        nullptr, // the frame table is not saved
        "DV analysis by frame...",
        "XML output...",
        "Apple XML Interchange Format, version 3 (for Final Cut 5 or higher)...",
        "Apple XML Interchange Format, version 4 (for Final Cut 6 or higher)...",
        "Apple XML Interchange Format, version 5 (for Final Cut 7 or higher)...",
    };
    Open(Damaged_Dv_Make());
    for (int Tab = 0; Tab < static_cast<int>(std::size(Commands)); Tab++)
        if (Commands[Tab])
        {
            // Fetched before the tab is changed, so that the report is saved while another one is
            // on view.
            const std::string Shown = Line_Ends_Windows(QString::fromStdString(View_Text(Tab)));
            Tabs()->setCurrentIndex(1); // whose own text has no header
            Save(Commands[Tab], Path("Report"));
            const std::string Name = Tab < 3 ? "Report.txt" : "Report.xml";
            EXPECT_EQ(Content(Name), Shown) << Commands[Tab];
            // The next report may get the same name, which would bring up the question of
            // replacing it.
            std::filesystem::remove(Folder.Root / Name);
        }
}

TEST_F(GUI_Main_Export_Test, Technical_Metadata_Is_Saved_With_Raw_Names)
{
    Open(Damaged_Dv_Make());
    Save("Technical metadata (Kerulo) (Text)...", Path("Report"));
    Save("Technical metadata (Kerulo) (XML)...", Path("Report"));
    EXPECT_NE(Content("Report.txt").find("CompleteName"), std::string::npos);
    EXPECT_NE(Content("Report.xml").find("<?xml"), std::string::npos);
    EXPECT_EQ(Core.Technical_Text().find("CompleteName"), std::string::npos); // the names are readable again
}

TEST_F(GUI_Main_Export_Test, Analysed_Files_Are_Never_Written_To)
{
    // With this ending the name is taken as it stands, so the save would hit the tape itself.
    const QString Tape = Damaged_Dv_Make("Damaged.txt");
    const std::string Before = Content("Damaged.txt");
    // A relative target counts from the folder of the link.
    std::filesystem::create_symlink("Damaged.txt", Folder.Root / "Link.txt");
    Open(Tape);
    for (const QString& Name : {Tape, Path("Link.txt")})
    {
        Save_Refused(Name);
        EXPECT_EQ(Content("Damaged.txt"), Before);
    }
}

/// The media of cards and of reference movies lies in other files than those that are opened.
TEST_F(GUI_Main_Export_Test, Files_That_Hold_The_Media_Of_Others_Are_Never_Written_To)
{
    const std::vector<std::string> Frames = {Dv_Stream_Make({}, 1), Dv_Stream_Make({}, 1)};
    // The address is the name that the tape gets on the next line.
    const QString Movie = File_Make("Movie.mxf", Mxf_File{.Address = "Damaged.dv"}.Bytes({}));
    const QString Tape = Damaged_Dv_Make();
    // On such a card the clip and its video share a name, 0001AB, in two folders.
    const QString Clip =
        File_Make("CONTENTS/CLIP/0001AB.XML", "<?xml version=\"1.0\"?><P2Main><ClipContent><EssenceList><Video/>"
                                              "</EssenceList></ClipContent></P2Main>");
    const QString Video = File_Make("CONTENTS/VIDEO/0001AB.mxf", Mxf_File().Bytes(Frames));
    for (const auto& [Opened, Media] : {std::pair{Movie, Tape}, std::pair{Clip, Video}})
    {
        // Relative to the folder, which suits both Content and the target of the link.
        const std::string Name = std::filesystem::relative(Media.toStdString(), Folder.Root);
        const std::string Before = Content(Name);
        std::filesystem::create_symlink(Name, Folder.Root / "Link.txt");
        Open(Opened);
        Save_Refused(Path("Link.txt"));
        EXPECT_EQ(Content(Name), Before);
        // The link is made anew for the second pair, which fails if it still exists.
        std::filesystem::remove(Folder.Root / "Link.txt");
    }
}

TEST_F(GUI_Main_Export_Test, A_Name_Gets_The_Ending_Of_Its_Report)
{
    Open(Damaged_Dv_Make());
    // What follows the last dot is no ending unless it is that of the report: 2009 and xml stay
    // and get .txt, while TXT counts in capitals as well.
    for (const auto& [Given, Saved] : {std::pair{"Tape 12.05.2009", "Tape 12.05.2009.txt"},
             {"Tape.xml", "Tape.xml.txt"}, {"A.txt", "A.txt"}, {"B.TXT", "B.TXT"}})
    {
        Save("DV analysis summary...", Path(Given));
        EXPECT_NE(Content(Saved), "") << Given;
    }
    // The same name as before, but with another ending it meets no existing file.
    Save("XML output...", Path("Tape 12.05.2009"));
    EXPECT_NE(Content("Tape 12.05.2009.xml"), "");
    EXPECT_EQ(Message, ""); // nothing was replaced
}

TEST_F(GUI_Main_Export_Test, Without_Files_There_Is_Nothing_To_Save)
{
    Save("XML output...", Path("Report"));
    EXPECT_NE(Message.find("no files are open"), std::string::npos);
    EXPECT_FALSE(std::filesystem::exists(Folder.Root / "Report.xml"));
}

TEST_F(GUI_Main_Export_Test, An_Empty_Report_Is_Not_Saved)
{
    const QString Long = Damaged_Dv_Make("Long.dv");
    // 2^36 bytes are 64 GiB. The added part reads as zeros, and many file systems store no blocks
    // for it.
    std::filesystem::resize_file(Long.toStdString(), uint64_t{1} << 36); // takes minutes to read
    const auto Is_Refused = [this] {
        // The exchange empties Message, so the second call cannot pass on the words of the first.
        return std::exchange(Message, "").find("0 of 1 files are done") != std::string::npos &&
               !std::filesystem::exists(Folder.Root / "Report.txt");
    };

    // As if it were dropped on the window while the dialog is up.
    Open(Sound_Dv_Make());
    // The list changes after the command was chosen and before a name is given, so the state has
    // to be checked once the dialog has closed.
    Dialog_Await<QFileDialog>([this](QFileDialog*) {
        Core.Session_Start();
        Core.List().Names_Add(Folder.Path("Long.dv"));
        File_Dialog_Answer(Path("Report"));
    });
    Choose("&Export", "DV analysis summary...");
    EXPECT_TRUE(Is_Refused());

    File_Dialog_Answer(Long);
    Choose("&File", "Open file(s)...");
    // The second way to an empty report: the reading is broken off and the file stays in the list
    // undone.
    Progress()->cancel();
    Opening_Await();
    Save("DV analysis summary...", Path("Report"));
    EXPECT_TRUE(Is_Refused());
}

TEST_F(GUI_Main_Export_Test, A_File_Is_Replaced_Only_After_A_Question)
{
    Open(Damaged_Dv_Make());
    File_Make("Report.txt", "old");
    // Yes has to come last, as it ends the state in which the file still holds "old".
    for (const auto Given : {QMessageBox::No, QMessageBox::NoButton, QMessageBox::Yes})
    {
        Reply = Given;
        Message.clear();
        Save("DV analysis summary...", Path("Report"));
        EXPECT_NE(Message.find(Path("Report.txt").toStdString()), std::string::npos);
        EXPECT_EQ(Content("Report.txt") != "old", Given == QMessageBox::Yes) << Given;
    }
}

TEST_F(GUI_Main_Export_Test, A_Failed_Save_Is_Told_And_Leaves_The_Old_File)
{
    Open(Damaged_Dv_Make());
    File_Make("Report.txt", "old");

    {
        // The limit ends with this block, before the files are looked at.
        const Full_Disk Full;
        // Two messages come up, the question and then the failure. The first call only sets what
        // the second is to do: cancel the dialog that comes back.
        Meanwhile = [this] { Meanwhile = [this] { File_Dialog_Cancel(); }; }; // after the question
        Save("DV analysis summary...", Path("Report.txt"));
    }
    EXPECT_EQ(Content("Report.txt"), "old");
    EXPECT_NE(Message.find(Path("Report.txt").toStdString()), std::string::npos);
    // The tape and the old report are the two.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(Folder.Root), {}), 2); // nothing half-written stays
}

TEST_F(GUI_Main_Export_Test, A_Failed_Save_Can_Be_Repeated)
{
    Open(Damaged_Dv_Make());
    // Optional, so that the limit can be lifted in the middle of the save.
    std::optional<Full_Disk> Full(std::in_place);
    Meanwhile = [&] {
        Full.reset();
        // Accepts the returned dialog as it is, with the name already given. The slot is protected
        // in QFileDialog, hence the call by its name.
        Dialog_Await<QFileDialog>([](QFileDialog* Dialog) { QMetaObject::invokeMethod(Dialog, "accept"); });
    };
    Save("DV analysis summary...", Path("Report"));
    EXPECT_NE(Message.find("was not saved"), std::string::npos);
    EXPECT_EQ(Content("Report.txt"), Line_Ends_Windows(QString::fromStdString(View_Text(0))));
}

TEST_F(GUI_Main_Export_Test, Messages_Show_Both_Ends_Of_Long_Names)
{
    const auto Repeated = [](const QString& Part, int Count) { return Part.repeated(Count).toStdString(); };
    // Wide letters without a place to break, digits in nested folders, characters of three bytes,
    // and a script that runs from right to left. Each part stays within the 255 bytes usual for a
    // file name: 70 * 3 + 11 = 221 for the third.
    const std::string Names[] = {
        Repeated("W", 200),
        Repeated("2009", 50) + "/" + Repeated("2010", 50) + "/" + Repeated("2011", 50),
        Repeated("\u6620", 70),
        Repeated("\u05E9", 100),
    };
    // A std::function with a name, because it sets itself again for the next message.
    const std::function<void()> Message_Check = [&] {
        const auto* const Label = QApplication::activeModalWidget()->findChild<QLabel*>("qt_msgbox_label");
        // A label narrower than its least width would cut the text off.
        EXPECT_LE(Label->minimumSizeHint().width(), Label->width()) << Message;
        EXPECT_NE(Message.find('\n' + Folder.Root.native()), std::string::npos) << Message;
        EXPECT_NE(Message.find("_Tape_1.txt"), std::string::npos) << Message;
        // After the question comes the message of the failed save, which is checked in the same
        // way. Only then does the file dialog return to be cancelled.
        if (Message.find("exists already") != std::string::npos)
            Meanwhile = Message_Check;
        else
            File_Dialog_Cancel();
    };

    Open(Damaged_Dv_Make());
    // Lets the other user taken on below get to the files.
    std::filesystem::permissions(Folder.Root, std::filesystem::perms(0755));
    for (const std::string& Begin : Names)
    {
        const QString Name = File_Make(Begin + "_Tape_1.txt", "old");
        std::filesystem::permissions(Name.toStdString(), std::filesystem::perms(0444));
        const uid_t User = getuid();
        // The third argument keeps the old user as the saved one; without it there would be no way
        // back. For a user other than root the call normally fails, and the file's mode alone
        // forbids writing.
        const bool Was_Root = setresuid(1, 1, User) == 0; // root may write to any file
        Meanwhile = Message_Check;
        Save("DV analysis summary...", Name);
        // Goes back before the next name, whose file has to be made with the old rights.
        EXPECT_TRUE(!Was_Root || setresuid(User, User, User) == 0);
        EXPECT_NE(Message.find("is not writable"), std::string::npos) << Message;
    }
}
}
