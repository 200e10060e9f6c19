#pragma once

#include "KeruloLib/Framework/Element_Table.h"
#include "KeruloLib/Mpeg/Ts_Shared_State.h"

#include <optional>

/// Where a descriptor loop stands, and what it describes.
struct Mpeg_Descriptors_Context
{
    Ts_Shared_State* Shared_State = nullptr; ///< what the descriptors write to
    uint16_t Transport_Stream_Id = 0;        ///< of the entry in the network's or the event table
    uint16_t Section_Pid = 0;
    uint8_t Table_Id = 0;
    uint16_t Table_Id_Extension = 0;
    std::optional<uint16_t> Elementary_Pid; ///< when the loop belongs to an elementary stream
    std::optional<uint16_t> Program_Number; ///< ... to a program, service or virtual channel
    std::optional<uint16_t> Event_Id;       ///< ... to an event
};

/// One descriptor loop of the tables of a transport stream (ISO/IEC 13818-1, ETSI EN 300 468, ATSC A/65). It makes no
/// stream: what it reads goes to the shared state. The section parser feeds it a whole loop at once.
class File_Mpeg_Descriptors : public File__Analyze
{
public:
    explicit File_Mpeg_Descriptors(const Mpeg_Descriptors_Context& Loop_Context);

protected:
    void Span_Header_Read() override;
    void Span_Data_Read() override;

private:
    static const Element_Table<File_Mpeg_Descriptors> Descriptors;

    // ISO/IEC 13818-1
    void Video_Stream_Read();
    void Audio_Stream_Read();
    void Registration_Read();
    void Conditional_Access_Read();
    void Language_Read();
    void Copyright_Read();
    void Maximum_Bit_Rate_Read();
    void Mpeg4_Audio_Read();
    void Initial_Object_Read();
    void Flex_Mux_Read();
    void Avc_Video_Read();
    // ETSI EN 300 468
    void Network_Name_Read();
    void Service_List_Read();
    void Satellite_Delivery_Read();
    void Service_Read();
    void Short_Event_Read();
    void Component_Read();
    void Content_Read();
    void Teletext_Read();
    void Time_Offset_Read();
    void Subtitling_Read();
    void Multilingual_Name_Read();
    void Partial_Stream_Read();
    void Dvb_Ac3_Read();
    // ATSC A/65
    void Atsc_Ac3_Read();
    void Caption_Service_Read();
    void Channel_Name_Read();
    void Component_Name_Read();

    /// The PID whose program map entry the loop belongs to; null for other loops, and when the descriptor was too
    /// short.
    Ts_Pid_Record* Stream_Described();
    Ts_Program_Record& Program_Current() { return Context.Shared_State->Program_Get(Context.Table_Id_Extension); }
    /// The program, service or channel of a service table; null for other loops.
    Ts_Program_Record* Service_Described();
    /// The DVB event that the loop belongs to; null for other loops. Says that it changes.
    Ts_Event_Record* Event_Described();

    Text_String Language_Text_Read();
    Text_String Dvb_Text_Read(size_t Size);
    void Text_Stream_Describe(size_t Entry_Size, std::u16string_view Format);

    const Mpeg_Descriptors_Context Context;
};
