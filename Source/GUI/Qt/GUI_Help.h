#pragma once

#include <QDialog>

/// Explains the terms of the reports, briefly and in detail.
class GUI_Help : public QDialog
{
    Q_OBJECT

public:
    explicit GUI_Help(QWidget* Parent);
};
