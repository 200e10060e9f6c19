#pragma once

#include <cstdint>

// IEEE numbers stored most significant byte first; zero, subnormal, infinite and NaN values read as 0.
float Float32BE_From_Bytes(const uint8_t* Bytes);
double Float64BE_From_Bytes(const uint8_t* Bytes);
double Float80BE_From_Bytes(const uint8_t* Bytes);
