#include "TobalLib/Disk_Directory.h"

#include "TobalLib/Path_Text.h"
#include "TobalLib/Platform/Platform.h"

#include <algorithm>
#include <set>

namespace
{
using Platform::Path_Separator;

/// Links can lead back up, and from each of many directories to all others.
struct Descent
{
    std::vector<UInt128> Chain; ///< identities of the directories on the way down to where a listing stands
    std::set<UInt128> Followed; ///< of those that links led to
    const std::function<bool()>& Is_Stopped;
};

/// What Windows hides by an attribute has other names: the waste bin of a drive is full of deleted files.
bool Is_Hidden(const Text_String& Name)
{
    return Name.starts_with(u'.') || Text_String(Name).Case_Lower() == u"$recycle.bin";
}

std::vector<UInt128> Chain_Begin(const Text_String& Directory)
{
    std::vector<UInt128> Chain;
    Text_String Path = Platform::Full_Path(Directory + Path_Separator);
    while (Path.size() > 1)
    {
        Chain.push_back(Platform::Directory_Identity(Path));
        Path = Path_Directory_Extract(Path);
    }
    Chain.push_back(Platform::Directory_Identity(Text_String(1, Path_Separator)));
    return Chain;
}

void Files_Add(Text_List& Files, const Text_String& Directory, const Text_String& Pattern, unsigned Options,
    Descent& Way, Text_List* Unread)
{
    const auto Listing = Platform::Directory_Entries(Directory + Path_Separator, Pattern);
    if (Unread && Listing.Failed)
        Unread->push_back(Directory);
    for (const auto& Entry : Listing.Entries)
    {
        if (Way.Is_Stopped && Way.Is_Stopped())
            return;
        if (!(Options & Disk_Directory::List_Hidden) && Is_Hidden(Entry.Name))
            continue;
        const Text_String Name = Directory + Path_Separator + Entry.Name;
        const bool Is_Told = Entry.Kind != Platform::Path_Kind::Untold;
        const auto Kind = Is_Told ? Entry.Kind : Platform::Path_Kind_Read(Name);
        // What can't be reached (a link to a drive that is away, a folder without access) is listed too: whoever opens
        // it then tells so.
        const bool Is_File = Kind == Platform::Path_Kind::File || Kind == Platform::Path_Kind::Missing;
        if (Is_File)
            Files.push_back(Name);
        if (Kind != Platform::Path_Kind::Directory || !(Options & Disk_Directory::List_Descend))
            continue;

        const auto Identity = Platform::Directory_Identity(Name);
        if (std::ranges::find(Way.Chain, Identity) != Way.Chain.end())
            continue;
        if (!Is_Told && Platform::Path_Is_Link(Name) && !Way.Followed.insert(Identity).second)
            continue;
        Way.Chain.push_back(Identity);
        Files_Add(Files, Name, u"*", Options, Way, Unread);
        Way.Chain.pop_back();
    }
}
}

namespace Disk_Directory
{
Text_List Files_List(
    const Text_String& Name, unsigned Options, Text_List* Unread, const std::function<bool()>& Is_Stopped)
{
    Text_String Directory = Name;
    Text_String Pattern = u"*";
    const auto Kind = Platform::Path_Kind_Read(Name);
    if (Kind == Platform::Path_Kind::Directory)
        Directory.Right_Strip(Path_Separator);
    else
    {
        Directory = Path_Directory_Extract(Name);
        Pattern = Name.substr(Name.rfind(Path_Separator) + 1);
        if (Directory.empty())
            Directory = Path_Directory_Extract(Platform::Full_Path(Name));
    }

    Text_List Files;
    if (Kind == Platform::Path_Kind::File)
        Files.push_back(Directory + Path_Separator + Pattern); // "*" and "?" may be part of a real name
    else
    {
        Descent Way{Chain_Begin(Directory), {}, Is_Stopped};
        Files_Add(Files, Directory, Pattern, Options, Way, Unread);
    }
    return Files;
}

bool Path_Is_Directory(const Text_String& Name)
{
    return Platform::Path_Kind_Read(Name) == Platform::Path_Kind::Directory;
}
}
