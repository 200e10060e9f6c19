#include "KeruloLib/Dv/File_DvDif.h"
#include "KeruloLib/Riff_Mpeg4/File_Riff.h"

#include <algorithm>
#include <utility>

namespace
{
constexpr size_t Super_Index_Maximum = 65536;
constexpr uint64_t Packets_Sampled = 300; ///< of a stream that isn't analysed to its end
constexpr uint64_t Audio_Packets_Minimum = 4;
constexpr uint64_t Audio_Packet_Large = 50000;        ///< one of these says enough
constexpr uint64_t Chunk_Usual_Maximum = 1024 * 1024; ///< twice the largest frame of DV
constexpr size_t List_Header_Size = 12;

/// "ix00" or "00ix".
bool Code_Is_Index(uint64_t Code)
{
    return Code >> 16 == 0x6978 || (Code & 0xFFFF) == 0x6978;
}

/// Whether these four bytes may be the code of a chunk among movie data.
bool Code_Is_Possible(const uint8_t* Bytes)
{
    const auto Is_Digit = [](uint8_t Char) { return Char >= '0' && Char <= '9'; };
    const auto Is_Letter = [](uint8_t Char) { return ((Char | 0x20) >= 'a' && (Char | 0x20) <= 'z') || Char == '_'; };
    const std::string_view Code(reinterpret_cast<const char*>(Bytes), 4);
    switch (Code[0])
    {
    case 'J':
        return Code == "JUNK";
    case 'L':
        return Code == "LIST";
    case 'i':
        return Code == "idx1" || (Code[1] == 'x' && Is_Digit(Bytes[2]));
    default:
        return Is_Digit(Bytes[0]) && Is_Digit(Bytes[1]) && Is_Letter(Bytes[2]) && Is_Letter(Bytes[3]);
    }
}

/// Where damage hides the header of an index, its entries look like chunks that are as large as this flag. They are no
/// dropped frames.
constexpr uint64_t Index_Flag_Keyframe = 0x10;
}

void File_Riff::Avix_Form_Read()
{
    Stream_Field_Set(General_Format_Profile, u"OpenDML", Field_Write::Replace);
}

// ---- Movie data

/// Some capture programs write no chunk for a dropped frame: their index names the one before it again. So the frames
/// of a tape are only known with the indexes, which mostly stand behind them.
void File_Riff::Movi_List_Read()
{
    const bool Is_Analysed = std::ranges::any_of(
        Stream_Records, [](const auto& Stream) { return Stream.Is_Dv && Stream.Parser->Is_All_Wanted(); });
    if (!Is_Analysed || Is_Subparser || !Settings->IsSeekable_Read() || std::exchange(Indexes_Sought, true))
    {
        Movi_Navigate();
        return;
    }
    Movi_Begin = Span_Position() - sizeof(uint32_t);
    Indexes_First = true;
    Span_Stack_Save();
    Parse_Jump(Super_Index_Positions.empty() ? Span_End_At(Span_Level) : *Super_Index_Positions.begin());
}

/// Behind the last index: back to the movie data.
bool File_Riff::Saved_Position_Wanted()
{
    for (auto& Stream : Stream_Records)
        std::ranges::sort(Stream.Chunks_Repeated);
    Indexes_First = false;
    return true;
}

Riff_Stream_Record* File_Riff::Stream_Find(uint64_t Code)
{
    const uint32_t Tens = static_cast<uint8_t>(Code >> 24) - uint32_t{'0'};
    const uint32_t Ones = static_cast<uint8_t>(Code >> 16) - uint32_t{'0'};
    return Tens < 10 && Ones < 10 ? Stream_Numbered(Tens * 10 + Ones) : nullptr;
}

void File_Riff::Movi_Chunk_Read()
{
    if (Code_Is_Index(Span_Code))
    {
        if (!Span_Whole_Or_Wait())
            return;
        Indx_Read();
        Movi_Navigate();
        return;
    }

    auto* const Stream = Stream_Find(Span_Code);
    if (!Stream || (Stream->Is_Dv && Payload_Size == Index_Flag_Keyframe) ||
        (Stream->Data_Is_Wanted() && (Stream->Parser->Payload_Whole || Stream->Kind == Stream_Kind::Text) &&
            !Span_Whole_Or_Wait()))
        return;
    constexpr uint64_t Code_Audio = 0x7762; // "wb"
    if (Stream->Is_Dv && (Span_Code & 0xFFFF) == Code_Audio)
        return; // of another stream, with a damaged number
    if (Span_Level <= 2 && Stream->Is_Dv && Payload_Size % File_DvDif::Block_Size)
        return; // behind the list of the movie data chance may make a chunk of an index
    // The size of a list has no room for more than 4 GiB, and an interrupted capture may have left an old one.
    const uint64_t Size = std::min(Payload_Size, Input_Size - Span_Position());
    Payload_End = Span_Position() + Size;
    Stream->Packet_Size += Size;
    const bool Is_Cut_Off = Size < std::min<uint64_t>(Payload_Size, File_DvDif::Block_Size);
    Movi_Sample_Begin(*Stream, Is_Cut_Off);
    if (!Size)
        return;
    if (!Stream->Data_Is_Wanted())
    {
        if (Payload_End > Span_End_At(Span_Level))
            Parse_Jump(Payload_End);
        return;
    }
    Movi_Stream = Stream;
    if (Stream->Kind == Stream_Kind::Text)
        Movi_Text_Begin();
    Movi_Chunk_Feed();
}

void File_Riff::Movi_Sample_Begin(Riff_Stream_Record& Stream, bool Is_Cut_Off)
{
    const uint64_t Number = Stream.Packet_Count++;
    if (!Stream.Parser || Is_Cut_Off)
        return;
    const double Rate = Stream.Frame_Rate > 0 ? Stream.Frame_Rate : 1;
    const auto Begin = [&](uint64_t Sample, bool Is_Empty) {
        Stream.Samples.Sample_Begin(*Stream.Parser, Sample, static_cast<double>(Sample) / Rate, Is_Empty);
    };
    Begin(Number, !Payload_Left());
    const auto Repeated = std::ranges::equal_range(Stream.Chunks_Repeated, Span_Position());
    for (size_t Count = Repeated.size(); Count; Count--)
        Begin(Stream.Packet_Count++, true);
}

/// Hands on what the buffer holds of a chunk; the rest of it comes with the next buffers.
void File_Riff::Movi_Chunk_Feed()
{
    Demux_Send(Buffer_Data + Buffer_Cursor + Span_Offset, Span_Left());
    Subparser_Feed_Rest(Movi_Stream->Parser.get());
    if (Payload_Left())
    {
        Span_Children_Enter();
        return;
    }

    auto& Stream = *std::exchange(Movi_Stream, nullptr);
    if (Stream.Parser->Bytes_Kept())
        Stream.Chunks_Aligned = false;
    Movi_Need_Check(Stream);
    if (!Stream.Data_Is_Wanted())
        Movi_Navigate();
}

/// A chunk holds all of the subtitles.
void File_Riff::Movi_Text_Begin()
{
    Buffer_Skip_Bytes(7); // "GAB2", a zero, number of the name
    Buffer_Skip_Bytes(Buffer_Read_Int32LE());
    Buffer_Skip_Bytes(6); // number of the text, and its size
    Subparser_Open(Movi_Stream->Parser.get(), Payload_Left());
}

void File_Riff::Movi_Need_Check(Riff_Stream_Record& Stream)
{
    const auto& Parser = *Stream.Parser;
    if (Parser.Is_All_Wanted())
        return;
    const bool Is_Sampled = Stream.Packet_Count >= Packets_Sampled && Library_Settings::Get().ParseSpeed_Read() < 1;
    bool Is_Enough = Parser.Is_Finished();
    switch (Stream.Kind)
    {
    case Stream_Kind::Video:
        // MPEG-4 Visual goes on for ever, but two pictures in a chunk show a packed bitstream, all there is to know.
        Is_Enough |= Is_Sampled || (Parser.Finish_Held && Parser.Frame_Counter >= 2);
        break;
    case Stream_Kind::Audio:
        Is_Enough |= Payload_Size > Audio_Packet_Large ||
                     (Stream.Packet_Count >= Audio_Packets_Minimum && (Is_Sampled || Parser.Is_Filled()));
        break;
    default:
        Is_Enough = true;
        break;
    }
    Stream.Is_Described = Is_Enough;
}

/// When no stream wants more data, goes on at the next index among the movie data, or behind the list.
void File_Riff::Movi_Navigate()
{
    if (std::ranges::any_of(Stream_Records, &Riff_Stream_Record::Data_Is_Wanted))
        return;
    const uint64_t List_End = Span_End_At(std::min<size_t>(Span_Level, 2));
    const auto Next = Super_Index_Positions.lower_bound(Span_Position());
    if (List_End >= Input_Size && Next == Super_Index_Positions.end())
        return; // no index follows, so the chunks themselves are counted
    Parse_Jump(Next != Super_Index_Positions.end() ? std::min(*Next, List_End) : List_End);
}

// ---- After damage

/// Reads the header of a chunk of the movie data; code 0 when none may begin there. Chance must not make one of other
/// data.
File_Riff::Chunk_Header File_Riff::Movi_Chunk_At(size_t Offset)
{
    Span_Offset = Offset + Header_Minimum;
    const uint8_t* const Bytes = Buffer_Data + Buffer_Cursor + Offset;
    Chunk_Header Chunk = {static_cast<uint32_t>(Integer_BE<4>(Bytes)), static_cast<uint32_t>(Integer_LE<4>(Bytes + 4))};
    const auto Is_Within_List = [&] {
        const uint64_t List_End = Span_End_At(Span_Level - 2);
        const uint64_t Begin = Buffer_Origin + Buffer_Cursor + Offset;
        return Chunk.Size <= List_End - std::min(List_End, Begin);
    };
    bool Is_Believable = false;
    if (const auto* const Stream = Stream_Find(Chunk.Code))
    {
        // Larger ones, and odd frames, are only believed where the chunk before ends, with its padding or without.
        const bool Is_Dv = Stream->Is_Dv;
        const bool Is_Next = Offset <= 1;
        Is_Believable = Chunk.Size <= Chunk_Usual_Maximum || (Is_Next && Is_Within_List() && !Is_Dv);
        Is_Believable &=
            !Is_Dv || (Is_Next ? Chunk.Size != Index_Flag_Keyframe : Chunk.Size % File_DvDif::Block_Size == 0);
    }
    else if (Chunk.Code == Element_Code("LIST").Value && Span_Left() >= 4)
    {
        Chunk.Code = Buffer_Read_Int32BE();
        Is_Believable = Chunk.Code == Element_Code("rec ").Value && Is_Within_List();
    }
    else if (Chunk.Code == Element_Code("JUNK").Value || Chunk.Code == Element_Code("idx1").Value ||
             (Code_Is_Index(Chunk.Code) && Stream_Find(Chunk.Code << 16)))
        Is_Believable = Is_Within_List();
    return Is_Believable ? Chunk : Chunk_Header();
}

/// Chunks are padded to an even size, but some writers forget it. What is passed over after damage has the code 0.
void File_Riff::Movi_Header_Read()
{
    if (Span_Left() < List_Header_Size && !Span_Is_Complete())
    {
        Span_Wait_More();
        return;
    }

    // The last bytes are too few for a header: they come again with the next ones, or none do.
    const uint8_t* const Bytes = Buffer_Data + Buffer_Cursor;
    const size_t Left = Span_Left();
    const size_t End = Left - (Span_Is_Complete() ? Header_Minimum : List_Header_Size) + 1;
    Chunk_Header Chunk;
    size_t Offset = 0;
    for (; Offset < End; Offset++)
        if (Code_Is_Possible(Bytes + Offset) && (Chunk = Movi_Chunk_At(Offset)).Code)
            break;
    if (Chunk.Code && Offset <= 1)
    {
        Header_Set(Chunk.Code, Offset + Header_Minimum, Chunk.Size, 0);
        return;
    }
    Span_Offset = 0;
    Header_Set(0, 0, Chunk.Code || !Span_Is_Complete() ? Offset : Left, 0);
}

// ---- Indexes

void File_Riff::Index_Early_Read()
{
    const auto Next = Super_Index_Positions.upper_bound(Span_Position());
    const bool Is_Idx1 = Span_Code == Element_Code("idx1").Value;
    if (Is_Idx1 || Code_Is_Index(Span_Code))
    {
        const bool Is_Whole = Span_Whole_Or_Wait();
        if (Span_Is_Waiting())
            return;
        if (Is_Whole)
            (this->*(Is_Idx1 ? &File_Riff::Idx1_Read : &File_Riff::Indx_Read))();
    }
    Parse_Jump(Next != Super_Index_Positions.end() ? *Next : Input_Size);
}

void File_Riff::Index_Entry_Add(Riff_Stream_Record& Stream, uint64_t Position, uint64_t Size)
{
    if (Indexes_First)
    {
        if (std::exchange(Stream.Index_Latest, Position) == Position)
            Stream.Chunks_Repeated.push_back(Position);
        return;
    }
    Stream.Index_Count++;
    Stream.Index_Size += Size;
    Stream.Index_First = std::min(Stream.Index_First, Position);
    Stream.Index_Last = std::max(Stream.Index_Last, Position);
}

/// The index of the first kind, behind the movie data. Where the newer ones were met, they have counted its chunks.
void File_Riff::Idx1_Read()
{
    if (Has_Standard_Index)
        return;

    const auto Entries_Walk = [&](auto Visit) {
        Span_Offset = 0;
        while (Span_Left() >= 16)
        {
            auto* const Stream = Stream_Find(Buffer_Read_Int32BE());
            Buffer_Skip_Bytes(4);
            const uint64_t Offset = Buffer_Read_Int32LE();
            const uint64_t Size = Buffer_Read_Int32LE();
            if (Stream)
                Visit(*Stream, Offset, Size);
        }
    };
    uint64_t First = Unknown;
    Entries_Walk([&](Riff_Stream_Record& Stream, uint64_t Offset, uint64_t Size) {
        First = std::min(First, Offset);
        Index_Entry_Add(Stream, Offset, Size);
    });
    if (Indexes_First)
    {
        // Offsets count from the type of the list, or from the beginning of the file.
        for (auto& Stream : Stream_Records)
            for (auto& Position : Stream.Chunks_Repeated)
                Position += Header_Minimum + (First < Movi_Begin ? Movi_Begin : 0);
        return;
    }
    if (const auto* const Stream_First = Stream_Numbered(0))
        Entries_Walk([&](Riff_Stream_Record& Stream, uint64_t Offset, uint64_t Size) {
            if (Offset < Stream_First->Index_First)
                Stream.Preload_Size += Size;
        });
}

void File_Riff::Indx_Read()
{
    Buffer_Skip_Bytes(2);
    const auto Subtype = Buffer_Read_Int8();
    const auto Type = Buffer_Read_Int8();
    const auto Entries = Buffer_Read_Int32LE();
    const auto Chunk_Id = Buffer_Read_Int32BE();
    if (!Span_Is_Healthy())
        return;
    if (Type == 1 && Subtype == 0)
        Indx_Standard_Read(Entries, Chunk_Id);
    else if (Type == 0 && Subtype <= 1 && Span_Code == Element_Code("indx").Value) // in the header of its stream
        Indx_Super_Read(Entries);
}

/// Lists the chunks of one stream in one part of the file.
void File_Riff::Indx_Standard_Read(uint32_t Entries, uint32_t Chunk_Id)
{
    auto* const Stream = Stream_Find(Chunk_Id);
    if (!Stream)
        return;

    Has_Standard_Index |= !Indexes_First;
    const auto Base = Buffer_Read_Int64LE();
    Buffer_Skip_Bytes(4);
    const auto* const Stream_First = Stream_Numbered(0);
    for (uint32_t Entry = 0; Entry < Entries && Span_Left() >= 8; Entry++)
    {
        const uint64_t Offset = Base + Buffer_Read_Int32LE();
        const uint32_t Size = Buffer_Read_Int32LE() & 0x7FFFFFFF; // without the mark of a key frame
        Index_Entry_Add(*Stream, Offset, Size);
        if (Stream_First && Stream_First->Index_First != Unknown && Offset < Stream_First->Index_First)
            Stream->Preload_Size += Size;
    }
}

/// Lists the standard indexes of a stream.
void File_Riff::Indx_Super_Read(uint32_t Entries)
{
    Buffer_Skip_Bytes(12);
    for (; Entries && Span_Left() >= 16 && Super_Index_Positions.size() < Super_Index_Maximum; Entries--)
    {
        Super_Index_Positions.insert(Buffer_Read_Int64LE());
        Buffer_Skip_Bytes(4); // size
        Stream_Current().Super_Index_Length += Buffer_Read_Int32LE();
    }
}
