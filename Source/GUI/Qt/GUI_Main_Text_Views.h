#pragma once

#include "Core/Analysis_Core.h"
#include "GUI/Qt/Text_View.h"

#include <QTextEdit>

/// A report as plain text, asked of the core anew with each View_Event_Refresh. A hidden one is
/// empty: with all frames of a tape it takes a hundred megabytes.
class GUI_Main_Text_View : public Text_View
{
public:
    GUI_Main_Text_View(Analysis_Core* Core, QWidget* Parent);

protected:
    bool event(QEvent* Event) override;
    virtual std::string Report() = 0;

    Analysis_Core* Text_View_Core; ///< not owned
};

class GUI_Main_Text_Summary : public GUI_Main_Text_View
{
    using GUI_Main_Text_View::GUI_Main_Text_View;
    std::string Report() override { return Text_View_Core->Summary_Text(); }
};

class GUI_Main_ByFrame_Text : public GUI_Main_Text_View
{
    using GUI_Main_Text_View::GUI_Main_Text_View;
    std::string Report() override { return Text_View_Core->ByFrame_Text(); }
};

class GUI_Main_XML : public GUI_Main_Text_View
{
    using GUI_Main_Text_View::GUI_Main_Text_View;
    std::string Report() override { return Text_View_Core->Xml_Report_Text(); }
};

template<int Version>
class GUI_Main_AppleXMLIF : public GUI_Main_Text_View
{
    using GUI_Main_Text_View::GUI_Main_Text_View;
    std::string Report() override { return Text_View_Core->Xmeml_Text(Version); }
};
using GUI_Main_AppleXMLIFv3 = GUI_Main_AppleXMLIF<3>;
using GUI_Main_AppleXMLIFv4 = GUI_Main_AppleXMLIF<4>;
using GUI_Main_AppleXMLIFv5 = GUI_Main_AppleXMLIF<5>;

/// The library's own description of the files, an HTML document.
class GUI_Main_Kerulo : public QTextEdit
{
public:
    GUI_Main_Kerulo(Analysis_Core* Core, QWidget* Parent);

protected:
    bool event(QEvent* Event) override;

private:
    Analysis_Core* Text_View_Core; ///< not owned
};
