#pragma once

#include "KeruloLib/Framework/Nested_Analysis.h"
#include "KeruloLib/Settings/Analysis_Settings.h"

/// When DV frames are analysed, those of a file that another file refers to are reported as that file's own. It must
/// live as long as the analysis of the file.
class Nested_Frames
{
public:
    Nested_Frames(Nested_Analysis& Analysis, Analysis_Settings& Host_Settings, uint64_t Frames_Expected = 0);
    Nested_Frames(const Nested_Frames&) = delete;
    Nested_Frames& operator=(const Nested_Frames&) = delete;

private:
    static void Receive(const void* Record, uint64_t Size, uint64_t User_Handler);

    Analysis_Settings& Host;
    uint64_t Frame_Count;
    uint64_t Frames = 0;
};
