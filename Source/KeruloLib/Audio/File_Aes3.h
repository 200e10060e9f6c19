#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// AES3 audio in the packets of a transport stream (SMPTE 302M). The packets don't tell the sampling rate: it follows
/// from the times of the first two.
class File_Aes3 : public File__Analyze
{
public:
    File_Aes3() { Timing_Wanted = true; }

protected:
    void Span_Header_Read() override;
    void Span_Data_Read() override;

private:
    void Stream_Describe();
    void Sampling_Rate_Estimate();

    uint64_t First_Frame_Size = 0;
    uint64_t First_Pts = Unknown; ///< in nanoseconds
    uint8_t Channels_Code = 0;
    uint8_t Bits_Code = 0;
};
