/*
 * Walks the SEI messages of a unit and keeps what they tell of field order, picture repetition,
 * captions and the encoder. Sei_Read narrows the span to one message at a time and picks a handler
 * by its type. The handlers set no stream fields themselves; they leave counters, texts and
 * caption payloads in members from which the streams are filled later. Caption payloads are only
 * collected here, for the picture that follows, and reach their parser through Captions_Feed.
 */
#include "KeruloLib/Video/File_Avc.h"

#include <algorithm>
#include <string_view>

using namespace std::string_view_literals;

namespace
{
// In bytes; a longer payload is cut, not refused.
constexpr size_t Caption_Payload_Limit = 128;
constexpr size_t Caption_Payloads_Limit = 4; ///< for a picture

// A view without a copy, so it is valid only as long as the bytes are. The length goes along,
// which keeps zero bytes within.
std::string_view Chars(std::span<const uint8_t> Bytes)
{
    return {reinterpret_cast<const char*>(Bytes.data()), Bytes.size()};
}

Text_String Local_Text(std::string_view Chars)
{
    return Text_String().Local_Assign_Sized(Chars.data(), Chars.size());
}
}

void File_Avc::Sei_Read()
{
    // Type and size are sums of bytes, where 0xFF means that another byte follows: FF 05 gives
    // 260, and 04 alone gives 4.
    const auto Number_Read = [this] {
        size_t Number = 0;
        uint8_t Byte = 0;
        do
            Number += Byte = Buffer_Read_Int8();
        while (Byte == 0xFF);
        return Number;
    };
    // A message needs a byte for its type and one for its size, so a single last byte, such as the
    // unit's trailing bits, ends the loop.
    while (Span_Left() > 1 && Span_Is_Healthy())
    {
        const size_t Type = Number_Read();
        const size_t Size = Number_Read();
        // A size beyond the unit is cut to what is left. Some handlers return before they have
        // read anything, so the loop relies on Message to get past the rest.
        const Span_Narrow Message(*this, std::min(Size, Span_Left()));
        switch (Type)
        {
        case 1:
            Sei_Picture_Timing_Read();
            break;
        case 4:
            Sei_Registered_Read();
            break;
        case 5:
            Sei_Unregistered_Read();
            break;
        case 32:
            Sei_Mainconcept_Read();
            break;
        default:
            break;
        }
    }
}

void File_Avc::Sei_Picture_Timing_Read()
{
    // The sequence set tells whether the structure is there and how long the delays before it are,
    // so it must have been read first.
    if (!Sequence.Has_Picture_Structure)
        return;
    Bits_Attach();
    Bits_Skip(Sequence.Delay_Bits);
    const uint8_t Structure = Bits_Read_U8(4);
    // 7 gives a Frame_Repeat of 2 and 8 one of 3; other values leave it as it was. From 3 to 6,
    // the odd ones show the top field first.
    if (Structure == 7 || Structure == 8)
        Frame_Repeat = Structure - 5;
    else if (Structure >= 3 && Structure <= 6) // the fields of a frame, without or with a third one
        Structure & 1 ? Top_Shown_Count++ : Bottom_Shown_Count++;
}

/// User data registered by ITU-T T.35: of ATSC (A/53, part 4), captions.
void File_Avc::Sei_Registered_Read()
{
    // The literal needs its sv suffix: as a plain C string it would end at the zero in its second
    // byte.
    constexpr auto Signature = "\xB5\0\x31GA94\3"sv;
    const auto Payload = Buffer_Read_Span(Span_Left());
    if (!Chars(Payload).starts_with(Signature) || Captions_Read.size() >= Caption_Payloads_Limit)
        return;
    const auto Held = Payload.subspan(Signature.size());
    Captions_Read.emplace_back(
        Held.begin(), Held.begin() + static_cast<ptrdiff_t>(std::min(Held.size(), Caption_Payload_Limit)));
    // The parser is made with the first caption payload, so a video without captions gets no Text
    // streams from it.
    if (!Captions)
    {
        Captions = std::make_unique<File_DtvccTransport>(File_DtvccTransport::Carrier::Atsc, 0);
        Captions->Pairs_Sent = true;
        Subparser_Open(Captions.get());
    }
}

// Captions must exist by now, which Sei_Registered_Read sees to. The times are set before the
// feed, since the parser dates the data by them.
void File_Avc::Captions_Feed(std::span<const uint8_t> Payload)
{
    Captions->Timing_Reference = Timing_Reference;
    Captions->Timing_Presentation = Timing_Presentation;
    Captions->Timing_Decoding = Timing_Decoding;
    Subparser_Feed_Buffer(Captions.get(), Payload.data(), Payload.size());
}

/// "x264 - core 164 r3095 - H.264/MPEG-4 AVC codec - ... - options: cabac=1 ref=3 ..."
void File_Avc::Sei_Unregistered_Read()
{
    // All 16 bytes of the identifier are taken, so that the text starts right after them, but only
    // the first 8 are compared.
    const auto Identifier = Chars(Buffer_Read_Span(std::min<size_t>(Span_Left(), 16)));
    if (!Identifier.starts_with("\xDC\x45\xE9\xBD\xE6\xD9\x48\xB7"sv) &&
        !Identifier.starts_with("\xFB\x57\x4A\x60\xAC\x92\x4E\x68"sv))
        return;
    auto Bytes = Chars(Buffer_Read_Span(Span_Left()));
    // One closing zero is accepted. Another one means that this is not plain text, and the fields
    // of an earlier message then stay.
    if (Bytes.ends_with('\0'))
        Bytes.remove_suffix(1);
    if (Bytes.find('\0') != Bytes.npos)
        return;

    Text_List Segments;
    Segments.Delimiter = u" - ";
    Segments.Quote.clear();
    Segments.Text_Split(Local_Text(Bytes));
    Library_Text.clear();
    for (size_t Index = 0; Index < Segments.size(); Index++)
    {
        const auto& Segment = Segments[Index];
        if (Segment.starts_with(u"options: "))
        {
            Text_List Options;
            Options.Delimiter = u" ";
            Options.Quote.clear();
            Options.Text_Split(Segment.substr(9));
            // Two spaces in a row give an empty option, which would show up as a doubled slash in
            // the joined text.
            std::erase(Options, u"");
            // The option is in kbit/s and the field in bit/s: "bitrate=2500" becomes "2500000".
            for (const auto& Option : Options)
                if (Option.starts_with(u"bitrate="))
                    Nominal_Bit_Rate = Option.substr(8) + u"000";
            Options.Delimiter = u" / ";
            Library_Settings_Text = Options.Text_Join();
            break;
        }
        const auto Is_Name = [](char16_t Char) { return Char >= u'0'; };
        if (!Index)
            Library_Text = Text_String(std::u16string(std::ranges::find_if(Segment, Is_Name),
                std::find_if(Segment.rbegin(), Segment.rend(), Is_Name).base()));
        else if (Index == 1 && Library_Text.starts_with(u"x264"))
            Library_Text += u" - " + Segment;
    }

    constexpr std::u16string_view Eright = u"SUPER(C) by eRightSoft";
    // The whole text serves as the name unless a known beginning splits it: "x264 - core 164
    // r3095" gives the name "x264" and the version "core 164 r3095".
    Library_Name = Library_Text;
    for (const auto& [Begin, Name] : {std::pair(u"eavc "sv, u"eavc"), {u"x264 - "sv, u"x264"}})
        if (Library_Text.starts_with(Begin))
        {
            Library_Version = Library_Text.substr(Begin.size());
            Library_Name = Name;
            return;
        }
    if (Library_Text.starts_with(Eright) && Library_Text.size() > Eright.size())
    {
        Library_Name = Eright;
        Library_Date = u"UTC " + Library_Text.Between_Extract(u"2000-", u" ");
    }
}

void File_Avc::Sei_Mainconcept_Read()
{
    const auto Text = Local_Text(Chars(Buffer_Read_Span(Span_Left())));
    constexpr std::u16string_view Begin = u"produced by MainConcept H.264/AVC Codec v";
    // Nothing has been changed up to here, so other text leaves the library fields as they were.
    if (Text.find(Begin) == Text_None)
        return;
    Library_Text = Text.Between_Extract(u"produced by ", u" MainConcept AG");
    Library_Name = u"MainConcept H.264/AVC Codec";
    // From "v7.5 (c) 2007" the version is "7.5", which is then the key to look up the date.
    Library_Version = Text.Between_Extract(Begin, u" (c) ");
    Library_Date = Library_Settings::Get().Version_Table_Lookup(Version_Table::Avc, Library_Version, 2);
}
