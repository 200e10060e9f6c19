#pragma once

#include "KeruloLib/Settings/Analysis_Settings.h"

/// When DV frames are analysed, those of a file that another file refers to are reported as that file's own. It must
/// live until the file has been analysed.
class Nested_Frames
{
public:
    explicit Nested_Frames(Analysis_Settings& Host_Settings, uint64_t Frames_Expected = 0);
    Nested_Frames(const Nested_Frames&) = delete;
    Nested_Frames& operator=(const Nested_Frames&) = delete;

    /// For the analysis of the file; none when nobody hears of frames.
    Event_Receiver Events();

private:
    static void Receive(const void* Record, uint64_t Size, uint64_t User_Handler);

    Analysis_Settings& Host;
    uint64_t Frame_Count;
    uint64_t Frames = 0;
};
