#pragma once

#include "GUI/Qt/Frame_Table_Model.h"
#include "GUI/Qt/Report_View.h"

#include <QWidget>

class QComboBox;
class QLabel;
class QTableView;

/// The analysed files, and the warnings and the frames of the chosen one.
class GUI_Main_ByFrame_Table : public QWidget, private Report_View
{
    Q_OBJECT

public:
    GUI_Main_ByFrame_Table(Analysis_Core* Analysis, QWidget* Parent);

public slots:
    void Files_Changed(int File);

protected:
    bool event(QEvent* Event) override;
    void focusInEvent(QFocusEvent* Event) override;

private:
    QAbstractScrollArea& Scroll_Area() override;
    void Content_Make(bool Is_Growing) override;
    void Content_Clear() override { Frames->Clear(); }
    /// Each frame; those of another tape begin at the top.
    size_t Part_Count() const override { return Frames->Frame_Count(); }
    Report_Part Part(size_t Number) const override { return {0, Frames->Frame(static_cast<int>(Number))}; }
    int Part_Top(size_t Number) const override { return static_cast<int>(Number); }

    void Files_Add();
    void Frames_Show(int File);
    void Warnings_Show(const QString& Text);

    Analysis_Core* Core; ///< not owned
    QComboBox* Files;
    QLabel* Warnings; ///< only there when the file has some
    QTableView* Table;
    Frame_Table_Model* Frames;
    bool Is_List_Old = false; ///< other files are coming; until they are shown, it stays with its frames
};
