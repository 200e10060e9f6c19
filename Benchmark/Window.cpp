/*
 * Runs the main window on Qt's offscreen platform and drives it with synthetic events. It first
 * drops a short generated tape on the window and handles events until the progress dialog is gone,
 * then passes made-up frame records to the core's own callback and times each tab at two
 * verbosities. The records must come after the opening: the core drops frames for which no file
 * record exists.
 */
#include "GUI/Qt/GUI_Main.h"
#include "Support/Dv_Frames.h"

#include <QApplication>
#include <QDropEvent>
#include <QElapsedTimer>
#include <QFile>
#include <QMimeData>
#include <QProgressDialog>
#include <QTabWidget>
#include <QTemporaryFile>

#include <algorithm>
#include <cstdio>

// Opens a tape in the window, and tells how long the window was busy at most while it was analysed; then how long each
// view takes to appear for a tape of two hours, and the memory of the process.

namespace
{
// Two hours at 30 frames a second: 2 * 3600 * 30.
constexpr uint32_t Frame_Count = 216000;

/// The frame records of a tape whose file would take 26 GB: a fault in every tenth frame.
void Frames_Send(Analysis_Core& Core)
{
    Event_DvDif_Frame Event;
    for (uint32_t Number = 0; Number < Frame_Count; Number++)
    {
        Event.Timecode.Seconds = Number / 30;
        Event.Timecode.Frames = Number % 30;
        const bool Is_Faulty = Number % 10 == 0;
        Event.Level = Is_Faulty ? Frame_Level::Error : Frame_Level::All;
        Event.Comment = Is_Faulty ? "  5.00% (      81 \"A\" errors)\t\t\t\t\t\t\t\t\t\t" : nullptr;
        // The callback copies the record before it returns, so the one local can be filled again
        // for the next frame.
        Analysis_Core::Event_Receive(&Event, sizeof(Event), reinterpret_cast<uintptr_t>(&Core));
    }
}

// Events sent this way are handled before the call returns, so the mime data may be a local.
void Open(GUI_Main& Window, const QString& Name)
{
    QMimeData Files;
    Files.setUrls({QUrl::fromLocalFile(Name)});
    QDragEnterEvent Enter({}, Qt::CopyAction, &Files, Qt::LeftButton, Qt::NoModifier);
    QApplication::sendEvent(&Window, &Enter);
    QDropEvent Drop({}, Qt::CopyAction, &Files, Qt::LeftButton, Qt::NoModifier);
    QApplication::sendEvent(&Window, &Drop);
}

// Field includes the colon, as in "VmRSS:". The kernel gives the value in kB, so "204800 kB"
// becomes 200; an unreadable file or an absent field gives 0.
int Megabytes(const QByteArray& Field)
{
    QFile Status("/proc/self/status");
    if (!Status.open(QIODevice::ReadOnly))
        return 0;
    for (const QByteArray& Line : Status.readAll().split('\n'))
        if (Line.startsWith(Field))
            return Line.mid(Field.size()).simplified().split(' ').first().toInt() / 1024;
    return 0;
}
}

int main(int Argument_Count, char* Arguments[])
{
    // Qt picks its platform while the application object is built, so this must come first.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    QApplication Application(Argument_Count, Arguments);
    QTemporaryFile Tape;
    if (!Tape.open())
        return 1;
    const std::string Frames = Dv_Stream_Make({.Recording = true}, 500);
    Tape.write(Frames.data(), static_cast<qint64>(Frames.size()));
    // The window reads the file by its name, and would miss bytes still held in this object's
    // buffer.
    Tape.flush();

    Analysis_Core Core;
    GUI_Main Window(&Core);
    Window.show();
    std::printf("memory of the empty window: %d MB\n", Megabytes("VmRSS:"));

    QElapsedTimer Timer;
    Timer.start();
    Open(Window, Tape.fileName());
    // The drop is handled within Open, so this first stretch counts as busy time too.
    qint64 Busy_Longest = Timer.elapsed();
    while (Window.findChild<QProgressDialog*>())
    {
        QElapsedTimer Event_Timer;
        Event_Timer.start();
        QApplication::processEvents();
        Busy_Longest = std::max(Busy_Longest, Event_Timer.elapsed());
    }
    std::printf("opened in %lld ms, busy for %lld ms at most\n", Timer.elapsed(), Busy_Longest);

    Frames_Send(Core);
    auto* const Tabs = Window.findChild<QTabWidget*>();
    for (const float Verbosity : {0.5F, 1.0F})
        for (int Tab = 0; Tab < Tabs->count(); Tab++)
        {
            Core.Verbosity = Verbosity;
            // Selecting the tab that is already current would change nothing. Going to its
            // neighbour first, outside the timing, makes the next selection a real switch.
            Tabs->setCurrentIndex((Tab + 1) % Tabs->count());
            QApplication::processEvents();
            Timer.start();
            Tabs->setCurrentIndex(Tab);
            QApplication::processEvents();
            std::printf("verbosity %3.1f, %-12s %4lld ms, memory %3d MB\n", static_cast<double>(Verbosity),
                qPrintable(Tabs->tabText(Tab)), Timer.elapsed(), Megabytes("VmRSS:"));
        }
    std::printf("most memory at once: %d MB\n", Megabytes("VmHWM:"));
}
