#include "KeruloLib/Audio/File_Ac3.h"
#include "KeruloLib/Container/Wave_Format.h"
#include "KeruloLib/Dv/File_DvDif.h"
#include "KeruloLib/Framework/Nested_Analysis.h"
#include "KeruloLib/Riff_Mpeg4/File_Mpeg4.h"
#include "KeruloLib/Riff_Mpeg4/File_Mpeg4_Descriptors.h"
#include "KeruloLib/Riff_Mpeg4/Mpeg4_Text.h"
#include "KeruloLib/Video/File_Vc1.h"

namespace
{
constexpr auto Replace = Field_Write::Replace;
}

void File_Mpeg4::Elementary_Stream_Read()
{
    const auto Version = Buffer_Read_Int8();
    Buffer_Skip_Bytes(3); // flags
    if (Span_Is_Healthy() && !Version)
        Descriptors_Parse();
}

/// The rest of the element describes the current stream in the way of MPEG-4 systems.
void File_Mpeg4::Descriptors_Parse()
{
    const auto Place = Stream_Current();
    File_Mpeg4_Descriptors Parser;
    Parser.Kind_Target = Place.Kind;
    Parser.Es_Parser_Kept = true;
    Parser.Is_3gpp = Is_3gpp;
    Subparser_Open(&Parser, Media_Size());
    Subparser_Feed_Rest(&Parser);
    Parser.Parse_Finish();
    // The sample entry stands for AAC; not all codecs have a family that would replace its own.
    if (!Parser.Stream_Field_Get_Named({Place.Kind, 0}, u"Codec").empty())
        Stream_Field_Erase_Named(Place, u"Codec/Family");
    Subparser_Stream_Merge(&Parser, Place);
    Audio_Resolution_Tidy(*this, Place.Pos);
    if (!Parser.Es_Parser)
        return;
    // It knows more of the stream than its codec's name does. Only DV is sure.
    auto& Track = Track_Current();
    if (!dynamic_cast<File_DvDif*>(Track.Parser.get()))
        Track.Parser = std::move(Parser.Es_Parser);
}

void File_Mpeg4::Avc_Config_Read()
{
    if (Buffer_Peek_Int8() == 1)
        Subparser_Feed_Rest(Track_Parser_Set(Parser_Make(u"Avc")));
}

/// The box of VC-1 ends with the sequence header and the entry point.
void File_Mpeg4::Vc1_Config_Read()
{
    if (auto* const Parser = dynamic_cast<File_Vc1*>(Track_Current().Parser.get()))
        Subparser_Feed_Rest(Parser);
}

/// A parser of frames, which needs no more than two of them.
void File_Mpeg4::Frame_Parser_Set(std::unique_ptr<File__Analyze> Parser)
{
    Parser->Frame_Count_Limit = 2;
    Track_Parser_Set(std::move(Parser));
}

/// The boxes of AC-3 and E-AC-3. Only the stream tells its channels: most writers say two, whatever they are.
void File_Mpeg4::Ac3_Config_Read()
{
    Field_Set(u"Channel(s)", u"", Replace);
    Frame_Parser_Set(std::make_unique<File_Ac3>());
    auto* const Parser = dynamic_cast<File_Ac3*>(Track_Current().Parser.get());
    if (!Parser || Field_Get(Generic_Field::CodecID) == u"sac3")
        return;
    (Span_Code == Element_Code("dac3").Value ? Parser->Box_Ac3_Pending : Parser->Box_Eac3_Pending) = true;
    Subparser_Feed_Rest(Parser);
}

/// The metadata blocks of FLAC, without the signature that a file of its own has.
void File_Mpeg4::Flac_Config_Read()
{
    static constexpr uint8_t Signature[] = {'f', 'L', 'a', 'C'};
    Buffer_Skip_Bytes(4); // version and flags
    auto* const Parser = Track_Parser_Set(Parser_Make(u"Flac"));
    if (!Parser)
        return;
    Subparser_Feed_Buffer(Parser, Signature, std::size(Signature));
    Subparser_Feed_Rest(Parser);
}

/// The sample entry has no room for rates above 65535 Hz.
void File_Mpeg4::Alac_Config_Read()
{
    Buffer_Skip_Bytes(9); // version and flags, samples of a frame, compatible version
    const auto Resolution = Buffer_Read_Int8();
    Buffer_Skip_Bytes(14); // parameters of the coder, channels, largest frame, average bit rate
    const auto Sampling_Rate = Buffer_Read_Int32BE();
    const auto [Kind, Pos] = Stream_Current();
    if (!Span_Is_Healthy() || Kind != Stream_Kind::Audio || !Resolution || !Sampling_Rate)
        return;
    Stream_Field_Set(Pos, Audio_Resolution, Resolution, Replace);
    Stream_Field_Set(Pos, Audio_SamplingRate, Sampling_Rate, Replace);
}

/// What a codec needs before its first sample, as it is: of Vorbis the header packets behind their sizes.
void File_Mpeg4::Codec_Headers_Read()
{
    if (Stream_Current().Kind == Stream_Kind::Audio && Field_Get(Generic_Field::Format) == u"Vorbis")
        Subparser_Feed_Rest(Track_Parser_Set(Parser_Make(u"Ogg_Laced")));
}

void File_Mpeg4::Bitrate_Read()
{
    const auto Average = Buffer_Read_Int32BE();
    Bitrates_Set(Average, Buffer_Read_Int32BE());
}

void File_Mpeg4::Bitrate_Box_Read()
{
    Buffer_Skip_Bytes(4); // buffer size
    const auto Maximum = Buffer_Read_Int32BE();
    Bitrates_Set(Buffer_Read_Int32BE(), Maximum);
}

void File_Mpeg4::Bitrates_Set(uint32_t Average, uint32_t Maximum)
{
    if (!Span_Is_Healthy())
        return;
    if (Average && Field_Get(Generic_Field::BitRate).empty())
        Field_Set(Generic_Field::BitRate, Average);
    if (Maximum && Field_Get(Generic_Field::BitRate_Maximum).empty())
        Field_Set(Generic_Field::BitRate_Maximum, Maximum);
}

/// The part of the picture that is shown. Some writers tell a larger size, which isn't one.
void File_Mpeg4::Clean_Aperture_Read()
{
    const auto Width = Buffer_Read_Int32BE();
    const auto Width_Divisor = Buffer_Read_Int32BE();
    const auto Height = Buffer_Read_Int32BE();
    const auto Height_Divisor = Buffer_Read_Int32BE();
    const auto Place = Stream_Current();
    if (!Span_Is_Healthy() || Place.Kind != Stream_Kind::Video)
        return;
    const auto Is_Larger = [this, Place](Field_Ref Field, double Value, double Divisor) {
        const auto Coded = Stream_Field_Get(Place.Pos, Field).Float64_Parse();
        return Coded > 0 && Value > Coded * Divisor;
    };
    if (Is_Larger(Video_Width, Width, Width_Divisor) || Is_Larger(Video_Height, Height, Height_Divisor))
        return;

    Stream_Field_Erase(Place.Pos, Video_DisplayAspectRatio);
    const auto Quotient_Set = [this, Place](Field_Ref Field, uint32_t Value, uint32_t Divisor) {
        if (Divisor)
            Stream_Field_Set(Place.Pos, Field,
                Text_String::Number_Make(static_cast<float>(Value) / static_cast<float>(Divisor), 0), Replace);
    };
    Quotient_Set(Video_Width, Width, Width_Divisor);
    Quotient_Set(Video_Height, Height, Height_Divisor);
    // The ratio of the display follows from that of the pixels.
    if (const Text_String Pixel_Ratio = Stream_Field_Get(Place.Pos, Video_PixelAspectRatio); !Pixel_Ratio.empty())
        Stream_Field_Set(Place.Pos, Video_PixelAspectRatio, Pixel_Ratio, Replace);
}

void File_Mpeg4::Pixel_Aspect_Read()
{
    const auto Horizontal = Buffer_Read_Int32BE();
    const auto Vertical = Buffer_Read_Int32BE();
    const auto [Kind, Pos] = Stream_Current();
    if (!Span_Is_Healthy() || Kind != Stream_Kind::Video || !Horizontal || !Vertical)
        return;
    Stream_Field_Erase(Pos, Video_DisplayAspectRatio);
    Stream_Field_Set(Pos, Video_PixelAspectRatio, static_cast<double>(Horizontal) / Vertical, Replace);
}

// ---- 3GPP codecs

void File_Mpeg4::H263_Config_Read()
{
    const auto Vendor = Buffer_Read_Int32BE();
    const auto Version = Buffer_Read_Int8();
    const auto Level = Buffer_Read_Int8();
    const auto Profile = Buffer_Read_Int8();
    if (!Span_Is_Healthy())
        return;
    const auto Name = Profile ? Text_String::Number_Make(Profile) : Text_String(u"BaseLine");
    Field_Set(Generic_Field::Format_Profile, Name + u"@" + Text_String::Number_Make(Level / 10.0f, 1));
    Encoder_Set(Vendor, Version);
}

void File_Mpeg4::Amr_Config_Read()
{
    const auto Vendor = Buffer_Read_Int32BE();
    const auto Version = Buffer_Read_Int8();
    if (Span_Is_Healthy())
        Encoder_Set(Vendor, Version);
}

void File_Mpeg4::Encoder_Set(uint32_t Vendor, uint8_t Version)
{
    const auto Name = Codec_Vendor_Name(Vendor);
    const auto Number = Text_String::Number_Make(Version);
    Field_Set(u"Encoded_Library/Name", Name);
    Field_Set(u"Encoded_Library/Version", Number);
    Field_Set(u"Encoded_Library", Name + u" " + Number);
    Field_Set(u"Encoded_Library/String", Version ? Text_String(Name + u" Revision " + Number) : Name, Replace);
}

// ---- Sound of QuickTime that describes itself in the way of another format

void File_Mpeg4::Codec_Format_Read()
{
    const auto Value = Buffer_Read_Int32BE();
    if (!Span_Is_Healthy() || Stream_Current().Kind != Stream_Kind::Audio)
        return;
    const auto Code = Text_String::FourCC_Make(Value);
    if (Code.starts_with(u"ms"))
        Wave_Codec_Set(static_cast<uint16_t>(Value));
    else
        Codec_Set(Code, Code == u"mp4a");
}

/// Wide samples are big-endian unless this says otherwise. Those of the other codes of PCM have one order only.
void File_Mpeg4::Pcm_Endianness_Read()
{
    const bool Is_Little = Buffer_Read_Int16BE() == 1;
    const auto [Kind, Pos] = Stream_Current();
    const auto& Code = Field_Get(Generic_Field::CodecID);
    if (!Is_Little || Kind != Stream_Kind::Audio || (Code != u"in24" && Code != u"in32"))
        return;
    for (const auto Field : {Audio_Format_Settings, Audio_Codec_Settings})
        Stream_Field_Set(Pos, Field, u"Little / Signed", Replace);
    for (const auto Field : {Audio_Format_Settings_Endianness, Audio_Codec_Settings_Endianness})
        Stream_Field_Set(Pos, Field, u"Little", Replace);
}

/// The header of a WAVE file, for the codecs whose name is "ms" and a format tag.
void File_Mpeg4::Wave_Format_Read()
{
    const auto [Kind, Pos] = Stream_Current();
    if (Span_Code >> 16 != (Element_Code("ms  ").Value >> 16) || Kind != Stream_Kind::Audio)
        return;
    Buffer_Skip_Bytes(2); // format tag
    const auto Channels = Buffer_Read_Int16LE();
    const auto Sampling_Rate = Buffer_Read_Int32LE();
    const auto Bytes_Per_Second = Buffer_Read_Int32LE();
    if (!Span_Is_Healthy())
        return;
    Stream_Field_Set(Pos, Audio_Channel_s_, Channels == 5 ? 6 : Channels, Replace);
    Stream_Field_Set(Pos, Audio_SamplingRate, Sampling_Rate, Replace);
    Stream_Field_Set(Pos, Audio_BitRate_Nominal, uint64_t{Bytes_Per_Second} * 8, Replace);
    if (Span_Left() > 6)
    {
        Buffer_Skip_Bytes(6); // block size, resolution, size of the extension
        Codec_Headers_Read();
    }
}
