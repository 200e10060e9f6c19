#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// The two headers of a Speex stream. Whoever feeds it gives a packet in each buffer.
class File_Speex final : public File__Analyze
{
public:
    File_Speex() { Payload_Whole = true; }

protected:
    void Span_Data_Read() override;

private:
    void Header_Read();
    void Comments_Read();

    bool Header_Done = false;
};
