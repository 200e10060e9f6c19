#pragma once

#include "KeruloLib/Framework/Nested_Analysis.h"

/// Fills a section of a caller's template with the fields of one stream:
/// "%Name%" is a field, "$text$" a term of the language, "[ ... ]" is left out when its first field is empty, and
/// "$if(%Name%,then,else)" chooses. A backslash protects the characters \ [ ] , ; ( and ).
Text_String Template_Expand(const Text_String& Section, Nested_Analysis& Analysis, Stream_Kind Kind, size_t Pos);
