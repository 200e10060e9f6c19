#pragma once

#include "KeruloLib/Framework/File__Start_Codes.h"
#include "KeruloLib/Video/Avc_Duplicate.h"
#include "KeruloLib/Video/Caption/File_DtvccTransport.h"

#include <map>

/// AVC video (ITU-T H.264).
///
/// Reads the parameter sets, the SEI messages with the captions and the encoder's name, and the first bytes of the
/// slices. Captions become Text streams.
///
/// The units stand between start codes. A container that turns Sync_Required off gives a decoder configuration record
/// first (ISO/IEC 14496-15, with its version); the units that follow have their lengths before them.
class File_Avc : public File__Start_Codes
{
public:
    File_Avc();

    bool Copy_Allowed = true; ///< a target of the host takes one stream only

    uint64_t Output_Take_At(size_t /*Index*/) override { return Duplicate.Take(); }
    uint64_t Output_Take_For(const Text_String& /*Target*/) override { return Duplicate.Take(); }
    void Options_Changed() override;
    bool Is_All_Wanted() const override { return Duplicate.Is_Wanted() && !Is_Finished(); }

protected:
    void Input_Jumped() override;
    bool File_Header_Probe() override;
    bool Sync_Seek() override;
    void Sync_First_Found() override;
    bool Code_Wanted(uint8_t Header) const override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;
    void Streams_Populate() override;
    void Streams_Conclude() override;

private:
    enum Unit_Type : uint8_t
    {
        Slice = 1,
        Slice_Idr = 5,
        Sei = 6,
        Sequence_Set = 7,
        Picture_Set = 8,
        Subset_Sequence_Set = 15,
        Slice_Extension = 20, ///< of another view than the base one
    };

    // The units
    void Prefixed_Header_Read();
    void Config_Record_Read();
    void Frames_Check(); ///< whether there were enough
    void Unit_Read(std::span<const uint8_t> Unit);
    void Sequence_Set_Read(Unit_Type Type);
    void Scaling_List_Skip(size_t Size);
    void Vui_Read();
    void Hrd_Read();
    void Picture_Set_Read();
    uint32_t Golomb_Limited_Read(uint32_t Limit); ///< a larger value breaks the unit
    void Slice_Read(std::span<const uint8_t> Unit);

    // The pictures
    struct Picture
    {
        int64_t Order = 0; ///< in which it is shown, from the last IDR picture on
        char16_t Type = u'I';
        std::vector<std::vector<uint8_t>> Captions; ///< cc_data structures
    };
    int64_t Picture_Order_Count(uint32_t Lsb, bool Is_Idr, bool Is_Reference);
    int64_t Picture_Order_Expected(uint32_t Number, bool Is_Idr, bool Is_Reference);
    void Picture_Begin(int64_t Order, bool Is_Idr);
    static size_t Picture_Insert(std::vector<Picture>& Pictures, Picture Added);
    void Pictures_Show(size_t Count);
    std::u16string Picture_Types() const;

    // SEI messages
    void Sei_Read();
    void Sei_Picture_Timing_Read();
    void Sei_Registered_Read();
    void Sei_Unregistered_Read();
    void Sei_Mainconcept_Read();
    void Captions_Feed(std::span<const uint8_t> Payload);

    // The fields
    void Size_Populate();
    void Frame_Rate_Populate();
    void Scan_Populate();
    void Encoder_Populate();
    void Settings_Populate();
    void Buffer_Populate();

    Duplicate_Requests Duplicate_Wishes;
    Avc_Duplicate Duplicate;
    Avc_Duplicate::Times Unit_Times; ///< of the packet in which the unit begins; it may end in the next
    bool Unit_Is_Waited_For = false;

    bool Config_Done = false;
    size_t Length_Size = 0; ///< of the length before a unit
    Text_String Container_Profile;
    std::vector<uint8_t> Unit_Clean; ///< the current unit without its header and its escape bytes

    /// A schedule of the hypothetical reference decoder.
    struct Hrd_Entry
    {
        uint64_t Bit_Rate;
        uint64_t Buffer_Size; ///< in bits
        bool Is_Constant;
    };
    struct Sequence_Parameters
    {
        uint8_t Profile = 0;
        uint8_t Level = 0;
        uint32_t Chroma_Format = 1;
        bool Has_Colour_Planes = false;
        uint32_t Luma_Bits = 8;
        uint32_t Chroma_Bits = 8;
        uint32_t Frame_Number_Bits = 4;
        uint32_t Order_Type = 0;
        uint32_t Order_Bits = 4;
        // For Order_Type 1, the distances between pictures.
        bool Order_As_Expected = false; ///< no slice tells another one
        int32_t Order_Unreferred = 0;   ///< for a picture that no other refers to
        int32_t Order_Bottom = 0;       ///< from the top to the bottom field
        std::vector<int32_t> Order_Cycle;
        uint32_t Reference_Frames = 0;
        uint64_t Width_Units = 0; ///< in macroblocks
        uint64_t Height_Units = 0;
        bool Frames_Only = true;
        bool Is_Adaptive = false; ///< fields and frames within a picture
        uint64_t Crop_Horizontal = 0;
        uint64_t Crop_Vertical = 0;

        uint8_t Aspect_Ratio = 0;
        uint16_t Aspect_Width = 0;
        uint16_t Aspect_Height = 0;
        uint8_t Video_Format = 5;
        uint8_t Colour_Primaries = 2;
        uint8_t Transfer = 2;
        uint8_t Matrix = 2;
        uint32_t Tick_Units = 0;
        uint32_t Time_Scale = 0;
        std::vector<Hrd_Entry> Hrd;
        size_t Delay_Bits = 0; ///< of the two delays that a picture timing message begins with
        bool Has_Picture_Structure = false;
    };
    Sequence_Parameters Sequence;                                      ///< of the last set
    Sequence_Parameters Sequence_New;                                  ///< while it is read
    std::map<uint32_t, std::pair<uint8_t, uint8_t>> Sequence_Profiles; ///< with the levels, by the number of the set
    std::map<uint32_t, std::pair<uint8_t, uint8_t>> Subset_Profiles;
    uint32_t View_Count = 1;
    bool Picture_Set_Seen = false;
    bool Is_Arithmetic = false;

    uint64_t Frame_Count = 0;
    uint64_t Frame_Picture_Count = 0;
    uint64_t Top_First_Count = 0; ///< of the frames whose fields are coded apart
    uint64_t Bottom_First_Count = 0;
    uint64_t Top_Shown_Count = 0; ///< first, of the frames whose fields are coded together
    uint64_t Bottom_Shown_Count = 0;
    uint8_t Frame_Repeat = 1; ///< how often each picture is shown
    bool Units_Unwanted = false;

    int64_t Order_High = 0; ///< of the last reference picture; with Order_Type 1 of the last picture's number
    uint32_t Order_Low = 0;
    struct
    {
        bool Awaits_Field = false; ///< the second one
        bool Is_Bottom = false;
        bool Is_Second = false;
        uint32_t Number = 0;
    } Coded_Field;
    Picture Current;
    std::vector<Picture> Waiting; ///< for pictures that may be shown before them, in order
    size_t Overtaken_Most = 0;    ///< pictures by one that came later
    std::u16string Types_Shown;
    std::vector<std::vector<uint8_t>> Captions_Read; ///< of the picture that follows
    std::unique_ptr<File_DtvccTransport> Captions;

    Text_String Library_Text; ///< what the encoder says of itself
    Text_String Library_Name;
    Text_String Library_Version;
    Text_String Library_Date;
    Text_String Library_Settings_Text;
    Text_String Nominal_Bit_Rate;
};
