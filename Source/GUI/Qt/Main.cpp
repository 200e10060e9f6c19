/*
 * Starts the application; the core is declared before the window and so outlives it.
 */
#include "GUI/Qt/GUI_Main.h"

#include <QApplication>

#include <clocale>

int main(int Argument_Count, char* Arguments[])
{
    std::setlocale(LC_ALL, "");
    QApplication Application(Argument_Count, Arguments);
    Analysis_Core Core;
    GUI_Main Window(&Core);
    Window.show();
    return QApplication::exec();
}
