#pragma once

#include "TobalLib/Text_String.h"

enum class Disk_File_Mode : uint8_t
{
    Read = 0,
    Write = 1,      ///< created when missing, never truncated
    Read_Write = 2, ///< the same
    Append = 3,
};

/// A regular file. Directories, pipes and devices don't open.
class Disk_File
{
public:
    static constexpr uint64_t Unknown = static_cast<uint64_t>(-1);

    Disk_File() = default;
    explicit Disk_File(const Text_String& Name); ///< opened for reading
    Disk_File(const Disk_File&) = delete;
    Disk_File& operator=(const Disk_File&) = delete;
    ~Disk_File();

    bool Path_Open(const Text_String& Name, Disk_File_Mode Mode = Disk_File_Mode::Read);
    void Close();
    bool Is_Open() const { return Handle >= 0; }

    size_t Bytes_Read(void* Buffer, size_t Count); ///< 0 at the end or on failure
    /// Up to Byte_Size, whatever was added since. Gives zeros for what can't be read, and reads on behind it; 0 at the
    /// end, or when nothing more can be read.
    size_t Bytes_Read_On(void* Buffer, size_t Count);
    bool Is_Damaged() const; ///< something could not be read, or was cut off since
    size_t Bytes_Write(const void* Data, size_t Count);
    /// Asked of the platform once, and anew behind Bytes_Write; Unknown when it can't tell, 0 when nothing is open.
    uint64_t Byte_Size();
    uint64_t Position_Read();
    bool Position_Move(uint64_t Offset);

    // "UTC 2009-05-06 12:34:56.000"; the local forms without "UTC ". Empty when the file system keeps no such time.
    Text_String Created_Utc_Text() const;
    Text_String Modified_Utc_Text() const;
    Text_String Created_Local_Text() const;
    Text_String Modified_Local_Text() const;

    static uint64_t Size_Of_Path(const Text_String& Name); ///< 0 when it can't be opened
    static bool Path_Exists(const Text_String& Name);      ///< an existing path that is no directory
    /// The whole content, up to Limit bytes; false when the file can't be opened or read.
    static bool Content_Read(const Text_String& Name, std::string& Content, size_t Limit = Text_None);

private:
    bool Is_Readable_At(uint64_t Offset);
    bool Is_Readable_Ahead();

    Text_String Name;
    uint64_t Position = Unknown;
    uint64_t Size = Unknown;
    static constexpr uint64_t Hole_Usual = 1024 * 1024;
    uint64_t Hole = 0;                  ///< bytes that couldn't be read since the last one that could
    uint64_t Hole_Checked = Hole_Usual; ///< a hole of this size may be the end of the drive
    bool Damaged = false;
    int Handle = -1;
};
