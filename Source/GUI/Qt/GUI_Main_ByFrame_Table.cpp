#include "GUI/Qt/GUI_Main_ByFrame_Table.h"

#include "GUI/Qt/View_Events.h"

#include <QAbstractItemView>
#include <QComboBox>
#include <QCoreApplication>
#include <QHeaderView>
#include <QKeyEvent>
#include <QLabel>
#include <QRegularExpression>
#include <QScrollBar>
#include <QStylePainter>
#include <QStyledItemDelegate>
#include <QTableView>
#include <QVBoxLayout>

namespace
{
/// The cells are disabled, but they are there to be read: they are painted like enabled ones.
class Legible_Delegate : public QStyledItemDelegate
{
public:
    using QStyledItemDelegate::QStyledItemDelegate;

protected:
    void initStyleOption(QStyleOptionViewItem* Option, const QModelIndex& Index) const override
    {
        QStyledItemDelegate::initStyleOption(Option, Index);
        Option->state |= QStyle::State_Enabled;
    }
};

/// Paths differ at their end, so they are cut on the left.
class Path_Box : public QComboBox
{
public:
    explicit Path_Box(QWidget* Parent)
        : QComboBox(Parent)
    {
        setSizeAdjustPolicy(AdjustToMinimumContentsLengthWithIcon); // a long path widens no window
        setItemDelegate(new QStyledItemDelegate(this));             // that of some styles cuts nothing
        view()->setTextElideMode(Qt::ElideLeft);
    }

    void showPopup() override
    {
        view()->window()->setMaximumWidth(width()); // else as wide as its longest path
        QComboBox::showPopup();
    }

    /// Who has chosen a file reads it next: the keys must not choose another one.
    void hidePopup() override
    {
        const bool Was_Open = view()->isVisible();
        QComboBox::hidePopup();
        if (Was_Open)
            parentWidget()->setFocus();
    }

protected:
    void wheelEvent(QWheelEvent* Event) override { Event->ignore(); }

    void paintEvent(QPaintEvent*) override
    {
        QStylePainter Painter(this);
        QStyleOptionComboBox Option;
        initStyleOption(&Option);
        Painter.drawComplexControl(QStyle::CC_ComboBox, Option);
        const QRect Field = style()->subControlRect(QStyle::CC_ComboBox, &Option, QStyle::SC_ComboBoxEditField, this);
        Option.currentText = fontMetrics().elidedText(Option.currentText, Qt::ElideLeft, Field.width() - 2);
        Painter.drawControl(QStyle::CE_ComboBoxLabel, Option);
    }
};

/// HTML, which is wrapped. Long words get zero-width spaces, else the screen's edge would cut them off.
QString Path_Tip(QString Path)
{
    static const QRegularExpression Word_Part(R"((\S{50})(?!\pM))");
    Path.replace(Word_Part, "\\1\u200B");
    return "<p style=\"white-space: pre-wrap\">" + Path.toHtmlEscaped() + "</p>";
}

class Frame_Table : public QTableView
{
public:
    Frame_Table(Frame_Table_Model* Model, QWidget* Parent)
        : QTableView(Parent)
        , Frames(Model)
    {
        setModel(Model);
        setWordWrap(false);
        setHorizontalScrollMode(ScrollPerPixel);
        horizontalHeader()->setResizeContentsPrecision(0);
        horizontalHeader()->setDefaultAlignment(Qt::AlignLeft | Qt::AlignVCenter);
        verticalHeader()->setResizeContentsPrecision(0);
        // Every row is a line high: nothing has to be measured for them.
        verticalHeader()->setSectionResizeMode(QHeaderView::Fixed);
        verticalHeader()->setDefaultSectionSize(fontMetrics().height() + 6);
        verticalHeader()->setDefaultAlignment(Qt::AlignRight | Qt::AlignVCenter);
        setItemDelegate(new Legible_Delegate(this));
        setTabKeyNavigation(false); // else the key never leaves the table
    }

protected:
    int sizeHintForColumn(int Column) const override
    {
        const int Visible = QTableView::sizeHintForColumn(Column);
        if (!Frames->rowCount())
            return Visible;
        return std::max(Visible, sizeHintForIndex(Frames->index(Frames->Row_Widest(Column), Column)).width() + 1);
    }

    // Styles mark the focus at the current cell, but here the keys make none the current one.
    bool event(QEvent* Event) override
    {
        const bool Is_Handled = QTableView::event(Event);
        if (Event->type() != QEvent::Paint)
            return Is_Handled;
        QStyleOptionFrame Frame;
        initStyleOption(&Frame);
        if (Frame.state.testFlags(QStyle::State_HasFocus | QStyle::State_KeyboardFocusChange))
            QStylePainter(this).drawPrimitive(QStyle::PE_FrameLineEdit, Frame);
        return Is_Handled;
    }

    // The cells can't be selected, so the keys scroll.
    void keyPressEvent(QKeyEvent* Event) override
    {
        if (Event->key() == Qt::Key_Home || Event->key() == Qt::Key_End)
            QCoreApplication::sendEvent(verticalScrollBar(), Event);
        else
            QAbstractScrollArea::keyPressEvent(Event);
    }

private:
    Frame_Table_Model* Frames;
};
}

GUI_Main_ByFrame_Table::GUI_Main_ByFrame_Table(Analysis_Core* Analysis, QWidget* Parent)
    : QWidget(Parent)
    , Core(Analysis)
    , Files(new Path_Box(this))
    , Warnings(new QLabel(this))
    , Frames(new Frame_Table_Model(this))
{
    Table = new Frame_Table(Frames, this);
    Warnings->setTextFormat(Qt::PlainText);
    Warnings->setWordWrap(true);
    auto* const Layout = new QVBoxLayout(this);
    Layout->setContentsMargins(0, 0, 0, 0);
    Layout->addWidget(Files);
    Layout->addWidget(Warnings);
    Layout->addWidget(Table);
    connect(Files, &QComboBox::currentIndexChanged, this, &GUI_Main_ByFrame_Table::Files_Changed);
}

bool GUI_Main_ByFrame_Table::event(QEvent* Event)
{
    if (Event->type() == View_Event_Rewind)
        Is_List_Old = true;
    if (Window_Event_Handle(*Event))
        return true;
    if (Event->type() != View_Event_ResetSizes)
        return QWidget::event(Event);
    Table->resizeColumnsToContents();
    Event->accept();
    return true;
}

QAbstractScrollArea& GUI_Main_ByFrame_Table::Scroll_Area()
{
    return *Table;
}

/// With a focus proxy the Tab key would pass over the list of files.
void GUI_Main_ByFrame_Table::focusInEvent(QFocusEvent*)
{
    Table->setFocus();
}

void GUI_Main_ByFrame_Table::Content_Make(bool Is_Growing)
{
    const bool Has_Frames = Files->count() != 0;
    Files_Add();
    if (!Is_Growing || !Has_Frames)
        Frames_Show(Files->currentIndex());
}

/// Those that were read since the last time.
void GUI_Main_ByFrame_Table::Files_Add()
{
    const QSignalBlocker Blocker(Files);
    if (std::exchange(Is_List_Old, false))
        Files->clear();
    const QStringList Names = QString::fromStdString(Core->File_Names_Text()).split('\n');
    for (int File = Files->count(); File < Names.size() - 1; File++) // nothing follows the last line feed
    {
        Files->addItem(Names[File]);
        Files->setItemData(File, Path_Tip(Names[File]), Qt::ToolTipRole);
    }
}

/// Else the first faults of another tape could lie above the view.
void GUI_Main_ByFrame_Table::Files_Changed(int File)
{
    Frames_Show(File);
    Place_Forget();
}

void GUI_Main_ByFrame_Table::Frames_Show(int File)
{
    Files->setToolTip(Files->currentData(Qt::ToolTipRole).toString());
    QStringList Texts;
    if (File < 0)
        Frames->Clear();
    else
    {
        const std::string Lacking = Core->Frames_Lacking_Text(static_cast<size_t>(File));
        Frames->Text_Set(Core->ByFrame_Table_Text(static_cast<size_t>(File)), QString::fromStdString(Lacking));
        for (const std::string& Text : Core->Warning_Texts(static_cast<size_t>(File), Lacking))
            Texts += QString::fromStdString(Text);
    }
    Warnings_Show(Texts.join('\n'));
    Table->resizeColumnsToContents();
    Table->doItemsLayout(); // else the scroll bars know of it later
}

void GUI_Main_ByFrame_Table::Warnings_Show(const QString& Text)
{
    Warnings->setText(Text);
    Warnings->setVisible(!Text.isEmpty());
    Table->setAccessibleDescription(Text); // screen readers pass over what takes no focus
}
