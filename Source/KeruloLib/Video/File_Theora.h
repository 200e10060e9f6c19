#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// The identification header of a Theora stream, which is its first packet (Theora specification, 6.2).
class File_Theora : public File__Analyze
{
protected:
    void Span_Data_Read() override;
};
