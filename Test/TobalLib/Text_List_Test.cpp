/*
 * Checks how delimited text becomes lists, tables and lookups, and how lists and tables are joined
 * into text again. A list splits one line into items, and a table splits text into rows that are
 * lists and share its delimiters. The keyed table and the dictionary load lines of the same kind
 * but answer by the first field. Delimiters and quotes are settings of the object, so they must be
 * in place before a split or join that depends on them.
 */
#include "TobalLib/Text_Dictionary.h"
#include "TobalLib/Text_Keyed_Table.h"
#include "TobalLib/Text_Table.h"

#include <gtest/gtest.h>

namespace
{
using Items = std::vector<Text_String>;

// Copies the rows into plain vectors, so that a comparison looks at the cells and not at the
// delimiters.
std::vector<Items> Rows_Of(const Text_Table& Table)
{
    return {Table.begin(), Table.end()};
}
}

TEST(Text_List, Joined_And_Split_Again)
{
    struct Join_Case
    {
        Items Texts;
        std::u16string Delimiter, Quote, Joined;
    };
    // Each case must survive both directions. An item is quoted when it holds the delimiter, the
    // quote or a line break, and a quote inside it is doubled: d'e becomes 'd''e'. With the
    // delimiter " / ", c/d stays bare because the whole delimiter does not occur in it.
    const Join_Case Cases[] = {
        {{u"a", u"b;c", u"d'e", u"x"}, u";", u"'", u"a;'b;c';'d''e';x"},
        {{u"a", u"b;c", u"d\"e", u"x"}, u";", u"\"", u"a;\"b;c\";\"d\"\"e\";x"},
        {{u"a\nb", u"c"}, u";", u"\"", u"\"a\nb\";c"},
        {{u"", u"a"}, u";", u"\"", u";a"},
        {{u"\"", u"a"}, u";", u"\"", u"\"\"\"\";a"},
        {{u"say \"yes\"", u"a / b", u"c/d"}, u" / ", u"\"", u"\"say \"\"yes\"\"\" / \"a / b\" / c/d"},
        {{u"a\"b", u"c"}, u";", u"", u"a\"b;c"},
    };
    for (const auto& Case : Cases)
    {
        Text_List List;
        List.Delimiter = Case.Delimiter;
        List.Quote = Case.Quote;
        List.Text_Split(Case.Joined);
        EXPECT_EQ(Items(List), Case.Texts) << Text_String(Case.Joined).Utf8_Encode();
        EXPECT_EQ(List.Text_Join(), Case.Joined) << List.Text_Join().Utf8_Encode();
    }
    // Empty items at the end are dropped when joining, so such lists do not come back whole from a
    // split.
    EXPECT_EQ((Text_List{u"a", u"", u""}.Text_Join()), u"a");
    EXPECT_EQ((Text_List{u"", u""}.Text_Join()), u"");
}

TEST(Text_List, Odd_Texts_Are_Split)
{
    // A delimiter ends an item and does not open another, so "a;" gives one item and "a;;" gives
    // two. An unclosed quote takes everything up to the end.
    const std::pair<std::u16string, Items> Cases[] = {
        {u"", {}}, {u";", {u""}}, {u"a;", {u"a"}}, {u"a;;", {u"a", u""}}, {u"a\"\"b", {u"a\"b"}},
        {u"\"\";x", {u"", u"x"}}, {u"\"open;x", {u"open;x"}},
        {u"\"a\"bc;d", {u"a", u"c", u"d"}}, // what follows the quote is skipped
    };
    for (const auto& [Text, Expected] : Cases)
        EXPECT_EQ(Items(Text_List(Text)), Expected) << Text_String(Text).Utf8_Encode();
}

TEST(Text_List, Assignment_Keeps_The_Settings_And_A_Copy_Takes_Them)
{
    Text_List List = {u"a", u"b"};
    List.Delimiter = u"/";
    EXPECT_EQ(Text_List(List).Text_Join(), u"a/b");

    Text_List Assigned;
    Assigned.Delimiter = u",";
    Assigned = List;
    EXPECT_EQ(Assigned.Text_Join(), u"a,b");
}

TEST(Text_List, Items_Are_Set_And_Found)
{
    Text_List List = {u"a text too long for the short form"};
    // The argument refers to an item of the list that is about to grow. Growing can move the
    // items, so the text must be taken over before the old storage goes.
    List.Item_Set(List[0], 3);
    EXPECT_EQ(Items(List), (Items{u"a text too long for the short form", u"", u"", List[0]}));
    List.Item_Set(u"x", Text_None);
    EXPECT_EQ(List.size(), 4u);
    EXPECT_EQ(List.Item_Read(4), u"");
    // With IN, part of an item is enough and case is ignored. Without an operator the whole item
    // must match.
    EXPECT_EQ(List.Item_Find(u"TOO", u"IN"), 0u);
    EXPECT_EQ(List.Item_Find(u"TOO"), Text_None);
}

TEST(Text_Table, Texts_Are_Split_Into_Rows)
{
    // In a\rb\r\nc the lone \r ends the first row and two units are skipped, which swallows the b.
    // The \r\n that follows then ends an empty row.
    const std::pair<std::u16string, std::vector<Items>> Cases[] = {
        {u"", {}},
        {u"a;b\r\nc;d", {{u"a", u"b"}, {u"c", u"d"}}},
        {u"a;b\r\nc;d\r\n", {{u"a", u"b"}, {u"c", u"d"}}},
        {u"a\r\n\r\nb", {{u"a"}, {}, {u"b"}}},
        {u"a;\"b\r\nc\"\r\nd", {{u"a", u"b\r\nc"}, {u"d"}}},
        {u"a\rb\r\nc", {{u"a"}, {}, {u"c"}}}, // only the first unit of the delimiter is compared
        {u"\"\"\"\"\r\n\"\"\r\nc", {{u"\""}, {u""}, {u"c"}}},
        {u"a\r", {{u"a\r"}}},
    };
    for (const auto& [Text, Expected] : Cases)
        EXPECT_EQ(Rows_Of(Text_Table(Text)), Expected) << Text_String(Text).Utf8_Encode();
}

TEST(Text_Table, Every_Row_Carries_The_Settings)
{
    EXPECT_EQ(Text_Table(u"a;b\r\nc;d\r\n\r\n").Text_Join(), u"a;b\r\nc;d");
    Text_Table Table(u"a;b\r\nc;d");
    // Level 0 separates rows and level 1 separates cells. The new delimiters must reach the rows
    // already split as well as those appended or grown later.
    Table.Delimiter_Set(0, u"\n");
    Table.Delimiter_Set(1, u",");
    Table.Row_Append(Text_List(u"e;f"));
    Table.Cell_At_Grow(3, 1) = u"g";
    EXPECT_EQ(Table.Text_Join(), u"a,b\nc,d\ne,f\n,g");

    Text_Table Assigned;
    // Assignment takes the cells but leaves the target its own delimiters, while the copy
    // construction below takes both.
    Assigned = Table;
    EXPECT_EQ(Assigned.Text_Join(), u"a;b\r\nc;d\r\ne;f\r\n;g");
    EXPECT_EQ(Text_Table(Table).Text_Join(), Table.Text_Join());
}

TEST(Text_Table, Cells_Are_Read_And_Grow)
{
    Text_Table Table;
    EXPECT_EQ(Table.Cell_Read(3, 0), u"");
    EXPECT_TRUE(Table.empty());
    Table.Cell_At_Grow(3, 1) = u"x";
    EXPECT_EQ(Rows_Of(Table), (std::vector<Items>{{}, {}, {}, {u"", u"x"}}));
    // The first call finds no row with this key and appends one, with the key in cell 0. The
    // second call finds that row again.
    Table.Cell_By_Key_Grow(u"Key", 2) = u"y";
    Table.Cell_By_Key_Grow(u"Key", 1) = u"z";
    EXPECT_EQ(Table.Row_Text_Join(4), u"Key;z;y");
    EXPECT_EQ(Table.Row_Text_Join(5), u"");
    EXPECT_EQ(Table.Row_Find(u"x", 1), 3u);
    EXPECT_EQ(Table.Row_Find(u"X", 1), Text_None);
}

TEST(Text_Keyed_Table, Fields_Of_The_First_Entry_Answer)
{
    Text_Keyed_Table Table;
    Table.Text_Load(u"a;b;c\n"
                    u"k;first;;V\n"
                    u"no field\n"
                    u"\n"
                    u"k;second;;A\r\n"
                    u"k;third;;T\n"
                    u"k;fourth;;A\n"
                    u"v;video;;V\n"
                    u"w;audio;;A");
    // The line without a delimiter and the blank line are not stored, which leaves 7 of 9. Lines
    // end at \n alone, so a \r stays in the last field.
    EXPECT_EQ(Table.size(), 7u);
    EXPECT_EQ(Table.Field_Get(u"a", 2), u"c");
    EXPECT_EQ(Table.Field_Get(u"a", 3), u"");
    EXPECT_EQ(Table.Field_Get(u"b", 0), u"");
    EXPECT_EQ(Table.Field_Get(u"k", 1), u"first");

    EXPECT_EQ(Table.Field_Get_If(u"k", 1, u"V"), u"first");
    // The condition is compared with field 3. The first entry of k holds V there, so the second
    // one, with its \r, answers.
    EXPECT_EQ(Table.Field_Get_If(u"k", 1, u"A\r"), u"second");
    EXPECT_EQ(Table.Field_Get_If(u"k", 1, u"T"), u""); // a third entry is never reached
    EXPECT_EQ(Table.Field_Get_If(u"v", 1, u"A"), u""); // nor one of another key
    EXPECT_EQ(Table.Field_Get_If(u"k", 4, u"V"), u"");

    Table.Text_Load(u"");
    EXPECT_TRUE(Table.empty());
}

TEST(Text_Dictionary, An_Absent_Key_Is_Its_Own_Value)
{
    Text_Dictionary Dictionary;
    // Only the first delimiter splits a line, so a has the value b;c. Of two lines with the same
    // key the later one wins, and the line without a delimiter is not stored.
    Dictionary.Text_Load(u"a;b;c\nk;\nline\nd;x\r\na2;1\na2;2");
    const std::pair<Text_String, std::u16string> Cases[] = {
        {u"a", u"b;c"}, {u"k", u""}, {u"d", u"x\r"}, {u"a2", u"2"}, {u"line", u"line"}};
    EXPECT_EQ(Dictionary.size(), 4u);
    for (const auto& [Key, Value] : Cases)
        EXPECT_EQ(Dictionary.Value_Get(Key), Value) << Key.Utf8_Encode();
    // Asking for the absent key must not have added it.
    EXPECT_EQ(Dictionary.size(), 4u);
}
