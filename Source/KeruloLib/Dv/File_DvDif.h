#pragma once

#include "KeruloLib/Dv/DvDif_Event.h"
#include "KeruloLib/Dv/DvDif_Records.h"
#include "KeruloLib/Framework/File__Analyze.h"

#include <deque>

class File_Eia608;

/// Samples of a track that follow one another and have something in common.
struct Stts_Range
{
    uint64_t First_Frame;
    uint64_t End_Frame;  ///< the first sample after them
    uint64_t Frames = 1; ///< that each of them lasts
};

/// DV streams made of DIF blocks: IEC 61834 (DV), SMPTE 314M (DVCPRO, DVCPRO 50) and SMPTE 370M (DVCPRO HD).
///
/// The stream is made of blocks of 80 bytes. 150 of them are a DIF sequence: header, subcode, VAUX, audio and video
/// blocks, always in the same order; 10 or 12 sequences are the frame of a DIF channel. The first frames describe the
/// stream. With the option "file_dvdif_analysis" every block of the stream is scanned too, each frame is reported to
/// the host as an Event_DvDif_Frame, and the totals become fields of the Video stream.
///
/// What a transfer couldn't read is left as NULL blocks, or isn't there at all. A container knows its frames; those of
/// a raw file are told from the place of the blocks, so that a frame with holes stays one frame.
class File_DvDif : public File__Analyze
{
public:
    static constexpr size_t Block_Size = 80;

    File_DvDif();
    ~File_DvDif() override;

    // What a container may set before it feeds the stream.
    bool Audio_Ignore = false;             ///< the audio of the stream isn't described
    std::vector<Stts_Range> Stts_Ranges;   ///< samples of another duration than the usual one
    std::vector<Stts_Range> Samples_Empty; ///< which are never begun

    void Sample_Begin(uint64_t Number) override;
    bool Is_All_Wanted() const override { return !Is_Finished() && Settings && Settings->DvDif_Analysis_Read(); }

    /// Whether a block may stand at that place of a frame.
    static bool Block_Fits(const uint8_t* Block, uint64_t Number);

    /// Of a container's first Video stream, once its bit rate is known.
    static void Bit_Rate_Tidy(File__Analyze& Container);

protected:
    void Buffer_Parse() override;
    void Span_Header_Read() override { Span_Wait_More(); } // Buffer_Parse left the beginning of a block
    void Streams_Populate() override;
    void Streams_Conclude() override;

private:
    static constexpr size_t Video_Blocks = 135; ///< of a DIF sequence
    static constexpr size_t Audio_Blocks = 9;
    static constexpr size_t Sequence_Blocks = 150;
    static constexpr uint8_t Stype_Unset = 255;
    static constexpr uint8_t Apt_Unset = 255;

    enum Section_Type : uint8_t
    {
        Section_Header,
        Section_Subcode,
        Section_Vaux,
        Section_Audio,
        Section_Video,
    };

    /// Sequences of one DIF channel's frame.
    static size_t Sequences(bool Is_50) { return Is_50 ? 12 : 10; }

    // ---- Order of the blocks (File_DvDif_Blocks.cpp)

    size_t Blocks_Read(const uint8_t* Begin, const uint8_t* End, bool Is_Rest);
    const uint8_t* Video_Blocks_Scan(const uint8_t* Begin, const uint8_t* End);
    void Rest_Read();
    void Null_Block_Read();
    bool Sequence_Begin(const uint8_t* Block, const uint8_t* End, bool Is_Rest);
    bool Frame_Is_Over(uint8_t Id) const;
    void Stream_Begin(uint64_t Position);
    bool Gap_Begin(const uint8_t*& Block, const uint8_t* Last, const uint8_t* End, bool Is_Rest);
    bool Header_Early_Read(const uint8_t*& Block, const uint8_t* Last);
    bool Gap_Is_Of_Dv(const uint8_t* Block, const uint8_t* End) const;
    const uint8_t* Gap_Search(const uint8_t* Byte, const uint8_t* End);
    void Gap_End(uint64_t Position);
    uint64_t Frame_Position(uint8_t Id) const;

    size_t Place = 0;         ///< of the next block within its sequence
    size_t In_Order = 0;      ///< blocks that stood where they should, one after the other
    bool Order_Lost = true;   ///< the next block doesn't follow the last one
    uint32_t Id_Last = 0;     ///< of the last block, with the byte behind it
    bool Gap_Open = false;    ///< what comes is no DV, or out of step
    uint64_t Gap_Size = 0;    ///< in bytes
    bool Is_Sampled = false;  ///< a container tells the frames
    uint64_t Lead_Blocks = 0; ///< that stand before the first one with data
    uint64_t Lead_Frames = 0; ///< the same of samples
    bool Is_Enough = false;   ///< nothing more is read
    /// The bytes before those that are read next.
    std::array<uint8_t, Block_Size> Block_Last = {};

    // ---- Description (File_DvDif.cpp)

    void Block_Describe(const uint8_t* Block);
    void Header_Block(const uint8_t* Data);
    void Pack_Dispatch(const uint8_t* Pack);

    uint8_t Dseq = 0;           ///< number of the DIF sequence
    bool Fsc_Seen = false;      ///< more than one DIF channel: DVCPRO 50 or HD
    bool Fsp_Zero_Seen = false; ///< and this: DVCPRO HD

    /// To describe the stream: four frames, or forty when there may be captions, which often begin late.
    size_t Header_Blocks_Needed() const { return 4 * Sequences(Dsf) * (Caption_Parsers.empty() ? 1 : 10); }
    uint64_t Header_Blocks_Seen = 0;
    bool Header_Seen = false;
    bool Dsf = false;         ///< 625/50
    uint8_t Apt = Apt_Unset;  ///< kind of tracks: 0 is plain DV
    bool Tf1 = false;         ///< audio not valid
    bool Tf2 = false;         ///< video and VAUX not valid
    bool Tf3 = false;         ///< subcode not valid
    uint64_t Frame_Bytes = 0; ///< of one DIF channel

    // ---- Packs and stream fields (File_DvDif_Packs.cpp)

    struct Pack_Row;
    static const Pack_Row Pack_Rows[];

    struct Audio_Stream_Record
    {
        uint8_t Channels = 0;
        uint8_t Resolution = 0;
        uint32_t Sampling_Rate = 0;
    };

    void Timecode_Pack(const uint8_t* Payload);
    void Aaux_Source_Pack(const uint8_t* Payload);
    void Vaux_Source_Pack(const uint8_t* Payload);
    void Vaux_Control_Pack(const uint8_t* Payload);
    void Vaux_RecDate_Pack(const uint8_t* Payload);
    void Vaux_RecTime_Pack(const uint8_t* Payload);
    void Caption_Pack(const uint8_t* Payload);
    void Camera1_Pack(const uint8_t* Payload);

    bool Is_720() const { return Stype == 24; }
    bool Is_1080() const { return Stype == 20 || Stype == 21; }
    bool Is_Hd() const { return Fsc_Seen && (Fsp_Zero_Seen || Is_720()); }
    void Picture_Fields_Set();
    void BitRate_Fields_Set();
    void Commercial_Name_Set();

    uint8_t Stype = Stype_Unset; ///< kind of video, from the first VAUX source pack
    bool System_50 = false;
    double Picture_Rate = 0; ///< of the whole stream, as its first frames tell
    bool Audio_Locked_Flag = false;
    bool Vaux_Control_Seen = false;
    uint8_t Display_Mode = 0;
    bool Interlaced = false;
    std::vector<Audio_Stream_Record> Audio_Stream_Records;
    std::vector<std::unique_ptr<File_Eia608>> Caption_Parsers; ///< one for each field
    Text_String Recorded_Date;
    Text_String Recorded_Time;
    Text_String Camera_Settings;
    int64_t Timecode_First_Ms = -1;

    // ---- Scan of the blocks and report of each frame (File_DvDif_Analysis.cpp)

    static constexpr size_t Dif_Channels_Max = 4;
    static constexpr size_t Audio_Channels_Max = 2 * Dif_Channels_Max;
    static constexpr size_t Error_Digits = 6;
    static constexpr uint8_t Audio_Qu_Unset = 255;
    using Sequence_Counts = std::array<uint32_t, 16>; ///< by DIF sequence

    /// Gathered between two frame starts.
    struct Frame_Record
    {
        bool Is_Rest = false;  ///< the end of a frame that the file doesn't begin with: isn't reported
        bool Has_Data = false; ///< not only NULL blocks
        bool Has_Gap = false;  ///< some bytes are no DV
        uint64_t Sample_Number = Unknown;
        uint64_t Blocks = 0; ///< NULL blocks too
        uint64_t Null_Blocks = 0;
        std::array<uint64_t, Dif_Channels_Max> Positions = {}; ///< where the last sequence of each DIF channel began
        DvDif_Time_Record Timecode;
        DvDif_Date_Record Rec_Date;
        DvDif_Time_Record Rec_Time;
        bool Recording_Starts = false;
        bool Recording_Ends = false;
        std::array<uint32_t, 16> Arb_Counts = {}; ///< video blocks by the value of their arbitrary bits
        std::array<uint32_t, 16> Sta_Counts = {}; ///< video blocks by STA, the kind of error concealment
        std::array<Sequence_Counts, Dif_Channels_Max> Audio_Errors = {}; ///< blocks that begin with an error code
        std::array<uint32_t, Audio_Channels_Max> Audio_Invalid = {};     ///< blocks of sequences without audio
    };

    /// What the report of a frame says.
    struct Frame_Report_Record
    {
        Event_DvDif_Frame Event;
        bool Error = false;
        bool Arb_Event = false;
        bool Range_Ends = false;
        std::array<Text_String, Error_Digits> Comments; ///< a frame has an error digit when its comment isn't empty
    };

    bool Analysis_Is_On();
    void Block_Scan(const uint8_t* Block);
    void Subcode_Block_Scan(const uint8_t* Block);
    void Vaux_Block_Scan(const uint8_t* Block);
    void System_Follow(uint8_t System);
    void Audio_Block_Scan(const uint8_t* Block);
    bool Audio_Error_Code(const uint8_t* Sample) const;
    size_t Dif_Channel(uint8_t Id) const;

    void Frame_Begin();
    uint64_t Frames_Possible() const;
    void Frame_End(bool Is_Last = false);
    void Frames_Drop(uint64_t Count);
    void Frame_Report(bool Is_Last = false);
    void Frames_Waiting_Report();
    void Frame_Report_Now(bool Is_Last);
    void Frame_Send(Event_DvDif_Frame Event, const std::string& Comment);
    void Sample_End(bool Is_Last = false);
    void Samples_Empty_Pass(uint64_t Number);
    const Stts_Range* Stts_Range_Find() const;
    void Frame_Lines_Add(const Frame_Report_Record& Report);
    Text_String Frame_Line_Make(const Frame_Report_Record& Report) const;
    Text_String Comment_Line_Make(const Frame_Report_Record& Report) const;

    bool Audio_Channels_Update();
    Sequence_Counts Audio_Errors_Of(size_t Channel) const;
    Text_String Video_Concealment_Check();
    Text_String Audio_Errors_Check();
    Text_String Timecode_Incoherency_Check();
    Text_String Blocks_Lost_Check();
    Text_String Arb_Inconsistency_Check();
    Text_String Stts_Fluctuation_Check();

    bool Is_50() const { return Stype != Stype_Unset ? System_50 : Dsf; }
    size_t Frame_Sequences() const { return Sequences(Header_Seen ? Dsf : Is_50()); } ///< of one DIF channel
    uint8_t Frames_In_Second() const { return Is_50() ? 25 : 30; }                    ///< as timecodes count them
    size_t Dif_Channel_Count() const; ///< of a frame; with 720 lines of a picture
    uint64_t Frame_Blocks() const { return Dif_Channel_Count() * Frame_Sequences() * Sequence_Blocks; }
    uint64_t Blocks_Lost() const;

    bool Analysis_Enabled = false;
    bool Has_Callback = false;   ///< asked once for each buffer: the answer takes a lock
    uint64_t Frame_Count = 0;    ///< frames reported
    uint64_t Frames_Dropped = 0; ///< of them those that nothing is there of
    bool Frame_Open = false;
    Frame_Record Frame;
    size_t Samples_Empty_Passed = 0;

    uint8_t System_Other = 0; ///< that the last VAUX source packs told, and how many of them
    uint8_t System_Other_Packs = 0;
    uint8_t Audio_Qu = Audio_Qu_Unset; ///< quantization of the last AAUX source pack, and its system
    bool Audio_System_50 = false;
    std::array<bool, Audio_Channels_Max> Audio_Channel_Present = {}; ///< announced by an AAUX source pack
    std::array<bool, Audio_Channels_Max> Audio_Channel_Valid = {};   ///< had usable audio in some frame
    std::array<bool, Audio_Channels_Max> Audio_Channel_Lost = {};    ///< had nothing but error codes in some frame
    std::vector<Frame_Record> Frames_Waiting;
    bool Audio_Waited = false; ///< long enough: a channel has no audio

    uint64_t Error_Frames = 0;
    uint64_t Error_Frames_Without_Arb = 0; ///< the first digit of the frame isn't 5
    std::array<uint64_t, Error_Digits> Error_Digit_Frames = {};
    std::array<uint64_t, 16> Sta_Totals = {};
    std::array<Sequence_Counts, Audio_Channels_Max> Audio_Error_Totals = {};
    std::array<uint64_t, Audio_Channels_Max> Audio_Error_Frames = {};
    uint64_t Timecode_Breaks = 0; ///< frames that don't follow the one before them, and that repeat it
    uint64_t Timecode_Repeats = 0;
    uint64_t Rec_Time_Breaks = 0;

    // A line for each frame, by level; only for hosts without a callback.
    Text_String Lines_03;
    Text_String Lines_05;
    Text_String Lines_09;
    Text_String Lines_10;

    // ---- Sequence checks and ranges (File_DvDif_Checks.cpp)

    void Timecode_Capture(const uint8_t* Payload);
    void Rec_Date_Capture(const uint8_t* Payload);
    void Rec_Time_Capture(const uint8_t* Payload);

    void Arb_Find();
    void Timecode_Check(Frame_Report_Record& Report);
    void Rec_Date_Check(Frame_Report_Record& Report);
    void Rec_Time_Check(Frame_Report_Record& Report);
    void Arb_Check(Frame_Report_Record& Report);
    void Timecode_Advance(DvDif_Time_Record& Time) const;
    void Expected_Update();
    void Range_First_Add();
    void Range_Split();
    void Ranges_Close();

    DvDif_Time_Record Timecode_Previous;
    DvDif_Time_Record Timecode_Expected;
    bool Timecode_Nonzero_Seen = false;
    bool Timecode_Second_Due = false; ///< with 720 lines two pictures share a timecode
    bool Timecode_Pair_Unsure = false;
    bool Arb_Shared = false;
    DvDif_Time_Record Rec_Time_Previous;
    DvDif_Time_Record Rec_Time_Next;
    DvDif_Arb_Record Arb_Current;
    DvDif_Arb_Record Arb_Previous;
    DvDif_Arb_Record Arb_Expected;
    bool Arb_Nonzero_Seen = false;
    DvDif_Range_Edge Edge_Current; ///< the latest times and date of the stream, and those before them
    DvDif_Range_Edge Edge_Previous;
    std::deque<DvDif_Range> Ranges;

    // ---- Totals (File_DvDif_Statistics.cpp)

    void Stats_Build();
    Text_String Timecode_Text(const DvDif_Time_Record& Time) const;
    Text_String Rec_Time_Text(const DvDif_Time_Record& Time, std::u16string_view Placeholder) const;
    Text_String Stats_Counts_Make() const;
    Text_String Stats_Ranges_Make();
    Text_String Stats_Percents_Make() const;
    void Stats_Field_Set(std::u16string_view Name, const Text_String& Value);
};
