/*
 * Creates the report's streams and their parsers from the header and completes them when reading
 * is over. The header objects each fill the Stream of their number, whichever comes first;
 * Stream_Properties_Read alone decides the kind and makes a parser from the format.
 * Streams_Conclude then writes what was gathered: the container's values first, the parser's
 * findings after them, and at last the few fields where the container has the final say. That
 * order matters, since most of these writes replace what stands there.
 */
#include "KeruloLib/Container/Codec_Parser.h"
#include "KeruloLib/Container/File_Wm.h"
#include "KeruloLib/Container/Wave_Format.h"
#include "KeruloLib/Dv/Dv_Tracks.h"
#include "KeruloLib/Framework/Muxed_Streams.h"
#include "KeruloLib/Framework/Nested_Analysis.h"

#include <algorithm>
#include <cmath>

namespace
{
// High halves of GUIDs; the low halves aren't compared.
constexpr uint64_t Type_Audio = 0x11CF5B4DF8699E40;
constexpr uint64_t Type_Video = 0x11CF5B4DBC19EFC0;
constexpr uint64_t Type_Jfif = 0x11CF5B4EB61BE100;
constexpr uint64_t Type_Degradable_Jpeg = 0x11CFE41535907DE0;
constexpr uint64_t Object_Stream_Properties = 0x11CFA9B7B7DC0791;
// A GUID of 16 bytes and a size of 8.
constexpr size_t Object_Header_Size = 24;

constexpr auto Replace = Field_Write::Replace;
}

// ---- The header

void File_Wm::Stream_Properties_Read()
{
    const auto Type = Buffer_Read_Guid().High;
    Buffer_Skip_Bytes(24); // error correction, time offset
    const auto Format_Size = Buffer_Read_Int32LE();
    Buffer_Skip_Bytes(4); // size of the error correction data
    const auto Flags = Buffer_Read_Int16LE();
    Buffer_Skip_Bytes(4); // reserved
    if (!Span_Is_Healthy() || !Header_Is_Wanted())
        return;

    // The low seven bits are the number, the top bit marks encryption: 0x8002 is stream 2,
    // encrypted. The entry may already hold values from other objects, which stay.
    auto& Described = Stream_Numbered(Flags);
    if (Flags & 0x8000)
        Described.Items[u"Encryption"] = u"Encrypted";
    Described.Items[u"ID"] = Text_String::Number_Make(Flags & 0x7F);
    Described.Parser = nullptr;
    Stream_Place Place;
    {
        // Keeps the lengths inside the format from reaching into the error correction data behind
        // it.
        const Span_Narrow Format(*this, Format_Size);
        switch (Type)
        {
        case Type_Audio:
            Place = Audio_Format_Read(Described);
            break;
        case Type_Video:
            Place = Video_Format_Read(Described);
            break;
        case Type_Jfif:
        case Type_Degradable_Jpeg:
            Place = Image_Format_Read();
            break;
        default:
            break;
        }
    }
    Described.Kind = Place.Kind;
    Described.Pos = Place.Pos;
}

Stream_Place File_Wm::Audio_Format_Read(Stream& Described)
{
    const auto Wave = Wave_Format::Read(Buffer_Read_Span(Wave_Format::Size));
    if (!Span_Is_Healthy())
        return {};
    const auto Place = Stream_Create(Stream_Kind::Audio);
    const auto Pos = Place.Pos;
    Wave.Describe(*this, Pos);
    // The declared size is cut to what is left, as it comes from the file.
    auto Extension = Buffer_Read_Span(std::min<size_t>(Buffer_Read_Int16LE(), Span_Left()));
    auto Format = Wave.Format();
    if (Wave.Tag == Wave_Format::Tag_Extensible)
    {
        // The tag says nothing of the codec here. The real format is in the extension; this call
        // fills the field, which is read back below. What stands behind the fixed part is left as
        // the codec's own configuration.
        WaveFormat_Extensible_Read(*this, Extension, Pos);
        // A short extension becomes an empty one, as a subspan must not start beyond the end.
        Extension = Extension.subspan(std::min(Wave_Format::Extensible_Size, Extension.size()));
        Format = Stream_Field_Get(Pos, Audio_Format);
    }
    else if (Format == u"AMR" && Extension.size() >= 4)
        Stream_Field_Set(Pos, Audio_BitRate_Mode, Extension[0] & 2 ? u"VBR" : u"CBR");
    Described.Parser = Codec_Parser_Make(*this, Place, Format, Wave.Codec());
    // The extension is the decoder configuration and tells what is needed, so it is parsed at once
    // and takes the place of the parser made above, which no payload has reached yet.
    if (Format == u"AAC" && !Extension.empty())
    {
        Described.Parser = Parser_Make(u"Mpeg4_AudioSpecificConfig");
        Subparser_Open(Described.Parser.get(), Input_Size);
        Subparser_Feed_Buffer(Described.Parser.get(), Extension.data(), Extension.size());
        return Place;
    }
    if (!Described.Parser)
        return Place;
    if (Format == u"MPEG Audio")
        Described.Parser->Frame_Count_Limit = 8;
    // Held until Parser_Conclude lets go of it, when the packets are over.
    Described.Parser->Finish_Held = true;
    Subparser_Open(Described.Parser.get(), Input_Size);
    return Place;
}

Stream_Place File_Wm::Video_Format_Read(Stream& Described)
{
    // Width, height and a reserved byte.
    Buffer_Skip_Bytes(9);
    const size_t Size = Buffer_Read_Int16LE();
    const auto Header = Buffer_Read_Span(std::min(Size, Span_Left()));
    if (!Span_Is_Healthy() || Header.size() < Bitmap_Format::Size_Read)
        return {};
    const auto Bitmap = Bitmap_Format::Read(Header);
    const auto Place = Stream_Create(Stream_Kind::Video);
    const auto Codec = Bitmap.Codec();
    // The stream is still counted, but has no description and no parser.
    if (Codec.empty())
        return Place;
    Bitmap.Describe(*this, Place);
    // One such stream is enough for the whole file: Data_Read then looks for audio in streams that
    // don't say what they are.
    Has_Dvr_Video |= Codec == u"DVR ";
    // What follows the fixed bitmap header is the codec's configuration. A header may be long
    // enough to read yet shorter than the full structure, hence the minimum.
    Described.Parser = Bitmap_Parser_Make(
        *this, Place.Pos, Bitmap, Header.subspan(std::min(Header.size(), Bitmap_Format::Size)), Input_Size);
    return Place;
}

Stream_Place File_Wm::Image_Format_Read()
{
    const auto Width = Buffer_Read_Int32LE();
    const auto Height = Buffer_Read_Int32LE();
    if (!Span_Is_Healthy())
        return {};
    const auto Place = Stream_Create(Stream_Kind::Image);
    Stream_Field_Set(Place.Pos, Image_Format, u"M-JPEG");
    Stream_Field_Set(Place.Pos, Image_Codec, u"JPEG");
    Stream_Field_Set(Place.Pos, Image_Width, Width);
    Stream_Field_Set(Place.Pos, Image_Height, Height);
    return Place;
}

void File_Wm::Extended_Stream_Properties_Read()
{
    Buffer_Skip_Bytes(16); // start and end
    const auto Bit_Rate = Buffer_Read_Int32LE();
    Buffer_Skip_Bytes(28); // buffers, largest object, flags
    const auto Number = Buffer_Read_Int16LE();
    const auto Language = Buffer_Read_Int16LE();
    const auto Frame_Duration = Buffer_Read_Int64LE();
    auto Names = Buffer_Read_Int16LE();
    auto Systems = Buffer_Read_Int16LE();
    // Checked before the stream is looked up, so that a broken object creates no entry.
    if (!Span_Is_Healthy())
        return;

    auto& Described = Stream_Numbered(Number);
    // Overwrites the rate from the bit rate object, which in turn just fills a gap; this one wins
    // in either order.
    Described.Bit_Rate = Bit_Rate;
    Described.Language = Language;
    Described.Frame_Duration = Frame_Duration;
    // The names are passed over: a language, a length and the text for each.
    for (; Names && Span_Left(); Names--)
    {
        Buffer_Skip_Bytes(2);
        Buffer_Skip_Bytes(Buffer_Read_Int16LE());
    }
    // The list must match the payloads one to one and in order, so an earlier one isn't added to.
    Described.Extension_Systems.clear();
    for (; Systems && Span_Left(); Systems--)
    {
        Described.Extension_Systems.push_back(Buffer_Read_Guid().High);
        Buffer_Skip_Bytes(2);
        Buffer_Skip_Bytes(Buffer_Read_Int32LE());
    }

    // Streams that old players shouldn't see stand here.
    if (Span_Left() < Object_Header_Size)
        return;
    // Taken before the GUID is read, because the size of an object includes its own 24 bytes: with
    // 124 left, the size must say 124.
    const uint64_t Left = Span_Left();
    const auto Code = Buffer_Read_Guid().High;
    if (Buffer_Read_Int64LE() == Left && Code == Object_Stream_Properties)
        Stream_Properties_Read();
}

void File_Wm::Stream_Bit_Rates_Read()
{
    // An entry has six bytes: the number of the stream and its rate.
    for (auto Count = Buffer_Read_Int16LE(); Count && Span_Left() >= 6; Count--)
    {
        auto& Described = Stream_Numbered(Buffer_Read_Int16LE());
        const auto Bit_Rate = Buffer_Read_Int32LE();
        if (!Described.Bit_Rate)
            Described.Bit_Rate = Bit_Rate;
    }
}

void File_Wm::Languages_Read()
{
    // Streams refer to a language by its place, so empty names are kept in the list as well.
    Languages.clear();
    for (auto Count = Buffer_Read_Int16LE(); Count && Span_Left(); Count--)
        Languages.push_back(Text_Read(Buffer_Read_Int8()));
}

void File_Wm::Codecs_Read()
{
    Buffer_Skip_Bytes(16);
    Codecs.clear();
    for (auto Count = Buffer_Read_Int32LE(); Count && Span_Left(); Count--)
    {
        const auto Type = Buffer_Read_Int16LE();
        // These sizes count characters of two bytes, unlike those of the languages.
        auto Name = Text_Read(size_t{Buffer_Read_Int16LE()} * 2);
        const auto Description = Text_Read(size_t{Buffer_Read_Int16LE()} * 2);
        Buffer_Skip_Bytes(Buffer_Read_Int16LE());
        if (!Span_Is_Healthy())
            return;
        // "A" and "B" become "A - B"; without a description the name stands alone.
        if (!Description.empty())
            Name.append(u" - ").append(Description);
        Codecs.emplace_back(Type, std::move(Name));
    }
}

// ---- The end

void File_Wm::Streams_Conclude()
{
    // Comes before the counts below, as concluding a stream can still create one.
    for (auto& [Number, Concluded] : Streams)
        Stream_Conclude(Concluded);
    if (!Stream_Count_Query(Stream_Kind::Video) && !Stream_Count_Query(Stream_Kind::Image))
        Stream_Field_Set(General_InternetMediaType, u"audio/x-ms-wma", Replace);

    // Many encoders write the sum of the streams for it, which leaves out the packets around them.
    const auto Duration = Stream_Field_Get(0, General_Duration).UInt64_Parse();
    const auto Maximum = Stream_Field_Get(0, General_OverallBitRate_Maximum).UInt64_Parse();
    // A maximum below the average of the whole file can't be right. 1000000 bytes in 10000 ms are
    // 800000 bits per second, so 750000 would be erased. The duration is tested first, as it is
    // the divisor.
    if (Duration && Input_Size != Unknown && Maximum < Input_Size * 8000 / Duration)
        Stream_Field_Erase(0, General_OverallBitRate_Maximum);
}

void File_Wm::Stream_Conclude(Stream& Concluded)
{
    // Meets the streams that got their parser in Data_Read, without a format in the header.
    if (Concluded.Kind == Stream_Kind::None && Concluded.Parser &&
        Concluded.Parser->Stream_Count_Query(Stream_Kind::Audio))
    {
        Concluded.Kind = Stream_Kind::Audio;
        Concluded.Pos = Stream_Create(Stream_Kind::Audio).Pos;
    }
    const auto Kind = Concluded.Kind;
    const auto Pos = Concluded.Pos;
    // Nothing was created for it, so there is no place to write to.
    if (Kind == Stream_Kind::None)
        return;
    const auto Set = [&](std::u16string_view Name, const Field_Value& Value) {
        Stream_Field_Set_Named({Kind, Pos}, Name, Value, Replace);
    };

    for (const auto& [Name, Value] : Concluded.Tags)
        Stream_Tag_Set({Kind, Pos}, Name, Value, Replace);
    for (const auto& [Name, Value] : Concluded.Items)
        Set(Name, Value);
    // The codec list numbers video 1 and audio 2. 0 stands for the other kinds and matches no
    // entry.
    const uint16_t Codec_Type = Kind == Stream_Kind::Video ? 1 : Kind == Stream_Kind::Audio ? 2 : 0;
    // The entries don't name a stream, so all streams of a kind get the same text; with several
    // entries the last one stays.
    for (const auto& [Type, Name] : Codecs)
        if (Codec_Type && Type == Codec_Type)
        {
            Set(u"CodecID_Description", Name);
            Set(u"Codec_Description", Name);
        }
    Duration_Conclude(Concluded);
    if (Kind == Stream_Kind::Video)
        Frame_Rate_Conclude(Concluded);
    if (Concluded.Bit_Rate)
        Set(u"BitRate", Concluded.Bit_Rate);
    // Language starts as UINT16_MAX, beyond any list, so a stream without one falls back on the
    // tag of the whole file.
    if (const auto& Language = Concluded.Language < Languages.size() ? Languages[Concluded.Language] : Language_Tag;
        !Language.empty())
        Set(u"Language", Language);
    // After the values of the container, so that the parser meets them when it is merged.
    if (Concluded.Parser)
        Parser_Conclude(Concluded);

    if (Kind == Stream_Kind::Video)
    {
        // A delay set by now is kept as the original one before the container's delay takes its
        // field below.
        const Text_String Delay = Stream_Field_Get(Pos, Video_Delay);
        const Text_String Delay_Settings = Stream_Field_Get(Pos, Video_Delay_Settings);
        if (!Delay.empty())
            Stream_Field_Set(Pos, Video_Delay_Original, Delay);
        if (!Delay_Settings.empty())
            Stream_Field_Set(Pos, Video_Delay_Original_Settings, Delay_Settings);
    }
    // With no time from the payload extensions, an empty text replaces the delay just moved.
    Set(u"Delay", Concluded.Delay ? Text_String::Number_Make(*Concluded.Delay) : Text_String());
    Set(u"Delay_Settings", u"");
}

/// A stream whose end wasn't read lasts as long as the file, and so does one that was cut short, if its header knows.
void File_Wm::Duration_Conclude(Stream& Concluded)
{
    const auto& Known = Stream_Field_Get(0, General_Duration);
    // From units of 100 ns to milliseconds: 400000 becomes 40.
    Concluded.Times.Frame_Length = static_cast<double>(Concluded.Frame_Duration) / 10000;
    // The times reach the end of a stream if everything was read. In a file that was cut they
    // would be too short, so the duration of the header is preferred when there is one.
    const bool Is_Read =
        Library_Settings::Get().ParseSpeed_Read() >= 1 && (Known.empty() || !Completeness.Is_Cut(Input_Size));
    const double Length = Is_Read ? Concluded.Times.Length() : 0;
    const double Doubt = Concluded.Kind == Stream_Kind::Audio ? Concluded.Times.Doubt() : 0;
    // Must be shorter by more than the doubt: 9990 with a doubt of 20 isn't below 10000, so the
    // known duration stays.
    const bool Is_Shorter = Length > 0 && (Known.empty() || Length + Doubt < Known.Float64_Parse());
    Stream_Field_Set({Concluded.Kind, Concluded.Pos}, Generic_Field::Duration,
        Is_Shorter ? Text_String::Number_Make(Length, 0) : Known, Replace);
}

/// By the steps between the times of presentation, which count whole milliseconds.
void File_Wm::Frame_Rate_Conclude(const Stream& Concluded)
{
    // A length met this often belongs to the rhythm of the stream; one met at least Count_Seen
    // times is enough to cast doubt on it.
    constexpr uint32_t Count_Usual = 30;
    constexpr uint32_t Count_Seen = 5;
    const auto Pos = Concluded.Pos;
    // 400000 gives 25 frames per second; 0 means that the header doesn't tell.
    const float Nominal =
        Concluded.Frame_Duration ? static_cast<float>(10000000.0 / static_cast<double>(Concluded.Frame_Duration)) : 0;
    uint64_t Steps = 0;
    uint64_t Time = 0;
    size_t Lengths_Usual = 0;
    size_t Lengths_Seen = 0;
    for (const auto& [Length, Count] : Concluded.Step_Counts)
    {
        Lengths_Seen += Count >= Count_Seen;
        if (Count < Count_Usual)
            continue;
        Lengths_Usual++;
        Steps += Count;
        Time += uint64_t{Length} * Count;
    }

    // Up to two lengths are normal for a constant rate, because of the rounding to milliseconds.
    // 200 steps of 33 and 100 of 34 are 300 steps in 10000 ms: 30 frames per second. More than two
    // usual lengths mean a variable rate.
    if (Lengths_Usual > 2)
        Stream_Field_Set(Pos, Video_FrameRate_Mode, u"VFR");
    else if (!Lengths_Usual || Lengths_Seen > Lengths_Usual)
    {
        // No length was usual, or some were met often enough to blur the result. The rate of the
        // header then stands as the rate itself, not as the nominal one beside a measured one.
        if (Nominal > 0)
            Stream_Field_Set(Pos, Video_FrameRate, Nominal, Replace);
        return;
    }
    else if (Time > Steps)
        Stream_Field_Set(
            Pos, Video_FrameRate, 1000.0 * static_cast<double>(Steps) / static_cast<double>(Time), Replace);
    if (Nominal > 0)
        Stream_Field_Set(Pos, Video_FrameRate_Nominal, Nominal, Replace);
}

void File_Wm::Parser_Conclude(Stream& Concluded)
{
    const auto Pos = Concluded.Pos;
    auto& Parser = *Concluded.Parser;
    const bool Is_Video = Concluded.Kind == Stream_Kind::Video;
    // A copy, taken before the merge can change the field. It is put back at the end if it merely
    // extends what the parser found, as "MP@ML" does "MP".
    const Text_String Profile = Is_Video ? Stream_Field_Get(Pos, Video_Format_Profile) : u"";
    // Has to be released before finishing, as it was set when the parser was opened.
    Parser.Finish_Held = false;
    Parser.Parse_Finish();
    // The container's size and ratios make way for those of the video itself.
    if (Is_Video && Parser.Stream_Field_Get(0, Video_Format) == u"MPEG Video")
        for (const auto Field : {Video_Width, Video_Height, Video_PixelAspectRatio, Video_DisplayAspectRatio})
            Stream_Field_Erase(Pos, Field);
    Subparser_Stream_Merge(&Parser, {Concluded.Kind, Pos});
    if (Is_Video)
    {
        Dv_Length_Set(*this, Pos, &Parser, Tape_Last_Begin(Concluded));
        Muxed_Streams_Merge(*this, Parser, Pos);
    }
    if (Concluded.Kind == Stream_Kind::Audio)
        Audio_Resolution_Tidy(*this, Pos);
    // That of the header may say more.
    if (!Profile.empty() && Profile.starts_with(Stream_Field_Get(Pos, Video_Format_Profile)))
        Stream_Field_Set(Pos, Video_Format_Profile, Profile, Replace);
}

/// The header tells how long the longest stream is, which counts for a tape when its end is lost.
double File_Wm::Tape_Last_Begin(const Stream& Tape) const
{
    const double Duration = Stream_Field_Get(0, General_Duration).Float64_Parse();
    // 0 means no estimate: either the stream had no time, or its end was read, with no unreadable
    // packet after its last payload and no cut.
    if (!Tape.Time_First || (Packet_Unread <= Tape.Packet_Last && !Completeness.Is_Cut(Input_Size)))
        return 0;
    // Times include the preroll, the duration doesn't. With a duration of 10000, a preroll and
    // first time of 3000 and frames of 0.04 s, the last one begins at 9.96 s.
    return (Duration + Preroll - *Tape.Time_First) / 1000 - Tape.Parser->Frame_Seconds();
}
