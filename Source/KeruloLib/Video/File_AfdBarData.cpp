/*
 * Reads the format, the bars or both, as Carrier_Kind tells, into a fresh Description, which
 * replaces Last only when the payload was sound.
 */
#include "KeruloLib/Video/File_AfdBarData.h"

void File_AfdBarData::Buffer_Parse()
{
    Description Read;
    if (Carrier_Kind == Carrier::Afd)
        Afd_Read(Read);
    else if (Carrier_Kind == Carrier::Ancillary)
    {
        const uint8_t Format = Buffer_Read_Int8();
        Read.Active_Format = Format >> 3 & 0x0F;
        Read.Wide = Format >> 2 & 1;
        Buffer_Skip_Bytes(2);
    }
    if (Carrier_Kind != Carrier::Afd)
        Bars_Read(Read);

    if (Span_Is_Healthy())
    {
        Last = Read;
        if (Library_Settings::Get().ParseSpeed_Read() < 1.0f)
            Parse_Finish();
    }
    Buffer_Skip_Rest();
}

void File_AfdBarData::Afd_Read(Description& Read)
{
    const uint8_t Flags = Buffer_Read_Int8();
    if (Flags & 0x80)
        Span_Mark_Broken();
    else if (Flags & 0x40)
        Read.Active_Format = Buffer_Read_Int8() & 0x0F;
}

void File_AfdBarData::Bars_Read(Description& Read)
{
    const uint8_t Flags = Buffer_Read_Int8();
    uint8_t Flag = 0x80;
    // The flags lie in the order of this list, from 0x80 down; a bar without its flag takes no
    // bytes and stays unset.
    for (auto* const Bar : {&Read.Top_Bar_End, &Read.Bottom_Bar_Start, &Read.Left_Bar_End, &Read.Right_Bar_Start})
    {
        if (Flags & Flag)
        {
            const uint16_t Value = Buffer_Read_Int16BE();
            // The two top bits are markers and must be set: 0xC03C gives 60.
            if (Value < 0xC000)
                Span_Mark_Broken();
            *Bar = Value & 0x3FFF;
        }
        Flag >>= 1;
    }
}
