#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// DTS and DTS-HD (ETSI TS 102 114): core frames, and the frames of the extension substream, alone or behind them.
/// Files made for players of compact discs hold the core in other words: 16 bits with the bytes swapped, or 14 bits
/// in 16.
class File_Dts : public File__Analyze
{
public:
    File_Dts();

protected:
    bool File_Header_Probe() override;
    bool Sync_Seek() override;
    bool Sync_Verify() override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;
    void Streams_Populate() override;

private:
    static constexpr uint8_t None = 0xFF;

    struct Word_Form
    {
        bool Word_16 = true;
        bool Big_Endian = true;

        bool Is_Native() const { return Word_16 && Big_Endian; }
        size_t Word_Bits() const { return Word_16 ? 16 : 14; }
    };

    std::vector<uint8_t> Words_Convert(std::span<const uint8_t> Words) const;
    bool Core_Converted_Read(std::span<const uint8_t> Words);
    bool Core_Read(std::span<const uint8_t> Frame);
    bool Core_Extensions_Read(std::span<const uint8_t> Data);
    void Substream_Header_Read();
    void Substream_Fields_Read(bool Is_Large);
    void Substream_Asset_Read(bool Has_Static_Fields);
    bool Substream_Read(std::span<const uint8_t> Data);
    void Substream_Block_Read(uint64_t Code, std::span<const uint8_t> Block);

    Text_String Bit_Rate_Text() const;
    void Core_Channels_Describe();
    void Asset_Describe();

    Word_Form Form;
    uint64_t Frame_Count = 0;
    bool Core_Seen = false;
    Text_String Profile;

    // The last core frame, by the codes of the standard.
    uint8_t Core_Amode = None;
    uint8_t Core_Sfreq = None;
    uint8_t Core_Rate = None;
    uint8_t Core_Lfe = None;
    uint8_t Core_Pcmr = None;
    bool Core_Es = false;
    bool Extension_Audio = false;
    uint8_t Extension_Audio_Id = None;
    uint8_t Extension_Channels = None;

    // The last frame of the extension substream, and its last asset.
    uint32_t Substream_Frame_Size = 0;
    uint8_t Frame_Duration_Code = None;
    uint8_t Asset_Resolution = None;
    uint8_t Asset_Sampling_Code = None;
    uint16_t Asset_Channels = 0; ///< 0: not known
    uint16_t Speaker_Mask = 0xFFFF;
};
