#include "GUI/Qt/GUI_Main_Text_Views.h"

#include "GUI/Qt/View_Events.h"

GUI_Main_Text_View::GUI_Main_Text_View(Analysis_Core* Core, Report_Function Report, QWidget* Parent)
    : Text_View(Parent)
    , Text_View_Core(Core)
    , Text_View_Report(Report)
{}

bool GUI_Main_Text_View::event(QEvent* Event)
{
    if (Event->type() == QEvent::Hide && !Event->spontaneous())
        Text_Set({});
    if (Event->type() != View_Event_Refresh)
        return Text_View::event(Event);
    Text_Set({}); // the old one goes before the new one comes
    Text_Set(Text_View_Report(*Text_View_Core));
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
    if (Event->type() != View_Event_Refresh)
        return QTextEdit::event(Event);
    setHtml(QString::fromStdString(Text_View_Core->Technical_Html()));
    Event->accept();
    return true;
}
