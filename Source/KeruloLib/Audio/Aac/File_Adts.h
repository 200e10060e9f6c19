#pragma once

#include "KeruloLib/Audio/File__Audio_Frames.h"

/// AAC in frames with ADTS headers (ISO/IEC 13818-7).
class File_Adts : public File__Audio_Frames
{
public:
    File_Adts();

protected:
    bool Frame_Begins(const uint8_t* Bytes) const override;
    size_t Frame_Length(const uint8_t* Header) const override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;
    void Audio_Populate() override;
    void Audio_Conclude() override;

private:
    /// Of the last frame.
    struct
    {
        bool Is_Mpeg2 = false;
        uint8_t Object_Type = 0; ///< of MPEG-4 audio
        uint8_t Sampling_Index = 0;
        uint8_t Channel_Configuration = 0;
        uint16_t Buffer_Fullness = 0;
        uint8_t Blocks = 1; ///< of 1024 samples
    } Header;
};
