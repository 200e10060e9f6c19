#pragma once

#include <cstddef>

/// While it exists, one request for memory of this thread is refused: the one of that number.
class Failing_Memory
{
public:
    explicit Failing_Memory(size_t Request);
    ~Failing_Memory();
    Failing_Memory(const Failing_Memory&) = delete;
    Failing_Memory& operator=(const Failing_Memory&) = delete;

    static bool Has_Failed();
};
