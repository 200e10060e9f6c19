/*
 * Reads the big-endian header of an AU file in one pass and describes its single audio stream from
 * it. The encoding code picks a row of Encodings, whose sample size, together with the size of the
 * data, gives the duration. Nothing is accepted or set until all the fields and the annotation
 * have been read soundly.
 */
#include "KeruloLib/Audio/File_Au.h"

namespace
{
constexpr size_t Header_Size = 24;
constexpr size_t Annotation_Maximum = 65536; ///< more is not read, nor waited for

struct Au_Encoding
{
    std::u16string_view Format;
    std::u16string_view Name;
    uint8_t Sample_Size = 0; ///< in bytes; 0 where the duration doesn't follow from the size
};

// A row's place is its encoding code, so the empty rows have to stay: 3 is 16-bit linear, 27 is
// a-law. Codes behind the end are treated like an empty row.
constexpr Au_Encoding Encodings[] = {
    {},
    {u"ADPCM", u"8-bit mu-law", 1},
    {u"PCM", u"8-bit signed linear", 1},
    {u"PCM", u"16-bit signed linear", 2},
    {u"PCM", u"24-bit signed linear", 3},
    {u"PCM", u"32-bit signed linear", 4},
    {u"PCM", u"floating-point", 4},
    {u"PCM", u"double precision float", 8},
    {u"fragmented sampled data", u"fragmented sampled data"},
    {},
    {u"DSP program", u"DSP program"},
    {u"PCM", u"8-bit fixed-point", 1},
    {u"PCM", u"16-bit fixed-point", 2},
    {u"PCM", u"24-bit fixed-point", 3},
    {u"PCM", u"32-bit fixed-point", 4},
    {},
    {},
    {u"ADPCM", u"mu-law squelch"},
    {u"PCM", u"16-bit linear with emphasis", 2},
    {u"PCM", u"16-bit linear with compression", 2},
    {u"PCM", u"16-bit linear with emphasis and compression", 2},
    {u"Music Kit DSP commands", u"Music Kit DSP commands"},
    {u"Music Kit DSP samples", u"Music Kit DSP samples"},
    {u"ADPCM", u"G.721 ADPCM"},
    {u"ADPCM", u"G.722 ADPCM"},
    {u"ADPCM", u"G.723 ADPCM"},
    {u"ADPCM", u"5-bit G.723 ADPCM"},
    {u"ADPCM", u"8-bit a-law", 1},
};
}

void File_Au::File_Header_Read()
{
    Buffer_Skip_Bytes(4);
    const uint64_t Data_Offset = Buffer_Read_Int32BE();
    uint64_t Data_Size = Buffer_Read_Int32BE();
    const auto Encoding_Code = Buffer_Read_Int32BE();
    const auto Sampling_Rate = Buffer_Read_Int32BE();
    const auto Channels = Buffer_Read_Int32BE();
    Text_String Annotation;
    // The first test also keeps the subtraction in the last one from wrapping. An offset of 24
    // means that there is no annotation.
    if (Data_Offset > Header_Size && Data_Offset <= Input_Size && Data_Offset - Header_Size <= Annotation_Maximum)
        Annotation = Buffer_Read_Text_Local(Data_Offset - Header_Size);
    if (!Span_Is_Healthy())
        return;

    Parse_Accept();
    Stream_Field_Set(General_Format, u"AU");
    if (!Annotation.empty())
        Stream_Field_Set(General_Comment, Annotation);
    Stream_Create(Stream_Kind::Audio);
    const auto Encoding = Encoding_Code < std::size(Encodings) ? Encodings[Encoding_Code] : Au_Encoding();
    if (!Encoding.Name.empty())
    {
        Stream_Field_Set(Audio_Format, Encoding.Format);
        Stream_Field_Set(Audio_CodecID, Encoding.Name);
        Stream_Field_Set(Audio_Codec, Encoding.Name);
    }
    Stream_Field_Set(Audio_Channel_s_, Channels);
    Stream_Field_Set(Audio_SamplingRate, Sampling_Rate);
    Stream_Field_Set(Audio_BitRate_Mode, u"CBR");

    constexpr uint32_t Size_Unwritten = 0xFFFFFFFF;
    if (Input_Size != Unknown)
    {
        // A known input size takes precedence over the size in the header. An offset at or behind
        // the end gives 0, and so no duration.
        Data_Size = Data_Offset < Input_Size ? Input_Size - Data_Offset : 0;
        if (Data_Size)
            Stream_Field_Set(Audio_StreamSize, Data_Size);
    }
    else if (Data_Size == Size_Unwritten)
        Data_Size = 0;
    // In milliseconds: 176400 bytes of 16-bit stereo at 44100 Hz are 176400 * 1000 / 2 / 88200 =
    // 1000. The product is made in 64 bits because the rate may fill all 32, and the conditions
    // keep zero out of the divisors.
    if (const uint64_t Byte_Rate = uint64_t{Sampling_Rate} * Encoding.Sample_Size; Data_Size && Byte_Rate && Channels)
        Stream_Field_Set(Audio_Duration, Data_Size * 1000 / Channels / Byte_Rate);
    Parse_Finish();
}
