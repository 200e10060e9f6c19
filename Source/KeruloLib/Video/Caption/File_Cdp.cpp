/*
 * Takes one packet apart: behind a header of seven bytes, sections follow one another, each known
 * by its first byte, until one is unknown or the span ends. Those without captions are skipped;
 * the caption section passes its pairs on through Pair_Read.
 */
#include "KeruloLib/Video/Caption/File_Cdp.h"

#include <algorithm>

void File_Cdp::Streams_Populate()
{
    Decoders.Streams_Merge(*this, u"608-", u"CDP");
}

void File_Cdp::Buffer_Parse()
{
    Buffer_Skip_Bytes(7);
    while (Span_Left() && Section_Read())
        ;
    Buffer_Skip_Rest();
}

/// False when no section begins here.
bool File_Cdp::Section_Read()
{
    const uint8_t Section = Buffer_Read_Int8();
    if (Section == 0x71) // time code
        Buffer_Skip_Bytes(4);
    else if (Section == 0x72)
        Captions_Read();
    else if (Section == 0x73) // service information
        Buffer_Skip_Bytes(size_t{7} * (Buffer_Read_Int8() & 0x0F));
    else if (Section == 0x74) // footer
        Buffer_Skip_Bytes(3);
    else if (Section >= 0x75 && Section <= 0xEF)
        Buffer_Skip_Bytes(Buffer_Read_Int8());
    else
        return Section == 0xFF; // padding
    return true;
}

void File_Cdp::Captions_Read()
{
    const uint8_t Header = Buffer_Read_Int8();
    // Narrowing makes the loop below end with the announced items: a count of 20 gives 60 bytes,
    // or what is left if that is less.
    const Span_Narrow Items(*this, std::min<size_t>(size_t{3} * (Header & 0x1F), Span_Left()));
    if ((Header & 0xE0) != 0xE0)
        Span_Mark_Broken();
    while (Span_Left())
    {
        const uint8_t Item = Buffer_Read_Int8();
        if ((Item & 0xF8) != 0xF8)
            Span_Mark_Broken();
        Pair_Read(Item & 3, Item & 4);
    }
}
