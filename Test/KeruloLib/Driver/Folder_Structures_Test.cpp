#include "KeruloLib/Driver/Folder_Structures.h"

#include "Support/Temporary_Folder.h"

#include <gtest/gtest.h>

namespace
{
using Fold = void (*)(Text_List&);

TEST(Folder_Structures, One_Name_Stands_For_A_Recording)
{
    using namespace Folder_Structures;

    const struct
    {
        Fold Names_Fold;
        const char16_t* Names;
        const char16_t* Folded;
    } Cases[] = {
        {Names_Fold_Bdmv,
            u"/a/BDMV/MovieObject.bdmv;/a/BDMV/STREAM/1.m2ts;/a/BDMV/index.bdmv;/a/BDMV2/1.dv;/b/BDMV/MovieObject.bdmv;"
            u"/b/BDMV/index.bdmv",
            u"/a/BDMV;/a/BDMV2/1.dv;/b/BDMV"},
        {Names_Fold_Bdmv, u"/a/BDMV/STREAM/1.m2ts;/a/BDMV/index.bdmv", u"/a/BDMV/STREAM/1.m2ts;/a/BDMV/index.bdmv"},
        {Names_Fold_P2, u"/p/CONTENTS/CLIP/0001AB.XML;/p/CONTENTS/VIDEO/0001AB.MXF;/p/LASTCLIP.TXT;/other.dv",
            u"/p/CONTENTS/CLIP/0001AB.XML;/other.dv"},
        // A video without a description is still a recording.
        {Names_Fold_P2, u"/p/CONTENTS/CLIP/0001AB.XML;/p/CONTENTS/VIDEO/0002CD.MXF;/p/CONTENTS/AUDIO/0002CD00.MXF",
            u"/p/CONTENTS/CLIP/0001AB.XML;/p/CONTENTS/VIDEO/0002CD.MXF"},
        {Names_Fold_P2, u"/p/CONTENTS/CLIP/001AB.XML;/p/LASTCLIP.TXT", u"/p/CONTENTS/CLIP/001AB.XML;/p/LASTCLIP.TXT"},
    };
    for (const auto& Case : Cases)
    {
        Text_List Names(Text_String(Case.Names));
        Case.Names_Fold(Names);
        EXPECT_EQ(Names.Text_Join().Utf8_Encode(), Text_String(Case.Folded).Utf8_Encode());
    }
}

TEST(Folder_Structures, An_Xdcam_Disc_Needs_Its_Folders)
{
    const Temporary_Folder Disc;
    const Text_List All{Disc.Path("Clip/C0001M01.XML"), Disc.Path("Clip/C0001.MXF"), Disc.Path("Clip/C0002.MXF"),
        Disc.Path("Sub/C0002S01.MXF"), Disc.Path("General/x")};
    std::filesystem::create_directories(Disc.Root / "Edit");
    std::filesystem::create_directories(Disc.Root / "General");

    auto Names = All;
    Folder_Structures::Names_Fold_Xdcam(Names);
    EXPECT_EQ(Names, All);
    std::filesystem::create_directories(Disc.Root / "Sub");
    Folder_Structures::Names_Fold_Xdcam(Names);
    EXPECT_EQ(Names, (Text_List{All[0], All[2]})); // the other clip has no description
}
}
