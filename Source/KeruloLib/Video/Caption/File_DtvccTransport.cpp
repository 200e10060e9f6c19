/*
 * Reads a header and as many items as it announces, in the layout that Carrier_Kind selects, and
 * passes each pair on through Pair_Read.
 */
#include "KeruloLib/Video/Caption/File_DtvccTransport.h"

void File_DtvccTransport::Streams_Populate()
{
    if (Carrier_Kind == Carrier::Dvd)
        Decoders.Streams_Merge(*this, u"DVD-", u"DVD-Video");
    else
        Decoders.Streams_Merge(*this, u"608-", u"EIA-708", Field_First);
}

void File_DtvccTransport::Buffer_Parse()
{
    const bool Dvd = Carrier_Kind == Carrier::Dvd;
    const uint8_t Header = Buffer_Read_Int8();
    // An ATSC count holds only with its flag 0x40: 0xD4 gives 20 items, 0x94 gives none.
    size_t Count = Dvd ? Header & 0x7F : Header & 0x40 ? Header & 0x1F : 0;
    if (!Dvd)
        Buffer_Skip_Bytes(1);

    const uint8_t Fixed_Bits = Dvd ? 0x86 : 0x80;
    for (; Count && Span_Is_Healthy(); Count--)
    {
        const uint8_t Item = Buffer_Read_Int8();
        if ((Item & Fixed_Bits) != Fixed_Bits)
            Span_Mark_Broken();
        Pair_Read(Dvd ? ~Item & 1 : Item & 3, Dvd || Item & 4); // on DVDs the first field is the one marked 1
    }
    Buffer_Skip_Rest();
}
