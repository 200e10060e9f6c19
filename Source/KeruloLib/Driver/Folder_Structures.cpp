#include "KeruloLib/Driver/Folder_Structures.h"

#include "KeruloLib/Framework/File__Analyze.h"
#include "KeruloLib/Framework/Nested_Analysis.h"
#include "TobalLib/Disk_Directory.h"

#include <algorithm>
#include <set>

namespace
{
/// The folder that holds the clip folder, with its separator, when the name is that of a clip's description: the clip
/// folder followed by a file name of a fixed length. Empty for other names.
Text_String Clip_Root(const Text_String& Name, std::u16string_view Clip_Folder, size_t File_Name_Length)
{
    const size_t Position = Name.find(Clip_Folder);
    if (Position == Name.npos || Position == 0 || Name.size() - Position != Clip_Folder.size() + File_Name_Length)
        return {};
    return Name.substr(0, Position + 1);
}

/// For each root of a clip among the names: removes what lies under the root, but for the names to keep.
template<class Root_Function, class Keep_Function>
void Clips_Fold(Text_List& Names, Root_Function Root_Of, Keep_Function Is_Kept)
{
    std::set<Text_String> Roots;
    for (const auto& Name : Names)
        Roots.insert(Root_Of(Name));
    Roots.erase(Text_String());
    for (const auto& Root : Roots)
        std::erase_if(Names, [&](const Text_String& Name) { return Name.starts_with(Root) && !Is_Kept(Name, Root); });
}
}

namespace Folder_Structures
{
void Names_Fold(Text_List& Names)
{
    if (Parser_Make(u"Bdmv"))
        Names_Fold_Bdmv(Names);
    if (Parser_Make(u"P2_Clip"))
        Names_Fold_P2(Names);
    if (Parser_Make(u"Xdcam_Clip"))
        Names_Fold_Xdcam(Names);
}

void Names_Fold_Bdmv(Text_List& Names)
{
    constexpr std::u16string_view Index_Name = u"index.bdmv";

    const std::set<Text_String> All(Names.begin(), Names.end());
    std::set<Text_String> Folders; // with their separator: "BDMV2" is another folder
    for (auto& Name : Names)
    {
        if (!Name.ends_with(u"/BDMV/index.bdmv"))
            continue;
        const Text_String Folder = Name.substr(0, Name.size() - Index_Name.size());
        if (!All.contains(Folder + u"MovieObject.bdmv"))
            continue;
        Folders.insert(Folder);
        Name = Folder.substr(0, Folder.size() - 1);
    }
    std::erase_if(Names, [&Folders](const Text_String& Name) {
        return std::ranges::any_of(Folders, [&Name](const Text_String& Folder) { return Name.starts_with(Folder); });
    });
}

void Names_Fold_P2(Text_List& Names)
{
    Clips_Fold(
        Names, [](const Text_String& Name) { return Clip_Root(Name, u"/CONTENTS/CLIP/", 10); },
        [](const Text_String& Name, const Text_String& Root) { return Name.starts_with(Root + u"CONTENTS/CLIP/"); });
}

void Names_Fold_Xdcam(Text_List& Names)
{
    using Disk_Directory::Path_Is_Directory;

    Clips_Fold(
        Names,
        [](const Text_String& Name) {
            auto Root = Clip_Root(Name, u"/Clip/", 12);
            const bool Is_Disc = !Root.empty() && Path_Is_Directory(Root + u"Edit") &&
                                 Path_Is_Directory(Root + u"General") && Path_Is_Directory(Root + u"Sub");
            return Is_Disc ? Root : Text_String();
        },
        [](const Text_String& Name, const Text_String& Root) {
            return Name.starts_with(Root + u"Clip/") && Name.ends_with(u".XML");
        });
}
}
