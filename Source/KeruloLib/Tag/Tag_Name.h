#pragma once

#include <string_view>

/// Whether a tag may fill the field of the General stream that it names. What the file itself tells, such as its format
/// and duration, no tag can say.
bool Tag_Name_Is_Free(std::u16string_view Name);
