#pragma once

#include "KeruloLib/Framework/File__Start_Codes.h"
#include "KeruloLib/Video/Ancillary_Payload.h"
#include "KeruloLib/Video/Caption/File_Cdp.h"
#include "KeruloLib/Video/Caption/File_DtvccTransport.h"
#include "KeruloLib/Video/Caption/File_Scte20.h"
#include "KeruloLib/Video/File_AfdBarData.h"

#include <optional>

/// MPEG-1 and MPEG-2 video (ISO/IEC 11172-2 and 13818-2).
///
/// Reads the headers, and of each picture at most the first slice. Captions in the user data of the pictures become
/// Text streams; for them and for the time codes the stream is read on after it was described.
class File_Mpegv : public File__Start_Codes
{
public:
    File_Mpegv();

    // Ancillary data that belongs to this video: a packet of each is taken for every picture.
    Ancillary_Payload_Queue* Anc_Cdp_Queue = nullptr; ///< caption distribution packets
    Ancillary_Payload_Queue* Anc_Afd_Queue = nullptr; ///< active format description and bar data

protected:
    void Input_Jumped() override;
    bool Sync_Verify() override;
    bool Code_Wanted(uint8_t Code) const override;
    void Span_Data_Read() override;
    void Sampling_Checkpoint() override;
    void Streams_Populate() override;
    void Streams_Conclude() override;

private:
    enum Start_Code : uint8_t
    {
        Picture_Header = 0x00,
        Slice_First = 0x01,
        Slice_Last = 0xAF,
        User_Data = 0xB2,
        Sequence_Header = 0xB3,
        Extension = 0xB5,
        Gop_Header = 0xB8,
        System_First = 0xB9, ///< from here on they belong to program streams
    };
    // The codes that may follow, until the stream was described.
    static const std::array<uint64_t, 2> After_Jump;
    static const std::array<uint64_t, 4> After_Header;
    static const std::array<uint64_t, 3> After_Slice;
    static const std::array<uint64_t, 34> After_Picture;

    // The headers
    void Sequence_Header_Read();
    void Frames_Trim();
    Text_String Matrix_Read();
    void Extension_Read();
    void Sequence_Extension_Read();
    void Display_Extension_Read();
    void Picture_Extension_Read();
    void Gop_Header_Read();
    void Picture_Header_Read();
    void Slice_Read();
    double Frame_Rate() const;
    int64_t Time_Code_Frame(uint32_t Time_Code) const;
    void Duration_Conclude();

    // User data and captions
    /// What user data says belongs to a picture, and is told when those shown before it were.
    struct Caption_Payload
    {
        std::vector<uint8_t> Bytes;
        uint8_t Picture_Structure;
        bool Top_Field_First;
    };
    enum Caption_Carriage : uint8_t
    {
        Atsc,
        Scte_20,
        Carriage_Count,
    };
    void User_Data_Read();
    void Caption_Hold(Caption_Carriage Carriage);
    void Captions_Show(Caption_Carriage Carriage);
    void Caption_Feed(Caption_Carriage Carriage, const Caption_Payload& Payload);
    void Ancillary_Take();
    void Encoder_Text_Read();
    void Encoder_Name_Set(const Text_String& Latest);
    bool Captions_Found() const { return Cc_Transport || Dvd_Cc_Transport || Scte20_Parser || Cdp_Parser; }
    std::vector<File__Analyze*> Carriers() const; ///< those that there are, in the order of their streams
    template<class Parser, class... Arguments>
    void Carrier_Open(std::unique_ptr<Parser>& Carrier, Arguments... Kind);
    void Carrier_Feed(File__Analyze& Carrier, std::span<const uint8_t> Bytes);

    // The fields
    double Display_Aspect_Ratio() const; ///< 0 when unknown
    void Scan_Populate();
    void Pulldown_Populate();
    void Gop_Populate();
    void Matrix_Populate();
    void Time_Code_Populate();

    struct
    {
        uint16_t Width = 0;
        uint16_t Height = 0;
        uint8_t Aspect_Ratio = 0;
        uint8_t Frame_Rate_Code = 0;
        uint16_t Vbv_Buffer_Size = 0;
        bool Seen = false;
    } Sequence;
    struct
    {
        uint8_t Profile_Level = 0; ///< 0: none
        bool Progressive = true;
        uint8_t Chroma_Format = 0;
        uint8_t Width = 0; ///< the high bits of what the sequence header tells
        uint8_t Height = 0;
        uint16_t Bit_Rate = 0;
        uint8_t Vbv_Buffer_Size = 0;
        uint8_t Frame_Rate_N = 0;
        uint8_t Frame_Rate_D = 0;
    } Sequence_More;
    struct
    {
        uint8_t Video_Format = 5;
        uint16_t Width = 0;
        uint16_t Height = 0;
    } Display;
    uint8_t Mpeg_Version = 1;         ///< the first extension shows that it is 2
    std::optional<uint32_t> Bit_Rate; ///< of the first sequence header, in units of 400 bit/s
    bool Bit_Rate_Constant = true;
    Text_String Intra_Matrix;
    Text_String Non_Intra_Matrix;

    struct
    {
        std::optional<uint16_t> Temporal_Reference; ///< none: the next picture is a new frame
        uint8_t Type = 0;
        uint16_t Vbv_Delay = 0;
        bool Second_Field = false;
        uint8_t Structure = 0;
        bool Top_Field_First = false;
        size_t Captions = 0; ///< payloads met
    } Picture;

    /// The frames in the order in which they are shown: numbered by temporal_reference from each sequence header on.
    struct Frame
    {
        bool Seen = false;
        char16_t Type = 0; ///< 0: without the extension that MPEG-2 pictures have
        bool Top_Field_First = false;
        bool Repeat_First_Field = false;
        std::array<std::vector<Caption_Payload>, Carriage_Count> Captions;
    };
    std::vector<Frame> Frames;
    size_t Frames_Base = 0;
    std::array<size_t, Carriage_Count> Captions_Next = {}; ///< the first frame whose captions were not told

    uint64_t Picture_Count = 0; ///< fields too
    uint64_t Frame_Count = 0;
    uint64_t B_Frame_Count = 0;
    uint64_t Progressive_Count = 0;
    uint64_t Top_First_Count = 0;
    uint64_t Bottom_First_Count = 0;

    std::optional<uint32_t> Time_Code_First; ///< as the header of a group of pictures holds it, with its flags
    std::optional<uint32_t> Time_Code_Last;
    uint64_t Time_Code_Count = 0;
    uint64_t Fields_Shown = 0;
    uint64_t Fields_Before_Last = 0; ///< the last time code
    bool Is_Whole = true;            ///< nothing was passed over

    std::unique_ptr<File_DtvccTransport> Cc_Transport;
    std::unique_ptr<File_DtvccTransport> Dvd_Cc_Transport;
    std::unique_ptr<File_Scte20> Scte20_Parser;
    std::unique_ptr<File_Cdp> Cdp_Parser;
    std::unique_ptr<File_AfdBarData> Afd_Parser;
    std::unique_ptr<File_AfdBarData> Bar_Parser;
    std::unique_ptr<File_AfdBarData> Afd_Anc_Parser;

    Text_String Library_Text; ///< what the encoder says of itself
    Text_String Library_Name;
    Text_String Library_Version;
};
