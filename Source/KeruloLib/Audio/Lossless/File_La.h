/*
 * Recognises only files that begin with LA04, whose header has fixed offsets.
 */
#pragma once

#include "KeruloLib/Audio/Lossless/File__Lossless.h"

/// LA, lossless audio.
class File_La final : public File__Lossless
{
protected:
    bool File_Header_Probe() override { return Signature_Probe({"LA04"}); }
    void File_Header_Read() override;
};
