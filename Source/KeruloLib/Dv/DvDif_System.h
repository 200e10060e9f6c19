#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <iterator>

/// How the frames of a recording are counted by its timecode.
enum class DvDif_Counting : uint8_t
{
    Tape,     ///< two pictures of 720 lines share one
    Pictures, ///< each has its own: memory cards hold 25 or 30 of them a second
    Film,     ///< the same with 24
};

/// A kind of DV: its frames, and what they are made of.
struct DvDif_System
{
    static constexpr uint8_t Signal_Unknown = 255;
    static constexpr size_t Block_Size = 80;
    static constexpr size_t Sequence_Blocks = 150;
    static constexpr size_t Sequence_Video_Blocks = 135;
    static constexpr size_t Sequence_Audio_Blocks = 9;
    static constexpr size_t Sequence_Size = Sequence_Blocks * Block_Size;
    static constexpr uint64_t Tape_Frames_Most = 500'000; ///< more than a tape holds

    bool Is_50;           ///< 625/50, else 525/60
    uint8_t Signal;       ///< STYPE of the source packs
    uint8_t Dif_Channels; ///< of a frame
    bool Is_Hd;           ///< the DIF channels are two pairs, told apart by FSP
    uint8_t Pictures;     ///< that share a timecode; each of them is a frame
    uint16_t Width;
    uint16_t Height;
    DvDif_Counting Counting = DvDif_Counting::Tape;

    constexpr size_t Sequences() const { return Is_50 ? 12 : 10; } ///< of one DIF channel
    constexpr size_t Frame_Blocks() const { return Dif_Channels * Sequences() * Sequence_Blocks; }
    constexpr size_t Frame_Size() const { return Frame_Blocks() * Block_Size; }
    constexpr size_t Video_Blocks() const { return Dif_Channels * Sequences() * Sequence_Video_Blocks; }
    /// Of a block, by the second byte of its ID. The four of 1080 lines are two pairs told apart by FSP; with 720 lines
    /// they are two pictures.
    constexpr size_t Dif_Channel(uint8_t Id) const
    {
        return (Id >> 3 & 1) + (Dif_Channels == 4 && !(Id & 0x04) ? 2 : 0);
    }
    /// How many blocks of a frame stand before the one at that place of its DIF sequence.
    constexpr size_t Position(uint8_t Id, size_t Place) const
    {
        return (Dif_Channel(Id) * Sequences() + (Id >> 4)) * Sequence_Blocks + Place;
    }
    /// An audio channel has half of the sequences of a DIF channel.
    constexpr size_t Audio_Sequences() const { return Sequences() / 2; }
    constexpr size_t Audio_Blocks() const { return Audio_Sequences() * Sequence_Audio_Blocks; }
    constexpr uint8_t Timecode_Rate() const { return Is_50 ? 25 : Counting == DvDif_Counting::Film ? 24 : 30; }
    constexpr double Frame_Rate() const
    {
        return (Is_50 ? 25 : Counting == DvDif_Counting::Film ? 23.976 : 29.97) * Pictures;
    }
    constexpr double Frame_Seconds() const { return (Is_50 ? 0.04 : 1.001 / Timecode_Rate()) / Pictures; }
};

/// By the system bit and the signal type of the source packs (IEC 61834-4, SMPTE 314M and 370M).
inline constexpr DvDif_System DvDif_Systems[] = {
    {false, 0, 1, false, 1, 720, 480},
    {true, 0, 1, false, 1, 720, 576},
    {false, 4, 2, false, 1, 720, 480},
    {true, 4, 2, false, 1, 720, 576},
    {false, 20, 4, true, 1, 1280, 1080},
    {true, 20, 4, true, 1, 1440, 1080},
    {false, 21, 4, true, 1, 1280, 1035},
    {true, 21, 4, true, 1, 1440, 1035},
    {false, 24, 2, true, 2, 960, 720},
    {true, 24, 2, true, 2, 960, 720},
    // As long as no source pack tells, by the DIF channels that were met.
    {false, DvDif_System::Signal_Unknown, 1, false, 1, 0, 0},
    {true, DvDif_System::Signal_Unknown, 1, false, 1, 0, 0},
    {false, DvDif_System::Signal_Unknown, 2, false, 1, 0, 0},
    {true, DvDif_System::Signal_Unknown, 2, false, 1, 0, 0},
    {false, DvDif_System::Signal_Unknown, 2, true, 1, 0, 0},
    {true, DvDif_System::Signal_Unknown, 2, true, 1, 0, 0},
};

/// The same for each DvDif_Counting.
inline constexpr auto DvDif_Systems_Counted = [] {
    std::array<std::array<DvDif_System, std::size(DvDif_Systems)>, 3> Result = {};
    for (size_t Counting = 0; Counting < Result.size(); Counting++)
        for (size_t Number = 0; Number < std::size(DvDif_Systems); Number++)
        {
            DvDif_System& System = Result[Counting][Number] = DvDif_Systems[Number];
            System.Counting = static_cast<DvDif_Counting>(Counting);
            System.Pictures = Counting ? 1 : System.Pictures;
        }
    return Result;
}();

constexpr bool DvDif_Signal_Exists(uint8_t Signal)
{
    return std::ranges::any_of(DvDif_Systems, [=](const DvDif_System& System) { return System.Signal == Signal; });
}

/// Two_Channels and Two_Pairs: what the IDs of the blocks tell of a signal type that isn't known.
constexpr const DvDif_System& DvDif_System_Find(bool Is_50, uint8_t Signal, bool Two_Channels, bool Two_Pairs)
{
    const auto Known = std::ranges::find_if(
        DvDif_Systems, [&](const DvDif_System& System) { return System.Is_50 == Is_50 && System.Signal == Signal; });
    if (Known != std::end(DvDif_Systems) && Signal != DvDif_System::Signal_Unknown)
        return *Known;
    return *std::ranges::find_if(DvDif_Systems, [&](const DvDif_System& System) {
        return System.Is_50 == Is_50 && System.Signal == DvDif_System::Signal_Unknown &&
               System.Dif_Channels == (Two_Channels ? 2 : 1) && System.Is_Hd == (Two_Channels && Two_Pairs);
    });
}

/// The same system, however its frames were counted until now.
constexpr const DvDif_System& DvDif_System_Counted(const DvDif_System& System, DvDif_Counting Counting)
{
    const auto& Plain = DvDif_System_Find(System.Is_50, System.Signal, System.Dif_Channels > 1, System.Is_Hd);
    return DvDif_Systems_Counted[static_cast<size_t>(Counting)][static_cast<size_t>(&Plain - DvDif_Systems)];
}

/// Whether only rounding tells two frame rates apart: 30 frames a second may be 29.97.
constexpr bool DvDif_Rates_Match(double Rate, double Other)
{
    const double Rounding = 0.0012 * Other;
    return Rate > Other - Rounding && Rate < Other + Rounding;
}
