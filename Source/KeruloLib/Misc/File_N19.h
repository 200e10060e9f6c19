#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// EBU subtitles (EBU Tech 3264): a block of general information, then a block of 128 bytes for each subtitle, of which
/// the first and the last are read.
class File_N19 : public File__Analyze
{
protected:
    bool File_Header_Probe() override;
    void File_Header_Read() override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;

private:
    uint64_t Time_Read();

    uint8_t Frame_Rate = 25;
    uint64_t First_Time_In = Unknown;
};
