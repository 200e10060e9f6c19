#pragma once

#include "KeruloLib/Framework/File__Start_Codes.h"

/// SKM files of mobile phones: packets of MPEG-4 Visual, of which the first one describes the video.
class File_Skm : public File__Start_Codes
{
protected:
    bool File_Header_Probe() override;
    void File_Header_Read() override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;
};
