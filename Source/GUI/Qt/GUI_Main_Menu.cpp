/*
 * Builds the menus and the tool bar of the main window and carries out most of their commands. The
 * tool bar shares its actions with the menus, so Menus_Create has to run before ToolBar_Create. A
 * chosen view goes through the tabs to OnCurrentChanged and on to View_Refresh, which only sends
 * an event to the current widget: how the content is made is left to the view. An option is first
 * stored in the core or its list, and then the current view is made anew if the option concerns
 * its kind.
 */
#include "GUI/Qt/GUI_About.h"
#include "GUI/Qt/GUI_Help.h"
#include "GUI/Qt/GUI_Main.h"
#include "GUI/Qt/GUI_Main_ByFrame_Table.h"

#include <QActionGroup>
#include <QCoreApplication>
#include <QDesktopServices>
#include <QElapsedTimer>
#include <QMenuBar>
#include <QTabBar>
#include <QTabWidget>
#include <QToolBar>
#include <QUrl>

#include <algorithm>

namespace
{
template<class Slot>
QAction* Choice_Add(
    QMenu* Menu, QActionGroup* Group, const QString& Text, GUI_Main* Window, Slot Chosen, const QString& Tip = {})
{
    QAction* const Action = Menu->addAction(Text, Window, Chosen);
    Action->setCheckable(true);
    // A group lets only one of its actions be checked at a time. With a null group the action is a
    // switch of its own.
    Action->setActionGroup(Group);
    Action->setStatusTip(Tip);
    return Action;
}

/// An action without an address to open would only puzzle.
void Website_Set_Up(QAction* Action, const char* Address)
{
    Action->setIcon(QIcon(":/Image/Orvane/logo_sign_alpha.png"));
    // An empty address begins with the terminating zero, which counts as false and hides the
    // action.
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
    // Kept as a member because OnCurrentChanged finds the action of a tab by its index here, so
    // the actions must be added in the order of the tabs.
    Menu_View_Group = new QActionGroup(this);
    for (size_t Index = 0; Index < Views().size(); Index++)
        Choice_Add(Menu, Menu_View_Group, tr(Views()[Index].Command), this,
            [this, Index] { View_Choose(static_cast<int>(Index)); });
}

void GUI_Main::Menu_Export_Create()
{
    QMenu* const Menu = menuBar()->addMenu(tr("&Export"));
    // The slots keep references to the entries, which is possible because Views() returns a static
    // table that lives until the program ends.
    for (const View& View : Views())
        for (const View_Export& Export : View.Exports)
            Menu->addAction(
                tr(Export.Command), this, [this, &View, &Export] { Report_Export(Export, View.Is_Technical); });
}

void GUI_Main::Menu_Options_Create()
{
    QMenu* const Menu = menuBar()->addMenu(tr("&Options"));

    QMenu* const Verbosity = Menu->addMenu(tr("&Verbosity (frame reporting)"));
    auto* const Verbosity_Group = new QActionGroup(this);
    // Add itself is used only within this method, but the slots run much later, so they hold a
    // copy of Level.
    const auto Add = [&](const QString& Text, const QString& Tip, float Level) {
        return Choice_Add(Verbosity, Verbosity_Group, Text, this, [this, Level] { Verbosity_Set(Level); }, Tip);
    };
    Add(tr("Errors only"), tr("DV analysis by frame, Errors only"), 0.3F);
    Menu_Options_Verbosity_05 =
        Add(tr("Errors and information"), tr("DV analysis by frame, Errors and information"), 0.5F);
    Add(tr("Errors and information (including arbitrary bit)"),
        tr("DV analysis by frame, Errors and information (including arbitrary bit)"), 0.9F);
    Add(tr("All frames"), tr("DV analysis by frame, All"), 1.0F);

    QMenu* const Kerulo = Menu->addMenu(tr("&Technical Metadata (Kerulo)"));
    // These two have no group, since each can be on or off without regard to the other.
    Menu_Options_Kerulo_InternalFields =
        Choice_Add(Kerulo, nullptr, tr("Internal fields"), this, &GUI_Main::OnMenu_Options_Kerulo_InternalFields);
    Menu_Options_Kerulo_RawFieldsNames =
        Choice_Add(Kerulo, nullptr, tr("Raw field names"), this, &GUI_Main::OnMenu_Options_Kerulo_RawFieldsNames);

    Menu_Options_ResetFieldSizes =
        Menu->addAction(tr("Reset field sizes"), this, &GUI_Main::OnMenu_Options_ResetFieldSizes);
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
    // As the action is the same one as in the Help menu, hiding it there removes its button here
    // too.
    ToolBar->addAction(Menu_Help_Vorlisk_Website);
    addToolBar(Qt::LeftToolBarArea, ToolBar);
}

/// The command of the current view makes it anew.
void GUI_Main::View_Choose(int Index)
{
    // The tab widget sends no signal when the index stays the same, so the refresh has to be
    // called directly.
    if (Tabs->currentIndex() == Index)
        View_Refresh();
    else
        Tabs->setCurrentIndex(Index); // which calls OnCurrentChanged
}

void GUI_Main::OnCurrentChanged(int Index)
{
    // The commands are connected to triggered(), which setChecked() doesn't emit, so this doesn't
    // lead back to View_Choose.
    Menu_View_Group->actions()[Index]->setChecked(true);
    QWidget* const View = Tabs->currentWidget();
    // The cast gives null for every other kind of view, so the command is only offered while the
    // frame table is in front.
    Menu_Options_ResetFieldSizes->setVisible(qobject_cast<GUI_Main_ByFrame_Table*>(View));
    // The keys scroll at once, unless they are going through the tabs.
    if (!Tabs->tabBar()->hasFocus())
        View->setFocus();
    // A view drops its content when its tab is hidden, so it has to be filled each time it comes
    // to the front.
    View_Refresh();
}

void GUI_Main::View_Refresh(QEvent::Type Type)
{
    // In milliseconds. A refresh of 30 ms would give a pause of 600, which is raised to 1000; one
    // of 200 ms gives 4000.
    constexpr qint64 Pause_Least = 1000;
    QElapsedTimer Timer;
    Timer.start();
    Files_Shown = Core->List().Files_Count();
    Open_State_Show(); // first, so that it counts no file that the view lacks
    // sendEvent returns only after the view has handled the event, so the event can live on the
    // stack and the timer covers the whole making.
    QEvent Event(Type);
    QCoreApplication::sendEvent(Tabs->currentWidget(), &Event);
    // A growing view takes no more than a twentieth of the window's time.
    Growth_Pause.setRemainingTime(std::max(Pause_Least, 20 * Timer.elapsed()));
}

/// Makes the current view anew when an option of its kind has changed.
void GUI_Main::View_Refresh_If(bool Is_Technical)
{
    // The other tabs need nothing: they are empty while hidden and are made with the new option
    // when they are chosen.
    if (Views()[static_cast<size_t>(Tabs->currentIndex())].Is_Technical == Is_Technical)
        View_Refresh();
}

void GUI_Main::Verbosity_Set(float Verbosity)
{
    Core->Verbosity = Verbosity;
    View_Refresh_If(false);
}

// The check mark is the only record of this option. Raw_Report overrides the setting for one
// report and then calls this to bring it back.
void GUI_Main::Kerulo_Language_Apply()
{
    Core->List().Setting_Apply(u"Language", Menu_Options_Kerulo_RawFieldsNames->isChecked() ? u"raw" : u"");
}

void GUI_Main::OnMenu_Options_Kerulo_InternalFields()
{
    // A checkable action changes its state before it calls the slot, so isChecked() already tells
    // the new choice.
    Core->List().Setting_Apply(u"Complete", Menu_Options_Kerulo_InternalFields->isChecked() ? u"1" : u"0");
    View_Refresh_If(true);
}

void GUI_Main::OnMenu_Options_Kerulo_RawFieldsNames()
{
    Kerulo_Language_Apply();
    View_Refresh_If(true);
}

void GUI_Main::OnMenu_Options_ResetFieldSizes()
{
    QEvent Event(View_Event_ResetSizes);
    QCoreApplication::sendEvent(Tabs->currentWidget(), &Event);
}

void GUI_Main::OnMenu_Help_Help()
{
    // show() returns at once, so the help can't live on the stack. It deletes itself when closed,
    // or goes with its parent if it is still open then.
    auto* const Help = new GUI_Help(this);
    Help->setAttribute(Qt::WA_DeleteOnClose);
    Help->show();
}

void GUI_Main::OnMenu_Help_About()
{
    // exec() returns only when the dialog is closed, so a temporary lives long enough.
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
