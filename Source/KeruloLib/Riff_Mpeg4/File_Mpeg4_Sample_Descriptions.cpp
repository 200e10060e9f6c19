/*
 * Reads the sample descriptions of a track and derives codec, picture size, audio format and the
 * parser for its media data. Each entry first passes Sample_Entry_Begin, which uses up the number
 * listed and a second allowance. Video and audio entries then read fixed fields, look up the
 * format of their code and either attach a parser or describe the stream at once. The handler must
 * have selected the stream before, as entries depend on its kind. Timecode entries search the
 * tracks for those they apply to, so references read earlier decide where the timecode goes.
 */
#include "KeruloLib/Audio/Adpcm.h"
#include "KeruloLib/Audio/File_Ac3.h"
#include "KeruloLib/Audio/File_Amr.h"
#include "KeruloLib/Audio/File_Dts.h"
#include "KeruloLib/Audio/File_Pcm.h"
#include "KeruloLib/Container/Wave_Format.h"
#include "KeruloLib/Dv/File_DvDif.h"
#include "KeruloLib/Framework/Nested_Analysis.h"
#include "KeruloLib/Riff_Mpeg4/File_Mpeg4.h"
#include "KeruloLib/Riff_Mpeg4/File_Mpeg4_TimeCode.h"

namespace
{
constexpr auto Replace = Field_Write::Replace;

// Only looks the format up; unlike Codec_Id_Fill it is given no stream to fill.
const Text_String& Table_Format(Stream_Kind Kind, const Text_String& Code)
{
    constexpr size_t Format_Column = 1;
    return Library_Settings::Get().CodecID_Table_Lookup(Kind, CodecID_Family::Mpeg4, Code, Format_Column);
}

std::u16string_view Yes_No(bool Value)
{
    return Value ? u"Yes" : u"No";
}

/// The code that stands for such samples alone.
std::u16string_view Lpcm_Code(uint32_t Flags, uint32_t Resolution)
{
    // Flags of 6 mean signed and big endian, "twos"; 4 alone gives "sowt". The float flag is
    // tested first and makes the other two irrelevant.
    constexpr uint32_t Is_Float = 1, Is_Big_Endian = 2, Is_Signed = 4;
    if (Flags & Is_Float)
        return Resolution == 64 ? u"fl64" : u"fl32";
    if (!(Flags & Is_Signed))
        return u"raw ";
    return Flags & Is_Big_Endian ? u"twos" : u"sowt";
}
}

void File_Mpeg4::Sample_Descriptions_Start()
{
    Buffer_Skip_Bytes(4);                                                 // version and flags
    Sample_Entries_Listed = std::max(Buffer_Read_Int32BE(), uint32_t{1}); // damage shouldn't hide the only one
}

/// Whether the entry is to be read: padding may follow those that the list tells of.
bool File_Mpeg4::Sample_Entry_Begin()
{
    // Read once: what follows the fields depends on all of it.
    if (!Span_Code || !Sample_Entries_Listed || !Sample_Entries_Left || !Span_Whole_Or_Wait())
    {
        Span_Skip();
        return false;
    }
    // Both counts fall only for an entry that is going to be read, not for skipped ones.
    Sample_Entries_Listed--;
    Sample_Entries_Left--;
    return true;
}

void File_Mpeg4::Sample_Entry_Read()
{
    if (!Sample_Entry_Begin())
        return;
    Buffer_Skip_Bytes(8); // reserved, data reference
    const auto Kind = Stream_Current().Kind;
    if (Kind == Stream_Kind::Video)
        Sample_Entry_Video();
    else if (Kind == Stream_Kind::Audio)
        Sample_Entry_Audio();
    else
        Span_Skip();
}

/// Whether the rest of the element begins with an atom.
bool File_Mpeg4::Atoms_Follow() const
{
    // Size and code of an atom take eight bytes. This only looks ahead, so callers can still read
    // the same bytes as something else.
    if (Span_Left() < 8)
        return false;
    // The code stands behind the four bytes of size.
    const auto* Code = Buffer_Data + Buffer_Cursor + Span_Offset + 4;
    return std::all_of(
        Code, Code + 4, [](uint8_t Char) { return (Char >= 'A' && Char <= 'z') || (Char >= '0' && Char <= '9'); });
}

/// The codec of the current stream, by its four characters.
void File_Mpeg4::Codec_Set(const Text_String& Code, bool Is_Described_Elsewhere)
{
    // Codes such as mp4a only say that descriptors name the real codec, so the format is left to
    // those. The plain code is still stored below.
    if (!Is_Described_Elsewhere)
        Codec_Id_Fill(Code, Stream_Current(), CodecID_Family::Mpeg4);
    Field_Set(Generic_Field::Codec, Code, Replace);
    Field_Set(Generic_Field::Codec_CC, Code, Replace);
    if (Code == u"drms")
        Field_Set(u"Encryption", u"iTunes");
    else if (Code == u"enca")
        Field_Set(u"Encryption", u"Encrypted");
}

// ---- Video

void File_Mpeg4::Sample_Entry_Video()
{
    Buffer_Skip_Bytes(16); // version, revision, vendor, qualities
    const auto Width = Buffer_Read_Int16BE();
    const auto Height = Buffer_Read_Int16BE();
    Buffer_Skip_Bytes(48); // resolutions, data size, frame count, name of the compressor, depth
    // An ID of 0 announces a color table in the entry itself. Some entries continue with atoms all
    // the same, and skipping these would lose them, hence the look ahead.
    const bool Has_Color_Table = !Buffer_Read_Int16BE();
    if (!Span_Is_Healthy())
        return;
    if (Has_Color_Table && !Atoms_Follow())
        Buffer_Skip_Bytes(std::min<size_t>(32, Span_Left()));

    // Nothing has been stored yet, so the stream stays without codec, size and parser from this
    // entry.
    if (Name_Is_Spoiled(Span_Code))
        return; // the media data may tell
    const auto Code = Text_String::FourCC_Make(static_cast<uint32_t>(Span_Code));
    Codec_Set(Code, Code == u"mp4v");
    Picture_Size_Set(Width, Height);
    Video_Parser_Set(Code);
    if (!Atoms_Follow() && Span_Left())
        Descriptors_Parse();
}

void File_Mpeg4::Picture_Size_Set(uint16_t Width, uint16_t Height)
{
    const auto Pos = Stream_Current().Pos;
    Stream_Field_Set(Pos, Video_Width, Width, Replace);
    Stream_Field_Set(Pos, Video_Height, Height, Replace);

    // 720 x 576 gives 1.25. If the track header asks for 1.778, that becomes the display ratio and
    // 1.778 / 720 * 576 = 1.422 the pixel ratio. A ratio of 0 on either side means unknown, and a
    // height of 0 must not be divided by.
    const auto Ratio = Height ? static_cast<float>(Width) / Height : 0;
    if (Ratio != 0 && Track_DisplayAspectRatio != 0 && Track_DisplayAspectRatio != Ratio)
    {
        Stream_Field_Set(Pos, Video_DisplayAspectRatio, Track_DisplayAspectRatio, Replace);
        Stream_Field_Set(Pos, Video_PixelAspectRatio, Track_DisplayAspectRatio / Width * Height, Replace);
    }
    Stream_Field_Set(Pos, Video_Rotation, Track_Rotation);
    // Rounding to whole degrees hides the small error left by the angle calculation.
    if (Track_Rotation != 0)
        Stream_Field_Set(Pos, Video_Rotation_String, Text_String::Number_Make(Track_Rotation, 0) + u"\u00B0");
}

void File_Mpeg4::Video_Parser_Set(const Text_String& Code)
{
    // Chosen by format rather than by code, so all codes that the table gives the same format
    // share a parser. Other formats get none here.
    const auto& Format = Table_Format(Stream_Kind::Video, Code);
    if (Format == u"DV")
        Track_Parser_Set(std::make_unique<File_DvDif>());
    else if (Format == u"MPEG Video")
        Track_Parser_Set(Parser_Make(u"Mpegv"));
    else if (Format == u"Dirac")
        Track_Parser_Set(Parser_Make(u"Dirac"));
    else if (Format == u"M-JPEG")
        Track_Parser_Set(Parser_Make(u"Mjpeg"));
    else if (Format == u"VC-1")
    {
        if (auto* const Parser = Track_Parser_Set(Parser_Make(u"Vc1")))
            Parser->Sync_Required = true; // its configuration and some samples don't begin with a start code
    }
}

// ---- Audio

void File_Mpeg4::Sample_Entry_Audio()
{
    const auto Version = Buffer_Read_Int16BE();
    Buffer_Skip_Bytes(6); // revision, vendor
    uint32_t Channels = Buffer_Read_Int16BE();
    uint32_t Resolution = Buffer_Read_Int16BE();
    Buffer_Skip_Bytes(4); // compression, packet size
    // Only the whole part of a 16.16 number, so at most 65535; version 2 replaces it with a
    // floating-point rate.
    double Sampling_Rate = Buffer_Read_Int16BE();
    Buffer_Skip_Bytes(2); // its fraction
    // Stays empty except in version 2, which tells flags of 0 apart from no flags at all.
    std::optional<uint32_t> Format_Flags;
    if (Version == 1)
    {
        Packet_Samples = Buffer_Read_Int32BE();
        Buffer_Skip_Bytes(4); // size of a packet of one channel
        Packet_Size = Buffer_Read_Int32BE();
        Buffer_Skip_Bytes(4); // size of a sample
    }
    else if (Version == 2)
    {
        // The fields above hold fixed values, the real ones follow.
        Buffer_Skip_Bytes(4); // size of the structure
        Sampling_Rate = Buffer_Read_F64BE();
        Channels = Buffer_Read_Int32BE();
        Buffer_Skip_Bytes(4);
        Resolution = Buffer_Read_Int32BE();
        Format_Flags = Buffer_Read_Int32BE();
        Buffer_Skip_Bytes(8); // sizes of packets
    }
    // One check covers all reads above; the stream hasn't been touched so far.
    if (!Span_Is_Healthy())
        return;

    const auto Pos = Stream_Current().Pos;
    const auto Code_Value = static_cast<uint32_t>(Span_Code);
    const auto Code = Text_String::FourCC_Make(Code_Value);
    // For the code 0x6D730055 the cast to 16 bits further down leaves the tag 0x0055.
    const bool Is_Wave = Code.starts_with(u"ms"); // a format tag of WAVE in the last two bytes
    // Narrowband AMR is mono at 8000 Hz by definition, whatever the fields say.
    if (Code == u"samr")
    {
        Channels = 1;
        Sampling_Rate = 8000;
    }
    if (Is_Wave)
        Wave_Codec_Set(static_cast<uint16_t>(Code_Value));
    else
        Codec_Set(Code, Code == u"mp4a");
    if (Code == u"raw ")
        Stream_Field_Set(Pos, Audio_Codec, u"PCM", Replace);

    // With a WAVE tag the format comes from the stream, where Wave_Codec_Set has just put it, so
    // this can't move up. Otherwise the table is asked, because Codec_Set leaves the format of
    // mp4a alone.
    const Text_String Format = Is_Wave ? Stream_Field_Get(Pos, Audio_Format) : Table_Format(Stream_Kind::Audio, Code);
    auto Hint = Is_Wave ? Text_String::Number_Make(static_cast<uint16_t>(Code_Value), 16) : Code;
    // The code lpcm alone doesn't tell the byte order or sign. Flags of 12 with 16 bits turn the
    // hint into "sowt", a code that does.
    if (Code == u"lpcm" && Format_Flags)
        Hint = Lpcm_Code(*Format_Flags, Resolution);
    if (Format == u"PCM" || Format == u"PCM ")
        File_Pcm::Stream_Describe(*this, Hint, Pos);
    else if (Format == u"ADPCM")
        Adpcm_Describe(*this, Hint, Pos);
    else if (Format == u"AMR")
        File_Amr::Stream_Describe(*this, Hint, Pos);
    else if (Format == u"MPEG Audio")
        Track_Parser_Set(Parser_Make(u"Mpega"));
    else if (Format == u"AC-3" || Format == u"E-AC-3" || Format == u"TrueHD")
        Frame_Parser_Set(std::make_unique<File_Ac3>()); // QuickTime has no box for it
    else if (Format == u"DTS" || Code.starts_with(u"dts"))
        Frame_Parser_Set(std::make_unique<File_Dts>());

    if (Channels)
        Stream_Field_Set(Pos, Audio_Channel_s_, Channels, Replace);
    // Has to follow the describing calls above: a resolution that they found is kept, and the
    // field of the entry only fills a gap.
    if (Resolution && Code != u"mp4a" && Format != u"TrueHD" && !Is_Wave &&
        Stream_Field_Get(Pos, Audio_Resolution).empty())
        Stream_Field_Set(Pos, Audio_Resolution, Resolution);
    Audio_Resolution_Tidy(*this, Pos);
    // Version 2 can hold any double. A NaN fails both comparisons, and the upper bound keeps the
    // cast defined.
    if (Sampling_Rate >= 1 && Sampling_Rate <= UINT32_MAX)
        Stream_Field_Set(Pos, Audio_SamplingRate, static_cast<uint32_t>(Sampling_Rate), Replace);
    if (Code == u"owma")
        Span_Skip();
}

/// The codec of the current Audio stream, by its format tag of WAVE.
void File_Mpeg4::Wave_Codec_Set(uint16_t Tag)
{
    const auto Text = Text_String::Number_Make(Tag, 16);
    // The tags are those of WAVE, so they are looked up in the Riff family instead of the Mpeg4
    // one.
    Codec_Id_Fill(Text, Stream_Current(), CodecID_Family::Riff);
    Field_Set(Generic_Field::Codec, Text, Replace);
    Field_Set(Generic_Field::Codec_CC, Text, Replace);
}

// ---- Text and timecode

void File_Mpeg4::Sample_Entry_Text()
{
    // The entry is counted before the kind is checked, so it uses up the list even if the stream
    // isn't Text.
    if (!Sample_Entry_Begin() || Stream_Current().Kind != Stream_Kind::Text)
        return;
    const auto Code = Text_String::FourCC_Make(static_cast<uint32_t>(Span_Code));
    Codec_Id_Fill(Code, Stream_Current(), CodecID_Family::Mpeg4);
    Field_Set(Generic_Field::Codec, Code, Replace);
}

void File_Mpeg4::Sample_Entry_TimeCode()
{
    if (!Sample_Entry_Begin())
        return;
    Buffer_Skip_Bytes(12); // reserved, data reference, reserved
    const auto Flags = Buffer_Read_Int32BE();
    uint32_t TimeScale = Buffer_Read_Int32BE();
    const auto Frame_Duration = Buffer_Read_Int32BE();
    Buffer_Skip_Bytes(2); // frames per second, reserved
    if (!Span_Is_Healthy())
        return;
    // Taken literally, 25 / 100 would be a quarter of a frame per second.
    if (TimeScale == 25 && Frame_Duration == 100)
        TimeScale = 2500; // written by some software for 25 frames per second

    auto& TimeCode = Track_Current();
    // If any track names this one as its timecode, only such tracks count. Without a reference,
    // all tracks that have a stream do.
    const bool Is_Referred =
        std::ranges::any_of(Tracks, [this](const auto& Track) { return Track.second.TimeCode_Track == Track_Id; });
    const Stream_Place* First = nullptr;
    for (const auto& [Id, Track] : Tracks)
    {
        if (Is_Referred ? Track.TimeCode_Track != Track_Id : Track.Stream.Kind == Stream_Kind::None)
            continue;
        // Later matches still get the delay settings, but only the first one can become the
        // target.
        if (!First)
            First = &Track.Stream;
        if (Track.Stream.Kind != Stream_Kind::Video)
            continue;
        const auto Setting_Add = [this, Pos = Track.Stream.Pos](std::u16string Name, bool Value) {
            Stream_Field_Set(Pos, Video_Delay_Settings, Name.append(Yes_No(Value)));
        };
        Setting_Add(u"DropFrame=", Flags & 1);
        Setting_Add(u"24HourMax=", Flags & 2);
        Setting_Add(u"IsVisual=", TimeCode.TimeCode_Visual);
    }
    // A track that already has a parser keeps it, so a further entry adds settings at most.
    if (!First || TimeCode.Parser)
        return;

    auto Parser = std::make_unique<File_Mpeg4_TimeCode>();
    // 30000 / 1001 gives 29.97; a frame duration of 0 gives a rate of 0 instead of a division by
    // zero.
    Parser->FrameRate = Frame_Duration ? static_cast<double>(TimeScale) / Frame_Duration : 0;
    Parser->NegativeTimes = Flags & 4;
    Parser->DropFrame = Flags & 1;
    // Replaces the Menu stream chosen by TimeCode_Media_Start: the timecode is reported with the
    // track that refers to it or, without one, for the whole file.
    TimeCode.Target = Is_Referred ? *First : Stream_Place{Stream_Kind::General, 0};
    Parser->StreamKind_Target = TimeCode.Target.Kind;
    Track_Parser_Set(std::move(Parser));
}

/// The tape or reel that the timecode comes from.
void File_Mpeg4::TimeCode_Name_Read()
{
    size_t Size = Buffer_Read_Int16BE();
    Buffer_Skip_Bytes(2); // language
    // A first byte below the space is no part of the name. With a size of 5 and the bytes 04
    // "A001", it is passed over and four characters remain.
    if (Size && Buffer_Peek_Int8() < ' ')
    {
        Buffer_Skip_Bytes(1);
        Size--;
    }
    const auto Name = Buffer_Read_Text_Local(Size);
    if (Span_Is_Healthy() && !Name.empty())
        Stream_Field_Set(General_OriginalSourceMedium, Name);
}
