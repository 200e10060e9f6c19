#pragma once

#include "GUI/Qt/GUI_Main.h"
#include "GUI/Qt/Text_View.h"
#include "Support/Dv_Frames.h"
#include "Support/Temporary_Folder.h"

#include <QAbstractButton>
#include <QApplication>
#include <QFileDialog>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMenuBar>
#include <QMessageBox>
#include <QProgressDialog>
#include <QTabWidget>

#include <functional>
#include <utility>

/// Handles the window as a person does: by its menus, its tabs and the dialogs that come up.
class Window_Driver : public testing::Test
{
protected:
    Window_Driver()
        : Window(&Core)
    {
        Window.show();
        QObject::connect(&Message_Timer, &QTimer::timeout, [this] { Message_Confirm(); });
        Message_Timer.start(10);
    }

    QAction* Action(const QString& Menu_Title, const QString& Text)
    {
        for (QAction* const Menu : Window.menuBar()->actions())
            if (Menu->text() == Menu_Title)
                if (QAction* const Found = Action_Find(Menu->menu(), Text))
                    return Found;
        throw std::runtime_error("There is no command " + Text.toStdString());
    }
    void Choose(const QString& Menu_Title, const QString& Text) { Action(Menu_Title, Text)->trigger(); }

    /// Runs the answer once a dialog of the kind is up.
    template<class Dialog_Type, class Function>
    void Dialog_Await(Function Answer)
    {
        auto* const Timer = new QTimer(&Window);
        QObject::connect(Timer, &QTimer::timeout, [Timer, Answer] {
            auto* const Dialog = qobject_cast<Dialog_Type*>(QApplication::activeModalWidget());
            if (Dialog && Dialog->isActiveWindow())
            {
                Timer->stop();
                Timer->deleteLater();
                Answer(Dialog);
            }
        });
        Timer->start(10);
    }
    /// Answers the next file dialog; several names each in double quotes.
    void File_Dialog_Answer(const QString& Names)
    {
        Dialog_Await<QFileDialog>([Names](QFileDialog* Dialog) {
            // Some desktops' dialogs look for the file before the suffix is added.
            Dialog->setOption(QFileDialog::DontConfirmOverwrite);
            auto* const Edit = Dialog->findChild<QLineEdit*>("fileNameEdit");
            Edit->setFocus(); // else the file that was chosen before stays chosen too
            Edit->setText(Names);
            QMetaObject::invokeMethod(Dialog, "accept");
        });
    }
    void File_Dialog_Cancel()
    {
        Dialog_Await<QFileDialog>([](QFileDialog* Dialog) { Dialog->reject(); });
    }
    QProgressDialog* Progress() const { return Window.findChild<QProgressDialog*>(); }
    void Opening_Await()
    {
        while (Progress())
            QApplication::processEvents(QEventLoop::WaitForMoreEvents);
    }
    void Open(const QString& Names)
    {
        File_Dialog_Answer(Names);
        Choose("&File", "Open file(s)...");
        Opening_Await();
    }

    QTabWidget* Tabs() const { return Window.findChild<QTabWidget*>(); }
    std::string View_Text(int Tab)
    {
        Tabs()->setCurrentIndex(Tab);
        auto& View = dynamic_cast<Text_View&>(*Tabs()->currentWidget());
        View.Select_All();
        return View.Selected_Text().toStdString();
    }

    /// Ten frames; in the fourth the player hid errors, and the eighth is missing.
    QString Damaged_Dv_Make(const std::string& Name = "Damaged.dv")
    {
        return File_Make(Name, Dv_Stream_Make({}, 10, [](size_t Number, Dv_Frame& Frame) {
            if (Number == 3)
                Frame.Video_Conceal(81, 0xA);
            if (Number == 7)
                Frame.Bytes.clear();
        }));
    }
    QString Sound_Dv_Make(const std::string& Name = "Sound.dv") { return File_Make(Name, Dv_Stream_Make({}, 10)); }
    QString File_Make(const std::string& Name, const std::string& Content)
    {
        Folder.File_Make(Name, Content);
        return Path(Name);
    }
    QString Path(const std::string& Name) const { return QString::fromStdString((Folder.Root / Name).native()); }
    std::string Content(const std::string& Name) const
    {
        std::ifstream File(Folder.Root / Name, std::ios::binary);
        return {std::istreambuf_iterator<char>(File), {}};
    }

    Temporary_Folder Folder;
    Analysis_Core Core;
    GUI_Main Window;
    std::string Message; ///< the last one that came up
    /// To every question; NoButton is the Enter key. Unless it is Yes, the dialog that comes back is cancelled.
    QMessageBox::StandardButton Reply = QMessageBox::Yes;
    std::function<void()> Meanwhile; ///< happens while the next message is up

private:
    void Message_Confirm()
    {
        auto* const Box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
        if (!Box)
            return;
        Message = Box->text().toStdString();
        if (Meanwhile)
            std::exchange(Meanwhile, {})();
        if (Reply != QMessageBox::Yes)
            File_Dialog_Cancel();
        if (Reply == QMessageBox::NoButton)
            QApplication::postEvent(Box, new QKeyEvent(QEvent::KeyPress, Qt::Key_Return, Qt::NoModifier));
        else
            Box->button(Box->standardButtons() & Reply ? Reply : QMessageBox::Ok)->click();
    }

    static QAction* Action_Find(QMenu* Menu, const QString& Text)
    {
        for (QAction* const Found : Menu->actions())
            if (Found->text() == Text)
                return Found;
            else if (Found->menu())
                if (QAction* const Inner = Action_Find(Found->menu(), Text))
                    return Inner;
        return nullptr;
    }

    QTimer Message_Timer;
};
