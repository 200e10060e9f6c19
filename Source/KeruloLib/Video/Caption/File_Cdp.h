#pragma once

#include "KeruloLib/Video/Caption/Caption_Decoders.h"

/// Caption distribution packets (SMPTE 334-2), which ancillary data carries: each buffer is one packet.
class File_Cdp : public File__Captions
{
protected:
    void Buffer_Parse() override;
    void Streams_Populate() override;

private:
    bool Section_Read();
    void Captions_Read();
};
