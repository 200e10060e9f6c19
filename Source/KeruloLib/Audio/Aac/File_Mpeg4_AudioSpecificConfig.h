#pragma once

#include "KeruloLib/Audio/Aac/Aac_Stream.h"

#include <optional>

/// The configuration of an MPEG-4 audio decoder (AudioSpecificConfig, ISO/IEC 14496-3), which containers keep beside
/// the stream. They feed it as one buffer.
class File_Mpeg4_AudioSpecificConfig : public File__Analyze
{
public:
    File_Mpeg4_AudioSpecificConfig();

    /// Whether a stream that says nothing of SBR and PS may have them; not so in 3GPP files.
    bool Extensions_Assumed = true;

protected:
    void Buffer_Parse() override;

private:
    uint8_t Object_Type_Read();
    uint32_t Sampling_Rate_Read();
    void General_Audio_Read();
    void Sync_Extension_Read();
    void Als_Read(std::span<const uint8_t> Rest);

    BitStream Config;
    size_t Config_Size = 0;
    Aac_Stream Stream;
    bool Sbr_Signalled = false; ///< before the configuration of the core
    std::optional<Aac_Program_Config> Program;
};
