#pragma once

#include "KeruloLib/Dv/DvDif_Description.h"
#include "KeruloLib/Dv/DvDif_Layout.h"
#include "KeruloLib/Dv/DvDif_Records.h"
#include "KeruloLib/Dv/DvDif_System_Finder.h"

/// Puts what the blocks of a frame say into its record, and what they tell of the tape into the finder of its system
/// and its description.
class DvDif_Block_Reader
{
public:
    DvDif_Block_Reader(DvDif_Frame_Record& Record, DvDif_System_Finder& Finder, DvDif_Description& Described)
        : Frame(Record)
        , System(Finder)
        , Description(Described)
    {}

    void Read(const uint8_t* Block);

    /// Video blocks that follow one another: as many as have these IDs. They are nine of ten blocks, and all that
    /// counts are four bytes.
    size_t Video_Read(const uint8_t* Blocks, std::span<const uint32_t> Ids);

private:
    // Quantization, as the AAUX source packs tell it.
    static constexpr uint8_t Audio_Qu_16 = 0;
    static constexpr uint8_t Audio_Qu_12 = 1;
    static constexpr uint8_t Audio_Qu_Unset = 255;

    void Header_Read(const uint8_t* Block);
    void Subcode_Read(const uint8_t* Block);
    void Vaux_Read(const uint8_t* Block);
    void Audio_Read(const uint8_t* Block);
    bool Audio_Error_Code(const uint8_t* Sample) const;
    void Timecode_Capture(const uint8_t* Payload);
    void Rec_Date_Capture(const uint8_t* Payload);
    void Rec_Time_Capture(const uint8_t* Payload);

    DvDif_Frame_Record& Frame;
    DvDif_System_Finder& System;
    DvDif_Description& Description;
    uint8_t Audio_Qu = Audio_Qu_Unset; ///< of the last source pack
};
