/*
 * Describes the streams of a DPG file by its header and then lets a parser look into each section.
 * The header fills a queue, audio before video; Section_Begin opens a parser for the front one and
 * jumps there, Buffer_Parse feeds it until it has enough or the section ends, and Section_Describe
 * merges it and removes it from the queue. An empty queue finishes the file.
 */
#include "KeruloLib/Container/File_Dpg.h"

#include "KeruloLib/Framework/Nested_Analysis.h"

#include <algorithm>
#include <string_view>

namespace
{
constexpr size_t Header_Size = 36;
}

bool File_Dpg::File_Header_Probe()
{
    // The header is 4 bytes of signature and eight numbers of 4 bytes, so 36 bytes must be there
    // before it is read.
    return Signature_Probe({"DPG0"}) && Span_Left() >= Header_Size;
}

void File_Dpg::File_Header_Read()
{
    Buffer_Skip_Bytes(4);
    const auto Frame_Count = Buffer_Read_Int32LE();
    const auto Frame_Rate = Buffer_Read_Int32LE();
    const auto Sampling_Rate = Buffer_Read_Int32LE();
    if (Buffer_Read_Int32LE())
    {
        Parse_Reject();
        return;
    }
    const auto Audio_Begin = Buffer_Read_Int32LE();
    const auto Audio_Size = Buffer_Read_Int32LE();
    const auto Video_Begin = Buffer_Read_Int32LE();
    const auto Video_Size = Buffer_Read_Int32LE();

    Parse_Accept();
    Stream_Field_Set(General_Format, u"DPG");
    Stream_Create(Stream_Kind::Video);
    if (Frame_Rate)
    {
        // The rate is in units of 1/256: 6144 is 24 frames a second, and 240 frames then last 240
        // * 256000 / 6144 = 10000 ms. The product needs 64 bits from 16778 frames on.
        Stream_Field_Set(Video_FrameRate, Frame_Rate / 256.0);
        Stream_Field_Set(Video_Duration, uint64_t{Frame_Count} * 256'000 / Frame_Rate);
    }
    Stream_Field_Set(Video_FrameCount, Frame_Count);
    Stream_Field_Set(Video_StreamSize, Video_Size);
    if (Audio_Size)
    {
        Stream_Create(Stream_Kind::Audio);
        Stream_Field_Set(Audio_SamplingRate, Sampling_Rate);
        Stream_Field_Set(Audio_StreamSize, Audio_Size);
    }
    Section_Add(Stream_Kind::Audio, u"Mpega", Audio_Begin, Audio_Size);
    Section_Add(Stream_Kind::Video, u"Mpegv", Video_Begin, Video_Size);
    Section_Begin();
}

void File_Dpg::Section_Add(Stream_Kind Kind, std::u16string_view Parser_Name, uint64_t Begin, uint64_t Size)
{
    // A section that is empty or begins behind the end of the file is dropped; one that was cut
    // ends with the file.
    if (Size && Begin < Input_Size)
        Sections.push_back({Kind, Parser_Name, Begin, std::min(Begin + Size, Input_Size)});
}

void File_Dpg::Section_Begin()
{
    if (Sections.empty())
    {
        Parse_Finish();
        return;
    }
    const auto& Next = Sections.front();
    Parser = Parser_Make(Next.Parser);
    Subparser_Open(Parser.get(), Next.End);
    Parse_Jump(Next.Begin);
}

void File_Dpg::Buffer_Parse()
{
    if (!Parser)
        return;
    // The buffer may reach beyond the section, or begin behind its end; the parser gets none of
    // what isn't its own, and Left can't wrap below 0.
    const uint64_t Left = Sections.front().End - std::min(Sections.front().End, Span_Position());
    Subparser_Feed_Bytes(Parser.get(), std::min<uint64_t>(Left, Span_Left()));
    const bool Is_Last = Span_Position() >= Sections.front().End;
    Buffer_Skip_Rest();
    if (!Is_Last && !Parser->Is_Filled() && !Parser->Is_Finished())
        return;
    Section_Describe();
    Section_Begin();
}

/// The header knows how long the streams are, their parsers saw only the beginning.
void File_Dpg::Section_Describe()
{
    const auto Kind = Sections.front().Kind;
    const auto Duration_Field = Generic_Field_Index(Kind, Generic_Field::Duration);
    // A copy, since the merge may change the field; it is written back afterwards.
    const Text_String Duration = Stream_Field_Get(0, Duration_Field);
    Parser->Parse_Finish();
    Subparser_Stream_Merge(Parser.get(), {Kind, 0});
    Stream_Field_Set(0, Duration_Field, Duration, Field_Write::Replace);
    Parser.reset();
    Sections.erase(Sections.begin());
}

void File_Dpg::Streams_Conclude()
{
    // A parser is still there only if the input ended within a section; its front entry is in the
    // queue then, as both are removed together.
    if (Parser)
        Section_Describe();
}
