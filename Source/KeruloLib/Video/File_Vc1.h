#pragma once

#include "KeruloLib/Framework/File__Start_Codes.h"

/// VC-1 video (SMPTE 421M): the stream of the advanced profile, and the sequence header that containers keep for the
/// other profiles.
class File_Vc1 : public File__Start_Codes
{
public:
    File_Vc1();

    // For containers that store them bare; Sync_Required must be off.
    bool Header_Without_Start_Code = false; ///< each buffer is a sequence header
    bool Frames_Without_Start_Code = false; ///< each buffer is a frame

protected:
    bool Code_Wanted(uint8_t Code) const override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;
    void Streams_Populate() override;

private:
    enum Start_Code : uint8_t
    {
        End_Of_Sequence = 0x0A,
        Slice = 0x0B,
        Field = 0x0C,
        Frame = 0x0D,
        Entry_Point = 0x0E,
        Sequence_Header = 0x0F,
        User_Data_First = 0x1B,
        User_Data_Last = 0x1F,
    };
    enum Profile_Code : uint8_t
    {
        Simple,
        Main,
        Complex,
        Advanced,
    };

    void Sequence_Header_Read();
    void Entry_Point_Read();
    void Frame_Read();
    void Frame_Advanced_Read();
    void Fields_Count(bool Top_First, bool Is_Repeated, bool Is_Bidirectional);

    double Frame_Rate() const; ///< 0 when unknown
    double Pixel_Aspect_Ratio() const;
    void Scan_Populate();

    struct Sequence
    {
        uint8_t Profile = 0;
        uint8_t Level = 0;
        uint8_t Chroma_Format = 0;
        uint16_t Width = 0; ///< in pairs of pixels, less one
        uint16_t Height = 0;
        bool Pulldown = false;
        bool Interlaced = false;
        bool Frames_Counted = false;
        bool Segmented = false; ///< progressive frames in fields
        uint8_t Aspect_Ratio = 0;
        uint8_t Pixel_Width = 0;
        uint8_t Pixel_Height = 0;
        uint32_t Frame_Rate_32 = 0; ///< in 32nds
        uint8_t Frame_Rate_N = 0;
        uint8_t Frame_Rate_D = 0;
        std::vector<uint32_t> Buffer_Sizes;
    };
    void Display_Read(Sequence& Read);
    void Buffers_Read(Sequence& Read);

    Sequence Header;
    bool Header_Seen = false;
    uint64_t Frame_Count = 0;
    uint64_t Progressive_Count = 0;
    uint64_t Bottom_First_Count = 0;
    std::string Fields_Shown; ///< as Pulldown_Find reads them
    std::string Fields_Held;  ///< of a frame and those that are shown before it
};
