#pragma once

#include "KeruloLib/Video/Caption/Caption_Decoders.h"

/// Captions in the user data of MPEG pictures: the cc_data structure of ATSC A/53, or that of DVDs.
class File_DtvccTransport : public File__Captions
{
public:
    enum class Carrier : uint8_t
    {
        Atsc, ///< the bytes behind "GA94" and its type 3
        Dvd,  ///< the bytes behind "CC" 0x01 0xF8
    };

    /// The fields of line 21 are numbered from the given number on.
    explicit File_DtvccTransport(Carrier Kind, size_t First_Field = 1)
        : Carrier_Kind(Kind)
        , Field_First(First_Field)
    {}

protected:
    void Buffer_Parse() override;
    void Streams_Populate() override;

private:
    const Carrier Carrier_Kind;
    const size_t Field_First;
};
