/*
 * Checks the signature, then hands everything behind the first packet's header to an MPEG-4 Visual
 * parser, takes over its streams and finishes, so no second packet is read.
 */
#include "KeruloLib/Container/File_Skm.h"

#include "KeruloLib/Video/File_Mpeg4v.h"

#include <string_view>

namespace
{
constexpr std::string_view Signature = "DMSKM";
}

bool File_Skm::File_Header_Probe()
{
    return Signature_Probe({Signature});
}

void File_Skm::File_Header_Read()
{
    Buffer_Skip_Bytes(Signature.size());
    Parse_Accept();
    Stream_Field_Set(General_Format, u"SKM");
}

void File_Skm::Span_Header_Read()
{
    Buffer_Skip_Bytes(4); // start code
    Span_Code_Set(Buffer_Read_Int8());
    const auto Size = Buffer_Read_Int24BE();
    Buffer_Skip_Bytes(7);
    // Size leaves out the 15 bytes read so far: 100 makes a span of 115.
    Span_Length_Set(Span_Offset + Size);
}

void File_Skm::Span_Data_Read()
{
    File_Mpeg4v Parser;
    Parser.Begins_With_Picture = true;
    Parser.Payload_Whole = true;
    Parser.Frame_Count_Limit = 1;
    Subparser_Open(&Parser, Input_Size);
    Subparser_Feed_Rest(&Parser);
    Parser.Parse_Finish();
    Subparser_Streams_Merge(&Parser);
    Parse_Finish();
}
