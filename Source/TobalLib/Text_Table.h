#pragma once

#include "TobalLib/Text_List.h"

/// A list of rows with a delimited text form. Every row carries the table's field delimiter and quote.
/// A copy takes everything; an assignment takes the rows only.
class Text_Table : public std::vector<Text_List>
{
public:
    Text_Table() = default;
    Text_Table(const Text_Table&) = default;
    Text_Table(Text_Table&&) = default;
    explicit Text_Table(const Text_String& Text); ///< splits the text, up to its first NUL
    Text_Table& operator=(const Text_Table& Other);

    Text_List& Row_At_Grow(size_t Row);
    Text_String& Cell_At_Grow(size_t Row, size_t Column);
    /// The shared empty text when either index is out of range; nothing is created.
    const Text_String& Cell_Read(size_t Row, size_t Column) const;
    /// The cell of the first row whose first item is the key; a row with the key is appended when there is none.
    Text_String& Cell_By_Key_Grow(const Text_String& Key, size_t Column);
    void Row_Append(const Text_List& Row);
    void Row_Text_Append(const Text_String& Text);
    Text_String Row_Text_Join(size_t Row) const;
    size_t Row_Find(std::u16string_view Value, size_t Column = 0) const; ///< exact, Text_None when absent

    void Delimiter_Set(size_t Level, const Text_String& Text); ///< level 0 rows, level 1 fields
    void Quoting_Set(const Text_String& Text);

    Text_String Text_Join() const; ///< trailing empty rows vanish
    void Text_Split(const Text_String& Text);

private:
    void Row_Settings_Give(Text_List& Row) const;

    Text_String Separators[2] = {u"\r\n", u";"};
    Text_String Quote = u"\"";
};
