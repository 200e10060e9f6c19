#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

#include <memory>
#include <span>
#include <string_view>

/// A format that the library can read.
struct Parser_Row
{
    std::u16string_view Name; ///< what the table of formats and the option "file_forceparser" call it; may be empty
    unsigned Trial;           ///< its place among the formats tried on a file; 0 for one reached by name only
    std::unique_ptr<File__Analyze> (*Make)();
};

/// Every format, in the order in which they are tried.
std::span<const Parser_Row> Parser_Rows();
