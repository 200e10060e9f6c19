#pragma once

#include "KeruloLib/Dv/DvDif_Event.h"

#include <algorithm>
#include <cstddef>
#include <iterator>

/// What the summary tells of an error beside the number of its frames.
enum class DvDif_Details : uint8_t
{
    None,
    Concealment,    ///< the blocks by STA
    Audio_Channels, ///< of each the frames, and the blocks by DIF sequence
};

/// An error that a frame may have, by the names that people read; all are ASCII.
struct DvDif_Error
{
    const char* Summary; ///< "Frame count with ..."
    const char* Percent; ///< "Percent of frames with ..."
    const char* Event;   ///< of a frame, in the XML report and the interchange documents
    const char* Column;  ///< of the frame table, and in the help
    Frame_Level Level;   ///< of a frame that has it
    DvDif_Details Details;
};

/// In the order of their digits: the first one is digit 1, and its comment the first one of a frame.
inline constexpr DvDif_Error DvDif_Errors[] = {
    {"video error concealment", "Video Error Concealment", "video error concealment", "Video error concealment",
        Frame_Level::Error, DvDif_Details::Concealment},
    {"audio error code", "Audio Errors", "audio error code", "Audio errors", Frame_Level::Error,
        DvDif_Details::Audio_Channels},
    {"DV timecode incoherency", "Timecode Incoherency", "DV timecode incoherency", "DV timecode incoherency",
        Frame_Level::Error, DvDif_Details::None},
    {"DIF incoherency", "DIF Incoherency", "DIF incoherency", "DIF incoherency", Frame_Level::Error,
        DvDif_Details::None},
    {"Arbitrary bit inconsistency", "Arbitrary bit inconsistency", "Arbitrary bit inconsistency",
        "Arbitrary bit inconsistency", Frame_Level::Arb, DvDif_Details::None},
    {"stts fluctuation", "Stts Fluctuation", "Stts fluctuation", "Stts fluctuation", Frame_Level::Error,
        DvDif_Details::None},
};

inline constexpr size_t DvDif_Error_Count = std::size(DvDif_Errors);
inline constexpr size_t DvDif_Error_Columns = 10; ///< that each report of a frame has for digits, and for comments
static_assert(DvDif_Error_Count <= DvDif_Error_Columns);
static_assert(std::ranges::all_of(DvDif_Errors,
    [](const DvDif_Error& Error) { return *Error.Summary && *Error.Percent && *Error.Event && *Error.Column; }));

constexpr char DvDif_Error_Digit(size_t Error)
{
    return static_cast<char>('0' + (Error + 1) % 10);
}

/// How people read of a frame that doesn't follow the one before it.
namespace DvDif_Jump
{
inline constexpr const char* Timecode = "non-consecutive DV timecode";
inline constexpr const char* Timecode_Repeated = "repeating DV timecode";
inline constexpr const char* Rec_Time = "non-consecutive recdate/rectime";
inline constexpr const char* Arb = "non-consecutive arbitrary bit";
inline constexpr const char* Arb_Repeated = "repeating arbitrary bit";
}
