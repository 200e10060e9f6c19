/*
 * Describes AMR speech either from a file's bytes or from a codec identifier alone. With a file,
 * the text at its start gives band and channels, then each frame's size follows from its first
 * byte and is added to Sound until a frame type without a size ends the parse. With Codec_Hint
 * set, the header step accepts and finishes at once, and Streams_Populate looks up the band
 * instead.
 */
#include "KeruloLib/Audio/File_Amr.h"

using namespace std::string_view_literals;

namespace
{
constexpr auto Magic = "#!AMR"sv;
constexpr size_t Magic_Longest = 15;
constexpr double Frame_Duration = 0.02; ///< in seconds

/// Bytes of a frame by its type, with its header; 0 for those that aren't used. The last ones are silence.
constexpr uint8_t Frame_Sizes_Narrow[16] = {13, 14, 16, 18, 20, 21, 27, 32, 6, 7, 6, 6, 0, 0, 0, 1}; // 3GPP TS 26.101
constexpr uint8_t Frame_Sizes_Wide[16] = {18, 24, 33, 37, 41, 47, 51, 59, 61, 6, 0, 0, 0, 0, 1, 1};  // 3GPP TS 26.201
}

void File_Amr::Stream_Describe(File__Analyze& Container, const Text_String& Codec, size_t Pos)
{
    File_Amr Parser;
    Parser.Codec_Hint = Codec;
    Container.Subparser_Open(&Parser);
    // An empty feed is enough to run the parser through its header step. The parser lives only
    // within this call, so its stream is merged before the return.
    Container.Subparser_Feed_Buffer(&Parser, nullptr, 0);
    Container.Subparser_Stream_Merge(&Parser, {Stream_Kind::Audio, Pos});
}

bool File_Amr::File_Header_Probe()
{
    if (!Codec_Hint.empty())
        return true;
    // The longest beginning is "#!AMR-WB_MC1.0" with its line feed, 15 bytes. Fewer are accepted
    // only when the input has no more.
    if (Span_Left() < Magic_Longest && Buffer_Origin + Buffer_Length < Input_Size)
        return false;
    if (!Text_Skip(Magic))
        Parse_Reject();
    return true;
}

void File_Amr::File_Header_Read()
{
    if (!Codec_Hint.empty())
    {
        Parse_Accept();
        Parse_Finish();
        return;
    }

    Text_Skip(Magic);
    Is_Wideband = Text_Skip("-WB"sv);
    if (Text_Skip("\n"sv))
        Channels = 1;
    else if (Text_Skip("_MC1.0\n"sv))
        Channels = 2;
    Header_Size = Span_Offset;
    Parse_Accept();
    // Only the frames of a single channel are measured. Channels stays 0 when neither ending
    // matched, and then Streams_Populate tells no more than the format.
    if (Channels != 1)
        Parse_Finish();
}

/// Passes over a text if it comes next.
bool File_Amr::Text_Skip(std::string_view Text)
{
    if (Span_Left() < Text.size() || std::memcmp(Buffer_Data + Buffer_Cursor + Span_Offset, Text.data(), Text.size()))
        return false;
    Span_Offset += Text.size();
    return true;
}

void File_Amr::Span_Header_Read()
{
    // The type is in bits 3 to 6: 0x3C gives 7, which is 32 bytes in the narrow band.
    Frame_Type = Buffer_Peek_Int8() >> 3 & 15;
    const auto Size = (Is_Wideband ? Frame_Sizes_Wide : Frame_Sizes_Narrow)[Frame_Type];
    if (!Span_Is_Healthy())
        return;
    if (Size)
        Span_Length_Set(Size);
    else
        Parse_Finish();
}

void File_Amr::Span_Data_Read()
{
    Frame_Types.insert(Frame_Type);
    Sound.Frame_Add(Span_Header_Size + Span_Left(), Frame_Duration);
}

void File_Amr::Streams_Populate()
{
    Stream_Create(Stream_Kind::Audio);
    Stream_Field_Set(Audio_Format, u"AMR");
    if (!Codec_Hint.empty())
    {
        const auto& Band =
            Library_Settings::Get().CodecID_Table_Lookup(Stream_Kind::Audio, CodecID_Family::Mpeg4, Codec_Hint, 5);
        Is_Wideband = Band == u"Wide band";
        Channels = 1;
    }
    if (!Channels)
    {
        Stream_Field_Set(Audio_Codec, u"AMR");
        return;
    }

    if (Header_Size)
        Stream_Field_Set(General_StreamSize, Header_Size);
    Stream_Field_Set(Audio_Channel_s_, Channels);
    Stream_Field_Set(Audio_Format_Profile, Is_Wideband ? u"Wide band" : u"Narrow band");
    Stream_Field_Set(Audio_Codec, Is_Wideband ? u"sawb" : u"samr");
    if (Codec_Hint.empty())
        Stream_Field_Set(Audio_SamplingRate, Is_Wideband ? 16000 : 8000);
    Stream_Field_Set(Audio_Resolution, Is_Wideband ? 14 : 13);
    // With a hint the set is empty, so no mode is claimed; with several types it is left open.
    if (Frame_Types.size() == 1) // silence takes less room
        Stream_Field_Set(Audio_BitRate_Mode, u"CBR");
    if (Sound.Bytes())
    {
        Stream_Field_Set(Audio_BitRate, Sound.Bit_Rate());
        Stream_Field_Set(Audio_Duration, Sound.Duration_Of(Sound.Bytes()));
    }
}
