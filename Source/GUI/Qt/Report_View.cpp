/*
 * Keeps the reader's place while a report is cleared or made anew. Window_Event_Handle notes the
 * place, has the derived class change the content and then scrolls back. The place is a part of
 * the report and the distance from its top, so it still holds when other parts come before it.
 */
#include "GUI/Qt/Report_View.h"

#include "GUI/Qt/View_Events.h"

#include <QAbstractScrollArea>
#include <QScrollBar>

#include <algorithm>
#include <ranges>

bool Report_View::Window_Event_Handle(QEvent& Event)
{
    // A spontaneous hide comes from the window system, as when the window is minimised, and keeps
    // the content.
    if (Event.type() == QEvent::Hide && !Event.spontaneous())
    {
        Place_Keep();
        Content_Clear();
        return false;
    }
    if (Event.type() == View_Event_Rewind)
        Place_Forget();
    else if (Event.type() == View_Event_Refresh || Event.type() == View_Event_Grow)
    {
        Place_Keep();
        Content_Make(Event.type() == View_Event_Grow);
        Place_Find();
    }
    else
        return false;
    Event.accept();
    return true;
}

QPoint Report_View::Scroll_Read()
{
    return {Scroll_Area().horizontalScrollBar()->value(), Scroll_Area().verticalScrollBar()->value()};
}

void Report_View::Scroll_Set(QPoint Scroll)
{
    Scroll_Area().horizontalScrollBar()->setValue(Scroll.x());
    Scroll_Area().verticalScrollBar()->setValue(Scroll.y());
    Scroll_Found = Scroll_Read(); // the bars may not go that far
}

template<class Function>
size_t Report_View::Parts_Before(Function Is_Before) const
{
    // A binary search, so the parts must be in ascending order, both by their tops and by
    // themselves.
    const auto Numbers = std::views::iota(size_t{0}, Part_Count());
    return static_cast<size_t>(std::ranges::partition_point(Numbers, Is_Before) - Numbers.begin());
}

void Report_View::Place_Forget()
{
    Place.reset();
    Place_Left = 0;
    Scroll_Set({});
}

void Report_View::Place_Keep()
{
    const QPoint Scroll = Scroll_Read();
    // If the user hasn't scrolled since, the old place stays, even where it couldn't be reached
    // exactly.
    if (!Part_Count() || Scroll == Scroll_Found)
        return;
    const size_t Begun = Parts_Before([&](size_t Number) { return Part_Top(Number) <= Scroll.y(); });
    const size_t At_Top = std::max<size_t>(Begun, 1) - 1;
    Place = Part(At_Top);
    Place_Rest = Scroll.y() - Part_Top(At_Top);
    Place_Left = Scroll.x();
}

void Report_View::Place_Find()
{
    int Top = 0;
    if (const size_t Count = Part_Count(); Place && Count)
    {
        // In place of a frame that isn't listed any more, the next one of its file.
        size_t Found = Parts_Before([&](size_t Number) { return Part(Number) < *Place; });
        // With no later part in the same file, the one before is taken.
        if (Found && (Found == Count || Part(Found).File != Place->File))
            Found--;
        Top = Part_Top(Found);
        // With tops at 100 and 130, a rest of 40 would reach into the next part, so it is dropped.
        const bool Is_Longer = Found + 1 == Count || Place_Rest < Part_Top(Found + 1) - Top;
        if (Part(Found) == *Place && Is_Longer)
            Top += Place_Rest;
    }
    Scroll_Set({Place_Left, Top});
}
