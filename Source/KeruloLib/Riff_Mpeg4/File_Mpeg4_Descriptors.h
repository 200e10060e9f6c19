#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

#include <optional>

/// Descriptors of MPEG-4 systems (ISO/IEC 14496-1): what an elementary stream is, and how it is packed. Never a file of
/// its own: a container feeds them as one buffer, finishes the parser, and takes what it has found.
class File_Mpeg4_Descriptors : public File__Analyze
{
public:
    struct Sync_Layer_Config
    {
        bool useAccessUnitStartFlag = false;
        bool useAccessUnitEndFlag = false;
        bool useRandomAccessPointFlag = false;
        bool hasRandomAccessUnitsOnlyFlag = false;
        bool usePaddingFlag = false;
        bool useTimeStampsFlag = false;
        bool useIdleFlag = false;
        bool durationFlag = false;
        uint32_t timeStampResolution = 0;
        uint32_t OCRResolution = 0;
        uint8_t timeStampLength = 0;
        uint8_t OCRLength = 0;
        uint8_t AU_Length = 0;
        uint8_t instantBitrateLength = 0;
        uint8_t degradationPriorityLength = 0;
        uint8_t AU_seqNumLength = 0;
        uint8_t packetSeqNumLength = 0;
        uint32_t timeScale = 0;
        uint16_t accessUnitDuration = 0;
        uint16_t compositionUnitDuration = 0;
        uint64_t startDecodingTimeStamp = 0;
        uint64_t startCompositionTimeStamp = 0;
    };

    File_Mpeg4_Descriptors();
    ~File_Mpeg4_Descriptors() override;

    Stream_Kind Kind_Target = Stream_Kind::None; ///< of the stream that is described
    bool Is_3gpp = false;                        ///< the file's brands say so
    bool Es_Parser_Kept = false; ///< the parser is wanted for the stream, not only to read its configuration

    uint16_t Es_Identifier = 0;
    std::unique_ptr<File__Analyze> Es_Parser;          ///< of the elementary stream
    std::optional<std::vector<uint8_t>> Specific_Info; ///< the configuration of an MPEG-4 audio stream
    std::optional<Sync_Layer_Config> Sync_Layer;

protected:
    void Span_Header_Read() override;
    void Span_Data_Read() override;

private:
    void Object_Descriptor_Read();
    void Es_Descriptor_Read();
    void Decoder_Config_Read();
    void Object_Type_Describe();
    void Decoder_Specific_Read();
    void Sync_Layer_Read();

    void Field_Set(Generic_Field Field, const Field_Value& Value);
    void Es_Parser_Make(std::u16string_view Name);
    void Audio_Config_Parser_Make();

    uint8_t Object_Type = 0; ///< of the last decoder configuration
    size_t Descriptors_Read = 0;
};
