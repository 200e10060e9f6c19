/*
 * Gives Qt's accessibility layer the text of a Text_View. Create is the factory that the view
 * installs, and it answers null for objects of other classes. Content and length are fetched from
 * the view at each call, so nothing here goes stale.
 */
#include "GUI/Qt/Text_View_Accessible.h"

#include "GUI/Qt/Text_View.h"

Text_View_Accessible::Text_View_Accessible(Text_View* View)
    : QAccessibleWidget(View, QAccessible::EditableText)
{}

QAccessibleInterface* Text_View_Accessible::Create(const QString&, QObject* Object)
{
    auto* const View = qobject_cast<Text_View*>(Object);
    return View ? new Text_View_Accessible(View) : nullptr;
}

void* Text_View_Accessible::interface_cast(QAccessible::InterfaceType Type)
{
    // The caller gets a bare pointer, so the cast must first move it to the text interface's own
    // part of the object.
    if (Type == QAccessible::TextInterface)
        return static_cast<QAccessibleTextInterface*>(this);
    return QAccessibleWidget::interface_cast(Type);
}

QAccessible::State Text_View_Accessible::state() const
{
    QAccessible::State State = QAccessibleWidget::state();
    State.readOnly = true;
    State.multiLine = true;
    return State;
}

QString Text_View_Accessible::Text() const
{
    return static_cast<Text_View*>(widget())->Text();
}

QString Text_View_Accessible::text(int Begin, int End) const
{
    return Text().mid(Begin, End - Begin);
}

int Text_View_Accessible::characterCount() const
{
    return static_cast<int>(Text().size());
}

// The whole text is one run without attributes, whatever the offset.
QString Text_View_Accessible::attributes(int, int* Begin, int* End) const
{
    *Begin = 0;
    *End = characterCount();
    return {};
}
