/*
 * Raises the container's frame count to what the tape parser expects, and sets the duration to
 * match.
 */
#include "KeruloLib/Dv/Dv_Tracks.h"

void Dv_Length_Set(File__Analyze& Container, size_t Video_Pos, const File__Analyze* Parser, double Last_Begin)
{
    const auto* const Tape = dynamic_cast<const File_DvDif*>(Parser);
    const auto Frames = Tape ? Tape->Frames_Expected(Last_Begin) : 0;
    // Another kind of parser gives 0 frames and always returns here, before Tape is dereferenced.
    if (Frames <= Container.Stream_Field_Get(Video_Pos, Video_FrameCount).UInt64_Parse())
        return; // the container knows
    const double Milliseconds = static_cast<double>(Frames) * Tape->Frame_Seconds() * 1000;
    Container.Stream_Field_Set(Video_Pos, Video_FrameCount, Frames, Field_Write::Replace);
    Container.Stream_Field_Set(
        Video_Pos, Video_Duration, Text_String::Number_Make(Milliseconds, 0), Field_Write::Replace);
}
