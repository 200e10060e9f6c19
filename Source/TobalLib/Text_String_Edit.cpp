/*
 * Extracts, replaces, strips, recases and compares text one UTF-16 code unit at a time, so a
 * change of case keeps the length. Comparing and searching without case lower both sides through
 * the same per-unit mapping that lowers a whole text. Operator_Compare first decides between
 * numbers and text, then answers from a single ordering, except for IN, which is a search.
 */
#include "TobalLib/Text_String.h"

#include <algorithm>
#include <cctype>

namespace
{
// Units from 128 to 255 follow an 8-bit locale; the ASCII letters follow none.
char16_t Unit_Lower(char16_t Unit)
{
    if (Unit < 0x80)
        return Unit >= u'A' && Unit <= u'Z' ? Unit + 0x20 : Unit;
    // std::tolower is defined only for values that fit an unsigned char, so units from 256 up must
    // not reach it.
    return Unit < 0x100 ? static_cast<char16_t>(std::tolower(Unit)) : Unit;
}

char16_t Unit_Upper(char16_t Unit)
{
    if (Unit < 0x80)
        return Unit >= u'a' && Unit <= u'z' ? Unit - 0x20 : Unit;
    return Unit < 0x100 ? static_cast<char16_t>(std::toupper(Unit)) : Unit;
}

std::weak_ordering Caseless_Order(std::u16string_view A, std::u16string_view B)
{
    // A text that is the beginning of the other comes first: "AB" stands before "abc".
    return std::lexicographical_compare_three_way(A.begin(), A.end(), B.begin(), B.end(),
        [](char16_t Left, char16_t Right) -> std::weak_ordering { return Unit_Lower(Left) <=> Unit_Lower(Right); });
}

bool Caseless_Contains(std::u16string_view Text, std::u16string_view Searched)
{
    const auto Found = std::search(Text.begin(), Text.end(), Searched.begin(), Searched.end(),
        [](char16_t Left, char16_t Right) { return Unit_Lower(Left) == Unit_Lower(Right); });
    // Two empty texts make the search return the end, which would look like a miss, so an empty
    // searched text is tested by itself.
    return Searched.empty() || Found != Text.end();
}
}

Text_String Text_String::Between_Extract(
    std::u16string_view Begin, std::u16string_view End, size_t Position, Text_Option Option) const
{
    const auto Begin_Position = find(Begin, Position);
    if (Begin_Position == npos)
        return {};
    // With the markers "[" and "]", "a[b]c" gives First 2 and Last 3, hence "b".
    const auto First = Begin_Position + Begin.size();
    const auto Last = End.empty() ? npos : find(End, First);
    if (Last == npos)
        return End.empty() || Option == Text_Option::Take_Rest ? substr(First) : std::u16string();
    return substr(First, Last - First);
}

size_t Text_String::Occurrences_Replace(
    std::u16string_view Searched, std::u16string_view Replacement, size_t Position, Text_Option Option)
{
    // An empty match would never move the search forward, so the loop below would not end.
    if (Searched.empty())
        return 0;
    auto Found = find(Searched, Position);
    if (Found == npos)
        return 0;

    // Built anew: replacing in place would move the rest of the text at every occurrence.
    std::u16string Result;
    size_t Count = 0;
    size_t Copied = 0;
    do
    {
        // Replacing "X" by "--" in "aXbX" moves Copied from 0 to 2 to 4 and gives "a--b--". The
        // search runs on the old text, so a replacement that contains the searched text isn't
        // replaced again.
        Result.append(*this, Copied, Found - Copied).append(Replacement);
        Copied = Found + Searched.size();
        ++Count;
        Found = Option == Text_Option::All_Occurrences ? find(Searched, Copied) : npos;
    } while (Found != npos);
    Result.append(*this, Copied);
    *this = std::move(Result);
    return Count;
}

bool Text_String::Digits_Only() const
{
    return !empty() && std::all_of(begin(), end(), [](char16_t Unit) { return Unit >= u'0' && Unit <= u'9'; });
}

Text_String& Text_String::Case_Lower()
{
    std::transform(begin(), end(), begin(), Unit_Lower);
    return *this;
}

Text_String& Text_String::Case_Upper()
{
    std::transform(begin(), end(), begin(), Unit_Upper);
    return *this;
}

Text_String& Text_String::Left_Strip(char16_t Char)
{
    if (!starts_with(Char))
        return *this;
    // When the text holds nothing but Char, the search gives npos and everything is erased.
    erase(0, find_first_not_of(Char));
    resize(std::min(find(u'\0'), size()));
    return *this;
}

Text_String& Text_String::Right_Strip(char16_t Char)
{
    // Without another unit the search gives npos, and npos + 1 wraps to 0, which empties the text.
    resize(find_last_not_of(Char) + 1);
    return *this;
}

bool Text_String::Operator_Compare(const Text_String& Other, std::u16string_view Operator) const
{
    const bool As_Numbers = Digits_Only() && Other.Digits_Only();
    // Texts end at their first NUL.
    const std::u16string_view A = c_str();
    const std::u16string_view B = Other.c_str();
    // IN asks whether this text contains Other, and is false for two texts of digits.
    if (Operator == u"IN")
        return !As_Numbers && Caseless_Contains(A, B);

    // As numbers 10 is greater than 9; as text "10" would come before "9".
    const std::weak_ordering Order = As_Numbers ? Int64_Parse() <=> Other.Int64_Parse() : Caseless_Order(A, B);
    if (Operator == u"==")
        return Order == 0;
    if (Operator == u"<")
        return Order < 0;
    if (Operator == u"<=")
        return Order <= 0;
    if (Operator == u">=")
        return Order >= 0;
    if (Operator == u">")
        return Order > 0;
    // An unknown operator gives false.
    return (Operator == u"!=" || Operator == u"<>") && Order != 0;
}
