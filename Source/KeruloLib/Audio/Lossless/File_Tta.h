/*
 * Recognises a file by TTA1 at its start, and extends the conclusion of the base.
 */
#pragma once

#include "KeruloLib/Audio/Lossless/File__Lossless.h"

/// True Audio.
class File_Tta final : public File__Lossless
{
protected:
    bool File_Header_Probe() override { return Signature_Probe({"TTA1"}); }
    void File_Header_Read() override;
    void Audio_Conclude() override;
};
