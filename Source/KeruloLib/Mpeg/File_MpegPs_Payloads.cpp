/*
 * Brings packet payloads to the parsers of their elementary streams, and chooses those parsers
 * when a stream is first met. Payload_Read is the way in: at the start of a packet Payload_Begin
 * sorts by stream_id and leaves the records concerned in Receivers, then Times_Record notes the
 * timestamps. Each piece of the payload then goes through Candidates_Feed and Payload_Send.
 * Receivers and Receiver_Class stay set for the later pieces, so a packet has to be read to its
 * end before the next one starts. Several parsers may compete for a stream until one accepts it.
 * Payloads_End belongs after the last packet.
 */
#include "KeruloLib/Mpeg/File_MpegPs.h"

#include "KeruloLib/Audio/File_Aes3.h"
#include "KeruloLib/Audio/File_Pcm.h"
#include "KeruloLib/Audio/File_Ps2Audio.h"
#include "KeruloLib/Framework/Nested_Analysis.h"
#include "KeruloLib/Misc/File_Subtitle_Streams.h"
#include "KeruloLib/Mpeg/Ts_Stream_Types.h"
#include "KeruloLib/Video/File_Avc.h"

#include <algorithm>

using namespace std::string_view_literals;

namespace
{
constexpr uint32_t Registration_Aes3 = 0x42535344; ///< "BSSD"
constexpr uint32_t Registration_Hdv = 0x54534856;  ///< "TSHV"
constexpr auto Ac3_Sync = "\x0B\x77"sv;
constexpr auto Dts_Sync = "\x7F\xFE\x80\x01"sv;
constexpr uint8_t Numbered_Audio_First = 0x80; ///< in private stream 1
constexpr uint8_t Type_Latm = 0x11;
constexpr uint8_t Type_Mvc = 0x20;
constexpr uint8_t Type_Avc = 0x1B;
constexpr size_t Mvc_Blocks_Limit = 256;
// Counts the first choice of parsers too: a stream refused each time gets 15 more.
constexpr size_t Video_Attempts = 16;
constexpr uint64_t Audio_Search_Limit = 1024 * 1024; ///< bytes, as in a file of their own

/// The parsers of videos whose type is known, but for those that need more than a name.
constexpr struct Video_Parser
{
    // Compared with the text that Ts_StreamType_Format returns, so the spelling has to match
    // exactly; Name is what Parser_Make takes.
    std::u16string_view Format;
    const char16_t* Name;
} Video_Parsers[] = {
    {u"AVS Video", u"AvsV"},
    {u"Dirac", u"Dirac"},
    {u"MPEG Video", u"Mpegv"},
    {u"MPEG-4 Visual", u"Mpeg4v"},
    {u"VC-1", u"Vc1"},
};

// A view, not a copy: it ends with the buffer behind the bytes.
std::string_view Text_Of(std::span<const uint8_t> Bytes)
{
    return {reinterpret_cast<const char*>(Bytes.data()), Bytes.size()};
}

// The parser comes back unopened, with its hint in place; Candidate_Add opens it.
std::unique_ptr<File__Analyze> Pcm_Make(std::u16string_view Hint)
{
    auto Parser = std::make_unique<File_Pcm>();
    Parser->Codec_Hint = Hint;
    return Parser;
}
}

// Computed anew from the read position at each call. After Private1_Begin has skipped the
// subheader, the same call gives the data alone, which is what the parsers and the host get.
std::span<const uint8_t> File_MpegPs::Payload() const
{
    return {Buffer_Data + Buffer_Cursor + Span_Offset, Span_Left()};
}

/// The payload of a packet, or a later piece of it.
void File_MpegPs::Payload_Read(bool Starts)
{
    if (Starts)
    {
        // Only a new packet clears these. A later piece goes to the receivers found at the start,
        // because it has no header that would tell them.
        Receivers.clear();
        Bytes_Before_Unit = 0;
        if (Pes_Only)
            Format_Accept();
        // Has to precede Times_Record, which needs both the receivers and Bytes_Before_Unit from
        // it.
        Payload_Begin();
        for (auto* const Record : Receivers)
            Times_Record(*Record);
        // Before Payload_Send, so that a waiting unit of the second view goes out ahead of this
        // packet's unit of the first.
        Mvc_Blocks_Release();
    }
    // Nobody claimed the packet, or it was private stream 2, which is read on the spot. Its later
    // pieces end here as well.
    if (Receivers.empty())
        return;
    for (auto* const Record : Receivers)
        Candidates_Feed(*Record);
    Payload_Send();
}

/// Finds out whose payload it is.
void File_MpegPs::Payload_Begin()
{
    if (Stream_Id >= Audio_First && Stream_Id <= Audio_Last)
        Audio_Begin();
    else if (Stream_Id >= Video_First && Stream_Id <= Video_Last)
        Video_Begin();
    else if (Stream_Id == Private_1)
        Private1_Begin();
    else if (Stream_Id == Private_2)
        Private2_Read();
    else if (Stream_Id == Sl_Stream)
        Sl_Stream_Begin();
    else if (Stream_Id == Extension)
        Extension_Begin();
}

/// True when the stream is met for the first time: its parsers are to be chosen.
bool File_MpegPs::Stream_Meet(Es_Record& Record, Stream_Class Class)
{
    // Done for known streams too: the callers return early on false and rely on the receiver being
    // set. The pointer stays valid while other streams are added, since a std::map doesn't move
    // its elements.
    Receivers = {&Record};
    Receiver_Class = Class;
    if (Record.Found)
        return false;
    if (Pes_Only)
    {
        // A PID carries one stream, so whatever was expected of other classes is dropped.
        Expected = {};
        Expected[Class] = 1;
        Record.Stream_Type = Ts_Stream_Type;
        if (Packets_Announced)
        {
            // Another stream_id is a damaged one.
            Ids_Wanted.reset();
            Ids_Wanted.set(Stream_Id);
        }
    }
    Format_Accept();
    // Set before any parser is chosen, and also when none will be. The choice is thus made once;
    // only Video_Begin may repeat it.
    Record.Found = true;
    return true;
}

// Stream_Meet has to come first: the size given to the parser depends on the Receiver_Class that
// it sets.
void File_MpegPs::Candidate_Add(Es_Record& Record, std::unique_ptr<File__Analyze> Parser)
{
    if (!Parser)
        return;
    // Video has its end told by Payloads_End: the last packet of the file may be of another stream.
    Subparser_Open(Parser.get(), Receiver_Class == Class_Video ? Unknown : Input_Size);
    Record.Candidates.push_back(std::move(Parser));
}

// Limits are set before the other overload opens the parser. With Frames at 0 the parser keeps its
// own limit, and a name that yields no parser adds no candidate.
void File_MpegPs::Candidate_Add(Es_Record& Record, std::u16string_view Name, uint64_t Frames, bool Held)
{
    auto Parser = Parser_Make(Name);
    if (!Parser)
        return;
    if (Frames)
        Parser->Frame_Count_Limit = Frames;
    Parser->Finish_Held = Held;
    Candidate_Add(Record, std::move(Parser));
}

// ---- Private stream 1

void File_MpegPs::Private1_Begin()
{
    uint8_t Id = Ts_Stream_Type;
    size_t Header_Size = 0;
    if (!Pes_Only && !Private1_Subheader_Read(Id, Header_Size))
        return;
    // Reached only with a number that was accepted, so damaged packets leave no empty records
    // behind.
    auto& Record = Private1_Streams[Id];
    if (Stream_Meet(Record, Class_Private1))
    {
        Record.Subheader_Size = Header_Size;
        const auto Data = Payload().subspan(Header_Size);
        // A PID is judged by the data alone. For numbered streams the whole payload is passed,
        // because the choice looks at the header bytes too.
        if (Pes_Only)
            Private1_Pid_Choose(Record, Text_Of(Data));
        else
            Private1_Number_Choose(Record, Id, Text_Of(Payload()));
        // Neither the type nor the number decided, as with numbers 0xB0 to 0xBF. Both parsers then
        // compete, and Candidates_Feed keeps the one that accepts.
        if (Record.Candidates.empty())
        {
            const uint64_t Frames = Record.Stream_Type == 0 || Record.Stream_Type == 6 ? 2 : 0;
            Candidate_Add(Record, u"Ac3", Frames);
            Candidate_Add(Record, u"Dts", Frames);
        }
    }
    // The two bytes behind the number and the frame count tell where the first unit begins,
    // counted from the second of them, at offset 3. With a header of 4 bytes, a value of 1 gives 1
    // + 3 - 4 = 0: the unit follows at once. A value of 101 gives 100 bytes that still belong to
    // the unit before. Comparing the first byte leaves out the headers that begin with 0xFF, whose
    // number is in the fourth byte.
    if (!Pes_Only && Id >= Numbered_Audio_First && Record.Subheader_Size && Payload()[0] == Id)
        Bytes_Before_Unit = Integer_BE<2>(Payload().data() + 2) + 3 - Record.Subheader_Size;
    Buffer_Skip_Bytes(std::min(Record.Subheader_Size, Span_Left()));
}

/// DVDs number the streams, and tell where the first access unit of the packet begins. False for a packet that can't be
/// assigned.
bool File_MpegPs::Private1_Subheader_Read(uint8_t& Id, size_t& Header_Size) const
{
    const auto Bytes = Payload();
    const auto Text = Text_Of(Bytes);
    if (Bytes.size() < 4)
        return false;
    if (Text.starts_with(Ac3_Sync) || Text.starts_with(Dts_Sync))
    {
        Id = Private_1; // without such a header
        return true;
    }
    Id = Bytes[0];
    // A number once accepted needs no more proof, and a later packet may well lack a sync word
    // where one is sought. Header_Size stays 0 here; the caller skips by the size kept in the
    // record. 0xFF is no number itself, so it goes on to the check below.
    if (const auto Known = Private1_Streams.find(Id); Id != 0xFF && Known != Private1_Streams.end())
        return true;
    Header_Size = 1;
    // These have the number alone in front of the data, with no frame count or offset.
    if (Id <= 0x0F || (Id >= 0x20 && Id <= 0x3F) || (Id >= 0x70 && Id <= 0x7F))
        return true;
    if (Id >= 0xA0 && Id <= 0xAF && Bytes.size() > 6 && Bytes[6] == 0x80)
        return true;
    Header_Size = 4;
    if (Id == 0xFF)
    {
        // Games of the PlayStation 2.
        Id = Bytes[3];
        return (Bytes[1] & 0xFE) == 0xA0 || Bytes[1] == 0x90;
    }
    const size_t Unit = Integer_BE<2>(Bytes.data() + 2);
    if (Id == 0x80 && !Bytes[1] && !Unit)
        return true;
    // No frame begins in the packet, or its offset points too near the end. The 8 bytes also keep
    // the substr below within the text: the farthest start is Unit + 4.
    if (!Bytes[1] || Bytes.size() < Unit + 8)
        return false; // a later packet tells more
    // PCM has no sync word that could confirm it.
    if (Id >= 0xA0 && Id <= 0xAF)
        return true;
    const bool Is_Ac3 = (Id >= 0x80 && Id <= 0x87) || (Id >= 0xB0 && Id <= 0xCF);
    const bool Is_Dts = (Id >= 0x88 && Id <= 0x8F) || (Id >= 0x98 && Id <= 0x9F);
    if (!Is_Ac3 && !Is_Dts)
        return false;
    // An offset of 1 puts the sync word at byte 4, which is Unit + 3. A deviation of one byte
    // either way is accepted.
    for (const size_t Before : {4, 3, 2})
        if (Text.substr(Unit + Before).starts_with(Is_Ac3 ? Ac3_Sync : Dts_Sync))
            return true;
    return false;
}

void File_MpegPs::Private1_Data_Choose(Es_Record& Record, std::string_view Data)
{
    if (Data.starts_with(Ac3_Sync))
        Candidate_Add(Record, u"Ac3", 2);
    else if (Data.starts_with(Dts_Sync))
        Candidate_Add(Record, u"Dts", 2);
}

// The registration outranks the stream_type. Types without a case are judged by the sync word at
// the start of the data, and may end without a candidate.
void File_MpegPs::Private1_Pid_Choose(Es_Record& Record, std::string_view Data)
{
    if (Ts_Registration == Registration_Aes3)
    {
        Candidate_Add(Record, std::make_unique<File_Aes3>());
        return;
    }
    switch (Ts_Stream_Type)
    {
    case 0x0F:
        Candidate_Add(Record, u"Aac");
        break;
    case Type_Latm:
        Candidate_Add(Record, u"Latm");
        break;
    case 0x80:
        Candidate_Add(Record, Pcm_Make(u"M2TS"));
        break;
    case 0x81:
    case 0x83:
    case 0x84:
    case 0x87:
    case 0xA1:
        Candidate_Add(Record, u"Ac3", 2);
        break;
    case 0x82:
    case 0x85:
    case 0x86:
    case 0xA2:
        Candidate_Add(Record, u"Dts", 2);
        break;
    case 0x90:
        Candidate_Add(Record, std::make_unique<File_Pgs>());
        break;
    case 0xEA:
        break;
    default:
        Private1_Data_Choose(Record, Data);
    }
}

// Data still includes the header, so the sync words of the 0xFF form are sought from byte 4. The
// ranges are tested in ascending order, each relying on those before it.
void File_MpegPs::Private1_Number_Choose(Es_Record& Record, uint8_t Id, std::string_view Data)
{
    // Number 0xBD can also occur with a header; only a size of 0 tells that the packet began with
    // a sync word.
    if (Id == Private_1 && !Record.Subheader_Size)
        Private1_Data_Choose(Record, Data);
    else if (Data[0] == '\xFF')
    {
        if ((Data[1] & '\xFE') == '\xA0')
            Candidate_Add(Record, std::make_unique<File_Ps2Audio>());
        else if (Data.substr(4).starts_with(Ac3_Sync))
            Candidate_Add(Record, u"Ac3", 2);
        else if (Data.substr(4).starts_with("\0\0"sv))
            Candidate_Add(Record, std::make_unique<File_Rle>());
    }
    else if (Id < Numbered_Audio_First)
        Candidate_Add(Record, std::make_unique<File_Rle>());
    else if (Id <= 0x87 || Id >= 0xC0)
        Candidate_Add(Record, u"Ac3", 2);
    else if (Id <= 0x9F)
        Candidate_Add(Record, u"Dts", 2);
    else if (Id <= 0xAF)
        Candidate_Add(Record, Pcm_Make(u"VOB"));
}

// ---- Private stream 2

void File_MpegPs::Private2_Read()
{
    if (!Pes_Only)
    {
        // The navigation data of a DVD.
        Stream_Create(Stream_Kind::Menu);
        Stream_Field_Set(Menu_Format, u"DVD-Video");
        Stream_Field_Set(Menu_Codec, u"DVD-Video");
        // Each packet that got here would create another menu, so the first one takes the id off
        // the wanted ones.
        Ids_Wanted.reset(Private_2);
        Expected[Class_Private2] = 0;
        return;
    }
    if (Ts_Registration != Registration_Hdv)
        return;
    if (Ts_Stream_Type == 0xA0)
        Parse_Finish();
    else if (Ts_Stream_Type == 0xA1)
        Recording_Date_Read();
}

/// Of an HDV camcorder.
void File_MpegPs::Recording_Date_Read()
{
    // Two decimal digits in a byte: 0x59 gives 5 * 10 + 9 = 59. The masks below remove the upper
    // bits that aren't part of the digits.
    const auto Decimal = [](uint8_t Bcd) { return static_cast<uint8_t>((Bcd >> 4) * 10 + (Bcd & 0x0F)); };
    Buffer_Skip_Bytes(36);
    const uint8_t Day = Decimal(Buffer_Read_Int8() & 0x3F);
    const uint8_t Month = Decimal(Buffer_Read_Int8() & 0x1F);
    const uint8_t Year = Decimal(Buffer_Read_Int8());
    Buffer_Skip_Bytes(1);
    const uint8_t Second = Decimal(Buffer_Read_Int8() & 0x7F);
    const uint8_t Minute = Decimal(Buffer_Read_Int8() & 0x7F);
    const uint8_t Hour = Decimal(Buffer_Read_Int8() & 0x3F);
    Buffer_Skip_Bytes(1);
    // Checked before anything is stored, so that a payload that is too short leaves no half-read
    // date.
    if (!Span_Is_Healthy())
        return;
    const auto Date = Text_String::Date_Parts_Make(Year, Month, Day, Hour, Minute, Second);
    // The first packet gives the start, while the end is replaced by each one and so comes from
    // the last packet read.
    if (Stream_Field_Get(0, General_Encoded_Date).empty())
    {
        Stream_Field_Set(0, General_Encoded_Date, Date);
        Stream_Field_Set(0, General_Duration_Start, Date);
    }
    Stream_Field_Set(0, General_Duration_End, Date, Field_Write::Replace);
}

// ---- The other streams

void File_MpegPs::Audio_Begin()
{
    auto& Record = Streams[Stream_Id];
    if (!Stream_Meet(Record, Class_Audio))
        return;
    // With no type told, the form of the packet headers decides: 4 for MPEG-2, 3 otherwise.
    if (!Record.Stream_Type)
        Record.Stream_Type = Pes_Form == 2 ? 4 : 3;
    switch (Record.Stream_Type)
    {
    case 3:
    case 4:
        Candidate_Add(Record, u"Mpega", 1);
        break;
    case 0x0F:
        Candidate_Add(Record, u"Aac", 0, true);
        break;
    case Type_Latm:
        Candidate_Add(Record, u"Latm", 0, true);
        break;
    default:
        Candidate_Add(Record, u"Mpega", 1);
        Candidate_Add(Record, u"Aac", 0, true);
    }
}

void File_MpegPs::Video_Begin()
{
    auto& Record = Streams[Stream_Id];
    const auto* const Earlier = Record.Parser();
    // Looks at the first candidate only. That is enough, as Candidates_Feed removes those that
    // refuse until a single one is left, and that one stays here as finished but not accepted.
    const bool Is_Lost = Earlier && Earlier->Is_Finished() && !Earlier->Is_Accepted();
    if (!Stream_Meet(Record, Class_Video) && (!Is_Lost || Record.Attempts >= Video_Attempts))
        return;
    // What made all parsers refuse may have been damage.
    Record.Candidates.clear();
    Record.Attempts++;
    // Built by hand because Copy_Allowed is a member of File_Avc and has to be set before
    // Candidate_Add opens the parser.
    const auto Avc_Add = [&](bool Held) {
        auto Parser = std::make_unique<File_Avc>();
        Parser->Copy_Allowed = Copy_Allowed;
        Parser->Finish_Held = Held;
        Candidate_Add(Record, std::move(Parser));
    };
    const auto Format = Ts_StreamType_Format(Record.Stream_Type, Ts_Registration);
    if (const auto* const Row = std::ranges::find(Video_Parsers, Format, &Video_Parser::Format);
        Row != std::end(Video_Parsers))
        Candidate_Add(Record, Row->Name, 0, true);
    else if (Format == u"AVC")
        Avc_Add(false);
    else if (Format != u"HEVC") // nobody reads that, and the others would only find chance codes
    {
        Candidate_Add(Record, u"Mpegv", 0, true);
        Avc_Add(true);
        for (const auto Name : {u"Mpeg4v", u"AvsV"})
            Candidate_Add(Record, Name, 0, true);
    }
}

/// MPEG-4 audio in packets of ISO/IEC 14496-1.
void File_MpegPs::Sl_Stream_Begin()
{
    auto& Record = Streams[Stream_Id];
    if (!Stream_Meet(Record, Class_Audio))
        return;
    if (Ts_Stream_Type == 0x0F)
        Candidate_Add(Record, u"Aac", 1);
    else if (Ts_Stream_Type == Type_Latm)
        Candidate_Add(Record, u"Latm");
}

// The HD part may come before its core or after it. Ahead of any core it gets parsers of its own;
// once a core has a parser, its packets go there instead.
void File_MpegPs::Extension_Begin()
{
    const uint8_t Id = Stream_Id_Extension;
    auto& Record = Extension_Streams[Id];
    const bool Is_New = Stream_Meet(Record, Class_Extension);
    if (Id == Hd_Part)
    {
        // It belongs to the core, if there is one.
        std::vector<Es_Record*> Cores;
        for (const auto Core : {Core_Dts, Core_Ac3})
            if (const auto Found = Extension_Streams.find(Core);
                Found != Extension_Streams.end() && Found->second.Parser())
                Cores.push_back(&Found->second);
        if (!Cores.empty())
        {
            // Replaces the receiver that Stream_Meet set. When both cores are present, both get
            // the bytes.
            Receivers = Cores;
            return;
        }
    }
    if (!Is_New)
        return;
    // The core has just appeared: the parsers that read the HD part alone are dropped, since its
    // packets go to the core from now on.
    if (Id == Core_Dts || Id == Core_Ac3)
        if (const auto Found = Extension_Streams.find(Hd_Part); Found != Extension_Streams.end())
            Found->second.Candidates.clear();
    if (Id == Core_Dts || Id == Hd_Part)
        Candidate_Add(Record, u"Dts", 2);
    if (Id == Core_Dts || Id == Hd_Part || Id == Core_Ac3)
        Candidate_Add(Record, u"Ac3", 2);
    else if ((Id >= 0x55 && Id <= 0x5F) || Id == 0x75)
        Candidate_Add(Record, u"Vc1", 30);
    else if (Id >= 0x60 && Id <= 0x6F)
        Candidate_Add(Record, u"Dirac", 1);
}

// ---- Feeding

void File_MpegPs::Times_Record(Es_Record& Record)
{
    // Without a timestamp the counts run on, so they cover everything since the last packet that
    // had one.
    if (Pts == Unknown)
        return;
    if (Record.Pts_First == Unknown)
    {
        // After a jump this time isn't the beginning. A stream first met there gets no times at
        // all until a start is wanted again.
        if (!Timestamp_Start_Wanted)
            return;
        Record.Pts_First = Pts;
    }
    Record.Dts.Reading_Add(Dts, File_Time);
    Record.Bytes_Of_Step = Record.Bytes_After_Last;
    Record.Frames_After_Last = 0;
    // Starts below zero, so that the bytes of the unit before cancel out: with 100 of them in a
    // payload of 2000, Candidates_Feed brings the count to 1900.
    Record.Bytes_After_Last = -static_cast<int64_t>(Bytes_Before_Unit);
}

void File_MpegPs::Candidates_Feed(Es_Record& Record)
{
    const auto Bytes = Payload();
    // Counted even when the parsers want no more, because the count since the last timestamp has
    // to stay complete.
    Record.Bytes_After_Last += static_cast<int64_t>(Bytes.size());
    if (!Record.Payload_Wanted)
        return;

    auto& Candidates = Record.Candidates;
    for (size_t Pos = 0; Pos < Candidates.size();)
    {
        auto& Parser = *Candidates[Pos];
        if (Parser.Is_Finished())
        {
            Pos++;
            continue;
        }
        if (Parser.Timing_Wanted && Pts != Unknown)
        {
            // Ticks of 90 kHz to nanoseconds: 90000 ticks become 1,000,000,000. Multiplying first
            // keeps the precision, and 33-bit times leave ample room in 64 bits.
            Parser.Timing_Presentation = Pts * 1'000'000 / 90;
            Parser.Timing_Decoding = Dts * 1'000'000 / 90;
        }
        Subparser_Feed_Buffer(&Parser, Bytes.data(), Bytes.size());

        if (Parser.Is_Accepted() && (Parser.Is_Finished() || Parser.Is_Filled()))
        {
            // The pictures tell how long the stream is.
            if (Library_Settings::Get().ParseSpeed_Read() < 1 && !Parser.Stream_Count_Query(Stream_Kind::Video))
                Record.Payload_Wanted = false;
            if (Expected[Receiver_Class])
                Expected[Receiver_Class]--;
        }
        if (Candidates.size() > 1)
        {
            // The first to accept wins, and the rest are destroyed. The winner is moved out before
            // the clear, which would destroy it too. The loop has to end there, as its position no
            // longer fits the list.
            if (Parser.Is_Accepted())
            {
                auto Winner = std::move(Candidates[Pos]);
                Candidates.clear();
                Candidates.push_back(std::move(Winner));
                break;
            }
            if (Parser.Is_Finished())
            {
                // Pos stays, as the next candidate has moved into its place. The last one left is
                // never removed, which lets Video_Begin see that it refused.
                Candidates.erase(Candidates.begin() + static_cast<ptrdiff_t>(Pos));
                continue;
            }
        }
        Pos++;
    }
    const bool Is_Audio = Receiver_Class == Class_Audio || Receiver_Class == Class_Private1;
    // Bytes count towards the limit only while no parser has accepted. A stream without candidates
    // counts as well, and is given up after 1 MiB.
    if (Is_Audio && std::ranges::none_of(Candidates, [](const auto& Parser) { return Parser->Is_Accepted(); }) &&
        (Record.Bytes_Searched += Bytes.size()) > Audio_Search_Limit)
        Record.Payload_Wanted = false;
    if (const auto* const Parser = Record.Parser(); Parser && !Parser->Is_Finished())
        Record.Frames_After_Last += Parser->Frame_Counter;
    if (Receiver_Class == Class_Video)
        Picture_Times_Add(Record);
}

void File_MpegPs::Payloads_End()
{
    // A code that ends a sequence of MPEG video, and that the others pass over.
    constexpr uint8_t Sequence_End[] = {0, 0, 1, 0xB7};
    for (auto& [Id, Record] : Streams)
    {
        if (Id < Video_First || Id > Video_Last)
            continue;
        auto& Candidates = Record.Candidates;
        for (auto& Parser : Candidates)
        {
            if (Parser->Is_Finished() || Parser->Payload_Whole)
                continue;
            // Set before the last bytes are fed. It also keeps a second call from feeding them
            // again.
            Parser->Payload_Whole = true;
            Subparser_Feed_Buffer(Parser.get(), Sequence_End, sizeof(Sequence_End));
            if (Parser->Is_Accepted())
            {
                // Same rule as in Candidates_Feed: the one that accepts stays alone, in front. The
                // resize ends the validity of the loop's reference, hence the break.
                std::swap(Candidates.front(), Parser);
                Candidates.resize(1);
                break;
            }
        }
    }
}

/// Pictures and times, until the parser knows the stream. Of several pictures in a packet the last has its time.
void File_MpegPs::Picture_Times_Add(Es_Record& Record)
{
    constexpr uint64_t Half = uint64_t{1} << 32;
    for (const auto& Parser : Record.Candidates)
    {
        if (Parser->Is_Filled())
            return;
        Record.Pictures_Since_Pts += Parser->Frame_Counter;
        if (Record.Pictures_Since_Pts && Parser->Stream_Count_Query(Stream_Kind::Video))
            Record.Is_Interlaced = Parser->Stream_Field_Get(0, Video_ScanType) == u"Interlaced";
    }
    // Waits for the last piece of the packet, when its pictures are all counted. Without a PTS
    // they're kept for the next packet that has one.
    if (Payload_Left || Pts == Unknown)
        return;
    auto& Times = Record.Picture_Times;
    Record.Picture_Times_Wrapped |= Pts >= Half;
    // The clock wraps at 2^33. Once a time in the upper half was seen, one in the lower half
    // counts as past the wrap: after 8589934000, a PTS of 408 becomes 8589935000, which is 1000
    // ticks later.
    const uint64_t Time = Pts + (Record.Picture_Times_Wrapped && Pts < Half ? 2 * Half : 0);
    const uint64_t Pictures = Record.Pictures_Since_Pts * (Record.Is_Interlaced ? 2 : 1);
    Record.Pictures_Since_Pts = 0;
    if (Pictures <= 1)
        Times.push_back(Time);
    else if (!Times.empty())
    {
        const uint64_t Last = Times.back();
        // Spreads the pictures evenly since the last time: two over 7200 ticks get 3600 and 7200.
        // One interlaced picture counts as two, so 3600 ticks give 1800 and 3600. Without an
        // earlier time there is nothing to spread from, and they're dropped.
        const uint64_t Step = (Time - Last) / Pictures;
        for (uint64_t Count = 1; Count <= Pictures; Count++)
            Times.push_back(Last + Count * Step);
    }
}

/// For a host that takes the elementary streams.
void File_MpegPs::Payload_Send()
{
    if (!Library_Settings::Get().Demux_Read())
        return;
    const auto Bytes = Payload();
    if (Mvc_Shared && Ts_Stream_Type == Type_Mvc)
    {
        // A new DTS opens a block; packets with the same one, or with none, continue the last
        // block. Bytes ahead of the first DTS can't be assigned and are dropped below.
        if (Dts != Unknown && (Mvc_Shared->empty() || Mvc_Shared->back().Dts != Dts))
            Mvc_Shared->push_back({Dts, {}});
        if (Mvc_Shared->size() > Mvc_Blocks_Limit)
            Mvc_Shared->pop_front(); // the first view is missing
        if (Mvc_Shared->empty())
            return;
        auto& Block = Mvc_Shared->back().Bytes;
        Block.insert(Block.end(), Bytes.begin(), Bytes.end());
        return;
    }
    if (Stream_Id == Sl_Stream)
    {
        // An ADTS header (ISO/IEC 13818-7) for the players that need one: AAC LC, 24 kHz, stereo.
        const uint32_t Size = static_cast<uint32_t>(Bytes.size() + 7) << 13;
        // The length includes the 7 bytes of the header, and the shift places its 13 bits across
        // three bytes. A payload of 200 gives 207 << 13 = 0x19E000, so the bytes become 0x80, 0x19
        // and 0xFF.
        const uint8_t Header[] = {0xFF, 0xF9, 0x58, static_cast<uint8_t>(Size >> 24 | 0x80),
            static_cast<uint8_t>(Size >> 16), static_cast<uint8_t>(Size >> 8 | 0x1F), 0xFC};
        Demux_Send(Header, sizeof(Header));
    }
    Demux_Send(Bytes.data(), Bytes.size());
}

/// The access unit of the second view comes behind the one of the first view, in front of the next one.
void File_MpegPs::Mvc_Blocks_Release()
{
    if (!Mvc_Shared || Ts_Stream_Type != Type_Avc || Mvc_Shared->empty())
        return;
    const auto& Block = Mvc_Shared->front();
    // A block with the same DTS belongs to the unit that begins now and has to wait: one of 3600
    // goes out when the first view reaches 7200. One block at most is sent for each packet.
    if (Dts == Unknown || Block.Dts >= Dts)
        return;
    Demux_Send(Block.Bytes.data(), Block.Bytes.size(), 1);
    Mvc_Shared->pop_front();
}
