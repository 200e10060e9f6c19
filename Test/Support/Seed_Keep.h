#pragma once

#include <cstdlib>
#include <fstream>
#include <functional>
#include <string>
#include <string_view>

/// Keeps an input as a file in the folder that the environment names: the fuzzer begins with those of the tests.
inline void Seed_Keep(std::string_view Input)
{
    constexpr size_t Seed_Limit = 65536;
    if (const char* const Folder = std::getenv("VORLISK_SEEDS"); Folder && Input.size() <= Seed_Limit)
        std::ofstream(Folder + ("/" + std::to_string(std::hash<std::string_view>()(Input))), std::ios::binary) << Input;
}
