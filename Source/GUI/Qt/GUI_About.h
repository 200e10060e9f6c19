#pragma once

#include <QDialog>

#include <array>

class QPushButton;
class QTextBrowser;

/// Says what the program is and who made it, a page for each of the buttons at the side.
class GUI_About : public QDialog
{
    Q_OBJECT

public:
    explicit GUI_About(QWidget* Parent);

public slots:
    void OnDescription();
    void OnTechnicalSynopsis();
    void OnAuthorLicense();

protected:
    void resizeEvent(QResizeEvent* Event) override;
    void showEvent(QShowEvent* Event) override;

private:
    QPushButton* Page_Button_Create(const QString& Text, void (GUI_About::*Slot)());
    void Page_Show(const QPushButton* Button, const QString& Html);

    std::array<QPushButton*, 3> Page_Buttons;
    QTextBrowser* Version_Pane;
    QTextBrowser* Page_Pane;
    QTextBrowser* Credit_Pane;
};
