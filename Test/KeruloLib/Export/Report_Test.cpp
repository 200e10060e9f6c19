/*
 * Checks the text, HTML, XML, template and summary reports against expected strings, with streams
 * from Fake_Analysis in place of a file. Built sets the inform setting and makes a whole report;
 * Expanded puts one section into a template and asks for a single Video stream. The settings are
 * shared by the whole process, so each helper sets inform right before it asks for a report.
 */
#include "Fake_Analysis.h"

namespace
{
class Report : public testing::Test
{
protected:
    static std::string Built(Nested_Analysis& Analysis, const Text_String& Inform)
    {
        Library_Settings::Get().Setting_Apply(u"inform", Inform);
        return Report_Build(Analysis).Utf8_Encode();
    }

    static std::string Expanded(Nested_Analysis& Analysis, const Text_String& Section)
    {
        // A lone cell: the section holds delimiters of its own.
        Text_Table Template;
        // The section is filed under Video because that is the kind of stream asked for below.
        Template.Row_Append({u"Video", Section});
        Library_Settings::Get().Setting_Apply(u"inform", Template.Text_Join());
        return Stream_Report(Analysis, Stream_Kind::Video, 0).Utf8_Encode();
    }
};

// The two Audio streams carry a StreamKindPos, which gives them the headings "Audio #1" and "Audio
// #2"; Video has none and is headed by its bare name. FileSize appears only once the complete
// report is set.
const std::vector<Fake_Analysis::Stream> Film = {
    {Stream_Kind::General, {{u"StreamKind/String", u"General"}, {u"Format", u"AVI"}, {u"FileSize", u"1234"}}},
    {Stream_Kind::Video, {{u"StreamKind/String", u"Video"}, {u"Format", u"DV"}, {u"Width/String", u"720 pixels"}}},
    {Stream_Kind::Audio, {{u"StreamKind/String", u"Audio"}, {u"StreamKindPos", u"1"}, {u"Format", u"PCM"}}},
    {Stream_Kind::Audio, {{u"StreamKind/String", u"Audio"}, {u"StreamKindPos", u"2"}, {u"Format", u"AC-3"}}},
};

// What tags of a hostile file can hold.
const std::vector<Fake_Analysis::Stream> Hostile = {
    {Stream_Kind::General, {{u"StreamKind/String", u"General"}, {u"Comment", u"<b>&\"a\\nb\"\r\nc\u0001\uFFFF"},
                               {u"1<x y='&'>é・\U0001F600", u"|SC1|"},
                               {u"-", Text_String(u"\xD800"
                                                  u"end")}}},
};
}

TEST_F(Report, Plain_Text)
{
    Fake_Analysis Analysis(Film);
    EXPECT_EQ(Built(Analysis, u""), "General\r\n"
                                    "Format                           : AVI\r\n"
                                    "\r\n"
                                    "Video\r\n"
                                    "Format                           : DV\r\n"
                                    "Width                            : 720 pixels\r\n"
                                    "\r\n"
                                    "Audio #1\r\n"
                                    "Format                           : PCM\r\n"
                                    "\r\n"
                                    "Audio #2\r\n"
                                    "Format                           : AC-3\r\n"
                                    "\r\n");

    // Without StreamKind/String the heading is an empty line. The name has 48 characters, more
    // than the column that shorter names are padded to, so it pushes its colon to the right and is
    // not cut.
    Fake_Analysis Phone({{Stream_Kind::General, {{u"com.apple.quicktime.location.accuracy.horizontal", u"3"}}}});
    EXPECT_EQ(Built(Phone, u""), "\r\ncom.apple.quicktime.location.accuracy.horizontal : 3\r\n\r\n");

    Library_Settings::Get().Setting_Apply(u"complete", u"1");
    EXPECT_NE(Built(Analysis, u"").find("File size                        : 1234\r\n"), std::string::npos);
}

TEST_F(Report, Html_Of_A_Hostile_File)
{
    Fake_Analysis Analysis(Hostile);
    // Markup characters are escaped in names as well as in values, while single quotes stay.
    // U+0001 and U+FFFF vanish, and the lone surrogate before "end" becomes U+FFFD.
    EXPECT_EQ(Built(Analysis, u"HTML"),
        "<html>\r\n\r\n<head>\r\n"
        "<META http-equiv=\"Content-Type\" content=\"text/html; charset=utf-8\" /></head>\r\n"
        "<body>\r\n"
        "<table width=\"100%\" border=\"0\" cellpadding=\"1\" cellspacing=\"2\" style=\"border:1px solid Navy\">\r\n"
        "<tr>\r\n"
        "    <td width=\"150\"><h2>General</h2></td>\r\n"
        "  </tr>\r\n"
        "  <tr>\r\n"
        "    <td><i>Comment :</i></td>\r\n"
        "    <td colspan=\"3\">&lt;b&gt;&amp;&quot;a\\nb&quot;\r\nc</td>\r\n"
        "  </tr>\r\n"
        "  <tr>\r\n"
        "    <td><i>1&lt;x y='&amp;'&gt;é・😀 :</i></td>\r\n"
        "    <td colspan=\"3\">|SC1|</td>\r\n"
        "  </tr>\r\n"
        "  <tr>\r\n"
        "    <td><i>- :</i></td>\r\n"
        "    <td colspan=\"3\">\uFFFDend</td>\r\n"
        "  </tr>\r\n"
        "</table>\r\n"
        "<br />\r\n"
        "\r\n"
        "</body>\r\n"
        "</html>\r\n");
}

TEST_F(Report, Xml_Of_A_Hostile_File)
{
    Fake_Analysis Analysis(Hostile);
    // What a tag name cannot hold becomes an underscore for each UTF-16 unit: the five characters
    // after y give five, the dot after é one and the emoji two. A name that starts with a digit or
    // a hyphen gets an underscore in front, so "-" turns into "_-".
    EXPECT_EQ(Built(Analysis, u"XML"), "<File>\r\n"
                                       "<track type=\"General\">\r\n"
                                       "<Comment>&lt;b&gt;&amp;&quot;a\\nb&quot;\r\nc</Comment>\r\n"
                                       "<_1_x_y_____é___>|SC1|</_1_x_y_____é___>\r\n"
                                       "<_->\uFFFDend</_->\r\n"
                                       "</track>\r\n"
                                       "\r\n"
                                       "</File>\r\n");
}

TEST_F(Report, Template_Of_The_Whole_File)
{
    Fake_Analysis Analysis(Film);
    // The line break in General_End is escaped, since a real one would end the row of the
    // template. Video has no section and adds nothing; Film has no Menu stream, so Menu_Begin is
    // not printed either. Audio_Middle stands between the two Audio streams only.
    EXPECT_EQ(Built(Analysis,
                  u"General;%Format%\r\nGeneral_End;\\r\\n\r\nAudio;%Format%\r\nAudio_Begin;(\r\nAudio_Middle;, \r\n"
                  u"Audio_End;)\r\nMenu_Begin;no menu\r\nFile_Begin;<\r\nFile_End;>"),
        "<AVI\r\n(PCM, AC-3)>");
}

TEST_F(Report, Template_Of_A_Stream)
{
    Fake_Analysis Analysis({{Stream_Kind::Video,
        {{u"Format", u"DV"}, {u"Width", u"720"}, {u"Title", u"$if(%Format%,[%Title%]$Title$\""}, {u"Own", u"a)"}}}});
    // Without a third part, a condition that fails gives nothing, and an $if that is never closed
    // stays as text with its fields filled in. Brackets around a field without a value vanish with
    // all they hold, as does "[text]", which has no field. %Inform% must give nothing:
    // Field_By_Name would answer it with Stream_Report, which would expand the same section again
    // without end.
    const std::pair<const char16_t*, const char*> Cases[] = {
        {u"$if(%Format%,yes %Width%,no)", "yes 720"},
        {u"a$if(%Height%,yes)b", "ab"},
        {u"$if(%Own%,yes,no)", "no"},
        {u"$if(%Format%,1\\,000 \\(x\\),no)", "1,000 (x)"},
        {u"$if(%Format%,no end", "$if(DV,no end"},
        {u"[%Format% ][(%Height%)][text]%Width%", "DV 720"},
        {u"[%Format% %Width%]", "DV 720"},
        {u"[][%Format%]", "[][DV]"},
        {u"\\[%Format%\\] 5 % of 100%", "[DV] 5 % of 100%"},
        {u"%Own%%Nothing%%Inform%", "a)"},
        {u"$FileSize$: $unheard-of$ 5$", "File size: unheard-of 5$"},
        {u"a\\nb\\\\nc", "a\r\nb\r\nc"},
        // What a file holds is never read as template.
        {u"%Title%", "$if(%Format%,[%Title%]$Title$\""},
        {u"[%Title%]", "$if(%Format%,[%Title%]$Title$\""},
        {u"$if(%Title%,%Title%)", "$if(%Format%,[%Title%]$Title$\""},
    };
    for (const auto& [Section, Text] : Cases)
        EXPECT_EQ(Expanded(Analysis, Section), Text) << Text_String(Section).Utf8_Encode();
}

TEST_F(Report, Summary)
{
    Fake_Analysis Analysis(
        {{Stream_Kind::Video, {{u"Format", u"DV"}, {u"BitRate/String", u"25 Mbps"}, {u"Width", u"720"},
                                  {u"Height", u"576"}, {u"DisplayAspectRatio/String", u"4:3"},
                                  {u"FrameRate/String", u"25.000 fps"}, {u"MuxingMode", u"Interleaved"}}}});
    // The summary has an order of its own: Format is the first field of the stream and comes
    // fourth here.
    EXPECT_EQ(Built(Analysis, u"Summary"), "25 Mbps, 720*576 (4:3), at 25.000 fps, DV (Interleaved)");
}

TEST_F(Report, Several_Files)
{
    const std::vector<Text_String> Reports = {u"a", u"b"};
    const auto Joined = [&](const Text_String& Inform) {
        Library_Settings::Get().Setting_Apply(u"inform", Inform);
        return Reports_Join(Reports).Utf8_Encode();
    };
    EXPECT_EQ(Joined(u"HTML"), "ab");
    EXPECT_EQ(Joined(u"XML"), "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\r\n<Kerulo>\r\nab</Kerulo>\r\n");
    EXPECT_EQ(Joined(u"0\r\n1\r\n2\r\n3\r\n4\r\n5\r\n6\r\n7\r\n8\r\nx;(\r\ny;+\r\nz;)"), "(a+b)");
}
