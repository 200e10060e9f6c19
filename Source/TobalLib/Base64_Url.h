#pragma once

#include <cstdint>
#include <string>
#include <string_view>

std::string Base64_Encode(std::string_view Bytes);
std::string Url_Percent_Encode(std::string_view Text); ///< for file URLs: "/" and bytes from 0x80 stay
std::string Byte_Hex_Lower(uint8_t Byte);
