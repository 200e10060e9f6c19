/*
 * Reads the header lists of an AVI and builds one stream record for each stream list. The movie
 * header gives a frame rate and a frame count, against which the length in a stream's header is
 * checked. The stream's format then chooses a handler by the type in that header, and the handler
 * creates the output stream and sets up a parser where it has one. All of them work on the record
 * added last, so a stream's header has to be read before its format, and its format before its
 * name.
 */
#include "KeruloLib/Container/Codec_Parser.h"
#include "KeruloLib/Dv/File_DvDif.h"
#include "KeruloLib/Framework/Nested_Analysis.h"
#include "KeruloLib/Riff_Mpeg4/File_Riff.h"

#include <algorithm>

namespace
{
constexpr uint64_t Type_Auds = Element_Code("auds").Value;
constexpr uint64_t Type_Iavs = Element_Code("iavs").Value;
constexpr uint64_t Type_Mids = Element_Code("mids").Value;
constexpr uint64_t Type_Txts = Element_Code("txts").Value;
constexpr uint64_t Type_Vids = Element_Code("vids").Value;

constexpr size_t Dv_Information_Size = 32;
}

void File_Riff::Avih_Read()
{
    const auto Frame_Microseconds = Buffer_Read_Int32LE();
    Buffer_Skip_Bytes(8); // byte rate, padding
    const auto Flags = Buffer_Read_Int32LE();
    const auto Total_Frames = Buffer_Read_Int32LE();
    if (!Span_Is_Healthy())
        return;

    constexpr uint32_t Has_Index = 0x10;
    if (Flags & Has_Index)
        Completeness.Last_Expect();
    Avih_Total_Frames = Total_Frames;
    // 40000 microseconds give 25 frames per second. With 0 the rate stays 0, which
    // Stream_Header_Read takes as unknown.
    if (Frame_Microseconds)
        Avih_Frame_Rate = 1000000.0 / Frame_Microseconds;
}

void File_Riff::Dmlh_Read()
{
    Dmlh_Total_Frames = Buffer_Read_Int32LE();
}

// ---- Streams

void File_Riff::Stream_List_Read()
{
    if (Stream_Records.size() >= Streams_Maximum)
    {
        // The list gets no record, so its chunks must not be read: Stream_Current would give them
        // the record of the stream before.
        Span_Skip();
        return;
    }
    Stream_Records.reserve(Streams_Maximum); // Movi_Stream may point to one
    // Added even if nothing in the list can be read later, since a record's place is the number
    // that the codes of its chunks carry.
    Stream_Records.emplace_back();
}

void File_Riff::Stream_Header_Read()
{
    const auto Stream_Type = Buffer_Read_Int32BE();
    Buffer_Skip_Bytes(16); // handler, flags, priority, language, initial frames
    const auto Scale = Buffer_Read_Int32LE();
    const auto Rate = Buffer_Read_Int32LE();
    const auto Start = Buffer_Read_Int32LE();
    const auto Length = Buffer_Read_Int32LE();

    auto& Stream = Stream_Current();
    Stream.Stream_Type = Stream_Type;
    Stream.Rate = Rate;
    Stream.Start = Start;
    Stream.Length = Length;
    if (Scale && Rate)
    {
        Stream.Frame_Rate = static_cast<float>(Rate) / static_cast<float>(Scale);
        // Some writers leave a length that has nothing to do with the file. That of the first part of a long one is all
        // that the movie header knows, so the length of the video counts too.
        const double Duration = Length * 1000.0 * Scale / Rate;
        // 1000 frames at 25 per second are 40000 ms, so lengths between 36000 and 44000 ms fit. A
        // rate of 0 spoils the division, but its test then refuses the result.
        const auto Fits = [Duration](double Frames, double Frame_Rate) {
            const double Expected = Frames * 1000 / Frame_Rate;
            return Frame_Rate > 0 && Duration > 0.9 * Expected && Duration < 1.1 * Expected;
        };
        // Kind is set once a format was read, so this finds only video streams listed earlier.
        const bool Fits_Other = std::ranges::any_of(Stream_Records, [&](const auto& Other) {
            return &Other != &Stream && Other.Kind == Stream_Kind::Video && Fits(Other.Length, Other.Frame_Rate);
        });
        // Without a frame count in the movie header no duration is kept. With a count but no rate
        // there is nothing to compare, and the length is believed.
        if (Avih_Total_Frames && (Avih_Frame_Rate <= 0 || Fits(Avih_Total_Frames, Avih_Frame_Rate) || Fits_Other))
            Stream.Duration = static_cast<uint64_t>(Duration + 0.5);
    }

    if (Span_Left() < 20)
        return;            // older headers end before the frame's rectangle
    Buffer_Skip_Bytes(12); // buffer size, quality, sample size
    const auto Left = Buffer_Read_Int16LE();
    const auto Top = Buffer_Read_Int16LE();
    const auto Right = Buffer_Read_Int16LE();
    const auto Bottom = Buffer_Read_Int16LE();
    // A rectangle with its sides swapped gives a negative size, which the tests in
    // Stream_Format_Dispatch pass over.
    Stream.Width = Right - Left;
    Stream.Height = Bottom - Top;
}

void File_Riff::Stream_Format_Dispatch()
{
    auto& Stream = Stream_Current();
    // A second format chunk in the same list would create a second output stream for one record.
    if (Stream.Kind != Stream_Kind::None)
        return;

    Stream_Place Place;
    switch (Stream.Stream_Type)
    {
    case Type_Auds:
        Place = Stream_Format_Audio();
        break;
    case Type_Iavs:
        Place = Stream_Format_DvInterleaved();
        break;
    case Type_Mids:
        Place = Stream_Format_Midi();
        break;
    case Type_Txts:
        Place = Stream_Format_Text();
        break;
    case Type_Vids:
        Place = Stream_Format_Video();
        break;
    default:
        break;
    }
    // Kind stays None, so a later format chunk may still describe the stream.
    if (!Place)
        return;

    Stream.Kind = Place.Kind;
    Stream.Pos = Place.Pos;
    if (Stream.Duration)
        Stream_Field_Set(Place, Generic_Field::Duration, Stream.Duration);
    if (Stream.Kind == Stream_Kind::Video && Stream.Frame_Rate > 0)
        Stream_Field_Set(Stream.Pos, Video_FrameRate, Stream.Frame_Rate);
    // For subtitles the rectangle of the stream's header wins over a size that the format gave.
    if (Stream.Kind == Stream_Kind::Text && Stream.Width > 0)
        Stream_Field_Set_Named(Place, u"Width", Stream.Width, Field_Write::Replace);
    if (Stream.Kind == Stream_Kind::Text && Stream.Height > 0)
        Stream_Field_Set_Named(Place, u"Height", Stream.Height, Field_Write::Replace);
}

void File_Riff::Stream_Parser_Set(std::unique_ptr<File__Analyze> Parser)
{
    auto& Stream = Stream_Current();
    Stream.Parser = std::move(Parser);
    // Taken from the record, which owns the parser now; the parameter is empty after the move.
    Subparser_Open(Stream.Parser.get(), Input_Size);
}

/// Type 1 of DV in AVI: the stream's data holds the audio too.
Stream_Place File_Riff::Stream_Format_DvInterleaved()
{
    Stream_Place Place;
    // The exact size is tested first, because the next test would accept it too and the bitmap
    // header would go unread.
    if (Span_Left() == Bitmap_Format::Size + Dv_Information_Size)
        Place = Stream_Format_Video(); // some writers put a bitmap header before the DV information
    else if (Span_Left() >= Dv_Information_Size)
        Place = Stream_Create(Stream_Kind::Video);
    else
        return Place;
    // Replaces the parser that Stream_Format_Video may have chosen.
    Stream_Parser_Set(std::make_unique<File_DvDif>());
    Stream_Current().Is_Dv = true;
    return Place;
}

Stream_Place File_Riff::Stream_Format_Video()
{
    const auto Header = Buffer_Read_Span(Bitmap_Format::Size_Read);
    if (!Span_Is_Healthy())
        return {};
    // A header that ends early is accepted. What is left behind a full one goes to the parser
    // below as the codec's own data.
    Buffer_Skip_Bytes(std::min(Span_Left(), Bitmap_Format::Size - Bitmap_Format::Size_Read));
    const auto Format = Bitmap_Format::Read(Header);
    Stream_Current().Compression = Format.Compression;
    const auto Codec = Format.Codec();
    const bool Is_Text = Codec == u"DXSB"; // subtitles drawn as pictures
    const auto Place = Stream_Create(Is_Text ? Stream_Kind::Text : Stream_Kind::Video);
    // The stream exists but has no parser, so Dv_Is_Possible lets frames in the movie data tell
    // what it is.
    if (Codec.empty())
        return Place;

    if (Is_Text)
        Stream_Field_Set(General_Format, u"DivX", Field_Write::Replace);
    Format.Describe(*this, Place);
    auto& Stream = Stream_Current();
    Stream.Parser = Bitmap_Parser_Make(*this, Place.Pos, Format, Buffer_Read_Span(Span_Left()), Input_Size);
    // Set only along with a parser; Movi_Chunk_At then judges the sizes of the stream's chunks
    // more strictly.
    Stream.Is_Dv = Stream.Parser && Format.Format() == u"DV";
    if (Stream.Parser && Format.Format() == u"MPEG-4 Visual")
        Stream.Parser->Finish_Held = true; // a chunk with two pictures may come late
    return Place;
}

Stream_Place File_Riff::Stream_Format_Midi()
{
    const auto Place = Stream_Create(Stream_Kind::Audio);
    Stream_Field_Set(Place.Pos, Audio_Format, u"MIDI");
    Stream_Field_Set(Place.Pos, Audio_Codec, u"Midi");
    return Place;
}

Stream_Place File_Riff::Stream_Format_Text()
{
    if (!Span_Left())
    {
        // The data tells what the subtitles are.
        Stream_Parser_Set(Parser_Make(u"OtherText"));
        return Stream_Create(Stream_Kind::Text);
    }
    // A format that isn't empty must have exactly this size, and its name is in the first 10
    // bytes.
    if (Span_Left() != 32)
    {
        Span_Mark_Broken();
        return {};
    }
    const auto Name = Buffer_Read_Text_Local(10);
    const auto Place = Stream_Create(Stream_Kind::Text);
    Stream_Field_Set(Place.Pos, Text_Format, Name);
    return Place;
}

void File_Riff::Stream_Name_Read()
{
    const auto& Stream = Stream_Current();
    // A name that comes before the format is dropped, as there is no output stream yet to hold it.
    if (Stream.Kind != Stream_Kind::None && Tag_Is_Wanted())
        Stream_Field_Set_Named({Stream.Kind, Stream.Pos}, u"Title", Buffer_Read_Text_Local(Span_Left()));
}

void File_Riff::Video_Properties_Read()
{
    Buffer_Skip_Bytes(20); // signal, refresh rate, size with blanking
    const auto Vertical = Buffer_Read_Int16LE();
    const auto Horizontal = Buffer_Read_Int16LE();
    // 9 and 16 give 1.78; without the double the division would be one of integers and give 1. A
    // vertical part of 0 leaves the aspect at 0.
    if (Span_Is_Healthy() && Vertical)
        Stream_Current().Display_Aspect = double{1} * Horizontal / Vertical;
}
