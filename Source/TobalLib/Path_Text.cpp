/*
 * Cuts a path into directory, name and extension. One helper finds the cut points, the last
 * separator and the last dot behind it, and the parts are taken from those, so they agree on where
 * the name ends.
 */
#include "TobalLib/Path_Text.h"

#include "TobalLib/Platform/Platform.h"

namespace
{
struct Path_Bounds
{
    size_t Separator; ///< Text_None without a directory
    size_t Name;
    size_t Name_End; ///< the last "." of the name, or the end
};

Path_Bounds Path_Bounds_Find(const Text_String& Path)
{
    const auto Separator = Path.rfind(Platform::Path_Separator);
    const auto Name = Separator + 1; // 0 when there is none
    // A dot before the name belongs to a directory: in "a.b/c" the dot is at 1 and the name starts
    // at 4, so the name runs to the end and there is no extension.
    const auto Dot = Path.rfind(u'.');
    return {Separator, Name, Dot == Text_None || Dot < Name ? Path.size() : Dot};
}
}

Text_String Path_Text::Directory_Part() const
{
    const auto Bounds = Path_Bounds_Find(*this);
    return Bounds.Separator == Text_None ? std::u16string() : substr(0, Bounds.Separator);
}

Text_String Path_Text::Name_Part() const
{
    const auto Bounds = Path_Bounds_Find(*this);
    return substr(Bounds.Name, Bounds.Name_End - Bounds.Name);
}

Text_String Path_Text::Extension_Part() const
{
    const auto Bounds = Path_Bounds_Find(*this);
    return Bounds.Name_End == size() ? std::u16string() : substr(Bounds.Name_End + 1);
}

Text_String Path_Directory_Extract(const Text_String& Path)
{
    return Path_Text(Path).Directory_Part();
}

Text_String Path_Name_Extract(const Text_String& Path)
{
    return Path_Text(Path).Name_Part();
}

Text_String Path_Extension_Copy(const Text_String& Path)
{
    return Path_Text(Path).Extension_Part();
}
