/*
 * Turns the core's TAB-separated text into a table model without splitting it up. Text_Set stores
 * the text, goes through it once to find the widest cell of each position, and derives the column
 * count from the title line. Later calls of data and headerData cut single cells out of the stored
 * lines. Positions count the cells of a line, columns count what is shown, and Cell_Position leads
 * from one to the other; row r is line r + 1. If the title line has too few cells, the model is
 * one cell that shows Lacking_Text.
 */
#include "GUI/Qt/Frame_Table_Model.h"

#include "Core/Frame_Row.h"

#include <QCoreApplication>
#include <QFontMetricsF>

#include <algorithm>
#include <array>
#include <iterator>

namespace
{
constexpr const char* Titles[] = {
    QT_TRANSLATE_NOOP("Frame_Table_Model", "Absolute time"),
    QT_TRANSLATE_NOOP("Frame_Table_Model", "DV timecode"),
    QT_TRANSLATE_NOOP("Frame_Table_Model", "DV timecode info"),
    QT_TRANSLATE_NOOP("Frame_Table_Model", "Rec. date/time"),
    QT_TRANSLATE_NOOP("Frame_Table_Model", "Rec. date/time info"),
    QT_TRANSLATE_NOOP("Frame_Table_Model", "Arb bits"),
    QT_TRANSLATE_NOOP("Frame_Table_Model", "Arb bits info"),
    QT_TRANSLATE_NOOP("Frame_Table_Model", "Start"),
    QT_TRANSLATE_NOOP("Frame_Table_Model", "End"),
}; // and a column for each error
constexpr int Title_Count = std::size(Titles);

/// The frame number, which heads the row, the error digits, whose comments say more, and the comments of no error.
constexpr size_t Cells_Not_Shown = 1 + DvDif_Error_Columns + (DvDif_Error_Columns - DvDif_Error_Count);

// Column 0 is position 1, after the frame number. With nine titles, column 8 is position 9, while
// column 9, the first error, is 10 + DvDif_Error_Columns, past the digits.
constexpr size_t Cell_Position(int Column)
{
    return static_cast<size_t>(Column) + 1 + (Column < Title_Count ? 0 : DvDif_Error_Columns);
}

QString Title(int Column)
{
    // Wraps to a huge value for the columns before the errors, so it may be used only once Column
    // is known to be at least Title_Count.
    const size_t Error = static_cast<size_t>(Column - Title_Count);
    if (Column >= Title_Count && Error >= DvDif_Error_Count)
        return {};
    return QCoreApplication::translate(
        "Frame_Table_Model", Column < Title_Count ? Titles[Column] : DvDif_Errors[Error].Column);
}

/// What is shown for the letter of a flag; empty for any other cell.
constexpr std::string_view Flag_Words(size_t Position, std::string_view Cell)
{
    // Only these positions hold flags; an "N" or "R" elsewhere is left as it is.
    const bool Is_Flag = Position == Column_Timecode_Flag || Position == Column_Rec_Flag || Position == Column_Arb_Flag;
    if (Is_Flag && Cell == "R")
        return QT_TRANSLATE_NOOP("Frame_Table_Model", "Repeated");
    if (Is_Flag && Cell == "N")
        return QT_TRANSLATE_NOOP("Frame_Table_Model", "Not Sequential");
    return {};
}

QString Qt_Text(std::string_view Text)
{
    return QString::fromUtf8(Text.data(), static_cast<qsizetype>(Text.size()));
}

/// How wide texts are in a table, by the width of each character.
class Text_Measure
{
public:
    Text_Measure()
    {
        const QFontMetricsF Metrics{QFont()};
        // The table is indexed by byte, not by decoded character. The sums only rank the cells:
        // the view lays out the winning row itself to get the real width.
        for (size_t Char = 0; Char < Widths.size(); Char++)
            Widths[Char] = qRound(Unit * Metrics.horizontalAdvance(QChar(static_cast<char16_t>(Char))));
    }

    /// Without the blanks that align the numbers, which aren't shown.
    int Width(std::string_view Text) const
    {
        int Sum = 0;
        // Starts as a blank so that leading blanks are skipped: "  12 (  3)" counts as wide as "12
        // (3)", which is how Frame_Cell_Text shows it.
        char Before = ' ';
        for (const char Char : Text)
        {
            if (Char != ' ' || (Before != ' ' && Before != '('))
                Sum += Widths[static_cast<unsigned char>(Char)];
            Before = Char;
        }
        return Sum;
    }

private:
    static constexpr int Unit = 64; ///< of a pixel: whole numbers are added faster

    std::array<int, 256> Widths;
};

/// Calls Use(position, cell) for each cell of a line, as long as it answers true.
template<class Function>
void Cells_Use(std::string_view Line, Function Use)
{
    for (size_t Position = 0;; Position++)
    {
        const size_t End = Line.find('\t');
        // The last cell is handed out before the end is tested, so an empty line still gives one
        // empty cell.
        if (!Use(Position, Line.substr(0, End)) || End == Line.npos)
            return;
        Line.remove_prefix(End + 1);
    }
}
}

void Frame_Table_Model::Text_Set(std::string Text, const QString& Lacking)
{
    // The text and both counts change between begin and end of the reset, so that no view keeps
    // indexes into the old rows.
    beginResetModel();
    Lacking_Text = Lacking;
    Lines = Lined_Text(std::move(Text));
    // Needs the new Lines, and leaves one entry in Widest for each cell of the title line; the
    // counts below rely on that.
    Widest_Find();
    const size_t Cell_Count = Widest.size();
    // Must be strictly more: the subtraction below is unsigned, and at least one column has to
    // remain.
    Has_Dv_Track = Cell_Count > Cells_Not_Shown;
    Column_Count = Has_Dv_Track ? static_cast<int>(Cell_Count - Cells_Not_Shown) : 1;
    endResetModel();
}

void Frame_Table_Model::Clear()
{
    beginResetModel();
    Lines = {};
    // With no columns rowCount answers 0 before it looks at Has_Dv_Track, which stays as it was.
    Column_Count = 0;
    endResetModel();
}

void Frame_Table_Model::Widest_Find()
{
    Widest.clear();
    if (!Lines.Count())
        return;
    // Made once for each text, so fonts are asked for 256 widths and not for every cell.
    const Text_Measure Measure;
    Widest.resize(static_cast<size_t>(std::ranges::count(Lines.Line(0), '\t')) + 1);
    for (size_t Number = 1; Number < Lines.Count(); Number++)
        Cells_Use(Lines.Line(Number), [&](size_t Position, std::string_view Found) {
            // A line may have more cells than the title line; those have no entry and end the
            // search in it.
            if (Position >= Widest.size())
                return false;
            const std::string_view Words = Flag_Words(Position, Found);
            const int Width = Measure.Width(Words.empty() ? Found : Words);
            // The first of equally wide cells wins, and a column of empty cells keeps row 0.
            if (Width > Widest[Position].Width)
                Widest[Position] = {Width, static_cast<int>(Number - 1)};
            return true;
        });
}

std::string_view Frame_Table_Model::Cell(int Row, size_t Position) const
{
    std::string_view Result;
    Cells_Use(Lines.Line(static_cast<size_t>(Row) + 1), [&](size_t Found_Position, std::string_view Found) {
        if (Found_Position == Position)
            Result = Found;
        // Stops at the wanted cell. A line that ends before it gives an empty result.
        return Found_Position < Position;
    });
    return Result;
}

int Frame_Table_Model::Row_Widest(int Column) const
{
    return Has_Dv_Track ? Widest[Cell_Position(Column)].Row : 0;
}

int64_t Frame_Table_Model::Frame(int Row) const
{
    // The number is read from the line, not derived from the row; a cell that isn't a number gives
    // 0.
    return Qt_Text(Cell(Row, 0)).toLongLong();
}

int Frame_Table_Model::rowCount(const QModelIndex& Parent) const
{
    // Cells have no children, so a valid parent has no rows.
    if (Parent.isValid() || !Column_Count)
        return 0;
    return Has_Dv_Track ? static_cast<int>(Lines.Count() - 1) : 1;
}

int Frame_Table_Model::columnCount(const QModelIndex& Parent) const
{
    return Parent.isValid() ? 0 : Column_Count;
}

QString Frame_Table_Model::Frame_Cell_Text(const QModelIndex& Index) const
{
    const size_t Position = Cell_Position(Index.column());
    const std::string_view Found = Cell(Index.row(), Position);
    // The words are a whole string literal, so their data ends with the zero that translate needs.
    if (const std::string_view Words = Flag_Words(Position, Found); !Words.empty())
        return QCoreApplication::translate("Frame_Table_Model", Words.data());
    // Once simplified has shrunk each run of blanks to one, a single replacement is enough after a
    // parenthesis.
    return Qt_Text(Found).simplified().replace("( ", "(");
}

QVariant Frame_Table_Model::data(const QModelIndex& Index, int Role) const
{
    if (!Index.isValid() || Role != Qt::DisplayRole)
        return {};
    return Has_Dv_Track ? Frame_Cell_Text(Index) : Lacking_Text;
}

QVariant Frame_Table_Model::headerData(int Section, Qt::Orientation Orientation, int Role) const
{
    if (Role != Qt::DisplayRole)
        return {};
    if (!Has_Dv_Track)
        return QString();
    // The frame number at position 0 is shown only here, as no column leads to it.
    if (Orientation == Qt::Vertical)
        return Qt_Text(Cell(Section, 0));
    return Title(Section);
}

Qt::ItemFlags Frame_Table_Model::flags(const QModelIndex& Index) const
{
    // Disabled cells can't be selected or made current by the user. Legible_Delegate in the view
    // still paints them like enabled ones.
    return QAbstractTableModel::flags(Index) & ~Qt::ItemIsEnabled;
}
