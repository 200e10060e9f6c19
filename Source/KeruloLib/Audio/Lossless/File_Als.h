#pragma once

#include "KeruloLib/Audio/Lossless/File__Lossless.h"

/// MPEG-4 ALS (ISO/IEC 14496-3, subpart 11) in a file of its own.
class File_Als final : public File__Lossless
{
protected:
    bool File_Header_Probe() override { return Signature_Probe({{"ALS\0", 4}}); }
    void File_Header_Read() override;
};
