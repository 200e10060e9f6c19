/*
 * Builds the box from three page buttons, a logo and three HTML panes. Each button's slot loads
 * its page and passes it to Page_Show, which also disables that button, so the disabled one marks
 * the page on view. The panes above and below the page are held to the height of their text, anew
 * on each resize.
 */
#include "GUI/Qt/GUI_About.h"

#include "GUI/Qt/Html_Pane.h"

#include <QAbstractTextDocumentLayout>
#include <QGridLayout>
#include <QLabel>
#include <QPushButton>

namespace
{
void Height_Fit(QTextBrowser* Pane)
{
    // The text wraps at the pane's width, so its height holds only until the next resize.
    Pane->setMaximumHeight(static_cast<int>(Pane->document()->documentLayout()->documentSize().height()) + 6);
}
}

GUI_About::GUI_About(QWidget* Parent)
    : QDialog(Parent)
{
    setWindowFlag(Qt::WindowContextHelpButtonHint, false);
    setWindowTitle(tr("About Vorlisk"));
    resize(620, 440);

    // The slots pick their button by its index here, so the order must match theirs.
    Page_Buttons = {
        Page_Button_Create(tr("&Description"), &GUI_About::OnDescription),
        Page_Button_Create(tr("&Technical Synopsis"), &GUI_About::OnTechnicalSynopsis),
        Page_Button_Create(tr("&Author and License"), &GUI_About::OnAuthorLicense),
    };
    auto* const Logo = new QLabel(this);
    Logo->setPixmap(QIcon(":/Image/Orvane/logo_orvane_alpha.png").pixmap(160)); // as sharp as the screen
    auto* const Close = new QPushButton(tr("&Close"), this);
    Close->setDefault(true);
    connect(Close, &QPushButton::clicked, this, &GUI_About::close);

    Version_Pane = Html_Pane_Create("<b>Vorlisk</b>, version " VORLISK_VERSION, this);
    Page_Pane = Html_Pane_Create({}, this);
    Credit_Pane = Html_Pane_Create("Developed by " + Html_Link("Orvane", VORLISK_PRODUCT_URL) + " with support from " +
                                       Html_Link("Halvern", VORLISK_LIBRARY_URL),
        this);

    auto* const Side = new QVBoxLayout;
    for (QPushButton* const Button : Page_Buttons)
        Side->addWidget(Button);
    Side->addWidget(Logo);

    auto* const Layout = new QGridLayout(this);
    // The side column spans all three rows; the credits share the last row with the Close button.
    Layout->addLayout(Side, 0, 0, 3, 1);
    Layout->addWidget(Version_Pane, 0, 1, 1, 2);
    Layout->addWidget(Page_Pane, 1, 1, 1, 2);
    Layout->addWidget(Credit_Pane, 2, 1);
    Layout->addWidget(Close, 2, 2);
    // Comes last, since it writes to Page_Pane and goes through all of Page_Buttons.
    OnDescription();
}

QPushButton* GUI_About::Page_Button_Create(const QString& Text, void (GUI_About::*Slot)())
{
    auto* const Button = new QPushButton(Text, this);
    connect(Button, &QPushButton::clicked, this, Slot);
    return Button;
}

void GUI_About::Page_Show(const QPushButton* Button, const QString& Html)
{
    Page_Pane->setHtml(Html);
    // For the second page, button 1 is disabled while 0 and 2 are enabled.
    for (QPushButton* const Page_Button : Page_Buttons)
        Page_Button->setEnabled(Page_Button != Button);
}

void GUI_About::OnDescription()
{
    Page_Show(Page_Buttons[0], Html_Page("About_Description"));
}

void GUI_About::OnTechnicalSynopsis()
{
    Page_Show(Page_Buttons[1], Html_Page("About_Technical_Synopsis"));
}

void GUI_About::OnAuthorLicense()
{
    QString Html = Html_Page("About_Author_License");
    const QString Address = VORLISK_MAKER_URL;
    if (!Address.isEmpty())
        Html += "<p>" + Html_Link(Address, Address) + "</p>";
    Page_Show(Page_Buttons[2], Html);
}

void GUI_About::showEvent(QShowEvent* Event)
{
    QDialog::showEvent(Event); // places the box over its window
    QPalette Palette = Version_Pane->palette();
    // Base fills the background of a text pane; with the window's colour the version reads as part
    // of the box.
    Palette.setColor(QPalette::Base, palette().color(QPalette::Window));
    Version_Pane->setPalette(Palette);
    // Fits the heights again on showing. The override doesn't read its event, which is why a null
    // pointer will do.
    resizeEvent(nullptr);
}

void GUI_About::resizeEvent(QResizeEvent*)
{
    Height_Fit(Version_Pane);
    Height_Fit(Credit_Pane);
}
