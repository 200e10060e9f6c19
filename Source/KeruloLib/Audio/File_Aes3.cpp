/*
 * Takes size, channels and bits from the four-byte header of a packet and works out the sampling
 * rate from the pace of the packets. Span_Header_Read leaves the codes for Stream_Describe.
 * Span_Data_Read only notes the first packet that has a time, then describes the stream at the
 * next one and ends. If the first packet has no time, the stream is described at once, without a
 * sampling rate.
 */
#include "KeruloLib/Audio/File_Aes3.h"

namespace
{
constexpr uint32_t Sampling_Rates[] = {
    8000, 16000, 32000, 64000, 11025, 22050, 44100, 88200, 12000, 24000, 48000, 96000, 192000};

/// By the code of the number of channels.
constexpr struct
{
    std::u16string_view Positions;
    std::u16string_view Counts;
} Layouts[] = {
    {u"Front: L R", u"2/0/0.0"},
    {u"Front: L C R, LFE", u"3/0/0.1"},
    {u"Front: L C R, Side: L R, LFE", u"3/2/0.1"},
    {u"Front: L C R, Side: L R, Back: L R, LFE", u"3/2/2.1"},
};
}

void File_Aes3::Span_Header_Read()
{
    const auto Size = Buffer_Read_Int16BE();
    const auto Codes = Buffer_Read_Int16BE(); // channels, identification, bits of a sample, alignment
    Channels_Code = Codes >> 14;
    Bits_Code = Codes >> 4 & 3;
    Span_Code_Set(0);
    Span_Length_Set(Span_Offset + Size);
}

void File_Aes3::Span_Data_Read()
{
    const uint64_t Size = Span_Left();
    Span_Skip();
    if (Timing_Presentation != Unknown && First_Pts == Unknown)
    {
        First_Pts = Timing_Presentation;
        First_Frame_Size = Size;
        return;
    }
    Stream_Describe();
    Parse_Finish();
}

void File_Aes3::Stream_Describe()
{
    Parse_Accept();
    Stream_Create(Stream_Kind::Audio);
    Stream_Field_Set(Audio_Format, u"PCM");
    Stream_Field_Set(Audio_Format_Profile, u"AES3");
    Stream_Field_Set(Audio_Codec, u"AES3");
    Stream_Field_Set(Audio_Channel_s_, 2 * Channels_Code + 2);
    Stream_Field_Set(Audio_ChannelPositions, Layouts[Channels_Code].Positions);
    Stream_Field_Set(Audio_ChannelPositions_String2, Layouts[Channels_Code].Counts);
    Stream_Field_Set(Audio_Resolution, 4 * Bits_Code + 16);
    // The estimate divides by this unsigned difference, so equal or falling times must not get
    // there.
    if (First_Pts != Unknown && Timing_Presentation != Unknown && Timing_Presentation > First_Pts)
        Sampling_Rate_Estimate();
}

void File_Aes3::Sampling_Rate_Estimate()
{
    // Every sample has four more bits, which AES3 needs.
    const uint64_t Quarter = Bits_Code + 4;
    const uint64_t Channels = 2 * Channels_Code + 2;
    const uint64_t Bit_Rate = First_Frame_Size * 8'000'000'000 / (Timing_Presentation - First_Pts);
    // Takes off the four added bits, then divides by channels and bits. For 16-bit stereo Quarter
    // is 4: 1920000 bit/s * 4 / 5 / 2 / 16 = 48000.
    uint64_t Rate = Bit_Rate * Quarter / (Quarter + 1) / Channels / (4 * Quarter);
    for (const uint64_t Nominal : Sampling_Rates)
        if (Rate * 100 > Nominal * 98 && Rate * 100 < Nominal * 102)
        {
            // Windows of 2 % don't overlap in this table, so its order doesn't matter. A rate
            // outside them all stays as measured.
            Rate = Nominal;
            break;
        }
    Stream_Field_Set(Audio_SamplingRate, Rate);
    Stream_Field_Set(Audio_BitRate, Rate * Channels * 4 * (Quarter + 1));
}
