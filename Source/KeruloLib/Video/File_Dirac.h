#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// Dirac and VC-2 video (SMPTE 2042-1): parse units behind a header that begins with "BBCD". The code of an element is
/// the parse code of its unit.
class File_Dirac : public File__Analyze
{
public:
    File_Dirac();

    bool Ignore_End_Of_Sequence = false; ///< the container goes on after it

protected:
    bool File_Header_Probe() override { return Foreign_Signature_Check(); }
    bool Sync_Seek() override;
    bool Sync_Verify() override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;
    void Streams_Populate() override;

private:
    enum Parse_Code : uint8_t
    {
        Sequence_Header = 0x00,
        End_Of_Sequence = 0x10,
    };
    static bool Is_Picture(uint8_t Code);
    void Sequence_Header_Read();
    void Picture_Read();

    bool Header_Seen = false;
    uint64_t Picture_Count = 0;

    struct Picture_Format
    {
        uint32_t Width = 0;
        uint32_t Height = 0;
        uint32_t Chroma_Format = static_cast<uint32_t>(-1);   ///< 4:4:4, 4:2:2, 4:2:0
        uint32_t Source_Sampling = static_cast<uint32_t>(-1); ///< progressive, interlaced
        uint32_t Frame_Rate_Index = 0;
        uint32_t Pixel_Aspect_Index = 0;
    };
    static const Picture_Format Base_Formats[];

    Picture_Format Format;
    uint32_t Clean_Width = 0;
    uint32_t Clean_Height = 0;
    double Frame_Rate = 0;
    double Pixel_Aspect_Ratio = 0;
};
