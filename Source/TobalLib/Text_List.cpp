/*
 * Turns a list of texts into one delimited text and back, and gives access to items past the end.
 * Text_Join encloses items that hold a delimiter, a quote or a line break and doubles the quotes
 * inside; Text_Split undoes both. Delimiter and Quote steer both directions, so the list that
 * splits needs the same ones as the list that joined.
 */
#include "TobalLib/Text_List.h"

#include <algorithm>

namespace
{
/// Does the text hold it? An empty one is held by none.
bool Text_Holds(const Text_String& Text, const Text_String& Searched)
{
    return !Searched.empty() && Text.find(Searched) != Text_None;
}

size_t Closing_Quote_Find(const Text_String& Text, size_t Position, char16_t Quote)
{
    for (;;)
    {
        Position = Text.find(Quote, Position);
        if (Position == Text_None)
            return Text.size();
        // A doubled quote is part of the item and is stepped over; a single one, or one at the end
        // of the text, closes. Without a closing quote the item runs to the end of the text.
        if (Position + 1 == Text.size() || Text[Position + 1] != Quote)
            return Position;
        Position += 2;
    }
}
}

Text_List::Text_List(const Text_String& Text)
{
    Text_Split(Text.c_str());
}

Text_List& Text_List::operator=(const Text_List& Other)
{
    std::vector<Text_String>::operator=(Other);
    return *this;
}

Text_List& Text_List::operator=(Text_List&& Other) noexcept
{
    std::vector<Text_String>::operator=(std::move(Other));
    return *this;
}

Text_String& Text_List::Item_At_Grow(size_t Index)
{
    if (Index >= size())
    {
        // With 2 items and index 4, the resize adds items 2 and 3, and the next line adds item 4.
        resize(Index);
        emplace_back();
    }
    return (*this)[Index];
}

const Text_String& Text_List::Item_Read(size_t Index) const
{
    return Index < size() ? (*this)[Index] : Text_String::Empty();
}

void Text_List::Item_Set(const Text_String& Text, size_t Index)
{
    if (Index == Text_None)
        return;
    // The text may be an item of this list, which moves when the list grows.
    auto Copy = Text;
    Item_At_Grow(Index) = std::move(Copy);
}

size_t Text_List::Item_Find(const Text_String& Value, std::u16string_view Operator) const
{
    const auto Found =
        std::find_if(begin(), end(), [&](const Text_String& Item) { return Item.Operator_Compare(Value, Operator); });
    return Found == end() ? Text_None : Found - begin();
}

Text_String Text_List::Text_Join() const
{
    Text_String Result;
    for (const auto& Item : *this)
    {
        const bool Enclosed =
            Text_Holds(Item, Delimiter) || Text_Holds(Item, Quote) || Item.find_first_of(u"\r\n") != Text_None;
        if (Enclosed)
        {
            auto Doubled = Item;
            Doubled.Occurrences_Replace(Quote, Quote + Quote, 0, Text_Option::All_Occurrences);
            Result.append(Quote).append(Doubled).append(Quote);
        }
        else
            Result += Item;
        Result += Delimiter;
    }
    // Each item was followed by a delimiter: "a" and two empty items give "a;;;", which shrinks to
    // "a".
    while (!Delimiter.empty() && Result.ends_with(Delimiter))
        Result.resize(Result.size() - Delimiter.size());
    return Result;
}

void Text_List::Text_Split(const Text_String& Text)
{
    // Collected aside, as the text may be an item of this list, whose items are replaced at the
    // end.
    std::vector<Text_String> Items;
    for (size_t Position = 0; Position < Text.size();)
    {
        Text_String Item;
        if (!Quote.empty() && Text[Position] == Quote.front())
        {
            const auto End = Closing_Quote_Find(Text, Position + 1, Quote.front());
            Item = Text.substr(Position + 1, End - Position - 1);
            // What follows the quote is skipped whatever it is; a longer delimiter is skipped whole.
            const bool Delimited = End < Text.size() && Text.compare(End + 1, Delimiter.size(), Delimiter) == 0;
            // For "a";b the closing quote is at 2 and the delimiter at 3, so the next item starts
            // at 4.
            Position = End + 1 + std::max<size_t>(Delimited ? Delimiter.size() : 0, 1);
        }
        else
        {
            const auto End = Delimiter.empty() ? Text.size() : std::min(Text.find(Delimiter, Position), Text.size());
            Item = Text.substr(Position, End - Position);
            // Ends the loop for "a;" too: there is no empty item after a last delimiter.
            Position = End + Delimiter.size();
        }
        Item.Occurrences_Replace(Quote + Quote, Quote, 0, Text_Option::All_Occurrences);
        Items.push_back(std::move(Item));
    }
    std::vector<Text_String>::operator=(std::move(Items));
}
