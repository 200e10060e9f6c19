#pragma once

#include "KeruloLib/Framework/Element_Table.h"

/// PNG images, and the MNG animations and JNG images of the same family. Reads the image header, IHDR, and looks for
/// the last chunk, without which the file is cut off.
class File_Png final : public File__Analyze
{
protected:
    bool File_Header_Probe() override
    {
        return Signature_Probe({"\x89PNG\r\n\x1A\n", "\x8AMNG\r\n\x1A\n", "\x8BJNG\r\n\x1A\n"});
    }
    void File_Header_Read() override;
    void Span_Header_Read() override;
    void Span_Data_Read() override { Chunks.Read(*this); }

private:
    static const Element_Table<File_Png> Chunks;

    void Ihdr_Read();
    void End_Seek(uint64_t Next);
    void End_Read();

    uint64_t Last_Chunk = 0;
    uint64_t End_Sought = Unknown;
    uint64_t Next_Chunk = 0;
};
