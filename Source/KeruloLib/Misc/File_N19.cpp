/*
 * Reads EBU STL subtitle files: a block of 1024 bytes about the programme, then subtitle blocks of
 * 128 bytes each. The first block gives the titles, dates and the frame rate, which the later time
 * codes need to become milliseconds. Of the subtitles, the first gives the delay; the parser then
 * jumps to the last one, whose end time gives the duration. First_Time_In carries the start over
 * that jump.
 */
#include "KeruloLib/Misc/File_N19.h"

#include "TobalLib/Charset.h"

#include <algorithm>
#include <utility>

namespace
{
constexpr size_t Information_Size = 1024;
constexpr size_t Subtitle_Size = 128;

/// By the language codes of EBU Tech 3264, appendix 3: ISO 639-1, or a name where that has no code.
constexpr std::pair<uint8_t, std::u16string_view> Languages[] = {{0x01, u"sq"}, {0x02, u"br"}, {0x03, u"ca"},
    {0x04, u"hr"}, {0x05, u"cy"}, {0x06, u"cs"}, {0x07, u"da"}, {0x08, u"de"}, {0x09, u"en"}, {0x0A, u"es"},
    {0x0B, u"eo"}, {0x0C, u"et"}, {0x0D, u"eu"}, {0x0E, u"fo"}, {0x0F, u"fr"}, {0x10, u"fy"}, {0x11, u"ga"},
    {0x12, u"gd"}, {0x13, u"gl"}, {0x14, u"is"}, {0x15, u"it"}, {0x16, u"Lappish"}, {0x17, u"la"}, {0x18, u"lv"},
    {0x19, u"lb"}, {0x1A, u"lt"}, {0x1B, u"hu"}, {0x1C, u"mt"}, {0x1D, u"nl"}, {0x1E, u"no"}, {0x1F, u"oc"},
    {0x20, u"pl"}, {0x21, u"pt"}, {0x22, u"ro"}, {0x23, u"Romansh"}, {0x24, u"sr"}, {0x25, u"sk"}, {0x26, u"sl"},
    {0x27, u"fi"}, {0x28, u"sv"}, {0x29, u"tr"}, {0x2A, u"Flemish"}, {0x2B, u"wa"}, {0x45, u"zu"}, {0x46, u"vi"},
    {0x47, u"uz"}, {0x48, u"ur"}, {0x49, u"uk"}, {0x4A, u"th"}, {0x4B, u"te"}, {0x4C, u"tt"}, {0x4D, u"ta"},
    {0x4E, u"Tadzhik"}, {0x4F, u"sw"}, {0x50, u"Sranan Tongo"}, {0x51, u"so"}, {0x52, u"si"}, {0x53, u"sn"},
    {0x54, u"sr"}, {0x55, u"Ruthenian"}, {0x56, u"ru"}, {0x57, u"qu"}, {0x58, u"ps"}, {0x59, u"Punjabi"}, {0x5A, u"fa"},
    {0x5B, u"Papamiento"}, {0x5C, u"or"}, {0x5D, u"ne"}, {0x5E, u"nr"}, {0x5F, u"mr"}, {0x60, u"mo"}, {0x61, u"ms"},
    {0x62, u"mg"}, {0x63, u"mk"}, {0x64, u"Laotian"}, {0x65, u"ko"}, {0x66, u"km"}, {0x67, u"kk"}, {0x68, u"kn"},
    {0x69, u"ja"}, {0x6A, u"id"}, {0x6B, u"hi"}, {0x6C, u"he"}, {0x6D, u"ha"}, {0x6E, u"Gurani"}, {0x6F, u"Gujurati"},
    {0x70, u"el"}, {0x71, u"ka"}, {0x72, u"ff"}, {0x73, u"Dari"}, {0x74, u"Churash"}, {0x75, u"zh"}, {0x76, u"my"},
    {0x77, u"bg"}, {0x78, u"bn"}, {0x79, u"be"}, {0x7A, u"bm"}, {0x7B, u"az"}, {0x7C, u"as"}, {0x7D, u"hy"},
    {0x7E, u"ar"}, {0x7F, u"am"}};

Text_String Language_Name(const Text_String& Code)
{
    // Takes exactly two hexadecimal digits in capitals: "0F" gives "fr", while "0f" gives an empty
    // name.
    if (Code.size() != 2 || Code.find_first_not_of(u"0123456789ABCDEF") != Code.npos)
        return {};
    const auto Found =
        std::ranges::find(Languages, Code.UInt8_Parse(16), &std::pair<uint8_t, std::u16string_view>::first);
    // Codes without a row, such as 0x30, also give an empty name.
    return Found != std::end(Languages) ? Text_String(Found->second) : Text_String();
}

/// "YYMMDD"; the first of these files were written in the eighties.
Text_String Date_Make(const Text_String& Digits)
{
    if (Digits.size() != 6 || !Digits.Digits_Only())
        return {};
    // Compares as text: "850312" becomes "1985-03-12" and "110520" becomes "2011-05-20". Month and
    // day are not checked for their range.
    const auto Century = Digits >= u"80" ? u"19" : u"20";
    return Century + Digits.substr(0, 2) + u"-" + Digits.substr(2, 2) + u"-" + Digits.substr(4);
}
}

bool File_N19::File_Header_Probe()
{
    // The signature stands behind the three bytes of the code page. Asking for the whole block
    // here lets File_Header_Read take it in one go.
    return Signature_Probe({"STL25.01", "STL30.01"}, 3) && Span_Left() >= Information_Size;
}

void File_N19::File_Header_Read()
{
    constexpr std::string_view Code_Pages[] = {"437", "850", "860", "863", "865"};
    const auto Named = Buffer_Read_Bytes(3);
    // "850" gives "CP850"; a number that is not listed falls back to "CP1252".
    const auto Charset = "CP" + (std::ranges::count(Code_Pages, Named) ? Named : "1252");
    const auto Text_Read = [&](size_t Size) {
        return Charset_Or_Utf8_Decode(Charset, Buffer_Read_Bytes(Size)).Right_Strip(u' ').Left_Strip(u' ');
    };
    Buffer_Skip_Bytes(3);
    // These are the two digits within "STL25.01"; the probe lets only 25 and 30 through, so the
    // rate is never zero when Time_Read divides by it.
    Frame_Rate = Buffer_Read_Int16BE() == 0x3235 ? 25 : 30; // "25"
    Buffer_Skip_Bytes(6);
    const auto Language = Buffer_Read_Text_Local(2);
    const auto Title = Text_Read(32);
    Buffer_Skip_Bytes(182); // other titles, the translator, and the creation date
    const auto Date = Date_Make(Buffer_Read_Text_Local(6));
    Buffer_Skip_Bytes(15); // revision and numbers of blocks
    const auto Row_Length = Text_Read(2);
    const auto Rows = Text_Read(2);
    Buffer_Skip_Bytes(19); // times and disks
    auto Country = Text_Read(3);
    Buffer_Skip_Bytes(32);
    const auto Editor = Text_Read(32);
    // The skips and reads add up to the 1024 bytes of the block, so the first subtitle follows
    // directly. A change to one size moves every field behind it.
    Buffer_Skip_Bytes(683); // details of the editor, and the user-defined area
    if (!Span_Is_Healthy())
        return;

    Parse_Accept();
    Stream_Field_Set(General_Format, u"N19");
    Stream_Field_Set(General_Title, Title);
    if (!Date.empty())
        Stream_Field_Set(General_Recorded_Date, Date);
    Stream_Field_Set(General_Country, Country.Case_Lower());
    Stream_Field_Set(General_DistributedBy, Editor);

    Stream_Create(Stream_Kind::Text);
    Stream_Field_Set(Text_Format, u"N19");
    Stream_Field_Set_Named({Stream_Kind::Text, 0}, u"FrameRate", static_cast<float>(Frame_Rate));
    // Width and height are counted in characters, not pixels: "40" sets the number 40 and the text
    // "40 characters".
    for (const auto& [Field, Field_String, Value] :
        {std::tuple<Field_Ref, Field_Ref, uint32_t>{Text_Width, Text_Width_String, Row_Length.UInt32_Parse()},
            {Text_Height, Text_Height_String, Rows.UInt32_Parse()}})
    {
        Stream_Field_Set(Field, Value);
        Stream_Field_Set(Field_String, Text_String::Number_Make(Value) + u" characters", Field_Write::Replace);
    }
    Stream_Field_Set(Text_Language, Language_Name(Language));
}

void File_N19::Span_Header_Read()
{
    Span_Length_Set(Subtitle_Size);
}

/// Hours, minutes, seconds and frames, in milliseconds.
uint64_t File_N19::Time_Read()
{
    const uint64_t Hours = Buffer_Read_Int8();
    const uint64_t Minutes = Buffer_Read_Int8();
    const uint64_t Seconds = Buffer_Read_Int8();
    const uint64_t Frames = Buffer_Read_Int8();
    // Adding half the rate rounds to the nearest millisecond: frame 20 at 30 per second is 20015 /
    // 30 = 667.
    return ((Hours * 60 + Minutes) * 60 + Seconds) * 1000 + (Frames * 1000 + Frame_Rate / 2) / Frame_Rate;
}

void File_N19::Span_Data_Read()
{
    // Taken before any read, as the end of this block.
    const uint64_t Next = Span_Position() + Subtitle_Size;
    // Passes the group, subtitle and block numbers and the cumulative status, up to the start
    // time.
    Buffer_Skip_Bytes(5);
    const auto Time_In = Time_Read();
    const auto Time_Out = Time_Read();
    if (!Span_Is_Healthy())
        return;

    // Only the first block read sets the start and the delay; the block after the jump must not
    // replace them.
    if (First_Time_In == Unknown)
    {
        First_Time_In = Time_In;
        Stream_Field_Set(Text_Delay, Time_In);
    }
    // With three subtitles the input has 1408 bytes. The first block ends at 1152 and 256 bytes
    // remain, so parsing jumps to 1280. There nothing remains, and the duration is set. A single
    // subtitle gives both times itself. The minimum keeps the subtraction from wrapping, and an
    // end before the first start sets no duration.
    if (Input_Size - std::min(Next, Input_Size) >= Subtitle_Size)
        Parse_Jump(Input_Size - Subtitle_Size);
    else if (Time_Out >= First_Time_In)
        Stream_Field_Set(Text_Duration, Time_Out - First_Time_In);
}
