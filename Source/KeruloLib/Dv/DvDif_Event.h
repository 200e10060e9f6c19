#pragma once

#include <cstdint>

/// The lowest report level at which a frame is listed.
enum class Frame_Level : uint8_t
{
    Error = 3, ///< the first frame, the last one, and every frame with an error
    Info = 5,  ///< a recording starts or ends
    Arb = 9,   ///< an arbitrary-bit event
    All = 10,
};

inline constexpr uint32_t Event_DvDif_Frame_Code = 0x03B00100;

/// One frame of a DV stream, sent in order, once each. Absent values are all ones; bits without a meaning are 0.
struct Event_DvDif_Frame
{
    static constexpr uint32_t Seconds_None = 0x7FFFF;
    static constexpr uint32_t Frames_None = 0x3F;
    static constexpr uint32_t Rec_Seconds_None = 0x1FFFF;
    static constexpr uint32_t Rec_Frames_None = 0x7F;
    static constexpr uint32_t Year_None = 0x7F;
    static constexpr uint32_t Month_None = 0xF;
    static constexpr uint32_t Day_None = 0x1E;

    uint32_t Code = Event_DvDif_Frame_Code;
    struct
    {
        uint32_t Frames : 6 = Frames_None;
        uint32_t Zero_1 : 1 = 0;
        uint32_t Drop_Frame : 1 = 0;
        uint32_t Seconds : 19 = Seconds_None; ///< of the day
        uint32_t Zero_2 : 3 = 0;
        uint32_t Not_Consecutive : 1 = 0;
        uint32_t Repeated : 1 = 0;
    } Timecode;
    struct
    {
        uint32_t Seconds : 17 = Rec_Seconds_None; ///< of the day
        uint32_t Year : 7 = Year_None;            ///< two digits
        uint32_t Zero_1 : 4 = 0;
        uint32_t End : 1 = 0;   ///< a recording ends here
        uint32_t Start : 1 = 0; ///< a recording starts here
        uint32_t Not_Consecutive : 1 = 0;
        uint32_t Zero_2 : 1 = 0;
    } RecDateTime;
    struct
    {
        uint16_t Frames : 7 = Rec_Frames_None; ///< within the recording second
        uint16_t Day : 5 = Day_None;
        uint16_t Month : 4 = Month_None;
    } RecFramesDate;
    struct
    {
        uint8_t Value : 4 = 0;
        uint8_t Present : 1 = 0;
        uint8_t Zero_1 : 1 = 0;
        uint8_t Not_Consecutive : 1 = 0;
        uint8_t Repeated : 1 = 0;
    } Arb;
    Frame_Level Level = Frame_Level::All;
    /// Ten TAB-terminated comments in Windows-1252, or null when all are empty; valid while the callback runs.
    const char* Comment = nullptr;
};
static_assert(sizeof(Event_DvDif_Frame) == 24);

struct DvDif_Totals;

inline constexpr uint32_t Event_DvDif_Totals_Code = 0x03B00200;

/// Once, behind the last frame of a DV stream.
struct Event_DvDif_Totals
{
    uint32_t Code = Event_DvDif_Totals_Code;
    uint32_t Padding = 0;
    const DvDif_Totals* Totals = nullptr; ///< valid while the callback runs
};
static_assert(sizeof(Event_DvDif_Totals) == 16);
