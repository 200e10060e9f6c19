/*
 * Reads a fixed header that accepts the stream, then chunk after chunk: Span_Header_Read takes the
 * code and the size, and the table Chunks leads to the reader of the content. COMM gives the
 * technical fields, the text chunks fill General fields, and DATA ends the parse.
 */
#include "KeruloLib/Audio/File_TwinVQ.h"

const Element_Table<File_TwinVQ> File_TwinVQ::Chunks = {
    {"(c) ", &File_TwinVQ::Copyright_Read},
    {"AUTH", &File_TwinVQ::Author_Read},
    {"COMM", &File_TwinVQ::Common_Read},
    {"COMT", &File_TwinVQ::Comment_Read},
    {"DATA", &File_TwinVQ::Data_Reached},
    {"NAME", &File_TwinVQ::Title_Read},
};

void File_TwinVQ::File_Header_Read()
{
    Buffer_Skip_Bytes(16); // signature, version, size of the chunks
    if (!Span_Is_Healthy())
        return;
    Parse_Accept();
    Stream_Create(Stream_Kind::Audio);
    Stream_Field_Set(Audio_Format, u"TwinVQ");
    Stream_Field_Set(Audio_Codec, u"TwinVQ");
}

void File_TwinVQ::Span_Header_Read()
{
    const auto Code = Buffer_Read_Int32BE();
    const uint64_t Size = Buffer_Read_Int32BE();
    Span_Code_Set(Code);
    // Size doesn't count the 8 bytes of code and size. For DATA the span is just these, so that
    // the parse ends without waiting for the audio.
    Span_Length_Set(Code == Element_Code("DATA").Value ? 8 : 8 + Size);
}

void File_TwinVQ::Span_Data_Read()
{
    Chunks.Read(*this);
}

void File_TwinVQ::Common_Read()
{
    const auto Channel_Mode = Buffer_Read_Int32BE();
    const auto Bit_Rate = Buffer_Read_Int32BE();
    const auto Sampling_Rate = Buffer_Read_Int32BE();
    if (!Span_Is_Healthy())
        return;

    Stream_Field_Set(Audio_Channel_s_, uint64_t{Channel_Mode} + 1);
    Stream_Field_Set(Audio_BitRate, uint64_t{Bit_Rate} * 1000);
    // The header has rates rounded to kHz, so 44 is turned into the exact 44100.
    for (const auto& [Code, Rate] : {std::pair(11, 11025), {22, 22050}, {44, 44100}})
        if (Sampling_Rate == static_cast<uint32_t>(Code))
            Stream_Field_Set(Audio_SamplingRate, Rate);
    if (!Is_Subparser && Input_Size != Unknown)
        Stream_Field_Set(Audio_StreamSize, Input_Size);
}

void File_TwinVQ::Text_Read(Field_Ref Field)
{
    const auto Text = Buffer_Read_Text_Local(Span_Left());
    if (!Text.empty())
        Stream_Field_Set(0, Field, Text);
}
