#pragma once

#include "KeruloLib/Framework/File__Analyze.h"

/// The sample of a QuickTime timecode track: the number of the frame at which the timecode of another track starts.
class File_Mpeg4_TimeCode : public File__Analyze
{
public:
    // What the sample description says.
    double FrameRate = 0;                                 ///< 0: not known
    Stream_Kind StreamKind_Target = Stream_Kind::General; ///< whose delay it is; General: of all Video and Audio
    bool NegativeTimes = false;                           ///< the number has a sign
    bool DropFrame = false;

protected:
    void File_Header_Read() override;

private:
    int64_t Delay_Make(int64_t Frame) const;
};
