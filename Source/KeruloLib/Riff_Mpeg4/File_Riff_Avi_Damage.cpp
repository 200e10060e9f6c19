#include "KeruloLib/Container/Codec_Parser.h"
#include "KeruloLib/Dv/Dv_Tracks.h"
#include "KeruloLib/Riff_Mpeg4/File_Riff.h"

#include <algorithm>

// An AVI that has lost some of its headers. Rescued drives have zeros in place of bad sectors: what lies behind them is
// found by the codes of the chunks, and by the frames of DV themselves.

namespace
{
constexpr uint64_t Chunk_Usual_Maximum = 1024 * 1024; ///< twice the largest frame of DV
constexpr size_t List_Header_Size = 12;

/// Holds the rest of a frame, and a whole one of any size with what follows it.
constexpr size_t Search_Size = DvDif_Frame_Largest + 16 * DvDif_System::Sequence_Size;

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

}

/// Whether zeros took the name of a chunk that may have told of a stream.
bool File_Riff::Stream_Is_Lost(uint32_t Code) const
{
    const auto Parent = Span_Code_At(Span_Level - 2);
    const bool Is_Of_Streams = Parent == Element_Code("hdrl").Value || Parent == Element_Code("strl").Value ||
                               (Parent == Element_Code("AVI ").Value && Stream_Records.empty());
    const auto Is_Zero = [Code](int Shift) { return !(Code >> Shift & 0xFF); };
    return Is_Of_Streams && (Is_Zero(24) || Is_Zero(16) || Is_Zero(8) || Is_Zero(0));
}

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
        if (Is_Dv && Is_Next)
        {
            // Its size may be lost: that of anything but a frame must lead to the next chunk.
            const uint64_t Next = Offset + Header_Minimum + uint64_t{Chunk.Size};
            const bool Is_Known = Is_Dv_Frame_Size(Chunk.Size) || Next + List_Header_Size > Span_Size;
            Is_Believable &=
                Chunk.Size != Index_Flag_Keyframe &&
                (Is_Known || Code_Is_Possible(Bytes - Offset + Next) || Code_Is_Possible(Bytes - Offset + Next + 1));
        }
        else if (Is_Dv)
            Is_Believable &= Chunk.Size % DvDif_System::Block_Size == 0;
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

/// The frame that the DIF sequence found there belongs to.
File_Riff::Frame_Place File_Riff::Movi_Frame_At(size_t Offset) const
{
    const uint8_t* const Bytes = Buffer_Data + Buffer_Cursor;
    const size_t Left = Span_Size;
    if (Left - Offset < DvDif_Blocks_Follow_Size || !DvDif_Sequence_Begins(Bytes + Offset))
        return {};
    const size_t Frame_Part = DvDif_Position(Bytes + Offset) * DvDif_System::Block_Size;
    if (Offset < Frame_Part)
        return {}; // the rest of a frame that was begun before
    const size_t Begin = Offset - Frame_Part;
    for (const DvDif_System& System : DvDif_Systems)
        if (const size_t Size = System.Frame_Size();
            Left - Begin >= Size + Header_Minimum && Code_Is_Possible(Bytes + Begin + Size))
            return {Begin, Size, true};
    const bool Is_50 = Bytes[Offset + 3] & 0x80;
    return {Begin, DvDif_System_Find(Is_50, 0, false, false).Frame_Size(), false};
}

/// The code of a frame's chunk, which stands before it, or is that of the stream of DV.
uint32_t File_Riff::Movi_Frame_Code(size_t Offset) const
{
    if (Offset >= Header_Minimum)
    {
        const uint8_t* const Header = Buffer_Data + Buffer_Cursor + Offset - Header_Minimum;
        if (const auto Code = Integer_BE<4>(Header); Code_Is_Possible(Header) && Stream_Number(Code) != Text_None)
            return static_cast<uint32_t>(Code);
    }
    const auto Dv = std::ranges::find(Stream_Records, true, &Riff_Stream_Record::Is_Dv);
    const auto Number = Dv != Stream_Records.end() ? static_cast<uint32_t>(Dv - Stream_Records.begin()) : 0;
    return static_cast<uint32_t>(Element_Code("00dc").Value) + (Number / 10 << 24) + (Number % 10 << 16);
}

/// Whether frames of DV tell what the headers don't.
bool File_Riff::Dv_Is_Sought() const
{
    return Stream_Records.empty() || std::ranges::any_of(Stream_Records,
                                         [](const auto& Stream) { return Stream.Is_Dv || Stream.Dv_Is_Possible(); });
}

Riff_Stream_Record* File_Riff::Dv_Stream_Make(uint64_t Code)
{
    const auto Number = Stream_Number(Code);
    if (Number == Text_None)
        return nullptr;
    Stream_Records.reserve(Streams_Maximum);
    Stream_Records.resize(std::max(Stream_Records.size(), Number + 1));
    auto& Stream = Stream_Records[Number];
    const bool Is_Listed = Stream.Kind != Stream_Kind::None;
    if (!Is_Listed)
    {
        Stream.Pos = Stream_Create(Stream_Kind::Video).Pos;
        Stream.Kind = Stream_Kind::Video;
    }
    Stream.Parser = Codec_Parser_Make(*this, {Stream_Kind::Video, Stream.Pos}, u"DV", {});
    Stream.Is_Dv = true;
    Subparser_Open(Stream.Parser.get(), Input_Size);
    Dv_Track_Begin(Stream.Parser.get(), Stream_Records, &Riff_Stream_Record::Pos, Is_Listed);
    return &Stream;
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
    const bool Is_Frame_Possible = Dv_Is_Sought();
    const bool Is_Enough = !Is_Frame_Possible || Left >= Search_Size || Span_Is_Complete();
    for (size_t Offset = 0; Offset < End && (Offset <= 1 || Is_Enough); Offset += DvDif_Step(Bytes + Offset))
    {
        const auto Chunk = Code_Is_Possible(Bytes + Offset) ? Movi_Chunk_At(Offset) : Chunk_Header();
        if (Chunk.Code && Offset <= 1)
            return Header_Set(Chunk.Code, Offset + Header_Minimum, Chunk.Size, 0);
        Span_Offset = 0;
        Movi_Is_Damaged |= Offset > 1;
        if (Chunk.Code)
            return Header_Set(0, 0, Offset, 0);
        if (const auto Frame = Is_Frame_Possible ? Movi_Frame_At(Offset) : Frame_Place(); Frame.Size)
        {
            Span_Offset = Frame.Offset;
            return Header_Set(Movi_Frame_Code(Frame.Offset), Frame.Offset, Frame.Size, 0);
        }
    }
    if (!Is_Enough)
    {
        Span_Wait_More();
        return;
    }
    // A frame that begins in what is lost is told by what comes behind it.
    const size_t Kept = Is_Frame_Possible ? 12 * DvDif_System::Sequence_Size : Left - End;
    Header_Set(0, 0, Span_Is_Complete() ? Left : Left - Kept, 0);
}

/// Whether a file that begins with zeros is an AVI: frames of DV have the header of a chunk before them, or others
/// behind.
bool File_Riff::File_Header_Probe()
{
    if (Is_Subparser || Span_Left() < sizeof(uint32_t) || Buffer_Peek_Int32BE())
        return true;
    if (Span_Left() < Search_Size && !Span_Is_Complete())
        return false;
    for (size_t Offset = 0; Offset < Span_Left() && !Is_Avi; Offset++)
    {
        const auto Frame = Movi_Frame_At(Offset);
        const uint8_t* const Header = Buffer_Data + Buffer_Cursor + Frame.Offset - Header_Minimum;
        Is_Avi = Frame.Is_Followed || (Frame.Size && Frame.Offset >= Header_Minimum && Code_Is_Possible(Header) &&
                                          Is_Dv_Frame_Size(Integer_LE<4>(Header + 4)));
    }
    if (Is_Avi)
    {
        Form_Accept(u"AVI");
        Completeness.Part_Lose(); // some capture programs write the headers last
    }
    return true;
}
