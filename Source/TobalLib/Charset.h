#pragma once

#include "TobalLib/Text_String.h"

#include <optional>

/// A text in the character set of that name ("ISO-8859-5", "CP850", "MACINTOSH", "EUC-KR"), up to the first NUL;
/// nothing for a set that the system doesn't have. A byte that the set leaves undefined becomes U+FFFD, and a letter
/// that the end cuts off is left out.
std::optional<Text_String> Charset_Decode(const std::string& Charset, std::string_view Bytes);

/// The same where newer programs write UTF-8, whatever the file says.
Text_String Charset_Or_Utf8_Decode(const std::string& Charset, std::string_view Bytes);
