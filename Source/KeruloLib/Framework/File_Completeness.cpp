#include "KeruloLib/Framework/File_Completeness.h"

#include "KeruloLib/Framework/File__Streams.h"
#include "KeruloLib/Framework/Findings.h"

#include <algorithm>

namespace
{
constexpr auto Unknown = File__Base::Unknown;

/// It lies in another file, which couldn't be read. Of such a video its own field tells.
bool Lacks_Sound(const File__Streams& File)
{
    for (size_t Pos = 0; Pos < File.Stream_Count_Query(Stream_Kind::Audio); Pos++)
        if (File.Stream_Field_Get_Named({Stream_Kind::Audio, Pos}, Finding.Source_Info) == u"Missing")
            return true;
    return false;
}
}

void File_Completeness::Element_Begin(size_t Level, uint64_t Begin, uint64_t Size)
{
    Ends.resize(Level, Unknown);
    Ends.push_back(Size > Unknown - Begin ? Unknown : Begin + Size);
    if (!Level)
        Last_Is_Met = false;
}

void File_Completeness::Reach_Tell(uint64_t End)
{
    Reach = std::max(Reach, End);
}

bool File_Completeness::Is_Cut(uint64_t File_Size) const
{
    return Reach > File_Size ||
           std::ranges::any_of(Ends, [=](uint64_t End) { return End != Unknown && End > File_Size; });
}

bool File_Completeness::Is_Unfinished() const
{
    const bool Has_Size = !Ends.empty() && Ends.front() != Unknown;
    return !Has_Size && Last_Is_Due && !Last_Is_Met;
}

void File_Completeness::Tell(File__Streams& File, uint64_t File_Size) const
{
    if (!Part_Is_Lost && !Is_Cut(File_Size) && !Is_Unfinished() && !Lacks_Sound(File))
        return;
    bool Has_Streams = false;
    for (size_t Kind = Index_Of(Stream_Kind::General) + 1; Kind < Stream_Kind_Count; Kind++)
        Has_Streams |= File.Stream_Count_Query(Stream_Kind(Kind)) > 0;
    File.Stream_Field_Set_Named(
        {Stream_Kind::General, 0}, Finding.Read_Failure, Has_Streams ? Parts : All, Field_Write::Replace);
    File.Stream_Field_Flags_Set({Stream_Kind::General, 0}, Finding.Read_Failure, u"N NT");
}
