#pragma once

#include "Core/Analysis_Core.h"

#include <string>

/// Opens a file as the window does and writes every report of it, at all frames.
inline std::string File_Reports_Window(const Text_String& Name)
{
    Analysis_Core Core;
    Core.Verbosity = 1;
    Core.Show_Header = Core.Show_Closing_Stats = true;
    Core.Session_Start();
    Core.List().Names_Add(Name);

    std::string Reports = Core.File_Names_Text();
    Reports += Core.Summary_Text();
    Reports += Core.ByFrame_Text();
    for (size_t File = 0; File < Core.List().Files_Count(); File++)
        Reports += Core.ByFrame_Table_Text(File);
    Reports += Core.Xml_Report_Text();
    for (const int Version : {3, 4, 5})
        Reports += Core.Xmeml_Text(Version);
    Reports += Core.Technical_Text();
    Reports += Core.Technical_Html();
    Reports += Core.Technical_Xml();
    return Reports;
}

/// The library's own report with every field, then by a template, for a host that wants it fast and takes no events.
inline std::string File_Report_Library(const Text_String& Name)
{
    KeruloList_Handle List;
    List.Setting_Apply(u"ParseSpeed", u"0");
    List.Setting_Apply(u"Complete", u"1");
    List.Setting_Apply(u"File_DvDif_Analysis", u"1");
    List.Names_Add(Name);
    std::string Report = List.Report_Build().Utf8_Encode();
    List.Setting_Apply(u"Complete", u"0");

    List.Setting_Apply(u"Inform", u"General;%CompleteName% [%Format/String%][ (%Title%)]$if(%Cover%,%Comment%,\\,)\r\n"
                                  u"Video;%Format%\r\nAudio;$if(%Channel(s)%,%Inform%)");
    Report += List.Report_Build().Utf8_Encode();
    List.Setting_Apply(u"Inform", u"");
    return Report;
}
