/*
 * Reads the decoder configuration bit by bit and describes one Audio stream from it. Buffer_Parse
 * takes the object type, rate and channels, then the part that belongs to the type, and last an
 * SBR or PS extension at the end. Each step starts where the one before left the shared bit reader
 * Config, so their order is fixed. Results gather in Stream and Program and are written once
 * reading is over; ALS leaves this path early and describes itself from an embedded WAVE header.
 */
#include "KeruloLib/Audio/Aac/File_Mpeg4_AudioSpecificConfig.h"

#include "KeruloLib/Framework/Nested_Analysis.h"

#include <algorithm>

namespace
{
constexpr auto Replace = Field_Write::Replace;

// Audio object types.
constexpr uint8_t Type_Sbr = 5;
constexpr uint8_t Type_Er_Bsac = 22;
constexpr uint8_t Type_Ps = 29;
constexpr uint8_t Type_Escape = 31;
constexpr uint8_t Type_Als = 36;

/// Those with a GASpecificConfig.
constexpr uint8_t General_Types[] = {1, 2, 3, 4, 6, 7, 17, 19, 20, 21, 22, 23};

constexpr uint32_t Sync_Extension_Sbr = 0x2B7;
constexpr uint32_t Sync_Extension_Ps = 0x548;
}

File_Mpeg4_AudioSpecificConfig::File_Mpeg4_AudioSpecificConfig()
{
    Payload_Whole = true;
}

void File_Mpeg4_AudioSpecificConfig::Buffer_Parse()
{
    const auto Bytes = Buffer_Read_Span(Span_Left());
    Config.Buffer_Bind(Bytes.data(), Bytes.size());
    // Sync_Extension_Read compares this with the bytes consumed to tell whether a PS extension can
    // follow.
    Config_Size = Bytes.size();

    Stream.Object_Type = Object_Type_Read();
    if (Stream.Object_Type == Type_Als)
    {
        Als_Read(Bytes.subspan(Config.Bytes_Consumed()));
        Parse_Finish();
        return;
    }
    Stream.Sampling_Rate = Sampling_Rate_Read();
    Stream.Channel_Configuration = static_cast<uint8_t>(Config.Bits_Read(4));
    // SBR or PS named first wraps the real core: a second rate, that of the output, replaces the
    // first, and then the type of the core follows. Rates of 24000 and 48000 leave 48000.
    if (Stream.Object_Type == Type_Sbr || Stream.Object_Type == Type_Ps)
    {
        Sbr_Signalled = Stream.Sbr = true;
        Stream.Ps = Stream.Object_Type == Type_Ps;
        Stream.Sampling_Rate = Sampling_Rate_Read();
        Stream.Object_Type = Object_Type_Read();
        if (Stream.Object_Type == Type_Er_Bsac)
            Config.Bits_Discard(4); // channels of the extension
    }

    const auto Type = Stream.Object_Type;
    if (std::ranges::count(General_Types, Type))
        General_Audio_Read();
    // Runs after General_Audio_Read because these two bits stand behind the type's own
    // configuration.
    if ((Type == 17 || (Type >= 19 && Type <= 27)) && Config.Bits_Read(2) == 3)
        Config.Bits_Discard(1); // how errors are protected
    // The sync word and the type behind it take 11 + 5 = 16 bits; fewer can't hold an extension.
    if (!Sbr_Signalled && Config.Bits_Left() >= 16)
        Sync_Extension_Read();

    // A program configuration that was read whole still gives a stream with its channels, even if
    // the data ran out later.
    const bool Is_Read = !Config.Error_Read();
    if (Is_Read || Program)
    {
        Parse_Accept();
        Stream_Create(Stream_Kind::Audio);
    }
    if (Program)
    {
        Stream_Field_Set(Audio_Channel_s_, Program->Channels());
        Stream_Field_Set(Audio_ChannelPositions, Program->Positions());
        Stream_Field_Set(Audio_ChannelPositions_String2, Program->Counts());
    }
    if (Is_Read)
    {
        // Without signalled SBR, a low rate is taken for that of the core and doubled, as SBR puts
        // out twice as many samples. The rate must be compared before it is doubled.
        if (Extensions_Assumed && !Stream.Sbr && Stream.Sampling_Rate <= Aac_Sbr_Rate_Maximum)
        {
            Stream.Sbr = true;
            Stream.Sampling_Rate *= 2;
        }
        // PS makes stereo out of one channel, so it is assumed only where no more than one is
        // told.
        if (Extensions_Assumed && !Program && Stream.Channel_Configuration <= 1)
            Stream.Ps = true;
        Stream.Describe(*this);
    }
    Parse_Finish();
}

uint8_t File_Mpeg4_AudioSpecificConfig::Object_Type_Read()
{
    const auto Type = Config.Bits_Read(5);
    // Types above 30 need the escape: 31 followed by 4 gives 32 + 4 = 36, which is ALS.
    return static_cast<uint8_t>(Type == Type_Escape ? 32 + Config.Bits_Read(6) : Type);
}

uint32_t File_Mpeg4_AudioSpecificConfig::Sampling_Rate_Read()
{
    const auto Index = Config.Bits_Read(4);
    // Index 15 means that the rate itself follows in 24 bits.
    return Index == 15 ? Config.Bits_Read(24) : Aac_Sampling_Rates[Index];
}

/// GASpecificConfig
void File_Mpeg4_AudioSpecificConfig::General_Audio_Read()
{
    const auto Type = Stream.Object_Type;
    Config.Bits_Discard(1); // length of the frames
    if (Config.Bits_Read(1))
        Config.Bits_Discard(14); // delay of the core coder
    const bool Has_Extension = Config.Bits_Read(1);
    // Channel configuration 0 leaves the layout to a program configuration within the stream. It
    // is kept only if it was read without error, since Buffer_Parse trusts Program even after a
    // later failure.
    if (!Stream.Channel_Configuration)
    {
        const auto Found = Aac_Program_Config::Read(Config);
        if (!Config.Error_Read())
            Program = Found;
    }
    if (Type == 6 || Type == 20)
        Config.Bits_Discard(3); // layer
    if (!Has_Extension)
        return;
    if (Type == Type_Er_Bsac)
        Config.Bits_Discard(16); // frames and length of the layer
    if (Type == 17 || Type == 19 || Type == 20 || Type == 23)
        Config.Bits_Discard(3); // resilience
    Config.Bits_Discard(1);
}

/// SBR and PS, told behind what older decoders read.
void File_Mpeg4_AudioSpecificConfig::Sync_Extension_Read()
{
    if (Config.Bits_Read(11) != Sync_Extension_Sbr)
        return;
    if (Config.Bits_Read(5) == Type_Sbr)
    {
        Stream.Sbr = Config.Bits_Read(1);
        // The rate read before was that of the core; this one is of the output.
        if (Stream.Sbr)
            Stream.Sampling_Rate = Sampling_Rate_Read();
    }
    // What is left of the last byte is no extension.
    if (!Config.Error_Read() && Config.Bytes_Consumed() < Config_Size && Config.Bits_Read(11) == Sync_Extension_Ps)
        Stream.Ps = Config.Bits_Read(1);
}

/// The configuration of ALS keeps the header of the file that was compressed.
void File_Mpeg4_AudioSpecificConfig::Als_Read(std::span<const uint8_t> Rest)
{
    if (Config.Error_Read())
        return;
    Parse_Accept();
    Stream_Create(Stream_Kind::Audio);

    const std::string_view Text(reinterpret_cast<const char*>(Rest.data()), Rest.size());
    const auto Riff = Text.find("RIFF");
    if (Riff != Text.npos && Text.find("WAVEfmt") != Text.npos)
    {
        const auto Parser = Parser_Make(u"Riff");
        Subparser_Open(Parser.get(), Input_Size);
        // Buffer_Parse has read the whole span, so the cursor stands at its end. It goes back to
        // the RIFF header: with 60 bytes in Rest and RIFF at 10, by 50.
        Span_Offset -= Rest.size() - Riff;
        Subparser_Feed_Rest(Parser.get());
        Parser->Parse_Finish();
        Subparser_Stream_Merge(Parser.get(), {Stream_Kind::Audio, 0});
        // Those of the WAVE.
        for (const Field_Ref Field : {Field_Ref(Audio_ID), Field_Ref(Audio_Codec_String), Field_Ref(Audio_Codec_Family),
                 Field_Ref(Audio_CodecID), Field_Ref(Audio_CodecID_Hint), Field_Ref(Audio_CodecID_Url),
                 Field_Ref(Audio_BitRate), Field_Ref(Audio_BitRate_Mode), Field_Ref(Audio_Codec_CC)})
            Stream_Field_Erase(0, Field);
    }
    // Replaces what the merged WAVE header says of its own format, and also names the format when
    // there was no such header.
    Stream_Field_Set(0, Audio_Format, u"ALS", Replace);
    Stream_Field_Set(0, Audio_Codec, u"ALS", Replace);
}
