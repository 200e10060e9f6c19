#pragma once

#include "KeruloLib/Framework/Nested_Analysis.h"

#include <vector>

// Texts that describe what was analysed, in the form chosen by the library's option "inform": plain text, "HTML",
// "XML", the documents "MPEG-7" and "PBCore" ("PBCore_1.2"), or a template of the caller's. Every field is read by
// itself, so an analysis may go on meanwhile.

/// Every stream of the analysis.
Text_String Report_Build(Nested_Analysis& Analysis);

/// The lines of one stream; what the field "Inform" answers. Empty when there is no such stream.
Text_String Stream_Report(Nested_Analysis& Analysis, Stream_Kind Kind, size_t Pos);

/// The reports of several files as one text.
Text_String Reports_Join(const std::vector<Text_String>& Reports);
