/*
 * Builds small MXF files in memory: a header of metadata sets, then DV either frame by frame with
 * sound or as one clip. The sets refer to each other by numbers that Mxf_Uid turns into
 * identifiers, so a number must be the same where a set is made and where it is named. Bytes puts
 * header, filler, essence and footer together as How demands. The track number in the header and
 * the end of the essence key both come from Video_Number, which ties the two together.
 */
#pragma once

#include "KeruloLib/Framework/Feed_Help.h"

/// An element of an MXF file; its key is given without the four bytes that all begin with.
inline std::string Mxf_Element(std::string_view Key, const std::string& Value)
{
    // 0x83 announces a length of three bytes, so Value must stay below 16 MiB. Key has to be 12
    // bytes long; the whole head then takes 20.
    return "\x06\x0E\x2B\x34" + std::string(Key) + '\x83' + Bytes_BE(Value.size(), 3) + Value;
}

inline std::string Mxf_Item(uint16_t Tag, const std::string& Value)
{
    // Two bytes of length limit an item to 65535 bytes.
    return Bytes_BE(Tag, 2) + Bytes_BE(Value.size(), 2) + Value;
}

inline std::string Mxf_Uid(uint64_t Number)
{
    return Bytes_BE(0x5555, 8) + Bytes_BE(Number, 8);
}

inline std::string Mxf_Uids(std::initializer_list<uint64_t> Numbers)
{
    // The number of identifiers and the size of one stand first: three of them make 8 + 3 * 16 =
    // 56 bytes.
    std::string Value = Bytes_BE(Numbers.size(), 4) + Bytes_BE(16, 4);
    for (const auto Number : Numbers)
        Value += Mxf_Uid(Number);
    return Value;
}

inline std::string Mxf_Set_Make(uint8_t Type, uint64_t Uid, const std::string& Items)
{
    const std::string Key = {2, 0x53, 1, 1, 0x0D, 1, 1, 1, 1, 1, static_cast<char>(Type), 0};
    return Mxf_Element(Key, Mxf_Item(0x3C0A, Mxf_Uid(Uid)) + Items);
}

inline std::string Mxf_Partition(uint8_t Kind, uint64_t Footer = 0)
{
    const std::string Key = {2, 5, 1, 1, 0x0D, 1, 2, 1, 1, static_cast<char>(Kind), 4, 0};
    // Zeros fill the fields up to the 88 bytes of a partition pack without essence containers.
    return Mxf_Element(Key, Bytes_BE(1, 2) + std::string(22, '\0') + Bytes_BE(Footer, 8) + std::string(56, '\0'));
}

inline std::string Mxf_Fill(size_t Size)
{
    // The length is given because the key ends in zeros, at which a plain literal would be cut.
    return Mxf_Element(std::string("\1\1\1\2\3\1\2\x10\1\0\0\0", 12), std::string(Size, '\0'));
}

/// DV with its sound beside it, as recorders and editing programs write it.
struct Mxf_File
{
    enum class Wrapping
    {
        Frames,
        Clip,
        Clip_Called_Frame, ///< OP-Atom files of some writers
        Clip_Unfinished,   ///< the recording was interrupted
        Clip_Piped,        ///< its length couldn't be written behind it
    };

    Wrapping How = Wrapping::Frames;
    uint64_t Duration = 11;
    std::string Address = {}; ///< of a file that holds the video

    static std::string Track_Make(uint64_t Uid, uint32_t Id, uint32_t Number, uint64_t Track_Duration)
    {
        // The sequence with the duration takes the number after the track's, so Uid + 1 must be
        // free: 30 uses 31 too.
        return Mxf_Set_Make(0x3B, Uid,
                   Mxf_Item(0x4801, Bytes_BE(Id, 4)) + Mxf_Item(0x4804, Bytes_BE(Number, 4)) +
                       Mxf_Item(0x4B01, Bytes_BE(25, 4) + Bytes_BE(1, 4)) + Mxf_Item(0x4803, Mxf_Uid(Uid + 1))) +
               Mxf_Set_Make(0x0F, Uid + 1, Mxf_Item(0x0202, Bytes_BE(Track_Duration, 8)));
    }

    // Clip alone gets the number of clip wrapping. The other clips carry the one of frames, though
    // Bytes writes them in one piece.
    uint32_t Video_Number() const { return How == Wrapping::Clip ? 0x18010201 : 0x18010101; }

    std::string Header_Make() const
    {
        const auto Aspect = Mxf_Item(0x320E, Bytes_BE(4, 4) + Bytes_BE(3, 4));
        const auto Rate = Mxf_Item(0x3001, Bytes_BE(25, 4) + Bytes_BE(1, 4));
        std::string Text;
        // Two bytes for each character; the cast keeps one above 0x7F from being extended as a
        // negative number.
        for (const char Char : Address)
            Text += Bytes_BE(static_cast<uint8_t>(Char), 2);
        const auto Locators = Address.empty() ? "" : Mxf_Item(0x2F01, Mxf_Uids({90}));
        // Set 1 leads to 2, which names the packages 10, 20 and 70. The locator 90 is always
        // written, but descriptor 61 refers to it only if there is an Address. The tape's 2160000
        // frames are 24 hours, so its duration can't be mistaken for that of the recording.
        return Mxf_Partition(2) + Mxf_Set_Make(0x32, 90, Mxf_Item(0x4001, Text)) +
               Mxf_Set_Make(0x2F, 1,
                   Mxf_Item(0x3B03, Mxf_Uid(2)) +
                       Mxf_Item(0x3B09, std::string("\x06\x0E\x2B\x34\4\1\1\1\x0D\1\2\1\1\1\x09\0", 16))) +
               Mxf_Set_Make(0x18, 2, Mxf_Item(0x1901, Mxf_Uids({10, 20, 70}))) +
               Mxf_Set_Make(0x36, 10, Mxf_Item(0x4403, Mxf_Uids({30}))) + Track_Make(30, 1, 0, Duration) +
               Mxf_Set_Make(0x37, 20, Mxf_Item(0x4403, Mxf_Uids({40, 50})) + Mxf_Item(0x4701, Mxf_Uid(60))) +
               Track_Make(40, 2, Video_Number(), Duration) + Track_Make(50, 3, 0x16010101, Duration) +
               Mxf_Set_Make(0x44, 60, Mxf_Item(0x3F01, Mxf_Uids({61, 62}))) +
               Mxf_Set_Make(0x28, 61, Mxf_Item(0x3006, Bytes_BE(2, 4)) + Rate + Aspect + Locators) +
               Mxf_Set_Make(0x48, 62,
                   Mxf_Item(0x3006, Bytes_BE(3, 4)) + Rate + Mxf_Item(0x3D03, Bytes_BE(48000, 4) + Bytes_BE(1, 4)) +
                       Mxf_Item(0x3D07, Bytes_BE(2, 4)) + Mxf_Item(0x3D01, Bytes_BE(24, 4))) +
               // The tape that the recording comes from.
               Mxf_Set_Make(0x37, 70, Mxf_Item(0x4403, Mxf_Uids({80}))) + Track_Make(80, 1, 0, 2160000);
    }

    static std::string Essence_Make(uint32_t Number, const std::string& Value)
    {
        return Mxf_Element(std::string("\1\2\1\1\x0D\1\3\1", 8) + Bytes_BE(Number, 4), Value);
    }

    std::string Bytes(const std::vector<std::string>& Frames) const
    {
        std::string Result = Header_Make() + Mxf_Fill(400);
        if (How == Wrapping::Frames)
        {
            // The sound of a frame: 48000 / 25 = 1920 samples of 2 channels and 3 bytes, 11520
            // bytes.
            for (const auto& Frame : Frames)
                Result += Mxf_Fill(300) + Essence_Make(Video_Number(), Frame) +
                          Essence_Make(0x16010101, std::string(11520, '\x55'));
            return Result + Mxf_Partition(4);
        }
        std::string Clip;
        for (const auto& Frame : Frames)
            Clip += Frame;
        Clip = Essence_Make(Video_Number(), Clip);
        // The length's three bytes stand behind 16 of key and the 0x83. Zeroed, they say that the
        // clip is empty although its data follows.
        if (How == Wrapping::Clip_Unfinished || How == Wrapping::Clip_Piped)
            Clip.replace(17, 3, 3, '\0');
        return Result + Clip + (How == Wrapping::Clip_Unfinished ? "" : Mxf_Fill(339) + Mxf_Partition(4));
    }
};
