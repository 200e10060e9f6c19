/*
 * Reads the ATSC tables from the buffer field by field and files what they tell in Shared_State.
 * The master guide has to come first: it names the PID of each table, has that PID opened for
 * sections and notes its table_type there, which is where the readers of events and texts look it
 * up. Events and their texts meet in Atsc_Sources under source, table_type and event_id, in
 * whichever order they come. What is read goes to the shared state only once Span_Is_Healthy has
 * confirmed the read, so a table that is cut off leaves no half-read entry.
 */
#include "KeruloLib/Mpeg/File_Mpeg_Psi.h"
#include "KeruloLib/Mpeg/Mpeg_Descriptor_Names.h"

// Program and system information of ATSC (A/65).

namespace
{
constexpr uint32_t Gps_Epoch = 315'964'800; ///< 1980-01-06, in seconds since 1970
constexpr uint16_t Table_Type_Channel_Texts = 0x0004;
constexpr uint8_t Table_Id_Satellite_Channels = 0xDA;

/// Which table_id the tables of a table_type have.
struct Table_Type_Row
{
    uint16_t First;
    uint16_t Last;
    uint8_t Table_Id;
};
constexpr Table_Type_Row Table_Types[] = {
    {0x0000, 0x0000, 0xC8}, // terrestrial virtual channels
    {0x0002, 0x0002, 0xC9}, // cable virtual channels
    {Table_Type_Channel_Texts, Table_Type_Channel_Texts, 0xCC},
    {0x0100, 0x017F, 0xCB}, // events
    {0x0200, 0x027F, 0xCC}, // texts of events
    {0x0301, 0x03FF, 0xCA}, // ratings of a region
    {0x1000, 0x10FE, 0xD6}, // aggregate events
    {0x1600, 0x16FE, Table_Id_Satellite_Channels},
};
}

void File_Mpeg_Psi::Mgt_Read()
{
    if (Buffer_Read_Int8()) // protocol_version
        return;
    // The loops of this kind end at the count or at the end of the bytes, so a count that is too
    // high does no harm.
    for (unsigned tables_defined = Buffer_Read_Int16BE(); tables_defined && Span_Left(); tables_defined--)
    {
        const auto table_type = Buffer_Read_Int16BE();
        const uint16_t table_type_PID = Buffer_Read_Int16BE() & 0x1FFF;
        Buffer_Skip_Bytes(5); // table_type_version_number, number_bytes
        Descriptors_Read();
        auto* const Pid = Shared_State->Pid_Find(table_type_PID);
        if (!Span_Is_Healthy() || !Pid)
            return;

        // The ranges don't overlap, so one row at most fits. A table_type without a row asks for
        // no table, but is still noted for the PID below.
        for (const auto& Type : Table_Types)
            if (table_type >= Type.First && table_type <= Type.Last)
            {
                // Only a PID of which nothing is known yet is opened. One that already carries
                // something other than sections stays as it is, and no table is asked of it.
                if (Pid->Payload_Kind == Ts_Payload::Unknown)
                    Pid->Sections_Open();
                if (Pid->Payload_Kind == Ts_Payload::Sections)
                    Pid->Table_Want(Type.Table_Id);
            }
        // The texts of events are kept beside the events.
        Pid->Atsc_Table_Type = table_type & 0x0200 ? table_type - 0x0100 : table_type;
    }
    Descriptors_Read();
}

void File_Mpeg_Psi::Vct_Read()
{
    // The satellite table has the same fields in other sizes: 16 bytes of name instead of 14, 10
    // bytes of tuning data instead of 5, and a feed_id at the end.
    const bool Satellite = Context.Table_Id == Table_Id_Satellite_Channels;
    const auto Mux_Id = Context.Table_Id_Extension;
    Buffer_Skip_Bytes(1); // protocol_version
    for (unsigned num_channels = Buffer_Read_Int8(); num_channels && Span_Left(); num_channels--)
    {
        const auto short_name = Buffer_Read_Text_Utf16BE(Satellite ? 16 : 14);
        // Four reserved bits, then ten for each number: 0xF01C02 gives major 7 and minor 2, shown
        // as "7-2". With a minor number of 0 it is shown as "7" alone.
        const auto Channel_Number = Buffer_Read_Int24BE();
        const unsigned major_channel_number = Channel_Number >> 10 & 0x3FF;
        const unsigned minor_channel_number = Channel_Number & 0x3FF;
        Buffer_Skip_Bytes(Satellite ? 10 : 5); // how and where it is sent
        Buffer_Skip_Bytes(2);                  // channel_TSID
        const auto program_number = Buffer_Read_Int16BE();
        const uint8_t service_type = Buffer_Read_Int16BE() & 0x3F;
        const auto source_id = Buffer_Read_Int16BE();
        Buffer_Skip_Bytes(Satellite ? 1 : 0); // feed_id
        if (!Span_Is_Healthy())
            return;

        const auto Describe = [&](auto& Record) {
            Record.Infos[u"ServiceName"] = short_name;
            auto& Channel = Record.Infos[u"ServiceChannel"];
            Channel = Text_String::Number_Make(major_channel_number);
            if (minor_channel_number)
                Channel += u"-" + Text_String::Number_Make(minor_channel_number);
            Record.Infos[u"ServiceType"] = Atsc_Service_Type_Name(service_type);
            Record.Source_Id = source_id;
        };
        // Such a channel has no program to describe, so its name goes to the multiplex. Numbers
        // from 0x2000 to 0xFFFE get no record at all, though the descriptors are still read below
        // to reach the next channel.
        if (!minor_channel_number || program_number == 0xFFFF)
            Describe(Shared_State->Mux_Get(Mux_Id)); // analog or inactive
        else if (program_number < 0x2000)
            Describe(Shared_State->Program_Get(Mux_Id, program_number));

        Context.Program_Number = program_number;
        Descriptors_Read(10);
    }
    Descriptors_Read(10);
}

/// No field takes the names of the ratings: they are passed over, up to the descriptors.
void File_Mpeg_Psi::Rrt_Read()
{
    // The length byte is read before the skip starts, so an empty text takes just that one byte.
    const auto Text_Skip = [this] { Buffer_Skip_Bytes(Buffer_Read_Int8()); };
    Buffer_Skip_Bytes(1); // protocol_version
    Text_Skip();          // rating_region_name
    for (unsigned dimensions_defined = Buffer_Read_Int8(); dimensions_defined && Span_Left(); dimensions_defined--)
    {
        Text_Skip(); // dimension_name
        for (unsigned values_defined = Buffer_Read_Int8() & 0x0F; values_defined && Span_Left(); values_defined--)
        {
            Text_Skip(); // abbrev_rating_value
            Text_Skip(); // rating_value
        }
    }
    Descriptors_Read(10);
}

void File_Mpeg_Psi::Atsc_Eit_Read()
{
    Buffer_Skip_Bytes(1); // protocol_version
    Atsc_Events_Read();
}

/// The events of the source whose number stands in the context.
void File_Mpeg_Psi::Atsc_Events_Read()
{
    unsigned num_events = Buffer_Read_Int8();
    // The table_type that Mgt_Read noted for this PID tells to which block the events belong. If
    // the PID isn't known, they can't be filed.
    const auto* const Pid = Shared_State->Pid_Find(Section_Pid);
    if (!Span_Is_Healthy() || !Pid)
        return;
    auto& Source = Shared_State->Atsc_Sources[Context.Table_Id_Extension];
    // Set even when the list has no events.
    Source.Changed = Shared_State->Atsc_Events_Changed = true;
    for (; num_events && Span_Left(); num_events--)
    {
        const uint16_t event_id = Buffer_Read_Int16BE() & 0x3FFF;
        const auto start_time = Buffer_Read_Int32BE();
        const uint32_t length_in_seconds = Buffer_Read_Int24BE() & 0xFFFFF;
        const size_t title_length = Buffer_Read_Int8();
        const auto Title = Atsc_Text_Decode(Buffer_Read_Span(title_length));
        Context.Event_Id = event_id;
        Descriptors_Read();
        if (!Span_Is_Healthy())
            return;
        // The fields are set one by one and the entry isn't replaced, so that texts put there by
        // Ett_Read stay when the event is sent again.
        auto& Event = Source.Blocks[Pid->Atsc_Table_Type][event_id];
        Event.Start_Time = start_time;
        const auto Duration = Text_String::Duration_Make(uint64_t{length_in_seconds} * 1000);
        // Drops the fraction of a second, from the last dot on.
        Event.Duration = Duration.substr(0, Duration.rfind(u'.'));
        Event.Title = Title.value_or(Text_String());
    }
}

void File_Mpeg_Psi::Aeit_Read()
{
    // Goes on only if the upper byte of the extension is 0.
    if (Context.Table_Id_Extension >= 0x100)
        return;
    for (unsigned num_sources = Buffer_Read_Int8(); num_sources && Span_Left(); num_sources--)
    {
        // Atsc_Events_Read takes the source from the context, so each source has to be put there
        // before the call.
        Context.Table_Id_Extension = Buffer_Read_Int16BE();
        Atsc_Events_Read();
    }
}

void File_Mpeg_Psi::Ett_Read()
{
    Buffer_Skip_Bytes(1); // protocol_version
    const auto source_id = Buffer_Read_Int16BE();
    // The upper 14 bits are the number by which Atsc_Events_Read files the event: 0x0016 belongs
    // to event 5.
    const uint16_t event_id = Buffer_Read_Int16BE() >> 2;
    const auto Text = Atsc_Text_Decode(Buffer_Read_Span(Span_Left()));
    const auto* const Pid = Shared_State->Pid_Find(Section_Pid);
    if (!Span_Is_Healthy() || !Text || !Pid)
        return;
    auto& Source = Shared_State->Atsc_Sources[source_id];
    // These texts belong to the channel and not to an event, so they don't mark the events as
    // changed.
    if (Pid->Atsc_Table_Type == Table_Type_Channel_Texts)
    {
        Source.Channel_Texts[Context.Table_Id_Extension] = *Text;
        return;
    }
    // Mgt_Read has lowered the table_type of event texts by 0x0100: texts sent under 0x0203 go to
    // block 0x0103, where the events of that type are. The extension keeps several texts of one
    // event apart.
    Source.Blocks[Pid->Atsc_Table_Type][event_id].Texts[Context.Table_Id_Extension] = *Text;
    Source.Changed = Shared_State->Atsc_Events_Changed = true;
}

void File_Mpeg_Psi::Stt_Read()
{
    Buffer_Skip_Bytes(1); // protocol_version
    const auto system_time = Buffer_Read_Int32BE();
    const auto GPS_UTC_offset = Buffer_Read_Int8();
    // Both reserved bits have to be set, or the section is dropped before its time is used.
    if ((Buffer_Read_Int16BE() & 0x6000) != 0x6000) // reserved, in daylight_savings
        return;
    Descriptors_Feed(Span_Left());
    if (!Span_Is_Healthy())
        return;
    // GPS time has no leap seconds, so the offset is taken off: 1,000,000,000 with an offset of 18
    // becomes 1,315,964,782 seconds since 1970.
    Shared_State->Broadcast_Time_Set(Text_String::Date_Sec1970_Make(system_time - GPS_UTC_offset + Gps_Epoch));
    Shared_State->Gps_Utc_Offset = GPS_UTC_offset;
}
