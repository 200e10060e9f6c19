/*
 * Reads the headers of GIF, bitmap, TIFF and icon files and describes the images without decoding
 * them. The first three do all their work in one parse step. Icons go through a directory instead:
 * the file header gives the number of entries, each entry is checked and stored, and the streams
 * are made from the stored list once the last entry has been accepted.
 */
#include "KeruloLib/Misc/File_Images.h"

#include <cstdlib>

// ---- GIF

void File_Gif::Buffer_Parse()
{
    Buffer_Skip_Bytes(3);
    const auto Version = Buffer_Read_Text_Local(3);
    const auto Width = Buffer_Read_Int16LE();
    const auto Height = Buffer_Read_Int16LE();
    Buffer_Skip_Bytes(3); // colours and aspect ratio
    if (!Span_Is_Healthy())
        return;

    Parse_Accept();
    Stream_Create(Stream_Kind::Image);
    Stream_Field_Set(Image_Width, Width);
    Stream_Field_Set(Image_Height, Height);
    Stream_Field_Set(Image_Format, u"GIF");
    Stream_Field_Set(Image_Format_Profile, Version);
    // Version "89a" gives "GIF89a".
    Stream_Field_Set(Image_Codec, u"GIF" + Version);
    Parse_Finish();
}

// ---- Bitmap

void File_Bmp::Buffer_Parse()
{
    Buffer_Skip_Bytes(2);
    const auto File_Size = Buffer_Read_Int32LE();
    Buffer_Skip_Bytes(8);
    const auto Header_Size = Buffer_Read_Int32LE();
    const auto Width = static_cast<int32_t>(Buffer_Read_Int32LE());
    const auto Height = static_cast<int32_t>(Buffer_Read_Int32LE());
    Buffer_Skip_Bytes(2);
    const auto Resolution = Buffer_Read_Int16LE();
    const auto Compression = Buffer_Read_Int32LE();
    if (!Span_Is_Healthy())
        return;
    // Two letters are a weak signature, so the size in the header must also match the input.
    if (File_Size != Input_Size)
    {
        Parse_Reject();
        return;
    }

    Parse_Accept();
    Stream_Field_Set(General_Format, u"Bitmap");
    Stream_Create(Stream_Kind::Image);
    // With another header size, such as the 12 bytes of the oldest form with its 16-bit
    // dimensions, the values read above are not these fields. The image is then reported without
    // them.
    if (Header_Size == 40 || Header_Size == 108 || Header_Size == 124) // the larger ones begin with the same fields
    {
        static constexpr std::u16string_view Compressions[] = {u"RGB", u"RLE", u"RLE", u"Bit field", u"JPEG", u"PNG"};
        // Widened first, because the absolute value of the lowest 32-bit number does not fit in 32
        // bits.
        Stream_Field_Set(Image_Width, std::abs(int64_t{Width}));
        Stream_Field_Set(Image_Height, std::abs(int64_t{Height})); // negative when the rows begin at the top
        Stream_Field_Set(Image_Resolution, Resolution);
        if (Compression < std::size(Compressions))
        {
            Stream_Field_Set(Image_Format, Compressions[Compression]);
            Stream_Field_Set(Image_Codec, Compressions[Compression]);
        }
    }
    Parse_Finish();
}

// ---- TIFF

void File_Tiff::Buffer_Parse()
{
    // The signature probe is the whole test; no tag is read.
    Parse_Accept();
    Stream_Create(Stream_Kind::Image);
    Stream_Field_Set(Image_Format, u"TIFF");
    Stream_Field_Set(Image_Codec, u"TIFF");
    Parse_Finish();
}

// ---- Icons and cursors

void File_Ico::File_Header_Read()
{
    Buffer_Skip_Bytes(2);
    Is_Cursor = Buffer_Read_Int16LE() == 2;
    Entries_Left = Buffer_Read_Int16LE();
    // Zero must stop here, as the countdown of entries would wrap to 65535.
    if (Span_Is_Healthy() && !Entries_Left)
        Parse_Reject();
}

void File_Ico::Span_Data_Read()
{
    const auto Size_Read = [this] {
        const uint16_t Size = Buffer_Read_Int8();
        // One byte cannot hold 256, so the format writes it as 0.
        return Size ? Size : uint16_t{256};
    };
    Ico_Entry Entry;
    Entry.Width = Size_Read();
    Entry.Height = Size_Read();
    Buffer_Skip_Bytes(4); // colours and planes
    Entry.Bits_Per_Pixel = Buffer_Read_Int16LE();
    Entry.Size = Buffer_Read_Int32LE();
    const uint64_t Offset = Buffer_Read_Int32LE();
    if (!Span_Is_Healthy())
        return;
    // The image must lie behind the directory entry and inside the input. Offset is compared
    // first, so the subtraction cannot wrap: with an input of 1000 and an offset of 900, a size of
    // 101 is rejected.
    if (Offset < Span_Position() || Offset > Input_Size || Entry.Size > Input_Size - Offset)
    {
        Parse_Reject();
        return;
    }
    Entries.push_back(Entry);
    // Accepts only after the last entry, so one bad entry rejects the file.
    if (--Entries_Left)
        return;
    Parse_Accept();
    Parse_Finish();
}

void File_Ico::Streams_Populate()
{
    Stream_Field_Set(General_Format, Is_Cursor ? u"CUR" : u"ICO");
    for (const auto& Entry : Entries)
    {
        Stream_Create(Stream_Kind::Image);
        Stream_Field_Set(Image_Width, Entry.Width);
        Stream_Field_Set(Image_Height, Entry.Height);
        // In a cursor these bytes hold the hotspot, not a depth.
        if (!Is_Cursor)
            Stream_Field_Set(Image_Resolution, Entry.Bits_Per_Pixel);
        Stream_Field_Set(Image_StreamSize, Entry.Size);
    }
}
