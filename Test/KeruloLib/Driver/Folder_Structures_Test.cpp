/*
 * Checks how the files of a camera card or disc are reduced to one name for each recording. A
 * folding function gets a Text_List, changes it in place and leaves names alone that aren't part
 * of a structure it knows. The Blu-ray and P2 cases work on made-up paths joined by semicolons,
 * while the XDCAM case needs real folders, because their presence decides whether anything is
 * folded.
 */
#include "KeruloLib/Driver/Folder_Structures.h"

#include "Support/Temporary_Folder.h"

#include <gtest/gtest.h>

namespace
{
using Fold = void (*)(Text_List&);

TEST(Folder_Structures, One_Name_Stands_For_A_Recording)
{
    using namespace Folder_Structures;

    // In the first case index.bdmv and MovieObject.bdmv together turn into /a/BDMV, while
    // /a/BDMV2/1.dv stays, since its folder only begins with the same letters. Without
    // MovieObject.bdmv, as in the second, nothing is folded. The last case has a clip name of five
    // characters instead of six, so even LASTCLIP.TXT stays.
    const struct
    {
        Fold Names_Fold;
        const char16_t* Names;
        const char16_t* Folded;
    } Cases[] = {
        {Names_Fold_Bdmv,
            u"/a/BDMV/MovieObject.bdmv;/a/BDMV/index.bdmv;/a/BDMV2/1.dv;/b/BDMV/MovieObject.bdmv;"
            u"/b/BDMV/index.bdmv",
            u"/a/BDMV;/a/BDMV2/1.dv;/b/BDMV"},
        {Names_Fold_Bdmv, u"/a/BDMV/STREAM/1.m2ts;/a/BDMV/index.bdmv", u"/a/BDMV/STREAM/1.m2ts;/a/BDMV/index.bdmv"},
        // A disc whose play lists can't be read.
        {Names_Fold_Bdmv,
            u"/a/BDMV/MovieObject.bdmv;/a/BDMV/PLAYLIST/1.mpls;/a/BDMV/STREAM/1.m2ts;/a/BDMV/index.bdmv;/a/tape.dv",
            u"/a/BDMV/STREAM/1.m2ts;/a/tape.dv"},
        {Names_Fold_P2, u"/p/CONTENTS/CLIP/0001AB.XML;/p/CONTENTS/VIDEO/0001AB.MXF;/p/LASTCLIP.TXT;/other.dv",
            u"/p/CONTENTS/CLIP/0001AB.XML;/other.dv"},
        // Tapes that somebody put beside the card's files.
        {Names_Fold_P2,
            u"/p/CONTENTS/AUDIO/0001AB00.MXF;/p/CONTENTS/CLIP/0001AB.XML;/p/CONTENTS/VIDEO/0001AB.MXF;"
            u"/p/CONTENTS/VIDEO/1.dv;/p/Day2/2.dv;/p/Day2/CONTENTS/VIDEO/0001AB.MXF;/p/LASTCLIP.TXT;/p/tape.dv",
            u"/p/CONTENTS/CLIP/0001AB.XML;/p/CONTENTS/VIDEO/1.dv;/p/Day2/2.dv;/p/Day2/CONTENTS/VIDEO/0001AB.MXF;"
            u"/p/tape.dv"},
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
    // The indexes of this list are used in the last check, so a new name in the middle shifts
    // them.
    const Text_List All{Disc.Path("Clip/C0001M01.XML"), Disc.Path("Clip/C0001.MXF"), Disc.Path("Clip/C0002.MXF"),
        Disc.Path("Clip/NEWS00001M01.XML"), Disc.Path("Clip/NEWS00001.MXF"), Disc.Path("Clip/NEWS00001R01.BIM"),
        Disc.Path("MEDIAPRO.XML"), Disc.Path("Sub/C0002S01.MXF"), Disc.Path("General/x"), Disc.Path("Clip/tape.dv"),
        Disc.Path("tape.dv")};
    std::filesystem::create_directories(Disc.Root / "Edit");
    std::filesystem::create_directories(Disc.Root / "General");

    // Sub is still missing beside Edit and General, so the list has to come back unchanged, and
    // the same Names can be folded again below.
    auto Names = All;
    Folder_Structures::Names_Fold_Xdcam(Names);
    EXPECT_EQ(Names, All);
    // The last folder makes the disc complete. C0001.MXF now goes in favour of C0001M01.XML, and
    // the proxy in Sub, MEDIAPRO.XML and the file in General go as well.
    std::filesystem::create_directories(Disc.Root / "Sub");
    Folder_Structures::Names_Fold_Xdcam(Names);
    // The second clip has no description, and the tapes are none of the disc's.
    EXPECT_EQ(Names, (Text_List{All[0], All[2], All[3], All[9], All[10]}));
}
}
