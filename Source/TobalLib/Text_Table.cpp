/*
 * Splits delimited text into rows, hands each row to its Text_List to split into fields, and joins
 * them again. Each row holds its own copy of the field delimiter and the quote, so the methods
 * that add rows or change these settings pass them on through Row_Settings_Give. Looking up a cell
 * may grow the table or leave it alone, depending on the method.
 */
#include "TobalLib/Text_Table.h"

#include <algorithm>

namespace
{
/// The first unit of the row delimiter ends a row, unless it stands in quotes or the delimiter doesn't fit any more.
size_t Row_End_Find(const Text_String& Text, size_t Position, const Text_String& Delimiter, const Text_String& Quote)
{
    // Without a delimiter the whole rest is one row, and front() below is never called on an empty
    // text.
    if (Delimiter.empty())
        return Text.size();
    bool Quoted = false;
    for (; Position < Text.size(); ++Position)
    {
        const auto Unit = Text[Position];
        if (!Quote.empty() && Unit == Quote.front())
        {
            // A doubled quote inside quotes is passed over as a pair, so the quoted state goes on.
            if (Quoted && Position + 1 < Text.size() && Text[Position + 1] == Unit)
                ++Position;
            else
                Quoted = !Quoted;
        }
        else if (!Quoted && Unit == Delimiter.front() && Delimiter.size() <= Text.size() - Position)
            return Position;
    }
    return Text.size();
}
}

Text_Table::Text_Table(const Text_String& Text)
{
    Text_Split(Text.c_str());
}

Text_Table& Text_Table::operator=(const Text_Table& Other)
{
    // Clearing the rows would lose them when a table is assigned to itself.
    if (this == &Other)
        return *this;
    clear();
    reserve(Other.size());
    for (const auto& Row : Other)
        Row_Append(Row);
    return *this;
}

// The reference holds until the table grows again, as that may move the rows.
Text_List& Text_Table::Row_At_Grow(size_t Row)
{
    if (Row >= size())
    {
        Text_List Blank;
        Row_Settings_Give(Blank);
        // Row 3 in a table of one row first resizes to 3 rows and then appends the fourth; the
        // filler rows carry the settings too.
        resize(Row, Blank);
        push_back(std::move(Blank));
    }
    return (*this)[Row];
}

Text_String& Text_Table::Cell_At_Grow(size_t Row, size_t Column)
{
    return Row_At_Grow(Row).Item_At_Grow(Column);
}

const Text_String& Text_Table::Cell_Read(size_t Row, size_t Column) const
{
    return Row < size() ? (*this)[Row].Item_Read(Column) : Text_String::Empty();
}

Text_String& Text_Table::Cell_By_Key_Grow(const Text_String& Key, size_t Column)
{
    const auto Found = Row_Find(Key);
    if (Found != Text_None)
        return (*this)[Found].Item_At_Grow(Column);
    // The key becomes column 0 of the new row, so the next call with this key finds it.
    Row_Append(Text_List{Key});
    return back().Item_At_Grow(Column);
}

void Text_Table::Row_Append(const Text_List& Row)
{
    push_back(Row);
    Row_Settings_Give(back());
}

void Text_Table::Row_Text_Append(const Text_String& Text)
{
    Text_List Row;
    // The settings come before the split, so that the row has the table's delimiter and quote by
    // then.
    Row_Settings_Give(Row);
    Row.Text_Split(Text);
    push_back(std::move(Row));
}

Text_String Text_Table::Row_Text_Join(size_t Row) const
{
    return Row < size() ? (*this)[Row].Text_Join() : Text_String();
}

size_t Text_Table::Row_Find(std::u16string_view Value, size_t Column) const
{
    // Strings of this character type compare one after the other, which takes long for keys that begin alike.
    const auto Is_Value = [&](const Text_String& Cell) {
        // With both ends given and random access, std::equal compares the lengths first and
        // rejects most keys without reading them.
        return std::equal(Cell.begin(), Cell.end(), Value.begin(), Value.end());
    };
    const auto Found = std::find_if(
        begin(), end(), [&](const Text_List& Row) { return Column < Row.size() && Is_Value(Row[Column]); });
    return Found == end() ? Text_None : Found - begin();
}

void Text_Table::Delimiter_Set(size_t Level, const Text_String& Text)
{
    if (Level > 1)
        return;
    Separators[Level] = Text;
    // Existing rows get the new settings, but their cells aren't split again.
    for (auto& Row : *this)
        Row_Settings_Give(Row);
}

void Text_Table::Quoting_Set(const Text_String& Text)
{
    Quote = Text;
    for (auto& Row : *this)
        Row_Settings_Give(Row);
}

Text_String Text_Table::Text_Join() const
{
    const auto& Delimiter = Separators[0];
    Text_String Result;
    for (const auto& Row : *this)
        Result.append(Row.Text_Join()).append(Delimiter);
    // Every text ends with an empty delimiter, so without the first test this loop would not end.
    while (!Delimiter.empty() && Result.ends_with(Delimiter))
        Result.resize(Result.size() - Delimiter.size());
    return Result;
}

void Text_Table::Text_Split(const Text_String& Text)
{
    // The text may be a cell of this table.
    const auto Source = Text;
    clear();
    for (size_t Position = 0; Position < Source.size();)
    {
        const auto End = Row_End_Find(Source, Position, Separators[0], Quote);
        Row_Text_Append(Source.substr(Position, End - Position));
        // A delimiter at the very end adds no row: "a\r\n" ends at Position 3, its size. Without
        // one, Position passes the size, which also ends the loop.
        Position = End + Separators[0].size();
    }
}

void Text_Table::Row_Settings_Give(Text_List& Row) const
{
    Row.Delimiter = Separators[1];
    Row.Quote = Quote;
}
