#pragma once

#include "KeruloLib/Tag/File__Tags_Helper.h"

/// The base of the parsers of losslessly compressed audio whose file header tells everything.
class File__Lossless : public File__Tags_Helper
{
protected:
    struct Header
    {
        std::u16string_view Format;
        std::u16string_view Codec;
        uint32_t Resolution = 0;
        uint32_t Channels = 0;
        uint32_t Sampling_Rate = 0;
        uint64_t Samples = 0;                   ///< of each channel
        std::u16string_view Encoder_Settings{}; ///< may be empty
        uint64_t Duration_Minimum = 1;          ///< in milliseconds; what is shorter isn't taken for audio
    };

    /// Accepts and describes the stream, and goes on to the end tags; rejects what isn't audio.
    void Header_Accept(const Header& Audio);
    void Audio_Conclude() override;

    uint64_t Duration_Ms = 0;

private:
    uint64_t Uncompressed_Size = 0;
};
