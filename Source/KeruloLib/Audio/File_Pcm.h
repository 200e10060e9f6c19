#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// Where the channels are.
struct Pcm_Channel_Texts
{
    std::u16string_view Positions;
    std::u16string_view Counts;
};

/// Uncompressed audio. The bytes have no signature, so whoever creates the parser says in Codec_Hint what they are:
/// the container of an LPCM stream that begins with a small header of its own ("VOB", "EVOB", "M2TS"), or the codec
/// identifier by which another container knows the track, which then needs no bytes at all.
class File_Pcm : public File__Analyze
{
public:
    Text_String Codec_Hint;
    uint8_t Resolution_Hint = 0; ///< bits of a sample, where the container knows them

    /// Adds to a container's Audio stream what the codec identifier of its PCM track tells.
    static void Stream_Describe(File__Analyze& Container, const Text_String& Codec, size_t Pos);

protected:
    void Buffer_Parse() override;
    void Streams_Populate() override;

private:
    void Lpcm_Dvd_Header_Read();
    void Lpcm_Bluray_Header_Read();
    void Lpcm_Stream_Create(
        std::u16string_view Muxing_Mode, uint32_t Sampling_Rate, uint8_t Channels, const Pcm_Channel_Texts& Texts);
};
