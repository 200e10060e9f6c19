#include "KeruloLib/Driver/Folder_Structures.h"

#include "KeruloLib/Framework/File__Analyze.h"
#include "KeruloLib/Framework/Nested_Analysis.h"
#include "KeruloLib/Mxf/File_Clips.h"
#include "TobalLib/Disk_Directory.h"
#include "TobalLib/Disk_File.h"

#include <algorithm>
#include <set>
#include <tinyxml2.h>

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

/// How a card or disc names the files of a clip.
struct Clip_Layout
{
    std::u16string_view Descriptions; ///< the folders below the root, without the separator before them
    std::u16string_view Videos;
    size_t Clip_Name_Size;
    std::u16string_view Description_End; ///< of a file's name, behind that of the clip
    const char* Document_Root;
};
constexpr Clip_Layout P2_Layout = {u"CONTENTS/CLIP/", u"CONTENTS/VIDEO/", 6, u".XML", File_P2_Clip::Root_Name};
constexpr Clip_Layout Xdcam_Layout = {u"Clip/", u"Clip/", 5, u"M01.XML", File_Xdcam_Clip::Root_Name};

/// A damaged description leads to no video.
bool Description_Is_Broken(const Text_String& Name, const char* Document_Root)
{
    tinyxml2::XMLDocument Document;
    return Disk_File::Path_Exists(Name) && !File__Clip::Document_Read(Name, Document_Root, Document);
}

/// For each root of a clip among the names: removes what lies under the root, but for the descriptions of clips and the
/// videos that have none, or a damaged one: a card that was copied in part still holds them.
template<class Root_Function>
void Clips_Fold(Text_List& Names, const Clip_Layout& Layout, Root_Function Root_Of, std::u16string_view Kept_End)
{
    constexpr std::u16string_view Video_End = u".MXF";

    const std::set<Text_String> All(Names.begin(), Names.end());
    std::set<Text_String> Roots;
    for (const auto& Name : Names)
        Roots.insert(Root_Of(Name));
    Roots.erase(Text_String());
    for (const auto& Root : Roots)
    {
        const auto Descriptions = Root + static_cast<std::u16string>(Layout.Descriptions);
        const auto Videos = Root + static_cast<std::u16string>(Layout.Videos);
        std::erase_if(Names, [&](const Text_String& Name) {
            if (!Name.starts_with(Root) || (Name.starts_with(Descriptions) && Name.ends_with(Kept_End)))
                return false;
            if (!Name.starts_with(Videos) || !Name.ends_with(Video_End) ||
                Name.size() != Videos.size() + Layout.Clip_Name_Size + Video_End.size())
                return true;
            auto Description = Descriptions;
            Description.append(Name, Videos.size(), Layout.Clip_Name_Size).append(Layout.Description_End);
            return All.contains(Description) && !Description_Is_Broken(Description, Layout.Document_Root);
        });
    }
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
        Names, P2_Layout, [](const Text_String& Name) { return Clip_Root(Name, u"/CONTENTS/CLIP/", 10); }, u"");
}

void Names_Fold_Xdcam(Text_List& Names)
{
    using Disk_Directory::Path_Is_Directory;

    Clips_Fold(
        Names, Xdcam_Layout,
        [](const Text_String& Name) {
            auto Root = Clip_Root(Name, u"/Clip/", 12);
            const bool Is_Disc = !Root.empty() && Path_Is_Directory(Root + u"Edit") &&
                                 Path_Is_Directory(Root + u"General") && Path_Is_Directory(Root + u"Sub");
            return Is_Disc ? Root : Text_String();
        },
        u".XML");
}
}
