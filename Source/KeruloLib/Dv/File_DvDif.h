#pragma once

#include "KeruloLib/Dv/DvDif_Event.h"
#include "KeruloLib/Dv/DvDif_Records.h"
#include "KeruloLib/Framework/File__Analyze.h"

#include <deque>

class File_Eia608;

/// Samples of a track whose duration differs from the track's usual one.
struct Stts_Range
{
    uint64_t First_Frame;
    uint64_t End_Frame; ///< the first sample after them
};

/// DV streams made of DIF blocks: IEC 61834 (DV), SMPTE 314M (DVCPRO, DVCPRO 50) and SMPTE 370M (DVCPRO HD).
///
/// Every element is a block of 80 bytes, its code the block's section: header, subcode, VAUX, audio or video. The first
/// frames describe the stream. With the option "file_dvdif_analysis" every block of the stream is scanned too, each
/// frame is reported to the host as an Event_DvDif_Frame, and the totals become fields of the Video stream.
class File_DvDif : public File__Analyze
{
public:
    static constexpr size_t Block_Size = 80;

    File_DvDif();
    ~File_DvDif() override;

    // What a container may set before it feeds the stream.
    bool Audio_Ignore = false;           ///< the audio of the stream isn't described
    std::vector<Stts_Range> Stts_Ranges; ///< in the order of the frames
    /// Of the sample that is being fed, which is what the ranges count: a damaged one may look like two frames.
    uint64_t Sample_Number = Unknown;

protected:
    void Buffer_Parse() override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;
    void Streams_Populate() override;
    void Streams_Conclude() override;

private:
    static constexpr size_t Video_Blocks = 135; ///< of a DIF sequence
    static constexpr size_t Audio_Blocks = 9;
    static constexpr uint8_t Stype_Unset = 255;
    static constexpr uint8_t Apt_Unset = 255;

    enum Section_Type : uint8_t
    {
        Section_Header,
        Section_Subcode,
        Section_Vaux,
        Section_Audio,
        Section_Video,
        Section_None = 255, ///< a NULL block
    };

    /// Sequences of one DIF channel's frame.
    static size_t Sequences(bool Is_50) { return Is_50 ? 12 : 10; }

    // ---- Blocks (File_DvDif.cpp)

    bool Order_Check();
    void Header_Block(const uint8_t* Data);
    void Video_Block();
    void Pack_Dispatch(const uint8_t* Pack);

    uint8_t Section = Section_None;
    uint8_t Section_Last = Section_Video;
    uint8_t Dseq = 0; ///< number of the DIF sequence
    uint8_t Dseq_Last = 0;
    uint8_t Dbn = 0; ///< number of the block within its section
    std::array<uint8_t, 8> Dbn_Last = {0, 1, 2, Audio_Blocks - 1, Video_Blocks - 1};
    bool Gap_Seen = false; ///< the last block was a NULL block
    bool Fsc = false;
    bool Fsp = false;
    bool Fsc_Seen = false;      ///< more than one DIF channel: DVCPRO 50 or HD
    bool Fsp_Zero_Seen = false; ///< and this: DVCPRO HD

    /// To describe the stream: four frames, or forty when there may be captions, which often begin late.
    size_t Header_Blocks_Needed() const { return 4 * Sequences(Dsf) * (Caption_Parsers.empty() ? 1 : 10); }
    uint64_t Header_Blocks_Seen = 0;
    bool Header_Seen = false; ///< also set by the analysis, which runs ahead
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

    bool Is_Hd() const { return Fsc_Seen && Fsp_Zero_Seen; }
    void Picture_Fields_Set();
    void BitRate_Fields_Set();
    void Commercial_Name_Set();

    uint8_t Video_Stype = Stype_Unset;
    bool Audio_Locked_Flag = false;
    bool System_50 = false;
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
        bool Has_Data = false; ///< a header, subcode or VAUX block was met
        uint64_t Sample_Number = Unknown;
        uint64_t Null_Blocks = 0;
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

    struct Frame_Held
    {
        Event_DvDif_Frame Event;
        std::string Comment;
    };

    bool Analysis_Is_On();
    void Blocks_Scan(const uint8_t* Block, const uint8_t* End);
    void Header_Block_Scan(const uint8_t* Block);
    void Null_Block_Scan();
    void Subcode_Block_Scan(const uint8_t* Block);
    void Vaux_Block_Scan(const uint8_t* Block);
    void Audio_Block_Scan(const uint8_t* Block);
    bool Audio_Error_Code(const uint8_t* Sample) const;
    size_t Dif_Channel(const uint8_t* Block) const;

    void Frame_Report(bool Is_Last = false);
    void Frame_Next(bool Has_Data);
    void Frame_Send(Event_DvDif_Frame Event, std::string Comment);
    void Frames_Held_Send();
    void Frame_Lines_Add(const Frame_Report_Record& Report);
    Text_String Frame_Line_Make(const Frame_Report_Record& Report) const;
    Text_String Comment_Line_Make(const Frame_Report_Record& Report) const;

    void Audio_Channels_Update();
    Sequence_Counts Audio_Errors_Of(size_t Channel) const;
    Text_String Video_Concealment_Check();
    Text_String Audio_Errors_Check();
    Text_String Timecode_Incoherency_Check();
    Text_String Null_Blocks_Check();
    Text_String Arb_Inconsistency_Check();
    Text_String Stts_Fluctuation_Check();

    bool Is_50_By_Header() const { return Header_Seen && Dsf; }
    bool Is_50_By_Vaux() const { return Analysis_Vaux_Seen ? Analysis_System_50 : Is_50_By_Header(); }
    uint8_t Frames_In_Second() const { return Is_50_By_Vaux() ? 25 : 30; }
    bool Is_Hd_By_Vaux() const { return Analysis_Stype == 20 || Analysis_Stype == 21 || Analysis_Stype == 24; }
    size_t Dif_Channel_Count() const { return !Fsc_Seen ? 1 : Is_Hd_By_Vaux() && Fsp_Zero_Seen ? 4 : 2; }

    bool Analysis_Enabled = false;
    bool Has_Callback = false; ///< asked once for each buffer: the answer takes a lock
    uint64_t Frame_Count = 0;  ///< frames begun
    Frame_Record Frame;
    std::vector<Frame_Held> Frames_Held; ///< reported before the stream was accepted

    bool Analysis_Vaux_Seen = false; ///< from the first VAUX source pack on
    bool Analysis_System_50 = false;
    uint8_t Analysis_Stype = Stype_Unset;
    uint8_t Audio_Qu = Audio_Qu_Unset; ///< quantization of the last AAUX source pack, and its system
    bool Audio_System_50 = false;
    std::array<bool, Audio_Channels_Max> Audio_Channel_Present = {}; ///< announced by an AAUX source pack
    std::array<bool, Audio_Channels_Max> Audio_Channel_Valid = {};   ///< had usable audio in some frame

    uint64_t Error_Frames = 0;
    uint64_t Error_Frames_Without_Arb = 0; ///< the first digit of the frame isn't 5
    std::array<uint64_t, Error_Digits> Error_Digit_Frames = {};
    std::array<uint64_t, 16> Sta_Totals = {};
    std::array<Sequence_Counts, Audio_Channels_Max> Audio_Error_Totals = {};
    std::array<uint64_t, Audio_Channels_Max> Audio_Error_Frames = {};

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
    void Expected_Update();
    void Range_First_Add();
    void Range_Split();
    void Ranges_Close();

    DvDif_Time_Record Timecode_Previous;
    DvDif_Time_Record Timecode_Expected;
    bool Timecode_Nonzero_Seen = false;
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
