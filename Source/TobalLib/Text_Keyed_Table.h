#pragma once

#include "TobalLib/Text_List.h"

#include <map>

/// An ordered multimap from a key to the fields of a table line; the built-in tables are held in it.
/// Entries of equal key keep the order in which they were loaded.
class Text_Keyed_Table : public std::multimap<Text_String, Text_List, std::less<>>
{
public:
    /// Replaces every entry: a line each, cut at "\n"; a line without ";" is skipped.
    void Text_Load(const Text_String& Text);

    /// The key as it stands when there is an entry for it, else that of an entry which differs only in the case of
    /// ASCII letters.
    std::u16string_view Key_Find(std::u16string_view Key) const;
    /// The shared empty text when the key or the field is missing.
    const Text_String& Field_Get(std::u16string_view Key, size_t Field) const;
    /// The same, restricted to an entry whose field 3 is the kind text: the first entry with the key or the one after.
    const Text_String& Field_Get_If(std::u16string_view Key, size_t Field, std::u16string_view Kind) const;
};
