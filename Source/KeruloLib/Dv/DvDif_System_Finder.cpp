#include "KeruloLib/Dv/DvDif_System_Finder.h"

#include <utility>

bool DvDif_System_Finder::May_Be_50() const
{
    return !System->Is_50 && (Is_Told() ? Pack_Is_50 : Surplus_Seen);
}

void DvDif_System_Finder::Header_Add(bool Says_50)
{
    Is_Header_Seen = true;
    Update(Says_50 || (Headers_Overruled && Pack_Is_50));
}

void DvDif_System_Finder::Id_Add(uint8_t Id)
{
    const bool Is_Second_Channel = Id & 0x08;
    const bool Is_Second_Pair = !(Id & 0x04);
    if ((Is_Second_Channel && !Fsc_Seen) || (Is_Second_Pair && !Fsp_Zero_Seen))
    {
        Fsc_Seen |= Is_Second_Channel;
        Fsp_Zero_Seen |= Is_Second_Pair;
        Update(System->Is_50);
    }
    if (static_cast<size_t>(Id >> 4) >= System->Sequences())
    {
        Surplus_Seen = true;
        Surplus_Add();
    }
}

/// A tape may go on in another system, with other frames. One damaged pack doesn't tell so.
void DvDif_System_Finder::Source_Pack_Add(const uint8_t* Payload, bool Is_First_Channel)
{
    static constexpr uint8_t Packs_Convincing = 5;
    const uint8_t Says = Payload[2] & 0x3F;
    Pack_Is_50 = Says & 0x20;
    if (!Is_Told())
    {
        Told = Says;
        Update(Is_Header_Seen ? System->Is_50 : Pack_Is_50);
        if (Surplus_Seen)
            Surplus_Add();
    }
    if (!Is_Followed || !Is_First_Channel)
        return;
    if (Says == Told)
        Other_Packs = 0;
    else if (Says != std::exchange(Other, Says))
        Other_Packs = 1;
    else if (++Other_Packs >= Packs_Convincing)
    {
        Told = Says;
        Fsc_Seen = Fsp_Zero_Seen = false;
        Update(Pack_Is_50);
    }
}

/// When the source packs say 50 Hz too it is PAL: some recorders write the headers of 525/60 on it.
void DvDif_System_Finder::Surplus_Add()
{
    if (System->Is_50 || !Pack_Is_50)
        return;
    Headers_Overruled = true;
    Told |= 0x20;
    Update(true);
}

void DvDif_System_Finder::Update(bool Is_50)
{
    const uint8_t Signal = Is_Told() ? Told & 0x1F : DvDif_System::Signal_Unknown;
    System = &DvDif_System_Find(Is_50, Signal, Fsc_Seen, Fsp_Zero_Seen);
}
