/*
 * Reads the identification header, which accepts and describes the stream, and then looks in the
 * setup header for the type of the first floor. That lies behind codebooks without a stored
 * length, so Setup_Read has Codebook_Skip work through each of them before Floor_Read. A codebook
 * that can't be followed ends the search, and the description stays as it is. Floor_Read ends the
 * parse.
 */
#include "KeruloLib/Audio/File_Vorbis.h"

#include <bit>
#include <cmath>

namespace
{
/// The largest number whose power of so many dimensions isn't above the count of entries (Vorbis I, 9.2.3).
uint64_t Lookup1_Values(uint32_t Entries, uint16_t Dimensions)
{
    // Stops as soon as the power is above Entries, so the product fits in 64 bits. For 0 and 1 the
    // loop isn't entered.
    const auto Power_Fits = [&](uint64_t Value) {
        uint64_t Power = 1;
        for (uint16_t Dimension = 0; Dimension < Dimensions && Value > 1; Dimension++)
            if ((Power *= Value) > Entries)
                return false;
        return true;
    };
    // Floating point may miss by one: the cube root of 125 can come out just below 5 and be cut to
    // 4, and the second loop raises it to 5. Dimensions must not be 0, which Codebook_Skip refuses
    // beforehand.
    auto Value = static_cast<uint64_t>(std::pow(Entries, 1.0 / Dimensions));
    while (Value && !Power_Fits(Value))
        Value--;
    while (Value && Power_Fits(Value + 1))
        Value++;
    return Value;
}

std::u16string_view Bit_Rate_Mode(uint32_t Maximum, uint32_t Nominal, uint32_t Minimum)
{
    const auto Is_Set = [](uint32_t Rate) { return static_cast<int32_t>(Rate) > 0; };
    if (Is_Set(Nominal) && Maximum == Nominal && Minimum == Nominal)
        return u"CBR";
    // A nominal rate alone is the mean that the encoder aims at.
    if (Is_Set(Nominal) && !Is_Set(Maximum) && !Is_Set(Minimum))
        return u"VBR";
    // With 128000 as nominal, a maximum above 140800 and a minimum below 115200 mean a variable
    // rate. Otherwise the text is empty and the caller sets no mode.
    return Maximum > Nominal * 1.1 && Nominal * 0.9 > Minimum ? u"VBR" : u"";
}
}

void File_Vorbis::Span_Data_Read()
{
    if (!Is_Accepted())
    {
        Identification_Read();
        return;
    }
    // The comment header has the same signature; what tells it from the setup header is the
    // pattern that Codebook_Skip looks for.
    if (Buffer_Read_Bytes(6) != "vorbis")
        return;
    Setup_Read();
}

void File_Vorbis::Identification_Read()
{
    Buffer_Skip_Bytes(7); // packet type and signature
    const auto Version = Buffer_Read_Int32LE();
    const auto Channels = Buffer_Read_Int8();
    const auto Sampling_Rate = Buffer_Read_Int32LE();
    const auto Maximum = Buffer_Read_Int32LE();
    const auto Nominal = Buffer_Read_Int32LE();
    const auto Minimum = Buffer_Read_Int32LE();
    Buffer_Skip_Bytes(2); // block sizes and framing flag
    if (!Span_Is_Healthy() || Version != 0)
        return;

    Parse_Accept();
    Stream_Create(Stream_Kind::Audio);
    Stream_Field_Set(Audio_Format, u"Vorbis");
    Stream_Field_Set(Audio_Codec, u"Vorbis");
    if (const auto Mode = Bit_Rate_Mode(Maximum, Nominal, Minimum); !Mode.empty())
        Stream_Field_Set(Audio_BitRate_Mode, Mode);
    const struct
    {
        Field_Ref Field;
        uint32_t Rate;
    } Rates[] = {{Audio_BitRate_Maximum, Maximum}, {Audio_BitRate_Nominal, Nominal}, {Audio_BitRate_Minimum, Minimum}};
    for (const auto& [Field, Rate] : Rates)
        if (static_cast<int32_t>(Rate) > 0)
            Stream_Field_Set(Field, Rate);
    Stream_Field_Set(Audio_Channel_s_, Channels);
    Stream_Field_Set(Audio_SamplingRate, Sampling_Rate);
}

/// The setup header (Vorbis I, 4.2.4) has the floors behind everything that is of no interest here.
void File_Vorbis::Setup_Read()
{
    const size_t Codebooks = size_t{Buffer_Read_Int8()} + 1;
    Bits_Attach_LE();
    bool Sound = true;
    for (size_t Codebook = 0; Codebook < Codebooks && Sound; Codebook++)
        Sound = Codebook_Skip();
    if (Sound)
        Floor_Read();
    Bits_Detach_LE();
}

/// False when nothing behind it can be found.
bool File_Vorbis::Codebook_Skip()
{
    if (Bits_Read_U32(24) != 0x564342)
        return false;
    const auto Dimensions = Bits_Read_U16(16);
    const auto Entries = Bits_Read_U32(24);
    if (Bits_Read_Flag())
    {
        Bits_Skip(5);
        // Ordered codebooks store how many entries have each length, in just the bits that the
        // remaining count needs: with 8 entries left 4 bits, and after a count of 3, with 5 left,
        // 3 bits.
        for (uint32_t Entry = 0; Entry < Entries && Span_Is_Healthy();)
            Entry += Bits_Read_U32(static_cast<size_t>(std::bit_width(Entries - Entry)));
    }
    else if (Bits_Read_Flag())
    {
        for (uint32_t Entry = 0; Entry < Entries && Span_Is_Healthy(); Entry++)
            if (Bits_Read_Flag())
                Bits_Skip(5);
    }
    else
        Bits_Skip(size_t{Entries} * 5);

    const auto Lookup_Type = Bits_Read_U8(4);
    if (Lookup_Type > 2 || Dimensions == 0)
        return false;
    if (Lookup_Type)
    {
        Bits_Skip(64);
        const size_t Value_Bits = size_t{Bits_Read_U8(4)} + 1;
        Bits_Skip_Flag();
        // Type 1 stores the values of one dimension, type 2 a value for each entry and dimension:
        // 125 entries of 3 dimensions have 5 or 375 values.
        const auto Values = Lookup_Type == 1 ? Lookup1_Values(Entries, Dimensions) : uint64_t{Entries} * Dimensions;
        Bits_Skip(Values * Value_Bits);
    }
    return Span_Is_Healthy();
}

void File_Vorbis::Floor_Read()
{
    const size_t Times = size_t{Bits_Read_U8(6)} + 1;
    Bits_Skip(Times * 16);
    Bits_Skip(6); // floors; the others begin behind the configuration of the first
    const auto Type = Bits_Read_U16(16);
    if (!Span_Is_Healthy())
        return;
    Stream_Field_Set(Audio_Format_Settings_Floor, Type);
    Stream_Field_Set(Audio_Codec_Settings_Floor, Type);
    if (Type == 0)
    {
        Stream_Field_Set(Audio_Format_Settings, u"Floor0");
        Stream_Field_Set(Audio_Codec_Settings, u"Floor0");
    }
    Parse_Finish();
}
