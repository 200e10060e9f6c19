/*
 * Drives the main window as a user would, through tabs, menus, dialogs, drops and keys, and checks
 * what is then shown in texts, table model, status label or pixels. The fixture adds small helpers
 * to Window_Driver, which supplies the tapes, the prepared answers to dialogs and the waiting.
 * Reading goes on while events are processed, so a test awaits the opening or turns the event loop
 * itself before it looks. The answer to a file dialog is set before the menu command that asks for
 * it. Tabs are addressed by number: 0 is the summary, 1 the frame table, 3 the XML output.
 */
#include "GUI/Qt/GUI_Help.h"
#include "Support/Mxf_File.h"
#include "Window_Driver.h"

#include <QAbstractItemView>
#include <QAbstractTextDocumentLayout>
#include <QAccessible>
#include <QComboBox>
#include <QDeadlineTimer>
#include <QDropEvent>
#include <QHeaderView>
#include <QLabel>
#include <QMimeData>
#include <QPushButton>
#include <QScreen>
#include <QScrollBar>
#include <QStatusBar>
#include <QStatusTipEvent>
#include <QTabBar>
#include <QTableView>
#include <QTextBlock>
#include <QTextBrowser>
#include <QTextEdit>

namespace
{
// The widgets are looked up by type on each call and the first match is taken, so a second table
// in the window or a second label in the status bar could change what these helpers return.
class GUI_Main_Test : public Window_Driver
{
protected:
    // Reads the label itself, not QStatusBar::currentMessage(), so the passing text of a status
    // tip is not mistaken for the status.
    std::string Status() const { return Window.statusBar()->findChild<QLabel*>()->text().toStdString(); }
    QTableView* Table() const { return Window.findChild<QTableView*>(); }
    // The cells come from the model and not from the screen, so rows that are scrolled out of
    // sight can be read as well.
    QStringList Table_Row(int Row) const
    {
        QStringList Cells;
        const QAbstractItemModel* const Model = Table()->model();
        for (int Column = 0; Column < Model->columnCount(); Column++)
            Cells += Model->index(Row, Column).data().toString();
        return Cells;
    }

    // The event goes straight to the widget that has the focus within the window and is handled
    // before sendEvent returns. The window must have such a widget, which is why tests set a tab,
    // activate the window or call setFocus first.
    void Press(int Key, Qt::KeyboardModifiers Modifiers = Qt::NoModifier)
    {
        QKeyEvent Event(QEvent::KeyPress, Key, Modifiers);
        QApplication::sendEvent(Window.focusWidget(), &Event);
    }

    // When this returns, the dropped files have been read. It also serves for data that the window
    // refuses; use Drop_On to look at the window while an opening is still running.
    void Drop(const QMimeData& Data)
    {
        Drop_On(Window, Data);
        Opening_Await();
    }
    /// The answer to the program that the data come from.
    static Qt::DropAction Drop_On(GUI_Main& Target, const QMimeData& Data,
        Qt::DropActions Offered = Qt::CopyAction | Qt::MoveAction, Qt::KeyboardModifiers Keys = Qt::NoModifier)
    {
        // A drop reaches a widget only after it has accepted the entering drag, so both events are
        // sent in that order and a refused entry ends the matter.
        QDragEnterEvent Enter({}, Offered, &Data, Qt::LeftButton, Keys);
        QApplication::sendEvent(&Target, &Enter);
        if (!Enter.isAccepted())
            return Qt::IgnoreAction;
        QDropEvent Event({}, Offered, &Data, Qt::LeftButton, Keys);
        QApplication::sendEvent(&Target, &Event);
        // The source program acts on this value: after a MoveAction it may delete its own file.
        return Event.isAccepted() ? Event.dropAction() : Qt::IgnoreAction;
    }
};

// The brushes stand in the order of the QPalette constructor: window text, button, light, dark,
// mid, text, bright text, base, window. Text is thus white on a black base, the reverse of a light
// desktop.
QPalette Dark()
{
    const QColor Ground(40, 40, 40);
    return {Qt::white, Ground, Qt::gray, Qt::black, Qt::darkGray, Qt::white, Qt::white, Qt::black, Ground};
}

bool Has(const std::string& Text, const std::string& Part)
{
    return Text.find(Part) != Text.npos;
}

TEST_F(GUI_Main_Test, Every_View_Tells_The_Faults)
{
    // Several names go into the dialog as one string, each in quotes with a blank between them. A
    // single name can go without quotes, as other tests do.
    Open("\"" + Damaged_Dv_Make() + "\" \"" + Sound_Dv_Make() + "\"");

    const std::string Summary = View_Text(0);
    EXPECT_TRUE(Has(Summary, "Frame count with video error concealment: 1 frames"));
    // The damaged tape has nine frames, one of them concealed: 1 / 9 = 11.11%.
    EXPECT_TRUE(Has(Summary, "Percent of frames with Error: 11.11%"));
    // The search starts at the name of the second file, because the damaged tape's part comes
    // before it. Were the name absent, find() would give npos and substr() would throw, which
    // fails the test too.
    EXPECT_TRUE(Has(Summary.substr(Summary.find("Sound.dv")), "No identified errors"));

    Tabs()->setCurrentIndex(1);
    ASSERT_EQ(Table()->model()->rowCount(), 4); // the first, the hidden errors, the gap, the last
    // The bars keep empty cells visible, so a value in the wrong column fails. The time and the
    // timecode agree: three frames of 40 ms make 0.120 s. The 81 errors are 5.00% of 1620.
    EXPECT_EQ(
        Table_Row(1).join('|'), "00:00:00.120|10:00:00:03||XXXX-XX-XX XX:XX:XX.XXX||3||||5.00% (81 \"A\" errors)|||||");
    EXPECT_EQ(Table_Row(2)[2], "Not Sequential");
    Window.findChild<QComboBox*>()->setCurrentIndex(1);
    // A tape without faults keeps just two rows, against the four of the damaged one.
    EXPECT_EQ(Table()->model()->rowCount(), 2);

    EXPECT_TRUE(Has(View_Text(2), "5.00%"));
    EXPECT_TRUE(Has(View_Text(3), "event_type=\"video error concealment\""));
    for (const int Tab : {4, 5, 6})
        EXPECT_TRUE(Has(View_Text(Tab), "video error concealment")) << Tab;
    Tabs()->setCurrentIndex(7);
    const auto* const Page = Window.findChild<QTextEdit*>();
    EXPECT_TRUE(Page->toPlainText().contains("Sound.dv"));
    // The widget outlives the change of tab, so the pointer stays valid; it is the document in it
    // that is emptied.
    Tabs()->setCurrentIndex(0);
    EXPECT_TRUE(Page->document()->isEmpty()); // it would take much memory
}

TEST_F(GUI_Main_Test, The_Frame_Table_Stands_Under_The_Warnings_Of_Its_File)
{
    // It promises ten frames and holds one, beside another track.
    const Mxf_File Tape = {.Duration = 10};
    const std::string Frame = Dv_Stream_Make({}, 1);
    const QString Warned = File_Make("Warned.mxf", Tape.Header_Make() + Mxf_File::Essence_Make(0x18010100, Frame) +
                                                       Mxf_File::Essence_Make(Tape.Video_Number(), Frame));
    // The file points to media under a name that is never created, so opening it succeeds but
    // reading its frames cannot.
    const QString Lost = File_Make("Lost.mxf", Mxf_File{.Address = "Missing.dv"}.Bytes({}));
    Open("\"" + Warned + "\" \"" + Sound_Dv_Make() + "\" \"" + Lost + "\"");

    Tabs()->setCurrentIndex(1);
    const auto* const Warnings = Tabs()->currentWidget()->findChild<QLabel*>();
    // Screen readers get the warnings from the description of the table. It is asked for anew on
    // each call, as it has to follow the chosen file just as the label does.
    const auto Read_Aloud = [this] {
        return QAccessible::queryAccessibleInterface(Table())->text(QAccessible::Description).toStdString();
    };
    EXPECT_TRUE(Warnings->isVisible());
    EXPECT_EQ(Warnings->text(), "Warning, frame count is maybe incoherant (reported by Kerulo: 10)\n"
                                "Warning, only the first DV track of this file was analysed");
    EXPECT_EQ(Read_Aloud(), Warnings->text().toStdString());

    // A file without warnings has to clear both the label and the description, or those of the
    // previous file would be taken for its own.
    auto* const Files = Window.findChild<QComboBox*>();
    Files->setCurrentIndex(1);
    EXPECT_FALSE(Warnings->isVisible());
    EXPECT_EQ(Read_Aloud(), "");

    Files->setCurrentIndex(2);
    EXPECT_TRUE(Has(Table_Row(0).join('|').toStdString(), "could not be read"));
    EXPECT_FALSE(Warnings->isVisible()); // nothing is said twice
}

TEST_F(GUI_Main_Test, Verbosity_Changes_What_Is_Listed)
{
    Open(Damaged_Dv_Make());
    Tabs()->setCurrentIndex(1);
    Choose("&Options", "All frames");
    EXPECT_EQ(Table()->model()->rowCount(), 9);
    Choose("&Options", "Errors only");
    EXPECT_EQ(Table()->model()->rowCount(), 4);
    // "Errors only" is in force at the start of each round, so both choices are real changes. The
    // tab is made current first, so the view has to follow while it is shown and not just when it
    // is next entered.
    for (const int Tab : {2, 4, 5, 6})
    {
        Tabs()->setCurrentIndex(Tab);
        Choose("&Options", "Errors and information");
        EXPECT_TRUE(Has(View_Text(Tab), "verbosity is 5")) << Tab;
        Choose("&Options", "Errors only");
        EXPECT_TRUE(Has(View_Text(Tab), "verbosity is 3")) << Tab;
    }
}

TEST_F(GUI_Main_Test, Names_Of_Fields_Are_Not_Wrapped)
{
    Open(Damaged_Dv_Make());
    Tabs()->setCurrentIndex(7);
    Choose("&Options", "Internal fields");
    const QTextDocument* const Page = Window.findChild<QTextEdit*>()->document();
    // Makes sure that there is at least one long name to look at; without any, the loop below
    // would pass and prove nothing.
    EXPECT_TRUE(Page->toPlainText().contains("Format/Extensions usually used :"));
    Page->documentLayout()->documentSize(); // Qt lays a page out when somebody asks for it
    for (QTextBlock Block = Page->begin(); Block.isValid(); Block = Block.next())
    {
        // A block that has not been laid out has a line count of 0, so asking for the size above
        // is needed for the comparison with 1 to hold.
        const bool Is_Name = Block.text().endsWith(" :");
        EXPECT_TRUE(!Is_Name || Block.layout()->lineCount() == 1) << Block.text().toStdString();
    }
}

TEST_F(GUI_Main_Test, Home_And_End_Lead_To_The_Ends_Of_Every_View)
{
    // The window is low so that the content is taller than each view. If it fitted, the scroll bar
    // would have no range and End could not move it above 0.
    Window.resize(800, 250);
    Open(Damaged_Dv_Make());
    Window.activateWindow(); // as desktops do after a dialog
    QApplication::processEvents();
    Choose("&Options", "All frames");
    for (int Tab = 0; Tab < Tabs()->count(); Tab++)
    {
        Tabs()->setCurrentIndex(Tab);
        // The cast to a reference throws unless the focus is on a scrollable view, so this also
        // checks that a change of tab hands the keys to its content.
        const auto& View = dynamic_cast<QAbstractScrollArea&>(*Window.focusWidget());
        // Qt's own tables and text views take a plain Home or End as the ends of the row or line,
        // and only Ctrl leads to the ends of the content. Here both have to do the latter.
        for (const auto Modifier : {Qt::NoModifier, Qt::ControlModifier})
        {
            // End comes first, so that Home starts away from 0 and its check means something.
            Press(Qt::Key_End, Modifier);
            EXPECT_GT(View.verticalScrollBar()->value(), 0) << Tab;
            EXPECT_EQ(View.verticalScrollBar()->value(), View.verticalScrollBar()->maximum()) << Tab;
            Press(Qt::Key_Home, Modifier);
            EXPECT_EQ(View.verticalScrollBar()->value(), 0) << Tab;
        }
    }
}

TEST_F(GUI_Main_Test, Tabs_And_Menu_Go_Together)
{
    // The link is checked in both directions: first a tab is set and the menu has to follow, then
    // a menu command is chosen and the tab has to follow. No file needs to be open for this.
    QAction* const Table_Action = Action("&View", "DV analysis by frame (Table)");
    QAction* const Sizes_Action = Action("&Options", "Reset field sizes");
    EXPECT_TRUE(Action("&View", "DV analysis summary")->isChecked());
    EXPECT_FALSE(Sizes_Action->isVisible());

    Tabs()->setCurrentIndex(1);
    EXPECT_TRUE(Table_Action->isChecked());
    EXPECT_TRUE(Sizes_Action->isVisible());

    Choose("&View", "XML output");
    EXPECT_EQ(Tabs()->currentIndex(), 3);
    EXPECT_EQ(Window.focusWidget(), Tabs()->currentWidget()); // the keys scroll at once
    EXPECT_FALSE(Table_Action->isChecked());
    EXPECT_FALSE(Sizes_Action->isVisible());
}

TEST_F(GUI_Main_Test, Field_Sizes_Can_Be_Reset)
{
    Open(Damaged_Dv_Make());
    Tabs()->setCurrentIndex(1);
    // Column 9 holds the errors, a long text, so the width of 10 set next is surely different from
    // the one to be restored.
    const int Width = Table()->columnWidth(9);
    Table()->setColumnWidth(9, 10);
    Choose("&Options", "Reset field sizes");
    EXPECT_EQ(Table()->columnWidth(9), Width);
}

TEST_F(GUI_Main_Test, A_Cancelled_Dialog_Changes_Nothing)
{
    Open(Damaged_Dv_Make());
    const std::string Summary = View_Text(0);
    for (const char* const Command : {"Open file(s)...", "Open Directory..."})
    {
        // The answer is set anew for each command, since each shows a dialog of its own. That no
        // progress dialog exists afterwards tells that no opening was begun.
        File_Dialog_Cancel();
        Choose("&File", Command);
        EXPECT_FALSE(Progress());
    }
    EXPECT_EQ(View_Text(0), Summary);
}

TEST_F(GUI_Main_Test, The_Help_Explains_The_Words_Of_The_Reports)
{
    Open(Damaged_Dv_Make());
    Tabs()->setCurrentIndex(1);
    Choose("&Help", "Help");
    const auto Pages = Window.findChild<GUI_Help*>()->findChildren<QTextBrowser*>();
    ASSERT_EQ(Pages.size(), 2);
    for (const QTextBrowser* const Page : Pages)
    {
        const QString Text = Page->toPlainText();
        // The titles are taken from the live table, so a column that is added or renamed fails
        // here until both pages of the help explain it.
        const QAbstractItemModel* const Columns = Table()->model();
        for (int Column = 0; Column < Columns->columnCount(); Column++)
        {
            const QString Title = Columns->headerData(Column, Qt::Horizontal).toString();
            // The line end in front demands that the title begins a line of its own; the same word
            // in the middle of a sentence does not count.
            EXPECT_TRUE(Text.contains('\n' + Title)) << Title.toStdString();
        }
        EXPECT_TRUE(Text.contains("'Repeated'") && Text.contains("'Not Sequential'"));
    }
    // The two pages are joined because one of them is enough to hold this detail, unlike the
    // titles, which both must have.
    const QString Details = Pages[0]->toPlainText() + Pages[1]->toPlainText();
    EXPECT_TRUE(Details.contains("\"0,1,2,3,4,5,6,7,8,9,A,B\"")); // in which no frame is marked
}

TEST_F(GUI_Main_Test, An_Opening_Can_Be_Aborted)
{
    File_Make("Tapes/Long.dv", Dv_Stream_Make({}, 200));
    // One real tape and 999 links to it give 1000 names at little cost in disk space. The link
    // target is relative and so is resolved inside the folder Tapes.
    for (int Copy = 1; Copy < 1000; Copy++)
        std::filesystem::create_symlink("Long.dv", Folder.Root / "Tapes" / (std::to_string(Copy) + ".dv"));
    File_Dialog_Answer(Path("Tapes"));
    Choose("&File", "Open Directory...");
    ASSERT_TRUE(Progress());
    // Both conditions are needed before aborting: with all 1000 names known the total in the
    // status is final, and with one file done the summary has something to show.
    while (Core.List().Names_Count() < 1000 || !Core.List().Files_Count())
        QApplication::processEvents();
    Progress()->findChild<QPushButton*>()->click();
    Opening_Await();

    // The view grows, and what was selected stays so.
    const std::string Shown = Status();
    const std::string Summary = View_Text(0);
    // The status is noted before the summary is read, so a changed status means that further files
    // have been added. Waiting for events sleeps between them instead of using up the processor.
    while (Status() == Shown)
        QApplication::processEvents(QEventLoop::WaitForMoreEvents);
    EXPECT_TRUE(Has(Status(), " of 1000 files are done, the rest is still being read."));
    auto& View = dynamic_cast<Text_View&>(*Tabs()->currentWidget());
    EXPECT_EQ(View.Selected_Text().toStdString(), Summary);
    EXPECT_GT(View.Text().toStdString().size(), Summary.size() + 1);

    File_Dialog_Answer(Path("Report"));
    Choose("&Export", "DV analysis summary...");
    EXPECT_TRUE(Has(Message, " of 1000 files only"));
    // What comes may have its media in any file that exists. Once the reading has ended, the same file is asked about.
    Meanwhile = [this] {
        EXPECT_TRUE(Has(Message, "still being analysed"));
        // A new session, started while the question is open, empties the list. The export then
        // goes on to the question about the existing file and ends by telling that no files are
        // open.
        Core.Session_Start();
        File_Dialog_Answer(Path("Report"));
        Meanwhile = [this] { EXPECT_TRUE(Has(Message, "exists already")); };
    };
    File_Dialog_Answer(Path("Report"));
    Choose("&Export", "DV analysis summary...");
    EXPECT_TRUE(Has(Message, "no files are open"));

    // The next opening ends that.
    Open(Sound_Dv_Make());
    EXPECT_TRUE(Has(View_Text(0), "Frame Count: 10\n"));
    EXPECT_FALSE(Has(View_Text(0), "Long.dv"));
}

TEST_F(GUI_Main_Test, What_Is_Read_After_An_Aborted_Opening_Is_Shown)
{
    File_Dialog_Answer(File_Make("Long.dv", Dv_Stream_Make({}, 200)));
    Choose("&File", "Open file(s)...");
    Progress()->cancel();
    Opening_Await();
    auto& Summary = dynamic_cast<Text_View&>(*Tabs()->currentWidget());
    // The status text stands for as long as the rest is being read, so its end marks the moment
    // when all 200 frames can be expected in the summary.
    while (!Status().empty())
        QApplication::processEvents(QEventLoop::WaitForMoreEvents);
    Summary.Select_All();
    EXPECT_TRUE(Has(Summary.Selected_Text().toStdString(), "Frame Count: 200\n"));
}

TEST_F(GUI_Main_Test, What_Could_Not_Be_Opened_Is_Told)
{
    std::filesystem::create_directory(Folder.Root / "Empty");
    QMimeData Files;
    // The good file stands between an empty folder and a missing one, which shows that neither
    // stops the others from being opened. The message names both in the order of the drop.
    Files.setUrls({QUrl::fromLocalFile(Path("Empty")), QUrl::fromLocalFile(Sound_Dv_Make()),
        QUrl::fromLocalFile(Path("Missing.dv"))});
    Drop(Files);
    EXPECT_EQ(Status(),
        "Nothing could be opened from: " + Path("Empty").toStdString() + ", " + Path("Missing.dv").toStdString());
    QStatusTipEvent Tip("Open file(s)"); // the pointer rests on the tool bar
    // QStatusBar hides its ordinary widgets while a temporary message is shown, so an unhandled
    // tip would make the label vanish.
    QApplication::sendEvent(&Window, &Tip);
    EXPECT_TRUE(Window.statusBar()->findChild<QLabel*>()->isVisible());
    EXPECT_TRUE(Has(View_Text(0), "Frame Count: 10\n"));
    Open(Sound_Dv_Make());
    EXPECT_EQ(Status(), "");
}

TEST_F(GUI_Main_Test, The_Frame_Table_Follows_The_Colours_Of_The_Desktop)
{
    Open(Damaged_Dv_Make());
    Tabs()->setCurrentIndex(1);
    const QPalette Light = QApplication::palette();
    // Gives two answers from the pixels of the first cell: whether its ground is light, and
    // whether text and ground are far enough apart to read. White on black gives (false, true),
    // black on black (false, false). The grab ends one pixel above the row's end to leave out the
    // grid line.
    const auto Lightness = [this] {
        const QImage Cell = Table()->viewport()->grab({0, 0, 60, Table()->rowHeight(0) - 1}).toImage();
        int Darkest = 255, Lightest = 0;
        for (int Y = 0; Y < Cell.height(); Y++)
            for (int X = 0; X < Cell.width() - 1; X++)
            {
                Darkest = std::min(Darkest, Cell.pixelColor(X, Y).lightness());
                Lightest = std::max(Lightest, Cell.pixelColor(X, Y).lightness());
            }
        return std::tuple(Cell.pixelColor(0, 0).lightness() > 128, Lightest - Darkest > 150);
    };
    EXPECT_EQ(Lightness(), std::tuple(true, true));
    QApplication::setPalette(Dark());
    QApplication::processEvents();
    EXPECT_EQ(Lightness(), std::tuple(false, true));
    // The palette belongs to the application and not to this window, so it has to be put back for
    // the tests that follow.
    QApplication::setPalette(Light);
}

TEST_F(GUI_Main_Test, The_Tab_Key_Goes_Round_The_Frame_Table)
{
    Open(Damaged_Dv_Make());
    Tabs()->setCurrentIndex(1);
    Window.activateWindow(); // as desktops do after a dialog
    QApplication::processEvents();
    ASSERT_EQ(Window.focusWidget(), Table());
    // The places in order of the Tab key: 0 the tab bar, 1 the list of files, 2 the table. From
    // the table, going back gives 1 and 0; going forward from there gives 1 and 2, and then 0
    // again, which closes the ring.
    QWidget* const Ring[] = {Tabs()->tabBar(), Window.findChild<QComboBox*>(), Table()};
    for (const int Place : {1, 0})
    {
        Press(Qt::Key_Backtab, Qt::ShiftModifier);
        EXPECT_EQ(Window.focusWidget(), Ring[Place]);
    }
    for (const int Place : {1, 2, 0})
    {
        Press(Qt::Key_Tab);
        EXPECT_EQ(Window.focusWidget(), Ring[Place]);
    }
}

/// By the colour that marks the list of files when it has the focus.
TEST_F(GUI_Main_Test, The_Frame_Table_Shows_That_It_Has_The_Focus)
{
    auto* const Files = Window.findChild<QComboBox*>();
    // The pixel at the left edge, halfway down, where the mark of the focus is painted.
    const auto Edge = [](QWidget* Widget) { return Widget->grab().toImage().pixelColor(0, Widget->height() / 2); };
    Tabs()->setCurrentIndex(1);
    const QPalette Light = QApplication::palette();
    // The empty table comes first, because it has to be tried before anything is opened in this
    // window.
    for (const bool Is_Empty : {true, false})
    {
        if (!Is_Empty)
            Open(Damaged_Dv_Make());
        Window.activateWindow(); // as desktops do after a dialog
        for (const QPalette& Colours : {Light, Dark()})
        {
            QApplication::setPalette(Colours);
            QApplication::processEvents();
            // Starting from the tab bar, the first Tab leads to the list of files and the second
            // to the table, so the focus arrives by keyboard as the mark is meant for.
            Tabs()->tabBar()->setFocus();
            Press(Qt::Key_Tab);
            const QColor Marked = Edge(Files);
            EXPECT_NE(Edge(Table()), Marked);
            Press(Qt::Key_Tab);
            EXPECT_EQ(Edge(Table()), Marked);
            EXPECT_NE(Edge(Files), Marked);
        }
    }
    QApplication::setPalette(Light);
}

TEST_F(GUI_Main_Test, An_Opening_Can_End_At_Any_Moment)
{
    QMimeData Files;
    Files.setUrls({QUrl::fromLocalFile(File_Make("Long.dv", Dv_Stream_Make({}, 200))),
        QUrl::fromLocalFile(Damaged_Dv_Make()), QUrl::fromLocalFile(Sound_Dv_Make())});
    // The delays run from 0 to 39 ms, so that the window is closed or the opening cancelled at
    // different stages of the reading. There is nothing to compare: the test passes if no round
    // crashes or hangs.
    for (int Moment = 0; Moment < 40; Moment++)
    {
        // The core is declared before the window that points to it, so at the end of the round the
        // window is destroyed first.
        Analysis_Core Closed_Core;
        GUI_Main Closed(&Closed_Core);
        Closed.show();
        Drop_On(Closed, Files);
        const QDeadlineTimer Deadline(Moment);
        while (!Deadline.hasExpired())
            QApplication::processEvents();

        auto* const Opening = Closed.findChild<QProgressDialog*>();
        if (Moment % 2 == 0 || !Opening)
            continue; // closed as it is
        Opening->cancel();
        while (Closed.findChild<QProgressDialog*>())
            QApplication::processEvents(QEventLoop::WaitForMoreEvents);
        // Only odd moments get here, so the tabs are 1, 3, 5 and 7. The second drop starts an
        // opening that is still young when the round ends and destroys the window.
        Closed.findChild<QTabWidget*>()->setCurrentIndex(Moment % 8);
        Drop_On(Closed, Files);
    }
}

TEST_F(GUI_Main_Test, A_Folder_Is_Opened_With_All_Its_Files)
{
    // One tape lies in a subfolder and the other directly in the folder; the count of two shows
    // that the search goes down.
    Damaged_Dv_Make("Tapes/1/A.dv");
    Sound_Dv_Make("Tapes/B.dv");
    File_Dialog_Answer(Path("Tapes"));
    Choose("&File", "Open Directory...");
    Opening_Await();
    Tabs()->setCurrentIndex(1);
    EXPECT_EQ(Window.findChild<QComboBox*>()->count(), 2);
}

TEST_F(GUI_Main_Test, Files_Can_Be_Dropped)
{
    QMimeData Files;
    // File managers write the bytes of a name as they are, and old names are often not UTF-8.
    Sound_Dv_Make("Caf\xE9.dv");
    // The list is written byte by byte, since a QUrl made from a QString could not carry the lone
    // byte E9. The web address in front has to be passed over without hindering the file after it.
    Files.setData(
        "text/uri-list", ("http://example.org/Web.dv\r\nfile://" + Folder.Root.native() + "/Caf%E9.dv\r\n").c_str());
    Drop(Files);
    const std::string Summary = View_Text(0);
    EXPECT_TRUE(Has(Summary, "Frame Count: 10\n"));
    EXPECT_FALSE(Has(Summary, "***")); // a single file

    QMimeData Text;
    Text.setText("Some words");
    QMimeData Link;
    Link.setUrls({QUrl("http://example.org/Web.dv")});
    for (const QMimeData* Other : {&Text, &Link})
    {
        Drop(*Other);
        EXPECT_EQ(View_Text(0), Summary);
    }
}

TEST_F(GUI_Main_Test, Dropped_Files_Are_Never_Given_Away)
{
    QMimeData File;
    File.setUrls({QUrl::fromLocalFile(Sound_Dv_Make())});
    // With Shift held, Qt proposes a move when the source offers one. The window has to answer
    // with a copy all the same.
    EXPECT_EQ(Drop_On(Window, File, Qt::CopyAction | Qt::MoveAction, Qt::ShiftModifier), Qt::CopyAction);
    Opening_Await();
    // Where nothing but a move is offered, the drop has to be refused as a whole.
    EXPECT_EQ(Drop_On(Window, File, Qt::MoveAction), Qt::IgnoreAction);
}

TEST_F(GUI_Main_Test, A_File_Dropped_During_The_Question_Is_Not_Replaced)
{
    QMimeData File;
    File.setUrls({QUrl::fromLocalFile(Sound_Dv_Make("Sound.txt"))});
    const std::string Before = Content("Sound.txt");
    Open(Damaged_Dv_Make());
    // The drop happens while the export is asking its first question, so the chosen target becomes
    // one of the files being read. The second step is prepared from within the first and cancels
    // the dialog that comes next.
    Meanwhile = [&] {
        Drop_On(Window, File);
        Meanwhile = [this] { File_Dialog_Cancel(); };
    };
    File_Dialog_Answer(Path("Sound.txt"));
    Choose("&Export", "DV analysis summary...");
    // Compared outside of EXPECT_EQ, which would print the bytes of both tapes on failure.
    EXPECT_TRUE(Content("Sound.txt") == Before);
    EXPECT_TRUE(Has(Message, "analysed"));
}

TEST_F(GUI_Main_Test, The_Frame_Table_Keeps_Its_File)
{
    const QString Tape = Damaged_Dv_Make();
    Open("\"" + Sound_Dv_Make() + "\" \"" + Tape + "\"");
    auto* const Files = Window.findChild<QComboBox*>();
    // The row count is checked along with the name: the other tape has two rows, so a table that
    // still showed it under the right name would be found out.
    const auto Is_Kept = [&] { return Files->currentText() == Tape && Table()->model()->rowCount() == 4; };
    Tabs()->setCurrentIndex(1);
    Files->setCurrentIndex(1);
    EXPECT_TRUE(Is_Kept());
    Choose("&Options", "Errors only");
    EXPECT_TRUE(Is_Kept());
    Tabs()->setCurrentIndex(0);
    Tabs()->setCurrentIndex(1);
    EXPECT_TRUE(Is_Kept());

    // The rest of an aborted opening comes after it.
    File_Make("Tapes/Long.dv", Dv_Stream_Make({}, 50));
    for (int Copy = 0; Copy < 30; Copy++)
        std::filesystem::create_symlink("Long.dv", Folder.Root / "Tapes" / ("Long_" + std::to_string(Copy) + ".dv"));
    QMimeData More;
    More.setUrls({QUrl::fromLocalFile(Sound_Dv_Make()), QUrl::fromLocalFile(Tape), QUrl::fromLocalFile(Path("Tapes"))});
    Drop_On(Window, More);
    EXPECT_TRUE(Is_Kept()); // until the others are there
    // Two files have to be done before the abort, so that the list has an entry 1 to choose below.
    while (Core.List().Files_Count() < 2)
        QApplication::processEvents();
    Progress()->cancel();
    Opening_Await();
    Files->setCurrentIndex(1);
    while (!Status().empty())
        QApplication::processEvents(QEventLoop::WaitForMoreEvents);
    // The two single files, the long tape and its 30 links: 2 + 1 + 30 = 33.
    EXPECT_EQ(Files->count(), 33);
    EXPECT_TRUE(Is_Kept());

    Open(Sound_Dv_Make("Other.dv"));
    EXPECT_EQ(Table()->model()->rowCount(), 2);
}

TEST_F(GUI_Main_Test, The_Frame_Table_Shows_A_New_Tape_From_Its_Beginning)
{
    // Both files have the same content, so the number of rows and the size of the columns give no
    // hint that the tape has changed.
    const std::string Tape = Dv_Stream_Make({}, 50);
    const QString Names = "\"" + File_Make("A.dv", Tape) + "\" \"" + File_Make("B.dv", Tape) + "\"";
    Open(Names);
    Tabs()->setCurrentIndex(1);
    Choose("&Options", "All frames");
    // Scrolls away from the corner, makes the change and tells the first visible row and the
    // horizontal position. The events are processed first because a scroll bar cuts a value to its
    // present range, which may still be that of the old rows.
    const auto Corner_After = [this](auto Change) {
        QApplication::processEvents();
        Table()->verticalScrollBar()->setValue(20);
        Table()->horizontalScrollBar()->setValue(30);
        Change();
        QApplication::processEvents();
        return std::pair(Table()->rowAt(0), Table()->horizontalScrollBar()->value());
    };
    EXPECT_EQ(Corner_After([&] { Choose("&Options", "All frames"); }), std::pair(20, 30)); // the same tape
    const auto Leave = [&] {
        Tabs()->setCurrentIndex(0);
        Tabs()->setCurrentIndex(1);
    };
    EXPECT_EQ(Corner_After(Leave), std::pair(20, 30));
    EXPECT_EQ(Corner_After([&] { Open(Names); }), std::pair(0, 0));
    EXPECT_EQ(Corner_After([&] { Window.findChild<QComboBox*>()->setCurrentIndex(1); }), std::pair(0, 0));
    // Here the files change while the table is out of sight, so it has to learn of the new tape
    // when it is entered again.
    const auto Open_Elsewhere = [&] {
        Tabs()->setCurrentIndex(0);
        Open(Names);
        Tabs()->setCurrentIndex(1);
    };
    EXPECT_EQ(Corner_After(Open_Elsewhere), std::pair(0, 0));
}

/// The row header was not painted anew with the rows, which a grabbed widget is.
TEST_F(GUI_Main_Test, Frames_Stand_Beside_Their_Numbers)
{
    // Every second frame is faulty, so a row seldom has the same frame number in both verbosities
    // and an outdated row header shows.
    Open(File_Make("Worn.dv", Dv_Stream_Make({}, 100, [](size_t Number, Dv_Frame& Frame) {
        if (Number % 2)
            Frame.Video_Conceal(81, 0xA);
    })));
    Tabs()->setCurrentIndex(1);
    QScrollBar* const Bar = Table()->verticalScrollBar();
    // The heights cut the last visible row at different places, and the three distances from the
    // end try the positions where the change in the number of rows moves the view.
    for (const int Height : {400, 407, 414})
        for (const int From_End : {0, 1, 5})
            for (const char* const Verbosity : {"All frames", "Errors only", "All frames"})
            {
                Window.resize(800, Height);
                QApplication::processEvents();
                Bar->setValue(Bar->maximum() - From_End);
                QApplication::processEvents();
                Choose("&Options", Verbosity);
                QApplication::processEvents();
                const QWidget* const Numbers = Table()->verticalHeader()->viewport();
                const QRect Place(Numbers->mapTo(&Window, QPoint()), Numbers->size());
                // This takes the pixels that are on the screen, while Window.grab() paints the
                // widgets anew. They are equal only if the screen was brought up to date. The
                // format is converted because images of different formats never compare equal.
                const QImage Shown = Window.screen()->grabWindow(Window.winId()).toImage().copy(Place);
                EXPECT_EQ(Shown, Window.grab(Place).toImage().convertToFormat(Shown.format()))
                    << Height << From_End << Verbosity;
            }
}

TEST_F(GUI_Main_Test, Text_Views_Keep_Their_Place_Until_Other_Files_Come)
{
    const std::string Tape = Dv_Stream_Make({}, 50);
    QString Names;
    for (int File = 0; File < 20; File++)
        Names += "\"" + File_Make(std::to_string(File) + ".dv", Tape) + "\" ";
    // The window is small so that the texts exceed it in both directions and both scroll bars can
    // be moved.
    Window.resize(300, 400);
    Open(Names);
    for (const char* const Command : {"DV analysis by frame (Text)", "Technical metadata (Kerulo)"})
    {
        Choose("&View", Command);
        auto& View = dynamic_cast<QAbstractScrollArea&>(*Tabs()->currentWidget());
        const auto Place = [&View] {
            return std::pair(View.horizontalScrollBar()->value(), View.verticalScrollBar()->value());
        };
        // Gives a pair: whether the place was kept, and whether it went back to the start. (true,
        // false) is a kept place and (false, true) a fresh beginning. The place is 3 short of the
        // end, as the very end is tried on its own below.
        const auto Place_After = [&](auto Change) {
            View.horizontalScrollBar()->setValue(30);
            View.verticalScrollBar()->setValue(View.verticalScrollBar()->maximum() - 3);
            const auto Before = Place();
            EXPECT_GT(Before.second, 100);
            Change();
            return std::pair(Place() == Before, Place() == std::pair(0, 0));
        };
        EXPECT_EQ(Place_After([&] { Choose("&View", Command); }), std::pair(true, false)) << Command;
        const auto Leave = [&] {
            Tabs()->setCurrentIndex(0);
            Choose("&View", Command);
        };
        EXPECT_EQ(Place_After(Leave), std::pair(true, false)) << Command;
        View.verticalScrollBar()->setValue(View.verticalScrollBar()->maximum());
        Leave();
        QApplication::processEvents();
        EXPECT_EQ(View.verticalScrollBar()->value(), View.verticalScrollBar()->maximum()) << Command;
        EXPECT_EQ(Place_After([&] { Open(Names); }), std::pair(false, true)) << Command;
        const auto Open_Elsewhere = [&] {
            Tabs()->setCurrentIndex(0);
            Open(Names);
            Choose("&View", Command);
        };
        EXPECT_EQ(Place_After(Open_Elsewhere), std::pair(false, true)) << Command;
    }
}

/// Each tape has its own timecodes.
TEST_F(GUI_Main_Test, The_Verbosity_Leaves_The_Reader_At_The_Same_Frame)
{
    QString Names;
    for (int File = 10; File < 22; File++)
    {
        const std::string Name = "Tape_" + std::to_string(File) + ".dv";
        // The hour of the timecode is the number in the file name, so a timecode names one tape
        // only. Of the 60 frames, each third is faulty, beginning with the first.
        Names += "\"" + File_Make(Name, Dv_Stream_Make({.Timecode = {File}}, 60, [](size_t Number, Dv_Frame& Frame) {
            if (Number % 3 == 0)
                Frame.Video_Conceal(81, 0xA);
        })) + "\" ";
    }
    Window.resize(800, 300);
    Open(Names);
    // The place has to be listed at each verbosity, so it is a faulty frame: 17:00:01:11 is frame
    // 25 + 11 = 36 of its tape, and 36 is divisible by 3.
    const struct
    {
        const char* Command;
        QString Top;
    } Cases[] = {
        {"DV analysis summary", "Tape_17.dv"},
        {"DV analysis by frame (Text)", "17:00:01:11"},
        {"XML output", "<dv_timecode>17:00:01:11"},
        {"Apple XML Interchange Format, version 4 (for Final Cut 6 or higher) output", "<name>Tape_17"},
    };
    for (const auto& [Command, Top] : Cases)
    {
        Choose("&View", Command);
        auto& View = dynamic_cast<Text_View&>(*Tabs()->currentWidget());
        const auto Line_Top = [&View] { return View.Text().split('\n').value(View.verticalScrollBar()->value()); };
        const QString Text = View.Text();
        // The number of line ends before the first match is the number of its line, and the scroll
        // bar counts in lines. The assertion below catches a text that is missing or too near the
        // end to be scrolled to the top.
        View.verticalScrollBar()->setValue(static_cast<int>(QStringView(Text).left(Text.indexOf(Top)).count('\n')));
        const QString Before = Line_Top();
        ASSERT_TRUE(Before.contains(Top)) << Command;
        for (const char* const Verbosity : {"All frames", "Errors only"})
        {
            Choose("&Options", Verbosity);
            EXPECT_EQ(Line_Top(), Before) << Command << Verbosity;
        }
        // Puts the verbosity back, so that the next case starts from the same state.
        Choose("&Options", "Errors and information");
    }

    Tabs()->setCurrentIndex(1);
    const auto Frame_Top = [this] {
        return Table()->model()->headerData(Table()->verticalScrollBar()->value(), Qt::Vertical).toString().toInt();
    };
    const auto Frame_Top_At = [&](const char* Verbosity) {
        Choose("&Options", Verbosity);
        return Frame_Top();
    };
    Table()->verticalScrollBar()->setValue(8);
    const int Fault = Frame_Top();
    EXPECT_EQ(Frame_Top_At("All frames"), Fault);
    // With all frames listed, row and frame number are the same. Two before a faulty frame stands
    // a sound one, which "Errors only" leaves out, so the next listed frame has to take the top.
    // If Fault were 24, the top would go from 22 to 24 and back to 22.
    Table()->verticalScrollBar()->setValue(Fault - 2);
    EXPECT_EQ(Frame_Top_At("Errors only"), Fault);
    EXPECT_EQ(Frame_Top_At("All frames"), Fault - 2); // nobody has scrolled
}

TEST_F(GUI_Main_Test, The_Frame_Table_Has_The_Keys_After_A_File_Was_Chosen)
{
    Open("\"" + Sound_Dv_Make() + "\" \"" + Damaged_Dv_Make() + "\"");
    Tabs()->setCurrentIndex(1);
    Window.activateWindow(); // as desktops do after a dialog
    QApplication::processEvents();
    auto* const Files = Window.findChild<QComboBox*>();
    Files->setFocus();
    Files->showPopup();
    for (const int Key : {Qt::Key_Down, Qt::Key_Return})
    {
        QKeyEvent Event(QEvent::KeyPress, Key, Qt::NoModifier);
        // The keys go to the list that has popped up, not to the closed box: Down moves to the
        // second file and Return chooses it.
        QApplication::sendEvent(Files->view(), &Event);
    }
    EXPECT_EQ(Files->currentIndex(), 1);
    EXPECT_EQ(Window.focusWidget(), Table());

    const QPointF Point(10, 10);
    // One notch of the wheel upwards, with which a plain QComboBox goes to the entry before. The
    // second file is chosen at this point, so such a step would be seen.
    QWheelEvent Wheel(
        Point, Files->mapToGlobal(Point), {}, {0, 120}, Qt::NoButton, Qt::NoModifier, Qt::NoScrollPhase, false);
    QApplication::sendEvent(Files, &Wheel);
    EXPECT_EQ(Files->currentIndex(), 1);
}

TEST_F(GUI_Main_Test, The_Columns_Of_The_Frame_Table_Cut_Nothing_Off)
{
    // The worst frame lies below the others.
    Open(File_Make("Worn.dv", Dv_Stream_Make({}, 100, [](size_t Number, Dv_Frame& Frame) {
        // Frame 90 is concealed with counts of 1344, 1008, 672 and 336, the others with 4, 3, 2
        // and 1. Its text is therefore the widest and lies outside the view, where widths measured
        // from visible rows would miss it.
        const size_t Each = Number == 90 ? 336 : 1;
        for (const auto& [Kinds, Sta] : {std::pair{4, 0xF}, {3, 0xE}, {2, 0xC}, {1, 0xA}})
            Frame.Video_Conceal(Each * static_cast<size_t>(Kinds), static_cast<uint8_t>(Sta));
    })));
    Window.resize(800, 400);
    Tabs()->setCurrentIndex(1);
    const QAbstractItemModel* const Model = Table()->model();
    for (int Column = 0; Column < Model->columnCount(); Column++)
        for (int Row = 0; Row < Model->rowCount(); Row++)
        {
            const QString Text = Model->index(Row, Column).data().toString();
            ASSERT_LT(Table()->fontMetrics().horizontalAdvance(Text), Table()->columnWidth(Column))
                << Text.toStdString();
        }

    // A title that stood in the middle of a wide column could lie outside the window.
    const auto Text_Left = [](const QImage& Image) {
        // Goes through the picture column by column, so the first dark pixel found is the leftmost
        // one. A picture without text gives -1.
        for (int X = 0; X < Image.width(); X++)
            for (int Y = 0; Y < Image.height(); Y++)
                if (Image.pixelColor(X, Y).lightness() < 100)
                    return X;
        return -1;
    };
    constexpr int Column = 9;
    Table()->horizontalScrollBar()->setValue(Table()->columnViewportPosition(Column));
    QApplication::processEvents();
    // Asked for again after scrolling, since the position is relative to the viewport. The strips
    // leave out the border pixels, so that lines there are not taken for text.
    const int Left = Table()->columnViewportPosition(Column) + 1;
    const auto Begin = [&](QWidget* Area, int Height) {
        return Text_Left(Area->grab({Left, 2, 300, Height - 4}).toImage());
    };
    EXPECT_NEAR(Begin(Table()->horizontalHeader()->viewport(), Table()->horizontalHeader()->height()),
        Begin(Table()->viewport(), Table()->rowHeight(0)), 3);
}

TEST_F(GUI_Main_Test, Files_In_One_Deep_Folder_Can_Be_Told_Apart)
{
    // The path is over 300 characters long and the two names differ only at its end, which a box
    // that cut the end off would hide.
    const std::string Deep = std::string(100, 'a') + "/" + std::string(100, 'b') + "/" + std::string(100, 'c');
    const QString First = Sound_Dv_Make(Deep + "/Take_1.dv");
    Open("\"" + First + "\" \"" + Sound_Dv_Make(Deep + "/Take_2.dv") + "\"");
    Tabs()->setCurrentIndex(1);
    Window.resize(600, 400);
    // The long names must not force the window to be wider than was asked for.
    EXPECT_EQ(Window.width(), 600);

    auto* const Files = Window.findChild<QComboBox*>();
    // The tip has zero-width spaces in it, which have to be removed before it can be compared with
    // the path.
    EXPECT_TRUE(Files->toolTip().remove(QChar(0x200B)).contains(First));
    QLabel Tip(Files->toolTip());
    Tip.setWordWrap(true);
    // A label that wraps words can be no narrower than its longest unbreakable piece, so a small
    // minimum proves that the path can be broken.
    EXPECT_LT(Tip.minimumSizeHint().width(), 600);
    const QImage Shown = Files->grab().toImage();
    Files->setCurrentIndex(1);
    EXPECT_NE(Files->grab().toImage(), Shown);

    Files->showPopup();
    QAbstractItemView* const List = Files->view();
    const auto Row = [List](int Number) {
        // Each row is made the current one before its picture is taken, so both have the same
        // highlight and a difference can come only from the text.
        List->setCurrentIndex(List->model()->index(Number, 0));
        const QRect Seen = List->visualRect(List->currentIndex()).intersected(List->viewport()->rect());
        return List->viewport()->grab(Seen.adjusted(3, 3, -3, -3)).toImage(); // without its frame
    };
    EXPECT_NE(Row(0), Row(1));
}
}
