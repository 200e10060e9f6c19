#include "KeruloLib/Mpeg/File_Mpeg_Psi.h"

namespace
{
constexpr size_t Crc_Size = 4;
}

File_Mpeg_Psi::File_Mpeg_Psi() = default;
File_Mpeg_Psi::~File_Mpeg_Psi() = default;

void File_Mpeg_Psi::Span_Header_Read()
{
    if (!From_Transport_Stream)
    {
        Span_Length_Set(Span_Size);
        return;
    }

    const size_t pointer_field = Buffer_Read_Int8();
    Buffer_Skip_Bytes(pointer_field);
    Context.Table_Id = Buffer_Read_Int8();
    const auto Syntax_And_Length = Buffer_Read_Int16BE();
    if (!Span_Is_Healthy())
        return;
    Long_Form = (Syntax_And_Length & 0x8000) != 0;
    const size_t section_length = Syntax_And_Length & 0x0FFF;
    if (section_length < (Long_Form ? 8 : 4))
    {
        Parse_Reject();
        return;
    }
    Span_Length_Set(pointer_field + 4 + section_length);
}

void File_Mpeg_Psi::Span_Data_Read()
{
    if (Shared_State && Span_Left() >= Crc_Size)
    {
        if (!From_Transport_Stream)
        {
            const Span_Narrow Body(*this, Span_Left() - Crc_Size);
            Program_Stream_Map_Read();
        }
    }
    Section_Read = true;
    Parse_Finish();
}

void File_Mpeg_Psi::Program_Stream_Map_Read()
{
    Buffer_Skip_Bytes(1); // current_next_indicator, single_extension_stream_flag, program_stream_map_version
    if (!(Buffer_Read_Int8() & 1))
        Span_Mark_Broken();
    const size_t program_stream_info_length = Buffer_Read_Int16BE();
    Buffer_Skip_Bytes(program_stream_info_length);
    const size_t elementary_stream_map_length = Buffer_Read_Int16BE();
    const Span_Narrow Map(*this, std::min(elementary_stream_map_length, Span_Left()));
    while (Span_Left())
    {
        const auto stream_type = Buffer_Read_Int8();
        const auto elementary_stream_id = Buffer_Read_Int8();
        const size_t elementary_stream_info_length = Buffer_Read_Int16BE();
        Buffer_Skip_Bytes(elementary_stream_info_length);
        auto* const Stream = Shared_State->Pid_Find(elementary_stream_id);
        if (Span_Is_Healthy() && Stream)
            Stream->Stream_Type = stream_type;
    }
}
