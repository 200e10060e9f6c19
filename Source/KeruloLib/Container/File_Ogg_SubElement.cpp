/*
 * Recognises the codec of one logical Ogg stream by the first bytes of a packet and passes its
 * packets to a matching parser. The signature table decides the kind, the parser and any header to
 * be read here; packets that only describe other streams leave the codec open for the next one.
 * Later packets lose their type byte where the codec has one, and comments go to a parser of their
 * own. The kind and the granule's shift or rate, set while identifying, are what File_Ogg needs to
 * place the stream and compute its duration. The codec's fields are merged at the end.
 */
#include "KeruloLib/Container/File_Ogg_SubElement.h"

#include "KeruloLib/Audio/File_Speex.h"
#include "KeruloLib/Audio/File_Vorbis.h"
#include "KeruloLib/Audio/Lossless/File_Flac.h"
#include "KeruloLib/Framework/Nested_Analysis.h"
#include "KeruloLib/Misc/File_Subtitle_Streams.h"
#include "KeruloLib/Tag/File_VorbisCom.h"
#include "KeruloLib/Video/File_Dirac.h"
#include "KeruloLib/Video/File_Theora.h"

#include <algorithm>
#include <string_view>

using namespace std::string_view_literals;

namespace
{
// Gives every parser class a plain function of the same type, which the table can hold as a
// pointer.
template<class Parser>
std::unique_ptr<File__Analyze> Make()
{
    return std::make_unique<Parser>();
}
}

struct File_Ogg_SubElement::Signature_Row
{
    std::string_view Bytes;
    Stream_Kind Kind;
    // Later packets begin with a byte that tells headers, comments and data apart.
    bool With_Type;
    std::u16string_view Format; ///< of a stream without a parser
    std::unique_ptr<File__Analyze> (*Parser_Create)() = nullptr;
    // Runs after Parser_Create, with the offset at the start of the packet; a row may have both,
    // as Theora does.
    void (File_Ogg_SubElement::*Begin)() = nullptr;
};

// Codec_Identify takes the first row that matches and compares 8 bytes, so no signature may be
// longer. The suffix sv keeps the zeros inside a text, at which a plain C string would end. "\x7F"
// stands apart from "FLAC" because the F would be read as another hexadecimal digit.
const File_Ogg_SubElement::Signature_Row File_Ogg_SubElement::Signatures[] = {
    {"CELT    "sv, Stream_Kind::Audio, true, u"celt"},
    {"CMML\0\0\0\0"sv, Stream_Kind::Text, false, u"", Make<File_Cmml>},
    {"BBCD\0"sv, Stream_Kind::Video, false, u"", nullptr, &File_Ogg_SubElement::Dirac_Begin},
    {"\x7F"
     "FLAC"sv,
        Stream_Kind::Audio, false, u"", nullptr, &File_Ogg_SubElement::Flac_Begin},
    {"\x8BJNG\r\n\x1A\n"sv, Stream_Kind::Video, true, u"JNG"},
    {"\x80kate\0\0\0"sv, Stream_Kind::Text, true, u"", Make<File_Kate>},
    {"KW-DIRAC"sv, Stream_Kind::Video, false, u"", nullptr, &File_Ogg_SubElement::Dirac_Old_Begin},
    {"MggMIDI\0"sv, Stream_Kind::Audio, true, u"Midi"},
    {"\x8AMNG\r\n\x1A\n"sv, Stream_Kind::Video, true, u"MNG"},
    {"PCM     "sv, Stream_Kind::Audio, true, u"PCM"},
    {"\x89PNG\r\n\x1A\n"sv, Stream_Kind::Video, true, u"PNG"},
    {"Speex   "sv, Stream_Kind::Audio, false, u"", Make<File_Speex>},
    {"\x80theora"sv, Stream_Kind::Video, true, u"", Make<File_Theora>, &File_Ogg_SubElement::Theora_Begin},
    {"\1vorbis"sv, Stream_Kind::Audio, true, u"", Make<File_Vorbis>},
    {"YUV4MPEG"sv, Stream_Kind::Video, true, u"YUV"},
    {"\1video\0"sv, Stream_Kind::Video, true, u"", nullptr, &File_Ogg_SubElement::Ogm_Video_Begin},
    {"\1audio\0"sv, Stream_Kind::Audio, true, u"", nullptr, &File_Ogg_SubElement::Ogm_Audio_Begin},
    {"\1text\0\0"sv, Stream_Kind::Text, true, u"Subrip"},
    {"fLaC"sv, Stream_Kind::Audio, false, u"", nullptr, &File_Ogg_SubElement::Flac_Old_Begin},
    // What describes the other streams tells nothing itself.
    {"fishead\0"sv, Stream_Kind::None, true, u""},
    {"fisbone\0"sv, Stream_Kind::None, true, u""},
};

void File_Ogg_SubElement::Span_Data_Read()
{
    if (!Identified)
    {
        Codec_Identify();
        return;
    }
    if (!With_Type)
    {
        Packet_Hand_Over();
        return;
    }

    const auto Type = Buffer_Read_Int8();
    // Data types have the lowest bit clear, and three other bits tell how many bytes to pass: 0x88
    // passes 2, and 0x82 passes 2 + 4 = 6, which is the length of the name in a Theora header.
    if (!(Type & 0x01)) // data, behind its length
        Buffer_Skip_Bytes((Type & 0x80 ? 2 : 0) + (Type & 0x40 ? 1 : 0) + (Type & 0x02 ? 4 : 0));
    // Without the highest bit, Theora's comment type 0x81 and Vorbis's 3 both come to
    // Comment_Parse.
    switch (Type & 0x7F)
    {
    case 0:
    case 2:
    case 5:
    case 8:
        Packet_Hand_Over();
        break;
    case 1:
    case 3:
        Comment_Parse();
        break;
    default:
        Parse_Finish();
        break;
    }
}

void File_Ogg_SubElement::Codec_Identify()
{
    // Packets of four bytes are compared as if zeros followed.
    constexpr size_t Size_Shortest = 4;
    // Packets of other lengths below 8 match nothing and end the analysis.
    auto Begin = Buffer_Read_Bytes(std::min<size_t>(Span_Left(), 8));
    if (Begin.size() == Size_Shortest)
        Begin.resize(8);
    // Reading the signature moved the offset; it goes back so that the Begin methods can count
    // from the start of the packet.
    Span_Offset = 0;
    const auto* const Found =
        Begin.size() == 8
            ? std::ranges::find_if(Signatures, [&](const Signature_Row& Row) { return Begin.starts_with(Row.Bytes); })
            : std::end(Signatures);
    if (Found == std::end(Signatures))
    {
        Parse_Finish();
        return;
    }
    // Identified stays false, so each following packet of such a stream is looked up again and
    // passed over too.
    if (Found->Kind == Stream_Kind::None)
        return;

    Kind_Found = Found->Kind;
    With_Type = Found->With_Type;
    if (Found->Parser_Create)
        Codec_Open(Found->Parser_Create());
    if (Found->Begin)
        (this->*Found->Begin)();
    if (!Found->Format.empty())
    {
        // Without a parser, this name from the table is all that describes the stream.
        const auto Place = Stream_Create(Kind_Found);
        Stream_Field_Set(Place, Generic_Field::Format, Found->Format);
        Stream_Field_Set(Place, Generic_Field::Codec, Found->Format);
    }
    Span_Offset = 0;
    // Handed over before Identified is set, or a stream without a parser would finish here and its
    // comment packet would never be read.
    Packet_Hand_Over();
    Identified = true;
}

void File_Ogg_SubElement::Codec_Open(std::unique_ptr<File__Analyze> Parser)
{
    // The parser may be null, and the stream then has only what its header told.
    Codec_Parser = std::move(Parser);
    Subparser_Open(Codec_Parser.get(), Input_Size);
}

void File_Ogg_SubElement::Packet_Hand_Over()
{
    if (Codec_Parser)
        Subparser_Feed_Rest(Codec_Parser.get());
    // Nothing more is wanted once the parser is filled, or when there is none.
    if (Identified && (!Codec_Parser || Codec_Parser->Is_Filled()))
        Parse_Finish();
}

void File_Ogg_SubElement::Comment_Parse()
{
    // The test for "kate" looks at eight bytes, though the other names take only six.
    if (Span_Left() < 8)
        return;
    Buffer_Skip_Bytes(Buffer_Peek_Int64BE() == 0x6B61746500000000 ? 8 : 6); // "kate", or "vorbis" and "theora"
    // This parser lives only in this call, so it must be finished and merged before the end.
    File_VorbisCom Comments;
    Comments.Kind_Track = Kind_Found;
    Comments.Kind_Counts = Multiple_Streams ? Kind_Found : Stream_Kind::General;
    // Tags describe the whole file, except where File_Ogg reads packets behind their sizes; there
    // they go to the track.
    Comments.Kind_Tags = Tags_To_Stream ? Kind_Found : Stream_Kind::General;
    Subparser_Open(&Comments);
    Subparser_Feed_Rest(&Comments);
    Comments.Parse_Finish();
    for (const auto Kind : {Stream_Kind::General, Kind_Found, Stream_Kind::Menu})
        Subparser_Stream_Merge(&Comments, {Kind, 0});
    // The comments may come before the codec's parser has all it needs, and then the stream stays
    // open.
    if (!Codec_Parser || Codec_Parser->Is_Finished())
        Parse_Finish();
}

void File_Ogg_SubElement::Codec_Merge()
{
    if (!Codec_Parser)
        return;
    Subparser_Populate(Codec_Parser.get());
    for (const auto Kind : {Stream_Kind::General, Stream_Kind::Video, Stream_Kind::Audio, Stream_Kind::Text,
             Stream_Kind::Image, Stream_Kind::Menu})
    {
        const bool Is_Named = Kind == Stream_Kind::Video || Kind == Stream_Kind::Audio;
        const auto Codec = Generic_Field_Index(Kind, Generic_Field::Codec);
        // A codec name set from the stream's own header is kept aside, since the merge may replace
        // it, and is put back afterwards. The count is tested first because there may be no stream
        // to read from.
        const Text_String Known = Is_Named && Stream_Count_Query(Kind) ? Stream_Field_Get(0, Codec) : Text_String();
        Subparser_Stream_Merge(Codec_Parser.get(), {Kind, 0});
        if (Kind == Stream_Kind::General)
            Stream_Field_Erase(0, General_OverallBitRate); // of the sound alone
        if (!Known.empty())
            Stream_Field_Set(0, Codec, Known, Field_Write::Replace);
    }
}

void File_Ogg_SubElement::Streams_Conclude()
{
    // Finished first, so that the merge also gets the fields a parser sets only at its end.
    if (Codec_Parser)
        Codec_Parser->Parse_Finish();
    Codec_Merge();
}

// ---- Codecs

void File_Ogg_SubElement::Dirac_Begin()
{
    auto Parser = std::make_unique<File_Dirac>();
    Parser->Ignore_End_Of_Sequence = true;
    Codec_Open(std::move(Parser));
}

void File_Ogg_SubElement::Dirac_Old_Begin()
{
    Dirac_Begin();
    Stream_Field_Set(Video_CodecID, u"KW-DIRAC", Field_Write::Replace); // once there is a stream
}

void File_Ogg_SubElement::Flac_Begin()
{
    auto Parser = std::make_unique<File_Flac>();
    // In this mapping a prefix with the signature stands before the usual start of FLAC data. It
    // must be told before the parser is opened.
    Parser->Ogg_Mapping_Prefix = true;
    Codec_Open(std::move(Parser));
}

void File_Ogg_SubElement::Flac_Old_Begin()
{
    Codec_Open(std::make_unique<File_Flac>());
    Stream_Create(Stream_Kind::Audio);
    Stream_Field_Set(Audio_Format, u"FLAC");
    Stream_Field_Set(Audio_Codec, u"FLAC");
    Stream_Field_Set(Audio_MuxingMode, u"pre-FLAC 1.1.1");
}

void File_Ogg_SubElement::Theora_Begin()
{
    constexpr size_t Shift_Offset = 40; // with the quality before it
    Buffer_Skip_Bytes(Shift_Offset);
    // The 16 bits hold 6 of quality, 5 of shift and 5 of other things: 0x00C0 shifted right by 5
    // gives 6. This is the shift by which File_Ogg splits granules into key frames and later
    // frames.
    Granule_Shift = Buffer_Read_Int16BE() >> 5 & 0x1F;
}

// Headers that programs for AVI files wrote.

void File_Ogg_SubElement::Ogm_Video_Begin()
{
    Buffer_Skip_Bytes(9);
    const auto Code = Text_String::FourCC_Make(Buffer_Read_Int32BE());
    Buffer_Skip_Bytes(4);
    const auto Time_Unit = Buffer_Read_Int64LE(); // of a frame, in 100 ns
    Buffer_Skip_Bytes(20);
    const auto Width = Buffer_Read_Int32LE();
    const auto Height = Buffer_Read_Int32LE();

    Stream_Create(Stream_Kind::Video);
    Codec_Id_Fill(Code, {Stream_Kind::Video, 0}, CodecID_Family::Riff);
    Stream_Field_Set(Video_Codec, Code);
    // A unit of 400,000 gives 25 frames a second; with zero the rate is left unset.
    if (Time_Unit)
        Stream_Field_Set(Video_FrameRate, 10'000'000 / static_cast<double>(Time_Unit));
    Stream_Field_Set(Video_Width, Width);
    Stream_Field_Set(Video_Height, Height);
    const auto& Format =
        Library_Settings::Get().CodecID_Table_Lookup(Stream_Kind::Video, CodecID_Family::Riff, Code, 1);
    // Other codecs are described by this header alone and get no parser.
    if (Format != u"MPEG-4 Visual")
        return;
    auto Parser = Parser_Make(u"Mpeg4v");
    if (Parser)
        Parser->Payload_Whole = true;
    Codec_Open(std::move(Parser));
}

void File_Ogg_SubElement::Ogm_Audio_Begin()
{
    Buffer_Skip_Bytes(9);
    auto Code = Text_String::FourCC_Make(Buffer_Read_Int32BE());
    Buffer_Skip_Bytes(12);
    const auto Sampling_Rate = Buffer_Read_Int64LE();
    Buffer_Skip_Bytes(12);
    const auto Channels = Buffer_Read_Int16LE();
    Buffer_Skip_Bytes(2);
    const uint64_t Bytes_Per_Second = Buffer_Read_Int32LE();

    const bool Is_Ac3 = Code == u"2000";
    // The code is a WAVE format tag written as four digits, and the tables are asked without
    // leading zeros: "0055" becomes "55". "2000" has none and stays whole.
    Code.Left_Strip(u'0');
    Stream_Create(Stream_Kind::Audio);
    Codec_Id_Fill(Code, {Stream_Kind::Audio, 0}, CodecID_Family::Riff);
    Stream_Field_Set(Audio_Codec, Code);
    // Bytes become bits: 16,000 gives 128,000. Zero and values with the highest bit set are not
    // taken as a rate.
    if (Bytes_Per_Second && Bytes_Per_Second < 0x80000000)
        Stream_Field_Set(Audio_BitRate, Bytes_Per_Second * 8);
    Stream_Field_Set(Audio_Channel_s_, Channels == 5 ? 6 : Channels);
    Stream_Field_Set(Audio_SamplingRate, Sampling_Rate);
    // File_Ogg divides the granules of this stream by this rate to get its duration.
    Granule_Rate = Sampling_Rate;

    std::unique_ptr<File__Analyze> Parser;
    if (Library_Settings::Get().Codec_Table_Lookup(Code, 4).starts_with(u"MPEG-"))
        Parser = Parser_Make(u"Mpega");
    else if (Is_Ac3)
        Parser = Parser_Make(u"Ac3");
    // Set before the parser is opened below; for other codecs the limit stays as the parser has
    // it.
    if (Parser && Is_Ac3)
        Parser->Frame_Count_Limit = 2;
    Codec_Open(std::move(Parser));
}
