#include "KeruloLib/Audio/File_Flac.h"
#include "KeruloLib/Audio/File_Pcm.h"
#include "KeruloLib/Audio/File_Wvpk.h"
#include "KeruloLib/Container/File_Mk.h"
#include "KeruloLib/Container/File_Ogg.h"
#include "KeruloLib/Container/File_Rm.h"
#include "KeruloLib/Dv/File_DvDif.h"
#include "KeruloLib/Framework/Nested_Analysis.h"
#include "KeruloLib/Riff_Mpeg4/Bitmap_Format.h"
#include "KeruloLib/Riff_Mpeg4/Wave_Format.h"

#include <algorithm>
#include <utility>

namespace
{
constexpr size_t Tracks_Limit = 1000;
constexpr size_t Wave_Format_Size = 16;

uint32_t Number_LE(std::span<const uint8_t> Bytes, size_t Offset, size_t Size)
{
    uint32_t Value = 0;
    while (Size--)
        Value = Value << 8 | Bytes[Offset + Size];
    return Value;
}
}

void File_Mk::Track_Begin()
{
    if (Entry_Open)
        Track_Complete();
    if (Clusters_Started || Tracks.size() >= Tracks_Limit)
    {
        Span_Skip(); // a copy
        return;
    }
    Entry = {};
    Entry_Open = true;
}

/// Describes the track by its entry, makes the parser of its codec, and gives that the codec's data.
void File_Mk::Track_Complete()
{
    Entry_Open = false;
    const auto Kind = Entry.Type == 1      ? Stream_Kind::Video
                      : Entry.Type == 2    ? Stream_Kind::Audio
                      : Entry.Type == 0x11 ? Stream_Kind::Text
                                           : Stream_Kind::None;
    if (Kind == Stream_Kind::None || Entry.Number == Unknown || Tracks.contains(Entry.Number))
        return;
    auto& Track = Tracks[Entry.Number];
    Track.Kind = Kind;
    Track.Pos = Stream_Create(Kind);
    Track.Compression = Entry.Compression;
    Track.Stripped_Header = std::move(Entry.Stripped_Header);

    const auto Set = [&](std::u16string_view Name, const Field_Value& Value) {
        Stream_Field_Set_Named(Kind, Track.Pos, Name, Value, Field_Write::Replace);
    };
    Set(u"ID", Entry.Number);
    if (Entry.Uid)
        Set(u"UniqueID", Entry.Uid);
    if (!Entry.Name.empty())
        Set(u"Title", Entry.Name);
    if (!Entry.Language.empty())
        Set(u"Language", Entry.Language);
    if (Kind == Stream_Kind::Video)
    {
        if (Entry.Default_Duration)
        {
            const double Rate = 1e9 / static_cast<double>(Entry.Default_Duration);
            Set(u"FrameRate", Rate >= 23.975 && Rate <= 23.977 ? 23.976 : Rate);
        }
        Set(u"Width", Entry.Width);
        Set(u"Height", Entry.Height);
        if (Entry.Display_Width && Entry.Display_Height)
            Track.Display_Aspect = static_cast<double>(Entry.Display_Width) / static_cast<double>(Entry.Display_Height);
    }
    else if (Kind == Stream_Kind::Audio)
    {
        if (Entry.Channels)
            Set(u"Channel(s)", Entry.Channels);
        if (Entry.Sampling_Rate > 0)
            Set(u"SamplingRate", Text_String::Number_Make(Entry.Sampling_Rate, 0));
        if (Entry.Resolution)
            Set(u"Resolution", Entry.Resolution);
    }

    if (Entry.Codec.empty())
        return;
    Codec_Id_Fill(Entry.Codec, Kind, Track.Pos, CodecID_Family::Matroska);
    const std::span<const uint8_t> Private = Entry.Codec_Private;
    if (Entry.Codec == u"A_MS/ACM" && Kind == Stream_Kind::Audio)
        Wave_Format_Read(Track, Private);
    else if (Entry.Codec == u"V_MS/VFW/FOURCC" && Kind == Stream_Kind::Video)
        Bitmap_Format_Read(Track, Private);
    else
    {
        if (const auto Codec = Generic_Field_Index(Kind, Generic_Field::Codec); Codec.Kind != Stream_Kind::None)
            Stream_Field_Set(Track.Pos, Codec, Entry.Codec);
        Codec_Parser_Make(Track,
            Library_Settings::Get().CodecID_Table_Lookup(Kind, CodecID_Family::Matroska, Entry.Codec, 1), Entry.Codec);
        if (!Private.empty())
            Subparser_Feed_Buffer(Track.Parser.get(), Private.data(), Private.size());
    }
}

/// The header of a WAVE format, which Windows' codecs have.
void File_Mk::Wave_Format_Read(Mk_Track& Track, std::span<const uint8_t> Bytes)
{
    if (Bytes.size() < Wave_Format_Size)
        return;
    const auto Tag = Number_LE(Bytes, 0, 2);
    const auto Channels = Number_LE(Bytes, 2, 2);
    Track.Bytes_Per_Second = Number_LE(Bytes, 8, 4);
    const auto Resolution = Number_LE(Bytes, 14, 2);
    const auto Codec = Text_String::Number_Make(Tag, 16);
    Codec_Id_Fill(Codec, Stream_Kind::Audio, Track.Pos, CodecID_Family::Riff);
    constexpr auto Replace = Field_Write::Replace;
    Stream_Field_Set(Track.Pos, Audio_Codec, Codec, Replace);
    Stream_Field_Set(Track.Pos, Audio_Codec_CC, Codec);
    Stream_Field_Set(Track.Pos, Audio_Channel_s_, Channels == 5 ? 6 : Channels, Replace);
    Stream_Field_Set(Track.Pos, Audio_SamplingRate, Number_LE(Bytes, 4, 4), Replace);
    if (Track.Bytes_Per_Second)
        Stream_Field_Set(Track.Pos, Audio_BitRate, uint64_t{Track.Bytes_Per_Second} * 8, Replace);
    if (Resolution)
        Stream_Field_Set(Track.Pos, Audio_Resolution, Resolution, Replace);
    if (Tag == 0xFFFE && Bytes.size() > Wave_Format_Size + 2)
    {
        WaveFormat_Extensible_Read(*this, Bytes.subspan(Wave_Format_Size + 2), Track.Pos);
        Codec_Parser_Make(Track, Stream_Field_Get(Track.Pos, Audio_Format), Codec);
        return;
    }
    Codec_Parser_Make(
        Track, Library_Settings::Get().CodecID_Table_Lookup(Stream_Kind::Audio, CodecID_Family::Riff, Codec, 1), Codec);
}

/// The bitmap header of Windows' video codecs, then the codec's own data.
void File_Mk::Bitmap_Format_Read(Mk_Track& Track, std::span<const uint8_t> Bytes)
{
    if (Bytes.size() < Bitmap_Format::Size_Read)
        return;
    const auto Format = Bitmap_Format::Read(Bytes);
    if (Format.Codec().empty())
        return;
    Format.Describe(*this, Stream_Kind::Video, Track.Pos);
    Codec_Parser_Make(Track, Format.Format(), Format.Codec());
    if (Bytes.size() > Bitmap_Format::Size && Format.Format() != u"DV")
        Subparser_Feed_Buffer(
            Track.Parser.get(), Bytes.data() + Bitmap_Format::Size, Bytes.size() - Bitmap_Format::Size);
}

void File_Mk::Codec_Parser_Make(Mk_Track& Track, const Text_String& Format, const Text_String& Codec)
{
    /// Parsers that need no more than their name, and the frames after which they have seen enough; 0: their own
    /// number.
    static constexpr struct
    {
        std::u16string_view Format;
        std::u16string_view Parser;
        uint64_t Frames = 0;
    } Parsers[] = {
        {u"MPEG-4 Visual", u"Mpeg4v", 1},
        {u"AVC", u"Avc"},
        {u"VC-1", u"Vc1", 1},
        {u"M-JPEG", u"Mjpeg"},
        {u"Dirac", u"Dirac", 1},
        {u"MPEG Video", u"Mpegv", 1},
        {u"Theora", u"Ogg_Laced"},
        {u"Vorbis", u"Ogg_Laced"},
        {u"AC-3", u"Ac3", 2},
        {u"E-AC-3", u"Ac3", 2},
        {u"TrueHD", u"Ac3", 2},
        {u"DTS", u"Dts", 2},
        {u"AAC", u"Aac"},
        {u"MPEG Audio", u"Mpega"},
        {u"Flac", u"Flac"},
    };
    const bool Is_Native = Codec == Entry.Codec;
    std::unique_ptr<File__Analyze> Parser;
    if (Format == u"DV")
    {
        auto Dv = std::make_unique<File_DvDif>();
        Dv->Audio_Ignore = true; // it has a track of its own
        Parser = std::move(Dv);
    }
    else if (Codec.starts_with(u"V_REAL/"))
        Parser = std::make_unique<File_Rm>(File_Rm::Content::Video_Header);
    else if (Codec.starts_with(u"A_REAL/"))
        Parser = std::make_unique<File_Rm>(File_Rm::Content::Audio_Header);
    else if (Codec == u"A_AAC")
        Parser = Parser_Make(u"Mpeg4_AudioSpecificConfig");
    else if (Format == u"WavPack")
    {
        auto Wvpk = std::make_unique<File_Wvpk>();
        Wvpk->Block_From_Container = true;
        Parser = std::move(Wvpk);
    }
    else if (Format == u"PCM")
        File_Pcm::Stream_Describe(*this, Codec, Track.Pos);
    else if (const auto* const Found = std::ranges::find(
                 Parsers, std::u16string_view(Format), &std::remove_reference_t<decltype(*Parsers)>::Format);
             Found != std::end(Parsers))
    {
        Parser = Parser_Make(Found->Parser);
        if (Parser && Found->Frames)
            Parser->Frame_Count_Limit = Found->Frames;
        if (Parser && Track.Kind == Stream_Kind::Video)
            Parser->Payload_Whole = true;
        if (Parser && Format == u"AVC" && Is_Native)
            Parser->Sync_Required = false; // a configuration record comes first
    }
    Track.Parser = std::move(Parser);
    Subparser_Open(Track.Parser.get(), Input_Size);
}
