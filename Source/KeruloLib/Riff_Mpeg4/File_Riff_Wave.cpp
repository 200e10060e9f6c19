#include "KeruloLib/Audio/File_Pcm.h"
#include "KeruloLib/Container/Codec_Parser.h"
#include "KeruloLib/Container/Wave_Format.h"
#include "KeruloLib/Framework/Nested_Analysis.h"
#include "KeruloLib/Riff_Mpeg4/File_Riff.h"

namespace
{
constexpr uint16_t Tag_Pcm = 1;
constexpr uint64_t Wave_Data_Minimum = 100;
constexpr uint64_t Wave_Data_Described = 65536; ///< this much of the audio tells its parser enough
constexpr uint64_t Samples_Per_Byte_Most = 128;
constexpr size_t Bext_Fixed_Size = 602; ///< EBU Tech 3285
}

// ---- The format of an audio stream

Stream_Place File_Riff::Stream_Format_Audio()
{
    const auto Wave = Wave_Format::Read(Buffer_Read_Span(std::min(Wave_Format::Size, Span_Left())));
    if (!Wave.Channels || !Wave.Sampling_Rate)
        return {};
    const auto Place = Stream_Create(Stream_Kind::Audio);
    Wave.Describe(*this, Place.Pos);

    auto& Stream = Stream_Current();
    Stream.Compression = Wave.Tag;
    Stream.Avg_Bytes_Per_Sec = Wave.Bytes_Per_Second;
    Audio_Parser_Make(Wave.Codec(), Wave.Format(), Place.Pos);
    if (Span_Left() >= 2 && Buffer_Read_Int16LE())
        Audio_Extension_Read(Wave.Codec(), Wave.Format(), Place.Pos);
    return Place;
}

void File_Riff::Audio_Parser_Make(const Text_String& Codec, const Text_String& Format, size_t Pos)
{
    std::unique_ptr<File__Analyze> Parser;
    if (Codec == u"1" && Stream_Field_Get(General_Format) == u"Wave")
    {
        Parser = Parser_Make(u"Dts"); // often hidden in what says it is PCM
        if (Parser)
            Parser->Frame_Count_Limit = 2;
    }
    else if (Format == u"Vorbis" && Codec != u"566F")
        Parser = Parser_Make(u"Ogg");
    else
        Parser = Codec_Parser_Make(*this, {Stream_Kind::Audio, Pos}, Format, Codec);
    if (Parser)
    {
        Parser->Finish_Held = true;
        Stream_Parser_Set(std::move(Parser));
    }
}

void File_Riff::Audio_Extension_Read(const Text_String& Codec, const Text_String& Format, size_t Pos)
{
    if (Format == u"MPEG Audio")
        return;
    if (Codec == u"AAC" || Codec == u"FF")
        Audio_Aac_Config_Read(Pos);
    else if (Codec == u"566F")
        Audio_Vorbis_Headers_Read(Pos);
    else if (Codec == u"6750")
        Audio_Vorbis_Stream_Read(Pos);
    else if (Codec == u"F1AC")
        Audio_Flac_Config_Read(Pos);
    else if (Codec == u"FFFE")
    {
        WaveFormat_Extensible_Read(*this, Buffer_Read_Span(std::min(Wave_Format::Extensible_Size, Span_Left())), Pos);
        const Text_String Sub_Format = Stream_Field_Get(Pos, Audio_Format);
        if (Sub_Format != u"PCM") // described already
            Audio_Parser_Make(Codec, Sub_Format, Pos);
        if (Sub_Format == u"AAC")
            Audio_Aac_Config_Read(Pos);
    }
}

/// Frames that have a configuration beside them have no headers of their own, only what looks like one by chance.
void File_Riff::Audio_Aac_Config_Read(size_t Pos)
{
    // The configuration may hold another such header, that one a configuration, and so on.
    auto Parser = Is_Subparser ? nullptr : Parser_Make(u"Mpeg4_AudioSpecificConfig");
    Subparser_Open(Parser.get(), Input_Size);
    Subparser_Feed_Rest(Parser.get());
    if (Subparser_Stream_Merge(Parser.get(), {Stream_Kind::Audio, Pos}))
        Stream_Parser_Set(std::move(Parser));
}

/// The header packets of Vorbis, behind their sizes.
void File_Riff::Audio_Vorbis_Headers_Read(size_t Pos)
{
    Payload_Describe(u"Ogg_Laced", {Stream_Kind::Audio, Pos});
    Stream_Field_Erase(Pos, Audio_Resolution);
}

/// The first metadata block of FLAC, without what stands before it in a file of its own. The header of a WAVE format
/// has no true bit rate for it.
void File_Riff::Audio_Flac_Config_Read(size_t Pos)
{
    static constexpr uint8_t Begin[] = {'f', 'L', 'a', 'C', 0x80, 0, 0, 34};
    const auto Parser = Parser_Make(u"Flac");
    if (!Parser || Span_Left() != Begin[7])
        return;
    Subparser_Open(Parser.get(), Input_Size);
    Subparser_Feed_Buffer(Parser.get(), Begin, std::size(Begin));
    Subparser_Feed_Rest(Parser.get());
    Parser->Parse_Finish();
    Subparser_Stream_Merge(Parser.get(), {Stream_Kind::Audio, Pos});
    Stream_Field_Erase(Pos, Audio_BitRate);
}

/// The same in Ogg pages, which begin the stream.
void File_Riff::Audio_Vorbis_Stream_Read(size_t Pos)
{
    auto* const Parser = Stream_Current().Parser.get();
    if (!Parser)
        return;
    Buffer_Skip_Bytes(8);
    Subparser_Feed_Rest(Parser);
    Parser->Finish_Held = false;
    Parser->Parse_Finish();
    Subparser_Stream_Merge(Parser, {Stream_Kind::Audio, Pos});
}

void File_Riff::Payload_Describe(std::u16string_view Parser_Name, Stream_Place Place)
{
    const auto Parser = Parser_Make(Parser_Name);
    if (!Parser)
        return;
    Subparser_Open(Parser.get(), Input_Size);
    Subparser_Feed_Rest(Parser.get());
    Parser->Parse_Finish();
    Subparser_Stream_Merge(Parser.get(), Place);
}

// ---- WAVE and Wave64

void File_Riff::Wave_Fmt_Read()
{
    if (Stream_Records.empty())
        Stream_Records.emplace_back();
    Stream_Current().Stream_Type = static_cast<uint32_t>(Element_Code("auds").Value);
    Stream_Format_Dispatch();
}

void File_Riff::Wave_Data_Read()
{
    // Another format may hold no more than the header of a WAVE: then only that knows the size.
    const uint64_t Size = Is_Subparser ? Payload_Size : Payload_Left();
    if (Payload_End == Unknown || Payload_Left() < Wave_Data_Minimum || !Stream_Count_Query(Stream_Kind::Audio))
        return;
    auto* const Stream = Stream_Numbered(0);
    if (Stream && Stream->Parser && Span_Left() < std::min(Payload_Left(), Wave_Data_Described) && !Span_Is_Complete())
    {
        Span_Wait_More();
        return;
    }
    Stream_Field_Set(0, Audio_StreamSize, Payload_Left());
    Audio_Rate_Check(0, Size);
    if (!Stream || !Stream->Parser)
        return;
    Subparser_Feed_Rest(Stream->Parser.get());
    if (Stream->Compression == Tag_Pcm && !Stream->Parser->Is_Accepted())
    {
        Stream->Parser.reset(); // nothing is hidden in it
        File_Pcm::Stream_Describe(*this, u"1", Stream->Pos);
    }
}

/// Size, duration and bit rate must agree.
void File_Riff::Audio_Rate_Check(size_t Pos, uint64_t Size)
{
    const double Duration = Stream_Field_Get(Pos, Audio_Duration).Float64_Parse();
    const double Bit_Rate = Stream_Field_Get(Pos, Audio_BitRate).Float64_Parse();
    if (Duration > 0)
    {
        const double Rate = Size * 8000.0 / Duration;
        if (Rate < 0.95 * Bit_Rate || Rate > 1.05 * Bit_Rate)
            Stream_Field_Set(Pos, Audio_BitRate, Text_String::Number_Make(Rate, 0), Field_Write::Replace);
    }
    else if (Bit_Rate > 0)
        Stream_Field_Set(
            Pos, Audio_Duration, Text_String::Number_Make(Size * 8000.0 / Bit_Rate, 0), Field_Write::Replace);
}

void File_Riff::Fact_Read()
{
    const uint64_t Samples = Buffer_Read_Int32LE();
    const auto Sampling_Rate = Stream_Field_Get(0, Audio_SamplingRate).UInt64_Parse();
    if (!Span_Is_Healthy() || !Sampling_Rate)
        return;

    const uint64_t Duration = Samples * 1000 / Sampling_Rate;
    const double Bit_Rate = Stream_Field_Get(0, Audio_BitRate).Float64_Parse();
    // Many writers that count the samples get the byte rate of other formats wrong.
    const auto& Format = Stream_Field_Get(0, Audio_Format);
    const bool Is_Rate_Sound = Format == u"PCM" || Format == u"MPEG Audio";
    // A recorder that couldn't go back left no number of samples.
    const bool Is_Written = Duration && Samples != UINT32_MAX && Samples / Samples_Per_Byte_Most < Input_Size;
    if (!Is_Rate_Sound && Is_Written)
    {
        Stream_Field_Set(0, Audio_Duration, Duration, Field_Write::Replace);
        return;
    }
    if (Input_Size != Unknown && Bit_Rate > 0)
    {
        const double Estimate = Input_Size * 8000.0 / Bit_Rate;
        if (Estimate > 1.1 * Duration || Estimate < 0.9 * Duration)
            return;
    }
    Stream_Field_Set(0, Audio_Duration, Duration);
}

void File_Riff::Ds64_Read()
{
    Buffer_Skip_Bytes(8); // size of the file
    const auto Data_Size = Buffer_Read_Int64LE();
    if (Span_Is_Healthy())
        Ds64_Data_Size = Data_Size;
}

void File_Riff::Bext_Read()
{
    if (!Tag_Is_Wanted())
        return;
    const auto Description = Buffer_Read_Text_Local(256);
    const auto Originator = Buffer_Read_Text_Local(32);
    Buffer_Skip_Bytes(32); // reference of the originator
    const auto Date = Buffer_Read_Text_Local(10);
    const auto Time = Buffer_Read_Text_Local(8);
    const auto Time_Reference = Buffer_Read_Int64LE();
    if (!Span_Is_Healthy())
        return;

    Bext_Time_Reference = Time_Reference;
    Stream_Field_Set(General_Description, Description);
    Stream_Field_Set(General_Producer, Originator);
    if (!Date.empty())
        Stream_Field_Set(General_Encoded_Date, Date + u" " + Time); // local time
    Buffer_Skip_Bytes(std::min(Bext_Fixed_Size - Span_Offset, Span_Left()));
    if (const auto History = Buffer_Read_Text_Local(Span_Left()); !History.empty())
        Stream_Field_Set(General_Encoded_Library_Settings, History);
}
