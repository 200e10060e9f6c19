#include "KeruloLib/Riff_Mpeg4/File_Mpeg4_TimeCode.h"

#include <cmath>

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
        const auto Delay = Delay_Make(Frame);
        const bool Is_For_All = StreamKind_Target == Stream_Kind::General;
        for (const auto Kind : {Stream_Kind::Video, Stream_Kind::Audio, Stream_Kind::Text})
            if (Kind == StreamKind_Target || (Is_For_All && Kind != Stream_Kind::Text))
                Stream_Field_Set_Named(Stream_Create(Kind), u"Delay", Delay);
    }
    Parse_Finish();
}

/// The timecode of a frame in milliseconds. Its seconds have a whole number of frames, whatever the real rate.
int64_t File_Mpeg4_TimeCode::Delay_Make(int64_t Frame) const
{
    const auto Second_Frames = std::max<int64_t>(std::llround(FrameRate), 1);
    auto Number = std::abs(Frame);
    if (DropFrame && Second_Frames % 30 == 0)
    {
        // Two numbers of 30 are left out a minute, but for every tenth (SMPTE 12M).
        const auto Dropped = Second_Frames / 15;
        const auto Minute_Frames = Second_Frames * 60 - Dropped;
        const auto Tenth_Frames = Minute_Frames * 10 + Dropped;
        const auto Minutes = std::max<int64_t>(Number % Tenth_Frames - Dropped, 0) / Minute_Frames;
        Number += (Number / Tenth_Frames * 9 + Minutes) * Dropped;
    }
    const auto Rest = static_cast<double>(Number % Second_Frames);
    const auto Delay = Number / Second_Frames * 1000 + static_cast<int64_t>(Rest * 1000 / FrameRate);
    return Frame < 0 ? -Delay : Delay;
}
