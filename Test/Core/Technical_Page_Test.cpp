/*
 * Checks how the page of technical metadata is kept short while the plain text stays whole.
 * Chapters_File makes Matroska files that hold nothing but chapters, so texts of any length and
 * number can be had. One test looks at the cut within a single long text, the other at where a
 * page of several files stops and how it tells of the rest.
 */
#include "Core/Analysis_Core.h"
#include "Support/Mkv_File.h"
#include "Support/Temporary_Folder.h"

#include <gtest/gtest.h>

namespace
{
std::string Chapters_File(size_t Count, const std::string& Name)
{
    std::string Chapters;
    for (size_t Chapter = 0; Chapter < Count; Chapter++)
        Chapters +=
            Mkv_Element(0xB6, Mkv_Number(0x91, Chapter * 1'000'000) + Mkv_Element(0x80, Mkv_Element(0x85, Name)));
    return Mkv_File(Mkv_Element(0x1043A770, Mkv_Element(0x45B9, Chapters)));
}

bool Has(const std::string& Text, const std::string& Part)
{
    return Text.find(Part) != Text.npos;
}
}

TEST(Technical_Page, Long_Texts_Are_Cut_Between_Characters)
{
    const Temporary_Folder Folder;
    for (const std::string Character : {"x", "&", "\u00FC", "\u20AC", "\U0001F600"})
        for (size_t Shift = 0; Shift < 5; Shift++)
        {
            // The characters take 1 to 4 bytes, or grow to "&amp;" in the page. Shifting them by 0
            // to 4 bytes lets a limit counted in bytes fall at any point inside them.
            std::string Name(Shift, 'x');
            while (Name.size() < 100'000)
                Name += Character;
            Analysis_Core Core;
            Core.List().Names_Add(Folder.File_Make("a.mkv", Chapters_File(1, Name)));
            const std::string Page = Core.Technical_Html();
            EXPECT_LT(Page.size(), 10'000U);
            EXPECT_TRUE(Has(Page, Character == "&" ? "&amp;... (" : Character + "... (")) << Character << Shift;
            // Text of whole characters comes back unchanged from decoding and encoding.
            EXPECT_EQ(Text_String::Utf8_Make(Page).Utf8_Encode(), Page) << Character << Shift;
            EXPECT_TRUE(Has(Core.Technical_Text(), Name));
        }
}

TEST(Technical_Page, Ends_Where_It_Would_Get_Too_Long)
{
    const std::string Files_Left_Out = " files only: the reports in the Export menu tell of all.</p>";
    const struct
    {
        std::vector<size_t> Chapters; ///< of each file
        std::string End;
    } Cases[] = {
        {{200, 1}, "</html>\r\n"},
        {{200, 200, 1}, "</html>\r\n<p>This view tells of 1 of 3" + Files_Left_Out},
        {{1000}, "</table>... (the reports in the Export menu tell the rest)"},
        {{1000, 1}, "tell the rest)<p>This view tells of 1 of 2" + Files_Left_Out},
    };
    const Temporary_Folder Folder;
    for (const auto& [Chapters, End] : Cases)
    {
        Analysis_Core Core;
        // Files are named by their count, so the two of 200 are one file added twice. Their names
        // come to 200 * 3000 = 600,000 characters each, and two of them would pass the bound
        // below.
        for (const size_t Count : Chapters)
            Core.List().Names_Add(
                Folder.File_Make(std::to_string(Count) + ".mkv", Chapters_File(Count, std::string(3000, 'x'))));
        const std::string Page = Core.Technical_Html();
        EXPECT_LT(Page.size(), 800'000U);
        EXPECT_TRUE(Page.ends_with(End)) << Page.substr(Page.size() - 200);
        // The note on files left out stands at both ends of the page or at neither.
        EXPECT_EQ(Page.starts_with("<p>This view tells of 1 of "), Has(End, Files_Left_Out));
    }
}
