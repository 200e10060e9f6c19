#pragma once

#include "GUI/Qt/Report_View.h"
#include "GUI/Qt/Text_View.h"

#include <QTextEdit>

/// A report of the core.
using Report_Function = std::string (*)(Analysis_Core& Core);

/// A report as plain text.
class GUI_Main_Text_View : public Text_View, private Report_View
{
public:
    GUI_Main_Text_View(Analysis_Core* Core, Report_Function Report, QWidget* Parent);

protected:
    bool event(QEvent* Event) override;

private:
    QAbstractScrollArea& Scroll_Area() override { return *this; }
    void Content_Make(bool Is_Growing) override;
    void Content_Clear() override;
    size_t Part_Count() const override { return Marks.size(); }
    Report_Part Part(size_t Number) const override { return Marks[Number].Part; }
    int Part_Top(size_t Number) const override { return Line_At(Marks[Number].Begin); }

    Analysis_Core* Text_View_Core; ///< not owned
    Report_Function Text_View_Report;
    std::deque<Report_Mark> Marks;
};

/// The library's own description of the files, an HTML document.
class GUI_Main_Kerulo : public QTextEdit, private Report_View
{
public:
    GUI_Main_Kerulo(Analysis_Core* Core, QWidget* Parent);

protected:
    bool event(QEvent* Event) override;
    void keyPressEvent(QKeyEvent* Event) override;

private:
    QAbstractScrollArea& Scroll_Area() override { return *this; }
    void Content_Make(bool Is_Growing) override;
    void Content_Clear() override { clear(); }
    /// The parts are the tables, one for each stream of a file.
    size_t Part_Count() const override;
    Report_Part Part(size_t Number) const override { return {Number}; }
    int Part_Top(size_t Number) const override;

    Analysis_Core* Text_View_Core; ///< not owned
};
