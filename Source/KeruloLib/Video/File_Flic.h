#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// FLI and FLC animations: the file header.
class File_Flic : public File__Analyze
{
protected:
    void File_Header_Read() override;
};
