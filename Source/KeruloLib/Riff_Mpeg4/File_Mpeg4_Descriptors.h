#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

#include <optional>

/// Descriptors of MPEG-4 systems (ISO/IEC 14496-1): what an elementary stream is, and how it is packed. Never a file of
/// its own: a container feeds them as one buffer, finishes the parser, and takes what it has found.
class File_Mpeg4_Descriptors : public File__Analyze
{
public:
    File_Mpeg4_Descriptors();
    ~File_Mpeg4_Descriptors() override;

    Stream_Kind Kind_Target = Stream_Kind::None; ///< of the stream that is described
    bool Is_3gpp = false;                        ///< the file's brands say so
    bool Es_Parser_Kept = false; ///< the parser is wanted for the stream, not only to read its configuration

    uint16_t Es_Identifier = 0;
    std::unique_ptr<File__Analyze> Es_Parser;          ///< of the elementary stream
    std::optional<std::vector<uint8_t>> Specific_Info; ///< the configuration of an MPEG-4 audio stream

protected:
    void Span_Header_Read() override;
    void Span_Data_Read() override;

private:
    void Object_Descriptor_Read();
    void Es_Descriptor_Read();
    void Decoder_Config_Read();
    void Object_Type_Describe();
    void Decoder_Specific_Read();

    void Field_Set(Generic_Field Field, const Field_Value& Value);
    void Es_Parser_Make(std::u16string_view Name);
    void Audio_Config_Parser_Make();

    uint8_t Object_Type = 0; ///< of the last decoder configuration
    size_t Descriptors_Read = 0;
};
