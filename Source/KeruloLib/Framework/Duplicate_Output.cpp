#include "KeruloLib/Framework/Duplicate_Output.h"

#include <algorithm>

void Duplicate_Output::Target_Parse(const Text_String& Target)
{
    constexpr std::u16string_view Memory = u"memory://";
    constexpr std::u16string_view Disk = u"file://";
    const size_t Colon = Target.find(u':', Memory.size());
    const bool Is_Memory = Target.starts_with(Memory) && Colon != Text_None;
    if (!Is_Memory && !Target.starts_with(Disk))
        return;

    *this = {};
    if (Is_Memory)
    {
        const uint64_t Address = Text_String(Target.substr(Memory.size(), Colon - Memory.size())).UInt64_Parse();
        Block = reinterpret_cast<uint8_t*>(static_cast<uintptr_t>(Address));
        Block_Size = Text_String(Target.substr(Colon + 1)).UInt64_Parse();
    }
    else
        File_Name = Target.substr(Disk.size());
}

void Duplicate_Output::Write(std::span<const uint8_t> Bytes)
{
    if (Bytes.empty())
        return;
    if (Block)
    {
        if (Bytes.size() > Block_Size - Block_Position)
            Block_Position = 0;
        if (Bytes.size() > Block_Size)
            return;
        std::ranges::copy(Bytes, Block + Block_Position);
        Block_Position += Bytes.size();
    }
    else if (!File_Name.empty())
    {
        if (!File)
        {
            File = std::make_unique<Disk_File>();
            File->Path_Open(File_Name, Disk_File_Mode::Append);
        }
        if (File->Is_Open())
            File->Bytes_Write(Bytes.data(), Bytes.size());
    }
}

std::optional<Text_String> Duplicate_Requests::Next(const Analysis_Settings& Settings)
{
    if (Count_Seen >= Settings.Duplicate_Count())
        return std::nullopt;
    return Settings.Duplicate_Target(Count_Seen++);
}
