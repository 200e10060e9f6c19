#pragma once

#include "KeruloLib/Audio/Sound_Measure.h"
#include "KeruloLib/Framework/File__Analyze.h"

/// AMR speech, in the storage format of RFC 4867. A container that knows the band from its codec identifier says that
/// in Codec_Hint and needs no bytes.
class File_Amr : public File__Analyze
{
public:
    Text_String Codec_Hint; ///< "samr", "sawb"

    /// Adds to a container's Audio stream what the codec identifier of its AMR track tells.
    static void Stream_Describe(File__Analyze& Container, const Text_String& Codec, size_t Pos);

protected:
    bool File_Header_Probe() override;
    void File_Header_Read() override;
    void Span_Header_Read() override;
    void Span_Data_Read() override;
    void Streams_Populate() override;

private:
    bool Text_Skip(std::string_view Text);

    uint8_t Channels = 0;
    bool Is_Wideband = false;
    size_t Header_Size = 0;
    uint8_t Frame_Type = 0;
    Sound_Measure Sound;
    std::set<uint8_t> Frame_Types; ///< that were met
};
