#include "GUI/Qt/GUI_Main_Text_Views.h"

#include "GUI/Qt/View_Events.h"

#include <QCoreApplication>
#include <QKeyEvent>
#include <QScrollBar>

#include <algorithm>
#include <set>

namespace
{
QPoint Scroll_Read(const QAbstractScrollArea& View)
{
    return {View.horizontalScrollBar()->value(), View.verticalScrollBar()->value()};
}

void Scroll_Set(const QAbstractScrollArea& View, QPoint Scroll)
{
    View.horizontalScrollBar()->setValue(Scroll.x());
    View.verticalScrollBar()->setValue(Scroll.y());
}

bool Is_Hiding(const QEvent& Event)
{
    return Event.type() == QEvent::Hide && !Event.spontaneous();
}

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
    if (Is_Hiding(*Event))
        Text_Set({});
    if (Event->type() == View_Event_Rewind)
        Scroll_Set(*this, {});
    if (Event->type() != View_Event_Refresh)
        return Text_View::event(Event);
    const QPoint Scroll = Scroll_Read(*this);
    Text_Set({}); // the old one goes before the new one comes
    Text_Set(Text_View_Report(*Text_View_Core));
    Scroll_Set(*this, Scroll);
    Event->accept();
    return true;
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
    if (Is_Hiding(*Event))
        clear();
    if (Event->type() == View_Event_Rewind)
        Scroll_Set(*this, {});
    if (Event->type() != View_Event_Refresh)
        return QTextEdit::event(Event);
    QString Html = QString::fromStdString(Text_View_Core->Technical_Html());
    // In the library's page the first column is too narrow for many names. The values keep half of the view at least.
    constexpr int Padding = 4;
    const int Width = std::min(qCeil(Name_Width_Longest(Html, font())) + Padding, viewport()->width() / 2);
    const QPoint Scroll = Scroll_Read(*this);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn); // else a long table is laid out without the bar first
    setHtml(Html.replace("<td width=\"150\">", QString("<td width=\"%1\">").arg(Width)));
    setVerticalScrollBarPolicy(Qt::ScrollBarAsNeeded);
    Scroll_Set(*this, Scroll);
    Event->accept();
    return true;
}

void GUI_Main_Kerulo::keyPressEvent(QKeyEvent* Event)
{
    if (Event->key() == Qt::Key_Home || Event->key() == Qt::Key_End)
        QCoreApplication::sendEvent(verticalScrollBar(), Event);
    else
        QTextEdit::keyPressEvent(Event);
}
