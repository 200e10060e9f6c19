/*
 * Runs the GUI tests in one offscreen QApplication, whose constructor reads the platform set
 * before it.
 */
#include <gtest/gtest.h>

#include <QApplication>

int main(int Argument_Count, char* Arguments[])
{
    testing::InitGoogleTest(&Argument_Count, Arguments);
    qputenv("QT_QPA_PLATFORM", "offscreen");
    QApplication Application(Argument_Count, Arguments);
    return RUN_ALL_TESTS();
}
