/*
 * Turns counts of field orders into a name, and writes scan type and order to the Video fields.
 */
#include "KeruloLib/Framework/Video_Scan.h"

std::u16string_view Field_Order_Name(uint64_t Top_First_Count, uint64_t Bottom_First_Count)
{
    // True for 0 and 0 (nothing known) and for 5 and 3 (no agreement).
    if (!Top_First_Count == !Bottom_First_Count)
        return {};
    return Top_First_Count ? u"TFF" : u"BFF";
}

void Video_Scan_Set(File__Analyze& Parser, std::u16string_view Type, std::u16string_view Order, Field_Write Write)
{
    Parser.Stream_Field_Set(Video_ScanType, Type, Write);
    if (!Order.empty())
        Parser.Stream_Field_Set(Video_ScanOrder, Order, Write);
    Parser.Stream_Field_Set(Video_Interlacement, Type == u"Progressive" ? u"PPF" : Order.empty() ? Type : Order, Write);
}
