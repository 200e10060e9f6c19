/*
 * Fills the map from keyed lines and translates keys through it.
 */
#include "TobalLib/Text_Dictionary.h"

#include "TobalLib/Text_Lines.h"

void Text_Dictionary::Text_Load(const Text_String& Text)
{
    clear();
    Keyed_Lines_Walk(Text, [this](std::u16string_view Line, size_t Key_Length) {
        insert_or_assign(Line.substr(0, Key_Length), Line.substr(Key_Length + 1));
    });
}

const Text_String& Text_Dictionary::Value_Get(const Text_String& Key) const
{
    const auto Found = find(Key);
    // A missing key is returned by reference, so it must outlive the answer.
    return Found == end() ? Key : Found->second;
}
