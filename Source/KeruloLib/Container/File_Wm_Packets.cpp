/*
 * Takes the data object apart, packet by packet, and feeds the payloads to the parsers of their
 * streams. Data_Read notes where the first packet stands; Packet_Read then reads the head of one
 * packet and calls Payload_Read for each payload, which keeps the times and hands the bytes to
 * Payload_Feed. A payload that can't be read costs the rest of its packet, not the rest of the
 * file. Packets_Done, Packet_Last and Packet_Unread together tell Tape_Last_Begin later whether
 * the end of a stream was lost. When no stream is wanted any more, reading jumps towards the end
 * unless full parsing is set.
 */
#include "KeruloLib/Container/File_Wm.h"
#include "KeruloLib/Dv/Dv_Tracks.h"
#include "KeruloLib/Framework/Known_Signatures.h"
#include "KeruloLib/Framework/Nested_Analysis.h"

#include <algorithm>
#include <ranges>

namespace
{
// Beyond this many packets, just the streams whose parser wants everything are still read.
constexpr uint64_t Packets_Examined = 1000;
constexpr uint32_t Steps_Examined = 300;
// Limits the memory for one frame that is gathered from pieces, as the sizes come from the file.
constexpr size_t Object_Maximum = 16 * 1024 * 1024;
// The high half of the GUID, which is what the header reading keeps in Extension_Systems.
constexpr uint64_t Extension_Timing = 0x478A3A391135BEB7;
// 10 + 8 + 24, the bytes that Payload_Extensions_Read takes for it.
constexpr size_t Extension_Timing_Size = 42;
}

bool File_Wm::Is_Read_Through(const Stream& Owner)
{
    return Owner.Parser && Owner.Parser->Is_All_Wanted();
}

/// Whether its payloads still tell something: what the codec is, or the frame rate.
bool File_Wm::Is_Wanted(const Stream& Owner) const
{
    // Past the limit the answer is that of Is_Read_Through; before it, a parser that wants
    // everything is wanted at once.
    if (Packets_Done > Packets_Examined || Is_Read_Through(Owner))
        return Is_Read_Through(Owner);
    // Counts even without a parser or after it has finished, as the times stand in the heads of
    // the payloads.
    if (Owner.Kind == Stream_Kind::Video)
        return Owner.Steps < Steps_Examined;
    return Owner.Parser && !Owner.Parser->Is_Finished();
}

void File_Wm::Data_Read()
{
    Buffer_Skip_Bytes(26); // file ID, number of packets, reserved
    if (!Span_Is_Healthy())
        return;
    Packet_Due = Span_Position();
    // 24 bytes of object header and the 26 skipped above: the data object begins here, and all
    // before it is header.
    const uint64_t Begin = Packet_Due - 50;
    Stream_Field_Set(General_HeaderSize, Begin);
    if (const auto End = Span_End_At(1); End != Unknown)
        Stream_Field_Set(General_DataSize, End - Begin);

    for (auto& [Number, Owner] : Streams)
    {
        // Recorded television doesn't say what its audio is.
        constexpr uint32_t Audio_Bit_Rate_Minimum = 32768;
        // Such a stream has no kind yet. Stream_Conclude makes it audio if this parser finds some.
        if (Has_Dvr_Video && !Owner.Parser && Owner.Bit_Rate >= Audio_Bit_Rate_Minimum)
        {
            Owner.Parser = Parser_Make(u"Mpega");
            if (Owner.Parser)
                Owner.Parser->Frame_Count_Limit = 8;
            Subparser_Open(Owner.Parser.get(), Input_Size);
        }
    }
}

uint32_t File_Wm::Length_Read(uint8_t Type)
{
    // The upper bits are ignored, so callers just shift. Property flags of 0x5D give a one-byte
    // object number (0x5D >> 4), a four-byte offset (0x5D >> 2) and a one-byte replicated size.
    switch (Type & 3)
    {
    case 1:
        return Buffer_Read_Int8();
    case 2:
        return Buffer_Read_Int16LE();
    case 3:
        return Buffer_Read_Int32LE();
    default:
        return 0;
    }
}

void File_Wm::Packet_Read()
{
    // Counted first, so packets are numbered from 1 and a Packet_Last of 0 means none.
    Packets_Done++;
    // Zeros that only fill a sector are fewer, or stand behind the mark of the stream's end.
    if (Is_Broadcast && Span_Position() == Packet_Due &&
        Zeros_Count({Buffer_Data + Buffer_Cursor, Span_Left()}) == Packet_Size)
        Completeness.Part_Lose();
    auto Flags = Buffer_Read_Int8();
    if (Flags & 0x80)
    {
        // 0x82 announces two bytes of error correction. The flags of the payloads follow in any
        // case where the top bit was set.
        if ((Flags & 0x6F) == 2)
            Buffer_Skip_Bytes(2); // error correction
        Flags = Buffer_Read_Int8();
    }
    const auto Property_Flags = Buffer_Read_Int8();
    // The lengths stand in this order, though their bits don't. The first two values aren't used
    // but must be read to reach the padding.
    Length_Read(Flags >> 5); // of the packet
    Length_Read(Flags >> 1); // sequence
    const auto Padding = Length_Read(Flags >> 3);
    Buffer_Skip_Bytes(6); // time to send it, duration
    const bool Has_Several = Flags & 1;
    // The low six bits count the payloads, the top two give the type of their lengths: 0x82 means
    // two payloads with lengths of two bytes. A single payload has no such byte.
    const auto Payload_Flags = Has_Several ? Buffer_Read_Int8() : 1;
    for (int Payload = Payload_Flags & 0x3F; Payload; Payload--)
        if (!Payload_Read(Property_Flags, Has_Several ? Payload_Flags >> 6 : 0, Padding))
        {
            Packet_Unread = Packets_Done;
            return; // the next one stands where it should
        }

    // The last packets tell how long each stream is.
    if (Library_Settings::Get().ParseSpeed_Read() < 1 &&
        std::ranges::none_of(Streams, [this](const auto& Row) { return Is_Wanted(Row.second); }))
        Parse_Jump(Span_End_At(1));
}

/// False when the packet can't be read on. Without a length type the payload is the only one.
bool File_Wm::Payload_Read(uint8_t Property_Flags, uint8_t Length_Type, uint32_t Padding)
{
    const uint8_t Number = Buffer_Read_Int8() & 0x7F;
    // Each of the three fields below must be present; a type of 0 would leave one out.
    if (!(Property_Flags & 0x30) || !(Property_Flags & 0x0C) || !(Property_Flags & 0x03))
        return false;
    const auto Object_Number = Length_Read(Property_Flags >> 4);
    const auto Offset = Length_Read(Property_Flags >> 2);
    const auto Replicated_Size = Length_Read(Property_Flags);
    if (!Span_Is_Healthy())
        return false;
    // Looked up without creating an entry. A payload of an undeclared stream is still read
    // through, to find the next one.
    const auto Found = Streams.find(Number);
    auto* const Owner = Found == Streams.end() ? nullptr : &Found->second;
    uint32_t Object_Size = 0;
    std::optional<double> Begin;
    if (Replicated_Size >= 8)
    {
        Object_Size = Buffer_Read_Int32LE();
        const auto Time = Buffer_Read_Int32LE();
        const size_t Extensions_Size = Replicated_Size - 8;
        if (Extensions_Size > Span_Left())
            return false;
        if (Owner && Extensions_Size)
            Payload_Extensions_Read(*Owner, Extensions_Size);
        else
            Buffer_Skip_Bytes(Extensions_Size);
        // Later pieces of an object repeat its time, so the first one alone is counted.
        if (Owner && !Offset)
            Owner->Times.Add(Time);
        if (Owner && Owner->Kind == Stream_Kind::Video)
        {
            // Has to come before the next line, which relies on Time_First being set.
            Payload_Time_Keep(*Owner, Time);
            // In seconds from the first time seen. As double, an earlier time gives a negative
            // number instead of wrapping: 2960 after a first 3000 is -0.04.
            Begin = (double{1} * Time - *Owner->Time_First) / 1000;
        }
    }
    else
    {
        Buffer_Skip_Bytes(Replicated_Size);
        if (Owner && Replicated_Size == 1)
            Owner->Times.Add(Offset); // which is that of the first of several objects
    }

    // Padding larger than what is left gives 0 instead of wrapping.
    const size_t Left = Span_Left() - std::min<size_t>(Span_Left(), Padding);
    size_t Size = Left;
    if (Length_Type)
    {
        Size = Length_Read(Length_Type);
        if (Span_Position() + Span_Left() >= Input_Size)
            Size = std::min(Size, Span_Left()); // the file is cut off
        // Compared in two steps: the first makes sure that the subtraction in the second can't
        // wrap.
        if (Size > Span_Left() || Padding > Span_Left() - Size)
            return false;
    }
    if (!Span_Is_Healthy() || (!Length_Type && !Left))
        return false;
    if (Owner)
        Dv_Track_Begin(Owner->Parser.get(), std::views::values(Streams), &Stream::Pos);
    if (!Owner || !Owner->Parser || Owner->Parser->Is_Finished() || !Is_Wanted(*Owner))
        Buffer_Skip_Bytes(Size);
    else if (Replicated_Size == 1)
        for (const size_t End = Span_Offset + Size; Span_Offset < End;)
        {
            // Small objects, each behind its size.
            const size_t Part = std::min<size_t>(Buffer_Read_Int8(), End - Span_Offset);
            // Each is complete, so its offset is 0 and its own length is the object size, which
            // makes Payload_Feed pass it on directly.
            Payload_Feed(*Owner, Part, 0, static_cast<uint32_t>(Part));
        }
    else
    {
        // Pieces of one object share its number. The stored number is empty at first, so even
        // object 0 begins a sample.
        if (Object_Number != Owner->Object_Number)
            Owner->Parser->Sample_Begin(Owner->Objects_Begun++, Begin);
        Owner->Object_Number = Object_Number;
        Owner->Packet_Last = Packets_Done;
        Payload_Feed(*Owner, Size, Offset, Object_Size);
    }
    return true;
}

void File_Wm::Payload_Time_Keep(Stream& Owner, uint32_t Time)
{
    Owner.Time_First = Owner.Time_First.value_or(Time);
    // Times include the preroll, so the first step is measured from there: with 3000, the times
    // 3000, 3040 and 3080 give two steps of 40.
    if (!Owner.Last_Time)
        Owner.Last_Time = Preroll;
    if (Time == Owner.Last_Time || Owner.Steps >= Steps_Examined)
        return;
    Owner.Step_Counts[Time - Owner.Last_Time]++;
    Owner.Last_Time = Time;
    Owner.Steps++;
}

void File_Wm::Payload_Extensions_Read(Stream& Owner, size_t Size)
{
    const Span_Narrow Extensions(*this, Size);
    // The extensions aren't labelled but stand in the order the header lists them. Behind one of
    // unknown layout nothing can be located, so reading ends there.
    for (const auto System : Owner.Extension_Systems)
    {
        if (System != Extension_Timing || Span_Left() < Extension_Timing_Size)
            return;
        Buffer_Skip_Bytes(10);
        const auto Time = Buffer_Read_Int64LE();
        Buffer_Skip_Bytes(24);
        // The first time given counts; all bits set means none. From units of 100 ns to
        // milliseconds: 12340000 becomes 1234.
        if (!Owner.Delay && Time != UINT64_MAX)
            Owner.Delay = Time / 10000;
    }
}

/// Gives a payload to the parser of its stream. A frame is spread over packets: most parsers take it piece by piece.
void File_Wm::Payload_Feed(Stream& Owner, size_t Size, uint32_t Offset, uint32_t Object_Size)
{
    auto& Parser = *Owner.Parser;
    if (!Parser.Payload_Whole || (!Offset && Size >= Object_Size))
        Subparser_Feed_Bytes(&Parser, Size);
    else
    {
        if (!Offset)
            Owner.Object.clear();
        // The piece must join what is gathered: with 1000 bytes held, an offset of 1800 means a
        // gap, and the frame is dropped until an offset of 0 starts another. Equality also keeps
        // the subtraction from wrapping, as no more than Object_Maximum is ever held.
        if (Owner.Object.size() != Offset || Size > Object_Maximum - Offset)
        {
            Buffer_Skip_Bytes(Size); // something of the frame was lost
            return;
        }
        Owner.Object += Buffer_Read_Bytes(Size);
        if (Owner.Object.size() < Object_Size)
            return;
        Subparser_Feed_Buffer(&Parser, reinterpret_cast<const uint8_t*>(Owner.Object.data()), Owner.Object.size());
        Owner.Object.clear();
    }
}
