#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

#include <vector>

/// What a damaged container has in place of packets: frames whose headers were lost, as far as they are there.
class Lost_Frames
{
public:
    void Keep(std::span<const uint8_t> Bytes);
    bool Is_Empty() const { return Kept.empty(); }
    void Clear() { *this = {}; }

    /// Gives that many frames to the parser of their track, the first one with that number. The last one ends with what
    /// was kept; each begins so many bytes behind the one before it.
    void Feed(File__Analyze& Container, File__Analyze& Parser, uint64_t Number, uint64_t Count, double Step,
        size_t Frame_Size) const;

private:
    std::vector<uint8_t> Kept; ///< the last bytes
    bool Is_Shortened = false; ///< there were more
};
