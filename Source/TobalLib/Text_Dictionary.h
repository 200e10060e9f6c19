#pragma once

#include "TobalLib/Text_String.h"

#include <map>

/// A language: a key that it lacks translates to itself.
class Text_Dictionary : public std::map<Text_String, Text_String, std::less<>>
{
public:
    /// Replaces every entry: a line each, the key before the first ";", the value after it as it stands.
    void Text_Load(const Text_String& Text);

    const Text_String& Value_Get(const Text_String& Key) const;
};
