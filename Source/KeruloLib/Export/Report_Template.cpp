#include "KeruloLib/Export/Report_Template.h"

#include "KeruloLib/Settings/Library_Settings.h"

#include <algorithm>

namespace
{
// Syntax characters that are to be text stand as non-characters until the expansion is over. So no step reads what a
// file or a language brought in as template again, and every step ends.
constexpr std::u16string_view Syntax = u"$%[](),;\"\\";
constexpr char16_t First_Mark = u'\uFDD0';

char16_t Mark_Of(char16_t Unit)
{
    const auto Found = Syntax.find(Unit);
    return Found == Syntax.npos ? Unit : static_cast<char16_t>(First_Mark + Found);
}

bool Mark_Is(char16_t Unit)
{
    return Unit >= First_Mark && Unit < First_Mark + Syntax.size();
}

Text_String Protected(Text_String Text)
{
    std::erase_if(Text, Mark_Is);
    std::transform(Text.begin(), Text.end(), Text.begin(), Mark_Of);
    return Text;
}

Text_String Escapes_Protect(const Text_String& Text)
{
    constexpr std::u16string_view Escapable = u"\\[],;()";
    Text_String Result;
    for (size_t Position = 0; Position < Text.size(); ++Position)
    {
        const bool Escape = Text[Position] == u'\\' && Position + 1 < Text.size() &&
                            Escapable.find(Text[Position + 1]) != Escapable.npos;
        Result += Escape ? Mark_Of(Text[++Position]) : Text[Position];
    }
    return Result;
}

Text_String Marks_Restore(Text_String Text)
{
    for (auto& Unit : Text)
        if (Mark_Is(Unit))
            Unit = Syntax[Unit - First_Mark];
    return Text;
}

/// Replaces each text between two delimiters. A delimiter is plain text when it is one of the last two characters or
/// when Opens, given what follows it, says no.
template<class Opens_Type, class Value_Type>
Text_String Enclosed_Replace(const Text_String& Text, char16_t Delimiter, Opens_Type Opens, Value_Type Value)
{
    Text_String Result;
    size_t Done = 0;
    for (size_t Begin = 0; (Begin = Text.find(Delimiter, Begin)) != Text_None;)
    {
        const auto End = Text.find(Delimiter, Begin + 1);
        if (End == Text_None)
            break;
        if (Begin + 2 >= Text.size() || !Opens(std::u16string_view(Text).substr(Begin + 1)))
        {
            ++Begin;
            continue;
        }
        Result.append(Text, Done, Begin - Done).append(Value(Text_String(Text.substr(Begin + 1, End - Begin - 1))));
        Done = Begin = End + 1;
    }
    return Result.append(Text, Done);
}

class Expansion
{
public:
    Expansion(Nested_Analysis& Source, Stream_Kind Stream, size_t Position)
        : Analysis(Source)
        , Kind(Stream)
        , Pos(Position)
    {}

    Text_String Terms_Translate(const Text_String& Text) const;
    Text_String Conditionals_Choose(Text_String Text) const;
    Text_String Groups_Choose(Text_String Text) const;
    Text_String Fields_Insert(const Text_String& Text) const;

private:
    Text_String Standard_Value(std::u16string_view Name) const;

    Nested_Analysis& Analysis;
    Stream_Kind Kind;
    size_t Pos;
};

/// Position and name of the first "%Name%".
struct Placeholder
{
    explicit Placeholder(const Text_String& Text)
    {
        const auto Start = Text.find(u'%');
        const auto End = Start == Text_None ? Text_None : Text.find(u'%', Start + 1);
        if (End == Text_None)
            return;
        Begin = Start;
        Name = Text.substr(Start + 1, End - Start - 1);
    }

    size_t Length() const { return Name.size() + 2; }

    size_t Begin = Text_None;
    Text_String Name;
};

Text_String Expansion::Standard_Value(std::u16string_view Name) const
{
    const auto Field = Library_Settings::Get().Field_Find(Kind, Name);
    return Field == Text_None ? Text_String() : Protected(Analysis.Field_By_Index(Kind, Pos, Field));
}

Text_String Expansion::Terms_Translate(const Text_String& Text) const
{
    return Enclosed_Replace(
        Text, u'$', [](std::u16string_view Rest) { return !Rest.starts_with(u"if("); },
        [](const Text_String& Term) {
            const auto Translation = Library_Settings::Get().Term_Translate(Term);
            return Translation == Term ? Term : Protected(Translation);
        });
}

Text_String Expansion::Conditionals_Choose(Text_String Text) const
{
    constexpr std::u16string_view Opening = u"$if(";
    for (size_t Begin; (Begin = Text.find(Opening)) != Text_None;)
    {
        const auto End = Text.find(u')', Begin);
        if (End == Text_None)
            break;
        Text_List Arguments;
        Arguments.Delimiter = u",";
        Arguments.Text_Split(Text.substr(Begin + Opening.size(), End - Begin - Opening.size()));

        const Placeholder Condition(Arguments.Item_Read(0));
        auto Branch = Arguments.Item_Read(Standard_Value(Condition.Name).empty() ? 2 : 1);
        for (;;)
        {
            const Placeholder Field(Branch);
            if (Field.Name.empty())
                break;
            Branch.replace(Field.Begin, Field.Length(), Standard_Value(Field.Name));
        }
        Text.replace(Begin, End + 1 - Begin, Branch);
    }
    return Text;
}

Text_String Expansion::Groups_Choose(Text_String Text) const
{
    for (size_t Begin; (Begin = Text.find(u'[')) != Text_None;)
    {
        const auto End = Text.find(u']', Begin);
        if (End == Text_None || End == Begin + 1)
            break;
        Text_String Group = Text.substr(Begin + 1, End - Begin - 1);
        const Placeholder Key(Group);
        const auto Value = Standard_Value(Key.Name);
        if (Value.empty())
            Group.clear();
        else
            Group.replace(Key.Begin, Key.Length(), Value);
        Text.replace(Begin, End + 1 - Begin, Group);
    }
    return Text;
}

Text_String Expansion::Fields_Insert(const Text_String& Text) const
{
    return Enclosed_Replace(
        Text, u'%', [](std::u16string_view Rest) { return Rest[0] >= u'A' && Rest[0] <= u'Z'; },
        [this](const Text_String& Name) {
            // "Inform" is the report that is being made.
            return Name == u"Inform" ? Text_String() : Protected(Analysis.Field_By_Name(Kind, Pos, Name));
        });
}
}

Text_String Template_Expand(const Text_String& Section, Nested_Analysis& Analysis, Stream_Kind Kind, size_t Pos)
{
    const Expansion Stream(Analysis, Kind, Pos);
    auto Text = Stream.Terms_Translate(Escapes_Protect(Section));
    Text = Stream.Conditionals_Choose(std::move(Text));
    Text = Stream.Groups_Choose(std::move(Text));
    return Marks_Restore(Stream.Fields_Insert(Text));
}
