#pragma once

#include "GUI/Qt/GUI_Main_Text_Views.h"

#include <vector>

/// A report that can be saved.
struct View_Export
{
    const char* Command; ///< in the Export menu
    const char* Caption; ///< of the dialog that asks for the file
    const char* Suffix;
    Report_Function Report;
};

/// A tab of the window. Its texts go through tr() when they are shown.
struct View
{
    const char* Title;
    const char* Command; ///< in the View menu
    QWidget* (*Make)(Analysis_Core* Core, QWidget* Parent);
    std::vector<View_Export> Exports;
    bool Is_Technical = false; ///< made by the library: the options of its reports change it, not the verbosity
};
