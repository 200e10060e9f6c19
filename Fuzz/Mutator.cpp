/*
 * Gives libFuzzer a mutator and a cross-over that know the structure of container files. Format_Of
 * recognises the container by its first bytes, Elements_Read turns the file into a tree with the
 * functions of that format's row, Element_Shuffler edits the tree, and Elements_Write makes bytes
 * of it with sizes taken from the new content. An unknown format or a result too large for the
 * buffer gives 0, and the mutator then falls back to changing bytes. All choices come from the
 * seed, so the same input and seed give the same result.
 */
#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>
#include <iterator>
#include <optional>
#include <random>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Half of the inputs come from changing bytes. The others are made of the elements of a container, moved, doubled, left
// out and renamed within a file or between two of the same format, with every size set right again.

namespace
{
struct Element_Header
{
    // The bytes of the name as they stand in the file; their number depends on the format, from
    // one in EBML to 16 in MXF and ASF.
    std::string Code;
    size_t Size;           ///< of the header itself
    uint64_t Payload_Size; ///< may be more than there is
};

// What the tree code needs to know of a format. A row whose Children point to itself nests
// elements of its own kind.
struct Element_Format
{
    std::string_view Begin; ///< of a file, behind so many bytes
    size_t Begin_Offset;
    // A header that is returned lies wholly within Bytes; Elements_Read relies on this when it
    // subtracts the header's size from what is there.
    std::optional<Element_Header> (*Header_Read)(std::string_view Bytes);
    std::string (*Header_Make)(const std::string& Code, uint64_t Payload_Size);
    size_t Alignment;               ///< of the next element
    // Tried in this order until one leaves whole elements behind it. With an empty list, children
    // are never looked for.
    std::vector<size_t> Own_Sizes;  ///< of the data that an element may have before those within it
    const Element_Format* Children; ///< null: these have none
};

struct Element
{
    const Element_Format* Format = nullptr; ///< null: bytes that are no element
    std::string Code;
    std::string Data;
    std::vector<Element> Children; ///< behind the data
};
using Elements = std::vector<Element>;

// The first digit is the highest. The cast keeps bytes from 0x80 on from being sign-extended over
// the digits before them.
template<class Bytes>
uint64_t Number_Of(const Bytes& Digits)
{
    uint64_t Number = 0;
    for (const char Digit : Digits)
        Number = Number << 8 | static_cast<uint8_t>(Digit);
    return Number;
}

// The highest byte comes first, and what doesn't fit is cut off: 0x12345 in two bytes gives 23 45.
std::string Bytes_Of(uint64_t Number, size_t Count)
{
    std::string Bytes(Count, '\0');
    for (size_t Byte = Count; Byte--; Number >>= 8)
        Bytes[Byte] = static_cast<char>(Number);
    return Bytes;
}

std::string Reversed(std::string_view Bytes)
{
    return {Bytes.rbegin(), Bytes.rend()};
}

// Bytes from 0x80 on are accepted, as some QuickTime names begin with 0xA9. The lambda takes
// unsigned bytes, or these would compare as negative.
bool Is_Name(std::string_view Code)
{
    return std::ranges::all_of(Code, [](uint8_t Char) { return Char >= 0x20 && Char != 0x7F; });
}

// ---- The formats

std::optional<Element_Header> Riff_Read(std::string_view Bytes)
{
    if (Bytes.size() < 8 || !Is_Name(Bytes.substr(0, 4)))
        return {};
    // RIFF stores its sizes with the lowest byte first, hence the reversal.
    return Element_Header{std::string(Bytes.substr(0, 4)), 8, Number_Of(Reversed(Bytes.substr(4, 4)))};
}

std::string Riff_Make(const std::string& Code, uint64_t Payload_Size)
{
    return Code + Reversed(Bytes_Of(Payload_Size, 4));
}

std::optional<Element_Header> Mpeg4_Read(std::string_view Bytes)
{
    if (Bytes.size() < 8 || !Is_Name(Bytes.substr(4, 4)))
        return {};
    uint64_t Size = Number_Of(Bytes.substr(0, 4));
    // The size counts the header too, and a 32-bit size of 1 means that the real one follows in 64
    // bits. When those bytes are cut off, Size stays 1 and the check below refuses the header.
    const size_t Header_Size = Size == 1 ? 16 : 8;
    if (Size == 1 && Bytes.size() >= Header_Size)
        Size = Number_Of(Bytes.substr(8, 8));
    if (Size < Header_Size || Bytes.size() < Header_Size)
        return {};
    return Element_Header{std::string(Bytes.substr(4, 4)), Header_Size, Size - Header_Size};
}

std::string Mpeg4_Make(const std::string& Code, uint64_t Payload_Size)
{
    // Always the short header, so an element read with 16 bytes of header is written with 8.
    return Bytes_Of(Payload_Size + 8, 4) + Code;
}

/// Numbers that tell their size by the zeros they begin with; 0 when there is none.
size_t Ebml_Size(std::string_view Bytes, size_t Maximum)
{
    // The leading zeros of the byte, plus one: 0x80 gives 1, 0x40 gives 2 and 0x1A gives 4. The "|
    // 1" is there because the builtin is undefined for zero; a zero byte is refused below. No
    // bytes give 9, which exceeds their count, so Bytes[0] isn't read then.
    const size_t Size = Bytes.empty() ? 9 : static_cast<size_t>(__builtin_clz(static_cast<uint8_t>(Bytes[0]) | 1) - 23);
    return Size <= std::min(Maximum, Bytes.size()) && Bytes[0] ? Size : 0;
}

std::optional<Element_Header> Ebml_Read(std::string_view Bytes)
{
    const size_t Code_Size = Ebml_Size(Bytes, 4);
    const size_t Digits = Ebml_Size(Bytes.substr(Code_Size), 8);
    if (!Code_Size || !Digits)
        return {};
    // All value bits set means an unknown size, and the element then takes all that is left. With
    // one digit, 0x85 is a size of 5 and 0xFF is unknown.
    const uint64_t Unknown = (uint64_t{1} << 7 * Digits) - 1;
    const uint64_t Payload_Size = Number_Of(Bytes.substr(Code_Size, Digits)) & Unknown;
    return Element_Header{std::string(Bytes.substr(0, Code_Size)), Code_Size + Digits,
        Payload_Size == Unknown ? Bytes.size() - Code_Size - Digits : Payload_Size};
}

std::string Ebml_Make(const std::string& Code, uint64_t Payload_Size)
{
    // The bit marks a number of four bytes and leaves 28 bits for the size: 5 becomes 10 00 00 05.
    return Code + Bytes_Of(Payload_Size | 0x10000000, 4);
}

std::optional<Element_Header> Mxf_Read(std::string_view Bytes)
{
    constexpr size_t Key_Size = 16;
    if (Bytes.size() <= Key_Size || !Bytes.starts_with("\x06\x0E\x2B\x34"))
        return {};
    const auto First = static_cast<uint8_t>(Bytes[Key_Size]);
    // A first byte below 0x80 is the size itself; otherwise its low bits tell how many bytes of
    // size follow, as 0x83 does for three.
    const size_t Digits = First < 0x80 ? 0 : First & 0x0F;
    if (Digits > 8 || Bytes.size() <= Key_Size + Digits)
        return {};
    return Element_Header{std::string(Bytes.substr(0, Key_Size)), Key_Size + 1 + Digits,
        Digits ? Number_Of(Bytes.substr(Key_Size + 1, Digits)) : First};
}

std::string Mxf_Make(const std::string& Code, uint64_t Payload_Size)
{
    return Code + '\x83' + Bytes_Of(Payload_Size, 3);
}

std::optional<Element_Header> Mxf_Item_Read(std::string_view Bytes)
{
    // A tag of zero is refused, or a run of zero bytes would pass for a list of empty items.
    if (Bytes.size() < 4 || !Number_Of(Bytes.substr(0, 2)))
        return {};
    return Element_Header{std::string(Bytes.substr(0, 2)), 4, Number_Of(Bytes.substr(2, 2))};
}

std::string Mxf_Item_Make(const std::string& Code, uint64_t Payload_Size)
{
    return Code + Bytes_Of(Payload_Size, 2);
}

std::optional<Element_Header> Asf_Read(std::string_view Bytes)
{
    constexpr size_t Header_Size = 24;
    const uint64_t Size = Bytes.size() < Header_Size ? 0 : Number_Of(Reversed(Bytes.substr(16, 8)));
    if (Size < Header_Size)
        return {};
    return Element_Header{std::string(Bytes.substr(0, 16)), Header_Size, Size - Header_Size};
}

std::string Asf_Make(const std::string& Code, uint64_t Payload_Size)
{
    return Code + Reversed(Bytes_Of(Payload_Size + 24, 8));
}

const Element_Format Riff = {"RIFF", 0, &Riff_Read, &Riff_Make, 2, {4}, &Riff};
const Element_Format Mpeg4 = {"ftyp", 4, &Mpeg4_Read, &Mpeg4_Make, 1, {0, 4, 8, 28, 78}, &Mpeg4};
const Element_Format Ebml = {"\x1A\x45\xDF\xA3", 0, &Ebml_Read, &Ebml_Make, 1, {0}, &Ebml};
// Reached only as the children of Mxf. Format_Of doesn't list it, since its empty beginning would
// match every file.
const Element_Format Mxf_Item = {{}, 0, &Mxf_Item_Read, &Mxf_Item_Make, 1, {}, nullptr};
const Element_Format Mxf = {"\x06\x0E\x2B\x34", 0, &Mxf_Read, &Mxf_Make, 1, {0}, &Mxf_Item};
const Element_Format Asf = {"\x30\x26\xB2\x75", 0, &Asf_Read, &Asf_Make, 1, {0, 6, 22}, &Asf};

const Element_Format* Format_Of(std::string_view File)
{
    for (const auto* const Format : {&Riff, &Mpeg4, &Ebml, &Mxf, &Asf})
        if (File.size() > 16 && File.substr(Format->Begin_Offset).starts_with(Format->Begin))
            return Format;
    return nullptr;
}

// ---- From bytes to elements and back

/// Nothing tells which elements hold others: those whose data is made of whole elements do.
Elements Elements_Read(const Element_Format& Format, std::string_view Bytes, size_t Depth = 0)
{
    // Bounds the recursion, which the nesting in the input would otherwise decide.
    constexpr size_t Depth_Maximum = 12;
    Elements Read;
    while (!Bytes.empty())
    {
        const auto Header = Format.Header_Read(Bytes);
        const size_t Left = Header ? Bytes.size() - Header->Size : 0;
        // At the top, a payload may run past the end, as in a file that was cut. Deeper down, one
        // misfit rejects the whole attempt, and the parent keeps its payload as plain data.
        if (!Header || (Depth && Header->Payload_Size > Left))
        {
            if (Depth)
                return {};
            // The rest of the file is kept without a format, so that it is written back as it was.
            Read.push_back({nullptr, {}, std::string(Bytes), {}});
            break;
        }
        const auto Payload = Bytes.substr(Header->Size, Header->Payload_Size);
        Element& Last = Read.emplace_back(Element{&Format, Header->Code, {}, {}});
        size_t Own_Size = Payload.size();
        for (const size_t Size : Format.Own_Sizes)
            if (Last.Children.empty() && Size < Payload.size() && Depth < Depth_Maximum)
            {
                // For a RIFF list, the four bytes of its type stay as data and the chunks behind
                // them become the children.
                Last.Children = Elements_Read(*Format.Children, Payload.substr(Size), Depth + 1);
                Own_Size = Last.Children.empty() ? Payload.size() : Size;
            }
        Last.Data = Payload.substr(0, Own_Size);
        // Unsigned negation gives the distance to the next multiple: 8 + 5 = 13 bytes with an
        // alignment of 2 need 1 more.
        const size_t Padding = -(Header->Size + Payload.size()) % Format.Alignment;
        Bytes.remove_prefix(std::min(Bytes.size(), Header->Size + Payload.size() + Padding));
    }
    return Read;
}

std::string Elements_Write(const Elements& Written)
{
    std::string Bytes;
    for (const auto& [Format, Code, Data, Children] : Written)
    {
        // The children are written first, since the header needs the size they end up with.
        const auto Payload = Data + Elements_Write(Children);
        if (Format)
            Bytes += Format->Header_Make(Code, Payload.size());
        Bytes += Payload;
        if (Format)
            Bytes.resize(Bytes.size() + -Bytes.size() % Format->Alignment);
    }
    return Bytes;
}

// ---- Changes

/// The elements within one of any depth, each with the same chance.
template<class Element_Type>
auto& Siblings_Pick(Element_Type& Top, std::minstd_rand& Random)
{
    std::vector<decltype(&Top.Children)> Lists = {&Top.Children};
    // Goes by index because the list grows during the loop. The top list is always in it, even
    // when empty; lists further down only when they hold something.
    for (size_t List = 0; List < Lists.size(); List++)
        for (auto& Child : *Lists[List])
            if (!Child.Children.empty())
                Lists.push_back(&Child.Children);
    return *Lists[Random() % Lists.size()];
}

class Element_Shuffler
{
public:
    Element_Shuffler(const Element_Format& File_Format, std::string_view File, unsigned Seed)
        : Format(File_Format)
        , Root{nullptr, {}, {}, Elements_Read(File_Format, File)}
        , Random(Seed)
    {}

    /// Takes elements, and names, from the other file.
    std::string Change(std::string_view Other_File)
    {
        const Element Other = {nullptr, {}, {}, Elements_Read(Format, Other_File)};
        for (size_t Changes = 1 + Number_Below(4); Changes; Changes--)
        {
            Elements& Here = Siblings_Pick(Root, Random);
            const size_t Pos = Number_Below(Here.size());
            const Elements& There = Siblings_Pick(Other, Random);
            const Element& Taken = There[Number_Below(There.size())];
            switch (Number_Below(5))
            {
            case 0:
                // The top list must keep one element, or the next choice from it would divide by
                // zero. Lists further down may become empty, as Siblings_Pick then passes them
                // over.
                if (Here.size() > 1 || &Here != &Root.Children)
                    Here.erase(Here.begin() + static_cast<ptrdiff_t>(Pos));
                break;
            case 1:
                Here.insert(Here.begin() + static_cast<ptrdiff_t>(Pos), Element(Here[Pos]));
                break;
            case 2:
                std::swap(Here[Pos], Here[Number_Below(Here.size())]);
                break;
            case 3:
                // The format goes with the name, because bytes that are no element have neither.
                Here[Pos].Format = Taken.Format;
                Here[Pos].Code = Taken.Code;
                if (!Here[Pos].Children.empty() && !Taken.Children.empty())
                    Here[Pos].Data = Taken.Data; // it names a list
                break;
            default:
                Here.insert(Here.begin() + static_cast<ptrdiff_t>(Pos), Taken);
                break;
            }
        }
        return Elements_Write(Root.Children);
    }

private:
    // Limit must not be 0.
    size_t Number_Below(size_t Limit) { return Random() % Limit; }

    const Element_Format& Format;
    Element Root;
    std::minstd_rand Random;
};

/// 0 when there is nothing to change, or no room for the result.
size_t Elements_Change(std::string_view File, std::string_view Other, std::span<uint8_t> Result, unsigned Seed)
{
    const auto* const Format = Format_Of(File);
    // Each format has a single row, so comparing the addresses is enough.
    if (!Format || Format != Format_Of(Other))
        return 0;
    const auto Changed = Element_Shuffler(*Format, File, Seed).Change(Other);
    if (Changed.size() > Result.size())
        return 0;
    // Result may be the very memory that File views, as in the mutator. By now everything was read
    // from it into a string of its own.
    std::memcpy(Result.data(), Changed.data(), Changed.size());
    return Changed.size();
}

std::string_view View_Of(const uint8_t* Data, size_t Size)
{
    return {reinterpret_cast<const char*>(Data), Size};
}
}

extern "C" size_t LLVMFuzzerMutate(uint8_t* Data, size_t Size, size_t Size_Maximum);

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* Data, size_t Size, size_t Size_Maximum, unsigned Seed)
{
    const auto File = View_Of(Data, Size);
    // Odd seeds change the structure, with the file as its own partner; even ones leave it to
    // libFuzzer. Halving the seed gives the shuffler even numbers as well.
    const size_t Changed = Seed % 2 ? Elements_Change(File, File, {Data, Size_Maximum}, Seed / 2) : 0;
    return Changed ? Changed : LLVMFuzzerMutate(Data, Size, Size_Maximum);
}

extern "C" size_t LLVMFuzzerCustomCrossOver(const uint8_t* Data, size_t Size, const uint8_t* Other, size_t Other_Size,
    uint8_t* Result, size_t Size_Maximum, unsigned Seed)
{
    return Elements_Change(View_Of(Data, Size), View_Of(Other, Other_Size), {Result, Size_Maximum}, Seed);
}
