/*
 * Reads Dirac parse units, each a 13-byte header and its data, until a picture or the end of the
 * sequence has been seen. Sync_Seek finds the prefix, Sync_Verify passes over units until a
 * sequence header comes, Span_Header_Read sets length and code, and Span_Data_Read picks the
 * reader. The sequence header starts from a numbered base format and overrides parts of it;
 * Streams_Populate reports the result.
 */
#include "KeruloLib/Video/File_Dirac.h"

#include "KeruloLib/Framework/Video_Scan.h"

#include <algorithm>
#include <string_view>

namespace
{
constexpr std::string_view Prefix = "BBCD";
// Four bytes of prefix, one of parse code and four each for the distances to the next and the
// previous unit.
constexpr size_t Header_Size = 13;

constexpr double Frame_Rates[] = {
    0, 24000.0 / 1001, 24, 25, 30000.0 / 1001, 30, 50, 60000.0 / 1001, 60, 15000.0 / 1001, 12.5};
constexpr double Pixel_Aspect_Ratios[] = {0, 1, 10.0 / 11, 12.0 / 11, 40.0 / 33, 16.0 / 11, 4.0 / 3};

// Zero stands for unknown: an index past the end gives the same as entry 0, and Streams_Populate
// leaves such values out.
template<size_t Count>
double Table_Value(const double (&Table)[Count], uint32_t Index)
{
    return Index < Count ? Table[Index] : 0;
}
}

// The index is the base format number of the sequence header. The columns follow Picture_Format,
// the last two being indexes into the tables above: entry 8 is 720x576, 4:2:2, interlaced, 25
// frames per second and pixels of 12/11.
const File_Dirac::Picture_Format File_Dirac::Base_Formats[] = {
    {640, 480, 2, 0, 1, 1},
    {176, 120, 2, 0, 9, 2},
    {176, 144, 2, 0, 10, 3},
    {352, 240, 2, 0, 9, 2},
    {352, 288, 2, 0, 10, 3},
    {704, 480, 2, 0, 9, 2},
    {704, 576, 2, 0, 10, 3},
    {720, 480, 1, 1, 4, 2},
    {720, 576, 1, 1, 3, 3},
    {1280, 720, 1, 0, 7, 1},
    {1280, 720, 1, 0, 6, 1},
    {1920, 1080, 1, 1, 4, 1},
    {1920, 1080, 1, 1, 3, 1},
    {1920, 1080, 1, 0, 7, 1},
    {1920, 1080, 1, 0, 6, 1},
    {2048, 1080, 0, 0, 2, 1},
    {4096, 2160, 0, 0, 2, 1},
    {3840, 2160, 1, 0, 7, 1},
    {3840, 2160, 1, 0, 6, 1},
    {7680, 4320, 1, 0, 7, 1},
    {7680, 4320, 1, 0, 6, 1},
};

File_Dirac::File_Dirac()
{
    Sync_Required = true;
    Sync_Budget = 64 * 1024;
    // One picture is enough, since its data isn't parsed and the fields come from the sequence
    // header.
    Frame_Count_Limit = 1;
}

/// With the low-delay pictures of VC-2.
bool File_Dirac::Is_Picture(uint8_t Code)
{
    static constexpr uint8_t Codes[] = {0x08, 0x09, 0x0A, 0x0C, 0x0D, 0x0E, 0x48, 0x4C, 0xC8, 0xCC, 0xE8, 0xEC};
    return std::ranges::find(Codes, Code) != std::end(Codes);
}

bool File_Dirac::Sync_Seek()
{
    const std::string_view Bytes(reinterpret_cast<const char*>(Buffer_Data), Buffer_Length);
    const size_t Found = Bytes.find(Prefix, Buffer_Cursor);
    if (Found != Bytes.npos)
    {
        Buffer_Cursor = Found;
        // The parse code behind the prefix must be in the buffer too, because Sync_Verify looks at
        // it.
        return Buffer_Length - Found > Prefix.size();
    }
    // What is left may be the beginning of one.
    Buffer_Cursor = std::max(Buffer_Cursor, Buffer_Length - std::min(Buffer_Length, Prefix.size() - 1));
    // Keeps only a tail that can begin the prefix. If the buffer ends with "xBB", the cursor stops
    // at "BB" and the next data may complete it.
    while (Buffer_Cursor < Buffer_Length && !Prefix.starts_with(Bytes.substr(Buffer_Cursor)))
        Buffer_Cursor++;
    return false;
}

/// Before the sequence header other units are passed over.
bool File_Dirac::Sync_Verify()
{
    for (;;)
    {
        // A skipped unit may reach past the buffer, so the cursor can be greater than the length;
        // the minimum keeps the unsigned difference from wrapping.
        if (Buffer_Length - std::min(Buffer_Cursor, Buffer_Length) <= Prefix.size())
            return false;
        const uint8_t* const Unit = Buffer_Data + Buffer_Cursor;
        if (!std::equal(Prefix.begin(), Prefix.end(), Unit))
        {
            Sync_Locked = false;
            return true;
        }
        if (Header_Seen || Unit[Prefix.size()] == Sequence_Header)
            return true;
        if (Buffer_Length - Buffer_Cursor < Header_Size)
            return false;
        // The distance counts from the prefix. At least the header size is added, so a distance of
        // 0 still moves on by 13 bytes and the loop can't stand still.
        const uint64_t Next = Integer_BE<4>(Unit + Prefix.size() + 1);
        Buffer_Cursor += std::max<uint64_t>(Next, Header_Size);
    }
}

void File_Dirac::Span_Header_Read()
{
    Buffer_Skip_Bytes(Prefix.size());
    const auto Code = Buffer_Read_Int8();
    const auto Next = Buffer_Read_Int32BE();
    Buffer_Skip_Bytes(4);
    // The last unit may give 0 as its distance and then consists of its header alone.
    Span_Length_Set(Code == End_Of_Sequence && !Next ? Header_Size : Next);
    Span_Code_Set(Code);
}

void File_Dirac::Span_Data_Read()
{
    if (Span_Code == Sequence_Header)
        Sequence_Header_Read();
    else if (Is_Picture(static_cast<uint8_t>(Span_Code)))
        Picture_Read();
    else if (Span_Code == End_Of_Sequence && !Ignore_End_Of_Sequence)
    {
        Parse_Accept();
        Parse_Finish();
    }
}

void File_Dirac::Sequence_Header_Read()
{
    const auto Number = [this] { return Bits_Read_Golomb_Interleaved(); };
    // Two statements fix the order in which numerator and denominator are read. A zero denominator
    // gives 0, which is unknown.
    const auto Ratio = [&] {
        const double Numerator = Number();
        const uint32_t Denominator = Number();
        return Denominator ? Numerator / Denominator : 0;
    };
    Bits_Attach();
    const uint32_t Major_Version = Number();
    for (int Skipped = 0; Skipped < 3; Skipped++)
        Number(); // minor version, profile and level
    // Later major versions are not read any further. The header still counts as seen, so pictures
    // are let through; unless an earlier header filled the values, only format and codec are
    // reported.
    if (Major_Version > 2)
    {
        Bits_Detach();
        Header_Seen = true;
        return;
    }

    const uint32_t Base = Number();
    // An unknown base format starts with zero sizes and with a chroma format and sampling outside
    // their tables.
    auto Read = Base < std::size(Base_Formats) ? Base_Formats[Base] : Picture_Format();
    if (Bits_Read_Flag())
    {
        Read.Width = Number();
        Read.Height = Number();
    }
    if (Bits_Read_Flag())
        Read.Chroma_Format = Number();
    if (Bits_Read_Flag())
        Read.Source_Sampling = Number();
    double Rate = Table_Value(Frame_Rates, Read.Frame_Rate_Index);
    if (Bits_Read_Flag())
    {
        const uint32_t Index = Number();
        // Index 0 announces an explicit ratio, such as 30000 and 1001 for 29.97. It may be read
        // only in that case, or the fields behind it would shift.
        Rate = Index ? Table_Value(Frame_Rates, Index) : Ratio();
    }
    double Pixel = Table_Value(Pixel_Aspect_Ratios, Read.Pixel_Aspect_Index);
    if (Bits_Read_Flag())
    {
        const uint32_t Index = Number();
        Pixel = Index ? Table_Value(Pixel_Aspect_Ratios, Index) : Ratio();
    }
    // Without a clean area of its own the whole picture counts, so this has to follow the custom
    // size.
    uint32_t Clean[] = {Read.Width, Read.Height};
    if (Bits_Read_Flag())
    {
        for (uint32_t& Size : Clean)
            Size = Number();
        Number(); // offsets
        Number();
    }
    Bits_Detach();
    if (!Span_Is_Healthy())
        return;

    // Nothing is taken over from a header that ended too early.
    Format = Read;
    Clean_Width = Clean[0];
    Clean_Height = Clean[1];
    Frame_Rate = Rate;
    Pixel_Aspect_Ratio = Pixel;
    Header_Seen = true;
}

void File_Dirac::Picture_Read()
{
    Picture_Count++;
    Frame_Counter++;
    const bool Is_Last = Span_End_At(Span_Level) >= Input_Size;
    // The end of the input is tested as well, in case the limit is higher than the pictures
    // present.
    if ((Picture_Count >= Frame_Count_Limit || Is_Last) && !Is_Accepted())
    {
        Parse_Accept();
        Parse_Finish();
    }
}

void File_Dirac::Streams_Populate()
{
    Stream_Create(Stream_Kind::Video);
    Stream_Field_Set(Video_Format, u"Dirac");
    Stream_Field_Set(Video_Codec, u"Dirac");
    if (Clean_Width)
        Stream_Field_Set(Video_Width, Clean_Width);
    if (Clean_Height)
        Stream_Field_Set(Video_Height, Clean_Height);
    if (Pixel_Aspect_Ratio > 0)
    {
        // The display ratio uses the clean area: pixels of 12/11 at 720x576 give 1.091 * 1.25 =
        // 1.364.
        Stream_Field_Set(Video_PixelAspectRatio, Pixel_Aspect_Ratio, Field_Write::Replace);
        if (Clean_Height)
            Stream_Field_Set(
                Video_DisplayAspectRatio, Pixel_Aspect_Ratio * Clean_Width / Clean_Height, Field_Write::Replace);
    }
    if (Frame_Rate > 0)
        Stream_Field_Set(Video_FrameRate, Frame_Rate);
    static constexpr std::u16string_view Chroma_Formats[] = {u"4:4:4", u"4:2:2", u"4:2:0"};
    if (Format.Chroma_Format < std::size(Chroma_Formats))
        Stream_Field_Set(Video_Colorimetry, Chroma_Formats[Format.Chroma_Format]);
    // The initial value is far above 1, so an unknown sampling sets no scan type.
    if (Format.Source_Sampling <= 1)
        Video_Scan_Set(*this, Format.Source_Sampling ? u"Interlaced" : u"Progressive");
}
