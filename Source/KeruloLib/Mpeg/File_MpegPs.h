#pragma once

#include "KeruloLib/Framework/File__Analyze.h"
#include "KeruloLib/Mpeg/Clock_Sum.h"

#include <bitset>
#include <deque>
#include <map>
#include <span>

/// Access units of the second view of stereoscopic video, kept until those of the first view that they belong to were
/// sent. The parsers of both views share it.
struct Mvc_Block
{
    uint64_t Dts;
    std::vector<uint8_t> Bytes;
};
using Mvc_Block_Queue = std::deque<Mvc_Block>;

/// MPEG program streams (ISO/IEC 13818-1, and 11172-1 for MPEG-1), among them the VOB files of DVDs; and PES packets
/// without packs, as a PID of a transport stream carries them.
class File_MpegPs : public File__Analyze
{
public:
    File_MpegPs();
    ~File_MpegPs() override;

    void Options_Changed() override;
    uint64_t Output_Take_At(size_t Index) override;
    uint64_t Output_Take_For(const Text_String& Target) override;

    // What the transport stream tells of the PID.
    /// Each packet is announced: damage ends with it, and no bytes within are taken for the next one.
    bool Packets_Announced = false;
    void Packet_Announce();
    bool Pes_Only = false; ///< there are no packs; a file that begins with a PES packet is taken for such a stream too
    uint8_t Ts_Stream_Type = 0;
    uint32_t Ts_Registration = 0;                ///< format_identifier
    uint8_t Pes_Form = 0;                        ///< syntax of the packet headers: MPEG-1 or 2; 0 when not known yet
    bool Timestamp_Start_Wanted = true;          ///< false after a jump: what comes isn't the beginning
    std::shared_ptr<Mvc_Block_Queue> Mvc_Shared; ///< only where the payloads are sent to the host
    bool Copy_Allowed = true;                    ///< of its video, to the host
    std::optional<uint64_t> File_Time;           ///< how long the clock of the file ran, at 90 kHz

    bool Timestamp_Seen = false; ///< a packet had one
    /// Whether more payload would tell nothing new.
    bool Is_Described() const;
    /// No more packets come: the parsers of the video read what waited for the next start code.
    void Payloads_End();

protected:
    void Input_Jumped() override;
    void Buffer_Parse() override;
    bool File_Header_Probe() override { return Foreign_Signature_Check(); }
    bool Sync_Seek() override;
    bool Sync_Verify() override;
    void Sync_First_Found() override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;
    void Sampling_Checkpoint() override;
    void Streams_Populate() override;
    void Streams_Conclude() override;

private:
    enum Stream_Code : uint8_t
    {
        Program_End = 0xB9,
        Pack = 0xBA,
        System_Header = 0xBB,
        Stream_Map = 0xBC,
        Private_1 = 0xBD,
        Padding = 0xBE,
        Private_2 = 0xBF,
        Audio_First = 0xC0,
        Audio_Last = 0xDF,
        Video_First = 0xE0,
        Video_Last = 0xEF,
        Ecm = 0xF0,
        Emm = 0xF1,
        Dsm_Cc = 0xF2,
        Type_E = 0xF8,
        Sl_Stream = 0xFA,
        Extension = 0xFD,
        Directory = 0xFF,
    };
    enum Extension_Code : uint8_t
    {
        Core_Dts = 0x71,
        Hd_Part = 0x72, ///< of the audio in either core
        Core_Ac3 = 0x76,
    };
    enum Stream_Class : uint8_t
    {
        Class_Video,
        Class_Audio,
        Class_Private1,
        Class_Private2,
        Class_Extension,
        Class_Count,
    };

    static constexpr uint64_t Clock = 90000;
    static constexpr uint64_t Clock_Range = uint64_t{1} << 33;

    /// An elementary stream. Times are in ticks of the clock.
    struct Es_Record
    {
        Stream_Kind Kind = Stream_Kind::None; ///< of the stream made for it
        size_t Pos = 0;
        uint8_t Stream_Type = 0;
        std::vector<std::unique_ptr<File__Analyze>> Candidates; ///< parsers; one is left when the coding is known
        bool Found = false;                                     ///< a packet was met, and its parsers chosen
        size_t Attempts = 0;                                    ///< to find the parser of a video
        bool Payload_Wanted = true;
        uint64_t Bytes_Searched = 0; ///< for the first frame of audio
        size_t Subheader_Size = 0;   ///< of private stream 1: bytes in front of the data

        uint64_t Pts_First = Unknown;
        Clock_Sum Dts = {Clock, Clock_Range};
        // What was met from the packet with the last timestamp on, and between the last two.
        uint64_t Frames_After_Last = 0;
        int64_t Bytes_After_Last = 0;
        int64_t Bytes_Of_Step = 0;
        // How long they last, when that is known.
        double Frame_Duration = 0;
        double Byte_Duration = 0;

        // For the frame rate, until the parser knows the stream.
        std::vector<uint64_t> Picture_Times;
        uint64_t Pictures_Since_Pts = 0;
        bool Picture_Times_Wrapped = false;
        bool Is_Interlaced = false;

        File__Analyze* Parser() const { return Candidates.empty() ? nullptr : Candidates.front().get(); }
    };
    using Es_Records = std::map<uint8_t, Es_Record>;

    // Packets and their headers
    static bool Is_Elementary(uint8_t Id);
    static bool Has_Pes_Header(uint8_t Id);
    void Format_Accept();
    size_t System_Code_Find(size_t From) const;
    bool System_Code_At(size_t Position) const;
    size_t Unbounded_Size_Read(size_t From);
    void Pack_Header_Read();
    void Pack_Read();
    void Packet_Header_Read();
    void Pes_Header_Mpeg1();
    void Pes_Header_Mpeg2();
    void Pes_Extension_Read(uint8_t Flags, size_t End);
    uint64_t Timestamp_Read();
    void System_Header_Read();
    void Stream_Map_Read();

    // Payloads
    std::span<const uint8_t> Payload() const;
    void Payload_Read(bool Starts);
    void Payload_Begin();
    bool Stream_Meet(Es_Record& Record, Stream_Class Class);
    void Candidate_Add(Es_Record& Record, std::unique_ptr<File__Analyze> Parser);
    void Candidate_Add(Es_Record& Record, std::u16string_view Name, uint64_t Frames = 0, bool Held = false);
    void Private1_Begin();
    bool Private1_Subheader_Read(uint8_t& Id, size_t& Header_Size) const;
    void Private1_Data_Choose(Es_Record& Record, std::string_view Data);
    void Private1_Pid_Choose(Es_Record& Record, std::string_view Data);
    void Private1_Number_Choose(Es_Record& Record, uint8_t Id, std::string_view Data);
    void Private2_Read();
    void Recording_Date_Read();
    void Audio_Begin();
    void Video_Begin();
    void Sl_Stream_Begin();
    void Extension_Begin();
    void Times_Record(Es_Record& Record);
    void Candidates_Feed(Es_Record& Record);
    void Picture_Times_Add(Es_Record& Record);
    void Payload_Send();
    void Mvc_Blocks_Release();

    // Streams
    template<class Function>
    void Records_Each(Function&& Each);
    void Stream_Populate(uint8_t Id, Es_Record& Record);
    void Frame_Rate_Check();
    void Stream_Conclude(uint8_t Id, Es_Record& Record);
    void Captions_Merge(const Es_Record& Record);
    void Unit_Durations_Keep(Es_Record& Record) const;
    static uint64_t Duration_Of(const Es_Record& Record);
    void Durations_Check(uint64_t Longest);

    Es_Records Streams;          ///< by stream_id
    Es_Records Private1_Streams; ///< by the number within private stream 1, or the stream_type of a PID
    Es_Records Extension_Streams;
    std::bitset<256> Ids_Wanted;

    // The current packet.
    uint8_t Stream_Id = 0;
    uint8_t Stream_Id_Extension = 0x55; ///< VC-1, when none is told
    uint64_t Pts = Unknown;
    uint64_t Dts = Unknown;       ///< a PTS alone stands for both
    size_t Bytes_Before_Unit = 0; ///< of the payload, that belong to the access unit before
    uint64_t Payload_Left = 0;    ///< bytes to come in later buffers; Unknown up to the next start code
    size_t Bytes_Left_Over = 0;   ///< of a packet that lacks its end
    std::vector<Es_Record*> Receivers;
    Stream_Class Receiver_Class = Class_Video;

    uint64_t Pack_Time = 0; ///< system_clock_reference of the last pack
    Clock_Sum Pack_Clock = {Clock, Clock_Range};

    // How much of a long file to read when not all of it is wanted.
    uint32_t Mux_Rate = 0;                          ///< in units of 50 bytes a second
    uint64_t Scan_Window;                           ///< at the beginning and at the end
    std::array<uint8_t, Class_Count> Expected = {}; ///< streams that aren't described yet
    bool Is_Sampling = false;                       ///< the streams are described before the end of the file
};
