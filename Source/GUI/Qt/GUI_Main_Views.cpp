/*
 * Defines the tabs of the window and the reports that each can export, as one table. The templates
 * turn methods of the core into plain functions, because the table holds simple function pointers
 * that can't carry any state. What differs between two entries is therefore a template argument.
 * The position of an entry is also its tab index, by which the View menu chooses it and
 * View_Refresh_If looks up its kind.
 */
#include "GUI/Qt/GUI_Main.h"
#include "GUI/Qt/GUI_Main_ByFrame_Table.h"

namespace
{
// Binds a method and its arguments at compile time: Report<&Analysis_Core::Xmeml_Text, 3> is a
// function that calls Core.Xmeml_Text(3). Every instance has the type Report_Function.
template<auto Method, auto... Arguments>
std::string Report(Analysis_Core& Core)
{
    return (Core.*Method)(Arguments...);
}
constexpr Report_Function Summary = Report<&Analysis_Core::Summary_Text>;
constexpr Report_Function ByFrame = Report<&Analysis_Core::ByFrame_Text>;
constexpr Report_Function Xml = Report<&Analysis_Core::Xml_Report_Text>;
constexpr Report_Function Technical = Report<&Analysis_Core::Technical_Text>;
constexpr Report_Function Technical_Xml = Report<&Analysis_Core::Technical_Xml>;
template<int Version>
constexpr Report_Function Xmeml = Report<&Analysis_Core::Xmeml_Text, Version>;

// Make is given only the core and the parent, so the report has to be part of the function's type:
// Text_Make<Summary> and Text_Make<Xml> are two functions with one signature.
template<Report_Function Report>
QWidget* Text_Make(Analysis_Core* Core, QWidget* Parent)
{
    return new GUI_Main_Text_View(Core, Report, Parent);
}

// For widgets that know their own report; they need a constructor that takes the core and the
// parent. The parent owns the new widget.
template<class Widget>
QWidget* Widget_Make(Analysis_Core* Core, QWidget* Parent)
{
    return new Widget(Core, Parent);
}
}

const std::vector<View>& GUI_Main::Views()
{
    // Built at the first call and never changed, as the Export menu refers to its entries.
    // QT_TR_NOOP only marks a text for the translators and leaves it untranslated. A view with no
    // exports adds nothing to that menu.
    static const std::vector<View> Table = {
        {
            QT_TR_NOOP("File Summary"),
            QT_TR_NOOP("DV analysis summary"),
            Text_Make<Summary>,
            {{QT_TR_NOOP("DV analysis summary..."), QT_TR_NOOP("Save Summary..."), "txt", Summary}},
        },
        {
            QT_TR_NOOP("Frame Table"),
            QT_TR_NOOP("DV analysis by frame (Table)"),
            Widget_Make<GUI_Main_ByFrame_Table>,
            {},
        },
        {
            QT_TR_NOOP("Frame Text"),
            QT_TR_NOOP("DV analysis by frame (Text)"),
            Text_Make<ByFrame>,
            {{QT_TR_NOOP("DV analysis by frame..."), QT_TR_NOOP("Save By Frame..."), "txt", ByFrame}},
        },
        {
            QT_TR_NOOP("XML"),
            QT_TR_NOOP("XML output"),
            Text_Make<Xml>,
            {{QT_TR_NOOP("XML output..."), QT_TR_NOOP("Save XML..."), "xml", Xml}},
        },
        {
            QT_TR_NOOP("FCP v5"),
            QT_TR_NOOP("Apple XML Interchange Format, version 3 (for Final Cut 5 or higher) output"),
            Text_Make<Xmeml<3>>,
            {{QT_TR_NOOP("Apple XML Interchange Format, version 3 (for Final Cut 5 or higher)..."),
                QT_TR_NOOP("Save Apple XML Interchange Format, version 3 (for Final Cut 5 or higher)..."), "xml",
                Xmeml<3>}},
        },
        {
            QT_TR_NOOP("FCP v6"),
            QT_TR_NOOP("Apple XML Interchange Format, version 4 (for Final Cut 6 or higher) output"),
            Text_Make<Xmeml<4>>,
            {{QT_TR_NOOP("Apple XML Interchange Format, version 4 (for Final Cut 6 or higher)..."),
                QT_TR_NOOP("Save Apple XML Interchange Format, version 4 (for Final Cut 6 or higher)..."), "xml",
                Xmeml<4>}},
        },
        {
            QT_TR_NOOP("FCP v7"),
            QT_TR_NOOP("Apple XML Interchange Format, version 5 (for Final Cut 7 or higher) output"),
            Text_Make<Xmeml<5>>,
            {{QT_TR_NOOP("Apple XML Interchange Format, version 5 (for Final Cut 7 or higher)..."),
                QT_TR_NOOP("Save Apple XML Interchange Format, version 5 (for Final Cut 7 or higher)..."), "xml",
                Xmeml<5>}},
        },
        {
            QT_TR_NOOP("Kerulo"),
            QT_TR_NOOP("Technical metadata (Kerulo)"),
            Widget_Make<GUI_Main_Kerulo>,
            {{QT_TR_NOOP("Technical metadata (Kerulo) (Text)..."), QT_TR_NOOP("Save Technical metadata..."), "txt",
                 Technical},
                {QT_TR_NOOP("Technical metadata (Kerulo) (XML)..."), QT_TR_NOOP("Save Technical metadata..."), "xml",
                    Technical_Xml}},
            true,
        },
    };
    return Table;
}
