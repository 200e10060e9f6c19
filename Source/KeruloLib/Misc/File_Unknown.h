#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// Accepts every input without reading it, so that a file of no known format is described as a file at least.
class File_Unknown : public File__Analyze
{
protected:
    void Input_Opened() override;
};

/// Rejects every input. It stands for formats that have a parser's name, but whose files are told by their signature
/// alone.
class File_Rejecting : public File__Analyze
{
protected:
    void Buffer_Parse() override { Parse_Reject(); }
};
