#pragma once

#include "Core/Analysis_Core.h"
#include "GUI/Qt/Frame_Table_Model.h"

#include <QWidget>

class QComboBox;
class QLabel;
class QTableView;

/// The analysed files, and the warnings and the frames of the chosen one.
class GUI_Main_ByFrame_Table : public QWidget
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
    void Rewind();
    void Files_Refresh();
    void Warnings_Show(const QString& Text);

    Analysis_Core* Core; ///< not owned
    QComboBox* Files;
    QLabel* Warnings; ///< only there when the file has some
    QTableView* Table;
    Frame_Table_Model* Frames;
};
