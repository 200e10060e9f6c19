#include "KeruloLib/Riff_Mpeg4/File_Mpeg4_TimeCode.h"

void File_Mpeg4_TimeCode::File_Header_Read()
{
    if (Span_Left() != 4)
    {
        Parse_Reject();
        return;
    }
    const auto Value = Buffer_Read_Int32BE();
    const int64_t Frame = NegativeTimes ? static_cast<int32_t>(Value) : int64_t{Value};

    Parse_Accept();
    if (FrameRate != 0)
    {
        const auto Delay = Text_String::Number_Make(static_cast<double>(Frame * 1000) / FrameRate, 0);
        const bool Is_For_All = StreamKind_Target == Stream_Kind::General;
        for (const auto Kind : {Stream_Kind::Video, Stream_Kind::Audio, Stream_Kind::Text})
            if (Kind == StreamKind_Target || (Is_For_All && Kind != Stream_Kind::Text))
                Stream_Field_Set_Named(Stream_Create(Kind), u"Delay", Delay);
    }
    Parse_Finish();
}
