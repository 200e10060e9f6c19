/*
 * Reads the marker segments of a JPEG or JPEG 2000 picture and finishes where the compressed data
 * begins. The header step gives each segment a code and a length, and the table sends it to the
 * reader for that code. Kind_Output decides whether the results go to an Image or a Video stream.
 * An "AVI1" segment can create the Video stream before the frame header comes, so the later steps
 * fill that stream and do not add a second.
 */
#include "KeruloLib/Misc/File_Jpeg.h"

#include "KeruloLib/Framework/Video_Scan.h"

#include <algorithm>

namespace
{
constexpr uint64_t Fill = 0xFFFF; ///< code of the bytes before a marker
}

const Element_Table<File_Jpeg> File_Jpeg::Segments = {
    {0xFF51, &File_Jpeg::Siz_Read},
    {0xFF52, &File_Jpeg::Cod_Read},
    {0xFF93, &File_Jpeg::Sod_Read},
    // All but the tables 0xFFC4 and 0xFFCC, and the reserved 0xFFC8.
    {0xFFC0, &File_Jpeg::Frame_Header_Read},
    {0xFFC1, &File_Jpeg::Frame_Header_Read},
    {0xFFC2, &File_Jpeg::Frame_Header_Read},
    {0xFFC3, &File_Jpeg::Frame_Header_Read},
    {0xFFC5, &File_Jpeg::Frame_Header_Read},
    {0xFFC6, &File_Jpeg::Frame_Header_Read},
    {0xFFC7, &File_Jpeg::Frame_Header_Read},
    {0xFFC9, &File_Jpeg::Frame_Header_Read},
    {0xFFCA, &File_Jpeg::Frame_Header_Read},
    {0xFFCB, &File_Jpeg::Frame_Header_Read},
    {0xFFCD, &File_Jpeg::Frame_Header_Read},
    {0xFFCE, &File_Jpeg::Frame_Header_Read},
    {0xFFCF, &File_Jpeg::Frame_Header_Read},
    {0xFFDA, &File_Jpeg::Scan_Header_Read},
    {0xFFE0, &File_Jpeg::Application_Read},
};

void File_Jpeg::Span_Header_Read()
{
    // A marker may follow any number of fill bytes (ITU-T T.81, B.1.1.2).
    const std::string_view Bytes(reinterpret_cast<const char*>(Buffer_Data + Buffer_Cursor), Span_Left());
    if (Bytes.starts_with("\xFF\xFF"))
    {
        Span_Code_Set(Fill);
        // For FF FF FF E0 the first other byte is at 3, so the length is 2 and FF E0 is left as
        // the marker. When only FF bytes are there, the last one stays, since it may begin a
        // marker.
        Span_Length_Set(std::min(Bytes.find_first_not_of('\xFF'), Bytes.size()) - 1);
        return;
    }
    const auto Marker = Buffer_Read_Int16BE();
    // These markers stand without a length field; reading one would take bytes of whatever
    // follows.
    const bool Is_Alone =
        Marker == 0xFF01 || Marker == 0xFF4F || Marker == 0xFF93 || (Marker >= 0xFFD0 && Marker <= 0xFFD9);
    // The length field counts its own two bytes but not the marker: a value of 17 makes a span of
    // 19.
    Span_Length_Set(Is_Alone ? 2 : 2 + uint64_t{Buffer_Read_Int16BE()});
    Span_Code_Set(Marker);
}

// The generic field is mapped to the field of the output kind, so callers need not tell Image from
// Video.
void File_Jpeg::Field_Set(Generic_Field Field, const Field_Value& Value, Field_Write Write)
{
    Stream_Field_Set(0, Generic_Field_Index(Kind_Output, Field), Value, Write);
}

void File_Jpeg::Picture_Create(std::u16string_view Format, std::u16string_view Video_Format)
{
    Parse_Accept();
    // The stream may already be there from Avi_Field_Read.
    if (!Stream_Count_Query(Kind_Output))
        Stream_Create(Kind_Output);
    const bool Is_Image = Kind_Output == Stream_Kind::Image;
    Field_Set(Generic_Field::Format, Is_Image ? Format : Video_Format);
    Field_Set(Generic_Field::Codec, Is_Image ? Format : Video_Format);
    if (Is_Image)
        Field_Set(Generic_Field::Codec_String, Format, Field_Write::Replace);
}

void File_Jpeg::Frame_Header_Read()
{
    const auto Precision = Buffer_Read_Int8();
    const auto Height = Buffer_Read_Int16BE();
    const auto Width = Buffer_Read_Int16BE();
    const size_t Components = Buffer_Read_Int8();
    Buffer_Skip_Bytes(3 * Components);
    // The component count must account for the whole segment: three components take 6 + 9 = 15
    // bytes, and a remainder means that this is no valid header.
    if (Span_Left())
        Span_Mark_Broken();
    if (!Span_Is_Healthy())
        return;

    // Tests the format and not the stream, because "AVI1" creates a stream without a format.
    if (!Stream_Field_Get(0, Generic_Field_Index(Kind_Output, Generic_Field::Format)).empty())
        return; // the first describes the picture

    Picture_Create(u"JPEG", u"M-JPEG");
    if (Kind_Output == Stream_Kind::Video)
        Field_Set(Generic_Field::InternetMediaType, u"video/JPEG", Field_Write::Replace);
    const bool Is_Image = Kind_Output == Stream_Kind::Image;
    Stream_Field_Set(0, Is_Image ? Field_Ref(Image_Resolution) : Field_Ref(Video_Resolution), Precision);
    // A field of 240 lines from an interlaced frame is reported as 480.
    Stream_Field_Set(0, Is_Image ? Field_Ref(Image_Height) : Field_Ref(Video_Height), Height * Height_Multiplier);
    Stream_Field_Set(0, Is_Image ? Field_Ref(Image_Width) : Field_Ref(Video_Width), Width);
}

void File_Jpeg::Scan_Header_Read()
{
    const size_t Components = Buffer_Read_Int8();
    Buffer_Skip_Bytes(2 * Components + 3);
    if (Span_Left())
        Span_Mark_Broken();
    // The frame header comes before the scan, so nothing more is needed once this one is sound.
    if (Span_Is_Healthy())
        Parse_Finish();
}

void File_Jpeg::Application_Read()
{
    if (Span_Left() < 4)
        Span_Mark_Broken();
    else if (Buffer_Read_Int32BE() == Element_Code("AVI1").Value)
        Avi_Field_Read();
}

/// Which field of a frame the picture is (OpenDML AVI M-JPEG File Format Subcommittee, "AVI1").
void File_Jpeg::Avi_Field_Read()
{
    // What is left after the four letters must have one of two lengths. Otherwise 0xFF stands for
    // unknown, and the stream is created without a scan type.
    const bool Is_Known = Span_Left() == 8 || Span_Left() == 10;
    const auto Polarity = Is_Known ? Buffer_Read_Int8() : uint8_t{0xFF};
    // Only the first such segment of a video picture counts, and only before anything else has
    // accepted the file.
    if (Is_Accepted() || Kind_Output != Stream_Kind::Video)
        return;
    Parse_Accept();
    Stream_Create(Stream_Kind::Video);
    if (Polarity == 0)
        Video_Scan_Set(*this, u"Progressive");
    else if (Polarity <= 2)
    {
        Video_Scan_Set(*this, u"Interlaced", Polarity == 1 ? u"TFF" : u"BFF");
        // Has to be set before the frame header is read, which multiplies the height by it.
        Height_Multiplier = 2;
    }
}

// ---- JPEG 2000 (ISO/IEC 15444-1, annex A)

void File_Jpeg::Siz_Read()
{
    Buffer_Skip_Bytes(2);
    const auto Width = Buffer_Read_Int32BE();
    const auto Height = Buffer_Read_Int32BE();
    Buffer_Skip_Bytes(6 * 4); // offsets and tiles
    const size_t Components = Buffer_Read_Int16BE();
    Buffer_Skip_Bytes(3 * Components);
    // Three bytes for each component must end the segment exactly.
    if (Span_Left())
        Span_Mark_Broken();
    if (!Span_Is_Healthy())
        return;

    Picture_Create(u"JPEG 2000", u"M-JPEG 2000");
    const bool Is_Image = Kind_Output == Stream_Kind::Image;
    Stream_Field_Set(0, Is_Image ? Field_Ref(Image_Width) : Field_Ref(Video_Width), Width);
    Stream_Field_Set(0, Is_Image ? Field_Ref(Image_Height) : Field_Ref(Video_Height), Height);
}

void File_Jpeg::Cod_Read()
{
    Buffer_Skip_Bytes(9); // style, order, layers, components, levels and code blocks
    const auto Transformation = Buffer_Read_Int8();
    // Needs the stream that the size segment creates. Bytes may follow the transformation, so a
    // remainder is not an error here; values above 1 set nothing.
    if (Span_Is_Healthy() && Stream_Count_Query(Kind_Output) && Transformation <= 1)
        Field_Set(Generic_Field::Format_Profile, Transformation ? u"Reversible" : u"Irreversible");
}
