/*
 * Gathers the units of an AVC stream into blocks and writes each behind a header. Request_Apply
 * resets the state; then a sequence set must come, and the first picture set after it sends the
 * configuration and sets Is_Started, without which slices are dropped. Slices pile up in Picture
 * until another picture begins or Picture_End is called, which the last picture needs.
 */
#include "KeruloLib/Video/Avc_Duplicate.h"

#include <algorithm>

namespace
{
constexpr size_t Picture_Size_Maximum = 16 * 1024 * 1024;
constexpr size_t Set_Size_Maximum = 0xFFFF;

void Number_Append(std::vector<uint8_t>& Bytes, uint64_t Value, size_t Size)
{
    // Highest byte first: 0x0102 in two bytes shifts by 8, then by 0, giving 01 02.
    while (Size--)
        Bytes.push_back(static_cast<uint8_t>(Value >> Size * 8));
}
}

void Avc_Duplicate::Request_Apply(const Text_String& Request)
{
    const Text_List Items(Request);
    if (std::ranges::none_of(Items, [](const auto& Item) { return Item.starts_with(u"parser=Avc"); }))
        return;
    Is_Started = Is_Flv = false;
    Sequence_Set.clear();
    Picture.clear();
    for (const auto& Item : Items)
    {
        Output.Target_Parse(Item);
        Is_Flv |= Item == u"format=Flv";
    }
}

void Avc_Duplicate::Header_Write(const Times& Block_Times, size_t Size, bool Is_Configuration)
{
    std::vector<uint8_t> Header;
    Number_Append(Header, Block_Times.Presentation, 8);
    Number_Append(Header, Block_Times.Decoding, 8);
    Number_Append(Header, Size, 8);
    Header.push_back(Is_Configuration);
    // The 25 bytes so far are filled up with zeros.
    Header.resize(32);
    Output.Write(Header);
}

void Avc_Duplicate::Sequence_Set_Write(std::span<const uint8_t> Unit)
{
    // The record reads bytes 1 and 3 of the set and gives its length two bytes, hence both limits.
    if (!Is_Started && Unit.size() >= 4 && Unit.size() <= Set_Size_Maximum)
        Sequence_Set.assign(Unit.begin(), Unit.end());
}

void Avc_Duplicate::Picture_Set_Write(std::span<const uint8_t> Unit, const Times& Now)
{
    if (Is_Started || Sequence_Set.empty() || Unit.size() > Set_Size_Maximum)
        return;
    std::vector<uint8_t> Record;
    if (Is_Flv)
        Record.push_back(1);
    const uint8_t Profile = Sequence_Set[1];
    const uint8_t Level = Sequence_Set[3];
    Record.insert(Record.end(), {Profile, 0, Level, 0xFF, 0xE1}); // lengths of 4 bytes, one set
    Number_Append(Record, Sequence_Set.size(), 2);
    Record.insert(Record.end(), Sequence_Set.begin(), Sequence_Set.end());
    Record.push_back(1);
    Number_Append(Record, Unit.size(), 2);
    Record.insert(Record.end(), Unit.begin(), Unit.end());
    Header_Write(Now, Record.size(), true);
    Output.Write(Record);
    Is_Started = true;
}

void Avc_Duplicate::Slice_Write(std::span<const uint8_t> Unit, uint32_t Number, bool Is_First, const Times& Now)
{
    if (!Is_Started)
        return;
    if (Is_First || Number != Picture_Number)
        Picture_End();
    if (Picture.empty())
    {
        // The block carries the times of its first slice.
        Picture_Number = Number;
        Picture_Times = Now;
    }
    // Capping the subtrahend keeps the unsigned difference from wrapping, as the length fields can
    // take Picture slightly past the maximum.
    if (Unit.size() > Picture_Size_Maximum - std::min(Picture.size(), Picture_Size_Maximum))
        return; // no sound stream has such pictures
    Number_Append(Picture, Unit.size(), 4);
    Picture.insert(Picture.end(), Unit.begin(), Unit.end());
}

void Avc_Duplicate::Picture_End()
{
    if (Picture.empty())
        return;
    Header_Write(Picture_Times, Picture.size(), false);
    Output.Write(Picture);
    Picture.clear();
}
