/*
 * Prints the fields of each file named on the command line, for other programs to read. For each
 * file main runs an analysis of its own, Streams_Json walks through its kinds, streams and fields,
 * and Json_Text quotes every name and value. The reading speed is a setting of the whole library,
 * so it is made once, before the first analysis.
 */
#include "KeruloLib/Driver/Kerulo_Internal.h"
#include "KeruloLib/Settings/Library_Settings.h"
#include "TobalLib/Platform/Platform.h"

#include <cstdio>

// Writes what the library finds in each file given, as one line of JSON: {"file": name, "streams": [{"kind": "Video",
// "Format": "DV", ...}, ...]}. Fields without a value are left out.

namespace
{
std::string Json_Text(const std::string& Text)
{
    std::string Result = "\"";
    for (const char Character : Text)
    {
        // Only the backslash is added here; the character itself follows below.
        if (Character == '"' || Character == '\\')
            Result += '\\';
        // As a signed char, a byte of UTF-8 above 0x7F would be negative and be taken for a
        // control character.
        if (static_cast<unsigned char>(Character) >= 0x20)
        {
            Result += Character;
            continue;
        }
        char Escape[7];
        std::snprintf(Escape, sizeof(Escape), "\\u%04x", static_cast<unsigned>(Character));
        Result += Escape;
    }
    return Result + '"';
}

std::string Streams_Json(Nested_Analysis& Analysis)
{
    constexpr const char* Kinds[] = {"General", "Video", "Audio", "Text", "Chapters", "Image", "Menu"};
    // This checks the number of names only; their order has to follow Stream_Kind.
    static_assert(std::size(Kinds) == Stream_Kind_Count);
    std::string Result;
    for (size_t Index = 0; Index < Stream_Kind_Count; Index++)
    {
        const auto Kind = static_cast<Stream_Kind>(Index);
        for (size_t Pos = 0; Pos < Analysis.Field_Count(Kind); Pos++)
        {
            // Result runs on over all kinds, so only the very first stream goes without a comma.
            Result += std::string(Result.empty() ? "" : ", ") + "{\"kind\": " + Json_Text(Kinds[Index]);
            for (size_t Field = 0; Field < Analysis.Field_Count(Kind, Pos); Field++)
            {
                const auto Value = Analysis.Field_By_Index(Kind, Pos, Field);
                if (Value.empty())
                    continue;
                const auto Name = Analysis.Field_By_Index(Kind, Pos, Field, Field_Info::Name);
                Result += ", " + Json_Text(Name.Utf8_Encode()) + ": " + Json_Text(Value.Utf8_Encode());
            }
            Result += "}";
        }
    }
    return Result;
}
}

int main(int Argument_Count, char* Arguments[])
{
    Library_Settings::Get().Setting_Apply(u"ParseSpeed", u"1"); // as the window reads files
    for (int Argument = 1; Argument < Argument_Count; Argument++)
    {
        Kerulo_Internal Analysis;
        Analysis.Analysis_Start(Platform::Name_From_Native(Arguments[Argument]));
        std::printf("{\"file\": %s, \"streams\": [%s]}\n", Json_Text(Arguments[Argument]).c_str(),
            Streams_Json(Analysis).c_str());
    }
}
