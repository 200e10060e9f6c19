#include "GUI/Qt/GUI_About.h"
#include "GUI/Qt/GUI_Help.h"
#include "GUI/Qt/GUI_Main.h"
#include "GUI/Qt/View_Events.h"

#include <QActionGroup>
#include <QCoreApplication>
#include <QDesktopServices>
#include <QMenuBar>
#include <QTabBar>
#include <QTabWidget>
#include <QToolBar>
#include <QUrl>

namespace
{
constexpr int Verbosity_View_Last = 3; ///< the views after it take no notice of the verbosity at once
constexpr int Kerulo_View = 7;

template<class Slot>
QAction* Choice_Add(
    QMenu* Menu, QActionGroup* Group, const QString& Text, GUI_Main* Window, Slot Chosen, const QString& Tip = {})
{
    QAction* const Action = Menu->addAction(Text, Window, Chosen);
    Action->setCheckable(true);
    Action->setActionGroup(Group);
    Action->setStatusTip(Tip);
    return Action;
}

/// An action without an address to open would only puzzle.
void Website_Set_Up(QAction* Action, const char* Address)
{
    Action->setIcon(QIcon(":/Image/Orvane/logo_sign_alpha.png"));
    Action->setVisible(*Address);
}
}

void GUI_Main::Menus_Create()
{
    Menu_File_Create();
    Menu_View_Create();
    Menu_Export_Create();
    Menu_Options_Create();
    Menu_Help_Create();
}

void GUI_Main::Menu_File_Create()
{
    QMenu* const Menu = menuBar()->addMenu(tr("&File"));

    Menu_File_Open_Files = Menu->addAction(
        QIcon(":/Image/Menu/File_Open_File.png"), tr("Open file(s)..."), this, &GUI_Main::OnMenu_File_Open_Files);
    Menu_File_Open_Files->setShortcut(tr("Ctrl+F"));
    Menu_File_Open_Files->setStatusTip(tr("Open file(s)"));

    Menu_File_Open_Directory = Menu->addAction(QIcon(":/Image/Menu/File_Open_Directory.png"), tr("Open Directory..."),
        this, &GUI_Main::OnMenu_File_Open_Directory);
    Menu_File_Open_Directory->setShortcut(tr("Ctrl+D"));
    Menu_File_Open_Directory->setStatusTip(tr("Open directory"));

    Menu->addSeparator();
    QAction* const Quit = Menu->addAction(tr("Q&uit"), this, &GUI_Main::close);
    Quit->setShortcut(tr("Ctrl+Q"));
    Quit->setStatusTip(tr("Quit the application"));
}

void GUI_Main::Menu_View_Create()
{
    QMenu* const Menu = menuBar()->addMenu(tr("&View"));
    Menu_View_Group = new QActionGroup(this);
    const auto Add = [&](const QString& Text, auto Slot) { Choice_Add(Menu, Menu_View_Group, Text, this, Slot); };
    Add(tr("DV analysis summary"), &GUI_Main::OnMenu_View_Summary);
    Add(tr("DV analysis by frame (Table)"), &GUI_Main::OnMenu_View_ByFrame_Table);
    Add(tr("DV analysis by frame (Text)"), &GUI_Main::OnMenu_View_ByFrame_Text);
    Add(tr("XML output"), &GUI_Main::OnMenu_View_XML);
    Add(tr("Apple XML Interchange Format, version 3 (for Final Cut 5 or higher) output"),
        &GUI_Main::OnMenu_View_AppleXMLIFv3);
    Add(tr("Apple XML Interchange Format, version 4 (for Final Cut 6 or higher) output"),
        &GUI_Main::OnMenu_View_AppleXMLIFv4);
    Add(tr("Apple XML Interchange Format, version 5 (for Final Cut 7 or higher) output"),
        &GUI_Main::OnMenu_View_AppleXMLIFv5);
    Add(tr("Technical metadata (Kerulo)"), &GUI_Main::OnMenu_View_Kerulo);
}

void GUI_Main::Menu_Export_Create()
{
    QMenu* const Menu = menuBar()->addMenu(tr("&Export"));
    Menu->addAction(tr("DV analysis summary..."), this, &GUI_Main::OnMenu_Export_Summary);
    Menu->addAction(tr("DV analysis by frame..."), this, &GUI_Main::OnMenu_Export_ByFrame);
    Menu->addAction(tr("XML output..."), this, &GUI_Main::OnMenu_Export_XML);
    Menu->addAction(tr("Apple XML Interchange Format, version 3 (for Final Cut 5 or higher)..."), this,
        &GUI_Main::OnMenu_Export_AppleXMLIFv3);
    Menu->addAction(tr("Apple XML Interchange Format, version 4 (for Final Cut 6 or higher)..."), this,
        &GUI_Main::OnMenu_Export_AppleXMLIFv4);
    Menu->addAction(tr("Apple XML Interchange Format, version 5 (for Final Cut 7 or higher)..."), this,
        &GUI_Main::OnMenu_Export_AppleXMLIFv5);
    Menu->addAction(tr("Technical metadata (Kerulo) (Text)..."), this, &GUI_Main::OnMenu_Export_Kerulo_Text);
    Menu->addAction(tr("Technical metadata (Kerulo) (XML)..."), this, &GUI_Main::OnMenu_Export_Kerulo_XML);
}

void GUI_Main::Menu_Options_Create()
{
    QMenu* const Menu = menuBar()->addMenu(tr("&Options"));

    QMenu* const Verbosity = Menu->addMenu(tr("&Verbosity (frame reporting)"));
    auto* const Verbosity_Group = new QActionGroup(this);
    Choice_Add(Verbosity, Verbosity_Group, tr("Errors only"), this, &GUI_Main::OnMenu_Options_Verbosity_03,
        tr("DV analysis by frame, Errors only"));
    Menu_Options_Verbosity_05 = Choice_Add(Verbosity, Verbosity_Group, tr("Errors and information"), this,
        &GUI_Main::OnMenu_Options_Verbosity_05, tr("DV analysis by frame, Errors and information"));
    Choice_Add(Verbosity, Verbosity_Group, tr("Errors and information (including arbitrary bit)"), this,
        &GUI_Main::OnMenu_Options_Verbosity_09,
        tr("DV analysis by frame, Errors and information (including arbitrary bit)"));
    Choice_Add(Verbosity, Verbosity_Group, tr("All frames"), this, &GUI_Main::OnMenu_Options_Verbosity_10,
        tr("DV analysis by frame, All"));

    QMenu* const Kerulo = Menu->addMenu(tr("&Technical Metadata (Kerulo)"));
    Menu_Options_Kerulo_InternalFields =
        Choice_Add(Kerulo, nullptr, tr("Internal fields"), this, &GUI_Main::OnMenu_Options_Kerulo_InternalFields);
    Menu_Options_Kerulo_RawFieldsNames =
        Choice_Add(Kerulo, nullptr, tr("Raw field names"), this, &GUI_Main::OnMenu_Options_Kerulo_RawFieldsNames);

    Menu_Options_ResetFieldSizes =
        Menu->addAction(tr("Reset field sizes"), this, &GUI_Main::OnMenu_Options_ResetFieldSizes);
    Menu_Options_ResetFieldSizes->setVisible(false);
}

void GUI_Main::Menu_Help_Create()
{
    QMenu* const Menu = menuBar()->addMenu(tr("&Help"));
    Menu->addAction(tr("Help"), this, &GUI_Main::OnMenu_Help_Help);
    Menu->addSeparator();
    Menu_Help_About =
        Menu->addAction(QIcon(":/Image/Menu/Help_About.png"), tr("About..."), this, &GUI_Main::OnMenu_Help_About);
    Website_Set_Up(
        Menu->addAction(tr("Orvane website"), this, &GUI_Main::OnMenu_Help_Orvane_Website), VORLISK_MAKER_URL);
    Menu_Help_Vorlisk_Website =
        Menu->addAction(tr("Orvane Vorlisk website"), this, &GUI_Main::OnMenu_Help_Vorlisk_Website);
    Website_Set_Up(Menu_Help_Vorlisk_Website, VORLISK_PRODUCT_URL);
}

void GUI_Main::ToolBar_Create()
{
    auto* const ToolBar = new QToolBar(tr("ToolBar"), this);
    ToolBar->setIconSize(QSize(32, 32));
    ToolBar->addAction(Menu_File_Open_Files);
    ToolBar->addAction(Menu_File_Open_Directory);
    ToolBar->addSeparator();
    ToolBar->addAction(Menu_Help_About);
    ToolBar->addAction(Menu_Help_Vorlisk_Website);
    addToolBar(Qt::LeftToolBarArea, ToolBar);
}

void GUI_Main::View_Show(int Index)
{
    if (Tabs->currentIndex() != Index)
    {
        Tabs->setCurrentIndex(Index); // which comes back here by way of OnCurrentChanged
        return;
    }
    View_Current = Tabs->widget(Index);
    View_Current_Index = Index;
    // The keys scroll at once, unless they are going through the tabs.
    if (!Tabs->tabBar()->hasFocus())
        View_Current->setFocus();
    View_Refresh();
}

void GUI_Main::View_Refresh()
{
    QEvent Event(View_Event_Refresh);
    QCoreApplication::sendEvent(View_Current, &Event);
}

void GUI_Main::Header_Show(bool Shown)
{
    Core->Show_Header = Shown;
    Core->Show_Closing_Stats = false;
}

void GUI_Main::OnMenu_View_Summary()
{
    Header_Show(true);
    View_Show(0);
}

void GUI_Main::OnMenu_View_ByFrame_Table()
{
    Header_Show(false);
    View_Show(1);
}

void GUI_Main::OnMenu_View_ByFrame_Text()
{
    Header_Show(true);
    View_Show(2);
}

void GUI_Main::OnMenu_View_XML()
{
    View_Show(3);
}

void GUI_Main::OnMenu_View_AppleXMLIFv3()
{
    View_Show(4);
}

void GUI_Main::OnMenu_View_AppleXMLIFv4()
{
    View_Show(5);
}

void GUI_Main::OnMenu_View_AppleXMLIFv5()
{
    View_Show(6);
}

void GUI_Main::OnMenu_View_Kerulo()
{
    View_Show(Kerulo_View);
}

void GUI_Main::Verbosity_Set(float Verbosity)
{
    Core->Verbosity = Verbosity;
    if (View_Current_Index <= Verbosity_View_Last)
        View_Refresh();
}

void GUI_Main::OnMenu_Options_Verbosity_03()
{
    Verbosity_Set(0.3F);
}

void GUI_Main::OnMenu_Options_Verbosity_05()
{
    Verbosity_Set(0.5F);
}

void GUI_Main::OnMenu_Options_Verbosity_09()
{
    Verbosity_Set(0.9F);
}

void GUI_Main::OnMenu_Options_Verbosity_10()
{
    Verbosity_Set(1.0F);
}

void GUI_Main::Kerulo_View_Refresh()
{
    if (View_Current_Index == Kerulo_View)
        View_Refresh();
}

void GUI_Main::Kerulo_Language_Apply()
{
    Core->List().Setting_Apply(u"Language", Menu_Options_Kerulo_RawFieldsNames->isChecked() ? u"raw" : u"");
}

void GUI_Main::OnMenu_Options_Kerulo_InternalFields()
{
    Core->List().Setting_Apply(u"Complete", Menu_Options_Kerulo_InternalFields->isChecked() ? u"1" : u"0");
    Kerulo_View_Refresh();
}

void GUI_Main::OnMenu_Options_Kerulo_RawFieldsNames()
{
    Kerulo_Language_Apply();
    Kerulo_View_Refresh();
}

void GUI_Main::OnMenu_Options_ResetFieldSizes()
{
    QEvent Event(View_Event_ResetSizes);
    QCoreApplication::sendEvent(View_Current, &Event);
}

void GUI_Main::OnMenu_Help_Help()
{
    auto* const Help = new GUI_Help(this);
    Help->setAttribute(Qt::WA_DeleteOnClose);
    Help->show();
}

void GUI_Main::OnMenu_Help_About()
{
    GUI_About(this).exec();
}

void GUI_Main::OnMenu_Help_Orvane_Website()
{
    QDesktopServices::openUrl(QUrl(VORLISK_MAKER_URL));
}

void GUI_Main::OnMenu_Help_Vorlisk_Website()
{
    QDesktopServices::openUrl(QUrl(VORLISK_PRODUCT_URL));
}
