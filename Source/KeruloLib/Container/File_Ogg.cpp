/*
 * Takes Ogg pages, or packets framed by another container, apart and gives the packets to one
 * parser for each logical stream. The header step fills Pieces for the current element; the data
 * step joins them into packets, keeping in the stream's record what goes on in a later page. Once
 * the streams are described, or the search has gone far enough, Search_End jumps near the end of a
 * long file to find the last times. Streams_Populate then merges the parsers' results and works
 * out durations from the first and last granules.
 */
#include "KeruloLib/Container/File_Ogg.h"

#include "KeruloLib/Framework/Number_Format.h"

#include <algorithm>
#include <cmath>
#include <string_view>

namespace
{
constexpr std::string_view Capture_Pattern = "OggS";
// These are 4 bytes of pattern, 1 of version, 1 of flags, 8 of granule, 4 of serial number, 8 of
// number and checksum, and 1 for the count of segments. Sync_Seek finds that count at offset 26.
constexpr size_t Page_Header_Size = 27;           ///< before the segment table
constexpr size_t Headers_Count = 3;               ///< packets before the data, with the comments among them
constexpr size_t Packet_Limit = 16 * 1024 * 1024; ///< covers stand in the comments
constexpr size_t Streams_Limit = 1000;
}

File_Ogg::File_Ogg(Framing Packet_Framing)
    : Packets(Packet_Framing)
{
    // Only pages have a pattern to search for; the other framings are read from their first byte.
    Sync_Required = Packets == Framing::Pages;
    Sync_Budget = 64 * 1024;
}

// ---- Pages

bool File_Ogg::File_Header_Probe()
{
    if (Packets != Framing::Pages)
        return true;
    if (Span_Left() < Capture_Pattern.size())
        return false;
    if (Buffer_Peek_Int32BE() == 0x52494646) // "RIFF", which may hold pages
        Parse_Reject();
    return true;
}

/// Within the input a page is one that another follows.
bool File_Ogg::Sync_Seek()
{
    const std::string_view Bytes(reinterpret_cast<const char*>(Buffer_Data), Buffer_Length);
    for (size_t Found = Bytes.find(Capture_Pattern, Buffer_Cursor); Found != Bytes.npos;
        Found = Bytes.find(Capture_Pattern, Found + 1))
    {
        // The cursor stands on the candidate before any return, so that with more input the same
        // one is tested again.
        Buffer_Cursor = Found;
        const std::string_view Page = Bytes.substr(Found);
        const size_t Segments = Page.size() >= Page_Header_Size ? Buffer_Data[Found + Page_Header_Size - 1] : 0;
        // The lacings are added to this below: segments of 255 and 10 give 27 + 2 + 265 = 294, and
        // the next page must begin 294 bytes further on. An incomplete header counts as 27 bytes
        // and so waits for more.
        size_t Size = Page_Header_Size + Segments;
        if (Page.size() < Size)
            return false;
        for (const char Lacing : Page.substr(Page_Header_Size, Segments))
            Size += static_cast<uint8_t>(Lacing);
        // The first page of the input and one that ends exactly with it are accepted without a
        // follower.
        const uint64_t Position = Buffer_Origin + Found;
        if (!Position || Position + Size == Input_Size)
            return true;
        if (Page.size() < Size + Capture_Pattern.size())
            return false;
        if (Page.substr(Size).starts_with(Capture_Pattern))
            return true;
    }
    // The last three bytes stay, as the pattern may be split between buffers: of 1000 bytes,
    // reading goes on at 997. The outer maximum keeps the cursor from going back.
    Buffer_Cursor = std::max(Buffer_Cursor, Buffer_Length - std::min(Buffer_Length, Capture_Pattern.size() - 1));
    return false;
}

bool File_Ogg::Sync_Verify()
{
    if (Span_Left() < Capture_Pattern.size())
        return false;
    // The return value says only that there were enough bytes to compare; the result is in
    // Sync_Locked. The number is "OggS".
    Sync_Locked = Buffer_Peek_Int32BE() == 0x4F676753;
    return true;
}

void File_Ogg::Span_Header_Read()
{
    Pieces.clear();
    switch (Packets)
    {
    case Framing::Pages:
        Page_Header_Read();
        break;
    case Framing::Sized:
        // The two bytes of the size belong to the element: a packet of 30 bytes makes one of 32.
        Pieces.push_back({Buffer_Read_Int16BE(), true});
        Span_Length_Set(uint64_t{2} + Pieces.front().Size);
        break;
    case Framing::Laced:
        Laced_Header_Read();
        break;
    }
}

// Lacings are summed into pieces, and one below 255 ends a packet. The lacings 255, 255, 10 and 40
// make pieces of 520 and 40 bytes. When the last is 255, its piece doesn't end the packet, which
// goes on in the stream's next page.
void File_Ogg::Page_Header_Read()
{
    Buffer_Skip_Bytes(5);
    const auto Flags = Buffer_Read_Int8();
    const auto Granule = Buffer_Read_Int64LE();
    const auto Serial = Buffer_Read_Int32LE();
    Buffer_Skip_Bytes(8); // number and checksum
    const auto Lacings = Buffer_Read_Span(Buffer_Read_Int8());
    if (!Span_Is_Healthy())
        return;

    Is_Continued = Flags & 1;
    Is_First_Page = Flags & 2;
    Is_Last_Page = Flags & 4;
    size_t Data_Size = 0;
    bool Is_New = true;
    for (const size_t Lacing : Lacings)
    {
        if (Is_New)
            Pieces.push_back({0, false});
        Pieces.back().Size += Lacing;
        Data_Size += Lacing;
        Is_New = Lacing < 255;
        Pieces.back().Ends_Packet = Is_New;
    }
    // Kept for every page of a known stream, as after the jump this is all that is still wanted of
    // them. New streams are added only below the limit, or a damaged file could fill the map with
    // serial numbers.
    if (Streams.contains(Serial) || Streams.size() < Streams_Limit)
        Streams[Serial].Granule_Last = Granule;
    Span_Code_Set(Serial);
    Span_Length_Set(Page_Header_Size + Lacings.size() + Data_Size);
}

void File_Ogg::Laced_Header_Read()
{
    std::vector<size_t> Sizes;
    // No stream is recorded before the first buffer's data is read, so this holds for the first
    // buffer alone. With the bytes 2, 30, 255, 45 the sizes are 30 and 300, and the third packet
    // is the rest. Later buffers have no sizes and become one piece.
    if (Streams.empty())
    {
        Sizes.resize(Buffer_Read_Int8());
        for (size_t& Size : Sizes)
            for (uint8_t Lacing = 255; Lacing == 255 && Span_Is_Healthy(); Size += Lacing)
                Lacing = Buffer_Read_Int8();
    }
    if (!Span_Is_Healthy())
        return;
    size_t Left = Span_Left();
    Span_Length_Set(Span_Offset + Left);
    for (const size_t Size : Sizes)
    {
        // Sizes larger than what is left are cut, so the subtraction can't go below zero.
        Pieces.push_back({std::min(Size, Left), true});
        Left -= Pieces.back().Size;
    }
    Pieces.push_back({Left, true});
}

// ---- Times

/// Samples or frames from time 0 to the end of a page.
double File_Ogg::Units_Until(const Ogg_Stream_Record& Stream, uint64_t Granule)
{
    // With a shift, the upper bits count the frames up to the last key frame and the lower ones
    // those since. For a shift of 6, 6405 is 100 * 64 + 5 and gives 105 frames. Without a shift
    // the granule is the count itself.
    const uint8_t Shift = Stream.Parser->Granule_Shift;
    const uint64_t Since_Key_Frame = Shift ? Granule & ((uint64_t{1} << Shift) - 1) : 0;
    return static_cast<double>((Granule >> Shift) + Since_Key_Frame);
}

/// Where the stream begins: recordings of running streams begin late. A page tells only where it ends, but a packet of
/// video is a frame, and of sound the next page shows how long its packets are.
double File_Ogg::Units_Begin(const Ogg_Stream_Record& Stream, double Rate)
{
    if (Stream.Kind == Stream_Kind::Video && !Stream.Pages_First.empty())
    {
        const auto First = Stream.Pages_First[0];
        return Units_Until(Stream, First.Granule) - static_cast<double>(First.Packets);
    }
    // Two timed pages are needed, and the second must end a packet, or the division below would be
    // by zero.
    if (Stream.Pages_First.size() < Pages_First_Count || !Stream.Pages_First[1].Packets)
        return 0;
    const auto [First, Next] = std::pair(Stream.Pages_First[0], Stream.Pages_First[1]);
    const double End = Units_Until(Stream, First.Granule);
    // If pages of 10 packets end at 500,000 and 510,240, a packet has 1024 samples and the stream
    // begins at 489,760. At 48,000 Hz that is more than one second and is kept.
    const double Packet_Length = (Units_Until(Stream, Next.Granule) - End) / static_cast<double>(Next.Packets);
    const double Begin = End - std::max(Packet_Length, 0.0) * static_cast<double>(First.Packets);
    return Begin > Rate ? Begin : 0; // less is the delay of an encoder, or the first page has other packets
}

/// In milliseconds; 0 when nothing tells it.
uint64_t File_Ogg::Duration_Of(const Ogg_Stream_Record& Stream, double Rate)
{
    constexpr double Duration_Limit = 1e15; ///< some 30,000 years
    if (Rate <= 0)
        return 0;
    double Length = Units_Until(Stream, Stream.Granule_Last);
    if (const double Begin = Units_Begin(Stream, Rate); Begin > 0 && Begin < Length)
        Length -= Begin;
    // Rounded to the nearest millisecond: 441,000 samples at 44,100 Hz give 10,000. A granule of
    // all ones, which Ogg uses where no packet ends, goes far beyond the limit and gives 0.
    const double Duration = std::floor(Length * 1000 / Rate + 0.5);
    return Duration >= 1 && Duration < Duration_Limit ? static_cast<uint64_t>(Duration) : 0;
}

// ---- Packets

void File_Ogg::Span_Data_Read()
{
    if (!Streams.contains(Span_Code) && Streams.size() >= Streams_Limit)
    {
        // Pages of streams beyond the limit are ignored, but they must still be able to end the
        // search.
        if (!Search_Ended && Span_Position() > Search_Size)
            Search_End();
        return;
    }
    auto& Stream = Streams[Span_Code];
    if (!Stream.Parser)
    {
        // A stream first met after the search gets no parser, and so the later steps pass it over.
        if (Search_Ended)
            return;
        Stream.Parser = std::make_unique<File_Ogg_SubElement>();
        Stream.Parser->Tags_To_Stream = Packets == Framing::Sized;
        Subparser_Open(Stream.Parser.get()); // packets are longer than their place in the file
        // Counted down once for each stream, when its parser finishes or its last page comes; both
        // also clear Searching_Payload, which prevents a second time.
        Streams_To_Do++;
    }
    Stream.Parser->Multiple_Streams = Streams.size() > 1;
    // Header packets have granule 0, so only pages with data are noted for finding the beginning.
    const bool Has_Time = Stream.Granule_Last && Stream.Granule_Last != Unknown;
    if (Has_Time && !Search_Ended && Stream.Pages_First.size() < Pages_First_Count)
        Stream.Pages_First.push_back(
            {Stream.Granule_Last, static_cast<size_t>(std::ranges::count(Pieces, true, &Piece::Ends_Packet))});

    if (Stream.Searching_Payload)
    {
        if (Stream.Packets_Read < Headers_Count)
            Search_Until = std::max(Search_Until, Span_Position() + Search_Size); // covers stand in the comments
        if (!Is_Continued)
        {
            Stream.Packet_Begun.clear(); // its end was lost
            // A page that continues nothing starts afresh. One that continues a packet of which no
            // beginning is kept has its first piece dropped.
            Stream.Packet_Dropped = false;
        }
        else if (Stream.Packet_Begun.empty())
            Stream.Packet_Dropped = true;
        // The parser may finish in the middle of a page, so this is asked again for each piece.
        for (const auto Part : Pieces)
            if (Stream.Searching_Payload)
                Piece_Read(Stream, Part);
        if (Stream.Searching_Payload && Is_Last_Page)
        {
            Stream.Searching_Payload = false;
            Streams_To_Do--;
        }
    }
    const auto Is_Begun = [](const auto& Row) { return Row.second.Pages_First.size() == Pages_First_Count; };
    // First pages of all streams stand together at the start, so after one of them another stream
    // may still follow. In a file each stream must also have its two timed pages, unless the
    // search has passed its limit.
    const bool Is_Described = !Streams_To_Do && !Is_First_Page;
    if (!Search_Ended &&
        ((Is_Described && (Is_Subparser || std::ranges::all_of(Streams, Is_Begun))) || Span_Position() > Search_Until))
        Search_End();
}

void File_Ogg::Piece_Read(Ogg_Stream_Record& Stream, Piece Part)
{
    const auto Bytes = Buffer_Read_Span(std::min(Part.Size, Span_Left())); // the last page may be cut off
    auto& Begun = Stream.Packet_Begun;
    // Tested before anything is added, so what is kept never exceeds the limit and the subtraction
    // can't wrap. A dropped packet stays dropped up to and including the piece that ends it.
    const bool Is_Dropped = Stream.Packet_Dropped || Bytes.size() > Packet_Limit - Begun.size();
    Stream.Packet_Dropped = Is_Dropped && !Part.Ends_Packet;
    if (Is_Dropped)
    {
        Begun.clear();
        return;
    }
    if (Begun.empty() && Part.Ends_Packet)
        Packet_Feed(Stream, Bytes);
    else
    {
        Begun.insert(Begun.end(), Bytes.begin(), Bytes.end());
        if (!Part.Ends_Packet)
            return;
        // The buffer is emptied before the parser runs, as a vector that was moved from has no
        // certain content.
        const auto Packet = std::move(Begun);
        Begun.clear();
        Packet_Feed(Stream, Packet);
    }
}

void File_Ogg::Packet_Feed(Ogg_Stream_Record& Stream, std::span<const uint8_t> Packet)
{
    if (Packet.empty())
        return;
    Stream.Packets_Read++;
    Subparser_Feed_Buffer(Stream.Parser.get(), Packet.data(), Packet.size());
    if (Stream.Parser->Is_Accepted())
        Parse_Accept();
    if (Stream.Parser->Is_Finished())
    {
        Stream.Searching_Payload = false;
        Streams_To_Do--;
    }
}

/// What is left to know is where the streams end.
void File_Ogg::Search_End()
{
    // The jump needs an accepted file of known size with more than Search_Size still ahead; from
    // 10,000,000 bytes it goes to 9,737,856. Otherwise reading simply goes on to the end, and the
    // page headers keep the last times up to date.
    Search_Ended = true;
    if (Is_Subparser)
    {
        Parse_Finish();
        return;
    }
    if (!Is_Accepted() || Input_Size == Unknown || Input_Size < Search_Size ||
        Span_Position() >= Input_Size - Search_Size)
        return;
    // Times from the beginning must not pass for the end. A stream with no page in the last part
    // gets no duration.
    for (auto& [Serial, Stream] : Streams)
        Stream.Granule_Last = 0;
    Parse_Jump(Input_Size - Search_Size);
}

// ---- Streams

void File_Ogg::Streams_Populate()
{
    for (auto& [Serial, Stream] : Streams)
        if (Stream.Parser)
            Stream_Populate(Serial, Stream);
    // Set after the parsers are merged, because they may bring General fields of their own, which
    // this replaces.
    Stream_Field_Set(General_Format, u"OGG", Field_Write::Replace);
    if (!Stream_Count_Query(Stream_Kind::Video) && !Stream_Count_Query(Stream_Kind::Image))
        Stream_Field_Set(General_InternetMediaType, u"audio/ogg", Field_Write::Replace);
}

void File_Ogg::Stream_Populate(uint64_t Serial, Ogg_Stream_Record& Stream)
{
    auto* const Parser = Stream.Parser.get();
    Subparser_Populate(Parser);
    Subparser_Streams_Merge(Parser);
    Subparser_Stream_Merge(Parser, {Stream_Kind::General, 0});
    Stream.Kind = Parser->Kind_Found;
    if (Stream.Kind != Stream_Kind::None && Stream_Count_Query(Stream.Kind))
        Stream.Pos = Stream_Count_Query(Stream.Kind) - 1;
    if (Is_Subparser)
        return;

    if (Stream.Kind == Stream_Kind::Audio && Stream.Pos != Stream_None)
    {
        // Granules may count in another rate than the sampling rate the parser reports, so a rate
        // given by the stream's header goes first.
        const uint64_t Rate = Parser->Granule_Rate && Packets == Framing::Pages
                                  ? Parser->Granule_Rate
                                  : Stream_Field_Get(Stream.Pos, Audio_SamplingRate).UInt64_Parse();
        if (const auto Duration = Duration_Of(Stream, static_cast<double>(Rate)))
            Stream_Field_Set(Stream.Pos, Audio_Duration, Duration, Field_Write::Replace);
    }
    else if (Parser->Granule_Shift && Stream.Pos != Stream_None)
    {
        // Only granules with a shift are known to count frames; other video gets no duration from
        // them.
        if (const auto Duration = Duration_Of(Stream, Stream_Field_Get(Stream.Pos, Video_FrameRate).Float64_Parse()))
            Stream_Field_Set(Stream.Pos, Video_Duration, Duration, Field_Write::Replace);
    }
    // The General stream collects those that yield no stream of their own.
    const bool Is_Stream = Stream.Pos != Stream_None;
    const auto Kind = Is_Stream ? Stream.Kind : Stream_Kind::General;
    const size_t Pos = Is_Stream ? Stream.Pos : 0;
    Stream_Field_Set_Named({Kind, Pos}, u"ID", Serial);
    Stream_Field_Set_Named({Kind, Pos}, u"ID/String", Number_Format_DecHex(Serial), Field_Write::Replace);
}

// Finishing a parser can settle further fields, so its results are merged a second time, into the
// stream chosen before.
void File_Ogg::Streams_Conclude()
{
    for (auto& [Serial, Stream] : Streams)
        if (Stream.Parser)
        {
            Stream.Parser->Parse_Finish();
            if (Stream.Pos != Stream_None)
                Subparser_Stream_Merge(Stream.Parser.get(), {Stream.Kind, Stream.Pos});
            Subparser_Stream_Merge(Stream.Parser.get(), {Stream_Kind::General, 0});
        }
}
