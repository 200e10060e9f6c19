#include "GUI/Qt/GUI_Main_ByFrame_Table.h"

#include "GUI/Qt/View_Events.h"

#include <QComboBox>
#include <QCoreApplication>
#include <QHeaderView>
#include <QKeyEvent>
#include <QScrollBar>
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
        return std::max(Visible, sizeHintForIndex(Frames->index(Frames->Row_Longest(Column), Column)).width() + 1);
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
    , Files(new QComboBox(this))
    , Frames(new Frame_Table_Model(this))
{
    Table = new Frame_Table(Frames, this);
    setFocusProxy(Table);
    auto* const Layout = new QVBoxLayout(this);
    Layout->setContentsMargins(0, 0, 0, 0);
    Layout->addWidget(Files);
    Layout->addWidget(Table);
    connect(Files, &QComboBox::currentIndexChanged, this, &GUI_Main_ByFrame_Table::Files_Changed);
}

bool GUI_Main_ByFrame_Table::event(QEvent* Event)
{
    if (Event->type() == View_Event_Refresh)
        Files_Refresh();
    else if (Event->type() == View_Event_ResetSizes)
        Table->resizeColumnsToContents();
    else
    {
        if (Event->type() == QEvent::Hide && !Event->spontaneous())
            Frames->Clear();
        return QWidget::event(Event);
    }
    Event->accept();
    return true;
}

/// The combo box reports the change, which fills the table with the frames of the first file.
void GUI_Main_ByFrame_Table::Files_Refresh()
{
    Files->clear();
    QStringList Names = QString::fromStdString(Core->File_Names_Text()).split('\n');
    Names.removeLast(); // after the last line feed
    Files->addItems(Names);
}

void GUI_Main_ByFrame_Table::Files_Changed(int File)
{
    if (File < 0)
        Frames->Clear();
    else
        Frames->Text_Set(Core->ByFrame_Table_Text(static_cast<size_t>(File)),
            QString::fromStdString(Core->Frames_Lacking_Text(static_cast<size_t>(File))));
    Table->resizeColumnsToContents();
}
