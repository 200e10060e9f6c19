/*
 * Drives a shown Text_View with synthetic mouse events, scroll bar moves and font changes, and
 * checks mainly through Selected_Text what a user would get. The fixture builds a fresh view for
 * each test. Its Mouse turns a line and column into pixels, so the tests depend on the view's
 * margin and on a fixed-width font.
 */
#include "GUI/Qt/Text_View.h"

#include <gtest/gtest.h>

#include <QAccessible>
#include <QApplication>
#include <QMouseEvent>
#include <QScrollBar>

namespace
{
class Text_View_Test : public testing::Test
{
protected:
    Text_View_Test()
        : View(nullptr)
    {
        View.resize(600, 200);
        View.show();
    }

    // Lines and columns count from 0 at the top left of the viewport, not of the text, so in a
    // scrolled view they meet other characters. The 4 is the margin; one more pixel and half a
    // line put the point inside the character's cell.
    void Mouse(QEvent::Type Type, int Line, int Column)
    {
        const qreal Column_Width = QFontMetricsF(View.font()).horizontalAdvance('0');
        const QPointF Point(4 + Column * Column_Width + 1, 4 + (Line + 0.5) * View.fontMetrics().lineSpacing());
        QMouseEvent Event(Type, Point, View.viewport()->mapToGlobal(Point), Qt::LeftButton,
            Type == QEvent::MouseButtonRelease ? Qt::NoButton : Qt::LeftButton, Qt::NoModifier);
        QApplication::sendEvent(View.viewport(), &Event);
    }

    Text_View View;
};

TEST_F(Text_View_Test, Text_Is_Selected_With_The_Mouse)
{
    View.Text_Set("first line\nsecond line\nthird\n");
    Mouse(QEvent::MouseButtonPress, 0, 6);
    Mouse(QEvent::MouseMove, 1, 6);
    Mouse(QEvent::MouseButtonRelease, 1, 6);
    EXPECT_EQ(View.Selected_Text(), "line\nsecond");

    // Dragged backwards: the press is behind "third", and column 7 of the line above is just
    // behind "second ".
    Mouse(QEvent::MouseButtonPress, 2, 5);
    Mouse(QEvent::MouseMove, 1, 7);
    Mouse(QEvent::MouseButtonRelease, 1, 7);
    EXPECT_EQ(View.Selected_Text(), "line\nthird"); // upwards

    Mouse(QEvent::MouseButtonPress, 9, 9); // below the end
    EXPECT_EQ(View.Selected_Text(), "");
}

TEST_F(Text_View_Test, A_Double_Click_Takes_A_Whole_Value)
{
    // The value starts at column 6, so column 9 is a digit inside it. Colons and semicolons belong
    // to it, angle brackets end it.
    View.Text_Set("<time>10:00:00;05</time>\n");
    Mouse(QEvent::MouseButtonDblClick, 0, 9);
    Mouse(QEvent::MouseMove, 0, 10); // a hand is never still
    EXPECT_EQ(View.Selected_Text(), "10:00:00;05");
    Mouse(QEvent::MouseButtonRelease, 0, 10);

    Mouse(QEvent::MouseButtonPress, 0, 9);
    EXPECT_EQ(View.Selected_Text(), "<time>10:00:00;05</time>"); // a third click: the line
}

TEST_F(Text_View_Test, Columns_Stand_Under_Their_Headings)
{
    View.resize(1600, 200);
    // The second fields have 13 and 12 characters, yet the tabs must bring both rows to the same
    // place, with the letter at column 41.
    View.Text_Set("Frame # \tAbsolute time\tDV timecode\t<N>\n       4\t00:00:00.160\t10:00:00:04\t<R>\n");
    for (qreal Size = 8; Size < 14; Size += 0.5)
    {
        QFont Font = View.font();
        Font.setPointSizeF(Size);
        View.setFont(Font);
        for (const int Line : {0, 1})
        {
            Mouse(QEvent::MouseButtonDblClick, Line, 41);
            EXPECT_EQ(View.Selected_Text(), Line ? "R" : "N") << Size;
        }
    }
}

TEST_F(Text_View_Test, The_End_Of_A_Long_Line_Can_Be_Scrolled_To)
{
    View.Text_Set("\t" + std::string(20000, '.') + "<end>\n");
    for (const qreal Size : {9, 10, 11})
    {
        QFont Font = View.font();
        Font.setPointSizeF(Size);
        View.setFont(Font);
        QScrollBar* const Bar = View.horizontalScrollBar();
        Bar->setValue(Bar->maximum());
        // Measured back from the right edge, past the margin and "d>", so the click meets the word
        // only if the bar's maximum fits the line's real width.
        const QPointF Point(View.viewport()->width() - 4 - QFontMetricsF(Font).horizontalAdvance("d>"), 10);
        QMouseEvent Event(QEvent::MouseButtonDblClick, Point, View.viewport()->mapToGlobal(Point), Qt::LeftButton,
            Qt::LeftButton, Qt::NoModifier);
        QApplication::sendEvent(View.viewport(), &Event);
        EXPECT_EQ(View.Selected_Text(), "end") << Size;
    }
}

TEST_F(Text_View_Test, Screen_Readers_Can_Read_The_Text)
{
    View.Text_Set("first line\nsecond line\n");
    // The first line takes 11 characters with its line feed, so offset 14 lies in the second.
    QAccessibleTextInterface* const Text = QAccessible::queryAccessibleInterface(&View)->textInterface();
    ASSERT_TRUE(Text);
    int Begin;
    int End;
    EXPECT_EQ(Text->textAtOffset(14, QAccessible::LineBoundary, &Begin, &End), "second line\n");
}

TEST_F(Text_View_Test, The_Last_Line_Can_Be_Scrolled_To)
{
    std::string Text;
    for (int Line = 0; Line < 216000; Line++)
        Text += "line\n";
    View.Text_Set(Text + "<last>");
    View.verticalScrollBar()->setValue(View.verticalScrollBar()->maximum());
    // The page step is taken as a count of lines, so one less is the last row in view.
    Mouse(QEvent::MouseButtonDblClick, View.verticalScrollBar()->pageStep() - 1, 2);
    EXPECT_EQ(View.Selected_Text(), "last");
}
}
