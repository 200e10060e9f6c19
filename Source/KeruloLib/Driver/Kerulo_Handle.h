#pragma once

#include "KeruloLib/Settings/Stream_Field.h"

#include <memory>

class Kerulo_Internal;

/// One analysis, as a host sees it. Texts are copies; the answers of options are those of Setting_Apply.
class Kerulo_Handle
{
public:
    Kerulo_Handle();
    ~Kerulo_Handle();

    Text_String Report_Build();
    Text_String Field_By_Name(Stream_Kind Kind, size_t Pos, const Text_String& Name);
    Text_String Setting_Apply(const Text_String& Key, const Text_String& Value);
    /// Library-wide options and questions; needs no analysis.
    static Text_String Global_Setting_Apply(const Text_String& Key, const Text_String& Value);

    Kerulo_Internal& Internal() { return *Driver; } ///< for the list that drives it

private:
    std::unique_ptr<Kerulo_Internal> Driver;
};
