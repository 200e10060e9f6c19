/*
 * Finds ADTS frames and describes the stream from their headers. Span_Header_Read checks a frame
 * and keeps its values in Header, which Span_Data_Read uses for the frame's duration and
 * Audio_Populate for the fields, so both need a header read before them.
 */
#include "KeruloLib/Audio/Aac/File_Adts.h"

#include "KeruloLib/Audio/Aac/Aac_Stream.h"

namespace
{
// All eleven bits set, which ADTS uses to mark a variable rate.
constexpr uint16_t Fullness_Variable = 0x7FF;
}

File_Adts::File_Adts()
    : File__Audio_Frames(7)
{}

bool File_Adts::Frame_Begins(const uint8_t* Bytes) const
{
    // The mask leaves out the MPEG version and checksum bits, so F0, F1, F8 and F9 all pass as the
    // second byte.
    return Bytes[0] == 0xFF && (Bytes[1] & 0xF6) == 0xF0;
}

size_t File_Adts::Frame_Length(const uint8_t* Bytes) const
{
    // The 13 bits are spread over three bytes: with 0, 0x20 and 0x60 they give 256 + 3 = 259. A
    // length that leaves no room for data behind the header counts as no frame.
    const size_t Length = (Bytes[3] & 3) << 11 | Bytes[4] << 3 | Bytes[5] >> 5;
    return Length > Frame_Header_Size ? Length : 0;
}

void File_Adts::Span_Header_Read()
{
    const auto Bytes = Buffer_Read_Span(Frame_Header_Size);
    if (!Span_Is_Healthy())
        return;
    const auto Length = Frame_Begins(Bytes.data()) ? Frame_Length(Bytes.data()) : 0;
    if (!Length)
    {
        Frame_Refuse();
        return;
    }
    Header.Is_Mpeg2 = Bytes[1] & 8;
    // A third byte of 0x50 gives type 2 and sampling index 4, which is 44100 Hz.
    Header.Object_Type = static_cast<uint8_t>((Bytes[2] >> 6) + 1);
    Header.Sampling_Index = Bytes[2] >> 2 & 15;
    Header.Channel_Configuration = static_cast<uint8_t>((Bytes[2] & 1) << 2 | Bytes[3] >> 6);
    Header.Buffer_Fullness = static_cast<uint16_t>((Bytes[5] & 31) << 6 | Bytes[6] >> 2);
    Header.Blocks = static_cast<uint8_t>((Bytes[6] & 3) + 1);
    Span_Length_Set(Length);
}

void File_Adts::Span_Data_Read()
{
    if (!Span_Left())
        return;
    const auto Rate = Aac_Sampling_Rates[Header.Sampling_Index];
    // A block has 1024 samples, about 23 ms at 44100 Hz. Reserved indexes have rate 0 and must not
    // become the divisor.
    if (Frame_Count(Frame_Count_Limit, Rate ? Header.Blocks * 1024.0 / Rate : 0))
        Parse_Finish();
}

void File_Adts::Audio_Populate()
{
    Aac_Stream Stream;
    Stream.Object_Type = Header.Object_Type;
    Stream.Is_Mpeg2 = Header.Is_Mpeg2;
    Stream.Sampling_Rate = Aac_Sampling_Rates[Header.Sampling_Index];
    Stream.Channel_Configuration = Header.Channel_Configuration;
    Stream.Sbr = Stream.Sampling_Rate <= Aac_Sbr_Rate_Maximum;
    Stream.Ps = Stream.Channel_Configuration <= 1;
    // Only the described rate is doubled, 22050 to 44100; the durations still use the rate in
    // Header.
    if (Stream.Sbr)
        Stream.Sampling_Rate *= 2;

    if (!Is_Subparser)
        Stream_Field_Set(General_Format, u"ADTS");
    Stream_Create(Stream_Kind::Audio);
    Stream.Describe(*this);
    Stream_Field_Set(Audio_MuxingMode, u"ADTS");
    const bool Is_Variable = Header.Buffer_Fullness == Fullness_Variable;
    Stream_Field_Set(Audio_BitRate_Mode, Is_Variable ? u"VBR" : u"CBR");
    // A container knows the mean of a variable rate better.
    if (!Is_Variable && Is_Subparser && Sound.Bytes())
        Stream_Field_Set(Audio_BitRate, Sound.Bit_Rate());
}

void File_Adts::Audio_Conclude()
{
    // Within a container the bit rate was left to Audio_Populate.
    if (!Is_Subparser && Sound.Bytes())
    {
        Stream_Field_Set(0, Audio_BitRate, Sound.Bit_Rate());
        Stream_Field_Set(0, Audio_Duration, Sound_Duration());
    }
}
