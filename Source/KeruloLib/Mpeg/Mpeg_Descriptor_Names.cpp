/*
 * Turns the numbers and coded texts of transport stream tables into text to show. Most functions
 * look a value up in a constant table, either by using it as the index or by searching rows that
 * each cover a range, and give an empty or a "reserved" text when nothing fits. The text decoders
 * first find out the character set, then hand the bytes to the charset functions, and for DVB take
 * out the control characters. Numbers with four bits for each digit pass through two small
 * helpers, one that keeps them as digits and one that makes a number of them. Nothing is kept
 * between calls.
 */
#include "KeruloLib/Mpeg/Mpeg_Descriptor_Names.h"

#include "KeruloLib/Framework/Element_Table.h"
#include "KeruloLib/Settings/Library_Settings.h"
#include "TobalLib/Charset.h"

#include <chrono>

namespace
{
constexpr std::u16string_view Reserved = u"reserved for future use";
constexpr std::u16string_view User_Defined = u"user defined";

// One format_identifier and what it says. Kind stays None where the identifier names an
// organisation or a container and so doesn't tell what the stream holds.
struct Registration_Row
{
    Element_Code Identifier;
    std::u16string_view Format;
    Stream_Kind Kind = Stream_Kind::None;
};

constexpr Registration_Row Registrations[] = {
    {"AC-3", u"AC-3", Stream_Kind::Audio},
    {"BSSD", u"PCM", Stream_Kind::Audio},
    {"CUEI", u"SCTE 35 2003 - Digital Program Insertion Cueing Message for Cable"},
    {"DTS1", u"DTS", Stream_Kind::Audio},
    {"DTS2", u"DTS", Stream_Kind::Audio},
    {"DTS3", u"DTS", Stream_Kind::Audio},
    {"GA94", u"ATSC - Terrestrial"},
    {"HDMV", u"Blu-ray"},
    {"KLVA", u"KLV"},
    {"MANZ", u"Manzanita Systems"},
    {"S14A", u"ATSC - Satellite"},
    {"SCTE", u"SCTE 54 2003 - DV Service Multiplex and Transport System for Cable Television"},
    {"TSHV", u"DV"},
    {"VC-1", u"VC-1", Stream_Kind::Video},
};

const Registration_Row* Registration_Find(uint32_t Format_Identifier)
{
    const auto* const Found = std::ranges::find_if(
        Registrations, [&](const Registration_Row& Row) { return Row.Identifier.Value == Format_Identifier; });
    // The end of the table isn't a row and must not be read, so callers get null instead and test
    // for that.
    return Found != std::end(Registrations) ? Found : nullptr;
}

/// Consecutive values, one for each level.
struct Profile_Row
{
    uint8_t First;
    uint8_t Last;
    // The level that First stands for; the values after it count up from there.
    uint8_t First_Level;
    std::u16string_view Name;
};

// Values between the ranges, such as 0x14, belong to no profile and give an empty text.
constexpr Profile_Row Mpeg4_Audio_Profiles[] = {
    {0x10, 0x13, 1, u"Main@L"},
    {0x18, 0x1B, 1, u"Scalable@L"},
    {0x20, 0x21, 1, u"Speech@L"},
    {0x28, 0x2A, 1, u"Synthesis@L"},
    {0x30, 0x37, 1, u"High quality audio@L"},
    {0x38, 0x3F, 1, u"Low delay audio@L"},
    {0x40, 0x43, 1, u"Natural audio@L"},
    {0x48, 0x4D, 1, u"Mobile audio internetworking@"},
    {0x50, 0x53, 1, u"AAC@L"},
    {0x58, 0x5B, 2, u"High efficiency AAC@L"},
    {0x60, 0x63, 2, u"High efficiency AAC v2@L"},
};

using Genres = std::array<std::u16string_view, 12>;

// The first index is Level_1, the second Level_2, and entry 0 of a family is its general name. The
// first family is empty because Dvb_Content_Genre answers 0 before it looks here. Families with
// fewer than twelve names are filled up with empty ones, which are shown as reserved.
constexpr std::array<Genres, 12> Genre_Families = {{
    {},
    {u"movie/drama", u"detective/thriller", u"adventure/western/war", u"science fiction/fantasy/horror", u"comedy",
        u"soap/melodrama/folkloric", u"romance", u"serious/classical/religious/historical movie/drama",
        u"adult movie/drama"},
    {u"news/current affairs", u"news/weather report", u"news magazine", u"documentary", u"discussion/interview/debate"},
    {u"show/game show", u"game show/quiz/contest", u"variety show", u"talk show"},
    {u"sports", u"special events", u"sports magazines", u"football/soccer", u"tennis/squash",
        u"team sports (excluding football)", u"athletics", u"motor sport", u"water sport", u"winter sports",
        u"equestrian", u"martial sports"},
    {u"children's/youth programmes", u"pre-school children's programmes", u"entertainment programmes for 6 to 14",
        u"entertainment programmes for 10 to 16", u"informational/educational/school programmes", u"cartoons/puppets"},
    {u"music/ballet/dance", u"rock/pop", u"serious music/classical music", u"folk/traditional music", u"jazz",
        u"musical/opera", u"ballet"},
    {u"arts/culture (without music)", u"performing arts", u"fine arts", u"religion",
        u"popular culture/traditional arts", u"literature", u"film/cinema", u"experimental film/video",
        u"broadcasting/press", u"new media", u"arts/culture magazines", u"fashion"},
    {u"social/political issues/economics", u"magazines/reports/documentary", u"economics/social advisory",
        u"remarkable people"},
    {u"education/science/factual topics", u"nature/animals/environment", u"technology/natural sciences",
        u"medicine/physiology/psychology", u"foreign countries/expeditions", u"social/spiritual sciences",
        u"further education", u"languages"},
    {u"leisure hobbies", u"tourism/travel", u"handicraft", u"motoring", u"fitness and health", u"cooking",
        u"advertisement/shopping", u"gardening"},
    {u"original language", u"black and white", u"unpublished", u"live broadcast"},
}};

// A range of network numbers with both ends included; First and Last are the same for a single
// network.
struct Network_Row
{
    uint16_t First;
    uint16_t Last;
    std::u16string_view Name;
};

// Has to stay sorted by First, without ranges that overlap, since the search looks at just one
// row. Gaps are allowed: a number in a gap has no name.
constexpr Network_Row Networks[] = {
    {0x0001, 0x0001, u"Astra Satellite Network 19,2'E"},
    {0x0002, 0x0002, u"Astra Satellite Network 28,2'E"},
    {0x0003, 0x0003, u"Astra 1"},
    {0x0004, 0x0004, u"Astra 2"},
    {0x0005, 0x0005, u"Astra 3"},
    {0x0006, 0x0006, u"Astra 4"},
    {0x0007, 0x0007, u"Astra 5"},
    {0x0008, 0x0008, u"Astra 6"},
    {0x0009, 0x0009, u"Astra 7"},
    {0x000A, 0x000A, u"Astra 8"},
    {0x000B, 0x000B, u"Astra 9"},
    {0x000C, 0x000C, u"Astra 10"},
    {0x000D, 0x000D, u"Astra 11"},
    {0x000E, 0x000E, u"Astra 12"},
    {0x000F, 0x000F, u"Astra 13"},
    {0x0010, 0x0010, u"Astra 14"},
    {0x0011, 0x0011, u"Astra 15"},
    {0x0012, 0x0012, u"Astra 16"},
    {0x0013, 0x0013, u"Astra 17"},
    {0x0014, 0x0014, u"Astra 18"},
    {0x0015, 0x0015, u"Astra 19"},
    {0x0016, 0x0016, u"Astra 20"},
    {0x0017, 0x0017, u"Astra 21"},
    {0x0018, 0x0018, u"Astra 22"},
    {0x0019, 0x0019, u"Astra 23"},
    {0x0020, 0x0020, u"ASTRA"},
    {0x0021, 0x0021, u"Hispasat Network 1"},
    {0x0022, 0x0022, u"Hispasat Network 2"},
    {0x0023, 0x0023, u"Hispasat Network 3"},
    {0x0024, 0x0024, u"Hispasat Network 4"},
    {0x0025, 0x0025, u"Hispasat Network 5"},
    {0x0026, 0x0026, u"Hispasat Network 6"},
    {0x0027, 0x0027, u"Hispasat 30'W (FSS)"},
    {0x0028, 0x0028, u"Hispasat 30'W (DBS)"},
    {0x0029, 0x0029, u"Hispasat 30'W (America)"},
    {0x0030, 0x0030, u"Canal+ Satellite Network"},
    {0x0031, 0x0031, u"Hispasat \u2013 VIA DIGITAL"},
    {0x0032, 0x0032, u"Hispasat Network 7"},
    {0x0033, 0x0033, u"Hispasat Network 8"},
    {0x0034, 0x0034, u"Hispasat Network 9"},
    {0x0035, 0x0035, u"Nethold Main Mux System"},
    {0x0037, 0x0037, u"STENTOR"},
    {0x0040, 0x0040, u"HPT \u2013 Croatian Post and Telecommunications"},
    {0x0041, 0x0041, u"Mindport"},
    {0x0046, 0x0046, u"1 degree W (Telenor)"},
    {0x0047, 0x0047, u"1 degree W (Telenor)"},
    {0x0050, 0x0050, u"HRT \u2013 Croatian Radio and Television"},
    {0x0051, 0x0051, u"Havas"},
    {0x0052, 0x0052, u"Osaka Yusen Satellite"},
    {0x0055, 0x0055, u"Sirius Satellite System"},
    {0x0058, 0x0058, u"Thiacom 1 & 2 co-located 78.5'E (UBC Thailand)"},
    {0x005E, 0x005E, u"Sirius Satellite System (Nordic Coverage)"},
    {0x005F, 0x005F, u"Sirius Satellite System (FSS)"},
    {0x0060, 0x0060, u"Deutsche Telekom"},
    {0x0069, 0x0069, u"Optus B3 156'E"},
    {0x0070, 0x0070, u"BONUM1 36 Degrees East (NTV+)"},
    {0x0073, 0x0073, u"PanAmSat 4 68.5'E"},
    {0x007E, 0x007E, u"Eutelsat Satellite System at 7'E"},
    {0x0085, 0x0085, u"BetaTechnik"},
    {0x0090, 0x0090, u"TDF"},
    {0x00A0, 0x00A5, u"News Datacom"},
    {0x00A6, 0x00A6, u"ART"},
    {0x00A7, 0x00A7, u"Globecast"},
    {0x00A8, 0x00A8, u"Foxtel"},
    {0x00A9, 0x00A9, u"Sky New Zealand"},
    {0x00B0, 0x00B3, u"TPS"},
    {0x00B4, 0x00B4, u"Telesat 107.3'W"},
    {0x00B5, 0x00B5, u"Telesat 111.1'W"},
    {0x00BA, 0x00BA, u"Satellite Express \u2013 6 (80'E)"},
    {0x00C0, 0x00CD, u"Canal+"},
    {0x0100, 0x0100, u"ExpressVu Express"},
    {0x010E, 0x010E, u"Eutelsat Satellite System at 10'E"},
    {0x0110, 0x0110, u"Mediaset"},
    {0x013E, 0x013E, u"Eutelsat Satellite System at 13'E"},
    {0x016E, 0x016E, u"Eutelsat Satellite System at 16'E"},
    {0x029E, 0x029E, u"Eutelsat Satellite System at 29'E"},
    {0x02BE, 0x02BE, u"Arabsat Arabsat (Scientific Atlanta, Eutelsat)"},
    {0x036E, 0x036E, u"Eutelsat Satellite System at 36'E"},
    {0x03E8, 0x03E8, u"Telia"},
    {0x048E, 0x048E, u"Eutelsat Satellite System at 48'E"},
    {0x0800, 0x0800, u"Nilesat 101"},
    {0x0801, 0x0801, u"Nilesat 101"},
    {0x0880, 0x0880, u"MEASAT 1, 91.5'E"},
    {0x0882, 0x0882, u"MEASAT 2, 91.5'E"},
    {0x0883, 0x0883, u"MEASAT 2, 148.0'E"},
    {0x088F, 0x088F, u"MEASAT 3"},
    {0x1000, 0x1000, u"Optus B3 156'E Optus Communications"},
    {0x1001, 0x1001, u"DISH Network Echostar Communications"},
    {0x1002, 0x1002, u"Dish Network 61.5 W Echostar Communications"},
    {0x1003, 0x1003, u"Dish Network 83 W Echostar Communications"},
    {0x1004, 0x1004, u"Dish Network 119 W Echostar Communications"},
    {0x1005, 0x1005, u"Dish Network 121 W Echostar Communications"},
    {0x1006, 0x1006, u"Dish Network 148 W Echostar Communications"},
    {0x1007, 0x1007, u"Dish Network 175 W Echostar Communications"},
    {0x1008, 0x1008, u"Dish Network W Echostar Communications"},
    {0x1009, 0x1009, u"Dish Network X Echostar Communications"},
    {0x100A, 0x100A, u"Dish Network Y Echostar Communications"},
    {0x100B, 0x100B, u"Dish Network Z Echostar Communications"},
    {0x2000, 0x2000, u"Thiacom 1 & 2 co-located 78.5'E"},
    {0x2024, 0x2024, u"Australian Digital Terrestrial Television"},
    {0x2114, 0x2114, u"German Digital Terrestrial Television"},
    {0x22D4, 0x22D4, u"Spanish Digital Terrestrial Television"},
    {0x22F1, 0x22F1, u"Swedish Digital Terrestrial Television"},
    {0x233A, 0x233A, u"UK Digital Terrestrial Television"},
    {0x3000, 0x3000, u"PanAmSat 4 68.5'E"},
    {0x5000, 0x5000, u"Irdeto Mux System"},
    {0xF000, 0xF000, u"Small Cable networks"},
    {0xF001, 0xF001, u"Deutsche Telekom"},
    {0xF010, 0xF010, u"Telefonica Cable"},
    {0xF020, 0xF020, u"Cable and Wireless Communication"},
    {0xFBFC, 0xFBFC, u"MATAV"},
    {0xFBFD, 0xFBFD, u"Telia Kabel-TV"},
    {0xFBFE, 0xFBFE, u"TPS"},
    {0xFBFF, 0xFBFF, u"Stream"},
    {0xFC00, 0xFC00, u"France Telecom Cable"},
    {0xFC10, 0xFC10, u"Rhone Vision Cable"},
    {0xFD00, 0xFD00, u"Lyonnaise Communications"},
    {0xFE00, 0xFE00, u"TeleDenmark Cable TV"},
};
// The binary search in Dvb_Original_Network_Name gives wrong answers on unsorted rows, so a row
// put in the wrong place stops the build. Overlapping ranges aren't noticed here.
static_assert(std::ranges::is_sorted(Networks, {}, &Network_Row::First));

/// A byte of two digits, or whatever stands in their place.
Text_String Bcd_Byte_Text(uint8_t Byte)
{
    // Written in base 16, such a byte shows its own digits: 0x59 gives "59". 0x05 would give a
    // single digit, so a zero is put before it.
    return Text_String(Byte < 10 ? u"0" : u"") + Text_String::Number_Make(Byte, 16);
}

// Reads eight digits of four bits, the highest first: 0x00000192 gives 192. The result has 64 bits
// because Bcd_Frequency_Text multiplies it by 10000, which goes beyond 32 bits.
uint64_t Bcd_Number(uint32_t Digits)
{
    uint64_t Result = 0;
    // Shift has to be signed: the loop ends when it drops to -4, which an unsigned number can't
    // reach.
    for (int Shift = 28; Shift >= 0; Shift -= 4)
        Result = Result * 10 + (Digits >> Shift & 0x0F);
    return Result;
}

/// Characters from 0x80 to 0x9F control how a text is shown: 0x8A ends a line. UTF-16 has them at 0xE080.
Text_String Dvb_Controls_Drop(const Text_String& Text)
{
    Text_String Result;
    for (const char16_t Char : Text)
    {
        // Brings both places of the controls to one range, so 0xE08A is tested as 0x8A. Only the
        // test uses this value; what is kept is the character as it came.
        const auto Control = Char >= 0xE080 ? Char - 0xE000 : Char;
        if (Control < 0x80 || Control > 0x9F)
            Result += Char;
        else if (Control == 0x8A)
            Result += u' ';
    }
    return Result;
}

/// ISO 6937 by the standard, but many broadcasters send Latin-1 or UTF-8.
Text_String Dvb_Undeclared_Decode(std::string_view Bytes)
{
    return Dvb_Controls_Drop(Charset_Or_Utf8_Decode("ISO-8859-1", Bytes));
}
}

std::u16string_view Mpeg_Audio_Type_Name(uint8_t Type)
{
    constexpr std::u16string_view Names[] = {
        u"Undefined", u"Clean effects", u"Hearing impaired", u"Visual impaired commentary"};
    // The value is the index, so the order of the names matters. All values from 4 on are
    // reserved.
    return Type < std::size(Names) ? Names[Type] : u"Reserved";
}

std::u16string_view Mpeg_Registration_Format(uint32_t Format_Identifier)
{
    const auto* const Found = Registration_Find(Format_Identifier);
    return Found ? Found->Format : std::u16string_view();
}

Stream_Kind Mpeg_Registration_Kind(uint32_t Format_Identifier)
{
    const auto* const Found = Registration_Find(Format_Identifier);
    return Found ? Found->Kind : Stream_Kind::None;
}

Text_String Mpeg4_Audio_Profile_Level_Name(uint8_t Indication)
{
    // 0x5A lies in the row from 0x58, whose first level is 2, so the level is 2 + 0x5A - 0x58 = 4
    // and the text "High efficiency AAC@L4".
    for (const auto& Profile : Mpeg4_Audio_Profiles)
        if (Indication >= Profile.First && Indication <= Profile.Last)
            return Text_String(Profile.Name) +
                   Text_String::Number_Make(Profile.First_Level + Indication - Profile.First);
    return {};
}

Text_String Mpeg_Language_Text(uint32_t Code)
{
    // The code holds three letters in its lower 24 bits. If the settings know no shorter code for
    // them, the three letters themselves are the answer.
    const auto Language = Text_String::ThreeCC_Make(Code);
    const auto& Short = Library_Settings::Get().Language_Code_Short(Language);
    return Short.empty() ? Language : Short;
}

std::u16string_view Dvb_Content_Genre(uint8_t Level_1, uint8_t Level_2)
{
    if (!Level_1)
        return u"undefined";
    // Has to come before the comparison with the size of the table, which would call 15 reserved.
    // 12 to 14 are reserved whatever Level_2 is, because that comparison also comes before the
    // test of Level_2.
    if (Level_1 == 15)
        return User_Defined;
    if (Level_1 >= Genre_Families.size())
        return Reserved;
    if (Level_2 == 15)
        return User_Defined;
    const auto& Family = Genre_Families[Level_1];
    // Level_2 can be up to 14 here, while a family has 12 places, so the size is tested before the
    // name is read. 4 and 3 give "football/soccer", 4 and 12 give the reserved text.
    return Level_2 < Family.size() && !Family[Level_2].empty() ? Family[Level_2] : Reserved;
}

std::u16string_view Dvb_Service_Type_Name(uint8_t Type)
{
    constexpr std::u16string_view Names[] = {Reserved, u"digital television", u"digital radio", u"teletext",
        u"NVOD reference", u"NVOD time-shifted", u"Mosaic", Reserved, Reserved, Reserved,
        u"advanced codec digital radio sound", u"advanced codec mosaic service", u"data broadcast",
        u"reserved for Common Interface Usage", u"RCS Map", u"RCS FLS", u"DVB MHP", u"MPEG-2 HD digital television",
        Reserved, Reserved, Reserved, Reserved, u"advanced codec SD digital television",
        u"advanced codec SD NVOD time-shifted", u"advanced codec SD NVOD reference",
        u"advanced codec HD digital television", u"advanced codec HD NVOD time-shifted",
        u"advanced codec HD NVOD reference"};
    // The type is the index, so a placeholder left out in the middle would shift all the names
    // after it. The fixed size makes such a slip stop the build.
    static_assert(std::size(Names) == 0x1C);
    if (Type < std::size(Names))
        return Names[Type];
    // From 0x80 to 0xFE the type is user defined; 0x1C to 0x7F and 0xFF are reserved.
    return Type >= 0x80 && Type != 0xFF ? User_Defined : Reserved;
}

std::u16string_view Dvb_Running_Status_Name(uint8_t Status)
{
    // Status 0 is undefined and gives an empty text, unlike the values from 5 on, which are shown
    // as reserved.
    constexpr std::u16string_view Names[] = {u"", u"Not running", u"Starts in a few seconds", u"Pausing", u"Running"};
    return Status < std::size(Names) ? Names[Status] : u"Reserved";
}

std::u16string_view Dvb_Original_Network_Name(uint16_t Id)
{
    // Finds the first row that begins after Id, so only the row before it can hold Id. For 0x00A3
    // that is the row from 0x00A0 to 0x00A5; for 0x001A it is the row of 0x0019, which ends too
    // early, so the result is empty. For 0 there is no row before, which has to be tested first.
    const auto* const After = std::ranges::upper_bound(Networks, Id, {}, &Network_Row::First);
    return After != std::begin(Networks) && Id <= std::prev(After)->Last ? std::prev(After)->Name
                                                                         : std::u16string_view();
}

std::u16string_view Dvb_Ac3_Channel_Text(uint8_t Number_Of_Channels)
{
    // The index is a code and not the number of channels: code 0 is one channel, codes 1 to 3 are
    // different kinds of two, and 5 is more than five. Codes from 6 on give an empty text.
    constexpr std::u16string_view Texts[] = {u"1", u"2", u"2", u"2", u"3+", u"6+"};
    return Number_Of_Channels < std::size(Texts) ? Texts[Number_Of_Channels] : std::u16string_view();
}

Text_String Dvb_Date_Text(uint16_t Modified_Julian_Date)
{
    using namespace std::chrono;
    // Day 40587 of this calendar is 1970-01-01, where sys_days begins. 49273 is 8686 days later,
    // which gives 1993-10-13. The subtraction is done in int, so days before 1970 come out
    // negative and still give the right date.
    const year_month_day Date(sys_days(days(Modified_Julian_Date - 40587))); // 1970-01-01
    const auto Two_Digits = [](unsigned Value) {
        return (Value < 10 ? u"-0" : u"-") + Text_String::Number_Make(Value);
    };
    return Text_String::Number_Make(static_cast<int>(Date.year())) + Two_Digits(static_cast<unsigned>(Date.month())) +
           Two_Digits(static_cast<unsigned>(Date.day()));
}

/// ETSI EN 300 468, annex A.
Text_String Dvb_Text_Decode(std::string_view Bytes)
{
    // Gives 0 beyond the end, so that an empty text or one that stops within its selector can be
    // examined like any other. The cast keeps bytes from 0x80 on from becoming negative where char
    // is signed.
    const auto Byte_At = [&](size_t Pos) { return static_cast<uint8_t>(Pos < Bytes.size() ? Bytes[Pos] : 0); };
    const uint8_t Selector = Byte_At(0);
    // Such a byte is already the first character, so nothing is taken off the front.
    if (Selector >= 0x20)
        return Dvb_Undeclared_Decode(Bytes);

    // Which part of ISO 8859 is meant. A selector of 0x01 means part 5, so 4 is added; after 0x10
    // the part stands in two bytes of its own, and 0x10 0x00 0x02 means part 2.
    const unsigned Part = Selector == 0x10 ? Byte_At(1) << 8 | Byte_At(2) : Selector + 4U;
    // Takes off the selector, and the two bytes after it for 0x10. The smaller size is used
    // because remove_prefix must not be asked for more than there is.
    Bytes.remove_prefix(std::min<size_t>(Bytes.size(), Selector == 0x10 ? 3 : 1));
    if (Selector == 0x11)
        return Dvb_Controls_Drop(Text_String().Utf16BE_Assign_Sized(Bytes.data(), Bytes.size()));
    if (Selector == 0x15)
        return Dvb_Controls_Drop(Text_String::Utf8_Make(Bytes));

    // Stays empty for a selector that none of the branches below takes. The bytes after the
    // selector are then read as if no character set had been declared.
    std::optional<Text_String> Text;
    if (Selector == 0x12)
        Text = Charset_Decode("EUC-KR", Bytes);
    else if (Selector == 0x13)
        Text = Charset_Decode("GB2312", Bytes);
    else if ((Selector && Selector < 0x0C) || Selector == 0x10)
        Text = Charset_Decode("ISO-8859-" + Text_String::Number_Make(Part).Utf8_Encode(), Bytes);
    return Text ? Dvb_Controls_Drop(*Text) : Dvb_Undeclared_Decode(Bytes);
}

std::u16string_view Atsc_Service_Type_Name(uint8_t Type)
{
    constexpr std::u16string_view Names[] = {
        u"reserved", u"Analog television", u"Digital television", u"Digital radio", u"Data"};
    // The type has six bits at its source in the channel table, while only five values have names,
    // so the size has to be tested.
    return Type < std::size(Names) ? Names[Type] : Reserved;
}

std::optional<Text_String> Atsc_Text_Decode(std::span<const uint8_t> Bytes)
{
    // Once set, this stays set: each later Take gives an empty span, both loops end and the whole
    // text is given up. The steps between needn't test for the end themselves.
    bool Short = false;
    const auto Take = [&](size_t Size) {
        Short |= Size > Bytes.size();
        const auto Taken = Bytes.first(Short ? 0 : Size);
        Bytes = Bytes.subspan(Taken.size());
        return Taken;
    };
    const auto Byte_Take = [&] {
        // Gives 0 when nothing is left, so a missing count ends its loop and a missing size takes
        // nothing.
        const auto Taken = Take(1);
        return Taken.empty() ? uint8_t{} : Taken[0];
    };

    Text_String Result;
    // The bytes 01 "eng" 01 00 00 02 "Hi" are one string in English with one segment, which is
    // neither compressed nor in a special mode and has two bytes. The result is "en:Hi". A count
    // of 0 gives an empty text, which isn't the same as nothing.
    for (unsigned number_strings = Byte_Take(); number_strings && !Short; number_strings--)
    {
        const auto Language = Take(3);
        Text_String String;
        for (unsigned number_segments = Byte_Take(); number_segments && !Short; number_segments--)
        {
            const auto compression_type = Byte_Take();
            const auto mode = Byte_Take();
            // Taken even if the segment can't be decoded, since the next one begins right behind
            // it.
            const auto Segment = Take(Byte_Take());
            const auto* const Chars = reinterpret_cast<const char*>(Segment.data());
            Text_String Text;
            if (compression_type)
                Text = u"(Compressed)";
            else if (!mode)
                Text.Local_Assign_Sized(Chars, Segment.size());
            else if (mode == 0x3F)
                Text.Utf16BE_Assign_Sized(Chars, Segment.size());
            else
                Text = u"(Encoded with mode=0x" + Text_String::Number_Make(mode, 16) + u")";
            // Blank segments are left out, so that no separator stands beside an empty piece.
            if (Text.find_first_not_of(u"\t\n ") != Text_None)
                String += (String.empty() ? u"" : u" - ") + Text;
        }
        // Has to come before Language is read below: when the bytes ran out, that span may be
        // empty and have no element 0.
        if (Short)
            break;
        Result += (Result.empty() ? u"" : u" - ") +
                  Mpeg_Language_Text(static_cast<uint32_t>(Language[0] << 16 | Language[1] << 8 | Language[2])) + u":" +
                  String;
    }
    // Strings that were whole are dropped too if a later one is cut off.
    return Short ? std::nullopt : std::optional(Result);
}

Text_String Bcd_Time_Text(uint32_t Time)
{
    // Hours, minutes and seconds have one byte each, from the highest down. The digits aren't
    // checked, and bits above the lower 24 are ignored.
    return Bcd_Byte_Text(Time >> 16 & 0xFF) + u":" + Bcd_Byte_Text(Time >> 8 & 0xFF) + u":" +
           Bcd_Byte_Text(Time & 0xFF);
}

Text_String Bcd_Frequency_Text(uint32_t Frequency)
{
    // The digits count steps of 10 kHz: 0x01172500 is 1,172,500 steps, or 11,725,000,000 Hz.
    return Text_String::Number_Make(Bcd_Number(Frequency) * 10000);
}

Text_String Bcd_Orbital_Position_Text(uint16_t Position)
{
    // The last digit is a tenth of a degree: 0x0192 becomes 192 and then "19.2".
    return Text_String::Number_Make(static_cast<double>(Bcd_Number(Position)) / 10, 1);
}
