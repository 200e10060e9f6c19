/*
 * Gives a parser its default way to find and head an element, a search for start codes, checks of
 * signatures, and the hand-over of payloads as demux events. Start_Code_Seek moves Buffer_Cursor
 * to what Start_Code_Find returns, or to the few bytes worth keeping. The signature checks leave
 * the cursor alone and call Parse_Reject when the bytes rule the format out.
 */
#include "KeruloLib/Framework/File__Analyze.h"
#include "KeruloLib/Settings/Event.h"

#include <algorithm>
#include <cstring>
#include <string_view>

using namespace std::string_view_literals;

bool File__Analyze::Sync_Seek()
{
    Sync_Locked = true;
    return true;
}

void File__Analyze::Span_Header_Read()
{
    Span_Code_Set(0);
    Span_Length_Set(Span_Size);
}

size_t File__Analyze::Start_Code_Find(size_t From) const
{
    const auto Begins_At = [this](size_t Pos) {
        // Zero only for the bytes 00 00 01: the XOR turns a third byte of 1 into 0.
        return (Buffer_Data[Pos] | Buffer_Data[Pos + 1] | (Buffer_Data[Pos + 2] ^ 1)) == 0;
    };
    // Whole blocks without a branch: the compiler compares many bytes at once.
    constexpr size_t Block_Size = 128;
    // The last position tested, From + 127, reads up to From + 129, hence the 2 in the bound.
    for (; From + Block_Size + 2 <= Buffer_Length; From += Block_Size)
    {
        uint8_t Found = 0;
        for (size_t Pos = From; Pos < From + Block_Size; Pos++)
            Found |= Begins_At(Pos);
        // The block only tells that it holds one; the loop below finds where.
        if (Found)
            break;
    }
    for (; From + 2 < Buffer_Length; From++)
        if (Begins_At(From))
            return From;
    return Text_None;
}

bool File__Analyze::Start_Code_Seek()
{
    const size_t Found = Start_Code_Find(Buffer_Cursor);
    if (Found != Text_None)
    {
        Buffer_Cursor = Found;
        Sync_Locked = true;
        return true;
    }
    // Zeros at the end may begin one.
    size_t Kept = Buffer_Length;
    // A buffer that ends in 00 00 leaves the cursor 2 bytes before its end, so that a 01 arriving
    // next completes the code.
    while (Kept > Buffer_Cursor && Buffer_Length - Kept < 2 && !Buffer_Data[Kept - 1])
        Kept--;
    Buffer_Cursor = std::max(Buffer_Cursor, Kept);
    return false;
}

bool File__Analyze::Signature_Probe(std::initializer_list<std::string_view> Signatures, size_t Offset)
{
    const std::string_view Bytes(reinterpret_cast<const char*>(Buffer_Data) + Buffer_Cursor, Span_Left());
    if (Bytes.size() <= Offset)
        return false;
    const auto Found = Bytes.substr(Offset);
    if (std::ranges::any_of(Signatures, [Found](const auto Signature) { return Found.starts_with(Signature); }))
        return true;
    // Bytes that are still the beginning of a signature, such as "RI" of "RIFF", neither match nor
    // reject, as more may come.
    if (std::ranges::none_of(Signatures, [Found](const auto Signature) { return Signature.starts_with(Found); }))
        Parse_Reject();
    return false;
}

/// Elementary video streams have no signature, so other formats are told by theirs.
bool File__Analyze::Foreign_Signature_Check()
{
    const std::string_view Bytes(reinterpret_cast<const char*>(Buffer_Data), Buffer_Length);
    if (Bytes.size() < 768)
        return true;

    bool Foreign = Bytes.starts_with("\0\0\0\0\1"sv) && Bytes.substr(14, 2) == "\xE1\xE2"sv;
    // The E is written \x45, since \x7FE would be read as one escape.
    for (const auto Signature :
        {"KW-DIRAC"sv, "RIFF"sv, "FWS"sv, "FLV"sv, "\x7F\x45LF"sv, "DPG0"sv, "0&\xB2u"sv, "MZ"sv})
        Foreign |= Bytes.starts_with(Signature);
    for (const auto Atom : {"free"sv, "ftyp"sv, "mdat"sv, "skip"sv})
        Foreign |= Bytes.substr(4, 4) == Atom;

    // Transport streams: a sync byte in each of four packets, plain or with a time before each.
    for (const auto& [First, Packet_Size] : {std::pair<size_t, size_t>{0, 188}, {4, 192}})
    {
        const size_t Start = Bytes.find('\x47', First);
        // Also taken when find returns npos, the largest size_t.
        if (Start >= First + Packet_Size)
            continue;
        size_t Packets = 1;
        while (
            Packets < 4 && Start + Packets * Packet_Size < Bytes.size() && Bytes[Start + Packets * Packet_Size] == 0x47)
            Packets++;
        Foreign |= Packets == 4;
    }

    if (Foreign)
        Parse_Reject();
    return !Foreign;
}

void File__Analyze::Demux_Send(const uint8_t* Data, size_t Size, uint8_t Flag)
{
    if (!Settings || !Library_Settings::Get().Demux_Read())
        return;
    Event_Demux Event;
    // Deeper chains are still sent, but without this parser in the arrays or in Code.
    if (Chain_Depth <= Chain_Limit)
    {
        Chain_Codes[Chain_Depth - 1] = Span_Code;
        Chain_Ids[Chain_Depth - 1] = Parser_Id;
        Event.Code |= uint32_t{Parser_Id} << 24;
    }
    Event.Offset = Buffer_Origin + Buffer_Cursor;
    Event.Chain_Depth = Chain_Depth;
    Event.Chain_Codes = Chain_Codes.data();
    Event.Chain_Ids = Chain_Ids.data();
    Event.Flag = Flag;
    Event.Payload_Size = Size;
    Event.Payload = Data;
    Settings->Demux_Event_Send(&Event, Is_Subparser ? Chain_Name : Input_Name);
}
