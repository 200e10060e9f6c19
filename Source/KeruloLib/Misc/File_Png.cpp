/*
 * Reads the signature and, for PNG, the first image header, then tries to confirm the end of the
 * file without walking through the chunks between. End_Seek jumps to where the last chunk should
 * lie, and Span_Header_Read checks what is there. If it is another chunk, parsing returns to
 * Next_Chunk and goes from chunk to chunk. Completeness is told of each chunk passed and of the
 * last one when it is met.
 */
#include "KeruloLib/Misc/File_Png.h"

#include <utility>

namespace
{
constexpr uint64_t Chunk_Smallest = 12; // length, type and checksum
}

const Element_Table<File_Png> File_Png::Chunks = {
    {"IHDR", &File_Png::Ihdr_Read},
    {"IEND", &File_Png::End_Read},
    {"MEND", &File_Png::End_Read},
};

void File_Png::File_Header_Read()
{
    const auto Signature = Buffer_Read_Int32BE();
    Buffer_Skip_Bytes(4);
    // File_Header_Probe admits three signatures only, so what is neither MNG nor PNG is JNG.
    const bool Is_Animation = Signature == Element_Code("\x8AMNG").Value;
    Last_Chunk = Element_Code(Is_Animation ? "MEND" : "IEND").Value;
    Completeness.Last_Expect();

    if (Signature == Element_Code("\x89PNG").Value)
    {
        Parse_Accept();
        Stream_Field_Set(General_Format, u"PNG");
        Stream_Create(Stream_Kind::Image);
    }
    else
    {
        const auto Format = Is_Animation ? u"MNG" : u"JNG";
        Parse_Accept();
        Stream_Create(Stream_Kind::Image);
        Stream_Field_Set(Image_Format, Format);
        Stream_Field_Set(Image_Codec, Format);
        // Filled at once, so that Ihdr_Read passes over image headers met later.
        Streams_Fill();
        End_Seek(Span_Position());
    }
}

void File_Png::Span_Header_Read()
{
    const auto Begin = Span_Position();
    const auto Data_Size = Buffer_Read_Int32BE();
    const auto Code = Buffer_Read_Int32BE();
    if (!Span_Is_Healthy())
        return;
    // The exchange clears the position, so the guess is tested once. In a file of 1000 bytes it is
    // 988; any other chunk code there sends parsing back.
    if (std::exchange(End_Sought, Unknown) == Begin && Code != Last_Chunk)
    {
        Parse_Jump(Next_Chunk);
        return;
    }
    // The sum has 64 bits, so even the greatest 32-bit length doesn't overflow.
    const auto Size = Chunk_Smallest + Data_Size;
    Completeness.Element_Begin(1, Begin, Size);
    Span_Code_Set(Code);
    Span_Length_Set(Size);
}

/// The last chunk is mostly found where the file ends. Else the chunks from Next on lead to it.
void File_Png::End_Seek(uint64_t Next)
{
    // Without a jump parsing simply goes on with the next chunk and still reaches the last one.
    if (Is_Subparser || !Settings->IsSeekable_Read() || Input_Size == Unknown || Input_Size < Next + Chunk_Smallest)
        return;
    Next_Chunk = Next;
    End_Sought = Input_Size - Chunk_Smallest;
    Parse_Jump(End_Sought);
}

void File_Png::Ihdr_Read()
{
    if (Is_Filled())
        return; // one of the images in an animation
    // 13 bytes of fields and 4 of checksum.
    if (Span_Left() != 13 + 4)
    {
        Span_Data_Short();
        return;
    }
    const auto Width = Buffer_Read_Int32BE();
    const auto Height = Buffer_Read_Int32BE();
    const auto Bit_Depth = Buffer_Read_Int8();
    const auto Colour_Type = Buffer_Read_Int8();
    const auto Compression = Buffer_Read_Int8();

    Stream_Field_Set(Image_Width, Width);
    Stream_Field_Set(Image_Height, Height);
    // Samples in a pixel, by colour type; 0 marks types that PNG doesn't define. Type 6 with a
    // depth of 8 gives 4 * 8 = 32 bits. A palette image, type 3, counts the index alone.
    constexpr uint8_t Samples[] = {1, 0, 3, 1, 2, 0, 4};
    const auto Resolution =
        Colour_Type < std::size(Samples) ? static_cast<uint8_t>(Samples[Colour_Type] * Bit_Depth) : 0;
    if (Resolution)
        Stream_Field_Set(Image_Resolution, Resolution);
    if (Compression == 0)
    {
        Stream_Field_Set(Image_Format, u"LZ77");
        Stream_Field_Set(Image_Codec, u"LZ77 variant");
    }
    Streams_Fill();
    End_Seek(Span_End_At(Span_Level));
}

void File_Png::End_Read()
{
    // Each PNG image within an MNG ends with its own IEND; only MEND ends the animation.
    if (Span_Code != Last_Chunk)
        return;
    Completeness.Last_Meet();
    Parse_Finish();
}
