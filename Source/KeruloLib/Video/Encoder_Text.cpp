/*
 * Looks for four bytes in a row that could begin a text, the first under a stricter test than the
 * others, and takes what follows up to the first byte that isn't text.
 */
#include "KeruloLib/Video/Encoder_Text.h"

#include <algorithm>

Encoder_Text Encoder_Text_Find(std::span<const uint8_t> Bytes)
{
    const auto Is_First = [](uint8_t Byte) {
        return Byte == 0x22 || Byte == 0x27 || Byte == 0x28 || (Byte >= 0x30 && Byte <= 0x3F) ||
               (Byte >= 0x41 && Byte <= 0x7D);
    };
    const auto Is_Second = [&](uint8_t Byte) { return Is_First(Byte) || Byte == 0x20 || Byte == 0x29; };
    const auto Is_Text = [](uint8_t Byte) {
        return Byte == 0x0D || Byte == 0x0A || (Byte >= 0x20 && Byte <= 0x7D && Byte != 0x40);
    };

    auto Begin = Bytes.begin();
    while (Bytes.end() - Begin >= 4 && !(Is_First(Begin[0]) && std::all_of(Begin + 1, Begin + 4, Is_Second)))
        ++Begin;
    // With fewer than four bytes left no beginning was found, and Rest comes back empty as well as
    // Text.
    if (Bytes.end() - Begin < 4)
        return {};
    const auto End = std::find_if_not(Begin, Bytes.end(), Is_Text);

    Text_String Text(Begin, End);
    // Something may stand before "encoded" and "MPEG", and it may look like text.
    while (Text.size() > 3 && Text.substr(1, 3) == u"enc")
        Text.erase(0, 1);
    while (Text.size() > 5 && Text.substr(3, 3) == u"MPE")
        Text.erase(0, 1);
    return {Text, {End, Bytes.end()}};
}
