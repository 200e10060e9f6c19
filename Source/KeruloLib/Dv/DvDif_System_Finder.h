#pragma once

#include "KeruloLib/Dv/DvDif_System.h"

#include <array>

/// Tells which system a tape has at each place, from what its blocks say: their IDs, the headers and the VAUX source
/// packs. Any of them may be damaged, so the frames vote: a tape goes on in another system when a whole frame says so,
/// or when the IDs no longer fit.
class DvDif_System_Finder
{
public:
    const DvDif_System& operator*() const { return *System; }
    const DvDif_System* operator->() const { return System; }
    bool Is_Known() const { return Told || Header_Seen; } ///< not only guessed
    bool Is_Told() const { return Told; }                 ///< by a source pack
    bool Are_Pairs_Told() const { return Fsp_Zero_Seen; } ///< by the IDs
    bool May_Be_50() const;                               ///< against its headers, by its packs or by its sequences

    void Header_Add(bool Says_50);
    /// The byte of a block's ID that tells its DIF sequence and its DIF channel.
    void Id_Add(uint8_t Id);
    void Source_Pack_Add(const uint8_t* Payload);
    /// A frame goes on behind its tenth sequence.
    void Surplus_Add();
    void Frame_End();
    /// Behind the tape: what most of its frames are of.
    void Tape_End(const DvDif_System& Usual) { System = &DvDif_System_Counted(Usual, DvDif_Counting::Tape); }

private:
    /// What the blocks of a frame say.
    struct Votes
    {
        std::array<uint16_t, 2> Headers = {}; ///< 525/60, 625/50
        std::array<uint16_t, 64> Packs = {};  ///< by system bit and signal type
        bool Has_Second_Channel = false;
    };

    void Count();

    const DvDif_System* System = &DvDif_System_Find(false, DvDif_System::Signal_Unknown, false, false);
    const DvDif_System* Told = nullptr; ///< by the source packs
    Votes Frame;
    bool Is_Settled = false; ///< by a whole frame
    bool Header_Seen = false;
    bool Surplus_Seen = false;  ///< a frame had more sequences than its headers say
    bool Fsc_Seen = false;      ///< there are two DIF channels, or more
    bool Fsp_Zero_Seen = false; ///< and two pairs of them
};
