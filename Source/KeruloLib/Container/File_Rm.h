#pragma once

#include "KeruloLib/Framework/Element_Table.h"

/// RealMedia files: the chunks before the packets, which aren't read.
class File_Rm final : public File__Analyze
{
public:
    /// What the input is: a file, or the codec's header that another container keeps of a stream.
    enum class Content : uint8_t
    {
        File,
        Video_Header,
        Audio_Header,
    };
    explicit File_Rm(Content Input_Content = Content::File);

protected:
    void Span_Header_Read() override;
    void Span_Data_Read() override;

private:
    static const Element_Table<File_Rm> Chunks;

    void Rmf_Read();
    void Prop_Read();
    void Mdpr_Read();
    void Cont_Read();
    void Data_Read() { Parse_Finish(); }
    void Rjmd_Read();
    // Each creates the stream that is described, if any.
    Stream_Place Real_Video_Read();
    Stream_Place Real_Audio_Read();
    Stream_Place Stream_Read(const std::string& Mime_Type);
    void Codec_Set(Stream_Place Place, const Text_String& Code);
    Text_String Text_Read(size_t Length_Size);
    void Metadata_Property(const Text_String& Path, size_t Depth);

    const Content Kind_Of_Input;
};
