/*
 * Replaces read so that one file, known by its device and inode, gives EIO in a range of bytes;
 * the constructor fills the shared Failing and the destructor clears it.
 */
#include "Support/Failing_Drive.h"

#include <cerrno>

#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace
{
struct
{
    dev_t Device = 0;
    ino_t File = 0; // 0: every drive works
    uint64_t Begin = 0;
    uint64_t End = 0;
} Failing;
}

Failing_Drive::Failing_Drive(const std::filesystem::path& File, uint64_t Begin, uint64_t End)
{
    struct stat Status;
    if (stat(File.c_str(), &Status) == 0)
        Failing = {Status.st_dev, Status.st_ino, Begin, End};
}

Failing_Drive::~Failing_Drive()
{
    Failing = {};
}

/// Takes the place of the C library's in the whole test program.
extern "C" ssize_t read(int Handle, void* Buffer, size_t Count)
{
    struct stat Status;
    if (Failing.File && fstat(Handle, &Status) == 0 && Status.st_dev == Failing.Device && Status.st_ino == Failing.File)
    {
        const auto Position = static_cast<uint64_t>(lseek(Handle, 0, SEEK_CUR));
        if (Position >= Failing.Begin && Position < Failing.End)
        {
            errno = EIO;
            return -1;
        }
        // Ends the read at the range: from 900 with Begin 1000, 4096 bytes become 100, and a read
        // from there fails.
        if (Position < Failing.Begin && Count > Failing.Begin - Position)
            Count = Failing.Begin - Position;
    }
    // Calling read here would only enter this function again.
    return syscall(SYS_read, Handle, Buffer, Count);
}
