#include "KeruloLib/Driver/Folder_Structures.h"

#include "KeruloLib/Disc/File_Bdmv.h"
#include "KeruloLib/Framework/Nested_Analysis.h"
#include "KeruloLib/Mxf/File_Clips.h"
#include "TobalLib/Disk_Directory.h"
#include "TobalLib/Disk_File.h"

#include <algorithm>
#include <map>
#include <ranges>
#include <set>
#include <span>
#include <tinyxml2.h>

namespace
{
/// Where a card or disc keeps what, seen from its root.
struct Clip_Layout
{
    std::u16string_view Descriptions;
    std::u16string_view Videos;
    size_t Clip_Name_Size;                        ///< 0: clips may have names of their own
    std::u16string_view Description_End;          ///< of a file's name, behind that of the clip
    const char* Document_Root;                    ///< of a description
    std::span<const std::u16string_view> Folders; ///< of files that belong to the clips
    std::span<const std::u16string_view> Files;   ///< that belong to the card or disc
    std::span<const std::u16string_view> Ends;    ///< of the files that belong to the videos beside them
};
constexpr std::u16string_view P2_Folders[] = {
    u"CONTENTS/AUDIO/", u"CONTENTS/ICON/", u"CONTENTS/PROXY/", u"CONTENTS/VOICE/"};
constexpr std::u16string_view P2_Files[] = {u"LASTCLIP.TXT"};
constexpr Clip_Layout P2_Layout = {
    u"CONTENTS/CLIP/", u"CONTENTS/VIDEO/", 6, u".XML", File_P2_Clip::Root_Name, P2_Folders, P2_Files, {}};
constexpr std::u16string_view Xdcam_Folders[] = {u"Edit/", u"General/", u"Sub/"};
constexpr std::u16string_view Xdcam_Files[] = {
    u"ALIAS.XML", u"CUEUP.XML", u"DISCINFO.XML", u"DISCMETA.XML", u"INDEX.XML", u"MEDIAPRO.XML"};
constexpr std::u16string_view Xdcam_Ends[] = {u".BIM", u".PPN", u".SMI", u".XML"};
constexpr Clip_Layout Xdcam_Layout = {
    u"Clip/", u"Clip/", 0, u"M01.XML", File_Xdcam_Clip::Root_Name, Xdcam_Folders, Xdcam_Files, Xdcam_Ends};

/// The folder among the given ones, with their separators, that a name lies in; their end when there is none.
template<class Folders_Type>
auto Folder_Find(const Folders_Type& Folders, const Text_String& Name)
{
    auto Found = Folders.end();
    for (size_t End = Name.rfind(u'/'); Found == Folders.end() && End && End != Name.npos;
        End = Name.rfind(u'/', End - 1))
        Found = Folders.find(Name.substr(0, End + 1));
    return Found;
}

/// By its name below the root.
bool Is_Description(std::u16string_view Name, const Clip_Layout& Layout)
{
    if (!Name.starts_with(Layout.Descriptions) || !Name.ends_with(Layout.Description_End))
        return false;
    const size_t Least = Layout.Descriptions.size() + Layout.Description_End.size();
    return Name.size() > Least && (!Layout.Clip_Name_Size || Name.size() == Least + Layout.Clip_Name_Size);
}

/// The folder that holds the card or disc, with its separator, when the name is that of a clip's description. Empty for
/// other names.
Text_String Clip_Root(const Text_String& Name, const Clip_Layout& Layout)
{
    const size_t Folder_Size = Name.rfind(u'/') + 1;
    const size_t Size = Folder_Size - std::min(Folder_Size, Layout.Descriptions.size());
    const bool Is_Found = Size > 1 && Name[Size - 1] == u'/' && Is_Description(Name.substr(Size), Layout);
    return Is_Found ? Name.substr(0, Size) : Text_String();
}

/// A damaged description leads to no video.
bool Description_Is_Broken(const Text_String& Name, const char* Document_Root)
{
    tinyxml2::XMLDocument Document;
    return Disk_File::Path_Exists(Name) && !File__Clip::Document_Read(Name, Document_Root, Document);
}

/// Removes what belongs to the clips of cards and discs, but for their descriptions and the videos that have none, or a
/// damaged one: a card that was copied in part still holds them. Whatever else lies there may be a tape.
template<class Root_Check>
void Clips_Fold(Text_List& Names, const Clip_Layout& Layout, Root_Check Is_Root)
{
    std::set<Text_String> Roots;
    for (const auto& Name : Names)
        Roots.insert(Clip_Root(Name, Layout));
    Roots.erase(Text_String());
    std::erase_if(Roots, [&Is_Root](const Text_String& Root) { return !Is_Root(Root); });
    if (Roots.empty())
        return;

    const std::set<Text_String> All(Names.begin(), Names.end());
    const auto Belongs = [&](const Text_String& Root, std::u16string_view Name) {
        constexpr std::u16string_view Video_End = u".MXF";
        const auto Begins = [Name](std::u16string_view Folder) { return Name.starts_with(Folder); };
        const auto Ends = [Name](std::u16string_view End) { return Name.ends_with(End); };
        if (Is_Description(Name, Layout))
            return false;
        if (!Begins(Layout.Videos))
            return std::ranges::any_of(Layout.Folders, Begins) ||
                   std::ranges::find(Layout.Files, Name) != Layout.Files.end();
        if (!Ends(Video_End))
            return std::ranges::any_of(Layout.Ends, Ends);
        const auto Clip = Name.substr(Layout.Videos.size(), Name.size() - Layout.Videos.size() - Video_End.size());
        auto Description = Root;
        Description.append(Layout.Descriptions).append(Clip).append(Layout.Description_End);
        return All.contains(Description) && !Description_Is_Broken(Description, Layout.Document_Root);
    };
    std::erase_if(Names, [&](const Text_String& Name) {
        const auto Root = Folder_Find(Roots, Name);
        return Root != Roots.end() && Belongs(*Root, std::u16string_view(Name).substr(Root->size()));
    });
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

/// A disc without a readable title would show nothing: its videos stay in its place.
void Names_Fold_Bdmv(Text_List& Names)
{
    constexpr std::u16string_view Index_Name = u"index.bdmv";

    const std::set<Text_String> All(Names.begin(), Names.end());
    const auto Names_Below = [&All](const Text_String& Folder) {
        const auto Is_Below = [Folder](const Text_String& Name) { return Name.starts_with(Folder); };
        return std::ranges::subrange(All.lower_bound(Folder), All.end()) | std::views::take_while(Is_Below);
    };
    const auto Is_Video = [](const Text_String& Name) { return Name.ends_with(u".m2ts"); };
    std::map<Text_String, bool> Folders; // with their separator: "BDMV2" is another folder; whether all of it goes
    for (auto& Name : Names)
    {
        if (!Name.ends_with(u"/BDMV/index.bdmv"))
            continue;
        const Text_String Folder = Name.substr(0, Name.size() - Index_Name.size());
        if (!All.contains(Folder + u"MovieObject.bdmv"))
            continue;
        const bool Has_Title = std::ranges::any_of(Names_Below(Folder + u"PLAYLIST/"), File_Bdmv::Playlist_Measure);
        Folders[Folder] = Has_Title || std::ranges::none_of(Names_Below(Folder + u"STREAM/"), Is_Video);
        if (Folders[Folder])
            Name = Folder.substr(0, Folder.size() - 1);
    }
    std::erase_if(Names, [&](const Text_String& Name) {
        const auto Folder = Folder_Find(Folders, Name);
        return Folder != Folders.end() && (Folder->second || !Is_Video(Name));
    });
}

void Names_Fold_P2(Text_List& Names)
{
    Clips_Fold(Names, P2_Layout, [](const Text_String&) { return true; });
}

void Names_Fold_Xdcam(Text_List& Names)
{
    using Disk_Directory::Path_Is_Directory;

    Clips_Fold(Names, Xdcam_Layout, [](const Text_String& Root) {
        return Path_Is_Directory(Root + u"Edit") && Path_Is_Directory(Root + u"General") &&
               Path_Is_Directory(Root + u"Sub");
    });
}
}
