#include "GUI/Qt/GUI_Main_Text_Views.h"

#include <QAbstractTextDocumentLayout>
#include <QCoreApplication>
#include <QKeyEvent>
#include <QScrollBar>
#include <QTextDocument>
#include <QTextFrame>

#include <algorithm>
#include <set>

namespace
{
qreal Name_Width_Longest(const QString& Html, QFont Font)
{
    constexpr QStringView Begin = u"<td><i>";
    Font.setItalic(true);
    const QFontMetricsF Metrics(Font);
    qreal Longest = 0;
    std::set<QStringView> Names; // most are in every table
    for (qsizetype Name = Html.indexOf(Begin); Name >= 0; Name = Html.indexOf(Begin, Name))
    {
        Name += Begin.size();
        const QStringView Text = QStringView(Html).mid(Name, Html.indexOf('<', Name) - Name);
        if (Names.insert(Text).second)
            Longest = std::max(Longest, Metrics.horizontalAdvance(Text.toString()));
    }
    return Longest;
}
}

GUI_Main_Text_View::GUI_Main_Text_View(Analysis_Core* Core, Report_Function Report, QWidget* Parent)
    : Text_View(Parent)
    , Text_View_Core(Core)
    , Text_View_Report(Report)
{}

bool GUI_Main_Text_View::event(QEvent* Event)
{
    return Window_Event_Handle(*Event) || Text_View::event(Event);
}

void GUI_Main_Text_View::Content_Make(bool Is_Growing)
{
    const auto [From, To] = Selection();
    Content_Clear(); // the old text goes before the new one comes
    Text_View_Core->Marks = &Marks;
    Text_Set(Text_View_Report(*Text_View_Core));
    Text_View_Core->Marks = nullptr;
    if (Is_Growing)
        Selection_Set(From, To);
}

void GUI_Main_Text_View::Content_Clear()
{
    Text_Set({});
    Marks = {};
}

GUI_Main_Kerulo::GUI_Main_Kerulo(Analysis_Core* Core, QWidget* Parent)
    : QTextEdit(Parent)
    , Text_View_Core(Core)
{
    setReadOnly(true);
    setWordWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere); // encoder settings and comments can be long
}

bool GUI_Main_Kerulo::event(QEvent* Event)
{
    return Window_Event_Handle(*Event) || QTextEdit::event(Event);
}

void GUI_Main_Kerulo::Content_Make(bool Is_Growing)
{
    QString Html = QString::fromStdString(Text_View_Core->Technical_Html());
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn); // else a long table is laid out without the bar first
    // In the library's page the first column is too narrow for many names. The values keep half of the view at least.
    constexpr int Padding = 4;
    const int Width = std::min(qCeil(Name_Width_Longest(Html, font())) + Padding, viewport()->width() / 2);
    const int From = textCursor().anchor();
    const int To = textCursor().position();
    const QString Selected = textCursor().selectedText();
    setHtml(Html.replace("<td width=\"150\">", QString("<td width=\"%1\">").arg(Width)));
    setVerticalScrollBarPolicy(Qt::ScrollBarAsNeeded);
    if (!Is_Growing)
        return;
    QTextCursor Cursor = textCursor();
    Cursor.setPosition(From);
    Cursor.setPosition(To, QTextCursor::KeepAnchor);
    if (Cursor.selectedText() == Selected) // else the note about files that are left out has moved it
        setTextCursor(Cursor);
}

void GUI_Main_Kerulo::keyPressEvent(QKeyEvent* Event)
{
    if (Event->key() == Qt::Key_Home || Event->key() == Qt::Key_End)
        QCoreApplication::sendEvent(verticalScrollBar(), Event);
    else
        QTextEdit::keyPressEvent(Event);
}

size_t GUI_Main_Kerulo::Part_Count() const
{
    return static_cast<size_t>(document()->rootFrame()->childFrames().size());
}

int GUI_Main_Kerulo::Part_Top(size_t Number) const
{
    QTextFrame* const Table = document()->rootFrame()->childFrames()[static_cast<qsizetype>(Number)];
    return qRound(document()->documentLayout()->frameBoundingRect(Table).top());
}
