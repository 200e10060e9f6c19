#pragma once

#include <string>
#include <string_view>

std::string Base64_Encode(std::string_view Bytes);
std::string Url_Percent_Encode(std::string_view Text); ///< for file URLs: "/" stays
std::string Url_Percent_Decode(std::string_view Text); ///< what isn't encoded properly stays
