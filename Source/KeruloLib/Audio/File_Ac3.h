#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

#include <optional>

/// AC-3 and E-AC-3 (ATSC A/52, ETSI TS 102 366), and the access units of MLP and TrueHD. On a Blu-ray Disc each frame
/// of AC-3 is followed by units of TrueHD; both are described as one stream.
class File_Ac3 : public File__Analyze
{
public:
    File_Ac3();

    // What the next buffer holds, when it is no stream yet: the box that describes an MPEG-4 track.
    bool Box_Ac3_Pending = false;
    bool Box_Eac3_Pending = false;

protected:
    bool File_Header_Probe() override;
    void Buffer_Parse() override;
    bool Sync_Seek() override;
    bool Sync_Verify() override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;
    void Streams_Populate() override;

private:
    void Dac3_Read();
    void Dec3_Read();

    bool Frame_At_Cursor();
    uint64_t Refused_Bytes = 0;

    void Syncframe_Read();
    void Ac3_Header_Read();
    void Eac3_Header_Read();
    void Eac3_Program_Begin();
    void Access_Unit_Read();
    bool Major_Sync_Read();
    void Frame_Count_Check();

    void Hd_Describe();
    void Ac3_Describe();
    void Eac3_Describe();
    void Loudness_Describe();

    uint64_t Frame_Count = 0;
    uint64_t Hd_After_Core_Count = 0; ///< frames of AC-3 that TrueHD followed
    bool Hd_After_Core = false;       ///< so far, after the last one
    bool Core_Seen = false;
    bool Eac3_Seen = false;
    bool Box_Seen = false;
    bool Box_Has_Dependents = false; ///< frames with further channels

    // The last header of a frame, or the box. The names are those of the standard.
    uint8_t bsid = 0;
    uint8_t fscod = 0;
    uint8_t fscod2 = 0;
    uint8_t frmsizecod = 0;
    uint8_t numblks = 0;
    uint8_t bsmod = 0;
    uint8_t acmod = 0;
    uint8_t dsurmod = 0;
    bool lfeon = false;

    // Of the first frame.
    uint8_t dialnorm = 0;
    std::optional<uint8_t> compr;
    std::optional<uint8_t> dynrng;

    /// A frame of E-AC-3 and those that follow it with further channels.
    struct Eac3_Program
    {
        uint64_t Size = 0;
        uint16_t Channel_Map = 0; ///< chanmap of the frames with further channels
    };
    Eac3_Program Program_Last; ///< complete; size 0 without one
    Eac3_Program Program_Current;
    bool Is_Main_Program = true; ///< the current frame belongs to independent substream 0

    // The last major sync.
    bool Major_Sync_Seen = false;
    bool Hd_Extended = false; ///< with more channels than eight, or objects
    uint8_t Hd_Format_Sync = 0;
    uint8_t Hd_Substreams = 0;
    uint8_t Hd_Sampling_1 = 0;
    uint8_t Hd_Sampling_2 = 0;
    uint8_t Hd_Assignment_6ch = 0;
    uint16_t Hd_Assignment_8ch = 0;
    uint8_t Hd_Quantization_1 = 0;
    uint8_t Hd_Quantization_2 = 0;
    uint16_t Hd_Peak_Data_Rate = 0;
};
