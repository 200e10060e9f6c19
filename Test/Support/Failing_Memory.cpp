/*
 * Replaces operator new and delete by malloc and free, with a countdown for each thread that
 * refuses one request and then rests at 0.
 */
#include "Support/Failing_Memory.h"

#include <cstdlib>
#include <new>

namespace
{
thread_local size_t Requests_Left = 0; // 0: none is refused

void* Memory_Take(size_t Size)
{
    // With 3 left, two requests pass and the third gets nullptr. Size 0 takes 1 byte, since malloc
    // may answer 0 with nullptr.
    return Requests_Left && !--Requests_Left ? nullptr : std::malloc(Size ? Size : 1);
}
}

Failing_Memory::Failing_Memory(size_t Request)
{
    Requests_Left = Request;
}

Failing_Memory::~Failing_Memory()
{
    Requests_Left = 0;
}

bool Failing_Memory::Has_Failed()
{
    return !Requests_Left;
}

// These take the place of the C++ library's in the whole test program.

void* operator new(size_t Size)
{
    void* const Memory = Memory_Take(Size);
    if (!Memory)
        throw std::bad_alloc();
    return Memory;
}

void* operator new(size_t Size, const std::nothrow_t&) noexcept
{
    return Memory_Take(Size);
}

void operator delete(void* Memory) noexcept
{
    std::free(Memory);
}

void operator delete(void* Memory, size_t) noexcept
{
    std::free(Memory);
}
