/*
 * Declares the AVS parser: the overrides choose, read and report elements, and the private readers
 * share the state below. The headers are kept apart from the counters, since a header replaces its
 * struct as a whole while pictures add up over the stream.
 */
#pragma once

#include "KeruloLib/Framework/File__Start_Codes.h"

/// AVS video (GB/T 20090.2): sequence and picture headers, and what the encoder says of itself.
class File_AvsV : public File__Start_Codes
{
public:
    File_AvsV();

protected:
    bool Code_Wanted(uint8_t Code) const override;
    void Span_Data_Read() override;
    void Streams_Populate() override;

private:
    enum Start_Code : uint8_t
    {
        // Codes from 0 up to this one are slices.
        Slice_Last = 0xAF,
        Sequence_Header = 0xB0,
        Sequence_End = 0xB1,
        User_Data = 0xB2,
        I_Picture = 0xB3,
        Extension = 0xB5,
        Pb_Picture = 0xB6,
        Video_Edit = 0xB7,
        System_First = 0xB9, ///< from here on they belong to program streams
        System_Video = 0xE0,
    };
    void Element_Read();
    void Sequence_Header_Read();
    void User_Data_Read();
    void Extension_Read();
    void Picture_Read(bool Is_Intra);
    void System_Code_Read();
    void Scan_Populate();

    // Set by the first healthy sequence header and not cleared afterwards; Code_Wanted depends on
    // it.
    bool Header_Seen = false;
    uint64_t Picture_Count = 0;
    uint64_t Progressive_Count = 0;
    uint64_t Top_First_Count = 0;
    uint64_t Bottom_First_Count = 0;
    Text_String Encoded_Library;

    struct
    {
        uint8_t Profile = 0;
        uint8_t Level = 0;
        bool Progressive = false;
        uint16_t Width = 0;
        uint16_t Height = 0;
        uint8_t Chroma_Format = 0;
        uint8_t Aspect_Ratio = 0;
        uint8_t Frame_Rate_Code = 0;
        uint32_t Bit_Rate = 0; ///< in units of 400 bit/s
        bool Low_Delay = false;
    } Sequence;
    struct
    {
        // One past the last known standard, which stands for none.
        uint8_t Video_Format = 5;
        uint16_t Width = 0;
        uint16_t Height = 0;
    } Display;
};
