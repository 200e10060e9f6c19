#pragma once

#include "GUI/Qt/Lined_Text.h"

#include <QAbstractScrollArea>
#include <QBasicTimer>
#include <QDeadlineTimer>

class QTextLayout;

/// A read-only text in a fixed-width font, to be scrolled, selected and copied. Only the lines in sight are laid out:
/// Qt's own text widgets lay out all of them first, and the XML report of a long tape has more than a million.
class Text_View : public QAbstractScrollArea
{
    Q_OBJECT

public:
    explicit Text_View(QWidget* Parent);

    void Text_Set(std::string Text);
    QString Text() const { return QString::fromStdString(Lines.Whole()); }
    QString Selected_Text() const;

public slots:
    void Copy();
    void Select_All();

protected:
    void paintEvent(QPaintEvent* Event) override;
    void resizeEvent(QResizeEvent* Event) override;
    void changeEvent(QEvent* Event) override;
    void keyPressEvent(QKeyEvent* Event) override;
    void mousePressEvent(QMouseEvent* Event) override;
    void mouseMoveEvent(QMouseEvent* Event) override;
    void mouseReleaseEvent(QMouseEvent* Event) override;
    void mouseDoubleClickEvent(QMouseEvent* Event) override;
    void contextMenuEvent(QContextMenuEvent* Event) override;
    void timerEvent(QTimerEvent* Event) override;

    struct Place
    {
        size_t Line = 0;
        int Column = 0;

        auto operator<=>(const Place&) const = default;
    };
    std::pair<Place, Place> Selection() const { return {Anchor, Cursor}; }
    void Selection_Set(Place From, Place To);
    int Line_At(size_t Position) const { return static_cast<int>(Lines.Line_At(Position)); }

private:
    QString Line_Text(size_t Line) const;
    void Line_Lay_Out(QTextLayout& Layout) const;
    Place Place_At(QPoint Point) const;
    /// The selected columns of a line, the second past the end.
    std::pair<int, int> Selected_Columns(size_t Line, int Length) const;
    qreal Columns_Width(size_t Count) const;
    void Scroll_Ranges_Set();

    Lined_Text Lines;
    size_t Columns = 0; ///< of the longest line
    Place Anchor;
    Place Cursor;
    bool Is_Selecting = false; ///< the mouse is held down; after a double click it moves without effect
    QDeadlineTimer Third_Click;
    QBasicTimer Drag_Timer; ///< scrolls on while the mouse is held outside
};
