#pragma once

#include "KeruloLib/Tag/File__Tags_Helper.h"

/// AAC behind a single header (ADIF, ISO/IEC 13818-7).
class File_Adif : public File__Tags_Helper
{
protected:
    bool File_Header_Probe() override { return Signature_Probe({"ADIF"}); }
    void File_Header_Read() override;
};
