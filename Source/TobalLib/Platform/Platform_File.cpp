/*
 * Gives access to regular files through POSIX descriptors. File_Open turns the name into its
 * native form, refuses what is not a regular file, and sorts failed opens into final and passing
 * ones; the handle that it returns serves the other functions until File_Close. Reading and
 * writing share one loop that makes up for short transfers.
 */
#include "TobalLib/Platform/Platform.h"

#include <cerrno>
#include <limits>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace Platform
{
namespace
{
int Open_Flags(Access Access, Disposition Disposition)
{
    // Without O_NONBLOCK the open of a pipe would wait for its other end before it can be refused.
    int Flags = O_CLOEXEC | O_NONBLOCK | O_NOCTTY;
    switch (Access)
    {
    case Access::Read:
        Flags |= O_RDONLY;
        break;
    case Access::Write:
        Flags |= O_WRONLY;
        break;
    case Access::Read_Write:
        Flags |= O_RDWR;
        break;
    }
    if (Disposition != Disposition::Must_Exist)
        Flags |= O_CREAT;
    return Flags;
}

bool Passes_By_Itself(int Error)
{
    // Shortages of descriptors or memory, locks and interruptions can end without the caller
    // changing anything; other errors count as final.
    switch (Error)
    {
    case EAGAIN:
    case EBUSY:
    case EINTR:
    case EMFILE:
    case ENFILE:
    case ENOMEM:
    case ETXTBSY:
        return true;
    default:
        return false;
    }
}

/// Moves all the bytes asked for, unless the end or a failure comes first.
template<class Function, class Pointer>
Read_Result Bytes_Move(Function Move, int Handle, Pointer Bytes, size_t Count)
{
    size_t Moved = 0;
    while (Moved < Count)
    {
        const ssize_t Result = Move(Handle, Bytes + Moved, Count - Moved);
        // A short transfer goes on from where it stopped, and an interrupted one is tried again; 0
        // is the end and not a failure.
        if (Result > 0)
            Moved += static_cast<size_t>(Result);
        else if (Result == 0 || errno != EINTR)
            return {Moved, Result != 0};
    }
    return {Moved, false};
}
}

int File_Open(const Text_String& Name, Access Access, Disposition Disposition)
{
    // A file that may be created gets the name exactly as given; with Must_Exist an entry that
    // differs in ASCII case will do.
    const auto Native = Disposition == Disposition::Must_Exist ? Existing_Native_Name(Name) : Native_Name(Name);
    const int Handle = open(Native.c_str(), Open_Flags(Access, Disposition), 0666);
    if (Handle < 0)
        return Passes_By_Itself(errno) ? Handle_Busy : Handle_None;

    struct stat Status;
    // The check looks at the opened handle, not at the name, which could lead elsewhere by now.
    if (fstat(Handle, &Status) != 0 || !S_ISREG(Status.st_mode))
    {
        close(Handle);
        return Handle_None;
    }
    if (Access == Access::Read)
        posix_fadvise(Handle, 0, 0, POSIX_FADV_SEQUENTIAL);
    return Handle;
}

void File_Close(int Handle)
{
    close(Handle);
}

Read_Result File_Read(int Handle, void* Buffer, size_t Count)
{
    return Bytes_Move(read, Handle, static_cast<char*>(Buffer), Count);
}

size_t File_Write(int Handle, const void* Data, size_t Count)
{
    return Bytes_Move(write, Handle, static_cast<const char*>(Data), Count).Count;
}

bool File_Seek(int Handle, uint64_t Offset)
{
    // An offset above the range of off_t would turn negative in the cast.
    return Offset <= std::numeric_limits<off_t>::max() && lseek(Handle, static_cast<off_t>(Offset), SEEK_SET) >= 0;
}

bool File_Seek_End(int Handle)
{
    return lseek(Handle, 0, SEEK_END) >= 0;
}

uint64_t File_Position(int Handle)
{
    return static_cast<uint64_t>(lseek(Handle, 0, SEEK_CUR));
}

uint64_t File_Size(int Handle)
{
    struct stat Status;
    return fstat(Handle, &Status) == 0 ? static_cast<uint64_t>(Status.st_size) : static_cast<uint64_t>(-1);
}
}
