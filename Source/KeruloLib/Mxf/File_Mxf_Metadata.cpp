/*
 * Turns the sets of the header metadata into Mxf_Set records and follows the references between
 * them. Set_Read goes over the items of a set twice, first for its identifier and then for its
 * values, and Item_Read finds the field for a tag in a sorted table. The records stay in Sets
 * under their identifiers, where the lookups at the end search anew at each call. What they return
 * therefore depends on how much has been read, which matters when essence is opened before the end
 * of the file.
 */
#include "KeruloLib/Mxf/File_Mxf.h"

#include <algorithm>
#include <ranges>
#include <set>
#include <variant>

namespace
{
constexpr size_t Sets_Maximum = 65536;
constexpr size_t Members_Maximum = 200; ///< more tracks than any recording has
constexpr uint16_t Instance_Uid = 0x3C0A;
constexpr uint16_t Mpeg_Item = 0xFF00; ///< with the item's number of the MPEG video descriptor, whose tags vary
}

/// The items that are kept (SMPTE ST 377-1, annexes A to F), each with where its value goes. No tag has two meanings.
struct File_Mxf::Item_Row
{
    template<class Value>
    using In_Set = Value Mxf_Set::*;

    uint16_t Tag;
    // The type held here also picks the overload of Value_Read, so a field of a new type needs
    // both an alternative and an overload.
    std::variant<In_Set<uint8_t>, In_Set<uint32_t>, In_Set<uint64_t>, In_Set<double>, In_Set<UInt128>,
        In_Set<Text_String>, In_Set<Mxf_Version>, In_Set<Mxf_Package_Id>, In_Set<std::vector<UInt128>>>
        Target;
};

// Item_Read does a binary search here, so the tags must stay in ascending order. One field can
// serve several kinds of sets: Link leads from the preface to the storage, from a package to its
// descriptor and from a track to its sequence.
const File_Mxf::Item_Row File_Mxf::Item_Rows[] = {
    {0x0202, &Mxf_Set::Duration},
    {0x1001, &Mxf_Set::Members},
    {0x1101, &Mxf_Set::Package_Id},
    {0x1901, &Mxf_Set::Members},
    {0x2F01, &Mxf_Set::Locators},
    {0x3001, &Mxf_Set::Edit_Rate},
    {0x3002, &Mxf_Set::Duration},
    {0x3006, &Mxf_Set::Track_Id},
    {0x3201, &Mxf_Set::Coding},
    {0x3202, &Mxf_Set::Stored_Height},
    {0x3203, &Mxf_Set::Stored_Width},
    {0x3204, &Mxf_Set::Sampled_Height},
    {0x3205, &Mxf_Set::Sampled_Width},
    {0x320C, &Mxf_Set::Frame_Layout},
    {0x320E, &Mxf_Set::Aspect_Ratio},
    {0x3301, &Mxf_Set::Resolution},
    {0x3B02, &Mxf_Set::Modified},
    {0x3B03, &Mxf_Set::Link},
    {0x3B06, &Mxf_Set::Members},
    {0x3B09, &Mxf_Set::Operational_Pattern},
    {0x3C01, &Mxf_Set::Company},
    {0x3C02, &Mxf_Set::Product},
    {0x3C03, &Mxf_Set::Version},
    {0x3C04, &Mxf_Set::Version_Text},
    {0x3D01, &Mxf_Set::Resolution},
    {0x3D03, &Mxf_Set::Sampling_Rate},
    {0x3D06, &Mxf_Set::Coding},
    {0x3D07, &Mxf_Set::Channels},
    {0x3D09, &Mxf_Set::Bytes_Per_Second},
    {0x3F01, &Mxf_Set::Members},
    {0x4001, &Mxf_Set::Address},
    {0x4401, &Mxf_Set::Package_Id},
    {0x4403, &Mxf_Set::Members},
    {0x4701, &Mxf_Set::Link},
    {0x4801, &Mxf_Set::Track_Id},
    {0x4803, &Mxf_Set::Link},
    {0x4804, &Mxf_Set::Track_Number},
    {0x4B01, &Mxf_Set::Edit_Rate},
    {Mpeg_Item + 0x04, &Mxf_Set::Coded_Content},
    {Mpeg_Item + 0x0A, &Mxf_Set::Profile_Level},
    {Mpeg_Item + 0x0B, &Mxf_Set::Bit_Rate},
};

/// The identifier of a set may stand anywhere in it. A later copy of the set, in another partition, replaces it.
void File_Mxf::Set_Read()
{
    UInt128 Uid;
    Items_Each([&](uint16_t Tag) {
        if (Tag == Instance_Uid && Span_Left() >= sizeof(Uid))
            Value_Read(Uid);
    });
    // Without an identifier nothing could refer to the set. When the map is full, sets already in
    // it can still be replaced.
    if (Uid == UInt128() || (Sets.size() >= Sets_Maximum && !Sets.contains(Uid)))
        return;

    auto& Set = Sets[Uid];
    // A replaced set is taken out of the count before it is cleared and counted again below, so a
    // repeated descriptor counts once.
    Streams_Described -= Set.Is_Picture || Set.Is_Sound;
    Set = {};
    // The type is the last byte but one of the key: an end of 0x0D01010101012800 gives 0x28.
    Set.Type = static_cast<uint8_t>(Element.Key_End >> 8);
    Set.Is_Picture = Set.Type == Mxf_Set::Cdci_Descriptor || Set.Type == Mxf_Set::Rgba_Descriptor;
    if (Set.Type == Mxf_Set::Preface)
        Preface = Uid;
    Items_Each([&](uint16_t Tag) { Item_Read(Tag, Set); });
    Streams_Described += Set.Is_Picture || Set.Is_Sound;
    Dv_Number_Note(Set.Track_Number);
}

template<class Visitor>
void File_Mxf::Items_Each(Visitor Visit)
{
    // Each pass starts again at the first item; the second one in Set_Read depends on that.
    Span_Offset = 0;
    while (Span_Left() >= 4)
    {
        const auto Tag = Buffer_Read_Int16BE();
        const size_t Size = Buffer_Read_Int16BE();
        // A size that reaches beyond the set is cut: 100 with 20 bytes left becomes 20.
        const Span_Narrow Item(*this, std::min(Size, Span_Left()));
        Visit(Tag);
    }
}

void File_Mxf::Item_Read(uint16_t Tag, Mxf_Set& Set)
{
    // With 0x8003 listed in the primer as item 0x0B, the tag becomes 0xFF0B, which is the row of
    // Bit_Rate.
    if (const auto Found = Primer.find(Tag); Found != Primer.end())
        Tag = Mpeg_Item + Found->second;
    // The range of the tag is enough, so items that have no row below still mark the set as
    // picture or sound.
    Set.Is_Picture |= Tag >= 0x3201 && Tag <= 0x3409;
    Set.Is_Sound |= Tag >= 0x3D01 && Tag <= 0x3D32;
    const auto Row = std::ranges::lower_bound(Item_Rows, Tag, {}, &Item_Row::Tag);
    if (Row == std::end(Item_Rows) || Row->Tag != Tag)
        return;
    std::visit(
        [&](auto Target) {
            auto& Value = Set.*Target;
            // A short item is left out, and is no reason to give the file up.
            if (!std::is_trivially_copyable_v<std::remove_reference_t<decltype(Value)>> || Span_Left() >= sizeof(Value))
                Value_Read(Value);
        },
        Row->Target);
}

void File_Mxf::Value_Read(double& Value)
{
    // Two numbers of 4 bytes make up the 8 that Item_Read asks for by the size of a double. 30000
    // and 1001 give about 29.97; a denominator of 0 gives 0.
    const double Numerator = Buffer_Read_Int32BE();
    const double Denominator = Buffer_Read_Int32BE();
    Value = Denominator != 0 ? Numerator / Denominator : 0;
}

void File_Mxf::Value_Read(Mxf_Version& Value)
{
    for (auto& Number : Value)
        Number = Buffer_Read_Int16BE();
}

void File_Mxf::Value_Read(Mxf_Package_Id& Value)
{
    for (auto& Half : Value)
        Half = Buffer_Read_Int128BE();
}

void File_Mxf::Value_Read(std::vector<UInt128>& Value)
{
    if (Span_Left() < 8)
        return;
    auto Count = Buffer_Read_Int32BE();
    Buffer_Skip_Bytes(4); // the size of each
    // The count is only an upper limit: if it says 1000 and 40 bytes are left, two identifiers are
    // read. They are appended, which is why Set_Read clears the set first.
    for (; Count && Span_Left() >= 16 && Value.size() < Members_Maximum; Count--)
        Value.push_back(Buffer_Read_Int128BE());
}

// ---- What refers to what

const Mxf_Set* File_Mxf::Set_Find(UInt128 Uid) const
{
    const auto Found = Sets.find(Uid);
    return Found != Sets.end() ? &Found->second : nullptr;
}

std::vector<const Mxf_Set*> File_Mxf::Sets_Find(const std::vector<UInt128>& Uids) const
{
    std::vector<const Mxf_Set*> Found;
    // References to sets that weren't read are dropped, so the result may be shorter than the
    // list, but keeps its order.
    for (const auto& Uid : Uids)
        if (const auto* const Set = Set_Find(Uid))
            Found.push_back(Set);
    return Found;
}

/// The finished program, and what its clips play. What those were made from is listed too, and isn't in the file.
std::vector<const Mxf_Set*> File_Mxf::Packages_Find() const
{
    const auto* const Preface_Set = Set_Find(Preface);
    const auto* const Storage = Preface_Set ? Set_Find(Preface_Set->Link) : nullptr;
    if (!Storage)
        return {};
    const auto Packages = Sets_Find(Storage->Members);
    const auto Is_Material = [](const Mxf_Set* Package) { return Package->Type == Mxf_Set::Material_Package; };
    std::set<Mxf_Package_Id> Played;
    size_t Sequences = 0;
    // The path is package, track, sequence, clip, and the clip names the package it plays. The
    // limit on sequences holds for all packages together, which bounds the work when many tracks
    // refer to the same long sequence.
    for (const auto* const Package : Packages | std::views::filter(Is_Material))
        for (const auto* const Track : Sets_Find(Package->Members))
            if (const auto* const Sequence = Set_Find(Track->Link); Sequence && Sequences++ < Members_Maximum)
                for (const auto* const Clip : Sets_Find(Sequence->Members))
                    Played.insert(Clip->Package_Id);

    auto Found = Packages;
    std::erase_if(
        Found, [&](const Mxf_Set* Package) { return !Is_Material(Package) && !Played.contains(Package->Package_Id); });
    // If no played package was found, the references are of no use for choosing, and all packages
    // are returned.
    return std::ranges::all_of(Found, Is_Material) ? Packages : Found;
}

/// A package with several streams has a descriptor that lists theirs.
std::vector<const Mxf_Set*> File_Mxf::Descriptors_Find(const Mxf_Set& Package) const
{
    const auto* const Descriptor = Set_Find(Package.Link);
    if (!Descriptor)
        return {};
    // The descriptor that lists others isn't returned itself, only those of its members that were
    // read.
    return Descriptor->Members.empty() ? std::vector{Descriptor} : Sets_Find(Descriptor->Members);
}
