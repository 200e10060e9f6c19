/*
 * Judges the header that a format has read, and either rejects the file or fills one audio stream
 * and finishes. The uncompressed size and the duration are kept for the conclusion, which compares
 * them with the real size.
 */
#include "KeruloLib/Audio/Lossless/File__Lossless.h"

void File__Lossless::Header_Accept(const Header& Audio)
{
    // 44100 samples, 2 channels and 16 bits make 176400 bytes. A resolution below 8 bits gives 0
    // and is refused.
    Uncompressed_Size = Audio.Samples * Audio.Channels * (Audio.Resolution / 8);
    Duration_Ms = Audio.Sampling_Rate ? Audio.Samples * 1000 / Audio.Sampling_Rate : 0;
    if (!Audio.Sampling_Rate || !Uncompressed_Size || Duration_Ms < Audio.Duration_Minimum)
    {
        Parse_Reject();
        return;
    }

    Parse_Accept();
    Stream_Create(Stream_Kind::Audio);
    Stream_Field_Set(Audio_Format, Audio.Format);
    Stream_Field_Set(Audio_Codec, Audio.Codec);
    if (!Audio.Encoder_Settings.empty())
        Stream_Field_Set(Audio_Encoded_Library_Settings, Audio.Encoder_Settings);
    Stream_Field_Set(Audio_Resolution, Audio.Resolution);
    Stream_Field_Set(Audio_Channel_s_, Audio.Channels);
    Stream_Field_Set(Audio_SamplingRate, Audio.Sampling_Rate);
    Stream_Field_Set(Audio_Duration, Duration_Ms);
    Parse_Finish();
}

void File__Lossless::Audio_Conclude()
{
    // An audio size of 0 would be the divisor of the ratio, so neither field is set.
    if (const auto Size = Audio_Size())
    {
        Stream_Field_Set(Audio_StreamSize, Size);
        Stream_Field_Set(Audio_CompressionRatio, static_cast<float>(Uncompressed_Size) / static_cast<float>(Size));
    }
}
