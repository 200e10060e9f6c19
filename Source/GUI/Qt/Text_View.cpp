/*
 * Shows a long text by laying out only the lines in sight, and lets mouse and keys select and copy
 * it. Text_Set splits the text into lines and sizes the scroll bars, whose vertical value is a
 * line number and whose horizontal value is in pixels. Painting and hit testing build the same
 * layout for a line, so a click lands on the character drawn there. The mouse handlers turn points
 * into places and hand them to Selection_Set, which stores anchor and cursor and asks for a
 * repaint. Painting and copying read the selection back through Selected_Columns.
 */
#include "GUI/Qt/Text_View.h"

#include "GUI/Qt/Text_View_Accessible.h"

#include <QApplication>
#include <QClipboard>
#include <QContextMenuEvent>
#include <QFontDatabase>
#include <QMenu>
#include <QPainter>
#include <QScrollBar>
#include <QTextLayout>

#include <algorithm>

namespace
{
constexpr int Margin = 4;
constexpr size_t Tab_Columns = 4;

// Quotes and angle brackets end a word too, so a double click within Name="abc" takes abc without
// its quotes.
bool Ends_Word(QChar Char)
{
    return Char.isSpace() || Char == '<' || Char == '>' || Char == '"';
}

// Each tab moves on to the next multiple of Tab_Columns: in "ab\tc" the tab at 2 leads to column
// 4, and the c makes 5. Bytes are counted, not characters, so a two-byte letter counts as two
// columns.
size_t Columns_Count(std::string_view Line)
{
    size_t Columns = 0;
    for (;;)
    {
        const size_t Tab = Line.find('\t');
        if (Tab == Line.npos)
            return Columns + Line.size();
        Columns = ((Columns + Tab) / Tab_Columns + 1) * Tab_Columns;
        Line.remove_prefix(Tab + 1);
    }
}
}

Text_View::Text_View(QWidget* Parent)
    : QAbstractScrollArea(Parent)
{
    setFont(QFontDatabase::systemFont(QFontDatabase::FixedFont));
    setFocusPolicy(Qt::StrongFocus);
    viewport()->setCursor(Qt::IBeamCursor);
    // Qt keeps a factory only once, so further views repeat this without effect.
    QAccessible::installFactory(Text_View_Accessible::Create);
}

void Text_View::Text_Set(std::string Text)
{
    Lines = Lined_Text(std::move(Text));
    size_t Longest = 0;
    for (size_t Line = 0; Line < Lines.Count(); Line++)
        Longest = std::max(Longest, Columns_Count(Lines.Line(Line)));
    // The limit keeps the width in pixels, which Scroll_Ranges_Set computes as an int, far from
    // overflow: at 10 pixels a column it is 10 million.
    Columns = std::min<size_t>(Longest, 1000000);
    Scroll_Ranges_Set();
    // Else the scroll bars come later, and until then the range lacks the line that the lower one covers.
    QEvent Layout(QEvent::LayoutRequest);
    QApplication::sendEvent(this, &Layout);
    horizontalScrollBar()->setValue(0);
    verticalScrollBar()->setValue(0);
    // The old places may lie beyond the end of the new text, so the selection goes back to the
    // beginning.
    Selection_Set({}, {});
}

/// In whole pixels it would be too small for most fonts, and the columns of a row would run into each other.
qreal Text_View::Columns_Width(size_t Count) const
{
    return static_cast<qreal>(Count) * QFontMetricsF(font()).horizontalAdvance('0');
}

void Text_View::Scroll_Ranges_Set()
{
    // Only whole lines count, and at least one even in a tiny window. With a height of 404 and a
    // spacing of 20 a page has 20 lines, so 100 lines give a range of 0 to 80.
    const int Page = std::max(1, (viewport()->height() - Margin) / fontMetrics().lineSpacing());
    verticalScrollBar()->setPageStep(Page);
    verticalScrollBar()->setRange(0, std::max(0, static_cast<int>(Lines.Count()) - Page));

    const int Width = qCeil(Columns_Width(Columns)) + 2 * Margin;
    horizontalScrollBar()->setSingleStep(qRound(Columns_Width(Tab_Columns)));
    horizontalScrollBar()->setPageStep(viewport()->width());
    horizontalScrollBar()->setRange(0, std::max(0, Width - viewport()->width()));
}

// The result is UTF-16, and the columns of a Place count its units, not the bytes of the stored
// line.
QString Text_View::Line_Text(size_t Line) const
{
    const std::string_view Text = Lines.Line(Line);
    return QString::fromUtf8(Text.data(), static_cast<qsizetype>(Text.size()));
}

void Text_View::Line_Lay_Out(QTextLayout& Layout) const
{
    QTextOption Option;
    Option.setWrapMode(QTextOption::NoWrap);
    Option.setTabStopDistance(Columns_Width(Tab_Columns));
    Layout.setTextOption(Option);
    Layout.setCacheEnabled(true);
    Layout.beginLayout();
    Layout.createLine();
    Layout.endLayout();
}

void Text_View::paintEvent(QPaintEvent*)
{
    QPainter Painter(viewport());
    Painter.setPen(palette().color(QPalette::Text));
    const int Line_Height = fontMetrics().lineSpacing();
    QPoint Position(Margin - horizontalScrollBar()->value(), Margin);
    for (size_t Line = static_cast<size_t>(verticalScrollBar()->value());
        Line < Lines.Count() && Position.y() < viewport()->height(); Line++)
    {
        const QString Text = Line_Text(Line);
        QTextLayout Layout(Text, font());
        Line_Lay_Out(Layout);

        // An unselected line and an empty one both give First equal to End, and then no format is
        // passed to the drawing.
        const auto [First, End] = Selected_Columns(Line, static_cast<int>(Text.size()));
        QTextLayout::FormatRange Selected{First, End - First, {}};
        Selected.format.setBackground(palette().highlight());
        Selected.format.setForeground(palette().highlightedText());
        Layout.draw(&Painter, Position, First < End ? QList{Selected} : QList<QTextLayout::FormatRange>());
        Position.ry() += Line_Height;
    }
}

void Text_View::resizeEvent(QResizeEvent*)
{
    Scroll_Ranges_Set();
}

void Text_View::changeEvent(QEvent* Event)
{
    // Line spacing and column width come from the font, so the ranges are stale once it changes.
    QAbstractScrollArea::changeEvent(Event);
    if (Event->type() == QEvent::FontChange)
        Scroll_Ranges_Set();
}

Text_View::Place Text_View::Place_At(QPoint Point) const
{
    // Without lines the upper bound of the clamp below would be -1, under its lower bound.
    if (!Lines.Count())
        return {};
    // Integer division rounds towards zero, so points above the margin are first moved up by one
    // line. With a spacing of 20, y = 3 gives -21 / 20 = -1 and not 0, and a drag there reaches
    // the line above.
    const int Offset =
        (Point.y() - Margin - (Point.y() < Margin ? fontMetrics().lineSpacing() : 0)) / fontMetrics().lineSpacing();
    const int Line = std::clamp(verticalScrollBar()->value() + Offset, 0, static_cast<int>(Lines.Count()) - 1);

    QTextLayout Layout(Line_Text(static_cast<size_t>(Line)), font());
    Line_Lay_Out(Layout);
    return {static_cast<size_t>(Line), Layout.lineAt(0).xToCursor(Point.x() - Margin + horizontalScrollBar()->value())};
}

std::pair<int, int> Text_View::Selected_Columns(size_t Line, int Length) const
{
    const auto [First, Last] = std::minmax(Anchor, Cursor);
    if (Line < First.Line || Line > Last.Line)
        return {0, 0};
    return {Line == First.Line ? First.Column : 0, Line == Last.Line ? Last.Column : Length};
}

void Text_View::Selection_Set(Place From, Place To)
{
    Anchor = From;
    Cursor = To;
    viewport()->update();
}

QString Text_View::Selected_Text() const
{
    QString Selected;
    const auto [First, Last] = std::minmax(Anchor, Cursor);
    for (size_t Line = First.Line; Line <= Last.Line && Line < Lines.Count(); Line++)
    {
        const QString Text = Line_Text(Line);
        const auto [Begin, End] = Selected_Columns(Line, static_cast<int>(Text.size()));
        if (Line != First.Line)
            Selected += '\n';
        Selected += QStringView(Text).mid(Begin, End - Begin);
    }
    return Selected;
}

void Text_View::Copy()
{
    // An empty selection leaves the clipboard as it was.
    if (Anchor != Cursor)
        QApplication::clipboard()->setText(Selected_Text());
}

void Text_View::Select_All()
{
    if (!Lines.Count())
        return;
    const size_t Last = Lines.Count() - 1;
    Selection_Set({}, {Last, static_cast<int>(Line_Text(Last).size())});
}

void Text_View::keyPressEvent(QKeyEvent* Event)
{
    if (Event->matches(QKeySequence::Copy))
        Copy();
    else if (Event->matches(QKeySequence::SelectAll))
        Select_All();
    else if (Event->key() == Qt::Key_Home || Event->key() == Qt::Key_End)
        QApplication::sendEvent(verticalScrollBar(), Event);
    else
        QAbstractScrollArea::keyPressEvent(Event);
}

void Text_View::mousePressEvent(QMouseEvent* Event)
{
    if (Event->button() != Qt::LeftButton || !Lines.Count())
        return;
    const Place Pressed = Place_At(Event->position().toPoint());
    // The third click of a row takes the line.
    Is_Selecting = Third_Click.hasExpired() || Pressed.Line != Cursor.Line;
    if (Is_Selecting)
        Selection_Set(Event->modifiers() & Qt::ShiftModifier ? Anchor : Pressed, Pressed);
    else
        Selection_Set({Pressed.Line, 0}, {Pressed.Line, static_cast<int>(Line_Text(Pressed.Line).size())});
}

void Text_View::mouseMoveEvent(QMouseEvent* Event)
{
    if (!Is_Selecting)
        return;
    const QPoint Point = Event->position().toPoint();
    Selection_Set(Anchor, Place_At(Point));
    if (viewport()->rect().contains(Point))
        Drag_Timer.stop();
    else if (!Drag_Timer.isActive())
        Drag_Timer.start(50, this);
}

// A mouse at rest sends no moves, so the pointer's position is asked for here. After the bars have
// stepped, the same point lies over other text, and the selection is extended to it.
void Text_View::timerEvent(QTimerEvent*)
{
    const QPoint Point = viewport()->mapFromGlobal(QCursor::pos());
    const auto Scroll = [](QScrollBar* Bar, int Position, int Size) {
        if (Position < 0 || Position >= Size)
            Bar->triggerAction(Position < 0 ? QScrollBar::SliderSingleStepSub : QScrollBar::SliderSingleStepAdd);
    };
    Scroll(verticalScrollBar(), Point.y(), viewport()->height());
    Scroll(horizontalScrollBar(), Point.x(), viewport()->width());
    Selection_Set(Anchor, Place_At(Point));
}

void Text_View::mouseReleaseEvent(QMouseEvent* Event)
{
    if (Event->button() != Qt::LeftButton)
        return;
    Is_Selecting = false;
    Drag_Timer.stop();
    QClipboard* const Clipboard = QApplication::clipboard();
    // Only some platforms, such as X11, have this second clipboard, which is pasted with the
    // middle button.
    if (Anchor != Cursor && Clipboard->supportsSelection())
        Clipboard->setText(Selected_Text(), QClipboard::Selection);
}

void Text_View::mouseDoubleClickEvent(QMouseEvent* Event)
{
    const Place Clicked = Place_At(Event->position().toPoint());
    if (!Lines.Count() || Event->button() != Qt::LeftButton)
        return;
    // Until this runs out, mousePressEvent takes a press on the same line as the third click.
    Third_Click.setRemainingTime(QApplication::doubleClickInterval());
    const QString Text = Line_Text(Clicked.Line);
    const auto Click = Text.begin() + Clicked.Column;
    // The reverse search starts with the character before the click, and base() steps back to just
    // behind the one found. In <b>tape</b> a click at column 5 finds the bracket at 2 and so
    // begins at 3; the search forward ends at 7, which selects "tape".
    const auto Begin = std::find_if(std::reverse_iterator(Click), Text.rend(), Ends_Word).base();
    const auto End = std::find_if(Click, Text.end(), Ends_Word);
    Selection_Set(
        {Clicked.Line, static_cast<int>(Begin - Text.begin())}, {Clicked.Line, static_cast<int>(End - Text.begin())});
}

void Text_View::contextMenuEvent(QContextMenuEvent* Event)
{
    QMenu Menu(this);
    Menu.addAction(tr("&Copy"), QKeySequence::Copy, this, &Text_View::Copy)->setEnabled(Anchor != Cursor);
    Menu.addAction(tr("Select All"), QKeySequence::SelectAll, this, &Text_View::Select_All)
        ->setEnabled(Lines.Count() != 0);
    Menu.exec(Event->globalPos());
}
