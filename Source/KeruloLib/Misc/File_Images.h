#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

#include <vector>

// Still images of which only the header is read.

class File_Gif : public File__Analyze
{
protected:
    bool File_Header_Probe() override { return Signature_Probe({"GIF"}); }
    void Buffer_Parse() override;
};

class File_Bmp : public File__Analyze
{
protected:
    bool File_Header_Probe() override { return Signature_Probe({"BM"}); }
    void Buffer_Parse() override;
};

class File_Tiff : public File__Analyze
{
protected:
    bool File_Header_Probe() override { return Signature_Probe({{"II*\0", 4}, {"MM\0*", 4}}); }
    void Buffer_Parse() override;
};

/// Icons and cursors: a directory, an element for each image, and the images behind it.
class File_Ico : public File__Analyze
{
protected:
    bool File_Header_Probe() override { return Signature_Probe({{"\0\0\1\0", 4}, {"\0\0\2\0", 4}}); }
    void File_Header_Read() override;
    void Span_Header_Read() override { Span_Length_Set(16); }
    void Span_Data_Read() override;
    void Streams_Populate() override;

private:
    struct Ico_Entry
    {
        uint16_t Width;
        uint16_t Height;
        uint16_t Bits_Per_Pixel;
        uint32_t Size;
    };
    bool Is_Cursor = false;
    uint16_t Entries_Left = 0;
    std::vector<Ico_Entry> Entries;
};
