#pragma once

#include "KeruloLib/Dv/DvDif_Records.h"

#include <algorithm>
#include <bitset>
#include <map>

/// What most packs of a frame say.
template<class Value>
class DvDif_Majority
{
public:
    void Add(const Value& Says)
    {
        if (!Lead)
            Leader = Says;
        Lead += Says == Leader ? 1 : -1;
    }
    /// Behind the frame; nothing when its packs disagree, or when there are none.
    std::optional<Value> Take() { return std::exchange(Lead, 0) ? std::optional(Leader) : std::nullopt; }

private:
    Value Leader = {};
    int Lead = 0; ///< packs that say this, but for as many that say something else
};

/// What most recorded frames of a tape say.
template<class Value>
class DvDif_Vote
{
public:
    void Add(const Value& Says) { Frame.Add(Says); }
    void Frame_End(bool Is_Blank)
    {
        if (const auto Says = Frame.Take())
            (Is_Blank ? Frames[*Says].Blank : Frames[*Says].Recorded)++;
    }
    std::optional<Value> Winner() const
    {
        const auto Most = std::ranges::max_element(Frames, {}, [](const auto& Row) { return Row.second; });
        return Most == Frames.end() ? std::nullopt : std::optional(Most->first);
    }

private:
    struct Frame_Counts
    {
        auto operator<=>(const Frame_Counts&) const = default;

        uint64_t Recorded = 0;
        uint64_t Blank = 0; ///< count where no other ones tell
    };

    DvDif_Majority<Value> Frame;
    std::map<Value, Frame_Counts> Frames; ///< a few values are all there are
};

/// The form of the sound, as an AAUX source pack tells it.
struct DvDif_Sound_Form
{
    auto operator<=>(const DvDif_Sound_Form&) const = default;

    uint8_t Streams;
    uint8_t Channels; ///< of each
    uint8_t Resolution;
    uint32_t Sampling_Rate;
};

/// What is said of a tape as a whole, by the packs of all its frames. What may change within a tape is what most frames
/// say; of the times the first ones count. Worn packs tell nothing.
class DvDif_Description
{
public:
    using Payload = std::array<uint8_t, 4>;

    DvDif_Description();

    void Header_Add(const uint8_t* Block);
    void Pack_Add(const uint8_t* Block, const uint8_t* Pack)
    {
        if (Types_Wanted[Pack[0]])
            Pack_Read(Block, Pack);
    }
    void Frame_End(bool Is_Blank);

    std::optional<uint8_t> Apt() const { return Apts.Winner(); } ///< kind of tracks: 0 is plain DV
    std::optional<bool> Is_Wide() const { return Wide.Winner(); }
    std::optional<bool> Is_Interlaced() const { return Interlaced.Winner(); }
    bool Is_Sound_Locked() const { return Locked.Winner().value_or(false); }
    std::optional<DvDif_Sound_Form> Sound() const;
    const DvDif_Time_Record& Timecode() const { return Timecode_First; }
    const DvDif_Date_Record& Recorded_Date() const { return Date_First; }
    const DvDif_Time_Record& Recorded_Time() const { return Time_First; }
    const std::optional<Payload>& Camera() const { return Camera_First; }
    const std::optional<Payload>& Captions() const { return Captions_Last; } ///< a pair of bytes for each field

private:
    void Pack_Read(const uint8_t* Block, const uint8_t* Pack);
    void Types_Want(std::initializer_list<uint8_t> Types, bool Are_Wanted);

    std::bitset<256> Types_Wanted; ///< of packs
    uint8_t Invalid_Sections = 0;  ///< a bit for each, as the last header says
    DvDif_Vote<uint8_t> Apts;
    DvDif_Vote<bool> Wide;
    DvDif_Vote<bool> Interlaced;
    DvDif_Vote<bool> Locked;
    DvDif_Vote<DvDif_Sound_Form> Sounding;
    DvDif_Vote<DvDif_Sound_Form> Silent; ///< of channels that nothing was recorded in

    // Of the frame that is read, and of the first one that tells.
    DvDif_Majority<DvDif_Time_Record> Timecode_Frame;
    struct
    {
        DvDif_Majority<DvDif_Date_Record> Date;
        DvDif_Majority<DvDif_Time_Record> Time;
    } Clock_Frame[2]; ///< as picture and sound tell it
    DvDif_Majority<Payload> Camera_Frame;
    DvDif_Majority<Payload> Captions_Frame;
    DvDif_Time_Record Timecode_First;
    DvDif_Date_Record Date_First;
    DvDif_Time_Record Time_First; ///< of that date
    std::optional<Payload> Camera_First;
    std::optional<Payload> Captions_Last;
};
