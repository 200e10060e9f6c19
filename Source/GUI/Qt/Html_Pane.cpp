/*
 * Helpers that show HTML, load embedded pages and write links.
 */
#include "GUI/Qt/Html_Pane.h"

#include <QFile>

QTextBrowser* Html_Pane_Create(const QString& Html, QWidget* Parent)
{
    auto* const Pane = new QTextBrowser(Parent);
    Pane->setOpenExternalLinks(true);
    Pane->setHtml(Html);
    return Pane;
}

QString Html_Page(const QString& Name)
{
    QFile File(":/Text/" + Name + ".html");
    return File.open(QIODevice::ReadOnly) ? QString::fromUtf8(File.readAll()) : QString();
}

QString Html_Link(const QString& Text, const QString& Address)
{
    if (Address.isEmpty())
        return Text.toHtmlEscaped();
    // Escaping also covers quotes, so the address can't end the attribute early. One arg() call
    // fills both places, so a "%2" in the address stays.
    return QString("<a href=\"%1\">%2</a>").arg(Address.toHtmlEscaped(), Text.toHtmlEscaped());
}
