/*
 * Feeds EIA-608 caption codes to a new parser for each case, one pair at a time, and compares what
 * is left in the displayed memory and in the text memory. A table holds the pairs with both
 * expected results. Rows_Show turns a memory into one line for each row that isn't blank, so an
 * empty expected text means an empty memory.
 */
#include "KeruloLib/Video/Caption/File_Eia608.h"

#include <gtest/gtest.h>

namespace
{
/// The rows of a memory that hold something: "14:Hello".
std::string Rows_Show(const File_Eia608::Memory& Memory)
{
    std::string Text;
    for (size_t Row = 0; Row < Memory.size(); Row++)
    {
        Text_String Line;
        for (const File_Eia608::Cell& Cell : Memory[Row])
            Line += Cell.Char;
        // Blanks at the left stay, so the expected texts also tell in which column a row begins.
        if (!Line.Right_Strip(u' ').empty())
            Text += Text_String::Number_Make(Row).Utf8_Encode() + ":" + Line.Utf8_Encode() + "\n";
    }
    return Text;
}
}

TEST(File_Eia608, Pairs_Fill_The_Memories)
{
    // A control pair is sent twice.
    const std::string Direct = "\x14\x29\x14\x29";
    const std::string Roll_2 = "\x14\x25\x14\x25";
    const std::string Return = "\x14\x2D\x14\x2D";
    const std::string Swap = "\x14\x2F\x14\x2F";
    // Two cases traced: with a window of two rows, each return moves row 14 up to 13 and row 13
    // out, so Hi, yo, us ends as yo above us. Of 34 digits the last three all land in column 31,
    // where the final 3 remains.
    const struct
    {
        std::string Pairs;
        const char* Displayed;
        const char* Text = "";
    } Cases[] = {
        {"Hi", ""}, // not synchronised
        {Direct + "Hi", "14:Hi\n"},
        {Direct + "\xC8\xE9", "14:Hi\n"}, // with parity
        {Direct + "a)", "14:a)\n"},
        {Direct + "x)", "14:x)\n"},
        {"\x14\x29"
         "x)Hi",
            "14:Hi\n"}, // taken for the repetition
        {Direct + "A=*\\", "14:A\xC3\xA1\xC3\xA9\n"},
        {Direct + "\x11\x60\x11\x60"
                  "Hi",
            "1:Hi\n"},
        {Direct + "\x1A\x54\x1A\x54"
                  "Hi",
            "2:        Hi\n"},
        {Direct + "\x11\x37\x11\x37\x12\x2B\x12\x2B\x13\x3A\x13\x3A", "14:\xE2\x99\xAA"
                                                                      "CO\n"},
        {Direct + "Hi\x17\x23\x17\x23you!\x14\x21\x14\x21", "14:Hi   you\n"},
        {Direct + "Hi" + Return, ""}, // without a roll-up window
        {Roll_2 + "Hi" + Return + "yo", "13:Hi\n14:yo\n"},
        {Roll_2 + "Hi" + Return + "yo" + Return + "us", "13:yo\n14:us\n"},
        {"\x14\x20\x14\x20"
         "Hi",
            ""},
        {"\x14\x20\x14\x20"
         "Hi" + Swap,
            "14:Hi\n"},
        {"\x14\x20\x14\x20"
         "Hi" + Swap +
                "yo" + Swap,
            "14:  yo\n"},
        {Direct + "Hi\x1C\x2C\x1C\x2C", ""},
        {"\x14\x2A\x14\x2A"
         "Hi" + Return +
                "yo",
            "", "13:Hi\n14:yo\n"},
        {Direct + "Hi\x05\x01"
                  "yo\x0F\x1D"
                  "us",
            "14:Hius\n"}, // extended data services
        {Direct + "0123456789012345678901234567890123", "14:01234567890123456789012345678903\n"},
    };
    for (const auto& Case : Cases)
    {
        Library_Settings::Get().Defaults_Set();
        Library_Settings::Get().Setting_Apply(u"ParseSpeed", u"1");
        Analysis_Settings Settings;
        File_Eia608 Parser;
        Parser.Stream_Tables_Attach(&Settings);
        Parser.Input_Open();
        // The length has to be even: an odd one would send the string's closing zero as the second
        // byte.
        for (size_t Pos = 0; Pos < Case.Pairs.size(); Pos += 2)
            Parser.Input_Feed(reinterpret_cast<const uint8_t*>(&Case.Pairs[Pos]), 2);
        SCOPED_TRACE(&Case - Cases);
        EXPECT_EQ(Rows_Show(Parser.Displayed_Read()), Case.Displayed);
        EXPECT_EQ(Rows_Show(Parser.Text_Read()), Case.Text);
        // One text stream if something was filled in, otherwise none.
        EXPECT_EQ(Parser.Stream_Count_Query(Stream_Kind::Text), Parser.Is_Filled());
    }
}
