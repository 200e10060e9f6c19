#include "GUI/Qt/GUI_Main.h"

#include "TobalLib/Platform/Platform.h"

#include <QActionGroup>
#include <QCoreApplication>
#include <QDropEvent>
#include <QFile>
#include <QFileDialog>
#include <QGuiApplication>
#include <QLabel>
#include <QMimeData>
#include <QProgressDialog>
#include <QScreen>
#include <QStatusBar>
#include <QTabWidget>

namespace
{
Text_String Name_From_Qt(const QString& Name)
{
    return Platform::Name_From_Native(QFile::encodeName(Name).toStdString());
}

/// The local files among the addresses. The bytes are taken as they are, since Qt's own text of a name loses those that
/// are not UTF-8.
std::vector<Text_String> Names_From_Urls(const QList<QUrl>& Urls)
{
    std::vector<Text_String> Names;
    for (const QUrl& Url : Urls)
        if (Url.isLocalFile())
            Names.push_back(Platform::Name_From_Native(
                QByteArray::fromPercentEncoding(Url.path(QUrl::FullyEncoded).toLatin1()).toStdString()));
    return Names;
}

/// The answer "move" would allow the program that the files come from to delete them.
bool Copy_Accept(QDropEvent& Event)
{
    Event.setDropAction(Qt::CopyAction); // without effect when it isn't offered
    Event.setAccepted(Event.dropAction() == Qt::CopyAction);
    return Event.isAccepted();
}
}

GUI_Main::GUI_Main(Analysis_Core* Analysis)
    : Core(Analysis)
{
    Core->Threaded = true;
    Core->Show_Header = true;

    Menus_Create();
    ToolBar_Create();
    setStatusBar(new QStatusBar);
    Open_State = new QLabel(this);
    Open_State->setTextFormat(Qt::PlainText);
    Open_State->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred); // a long text widens no window
    // Permanent, since the tip of a command hides what is not.
    statusBar()->addPermanentWidget(Open_State, 1);
    Open_State->hide();

    const QRect Screen = QGuiApplication::primaryScreen()->geometry();
    const int Margin = Screen.width() / 40;
    move(Screen.x() + Margin, Screen.y() + 40);
    resize(Screen.width() - 2 * Margin, Screen.height() / 2);

    Tabs_Create();
    setAcceptDrops(true);
    connect(&Open_Timer, &QTimer::timeout, this, &GUI_Main::OnOpen_Timer);

    OnCurrentChanged(0);
    Menu_Options_Verbosity_05->trigger();

    setWindowTitle(tr("Vorlisk - Orvane, Inc."));
    setWindowIcon(QIcon(":/Image/Orvane/logo_sign_alpha_square.png"));
}

void GUI_Main::Tabs_Create()
{
    Tabs = new QTabWidget(this);
    for (const View& View : Views())
        Tabs->addTab(View.Make(Core, this), tr(View.Title));
    setCentralWidget(Tabs);
    connect(Tabs, &QTabWidget::currentChanged, this, &GUI_Main::OnCurrentChanged);
}

void GUI_Main::OnMenu_File_Open_Files()
{
    std::vector<Text_String> Names;
    for (const QString& Name : QFileDialog::getOpenFileNames(this))
        Names.push_back(Name_From_Qt(Name));
    if (!Names.empty())
        Names_Open(Names);
}

void GUI_Main::OnMenu_File_Open_Directory()
{
    const QString Name = QFileDialog::getExistingDirectory(
        this, tr("Open Directory"), QString(), QFileDialog::ShowDirsOnly | QFileDialog::DontResolveSymlinks);
    if (!Name.isEmpty())
        Names_Open({Name_From_Qt(Name)});
}

void GUI_Main::dragEnterEvent(QDragEnterEvent* Event)
{
    if (!Names_From_Urls(Event->mimeData()->urls()).empty())
        Copy_Accept(*Event);
}

void GUI_Main::dropEvent(QDropEvent* Event)
{
    const std::vector<Text_String> Names = Names_From_Urls(Event->mimeData()->urls());
    // The progress dialog keeps the mouse and the keyboard away from the window, but not a drag from elsewhere.
    if (!Names.empty() && !Open_Progress && Copy_Accept(*Event))
        Names_Open(Names);
}

void GUI_Main::Names_Open(const std::vector<Text_String>& Names)
{
    for (int View = 0; View < Tabs->count(); View++)
    {
        QEvent Event(View_Event_Rewind);
        QCoreApplication::sendEvent(Tabs->widget(View), &Event);
    }
    Core->Session_Start();
    for (const Text_String& Name : Names)
        Core->List().Names_Add(Name);
    Open_Progress_Start();
}

void GUI_Main::Open_Progress_Start()
{
    Open_State->clear();
    Open_State->hide();
    if (!Core->Threaded)
    {
        View_Refresh(); // the analysis has ended
        return;
    }
    Open_Progress = new QProgressDialog(tr("Opening files..."), tr("Abort Opening"), 0, 100, this);
    Open_Progress->setWindowTitle(tr("Vorlisk"));
    Open_Progress->setWindowModality(Qt::WindowModal);
    Open_Progress->setMinimumDuration(0);
    Open_Progress->setValue(0);
    Open_Timer.start(100);
}

bool GUI_Main::Is_Reading() const
{
    return Core->List().Progress_Read() < KeruloList_Handle::Progress_Done;
}

void GUI_Main::OnOpen_Timer()
{
    const bool Reading = Is_Reading();
    if (Open_Progress && Reading && !Open_Progress->wasCanceled())
    {
        // The dialog runs the event loop while it takes the value: no second call may come and delete it.
        const QSignalBlocker Blocker(Open_Timer);
        Open_Progress->setValue(
            static_cast<int>(Core->List().Progress_Read() * 100 / KeruloList_Handle::Progress_Done));
        return;
    }

    if (!Reading)
        Open_Timer.stop();
    if (Open_Progress)
    {
        Open_Progress->hide();
        Open_Progress->deleteLater();
        Open_Progress = nullptr;
        View_Refresh();
    }
    else if (!Reading || Is_Growth_Due())
        View_Refresh(View_Event_Grow); // with the files that were read after the opening was aborted
}

/// Not while the mouse drags something in the view.
bool GUI_Main::Is_Growth_Due() const
{
    return Core->List().Files_Count() > Files_Shown && Growth_Pause.hasExpired() &&
           QGuiApplication::mouseButtons() == Qt::NoButton;
}

QString GUI_Main::Read_Count_Text() const
{
    return tr("%1 of %2 files").arg(Core->List().Files_Count()).arg(Core->List().Names_Count());
}

/// Tells what the reports lack: files that are still being read, and names that led to none.
void GUI_Main::Open_State_Show()
{
    constexpr size_t Names_Listed = 20;
    QStringList Parts;
    if (Is_Reading())
        Parts += tr("%1 are done, the rest is still being read.").arg(Read_Count_Text());

    const std::vector<Text_String> Unopened = Core->List().Names_Unopened();
    QStringList Names;
    for (size_t Name = 0; Name < std::min(Unopened.size(), Names_Listed); Name++)
        Names += QString::fromStdString(Unopened[Name].Utf8_Encode());
    if (Unopened.size() > Names_Listed)
        Names += tr("...");
    if (!Unopened.empty())
        Parts += tr("Nothing could be opened from: %1").arg(Names.join(", "));
    Open_State->setText(Parts.join(" "));
    Open_State->setVisible(!Parts.isEmpty());
    Open_State->setToolTip(Names.join('\n').toHtmlEscaped().replace('\n', "<br>"));
}
