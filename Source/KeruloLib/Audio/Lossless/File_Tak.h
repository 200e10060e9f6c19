#pragma once

#include "KeruloLib/Framework/Element_Table.h"
#include "KeruloLib/Tag/File__Tags_Helper.h"

/// TAK, lossless audio. Reads the metadata blocks before the audio frames.
class File_Tak final : public File__Tags_Helper
{
protected:
    bool File_Header_Probe() override { return Signature_Probe({"tBaK"}); }
    void File_Header_Read() override { Buffer_Skip_Bytes(4); }
    void Span_Header_Read() override;
    void Span_Data_Read() override { Blocks.Read(*this); }

private:
    static const Element_Table<File_Tak> Blocks;

    void End_Read();
    void Stream_Information_Read();
    void Encoder_Read();
};
