#include "KeruloLib/Riff_Mpeg4/Mpeg4_Text.h"

#include "KeruloLib/Framework/Element_Table.h"
#include "TobalLib/Charset.h"

namespace
{
struct Code_Name
{
    uint64_t Code;
    std::u16string_view Name;
};

constexpr Code_Name Handler_Vendors[] = {
    {Element_Code("3IVX").Value, u"3ivX"},
    {Element_Code("appl").Value, u"Apple QuickTime"},
    {Element_Code("niko").Value, u"Nikon"},
    {Element_Code("olym").Value, u"Olympus"},
    {Element_Code("omne").Value, u"Omneon"},
};

constexpr Code_Name Codec_Vendors[] = {
    {Element_Code("FFMP").Value, u"FFMpeg"},
    {Element_Code("MOTO").Value, u"Motorola"},
    {Element_Code("PHLP").Value, u"Philips"},
    {Element_Code("appl").Value, u"Apple"},
    {Element_Code("moto").Value, u"Motorola"},
    {Element_Code("noki").Value, u"Nokia"},
};

constexpr Code_Name Classic_Languages[] = {
    {0, u"en"},
    {1, u"fr"},
    {2, u"de"},
    {6, u"es"},
};

/// The scripts of the classic Mac OS that the C library knows, by the numbers of its languages.
constexpr struct
{
    uint16_t First_Language;
    uint16_t Last_Language;
    const char* Charset;
} Classic_Scripts[] = {
    {0, 9, "MACINTOSH"},           // western Europe
    {11, 11, "CP932"},             // Japanese
    {13, 13, "MACINTOSH"},         // Finnish
    {15, 15, "MAC-IS"},            // Icelandic
    {19, 19, "BIG5"},              // Chinese
    {23, 23, "EUC-KR"},            // Korean
    {24, 28, "MAC-CENTRALEUROPE"}, // Lithuanian to Latvian
    {32, 32, "MAC-CYRILLIC"},      // Russian
    {33, 33, "GB2312"},            // simplified Chinese
    {34, 36, "MACINTOSH"},         // Flemish, Irish, Albanian
    {38, 39, "MAC-CENTRALEUROPE"}, // Czech, Slovak
    {42, 46, "MAC-CYRILLIC"},      // Serbian to Belarusian
};

template<size_t Size>
Text_String Name_Find(const Code_Name (&Names)[Size], uint64_t Code, const Text_String& Otherwise)
{
    const auto Found = std::ranges::find(Names, Code, &Code_Name::Code);
    return Found != std::end(Names) ? Text_String(Found->Name) : Otherwise;
}
}

Text_String Handler_Vendor_Name(uint32_t Code)
{
    return Name_Find(Handler_Vendors, Code, Text_String::FourCC_Make(Code));
}

Text_String Codec_Vendor_Name(uint32_t Code)
{
    return Name_Find(Codec_Vendors, Code, Text_String::FourCC_Make(Code));
}

Text_String Language_Code_Text(uint16_t Code)
{
    if (Code == 0x7FFF || Code == 0xFFFF)
        return {};
    if (Code < 0x100)
        return Name_Find(Classic_Languages, Code, Text_String::Number_Make(Code));
    Text_String Letters;
    for (const int Shift : {10, 5, 0})
        Letters += static_cast<char16_t>((Code >> Shift & 0x1F) + 0x60);
    return Letters;
}

Text_String Classic_Text_Make(std::string_view Bytes, uint16_t Language)
{
    Bytes = Bytes.substr(0, Bytes.find('\0'));
    const auto Text = Text_String().Local_Assign_Sized(Bytes.data(), Bytes.size());
    const bool Is_Utf8 = Text.size() < Bytes.size(); // others have a letter for each byte
    const auto* const Script = std::ranges::find_if(Classic_Scripts,
        [=](const auto& Row) { return Language >= Row.First_Language && Language <= Row.Last_Language; });
    if (Is_Utf8 || Script == std::end(Classic_Scripts))
        return Text;
    return Charset_Decode(Script->Charset, Bytes).value_or(Text);
}

Text_String Date_Sec1904_Make(uint64_t Seconds)
{
    constexpr uint64_t Year_1970 = 2082844800;
    if (Seconds <= Year_1970 || Seconds - Year_1970 > UINT32_MAX)
        return {};
    return Text_String::Date_Sec1970_Make(static_cast<uint32_t>(Seconds - Year_1970));
}
