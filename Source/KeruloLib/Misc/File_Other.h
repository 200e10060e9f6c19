#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// Names the formats that are told by their first bytes alone.
class File_Other : public File__Analyze
{
protected:
    void Buffer_Parse() override;
};
