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

TEST(Tables, Row_Counts)
{
    const struct
    {
        std::string_view Table;
        std::ptrdiff_t Rows;
    } Cases[] = {
        {Tables::Formats, 116},
        {Tables::Codecs, 1072},
        {Tables::English_Terms, 964},
        {Tables::Summary_Templates, 5},
        {Tables::Fields_General, General_Field_Count},
        {Tables::Fields_Video, Video_Field_Count},
        {Tables::Fields_Audio, Audio_Field_Count},
        {Tables::Fields_Text, Text_Field_Count},
        {Tables::Fields_Chapters, Chapters_Field_Count},
        {Tables::Fields_Image, Image_Field_Count},
        {Tables::Fields_Menu, Menu_Field_Count},
        {Tables::Matroska_Video, 19},
        {Tables::Matroska_Audio, 34},
        {Tables::Matroska_Text, 11},
        {Tables::Mpeg4_Brands, 57},
        {Tables::Mpeg4_Video, 129},
        {Tables::Mpeg4_Audio, 35},
        {Tables::Mpeg4_Text, 5},
        {Tables::Real_Video, 5},
        {Tables::Real_Audio, 16},
        {Tables::Riff_Video, 689},
        {Tables::Riff_Audio, 240},
        {Tables::Riff_Text, 1},
        {Tables::Iso639_Long_To_Short, 209},
        {Tables::Iso639_Short_To_Long, 209},
        {Tables::DivX_Versions, 66},
        {Tables::XviD_Versions, 52},
        {Tables::Avc_Encoder_Versions, 1},
        {Tables::Vorbis_Versions, 30},
    };
    for (const auto& Case : Cases)
    {
        EXPECT_EQ(std::ranges::count(Case.Table, '\n'), Case.Rows) << Case.Table.substr(0, 40);
        EXPECT_TRUE(Case.Table.ends_with('\n')) << Case.Table.substr(0, 40);
    }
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
    for (const auto& Case : Cases)
        EXPECT_NE(Case.Table.find(Case.Row), std::string_view::npos) << Case.Row;
}
