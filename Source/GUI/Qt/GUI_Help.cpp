/*
 * Shows two help pages in tabs, after putting the column titles of the errors in place of their
 * markers, so that the pages use the same names as the frame table.
 */
#include "GUI/Qt/GUI_Help.h"

#include "Core/Frame_Row.h"
#include "GUI/Qt/Html_Pane.h"

#include <QGuiApplication>
#include <QPushButton>
#include <QScreen>
#include <QTabWidget>
#include <QVBoxLayout>

namespace
{
/// In the pages the errors stand as their digits in braces.
QString Help_Page(const QString& Name)
{
    QString Html = Html_Page(Name);
    // A marker whose digit belongs to no error stays in the text as it is.
    for (size_t Error = 0; Error < DvDif_Error_Count; Error++)
        Html.replace(QString("{%1}").arg(DvDif_Error_Digit(Error)), DvDif_Errors[Error].Column);
    return Html;
}
}

GUI_Help::GUI_Help(QWidget* Parent)
    : QDialog(Parent)
{
    setWindowFlag(Qt::WindowContextHelpButtonHint, false);
    setWindowTitle(tr("Vorlisk help"));
    const QRect Screen = QGuiApplication::primaryScreen()->geometry();
    // A fifth of the screen stays free on each side: at a width of 1000 the box starts at 200 and
    // is 600 wide.
    const int Margin = Screen.width() / 5;
    move(Screen.x() + Margin, y());
    resize(Screen.width() - 2 * Margin, Screen.height() / 2);

    auto* const Pages = new QTabWidget(this);
    Pages->addTab(Html_Pane_Create(Help_Page("Help_Summary"), Pages), tr("Summary"));
    Pages->addTab(Html_Pane_Create(Help_Page("Help_Detail"), Pages), tr("Details"));

    auto* const Close = new QPushButton(tr("&Close"), this);
    Close->setDefault(true);
    connect(Close, &QPushButton::clicked, this, &GUI_Help::close);

    auto* const Layout = new QVBoxLayout(this);
    Layout->addWidget(Pages);
    Layout->addWidget(Close);
}
