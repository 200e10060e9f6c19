/*
 * Collects votes within a frame and lets Count choose the system from them. Until a source pack
 * has been believed by the end of a frame, each vote counts at once; later only misfits, a second
 * pair or the frame's end do. Frame_End clears the votes, while Told and the Seen flags outlast
 * the frame.
 */
#include "KeruloLib/Dv/DvDif_System_Finder.h"

#include <algorithm>

bool DvDif_System_Finder::May_Be_50() const
{
    return !System->Is_50 && (Told ? Told->Is_50 : Surplus_Seen);
}

void DvDif_System_Finder::Header_Add(bool Says_50)
{
    Header_Seen = true;
    Frame.Headers[Says_50]++;
    if (!Is_Settled)
        Count();
}

void DvDif_System_Finder::Id_Add(uint8_t Id)
{
    const bool Is_Second_Channel = Id & 0x08;
    // Sequence 10 is surplus for 525/60, but fits 625/50 with its 12.
    const bool Is_Surplus = static_cast<size_t>(Id >> 4) >= System->Sequences();
    const bool Is_Fitting = !Is_Surplus && (!Is_Second_Channel || System->Dif_Channels > 1);
    Frame.Has_Second_Channel |= Is_Second_Channel;
    Fsc_Seen |= Is_Second_Channel;
    Fsp_Zero_Seen |= !(Id & 0x04);
    Surplus_Seen |= Is_Surplus;
    // With 1080 lines the frame goes on here, else it is over.
    const bool Is_Second_Pair_Begun = System->Dif_Channels > 1 && !(Id & 0xFC);
    if (!Is_Fitting || !Is_Settled || Is_Second_Pair_Begun)
        Count();
}

void DvDif_System_Finder::Source_Pack_Add(const uint8_t* Payload)
{
    // The low five bits are the signal type, 0x20 the system bit: 0x34 is type 20 of 625/50.
    const uint8_t Says = Payload[2] & 0x3F;
    if (!DvDif_Signal_Exists(Says & 0x1F))
        return;
    Frame.Packs[Says]++;
    if (!Is_Settled)
        Count();
}

void DvDif_System_Finder::Surplus_Add()
{
    Surplus_Seen = true;
    Count();
}

void DvDif_System_Finder::Frame_End()
{
    Count();
    Is_Settled |= Is_Told();
    Frame = {};
}

void DvDif_System_Finder::Count()
{
    static constexpr uint16_t Packs_Convincing = 5; ///< of a frame, that a tape goes on in another system
    const auto Most = std::ranges::max_element(Frame.Packs);
    const bool Has_Packs = *Most >= (Is_Settled ? Packs_Convincing : 1);
    if (Has_Packs)
    {
        const auto Says = static_cast<uint8_t>(Most - Frame.Packs.begin());
        const DvDif_System& Said = DvDif_System_Find(Says & 0x20, Says & 0x1F, false, false);
        // A pack that tells of one channel is not believed in a frame with a second one.
        if (Said.Dif_Channels > 1 || !Frame.Has_Second_Channel)
            Told = &Said;
        else if (!Is_Settled)
            Told = nullptr;
    }

    // Some recorders write the headers of 525/60 on PAL: its source packs and the number of its sequences outvote them.
    const auto [Headers_60, Headers_50] = Frame.Headers;
    // Without headers or packs the present answer stays. Packs for 625/50 against 525/60 headers
    // win only if surplus sequences were seen.
    bool Is_50 = System->Is_50;
    if (Headers_50 > Headers_60)
    {
        Is_50 = true;
        Surplus_Seen = false;
    }
    else if (Has_Packs)
        Is_50 = Told && Told->Is_50 && (Surplus_Seen || !Headers_60);
    else if (Headers_60)
        Is_50 &= Surplus_Seen;
    const uint8_t Signal = Told ? Told->Signal : DvDif_System::Signal_Unknown;
    System = &DvDif_System_Find(Is_50, Signal, Fsc_Seen, Fsp_Zero_Seen);
}
