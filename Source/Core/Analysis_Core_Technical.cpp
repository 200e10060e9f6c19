#include "Core/Analysis_Core.h"

#include "KeruloLib/Framework/Findings.h"

#include <algorithm>

namespace
{
// The window shows a page within a second, but needs a minute for a megabyte without a blank.
constexpr size_t Page_Size = 750'000;
constexpr size_t Text_Size = 4000;
constexpr std::string_view Rest = "... (the reports in the Export menu tell the rest)";

/// Text begins with a tag. Neither a character nor an entity is cut in two.
void Text_Append(std::string& Page, std::string_view Text)
{
    if (Text.size() <= Text_Size)
    {
        Page += Text;
        return;
    }
    size_t End = Text_Size;
    while ((Text[End] & 0xC0) == 0x80)
        End--;
    const size_t Entity = Text.find_last_of("&;", End - 1);
    if (Entity != std::string_view::npos && Text[Entity] == '&')
        End = Entity;
    Page.append(Text, 0, End).append(Rest);
}

/// A file's report without the rest of long texts, and without the rows that no page has room for.
std::string Html_Shorten(std::string_view Html)
{
    std::string Short;
    for (size_t Begin = 0, End; Begin < Html.size(); Begin = End)
    {
        End = std::min(Html.find('<', Begin + 1), Html.size());
        const std::string_view Text = Html.substr(Begin, End - Begin);
        if (Short.size() > Page_Size && Text.starts_with("<tr>"))
            return Short.append("</table>").append(Rest);
        Text_Append(Short, Text);
    }
    return Short;
}

std::string Statistics_Name()
{
    return Text_String(Finding.Errors_Stats_Begin).Utf8_Encode();
}

/// The statistics of the frame analysis, which the program shows in reports of its own, are cut out of the first file
/// that has some. No value holds a line end: what begins a line is a name.
void Statistics_Cut(std::string& Report, std::string_view Cut_From, std::string_view Cut_To)
{
    constexpr std::string_view Line_End = "\r\n";
    const size_t Found = Report.find(std::string(Line_End).append(Cut_From));
    if (Found == std::string::npos)
        return;
    const size_t Begin = Found + Line_End.size();
    if (const size_t End = Report.find(Cut_To, Begin); End != std::string::npos)
        Report.erase(Begin, End - Begin);
}
}

/// The library's own report of every file.
std::string Analysis_Core::Technical_Report(const char16_t* Form, std::string_view Cut_From, std::string_view Cut_To)
{
    const bool Form_Is_Set = *Form != u'\0';
    if (Form_Is_Set)
        List().Setting_Apply(u"Inform", Form);
    std::string Output = List().Report_Build().Utf8_Encode();
    if (Form_Is_Set)
        List().Setting_Apply(u"Inform", u"");
    Statistics_Cut(Output, Cut_From, Cut_To);
    return Output;
}

std::string Analysis_Core::Technical_Text()
{
    return Technical_Report(u"", Statistics_Name() + " ", "\r\n\r\n");
}

std::string Analysis_Core::Technical_Xml()
{
    return Technical_Report(u"XML", "<" + Statistics_Name() + ">", "</track>");
}

std::string Analysis_Core::Technical_Html()
{
    std::string Page;
    const size_t File_Count = List().Files_Count();
    size_t File = 0;
    List().Setting_Apply(u"Inform", u"HTML");
    for (; File < File_Count; File++)
    {
        const std::string Report = Html_Shorten(List().Report_Build(File).Utf8_Encode());
        if (File && Page.size() + Report.size() > Page_Size)
            break;
        Page += Report;
    }
    List().Setting_Apply(u"Inform", u"");
    Statistics_Cut(Page, "  <tr>\r\n    <td><i>" + Statistics_Name() + " :</i></td>", "</table>");
    if (File == File_Count)
        return Page;
    const std::string Lacking = "<p>This view tells of " + Text_String::Number_Make(File).Utf8_Encode() + " of " +
                                Text_String::Number_Make(File_Count).Utf8_Encode() +
                                " files only: the reports in the Export menu tell of all.</p>";
    return Lacking + Page + Lacking;
}
