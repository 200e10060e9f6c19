#include "KeruloLib/Tag/File__Tags_Helper.h"

#include <algorithm>

File__Tags_Helper::File__Tags_Helper() = default;
File__Tags_Helper::~File__Tags_Helper() = default;

void File__Tags_Helper::Buffer_Parse()
{
    bool Found = false;
    if (Tag_Sync_Check(Found) && Found)
        Tag_Parser_Feed();
}

bool File__Tags_Helper::Tag_Sync_Check(bool& Found, size_t Ahead)
{
    Found = false;
    return Ahead || Tag_Parser_Feed();
}

bool File__Tags_Helper::Tag_Parser_Feed()
{
    for (;;)
    {
        const size_t Left = Buffer_Length - std::min(Buffer_Cursor, Buffer_Length);
        if (!Tag_Remaining)
        {
            const uint8_t* const Bytes = Buffer_Data + Buffer_Cursor;
            if (Left < 3)
                return false;
            if (std::memcmp(Bytes, "ID3", 3) != 0)
                return true;
            if (Left < 10)
                return false;
            for (size_t Index = 6; Index < 10; ++Index)
                Tag_Remaining = Tag_Remaining << 7 | (Bytes[Index] & 0x7F);
            Tag_Remaining += 10;
            Tag_Bytes_Start += Tag_Remaining;
            if (Sync_First_Offset == Unknown)
                Sync_Budget += Tag_Remaining;
        }
        const size_t Count = std::min<uint64_t>(Tag_Remaining, Left);
        Buffer_Cursor += Count;
        Tag_Bytes_Fed += Count;
        Tag_Remaining -= Count;
        if (Tag_Remaining)
            return false;
    }
}

void File__Tags_Helper::Tag_Parser_Merge() {}

void File__Tags_Helper::Tag_Sizes_Adjust()
{
    if (Is_Subparser || !Tag_Bytes_Fed)
        return;
    const auto Other = Stream_Field_Get(0, General_StreamSize).UInt64_Parse();
    Stream_Field_Set(0, General_StreamSize, Other + Tag_Bytes_Fed, Field_Write::Replace);
    if (Stream_Field_Get(0, Audio_StreamSize).empty() && Input_Size != Unknown)
        Stream_Field_Set(0, Audio_StreamSize, Input_Size - Tag_Bytes_Fed);
}

bool File__Tags_Helper::Audio_Stream_Ensure()
{
    if (Stream_Count_Query(Stream_Kind::Audio))
        return true;
    Stream_Create(Stream_Kind::Audio);
    return false;
}

void File__Tags_Helper::Tag_Aware_Jump(uint64_t Target)
{
    Parse_Jump(Target == Unknown ? Buffer_Origin + Buffer_Cursor : Target);
}

void File__Tags_Helper::Tag_Aware_Jump_From_End(uint64_t Distance)
{
    if (Distance > Audio_Data_End())
        Tag_Aware_Finish();
    else
        Tag_Aware_Jump(Audio_Data_End() - Distance);
}

void File__Tags_Helper::Tag_Aware_Finish()
{
    Tag_Aware_Jump(Input_Size);
}
