/*
 * Checks the tables that are built into the library as text. The assertions hold chosen field
 * numbers at compile time, so a row that moves stops the build before a test can run. The first
 * test compares the length of the field tables with their constants, and the second looks for rows
 * whose characters are easily lost on the way into the program.
 */
#include "KeruloLib/Settings/Field_Constants.h"
#include "KeruloLib/Settings/Tables.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <string>

// Callers and stored reports know the fields by number: a row that moves breaks them.
static_assert(static_cast<size_t>(General_FileSize) == 71);
static_assert(static_cast<size_t>(General_StreamSize) == 99);
static_assert(static_cast<size_t>(General_EPG_Positions_End) == 266);
static_assert(static_cast<size_t>(Video_FrameRate) == 107);
static_assert(static_cast<size_t>(Video_StreamSize) == 143);
static_assert(static_cast<size_t>(Video_BufferSize) == 172);
static_assert(static_cast<size_t>(Audio_Channel_s_) == 72);
static_assert(static_cast<size_t>(Audio_StreamSize) == 106);
static_assert(static_cast<size_t>(Text_StreamSize) == 89);
static_assert(static_cast<size_t>(Chapters_Language_String) == 22);
static_assert(static_cast<size_t>(Image_StreamSize) == 38);
static_assert(static_cast<size_t>(Menu_Chapters_Pos_End) == 64);

TEST(Tables, Every_Field_Has_A_Constant)
{
    const struct
    {
        std::string_view Table;
        std::ptrdiff_t Fields;
    } Cases[] = {
        {Tables::Fields_General, General_Field_Count},
        {Tables::Fields_Video, Video_Field_Count},
        {Tables::Fields_Audio, Audio_Field_Count},
        {Tables::Fields_Text, Text_Field_Count},
        {Tables::Fields_Chapters, Chapters_Field_Count},
        {Tables::Fields_Image, Image_Field_Count},
        {Tables::Fields_Menu, Menu_Field_Count},
    };
    // A row ends in one line feed, so counting line feeds counts rows; a last row without one
    // would leave the count one short. The start of the table is printed because the cases have no
    // names.
    for (const auto& Case : Cases)
        EXPECT_EQ(std::ranges::count(Case.Table, '\n'), Case.Fields) << Case.Table.substr(0, 40);
}

// Blanks at the ends of a cell, backslashes, brackets and the carriage return must reach the program as written.
TEST(Tables, Text_Survives_The_Build)
{
    const struct
    {
        std::string_view Table;
        std::string_view Row;
    } Cases[] = {
        {Tables::Mpeg4_Brands, "M4V ;MPEG-4\n"},
        {Tables::Mpeg4_Audio, "fl32;PCM ; \n"},
        {Tables::Riff_Video, " BIT;RGB;"},
        {Tables::Riff_Video, "DVC ;DV;Apple;"},
        {Tables::English_Terms, "  Config_Text_Separator; : \n"},
        {Tables::English_Terms, ", ;, \n"},
        {Tables::English_Terms, "\r\nSend HeaderFile;"},
        {Tables::Summary_Templates, "$if(%MuxingMode%, \\(%MuxingMode%\\))"},
        {Tables::Vorbis_Versions,
            "BS Lancer [20051121] (based on aoTuV b4b [20051117]);(aoTuV Beta 4.51);UTC 2005-11-21\n"},
        {Tables::Iso639_Short_To_Long, "de;deu\nde;ger\n"},
        {Tables::Formats, "DV;;;M;DvdDif;;dv dif;video/DV\n"},
    };
    // The search matches anywhere in the table, so a case may hold just the part of a row that
    // matters, and the place of the row is not checked.
    for (const auto& Case : Cases)
        EXPECT_NE(Case.Table.find(Case.Row), std::string_view::npos) << Case.Row;
}
