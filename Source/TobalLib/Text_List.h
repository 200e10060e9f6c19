#pragma once

#include "TobalLib/Text_String.h"

#include <vector>

/// A list of texts with a delimited text form: a;b;"c;d".
/// A copy takes everything; an assignment takes the items only and keeps the receiver's delimiter and quote.
class Text_List : public std::vector<Text_String>
{
public:
    using std::vector<Text_String>::vector;
    Text_List() = default;
    Text_List(const Text_List&) = default;
    Text_List(Text_List&&) = default;
    explicit Text_List(const Text_String& Text); ///< splits the text, up to its first NUL
    Text_List& operator=(const Text_List& Other);
    Text_List& operator=(Text_List&& Other) noexcept;

    Text_String& Item_At_Grow(size_t Index);
    /// The shared empty text past the end; nothing is created.
    const Text_String& Item_Read(size_t Index) const;
    void Item_Set(const Text_String& Text, size_t Index); ///< Text_None as index does nothing
    size_t Item_Find(const Text_String& Value, std::u16string_view Operator = u"==") const;

    Text_String Text_Join() const; ///< trailing empty items vanish
    void Text_Split(const Text_String& Text);

    Text_String Delimiter = u";";
    Text_String Quote = u"\""; ///< an empty text turns quoting off
};
