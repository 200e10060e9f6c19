#include "KeruloLib/Container/File_Wm.h"

#include <algorithm>

namespace
{
/// Objects are told apart by the first eight bytes of their GUIDs.
constexpr uint64_t Object_Header = 0x11CF668E75B22630;
constexpr uint64_t Object_Data = 0x11CF668E75B22636;
constexpr uint64_t Object_Index = 0x11CFE5B133000890;
constexpr uint64_t Packet = 0;
constexpr uint64_t Data_Header_Size = 50;
}

const Element_Table<File_Wm> File_Wm::Objects = {
    {Object_Header, &File_Wm::Header_Read,
        {
            {0x11CFA9478CABDCA1, &File_Wm::File_Properties_Read},
            {0x11CFA9B7B7DC0791, &File_Wm::Stream_Properties_Read},
            {0x11CFA92E5FBF03B5, &File_Wm::Header_Extension_Read,
                {
                    {0x4332C67214E6A5CB, &File_Wm::Extended_Stream_Properties_Read},
                    {0x4BFCEFE07C4346A9, &File_Wm::Languages_Read},
                    {0x48775BAFC5F8CBEA, &File_Wm::Metadata_Read},
                }},
            {0x11D0311D86D15240, &File_Wm::Codecs_Read},
            {0x11D1468D7BF875CE, &File_Wm::Stream_Bit_Rates_Read},
            {0x11CF668E75B22633, &File_Wm::Content_Description_Read},
            {0x11D2E307D2D0A440, &File_Wm::Extended_Content_Description_Read},
            {0x11CFA951F487CD01, &File_Wm::Markers_Read},
            {0x11D2BD232211B3FB, &File_Wm::Content_Encryption_Read},
        }},
    {Object_Data, &File_Wm::Data_Read, {{Packet, &File_Wm::Packet_Read}}},
};

File_Wm::File_Wm()
{
    Whole_Element_Wanted = false;
    Error_Factor = 64;                // damaged packets don't undo what the others tell
    Pending_Limit = 16 * 1024 * 1024; // objects with pictures
}

bool File_Wm::File_Header_Probe()
{
    return Signature_Probe({"\x30\x26\xB2\x75\x8E\x66\xCF\x11"}); // the identifier of the header object
}

void File_Wm::Span_Header_Read()
{
    if (Span_Code_At(1) == Object_Data)
    {
        Packet_Header_Read();
        return;
    }
    const auto Code = Buffer_Read_Int64LE();
    Buffer_Skip_Bytes(8);
    const auto Size = Buffer_Read_Int64LE();
    Span_Code_Set(Code);
    const bool Is_Unwritten = Code == Object_Data && Size <= Data_Header_Size;
    const bool Is_Endless = Is_Unwritten || (Code == Object_Data && Is_Broadcast);
    Span_Length_Set(Is_Endless ? Unknown : Size);
    if (Code == Object_Header || Code == Object_Data || Code == Object_Index) // or else a tag behind them
        Completeness.Element_Begin(1, Span_Position() - Span_Offset, Is_Endless ? Unknown : Size);
    if (Is_Unwritten && !Is_Broadcast)
        Completeness.Last_Expect();
    else if (Code == Object_Index)
        Completeness.Last_Meet();
}

/// Where nothing tells the end of the packets, the index may follow them, or what is no part of them and isn't cut off
/// for being shorter: the mark of the stream's end, a tag, zeros.
void File_Wm::Packet_Header_Read()
{
    constexpr size_t Header_Size = 24;
    constexpr uint8_t Property_Flags = 0x5D; // of every packet's payloads
    if (Span_Left() < Header_Size && !Span_Is_Complete())
    {
        Span_Wait_More();
        return;
    }
    const uint8_t* const Bytes = Buffer_Data + Buffer_Cursor;
    const bool Is_Index = Span_Left() >= Header_Size && Integer_LE<8>(Bytes) == Object_Index;
    const uint64_t Size = Is_Index ? Integer_LE<8>(Bytes + 16) : Packet_Size;
    // The index and error correction data, with which most packets begin, have that bit.
    if (Bytes[0] & 0x80 || Span_Left() < 2 || Bytes[1] == Property_Flags)
    {
        Completeness.Element_Begin(2, Span_Position(), Size);
        Packet_Due = Span_Position() + Packet_Size;
    }
    if (Is_Index)
        Completeness.Last_Meet();
    Span_Code_Set(Is_Index ? Object_Index : Packet);
    Span_Length_Set(Is_Index ? Unknown : Packet_Size); // whatever follows it is no packet
}

void File_Wm::Header_Read()
{
    Parse_Accept();
    Buffer_Skip_Bytes(6); // number of objects, reserved
    if (Span_Is_Healthy())
        Stream_Field_Set(General_Format, u"Windows Media");
}

void File_Wm::Header_Extension_Read()
{
    Buffer_Skip_Bytes(22); // reserved, size
}

void File_Wm::File_Properties_Read()
{
    constexpr uint64_t Units = 10000; // of 100 ns in a millisecond
    constexpr uint64_t Time_1970 = 116444736000000000;
    Buffer_Skip_Bytes(16); // file ID
    Buffer_Skip_Bytes(8);  // size of the file, which programs that edit tags leave as it was
    const auto Created = Buffer_Read_Int64LE();
    Buffer_Skip_Bytes(8); // number of packets
    const auto Duration = Buffer_Read_Int64LE() / Units;
    Buffer_Skip_Bytes(8); // time to send them
    const auto Delay = Buffer_Read_Int64LE();
    const auto Flags = Buffer_Read_Int32LE();
    Buffer_Skip_Bytes(4); // smallest packet
    const auto Size = Buffer_Read_Int32LE();
    const auto Bit_Rate = Buffer_Read_Int32LE();
    if (!Span_Is_Healthy() || !Header_Is_Wanted())
        return;

    if (Bit_Rate && Bit_Rate != UINT32_MAX)
        Stream_Field_Set(General_OverallBitRate_Maximum, Bit_Rate);
    if (Created > Time_1970) // which stands for an unknown date
        Encoded_Date_Set(Text_String::Date_Ms1601_Make(Created / Units));
    if (Duration > Delay)
        Stream_Field_Set(General_Duration, Duration - Delay);
    Preroll = static_cast<uint32_t>(Delay);
    Packet_Size = Size;
    Is_Broadcast = Flags & 1;
}
