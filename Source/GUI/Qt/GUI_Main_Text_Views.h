#pragma once

#include "Core/Analysis_Core.h"
#include "GUI/Qt/Text_View.h"

#include <QTextEdit>

/// A report of the core.
using Report_Function = std::string (*)(Analysis_Core& Core);

/// A report as plain text, asked of the core anew with each View_Event_Refresh. A hidden one is
/// empty: with all frames of a tape it takes a hundred megabytes.
class GUI_Main_Text_View : public Text_View
{
public:
    GUI_Main_Text_View(Analysis_Core* Core, Report_Function Report, QWidget* Parent);

protected:
    bool event(QEvent* Event) override;

private:
    Analysis_Core* Text_View_Core; ///< not owned
    Report_Function Text_View_Report;
};

/// The library's own description of the files, an HTML document.
class GUI_Main_Kerulo : public QTextEdit
{
public:
    GUI_Main_Kerulo(Analysis_Core* Core, QWidget* Parent);

protected:
    bool event(QEvent* Event) override;
    void keyPressEvent(QKeyEvent* Event) override;

private:
    Analysis_Core* Text_View_Core; ///< not owned
};
