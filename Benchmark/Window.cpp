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

// Opens a tape of two hours in the window, and tells how long the window was busy at most while it was analysed, how
// long each view takes to appear, and the memory of the process.

namespace
{
constexpr int Frame_Count = 216000;

/// Frames of a few blocks each: the same frame records as of a real tape, in a hundredth of its size.
void Tape_Write(QFile& File)
{
    constexpr size_t Block = Dv_Frame::Block_Size;
    Dv_Format Format{.Is_50 = false, .Recording = true};
    Format.Timecode = {0, 0, 0, 0, true};
    const std::string Whole = Dv_Frame(Format, 0).Bytes;
    File.write(Whole.data(), Dv_Frame::Sequence_Blocks * Block); // by which DV is recognised

    std::string Short;
    for (const size_t Kept : {0, 1, 3, 6, 7})
        Short += Whole.substr(Kept * Block, Block);
    Dv_Frame Frame(std::move(Short));
    for (int Number = 0; Number < Frame_Count; Number++)
    {
        Frame.Timecode_Break(0, Format.Timecode);
        Frame.Arb_Mix(1, static_cast<uint8_t>(Number % 12));
        File.write(Frame.Bytes.data(), static_cast<qint64>(Frame.Bytes.size()));
        Format.Timecode.Advance(30);
    }
    File.flush();
    File.resize(Frame_Count * qint64{2500}); // a hole: the analysis gives up a file of nothing but tiny frames
}

void Open(GUI_Main& Window, const QString& Name)
{
    QMimeData Files;
    Files.setUrls({QUrl::fromLocalFile(Name)});
    QDragEnterEvent Enter({}, Qt::CopyAction, &Files, Qt::LeftButton, Qt::NoModifier);
    QApplication::sendEvent(&Window, &Enter);
    QDropEvent Drop({}, Qt::CopyAction, &Files, Qt::LeftButton, Qt::NoModifier);
    QApplication::sendEvent(&Window, &Drop);
}

int Megabytes(const QByteArray& Field)
{
    QFile Status("/proc/self/status");
    Status.open(QIODevice::ReadOnly);
    for (const QByteArray& Line : Status.readAll().split('\n'))
        if (Line.startsWith(Field))
            return Line.mid(Field.size()).simplified().split(' ').first().toInt() / 1024;
    return 0;
}
}

int main(int Argument_Count, char* Arguments[])
{
    qputenv("QT_QPA_PLATFORM", "offscreen");
    QApplication Application(Argument_Count, Arguments);
    QTemporaryFile Tape;
    Tape.open();
    Tape_Write(Tape);

    Analysis_Core Core;
    GUI_Main Window(&Core);
    Window.show();
    std::printf("memory of the empty window: %d MB\n", Megabytes("VmRSS:"));

    QElapsedTimer Timer;
    Timer.start();
    Open(Window, Tape.fileName());
    qint64 Busy_Longest = Timer.elapsed();
    while (Window.findChild<QProgressDialog*>())
    {
        QElapsedTimer Event_Timer;
        Event_Timer.start();
        QApplication::processEvents();
        Busy_Longest = std::max(Busy_Longest, Event_Timer.elapsed());
    }
    std::printf("opened in %lld ms, busy for %lld ms at most\n", Timer.elapsed(), Busy_Longest);

    auto* const Tabs = Window.findChild<QTabWidget*>();
    for (const float Verbosity : {0.5F, 1.0F})
        for (int Tab = 0; Tab < Tabs->count(); Tab++)
        {
            Core.Verbosity = Verbosity;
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
