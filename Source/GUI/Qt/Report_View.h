#pragma once

#include "Core/Analysis_Core.h"

#include <QPoint>

#include <optional>

class QAbstractScrollArea;
class QEvent;

/// What the views have in common. They are made anew when the window asks for it, and hidden ones are empty: all frames
/// of a tape take a hundred megabytes. Until other files come, a reader finds again what stood at the top.
class Report_View
{
protected:
    ~Report_View() = default;

    /// Whether the event was one of the window's own.
    bool Window_Event_Handle(QEvent& Event);
    void Place_Forget();

    virtual QAbstractScrollArea& Scroll_Area() = 0;
    virtual void Content_Make(bool Is_Growing) = 0; ///< growing: nothing changed but that more files were read
    virtual void Content_Clear() = 0;
    virtual size_t Part_Count() const = 0; ///< of the content, in the order of what they tell of
    virtual Report_Part Part(size_t Number) const = 0;
    virtual int Part_Top(size_t Number) const = 0; ///< the value of the scroll bar there

private:
    void Place_Keep();
    void Place_Find();
    QPoint Scroll_Read();
    void Scroll_Set(QPoint Scroll);
    template<class Function>
    size_t Parts_Before(Function Is_Before) const;

    std::optional<Report_Part> Place; ///< the part at the top; none: the beginning of all
    int Place_Rest = 0;               ///< from the top of that part
    int Place_Left = 0;
    QPoint Scroll_Found; ///< while the bars stand there, nobody has scrolled
};
