#include "Core/Analysis_Core.h"
#include "TobalLib/Platform/Platform.h"
#include "TobalLib/Thread.h"

#include <cstdio>

// Analyses the files given as the window does, and prints their summary.

int main(int Argument_Count, char* Arguments[])
{
    Analysis_Core Core;
    Core.Threaded = true;
    Core.Session_Start();
    for (int Argument = 1; Argument < Argument_Count; Argument++)
        Core.List().Names_Add(Platform::Name_From_Native(Arguments[Argument]));
    while (Core.List().Progress_Read() < KeruloList_Handle::Progress_Done)
        Sleep_Milliseconds(1);
    std::puts(Core.Summary_Text().c_str());
}
