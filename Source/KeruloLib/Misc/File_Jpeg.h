#pragma once

#include "KeruloLib/Framework/Element_Table.h"

/// JPEG images and JPEG 2000 codestreams: the segments before the compressed data. A segment's code is its marker.
class File_Jpeg : public File__Analyze
{
public:
    explicit File_Jpeg(Stream_Kind Kind = Stream_Kind::Image)
        : Kind_Output(Kind)
    {}

protected:
    bool File_Header_Probe() override { return Signature_Probe({"\xFF\xD8", "\xFF\x4F"}); }
    void Span_Header_Read() override;
    void Span_Data_Read() override { Segments.Read(*this); }

private:
    static const Element_Table<File_Jpeg> Segments;

    void Frame_Header_Read();
    void Scan_Header_Read();
    void Application_Read();
    void Avi_Field_Read();
    void Siz_Read();
    void Cod_Read();
    void Sod_Read() { Parse_Finish(); }

    void Picture_Create(std::u16string_view Format, std::u16string_view Video_Format);
    void Field_Set(Generic_Field Field, const Field_Value& Value, Field_Write Write = Field_Write::Append);

    Stream_Kind Kind_Output;
    uint8_t Height_Multiplier = 1; ///< 2 when a picture is one field of an interlaced frame
};

/// The pictures of a video track.
class File_Jpeg_Video : public File_Jpeg
{
public:
    File_Jpeg_Video()
        : File_Jpeg(Stream_Kind::Video)
    {}
};
