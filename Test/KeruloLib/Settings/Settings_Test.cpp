/*
 * Checks the option interface: Setting_Apply takes a key and a value as text and answers with
 * text, and a key ending in _get reads an option back. Library_Settings::Get() hands out shared
 * settings that analyses consult too, so what a test sets there stays in force until it is set
 * again. An Analysis_Settings object is made afresh by each test that needs one and holds the
 * options of one file. Tables of option cases run from top to bottom on the same object, so a row
 * can depend on those above it.
 */
#include "KeruloLib/Settings/Analysis_Settings.h"
#include "KeruloLib/Settings/Event.h"
#include "KeruloLib/Settings/Library_Settings.h"
#include "Support/Temporary_Folder.h"

#include <gtest/gtest.h>

#include <atomic>
#include <limits>
#include <thread>

namespace
{
std::string Utf8(const Text_String& Text)
{
    return Text.Utf8_Encode();
}

class Settings : public testing::Test
{
protected:
    Library_Settings& Library = Library_Settings::Get();
};
}

TEST_F(Settings, Options_Are_Kept_And_Answered)
{
    // A row with an empty key only shows the value in force, such as 0.500 for verbosity. Values
    // are not always kept as given: blockmethod turns "0" into 1 and is cleared by empty text,
    // complete accepts 1 but not yes, an unknown detailsformat becomes Tree, and version ends at
    // the line break. After "Details;0.5", HTML puts the detail level back to 0.
    const struct
    {
        const char16_t* Key;
        const char16_t* Value;
        const char16_t* Reader;
        const char* Answer;
    } Cases[] = {
        {u"", u"1", u"parsespeed_get", "0.000"},
        {u"ParseSpeed", u"1.000", u"PARSESPEED_GET", "1.000"},
        {u"", u"", u"verbosity_get", "0.500"},
        {u"blockmethod", u"0", u"blockmethod_get", "1"},
        {u"blockmethod", u"", u"blockmethod_get", ""},
        {u"complete", u"1", u"complete_get", "1"},
        {u"complete", u"yes", u"complete_get", ""},
        {u"", u"", u"readbyhuman_get", "1"},
        {u"readbyhuman", u"0", u"readbyhuman_get", "0"},
        {u"", u"", u"mpegts_maximumoffset_get", "16777216"},
        {u"mpegts_maximumoffset", u"-1", u"mpegts_maximumoffset_get", "-1"},
        {u"formatdetection_maximumoffset", u"12", u"formatdetection_maximumoffset_get", "12"},
        {u"detailsformat", u"CSV", u"detailsformat_get", "CSV"},
        {u"detailsformat", u"xml", u"detailsformat_get", "Tree"},
        {u"inform", u"Details;0.5", u"details_get", "0.500"},
        {u"inform", u"HTML", u"details_get", "0.000"},
        {u"inform", u"summary", u"inform_get", "summary"},
        {u"version", u"a;b\r\nc", u"version_get", "a;b"},
        {u"tagseparator", u" + ", u"tagseparator_get", " + "},
        {u"streammax", u"5", u"streammax_get", ""},
        {u"info_version", u"", u"info_version", "KeruloLib - v0.7.32"},
        {u"info_version", u"", u"info_version_get", "Option not known"},
        {u"showfiles_set", u"VideoOnly", u"showfiles_set_get", "Option not known"},
        {u"", u"", u"foo", "Option not known"},
    };
    for (const auto& Case : Cases)
    {
        Library.Setting_Apply(Case.Key, Case.Value);
        EXPECT_EQ(Utf8(Library.Setting_Apply(Case.Reader, u"")), Case.Answer) << Utf8(Case.Reader);
    }

    // The second value has one part too many and leaves the 1 in place. The name is found whatever
    // its case.
    Library.Setting_Apply(u"detailsmodificator", u"Name;1");
    Library.Setting_Apply(u"detailsmodificator", u"Name;0;0");
    EXPECT_EQ(Utf8(Library.Setting_Apply(u"detailsmodificator_get", u"NAME")), "1");
}

TEST_F(Settings, A_Value_Can_Name_A_File)
{
    const Temporary_Folder Folder;
    const auto Value_Of = [this](const Text_String& Value) {
        Library.Setting_Apply(u"quote", Value);
        return Utf8(Library.Setting_Apply(u"quote_get", u""));
    };
    EXPECT_EQ(Value_Of(u"file://" + Folder.File_Make("utf8", "\xC3\xA9")), "\xC3\xA9");
    // A lone E9 is not valid UTF-8, so the file is read as 8-bit text and gives the same letter as
    // the file before.
    EXPECT_EQ(Value_Of(u"file://" + Folder.File_Make("local", "\xE9")), "\xC3\xA9");
    // A missing file gives an empty value, not its path. The prefix counts only in lower case, so
    // the next value is kept as it stands.
    EXPECT_EQ(Value_Of(u"file://" + Folder.Path("missing")), "");
    EXPECT_EQ(Value_Of(u"FILE://x"), "FILE://x");

    // In a template for one kind both sorts of line end become the four characters \r\n. In a
    // whole table, as in the second file, line ends separate the sections instead, so none is left
    // in the text for Video.
    Library.Setting_Apply(u"inform", u"Video;file://" + Folder.File_Make("template", "%Width%\r\n%Height%\n"));
    EXPECT_EQ(Utf8(Library.Inform_Template_Section(u"Video")), "%Width%\\r\\n%Height%\\r\\n");
    Library.Setting_Apply(u"inform", u"file://" + Folder.File_Make("table", "General;%Format%\nVideo;%Width%\n"));
    EXPECT_EQ(Utf8(Library.Inform_Template_Section(u"Video")), "%Width%");
}

TEST_F(Settings, Field_List)
{
    const auto List = Utf8(Library.Setting_Apply(u"info_parameters", u""));
    EXPECT_TRUE(List.starts_with("General\r\nCount                     : Number of fields of this stream\r\n"));
    EXPECT_NE(List.find("\r\n\r\nVideo\r\nCount "), std::string::npos);
}

TEST_F(Settings, Numbers_Take_The_Plural_Form_Of_Their_Unit)
{
    // The unit brings its own leading space. Byte with a capital has no plural and stays as it is.
    // Thousands are split off once, so 1234567.89 becomes 1234 567.89. An empty number gives empty
    // text, not a lone unit.
    const struct
    {
        const char16_t* Number;
        const char16_t* Unit;
        const char* Text;
    } Cases[] = {
        {u"0", u" warppoint", "No warppoints"},
        {u"0", u" Byte", "0 Byte"},
        {u"1", u" Byte", "1 Byte"},
        {u"12", u" channel", "12 channels"},
        {u"1234567.89", u" pixel", "1234 567.89 pixels"},
        {u"-123.5", u" MHz", "-123.5 MHz"},
        {u"", u" MHz", ""},
    };
    for (const auto& Case : Cases)
        EXPECT_EQ(Utf8(Library.Number_With_Unit(Case.Number, Case.Unit)), Case.Text);
    Library.Setting_Apply(u"language", u"raw"); // the names of the fields alone
    for (const auto& Case : Cases)
        EXPECT_EQ(Utf8(Library.Number_With_Unit(Case.Number, Case.Unit)), Case.Text);

    // The form follows the last digits: 1 one, 2 few, 3 many.
    Library.Setting_Apply(u"language", u" x1; one\r\n x2; few\r\n x3; many");
    // The last digit alone is not enough: 21 ends in 1 but takes many, so the first form is for 1
    // itself. 3 and 22 take few, while 12 and 112, which end in 12, take many.
    const std::pair<const char16_t*, const char*> Forms[] = {{u"1", "1 one"}, {u"3", "3 few"}, {u"5", "5 many"},
        {u"12", "12 many"}, {u"21", "21 many"}, {u"22", "22 few"}, {u"112", "112 many"}};
    for (const auto& [Number, Text] : Forms)
        EXPECT_EQ(Utf8(Library.Number_With_Unit(Number, u" x")), Text);
    // With the last argument set the unit stays as given, although the language has forms for it.
    EXPECT_EQ(Utf8(Library.Number_With_Unit(u"1234.5", u" x", true)), "1 234.5 x");
}

TEST_F(Settings, Labels_Follow_The_Language)
{
    const auto Label = [this](std::u16string_view Name) {
        const auto Row = Library.Field_Find(Stream_Kind::Video, Name);
        return Utf8(Library.Field_Definition_Cell(Stream_Kind::Video, Row, Field_Info::Label));
    };
    EXPECT_EQ(Label(u"BitRate_Maximum/String"), "Maximum bit rate");
    EXPECT_EQ(Label(u"Format/Url"), "Format/Url");

    // A line holds a name and its text with a semicolon between them; Width has none and gets an
    // empty label. Format/Url has no entry of its own, so its parts are translated one by one, and
    // Duration/String3 uses the entry for Duration.
    Library.Setting_Apply(u"language", u"Duration;Durée\r\nWidth\r\nFormat;Art\r\nUrl;Adresse");
    EXPECT_EQ(Label(u"Duration/String3"), "Durée");
    EXPECT_EQ(Label(u"Width"), "");
    EXPECT_EQ(Label(u"Format/Url"), "Art/Adresse");
    EXPECT_EQ(Utf8(Library.Term_Translate(u"Format / unheard-of")), "Art / unheard-of");

    Library.Setting_Apply(u"language", u"raw");
    EXPECT_EQ(Label(u"Duration/String3"), "Duration/String3");
    Library.Setting_Apply(u"language", u"raw;x");
    EXPECT_EQ(Label(u"Duration/String3"), "Duration");
}

TEST_F(Settings, Lookups)
{
    EXPECT_EQ(Utf8(Library.Format_Table_Lookup(u"MPEG-PS", 7)), "video/MP2P");
    // The way back need not lead to the same code: FRE gives fr, but fr gives fra.
    EXPECT_EQ(Utf8(Library.Language_Code_Short(u"FRE")), "fr");
    EXPECT_EQ(Utf8(Library.Language_Code_Long(u"fr")), "fra");
    EXPECT_EQ(Utf8(Library.Language_Code_From_Name(u"english")), "en");
    EXPECT_EQ(Utf8(Library.Version_Table_Lookup(Version_Table::DivX, u"1429", 1)), ">5.3.0, <5.9.0");
    EXPECT_EQ(Utf8(Library.CodecID_Table_Lookup(Stream_Kind::Audio, CodecID_Family::Riff, u"1", 1)), "PCM");
    EXPECT_EQ(Utf8(Library.CodecID_Table_Lookup(Stream_Kind::Video, CodecID_Family::Riff, u"xvid", 2)), "XviD");
    // The case of the code does not matter, and column 0 answers in the table's spelling, not the
    // caller's.
    EXPECT_EQ(Utf8(Library.CodecID_Table_Lookup(Stream_Kind::Video, CodecID_Family::Riff, u"DVsd", 0)), "dvsd");
    EXPECT_EQ(Utf8(Library.CodecID_Table_Lookup(Stream_Kind::Text, CodecID_Family::Real, u"1", 1)), "");
    EXPECT_EQ(Utf8(Library.Codec_Table_Lookup_By_Kind(u"V_MPEG4/ISO/AVC", 0, Stream_Kind::Audio)), "");
    EXPECT_EQ(Utf8(Library.Codec_Table_Lookup_By_Kind(u"V_MPEG4/ISO/AVC", 0, Stream_Kind::Video)), "V_MPEG4/ISO/AVC");
    EXPECT_EQ(Utf8(Library.Codec_Table_Lookup_By_Kind(u"dvsd", 6, Stream_Kind::Audio)), "Sony DV (DV), audio part");

    EXPECT_EQ(Library.Field_Find(Stream_Kind::General, u"FileSize"), Field_Ref(General_FileSize).Index);
    // Field names, unlike option keys, must match in case. A failed search answers Text_None,
    // while reading a row or kind that does not exist gives empty text.
    EXPECT_EQ(Library.Field_Find(Stream_Kind::General, u"filesize"), Text_None);
    EXPECT_EQ(Library.Field_Find(Stream_Kind::None, u"FileSize"), Text_None);
    EXPECT_EQ(Utf8(Library.Field_Measure(General_FileSize)), " byte");
    EXPECT_EQ(Utf8(Library.Field_Name({Stream_Kind::Menu, 1000})), "");
    EXPECT_EQ(Utf8(Library.Field_Definition_Cell(Stream_Kind::None, 0, Field_Info::Name)), "");
}

TEST_F(Settings, Analyses_Read_While_The_Language_Changes)
{
    std::vector<std::thread> Readers;
    for (int Index = 0; Index < 4; ++Index)
        Readers.emplace_back([this] {
            for (size_t Row = 0; Row < Library_Settings::Field_Count(Stream_Kind::Image); ++Row)
            {
                const auto& Name = Library.Field_Name({Stream_Kind::Image, Row});
                // The name of a field is not translated, so it must lead back to the same row
                // whatever language is being set meanwhile.
                EXPECT_EQ(Library.Field_Find(Stream_Kind::Image, Name), Row);
                // These results depend on the language of the moment and so can't be compared; the
                // calls only have to run alongside the changes.
                Library.Field_Definition_Cell(Stream_Kind::Image, Row, Field_Info::Label);
                Library.Term_Translate(Name);
            }
        });
    for (int Count = 0; Count < 5; ++Count)
        Library.Setting_Apply(u"language", Count % 2 ? u"raw" : u"");
    // A thread that is still joinable when the vector is destroyed would end the program.
    for (auto& Reader : Readers)
        Reader.join();
}

TEST(Analysis_Settings, Options)
{
    Analysis_Settings File;
    const struct
    {
        const char16_t* Key;
        const char16_t* Value;
        const char* Answer;
    } Cases[] = {
        {u"file_isseekable_get", u"", "1"},
        {u"file_duplicate", u"memory://1;parser=Avc", "0"},
        {u"file_duplicate", u"memory://1;parser=Avc", "0"},
        {u"file_isseekable_get", u"", "0"},
        {u"file_duplicate", u"file://a;memory://2", "1;2"},
        {u"file_duplicate", u"file://A", "3"},
        {u"file_duplicate", u"-memory://1", "18446744073709551615"},
        {u"file_duplicate", u"memory://3", "0"},
        {u"file_duplicate_get", u"", "1"},
        {u"File_IsSeekable", u"word", ""},
        {u"file_isseekable_get", u"", "1"},
        {u"file_filter", u"65792", ""},
        {u"file_curl", u"UserAgent,5", ""},
        {u"file_curl_get", u"useragent", "5"},
        {u"file_forceparser", u"Avc", ""},
        {u"file_forceparser_get", u"", "Avc"},
        {u"file_unknown", u"", "Option not known"},
    };
    for (const auto& Case : Cases)
        EXPECT_EQ(Utf8(File.Setting_Apply(Case.Key, Case.Value)), Case.Answer) << Utf8(Case.Key);
    // 65792 is 65536 + 256, so only the low 16 bits of the filter count and 256 passes.
    EXPECT_TRUE(File.Filter_Accepts(256));
    EXPECT_FALSE(File.Filter_Accepts(0));
    EXPECT_EQ(File.Duplicate_Target_Index(u"file://a"), 1U);
    EXPECT_EQ(Utf8(File.Duplicate_Target(0)), "memory://1;parser=Avc");
}

TEST(Analysis_Settings, Events_Reach_The_Callback)
{
    struct Received
    {
        std::atomic<uint64_t> Bytes = 0; // the optimiser can't follow an address that is passed on as digits
        // The address of this function travels as text, so the compiler can't check the parameters
        // against the call; they must match what the sender of events passes. Handler brings back
        // the address of Host.
        static void Take(const void*, uint64_t Size, uint64_t Handler)
        {
            reinterpret_cast<Received*>(Handler)->Bytes += Size;
        }
    } Host;
    const auto Registration = u"CallBack=memory://" +
                              Text_String::Number_Make(reinterpret_cast<uintptr_t>(&Received::Take)) +
                              u";UserHandler=memory://" + Text_String::Number_Make(reinterpret_cast<uintptr_t>(&Host));

    Analysis_Settings File;
    const Event_File_Jump Event;
    // Of the four sends two count. This one has no receiver yet, the failed registration further
    // down leaves the old callback in force, and the empty text removes it before the last send.
    File.Event_Send(&Event, sizeof(Event));
    EXPECT_EQ(Utf8(File.Setting_Apply(u"File_Event_CallBackFunction", Registration)), "");
    File.Event_Send(&Event, sizeof(Event));
    EXPECT_EQ(Utf8(File.Callback_Set(u"nonsense")), "Problem during Event_CallBackFunction value parsing");
    File.Event_Send(&Event, sizeof(Event));
    File.Callback_Set(u"");
    File.Event_Send(&Event, sizeof(Event));
    EXPECT_EQ(Host.Bytes.load(), 2 * sizeof(Event));
}

TEST(Analysis_Settings, Payloads_Go_To_Files_Without_A_Callback)
{
    const Temporary_Folder Folder;
    const uint64_t Codes[] = {0x1E0, 7};
    const uint8_t Payload[] = {'a', 'b'};
    // The event holds pointers to Codes and Payload, so both must stay alive during the sends.
    Event_Demux Event;
    Event.Chain_Depth = 2;
    Event.Chain_Codes = Codes;
    Event.Payload = Payload;
    Event.Payload_Size = sizeof(Payload);

    const Analysis_Settings File;
    File.Demux_Event_Send(&Event, Folder.Path("x"));
    EXPECT_TRUE(std::filesystem::is_empty(Folder.Root));
    // The option belongs to the library, not to File. Until it is set nothing is written, and it
    // has to be cleared below or it would hold for other tests too.
    Library_Settings::Get().Setting_Apply(u"demux", u"1");
    File.Demux_Event_Send(&Event, Folder.Path("x"));
    File.Demux_Event_Send(&Event, Folder.Path("x"));
    Library_Settings::Get().Setting_Apply(u"demux", u"");
    // The codes of the chain become part of the name in hexadecimal, here .1E0.7. The second send
    // appends to the file, so it holds 2 + 2 bytes.
    EXPECT_EQ(std::filesystem::file_size(Folder.Root / "x.1E0.7.raw"), 4U);
}

TEST(Analysis_Settings, Only_The_Driver_Reports_The_End)
{
    constexpr auto Unknown = std::numeric_limits<uint64_t>::max();
    // A size of 0 can't be divided by and gives 0, as does an unknown offset or size. 1 of 4 gives
    // 0.25, but 4 of 4 and 9 of 4 both stop at 0.9999, so reaching or passing the end does not
    // show as 1.
    const struct
    {
        uint64_t Offset;
        uint64_t Size;
        float Progress;
    } Cases[] = {{0, 0, 0}, {5, Unknown, 0}, {Unknown, 5, 0}, {1, 4, 0.25F}, {4, 4, 0.9999F}, {9, 4, 0.9999F}};
    Analysis_Settings File;
    for (const auto& Case : Cases)
    {
        File.Progress_Report(Case.Offset, Case.Size);
        EXPECT_EQ(File.Progress_Read(), Case.Progress);
    }
}
