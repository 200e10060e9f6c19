/*
 * Chooses the form of a report from the library settings and builds it for a whole file, a single
 * stream or several files joined. Report_Build hands some settings to other document builders;
 * otherwise Form_Read decides between templates, expanded section by section, and the built-in
 * forms, which Report_Writer makes from titles and field lines. Pieces of a report are put
 * together with plain "\n", and the configured line separator is put in at the very end.
 * Reports_Join then adds what goes around and between finished reports.
 */
#include "KeruloLib/Export/Report.h"

#include "KeruloLib/Export/Mpeg7_Document.h"
#include "KeruloLib/Export/PBCore_Document.h"
#include "KeruloLib/Export/Report_Template.h"
#include "KeruloLib/Export/Xml_Name.h"
#include "KeruloLib/Settings/Library_Settings.h"

#include <algorithm>

namespace
{
// The first three values are indexes into the frames of File_Write, so their order must match;
// Template has no frame and is handled outside Report_Writer.
enum class Report_Form : uint8_t
{
    Text,
    Html,
    Xml,
    Template,
};

// Must follow the order of Stream_Kind, since it is indexed by it. The names are also the keys of
// template sections, with endings such as "_Begin" added.
constexpr std::u16string_view Kind_Names[Stream_Kind_Count] = {
    u"General", u"Video", u"Audio", u"Text", u"Chapters", u"Image", u"Menu"};

Report_Form Form_Read()
{
    const auto& Settings = Library_Settings::Get();
    // One filled section for any kind is enough to make it a template, whatever name the setting
    // holds. Without one, a text other than "HTML" or "XML" means plain text.
    if (std::any_of(std::begin(Kind_Names), std::end(Kind_Names),
            [&](auto Name) { return !Settings.Inform_Template_Section(Name).empty(); }))
        return Report_Form::Template;
    const auto Inform = Settings.Inform_Template_Read();
    return Inform == u"HTML" ? Report_Form::Html : Inform == u"XML" ? Report_Form::Xml : Report_Form::Text;
}

void All_Replace(Text_String& Text, std::u16string_view Searched, std::u16string_view Replacement)
{
    Text.Occurrences_Replace(Searched, Replacement, 0, Text_Option::All_Occurrences);
}

/// Texts are put together with "\n", whatever line ends the values bring; here they get those that are asked for.
Text_String Lines_End(Text_String Text)
{
    // The pair goes first: were "\r" replaced before it, "\r\n" would turn into two line ends.
    All_Replace(Text, u"\r\n", u"\n");
    All_Replace(Text, u"\r", u"\n");
    All_Replace(Text, u"\n", Library_Settings::Get().LineSeparator_Read());
    return Text;
}

/// The same for templates, where line ends are written as escapes.
Text_String Template_Lines_End(Text_String Text)
{
    // These are a backslash and a letter, not control characters. As in Lines_End the pair goes
    // first; Lines_End then deals with the real line ends too.
    All_Replace(Text, u"\\r\\n", u"\n");
    All_Replace(Text, u"\\r", u"\n");
    All_Replace(Text, u"\\n", u"\n");
    return Lines_End(std::move(Text));
}

/// Markup characters as entities; characters that XML doesn't allow even so are left out.
Text_String Markup_Escape(const Text_String& Text)
{
    Text_String Result;
    // One pass over the input, so the ampersand of an entity just inserted isn't escaped a second
    // time. Surrogates lie within the accepted range, which keeps characters above 0xFFFF whole.
    for (const auto Unit : Text)
    {
        if (Unit == u'&')
            Result += u"&amp;";
        else if (Unit == u'"')
            Result += u"&quot;";
        else if (Unit == u'<')
            Result += u"&lt;";
        else if (Unit == u'>')
            Result += u"&gt;";
        else if (Unit == u'\t' || Unit == u'\n' || Unit == u'\r' || (Unit >= u' ' && Unit <= 0xFFFD))
            Result += Unit;
    }
    return Result;
}

/// The three built-in forms. Lines end with "\n". The first rows of the fields are the same in every kind.
class Report_Writer
{
public:
    Report_Writer(Nested_Analysis& Source, Report_Form Chosen)
        : Analysis(Source)
        , Form(Chosen)
    {
        auto& Settings = Library_Settings::Get();
        Complete = Settings.Complete_Read();
        Separator = Settings.Term_Translate(u"  Config_Text_Separator");
        Number_Tag = Settings.Term_Translate(u"  Config_Text_NumberTag");
        // A width of 0 keeps the default of 32 columns.
        if (const auto Width = Settings.Term_Translate(u"  Config_Text_ColumnSize").UInt8_Parse())
            Column_Width = Width;
    }

    Text_String File_Write() const;
    Text_String Fields_Write(Stream_Kind Kind, size_t Pos) const;

private:
    Text_String Stream_Title(Stream_Kind Kind, size_t Pos) const;
    Text_String Field_Line(Text_String Label, const Text_String& Value) const;

    Nested_Analysis& Analysis;
    Report_Form Form;
    bool Complete;
    Text_String Separator;
    Text_String Number_Tag;
    size_t Column_Width = 32;
};

Text_String Report_Writer::Field_Line(Text_String Label, const Text_String& Value) const
{
    switch (Form)
    {
    case Report_Form::Html:
        return u"  <tr>\n    <td><i>" + Markup_Escape(Label) + u" :</i></td>\n    <td colspan=\"3\">" +
               Markup_Escape(Value) + u"</td>\n  </tr>\n";
    case Report_Form::Xml:
        Label = Xml_Name_Make(std::move(Label));
        return u'<' + Label + u'>' + Markup_Escape(Value) + u"</" + Label + u">\n";
    default:
        // Pads short labels and never cuts long ones: at a column width of 32, "Width" gets 27
        // spaces and a label of 40 characters stays as it is.
        Label.resize(std::max(Label.size(), Column_Width), u' ');
        Label.append(Separator).append(Value).append(u"\n");
        std::erase(Label, u'\0'); // it would end the text for whoever encodes it
        return Label;
    }
}

Text_String Report_Writer::Fields_Write(Stream_Kind Kind, size_t Pos) const
{
    // The field that keeps an earlier report of this very stream is no part of the next one.
    constexpr auto Inform = Field_Ref(General_Inform).Index;

    Text_String Result;
    const auto Count = Analysis.Field_Count(Kind, Pos);
    for (size_t Field = 0; Field < Count; ++Field)
    {
        if (Field == Inform)
            continue;
        const auto Value = Analysis.Field_By_Index(Kind, Pos, Field);
        if (Value.empty() ||
            !(Complete || Analysis.Field_By_Index(Kind, Pos, Field, Field_Info::Flags).starts_with(u'Y')))
            continue;
        auto Label = Analysis.Field_By_Index(Kind, Pos, Field, Field_Info::Label);
        if (Label.empty())
            Label = Analysis.Field_By_Index(Kind, Pos, Field, Field_Info::Name);
        Result += Field_Line(std::move(Label), Value);
    }
    return Result;
}

Text_String Report_Writer::Stream_Title(Stream_Kind Kind, size_t Pos) const
{
    const auto Name = Analysis.Field_By_Index(Kind, Pos, Field_Ref(General_StreamKind_String).Index);
    const auto Number = Analysis.Field_By_Index(Kind, Pos, Field_Ref(General_StreamKindPos).Index);
    if (Form == Report_Form::Xml)
    {
        const auto Id = Number.empty() ? Text_String() : u" streamid=\"" + Markup_Escape(Number) + u'"';
        // Opens an element that isn't closed here, like the table below; File_Write adds the end
        // from its frame.
        return u"<track type=\"" + Markup_Escape(Name) + u'"' + Id + u">\n";
    }
    const auto Title = Number.empty() ? Name : Text_String(Name + Number_Tag + Number);
    if (Form == Report_Form::Text)
        return Title + u'\n';
    return u"<table width=\"100%\" border=\"0\" cellpadding=\"1\" cellspacing=\"2\" "
           u"style=\"border:1px solid Navy\">\n<tr>\n    <td width=\"150\"><h2>" +
           Markup_Escape(Title) + u"</h2></td>\n  </tr>\n";
}

Text_String Report_Writer::File_Write() const
{
    struct Frame
    {
        std::u16string_view File_Begin;
        std::u16string_view Stream_End;
        std::u16string_view File_End;
    };
    static constexpr Frame Frames[] = {
        {u"", u"\n", u""},
        {u"<html>\n\n<head>\n<META http-equiv=\"Content-Type\" content=\"text/html; charset=utf-8\" "
         u"/></head>\n<body>\n",
            u"</table>\n<br />\n", u"\n</body>\n</html>\n"},
        {u"<File>\n", u"</track>\n\n", u"</File>\n"},
    };
    // Form can't be Template here, which would read past the three frames: both places that create
    // a Report_Writer deal with that form first.
    const auto& Around = Frames[static_cast<size_t>(Form)];

    Text_String Result = Around.File_Begin;
    for (size_t Index = 0; Index < Stream_Kind_Count; ++Index)
    {
        const auto Kind = static_cast<Stream_Kind>(Index);
        const auto Count = Analysis.Field_Count(Kind);
        for (size_t Pos = 0; Pos < Count; ++Pos)
            Result.append(Stream_Title(Kind, Pos)).append(Fields_Write(Kind, Pos)).append(Around.Stream_End);
    }
    return Result.append(Around.File_End);
}

/// The sections of a template in their order, with each stream's expansion of the section of its kind.
Text_String Template_Write(Nested_Analysis& Analysis)
{
    const auto Section = [](Text_String Name) { return Library_Settings::Get().Inform_Template_Section(Name); };

    auto Result = Section(u"File_Begin");
    for (size_t Index = 0; Index < Stream_Kind_Count; ++Index)
    {
        const auto Kind = static_cast<Stream_Kind>(Index);
        const Text_String Name = Kind_Names[Index];
        const bool General = Kind == Stream_Kind::General;
        // General is expanded at most once, and its begin and end sections are written even
        // without such a stream; other kinds without streams are left out whole.
        const auto Count = General ? std::min<size_t>(Analysis.Field_Count(Kind), 1) : Analysis.Field_Count(Kind);
        if (Count == 0 && !General)
            continue;
        Result += Section(Name + u"_Begin");
        // The middle section goes between streams only: two audio streams give Audio_Begin, Audio,
        // Audio_Middle, Audio, Audio_End.
        for (size_t Pos = 0; Pos < Count; ++Pos)
            Result.append(Pos ? Section(Name + u"_Middle") : u"")
                .append(Template_Expand(Section(Name), Analysis, Kind, Pos));
        Result += Section(Name + u"_End");
    }
    return Result + Section(u"File_End");
}
}

Text_String Report_Build(Nested_Analysis& Analysis)
{
    const auto Inform = Library_Settings::Get().Inform_Template_Read();
    // These names are tested before Form_Read, which doesn't know them and would choose a template
    // or plain text.
    if (Inform == u"MPEG-7")
        return Mpeg7_Document_Build(Analysis);
    if (Inform == u"PBCore" || Inform == u"PBCore_1.2")
        return PBCore_Document_Build(Analysis);
    const auto Form = Form_Read();
    if (Form == Report_Form::Template)
        return Template_Lines_End(Template_Write(Analysis));
    return Lines_End(Report_Writer(Analysis, Form).File_Write());
}

Text_String Stream_Report(Nested_Analysis& Analysis, Stream_Kind Kind, size_t Pos)
{
    // The kind is tested first, so that None reaches neither the count nor the index into
    // Kind_Names.
    if (Kind == Stream_Kind::None || Pos >= Analysis.Field_Count(Kind))
        return {};
    const auto Form = Form_Read();
    // The settings "MPEG-7" and "PBCore" have no form of their own here: unless a section is
    // filled, such a stream gets plain text lines. No built-in form adds a title or frame to a
    // single stream.
    if (Form != Report_Form::Template)
        return Lines_End(Report_Writer(Analysis, Form).Fields_Write(Kind, Pos));
    const auto Section = Library_Settings::Get().Inform_Template_Section(Kind_Names[Index_Of(Kind)]);
    return Template_Lines_End(Template_Expand(Section, Analysis, Kind, Pos));
}

Text_String Reports_Join(const std::vector<Text_String>& Reports)
{
    // A template of the caller keeps what goes around several files in its rows 9 to 11.
    const auto Inform = Library_Settings::Get().Inform_Template_Read();
    const Text_Table Template(Inform);
    auto Begin = Template.Cell_Read(9, 1);
    const auto& Middle = Template.Cell_Read(10, 1);
    auto End = Template.Cell_Read(11, 1);
    // Each XML report is a File element without a declaration, so the declaration and the common
    // root are added here, once for all files. Their line ends go through Lines_End to match those
    // of the reports.
    if (Inform == u"XML")
    {
        Begin = Lines_End(u"<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<Kerulo>\n");
        End = Lines_End(u"</Kerulo>\n");
    }

    auto Result = Begin;
    // Middle goes before each report but the first; without reports the result is Begin followed
    // directly by End.
    for (size_t File = 0; File < Reports.size(); ++File)
        Result.append(File ? Middle : u"").append(Reports[File]);
    return Result.append(End);
}
