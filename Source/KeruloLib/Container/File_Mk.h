#pragma once

#include "KeruloLib/Framework/Element_Table.h"

#include <map>
#include <optional>
#include <vector>

/// Matroska files, WebM among them (RFC 8794 and RFC 9559). Tracks are described by their entries, then by the parsers
/// of their codecs, which get the first blocks. The blocks of a DV track are all read when its frames are analysed.
class File_Mk final : public File__Analyze
{
public:
    File_Mk();

protected:
    void Span_Header_Read() override;
    void Span_Data_Read() override;
    void Streams_Conclude() override;

private:
    static const Element_Table<File_Mk> Elements;

    /// What an entry tells of its track. Its elements come in any order, so it is understood when it is over.
    struct Track_Entry
    {
        uint64_t Number = Unknown;
        uint64_t Uid = 0;
        uint64_t Type = 0;
        Text_String Codec;
        std::vector<uint8_t> Codec_Private;
        uint64_t Default_Duration = 0; ///< of a frame, in nanoseconds
        Text_String Name;
        Text_String Language;
        uint64_t Width = 0;
        uint64_t Height = 0;
        uint64_t Display_Width = 0;
        uint64_t Display_Height = 0;
        uint64_t Channels = 0;
        double Sampling_Rate = 0;
        uint64_t Resolution = 0;
        uint64_t Compression = Compression_None;
        std::vector<uint8_t> Stripped_Header; ///< the bytes that every frame begins with
    };
    struct Mk_Track
    {
        std::unique_ptr<File__Analyze> Parser;
        Stream_Kind Kind = Stream_Kind::None;
        size_t Pos = 0;
        uint64_t Block_Count = 0;
        std::optional<int64_t> Time_First; ///< of its blocks, in units of the time scale
        std::vector<int64_t> Times;
        uint32_t Bytes_Per_Second = 0;
        double Display_Aspect = 0;
        bool Searching_Payload = false;
        bool Searching_Times = false;
        bool Searching_Time_First = false;
        uint64_t Compression = Compression_None;
        std::vector<uint8_t> Stripped_Header;
    };
    struct Mk_Chapter_Atom
    {
        uint64_t Time_Start = Unknown;                             ///< in nanoseconds
        std::vector<std::pair<Text_String, Text_String>> Displays; ///< language and name
    };
    static constexpr uint64_t Compression_None = Unknown;
    static constexpr uint64_t Compression_Header = 3;

    uint64_t Integer_Read();
    double Float_Read();
    Text_String Text_Read() { return Buffer_Read_Text_Utf8(Span_Left()); }
    std::vector<uint8_t> Bytes_Read();
    /// Stores what an element holds in a member of the entry.
    template<auto Member>
    void Entry_Integer_Read()
    {
        if (const auto Value = Integer_Read(); Span_Is_Healthy())
            Entry.*Member = Value;
    }
    template<auto Member>
    void Entry_Text_Read()
    {
        if (const auto Value = Text_Read(); Span_Is_Healthy())
            Entry.*Member = Value;
    }
    template<auto Member>
    void Entry_Bytes_Read()
    {
        Entry.*Member = Bytes_Read();
    }
    template<General_Field Field>
    void General_Text_Read()
    {
        if (const auto Value = Text_Read(); !Value.empty() && Span_Is_Healthy())
            Stream_Field_Set(Field, Value);
    }

    bool Cluster_Element_Check(std::string_view Bytes, uint64_t& Length) const;
    void Doc_Type_Read();
    void Time_Scale_Read();
    void Duration_Read();
    void Date_Read();
    void Sampling_Rate_Read();

    // Chapters and attachments
    void Edition_Begin();
    void Atom_Begin();
    void Atom_Time_Read();
    void Display_Begin();
    void Display_Name_Read();
    void Display_Language_Read();
    void Attachment_Begin();
    void Attachment_Type_Read();
    void Attachment_Description_Read();
    void Attachment_Data_Read();

    // Tracks (File_Mk_Tracks.cpp)
    void Track_Begin();
    void Track_Complete();
    void Wave_Format_Read(Mk_Track& Track, std::span<const uint8_t> Bytes);
    void Bitmap_Format_Read(Mk_Track& Track, std::span<const uint8_t> Bytes);
    void Track_Parser_Make(Mk_Track& Track, const Text_String& Format, const Text_String& Codec);

    // Blocks (File_Mk_Blocks.cpp)
    void Cluster_Begin();
    void Cluster_Time_Read();
    void Block_Read();
    std::vector<size_t> Lace_Sizes_Read(uint8_t Lacing);
    void Frame_Feed(Mk_Track& Track, size_t Size);
    void Tracks_Waiting_Update();

    // The end (File_Mk_Streams.cpp)
    void Track_Conclude(Mk_Track& Track);
    void Pcm_Bit_Rate_Set(size_t Pos);
    void Frame_Rate_Test(Mk_Track& Track);
    void Delay_Set(Mk_Track& Track, const Text_String& Bit_Rate);
    void Chapters_Populate(const std::vector<Mk_Chapter_Atom>& Atoms);
    double Milliseconds(double Time) const { return Time * static_cast<double>(Time_Scale) / 1e6; }

    std::map<uint64_t, Mk_Track> Tracks; ///< by number
    Track_Entry Entry;
    bool Entry_Open = false;
    std::vector<std::vector<Mk_Chapter_Atom>> Editions;
    struct Attachment
    {
        Text_String Description;
        bool Is_Picture = true; ///< unless its type says otherwise
    };
    std::vector<Attachment> Attachments;
    uint64_t Time_Scale = 1'000'000; ///< nanoseconds of a unit
    double Segment_Duration = 0;
    int64_t Cluster_Time = 0;
    bool Clusters_Started = false;
    bool Is_Tape = false; ///< every frame of its DV is read
};
