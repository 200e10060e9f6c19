#pragma once

#include <cstdint>

// Records that the host's callback receives, little-endian. The code tells them apart: its top byte is the parser,
// bits 8 to 23 the event, the low byte the version.

inline constexpr uint32_t Event_Parser_End_Code = 0x00700200;
inline constexpr uint32_t Event_Parser_Accept_Code = 0x00700300;
inline constexpr uint32_t Event_File_Start_Code = 0x00700100;
inline constexpr uint32_t Event_File_Jump_Code = 0x00700500;
inline constexpr uint32_t Event_File_Open_Code = 0x00700600;
inline constexpr uint32_t Event_Demux_Code = 0x00AF0000;

/// Once for each analysed file, before its format is chosen; again when its analysis failed, and all that was told of
/// it is void.
struct Event_File_Start
{
    uint32_t Code = Event_File_Start_Code;
    uint32_t File_Index = 0; ///< position of the file in its list
    uint64_t File_Size = 0;
};
static_assert(sizeof(Event_File_Start) == 16);

/// An accepted parser went on at another offset.
struct Event_File_Jump
{
    uint32_t Code = Event_File_Jump_Code;
    uint32_t Padding = 0;
    uint64_t Offset = 0;
};
static_assert(sizeof(Event_File_Jump) == 16);

/// Once for each file or folder that is read: the analysed one, and those that it refers to.
struct Event_File_Open
{
    uint32_t Code = Event_File_Open_Code;
    uint32_t Padding = 0;
    const char* Name = nullptr; ///< in the system's own form
};
static_assert(sizeof(Event_File_Open) == 16);

struct Event_Parser_Accept
{
    uint32_t Code = Event_Parser_Accept_Code;
    uint32_t Zero[4] = {};
};
static_assert(sizeof(Event_Parser_Accept) == 20);

struct Event_Parser_End
{
    uint32_t Code = Event_Parser_End_Code;
    uint32_t Padding = 0;
    uint64_t Bytes_Consumed = 0;
};
static_assert(sizeof(Event_Parser_End) == 16);

struct Event_Demux
{
    uint32_t Code = Event_Demux_Code;
    uint32_t Padding = 0;
    uint64_t Offset = 0;
    uint64_t Chain_Depth = 0;
    const uint64_t* Chain_Codes = nullptr;
    const uint8_t* Chain_Ids = nullptr;
    uint8_t Flag = 0;
    uint8_t Padding_Flag[7] = {};
    uint64_t Payload_Size = 0;
    const uint8_t* Payload = nullptr;
};
static_assert(sizeof(Event_Demux) == 64);
