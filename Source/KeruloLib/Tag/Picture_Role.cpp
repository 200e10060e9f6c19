#include "KeruloLib/Tag/Picture_Role.h"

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
    return Role < std::size(Texts) ? Texts[Role] : std::u16string_view();
}
