#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

#include <optional>

/// Begins the samples of a track, and tells what those without data are. Most are frames that were dropped. But where a
/// container counts faster than the frames follow one another, as in copies from another container, some only fill the
/// time that the frame before them lasts.
class Empty_Samples
{
public:
    void Sample_Begin(File__Analyze& Parser, uint64_t Number, double Seconds, bool Is_Empty);
    void Track_End(File__Analyze& Parser);
    bool Has_Fillers() const { return Fillers; }

private:
    void Dropped_Begin(File__Analyze& Parser, double Seconds);

    uint64_t Count = 0; ///< of empty samples since the last one with data
    uint64_t First = 0; ///< number and time of the first of them
    double First_Seconds = 0;
    std::optional<double> Frame_Begin; ///< of the last sample with data
    uint64_t Fillers = 0;              ///< samples that only fill the time of a frame
    uint64_t Frames_Early = 0;         ///< frames that begin while the one before them lasts
    double Last_Seconds = 0;           ///< of the last two samples
    double Before_Seconds = 0;
};
