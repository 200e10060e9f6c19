/*
 * Reads the bodies of DVB descriptors and stores what they say as text in the shared state: about
 * the network, a transport stream, a service, an event, an elementary stream or the time zones.
 * Handlers read their fields first and write afterwards, once the span has proved healthy or
 * Stream_Described, Service_Described or Event_Described has returned a record. The loop's Context
 * picks that record, so a descriptor that needs one has no effect in a loop of another kind.
 */
#include "KeruloLib/Mpeg/File_Mpeg_Descriptors.h"
#include "KeruloLib/Mpeg/Mpeg_Descriptor_Names.h"

// The descriptors of DVB (ETSI EN 300 468).

namespace
{
constexpr uint8_t Table_Selection_Information = 0x7F;

// The separator goes in only when the list already has text, so an empty first item leaves no
// separator at the front.
void Item_Append(Text_String& List, std::u16string_view Separator, std::u16string_view Item)
{
    if (!List.empty())
        List += Separator;
    List += Item;
}
}

Text_String File_Mpeg_Descriptors::Language_Text_Read()
{
    return Mpeg_Language_Text(Buffer_Read_Int24BE());
}

Text_String File_Mpeg_Descriptors::Dvb_Text_Read(size_t Size)
{
    return Dvb_Text_Decode(Buffer_Read_Bytes(Size));
}

// The event's service is named by the transport stream ID and the table ID extension. Records are
// kept by table ID first, so an event listed in both 0x4E and 0x50 has two. The change flags are
// set here, before the caller writes, so call this only when there is something to store.
Ts_Event_Record* File_Mpeg_Descriptors::Event_Described()
{
    const bool Is_Event = Context.Table_Id >= 0x4E && Context.Table_Id <= 0x6F && Context.Event_Id;
    if (!Span_Is_Healthy() || !Is_Event)
        return nullptr;
    auto& Program = Context.Shared_State->Program_Get(Context.Transport_Stream_Id, Context.Table_Id_Extension);
    Program.Events_Changed = Context.Shared_State->Dvb_Events_Changed = true;
    return &Program.Events[Context.Table_Id][*Context.Event_Id];
}

void File_Mpeg_Descriptors::Network_Name_Read()
{
    const auto Name = Dvb_Text_Read(Span_Left());
    if (Span_Is_Healthy())
        Context.Shared_State->Network_Name = Name;
}

void File_Mpeg_Descriptors::Service_List_Read()
{
    while (Span_Left())
    {
        const auto service_id = Buffer_Read_Int16BE();
        const auto service_type = Buffer_Read_Int8();
        // Entries are stored one at a time, so those before a truncated entry are kept.
        if (Span_Is_Healthy())
            Context.Shared_State->Program_Get(Context.Transport_Stream_Id, service_id).Infos[u"ServiceType"] =
                Dvb_Service_Type_Name(service_type);
    }
}

void File_Mpeg_Descriptors::Satellite_Delivery_Read()
{
    const auto frequency = Buffer_Read_Int32BE();
    const auto orbital_position = Buffer_Read_Int16BE();
    const bool west_east_flag = Buffer_Read_Int8() & 0x80;
    Buffer_Skip_Bytes(4); // symbol_rate, FEC_inner
    // All 11 bytes have been read or skipped by now, so a descriptor that is too short changes
    // neither field.
    if (!Span_Is_Healthy())
        return;
    auto& Infos = Context.Shared_State->Mux_Get(Context.Transport_Stream_Id).Infos;
    Infos[u"Frequency"] = Bcd_Frequency_Text(frequency);
    Infos[u"OrbitalPosition"] = Bcd_Orbital_Position_Text(orbital_position) + (west_east_flag ? u"E" : u"W");
}

void File_Mpeg_Descriptors::Service_Read()
{
    const auto service_type = Buffer_Read_Int8();
    // The length byte in the argument is consumed before the text it measures. Provider and name
    // must stay separate statements in this order, which is their order in the descriptor.
    const auto Provider = Dvb_Text_Read(Buffer_Read_Int8());
    const auto Name = Dvb_Text_Read(Buffer_Read_Int8());
    auto* const Service = Service_Described();
    if (!Service)
        return;
    Service->Infos[u"ServiceName"] = Name;
    Service->Infos[u"ServiceProvider"] = Provider;
    Service->Infos[u"ServiceType"] = Dvb_Service_Type_Name(service_type);
}

void File_Mpeg_Descriptors::Short_Event_Read()
{
    const auto Language = Language_Text_Read();
    const auto Name = Dvb_Text_Read(Buffer_Read_Int8());
    const auto Text = Dvb_Text_Read(Buffer_Read_Int8());
    // Asked for after the last read, so that a truncated descriptor gives null and leaves the
    // event and its change flags alone.
    auto* const Event = Event_Described();
    if (!Event)
        return;
    Event->Name = Language + u":" + Name;
    Event->Text = Language + u":" + Text;
}

void File_Mpeg_Descriptors::Component_Read()
{
    Buffer_Skip_Bytes(3); // stream_content, component_type, component_tag
    const auto Language = Language_Text_Read();
    if (auto* const Stream = Stream_Described())
        Stream->Infos[u"Language"] = Language;
}

void File_Mpeg_Descriptors::Content_Read()
{
    Text_String Content;
    // Entries have two bytes; a single byte left at the end is ignored.
    while (Span_Left() >= 2)
    {
        const auto content_nibbles = Buffer_Read_Int8();
        Buffer_Skip_Bytes(1); // user_byte
        // The high nibble is the main genre and the low one its subdivision: 0x14 gives 1 and 4.
        Item_Append(Content, u", ", Dvb_Content_Genre(content_nibbles >> 4, content_nibbles & 0x0F));
    }
    // Without any genre Event_Described isn't even called, since it would flag a change.
    if (auto* const Event = Content.empty() ? nullptr : Event_Described())
        Event->Content = Content;
}

void File_Mpeg_Descriptors::Teletext_Read()
{
    Text_Stream_Describe(5, u"Teletext");
}

void File_Mpeg_Descriptors::Subtitling_Read()
{
    Text_Stream_Describe(8, u"DVB Subtitles");
}

/// A list of languages, each followed by where its pages are.
void File_Mpeg_Descriptors::Text_Stream_Describe(size_t Entry_Size, std::u16string_view Format)
{
    Text_String Languages;
    while (Span_Left())
    {
        Item_Append(Languages, u" / ", Language_Text_Read());
        // The language took 3 bytes of the entry: 2 are left for teletext and 5 for subtitles. An
        // Entry_Size below 3 would wrap around.
        Buffer_Skip_Bytes(Entry_Size - 3);
    }
    auto* const Stream = Stream_Described();
    if (!Stream)
        return;
    Stream->Kind = Stream_Kind::Text;
    Stream->Infos[u"Language"] = Languages;
    Stream->Infos[u"Format"] = Stream->Infos[u"Codec"] = Format;
}

void File_Mpeg_Descriptors::Time_Offset_Read()
{
    while (Span_Left())
    {
        auto Country = Text_String::ThreeCC_Make(Buffer_Read_Int24BE());
        const auto Region = Buffer_Read_Int8();
        const uint32_t local_time_offset = Buffer_Read_Int16BE();
        Buffer_Skip_Bytes(7); // time_of_change, next_time_offset
        if (!Span_Is_Healthy())
            return;
        // The upper six bits are the region and the lowest bit is the sign: 0x05 is region 1 with
        // a negative offset. Region 0 adds nothing to the country.
        if (Region >> 2)
            Country += u" (" + Text_String::Number_Make(Region >> 2) + u")";
        // The offset has hours and minutes only; the shift appends zero seconds, so 0x0130 becomes
        // 0x013000.
        Context.Shared_State->Time_Zones[Country] = (Region & 1 ? u"-" : u"+") + Bcd_Time_Text(local_time_offset << 8);
    }
}

void File_Mpeg_Descriptors::Multilingual_Name_Read()
{
    Text_String Providers;
    Text_String Names;
    while (Span_Left())
    {
        const auto Language = Language_Text_Read();
        const auto Provider = Dvb_Text_Read(Buffer_Read_Int8());
        const auto Name = Dvb_Text_Read(Buffer_Read_Int8());
        // Unlike the service list, one truncated entry discards the whole descriptor, because both
        // lists are stored only after the loop.
        if (!Span_Is_Healthy())
            return;
        Item_Append(Providers, u" - ", Language + u":" + Provider);
        Item_Append(Names, u" - ", Language + u":" + Name);
    }
    // An empty descriptor must not replace names that are already known.
    auto* const Service = Names.empty() ? nullptr : Service_Described();
    if (!Service)
        return;
    Service->Infos[u"ServiceProvider"] = Providers;
    Service->Infos[u"ServiceName"] = Names;
}

void File_Mpeg_Descriptors::Partial_Stream_Read()
{
    const uint32_t peak_rate = Buffer_Read_Int24BE() & 0x3FFFFF; // in units of 400 bit/s
    if (!Span_Is_Healthy())
        return;
    // A peak rate of 25000 gives 10000000 bit/s.
    const auto Rate = Text_String::Number_Make(uint64_t{peak_rate} * 400);
    if (auto* const Stream = Stream_Described())
        Stream->Infos[u"OverallBitRate_Maximum"] = Rate;
    else if (Context.Table_Id == Table_Selection_Information)
        Context.Shared_State->Mux_Current().Infos[u"OverallBitRate_Maximum"] = Rate;
}

/// AC-3 and E-AC-3: what follows the component type differs, and tells nothing of interest.
void File_Mpeg_Descriptors::Dvb_Ac3_Read()
{
    const bool component_type_flag = Buffer_Read_Int8() & 0x80;
    // Without the flag there is no such byte. The 0 then selects AC-3 below, and the channels stay
    // unset.
    const uint8_t component_type = component_type_flag ? Buffer_Read_Int8() : 0;
    auto* const Stream = Stream_Described();
    if (!Stream)
        return;
    if (component_type_flag)
        Stream->Infos[u"Channel(s)"] = Dvb_Ac3_Channel_Text(component_type & 0x07);
    Stream->Kind = Stream_Kind::Audio;
    // The top bit tells the formats apart and the low three bits give the channels: 0x42 is AC-3
    // with channel value 2, 0x84 is E-AC-3 with 4.
    Stream->Infos[u"Format"] = component_type & 0x80 ? u"E-AC-3" : u"AC-3";
    Stream->Infos[u"Codec"] = u"AC3+";
}
