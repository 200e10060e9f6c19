/*
 * Takes the fields of a bitmap header and describes a video stream by them. The compression
 * becomes a text, which is the key to the table of codecs: column 1 gives the format, column 7 the
 * colours. Describe fills the codec first, then the picture's size, and last what the bits of a
 * pixel tell together with the colours.
 */
#include "KeruloLib/Container/Bitmap_Format.h"

namespace
{
const Text_String& Codec_Cell(const Text_String& Codec, size_t Column)
{
    return Library_Settings::Get().CodecID_Table_Lookup(Stream_Kind::Video, CodecID_Family::Riff, Codec, Column);
}

/// Bits of a colour component, from the bits of a pixel; 0 when they don't tell.
unsigned Component_Bits(const Text_String& Codec, unsigned Pixel_Bits)
{
    const auto& Format = Codec_Cell(Codec, 1);
    const auto& Colours = Codec_Cell(Codec, 7);
    if (Codec == u"DIV3" || (Codec == u"tscc" && Pixel_Bits == 32))
        return 8;
    if (Codec == u"DXSB")
        return Pixel_Bits;
    if (Colours.find(u"RGBA") != Text_None)
        return Pixel_Bits / 4;
    // 24 bits give 8 and 48 give 16; 32 give 8 too, as a division by 3 would count the fourth byte
    // as colour.
    if (Colours.find(u"RGB") != Text_None)
        return Pixel_Bits > 16 && Pixel_Bits != 32 ? Pixel_Bits / 3 : 8;
    if (Codec == u"VP62" || Format == u"H.263" || Format == u"VC-1")
        return Pixel_Bits / 3;
    return 0;
}
}

Bitmap_Format Bitmap_Format::Read(std::span<const uint8_t> Header)
{
    // The compression is read with its first byte on top, unlike the other fields: the characters
    // keep their order, but a stored number 3 becomes 0x03000000.
    return {static_cast<uint32_t>(Integer_LE<4>(&Header[4])), static_cast<uint32_t>(Integer_LE<4>(&Header[8])),
        static_cast<uint16_t>(Integer_LE<2>(&Header[14])), static_cast<uint32_t>(Integer_BE<4>(&Header[16]))};
}

Text_String Bitmap_Format::Codec() const
{
    // So a small number stands in the top byte: 0x03000000 gives "0x00000003".
    if (!(Compression & 0x00FFFFFF) && Compression >> 24 < 4)
        return u"0x0000000" + Text_String::Number_Make(Compression >> 24);
    // One byte that can't be printed is enough to leave the codec empty.
    for (int Shift = 0; Shift < 32; Shift += 8)
        if ((Compression >> Shift & 0xFF) < 0x20 || (Compression >> Shift & 0xFF) > 0x7E)
            return {};
    return Text_String::FourCC_Make(Compression);
}

Text_String Bitmap_Format::Format() const
{
    return Codec_Cell(Codec(), 1);
}

void Bitmap_Format::Describe(File__Analyze& Container, Stream_Place Place) const
{
    const auto Name = Codec();
    Container.Codec_Id_Fill(Name, Place, CodecID_Family::Riff);
    for (const auto Field : {Generic_Field::Codec, Generic_Field::Codec_CC})
        Container.Stream_Field_Set(Place, Field, Name);
    Container.Stream_Field_Set_Named(Place, u"Width", Width, Field_Write::Replace);
    // A negative height tells that the rows are stored from the top.
    Container.Stream_Field_Set_Named(Place, u"Height", Height > INT32_MAX ? 0 - Height : Height, Field_Write::Replace);
    if (const auto Resolution = Component_Bits(Name, Bit_Count))
        Container.Stream_Field_Set_Named(Place, u"Resolution", Resolution);
    const auto& Colours = Codec_Cell(Name, 7);
    // 32 bits a pixel leave room for a fourth component, so RGB is told as RGBA, in place of a
    // format set before.
    if (Bit_Count == 32 && Name != u"tscc" && Colours.find(u"RGB") != Text_None && Colours.find(u"RGBA") == Text_None)
        Container.Stream_Field_Set(Place.Pos, Video_Format, u"RGBA", Field_Write::Replace);
}
