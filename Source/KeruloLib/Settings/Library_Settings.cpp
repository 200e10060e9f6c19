/*
 * Takes the library's options as pairs of text and answers questions about them. Setting_Apply
 * lower-cases the key, replaces a value that names a file by its text, then takes Lock and calls a
 * function from the matching row of Options. Those functions run with Lock held and use Values and
 * the tables directly, so the private helpers here take no lock themselves. When Defaults_Set or
 * the "language" option reaches Language_Load, that locks again, so Lock must admit the thread
 * that already holds it. Four options are kept in atomics, for readers that don't lock.
 */
#include "KeruloLib/Settings/Library_Settings.h"

#include "KeruloLib/Settings/Tables.h"
#include "TobalLib/Disk_File.h"

#include <algorithm>

namespace
{
constexpr std::u16string_view File_Prefix = u"file://";

/// The text of a file that a value names; empty when it can't be read.
std::string File_Content_Read(const Text_String& Reference)
{
    constexpr uint64_t Whole_File_Limit = 0xFFFFFFFF;
    constexpr size_t Reduced_Size = 1 << 20;

    // Drops the 7 characters of the prefix. Both callers check for the prefix first, so the text
    // is never shorter than that.
    const Text_String Name = Reference.substr(File_Prefix.size());
    std::string Content;
    // A file below the limit of 4294967295 bytes is asked for whole; for a larger one the request
    // is cut to 1 << 20 = 1048576 bytes, to bound the memory it takes.
    Disk_File::Content_Read(Name, Content, Disk_File::Size_Of_Path(Name) < Whole_File_Limit ? Text_None : Reduced_Size);
    return Content;
}

/// Stands for the text of a file when the value says so: UTF-8, else the local code page.
Text_String Value_Resolve(const Text_String& Value)
{
    if (!Value.starts_with(File_Prefix))
        return Value;
    const auto Content = File_Content_Read(Value);
    auto Text = Text_String::Utf8_Make(Content.c_str());
    // An empty result counts as "not UTF-8", so an empty or unreadable file passes through both
    // conversions and stays empty.
    if (Text.empty())
        Text.Local_Assign(Content.c_str());
    // Editors may end a line with LF alone; the rows of a table end with both.
    Text.Occurrences_Replace(u"\r\n", u"\n", 0, Text_Option::All_Occurrences);
    // The pairs had to shrink to LF first: applied directly, this step would turn "\r\n" into
    // "\r\r\n". So "a\r\nb\nc" becomes "a\nb\nc", then "a\r\nb\r\nc".
    Text.Occurrences_Replace(u"\n", u"\r\n", 0, Text_Option::All_Occurrences);
    return Text;
}

/// An option that is accepted and has no effect.
void Nothing_Set(Library_Settings&, const Text_String&) {}

Text_String Value_Text(bool Value)
{
    // False is the empty text, not "0", because Value_Parse takes any text at all as true. What a
    // "_get" key answers can thus be set again with the same effect.
    return Value ? u"1" : u"";
}

Text_String Value_Text(float Value)
{
    return Text_String::Number_Make(Value);
}

Text_String Value_Text(uint64_t Offset)
{
    // The counterpart of Value_Parse for offsets: "-1" and Text_None stand for each other in both
    // directions.
    return Offset == Text_None ? Text_String(u"-1") : Text_String::Number_Make(Offset);
}

// Lets Kept call Value_Text for a member of any type it is used with, text included.
Text_String Value_Text(const Text_String& Value)
{
    return Value;
}

template<class Type>
Type Value_Parse(const Text_String& Text)
{
    // The branches return different types, so the choice has to be made at compile time; an
    // ordinary "if" would not compile.
    if constexpr (std::is_same_v<Type, bool>)
        return !Text.empty(); // presence: "0" switches on too
    else if constexpr (std::is_same_v<Type, float>)
        return Text.Float32_Parse();
    else if constexpr (std::is_same_v<Type, uint64_t>)
        return Text == u"-1" ? Text_None : Text.UInt64_Parse();
    else
        return Text;
}
}

// The member is a template argument, so the two lambdas capture nothing and convert to the plain
// function pointers that Option holds.
template<auto Member>
constexpr Library_Settings::Option Library_Settings::Kept(std::u16string_view Key)
{
    return {Key,
        [](Library_Settings& Self, const Text_String& Value) {
            auto& Target = Self.Values.*Member;
            // decltype(Target) is a reference type. Unless the reference is removed, none of the
            // type comparisons in Value_Parse would match and a bool would be handled as text.
            Target = Value_Parse<std::remove_reference_t<decltype(Target)>>(Value);
        },
        [](Library_Settings& Self, const Text_String&) { return Value_Text(Self.Values.*Member); }};
}

// Keys must be in lower case, since Setting_Apply lowers what it searches for, and unique, since
// the first match wins. A row without Set answers under its own key and must have Get; a row
// without Get, such as "demux", has no "_get" twin. Switches differ in how they read "0":
// "complete" and "readbyhuman" parse a number and go off, while "internet" and the other Kept
// switches go on with any text that isn't empty.
const Library_Settings::Option Library_Settings::Options[] = {
    {u"charset_config", Nothing_Set, nullptr},
    {u"charset_output", Nothing_Set, nullptr},
    {u"complete",
        [](Library_Settings& Self, const Text_String& Value) { Self.Values.Complete = Value.UInt8_Parse() != 0; },
        [](Library_Settings& Self, const Text_String&) { return Value_Text(Self.Values.Complete); }},
    Kept<&Option_Values::BlockMethod>(u"blockmethod"),
    Kept<&Option_Values::Internet>(u"internet"),
    {u"demux", [](Library_Settings& Self, const Text_String& Value) { Self.Demux = !Value.empty(); }, nullptr},
    Kept<&Option_Values::MultipleValues>(u"multiplevalues"),
    Kept<&Option_Values::ParseUnknownExtensions>(u"parseunknownextensions"),
    {u"showfiles_set", Nothing_Set, nullptr},
    {u"readbyhuman",
        [](Library_Settings& Self, const Text_String& Value) { Self.ReadByHuman = Value.UInt8_Parse() != 0; },
        [](Library_Settings& Self, const Text_String&) { return Text_String(Self.ReadByHuman ? u"1" : u"0"); }},
    {u"parsespeed", [](Library_Settings& Self, const Text_String& Value) { Self.ParseSpeed = Value.Float32_Parse(); },
        [](Library_Settings& Self, const Text_String&) { return Value_Text(Self.ParseSpeed.load()); }},
    Kept<&Option_Values::Verbosity>(u"verbosity"),
    {u"version",
        [](Library_Settings& Self, const Text_String& Value) { Self.Version = Text_Table(Value).Row_Text_Join(0); },
        [](Library_Settings& Self, const Text_String&) { return Self.Version; }},
    Kept<&Option_Values::LineSeparator>(u"lineseparator"),
    Kept<&Option_Values::ColumnSeparator>(u"columnseparator"),
    Kept<&Option_Values::TagSeparator>(u"tagseparator"),
    Kept<&Option_Values::Quote>(u"quote"),
    Kept<&Option_Values::DecimalPoint>(u"decimalpoint"),
    Kept<&Option_Values::ThousandsPoint>(u"thousandspoint"),
    {u"streammax", Nothing_Set, [](Library_Settings&, const Text_String&) { return Text_String(); }},
    {u"language", [](Library_Settings& Self, const Text_String& Value) { Self.Language_Load(Text_Table(Value)); },
        [](Library_Settings&, const Text_String&) { return Text_String(); }},
    {u"inform", [](Library_Settings& Self, const Text_String& Value) { Self.Inform_Template_Set(Text_Table(Value)); },
        [](Library_Settings& Self, const Text_String&) { return Self.Inform_Template.Text_Join(); }},
    {u"inform_replace",
        [](Library_Settings& Self, const Text_String& Value) { Self.Inform_Replace_Set(Text_Table(Value)); },
        [](Library_Settings& Self, const Text_String&) { return Self.Inform_Replace.Text_Join(); }},
    Kept<&Option_Values::DetailsLevel>(u"details"),
    Kept<&Option_Values::DetailsLevel>(u"detailslevel"),
    {u"detailsformat",
        [](Library_Settings& Self, const Text_String& Value) {
            // Case_Lower works on a copy, as the value is const. Any text but "csv", in whatever
            // case, selects the tree.
            Self.Values.Details_As_Csv = Text_String(Value).Case_Lower() == u"csv";
        },
        [](Library_Settings& Self, const Text_String&) {
            return Text_String(Self.Values.Details_As_Csv ? u"CSV" : u"Tree");
        }},
    {u"detailsmodificator",
        [](Library_Settings& Self, const Text_String& Value) { Self.DetailsModificator_Set(Text_List(Value)); },
        [](Library_Settings& Self, const Text_String& Value) { return Self.DetailsModificator_Read(Value); }},
    {u"info_parameters", nullptr,
        [](Library_Settings& Self, const Text_String&) { return Self.Info_Parameters_Text(); }},
    {u"info_parameters_csv", nullptr,
        [](Library_Settings& Self, const Text_String&) { return Self.Info_Parameters().Text_Join(); }},
    {u"info_codecs", nullptr, [](Library_Settings& Self, const Text_String&) { return Self.Info_Codecs_Text(); }},
    {u"info_version", nullptr, [](Library_Settings&, const Text_String&) { return Version_Text(); }},
    {u"info_url", nullptr, [](Library_Settings&, const Text_String&) { return Text_String(VORLISK_MAKER_URL); }},
    {u"formatdetection_maximumoffset",
        [](Library_Settings& Self, const Text_String& Value) {
            // Value_Parse rather than a plain number parser, so that "-1" is understood as
            // Text_None.
            Self.FormatDetection_MaximumOffset = Value_Parse<uint64_t>(Value);
        },
        [](Library_Settings& Self, const Text_String&) {
            return Value_Text(Self.FormatDetection_MaximumOffset.load());
        }},
    Kept<&Option_Values::MpegTs_MaximumOffset>(u"mpegts_maximumoffset"),
};

Library_Settings::Library_Settings()
{
    Defaults_Apply();
}

Library_Settings& Library_Settings::Get()
{
    // Built at the first call; the language guarantees that threads arriving together wait for one
    // construction.
    static Library_Settings Settings;
    return Settings;
}

void Library_Settings::Defaults_Set()
{
    const Section_Lock_Scope Scope(Lock);
    // The empty separator is the only mark of "not set". The constructor has already stored
    // "\r\n", so this does nothing until a host sets "lineseparator" to an empty text; then the
    // other defaults come back with it.
    if (Values.LineSeparator.empty())
        Defaults_Apply();
}

// Covers Values, the four atomics and the language. Version, the two inform tables and the details
// modificators keep their content.
void Library_Settings::Defaults_Apply()
{
    Values = {};
    ParseSpeed = 0;
    Demux = false;
    ReadByHuman = true;
    FormatDetection_MaximumOffset = 0;
    // An empty table means plain English: it also ends the raw mode and rewrites the labels of
    // field tables already loaded.
    Language_Load({});
}

const Library_Settings::Option* Library_Settings::Option_Find(std::u16string_view Key)
{
    const auto Found =
        std::find_if(std::begin(Options), std::end(Options), [Key](const Option& Item) { return Item.Key == Key; });
    return Found == std::end(Options) ? nullptr : Found;
}

Text_String Library_Settings::Setting_Apply(const Text_String& Key, const Text_String& Value)
{
    constexpr std::u16string_view Reader_Suffix = u"_get";

    const auto Name = Text_String(Key).Case_Lower();
    if (Name.empty())
        return {};
    // Done before the lock is taken, so that a slow file doesn't hold up the threads that read
    // settings.
    const auto Argument = Value_Resolve(Value);

    const Section_Lock_Scope Scope(Lock);
    if (const auto* const Item = Option_Find(Name))
    {
        // A key that is only read, such as "info_codecs", is answered here, without a suffix.
        if (!Item->Set)
            return Item->Get(*this, Argument);
        Item->Set(*this, Argument);
        return {};
    }
    if (Name.ends_with(Reader_Suffix))
    {
        // "Version_GET" was lowered to "version_get"; without its last 4 characters it finds
        // "version". The view points into Name, which outlives the search.
        const auto* const Item = Option_Find(std::u16string_view(Name).substr(0, Name.size() - Reader_Suffix.size()));
        // Requiring Set keeps "info_codecs_get" unknown; requiring Get does the same for
        // "demux_get".
        if (Item && Item->Set && Item->Get)
            return Item->Get(*this, Argument);
    }
    return u"Option not known";
}

Text_String Library_Settings::Inform_Template_Read() const
{
    const Section_Lock_Scope Scope(Lock);
    return Inform_Template.Text_Join();
}

Text_String Library_Settings::Inform_Template_Section(std::u16string_view Name) const
{
    const Section_Lock_Scope Scope(Lock);
    // Column 0 holds the section's name, column 1 its text. The copy is made under the lock,
    // because another thread may replace the template right after.
    return Inform_Template.Cell_Read(Inform_Template.Row_Find(Name), 1);
}

Text_Table Library_Settings::Inform_Replace_Read() const
{
    const Section_Lock_Scope Scope(Lock);
    return Inform_Replace;
}

Text_String Library_Settings::Version_Text()
{
    return u"KeruloLib - v0.7.32";
}

void Library_Settings::Inform_Template_Set(const Text_Table& Template)
{
    // A first row of "Details" and "1" sets the level to 1 and leaves the template alone. Any
    // other value sets the level to 0 and replaces the template.
    if (Template.Cell_Read(0, 0) == u"Details")
        Values.DetailsLevel = Template.Cell_Read(0, 1).Float32_Parse();
    else
    {
        Values.DetailsLevel = 0;
        if (Template.Text_Join() == u"Summary")
            Rows_Load(Inform_Template, Tables::Summary_Templates);
        else
            Inform_Template = Template;
    }

    for (auto& Row : Inform_Template)
    {
        // Adds the second cell where a row has only a name, so that the reference is valid.
        auto& Text = Row.Item_At_Grow(1);
        if (!Text.starts_with(File_Prefix))
            continue;
        const auto Content = File_Content_Read(Text);
        Text.Local_Assign(Content.c_str());
        Text.Occurrences_Replace(u"\r\n", u"\n", 0, Text_Option::All_Occurrences);
        // Writes the four characters \r\n, backslashes included, instead of a real line end, which
        // would split the row when the joined template is read as a table again.
        Text.Occurrences_Replace(u"\n", u"\\r\\n", 0, Text_Option::All_Occurrences);
    }
}

void Library_Settings::Inform_Replace_Set(const Text_Table& Pairs)
{
    // Pairs add to those of earlier calls, and a known key gets the new text. Rows without exactly
    // two cells are skipped.
    for (const auto& Pair : Pairs)
        if (Pair.size() == 2)
            Inform_Replace.Cell_By_Key_Grow(Pair[0], 1) = Pair[1];
}

void Library_Settings::DetailsModificator_Set(const Text_List& Modificator)
{
    // Only "1" switches a name on; any other second item stores false. A list of another length
    // changes nothing.
    if (Modificator.size() == 2)
        DetailsModificators[Text_String(Modificator[0]).Case_Lower()] = Modificator[1] == u"1";
}

Text_String Library_Settings::DetailsModificator_Read(Text_String Name) const
{
    const auto Found = DetailsModificators.find(Name.Case_Lower());
    // Three answers: empty for a name that was never set, else "1" or "0".
    return Found == DetailsModificators.end() ? u"" : Found->second ? u"1" : u"0";
}

/// For each kind its name, then its fields with their descriptions, then an empty row.
Text_Table Library_Settings::Info_Parameters()
{
    Text_Table Result;
    for (size_t Kind = 0; Kind < Stream_Kind_Count; ++Kind)
    {
        // The labels in this table may be rewritten by a language load, so the caller must hold
        // Lock; the option functions do.
        const auto& Rows = Fields_Get(static_cast<Stream_Kind>(Kind)).Rows;
        Result.Row_Append(Text_List{Rows.Cell_Read(Rows.Row_Find(u"StreamKind"), 1)});
        for (const auto& Row : Rows)
            Result.Row_Append(Text_List{Row[0], Row[static_cast<size_t>(Field_Info::Description)]});
        Result.Row_Append({});
    }
    return Result;
}

Text_String Library_Settings::Info_Parameters_Text()
{
    constexpr size_t Name_Width = 25;

    auto Result = Info_Parameters();
    for (auto& Row : Result)
        if (!Row.Item_Read(1).empty())
        {
            // Pads or cuts the name to 25 characters so that the colons line up: "Duration" gets
            // 17 spaces, then " :". Rows with a kind's name or nothing have no second cell and
            // stay as they are.
            Row[0].resize(Name_Width, u' ');
            Row[0] += u" :";
        }
    Result.Delimiter_Set(0, Values.LineSeparator);
    Result.Delimiter_Set(1, u" ");
    // Descriptions contain spaces, which are now the cell delimiter, so quoting is switched off to
    // keep them plain.
    Result.Quoting_Set({});
    return Result.Text_Join();
}

Text_String Library_Settings::Info_Codecs_Text()
{
    Text_String Result;
    // Rows end with a fixed CRLF here, whatever the "lineseparator" option says.
    for (const auto& [Codec, Cells] : Codec_Table())
        Result.append(Cells.Text_Join()).append(u"\r\n");
    return Result;
}
