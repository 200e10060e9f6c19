#pragma once

#include "TobalLib/Text_String.h"

#include <vector>

/// Everything the system asks of the operating system. Names are Text_String in the platform's own form; bytes that
/// are not UTF-8 become U+DC80 to U+DCFF on the way in and the same bytes again on the way out. Reports show them in
/// Windows-1252, and those without a letter there as "%81".
namespace Platform
{
inline constexpr char16_t Path_Separator = u'/';

std::string Native_Name(const Text_String& Name);
Text_String Name_From_Native(std::string_view Native);
/// For reports: where another file has the name that they would show, such bytes become U+DD80 to U+DDFF, shown as
/// "%E4".
Text_String Name_Told_Apart(const Text_String& Name);

/// The name as it stands when it exists; otherwise that of the entry that differs only in the case of ASCII letters.
std::string Existing_Native_Name(const Text_String& Name);

enum class Path_Kind : uint8_t
{
    Missing,
    File,
    Directory,
    Other,  ///< a pipe, a device, a socket
    Untold, ///< by the folder that the path stands in: a link, or a file system that doesn't tell
};

/// Links are followed; the name is looked up as Existing_Native_Name does, by the operations below too.
Path_Kind Path_Kind_Read(const Text_String& Name);
Text_String Full_Path(const Text_String& Name); ///< "." and ".." folded; it need not exist

struct Directory_Entry
{
    Text_String Name; ///< without directory
    Path_Kind Kind;
};
struct Directory_Listing
{
    std::vector<Directory_Entry> Entries; ///< sorted; "." and ".." are left out
    bool Failed;                          ///< there may be more than these
};
Directory_Listing Directory_Entries(const Text_String& Directory, const Text_String& Pattern);
bool Path_Is_Link(const Text_String& Name);
/// What tells a file or directory apart from every other one, whatever link leads to it; {0, 0} when it is missing.
UInt128 Directory_Identity(const Text_String& Name);

enum class Access : uint8_t
{
    Read,
    Write,
    Read_Write,
};
enum class Disposition : uint8_t
{
    Must_Exist,
    Open_Or_Create,
};

inline constexpr int Handle_None = -1; ///< refused
inline constexpr int Handle_Busy = -2; ///< refused for now, a second try can help

/// Regular files only; a handle, or one of the two above.
int File_Open(const Text_String& Name, Access Access, Disposition Disposition);
void File_Close(int Handle);
struct Read_Result
{
    size_t Count;
    bool Failed; ///< an error came behind these bytes, not the end of the file
};
Read_Result File_Read(int Handle, void* Buffer, size_t Count);
size_t File_Write(int Handle, const void* Data, size_t Count);
bool File_Seek(int Handle, uint64_t Offset);
bool File_Seek_End(int Handle);
uint64_t File_Position(int Handle);
uint64_t File_Size(int Handle); ///< all ones when it can't be told

/// Units of 100 ns since 1601-01-01 UTC; 0 when the file system keeps no such time or it lies before 1970.
struct File_Times
{
    uint64_t Created = 0;
    uint64_t Modified = 0;
};
File_Times File_Times_Read(int Handle);
/// Minutes to add to local time to get UTC, with the daylight time of that moment, given as in File_Times.
int Time_Zone_Bias_Minutes(uint64_t Time);
}
