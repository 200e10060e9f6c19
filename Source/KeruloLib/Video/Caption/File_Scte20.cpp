/*
 * Reads caption items bit by bit, turns their bytes round and feeds them to the decoder of the
 * field that Bottom_Field works out. The picture's members must be set before each payload, since
 * the items number fields in the order shown.
 */
#include "KeruloLib/Video/Caption/File_Scte20.h"

namespace
{
/// Captions are sent with the last bit first.
uint8_t Bits_Reverse(uint8_t Byte)
{
    uint8_t Reversed = 0;
    for (int Bit = 0; Bit < 8; Bit++)
        Reversed = static_cast<uint8_t>(Reversed << 1 | (Byte >> Bit & 1));
    return Reversed;
}
}

void File_Scte20::Streams_Populate()
{
    Decoders.Streams_Merge(*this, u"608-", u"SCTE 20");
}

void File_Scte20::Buffer_Parse()
{
    Bits_Attach();
    Bits_Skip(7);
    size_t Count = Bits_Read_Flag() ? Bits_Read_U8(5) : 0;
    for (; Count && Span_Is_Healthy(); Count--)
    {
        Bits_Skip(2); // priority
        const uint8_t Field_Number = Bits_Read_U8(2);
        Bits_Skip(5); // line
        const uint8_t First = Bits_Reverse(Bits_Read_U8(8));
        const uint8_t Second = Bits_Reverse(Bits_Read_U8(8));
        Bits_Skip_Flag();
        // This comes after the whole item was read, so that leaving one out doesn't put the next
        // out of step.
        if (!Span_Is_Healthy() || !Field_Number || !Picture_Structure)
            continue;
        const uint8_t Pair[] = {First, Second};
        Pair_Feed(Bottom_Field(Field_Number) ? Caption_Decoders::Field_2 : Caption_Decoders::Field_1, Pair);
    }
    Bits_Detach();
    Buffer_Skip_Rest();
}

bool File_Scte20::Bottom_Field(uint8_t Field_Number) const
{
    if (Progressive_Sequence)
        return false;
    if (Picture_Structure != 3)
        return Picture_Structure == 2;
    // With the top field first, 2 is the bottom one; otherwise 1 and 3 are.
    return (Field_Number == 2) == Top_Field_First;
}
