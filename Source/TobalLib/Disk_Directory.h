#pragma once

#include "TobalLib/Text_List.h"

#include <functional>

namespace Disk_Directory
{
enum List_Option : unsigned
{
    List_Hidden = 4,   ///< also files and directories that are hidden
    List_Descend = 16, ///< also the files of sub-directories
};

/// Full names of the files of a directory, or of those that match a wildcard pattern, sorted. The directories that
/// could not be read to their end are added to Unread. A listing that Is_Stopped says true to ends where it is.
Text_List Files_List(const Text_String& Name, unsigned Options = 0, Text_List* Unread = nullptr,
    const std::function<bool()>& Is_Stopped = {});
bool Path_Is_Directory(const Text_String& Name);
}
