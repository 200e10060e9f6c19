#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// Audio of PlayStation 2 games, from the packets of a program stream: a header block, then the audio in another.
class File_Ps2Audio : public File__Analyze
{
protected:
    void Buffer_Parse() override;

private:
    void Header_Read();
    void Body_Read();

    uint64_t BitRate = 0;
};
