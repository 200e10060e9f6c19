#include "KeruloLib/Tag/Tag_Name.h"

#include "KeruloLib/Settings/Library_Settings.h"

bool Tag_Name_Is_Free(std::u16string_view Name)
{
    // The fields of tags follow those of the file.
    const auto Index = Library_Settings::Get().Field_Find(Stream_Kind::General, Name);
    return Index == Text_None || Index >= static_cast<size_t>(General_Album_ReplayGain_Gain);
}
