/*
 * Reads the fixed headers of ELF and MZ programs to report format, kind of file and target
 * machine. Both parsers read all their fields first, return without accepting if the span did not
 * hold them, and only then set fields and finish. The machine code is turned into a name by one
 * lookup over a table for each format, since the two number their machines differently.
 */
#include "KeruloLib/Misc/File_Executables.h"

#include <algorithm>
#include <string_view>
#include <utility>

namespace
{
using Machine_Row = std::pair<uint16_t, std::u16string_view>;

// Searched from the start to the end, so gaps in the codes do no harm.
constexpr Machine_Row Elf_Machines[] = {{1, u"AT&T WE 32100"}, {2, u"SUN SPARC"}, {3, u"Intel i386"},
    {4, u"Motorola m68k"}, {5, u"Motorola m88k"}, {7, u"Intel i860"}, {8, u"MIPS R3000"}, {9, u"IBM System/370"},
    {10, u"MIPS R3000"}, {15, u"HPPA"}, {17, u"Fujitsu VPP500"}, {18, u"Sun v8plus"}, {19, u"Intel i960"},
    {20, u"PowerPC"}, {21, u"PowerPC 64-bit"}, {22, u"IBM S390"}, {36, u"NEC V800"}, {37, u"Fujitsu FR20"},
    {38, u"TRW RH-32"}, {39, u"Motorola RCE"}, {40, u"ARM"}, {41, u"DEC Alpha"}, {42, u"Hitachi SH"},
    {43, u"SPARC v9 64-bit"}, {44, u"Siemens Tricore"}, {45, u"Argonaut RISC Core"}, {46, u"Hitachi H8/300"},
    {47, u"Hitachi H8/300H"}, {48, u"Hitachi H8S"}, {49, u"Hitachi H8/500"}, {50, u"Intel IA64"},
    {51, u"Stanford MIPS-X"}, {52, u"Motorola Coldfire"}, {53, u"Motorola M68HC12"}, {54, u"Fujitsu MMA"},
    {55, u"Siemens PCP"}, {56, u"Sony nCPU"}, {57, u"Denso NDR1"}, {58, u"Motorola Start*Core"}, {59, u"Toyota ME16"},
    {60, u"STMicroelectronic ST100"}, {61, u"Advanced Logic Corp. Tinyj"}, {62, u"AMD x86-64"}, {63, u"Sony DSP"},
    {66, u"Siemens FX66"}, {67, u"STMicroelectronics ST9+"}, {68, u"STmicroelectronics ST7"},
    {69, u"Motorola MC68HC16"}, {70, u"Motorola MC68HC11"}, {71, u"Motorola MC68HC08"}, {72, u"Motorola MC68HC05"},
    {73, u"Silicon Graphics SVx"}, {74, u"STMicroelectronics ST19"}, {75, u"DEC VAX"},
    {76, u"Axis Communications 32-bit"}, {77, u"Infineon Technologies 32-bit"}, {78, u"Element 14 64-bit"},
    {79, u"LSI Logic 16-bit"}, {80, u"Educational 64-bit"}, {81, u"Harvard University machine-independent"},
    {82, u"SiTera Prism"}, {83, u"Atmel AVR 8-bit"}, {84, u"Fujitsu FR30"}, {85, u"Mitsubishi D10V"},
    {86, u"Mitsubishi D30V"}, {87, u"NEC v850"}, {88, u"Mitsubishi M32R"}, {89, u"Matsushita MN10300"},
    {90, u"Matsushita MN10200"}, {91, u"picoJava"}, {92, u"OpenRISC 32-bit"}, {93, u"ARC Cores Tangent-A5"},
    {94, u"Tensilica Xtensa"}};

constexpr Machine_Row Mz_Machines[] = {{0x014C, u"Intel i386"}, {0x014D, u"Intel i860"}, {0x0162, u"MIPS R3000"},
    {0x0166, u"MIPS R4000"}, {0x0183, u"DEC Alpha"}, {0x0200, u"Intel IA64"}, {0x8664, u"AMD x86-64"}};

// A code that is not in the table gives an empty name, which is not an error.
std::u16string_view Machine_Name(std::span<const Machine_Row> Machines, uint16_t Code)
{
    const auto Found = std::ranges::find(Machines, Code, &Machine_Row::first);
    return Found != Machines.end() ? Found->second : std::u16string_view();
}
}

void File_Elf::Buffer_Parse()
{
    // Passes the four signature bytes and the class byte, so that the next byte read is the byte
    // order at offset 5.
    Buffer_Skip_Bytes(5);
    const auto Byte_Order = Buffer_Read_Int8();
    const auto Version = Buffer_Read_Int8();
    // Goes on from offset 7 to 16, where the fields that depend on the byte order begin.
    Buffer_Skip_Bytes(9);
    const bool Is_Little = Byte_Order == 1;
    const auto Type = Is_Little ? Buffer_Read_Int16LE() : Buffer_Read_Int16BE();
    const auto Machine = Is_Little ? Buffer_Read_Int16LE() : Buffer_Read_Int16BE();
    const auto File_Version = Is_Little ? Buffer_Read_Int32LE() : Buffer_Read_Int32BE();
    if (!Span_Is_Healthy())
        return;
    const bool Is_Readable = Is_Little || Byte_Order == 2;
    // The version stands in the header twice, as a byte and as a 32-bit number, and both must
    // agree. With an unknown byte order the number means nothing, so the file is accepted without
    // this test and without a profile.
    if (Is_Readable && File_Version != Version)
    {
        Parse_Reject();
        return;
    }

    Parse_Accept();
    Stream_Field_Set(General_Format, u"ELF");
    if (Is_Readable)
    {
        static constexpr std::u16string_view Types[] = {u"", u"Relocatable", u"Executable", u"Shared object", u"Core"};
        // Types from 5 up, such as those kept for systems and processors, would lie outside the
        // array and give an empty text.
        Stream_Field_Set(General_Format_Profile, Type < std::size(Types) ? Types[Type] : u"");
        Stream_Field_Set(General_Format_Profile, Machine_Name(Elf_Machines, Machine));
    }
    Parse_Finish();
}

void File_Mz::Buffer_Parse()
{
    Buffer_Skip_Bytes(60);
    const auto Pe_Offset = Buffer_Read_Int32LE();
    if (!Span_Is_Healthy())
        return;
    // The offset counts from the start of the file, so the position goes back there before the
    // skip.
    Span_Offset = 0;
    Buffer_Skip_Bytes(Pe_Offset);
    uint16_t Machine = 0;
    uint16_t Characteristics = 0;
    uint32_t Link_Time = 0;
    // Only peeks: a DOS program without this header keeps the three zeros above and is still
    // accepted as MZ.
    if (Buffer_Peek_Int32BE() == 0x50450000) // "PE"
    {
        Buffer_Skip_Bytes(4);
        Machine = Buffer_Read_Int16LE();
        Buffer_Skip_Bytes(2);
        Link_Time = Buffer_Read_Int32LE();
        // Passes the symbol table's offset and count, and the size of the optional header.
        Buffer_Skip_Bytes(10);
        Characteristics = Buffer_Read_Int16LE();
    }
    if (!Span_Is_Healthy())
        return;

    Parse_Accept();
    Stream_Field_Set(General_Format, u"MZ");
    // A DLL usually has both bits, so 0x2000 is tested first: 0x2102 gives "DLL", 0x0102 gives
    // "Executable".
    if (Characteristics & 0x2002)
        Stream_Field_Set(General_Format_Profile, Characteristics & 0x2000 ? u"DLL" : u"Executable");
    Stream_Field_Set(General_Format_Profile, Machine_Name(Mz_Machines, Machine));
    // Zero counts as no date, not as 1970.
    if (Link_Time)
        Stream_Field_Set(General_Encoded_Date, Text_String::Date_Sec1970_Make(Link_Time));
    Parse_Finish();
}
