/*
 * Turns numeric codes from QuickTime and MPEG-4 files into readable text. Vendors are looked up in
 * constant tables, languages by table index or by unpacking letters, and a language number also
 * selects the charset for old text. Dates are moved from the epoch of 1904 to that of 1970. The
 * functions share no changing state, so they can be called in any order.
 */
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

// Codes are compared exactly, so spellings that differ by case need a row each, as "MOTO" and
// "moto" have.
constexpr Code_Name Codec_Vendors[] = {
    {Element_Code("FFMP").Value, u"FFMpeg"},
    {Element_Code("MOTO").Value, u"Motorola"},
    {Element_Code("PHLP").Value, u"Philips"},
    {Element_Code("appl").Value, u"Apple"},
    {Element_Code("moto").Value, u"Motorola"},
    {Element_Code("noki").Value, u"Nokia"},
};

/// The languages of the classic Mac OS by their numbers, as ISO 639-1 has them.
constexpr std::u16string_view Classic_Languages[] = {u"en", u"fr", u"de", u"it", u"nl", u"sv", u"es", u"da", u"pt",
    u"no", u"he", u"ja", u"ar", u"fi", u"el", u"is", u"mt", u"tr", u"hr", u"zh", u"ur", u"hi", u"th", u"ko", u"lt",
    u"pl", u"hu", u"et", u"lv", u"se", u"fo", u"fa", u"ru", u"zh", u"nl", u"ga", u"sq", u"ro", u"cs", u"sk", u"sl",
    u"yi", u"sr", u"mk", u"bg", u"uk", u"be", u"uz", u"kk", u"az", u"az", u"hy", u"ka", u"mo", u"ky", u"tg", u"tk",
    u"mn", u"mn", u"ps", u"ku", u"ks", u"sd", u"bo", u"ne", u"sa", u"mr", u"bn", u"as", u"gu", u"pa", u"or", u"ml",
    u"kn", u"ta", u"te", u"si", u"my", u"km", u"lo", u"vi", u"id", u"tl", u"ms", u"ms", u"am", u"ti", u"om", u"so",
    u"sw", u"rw", u"rn", u"ny", u"mg", u"eo"};
constexpr size_t Classic_Languages_Later = 128; ///< the number of the first of these
constexpr std::u16string_view Classic_Languages_More[] = {u"cy", u"eu", u"ca", u"la", u"qu", u"gn", u"ay", u"tt", u"ug",
    u"dz", u"jv", u"su", u"gl", u"af", u"br", u"iu", u"gd", u"gv", u"ga", u"to", u"el", u"kl", u"az"};
// The position in a table is the language number, so a lost or added entry would shift the names
// behind it. The check on the counts catches that.
static_assert(std::size(Classic_Languages) == 95 && std::size(Classic_Languages_More) == 23);

/// The scripts of the classic Mac OS that the C library knows, by the numbers of its languages.
constexpr struct
{
    // Both ends belong to the range. Numbers in the gaps, such as 10 or 12, have no charset here
    // and are decoded as local text.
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

// Otherwise is returned for a code without a row; both callers pass the code itself as four
// characters, so unknown vendors stay recognizable.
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
    if (Code < std::size(Classic_Languages))
        return Classic_Languages[Code];
    // The subtraction is unsigned: a code of 100 wraps to a huge number and fails the comparison,
    // so no lower bound is needed. A code of 130 gives index 2, "ca".
    if (const size_t Later = Code - Classic_Languages_Later; Later < std::size(Classic_Languages_More))
        return Classic_Languages_More[Later];
    // Numbers below 0x100 that neither table names, 95 to 127 and 151 to 255, are shown as they
    // are.
    if (Code < 0x100)
        return Text_String::Number_Make(Code);
    Text_String Letters;
    // Each letter takes five bits, with 1 for "a", and the top bit of the code is ignored. 0x15C7
    // splits into 5, 14 and 7, which makes "eng".
    for (const int Shift : {10, 5, 0})
        Letters += static_cast<char16_t>((Code >> Shift & 0x1F) + 0x60);
    return Letters;
}

Text_String Classic_Text_Make(std::string_view Bytes, uint16_t Language)
{
    // Packed three-letter codes are above the last row and match none, so their text is decoded as
    // local text too.
    const auto* const Script = std::ranges::find_if(Classic_Scripts,
        [=](const auto& Row) { return Language >= Row.First_Language && Language <= Row.Last_Language; });
    return Script != std::end(Classic_Scripts) ? Charset_Or_Utf8_Decode(Script->Charset, Bytes)
                                               : Text_String().Local_Assign_Sized(Bytes.data(), Bytes.size());
}

Text_String Date_Sec1904_Make(uint64_t Seconds)
{
    // The seconds from 1904 to 1970: 66 years with 17 leap days are 24107 days of 86400 seconds.
    constexpr uint64_t Year_1970 = 2082844800;
    // The first test keeps the subtraction from wrapping, the second keeps the result within the
    // 32 bits it is cast to. 3,000,000,000 becomes 917,155,200.
    if (Seconds <= Year_1970 || Seconds - Year_1970 > UINT32_MAX)
        return {};
    return Text_String::Date_Sec1970_Make(static_cast<uint32_t>(Seconds - Year_1970));
}
