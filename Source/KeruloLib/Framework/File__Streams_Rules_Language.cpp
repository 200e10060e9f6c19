#include "KeruloLib/Framework/File__Streams_Rules.h"

#include <algorithm>

namespace
{
bool Language_Is_Unknown(const Text_String& Code)
{
    constexpr std::u16string_view Codes[] = {u"mis", u"und", u"???", u"   ", u"  "};
    return std::find(std::begin(Codes), std::end(Codes), Code) != std::end(Codes);
}

/// The shortest code for a language given by a code or by its English name; an unknown name stays as it is.
Text_String Language_Code_Normalise(const Text_String& Given)
{
    auto& Settings = Library_Settings::Get();
    auto Code = Given;
    Code.Case_Lower();
    if (Code.size() == 3)
    {
        const auto& Short = Settings.Language_Code_Short(Code);
        return Short.empty() ? Code : Short;
    }
    if (Code.size() < 3)
        return Code;
    const auto Found = Settings.Language_Code_From_Name(Code);
    if (!Found.empty())
        return Found;
    // "en_US", but not the first letters of a name.
    const Text_String Start = Code.substr(0, 2);
    const bool Cut = (Code[2] < u'a' || Code[2] > u'z') && Code[2] < 0x80;
    return Cut && !Settings.Value_Translate(u"Language_" + Start).starts_with(u"Language_") ? Start : Given;
}

/// A country has capital letters ("US"), a script of four letters begins with one ("Hant").
Text_String Subtag_Name(const Text_String& Subtag)
{
    auto Name = Text_String(Subtag).Case_Upper();
    if (Name.size() == 4)
        Name.replace(1, 3, Subtag, 1);
    return Name;
}
}

void File__Streams::Field_Rules::Language_Describe()
{
    const auto Stored = Get(Field);
    auto Languages = Values_Split(Stored);
    std::vector<Text_List> Tags;
    for (auto& Language : Languages)
    {
        Text_List Tag;
        Tag.Delimiter = u"-";
        Tag.Quote.clear();
        Tag.Text_Split(Language);
        if (!Tag.empty())
            Tag[0] = Language_Code_Normalise(Tag[0]);
        if (Tag.size() > 1)
            Tag[1].Case_Lower();
        if (!Tag.empty() && Language_Is_Unknown(Tag[0]))
            Tag.clear();
        Language = Tag.Text_Join();
        Tags.push_back(std::move(Tag));
    }

    // The normalised languages come back here, and stay.
    const auto Normalised = Languages.Text_Join();
    if (Normalised != Stored)
        Set(Field, Normalised);
    else
        Language_Texts_Set(Tags);
}

void File__Streams::Field_Rules::Language_Texts_Set(const std::vector<Text_List>& Tags)
{
    Text_List Names = Values_Split({}), Codes2 = Names, Codes3 = Names, Full = Names;
    for (const auto& Tag : Tags)
    {
        const auto& Code = Tag.Item_Read(0);
        Names.push_back(Code.empty() ? Code : Translate(u"Language_", Code));
        if (Tag.size() > 1)
            Names.back().append(u" (").append(Subtag_Name(Tag[1])).append(u")");
        const bool Short = Code.size() == 2;
        Codes2.push_back(Short ? Code : Text_String());
        Codes3.push_back(Code.size() == 3 ? Code : Library_Settings::Get().Language_Code_Long(Code));
        Full.push_back(Short ? Tag.Text_Join() : Text_String());
    }

    const auto Name = Names.Text_Join();
    const Text_String Texts[] = {Name, Name, Codes2.Text_Join(), Codes3.Text_Join(), Full.Text_Join()};
    // Chapters have the first of these fields only.
    const auto Count = std::min(std::size(Texts), Library_Settings::Field_Count(Field.Kind) - Field.Index - 1);
    for (size_t Index = Count; Index-- > 0;)
        Set(Field + (Index + 1), Texts[Index]);
}
