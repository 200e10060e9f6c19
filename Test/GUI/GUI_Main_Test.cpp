#include "Window_Driver.h"

#include <QComboBox>
#include <QDeadlineTimer>
#include <QDropEvent>
#include <QMimeData>
#include <QPushButton>
#include <QTableView>
#include <QTextEdit>

namespace
{
class GUI_Main_Test : public Window_Driver
{
protected:
    QTableView* Table() const { return Window.findChild<QTableView*>(); }
    QStringList Table_Row(int Row) const
    {
        QStringList Cells;
        const QAbstractItemModel* const Model = Table()->model();
        for (int Column = 0; Column < Model->columnCount(); Column++)
            Cells += Model->index(Row, Column).data().toString();
        return Cells;
    }

    void Drop(const QMimeData& Data)
    {
        Drop_On(Window, Data);
        Opening_Await();
    }
    static void Drop_On(GUI_Main& Target, const QMimeData& Data)
    {
        QDragEnterEvent Enter({}, Qt::CopyAction, &Data, Qt::LeftButton, Qt::NoModifier);
        QApplication::sendEvent(&Target, &Enter);
        QDropEvent Event({}, Qt::CopyAction, &Data, Qt::LeftButton, Qt::NoModifier);
        QApplication::sendEvent(&Target, &Event);
    }
};

bool Has(const std::string& Text, const std::string& Part)
{
    return Text.find(Part) != Text.npos;
}

TEST_F(GUI_Main_Test, Every_View_Tells_The_Faults)
{
    Open("\"" + Damaged_Dv_Make() + "\" \"" + Sound_Dv_Make() + "\"");

    const std::string Summary = View_Text(0);
    EXPECT_TRUE(Has(Summary, "Frame count with video error concealment: 1 frames"));
    EXPECT_TRUE(Has(Summary, "Percent of frames with Error: 11.11%"));
    EXPECT_TRUE(Has(Summary.substr(Summary.find("Sound.dv")), "No identified errors"));

    Tabs()->setCurrentIndex(1);
    ASSERT_EQ(Table()->model()->rowCount(), 4); // the first, the hidden errors, the gap, the last
    EXPECT_EQ(
        Table_Row(1).join('|'), "00:00:00.120|10:00:00:03||XXXX-XX-XX XX:XX:XX.XXX||3||||5.00% (81 \"A\" errors)|||||");
    EXPECT_EQ(Table_Row(2)[2], "Not Sequential");
    Window.findChild<QComboBox*>()->setCurrentIndex(1);
    EXPECT_EQ(Table()->model()->rowCount(), 2);

    EXPECT_TRUE(Has(View_Text(2), "5.00%"));
    EXPECT_TRUE(Has(View_Text(3), "event_type=\"video error concealment\""));
    for (const int Tab : {4, 5, 6})
        EXPECT_TRUE(Has(View_Text(Tab), "video error concealment")) << Tab;
    Tabs()->setCurrentIndex(7);
    EXPECT_TRUE(Window.findChild<QTextEdit*>()->toPlainText().contains("Sound.dv"));
}

TEST_F(GUI_Main_Test, Verbosity_Changes_What_Is_Listed)
{
    Open(Damaged_Dv_Make());
    Tabs()->setCurrentIndex(1);
    Choose("&Options", "All frames");
    EXPECT_EQ(Table()->model()->rowCount(), 9);
    Choose("&Options", "Errors only");
    EXPECT_EQ(Table()->model()->rowCount(), 4);
    EXPECT_TRUE(Has(View_Text(2), "verbosity is 3"));
}

TEST_F(GUI_Main_Test, Tabs_And_Menu_Go_Together)
{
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
        File_Dialog_Cancel();
        Choose("&File", Command);
        EXPECT_FALSE(Progress());
    }
    EXPECT_EQ(View_Text(0), Summary);
}

TEST_F(GUI_Main_Test, An_Opening_Can_Be_Aborted)
{
    const QString Long = File_Make("Long.dv", Dv_Stream_Make({}, 200));
    File_Dialog_Answer(Long);
    Choose("&File", "Open file(s)...");
    ASSERT_TRUE(Progress());
    Progress()->findChild<QPushButton*>()->click();
    Opening_Await();

    // The rest is still being read: the next opening ends that.
    Open(Sound_Dv_Make());
    EXPECT_TRUE(Has(View_Text(0), "Frame Count: 10\n"));
    EXPECT_FALSE(Has(View_Text(0), "Long.dv"));
}

TEST_F(GUI_Main_Test, An_Opening_Can_End_At_Any_Moment)
{
    QMimeData Files;
    Files.setUrls({QUrl::fromLocalFile(File_Make("Long.dv", Dv_Stream_Make({}, 200))),
        QUrl::fromLocalFile(Damaged_Dv_Make()), QUrl::fromLocalFile(Sound_Dv_Make())});
    for (int Moment = 0; Moment < 40; Moment++)
    {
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
        Closed.findChild<QTabWidget*>()->setCurrentIndex(Moment % 8);
        Drop_On(Closed, Files);
    }
}

TEST_F(GUI_Main_Test, A_Folder_Is_Opened_With_All_Its_Files)
{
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
    Files.setData(
        "text/uri-list", ("http://example.org/Web.dv\r\nfile://" + Folder.Root.native() + "/Caf%E9.dv\r\n").c_str());
    Drop(Files);
    const std::string Summary = View_Text(0);
    EXPECT_TRUE(Has(Summary, "Frame Count: 10\n"));
    EXPECT_FALSE(Has(Summary, "***")); // a single file

    QMimeData Text;
    Text.setText("Some words");
    Drop(Text);
    EXPECT_EQ(View_Text(0), Summary);
}
}
