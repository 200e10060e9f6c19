/*
 * Decodes the fixed part of a Windows audio header into plain numbers and writes them to one audio
 * stream of a container's analysis. The extension that comes with tag 0xFFFE is handled apart: it
 * puts the codec that its GUID names in place of the bare tag, so it has to run after Describe,
 * which replaces the codec again. Erasing the resolution depends on the format field and so has to
 * come after whatever fills that field.
 */
#include "KeruloLib/Container/Wave_Format.h"

#include "KeruloLib/Audio/File_Pcm.h"
#include "KeruloLib/Framework/Channel_Mask.h"

#include <algorithm>

Wave_Format Wave_Format::Read(std::span<const uint8_t> Header)
{
    // Little-endian, read from the highest byte down. Bytes beyond the end count as 0, so a short
    // header gives zeros instead of reading outside the span. 44 AC 00 00 at offset 4 gives
    // 0xAC44, which is 44100.
    const auto Number = [&](size_t Offset, size_t Count) {
        uint32_t Value = 0;
        while (Count--)
            Value = Value << 8 | (Offset + Count < Header.size() ? Header[Offset + Count] : 0);
        return Value;
    };
    Wave_Format Result;
    Result.Tag = static_cast<uint16_t>(Number(0, 2));
    Result.Channels = static_cast<uint16_t>(Number(2, 2));
    Result.Sampling_Rate = Number(4, 4);
    Result.Bytes_Per_Second = Number(8, 4);
    // The two bytes at 12 are the block size, which isn't kept. A header of 14 bytes gives 0 here,
    // and Describe then leaves the resolution unset.
    Result.Resolution = static_cast<uint16_t>(Number(14, 2));
    return Result;
}

Text_String Wave_Format::Codec() const
{
    return Text_String::Number_Make(Tag, 16);
}

Text_String Wave_Format::Format() const
{
    return Library_Settings::Get().CodecID_Table_Lookup(Stream_Kind::Audio, CodecID_Family::Riff, Codec(), 1);
}

void Wave_Format::Describe(File__Analyze& Container, size_t Pos) const
{
    constexpr auto Replace = Field_Write::Replace;
    const auto Name = Codec();
    Container.Codec_Id_Fill(Name, {Stream_Kind::Audio, Pos}, CodecID_Family::Riff);
    Container.Stream_Field_Set(Pos, Audio_Codec, Name, Replace);
    Container.Stream_Field_Set(Pos, Audio_Codec_CC, Name, Replace);
    // Encoders that know no masks say 5 for 5.1. What isn't compressed has as many channels as it says.
    const bool Is_Exact = Tag == Tag_Extensible || Format() == u"WMA" || Format() == u"PCM";
    Container.Stream_Field_Set(Pos, Audio_Channel_s_, Channels == 5 && !Is_Exact ? 6 : Channels, Replace);
    Container.Stream_Field_Set(Pos, Audio_SamplingRate, Sampling_Rate, Replace);
    // Widened before it is multiplied, as 32 bits would overflow from 536870912 bytes per second
    // on.
    if (Bytes_Per_Second)
        Container.Stream_Field_Set(Pos, Audio_BitRate, uint64_t{Bytes_Per_Second} * 8, Replace);
    if (Resolution)
        Container.Stream_Field_Set(Pos, Audio_Resolution, Resolution, Replace);
}

void WaveFormat_Extensible_Read(File__Analyze& Container, std::span<const uint8_t> Extension, size_t Pos)
{
    constexpr uint8_t Guid_End[] = {0x00, 0x00, 0x00, 0x00, 0x10, 0x00, 0x80, 0x00, 0x00, 0xAA, 0x00, 0x38, 0x9B, 0x71};
    if (Extension.size() < Wave_Format::Extensible_Size)
        return;

    const auto Mask = static_cast<uint32_t>(Integer_LE<4>(&Extension[2]));
    UInt128 Guid;
    // The GUID keeps the byte order of the file: bytes 6 to 13 go to the high half, 14 to 21 to
    // the low one. Byte 21 is the last one read, which is why 22 bytes are demanded above.
    for (size_t Byte = 0; Byte < 8; Byte++)
    {
        Guid.High = Guid.High << 8 | Extension[6 + Byte];
        Guid.Low = Guid.Low << 8 | Extension[14 + Byte];
    }
    const auto Guid_Text = Text_String::Guid_Make(Guid);

    if (std::ranges::equal(Extension.subspan(8, std::size(Guid_End)), Guid_End))
    {
        // GUIDs of this form stand for the plain format tags.
        auto& Settings = Library_Settings::Get();
        // The first two bytes of the GUID are the tag, low byte first: 01 00 gives tag 1.
        const auto Codec = Text_String::Number_Make(Extension[6] | Extension[7] << 8, 16);
        Container.Codec_Id_Fill(Codec, {Stream_Kind::Audio, Pos}, CodecID_Family::Riff);
        // Set after the fill by the short tag, so that the stream ends up with the whole GUID as
        // its id.
        Container.Stream_Field_Set(Pos, Audio_CodecID, Guid_Text, Field_Write::Replace);
        Container.Stream_Field_Set(Pos, Audio_Codec, Settings.Codec_Table_Lookup(Codec, 1), Field_Write::Replace);
        if (Settings.CodecID_Table_Lookup(Stream_Kind::Audio, CodecID_Family::Riff, Codec, 1) == u"PCM")
            File_Pcm::Stream_Describe(Container, Codec, Pos);
    }
    else
        Container.Codec_Id_Fill(Guid_Text, {Stream_Kind::Audio, Pos}, CodecID_Family::Riff);
    Container.Stream_Field_Set(Pos, Audio_ChannelPositions, Text_String::Utf8_Make(Channel_Mask_Positions(Mask)));
    Container.Stream_Field_Set(Pos, Audio_ChannelPositions_String2, Text_String::Utf8_Make(Channel_Mask_Counts(Mask)));
}

void Audio_Resolution_Tidy(File__Analyze& Container, size_t Pos)
{
    constexpr std::u16string_view Formats[] = {u"AAC", u"AC-3", u"E-AC-3", u"MPEG Audio", u"Vorbis"};
    if (std::ranges::count(Formats, std::u16string_view(Container.Stream_Field_Get(Pos, Audio_Format))))
        Container.Stream_Field_Erase(Pos, Audio_Resolution);
}
