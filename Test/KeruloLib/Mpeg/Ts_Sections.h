#pragma once

#include "KeruloLib/Framework/Feed_Help.h"
#include "KeruloLib/Mpeg/Ts_Shared_State.h"

/// A table section.
inline std::string Section(uint8_t Table_Id, uint16_t Extension, const std::string& Body, uint8_t Version = 0,
    uint8_t Number = 0, uint8_t Last_Number = 0)
{
    const auto Table = Bytes_BE(Table_Id, 1) + Bytes_BE(0xB000 | (Body.size() + 9), 2) + Bytes_BE(Extension, 2) +
                       Bytes_BE(0xC1 | Version << 1, 1) + Bytes_BE(Number, 1) + Bytes_BE(Last_Number, 1) + Body;
    return Table + Bytes_BE(Ts_Section_Crc({reinterpret_cast<const uint8_t*>(Table.data()), Table.size()}), 4);
}

/// One without a header of the long form: the time tables.
inline std::string Short_Section(uint8_t Table_Id, const std::string& Body)
{
    return Bytes_BE(Table_Id, 1) + Bytes_BE(0x7000 | Body.size(), 2) + Body;
}

inline std::string Descriptor(uint8_t Tag, const std::string& Body)
{
    return Bytes_BE(Tag, 1) + Bytes_BE(Body.size(), 1) + Body;
}

/// With its length before it, in the low bits of two bytes.
inline std::string Loop(const std::string& Descriptors)
{
    return Bytes_BE(0xF000 | Descriptors.size(), 2) + Descriptors;
}

/// A text with its length before it.
inline std::string Sized(const std::string& Text)
{
    return Bytes_BE(Text.size(), 1) + Text;
}

inline std::string Program_Entry(uint16_t Number, uint16_t Pid)
{
    return Bytes_BE(Number, 2) + Bytes_BE(0xE000 | Pid, 2);
}

inline std::string Stream_Entry(uint8_t Stream_Type, uint16_t Pid, const std::string& Descriptors = {})
{
    return Bytes_BE(Stream_Type, 1) + Bytes_BE(0xE000 | Pid, 2) + Loop(Descriptors);
}
