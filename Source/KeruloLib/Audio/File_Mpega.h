#pragma once

#include "KeruloLib/Audio/File__Audio_Frames.h"

#include <optional>

/// MPEG-1, MPEG-2 and MPEG-2.5 audio, Layers I to III (ISO/IEC 11172-3, 13818-3).
class File_Mpega : public File__Audio_Frames
{
public:
    File_Mpega();

protected:
    bool File_Header_Probe() override;
    bool Frame_Begins(const uint8_t* Bytes) const override;
    size_t Frame_Length(const uint8_t* Header) const override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;
    void Audio_Populate() override;
    void Audio_Conclude() override;

private:
    /// Codes as they stand in the header of a frame.
    struct Frame_Header
    {
        uint8_t Version = 0;
        uint8_t Layer = 0;
        uint8_t Bit_Rate_Index = 0;
        uint8_t Sampling_Index = 0;
        bool Is_Padded = false;
        uint8_t Mode = 0;
        uint8_t Mode_Extension = 0;
        uint8_t Emphasis = 0;

        static Frame_Header Read(const uint8_t* Bytes);
        uint32_t Bit_Rate() const; ///< in kbit/s
        uint32_t Sampling_Rate() const;
        uint32_t Samples() const;
        size_t Length() const; ///< 0 when no frame has such a header
        bool Is_Mono() const { return Mode == 3; }
    };

    // What encoders hide in the frames.
    bool Stream_Header_Read();
    bool Is_Whole_Stream() const;
    bool Xing_Header_Read();
    bool Vbri_Header_Read();
    void Lame_Tag_Read();
    void Encoder_Search();

    void Bit_Rate_Describe();
    uint64_t Bytes_There() const;

    Frame_Header Header; ///< of the last frame
    uint64_t Frames_Total = 0;
    uint64_t Last_Frame_End = Unknown;
    uint32_t First_Bit_Rate = 0;
    bool Bit_Rates_Differ = false;

    // From the stream's header, a frame without sound.
    uint64_t Stream_Bytes = 0;
    uint32_t Vbr_Frames = 0; ///< 0 for a constant bit rate
    uint32_t Vbr_Scale = 0;

    uint32_t Bit_Rate = 0;
    Text_String Bit_Rate_Mode;
    uint32_t Bit_Rate_Nominal = 0;
    uint32_t Bit_Rate_Minimum = 0;
    Text_String Encoder;
    bool Encoder_Is_Whole = false; ///< its version wasn't cut off, and no sound was taken for a part of it
    Text_String Encoder_Settings;
};
