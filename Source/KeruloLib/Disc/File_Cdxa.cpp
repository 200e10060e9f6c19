/*
 * Strips the raw sectors of a CD-XA track down to their payloads and feeds these to an inner
 * analysis, whose streams become those of the file. That analysis is created when the 44 bytes of
 * RIFF header are read, so they must come before any sector. Positions are converted both ways:
 * from the file to the joined payloads for feeding, and back when the inner analysis asks for a
 * jump.
 */
#include "KeruloLib/Disc/File_Cdxa.h"

#include <algorithm>
#include <cstring>

using namespace std::string_view_literals;

namespace
{
constexpr size_t Header_Size = 44;
constexpr size_t Sector_Size = 2352;
constexpr size_t Sector_Header_Size = 24; ///< with the pattern that it begins with
constexpr size_t Payload_Size = 2324;
constexpr size_t Sectors_To_Sync = 4;
constexpr auto Sector_Begin = "\0\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\0"sv;
constexpr uint64_t Empty_Beginning = 1024 * 1024; ///< the first sectors of a track may hold nothing
constexpr uint64_t Read_Through = 0x20000;        ///< a shorter way ahead isn't worth a jump

/// Where the payload of a sector lies among all payloads.
uint64_t Content_Offset(uint64_t Sector_Offset)
{
    // Counts whole sectors only: offset 2396 is 44 + 2352 and gives 2324, as does any other within
    // that sector. Offsets inside the header give 0.
    return (Sector_Offset - std::min<uint64_t>(Sector_Offset, Header_Size)) / Sector_Size * Payload_Size;
}
}

File_Cdxa::File_Cdxa()
{
    Sync_Required = true;
}

bool File_Cdxa::File_Header_Probe()
{
    if (Buffer_Length < Header_Size)
        return false;
    const std::string_view Bytes(reinterpret_cast<const char*>(Buffer_Data), Header_Size);
    const uint64_t Riff_Size = Integer_LE<4>(Buffer_Data + 4);
    const uint64_t Data_Size = Integer_LE<4>(Buffer_Data + 40);
    // The RIFF size leaves out the first 8 bytes of the file, so it exceeds the data size by 44 -
    // 8 = 36.
    if (Bytes.starts_with("RIFF") && Bytes.substr(8, 8) == "CDXAfmt " && Integer_LE<4>(Buffer_Data + 16) == 16 &&
        Bytes.substr(26, 2) == "XA" && Bytes.substr(36, 4) == "data" && Riff_Size == Data_Size + 36)
        return true;
    Parse_Reject();
    return false;
}

void File_Cdxa::File_Header_Read()
{
    Buffer_Skip_Bytes(Header_Size);
    if (!Span_Is_Healthy())
        return;
    Parse_Accept();
    Content = Fed_Analysis::Create_Fed(*Settings, {.Sync_Budget = Empty_Beginning});
    Content->Buffer_Begin_At(Input_Size == Unknown ? Unknown : Content_Offset(Input_Size), 0);
}

bool File_Cdxa::Sector_At(size_t Position) const
{
    return !std::memcmp(Buffer_Data + Position, Sector_Begin.data(), Sector_Begin.size());
}

bool File_Cdxa::Sync_Seek()
{
    // Four patterns, 2352 bytes apart, must fit the buffer: 3 * 2352 + 12 = 7068 bytes. With
    // fewer, the cursor stays where the search can go on.
    constexpr size_t Needed = (Sectors_To_Sync - 1) * Sector_Size + Sector_Begin.size();
    for (; Buffer_Length - Buffer_Cursor >= Needed; Buffer_Cursor++)
    {
        size_t Sectors = 0;
        while (Sectors < Sectors_To_Sync && Sector_At(Buffer_Cursor + Sectors * Sector_Size))
            Sectors++;
        if (Sectors == Sectors_To_Sync)
            return true;
    }
    return false;
}

bool File_Cdxa::Sync_Verify()
{
    if (Buffer_Length - Buffer_Cursor < Sector_Begin.size())
        return false;
    if (!Sector_At(Buffer_Cursor))
        Sync_Locked = false;
    return true;
}

void File_Cdxa::Span_Header_Read()
{
    Buffer_Skip_Bytes(Sector_Header_Size);
    Span_Code_Set(0);
    Span_Length_Set(Sector_Size);
}

void File_Cdxa::Span_Data_Read()
{
    const auto Payload = Buffer_Read_Span(std::min(Payload_Size, Span_Left()));
    Demux_Send(Payload.data(), Payload.size());
    const uint64_t Offset = Content_Offset(Buffer_Origin + Buffer_Cursor - Span_Header_Size);
    if (Offset != Content_Position)
        Content->Buffer_Begin_At(Unknown, Offset); // sectors are missing, or a jump
    Content_Position = Offset + Payload.size();

    const auto State = Content->Buffer_Feed(Payload.data(), Payload.size());
    // Jumps back are followed, jumps ahead only from 131072 bytes on. A target of 5000 leads to
    // the sector that holds it, at 44 + 5000 / 2324 * 2352 = 4748, whose payload begins at 4648.
    if (State.Finished)
        Parse_Finish();
    else if (State.Jump_Target != Unknown &&
             (State.Jump_Target < Content_Position || State.Jump_Target - Content_Position >= Read_Through))
        Parse_Jump(Header_Size + State.Jump_Target / Payload_Size * Sector_Size);
}

void File_Cdxa::Streams_Conclude()
{
    Text_String Format = u"CDXA";
    if (Content && Content->Buffer_End())
    {
        Stream_Import_All(*Content);
        if (const auto Held = Content->Field_By_Name(Stream_Kind::General, 0, u"Format"); !Held.empty())
            Format += u"/" + Held;
    }
    Content.reset();
    // Comes after the import, so that the combined name replaces any format set by it.
    Stream_Field_Set(0, General_Format, Format, Field_Write::Replace);
}
