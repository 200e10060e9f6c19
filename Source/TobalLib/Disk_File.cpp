/*
 * Wraps a platform file handle, caches its position and size, and can read on across places that a
 * drive fails to read. Unknown in Position or Size means that the platform must be asked again;
 * Bytes_Write sets both so, and Close resets all state before another file is opened. Bytes_Read
 * gives a short count on failure, while Bytes_Read_On fills holes with zeros, notes the damage,
 * and probes other places to choose its step or to give up.
 */
#include "TobalLib/Disk_File.h"

#include "TobalLib/Platform/Platform.h"
#include "TobalLib/Thread.h"

#include <algorithm>
#include <cstring>

namespace
{
/// What refuses a file for a moment (too many open ones, a program being run) gets one second chance.
int Open_Twice(const Text_String& Name, Platform::Access Access, Platform::Disposition Disposition)
{
    int Handle = Platform::File_Open(Name, Access, Disposition);
    if (Handle == Platform::Handle_Busy)
    {
        Sleep_Milliseconds(1000);
        Handle = Platform::File_Open(Name, Access, Disposition);
    }
    // Codes below Handle_None are turned into it, so callers see one value for failure.
    return std::max(Handle, Platform::Handle_None);
}

Text_String Utc_Text(uint64_t Time)
{
    // Times count units of 100 ns, so 10000 make a millisecond; 0 stands for no time.
    return Time ? Text_String::Date_Ms1601_Make(Time / 10000) : Text_String();
}

Text_String Local_Text(uint64_t Time)
{
    if (!Time)
        return {};
    constexpr int64_t Units_Per_Minute = 600000000;
    const std::u16string_view Prefix = u"UTC ";
    // The bias is what local time lacks to UTC: 60 minutes take an hour off. A negative one wraps
    // in the cast, and the unsigned subtraction then adds it.
    auto Text = Utc_Text(Time - static_cast<uint64_t>(Platform::Time_Zone_Bias_Minutes(Time) * Units_Per_Minute));
    if (Text.starts_with(Prefix))
        Text.erase(0, Prefix.size());
    return Text;
}
}

Disk_File::Disk_File(const Text_String& Name_)
{
    Path_Open(Name_);
}

Disk_File::~Disk_File()
{
    Close();
}

bool Disk_File::Path_Open(const Text_String& Name_, Disk_File_Mode Mode)
{
    using Platform::Access, Platform::Disposition;

    Close();
    Name = Name_;
    switch (Mode)
    {
    case Disk_File_Mode::Read:
        Handle = Open_Twice(Name, Access::Read, Disposition::Must_Exist);
        break;
    case Disk_File_Mode::Write:
    case Disk_File_Mode::Append:
        Handle = Open_Twice(Name, Access::Write, Disposition::Open_Or_Create);
        break;
    case Disk_File_Mode::Read_Write:
        Handle = Open_Twice(Name, Access::Read_Write, Disposition::Open_Or_Create);
        break;
    }
    if (Is_Open() && Mode == Disk_File_Mode::Append)
        Platform::File_Seek_End(Handle);
    return Is_Open();
}

void Disk_File::Close()
{
    if (Is_Open())
        Platform::File_Close(Handle);
    Handle = Platform::Handle_None;
    Position = Unknown;
    Size = Unknown;
    Hole = 0;
    Hole_Checked = Hole_Usual;
    Damaged = false;
}

size_t Disk_File::Bytes_Read(void* Buffer, size_t Count)
{
    const size_t Read = Platform::File_Read(Handle, Buffer, Count).Count;
    // An unknown position stays unknown; Position_Read asks for it when needed.
    if (Position != Unknown)
        Position += Read;
    return Read;
}

size_t Disk_File::Bytes_Read_On(void* Buffer, size_t Count)
{
    // A drive tries long before it gives a sector up, so a large hole is crossed in larger steps where these end in it.
    constexpr uint64_t Step = 4096;
    constexpr uint64_t Step_Large = 65536;

    auto* const Bytes = static_cast<char*>(Buffer);
    // The inner minimum keeps the subtraction from wrapping when the position is behind the end.
    Count = std::min<uint64_t>(Count, Byte_Size() - std::min(Position_Read(), Byte_Size()));
    size_t Done = 0;
    while (Done < Count)
    {
        const uint64_t Begin = Position_Read();
        const auto [Read, Failed] = Platform::File_Read(Handle, Bytes + Done, Count - Done);
        Done += Read;
        // Set from the count, so it marks the first byte that could not be read.
        Position = Begin + Read;
        if (Read)
        {
            Hole = 0;
            Hole_Checked = Hole_Usual;
        }
        // With an unknown size, a short read without failure is simply the end.
        if (Done == Count || (!Failed && Byte_Size() == Unknown))
            break;

        Damaged = true;
        // A short read without failure means that the file ends before its known size, so no zeros
        // are given. In a hole, the places ahead are tried only once it has reached Hole_Checked.
        if (!Failed || (Hole >= Hole_Checked && !Is_Readable_Ahead()))
            break;
        const uint64_t Bad = Position;
        // The distance to the next multiple of Piece: from 5000, 3192 bytes lead to 8192.
        const auto Piece_Left = [Bad](uint64_t Piece) { return Piece - Bad % Piece; };
        // The large step is taken only if the last byte it would skip can't be read either;
        // otherwise small steps find where the hole ends.
        const bool Is_Large =
            Hole >= Hole_Usual && !Is_Readable_At(std::min(Bad + Piece_Left(Step_Large), Byte_Size()) - 1);
        const size_t Skipped = std::min<uint64_t>(Piece_Left(Is_Large ? Step_Large : Step), Count - Done);
        // Needed even for a small step, since the probes have moved the platform's position. Zeros
        // are written only once the move has succeeded.
        if (!Position_Move(Bad + Skipped))
            break;
        std::memset(Bytes + Done, 0, Skipped);
        Done += Skipped;
        Hole += Skipped;
    }
    return Done;
}

bool Disk_File::Is_Damaged() const
{
    // Compares with the cached size, so it notices a file that shrank after Byte_Size was asked.
    return Damaged || (Size != Unknown && Platform::File_Size(Handle) < Size);
}

bool Disk_File::Is_Readable_At(uint64_t Offset)
{
    // Moves the platform's position but not the cached one; callers must use Position_Move
    // afterwards.
    char Byte;
    return Platform::File_Seek(Handle, Offset) && Platform::File_Read(Handle, &Byte, 1).Count;
}

/// Tells a large scratch from a drive that is gone, by a few places up to the end of the file.
bool Disk_File::Is_Readable_Ahead()
{
    const uint64_t Begin = Position_Read();
    bool Is_Readable = false;
    // Tries the last byte, then halves the distance: with 1000 bytes left, those at 999, 499, 249
    // and so on behind Begin. An unknown size leaves nothing to try.
    for (uint64_t Left = Byte_Size() == Unknown ? 0 : Byte_Size() - Begin; Left && !Is_Readable; Left /= 2)
        Is_Readable = Is_Readable_At(Begin + Left - 1);
    // Puts the next check off until the hole has doubled, so that a long one isn't probed at each
    // step.
    if (Is_Readable)
        Hole_Checked = Hole * 2;
    // The move comes first in the condition, so the position is restored whatever the probes
    // found.
    return Position_Move(Begin) && Is_Readable;
}

size_t Disk_File::Bytes_Write(const void* Data, size_t Count)
{
    Position = Unknown;
    Size = Unknown;
    return Platform::File_Write(Handle, Data, Count);
}

uint64_t Disk_File::Byte_Size()
{
    if (!Is_Open())
        return 0;
    if (Size == Unknown)
        Size = Platform::File_Size(Handle);
    return Size;
}

uint64_t Disk_File::Position_Read()
{
    if (Position == Unknown)
        Position = Platform::File_Position(Handle);
    return Position;
}

bool Disk_File::Position_Move(uint64_t Offset)
{
    const bool Is_There = Platform::File_Seek(Handle, Offset);
    // After a failed seek the place is uncertain, so it is asked for anew.
    Position = Is_There ? Offset : Unknown;
    return Is_There;
}

Text_String Disk_File::Created_Utc_Text() const
{
    return Utc_Text(Platform::File_Times_Read(Handle).Created);
}

Text_String Disk_File::Modified_Utc_Text() const
{
    return Utc_Text(Platform::File_Times_Read(Handle).Modified);
}

Text_String Disk_File::Created_Local_Text() const
{
    return Local_Text(Platform::File_Times_Read(Handle).Created);
}

Text_String Disk_File::Modified_Local_Text() const
{
    return Local_Text(Platform::File_Times_Read(Handle).Modified);
}

uint64_t Disk_File::Size_Of_Path(const Text_String& Name)
{
    return Disk_File(Name).Byte_Size();
}

bool Disk_File::Path_Exists(const Text_String& Name)
{
    const auto Kind = Platform::Path_Kind_Read(Name);
    return Kind == Platform::Path_Kind::File || Kind == Platform::Path_Kind::Other;
}

bool Disk_File::Content_Read(const Text_String& Name, std::string& Content, size_t Limit)
{
    constexpr size_t Block = 1 << 16;

    Content.clear();
    Disk_File File(Name);
    if (!File.Is_Open())
        return false;
    const uint64_t Wanted = std::min<uint64_t>(Limit, File.Byte_Size());
    while (Content.size() < Limit)
    {
        const size_t Start = Content.size();
        Content.resize(Start + std::min(Block, Limit - Start));
        // Shrinks the text to what was really read; if nothing was, it has its old size and the
        // loop ends.
        Content.resize(Start + File.Bytes_Read(Content.data() + Start, Content.size() - Start));
        if (Content.size() == Start)
            break;
    }
    // A file that grew meanwhile still passes, one that gave fewer bytes than its size doesn't.
    return Content.size() >= Wanted;
}
