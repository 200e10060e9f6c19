#pragma once

#include "KeruloLib/Video/Caption/Caption_Decoders.h"

/// Captions in the user data of MPEG-2 pictures as cable systems carry them (SCTE 20): the bytes behind the type 3.
class File_Scte20 : public File__Captions
{
public:
    // Of the picture whose payload comes next.
    uint8_t Picture_Structure = 0; ///< 1 top field, 2 bottom field, 3 frame
    bool Progressive_Sequence = false;
    bool Top_Field_First = false;

protected:
    void Buffer_Parse() override;
    void Streams_Populate() override;

private:
    bool Bottom_Field(uint8_t Field_Number) const;
};
