/*
 * Reads the headers of Musepack streams and derives duration and bit rate from the number of
 * samples. Version 7 takes what it needs from one fixed header and finishes at once; version 8
 * goes from packet to packet until the first one of audio. Both call Stream_Accept, which creates
 * the audio stream, before they set further fields, and hand their counts to Samples_Set, which
 * keeps them for Audio_Conclude.
 */
#include "KeruloLib/Audio/File_Mpc.h"

#include <algorithm>

namespace
{
constexpr uint32_t Frame_Samples = 1152;
constexpr uint16_t Packet_Audio = 0x4150;         // "AP"
constexpr uint16_t Packet_Stream_Header = 0x5348; // "SH"

constexpr std::u16string_view Profiles[16] = {u"no profile", u"Unstable/Experimental", {}, {}, {},
    u"Below Telephone (q=0)", u"Below Telephone (q=1)", u"Telephone (q=2)", u"Thumb (q=3)", u"Radio (q=4)",
    u"Standard (q=5)", u"Xtreme (q=6)", u"Insane (q=7)", u"BrainDead (q=8)", u"Above BrainDead (q=9)",
    u"Above BrainDead (q=10)"};

/// Hundredths; releases end in 0, other even numbers are betas.
Text_String Encoder_Text(uint8_t Version)
{
    // 115 becomes 1.15 Alpha, 116 becomes 1.16 Beta and 120 plain 1.20.
    auto Text = Text_String::Number_Make(Version / 100.0, 2);
    if (Version % 10 != 0)
        Text += Version % 2 == 0 ? u" Beta" : u" Alpha";
    return Text;
}
}

// ---- Both versions

uint32_t File__Musepack::Sampling_Rate_Of(uint8_t Index)
{
    constexpr uint32_t Rates[] = {44100, 48000, 37800, 32000};
    // Version 8 passes three bits, so 4 to 7 can arrive and give 0, which means unknown.
    return Index < std::size(Rates) ? Rates[Index] : 0;
}

void File__Musepack::Stream_Accept(std::u16string_view Format, std::u16string_view Codec)
{
    Parse_Accept();
    Stream_Create(Stream_Kind::Audio);
    Stream_Field_Set(Audio_Format, Format);
    Stream_Field_Set(Audio_Codec, Codec);
    Stream_Field_Set(Audio_Resolution, 16);
}

void File__Musepack::Samples_Set(uint64_t Samples, uint32_t Sampling_Rate)
{
    Sample_Count = Samples;
    Sample_Rate = Sampling_Rate;
    Stream_Field_Set(Audio_SamplingCount, Samples);
    // Without a rate there is no duration, and Audio_Conclude leaves out the bit rate too.
    if (!Sampling_Rate)
        return;
    Stream_Field_Set(Audio_SamplingRate, Sampling_Rate);
    Stream_Field_Set(Audio_Duration, Samples * 1000 / Sampling_Rate);
}

void File__Musepack::Audio_Conclude()
{
    const uint64_t Rest = Tag_Bytes_Fed + Overhead;
    // 160000 bytes of audio with 441000 samples at 44100 Hz give 128000 bit/s. The test against
    // Rest keeps the unsigned difference from wrapping.
    if (Sample_Count && Sample_Rate && Input_Size != Unknown && Input_Size > Rest)
        Stream_Field_Set(Audio_BitRate, (Input_Size - Rest) * 8 * Sample_Rate / Sample_Count);
}

// ---- Version 7

bool File_Mpc::File_Header_Probe()
{
    if (!Signature_Probe({"MP+"}))
        return false;
    if (Span_Left() < 4)
        return false;
    if ((Buffer_Data[Buffer_Cursor + 3] & 0xF) != 7)
        Parse_Reject();
    return true;
}

/// The stream is stored in 32-bit words with their bytes reversed.
void File_Mpc::File_Header_Read()
{
    Buffer_Skip_Bytes(4);
    const auto Frames = Buffer_Read_Int32LE();
    Buffer_Skip_Bytes(2);
    const auto Profile_And_Rate = Buffer_Read_Int8();
    Buffer_Skip_Bytes(16);
    const auto Encoder = Buffer_Read_Int8();
    if (!Span_Is_Healthy())
        return;

    Overhead = 25;
    Stream_Accept(u"Musepack SV7", u"SV7");
    Stream_Field_Set(Audio_Codec_Settings, Profiles[Profile_And_Rate >> 4]);
    Stream_Field_Set(Audio_Encoded_Library, Encoder_Text(Encoder));
    // Widened first, since the product would overflow 32 bits beyond 3728270 frames.
    Samples_Set(uint64_t{Frames} * Frame_Samples, Sampling_Rate_Of(Profile_And_Rate & 3));
    Parse_Finish();
}

// ---- Version 8

const Element_Table<File_MpcSv8> File_MpcSv8::Packets = {
    {Packet_Stream_Header, &File_MpcSv8::Stream_Header_Read},
    {Packet_Audio, &File_MpcSv8::Parse_Finish},
};

void File_MpcSv8::File_Header_Read()
{
    Buffer_Skip_Bytes(4);
    Stream_Accept(u"Musepack SV8", u"SV8");
}

void File_MpcSv8::Span_Header_Read()
{
    const auto Key = Buffer_Read_Int16BE();
    const auto Size = Bits_Read_Size7(); // of the whole packet
    Span_Code_Set(Key);
    // The audio packet is cut down to the bytes just read, its key and size, so that Parse_Finish
    // can run without its data.
    Span_Length_Set(Key == Packet_Audio ? Span_Offset : Size);
}

void File_MpcSv8::Stream_Header_Read()
{
    Buffer_Skip_Bytes(5);
    const auto Samples = Bits_Read_Size7();
    Bits_Skip_Size7(); // silence at the beginning
    const auto Sampling_Rate = Sampling_Rate_Of(Buffer_Read_Int8() >> 5);
    Buffer_Skip_Bytes(1);
    if (!Span_Is_Healthy() || !Header_Is_Wanted())
        return;
    // A count of 0 gives neither duration nor bit rate, but the sampling rate still holds.
    if (Samples)
        Samples_Set(Samples, Sampling_Rate);
    else if (Sampling_Rate)
        Stream_Field_Set(Audio_SamplingRate, Sampling_Rate);
}
