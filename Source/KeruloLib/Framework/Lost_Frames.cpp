/*
 * Keeps the last bytes found without frame headers and later cuts them into frames, counted back
 * from their end.
 */
#include "KeruloLib/Framework/Lost_Frames.h"

#include <algorithm>

void Lost_Frames::Keep(std::span<const uint8_t> Bytes)
{
    constexpr size_t Kept_Usual = 1024 * 1024; // more than the largest frame of a tape
    Kept.insert(Kept.end(), Bytes.begin(), Bytes.end());
    // Trimming only at twice the kept size saves moving the bytes on each call.
    if (Kept.size() <= 2 * Kept_Usual)
        return;
    Kept.erase(Kept.begin(), Kept.end() - Kept_Usual);
    Is_Shortened = true;
}

void Lost_Frames::Feed(File__Analyze& Container, File__Analyze& Parser, uint64_t Number, uint64_t Count, double Step,
    size_t Frame_Size) const
{
    for (; Count; Count--)
    {
        // Announced even when its bytes are gone, so that later frames keep their numbers.
        Parser.Sample_Begin(Number++, {});
        const double Behind = Step * static_cast<double>(Count - 1);
        // After trimming a frame must be there in full; otherwise one byte is enough. With a step
        // of 1000, three frames end 2000, 1000 and 0 bytes before the end.
        if (Behind + static_cast<double>(Is_Shortened ? Frame_Size : 1) > static_cast<double>(Kept.size()))
            continue;
        const size_t End = Kept.size() - static_cast<size_t>(Behind);
        const size_t Size = std::min(End, Frame_Size);
        Container.Subparser_Feed_Buffer(&Parser, Kept.data() + End - Size, Size);
    }
}
