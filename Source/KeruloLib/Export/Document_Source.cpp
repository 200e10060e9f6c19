/*
 * Converts dates and line ends for the exported XML documents.
 */
#include "KeruloLib/Export/Document_Source.h"

#include <ctime>

std::string Document_Date(Text_String Date, std::string_view Zone)
{
    const auto Size = Date.size();
    Date.Occurrences_Replace(u"UTC ", u"");
    Date.Occurrences_Replace(u" UTC", u""); // as some tags have it
    // A removed mark shortens the text, which shows that the date is in UTC: "UTC 2009-03-05
    // 07:08:09" with zone "+00:00" becomes "2009-03-05T07:08:09+00:00".
    const bool Is_Utc = Date.size() < Size;
    Date.Occurrences_Replace(u" ", u"T");
    return Date.Utf8_Encode().append(Is_Utc ? Zone : "");
}

std::string Document_Date_Now(std::string_view Zone)
{
    return Document_Date(Text_String::Date_Sec1970_Make(static_cast<uint32_t>(std::time(nullptr))), Zone);
}

Text_String Document_Finish(const std::string& Output)
{
    auto Result = Text_String::Utf8_Make(Output);
    Result.Occurrences_Replace(u"\n", u"\r\n", 0, Text_Option::All_Occurrences);
    return Result;
}
