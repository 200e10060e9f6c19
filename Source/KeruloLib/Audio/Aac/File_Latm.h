#pragma once

#include "KeruloLib/Audio/Aac/File_Mpeg4_AudioSpecificConfig.h"
#include "KeruloLib/Audio/File__Audio_Frames.h"

/// MPEG-4 audio in frames that repeat the configuration of the decoder (LATM within LOAS, ISO/IEC 14496-3), as
/// transport streams carry it.
class File_Latm : public File__Audio_Frames
{
public:
    File_Latm();

protected:
    bool Frame_Begins(const uint8_t* Bytes) const override;
    size_t Frame_Length(const uint8_t* Header) const override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;
    void Audio_Populate() override;

private:
    void Mux_Config_Read();
    uint64_t Mux_Value_Read();

    std::unique_ptr<File_Mpeg4_AudioSpecificConfig> Config;
};
