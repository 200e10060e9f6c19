/*
 * Notes that Lyrics3 words exist and reads version 2 fields. Version 1 waits for its whole input,
 * then reports a text stream without reading it. Version 2 skips the opening mark, then takes each
 * field as a code and length, which the data step matches to a stream or a General field.
 */
#include "KeruloLib/Tag/File_Lyrics3.h"

#include <algorithm>

namespace
{
constexpr uint64_t Begin_Size = 11; // "LYRICSBEGIN"
constexpr uint64_t End_Size = 15;   // six digits and "LYRICS200"

// Packs three letters as the big-endian 24-bit read does: "LYR" gives 0x4C5952.
constexpr uint64_t Id(const char (&Text)[4])
{
    return static_cast<uint64_t>(Text[0]) << 16 | static_cast<uint64_t>(Text[1]) << 8 | static_cast<uint64_t>(Text[2]);
}
}

void File_Lyrics3::Buffer_Parse()
{
    if (Span_Position() + Span_Left() < Input_Size)
    {
        Span_Wait_More();
        return;
    }
    Parse_Accept();
    Stream_Create(Stream_Kind::Text);
    Stream_Field_Set(Text_Codec, u"Lyrics3");
    Parse_Finish();
}

void File_Lyrics3v2::File_Header_Read()
{
    Buffer_Skip_Bytes(Begin_Size);
    if (Span_Is_Healthy())
        Parse_Accept();
}

void File_Lyrics3v2::Span_Header_Read()
{
    const uint64_t Left = Span_Remain_At(0);
    // The closing 15 bytes become one last element, without a field name read from them.
    if (Left <= End_Size)
    {
        Span_Length_Set(Left);
        return;
    }
    Span_Code_Set(Buffer_Read_Int24BE());
    const auto Size = Buffer_Read_Text_Local(5).UInt32_Parse();
    // Clamped so that a field with too large a size can't swallow the closing mark.
    Span_Length_Set(std::min<uint64_t>(Size + Span_Offset, Left - End_Size));
}

void File_Lyrics3v2::Span_Data_Read()
{
    if (Span_Code == Id("LYR"))
    {
        Stream_Create(Stream_Kind::Text);
        Stream_Field_Set(Text_Codec, u"Lyrics3v2");
        return;
    }
    constexpr struct
    {
        uint64_t Code;
        General_Field Field;
    } Fields[] = {
        {Id("EAL"), General_Album},
        {Id("EAR"), General_Performer},
        {Id("ETT"), General_Title},
        {Id("INF"), General_Comment},
    };
    for (const auto& [Code, Field] : Fields)
        if (Span_Code == Code)
            if (const auto Text = Buffer_Read_Text_Local(Span_Left()); !Text.empty())
                Stream_Field_Set(0, Field, Text);
}
