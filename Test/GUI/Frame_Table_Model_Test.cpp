/*
 * Checks how the table model turns the tab-separated text of the frame table into cells, row heads
 * and column heads. A test hands over a title line and some rows, then asks through the interface
 * of Qt's item models. Columns are counted as they are shown: the frame number is the head of its
 * row, and some fields of the text are not shown.
 */
#include "GUI/Qt/Frame_Table_Model.h"

#include <gtest/gtest.h>

namespace
{
// 29 tabs make 30 fields, the form in which the model knows a title line.
const std::string Titles = "Frame #" + std::string(29, '\t') + "0\n";

TEST(Frame_Table_Model, Cells_Are_Cleaned)
{
    // Spaces around and inside a cell are cleaned away, a letter becomes a word only in the
    // columns of a sequence, and a cell missing from a short row is empty.
    const struct
    {
        const char* Row;
        int Column;
        const char* Shown;
    } Cases[] = {
        {"       5\t00:00:00.200", 0, "00:00:00.200"},
        {"5\t\t\tR", 2, "Repeated"},
        {"5\t\t\t\t\tN", 4, "Not Sequential"},
        {"5\t\t\t\t\t\t\tR", 6, "Repeated"},
        {"5\t\t\t\t\t\t\t\tR", 7, "R"}, // no flag of a sequence
        {"5\t\t\t\t\t\t\t\t\t\t1\t\t\t\t\t\t\t\t\t\t  1.85% (      30 \"2\" errors )", 9, "1.85% (30 \"2\" errors )"},
        {"5\t\t", 14, ""},
        {"", 0, ""},
    };
    for (const auto& Case : Cases)
    {
        Frame_Table_Model Model;
        Model.Text_Set(Titles + Case.Row + "\n");
        ASSERT_EQ(Model.rowCount(), 1);
        ASSERT_EQ(Model.columnCount(), 15);
        EXPECT_EQ(Model.index(0, Case.Column).data().toString().toStdString(), Case.Shown) << Case.Row;
    }
}

TEST(Frame_Table_Model, Rows_Are_Headed_By_Their_Frame)
{
    Frame_Table_Model Model;
    Model.Text_Set(Titles + "       5\tx\n  216000\n");
    EXPECT_EQ(Model.headerData(0, Qt::Vertical).toString(), "       5");
    EXPECT_EQ(Model.headerData(1, Qt::Vertical).toString(), "  216000");
    // The titles above lack this name, so it comes from the model.
    EXPECT_EQ(Model.headerData(9, Qt::Horizontal).toString(), "Video error concealment");
}

TEST(Frame_Table_Model, The_Widest_Text_Is_Found_As_It_Is_Shown)
{
    const struct
    {
        int Column;
        std::vector<std::string> Cells;
        // The row number of the widest cell: "Not Sequential" in row 2 beats "Repeated".
        int Widest;
    } Cases[] = {
        {6, {" ", "R", "N", "R"}, 2}, // shown as words
        {6, {" ", "R", " "}, 1},
        {9, {"  5.00% (       1 \"A\" errors)", " 20.74% (     336 \"A\" errors)"}, 1},
        {1, {"10:00:00:00", "XX:XX:XX:XX", "10:00:00:02"}, 1},
    };
    for (const auto& Case : Cases)
    {
        std::string Text = Titles;
        // Column 0 is field 1 of the text, but ten fields before column 9 are not shown, so that
        // one is field 20.
        for (const std::string& Cell : Case.Cells)
            Text += "5" + std::string(Case.Column + (Case.Column < 9 ? 1 : 11), '\t') + Cell + "\tS\n";
        Frame_Table_Model Model;
        Model.Text_Set(Text);
        EXPECT_EQ(Model.Row_Widest(Case.Column), Case.Widest) << Case.Cells[1];
    }
}

TEST(Frame_Table_Model, A_File_Without_Titles_Has_A_Single_Cell)
{
    // The last text has enough fields for 15 columns, but no title line.
    for (const char* const Text : {"", "\n", "\n       0\tx\n", "1\t2\t3\t4\t5\t6\t7\t8\t9\t10\t11\t12\t13\t14\t15\n"})
    {
        Frame_Table_Model Model;
        Model.Text_Set(Text, "This file could not be read.");
        ASSERT_EQ(Model.rowCount(), 1);
        ASSERT_EQ(Model.columnCount(), 1);
        EXPECT_EQ(Model.index(0, 0).data().toString(), "This file could not be read.");
        Model.Clear();
        EXPECT_EQ(Model.rowCount(), 0);
        EXPECT_EQ(Model.columnCount(), 0);
    }
}
}
