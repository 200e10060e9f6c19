#pragma once

#include "KeruloLib/Misc/File_Archives.h"

/// NUT files, told by their signature; nothing else is read.
struct File_Nut : File_Archive
{
    File_Nut()
        : File_Archive(u"Nut", {"nut/multimedia container", 25}) // with the zero at its end
    {}
};
