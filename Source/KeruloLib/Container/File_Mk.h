#pragma once

#include "KeruloLib/Container/Track_Times.h"
#include "KeruloLib/Framework/Element_Table.h"
#include "KeruloLib/Framework/Lost_Frames.h"

#include <map>
#include <optional>
#include <vector>

/// Matroska files, WebM among them (RFC 8794 and RFC 9559). Tracks are described by their entries, then by the parsers
/// of their codecs, which get the first blocks.
///
/// The blocks of a DV track are all read when its frames are analysed. Such a tape is searched for elements where it
/// was damaged, and frames without a block of their own are found in what lies between.
class File_Mk final : public File__Analyze
{
public:
    File_Mk();

protected:
    bool File_Header_Probe() override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;
    void Streams_Conclude() override;
    bool Saved_Position_Wanted() override;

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
        Text_String Language_Tag; ///< of BCP 47
        uint64_t Width = 0;
        uint64_t Height = 0;
        uint64_t Display_Width = 0;
        uint64_t Display_Height = 0;
        Text_String Colour_Space; ///< of uncompressed video, as four characters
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
        uint64_t Uid = 0;
        uint64_t Block_Count = 0;
        Track_Times Frame_Times;
        uint64_t Bytes = 0;                ///< of its frames
        std::optional<int64_t> Time_First; ///< of its blocks, in units of the time scale
        std::vector<int64_t> Times;
        uint32_t Bytes_Per_Second = 0;
        double Display_Aspect = 0;
        bool Searching_Payload = false;
        bool Searching_Times = false;
        bool Searching_Time_First = false;
        bool Searching_Codec = false; ///< its first frame may be one of DV
        uint64_t Compression = Compression_None;
        std::vector<uint8_t> Stripped_Header;

        // Of a tape.
        uint64_t Block_Size = 0;       ///< of its last frame, with the header
        uint64_t Block_Size_Small = 0; ///< of the last smaller one
        size_t Frame_Size = 0;
        uint64_t Samples = 0;       ///< frames begun
        uint64_t Frames_Placed = 0; ///< those among them that have a place in the file ...
        double Place_First = 0;     ///< ... where their blocks begin
        double Place_Last = 0;
        double Time = 0;       ///< of the next one, in milliseconds
        double Covered = 0;    ///< up to where those before it last
        double Begin_Last = 0; ///< of the last block, in seconds
        /// That an empty block lasts which only fills the time of the frame before it, as in copies of an AVI. 0: there
        /// are none, and each stands for a frame that was dropped.
        double Filler_Seconds = 0;
        bool Is_Damaged = false; ///< behind its last block
    };
    struct Mk_Chapter_Atom
    {
        uint64_t Time_Start = Unknown;                             ///< in nanoseconds
        std::vector<std::pair<Text_String, Text_String>> Displays; ///< language and name
    };
    static constexpr uint64_t Cluster = 0xF43B675;
    static constexpr uint64_t Filler = 0xFFFFFFFF; ///< code of what lies between elements
    static constexpr uint64_t Buffered_Limit = 8 * 1024 * 1024;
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

    void Doc_Type_Read();
    void Segment_Begin();
    void End_Tell(uint64_t Code, uint64_t Size);
    void Void_Begin();
    void Seek_Id_Read();
    void Seek_Position_Read();
    void Format_Accept();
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

    // Tags
    void Tag_Begin();
    void Tag_Track_Read();
    void Tag_Name_Read();
    void Tag_Text_Read();

    // Tracks
    void Track_Begin();
    void Audio_Begin();
    void Track_Complete();
    void Colour_Space_Describe(size_t Pos);
    void QuickTime_Code_Read(Mk_Track& Track, std::span<const uint8_t> Bytes);
    void Wave_Format_Read(Mk_Track& Track, std::span<const uint8_t> Bytes);
    void Bitmap_Format_Read(Mk_Track& Track, std::span<const uint8_t> Bytes);
    void Track_Parser_Make(Mk_Track& Track, const Text_String& Format, const Text_String& Codec);

    // Blocks
    void Cluster_Begin();
    void Blocks_Await();
    void Cluster_Time_Read();
    void Block_Read();
    void Block_Duration_Read();
    std::vector<size_t> Lace_Sizes_Read(uint8_t Lacing);
    void Frame_Feed(Mk_Track& Track, size_t Size);
    void Codec_Search(uint64_t Number);
    void Tracks_Waiting_Update();
    bool Lengths_Known() const;
    bool Last_Blocks_Wanted() const;
    static bool Is_Size_Sought(const Mk_Track& Track);
    void Lengths_Seek();

    // Damaged tapes

    /// What may begin at some place, by its first bytes.
    struct Element_Place
    {
        enum Kind : uint8_t
        {
            None,
            Value,   ///< a small element of a cluster: a few bits that chance often makes
            Block,   ///< of a known track
            Section, ///< an element of the segment, with an ID of four bytes
        };
        Kind Is = None;
        uint64_t Length = 0;     ///< header included
        size_t Frame_Offset = 0; ///< of a block
        uint64_t Track_Number = 0;
    };
    enum class Element_Check : uint8_t
    {
        Bad,
        Good,
        Unknown, ///< until more is read
    };
    static bool Is_Tape(const Mk_Track& Track);
    Element_Place Element_At(std::string_view Bytes) const;
    Element_Check Element_Is_Certain(std::string_view Bytes, bool Is_All) const;
    Element_Check Element_Is_Other(std::string_view Bytes, bool Is_All, uint64_t& Length) const;
    size_t Element_Search(std::string_view Bytes, size_t Begin, size_t Limit, bool Is_All) const;
    void Tape_Header_Read(std::string_view Bytes);
    uint64_t Block_Length(std::string_view Bytes, const Element_Place& Place, bool Is_All);
    void Gap_Keep();
    void Gap_End();
    void Gap_Frames_Feed(Mk_Track& Track, std::optional<double> Missing = std::nullopt);
    void Tape_Sample_Begin(Mk_Track& Track, size_t Size);

    // The end
    void Track_Conclude(Mk_Track& Track);
    void Duration_Set(const Mk_Track& Track);
    bool Last_Blocks_Met() const;
    void Sound_Size_Set(const Mk_Track& Track);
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
    /// What the tags of a track tell of its length and size.
    struct Told_Length
    {
        double Milliseconds = 0;
        bool Is_End = true; ///< counted from the beginning of the file
        uint64_t Bytes = 0;
    };
    std::map<uint64_t, Told_Length> Lengths_Told; ///< by the unique IDs of the tracks
    uint64_t Tag_Track = 0;
    Text_String Tag_Name;
    uint64_t Seek_Id = 0;
    uint64_t Tags_Position = 0;
    uint64_t Read_From = Unknown;    ///< once all was read from there to the end, before the last blocks
    uint64_t Segment_Data = 0;       ///< where its first element begins
    uint64_t Time_Scale = 1'000'000; ///< nanoseconds of a unit
    double Segment_Duration = 0;
    int64_t Cluster_Time = 0;
    double Block_Begin = 0; ///< of the last one, in milliseconds
    double Blocks_End = 0;  ///< of those that tell how long they last
    bool Clusters_Started = false;

    bool Is_Tape_Possible = false; ///< while the frames of DV are to be analysed
    bool Is_Headless = false;      ///< its beginning was lost
    uint64_t Blocks_Searched = 0;  ///< for a tape that no entry tells of
    bool Gap_Open = false;         ///< no element begins where one should
    double Gap_Begin = 0;
    double Gap_Stop = 0;
    Lost_Frames Gap;
};
