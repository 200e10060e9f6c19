#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// The audio files of Sun and NeXT. Everything is told by the header.
class File_Au : public File__Analyze
{
protected:
    bool File_Header_Probe() override { return Signature_Probe({".snd"}); }
    void File_Header_Read() override;
};
