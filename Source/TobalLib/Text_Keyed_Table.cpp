/*
 * Loads table lines into the multimap and reads single fields back by key. The field lookups start
 * at the first entry of a key in load order, and a miss ends in the shared empty text. Key_Find
 * settles the case of a key, and its answer can be handed to them.
 */
#include "TobalLib/Text_Keyed_Table.h"

#include "TobalLib/Text_Lines.h"

#include <algorithm>

void Text_Keyed_Table::Text_Load(const Text_String& Text)
{
    clear();
    Keyed_Lines_Walk(Text, [this](std::u16string_view Line, size_t Key_Length) {
        Text_List Fields;
        // The whole line is split, so the key is field 0 as well: "a;b" has "b" as field 1.
        Fields.Text_Split(Line);
        emplace(Line.substr(0, Key_Length), std::move(Fields));
    });
}

std::u16string_view Text_Keyed_Table::Key_Find(std::u16string_view Key) const
{
    if (contains(Key))
        return Key;
    const auto Lower = [](char16_t Char) { return Char >= u'A' && Char <= u'Z' ? Char - u'A' + u'a' : +Char; };
    // Walks the table from the start, but only after the exact search has failed; the first match
    // in key order wins.
    const auto Entry = std::ranges::find_if(
        *this, [&](const auto& Row) { return std::ranges::equal(Row.first, Key, {}, Lower, Lower); });
    return Entry != end() ? std::u16string_view(Entry->first) : Key;
}

const Text_String& Text_Keyed_Table::Field_Get(std::u16string_view Key, size_t Field) const
{
    // Not find, which may answer any of the entries with the key.
    const auto Entry = lower_bound(Key);
    return Entry != end() && Entry->first == Key ? Entry->second.Item_Read(Field) : Text_String::Empty();
}

const Text_String& Text_Keyed_Table::Field_Get_If(std::u16string_view Key, size_t Field, std::u16string_view Kind) const
{
    auto Entry = lower_bound(Key);
    for (int Trial = 0; Trial < 2 && Entry != end() && Entry->first == Key; ++Trial, ++Entry)
        if (Entry->second.Item_Read(3) == Kind)
            return Entry->second.Item_Read(Field);
    return Text_String::Empty();
}
