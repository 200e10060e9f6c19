#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

#include <array>

/// By the sampling frequency index of ISO/IEC 14496-3; 0 for the reserved ones.
inline constexpr std::array<uint32_t, 16> Aac_Sampling_Rates = {
    96000, 88200, 64000, 48000, 44100, 32000, 24000, 22050, 16000, 12000, 11025, 8000, 7350};

/// Streams of half the usual sampling rate are taken to have spectral band replication even if they don't say so.
inline constexpr uint32_t Aac_Sbr_Rate_Maximum = 24000;

/// What an MPEG-4 audio object type is called.
struct Mpeg4_Audio_Names
{
    std::u16string_view Format;
    std::u16string_view Profile;
    std::u16string_view Codec;
};
const Mpeg4_Audio_Names& Mpeg4_Audio_Names_Of(uint8_t Object_Type);

struct Aac_Stream
{
    uint8_t Object_Type = 0;
    bool Is_Mpeg2 = false;
    uint32_t Sampling_Rate = 0; ///< with that of the replicated band
    uint8_t Channel_Configuration = 0;
    bool Sbr = false;
    bool Ps = false;

    /// Sets the fields of the parser's current Audio stream.
    void Describe(File__Analyze& Parser) const;
};

/// The program config element, which places channels freely.
struct Aac_Program_Config
{
    uint8_t Object_Type = 0; ///< of MPEG-4 audio
    uint8_t Sampling_Index = 0;
    size_t Front = 0;
    size_t Side = 0;
    size_t Back = 0;
    size_t Lfe = 0;
    Text_String Comment;

    size_t Channels() const { return Front + Side + Back + Lfe; }
    Text_String Positions() const;
    Text_String Counts() const;

    /// Whoever asks looks for errors of the reader afterwards.
    static Aac_Program_Config Read(BitStream& Bits);
};
