#pragma once

#include "KeruloLib/Framework/Element_Table.h"
#include "KeruloLib/Riff_Mpeg4/Mpeg4_Sample_Map.h"

#include <optional>
#include <set>

/// QuickTime movies and the files of the ISO base media family (ISO/IEC 14496-12): MPEG-4, 3GPP, Motion JPEG 2000.
///
/// Every element is an atom, its code the atom's four characters. The movie header ("moov") gives a stream for each
/// track and tells where the track's samples lie in the media data ("mdat"); the samples of tracks that have a parser,
/// above all DV, are fed to it in their order. When the media data comes first, or the movie goes on in fragments
/// ("moof"), the file is gone through twice: once for the headers, once for the samples.
class File_Mpeg4 : public File__Analyze
{
public:
    File_Mpeg4();
    ~File_Mpeg4() override;

protected:
    void Span_Header_Read() override;
    void Span_Data_Read() override;
    bool Saved_Position_Wanted() override;
    void Streams_Conclude() override;

private:
    static const Element_Table<File_Mpeg4> Atoms;
    /// Code of the bytes between samples; a sample has the ID of its track.
    static constexpr uint64_t Sample_Gap = uint64_t{1} << 32;
    static constexpr uint64_t Sample_Found = Sample_Gap + 1; ///< by itself, without a table

    struct Track_Record
    {
        std::unique_ptr<File__Analyze> Parser;
        Stream_Place Stream; ///< created for the track
        Stream_Place Target; ///< described by its parser: a timecode belongs to another track
        uint32_t TimeScale = 0;
        Mpeg4_Sample_Table Samples;
        // Of a tape, while its samples are read.
        Mpeg4_Sample_Times Times;
        uint64_t Samples_Passed = 0; ///< with those that weren't read
        uint64_t Samples_Count = 0;
        uint64_t Samples_Empty = 0;             ///< of them those at the end
        bool Is_Dv_Guessed = false;             ///< its first sample will tell
        Text_String File_Name;                  ///< of the file that holds the media; empty for this one
        std::vector<Text_String> File_Places;   ///< where that file may lie, the likeliest first
        uint64_t Edit_Delay = 0;                ///< in milliseconds
        std::optional<uint32_t> TimeCode_Track; ///< the track that it refers to for its timecode
        bool TimeCode_Visual = false;
    };

    bool Movie_Seek();
    void List_Start();
    /// Sets the format unless an earlier atom did.
    void Format_Accept(std::u16string_view Format);
    Track_Record& Track_Current() { return Tracks[Track_Id]; }
    /// Of the current track; none until one of its atoms tells the kind.
    Stream_Place Stream_Current() const;
    /// Whether all headers were read that say where the samples are.
    bool Samples_Known() const { return !Tracks.empty() && !Fragments_Awaited && !Header_Inflated; }
    /// The size of the file that holds the samples.
    uint64_t Media_Size() const { return Header_Inflated ? Media_File_Size : Input_Size; }
    /// Gives the current track a parser, unless it has one or there is none; null then.
    File__Analyze* Track_Parser_Set(std::unique_ptr<File__Analyze> Parser);

    // Fields of the current track's stream, whatever its kind. Without one they wait for it.
    void Field_Set(std::u16string_view Name, const Field_Value& Value, Field_Write Write = Field_Write::Append);
    void Field_Set(Generic_Field Field, const Field_Value& Value, Field_Write Write = Field_Write::Append);
    const Text_String& Field_Get(Generic_Field Field) const;

    std::map<uint32_t, Track_Record> Tracks;
    uint32_t Track_Id = 0; ///< of the current track; a provisional one until its header was read
    uint32_t Track_Id_Provisional = UINT32_MAX;

    // ---- File type and movie header

    void File_Type_Read();
    void Image_Data_Read();
    void Jpeg2000_Codestream_Read();
    void Package_Read();

    void Item_Header_Start() { Header_Met = true; } ///< of pictures (HEIF), which are no movie
    void Movie_Start();
    void Movie_Compression_Read();
    void Compressed_Movie_Read();
    void Inflated_Movie_Read(const uint8_t* Data, size_t Size);
    void Movie_Header_Read();

    void Track_Start();
    void Track_Header_Read();
    void TimeCode_Reference_Read();
    void Edit_List_Read();
    void Media_Header_Read();
    void Handler_Read();
    Text_String Handler_Name_Read();
    void Stream_Select(Stream_Kind Kind);
    void Video_Media_Header_Read() { Stream_Select(Stream_Kind::Video); }
    void Sound_Media_Header_Read() { Stream_Select(Stream_Kind::Audio); }
    void TimeCode_Media_Start();
    void TimeCode_Media_Info_Read();

    uint32_t Movie_Compression = 0;
    uint64_t Inflation_Left = 0x4000000; ///< bytes that compressed headers may still become
    bool Header_Inflated = false;        ///< this parser reads the header that another one found compressed
    uint64_t Media_File_Size = Unknown;
    uint32_t Movie_TimeScale = 1;
    uint32_t Media_TimeScale = 0;
    uint32_t Media_Duration_Ms = 0;
    float Track_DisplayAspectRatio = 0; ///< 0: not known
    float Track_Rotation = 0;           ///< in degrees
    bool Is_3gpp = false;               ///< by the brands of the file
    uint32_t Encoder_Vendor = 0;        ///< several vendors are none
    Text_String Encoder_Version;

    // ---- Sample tables

    using Value_Runs = Mpeg4_Sample_Table::Value_Runs;

    uint32_t Table_Count_Read(size_t Entry_Size);
    uint32_t Table_Entries_Take(uint64_t Count);
    void Chunk_Offsets_Read();
    void Chunk_Offsets64_Read();
    void Sample_To_Chunk_Read();
    void Sample_Sizes_Read();
    void Sample_Sizes_Describe(const Value_Runs& Sizes);
    uint64_t Pcm_Factor_Find(uint64_t Size) const;
    void Time_To_Sample_Read();
    void Media_Duration_Set(uint64_t Duration);
    void Frame_Count_Raise(size_t Video_Pos, uint64_t Count);
    void Sample_Durations_Describe(const Value_Runs& Durations);

    uint64_t Table_Entries_Read = 0; ///< of all tables together
    uint32_t Packet_Samples = 0;     ///< of the current track's sound, when it is coded in packets of one size
    uint32_t Packet_Size = 0;

    // ---- Media data and fragments

    void Media_Data_Start();
    void Dv_Guess();
    bool Track_Data_Begin(const Track_Record& Track, bool Is_Listed = true);
    uint64_t Media_Length(uint64_t Begin, uint64_t Length);
    void Samples_Map(uint64_t Media_End = Unknown);
    void Tape_Conclude(Track_Record& Track);
    void Sample_Header_Read();
    void Sample_Read();

    void Movie_Extends_Start() { Fragments_Awaited = true; }
    void Track_Extends_Read();
    void Fragment_Start();
    void Fragment_Track_Start() { Fragment_Track = nullptr; }
    void Fragment_Track_Read();
    void Fragment_Time_Read();
    void Fragment_Run_Read();
    void Fragments_Describe();
    void Headers_Count(uint64_t Code, uint64_t Length);
    uint64_t Media_Unlisted() const;

    struct Sample_Defaults
    {
        uint32_t Duration = 0;
        uint32_t Size = 0;
    };

    Mpeg4_Sample_Map Sample_Map;
    bool Samples_Mapped = false;
    uint64_t Listed_End = 0; ///< where the last sample of all tracks ends, by their tables
    bool Header_Met = false; ///< what the media data holds is told
    bool Media_Met = false;
    bool Movie_Sought = false; ///< the movie header wasn't found where it should be
    bool Fragments_Read = false;
    uint64_t Headers_Size = 0;      ///< of all that is no media data, at the top of the file ...
    uint64_t Headers_End = 0;       ///< ... up to there
    uint64_t Atoms_Told = 0;        ///< of the atoms at the top of the file those up to there have told where they end
    bool Fragments_Awaited = false; ///< the movie goes on in fragments, and the end of the file wasn't reached yet
    std::map<uint32_t, Sample_Defaults> Track_Defaults;
    uint64_t Fragment_Offset = 0;
    uint64_t Fragment_Data_End = 0; ///< of the run read last, where the next one begins unless it says otherwise
    uint64_t Fragment_Base = 0;
    Track_Record* Fragment_Track = nullptr;
    Sample_Defaults Fragment_Defaults;

    // ---- Damaged headers

    static bool Name_Is_Spoiled(uint64_t Code);
    static bool Header_Is_Spoiled(uint32_t Code, uint64_t Size);
    bool Is_Of_Movie(uint32_t Code) const;
    bool Is_Track_Part() const;
    void Damage_Note();
    void Damage_Pass();
    bool Dv_Is_Untold() const;
    void Dv_Header_Find();
    void Dv_Found_Read();

    bool Header_Damaged = false;     ///< an atom or a codec has a name that can't be
    bool Samples_From_Begin = false; ///< no atom leads to the media data
    bool Dv_Found = false;
    bool Dv_Sought = false; ///< the frames are found without the tables

    // ---- Sample descriptions

    void Sample_Descriptions_Start();
    bool Sample_Entry_Begin();
    void Sample_Entry_Read();
    void Sample_Entry_Video();
    void Sample_Entry_Audio();
    void Sample_Entry_Text();
    void Sample_Entry_TimeCode();
    void TimeCode_Name_Read();
    void Codec_Set(const Text_String& Code, bool Is_Described_Elsewhere);
    void Wave_Codec_Set(uint16_t Tag);
    void Picture_Size_Set(uint16_t Width, uint16_t Height);
    void Video_Parser_Set(const Text_String& Code);
    bool Atoms_Follow() const;

    uint32_t Sample_Entries_Left = 10000;      ///< of all tracks together
    uint32_t Sample_Entries_Listed = 0;        ///< that the current track has left
    uint32_t Codec_Configurations_Left = 5000; ///< the same, of the atoms within them

    // ---- Codec configurations within them

    void Elementary_Stream_Read();
    void Descriptors_Parse();
    void Avc_Config_Read();
    void Vc1_Config_Read();
    void Frame_Parser_Set(std::unique_ptr<File__Analyze> Parser);
    void Ac3_Config_Read();
    void Flac_Config_Read();
    void Alac_Config_Read();
    void Codec_Headers_Read();
    void Bitrate_Read();
    void Bitrate_Box_Read();
    void Bitrates_Set(uint32_t Average, uint32_t Maximum);
    void Clean_Aperture_Read();
    void Pixel_Aspect_Read();
    void H263_Config_Read();
    void Amr_Config_Read();
    void Encoder_Set(uint32_t Vendor, uint8_t Version);
    void Codec_Format_Read();
    void Pcm_Endianness_Read();
    void Wave_Format_Read();

    // ---- Metadata

    void Meta_Start();
    void Meta_Handler_Read();
    void Meta_Key_Read();
    void Meta_Item_Start() { Meta_Item_Name.clear(); }
    void Meta_Name_Read();
    void Meta_Data_Read();
    bool Meta_Binary_Read(uint32_t Type, uint32_t Code);
    Text_String Meta_Value_Read(uint32_t Type, uint32_t Code);
    Text_String Meta_Integer_Read(bool Is_Signed);
    Text_String Meta_Real_Read();
    void Meta_Key_Value_Set(const Text_String& Key, const Text_String& Value, Field_Write Write);
    void General_Field_Set(const Text_String& Name, const Text_String& Value, Field_Write Write = Field_Write::Replace);

    uint32_t Meta_Handler = 0; ///< how the items are named
    Text_String Meta_Item_Name;
    std::set<std::pair<uint32_t, Text_String>> Meta_Items; ///< of the list that have a value, by their code and name
    std::vector<Text_String> Meta_Keys;

    // ---- User data

    void Chapter_List_Read();
    void Classification_Read();
    void Keywords_Read();
    void Rating_Read();
    void Recording_Year_Read();
    void User_Data_Text_Read();
    Text_String Text_List_Read();
    Text_String Text_Read(size_t Size);
    Text_String Text_3gpp_Read(size_t Size);
    static Text_String User_Field_Name(uint32_t Code);

    // ---- Media in other files

    void Data_Reference_Alias_Read();
    void Alias_Resolve(const Text_String& Folder, const Text_String& Name, const Text_String& Short_Name);
    Text_String Track_File_Find(const Track_Record& Track) const;
    void TimeCode_File_Read(const Track_Record& Track);
    void Track_File_Merge(const Track_Record& Track);

    // ---- Finish

    void Track_Merge(const Track_Record& Track);
    void Stream_Merge(File__Analyze* Parser, Stream_Place Place);
    void Delays_To_Video_Correct();
    void Delay_Keep(size_t Video_Pos, const Text_String& Delay);
    void Encoder_Vendor_Set();
    void Commercial_Name_Set();

    std::map<Text_String, uint64_t> Referenced_Sizes; ///< of the other files that hold media
};
