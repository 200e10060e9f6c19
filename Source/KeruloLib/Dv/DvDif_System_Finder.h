#pragma once

#include "KeruloLib/Dv/DvDif_System.h"

/// Tells which system a tape has at each place, from what its blocks say: their IDs, the headers and the VAUX source
/// packs.
class DvDif_System_Finder
{
public:
    const DvDif_System& operator*() const { return *System; }
    const DvDif_System* operator->() const { return System; }
    bool Is_Told() const { return Told != Unset; }        ///< by a source pack
    bool Are_Pairs_Told() const { return Fsp_Zero_Seen; } ///< by the IDs
    bool May_Be_50() const; ///< against its headers, by its source packs or by its sequences

    void Header_Add(bool Says_50);
    /// The byte of a block's ID that tells its DIF sequence and its DIF channel.
    void Id_Add(uint8_t Id);
    void Source_Pack_Add(const uint8_t* Payload, bool Is_First_Channel = true);
    /// A frame goes on behind its tenth sequence.
    void Surplus_Add();
    /// The stream is described: from now on it may go on in another system.
    void Follow() { Is_Followed = true; }

private:
    static constexpr uint8_t Unset = 255;

    void Update(bool Is_50);

    const DvDif_System* System = &DvDif_System_Find(false, DvDif_System::Signal_Unknown, false, false);
    uint8_t Told = Unset;           ///< system bit and signal type of the source packs
    bool Is_Header_Seen = false;    ///< the headers tell the system bit, unless they are overruled
    bool Headers_Overruled = false; ///< by both of these
    bool Pack_Is_50 = false;        ///< as the last source pack says
    bool Surplus_Seen = false;      ///< a frame had more sequences than its headers say
    bool Fsc_Seen = false;          ///< there are two DIF channels, or more
    bool Fsp_Zero_Seen = false;     ///< and two pairs of them
    bool Is_Followed = false;
    uint8_t Other = 0; ///< that the last source packs told, and how many of them
    uint8_t Other_Packs = 0;
};
