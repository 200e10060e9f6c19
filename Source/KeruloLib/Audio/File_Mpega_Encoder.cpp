/*
 * Reads what encoders leave inside the frames: a Xing, Info or VBRI block that counts the stream,
 * the LAME tag behind the first two, and names in the padding. Span_Data_Read tries
 * Stream_Header_Read on the first three frames and calls Encoder_Search later, which may complete
 * a name found in the tag. The results stay in members such as Vbr_Frames, Stream_Bytes and
 * Encoder, from which Audio_Populate and Audio_Conclude describe the stream. Sound_Length_Told is
 * set just when the counts cover the whole file.
 */
#include "KeruloLib/Audio/File_Mpega.h"

#include <algorithm>
#include <charconv>

using namespace std::string_view_literals;

namespace
{
// Fixed, whereas the place of a Xing block changes with version and channels.
constexpr size_t Vbri_Offset = 32;

enum class Rate_Use : uint8_t
{
    None,
    Constant,
    Nominal,
    Minimum,
};

/// How LAME chose the bit rate.
struct Lame_Method
{
    std::u16string_view Bit_Rate_Mode;
    std::u16string_view Option;
    Rate_Use Use = Rate_Use::None; ///< of the bit rate in the tag
};
// By the low four bits of Revision_Method; an empty row adds neither mode nor option.
constexpr Lame_Method Lame_Methods[16] = {
    {},
    {u"CBR", {}, Rate_Use::Constant},
    {u"VBR", u" --abr", Rate_Use::Nominal},
    {u"VBR", u" --vbr-old", Rate_Use::Minimum},
    {u"VBR", u" --vbr-new", Rate_Use::Minimum},
    {u"VBR", u" --vbr-mt", Rate_Use::Minimum},
    {u"VBR", {}},
    {},
    {u"CBR", {}, Rate_Use::Constant},
    {u"VBR", u" --abr", Rate_Use::Nominal},
};

/// Version texts run on into binary data.
Text_String Version_Text(std::string_view Bytes)
{
    const auto End = std::ranges::find_if(Bytes, [](char Char) { return Char < ' ' || Char > '~'; });
    return Text_String::Utf8_Make(Bytes.substr(0, static_cast<size_t>(End - Bytes.begin()))).Right_Strip(u' ');
}

/// LAME writes its settings from version 3.90 on.
bool Settings_Follow(std::string_view Version)
{
    constexpr auto Begin = "LAME3."sv;
    unsigned Minor = 0;
    // The number ends at the first other character: LAME3.99r gives 99 and LAME3.100 gives 100.
    // Texts with another beginning leave 0.
    if (Version.starts_with(Begin))
        std::from_chars(Version.data() + Begin.size(), Version.data() + Version.size(), Minor);
    return Minor >= 90;
}
}

/// Looks for a block that tells how long the stream is.
bool File_Mpega::Stream_Header_Read()
{
    return Xing_Header_Read() || Vbri_Header_Read();
}

/// Whether the header counts all of the sound. It doesn't in a file that was joined from several.
bool File_Mpega::Is_Whole_Stream() const
{
    constexpr uint64_t Others_Maximum = 4096; // the header's own frame, padding and small tags
    // A header that tells of 1000000 bytes where 3000000 are there counts just one of the joined
    // parts.
    return Stream_Bytes + Others_Maximum >= Bytes_There();
}

bool File_Mpega::Xing_Header_Read()
{
    // The block stands behind the side information, which takes 32 bytes in Version 1 with two
    // channels and 17 in mono, and 17 or 9 in the lower versions.
    const size_t Side_Size = Header.Version == 3 ? (Header.Is_Mono() ? 17 : 32) : (Header.Is_Mono() ? 9 : 17);
    if (Span_Left() < Side_Size + 8)
        return false;
    const uint8_t* const Block = Buffer_Data + Buffer_Cursor + Side_Size;
    const bool Is_Constant = !std::memcmp(Block, "Info", 4);
    if (!Is_Constant && std::memcmp(Block, "Xing", 4) != 0)
        return false;

    const auto Flags = Integer_BE<4>(Block + 4);
    const bool Has_Frames = Flags & 1;
    const bool Has_Bytes = Flags & 2;
    const bool Has_Table = Flags & 4;
    const bool Has_Quality = Flags & 8;
    const bool Has_Lame = Flags & 16;
    // Flags of 15 need 8 + 4 + 4 + 100 + 4 = 120 bytes. A block that doesn't fit is refused before
    // a member is changed.
    if (Span_Left() - Side_Size <
        size_t{8} + 4 * Has_Frames + 4 * Has_Bytes + 100 * Has_Table + 4 * Has_Quality + 348 * Has_Lame)
        return false;

    const uint64_t Frame_Size = Span_Header_Size + Span_Left();
    const Span_Narrow Frame(*this, Span_Left());
    Buffer_Skip_Bytes(Side_Size + 8);
    if (Has_Frames)
        Vbr_Frames = Buffer_Read_Int32BE();
    // The told size includes this frame, which has no sound; the comparison keeps the unsigned
    // difference from wrapping.
    if (Has_Bytes)
        if (const auto Size = Buffer_Read_Int32BE(); Size > Frame_Size)
            Stream_Bytes = Size - Frame_Size;
    if (Has_Table)
        Buffer_Skip_Bytes(100);
    if (Has_Quality)
        Vbr_Scale = Buffer_Read_Int32BE();
    // Peeked, since Lame_Tag_Read takes the name again as part of the version.
    const auto Encoder_Id = Buffer_Peek_Text_Local(4);
    if (Has_Lame || Encoder_Id == u"LAME" || Encoder_Id == u"GOGO")
    {
        Lame_Tag_Read();
        Encoder_Is_Whole = !Encoder.empty();
    }
    // An Info block may lack the number of frames, a Xing block may not.
    Sound_Length_Told = (Vbr_Frames || Is_Constant) && Is_Whole_Stream();
    // From here on, 0 tells Audio_Populate and Audio_Conclude that the bit rate isn't a variable
    // one.
    if (Is_Constant)
        Vbr_Frames = 0;
    return true;
}

void File_Mpega::Lame_Tag_Read()
{
    const auto Rest = Span_Left();
    const std::string_view Bytes(reinterpret_cast<const char*>(Buffer_Data) + Buffer_Cursor + Span_Offset, Rest);
    // Before 3.90 no settings follow, and the version text may run on to 20 bytes.
    if (!Settings_Follow(Bytes.substr(0, 9)))
    {
        Encoder = Version_Text(Bytes.substr(0, 20));
        return;
    }

    Encoder = Version_Text(Bytes.substr(0, 9));
    Buffer_Skip_Bytes(9);
    const auto Revision_Method = Buffer_Read_Int8();
    const auto Low_Pass = Buffer_Read_Int8();
    Buffer_Skip_Bytes(9); // peak, replay gains, flags
    const auto Rate = Buffer_Read_Int8();
    Buffer_Skip_Bytes(3); // delays
    const auto Stereo_Mode = Buffer_Read_Int8() >> 2 & 7;
    Buffer_Skip_Bytes(11); // gain, preset, length and checksums
    const auto& Method = Lame_Methods[Revision_Method & 15];
    // The upper four bits are the revision; above 2, the method isn't used for the bit rate mode.
    if (Revision_Method >> 4 <= 2)
    {
        Bit_Rate_Mode = Method.Bit_Rate_Mode;
        if (Method.Use == Rate_Use::Constant)
            Vbr_Frames = 0;
    }
    if (!Span_Is_Healthy() || !(Revision_Method & 15))
        return; // who copied the sound left the settings empty

    const auto Number = [](uint32_t Value) { return Text_String::Number_Make(Value); };
    Encoder_Settings = u"-m ";
    // Mode 7 lies right behind the last letter, where substr still gives an empty text.
    Encoder_Settings += std::u16string_view(u"msdjfai").substr(Stereo_Mode, 1);
    // A scale of 78 gives -V 2 -q 2. Above 100 the unsigned difference would wrap.
    if (Vbr_Scale <= 100)
        Encoder_Settings += u" -V " + Number((100 - Vbr_Scale) / 10) + u" -q " + Number((100 - Vbr_Scale) % 10);
    // Stored in units of 100 Hz and written in kHz: 195 becomes 19.5 and 160 becomes 16.
    if (Low_Pass)
        Encoder_Settings +=
            u" -lowpass " + (Low_Pass % 10 ? Text_String::Number_Make(Low_Pass / 10.0, 1) : Number(Low_Pass / 10));
    Encoder_Settings += Method.Option;
    if (!Rate || Rate == 255 || Method.Use == Rate_Use::None)
        return;
    Encoder_Settings += (Method.Use == Rate_Use::Nominal ? u" " : u" -b ") + Number(Rate);
    if (Method.Use == Rate_Use::Nominal)
        Bit_Rate_Nominal = Rate * 1000;
    else if (Method.Use == Rate_Use::Minimum)
        Bit_Rate_Minimum = Rate * 1000;
}

bool File_Mpega::Vbri_Header_Read()
{
    constexpr size_t Block_Size = 26; // without the table of contents
    if (Span_Left() < Vbri_Offset + Block_Size)
        return false;
    const uint8_t* const Block = Buffer_Data + Buffer_Cursor + Vbri_Offset;
    // The zero byte within the literal is compared too, because the length is given.
    if (std::memcmp(Block, "VBRI\0\1", 6) != 0)
        return false;
    // Unlike in Xing_Header_Read, the size of this frame isn't taken off.
    Stream_Bytes = Integer_BE<4>(Block + 10);
    Vbr_Frames = static_cast<uint32_t>(Integer_BE<4>(Block + 14));
    Sound_Length_Told = Vbr_Frames && Is_Whole_Stream();
    return true;
}

/// Encoders fill up frames with their names.
void File_Mpega::Encoder_Search()
{
    const std::string_view Frame(reinterpret_cast<const char*>(Buffer_Data) + Buffer_Cursor, Span_Size);
    const auto Text_After = [&Frame](std::string_view Signature, size_t Size) {
        const auto Position = Frame.find(Signature);
        // More than Size bytes must follow the signature, so the end of the frame can't cut the
        // text.
        return Position != Frame.npos && Frame.size() - Position > Signature.size() + Size
                   ? Version_Text(Frame.substr(Position + Signature.size(), Size))
                   : Text_String();
    };

    if (const auto Position = Frame.find("LAME"sv); Position != Frame.npos && Frame.size() - Position >= 8)
    {
        // Bits that alternate follow the whole version. Where there is little room it is cut off, and sound follows.
        const auto Text = Frame.substr(Position, 20);
        // The search starts behind LAME, whose capitals aren't in the set. An End of 4 means that
        // no version follows.
        const auto End = std::min(Text.find_first_not_of("0123456789.abcdefghijklmnopqrstuvwxyz ()"sv, 4), Text.size());
        const bool Is_Whole = End > 4 && End < Text.size() && (Text[End] == '\x55' || Text[End] == '\xAA');
        const auto Found = Version_Text(Text.substr(0, End));
        // A whole name gives way just to a whole one that begins with it, as LAME3.97 would to
        // LAME3.97 (beta). Otherwise a whole text or a longer one wins.
        if (Encoder_Is_Whole ? Is_Whole && Found.starts_with(Encoder) : Is_Whole || Found.size() > Encoder.size())
        {
            Encoder = Found;
            Encoder_Is_Whole = Is_Whole;
        }
    }
    else if (!Encoder.empty())
        return;
    else if (const auto Rca = Text_After("RCA mp3PRO Encoder"sv, 5); !Rca.empty())
        Encoder = u"RCA " + Rca;
    else if (const auto Thomson = Text_After("THOMSON mp3PRO Encoder"sv, 6); !Thomson.empty())
        Encoder = u"Thomson " + Thomson;
    else if (Frame.find("MPGE"sv) != Frame.npos)
        Encoder = u"Gogo <3.0";
    else if (Frame.find("GOGO"sv) != Frame.npos)
        Encoder = u"Gogo >=3.0";
}
