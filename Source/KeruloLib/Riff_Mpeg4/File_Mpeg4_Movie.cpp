/*
 * Reads the frame of a movie: file type, movie and track headers, edit lists and handlers, besides
 * lone images and compressed headers. Track_Start begins each track under a provisional ID,
 * Track_Header_Read moves its record to the real one, and the handler creates the stream, for
 * which earlier fields wait. The media header has to come before the handler, because
 * Stream_Select copies its time scale into the track. A compressed header is inflated and given to
 * a second parser, whose streams and tracks are then taken over.
 */
#include "KeruloLib/Framework/Nested_Analysis.h"
#include "KeruloLib/Riff_Mpeg4/File_Mpeg4.h"
#include "KeruloLib/Riff_Mpeg4/Mpeg4_Text.h"

#include <cmath>

#include <zlib.h>

namespace
{
// Takes the place of the vendor once two tracks name different ones.
constexpr uint32_t Vendor_Several = static_cast<uint32_t>(-1);
constexpr size_t Tracks_Limit = 1000;
constexpr uint64_t Table_Size_Limit = 0x1000000; ///< tables of long movies go beyond a megabyte
// From this size on, Jpeg2000_Codestream_Read no longer waits for more data.
constexpr size_t Codestream_Headers_Limit = 512 * 1024;
}

void File_Mpeg4::File_Type_Read()
{
    if (Is_Accepted())
        return; // a second one, or the second time
    std::vector<uint32_t> Brands = {Buffer_Read_Int32BE()};
    Buffer_Skip_Bytes(4); // minor version
    while (Span_Left())
        Brands.push_back(Buffer_Read_Int32BE());
    if (!Span_Is_Healthy())
        return;

    Format_Accept(u"MPEG-4");
    // The shift drops the last character: 3gp5 is 0x33677035 and becomes 0x336770. A match
    // anywhere in the list is enough, not just in the major brand.
    Is_3gpp = std::ranges::any_of(Brands, [](uint32_t Brand) { return Brand >> 8 == 0x336770; }); // "3gp"
    if (std::ranges::count(Brands, Element_Code("caqv").Value))
        Stream_Field_Set(General_Encoded_Application, u"Casio Digital Camera");
    const auto Brand = Text_String::FourCC_Make(Brands[0]);
    Codec_Id_Fill(Brand, {Stream_Kind::General, 0}, CodecID_Family::Mpeg4);
    if (Stream_Field_Get(General_Format) == Brand)
        Stream_Field_Set(General_Format, u"MPEG-4", Field_Write::Replace); // one of the many without a row
}

/// An image alone, without a movie around it.
void File_Mpeg4::Image_Data_Read()
{
    Format_Accept(u"MPEG-4");
    Codec_Id_Fill(u"QTI", {Stream_Kind::General, 0}, CodecID_Family::Mpeg4);
}

/// Its headers tell all; the picture behind them may be larger than what is kept.
void File_Mpeg4::Jpeg2000_Codestream_Read()
{
    const auto Parser = Parser_Make(u"Jpeg");
    if (!Parser)
        return;
    const size_t Codestream_Size = Span_Left();
    Subparser_Open(Parser.get(), Input_Size);
    Subparser_Feed_Rest(Parser.get());
    // The parser is local and ends with this call, so waiting means that a new one starts over
    // with more data. At the limit the headers found so far have to do.
    if (!Parser->Is_Finished() && !Span_Is_Complete() && Codestream_Size < Codestream_Headers_Limit)
    {
        Span_Wait_More();
        return;
    }
    Parse_Accept();
    Stream_Field_Set(General_Format, u"JPEG 2000", Field_Write::Replace);
    Stream_Field_Set(General_Format_Profile, u"MPEG-4");
    Parser->Parse_Finish();
    Subparser_Streams_Merge(Parser.get());
}

void File_Mpeg4::Package_Read()
{
    Format_Accept(u"MPEG-4");
    Codec_Id_Fill(u"QTCA", {Stream_Kind::General, 0}, CodecID_Family::Mpeg4);
}

// ---- The movie

void File_Mpeg4::Movie_Start()
{
    Format_Accept(u"QuickTime");
    // Tracks from a compressed header count as well, since Inflated_Movie_Read moves them here.
    if (!Tracks.empty())
        Span_Skip(); // a second one, or the second time
    else
        Pending_Limit = Table_Size_Limit;
}

// Has to be read before the compressed data, which is ignored unless this says zlib.
void File_Mpeg4::Movie_Compression_Read()
{
    Movie_Compression = Buffer_Read_Int32BE();
}

void File_Mpeg4::Compressed_Movie_Read()
{
    constexpr uint64_t Inflation_Limit = 1032;   // what deflate can gain at most
    constexpr uint64_t Size_Charged = 0x1000000; // at least: a file has one such header, or two

    const uint64_t Size = Buffer_Read_Int32BE();
    const auto Source = Buffer_Read_Span(Span_Left());
    // The declared size is checked before memory is taken for it. With 1000 bytes of source, the
    // division lets up to 1033031 through. Header_Inflated stops a compressed header inside
    // another one.
    if (!Span_Is_Healthy() || Header_Inflated || Movie_Compression != Element_Code("zlib").Value ||
        Size > Inflation_Left || Size / Inflation_Limit > Source.size())
        return;

    // Charged before inflating, so failed attempts count too. With 20 MiB left, a header of 1000
    // bytes costs 16 MiB and leaves 4; the inner minimum keeps the unsigned difference from
    // wrapping when less than the charge is left.
    Inflation_Left -= std::min(Inflation_Left, std::max(Size, Size_Charged));
    std::vector<uint8_t> Inflated(Size);
    // In: the room in the buffer; out: the length really written, which may be smaller than
    // declared. Data that needs more room makes uncompress fail, and nothing is read.
    uLongf Inflated_Size = Size;
    if (uncompress(Inflated.data(), &Inflated_Size, Source.data(), Source.size()) == Z_OK)
        Inflated_Movie_Read(Inflated.data(), Inflated_Size);
}

/// The header is read by a parser of its own, which hands over all it found.
void File_Mpeg4::Inflated_Movie_Read(const uint8_t* Data, size_t Size)
{
    File_Mpeg4 Reader;
    // Set before any data is fed, so that this parser refuses to inflate again.
    Reader.Header_Inflated = true;
    Reader.Media_File_Size = Input_Size;
    Subparser_Open(&Reader, Size);
    Reader.Parse_Accept();
    Reader.Input_Feed(Data, Size);
    if (!Reader.Is_Accepted())
        return;

    // The tracks of the other parser number their streams from 0. With two Audio streams here
    // before the merge, its Audio 0 becomes Audio 2, so the counts must be taken before merging.
    std::array<size_t, Stream_Kind_Count> Streams_Before;
    for (size_t Kind = 0; Kind < Stream_Kind_Count; Kind++)
        Streams_Before[Kind] = Stream_Count_Query(Stream_Kind(Kind));
    Subparser_Stream_Merge(&Reader, {Stream_Kind::General, 0});
    Subparser_Streams_Merge(&Reader);
    Stream_Field_Set(General_Format_Settings, u"Compressed header");

    Header_Met = Reader.Header_Met;
    // Both the own stream and the target of each track are shifted. General keeps its position, as
    // it was merged into the existing one.
    Tracks = std::move(Reader.Tracks);
    for (auto& [Id, Track] : Tracks)
        for (auto* Place : {&Track.Stream, &Track.Target})
            if (Place->Kind != Stream_Kind::None && Place->Kind != Stream_Kind::General)
                Place->Pos += Streams_Before[Index_Of(Place->Kind)];
    Encoder_Vendor = Reader.Encoder_Vendor;
    Encoder_Version = Reader.Encoder_Version;
    Fragments_Awaited = Reader.Fragments_Awaited;
    Track_Defaults = std::move(Reader.Track_Defaults);
}

void File_Mpeg4::Movie_Header_Read()
{
    // A version other than 0 means dates of 64 bits instead of 32.
    const bool Is_Long = Buffer_Read_Int8();
    Buffer_Skip_Bytes(3); // flags
    const uint64_t Created = Is_Long ? Buffer_Read_Int64BE() : Buffer_Read_Int32BE();
    const uint64_t Modified = Is_Long ? Buffer_Read_Int64BE() : Buffer_Read_Int32BE();
    const auto TimeScale = Buffer_Read_Int32BE();
    if (!Span_Is_Healthy())
        return;

    // Edit_List_Read divides by this, so delays are found only if the movie header comes before
    // the tracks.
    Movie_TimeScale = TimeScale;
    // A movie without tracks is read twice.
    if (const auto Date = Date_Sec1904_Make(Created); !Date.empty())
        Stream_Field_Set(General_Encoded_Date, Date, Field_Write::Replace);
    if (const auto Date = Date_Sec1904_Make(Modified); !Date.empty())
        Stream_Field_Set(General_Tagged_Date, Date, Field_Write::Replace);
}

// ---- A track

void File_Mpeg4::Track_Start()
{
    if (Tracks.size() >= Tracks_Limit)
        return Span_Skip();
    // What is known before the track's stream exists waits for it.
    Stream_Await();
    // Each track gets a number of its own, so records stay apart even if no track header follows.
    Track_Id = Track_Id_Provisional--;
    // These members serve one track after another; without the reset, a track lacking an atom
    // would inherit values of the one before.
    Track_DisplayAspectRatio = Track_Rotation = 0;
    Media_Duration_Ms = Media_TimeScale = Packet_Samples = Packet_Size = 0;
}

void File_Mpeg4::Track_Header_Read()
{
    const bool Is_Long = Buffer_Read_Int8();
    Buffer_Skip_Bytes(3); // flags
    const uint64_t Created = Is_Long ? Buffer_Read_Int64BE() : Buffer_Read_Int32BE();
    const uint64_t Modified = Is_Long ? Buffer_Read_Int64BE() : Buffer_Read_Int32BE();
    const auto Id = Buffer_Read_Int32BE();
    Buffer_Skip_Bytes(Is_Long ? 12 : 8); // duration
    Buffer_Skip_Bytes(16);               // layer, alternate group, volume
    // Of the nine numbers in the matrix only a, b and d are used; the skips pass over u and c,
    // then over v, x, y and w.
    const auto A = Bits_Read_Fixed32(16);
    const auto B = Bits_Read_Fixed32(16);
    Buffer_Skip_Bytes(8);
    const auto D = Bits_Read_Fixed32(16);
    Buffer_Skip_Bytes(16);
    const auto Width = Bits_Read_Fixed32(16);
    const auto Height = Bits_Read_Fixed32(16);
    if (!Span_Is_Healthy())
        return;

    // Two tracks of one ID are still two tracks.
    if (!Tracks.contains(Id))
    {
        // The node is taken out and put back under the new key, so the data gathered so far
        // survives. With a duplicate ID the track keeps its provisional key instead.
        if (auto Record = Tracks.extract(Track_Id))
        {
            Record.key() = Id;
            Tracks.insert(std::move(Record));
        }
        Track_Id = Id;
    }
    if (const auto Date = Date_Sec1904_Make(Created); !Date.empty())
        Field_Set(u"Encoded_Date", Date);
    if (const auto Date = Date_Sec1904_Make(Modified); !Date.empty())
        Field_Set(u"Tagged_Date", Date);
    // Shows the ID from the file, even where the record is kept under another.
    Field_Set(u"ID", Id, Field_Write::Replace);

    // When a quarter turn makes D zero, the ratio stays 0, which Picture_Size_Set takes as
    // unknown.
    if (D * Height != 0)
        Track_DisplayAspectRatio = A * Width / (D * Height);
    // The result of atan2 lies between -180 and 180 degrees: A = 0 and B = -1 give about -90,
    // stored as 270.
    Track_Rotation = static_cast<float>(std::atan2(B, A) * 180 / 3.14159);
    if (Track_Rotation < 0)
        Track_Rotation += 360;
}

void File_Mpeg4::TimeCode_Reference_Read()
{
    const auto Id = Buffer_Read_Int32BE();
    // Sample_Entry_TimeCode looks for this ID to find the tracks that its timecode belongs to.
    if (Span_Is_Healthy())
        Track_Current().TimeCode_Track = Id;
}

/// Empty edits before the first one with media delay the track.
void File_Mpeg4::Edit_List_Read()
{
    const bool Is_Long = Buffer_Read_Int8();
    Buffer_Skip_Bytes(3); // flags
    const auto Count = Buffer_Read_Int32BE();
    // Duration and media time of eight or four bytes each, then four for the rate. The loop also
    // stops when less than an entry is left, whatever the count claims.
    const size_t Entry_Size = Is_Long ? 20 : 12;
    for (uint32_t Index = 0; Index < Count && Span_Left() >= Entry_Size; Index++)
    {
        const uint64_t Duration = Is_Long ? Buffer_Read_Int64BE() : Buffer_Read_Int32BE();
        // A media time of -1, all bits set, marks an empty edit.
        const bool Is_Empty = Is_Long ? Buffer_Read_Int64BE() == UINT64_MAX : Buffer_Read_Int32BE() == UINT32_MAX;
        Buffer_Skip_Bytes(4); // media rate
        if (!Is_Empty)
            return;
        // A duration of 3000 at a time scale of 600 gives 5000 ms. The bound keeps the
        // multiplication from overflowing.
        if (Movie_TimeScale && Duration <= UINT64_MAX / 1000)
        {
            Track_Current().Edit_Delay = Duration * 1000 / Movie_TimeScale;
            Field_Set(u"Delay", Track_Current().Edit_Delay);
        }
    }
}

void File_Mpeg4::Media_Header_Read()
{
    const bool Is_Long = Buffer_Read_Int8();
    Buffer_Skip_Bytes(Is_Long ? 3 + 16 : 3 + 8); // flags and dates
    const auto TimeScale = Buffer_Read_Int32BE();
    const uint64_t Duration = Is_Long ? Buffer_Read_Int64BE() : Buffer_Read_Int32BE();
    const auto Language = Buffer_Read_Int16BE();
    if (!Span_Is_Healthy())
        return;

    Media_TimeScale = TimeScale;
    Field_Set(u"Language", Language_Code_Text(Language));
    // All bits set means an unknown duration. The time scale and language above are kept even
    // then.
    if (!TimeScale || !Duration || Duration == (Is_Long ? UINT64_MAX : UINT32_MAX))
        return;
    const auto Milliseconds = static_cast<float>(Duration) / static_cast<float>(TimeScale) * 1000.0f;
    // A duration of 450000 at 90000 per second gives 5000 ms. Larger results must not reach the
    // cast, which is undefined for values out of range.
    if (Milliseconds < static_cast<float>(UINT32_MAX))
    {
        Media_Duration_Ms = static_cast<uint32_t>(Milliseconds);
        Field_Set(u"Duration", Media_Duration_Ms);
    }
}

void File_Mpeg4::Handler_Read()
{
    Buffer_Skip_Bytes(8); // version, flags, component type
    const auto Type = Buffer_Read_Int32BE();
    const auto Vendor = Buffer_Read_Int32BE();
    Buffer_Skip_Bytes(8); // component flags and their mask
    const auto Name = Handler_Name_Read();
    if (!Span_Is_Healthy())
        return;
    Header_Met = true;

    // Names of the software that wrote the track are no titles.
    constexpr std::u16string_view Software[] = {u"Handle", u"vide", u"soun", u"Core Media"};
    // Matches any part of the name, so "VideoHandler" is dropped because of "Handle".
    if (!Name.empty() &&
        std::ranges::none_of(Software, [&](std::u16string_view Part) { return Name.find(Part) != Text_None; }))
        Field_Set(u"Title", Name);

    switch (Type)
    {
    case Element_Code("vide").Value:
        Stream_Select(Stream_Kind::Video);
        break;
    case Element_Code("soun").Value:
        Stream_Select(Stream_Kind::Audio);
        break;
    case Element_Code("text").Value:
        Stream_Select(Stream_Kind::Text);
        break;
    case Element_Code("sbtl").Value:
        Stream_Select(Stream_Kind::Text);
        Field_Set(u"MuxingMode", u"sbtl");
        break;
    case Element_Code("subp").Value:
        Stream_Select(Stream_Kind::Text);
        Codec_Id_Fill(u"subp", Stream_Current(), CodecID_Family::Mpeg4);
        Field_Set(Generic_Field::Codec, u"subp");
        break;
    default:
        break;
    }

    // Equal vendors stay as they are. After two different ones, a third normally differs from
    // Vendor_Several too and leaves it in place.
    if (Vendor)
        Encoder_Vendor = !Encoder_Vendor || Encoder_Vendor == Vendor ? Vendor : Vendor_Several;
}

/// QuickTime counts the characters, MPEG-4 ends them with a NUL.
Text_String File_Mpeg4::Handler_Name_Read()
{
    const auto Size = Span_Left();
    if (!Size)
        return {};
    // A first byte that equals the number of bytes after it is taken as a count: 0C before twelve
    // characters, with a size of 13.
    if (Buffer_Peek_Int8() != Size - 1)
        return Text_Read(Size);
    Buffer_Skip_Bytes(1);
    return Buffer_Read_Text_Local(Size - 1);
}

/// Creates the stream of the current track, unless an earlier atom did.
void File_Mpeg4::Stream_Select(Stream_Kind Kind)
{
    auto& Track = Track_Current();
    if (Track.Stream.Kind != Kind)
        Track.Stream = Stream_Create(Kind);
    // Sample_Entry_TimeCode may direct the target elsewhere later; until then it is the track's
    // own stream.
    Track.Target = Track.Stream;
    Track.TimeScale = Media_TimeScale;
}

void File_Mpeg4::TimeCode_Media_Start()
{
    Stream_Select(Stream_Kind::Menu);
    Field_Set(Generic_Field::Format, u"TimeCode", Field_Write::Replace);
}

void File_Mpeg4::TimeCode_Media_Info_Read()
{
    Buffer_Skip_Bytes(1); // version
    // Only the lowest flag is kept; it ends up as IsVisual in the delay settings of Video streams.
    const auto Flags = Buffer_Read_Int24BE();
    if (Span_Is_Healthy())
        Track_Current().TimeCode_Visual = Flags & 1;
}
