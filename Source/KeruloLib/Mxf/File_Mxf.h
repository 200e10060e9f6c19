#pragma once

#include "KeruloLib/Framework/Element_Table.h"
#include "KeruloLib/Mxf/Mxf_Set.h"

#include <map>

/// MXF files (SMPTE ST 377-1): elements of a key of 16 bytes, a length and a value (ST 336).
///
/// The sets of the header metadata describe the tracks; they are collected while the file is read and joined at its
/// end. The essence of a track is an element for each frame, or one for all of them, and goes to a parser of its own.
class File_Mxf : public File__Analyze
{
public:
    File_Mxf();
    ~File_Mxf() override;

protected:
    bool File_Header_Probe() override;
    void Span_Header_Read() override;
    void Span_Data_Read() override { Elements.Read(*this); }
    void Streams_Conclude() override;

private:
    bool Partition_Version_Check(size_t Begin) const;
    bool Sets_Follow(std::string_view Bytes);
    size_t Zeros_Begin() const;
    bool Dv_Follows(size_t Zeros) const;
    void Begin_Accept();

    /// The stream of a track. Its number is the end of the keys of its elements.
    struct Essence
    {
        Stream_Kind Kind = Stream_Kind::None;
        Text_String Format;                    ///< when nothing of it is read
        std::unique_ptr<File__Analyze> Parser; ///< may be null
        bool Is_Dv = false;
        uint64_t Elements = 0;      ///< begun
        uint64_t Size = 0;          ///< of the first one
        bool Is_Clip = false;       ///< all frames are in one element
        bool Is_Even = true;        ///< all elements are as large as the first one
        size_t Place = Stream_None; ///< of DV, among the tracks that the header lists
        size_t Pos = Stream_None;   ///< of its stream
    };

    // ---- Elements

    static const Element_Table<File_Mxf> Elements;

    struct Element_Header
    {
        size_t Size; ///< 0: none that can be believed
        uint64_t Code;
        uint64_t Value_Size;
        uint64_t Key_End; ///< the last eight bytes of the key
    };
    Element_Header Header_At(size_t Offset);
    void Piece_Header_Read();
    void Element_Begin(const Element_Header& Header);
    bool Headless_Begin(std::string_view Bytes, bool Is_Whole);
    void Partition_Read();
    void Primer_Read();

    Element_Header Element = {}; ///< the current one
    uint64_t Headless_Found = 0; ///< where DV begins whose end isn't known yet
    uint64_t Footer_Position = 0;

    // ---- Essence

    void Essence_Begin();
    void Essence_Feed();
    void Essence_Open(Essence& Track, uint32_t Number);
    UInt128 Essence_Label(uint32_t Number) const;
    size_t Essence_Place(uint32_t Number) const;
    bool Essence_Is_Wanted(const Essence& Track) const;
    bool Essence_Size_Is_Possible(uint32_t Number, uint64_t Size) const;
    uint64_t Essence_Size_Usual(uint32_t Number) const;
    void Dv_Number_Note(uint32_t Number);
    uint32_t Dv_Number();
    bool Essence_End_Check();

    std::map<uint32_t, Essence> Essences;
    Essence* Essence_Current = nullptr;
    uint32_t Number_Guessed = 0;     ///< of DV that came before anything told its number
    bool Essence_Is_Endless = false; ///< the current one lasts until the next element
    uint64_t Essence_Data_Begin = 0;

    // ---- Header metadata

    struct Item_Row;
    static const Item_Row Item_Rows[];

    void Set_Read();
    template<class Visitor>
    void Items_Each(Visitor Visit);
    void Item_Read(uint16_t Tag, Mxf_Set& Set);
    void Value_Read(uint8_t& Value) { Value = Buffer_Read_Int8(); }
    void Value_Read(uint32_t& Value) { Value = Buffer_Read_Int32BE(); }
    void Value_Read(uint64_t& Value) { Value = Buffer_Read_Int64BE(); }
    void Value_Read(UInt128& Value) { Value = Buffer_Read_Int128BE(); }
    void Value_Read(Text_String& Value) { Value = Buffer_Read_Text_Utf16BE(Span_Left()); }
    void Value_Read(double& Value);
    void Value_Read(Mxf_Version& Value);
    void Value_Read(Mxf_Package_Id& Value);
    void Value_Read(std::vector<UInt128>& Value);
    const Mxf_Set* Set_Find(UInt128 Uid) const;
    std::vector<const Mxf_Set*> Sets_Find(const std::vector<UInt128>& Uids) const;
    std::vector<const Mxf_Set*> Packages_Find() const;
    std::vector<const Mxf_Set*> Descriptors_Find(const Mxf_Set& Package) const;

    std::map<UInt128, Mxf_Set> Sets;
    UInt128 Preface;
    uint32_t Dv_Number_Told = 0;        ///< by the first track that is DV
    std::map<uint16_t, uint8_t> Primer; ///< the items of MPEG video descriptors, by the tags they have in this file
    size_t Streams_Described = 0;       ///< pictures and sound that have a descriptor

    // ---- Streams

    void Tracks_Number(const std::vector<const Mxf_Set*>& Packages);
    void Package_Conclude(const Mxf_Set& Package);
    Essence* Essence_Find(const Mxf_Set& Track);
    Essence* Essence_Only() { return Essences.size() == 1 ? &Essences.begin()->second : nullptr; }
    Essence* Essence_Described(const std::vector<const Mxf_Set*>& Tracks, const Mxf_Set& Descriptor);
    void Essence_Conclude(uint32_t Number, Essence& Track, const Mxf_Set& Description);
    void Duration_Set(Stream_Place Place, const Mxf_Set& Description);
    const Text_String& Address_Resolve(const Text_String& Address);
    void External_Conclude(const Mxf_Set& Descriptor, const std::vector<const Mxf_Set*>& Tracks);
    void Descriptor_Apply(const Mxf_Set& Descriptor, Stream_Place Place);
    void Preface_Conclude();
    void Commercial_Name_Conclude();

    std::map<const Mxf_Set*, uint32_t> Numbers_Given; ///< to tracks that have none
    std::map<Text_String, Text_String> Addresses;     ///< of the other files that hold essence, with their names here
    size_t Addresses_Missing = 0;
    std::map<Text_String, uint64_t> External_Sizes; ///< of the other files that hold essence
};
