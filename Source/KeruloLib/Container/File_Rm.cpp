/*
 * Walks the chunks of a RealMedia file: each header gives a code and a length, the Chunks table
 * picks the reader for the body, and DATA ends the parse before the packets. The same class reads
 * a bare codec header for other containers; then the table isn't used and the input goes straight
 * to Real_Video_Read or Real_Audio_Read. Inside a file, Mdpr_Read reaches these two through
 * Stream_Read, so both ways fill a stream alike. Mdpr_Read then writes what the container says
 * over what the codec said.
 */
#include "KeruloLib/Container/File_Rm.h"

namespace
{
// Metadata_Property calls itself for each child, so without a limit the file would decide how deep
// the stack grows. Depths 0 to 31 are read.
constexpr size_t Property_Depth_Limit = 32;
}

// DATA waits for its header only: its reader just ends the parse, so no packet has to be buffered.
const Element_Table<File_Rm> File_Rm::Chunks = {
    {".RMF", &File_Rm::Rmf_Read},
    {"PROP", &File_Rm::Prop_Read},
    {"MDPR", &File_Rm::Mdpr_Read},
    {"CONT", &File_Rm::Cont_Read},
    {"DATA", &File_Rm::Data_Read, Element_Wait::Header},
    {"RJMD", &File_Rm::Rjmd_Read},
};

File_Rm::File_Rm(Content Input_Content)
    : Kind_Of_Input(Input_Content)
{
    // A codec's header is read in one go by a single call, so it is wanted whole, unlike the
    // chunks of a file, which can be as large as DATA.
    Whole_Element_Wanted = Kind_Of_Input != Content::File;
}

void File_Rm::Span_Header_Read()
{
    if (Kind_Of_Input != Content::File)
    {
        File__Analyze::Span_Header_Read();
        return;
    }
    // RMMD and RMJE get fixed lengths. For a chunk that isn't named here, the number behind the
    // code is taken as the length of the whole chunk, the 8 bytes of code and number included.
    const auto Id = Buffer_Read_Int32BE();
    if (Id == Element_Code("RMMD").Value)
        Span_Length_Set(8);
    else if (Id == Element_Code("RMJE").Value)
        Span_Length_Set(12);
    else if (Id == Element_Code("RJMD").Value)
    {
        Buffer_Skip_Bytes(4);
        // This number stands 8 bytes into the chunk and leaves them out, so they are added: 100
        // makes a span of 108.
        Span_Length_Set(uint64_t{Buffer_Peek_Int32BE()} + 8);
    }
    else
        Span_Length_Set(Buffer_Read_Int32BE());
    // Until something is accepted, only these two codes may come. MDPR is among them because the
    // codec readers accept as well, so a file may begin without .RMF.
    if (Span_Is_Healthy() && !Is_Accepted() && Id != Element_Code(".RMF").Value && Id != Element_Code("MDPR").Value)
        Parse_Reject();
    Span_Code_Set(Id);
}

void File_Rm::Span_Data_Read()
{
    switch (Kind_Of_Input)
    {
    case Content::File:
        Chunks.Read(*this);
        break;
    case Content::Video_Header:
        Real_Video_Read();
        Parse_Finish();
        break;
    case Content::Audio_Header:
        Real_Audio_Read();
        Parse_Finish();
        break;
    }
}

/// A text behind its length.
Text_String File_Rm::Text_Read(size_t Length_Size)
{
    // Whatever isn't 1 or 2 means a length of four bytes. The length isn't checked here, so
    // callers test Span_Is_Healthy before they use the text.
    const size_t Size = Length_Size == 1   ? Buffer_Read_Int8()
                        : Length_Size == 2 ? Buffer_Read_Int16BE()
                                           : Buffer_Read_Int32BE();
    return Buffer_Read_Text_Local(Size);
}

void File_Rm::Rmf_Read()
{
    // A higher version leaves the file unaccepted, and the next chunk rejects it unless it is .RMF
    // or MDPR.
    if (Buffer_Read_Int16BE() > 1 || !Span_Is_Healthy())
        return;
    Parse_Accept();
    Stream_Field_Set(General_Format, u"RealMedia");
}

void File_Rm::Prop_Read()
{
    if (Buffer_Read_Int16BE())
        return;
    Buffer_Skip_Bytes(4); // highest bit rate
    const auto Bit_Rate = Buffer_Read_Int32BE();
    Buffer_Skip_Bytes(12); // sizes and number of the packets
    const auto Duration = Buffer_Read_Int32BE();
    if (!Span_Is_Healthy())
        return;
    Stream_Field_Set(General_OverallBitRate, Bit_Rate);
    Stream_Field_Set(General_Duration, Duration);
}

void File_Rm::Cont_Read()
{
    if (Buffer_Read_Int16BE() || !Tag_Is_Wanted())
        return;
    // The fields are in the order of the texts in the chunk. Each text is read before it is
    // tested, so an empty one still moves the cursor and the next stays in step.
    for (const Field_Ref Field : {Field_Ref(General_Title), Field_Ref(General_Performer), Field_Ref(General_Copyright),
             Field_Ref(General_Comment)})
        if (const auto Text = Text_Read(2); !Text.empty() && Span_Is_Healthy())
            Stream_Field_Set(Field, Text);
}

// ---- Streams

void File_Rm::Mdpr_Read()
{
    if (Buffer_Read_Int16BE() || !Header_Is_Wanted())
        return;
    const auto Number = Buffer_Read_Int16BE();
    Buffer_Skip_Bytes(4); // highest bit rate
    const auto Bit_Rate = Buffer_Read_Int32BE();
    Buffer_Skip_Bytes(8); // sizes of the packets
    const auto Start = Buffer_Read_Int32BE();
    Buffer_Skip_Bytes(4); // preroll
    const auto Duration = Buffer_Read_Int32BE();
    // The argument is read first, which moves the cursor past the length byte; then that many
    // bytes are skipped.
    Buffer_Skip_Bytes(Buffer_Read_Int8()); // the stream's name
    const auto Mime_Type = Buffer_Read_Bytes(Buffer_Read_Int8());
    Buffer_Skip_Bytes(4); // size of what the codec says
    // Stream_Read goes on from the cursor, which now stands at the codec's own header, so
    // everything before it must have been consumed. It also creates the stream that the fields
    // below are written to.
    const auto Place = Span_Is_Healthy() ? Stream_Read(Mime_Type) : Stream_Place();
    if (!Place || !Span_Is_Healthy())
        return;

    Stream_Field_Set_Named(Place, u"ID", Number);
    // Real_Audio_Read may have set a bit rate from the codec's header; the container's number
    // replaces it.
    Stream_Field_Set(Place, Generic_Field::BitRate, Bit_Rate, Field_Write::Replace);
    Stream_Field_Set_Named(Place, u"Delay", Start);
    Stream_Field_Set(Place, Generic_Field::Duration, Duration, Field_Write::Replace);
}

Stream_Place File_Rm::Stream_Read(const std::string& Mime_Type)
{
    const bool Is_Encrypted = Mime_Type.ends_with("-encrypted");
    // Only the beginning is compared, so that a type ending in "-encrypted" comes here too and its
    // codec header is still read.
    if (Mime_Type.starts_with("audio/x-pn-realaudio"))
    {
        const auto Place = Real_Audio_Read();
        if (Is_Encrypted && Place)
            Stream_Field_Set(Place.Pos, Audio_Encryption, u"Y");
        return Place;
    }
    if (Mime_Type.starts_with("video/x-pn-realvideo"))
    {
        const auto Place = Real_Video_Read();
        if (Is_Encrypted && Place)
            Stream_Field_Set(Place.Pos, Video_Encryption, u"Y");
        return Place;
    }
    if (Mime_Type == "video/text")
        return Stream_Create(Stream_Kind::Text);
    // Has to stand before the general tests for video/ and audio/, which would create a stream for
    // such an entry.
    if (Mime_Type.find("/x-pn-multirate-") != Mime_Type.npos)
        return {};
    if (Mime_Type.starts_with("video/"))
        return Stream_Create(Stream_Kind::Video);
    if (Mime_Type.starts_with("audio/"))
    {
        const auto Place = Stream_Create(Stream_Kind::Audio);
        const bool Is_Mp3 = Mime_Type == "audio/X-MP3-draft-00";
        if (Is_Mp3 || Mime_Type.starts_with("audio/x-ralf-mpeg4"))
        {
            Codec_Id_Fill(Text_String::Utf8_Make(Mime_Type), Place, CodecID_Family::Real);
            // Replace makes this name stand, whatever Codec_Id_Fill has put in the field.
            Stream_Field_Set(Place.Pos, Audio_Codec, Is_Mp3 ? u"MPEG1AL3" : u"ralf", Field_Write::Replace);
        }
        return Place;
    }
    return {};
}

void File_Rm::Codec_Set(Stream_Place Place, const Text_String& Code)
{
    if (Kind_Of_Input == Content::File) // other containers have named it
        Codec_Id_Fill(Code, Place, CodecID_Family::Real);
    Stream_Field_Set(Place, Generic_Field::Codec, Code, Field_Write::Replace);
}

Stream_Place File_Rm::Real_Video_Read()
{
    Buffer_Skip_Bytes(8); // size, "VIDO"
    const auto Code = Buffer_Read_Int32BE();
    const auto Width = Buffer_Read_Int16BE();
    const auto Height = Buffer_Read_Int16BE();
    Buffer_Skip_Bytes(6);                          // bits of a pixel, padding
    const auto Frame_Rate = Buffer_Read_Int32BE(); // with a fraction of 16 bits
    // Nothing is accepted or created until the whole header has been read, so a truncated one
    // leaves no half-filled stream.
    if (!Span_Is_Healthy())
        return {};

    Parse_Accept();
    const auto Place = Stream_Create(Stream_Kind::Video);
    Codec_Set(Place, Text_String::FourCC_Make(Code));
    Stream_Field_Set(Video_Width, Width);
    Stream_Field_Set(Video_Height, Height);
    if (Frame_Rate)
        Stream_Field_Set(Video_FrameRate, Frame_Rate / 65536.0);
    return Place;
}

Stream_Place File_Rm::Real_Audio_Read()
{
    Buffer_Skip_Bytes(4); // ".ra" and its end
    const auto Version = Buffer_Read_Int16BE();
    if (Version > 5)
        return {};
    // The branch for version 3 reads neither sampling rate nor resolution, so these starting
    // values are what it reports. The codec also stays as it is here when nothing follows the
    // texts.
    Text_String Codec = u"lpcJ";
    uint16_t Sampling_Rate = 8000;
    uint16_t Resolution = 16;
    uint16_t Channels = 0;
    uint64_t Bytes_Per_Minute = 0;
    std::array<Text_String, 4> Texts;
    if (Version == 3)
    {
        Buffer_Skip_Bytes(2); // size of the header
        Channels = Buffer_Read_Int16BE();
        Buffer_Skip_Bytes(12); // unknown, size of the data
        for (auto& Text : Texts)
            Text = Text_Read(1);
        if (Span_Left())
        {
            Buffer_Skip_Bytes(1); // unknown
            Codec = Text_Read(4);
        }
    }
    else if (Version >= 4)
    {
        Buffer_Skip_Bytes(26); // sizes of header and data, version again, flavour, frame size
        Bytes_Per_Minute = Buffer_Read_Int32BE();
        Buffer_Skip_Bytes(Version == 5 ? 18 : 12); // how frames are interleaved
        Sampling_Rate = Buffer_Read_Int16BE();
        Buffer_Skip_Bytes(2); // unknown
        Resolution = Buffer_Read_Int16BE();
        Channels = Buffer_Read_Int16BE();
        // Version 5 keeps interleaver and codec as bare codes of four characters, version 4 puts a
        // length byte before each. Only the chosen side of the condition is evaluated, so version
        // 5 reads no length byte.
        Buffer_Skip_Bytes(Version == 5 ? 4 : Buffer_Read_Int8()); // the interleaver
        Codec = Version == 5 ? Text_String::FourCC_Make(Buffer_Read_Int32BE()) : Text_Read(1);
    }
    if (!Span_Is_Healthy())
        return {};

    Parse_Accept();
    // In the same order as Texts, which only version 3 fills.
    constexpr General_Field Fields[] = {General_Title, General_Performer, General_Copyright, General_Comment};
    for (size_t Index = 0; Index < Texts.size(); Index++)
        if (!Texts[Index].empty())
            Stream_Field_Set(Fields[Index], Texts[Index]);
    const auto Place = Stream_Create(Stream_Kind::Audio);
    Codec_Set(Place, Codec);
    Stream_Field_Set(Audio_SamplingRate, Sampling_Rate);
    Stream_Field_Set(Audio_Resolution, Resolution);
    if (Channels)
        Stream_Field_Set(Audio_Channel_s_, Channels);
    if (Bytes_Per_Minute)
        Stream_Field_Set(Audio_BitRate, Bytes_Per_Minute * 8 / 60, Field_Write::Replace);
    return Place;
}

// ---- Metadata

void File_Rm::Rjmd_Read()
{
    Buffer_Skip_Bytes(4); // version
    Metadata_Property({}, 0);
}

// Reads one property and then, by calling itself, its children, which follow it in the data. The
// path grows on the way down: "Comments" below "Track" becomes "Track/Comments", and that is the
// name of the tag.
void File_Rm::Metadata_Property(const Text_String& Path, size_t Depth)
{
    if (Depth >= Property_Depth_Limit)
    {
        // With nothing left in the span, the loops of all the callers above end too.
        Buffer_Skip_Rest();
        return;
    }
    Buffer_Skip_Bytes(4); // size
    const auto Type = Buffer_Read_Int32BE();
    Buffer_Skip_Bytes(12); // flags, offsets of the value and the children
    const auto Children = Buffer_Read_Int32BE();
    const auto Name = Text_Read(4);
    const auto Size = Buffer_Read_Int32BE();
    Text_String Value;
    // Type 3 may have one byte or four. With any other size, or a type that isn't named here, the
    // value is skipped and stays empty, so no tag is written but the cursor still reaches the
    // children.
    if (Type == 4 || (Type == 3 && Size == 4))
        Value = Text_String::Number_Make(Buffer_Read_Int32BE());
    else if (Type == 3 && Size == 1)
        Value = Text_String::Number_Make(Buffer_Read_Int8());
    else if (Type == 1 || Type == 2 || (Type >= 6 && Type <= 8))
        Value = Buffer_Read_Text_Local(Size);
    else
        Buffer_Skip_Bytes(Size);
    if (!Span_Is_Healthy())
        return;

    const Text_String Own_Path = Path.empty() ? Name : Text_String(Path + u"/" + Name);
    // These tests hold back only the tag. The children are read in any case.
    if (!Value.empty() && Own_Path != u"Track/Comments/DataSize" && Own_Path != u"Track/Comments/MimeType" &&
        Tag_Is_Wanted())
        Stream_Tag_Set({Stream_Kind::General, 0}, Own_Path, Value);
    // Widened first, because a large count times 8 would wrap in 32 bits: 0x20000000 would skip
    // nothing.
    Buffer_Skip_Bytes(uint64_t{Children} * 8); // where they stand
    // The count comes from the file and may be far too high, so the end of the data stops the loop
    // as well.
    for (uint32_t Child = 0; Child < Children && Span_Left() && Span_Is_Healthy(); Child++)
        Metadata_Property(Own_Path, Depth + 1);
}
