/*
 * Recognises MPEG audio by the four bytes at the head of a frame, works out the frame's length and
 * describes the stream from what the frames tell. Span_Header_Read keeps the last good header, and
 * Span_Data_Read compares bit rates, gathers encoder data and decides when enough was read; a file
 * then goes on near its end, while a subparser finishes. Audio_Populate creates the stream from
 * the last header. Audio_Conclude then replaces bit rate, duration and size by better values, so
 * it depends on the state that the others left.
 */
#include "KeruloLib/Audio/File_Mpega.h"

using namespace std::string_view_literals;

namespace
{
constexpr auto Replace = Field_Write::Replace;
constexpr uint64_t Tail_Size = 16384; ///< is read for the end of the last frame
constexpr uint64_t Delay_Bytes_Minimum = 10;
constexpr uint64_t Silence_Maximum = 4000; ///< frames, which last for more than a minute

// By version (2.5, reserved, 2, 1), layer (reserved, III, II, I) and index.
constexpr uint16_t Sampling_Rates[4][4] = {{11025, 12000, 8000}, {}, {22050, 24000, 16000}, {44100, 48000, 32000}};
// The first index is whether the version is 1, so 2 and 2.5 share a table. Rates are in kbit/s;
// index 0 and the unlisted index 15 yield 0, for which Length gives 0 as well.
constexpr uint16_t Bit_Rates[2][4][16] = {
    {
        {},
        {0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160},
        {0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160},
        {0, 32, 48, 56, 64, 80, 96, 112, 128, 144, 160, 176, 192, 224, 256},
    },
    {
        {},
        {0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320},
        {0, 32, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384},
        {0, 32, 64, 96, 128, 160, 192, 224, 256, 288, 320, 352, 384, 416, 448},
    },
};
constexpr uint8_t Version_1 = 3;
constexpr uint8_t Layer_1 = 3;
constexpr uint8_t Layer_3 = 1;
constexpr uint8_t Joint_Stereo = 1;

constexpr std::u16string_view Version_Names[] = {u"Version 2.5", {}, u"Version 2", u"Version 1"};
constexpr std::u16string_view Layer_Names[] = {{}, u"Layer 3", u"Layer 2", u"Layer 1"};
constexpr std::u16string_view Codec_Versions[] = {u"MPA2.5", {}, u"MPA2", u"MPA1"};
constexpr std::u16string_view Codec_Layers[] = {{}, u"L3", u"L2", u"L1"};
constexpr std::u16string_view Codec_Texts[] = {u"MPEG-2.5 Audio", {}, u"MPEG-2 Audio", u"MPEG-1 Audio"};
constexpr std::u16string_view Codec_Layer_Texts[] = {{}, u" layer 3", u" layer 2", u" layer 1"};
// Plain stereo and mono have no name, so Audio_Populate writes no mode settings for them.
constexpr std::u16string_view Mode_Names[] = {{}, u"Joint stereo", u"Dual mono", {}};
constexpr std::u16string_view Mode_Extension_Names[] = {
    {}, u"Intensity Stereo", u"MS Stereo", u"Intensity Stereo + MS Stereo"};
constexpr std::u16string_view Emphasis_Names[] = {{}, u"50/15ms", u"Reserved", u"CCITT"};
}

File_Mpega::File_Mpega()
    : File__Audio_Frames(4)
{}

// ---- Frames

File_Mpega::Frame_Header File_Mpega::Frame_Header::Read(const uint8_t* Bytes)
{
    Frame_Header Result;
    Result.Version = Bytes[1] >> 3 & 3;
    Result.Layer = Bytes[1] >> 1 & 3;
    Result.Bit_Rate_Index = Bytes[2] >> 4;
    Result.Sampling_Index = Bytes[2] >> 2 & 3;
    Result.Is_Padded = Bytes[2] & 2;
    Result.Mode = Bytes[3] >> 6;
    Result.Mode_Extension = Bytes[3] >> 4 & 3;
    Result.Emphasis = Bytes[3] & 3;
    return Result;
}

uint32_t File_Mpega::Frame_Header::Bit_Rate() const
{
    return Bit_Rates[Version == Version_1][Layer][Bit_Rate_Index];
}

uint32_t File_Mpega::Frame_Header::Sampling_Rate() const
{
    return Sampling_Rates[Version][Sampling_Index];
}

size_t File_Mpega::Frame_Header::Length() const
{
    // Reserved versions and layers meet an empty row of a table. Leaving here also keeps the
    // division below from a zero divisor.
    if (!Sampling_Rate() || !Bit_Rate())
        return 0;
    const uint32_t Slot = Layer == Layer_1 ? 4 : 1;
    // Whole slots are counted before the padding: 128 kbit/s at 44100 Hz with 1152 samples gives
    // 128 * 144 * 1000 / 44100 = 417 bytes, or 418 padded. In Layer I, 384 kbit/s at 48000 Hz
    // gives 96 slots of 4 bytes, so 384.
    return (Bit_Rate() * (Samples() / 8 / Slot) * 1000 / Sampling_Rate() + Is_Padded) * Slot;
}

uint32_t File_Mpega::Frame_Header::Samples() const
{
    return Layer == Layer_1 ? 384 : Layer == Layer_3 && Version != Version_1 ? 576 : 1152;
}

bool File_Mpega::File_Header_Probe()
{
    const std::string_view Bytes(reinterpret_cast<const char*>(Buffer_Data) + Buffer_Cursor, Span_Left());
    // Four bytes are enough for the longest signature below. With fewer, the answer is true just
    // when the whole input is that short.
    if (Bytes.size() < 4)
        return Input_Size < 4;
    // The E of ELF is written as an escape because it would otherwise be read as another digit of
    // the escape before it.
    for (const auto Foreign : {"RIFF"sv, "FWS"sv, "FLV"sv, "\x7F\x45LF"sv, "DPG0"sv, "0&\xB2u"sv, "MZ"sv})
        if (Bytes.starts_with(Foreign))
        {
            Parse_Reject();
            return false;
        }
    return true;
}

bool File_Mpega::Frame_Begins(const uint8_t* Bytes) const
{
    // Eleven set bits, then neither bit rate index 15 nor sampling index 3. Reserved versions and
    // layers pass here and are sorted out by their length of 0.
    return Bytes[0] == 0xFF && Bytes[1] >= 0xE0 && Bytes[2] < 0xF0 && (Bytes[2] & 0x0C) != 0x0C;
}

size_t File_Mpega::Frame_Length(const uint8_t* Bytes) const
{
    return Frame_Header::Read(Bytes).Length();
}

void File_Mpega::Span_Header_Read()
{
    const auto Bytes = Buffer_Read_Span(Frame_Header_Size);
    if (!Span_Is_Healthy())
        return;
    const auto Found = Frame_Header::Read(Bytes.data());
    if (!Frame_Begins(Bytes.data()) || !Found.Length())
    {
        Frame_Refuse();
        return;
    }
    // Kept only now, so a refused frame leaves the last good header for Audio_Populate and
    // Audio_Conclude.
    Header = Found;
    Span_Length_Set(Header.Length());
}

void File_Mpega::Span_Data_Read()
{
    if (!Span_Left())
        return;
    const bool Is_Last = Frame_End() == Audio_Data_End();
    // Its own bit rate is chosen to give room for what it tells.
    const bool Is_Stream_Header = Frames_Total++ < 3 && Stream_Header_Read();
    if (!Is_Stream_Header)
    {
        // First_Bit_Rate holds the rate of the sound frame before, with 0 for none, so neighbours
        // are compared: 128, 128, 160 sets the flag at the third, and it stays set.
        Bit_Rates_Differ |= First_Bit_Rate && First_Bit_Rate != Header.Bit_Rate();
        First_Bit_Rate = Header.Bit_Rate();
    }
    if (!Is_Filled() || Is_Last)
        Encoder_Search();

    // A last frame that is cut off ends where the audio data ends.
    Last_Frame_End = std::min(Frame_End(), Audio_Data_End());
    const double Seconds = static_cast<double>(Header.Samples()) / Header.Sampling_Rate();
    // Films begin with silence, which has the lowest bit rate where that is a variable one.
    const bool Is_Silence = Header.Layer == Layer_3 && Header.Bit_Rate_Index == 1 && !Bit_Rates_Differ;
    // While such silence lasts, the limit is kept at least two frames ahead, so that the silent
    // beginning alone doesn't describe the stream; Silence_Maximum ends the wait.
    if (Is_Subparser && Is_Silence && Frames_Total < Silence_Maximum)
        Frame_Count_Limit = std::max(Frame_Count_Limit, Frames_In_Sync + 2);
    if (!Frame_Count(Frame_Count_Limit / 4, Is_Stream_Header ? 0 : Seconds))
        return;
    if (Is_Subparser)
        Parse_Finish();
    else
    {
        // The frame reached here isn't taken for the last one of the file. Until the tail brings
        // another, Bytes_There falls back on the end of the audio data.
        Last_Frame_End = Unknown;
        Parse_Jump_From_End(Tail_Size);
    }
}

// ---- Streams

void File_Mpega::Audio_Populate()
{
    if (!Vbr_Frames && Bit_Rates_Differ)
        Bit_Rate_Mode = u"VBR";

    // Only Layer III can choose. The others say there where the common band begins.
    const auto Mode_Extension = Header.Layer == Layer_3 ? Header.Mode_Extension : Header.Mode == Joint_Stereo;

    Stream_Create(Stream_Kind::Audio);
    Stream_Field_Set(Audio_Format, u"MPEG Audio");
    Stream_Field_Set(Audio_Format_Version, Version_Names[Header.Version]);
    Stream_Field_Set(Audio_Format_Profile, Layer_Names[Header.Layer]);
    for (const auto& [Field, Text] : {std::pair(Field_Ref(Audio_Format_Settings_Mode), Mode_Names[Header.Mode]),
             {Audio_Format_Settings_ModeExtension, Mode_Extension_Names[Mode_Extension]},
             {Audio_Format_Settings_Emphasis, Emphasis_Names[Header.Emphasis]}})
        if (!Text.empty())
        {
            Stream_Field_Set(Audio_Format_Settings, Text);
            Stream_Field_Set(Field, Text);
        }
    Stream_Field_Set(Audio_Codec, Text_String(Codec_Versions[Header.Version]).append(Codec_Layers[Header.Layer]));
    Stream_Field_Set(
        Audio_Codec_String, Text_String(Codec_Texts[Header.Version]).append(Codec_Layer_Texts[Header.Layer]), Replace);
    Stream_Field_Set(Audio_SamplingRate, Header.Sampling_Rate());
    Stream_Field_Set(Audio_Channel_s_, Header.Is_Mono() ? 1 : 2);
    Stream_Field_Set(Audio_Codec_Profile, Mode_Names[Header.Mode]);

    if (!Vbr_Frames && Bit_Rate_Mode != u"VBR")
    {
        Bit_Rate_Mode = u"CBR";
        Bit_Rate = Header.Bit_Rate() * 1000;
        Bit_Rate_Describe();
    }
    Stream_Field_Set(Audio_BitRate_Mode, Bit_Rate_Mode);
    if (Bit_Rate_Minimum)
        Stream_Field_Set(Audio_BitRate_Minimum, Bit_Rate_Minimum);
    if (Bit_Rate_Nominal)
        Stream_Field_Set(Audio_BitRate_Nominal, Bit_Rate_Nominal);
}

// Bit_Rate must not be 0, since it is a divisor here. Audio_Populate has it from an accepted
// header, and Audio_Conclude tests it.
void File_Mpega::Bit_Rate_Describe()
{
    Stream_Field_Set(0, General_OverallBitRate, Bit_Rate, Replace);
    Stream_Field_Set(0, Audio_BitRate, Bit_Rate, Replace);
    const auto Before = Bytes_Before_Sync();
    // 1600 bytes between the leading tags and the first sync are 100 ms at 128000 bit/s; up to 10
    // bytes count as no delay.
    if (Before > Tag_Bytes_Start && Before - Tag_Bytes_Start > Delay_Bytes_Minimum)
        Stream_Field_Set(0, Audio_Delay, (Before - Tag_Bytes_Start) * 8000 / Bit_Rate, Replace);
}

/// Up to the end of the last frame.
uint64_t File_Mpega::Bytes_There() const
{
    const auto End = Last_Frame_End != Unknown ? Last_Frame_End : Audio_Data_End();
    return End != Unknown && End > Tag_Bytes_Start ? End - Tag_Bytes_Start : 0;
}

void File_Mpega::Audio_Conclude()
{
    if (!Is_Subparser && !Stream_Bytes)
        Stream_Bytes = Bytes_There();
    // In a file of its own, the rate measured over the counted frames is taken where a variable
    // rate header doesn't cover the sound and no frames were skipped, or where there is no such
    // header and the rates differ.
    if (!Is_Subparser && (Vbr_Frames ? !Sound_Length_Told && !Frames_Skipped : Bit_Rates_Differ))
    {
        Bit_Rate = static_cast<uint32_t>(Sound.Bit_Rate());
        Bit_Rate_Mode = u"VBR";
    }
    else if (Vbr_Frames && Stream_Bytes)
    {
        // 1000 frames in 400000 bytes at 44100 Hz are 400 bytes for 1152 samples, which makes
        // 122500 bit/s. This uses the byte count of the stream's header where there is one, so it
        // must come before Stream_Bytes is replaced below.
        const float Frame_Size = static_cast<float>(Stream_Bytes) / static_cast<float>(Vbr_Frames);
        const float Average =
            static_cast<float>(Header.Sampling_Rate()) * Frame_Size / (static_cast<float>(Header.Samples()) / 8);
        // Converting a float beyond the range of uint32_t has no defined result; 0 then means not
        // known.
        Bit_Rate = Average < 4e9f ? static_cast<uint32_t>(Average) : 0;
        Bit_Rate_Mode = u"VBR";
    }
    // Between the frames of joined files stand their tags.
    if (!Is_Subparser && !Sound_Length_Told)
        Stream_Bytes = Frames_Skipped || !Sound.Bytes() ? Bytes_There() : Sound.Bytes();

    Stream_Field_Set(0, Audio_BitRate_Mode, Bit_Rate_Mode, Replace);
    if (Stream_Bytes)
    {
        if (Bit_Rate)
        {
            // In milliseconds: 400000 bytes at 122500 bit/s last 26122.
            Stream_Field_Set(0, General_Duration, Stream_Bytes * 8000 / Bit_Rate, Replace);
            Bit_Rate_Describe();
        }
        // A header can tell of more bytes than a cut file holds.
        Stream_Field_Set(0, Audio_StreamSize, Is_Subparser ? Stream_Bytes : std::min(Stream_Bytes, Bytes_There()));
    }
    if (!Encoder.empty())
    {
        Stream_Field_Set(0, General_Encoded_Library, Encoder);
        Stream_Field_Set(0, Audio_Encoded_Library, Encoder);
        if (!Encoder_Settings.empty())
            Stream_Field_Set(0, Audio_Encoded_Library_Settings, Encoder_Settings);
    }
}
