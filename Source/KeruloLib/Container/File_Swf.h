#pragma once

#include "KeruloLib/Framework/Element_Table.h"

/// Shockwave Flash (SWF File Format Specification, version 10): the movie, and the sounds and videos that its first
/// tags define. The body of a compressed file is inflated and read by a second parser.
class File_Swf final : public File__Analyze
{
public:
    File_Swf();

protected:
    bool File_Header_Probe() override;
    void File_Header_Read() override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;

private:
    static const Element_Table<File_Swf> Tags;

    bool Inflation_Wanted() const;
    void Compressed_Read();
    void Movie_Header_Read();
    void Define_Sound();
    void Define_Sprite() { Buffer_Skip_Bytes(4); }
    void Define_Video_Stream();
    void Sound_Stream_Head();
    void Sound_Describe(uint8_t Sound);

    bool Header_Is_Known = false; ///< the input begins behind the first 8 bytes
    uint8_t Version = 0;
    uint32_t File_Length = 0; ///< of the whole file when inflated
    size_t Tag_Count = 0;
};
