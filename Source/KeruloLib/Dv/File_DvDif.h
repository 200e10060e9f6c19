#pragma once

#include "KeruloLib/Dv/DvDif_Block_Reader.h"
#include "KeruloLib/Dv/DvDif_Frame_Reporter.h"
#include "KeruloLib/Dv/DvDif_System_Finder.h"
#include "KeruloLib/Framework/File__Analyze.h"

#include <bitset>

class File_Eia608;

/// Samples of a track that follow one another and have something in common.
struct Stts_Range
{
    uint64_t First_Frame;
    uint64_t End_Frame;      ///< the first sample after them
    bool Is_Rounded = false; ///< may be no more than rounding
};

/// DV streams made of DIF blocks: IEC 61834 (DV), SMPTE 314M (DVCPRO, DVCPRO 50) and SMPTE 370M (DVCPRO HD).
///
/// The stream is made of blocks of 80 bytes. 150 of them are a DIF sequence: header, subcode, VAUX, audio and video
/// blocks, always in the same order; 10 or 12 sequences are the frame of a DIF channel. Here the frames are found, and
/// a DvDif_Block_Reader gathers what their blocks say. The first frames describe the stream. With the option
/// "file_dvdif_analysis" all of them do, and a DvDif_Frame_Reporter judges and reports them.
///
/// What a transfer couldn't read is left as NULL blocks, or isn't there at all. A container knows its frames; those of
/// a raw file are told from the place of the blocks, so that a frame with holes stays one frame.
class File_DvDif : public File__Analyze
{
public:
    File_DvDif();
    ~File_DvDif() override;

    /// Every format has refused the file: some foreign bytes may stand before the first frame.
    bool May_Begin_Late = false;

    // What a container may set before it feeds the stream.
    bool Audio_Ignore = false;           ///< the audio of the stream isn't described
    std::vector<Stts_Range> Stts_Ranges; ///< samples of another duration than the usual one
    void Sample_Steps_Set(const DvDif_Sample_Steps& Steps)
    {
        if (Steps.Usual > 0)
            Reporter.Drops().Steps = Steps;
    }

    void Sample_Begin(uint64_t Number, std::optional<double> Seconds) override;
    void Samples_End(double Seconds, double Length) override;
    double Frame_Seconds() const override { return Reporter.Drops().Frame_Seconds(*System); }
    bool Is_All_Wanted() const override { return !Is_Finished() && Analysis_Is_Asked(); }

    /// Behind the end: how many frames there should be, when the last one begins. 0 when they weren't analysed.
    uint64_t Frames_Expected(double Last_Begin) const { return Reporter.Frames_Expected(*System, Last_Begin); }

    // One of the DV tracks of a container: see Dv_Track_Begin.
    struct Track_Place
    {
        File_DvDif* Parser;
        size_t Place;
    };
    void Track_Begin(std::span<const Track_Place> Tracks, bool Is_Listed);
    bool Is_Track_Begun() const { return Track_Begun; }
    bool Is_First_Track() const { return Track_First; }

protected:
    void Buffer_Parse() override;
    void Span_Header_Read() override { Span_Wait_More(); } // Buffer_Parse left the beginning of a block
    void Streams_Populate() override;
    void Streams_Conclude() override;

private:
    // ---- Order of the blocks

    bool Beginning_Find();
    bool Is_Archive() const;
    size_t Blocks_Read(const uint8_t* Begin, const uint8_t* End, bool Is_Rest);
    void Block_Read(const uint8_t* Block);
    const uint8_t* Video_Blocks_Read(const uint8_t* Begin, const uint8_t* End);
    void Rest_Read();
    void Null_Block_Read();
    bool Sequence_Begin(const uint8_t* Block, const uint8_t* End, bool Is_Rest);
    bool Frame_Is_Over(uint8_t Id) const;
    bool Is_Sequence_Repeated(const uint8_t* Block) const;
    void Run_End();
    void Stream_Begin(uint64_t Position);
    bool Gap_Begin(const uint8_t*& Block, const uint8_t* Last, const uint8_t* End, bool Is_Rest);
    bool Header_Early_Read(const uint8_t*& Block, const uint8_t* Last);
    bool Gap_Is_Of_Dv(const uint8_t* Block, const uint8_t* End) const;
    const uint8_t* Gap_Search(const uint8_t* Byte, const uint8_t* End);
    void Gap_End(uint64_t Position);

    void Frame_Begin();
    void Frame_End();
    void Frame_Clear();
    void Frames_Drop(uint64_t Count, std::optional<double> Begin = {});
    void Frame_Add(DvDif_Frame_Record& Found);
    uint64_t Frames_Possible() const;
    void Sample_End();
    const Stts_Range* Stts_Range_Find() const;

    size_t Place = 0;           ///< of the next block within its sequence
    size_t In_Order = 0;        ///< blocks that stood where they should, one after the other
    bool Order_Lost = true;     ///< the next block doesn't follow the last one
    uint32_t Id_Last = 0;       ///< of the last block, with the byte behind it
    bool Gap_Open = false;      ///< what comes is no DV, or out of step
    uint64_t Gap_Size = 0;      ///< in bytes
    bool Is_Sampled = false;    ///< a container tells the frames
    uint64_t Lead_Blocks = 0;   ///< that stand before the first one with data
    bool Is_Enough = false;     ///< nothing more is read
    bool Is_Found_Late = false; ///< behind foreign bytes
    /// When the samples began that stand before the first one with data.
    std::vector<std::optional<double>> Lead_Samples;
    /// The bytes before those that are read next.
    std::array<uint8_t, DvDif_System::Block_Size> Block_Last = {};

    DvDif_System_Finder System;
    DvDif_Frame_Record Frame; ///< gathered from its first block on
    DvDif_Description Description;
    DvDif_Block_Reader Reader{Frame, System, Description};
    DvDif_Frame_Reporter Reporter;
    bool Frame_Open = false;
    bool Frame_Is_Rest = false;       ///< of a frame that the file doesn't begin with: isn't reported
    uint64_t Sample_Number = Unknown; ///< of a container
    /// Where the last sequence of each DIF channel began.
    std::array<uint64_t, DvDif_Frame_Record::Dif_Channels_Max> Positions = {};
    /// The blocks of each sequence of the frame that were read, by their places.
    using Places = std::bitset<DvDif_System::Sequence_Blocks>;
    std::array<std::array<Places, 16>, DvDif_Frame_Record::Dif_Channels_Max> Places_Read = {};
    Places* Run_Places = nullptr; ///< those of the sequence whose blocks follow one another since Run_Begin
    size_t Run_Begin = 0;
    uint64_t Frames_Found = 0;
    uint64_t Frames_Dropped = 0; ///< of them those that nothing is there of

    // ---- Description

    bool Is_Described() const;
    void Captions_Feed(const DvDif_Description::Payload& Pairs);

    void Picture_Fields_Set();
    void BitRate_Fields_Set();
    void Frame_Count_Set();
    void Audio_Streams_Set();
    void Commercial_Name_Set();

    uint64_t Frames_Described = 0;
    std::vector<std::unique_ptr<File_Eia608>> Caption_Parsers; ///< one for each field

    // ---- Analysis

    bool Analysis_Is_Asked() const { return Track_First && Settings && Settings->DvDif_Analysis_Read(); }
    bool Analysis_Is_On();

    bool Track_Begun = false;
    bool Track_First = true; ///< as far as is known
    bool Analysis_Enabled = false;
};
