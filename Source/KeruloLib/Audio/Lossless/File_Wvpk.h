#pragma once

#include "KeruloLib/Tag/File__Tags_Helper.h"

/// WavPack, in a file of its own or as the track of a container. Reads the headers of the first blocks, and of the
/// last ones for the duration.
class File_Wvpk final : public File__Tags_Helper
{
public:
    File_Wvpk();

    /// The blocks come without their first fields: the stream version in a buffer of its own, then a frame in each.
    bool Block_From_Container = false;

protected:
    bool File_Header_Probe() override;
    bool Sync_Seek() override;
    bool Sync_Verify() override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;
    void Audio_Populate() override;
    void Audio_Conclude() override;
    void Audio_End_Reached() override;

private:
    bool Block_Begins_At(size_t Position) const;
    void Block_Read();
    void Container_Blocks_Read();
    void Flags_Keep(uint32_t Flags);
    void Sub_Blocks_Read();
    void Channels_Read(size_t Size);
    void Configuration_Read(size_t Size);
    bool Is_Last_Block();
    uint32_t Sampling_Rate() const;
    uint32_t Resolution() const { return Bytes_Per_Sample * 8U; }
    uint32_t Channels() const;
    uint64_t Duration_Ms() const;
    void Channel_Positions_Set();

    uint64_t Blocks = 0; ///< with samples
    bool Version_Read = false;
    uint16_t Version = 0;

    static constexpr uint32_t Samples_Unknown = UINT32_MAX;
    uint32_t Total_Samples = Samples_Unknown;
    uint32_t First_Index = 0;
    uint32_t Last_Index = 0;
    uint32_t Last_Samples = 0;
    bool End_Read = false; ///< the last block counts instead of the total

    uint8_t Bytes_Per_Sample = 1;
    bool Is_Mono = false;
    bool Is_Hybrid = false;
    uint8_t Rate_Index = 255;
    uint32_t Rate_Unusual = 0; ///< one that has no index
    bool Is_Dsd = false;
    uint8_t Dsd_Shift = 0;
    uint8_t Channel_Count = 0;
    uint32_t Channel_Mask = 0;
    Text_String Encoder_Settings;
};
