#pragma once

#include "KeruloLib/Settings/Stream_Field.h"

#include <array>
#include <vector>

using Mxf_Version = std::array<uint16_t, 5>;
using Mxf_Package_Id = std::array<UInt128, 2>; ///< a UMID (SMPTE ST 330)

/// A set of the header metadata. Sets refer to one another by their identifiers; each kind uses a few of the members.
struct Mxf_Set
{
    static constexpr uint32_t None = UINT32_MAX;
    static constexpr uint64_t Duration_Unknown = UINT64_MAX;

    enum Set_Type : uint8_t
    {
        Cdci_Descriptor = 0x28, ///< of pictures in luma and chroma
        Rgba_Descriptor = 0x29,
        Preface = 0x2F,
        Material_Package = 0x36, ///< the finished program, which plays the other packages
    };

    uint8_t Type = 0;               ///< from the key
    UInt128 Link;                   ///< the storage of a preface, descriptor of a package, sequence of a track
    std::vector<UInt128> Members;   ///< identifications, packages, tracks, components of a sequence, descriptors
    Mxf_Package_Id Package_Id = {}; ///< the identifier of a package, or of the one that a clip plays

    uint32_t Track_Id = None; ///< of a track, or of the track that a descriptor describes
    uint32_t Track_Number = 0;
    double Edit_Rate = 0;
    uint64_t Duration = Duration_Unknown; ///< in edit units

    UInt128 Operational_Pattern;
    uint64_t Modified = 0;
    Text_String Company;
    Text_String Product;
    Text_String Version_Text;
    Mxf_Version Version = {};

    // Of descriptors.
    Text_String Address; ///< of a locator
    std::vector<UInt128> Locators;
    UInt128 Coding;
    uint32_t Resolution = 0;
    uint32_t Bit_Rate = 0;
    // Of pictures; of the coded ones, or of the part of them that is used.
    bool Is_Picture = false;
    uint32_t Stored_Width = 0;
    uint32_t Stored_Height = 0;
    uint32_t Sampled_Width = 0;
    uint32_t Sampled_Height = 0;
    uint8_t Frame_Layout = UINT8_MAX;
    uint8_t Coded_Content = 0;
    uint8_t Profile_Level = 0;
    double Aspect_Ratio = 0;
    // Of sound.
    bool Is_Sound = false;
    double Sampling_Rate = 0;
    uint32_t Channels = 0;
    uint32_t Bytes_Per_Second = 0;

    Stream_Kind Kind() const
    {
        return Is_Picture ? Stream_Kind::Video : Is_Sound ? Stream_Kind::Audio : Stream_Kind::None;
    }
    uint32_t Width() const { return Sampled_Width ? Sampled_Width : Stored_Width; }
    /// Of a frame; when the fields are stored one by one, the set tells that of a field.
    uint32_t Height() const
    {
        const uint32_t Height = Sampled_Height ? Sampled_Height : Stored_Height;
        return Frame_Layout == 1 || Frame_Layout == 2 || Frame_Layout == 4 ? Height * 2 : Height;
    }
};

/// The format that a coding label names; empty ones when it isn't known.
struct Mxf_Coding
{
    std::u16string_view Format;
    std::u16string_view Version;
};
Mxf_Coding Mxf_Coding_Find(UInt128 Label);
