/*
 * Walks the frames of one file under the records lock and hands each frame at or below the listed
 * level to the caller's function as a filled row.
 */
#pragma once

#include "Core/Analysis_Core.h"
#include "Core/Frame_Row.h"

#include <utility>

template<class Function>
void Analysis_Core::Frame_Rows_Use(size_t File, Function Use)
{
    // The list is asked before the lock is taken, never under it.
    const double Rate = Frame_Rate(File);
    const double Recorded_Rate = Tape_Rate(File);
    const int Level = Level_Listed();

    const std::scoped_lock Scope(Records_Lock);
    if (File >= File_Frames_List.size() || !File_Frames_List[File])
        return;
    const File_Frames& Frames = *File_Frames_List[File];
    Frame_Row Row;
    // The one Row is refilled for each frame, so Use must copy what it keeps.
    for (size_t Frame = 0; Frame < Frames.Count(); Frame++)
        if (static_cast<int>(Frames.At(Frame).Level) <= Level)
        {
            Row.Fill(Frames.At(Frame), Frame, Rate, Recorded_Rate);
            Use(std::as_const(Row));
        }
}
