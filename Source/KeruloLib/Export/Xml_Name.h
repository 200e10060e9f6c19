#pragma once

#include "TobalLib/Text_String.h"

/// A label as the name of an XML element, with "_" for what a name can't have.
Text_String Xml_Name_Make(Text_String Label);
