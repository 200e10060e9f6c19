#pragma once

#include "KeruloLib/Framework/Element_Table.h"
#include "KeruloLib/Riff_Mpeg4/Mpeg4_Sample_Map.h"
#include "KeruloLib/Video/Ancillary_Payload.h"

/// A stream of an AVI or WAVE file.
struct Riff_Stream_Record
{
    std::unique_ptr<File__Analyze> Parser; ///< null when the library can't read the stream's data
    bool Is_Described = false;             ///< the parser wants no more of the stream's data
    bool Chunks_Aligned = true;            ///< the parser consumed every chunk whole
    bool Is_Dv = false;                    ///< so its chunks are known by their sizes

    Stream_Kind Kind = Stream_Kind::None; ///< of the stream that describes it, once its format was read
    size_t Pos = 0;

    // From the stream's header and format.
    uint32_t Stream_Type = 0;
    uint32_t Compression = 0;
    uint32_t Rate = 0;
    uint32_t Start = 0;
    uint32_t Avg_Bytes_Per_Sec = 0;
    float Frame_Rate = 0;
    uint64_t Duration = 0; ///< in milliseconds
    uint64_t Length = 0;   ///< in frames, or in samples
    int Width = 0;
    int Height = 0;
    double Display_Aspect = 0; ///< by its properties

    // Chunks met in the movie data, and chunks listed by the indexes.
    uint64_t Packet_Count = 0;
    uint64_t Packet_Size = 0;
    uint64_t Frame_Due = 0; ///< of a tape: the chunk that the next frame should be
    uint64_t Index_Count = 0;
    uint64_t Index_Size = 0;
    uint64_t Index_First = UINT64_MAX; ///< offsets of the first and the last one, to see how streams interleave
    uint64_t Index_Last = 0;
    uint64_t Index_Latest = UINT64_MAX;    ///< while the indexes are read first
    std::vector<uint64_t> Chunks_Repeated; ///< offsets of data that an index names again, once for each time
    uint64_t Super_Index_Length = 0;       ///< of all that the standard indexes list, as the super index says
    uint64_t Preload_Size = 0;             ///< bytes that stand before the first chunk of stream 0

    /// Of a tape: how many chunks each frame lasts, as the indexes list them. An empty chunk is a frame that was
    /// dropped, or it only fills the time of the one before it, as in copies from another container.
    Mpeg4_Sample_Table::Value_Runs Frame_Chunks;
    uint32_t Chunks_Latest = 0; ///< of the frame listed last

    bool Data_Is_Wanted() const { return Parser && !Is_Described; }
    double Chunk_Seconds() const { return Frame_Rate > 0 ? 1.0 / Frame_Rate : Parser->Frame_Seconds(); }
    /// Its header doesn't tell what the stream is: the first data may.
    bool Dv_Is_Possible() const
    {
        return !Parser && !Packet_Size && (Kind == Stream_Kind::None || Kind == Stream_Kind::Video);
    }
};

/// The formats made of RIFF chunks and their relatives: AVI with its OpenDML extension, WAVE, RF64 and Wave64, AIFF,
/// standard MIDI files, SMV and rarer forms.
///
/// An AVI is read once, in file order: a capture that was interrupted or cut short has no index, or a partial one, and
/// still every chunk is seen exactly once. The indexes only count; for the analysis of a tape they are also read first,
/// since they may tell of frames that were dropped. When no parser wants more data the rest of the movie
/// data is passed over, from one index chunk to the next.
class File_Riff : public File__Analyze
{
public:
    File_Riff();
    ~File_Riff() override;

    // Where the packets of an ancillary data track go; set by the container of such a track.
    Ancillary_Payload_Queue* Ancillary_Cdp_Target = nullptr;    ///< caption distribution packets
    Ancillary_Payload_Queue* Ancillary_AfdBar_Target = nullptr; ///< active format description and bar data

protected:
    bool File_Header_Probe() override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;
    void Streams_Conclude() override;
    bool Saved_Position_Wanted() override;

private:
    using Row = Element_Table<File_Riff>::Row;
    static const std::vector<Row> Info_Rows;
    static const std::vector<Row> Movi_Rows;
    static const std::vector<Row> Aiff_Rows;
    static const Element_Table<File_Riff> Chunks;

    // ---- Chunk headers and forms

    struct Chunk_Header
    {
        uint32_t Code = 0;
        uint32_t Size = 0;
    };
    static constexpr size_t Header_Minimum = sizeof(Chunk_Header);

    bool Header_Is_Special();
    void Header_Wave64_Read(uint32_t Code);
    void Header_Form_Read(uint32_t& Code, uint64_t& Size);
    void Header_Set(uint32_t Code, uint64_t Header_Size, uint64_t Size, uint64_t Padding);
    void Avi_End_Tell(uint32_t Code, uint64_t Begin, uint64_t Size);
    /// Of the current chunk: from the next byte to read to the end, without padding.
    uint64_t Payload_Left() const
    {
        const uint64_t Position = Span_Position();
        return Payload_End > Position ? Payload_End - Position : 0;
    }
    void Form_Read();
    void Form_Accept(std::u16string_view Name);

    bool Is_Avi = false;
    bool Big_Endian = false;
    bool Wave64 = false;
    bool Rf64 = false;
    uint64_t Payload_Size = 0; ///< as the chunk's header says
    uint64_t Payload_End = 0;  ///< offset in the input

    // ---- Header of an AVI

    void Avih_Read();
    void Dmlh_Read();
    void Stream_List_Read();
    void Stream_Header_Read();
    void Stream_Format_Dispatch();
    // Each creates the stream that the format describes, if any.
    Stream_Place Stream_Format_DvInterleaved();
    Stream_Place Stream_Format_Video();
    Stream_Place Stream_Format_Midi();
    Stream_Place Stream_Format_Text();
    void Stream_Name_Read();
    void Video_Properties_Read();
    /// The parser gets the stream's data from now on; it may be null.
    void Stream_Parser_Set(std::unique_ptr<File__Analyze> Parser);
    Riff_Stream_Record& Stream_Current() { return Stream_Records.back(); } ///< whose header is being read
    Riff_Stream_Record* Stream_Numbered(size_t Number)
    {
        return Number < Stream_Records.size() ? &Stream_Records[Number] : nullptr;
    }

    static constexpr size_t Streams_Maximum = 100; ///< two digits number them
    std::vector<Riff_Stream_Record> Stream_Records;
    double Avih_Frame_Rate = 0;
    uint32_t Avih_Total_Frames = 0;
    uint32_t Dmlh_Total_Frames = 0;

    // ---- Movie data and indexes

    void Avix_Form_Read();
    void Movi_List_Read();
    void Rec_List_Read() { Has_Rec_Lists = true; }
    void Movi_Chunk_Read();
    void Movi_Sample_Begin(Riff_Stream_Record& Stream, bool Is_Cut_Off);
    void Movi_Chunk_Feed();
    void Movi_Text_Begin();
    void Movi_Need_Check(Riff_Stream_Record& Stream);
    void Movi_Navigate();
    bool Movi_Is_Parent() const ///< of the chunk whose header is being read
    {
        const auto Code = Span_Code_At(Span_Level - 2);
        return Code == Element_Code("movi").Value || Code == Element_Code("rec ").Value;
    }
    static size_t Stream_Number(uint64_t Code); ///< the two digits that begin the code of its chunks, or Text_None
    Riff_Stream_Record* Stream_Find(uint64_t Code) { return Stream_Numbered(Stream_Number(Code)); }
    void Index_Early_Read();
    static void Sample_Steps_Tell(const Riff_Stream_Record& Stream);
    void Index_Entry_Add(Riff_Stream_Record& Stream, uint64_t Position, uint64_t Size);
    void Idx1_Read();
    void Indx_Read();
    void Indx_Standard_Read(uint32_t Entries, uint32_t Chunk_Id);
    void Indx_Super_Read(uint32_t Entries);

    /// "ix00" or "00ix".
    static bool Code_Is_Index(uint64_t Code) { return Code >> 16 == 0x6978 || (Code & 0xFFFF) == 0x6978; }

    Riff_Stream_Record* Movi_Stream = nullptr; ///< whose chunk is being read, piece by piece
    bool Movi_Is_Damaged = false;              ///< behind the last frame of a tape
    bool Has_Rec_Lists = false;
    uint64_t Movi_Begin = 0; ///< offset of the type of the first list with movie data
    bool Indexes_Sought = false;
    bool Indexes_First = false; ///< they are being read, before the movie data; later they count its chunks
    bool Has_Standard_Index = false;
    std::set<uint64_t> Super_Index_Positions; ///< offsets of standard indexes

    // ---- What an AVI shows without some of its headers

    /// Where damage hides the header of an index, its entries look like chunks that are as large as this flag. They are
    /// no dropped frames.
    static constexpr uint64_t Index_Flag_Keyframe = 0x10;

    /// A frame of DV whose chunk may have lost its header.
    struct Frame_Place
    {
        size_t Offset = 0;        ///< from the cursor
        uint64_t Size = 0;        ///< 0: there is none
        bool Is_Followed = false; ///< by a chunk
    };

    bool Stream_Is_Lost(uint32_t Code) const;
    void Movi_Header_Read();
    Chunk_Header Movi_Chunk_At(size_t Offset);
    Frame_Place Movi_Frame_At(size_t Offset) const;
    uint32_t Movi_Frame_Code(size_t Offset) const;
    bool Dv_Is_Sought() const;
    Riff_Stream_Record* Dv_Stream_Make(uint64_t Code);

    // ---- Audio formats, WAVE and Wave64

    Stream_Place Stream_Format_Audio();
    void Audio_Parser_Make(const Text_String& Codec, const Text_String& Format, size_t Pos);
    void Audio_Extension_Read(const Text_String& Codec, const Text_String& Format, size_t Pos);
    void Audio_Aac_Config_Read(size_t Pos);
    void Audio_Flac_Config_Read(size_t Pos);
    void Audio_Vorbis_Headers_Read(size_t Pos);
    void Audio_Vorbis_Stream_Read(size_t Pos);
    void Wave_Fmt_Read();
    void Wave_Data_Read();
    void Audio_Rate_Check(size_t Pos, uint64_t Size);
    void Fact_Read();
    void Ds64_Read();
    void Bext_Read();
    /// Describes a stream by what a parser of its own finds in the rest of the chunk.
    void Payload_Describe(std::u16string_view Parser_Name, Stream_Place Place);

    bool Wave_Unfinished = false; ///< the file goes on behind the end that its header gives
    uint64_t Ds64_Data_Size = Unknown;
    uint64_t Bext_Time_Reference = Unknown; ///< in samples

    // ---- Tags

    void Info_Tag_Read();
    void Gmet_Read();
    void Exif_Item_Read();
    void Goog_Form_Read();
    void Info_Id3_Read();
    void Id3v2_Chunk_Read();
    void Avi_Junk_Read();
    void W3di_Read();
    void General_Field_Add(std::u16string_view Name, const Text_String& Value);

    std::unique_ptr<File__Analyze> Id3v2_Parser; ///< read, until the end

    // ---- AIFF and the other forms

    void Aiff_Form_Read();
    void Aiff_Comm_Read();
    void Aiff_Comt_Read();
    void Aiff_Ssnd_Read();
    void Aiff_Text_Read();
    void Cmp4_Form_Read();
    void Cadp_Form_Read();
    void Cmjp_Form_Read();
    void Menu_Form_Read();
    void Midi_Header_Read();
    void Midi_Track_Read();
    void Rmp3_Data_Read();
    void Qlcm_Fmt_Read();
    void Smv_Header_Read();
    void Smv_Block_Read();
    void Rcrd_Form_Read();
    void Ancillary_Packet_Read();

    uint32_t Smv_Block_Size = 0; ///< not 0: the file goes on in blocks of this size, without headers
    uint32_t Smv_Block_Count = 0;

    // ---- The end

    double Tape_Last_Begin(const Riff_Stream_Record& Stream) const;
    void Fillers_Conclude(Riff_Stream_Record& Stream);
    void Parser_Conclude(Riff_Stream_Record& Stream);
    void Video_Conclude(Riff_Stream_Record& Stream);
    void Audio_Conclude(Riff_Stream_Record& Stream);
    void Duration_Conclude(const Riff_Stream_Record& Stream);
    uint64_t Audio_Samples_Estimate(const Riff_Stream_Record& Stream) const;
    void Interleave_Conclude(const Riff_Stream_Record& Stream);
    void Commercial_Name_Conclude();
};
