/*
 * Turns the description of a Matroska track, gathered in Entry, into a stream with its fields and
 * a parser for its codec. Track_Begin clears Entry, the elements read after it fill it, and
 * Track_Complete uses it up and keeps what later frames need in Tracks, by track number. The
 * codec's name then decides who reads the private data: a QuickTime, WAVE or bitmap header names
 * the real codec, and anything else is looked up in the Matroska table. Codecs with a bitmap
 * header get their parser from Bitmap_Parser_Make, the others from Track_Parser_Make.
 */
#include "KeruloLib/Audio/Aac/File_Aac.h"
#include "KeruloLib/Audio/Lossless/File_Flac.h"
#include "KeruloLib/Audio/Lossless/File_Wvpk.h"
#include "KeruloLib/Container/Codec_Parser.h"
#include "KeruloLib/Container/File_Mk.h"
#include "KeruloLib/Container/File_Ogg.h"
#include "KeruloLib/Container/File_Rm.h"
#include "KeruloLib/Container/Wave_Format.h"
#include "KeruloLib/Framework/Nested_Analysis.h"

#include <algorithm>
#include <utility>

namespace
{
constexpr size_t Tracks_Limit = 1000;
// Track_Complete tests this, so QuickTime_Code_Read may take bytes 4 to 7 without a test of its
// own.
constexpr size_t Sample_Description_Minimum = 8; ///< of QuickTime: its size and the codec's four characters
}

// Entry holds one track at a time, so one that is still open is completed before it is
// overwritten.
void File_Mk::Track_Begin()
{
    if (Entry_Open)
        Track_Complete();
    if (Clusters_Started || Tracks.size() >= Tracks_Limit)
    {
        Span_Skip(); // a copy
        return;
    }
    // The whole entry is reset, or a track without private data would inherit that of the track
    // before.
    Entry = {};
    Entry_Open = true;
}

/// What isn't written has its default.
void File_Mk::Audio_Begin()
{
    // These must be set before the elements inside are read, so that written values replace them.
    Entry.Channels = 1;
    Entry.Sampling_Rate = 8000;
}

/// Describes the track by its entry, makes the parser of its codec, and gives that the codec's data.
void File_Mk::Track_Complete()
{
    // Cleared first, so that Track_Begin doesn't complete the same entry again.
    Entry_Open = false;
    // The loss is only noted here. A track without a codec still gets its stream and fields, but
    // one without a number or type ends at the return below.
    if (Entry.Number == Unknown || !Entry.Type || Entry.Codec.empty())
        Completeness.Part_Lose(); // every track has them
    const auto Kind = Entry.Type == 1      ? Stream_Kind::Video
                      : Entry.Type == 2    ? Stream_Kind::Audio
                      : Entry.Type == 0x11 ? Stream_Kind::Text
                                           : Stream_Kind::None;
    // With a number that was seen before, the first track stays. Going on would overwrite its
    // record and leave its stream without one.
    if (Kind == Stream_Kind::None || Entry.Number == Unknown || Tracks.contains(Entry.Number))
        return;
    auto& Track = Tracks[Entry.Number];
    Track.Kind = Kind;
    Track.Pos = Stream_Create(Kind).Pos;
    Track.Uid = Entry.Uid;
    // Nanoseconds become milliseconds: 40,000,000 gives 40.
    Track.Frame_Times.Frame_Length = static_cast<double>(Entry.Default_Duration) / 1e6;
    Track.Compression = Entry.Compression;
    Track.Stripped_Header = std::move(Entry.Stripped_Header);

    const auto Set = [&](std::u16string_view Name, const Field_Value& Value) {
        Stream_Field_Set_Named({Kind, Track.Pos}, Name, Value, Field_Write::Replace);
    };
    Set(u"ID", Entry.Number);
    if (Entry.Uid)
        Set(u"UniqueID", Entry.Uid);
    if (!Entry.Name.empty())
        Set(u"Title", Entry.Name);
    // Matroska's default language is English. A language tag, when there is one, goes before both.
    if (Entry.Language.empty())
        Entry.Language = u"eng";
    Set(u"Language", Entry.Language_Tag.empty() ? Entry.Language : Entry.Language_Tag);
    if (Kind == Stream_Kind::Video)
    {
        if (Entry.Default_Duration)
        {
            // A duration of 41,708,333 ns gives 23.976024, which is set as 23.976; 40,000,000 ns
            // gives 25 and stays as it is.
            const double Rate = 1e9 / static_cast<double>(Entry.Default_Duration);
            Set(u"FrameRate", Rate >= 23.975 && Rate <= 23.977 ? 23.976 : Rate);
        }
        if (Entry.Width)
            Set(u"Width", Entry.Width);
        if (Entry.Height)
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
    // A view into Entry, not a copy, so it holds only until the next Track_Begin resets the entry.
    const std::span<const uint8_t> Private = Entry.Codec_Private;
    const bool Is_QuickTime = (Entry.Codec == u"V_QUICKTIME" && Kind == Stream_Kind::Video) ||
                              (Entry.Codec == u"A_QUICKTIME" && Kind == Stream_Kind::Audio);
    // A shorter description can't name a codec, and the track is then treated by its Matroska name
    // like the others.
    if (Is_QuickTime && Private.size() >= Sample_Description_Minimum)
    {
        QuickTime_Code_Read(Track, Private);
        return;
    }
    Codec_Id_Fill(Entry.Codec, {Kind, Track.Pos}, CodecID_Family::Matroska);
    if (Entry.Codec == u"A_MS/ACM" && Kind == Stream_Kind::Audio)
        Wave_Format_Read(Track, Private);
    else if (Entry.Codec == u"V_MS/VFW/FOURCC" && Kind == Stream_Kind::Video)
        Bitmap_Format_Read(Track, Private);
    else
    {
        if (const auto Codec = Generic_Field_Index(Kind, Generic_Field::Codec); Codec.Kind != Stream_Kind::None)
            Stream_Field_Set(Track.Pos, Codec, Entry.Codec);
        if (Entry.Codec == u"V_UNCOMPRESSED" && Kind == Stream_Kind::Video)
            Colour_Space_Describe(Track.Pos);
        // The parser is made before the private data is given to it, and both come before the
        // first frame, which may need that configuration.
        Track_Parser_Make(Track,
            Library_Settings::Get().CodecID_Table_Lookup(Kind, CodecID_Family::Matroska, Entry.Codec, 1), Entry.Codec);
        if (!Private.empty())
            Subparser_Feed_Buffer(Track.Parser.get(), Private.data(), Private.size());
    }
}

/// Uncompressed video is RGB, unless its colour space is a code that Windows has for another format.
void File_Mk::Colour_Space_Describe(size_t Pos)
{
    const auto& Format =
        Library_Settings::Get().CodecID_Table_Lookup(Stream_Kind::Video, CodecID_Family::Riff, Entry.Colour_Space, 1);
    if (Format.empty())
        return;
    Stream_Field_Set(Pos, Video_Format, Format, Field_Write::Replace);
    Stream_Field_Set(Pos, Video_Codec, Entry.Colour_Space, Field_Write::Replace);
}

/// The sample description of a QuickTime file, which names the codec.
void File_Mk::QuickTime_Code_Read(Mk_Track& Track, std::span<const uint8_t> Bytes)
{
    // The size fills bytes 0 to 3 and the code bytes 4 to 7, first character highest.
    const auto Value = static_cast<uint32_t>(Integer_BE<4>(&Bytes[4]));
    auto Code = Text_String::FourCC_Make(Value);
    auto Family = CodecID_Family::Mpeg4;
    if (Track.Kind == Stream_Kind::Audio && Code.starts_with(u"ms"))
    {
        // The bytes 6D 73 00 55 are "ms" and a tag; the cast keeps 0x0055, which is then looked up
        // among the RIFF codes.
        Code = Text_String::Number_Make(static_cast<uint16_t>(Value), 16); // a format tag of WAVE
        Family = CodecID_Family::Riff;
    }
    Codec_Id_Fill(Code, {Track.Kind, Track.Pos}, Family);
    Stream_Field_Set({Track.Kind, Track.Pos}, Generic_Field::Codec, Code);
    Track_Parser_Make(Track, Library_Settings::Get().CodecID_Table_Lookup(Track.Kind, Family, Code, 1), Code);
}

/// The header of a WAVE format, which Windows' codecs have.
void File_Mk::Wave_Format_Read(Mk_Track& Track, std::span<const uint8_t> Bytes)
{
    if (Bytes.size() < Wave_Format::Size)
        return;
    const auto Wave = Wave_Format::Read(Bytes);
    Wave.Describe(*this, Track.Pos);
    Track.Bytes_Per_Second = Wave.Bytes_Per_Second;
    if (Wave.Tag == Wave_Format::Tag_Extensible && Bytes.size() > Wave_Format::Size + 2)
    {
        // The extension has to be read first, because the parser is chosen by the format field
        // that the stream has afterwards.
        WaveFormat_Extensible_Read(*this, Bytes.subspan(Wave_Format::Size + 2), Track.Pos);
        Track_Parser_Make(Track, Stream_Field_Get(Track.Pos, Audio_Format), Wave.Codec());
    }
    else
        Track_Parser_Make(Track, Wave.Format(), Wave.Codec());
}

/// The bitmap header of Windows' video codecs, then the codec's own data.
void File_Mk::Bitmap_Format_Read(Mk_Track& Track, std::span<const uint8_t> Bytes)
{
    if (Bytes.size() < Bitmap_Format::Size_Read)
        return;
    const auto Format = Bitmap_Format::Read(Bytes);
    if (Format.Codec().empty())
        return;
    Format.Describe(*this, {Stream_Kind::Video, Track.Pos});
    // The header may be accepted with fewer bytes than its full size. The minimum keeps the start
    // within the data, as subspan requires, and leaves an empty rest.
    Track.Parser = Bitmap_Parser_Make(
        *this, Track.Pos, Format, Bytes.subspan(std::min(Bytes.size(), Bitmap_Format::Size)), Input_Size);
}

// The codec's name is tested before the format. A_AAC alone brings its configuration in the
// private data, while names such as A_AAC/MPEG4/LC hold the profile themselves and are passed on
// as a hint.
void File_Mk::Track_Parser_Make(Mk_Track& Track, const Text_String& Format, const Text_String& Codec)
{
    std::unique_ptr<File__Analyze> Parser;
    if (Codec.starts_with(u"V_REAL/"))
        Parser = std::make_unique<File_Rm>(File_Rm::Content::Video_Header);
    else if (Codec.starts_with(u"A_REAL/"))
        Parser = std::make_unique<File_Rm>(File_Rm::Content::Audio_Header);
    else if (Codec == u"A_AAC")
        Parser = Parser_Make(u"Mpeg4_AudioSpecificConfig");
    else if (Codec.starts_with(u"A_AAC/"))
    {
        auto Aac = std::make_unique<File_Aac>();
        Aac->Codec_Hint = Codec;
        Parser = std::move(Aac);
    }
    else if (Format == u"Theora" || Format == u"Vorbis")
        Parser = Parser_Make(u"Ogg_Laced");
    else if (Format == u"WavPack")
    {
        auto Wvpk = std::make_unique<File_Wvpk>();
        Wvpk->Block_From_Container = true;
        Parser = std::move(Wvpk);
    }
    else
        Parser = Codec_Parser_Make(*this, {Track.Kind, Track.Pos}, Format, Codec);
    if (Parser && Format == u"AVC")
        Parser->Sync_Required = false; // a configuration record comes first
    // The track owns the parser from here on. Options such as Sync_Required are set above, before
    // it is opened.
    Track.Parser = std::move(Parser);
    Subparser_Open(Track.Parser.get(), Input_Size);
}
