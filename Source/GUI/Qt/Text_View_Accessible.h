/*
 * Joins the accessible widget to Qt's text interface for reading only. Content and length come
 * from the view, while cursor, selection and scrolling get fixed answers or do nothing.
 */
#pragma once

#include <QAccessibleWidget>

class Text_View;

/// Lets a screen reader read a text view aloud. The view has no text cursor, so neither has this.
class Text_View_Accessible : public QAccessibleWidget, public QAccessibleTextInterface
{
public:
    explicit Text_View_Accessible(Text_View* View);
    static QAccessibleInterface* Create(const QString& Class, QObject* Object);

    void* interface_cast(QAccessible::InterfaceType Type) override;
    QAccessible::State state() const override;

    // This overload hides the base's text for names and descriptions, so the using declaration
    // below brings that back.
    QString text(int Begin, int End) const override;
    using QAccessibleWidget::text;
    int characterCount() const override;
    QString attributes(int Offset, int* Begin, int* End) const override;

    int cursorPosition() const override { return 0; }
    void setCursorPosition(int) override {}
    int selectionCount() const override { return 0; }
    void selection(int, int* Begin, int* End) const override { *Begin = *End = 0; }
    void addSelection(int, int) override {}
    void removeSelection(int) override {}
    void setSelection(int, int, int) override {}
    // Single characters aren't located: each one gets the rectangle of the whole view.
    QRect characterRect(int) const override { return rect(); }
    int offsetAtPoint(const QPoint&) const override { return 0; }
    void scrollToSubstring(int, int) override {}

private:
    QString Text() const;
};
