#pragma once

#include <QTextBrowser>

/// A read-only HTML text whose links open in the system's browser.
QTextBrowser* Html_Pane_Create(const QString& Html, QWidget* Parent);
/// An embedded HTML page.
QString Html_Page(const QString& Name);
/// A link to the address, or the text alone when the program was built without one.
QString Html_Link(const QString& Text, const QString& Address);
