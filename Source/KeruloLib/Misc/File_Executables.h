#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// Programs and object files of Unix.
class File_Elf : public File__Analyze
{
protected:
    bool File_Header_Probe() override { return Signature_Probe({"\x7F\x45LF"}); }
    void Buffer_Parse() override;
};

/// Programs of DOS and Windows.
class File_Mz : public File__Analyze
{
protected:
    bool File_Header_Probe() override { return Signature_Probe({"MZ"}); }
    void Buffer_Parse() override;
};
