#pragma once

#include "TobalLib/Text_String.h"

/// A file name seen as directory, name and extension, split at the platform's separator and the last ".".
class Path_Text : public Text_String
{
public:
    using Text_String::Text_String;
    Path_Text(const Text_String& Other)
        : Text_String(Other)
    {}

    Text_String Directory_Part() const; ///< without the separator
    Text_String Name_Part() const;      ///< without directory and extension
    Text_String Extension_Part() const;
};

Text_String Path_Directory_Extract(const Text_String& Path);
Text_String Path_Name_Extract(const Text_String& Path);
Text_String Path_Extension_Copy(const Text_String& Path);
