#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// Subtitles in lines of text, told by the first of them.
class File_OtherText : public File__Analyze
{
protected:
    void Buffer_Parse() override;
};
