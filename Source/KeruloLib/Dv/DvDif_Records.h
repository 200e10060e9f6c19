#pragma once

#include "KeruloLib/Dv/DvDif_System.h"

#include <array>
#include <optional>
#include <utility>

// What the packs of a DV stream carry (IEC 61834-4), and what the blocks of a frame say.

/// A field of two BCD digits; the bits of the tens digit that belong to it are given by its largest value.
constexpr uint8_t DvDif_Digits(uint8_t Byte, uint8_t Tens_Mask)
{
    return static_cast<uint8_t>((Byte >> 4 & Tens_Mask) * 10 + (Byte & 0xF));
}

/// A timecode or a recording time. A field without information has every bit set.
struct DvDif_Time_Record
{
    static constexpr uint8_t Frames_Unset = 45;
    static constexpr uint8_t Seconds_Unset = 85;
    static constexpr uint8_t Minutes_Unset = 85;
    static constexpr uint8_t Hours_Unset = 45;

    DvDif_Time_Record() = default;
    explicit DvDif_Time_Record(const uint8_t* Payload)
        : Frames(DvDif_Digits(Payload[0], 3))
        , Seconds(DvDif_Digits(Payload[1], 7))
        , Minutes(DvDif_Digits(Payload[2], 7))
        , Hours(DvDif_Digits(Payload[3], 3))
        , Drop_Frame(Payload[0] & 0x40)
        , Valid(true)
    {}

    uint32_t Seconds_Of_Day() const { return (Hours * 60u + Minutes) * 60u + Seconds; }
    bool Second_Equals(const DvDif_Time_Record& Other) const
    {
        return Seconds == Other.Seconds && Minutes == Other.Minutes && Hours == Other.Hours;
    }
    bool Frame_Equals(const DvDif_Time_Record& Other) const { return Frames == Other.Frames && Second_Equals(Other); }
    bool operator==(const DvDif_Time_Record&) const = default;
    bool Is_Zero() const { return !Frames && !Seconds && !Minutes && !Hours; }
    void Advance(const DvDif_System& System); ///< to the next frame
    /// How many frames there are at least and at most between that one and this; less than 0 when that isn't known.
    std::pair<double, double> Frames_Since(const DvDif_Time_Record& Last, const DvDif_System& System) const;

    uint8_t Frames = 255;
    uint8_t Seconds = 255;
    uint8_t Minutes = 255;
    uint8_t Hours = 255;
    bool Drop_Frame = false;
    bool Incoherent = false;
    bool Valid = false;
};

struct DvDif_Date_Record
{
    DvDif_Date_Record() = default;
    explicit DvDif_Date_Record(const uint8_t* Payload)
        : Day(DvDif_Digits(Payload[1], 3))
        , Month(DvDif_Digits(Payload[2], 1))
        , Year(DvDif_Digits(Payload[3], 15))
        , Valid(Year <= 99 && Month <= 12 && Day <= 31)
    {}

    bool operator==(const DvDif_Date_Record&) const = default;

    uint8_t Day = 0;
    uint8_t Month = 0;
    uint8_t Year = 0; ///< two digits
    bool Incoherent = false;
    bool Valid = false;
};

using DvDif_Sequence_Counts = std::array<uint32_t, 16>; ///< by DIF sequence

/// What the AAUX source packs of an audio channel say.
enum class DvDif_Sound : uint8_t
{
    Untold,
    Promised,
    None, ///< nothing was recorded: there are error codes all the same
};

/// The audio blocks of a DIF channel; a bit for each DIF sequence.
struct DvDif_Audio_Record
{
    std::array<uint8_t, 16> Errors = {}; ///< blocks that begin with an error code, by DIF sequence
    uint16_t Promised = 0;               ///< has an AAUX source pack that promises sound
    uint16_t Silent = 0;                 ///< or one that says that nothing was recorded

    void Join(const DvDif_Audio_Record& Rest);
};

/// What the blocks of a frame say.
struct DvDif_Frame_Record
{
    static constexpr size_t Dif_Channels_Max = 4;
    static constexpr size_t Audio_Channels_Max = 2 * Dif_Channels_Max;

    // The packs of the frame, one after the other.
    void Timecode_Add(const DvDif_Time_Record& Time);
    void Rec_Date_Add(const DvDif_Date_Record& Date);
    void Rec_Time_Add(const DvDif_Time_Record& Time);

    /// Takes in the blocks of another record that belong to the same frame, behind its own.
    void Join(const DvDif_Frame_Record& Rest);

    bool Has_Time() const { return Timecode.Valid || Rec_Date.Valid || Rec_Time.Valid; }
    /// Nothing was recorded there. A worn frame still promises sound, and one that was lost tells nothing.
    bool Is_Blank() const
    {
        return Has_Data && !Has_Time() && std::ranges::none_of(Audio, &DvDif_Audio_Record::Promised);
    }
    DvDif_Sound Sound_Told(size_t Channel) const; ///< by most of them
    /// The error codes in an audio channel's half of the sequences.
    DvDif_Sequence_Counts Audio_Errors(size_t Channel) const;
    /// The bits of these sequences.
    uint16_t Audio_Sequences(size_t Channel) const
    {
        const size_t Count = System->Audio_Sequences();
        return static_cast<uint16_t>(((1u << Count) - 1) << (Channel % 2 * Count));
    }

    const DvDif_System* System = &DvDif_Systems[0];
    std::optional<double> Begin; ///< in a container: seconds since the first sample of the track
    bool Is_System_Told = false; ///< by a VAUX source pack of the stream
    bool Is_Cut_Blindly = false; ///< the frame was begun before one came
    bool May_Be_50 = false;      ///< against its headers, by its source packs or by its sequences
    bool Is_Second_Pair = false; ///< it begins with the second pair of DIF channels
    bool Has_Data = false;       ///< not only NULL blocks
    bool Has_Gap = false;        ///< some bytes are no DV
    bool Has_Other_Duration = false;
    bool Has_Rounded_Duration = false; ///< another one too, which means nothing unless frames were dropped
    bool Recording_Starts = false;
    bool Recording_Ends = false;
    std::optional<uint8_t> Sound_Form; ///< sampling rate and quantization, as the last AAUX source pack says
    uint8_t Audio_Lost = 0;            ///< a bit for each audio channel whose error codes stand for sound
    uint8_t Audio_Unsure = 0;          ///< and for each of which it isn't known yet
    DvDif_Time_Record Timecode;
    DvDif_Date_Record Rec_Date;
    DvDif_Time_Record Rec_Time;
    uint64_t Blocks = 0; ///< NULL blocks too
    uint64_t Null_Blocks = 0;
    uint64_t Repeated_Blocks = 0;             ///< that had come before
    std::array<uint32_t, 16> Arb_Counts = {}; ///< video blocks by the value of their arbitrary bits
    std::array<uint32_t, 16> Sta_Counts = {}; ///< video blocks by STA, the kind of error concealment
    std::array<DvDif_Audio_Record, Dif_Channels_Max> Audio;
};
