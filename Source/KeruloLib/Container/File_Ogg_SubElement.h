#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// One of the streams in an Ogg file. Whoever feeds it gives a packet in each buffer: the first one tells the codec,
/// whose parser gets it and those that follow.
class File_Ogg_SubElement final : public File__Analyze
{
public:
    File_Ogg_SubElement() { Payload_Whole = true; }

    bool Multiple_Streams = false; ///< there are others beside it in the file
    bool Tags_To_Stream = false;   ///< titles and the like describe the stream, not the file

    // What the container asks for at the end.
    Stream_Kind Kind_Found = Stream_Kind::None;
    uint64_t Granule_Rate = 0; ///< units per second of the pages' times, when a header tells it
    uint8_t Granule_Shift = 0; ///< with video: the lower bits count the frames since the last key frame

protected:
    void File_Header_Read() override { Parse_Accept(); }
    void Span_Data_Read() override;
    void Streams_Populate() override { Codec_Merge(); }
    void Streams_Conclude() override;

private:
    struct Signature_Row;
    static const Signature_Row Signatures[];

    void Codec_Identify();
    void Codec_Open(std::unique_ptr<File__Analyze> Parser);
    void Packet_Hand_Over();
    void Comment_Parse();
    void Codec_Merge();

    // First packets that are more than a signature.
    void Dirac_Begin();
    void Dirac_Old_Begin();
    void Flac_Begin();
    void Flac_Old_Begin();
    void Theora_Begin();
    void Ogm_Video_Begin();
    void Ogm_Audio_Begin();

    std::unique_ptr<File__Analyze> Codec_Parser;
    bool Identified = false;
    bool With_Type = true; ///< packets after the first begin with a byte that tells their type
};
