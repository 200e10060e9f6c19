/*
 * Reads a loop of descriptors out of a table section and stores what they say in the shared state.
 * Each descriptor is a tag, a length and its data; the tag selects the method that reads it. The
 * context given to the constructor tells which table, program and elementary stream the loop
 * belongs to, and Stream_Described and Service_Described turn it into the record to fill, or null.
 * Because both also test whether the span is healthy, the methods read their bytes first and ask
 * for the record afterwards. The Infos are keyed by field name, and the code for streams and menus
 * later copies them into fields.
 */
#include "KeruloLib/Mpeg/File_Mpeg_Descriptors.h"

#include "KeruloLib/Audio/Ac3_Tables.h"
#include "KeruloLib/Mpeg/Mpeg_Descriptor_Names.h"
#include "KeruloLib/Riff_Mpeg4/File_Mpeg4_Descriptors.h"
#include "KeruloLib/Video/Avc_Names.h"
#include "KeruloLib/Video/Mpegv_Names.h"

namespace
{
constexpr uint8_t Table_Conditional_Access = 0x01;
constexpr uint8_t Table_Program_Map = 0x02;

/// Tags from 64 on mean what the standard of the table says.
bool Tag_Belongs(uint8_t Table_Id, uint64_t Tag)
{
    // Tables up to 0x3F, such as the program map, may carry every tag, private ones included.
    // Others are held to their own range: tag 72 is read in table 0x42 but not in 0xC8, and tag 5
    // in neither.
    if (Table_Id >= 0x01 && Table_Id <= 0x3F)
        return true;
    if (Table_Id >= 0x40 && Table_Id <= 0x7F)
        return Tag >= 64 && Tag <= 124;
    return Table_Id >= 0xC0 && Table_Id <= 0xDF && Tag >= 129 && Tag <= 163;
}
}

// Tags 28 and 124 share a method, as both descriptors begin with the profile and level.
const Element_Table<File_Mpeg_Descriptors> File_Mpeg_Descriptors::Descriptors = {
    {2, &File_Mpeg_Descriptors::Video_Stream_Read},
    {3, &File_Mpeg_Descriptors::Audio_Stream_Read},
    {5, &File_Mpeg_Descriptors::Registration_Read},
    {9, &File_Mpeg_Descriptors::Conditional_Access_Read},
    {10, &File_Mpeg_Descriptors::Language_Read},
    {13, &File_Mpeg_Descriptors::Copyright_Read},
    {14, &File_Mpeg_Descriptors::Maximum_Bit_Rate_Read},
    {28, &File_Mpeg_Descriptors::Mpeg4_Audio_Read},
    {29, &File_Mpeg_Descriptors::Initial_Object_Read},
    {31, &File_Mpeg_Descriptors::Flex_Mux_Read},
    {40, &File_Mpeg_Descriptors::Avc_Video_Read},
    {64, &File_Mpeg_Descriptors::Network_Name_Read},
    {65, &File_Mpeg_Descriptors::Service_List_Read},
    {67, &File_Mpeg_Descriptors::Satellite_Delivery_Read},
    {72, &File_Mpeg_Descriptors::Service_Read},
    {77, &File_Mpeg_Descriptors::Short_Event_Read},
    {80, &File_Mpeg_Descriptors::Component_Read},
    {84, &File_Mpeg_Descriptors::Content_Read},
    {86, &File_Mpeg_Descriptors::Teletext_Read},
    {88, &File_Mpeg_Descriptors::Time_Offset_Read},
    {89, &File_Mpeg_Descriptors::Subtitling_Read},
    {93, &File_Mpeg_Descriptors::Multilingual_Name_Read},
    {99, &File_Mpeg_Descriptors::Partial_Stream_Read},
    {106, &File_Mpeg_Descriptors::Dvb_Ac3_Read},
    {122, &File_Mpeg_Descriptors::Dvb_Ac3_Read},
    {124, &File_Mpeg_Descriptors::Mpeg4_Audio_Read},
    {129, &File_Mpeg_Descriptors::Atsc_Ac3_Read},
    {134, &File_Mpeg_Descriptors::Caption_Service_Read},
    {160, &File_Mpeg_Descriptors::Channel_Name_Read},
    {163, &File_Mpeg_Descriptors::Component_Name_Read},
};

File_Mpeg_Descriptors::File_Mpeg_Descriptors(const Mpeg_Descriptors_Context& Loop_Context)
    : Context(Loop_Context)
{
    Payload_Whole = true;
}

void File_Mpeg_Descriptors::Span_Header_Read()
{
    const auto descriptor_tag = Buffer_Read_Int8();
    const size_t descriptor_length = Buffer_Read_Int8();
    if (descriptor_length > Span_Left())
    {
        Parse_Finish(); // nothing tells where the next one begins
        return;
    }
    Span_Code_Set(descriptor_tag);
    // The length byte counts neither itself nor the tag: a length of 4 makes a span of 6 bytes.
    Span_Length_Set(descriptor_length + 2);
}

void File_Mpeg_Descriptors::Span_Data_Read()
{
    // The methods use the shared state without testing it, so this check has to come before all of
    // them.
    if (Context.Shared_State && Tag_Belongs(Context.Table_Id, Span_Code))
        Descriptors.Read(*this);
}

// ---- What the loop describes

Ts_Pid_Record* File_Mpeg_Descriptors::Stream_Described()
{
    // In the loop of the program itself there is no elementary PID, so the result is null;
    // Registration_Read and Maximum_Bit_Rate_Read then write to the program instead.
    return Span_Is_Healthy() && Context.Table_Id == Table_Program_Map && Context.Elementary_Pid
               ? Context.Shared_State->Pid_Find(*Context.Elementary_Pid)
               : nullptr;
}

Ts_Program_Record* File_Mpeg_Descriptors::Service_Described()
{
    // The table id extension and the program number together name the program.
    return Span_Is_Healthy() && Context.Program_Number
               ? &Context.Shared_State->Program_Get(Context.Table_Id_Extension, *Context.Program_Number)
               : nullptr;
}

// ---- ISO/IEC 13818-1

void File_Mpeg_Descriptors::Video_Stream_Read()
{
    const auto Flags = Buffer_Read_Int8();
    const bool multiple_frame_rate_flag = Flags & 0x80;
    // The rate is a code of four bits: flags of 0x18 select entry 3.
    const auto Frame_Rate = Mpegv_Frame_Rates[Flags >> 3 & 0x0F];
    const bool MPEG_1_only_flag = Flags & 0x04;
    // With the MPEG-1 flag the descriptor has only one byte, so nothing more is read and fixed
    // values are used. The 0x40 below selects chroma entry 1 and leaves the extension bit clear.
    const uint8_t profile_and_level_indication = MPEG_1_only_flag ? 0x4A : Buffer_Read_Int8();
    const uint8_t Chroma_And_Extension = MPEG_1_only_flag ? 0x40 : Buffer_Read_Int8();
    auto* const Stream = Stream_Described();
    if (!Stream)
        return;
    // No single rate can be given when the stream may have several, or when an extension changes
    // the one that the code names.
    if (!multiple_frame_rate_flag && !(Chroma_And_Extension & 0x20) && Frame_Rate > 0)
        Stream->Infos[u"FrameRate"] = Text_String::Number_Make(Frame_Rate);
    Stream->Infos[u"Format_Version"] = MPEG_1_only_flag ? u"Version 1" : u"Version 2";
    Stream->Infos[u"Colorimetry"] = Mpegv_Chroma_Formats[Chroma_And_Extension >> 6];
    // Without a bit in the upper half there is no profile to name: 0x48 is written, 0x0A isn't.
    if (profile_and_level_indication & 0x70 || profile_and_level_indication & 0x80)
        Stream->Infos[u"Format_Profile"] = Stream->Infos[u"Codec_Profile"] =
            Mpegv_Profile_Level_Name(profile_and_level_indication);
}

void File_Mpeg_Descriptors::Audio_Stream_Read()
{
    const auto Flags = Buffer_Read_Int8();
    auto* const Stream = Stream_Described();
    if (!Stream)
        return;
    const bool Is_Mpeg1 = Flags & 0x40;
    // The layers count backwards, 3 being Layer 1. Flags of 0x60 give MPEG-1, entry 2 and a
    // constant rate, so the codec is "MPA1L2".
    const size_t layer = Flags >> 4 & 0x03;
    constexpr std::u16string_view Layer_Codes[] = {u"", u"L3", u"L2", u"L1"};
    constexpr std::u16string_view Layer_Names[] = {u"", u"Layer 3", u"Layer 2", u"Layer 1"};
    Stream->Infos[u"BitRate_Mode"] = Flags & 0x08 ? u"VBR" : u"CBR";
    Stream->Infos[u"Codec"] = Text_String(Is_Mpeg1 ? u"MPA1" : u"MPA2").append(Layer_Codes[layer]);
    Stream->Infos[u"Format"] = u"MPEG Audio";
    Stream->Infos[u"Format_Version"] = Is_Mpeg1 ? u"Version 1" : u"Version 2";
    Stream->Infos[u"Format_Profile"] = Layer_Names[layer];
}

void File_Mpeg_Descriptors::Registration_Read()
{
    const auto format_identifier = Buffer_Read_Int32BE();
    if (!Span_Is_Healthy() || Context.Table_Id != Table_Program_Map)
        return;
    auto* const Stream = Stream_Described();
    // The span and the table were tested above, so a missing stream is taken to mean the loop of
    // the program.
    if (!Stream)
    {
        Program_Current().Registration_Format = format_identifier;
        return;
    }
    // Compared before the value is stored, because program maps are repeated: otherwise the PID
    // would be added to the list each time. Streams 300 and 301 give "300 / 301" once.
    const bool Is_New = Stream->Registration_Format != format_identifier;
    Stream->Registration_Format = format_identifier;
    if (format_identifier != Element_Code("KLVA").Value || !Is_New)
        return;
    auto& Pids = Program_Current().Infos[u"KLVA_PID"];
    Pids += (Pids.empty() ? u"" : u" / ") + Text_String::Number_Make(*Context.Elementary_Pid);
}

void File_Mpeg_Descriptors::Conditional_Access_Read()
{
    Buffer_Skip_Bytes(2); // CA_system_ID
    // A PID has 13 bits and the three above it are reserved: 0xE123 means 0x0123.
    auto* const Access = Context.Shared_State->Pid_Find(Buffer_Read_Int16BE() & 0x1FFF);
    // Accepted are the conditional access table and the loop of an elementary stream; in the
    // program's own loop the descriptor is passed over.
    if (!Span_Is_Healthy() || !Access || (Context.Table_Id != Table_Conditional_Access && !Stream_Described()))
        return;
    // A PID whose payload is already known keeps its kind.
    if (Access->Payload_Kind == Ts_Payload::Unknown)
        Access->Payload_Kind = Ts_Payload::Sections;
}

void File_Mpeg_Descriptors::Language_Read()
{
    // Only the first language of the descriptor is read. An audio type of 0 is undefined and
    // leaves no field.
    const auto Language = Language_Text_Read();
    const auto audio_type = Buffer_Read_Int8();
    auto* const Stream = Stream_Described();
    if (!Stream)
        return;
    Stream->Infos[u"Language"] = Language;
    if (audio_type)
        Stream->Infos[u"Language_More"] = Mpeg_Audio_Type_Name(audio_type);
}

void File_Mpeg_Descriptors::Copyright_Read()
{
    const auto copyright_identifier = Buffer_Read_Int32BE();
    // Stored with the mux and not with a stream, so Streams_Populate brings it to the general
    // fields.
    if (copyright_identifier == Element_Code("MANZ").Value)
        Context.Shared_State->Mux_Current().Infos[u"Encoded_Library"] = Mpeg_Registration_Format(copyright_identifier);
}

void File_Mpeg_Descriptors::Maximum_Bit_Rate_Read()
{
    const uint32_t maximum_bitrate = Buffer_Read_Int24BE() & 0x3FFFFF; // in units of 50 bytes a second
    if (!Span_Is_Healthy() || Context.Table_Id != Table_Program_Map)
        return;
    // 50 bytes are 400 bits: a value of 50,000 gives 20,000,000 bits a second. Outside the loop of
    // a stream the limit holds for the whole program.
    auto* const Stream = Stream_Described();
    (Stream ? Stream->Infos : Program_Current().Infos)[u"BitRate_Maximum"] =
        Text_String::Number_Make(uint64_t{maximum_bitrate} * 400);
}

void File_Mpeg_Descriptors::Mpeg4_Audio_Read()
{
    const auto Profile_And_Level = Buffer_Read_Int8();
    if (auto* const Stream = Stream_Described())
        Stream->Infos[u"Format_Profile"] = Mpeg4_Audio_Profile_Level_Name(Profile_And_Level);
}

void File_Mpeg_Descriptors::Initial_Object_Read()
{
    Buffer_Skip_Bytes(2); // Scope_of_IOD_label, IOD_label
    File_Mpeg4_Descriptors Parser;
    Parser.Es_Parser_Kept = true;
    Subparser_Open(&Parser);
    Subparser_Feed_Rest(&Parser);
    Parser.Parse_Finish();
    // The local parser ends with this method, so the stream parser it made is moved out.
    // Stream_Populate looks it up by this identifier; a later descriptor with the same one
    // replaces it.
    Context.Shared_State->Mux_Current().Iod_Es[Parser.Es_Identifier] = std::move(Parser.Es_Parser);
}

void File_Mpeg_Descriptors::Flex_Mux_Read()
{
    while (Span_Left())
    {
        const auto ES_ID = Buffer_Read_Int16BE();
        // The minimum keeps the skip inside the descriptor when its last entry is cut off after
        // the ES_ID. Of several entries the last one remains.
        Buffer_Skip_Bytes(std::min<size_t>(1, Span_Left())); // FlexMuxChannel
        if (auto* const Stream = Stream_Described())
        {
            Stream->Fmc_Es_Id = ES_ID;
            Stream->Fmc_Es_Id_Known = true;
        }
    }
}

void File_Mpeg_Descriptors::Avc_Video_Read()
{
    const auto profile_idc = Buffer_Read_Int8();
    // This byte stands between profile and level, so without the skip it would be taken for the
    // level.
    Buffer_Skip_Bytes(1); // constraints
    const auto level_idc = Buffer_Read_Int8();
    auto* const Stream = Stream_Described();
    if (!Stream)
        return;
    Stream->Infos[u"Format"] = u"AVC";
    Stream->Infos[u"Format_Profile"] = Text_String(Avc_Profile_Name(profile_idc)) + u"@L" + Avc_Level_Name(level_idc);
}

// ---- ATSC A/65 and A/52

void File_Mpeg_Descriptors::Atsc_Ac3_Read()
{
    // Each code shares its byte with other bits: the bytes 0x08, 0x28 and 0x04 give the codes 0,
    // 10 and 2.
    const uint8_t sample_rate_code = Buffer_Read_Int8() >> 5;
    const uint8_t bit_rate_code = Buffer_Read_Int8() >> 2;
    const uint8_t num_channels = Buffer_Read_Int8() >> 1 & 0x0F;
    auto* const Stream = Stream_Described();
    if (!Stream)
        return;
    // The codes can reach 7, 63 and 15, so each is compared with the size of its table; one beyond
    // it leaves its field out.
    if (sample_rate_code < std::size(Ac3_SamplingRate) && Ac3_SamplingRate[sample_rate_code])
        Stream->Infos[u"SamplingRate"] = Text_String::Number_Make(Ac3_SamplingRate[sample_rate_code]);
    // From 32 on it is only an upper limit.
    if (bit_rate_code < std::size(Ac3_BitRate) && Ac3_BitRate[bit_rate_code])
        Stream->Infos[u"BitRate"] = Text_String::Number_Make(Ac3_BitRate[bit_rate_code] * 1000U);
    if (num_channels < std::size(Ac3_Channels))
        Stream->Infos[u"Channel(s)"] = Text_String::Number_Make(Ac3_Channels[num_channels]);
}

void File_Mpeg_Descriptors::Caption_Service_Read()
{
    // An entry has six bytes, three of them the language. The loop also stops at the end of the
    // data, whatever number was announced.
    const size_t number_of_services = Buffer_Read_Int8() & 0x1F;
    for (size_t Service = 0; Service < number_of_services && Span_Left(); Service++)
    {
        const Text_String Language = Buffer_Read_Text_Local(3);
        Buffer_Skip_Bytes(3); // its number, and how to show it
        // The first language given for a service stays.
        if (auto* const Stream = Stream_Described())
        {
            // The index is the place of the service in the descriptor, by which Captions_Merge
            // looks the language up later.
            if (Stream->Caption_Languages.size() <= Service)
                Stream->Caption_Languages.resize(Service + 1);
            if (Stream->Caption_Languages[Service].empty())
                Stream->Caption_Languages[Service] = Language;
        }
        const auto* const Section = Context.Shared_State->Pid_Find(Context.Section_Pid);
        // The same descriptor also stands in event tables; without an event the work is done here.
        // For events the table id extension names the source.
        if (!Span_Is_Healthy() || !Context.Event_Id || !Section)
            continue;
        auto& Source = Context.Shared_State->Atsc_Sources[Context.Table_Id_Extension];
        auto& Event_Language = Source.Blocks[Section->Atsc_Table_Type][*Context.Event_Id].Language;
        // An event holds one language, that of the first service that gives one.
        if (Event_Language.empty())
            Event_Language = Language;
    }
}

void File_Mpeg_Descriptors::Channel_Name_Read()
{
    const auto Name = Atsc_Text_Decode(Buffer_Read_Span(Span_Left()));
    const bool Is_Channel = Context.Table_Id == 0xC8 || Context.Table_Id == 0xC9 || Context.Table_Id == 0xDA;
    // Only the tables of virtual channels name a channel this way. The program is asked for last,
    // once there is a name to store.
    auto* const Channel = Is_Channel && Name && !Name->empty() ? Service_Described() : nullptr;
    if (Channel)
        Channel->Infos[u"ServiceName"] = *Name;
}

void File_Mpeg_Descriptors::Component_Name_Read()
{
    const auto Name = Atsc_Text_Decode(Buffer_Read_Span(Span_Left()));
    auto* const Stream = Stream_Described();
    // A text that can't be decoded or is empty leaves an earlier name in place.
    if (Stream && Name && !Name->empty())
        Stream->Infos[u"Name"] = *Name;
}
