#include "KeruloLib/Dv/Dv_Tracks.h"
#include "KeruloLib/Riff_Mpeg4/File_Riff.h"

#include <algorithm>
#include <utility>

namespace
{
constexpr size_t Super_Index_Maximum = 65536;
constexpr uint64_t Packets_Sampled = 300; ///< of a stream that isn't analysed to its end
constexpr uint64_t Audio_Packets_Minimum = 4;
constexpr uint64_t Audio_Packet_Large = 50000; ///< one of these says enough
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
    {
        std::ranges::sort(Stream.Chunks_Repeated);
        Sample_Steps_Tell(Stream);
    }
    Indexes_First = false;
    return true;
}

/// The indexes tell a tape how its frames follow one another. Each chunk has room for one.
void File_Riff::Sample_Steps_Tell(const Riff_Stream_Record& Stream)
{
    auto* const Dv = dynamic_cast<File_DvDif*>(Stream.Parser.get());
    if (!Dv)
        return;
    auto Steps = Sample_Steps_Of(Stream.Frame_Chunks, Stream.Chunk_Seconds());
    Steps.Least = Stream.Chunk_Seconds();
    Dv->Sample_Steps_Set(Steps);
}

size_t File_Riff::Stream_Number(uint64_t Code)
{
    const uint32_t Tens = static_cast<uint8_t>(Code >> 24) - uint32_t{'0'};
    const uint32_t Ones = static_cast<uint8_t>(Code >> 16) - uint32_t{'0'};
    return Tens < 10 && Ones < 10 ? Tens * 10 + Ones : Text_None;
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

    auto* Stream = Stream_Find(Span_Code);
    if ((!Stream || Stream->Dv_Is_Possible()) && Is_Dv_Frame_Size(Payload_Size))
    {
        if (!Span_Whole_Or_Wait())
            return;
        if (Is_Dv_Frame({Buffer_Data + Buffer_Cursor + Span_Offset, Span_Left()}, Payload_Size))
            Stream = Dv_Stream_Make(Span_Code);
    }
    if (!Stream || (Stream->Is_Dv && Payload_Size == Index_Flag_Keyframe) ||
        (Stream->Data_Is_Wanted() && (Stream->Parser->Payload_Whole || Stream->Kind == Stream_Kind::Text) &&
            !Span_Whole_Or_Wait()))
        return;
    constexpr uint64_t Code_Audio = 0x7762; // "wb"
    if (Stream->Is_Dv && (Span_Code & 0xFFFF) == Code_Audio)
        return; // of another stream, with a damaged number
    if (Span_Level <= 2 && Stream->Is_Dv && Payload_Size % DvDif_System::Block_Size)
        return; // behind the list of the movie data chance may make a chunk of an index
    // The size of a list has no room for more than 4 GiB, and an interrupted capture may have left an old one.
    const uint64_t Size = std::min(Payload_Size, Input_Size - Span_Position());
    Payload_End = Span_Position() + Size;
    const bool Was_Unknown = Stream->Dv_Is_Possible();
    Stream->Packet_Size += Size;
    const bool Is_Cut_Off = Size < std::min<uint64_t>(Payload_Size, DvDif_System::Block_Size);
    Movi_Sample_Begin(*Stream, Is_Cut_Off);
    if (!Size)
        return;
    if (!Stream->Data_Is_Wanted())
    {
        if (Payload_End > Span_End_At(Span_Level))
            Parse_Jump(Payload_End);
        else if (Was_Unknown)
            Movi_Navigate();
        return;
    }
    Movi_Stream = Stream;
    if (Stream->Kind == Stream_Kind::Text)
        Movi_Text_Begin();
    Movi_Chunk_Feed();
}

void File_Riff::Movi_Sample_Begin(Riff_Stream_Record& Stream, bool Is_Cut_Off)
{
    uint64_t Number = Stream.Packet_Count++;
    if (!Stream.Parser || Is_Cut_Off)
        return;
    if (Stream.Is_Dv)
        Dv_Track_Begin(Stream.Parser.get(), Stream_Records, &Riff_Stream_Record::Pos);
    if (Stream.Is_Dv && Payload_Left())
    {
        // Damage may have taken chunks that filled the time of the frame before.
        if (std::exchange(Movi_Is_Damaged, false))
            Number = std::max(Number, Stream.Frame_Due);
        Stream.Frame_Due = Number + static_cast<uint64_t>(Stream.Parser->Frame_Seconds() / Stream.Chunk_Seconds());
        Stream.Packet_Count = Number + 1;
    }
    const auto Begin = [&](uint64_t Sample) { return static_cast<double>(Sample) * Stream.Chunk_Seconds(); };
    if (Payload_Left())
        Stream.Parser->Sample_Begin(Number, Begin(Number));
    const uint64_t Repeated = std::ranges::equal_range(Stream.Chunks_Repeated, Span_Position()).size();
    Stream.Packet_Count += Repeated;
    if (Repeated || !Payload_Left())
        Stream.Parser->Samples_End(
            Begin(Stream.Packet_Count), Movi_Is_Damaged ? Stream.Parser->Frame_Seconds() : Begin(1));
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
    uint64_t Chunks_Read = 0;
    bool Is_Dv_Possible = Stream_Records.empty();
    for (const auto& Stream : Stream_Records)
    {
        if (Stream.Data_Is_Wanted())
            return;
        Chunks_Read += Stream.Packet_Count;
        Is_Dv_Possible |= Stream.Dv_Is_Possible();
    }
    if (Is_Dv_Possible && Chunks_Read < Packets_Sampled)
        return;
    const uint64_t List_End = Span_End_At(std::min<size_t>(Span_Level, 2));
    const auto Next = Super_Index_Positions.lower_bound(Span_Position());
    if (List_End >= Input_Size && Next == Super_Index_Positions.end())
        return; // no index follows, so the chunks themselves are counted
    Parse_Jump(Next != Super_Index_Positions.end() ? std::min(*Next, List_End) : List_End);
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
    if (Indexes_First || !Indexes_Sought)
    {
        const bool Is_Repeated = std::exchange(Stream.Index_Latest, Position) == Position;
        if (Is_Repeated)
            Stream.Chunks_Repeated.push_back(Position);
        if (!Size || Is_Repeated)
            Stream.Chunks_Latest++;
        else if (const auto Lasted = std::exchange(Stream.Chunks_Latest, 1))
            Mpeg4_Sample_Table::Value_Add(Stream.Frame_Chunks, 1, Lasted);
    }
    if (Indexes_First)
        return;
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
            Buffer_Skip_Bytes(4); // flags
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
    Buffer_Skip_Bytes(2); // size of an entry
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
    Buffer_Skip_Bytes(4); // reserved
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
    Buffer_Skip_Bytes(12); // reserved
    for (; Entries && Span_Left() >= 16 && Super_Index_Positions.size() < Super_Index_Maximum; Entries--)
    {
        const auto Position = Buffer_Read_Int64LE();
        Super_Index_Positions.insert(Position);
        Completeness.Reach_Tell(Position + 1);
        Buffer_Skip_Bytes(4); // size
        Stream_Current().Super_Index_Length += Buffer_Read_Int32LE();
    }
}
