/*
 * Gathers what the packs and blocks of a frame say into one record and answers questions about it.
 * Packs come in one by one through the add methods, and Join uses the same methods to merge a
 * later part of the frame, so both ways treat contradictions alike. The time arithmetic and the
 * answers about sound work on the gathered values.
 */
#include "KeruloLib/Dv/DvDif_Records.h"

#include <algorithm>
#include <bit>
#include <cmath>

// Each early return means that no minute has begun, so only a new minute reaches the drop-frame
// step. At 30 numbers a second 00:00:59:29 becomes 00:01:00:02, but 00:09:59:29 becomes
// 00:10:00:00.
void DvDif_Time_Record::Advance(const DvDif_System& System)
{
    if (++Frames < System.Timecode_Rate())
        return;
    Frames = 0;
    if (++Seconds < 60)
        return;
    Seconds = 0;
    if (++Minutes == 60)
    {
        Minutes = 0;
        if (++Hours >= 24)
            Hours = 0;
    }
    // Drop-frame timecode leaves out two numbers a minute, but for every tenth (SMPTE 12M).
    if (Drop_Frame && Minutes % 10)
        Frames = 2;
}

std::pair<double, double> DvDif_Time_Record::Frames_Since(
    const DvDif_Time_Record& Last, const DvDif_System& System) const
{
    if (!Valid || !Last.Valid)
        return {-1, -1};
    auto Next = Last;
    Next.Advance(System);
    constexpr double Day = 24 * 60 * 60;
    // The remainder lies within half a day either way, so midnight does no harm: from 23:59:59 to
    // 00:00:01 the difference of -86398 becomes 2.
    const double Seconds_Passed = std::remainder(static_cast<double>(Seconds_Of_Day()) - Next.Seconds_Of_Day(), Day);
    // Counting starts at the timecode after Last, so a direct successor gives 0 and an earlier
    // time less. With two pictures to a timecode and three timecodes left out, the result is 6 to
    // 8.
    const double Least = (Seconds_Passed * System.Timecode_Rate() + Frames - Next.Frames) * System.Pictures;
    return {Least, Least + 2 * (System.Pictures - 1)}; // each of the two may be any picture of its timecode
}

/// The first timecode of a frame is kept; any other one makes the frame incoherent.
void DvDif_Frame_Record::Timecode_Add(const DvDif_Time_Record& Time)
{
    if (!Timecode.Valid)
        Timecode = Time;
    else if (!Time.Frame_Equals(Timecode) || Time.Drop_Frame != Timecode.Drop_Frame)
        Timecode.Incoherent = true;
}

/// The latest date of a frame is kept, until one that has nothing in common with it.
void DvDif_Frame_Record::Rec_Date_Add(const DvDif_Date_Record& Date)
{
    if (Rec_Date.Incoherent)
        return;
    // All three fields must differ: after 12.05.99, 13.05.99 simply replaces it, while 13.06.00
    // makes the date incoherent and freezes it.
    if (Rec_Date.Valid && Date.Day != Rec_Date.Day && Date.Month != Rec_Date.Month && Date.Year != Rec_Date.Year)
        Rec_Date.Incoherent = true;
    else
        Rec_Date = Date;
}

void DvDif_Frame_Record::Rec_Time_Add(const DvDif_Time_Record& Time)
{
    if (Rec_Time.Incoherent)
        return;
    // Times whose frame fields are both unset hold 45 there, so they never count as incoherent.
    if (Rec_Time.Valid && Time.Frames != Rec_Time.Frames && Time.Seconds != Rec_Time.Seconds &&
        Time.Minutes != Rec_Time.Minutes && Time.Hours != Rec_Time.Hours)
        Rec_Time.Incoherent = true;
    else
        Rec_Time = Time;
}

// Rest must be the later part: the first timecode wins, but the last date, recording time and
// sound form.
void DvDif_Frame_Record::Join(const DvDif_Frame_Record& Rest)
{
    Has_Data |= Rest.Has_Data;
    Has_Gap |= Rest.Has_Gap;
    Has_Other_Duration |= Rest.Has_Other_Duration;
    Recording_Starts |= Rest.Recording_Starts;
    Recording_Ends |= Rest.Recording_Ends;
    if (Rest.Timecode.Valid)
    {
        Timecode_Add(Rest.Timecode);
        // Timecode_Add may keep its own timecode and would then lose the mark of the other.
        Timecode.Incoherent |= Rest.Timecode.Incoherent;
    }
    // Rec_Date_Add doesn't ask whether the new date is valid, so an empty one could replace a good
    // one.
    if (Rest.Rec_Date.Valid)
        Rec_Date_Add(Rest.Rec_Date);
    if (Rest.Rec_Time.Valid)
        Rec_Time_Add(Rest.Rec_Time);
    if (Rest.Sound_Form)
        Sound_Form = Rest.Sound_Form;
    Blocks += Rest.Blocks;
    Null_Blocks += Rest.Null_Blocks;
    Repeated_Blocks += Rest.Repeated_Blocks;
    for (size_t Value = 0; Value < Arb_Counts.size(); Value++)
    {
        Arb_Counts[Value] += Rest.Arb_Counts[Value];
        Sta_Counts[Value] += Rest.Sta_Counts[Value];
    }
    for (size_t Channel = 0; Channel < Audio.size(); Channel++)
        Audio[Channel].Join(Rest.Audio[Channel]);
}

void DvDif_Audio_Record::Join(const DvDif_Audio_Record& Rest)
{
    // The sum stops at 255, as 200 + 100 would otherwise wrap to 44.
    for (size_t Sequence = 0; Sequence < Errors.size(); Sequence++)
        Errors[Sequence] = static_cast<uint8_t>(std::min(Errors[Sequence] + Rest.Errors[Sequence], 255));
    Promised |= Rest.Promised;
    Silent |= Rest.Silent;
}

DvDif_Sound DvDif_Frame_Record::Sound_Told(size_t Channel) const
{
    // Two audio channels share a DIF channel, each with its half of the sequences. A sequence with
    // both marks counts on both sides, and a tie, also 0 to 0, stays Untold.
    const uint16_t All = Audio_Sequences(Channel);
    const int Promised = std::popcount(static_cast<uint16_t>(Audio[Channel / 2].Promised & All));
    const int Silent = std::popcount(static_cast<uint16_t>(Audio[Channel / 2].Silent & All));
    return Promised > Silent ? DvDif_Sound::Promised : Promised < Silent ? DvDif_Sound::None : DvDif_Sound::Untold;
}

DvDif_Sequence_Counts DvDif_Frame_Record::Audio_Errors(size_t Channel) const
{
    const uint16_t All = Audio_Sequences(Channel);
    // Counts keep the index of their sequence, and those of the other half stay 0.
    DvDif_Sequence_Counts Counts = {};
    for (size_t Sequence = 0; Sequence < Counts.size(); Sequence++)
        if (All & 1u << Sequence)
            Counts[Sequence] = Audio[Channel / 2].Errors[Sequence];
    return Counts;
}
