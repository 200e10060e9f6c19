#pragma once

#include "GUI/Qt/Lined_Text.h"

#include <QAbstractTableModel>

/// The frames of one file for a table view. The core's text is kept as it is and its cells are cut out when they are
/// shown: a tape of two hours has 216,000 rows.
class Frame_Table_Model : public QAbstractTableModel
{
public:
    using QAbstractTableModel::QAbstractTableModel;

    /// A line of column titles, then a line for each frame; cells are separated by TABs.
    /// Without titles a single cell says what is lacking.
    void Text_Set(std::string Text, const QString& Lacking = {});
    void Clear();

    int Frame_Count() const { return Has_Dv_Track ? rowCount() : 0; }
    int64_t Frame(int Row) const; ///< its number

    /// The row with the widest text of a column: laying out every row would take seconds.
    int Row_Widest(int Column) const;

    int rowCount(const QModelIndex& Parent = {}) const override;
    int columnCount(const QModelIndex& Parent = {}) const override;
    QVariant data(const QModelIndex& Index, int Role = Qt::DisplayRole) const override;
    QVariant headerData(int Section, Qt::Orientation Orientation, int Role = Qt::DisplayRole) const override;
    Qt::ItemFlags flags(const QModelIndex& Index) const override;

private:
    struct Widest_Cell
    {
        int Width = 0;
        int Row = 0;
    };

    void Widest_Find();
    std::string_view Cell(int Row, size_t Position) const;
    QString Frame_Cell_Text(const QModelIndex& Index) const;

    Lined_Text Lines;
    std::vector<Widest_Cell> Widest; ///< of each cell position
    int Column_Count = 0;
    bool Has_Dv_Track = false;
    QString Lacking_Text;
};
