#include "Core/Analysis_Core.h"
#include "TobalLib/Platform/Platform.h"
#include "TobalLib/Thread.h"

#include <cstdio>

// Opens the files given in one list, as the window does, and writes every report at every verbosity to the standard
// output, each after a line "=== INDEX KIND VERBOSITY". Two builds that report alike give the same output.

namespace
{
struct Verbosity_Level
{
    float Value;
    const char* Name;
};
constexpr Verbosity_Level Verbosity_Levels[] = {{0.3F, "0.3"}, {0.5F, "0.5"}, {0.9F, "0.9"}, {1.0F, "1.0"}};

void Text_Write(const std::string& Text)
{
    std::fwrite(Text.data(), 1, Text.size(), stdout);
}

template<class Function>
void Kind_Write(Analysis_Core& Core, const std::string& Index, const char* Kind, Function Text)
{
    for (const Verbosity_Level& Level : Verbosity_Levels)
    {
        Core.Verbosity = Level.Value;
        Text_Write("=== " + Index + " " + Kind + " " + Level.Name + "\n");
        Text_Write(Text());
    }
}
}

int main(int Argument_Count, char* Arguments[])
{
    Analysis_Core Core;
    Core.Threaded = true;
    Core.Session_Start();
    for (int Argument = 1; Argument < Argument_Count; Argument++)
        Core.List().Names_Add(Platform::Name_From_Native(Arguments[Argument]));
    while (Argument_Count > 1 && Core.List().Progress_Read() != KeruloList_Handle::Progress_Done)
        Sleep_Milliseconds(1);

    Kind_Write(Core, "all", "summary", [&] { return Core.Summary_Text(); });
    Kind_Write(Core, "all", "byframe", [&] { return Core.ByFrame_Text(); });
    for (size_t File = 0; File < Core.List().Files_Count(); File++)
        Kind_Write(
            Core, Text_String::Number_Make(File).Utf8_Encode(), "table", [&] { return Core.ByFrame_Table_Text(File); });
    Kind_Write(Core, "all", "xml", [&] { return Core.Xml_Report_Text(); });
    for (const int Version : {3, 4, 5})
        Kind_Write(Core, "all",
            Version == 3   ? "xmeml3"
            : Version == 4 ? "xmeml4"
                           : "xmeml5",
            [&] { return Core.Xmeml_Text(Version); });
}
