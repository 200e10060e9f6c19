/*
 * Walks the nested descriptors that a container feeds, and finds out from them what one elementary
 * stream is. Each header gives a tag and a length; by the tag, the data either opens the
 * descriptors within it or is read for its fields. The decoder configuration sets Object_Type and
 * chooses Es_Parser, and the decoder specific data that follows is fed to that parser, so the
 * order of the two matters. Kind_Target, Is_3gpp and Es_Parser_Kept steer this and have to be set
 * before the data is fed.
 */
#include "KeruloLib/Riff_Mpeg4/File_Mpeg4_Descriptors.h"

#include "KeruloLib/Audio/Aac/File_Mpeg4_AudioSpecificConfig.h"
#include "KeruloLib/Framework/Nested_Analysis.h"

#include <algorithm>

namespace
{
constexpr auto Video = Stream_Kind::Video;
constexpr auto Audio = Stream_Kind::Audio;
constexpr auto Any = Stream_Kind::None;

constexpr uint8_t Object_Type_Mpeg4_Audio = 0x40;
constexpr size_t Descriptors_Limit = 64; ///< a stream has four
constexpr uint8_t Laced_Packets = 2; ///< some writers pack the headers of Vorbis as Matroska does: a count comes first

/// What an objectTypeIndication stands for.
struct Object_Type_Row
{
    uint8_t Type;
    Stream_Kind Kind; ///< None: whatever the stream is
    std::u16string_view Format;
    std::u16string_view Codec;
    std::u16string_view Parser = {};
    std::u16string_view Profile = {};
    std::u16string_view Version = {};
};

// Looked up by binary search, so a new row goes where its Type belongs. Fields left empty are not
// written, and a row without a parser only names the format.
constexpr Object_Type_Row Object_Types[] = {
    {0x01, Any, u"System", u"System"},
    {0x02, Any, u"System Core", u"System Core"},
    {0x08, Stream_Kind::Text, u"Streaming Text", {}},
    {0x20, Video, u"MPEG-4 Visual", u"MPEG-4V", u"Mpeg4v"},
    {0x21, Video, u"AVC", u"H264", u"Avc"},
    {0x40, Audio, u"AAC", u"AAC", u"Aac"},
    {0x60, Video, u"MPEG Video", u"MPEG-2V", u"Mpegv", u"Simple", u"Version 2"},
    {0x61, Video, u"MPEG Video", u"MPEG-2V", u"Mpegv", u"Main", u"Version 2"},
    {0x62, Video, u"MPEG Video", u"MPEG-2V", u"Mpegv", u"SNR", u"Version 2"},
    {0x63, Video, u"MPEG Video", u"MPEG-2V", u"Mpegv", u"Spatial", u"Version 2"},
    {0x64, Video, u"MPEG Video", u"MPEG-2V", u"Mpegv", u"High", u"Version 2"},
    {0x65, Video, u"MPEG Video", u"MPEG-2V", u"Mpegv", u"4:2:2", u"Version 2"},
    {0x66, Audio, u"AAC", u"AAC", u"Mpeg4_AudioSpecificConfig", u"Main"},
    {0x67, Audio, u"AAC", u"AAC", u"Mpeg4_AudioSpecificConfig", u"LC"},
    {0x68, Audio, u"AAC", u"AAC", u"Mpeg4_AudioSpecificConfig", u"SSR"},
    {0x69, Audio, u"MPEG Audio", u"MPEG-2A L3", u"Mpega", u"Layer 3", u"Version 2"},
    {0x6A, Video, u"MPEG Video", u"MPEG-1V", u"Mpegv", {}, u"Version 1"},
    {0x6B, Audio, u"MPEG Audio", u"MPEG-1A", u"Mpega", {}, u"Version 1"},
    {0x6C, Video, u"M-JPEG", u"M-JPEG", u"Mjpeg"},
    {0x6D, Video, u"PNG", u"PNG", u"Png"},
    {0x6E, Video, u"M-JPEG 2000", u"M-JPEG 2000", u"Mjpeg"},
    {0xA0, Audio, u"EVRC", u"EVRC"},
    {0xA1, Audio, u"SMV", u"SMV"},
    {0xA2, Any, u"3GPP2", u"MPEG-4V"},
    {0xA3, Video, u"VC-1", u"VC-1", u"Vc1"},
    {0xA4, Video, u"Dirac", u"Dirac", u"Dirac"},
    {0xA5, Audio, u"AC-3", u"AC3", u"Ac3"},
    {0xA6, Audio, u"E-AC-3", u"AC3+", u"Ac3"},
    {0xA9, Audio, u"DTS", u"DTS", u"Dts"},
    {0xAA, Audio, u"DTS", u"DTS-HD", u"Dts", u"HRA"},
    {0xAB, Audio, u"DTS", u"DTS-HD", u"Dts", u"MA"},
    {0xD1, Audio, u"EVRC", u"EVRC"},
    {0xD3, Audio, u"AC-3", u"AC3", u"Ac3"},
    {0xD4, Audio, u"DTS", u"DTS", u"Dts"},
    {0xDD, Any, u"Ogg", u"Ogg", u"Ogg_Sized"},
    {0xDE, Any, u"Ogg", u"Ogg", u"Ogg_Sized"},
    {0xE1, Audio, u"QCELP", u"QCELP"},
};
static_assert(std::ranges::is_sorted(Object_Types, {}, &Object_Type_Row::Type));

/// Speech codecs of telephones have but one sampling rate.
constexpr std::u16string_view Telephone_Formats[] = {u"EVRC", u"SMV", u"QCELP"};

const Object_Type_Row* Object_Type_Find(uint8_t Type)
{
    // The search stops at the first row that isn't smaller, so the type has to be compared again:
    // 0xA7 has no row and lands on that of 0xA9, and a type above 0xE1 lands on the end.
    const auto Row = std::ranges::lower_bound(Object_Types, Type, {}, &Object_Type_Row::Type);
    return Row != std::end(Object_Types) && Row->Type == Type ? &*Row : nullptr;
}
}

File_Mpeg4_Descriptors::File_Mpeg4_Descriptors()
{
    Payload_Whole = true;
}

File_Mpeg4_Descriptors::~File_Mpeg4_Descriptors() = default;

// The length is told in groups of seven bits, the highest first, and the top bit of a byte says
// that another follows. The bytes 0x81 0x00 give 1 << 7 | 0 = 128; with the tag and these two
// bytes the whole span is 131 long.
void File_Mpeg4_Descriptors::Span_Header_Read()
{
    const auto Tag = Buffer_Read_Int8();
    Span_Code_Set(Tag);
    if (!Tag)
    {
        Span_Length_Set(1); // padding
        return;
    }
    uint64_t Size = 0;
    uint8_t Byte = 0;
    do
    {
        Byte = Buffer_Read_Int8();
        // The limit keeps a long row of continued bytes from shifting the size out of its 64 bits
        // and making it small again.
        Size = std::min<uint64_t>(Size << 7 | (Byte & 0x7F), UINT32_MAX);
    } while (Byte & 0x80);
    Span_Length_Set(Span_Offset + Size);
}

void File_Mpeg4_Descriptors::Span_Data_Read()
{
    Parse_Accept();
    // The count is compared before it is raised: 64 descriptors are read, and the next one ends
    // the parsing.
    if (Descriptors_Read++ == Descriptors_Limit)
    {
        Parse_Finish();
        return;
    }
    // The fields are written to stream 0 of this kind, so it has to exist before a descriptor is
    // read.
    if (!Stream_Count_Query(Kind_Target))
        Stream_Create(Kind_Target);

    switch (Span_Code)
    {
    case 2:
    case 16:
        Object_Descriptor_Read();
        break;
    case 3:
        Es_Descriptor_Read();
        break;
    case 4:
        Decoder_Config_Read();
        break;
    case 5:
        Decoder_Specific_Read();
        break;
    default:
        break;
    }
}

void File_Mpeg4_Descriptors::Object_Descriptor_Read()
{
    // The upper ten bits are the identifier. With the URL bit a byte follows that tells the length
    // of the URL.
    const bool Has_Url = Buffer_Read_Int16BE() & 0x20;
    Buffer_Skip_Bytes(Has_Url ? Buffer_Read_Int8() : 5); // or the five profiles and levels
    if (Span_Is_Healthy())
        Span_Children_Enter();
}

// Each of the three flags announces an optional field, and they lie in the order of the tests; one
// skipped wrongly would shift the descriptors within.
void File_Mpeg4_Descriptors::Es_Descriptor_Read()
{
    const auto Identifier = Buffer_Read_Int16BE();
    const auto Flags = Buffer_Read_Int8();
    if (Flags & 0x80)
        Buffer_Skip_Bytes(2); // the stream it depends on
    if (Flags & 0x40)
        Buffer_Skip_Bytes(Buffer_Read_Int8()); // URL
    if (Flags & 0x20)
        Buffer_Skip_Bytes(2); // the stream with its clock
    if (!Span_Is_Healthy())
        return;
    Es_Identifier = Identifier;
    Span_Children_Enter();
}

// All values are read before one is used, so that a descriptor cut short leaves Object_Type, the
// parser and the fields as they were.
void File_Mpeg4_Descriptors::Decoder_Config_Read()
{
    const auto Type = Buffer_Read_Int8();
    Buffer_Skip_Bytes(1); // stream type
    const auto Buffer_Size = Buffer_Read_Int24BE();
    const auto Maximum = Buffer_Read_Int32BE();
    const auto Average = Buffer_Read_Int32BE();
    if (!Span_Is_Healthy())
        return;

    Object_Type = Type;
    Object_Type_Describe();
    // Three equal values of 4096 are taken as filled in without being measured, and no bit rate is
    // told.
    const bool Is_Placeholder = Buffer_Size == 4096 && Average == 4096 && Maximum == 4096;
    if (Average && !Is_Placeholder)
    {
        // Half a percent of difference still counts as constant: an average of 128000 reaches to
        // about 128640, so a maximum of 128500 gives CBR and one of 130000 gives VBR. A maximum
        // below the average, zero too, gives CBR.
        const bool Is_Constant = Average * 1.005 >= Maximum;
        Field_Set(Generic_Field::BitRate_Nominal, Average);
        Field_Set(Generic_Field::BitRate_Mode, Is_Constant ? u"CBR" : u"VBR");
        if (!Is_Constant)
            Field_Set(Generic_Field::BitRate_Maximum, Maximum);
    }
    Span_Children_Enter();
}

void File_Mpeg4_Descriptors::Object_Type_Describe()
{
    // An unknown type returns before a parser is made; without the reset, that of an earlier
    // configuration would read the data of this one.
    Es_Parser.reset();
    const auto Id = Text_String::Number_Make(Object_Type, 16);
    Field_Set(Generic_Field::CodecID, Id);
    Field_Set(Generic_Field::Codec_CC, Id);

    const auto* Row = Object_Type_Find(Object_Type);
    if (!Row)
        return;
    // The parser is made even where the kind of the row differs from that of the stream. Only the
    // descriptive fields are held back then, since they would name a video format in an audio
    // stream, for example.
    Es_Parser_Make(Row->Parser);
    if (Row->Kind != Any && Row->Kind != Kind_Target)
        return;
    for (const auto& [Field, Value] :
        {std::pair(Generic_Field::Format, Row->Format), {Generic_Field::Format_Version, Row->Version},
            {Generic_Field::Format_Profile, Row->Profile}, {Generic_Field::Codec, Row->Codec}})
        if (!Value.empty())
            Field_Set(Field, Value);
    if (std::ranges::count(Telephone_Formats, Row->Format))
    {
        Stream_Field_Set(Audio_SamplingRate, 8000);
        Stream_Field_Set(Audio_Channel_s_, 1);
    }
}

// MPEG-4 audio gets a parser for its configuration in place of the one from the table. Where the
// object type is zero and no parser exists, the kind of the stream decides which one is tried.
void File_Mpeg4_Descriptors::Decoder_Specific_Read()
{
    if (Object_Type == Object_Type_Mpeg4_Audio)
    {
        const auto Bytes = Buffer_Read_Span(Span_Left());
        Specific_Info.emplace(Bytes.begin(), Bytes.end());
        // The copy for Specific_Info has used up the span; going back to its start lets the parser
        // below read the same bytes.
        Span_Offset = 0;
        Audio_Config_Parser_Make();
    }
    else if (!Object_Type && !Es_Parser && Kind_Target == Audio)
        Audio_Config_Parser_Make();
    else if (!Object_Type && !Es_Parser && Kind_Target == Video)
        Es_Parser_Make(u"Mpeg4v");
    else if ((Object_Type == 0xDD || Object_Type == 0xDE) && Buffer_Peek_Int8() == Laced_Packets)
        Es_Parser_Make(u"Ogg_Laced");
    if (!Es_Parser)
        return;

    Subparser_Feed_Rest(Es_Parser.get());
    // A parser that is kept stays open for the container to go on with. For audio of type 0x40 it
    // can only read the configuration, so it is finished, merged and dropped even then.
    if (Es_Parser_Kept && (Kind_Target != Audio || Object_Type != Object_Type_Mpeg4_Audio))
        return;
    Es_Parser->Parse_Finish();
    Subparser_Stream_Merge(Es_Parser.get(), {Kind_Target, 0});
    Es_Parser.reset();
}

// Writes to the described stream and replaces what stood there, so that the last descriptor
// decides.
void File_Mpeg4_Descriptors::Field_Set(Generic_Field Field, const Field_Value& Value)
{
    Stream_Field_Set({Kind_Target, 0}, Field, Value, Field_Write::Replace);
}

// Leaves Es_Parser null when no parser comes of the name; the callers go on without one.
void File_Mpeg4_Descriptors::Es_Parser_Make(std::u16string_view Name)
{
    Es_Parser = Parser_Make(Name);
    if (!Es_Parser)
        return;
    Es_Parser->Payload_Whole = true;
    Es_Parser->Sync_Required = false;
    if (Name == u"Mpeg4v")
        Es_Parser->Frame_Count_Limit = 1;
    Subparser_Open(Es_Parser.get(), Input_Size);
}

// Made by its class and not by name, since the assumption about extensions is a member of that
// class. The brands of 3GPP turn it off.
void File_Mpeg4_Descriptors::Audio_Config_Parser_Make()
{
    auto Parser = std::make_unique<File_Mpeg4_AudioSpecificConfig>();
    Parser->Extensions_Assumed = !Is_3gpp;
    Subparser_Open(Parser.get(), Input_Size);
    Es_Parser = std::move(Parser);
}
