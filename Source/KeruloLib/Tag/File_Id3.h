#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// ID3v1 tags: the 128 bytes at the end of an audio file.
class File_Id3 final : public File__Analyze
{
protected:
    void Buffer_Parse() override;
};
