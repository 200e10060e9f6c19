/*
 * Loads a language and turns terms, values, numbers and field names into its words. Language_Load
 * fills two dictionaries: Language serves terms and field labels, Value_Language serves values and
 * units. The raw mode replaces only the first, so values keep the language loaded before. Both are
 * used under Lock, while the search for a language code reads the built-in English table without
 * it.
 */
#include "KeruloLib/Settings/Library_Settings.h"

namespace
{
/// Which form of its unit a number takes: 0 for none at all, 1 for one, 2 for a few, 3 for many.
int Plural_Form(const Text_String& Number)
{
    const auto Value = Number.UInt32_Parse();
    const auto Last_Digit = Value % 10;
    // Only the single character "0" means none; a longer text that parses as 0, such as "0.5",
    // takes the singular.
    if (Value == 0)
        return Number.size() == 1 ? 0 : 1;
    if (Value == 1)
        return 1;
    // The tens digit keeps 12 to 14 out of the few: 22 gives 2, but 12 and 112 give 3, as do 5 and
    // 21.
    return Last_Digit >= 2 && Last_Digit <= 4 && Value / 10 % 10 != 1 ? 2 : 3;
}

Text_String Terms_Translate(const Text_Dictionary& Language, const Text_String& Term)
{
    if (Term.find(Value_Separator) == Text_None)
        return Language.Value_Get(Term);

    Text_List Parts;
    Parts.Delimiter = Value_Separator;
    Parts.Quote.clear(); // quotes are part of a title
    Parts.Text_Split(Term);
    for (auto& Part : Parts)
        Part = Language.Value_Get(Part);
    return Parts.Text_Join();
}
}

void Library_Settings::Language_Load(const Text_Table& Rows)
{
    const Section_Lock_Scope Scope(Lock);

    // Raw mode needs exactly one row with the one cell "raw"; an empty table fails the first test
    // and loads English.
    Raw_Field_Names = Rows.size() == 1 && Rows[0].size() == 1 && Rows[0][0] == u"raw";
    if (Raw_Field_Names)
    {
        Language.clear();
        Language.insert({{u"  Config_Text_ColumnSize", u"32"}, {u"  Config_Text_Separator", u" : "},
            {u"  Config_Text_NumberTag", u" #"}});
    }
    else
    {
        // Each load starts from English, so terms that the new language lacks stay readable and
        // nothing of the previous one remains. A row with a key alone stores an empty text, which
        // Number_With_Unit reads as "no plural forms" for a key such as a unit followed by 1.
        Language = English_Get();
        for (const auto& Row : Rows)
            if (!Row.empty())
                Language.insert_or_assign(Row[0], Row.Item_Read(1));
        Value_Language = Language;
    }

    for (auto& Table : Fields)
        if (Table.Loaded)
            Field_Labels_Build(Table.Content.Rows);
}

Text_String Library_Settings::Term_Translate(const Text_String& Term)
{
    const Section_Lock_Scope Scope(Lock);
    return Terms_Translate(Language, Term);
}

Text_String Library_Settings::Value_Translate(const Text_String& Value)
{
    const Section_Lock_Scope Scope(Lock);
    return Terms_Translate(Value_Language, Value);
}

void Library_Settings::Field_Labels_Build(Text_Table& Rows) const
{
    for (auto& Row : Rows)
    {
        // A copy, since the suffixes are cut from it while the row must keep its full name. Labels
        // are made from names, never from older labels, so this can run after every load.
        auto Name = Row[static_cast<size_t>(Field_Info::Name)];
        auto& Label = Row[static_cast<size_t>(Field_Info::Label)];
        if (Raw_Field_Names)
            Label = Language.Value_Get(Name);
        else
        {
            // A derived text has the label of its value: "Duration/String3" that of "Duration".
            for (char16_t Digit = u'1'; Digit <= u'9'; ++Digit)
                Name.Occurrences_Replace(Text_String(u"/String") + Digit, u"");
            // Must follow the numbered forms: done first, it would leave "Duration3" of
            // "Duration/String3".
            Name.Occurrences_Replace(u"/String", u"");

            const auto Slash = Name.find(u'/');
            // Without a slash the length is Text_None and the whole name is taken. "Format/Info"
            // is looked up as "Format" and "Info", joined again by the slash.
            Label = Language.Value_Get(Name.substr(0, Slash));
            if (Slash != Text_None)
                Label.append(u"/").append(Language.Value_Get(Name.substr(Slash + 1)));
        }
        Row[static_cast<size_t>(Field_Info::Label_Measure)] =
            Language.Value_Get(Row[static_cast<size_t>(Field_Info::Measure)]);
    }
}

Text_String Library_Settings::Number_With_Unit(const Text_String& Number, const Text_String& Unit, bool Plural_Off)
{
    if (Number.empty())
        return {};
    const Section_Lock_Scope Scope(Lock);

    // A language without plural forms has an empty one.
    const auto Singular = Value_Language.find(Unit + u'1');
    if (Singular != Value_Language.end() && Singular->second.empty())
        return Number + Value_Language.Value_Get(Unit);

    auto Result = Number;
    // Taken before the point is replaced, as the language's separator may be another text; without
    // a point it is the length.
    const auto Point = std::min(Result.find(u'.'), Result.size());
    Result.Occurrences_Replace(u".", Value_Language.Value_Get(u"  Config_Text_FloatSeparator"));
    // A minus sign raises the threshold by one: "1234.5" has Point 4 and is split after the 1,
    // while "-123", also 4, must not become "-" and "123".
    if (Point > 3 + size_t{Result.starts_with(u'-')})
        Result.insert(Point - 3, Value_Language.Value_Get(u"  Config_Text_ThousandsSeparator"));

    // Units that are abbreviations have no forms at all.
    if (Plural_Off || Singular == Value_Language.end())
        return Result + Value_Language.Value_Get(Unit);
    // Uses the original number, because Result may already hold separators that would disturb the
    // parsing.
    const auto Form = Plural_Form(Number);
    if (Form == 0)
    {
        const auto Nothing = Value_Language.find(Unit + u'0');
        // The text for none replaces the number as well; a unit without one falls through to its
        // singular.
        if (Nothing != Value_Language.end())
            return Nothing->second;
    }
    return Result + Value_Language.Value_Get(Unit + (Form == 0 ? u'1' : static_cast<char16_t>(u'0' + Form)));
}

Text_String Library_Settings::Language_Code_From_Name(const Text_String& Name)
{
    const std::u16string_view Prefix = u"Language_";
    const auto Searched = Text_String(Name).Case_Lower();
    const auto& Terms = English_Get();
    // The dictionary is sorted, so the keys with this prefix stand together and the walk ends at
    // the first other key. Names are compared in English whatever language is loaded, and
    // "Language_fr" yields "fr".
    for (auto Term = Terms.lower_bound(Prefix); Term != Terms.end() && Term->first.starts_with(Prefix); ++Term)
        if (Text_String(Term->second).Case_Lower() == Searched)
            return Term->first.substr(Prefix.size());
    return {};
}
