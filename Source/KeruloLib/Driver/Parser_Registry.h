#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

#include <memory>
#include <span>
#include <string_view>

/// A format that the library can read.
struct Parser_Row
{
    std::u16string_view Name; ///< what the table of formats and the option "file_forceparser" call it; may be empty
    std::unique_ptr<File__Analyze> (*Make)();
};

std::span<const Parser_Row> Parser_Rows();
/// Those that are tried on a file whose format isn't known, in this order. The last one accepts everything.
std::span<const Parser_Row> Parser_Rows_Tried();
