/*
 * Forwards what a host asks of one analysis to the Kerulo_Internal that the handle owns. The
 * library-wide options need no such object and go to Library_Settings.
 */
#include "KeruloLib/Driver/Kerulo_Handle.h"

#include "KeruloLib/Driver/Kerulo_Internal.h"
#include "KeruloLib/Export/Report.h"

Kerulo_Handle::Kerulo_Handle()
    : Driver(std::make_unique<Kerulo_Internal>())
{}

Kerulo_Handle::~Kerulo_Handle() = default;

Text_String Kerulo_Handle::Report_Build()
{
    // The leading :: picks the free function; without it the member's own name would hide it.
    return ::Report_Build(*Driver);
}

Text_String Kerulo_Handle::Field_By_Name(Stream_Kind Kind, size_t Pos, const Text_String& Name)
{
    return Driver->Field_By_Name(Kind, Pos, Name);
}

Text_String Kerulo_Handle::Setting_Apply(const Text_String& Key, const Text_String& Value)
{
    return Driver->Setting_Apply(Key, Value);
}

Text_String Kerulo_Handle::Global_Setting_Apply(const Text_String& Key, const Text_String& Value)
{
    auto& Settings = Library_Settings::Get();
    // No analysis may have been made yet, whose constructor would set the defaults.
    Settings.Defaults_Set();
    // Hosts ask for these two in this very spelling; in another one the library's own options answer.
    if (Key == u"Info_Capacities")
        return u"Option disactivated for this version, will come back soon!";
    if (Key == u"Info_Version")
        return Library_Settings::Version_Text();
    return Settings.Setting_Apply(Key, Value);
}
