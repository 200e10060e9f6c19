#pragma once

#include "KeruloLib/Dv/File_DvDif.h"

#include <functional>

/// Of a file's DV tracks only the first one is analysed; the others are described. A container calls this before it
/// gives a track's parser any data, with the records of all its tracks and what tells their order; only the first call
/// for a track counts. True when it is DV, and the first one.
///
/// A track that no header lists doesn't wait for those that are listed: it may be one of them, with a damaged number.
template<class Records, class Order>
bool Dv_Track_Begin(File__Analyze* Parser, Records&& All, Order Place_Of, bool Is_Listed = true)
{
    auto* const Dv = dynamic_cast<File_DvDif*>(Parser);
    if (Dv && !Dv->Is_Track_Begun())
    {
        std::vector<File_DvDif::Track_Place> Tracks;
        for (const auto& Record : All)
            if (auto* const Track = dynamic_cast<File_DvDif*>(Record.Parser.get()))
                Tracks.push_back({Track, std::invoke(Place_Of, Record)});
        Dv->Track_Begin(Tracks, Is_Listed);
    }
    return Dv && Dv->Is_First_Track();
}

/// Behind the end of its parser: how many frames an analysed tape should have, and how long they last. Those are the
/// frames that were found or dropped, and behind them the ones up to the last that the container promises, which should
/// begin after so many seconds. A container that has set a larger number is right.
void Dv_Length_Set(File__Analyze& Container, size_t Video_Pos, const File__Analyze* Parser, double Last_Begin = 0);
