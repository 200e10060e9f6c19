#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// An AAC track of which only the container's codec identifier is known. It needs no bytes.
class File_Aac : public File__Analyze
{
public:
    Text_String Codec_Hint; ///< "A_AAC/MPEG4/LC"; may be empty

protected:
    void Buffer_Parse() override;
};
