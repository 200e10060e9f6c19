#pragma once

#include <cstdint>

// What the packs of a DV stream carry (IEC 61834-4), and what the frame analysis remembers of them.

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
    bool Is_Zero() const { return !Frames && !Seconds && !Minutes && !Hours; }
    void Second_Advance();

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

    uint8_t Day = 0;
    uint8_t Month = 0;
    uint8_t Year = 0; ///< two digits
    bool Incoherent = false;
    bool Valid = false;
};

/// The value of the arbitrary bits that most video blocks of a frame carry.
struct DvDif_Arb_Record
{
    static constexpr uint8_t Unset = 15;

    uint8_t Value = Unset;
    bool Valid = false;
};

/// Where a range of continuous timecode and recording time begins or ends.
struct DvDif_Range_Edge
{
    uint64_t Frame = 0;
    DvDif_Time_Record Timecode;
    DvDif_Date_Record Rec_Date;
    DvDif_Time_Record Rec_Time;
};

struct DvDif_Range
{
    DvDif_Range_Edge Start;
    DvDif_Range_Edge End;
};
