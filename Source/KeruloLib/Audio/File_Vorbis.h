#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// The headers of a Vorbis stream. Whoever feeds it gives a packet in each buffer: the identification header whole,
/// the later ones without their first byte, the packet type.
class File_Vorbis final : public File__Analyze
{
public:
    File_Vorbis() { Payload_Whole = true; }

protected:
    void Span_Data_Read() override;

private:
    void Identification_Read();
    void Setup_Read();
    bool Codebook_Skip();
    void Floor_Read();
};
