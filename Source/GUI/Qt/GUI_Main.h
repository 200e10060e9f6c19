#pragma once

#include "GUI/Qt/GUI_Main_Views.h"
#include "GUI/Qt/View_Events.h"

#include <QDeadlineTimer>
#include <QMainWindow>
#include <QTimer>

class QActionGroup;
class QFileDialog;
class QLabel;
class QProgressDialog;
class QTabWidget;

/// The program's one window: opens files, follows their analysis and shows the reports, a tab each.
class GUI_Main : public QMainWindow
{
    Q_OBJECT

public:
    explicit GUI_Main(Analysis_Core* Analysis);

public slots:
    void OnMenu_File_Open_Files();
    void OnMenu_File_Open_Directory();

    void OnMenu_Options_ResetFieldSizes();
    void OnMenu_Options_Kerulo_InternalFields();
    void OnMenu_Options_Kerulo_RawFieldsNames();

    void OnMenu_Help_Help();
    void OnMenu_Help_About();
    void OnMenu_Help_Orvane_Website();
    void OnMenu_Help_Vorlisk_Website();

    void OnCurrentChanged(int Index);
    void OnOpen_Timer();

protected:
    void dragEnterEvent(QDragEnterEvent* Event) override;
    void dropEvent(QDropEvent* Event) override;

private:
    void Menus_Create();
    void Menu_File_Create();
    void Menu_View_Create();
    void Menu_Export_Create();
    void Menu_Options_Create();
    void Menu_Help_Create();
    void ToolBar_Create();
    void Tabs_Create();

    void Names_Open(const std::vector<Text_String>& Names);
    void Open_Progress_Start();
    bool Is_Reading() const;
    QString Read_Count_Text() const; ///< "2 of 5 files"
    void Open_State_Show();

    static const std::vector<View>& Views(); ///< in the order of the tabs and of both menus
    void View_Choose(int Index);
    void View_Refresh(QEvent::Type Type = View_Event_Refresh);
    bool Is_Growth_Due() const;
    void View_Refresh_If(bool Is_Technical);
    void Verbosity_Set(float Verbosity);
    void Kerulo_Language_Apply();

    void Report_Export(const View_Export& Export, bool Is_Technical);
    bool Report_Refuse();
    QString Export_Name_Ask(QFileDialog& Dialog, const QString& Ending);
    QString Name_Shown(const QString& Name) const;
    bool Replace_Ask(const QString& Name);
    void Failure_Tell(const QString& Name, const QString& Reason);
    std::string Raw_Report(Report_Function Report);
    QString Refusal_Text(const QString& Name) const;

    Analysis_Core* Core; ///< not owned

    QTabWidget* Tabs = nullptr;

    QProgressDialog* Open_Progress = nullptr; ///< while an opening is followed
    QTimer Open_Timer;                        ///< runs until every file is read
    QLabel* Open_State = nullptr;             ///< in the status bar
    size_t Files_Shown = 0;                   ///< in the current view
    QDeadlineTimer Growth_Pause;              ///< before the view is made anew for the files that were read meanwhile

    QAction* Menu_File_Open_Files = nullptr;
    QAction* Menu_File_Open_Directory = nullptr;
    QActionGroup* Menu_View_Group = nullptr; ///< an action for each tab, in their order
    QAction* Menu_Options_Verbosity_05 = nullptr;
    QAction* Menu_Options_Kerulo_InternalFields = nullptr;
    QAction* Menu_Options_Kerulo_RawFieldsNames = nullptr;
    QAction* Menu_Options_ResetFieldSizes = nullptr;
    QAction* Menu_Help_About = nullptr;
    QAction* Menu_Help_Vorlisk_Website = nullptr;
};
