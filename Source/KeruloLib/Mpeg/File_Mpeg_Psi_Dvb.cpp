/*
 * Reads the DVB tables on networks, services, events and time. Descriptors are left to
 * Descriptors_Read, and the numbers of the stream, program or event they belong to are put into
 * the context before it is called. Events go to the program that Program_Get finds by stream and
 * service, and both the program and the shared state are marked as changed. The two time tables
 * share Utc_Time_Read with the events.
 */
#include "KeruloLib/Mpeg/File_Mpeg_Psi.h"
#include "KeruloLib/Mpeg/Mpeg_Descriptor_Names.h"

// The service information of DVB (ETSI EN 300 468).

void File_Mpeg_Psi::Nit_Read()
{
    Descriptors_Read();
    Buffer_Skip_Bytes(2); // transport_stream_loop_length
    if (!Span_Left())
        return;
    // The stream itself comes first.
    Context.Transport_Stream_Id = Buffer_Read_Int16BE();
    const auto original_network_id = Buffer_Read_Int16BE();
    Descriptors_Read();
    if (Span_Is_Healthy())
        Shared_State->Original_Network_Name = Dvb_Original_Network_Name(original_network_id);
}

void File_Mpeg_Psi::Sdt_Read()
{
    Buffer_Skip_Bytes(3); // original_network_id
    while (Span_Left())
    {
        // Five bytes of 0xFF can't be taken for a service, so the rest is passed over. They are
        // only peeked at, as an ordinary entry is still to be read from its start.
        if (Span_Left() >= 5 && Buffer_Peek_Int40BE() == 0xFFFFFFFFFF)
            return; // stuffing
        Context.Program_Number = Buffer_Read_Int16BE();
        Buffer_Skip_Bytes(1); // EIT_schedule_flag, EIT_present_following_flag
        Descriptors_Read();
    }
}

void File_Mpeg_Psi::Eit_Read()
{
    const auto service_id = Context.Table_Id_Extension;
    Context.Transport_Stream_Id = Buffer_Read_Int16BE();
    // The number in the section still has to be read to get past it, but is then replaced by that
    // of the stream being read.
    if (Context.Table_Id == 0x4E || (Context.Table_Id >= 0x50 && Context.Table_Id <= 0x5F))
        Context.Transport_Stream_Id = Shared_State->Transport_Stream_Id; // the tables of this stream
    Buffer_Skip_Bytes(4); // original_network_id, segment_last_section_number, last_table_id
    if (!Span_Is_Healthy())
        return;

    auto& Program = Shared_State->Program_Get(Context.Transport_Stream_Id, service_id);
    Program.Events_Changed = Shared_State->Dvb_Events_Changed = true;
    while (Span_Left())
    {
        const auto event_id = Buffer_Read_Int16BE();
        const auto start_time = Utc_Time_Read();
        const auto duration = Buffer_Read_Int24BE();
        if (!Span_Is_Healthy())
            return;
        // These three bits share their byte with the length of the descriptors, so the byte is
        // left for Descriptors_Read. 0x80 gives 4, "Running".
        const uint8_t running_status = Buffer_Peek_Int8() >> 5;
        Context.Event_Id = event_id;
        Descriptors_Read();
        if (!Span_Is_Healthy())
            return;
        // The table_id is part of the key, so the same event in two tables has two entries.
        auto& Event = Program.Events[Context.Table_Id][event_id];
        Event.Start_Time = start_time;
        Event.Duration = Bcd_Time_Text(duration);
        Event.Running_Status = Dvb_Running_Status_Name(running_status);
    }
}

void File_Mpeg_Psi::Tdt_Read()
{
    const auto Time = Utc_Time_Read();
    if (Span_Is_Healthy())
        Shared_State->Broadcast_Time_Set(Time);
}

void File_Mpeg_Psi::Tot_Read()
{
    const auto Time = Utc_Time_Read();
    Descriptors_Read();
    if (Span_Is_Healthy())
        Shared_State->Broadcast_Time_Set(Time);
}

void File_Mpeg_Psi::Sit_Read()
{
    Context.Table_Id_Extension = Shared_State->Transport_Stream_Id; // the table itself doesn't tell it
    Descriptors_Read();
    while (Span_Left())
    {
        Context.Program_Number = Buffer_Read_Int16BE();
        Descriptors_Read();
    }
}

Text_String File_Mpeg_Psi::Utc_Time_Read()
{
    // Read in two statements because C++ doesn't fix the order in which the operands of + are
    // evaluated, and the date comes first.
    const auto Date = Buffer_Read_Int16BE();
    const auto Time = Buffer_Read_Int24BE();
    return u"UTC " + Dvb_Date_Text(Date) + u" " + Bcd_Time_Text(Time);
}
