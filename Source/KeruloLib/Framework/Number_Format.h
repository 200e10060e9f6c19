#pragma once

#include "TobalLib/Text_String.h"

/// "1234 (0x4D2)", as identifiers are shown.
inline Text_String Number_Format_DecHex(uint64_t Value)
{
    return Text_String::Number_Make(Value) + u" (0x" + Text_String::Number_Make(Value, 16) + u")";
}
