/*
 * Names the role numbers of attached pictures and stores a picture as Base64 text in the General
 * stream.
 */
#include "KeruloLib/Tag/Picture_Role.h"

#include "KeruloLib/Framework/File__Analyze.h"
#include "TobalLib/Base64_Url.h"

#include <iterator>

std::u16string_view Picture_Role_Text(uint8_t Role)
{
    static constexpr std::u16string_view Texts[] = {
        u"",
        u"File icon",
        u"File icon",
        u"Cover (front)",
        u"Cover (back)",
        u"Leaflet page",
        u"Media",
        u"Performer",
        u"Performer",
        u"Conductor",
        u"Performer",
        u"Composer",
        u"Lyricist",
        u"Recording Location",
        u"During recording",
        u"During performance",
        u"Screen capture",
        u"",
        u"Illustration",
        u"Performer logo",
        u"Publisher logo",
    };
    // The number is the index: 3 gives "Cover (front)", 17 is an empty entry, and 21 or more lies
    // past the table and gives empty text too.
    return Role < std::size(Texts) ? Texts[Role] : std::u16string_view();
}

void Cover_Data_Set(File__Analyze& Parser, std::span<const uint8_t> Picture)
{
    // The limit is compared with what is stored before this picture.
    if (!Picture.empty() && Parser.Stream_Field_Get(0, General_Cover_Data).size() <= File__Analyze::Appended_Limit)
        Parser.Stream_Field_Set(0, General_Cover_Data,
            Text_String::Utf8_Make(Base64_Encode({reinterpret_cast<const char*>(Picture.data()), Picture.size()})));
}
