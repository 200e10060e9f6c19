/*
 * Finds LOAS frames by their 11 sync bits and takes the decoder's configuration out of the first
 * frame that yields one. Span_Header_Read sizes the frame, then Span_Data_Read tries each payload
 * until Config is set; only from then on are frames counted. Audio_Populate merges what the nested
 * parser found into the stream.
 */
#include "KeruloLib/Audio/Aac/File_Latm.h"

#include <algorithm>

namespace
{
constexpr size_t Config_Size_Maximum = 512;
}

File_Latm::File_Latm()
    : File__Audio_Frames(3)
{
    Frame_Count_Limit = 1;
}

bool File_Latm::Frame_Begins(const uint8_t* Bytes) const
{
    return Bytes[0] == 0x56 && Bytes[1] >> 5 == 7;
}

size_t File_Latm::Frame_Length(const uint8_t* Bytes) const
{
    // The low 13 bits of the header count the bytes behind it: 56 E1 20 gives 0x120 + 3 = 291.
    return Frame_Header_Size + ((Bytes[1] & 0x1F) << 8 | Bytes[2]);
}

void File_Latm::Span_Header_Read()
{
    const auto Bytes = Buffer_Read_Span(Frame_Header_Size);
    if (!Span_Is_Healthy())
        return;
    if (Frame_Begins(Bytes.data()))
        Span_Length_Set(Frame_Length(Bytes.data()));
    else
        Frame_Refuse();
}

void File_Latm::Span_Data_Read()
{
    if (!Span_Left())
        return;
    if (!Config)
    {
        Bits_Attach();
        // A set flag says that an earlier configuration still holds, so there is nothing to read
        // here and the next frame is tried.
        if (!Bits_Read_Flag())
            Mux_Config_Read();
        Bits_Detach();
    }
    if (Config && Frame_Count(Frame_Count_Limit))
        Parse_Finish();
}

/// StreamMuxConfig, up to the configuration of the first layer.
void File_Latm::Mux_Config_Read()
{
    const bool Has_Sizes = Bits_Read_Flag();
    if (Has_Sizes && Bits_Read_Flag())
        return; // reserved
    if (Has_Sizes)
        Mux_Value_Read(); // buffer fullness
    Bits_Skip(14);        // numbers of frames, programs and layers
    // A told length is in bits and is rounded up, 17 bits to 3 bytes. Without one, all that is
    // left is taken, up to the maximum.
    uint64_t Size = Has_Sizes ? (Mux_Value_Read() + 7) / 8 : Config_Size_Maximum;
    Size = std::min<uint64_t>({Size, Config_Size_Maximum, Bits_Left() / 8});
    std::vector<uint8_t> Bytes;
    // The configuration may start inside a byte, so its bits are moved into whole bytes for the
    // nested parser.
    while (Size--)
        Bytes.push_back(Bits_Read_U8(8));
    if (!Span_Is_Healthy())
        return;

    auto Parser = std::make_unique<File_Mpeg4_AudioSpecificConfig>();
    Subparser_Open(Parser.get());
    Subparser_Feed_Buffer(Parser.get(), Bytes.data(), Bytes.size());
    if (Parser->Is_Accepted())
        Config = std::move(Parser);
}

uint64_t File_Latm::Mux_Value_Read()
{
    const size_t Bytes = Bits_Read_U8(2) + 1;
    return Bits_Read_U32(Bytes * 8);
}

void File_Latm::Audio_Populate()
{
    Stream_Create(Stream_Kind::Audio);
    Subparser_Stream_Merge(Config.get(), {Stream_Kind::Audio, 0});
    Stream_Field_Set(Audio_MuxingMode, u"LATM", Field_Write::Replace);
}
