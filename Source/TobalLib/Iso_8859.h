#pragma once

#include "TobalLib/Text_String.h"

#include <optional>

/// A text in one of the parts of ISO 8859 (2 for Central Europe, 5 for Cyrillic ...); nothing for a part that isn't
/// known.
std::optional<Text_String> Iso_8859_Decode(unsigned Part, std::string_view Bytes);
