#include "Support/File_Reports.h"
#include "TobalLib/Platform/Platform.h"

#include <cstdlib>

#include <sys/mman.h>
#include <unistd.h>

// The input is a whole file of any format, opened with every setting that changes the way of the parsers.

namespace
{
/// A file that exists only in memory.
class Memory_File
{
public:
    Memory_File()
        : Handle(memfd_create("Fuzz", 0))
    {}
    void Content_Set(const uint8_t* Data, size_t Size) const
    {
        if (ftruncate(Handle, 0) != 0 || pwrite(Handle, Data, Size, 0) != static_cast<ssize_t>(Size))
            std::abort();
    }
    Text_String Name() const { return u"/proc/self/fd/" + Text_String::Number_Make(Handle); }

private:
    int Handle;
};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* Data, size_t Size)
{
    static const Memory_File File;
    File.Content_Set(Data, Size);
    File_Reports_Window(File.Name());
    File_Report_Library(File.Name());
    return 0;
}
