#include "KeruloLib/Mpeg/File_Mpeg_Descriptors.h"

File_Mpeg_Descriptors::File_Mpeg_Descriptors(const Mpeg_Descriptors_Context& Loop_Context)
    : Context(Loop_Context)
{
    Payload_Whole = true;
}

void File_Mpeg_Descriptors::Span_Header_Read()
{
    const auto descriptor_tag = Buffer_Read_Int8();
    const size_t descriptor_length = Buffer_Read_Int8();
    if (descriptor_length > Span_Left())
    {
        Parse_Finish();
        return;
    }
    Span_Code_Set(descriptor_tag);
    Span_Length_Set(descriptor_length + 2);
}

void File_Mpeg_Descriptors::Span_Data_Read() {}
