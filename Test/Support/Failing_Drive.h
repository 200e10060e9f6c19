#pragma once

#include <cstdint>
#include <filesystem>

/// While it exists, a part of one file can't be read: the drive gives an input/output error there.
class Failing_Drive
{
public:
    /// From Begin up to End, or up to the end of the file, which may have been read before without a fault.
    Failing_Drive(const std::filesystem::path& File, uint64_t Begin, uint64_t End = UINT64_MAX);
    ~Failing_Drive();
    Failing_Drive(const Failing_Drive&) = delete;
    Failing_Drive& operator=(const Failing_Drive&) = delete;
};
