/*
 * Recognises a file by its first four bytes, and extends the conclusion of the base.
 */
#pragma once

#include "KeruloLib/Audio/Lossless/File__Lossless.h"

/// Monkey's Audio.
class File_Ape final : public File__Lossless
{
protected:
    bool File_Header_Probe() override { return Signature_Probe({"MAC "}); }
    void File_Header_Read() override;
    void Audio_Conclude() override;
};
