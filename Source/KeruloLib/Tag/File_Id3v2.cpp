/*
 * Parses ID3v2 tags of versions 2 to 4 and stores their frames as stream fields. File_Header_Read
 * sets the version, the flags and Tag_End; then Span_Header_Read and Span_Data_Read take turns, a
 * frame at a time. The name of a frame is looked up in Frames, and the row found stays in Frame:
 * it tells which method reads the data and where the value goes. An unsynchronised tag of version
 * 2 or 3 is instead taken whole, cleaned and walked by Frames_Read_Clean. Streams_Conclude joins
 * the parts of the date and splits the positions at the end.
 */
#include "KeruloLib/Tag/File_Id3v2.h"

#include "KeruloLib/Tag/Picture_Role.h"

#include <algorithm>

namespace
{
// 8 MiB. The constructor makes it Pending_Limit, and Follower_Of waits for no more bytes when a
// size comes near it.
constexpr uint64_t Frame_Maximum = 8 * 1024 * 1024;
constexpr size_t Padding_Maximum = 10; // fewer bytes hold no frame
constexpr size_t Frames_Limit = 5000;  // a book has a thousand chapters, and as many texts

// The numbers are the encoding bytes found in the frames, so the order must stay.
enum Text_Encoding : uint8_t
{
    Local,
    Utf16,
    Utf16BE,
    Utf8,
};

// Takes seven bits from each of four bytes, the highest first: 00 00 02 01 gives 2 * 128 + 1 =
// 257. The top bits are masked off, so the result stays below 2^28.
uint32_t Size7_Of(const uint8_t* Bytes)
{
    uint32_t Size = 0;
    for (size_t Pos = 0; Pos < 4; ++Pos)
        Size = Size << 7 | (Bytes[Pos] & 0x7F);
    return Size;
}

/// Unsynchronisation puts a 00 after each FF, so that no player takes the tag for audio.
std::vector<uint8_t> Unsynchronisation_Undo(std::span<const uint8_t> Bytes)
{
    std::vector<uint8_t> Clean;
    Clean.reserve(Bytes.size());
    // Looks back in Bytes, not in Clean: FF 00 00 becomes FF 00, since the second zero follows a
    // zero in the input. Looking in Clean would drop both.
    for (size_t Pos = 0; Pos < Bytes.size(); ++Pos)
        if (Bytes[Pos] != 0 || Pos == 0 || Bytes[Pos - 1] != 0xFF)
            Clean.push_back(Bytes[Pos]);
    return Clean;
}

/// "2004-11-25T12:30:00" as the library writes dates; other texts stay.
Text_String Date_Tidy(Text_String Date)
{
    constexpr std::u16string_view Form = u"0000-00-00T00:00:00";
    // Form cut after the day, the hour, the minute and the second. "2004" and "2004-11" have other
    // lengths and are returned as they are.
    constexpr size_t Lengths[] = {10, 13, 16, 19};
    if (std::ranges::find(Lengths, Date.size()) == std::end(Lengths))
        return Date;
    // A 0 in Form stands for any digit, and the other characters must match: "2004-11-25T12"
    // passes, "2004/11/25" is returned unchanged. Form has 19 characters, the largest of the
    // lengths, so Pos stays inside it.
    for (size_t Pos = 0; Pos < Date.size(); ++Pos)
        if (Form[Pos] == u'0' ? Date[Pos] < u'0' || Date[Pos] > u'9' : Date[Pos] != Form[Pos])
            return Date;
    std::ranges::replace(Date, u'T', u' ');
    // The example from above ends as "UTC 2004-11-25 12:30:00".
    return u"UTC " + Date;
}

Text_String Number_Tidy(const Text_String& Text, int Decimals)
{
    return Text_String::Number_Make(Text.Float64_Parse(), Decimals);
}

/// "(17)" and "17" are the number of a genre, which gets its name later. 255 is none.
Text_String Genre_Tidy(Text_String Genre)
{
    if (Genre.starts_with(u'('))
        Genre = Genre.Between_Extract(u"(", u")");
    // Compared after the brackets are gone, so "(255)" gives an empty text too.
    return Genre == u"255" ? Text_String() : Genre;
}

/// Players count the tenths of microseconds since 1601.
Text_String Player_Date(const Text_String& Text)
{
    // 10000 tenths of microseconds are one millisecond.
    return Text_String::Date_Ms1601_Make(Text.UInt64_Parse() / 10000);
}
}

// A row has the name in version 2, the name in later versions, the reader, the field, and a field
// name that Value_Set prefers to the field. An empty name means that the frame has no name of that
// length. Rows without field and field name need a reader that does not call Value_Set. The search
// takes the first match.
const File_Id3v2::Frame_Row File_Id3v2::Frames[] = {
    {"TAL", "TALB", &File_Id3v2::Text_Frame_Read, General_Album},
    {"TBP", "TBPM", &File_Id3v2::Text_Frame_Read, General_BPM},
    {"TCM", "TCOM", &File_Id3v2::Text_Frame_Read, General_Composer},
    {"TCO", "TCON", &File_Id3v2::Genre_Frame_Read, General_Genre},
    {"TCR", "TCOP", &File_Id3v2::Text_Frame_Read, General_Copyright},
    {"TDA", "TDAT", &File_Id3v2::Day_Frame_Read},
    {"TEN", "TENC", &File_Id3v2::Text_Frame_Read, General_EncodedBy},
    {"TFT", "TFLT", &File_Id3v2::Text_Frame_Read, {}, u"File type"},
    {"TIM", "TIME", &File_Id3v2::Time_Frame_Read},
    {"TKE", "TKEY", &File_Id3v2::Text_Frame_Read, {}, u"Initial key"},
    {"TLA", "TLAN", &File_Id3v2::Text_Frame_Read, Audio_Language},
    {"TMT", "", &File_Id3v2::Text_Frame_Read, {}, u"Media type"},
    {"", "TMED", &File_Id3v2::Text_Frame_Read, {}, u"Media Type"},
    {"TOA", "TOPE", &File_Id3v2::Text_Frame_Read, General_Original_Performer},
    {"TOF", "TOFN", &File_Id3v2::Text_Frame_Read, {}, u"Original/FileName"},
    {"TOL", "TOLY", &File_Id3v2::Text_Frame_Read, General_Original_Lyricist},
    {"TOR", "TORY", &File_Id3v2::Date_Frame_Read, General_Original_Released_Date},
    {"", "TDOR", &File_Id3v2::Date_Frame_Read, General_Original_Released_Date},
    {"TOT", "TOAL", &File_Id3v2::Text_Frame_Read, General_Original_Album},
    {"TP1", "TPE1", &File_Id3v2::Text_Frame_Read, General_Performer},
    {"TP2", "TPE2", &File_Id3v2::Text_Frame_Read, General_Accompaniment},
    {"TP3", "TPE3", &File_Id3v2::Text_Frame_Read, General_Conductor},
    {"TP4", "TPE4", &File_Id3v2::Text_Frame_Read, General_RemixedBy},
    {"TPA", "TPOS", &File_Id3v2::Text_Frame_Read, General_Part_Position},
    {"TPB", "TPUB", &File_Id3v2::Text_Frame_Read, General_Publisher},
    {"TRC", "TSRC", &File_Id3v2::Text_Frame_Read, General_ISRC},
    {"TRD", "TRDA", &File_Id3v2::Date_Frame_Read, General_Recorded_Date},
    {"", "TDRC", &File_Id3v2::Date_Frame_Read, General_Recorded_Date},
    {"TRK", "TRCK", &File_Id3v2::Text_Frame_Read, General_Track_Position},
    {"TSI", "TSIZ", &File_Id3v2::Text_Frame_Read, {}, u"Size"},
    {"TSS", "TSSE", &File_Id3v2::Text_Frame_Read, General_Encoded_Library_Settings},
    {"TT1", "TIT1", &File_Id3v2::Text_Frame_Read, General_ContentType},
    {"TT2", "TIT2", &File_Id3v2::Text_Frame_Read, General_Track},
    {"TT3", "TIT3", &File_Id3v2::Text_Frame_Read, General_Track_More},
    {"TXT", "TEXT", &File_Id3v2::Text_Frame_Read, General_Lyricist},
    {"TYE", "TYER", &File_Id3v2::Year_Frame_Read},
    {"", "TDRL", &File_Id3v2::Date_Frame_Read, General_Released_Date},
    {"", "TDTG", &File_Id3v2::Date_Frame_Read, General_Tagged_Date},
    {"", "TDEN", &File_Id3v2::Date_Frame_Read, General_Encoded_Date},
    {"", "TIPL", &File_Id3v2::Text_Frame_Read, General_ThanksTo},
    {"", "TMCL", &File_Id3v2::Text_Frame_Read, {}, u"Musician Credit List"},
    {"", "TMOO", &File_Id3v2::Text_Frame_Read, General_Mood},
    {"", "TOWN", &File_Id3v2::Text_Frame_Read, General_Owner},
    {"", "TPRO", &File_Id3v2::Text_Frame_Read, General_Producer_Copyright},
    {"", "TRSN", &File_Id3v2::Text_Frame_Read, General_ServiceName},
    {"", "TRSO", &File_Id3v2::Text_Frame_Read, General_ServiceProvider},
    {"", "TSO2", &File_Id3v2::Text_Frame_Read, General_Performer_Sort},
    {"", "TSOP", &File_Id3v2::Text_Frame_Read, General_Performer_Sort},
    {"", "TSOA", &File_Id3v2::Text_Frame_Read, General_Album_Sort},
    {"", "TSOC", &File_Id3v2::Text_Frame_Read, {}, u"Composer/Sort"},
    {"", "TSOT", &File_Id3v2::Text_Frame_Read, General_Track_Sort},
    {"", "TSST", &File_Id3v2::Text_Frame_Read, {}, u"Set subtitle"},
    {"MCI", "MCDI", &File_Id3v2::Disc_Id_Frame_Read, {}, u"MCDI"},

    {"WAF", "WOAF", &File_Id3v2::Url_Frame_Read, {}, u"Official audio file webpage"},
    {"WAR", "WORS", &File_Id3v2::Url_Frame_Read, General_Service_Url},
    {"", "WOAR", &File_Id3v2::Url_Frame_Read, General_Performer_Url},
    {"WAS", "WOAS", &File_Id3v2::Url_Frame_Read, {}, u"Official audio source webpage"},
    {"WCM", "WCOM", &File_Id3v2::Url_Frame_Read, {}, u"Commercial information"},
    {"WCP", "WCOP", &File_Id3v2::Url_Frame_Read, {}, u"Copyright/Legal information"},
    {"WPB", "WPUB", &File_Id3v2::Url_Frame_Read, {}, u"Publisher/Url"},
    {"", "WPAY", &File_Id3v2::Url_Frame_Read, {}, u"Payment"},

    {"COM", "COMM", &File_Id3v2::Comment_Frame_Read},
    {"TXX", "TXXX", &File_Id3v2::User_Text_Frame_Read},
    {"WXX", "WXXX", &File_Id3v2::User_Url_Frame_Read},
    {"ULT", "USLT", &File_Id3v2::Lyrics_Frame_Read, General_Lyrics},
    {"SLT", "SYLT", &File_Id3v2::Synced_Lyrics_Frame_Read, General_Lyrics},
    {"PIC", "APIC", &File_Id3v2::Picture_Frame_Read},
    {"", "RGAD", &File_Id3v2::Replay_Gain_Frame_Read},
};

File_Id3v2::File_Id3v2()
{
    Whole_Element_Wanted = false; // a picture that is larger than the limit is passed over
    Pending_Limit = Frame_Maximum;
}

// Header must hold the ten bytes of the tag's header. The stored size leaves out the header and
// the footer, so both are added; only version 4 with flag 0x10 has a footer. A stored 257 gives
// 267, or 277 with a footer.
uint64_t File_Id3v2::Size_Of(const uint8_t* Header)
{
    const bool Has_Footer = Header[3] == 4 && Header[5] & 0x10;
    return Header_Size + Size7_Of(Header + 6) + (Has_Footer ? Header_Size : 0);
}

// ---- The tag

void File_Id3v2::File_Header_Read()
{
    // Taken before the first read, as Tag_End is counted from the tag's first byte.
    const uint64_t Begin = Span_Position();
    Buffer_Skip_Bytes(3); // "ID3"
    Version = Buffer_Read_Int8();
    Buffer_Skip_Bytes(1); // revision
    const auto Flags = Buffer_Read_Int8();
    const auto Size_Bytes = Buffer_Read_Span(4);
    if (!Span_Is_Healthy())
        return;
    if (Version < 2 || Version > 4)
    {
        Parse_Reject();
        return;
    }
    // Leaves the footer out, unlike Size_Of: the frames end before it.
    Tag_End = Begin + Header_Size + Size7_Of(Size_Bytes.data());
    Unsynchronised = Flags & 0x80;
    Extended_Header = Flags & 0x40;
    Parse_Accept();
    Stream_Create(Stream_Kind::Audio);
}

/// The tag may end before the input does.
void File_Id3v2::Element_Declare(uint64_t Length)
{
    // Length counts from the start of the element, with the header bytes already read. Unknown
    // asks for all that is left, and the minimum cuts it, like a frame that claims too much, at
    // Tag_End.
    Span_Length_Set(std::min(Length, Tag_End - (Buffer_Origin + Buffer_Cursor)));
}

void File_Id3v2::Span_Header_Read()
{
    // Span_Data_Read passes over an element without a Frame; the extended header and the padding
    // rely on this.
    Frame = nullptr;
    const uint64_t Position = Span_Position();
    // The order of the cases matters. An unsynchronised tag of version 2 or 3 comes before the
    // extended header, which Frames_Read_Clean reads from the clean bytes. The extended header
    // comes before the test for padding, because its size may begin with a zero byte and would
    // pass for padding.
    if (Position >= Tag_End)
        Parse_Finish();
    else if (Unsynchronised && Version < 4)
        Element_Declare(Unknown); // frame sizes count the clean bytes: all of it at once
    else if (Extended_Header)
    {
        const auto Size = Extended_Header_Size();
        // Leaves the flag set when the size could not be read, or the extended header would next
        // be taken for a frame.
        if (!Span_Is_Healthy())
            return;
        Extended_Header = false;
        Element_Declare(Size);
    }
    else if (Tag_End - Position < Padding_Maximum || Buffer_Peek_Int8() == 0 || Frames_Read == Frames_Limit)
        Element_Declare(Unknown);
    else
    {
        const auto Size = Frame_Header_Read();
        // Span_Offset now counts the frame's header: in version 3, 10 bytes of it and 20 of data
        // make an element of 30.
        Element_Declare(Size + Span_Offset);
    }
}

/// With the bytes that tell it, which have been read.
uint64_t File_Id3v2::Extended_Header_Size()
{
    const auto Size = Buffer_Read_Span(4);
    if (Size.empty())
        return 0;
    // Version 4 counts the four size bytes in the size, version 3 does not: 00 00 00 06 means 6
    // bytes in the one and 6 + 4 = 10 in the other. The maximum keeps a smaller size from
    // declaring less than was read.
    return Version == 4 ? std::max<uint64_t>(Size7_Of(Size.data()), 4) : Integer_BE<4>(Size.data()) + 4;
}

/// Reads the name, finds its row, and gives the size of the data.
uint64_t File_Id3v2::Frame_Header_Read()
{
    // The header has 3 + 3 bytes in version 2, and 4 + 4 + 2 with the flags in later ones.
    auto Name = Buffer_Read_Bytes(Version == 2 ? 3 : 4);
    uint64_t Size = 0;
    uint16_t Flags = 0;
    if (Version == 2)
        Size = Buffer_Read_Int24BE();
    else
    {
        Size = Buffer_Read_Int32BE();
        Flags = Buffer_Read_Int16BE();
        // Comes after the flags are read, as Follower_Of counts from the first byte of the data.
        if (Version == 4)
            Size = Frame_Size_Resolve(static_cast<uint32_t>(Size));
    }
    // A header that ran out of bytes does not count towards Frames_Limit.
    if (Span_Is_Healthy())
        Frames_Read++;
    if (Name.ends_with('\0'))
        Name.pop_back(); // iTunes put frames of version 2 into tags of version 3
    // Goes by the name and not by the version: "TAL" and a zero in a tag of version 3 still finds
    // the row of "TALB". Picture_Frame_Read chooses its layout by this too.
    Frame_Is_Short = Name.size() == 3;
    const auto* const Found =
        std::ranges::find(Frames, std::string_view(Name), Frame_Is_Short ? &Frame_Row::Name_Short : &Frame_Row::Name);
    // An empty name would otherwise match the row of "TMT", whose long name is empty.
    Frame = Found != std::end(Frames) && !Name.empty() ? Found : nullptr;
    // Version 4 applies unsynchronisation frame by frame, so the flag of the tag or that of the
    // frame leads to cleaning in Frame_Read. In older versions the whole tag is cleaned at once.
    Frame_Unsynchronised = Version == 4 && (Unsynchronised || Flags & 2);
    Frame_Length_Told = Version == 4 && Flags & 1;
    return Size;
}

/// Sizes of version 4 have seven bits in a byte. Old versions of iTunes wrote plain numbers: the first frame for which
/// that makes a difference tells, by what follows it.
uint64_t File_Id3v2::Frame_Size_Resolve(uint32_t Plain)
{
    // The bytes 00 00 01 48 are 328 as a plain number, but 1 * 128 + 72 = 200 with seven bits
    // each.
    const uint64_t Size =
        (Plain >> 24 & 0x7F) << 21 | (Plain >> 16 & 0x7F) << 14 | (Plain >> 8 & 0x7F) << 7 | (Plain & 0x7F);
    // Sizes below 128 are the same both ways. They tell nothing, so Sizes_Known stays as it is.
    if (Size == Plain)
        return Size;
    if (!Sizes_Known)
    {
        // A top bit that is set cannot belong to a size of seven bits a byte, which settles it.
        // Otherwise the size with the better follower wins, by the order of the values in
        // Follower, and a tie goes to seven bits.
        Sizes_Plain = Plain & 0x80808080 || Follower_Of(Plain) > Follower_Of(Size);
        // Holds for the rest of the tag, but only if Follower_Of had the bytes to judge by; if
        // not, the next call tests again.
        Sizes_Known = Span_Is_Healthy();
    }
    return Sizes_Plain ? Plain : Size;
}

/// What stands behind so many bytes of data.
File_Id3v2::Follower File_Id3v2::Follower_Of(uint64_t Size)
{
    const uint64_t Left = Tag_End - Span_Position();
    // Data that ends right at Tag_End fits as well as data before padding; data that goes beyond
    // it cannot be right.
    if (Size >= Left)
        return Size == Left ? Follower::End : Follower::None;
    const size_t Count = std::min<uint64_t>(Left - Size, 4);
    if (Span_Left() < Size + Count)
    {
        // Asks for the missing bytes unless none will come or the size is too near Frame_Maximum.
        // The None returned after asking is provisional: Frame_Size_Resolve does not keep a
        // decision made from it.
        if (!Span_Is_Complete() && Size < Frame_Maximum - Padding_Maximum)
            Span_Wait_More();
        return Follower::None;
    }
    const std::span Name(Buffer_Data + Buffer_Cursor + Span_Offset + Size, Count);
    // Zeros are padding, and padding ends the frames.
    if (std::ranges::count(Name, 0) == static_cast<ptrdiff_t>(Count))
        return Follower::End;
    const auto Is_Name = [](uint8_t Char) { return (Char >= 'A' && Char <= 'Z') || (Char >= '0' && Char <= '9'); };
    // Fewer than four bytes cannot hold a name, so they count as None unless they are all zero.
    return Count == 4 && std::ranges::all_of(Name, Is_Name) ? Follower::Frame : Follower::None;
}

void File_Id3v2::Span_Data_Read()
{
    // False when the element is the whole rest of an unsynchronised tag of version 2 or 3, which
    // has no Frame of its own.
    const bool Is_Clean = !Unsynchronised || Version == 4;
    // Tests Frame before waiting, so that no data is gathered for frames without a row.
    if ((Is_Clean && !Frame) || !Span_Whole_Or_Wait())
        return;
    if (Is_Clean)
        Frame_Read();
    else
        Frames_Read_Clean();
}

void File_Id3v2::Frame_Read()
{
    // The length of the data stands in front of it and is not used; without the skip the readers
    // would take its first byte for the encoding.
    if (Frame_Length_Told && Span_Left() >= 4)
        Buffer_Skip_Bytes(4);
    if (!Frame_Unsynchronised)
    {
        (this->*Frame->Read)();
        return;
    }
    const auto Clean = Unsynchronisation_Undo(Buffer_Read_Span(Span_Left()));
    // Puts the clean bytes in place of the span while the reader runs. Clean is declared first and
    // so outlives Copy.
    const Span_Substitute Copy(*this, Clean);
    (this->*Frame->Read)();
}

void File_Id3v2::Frames_Read_Clean()
{
    const auto Clean = Unsynchronisation_Undo(Buffer_Read_Span(Span_Left()));
    const Span_Substitute Copy(*this, Clean);
    // Extended_Header_Size has already read four of the Size bytes, so Size - 4 remain. The test
    // for more than 4 keeps the subtraction from wrapping when it returned 0.
    if (Extended_Header)
        if (const auto Size = Extended_Header_Size(); Size > 4)
            Buffer_Skip_Bytes(std::min<uint64_t>(Size - 4, Span_Left()));
    // Stops where Span_Header_Read would: at too few bytes, at a zero in place of a name, or at
    // the limit of frames.
    while (Span_Left() >= Padding_Maximum && Buffer_Peek_Int8() != 0 && Frames_Read < Frames_Limit)
    {
        const auto Size = Frame_Header_Read();
        // Readers take Span_Left() bytes, so the span must end with the frame. A size beyond the
        // clean bytes is cut to what is left.
        const Span_Narrow Data(*this, std::min<uint64_t>(Size, Span_Left()));
        if (Frame)
            Frame_Read();
    }
}

void File_Id3v2::Streams_Conclude()
{
    // The year, the day and the time have frames of their own that may come in any order, so they
    // are joined only now. A date that another frame has set goes first.
    if (!Year.empty() && Stream_Field_Get(0, General_Recorded_Date).empty())
    {
        auto Date = Year;
        if (!Day_Month.empty())
        {
            // Day_Month has the day first: "2004", "2511" and "1230" become "2004-11-25 12:30". A
            // time without a day is left out.
            Date += u"-" + Day_Month.substr(2) + u"-" + Day_Month.substr(0, 2);
            if (!Hour_Minute.empty())
                Date += u" " + Hour_Minute.substr(0, 2) + u":" + Hour_Minute.substr(2);
        }
        Stream_Field_Set(0, General_Recorded_Date, Date);
    }

    Position_Split(General_Part_Position, General_Part_Position_Total);
    Position_Split(General_Track_Position, General_Track_Position_Total);
}

/// "3/12" is the third of twelve.
void File_Id3v2::Position_Split(General_Field Position, General_Field Total)
{
    const auto Text = Stream_Field_Get(0, Position);
    const auto Slash = Text.find(u'/');
    if (Slash == Text_None)
        return;
    Stream_Field_Set(0, Total, Text.substr(Slash + 1), Field_Write::Replace);
    // Replace, since the field still holds the whole "3/12" and is to keep only the "3".
    Stream_Field_Set(0, Position, Text.substr(0, Slash), Field_Write::Replace);
}

// ---- Texts

Text_String File_Id3v2::Encoded_Text_Read(uint8_t Encoding, size_t Size)
{
    // Text_Bytes_Left shrinks with each text read. A text larger than what remains of it comes
    // back empty, but its bytes are skipped, so the next read starts at the right place.
    if (Size > Text_Bytes_Left)
    {
        Buffer_Skip_Bytes(Size);
        return {};
    }
    Text_Bytes_Left -= Size;
    switch (Encoding)
    {
    case Local:
        return Buffer_Read_Text_Local(Size);
    case Utf16:
        return Buffer_Read_Text_Utf16(Size);
    case Utf16BE:
        return Buffer_Read_Text_Utf16BE(Size);
    case Utf8:
        return Buffer_Read_Text_Utf8(Size);
    default:
        Buffer_Skip_Bytes(Size);
        return {};
    }
}

/// False when nothing ends it; then nothing was read.
bool File_Id3v2::Terminated_Text_Read(uint8_t Encoding, Text_String& Text)
{
    const uint8_t* const Bytes = Buffer_Data + Buffer_Cursor + Span_Offset;
    const size_t Left = Span_Left();
    const size_t Width = Encoding == Utf16 || Encoding == Utf16BE ? 2 : 1;
    // Goes by whole characters: in the UTF-16 bytes 41 00 00 00 the text ends at Size 2, not at
    // the two zeros that begin at 1. With a Width of 1 both tests look at the same byte.
    for (size_t Size = 0; Left - Size >= Width; Size += Width)
        if (Bytes[Size] == 0 && Bytes[Size + Width - 1] == 0)
        {
            Text = Encoded_Text_Read(Encoding, Size);
            Buffer_Skip_Bytes(Width);
            return true;
        }
    return false;
}

/// The rest of a frame. From version 4 on it may hold several values, with a zero between them, of which only the first
/// needs a byte order mark.
Text_String File_Id3v2::Values_Read(uint8_t Encoding, Text_String (*Convert)(Text_String))
{
    // Remembered before the first value is read, since the values after it may lack the mark; they
    // are then read as UTF-16BE.
    const bool Is_Big_Endian = Encoding == Utf16 && Span_Left() >= 2 && Buffer_Peek_Int16BE() == 0xFEFF;
    Text_String Values;
    for (bool Is_First = true; Span_Left(); Is_First = false)
    {
        Text_String Value;
        // The last value needs no zero behind it and takes the rest of the frame.
        if (!Terminated_Text_Read(Encoding, Value))
            Value = Encoded_Text_Read(Encoding, Span_Left());
        // The mark goes before Convert runs, which looks at the first characters.
        Value = Convert(Value.Left_Strip(u'\xFEFF'));
        if (!Value.empty())
            Values.append(Values.empty() ? u"" : Library_Settings::Get().TagSeparator_Read()).append(Value);
        // Before version 4, what follows the first zero is ignored. Later versions go on to the
        // next value, as long as Tag_Is_Wanted allows it.
        if (Version < 4 || (!Is_First && !Tag_Is_Wanted()))
            break;
        if (Is_Big_Endian)
            Encoding = Utf16BE;
    }
    return Values;
}

Text_String File_Id3v2::Text_Value_Read(Text_String (*Convert)(Text_String))
{
    // The first byte is the encoding, so an empty frame has nothing to read.
    return Span_Left() ? Values_Read(Buffer_Read_Int8(), Convert) : Text_String();
}

File_Id3v2::Described_Text File_Id3v2::Described_Text_Read(bool Has_Language)
{
    Described_Text Text;
    if (Span_Left() < 4)
        return Text;
    const auto Encoding = Buffer_Read_Int8();
    if (Has_Language)
        Buffer_Skip_Bytes(3);
    // If nothing ends the description, both texts stay empty and the callers store nothing. With a
    // language the rest is one text, without it the rest may be a list.
    if (Terminated_Text_Read(Encoding, Text.Description))
        Text.Value = Has_Language ? Encoded_Text_Read(Encoding, Span_Left()) : Values_Read(Encoding);
    return Text;
}

// Needs Frame, so it is for the readers called through its row.
void File_Id3v2::Value_Set(const Text_String& Value)
{
    if (Value.empty())
        return;
    if (Frame->Field_Name.empty())
        Stream_Field_Set(0, Frame->Field, Value);
    else
        Stream_Field_Set_Named({Stream_Kind::General, 0}, Frame->Field_Name, Value);
}

/// The file itself names the field.
void File_Id3v2::Described_Set(const Text_String& Description, const Text_String& Value)
{
    if (!Value.empty() && Tag_Is_Wanted())
        Stream_Tag_Set({Stream_Kind::General, 0}, Description, Value);
}

// ---- Frames

void File_Id3v2::Text_Frame_Read()
{
    Value_Set(Text_Value_Read());
}

void File_Id3v2::Url_Frame_Read()
{
    Value_Set(Buffer_Read_Text_Local(Span_Left()));
}

void File_Id3v2::Date_Frame_Read()
{
    Value_Set(Text_Value_Read(Date_Tidy));
}

void File_Id3v2::Genre_Frame_Read()
{
    Value_Set(Text_Value_Read(Genre_Tidy));
}

// Kept for Streams_Conclude, where the day and the time are added.
void File_Id3v2::Year_Frame_Read()
{
    Year = Text_Value_Read();
}

void File_Id3v2::Day_Frame_Read()
{
    // Streams_Conclude cuts the text after two characters, so any length but 4 is dropped; the
    // same goes for the time.
    if (const auto Text = Text_Value_Read(); Text.size() == 4)
        Day_Month = Text;
}

void File_Id3v2::Time_Frame_Read()
{
    if (const auto Text = Text_Value_Read(); Text.size() == 4)
        Hour_Minute = Text;
}

/// The table of contents of the disc: only that it is there.
void File_Id3v2::Disc_Id_Frame_Read()
{
    Value_Set(u"Yes");
}

void File_Id3v2::Comment_Frame_Read()
{
    auto [Description, Value] = Described_Text_Read(true);
    constexpr std::u16string_view Unwanted[] = {
        u"Songs-DB_Tempo", u"Songs-DB_Preference", u"MusicMatch_Tempo", u"MusicMatch_Preference"};
    if (std::ranges::find(Unwanted, std::u16string_view(Description)) != std::end(Unwanted))
        return;
    if (Description == u"MusicMatch_Mood")
    {
        // A mood that is already there stays, and this one is dropped.
        if (!Stream_Field_Get(0, General_Mood).empty())
            return;
        Description = u"Mood";
    }
    Described_Set(Description.empty() ? Text_String(u"Comment") : Description, Value);
}

void File_Id3v2::User_Text_Frame_Read()
{
    const auto Text = Described_Text_Read(false);
    // In version 2 the known names get no field of their own: the text is stored under its
    // description.
    if (Version == 2 || !User_Text_Known(Text))
        Described_Set(Text.Description.empty() ? Text_String(u"Comment") : Text.Description, Text.Value);
}

/// What players store under names of their own; false for any other name.
bool File_Id3v2::User_Text_Known(const Described_Text& Text)
{
    struct Known_Row
    {
        std::u16string_view Description;
        Field_Ref Field;
        Text_String (*Convert)(const Text_String&);
        Field_Write Write;
    };
    // Without captures, these lambdas convert to the function pointer in Known_Row.
    constexpr auto Same = [](const Text_String& Value) { return Value; };
    constexpr auto Gain = [](const Text_String& Value) { return Number_Tidy(Value, 2); };
    constexpr auto Peak = [](const Text_String& Value) { return Number_Tidy(Value, 6); };
    constexpr auto Count = [](const Text_String& Value) { return Text_String::Number_Make(Value.UInt64_Parse()); };
    using enum Field_Write;
    static constexpr Known_Row Known[] = {
        {u"DISCNUMBER", General_Part_Position, Same, Replace},
        {u"DISCTOTAL", General_Part_Position_Total, Same, Replace},
        {u"TRACKTOTAL", General_Track_Position_Total, Same, Replace},
        {u"first_played_timestamp", General_Played_First_Date, Player_Date, Append},
        {u"last_played_timestamp", General_Played_Last_Date, Player_Date, Append},
        {u"added_timestamp", General_Added_Date, Player_Date, Append},
        {u"play_count", General_Played_Count, Count, Append},
        {u"replaygain_album_gain", General_Album_ReplayGain_Gain, Gain, Replace},
        {u"replaygain_album_peak", General_Album_ReplayGain_Peak, Peak, Replace},
        {u"replaygain_track_gain", Audio_ReplayGain_Gain, Gain, Replace},
        {u"replaygain_track_peak", Audio_ReplayGain_Peak, Peak, Replace},
    };
    // Dropped on purpose: true keeps the caller from storing it under its description.
    if (Text.Description == u"CT_GAPLESS_DATA")
        return true;
    // Upper and lower case count: "REPLAYGAIN_TRACK_GAIN" is not found here and is stored under
    // its description.
    const auto* const Row = std::ranges::find(Known, std::u16string_view(Text.Description), &Known_Row::Description);
    if (Row == std::end(Known))
        return false;
    // An empty value sets nothing, but the name still counts as known.
    if (!Text.Value.empty())
        Stream_Field_Set(0, Row->Field, Row->Convert(Text.Value), Row->Write);
    return true;
}

void File_Id3v2::User_Url_Frame_Read()
{
    if (!Span_Left())
        return;
    Text_String Description;
    // The encoding byte holds for the description only; the address behind it is read as local
    // text. Without a zero after the description, nothing is set.
    if (Terminated_Text_Read(Buffer_Read_Int8(), Description))
        Described_Set(Description.empty() ? Text_String(u"URL") : Description, Buffer_Read_Text_Local(Span_Left()));
}

void File_Id3v2::Lyrics_Frame_Read()
{
    auto [Description, Value] = Described_Text_Read(true);
    if (!Description.empty())
        Value = Description + Library_Settings::Get().Value_Translate(u": ") + Value;
    Value_Set(Value);
}

void File_Id3v2::Synced_Lyrics_Frame_Read()
{
    // One byte of encoding and the five skipped below.
    if (Span_Left() < 6)
        return;
    const auto Encoding = Buffer_Read_Int8();
    Buffer_Skip_Bytes(5); // language, time format, kind of text
    Value_Set(Encoded_Text_Read(Encoding, Span_Left()));
}

void File_Id3v2::Picture_Frame_Read()
{
    if (Span_Left() < 5)
        return;
    const auto Encoding = Buffer_Read_Int8();
    Text_String Mime;
    // The short frame has three letters for the format, the long one a type that ends with a zero.
    // Other formats than these two leave Mime empty, and the picture is still taken.
    if (Frame_Is_Short)
    {
        const auto Format = Buffer_Read_Bytes(3);
        Mime = Format == "JPG" ? u"image/jpeg" : Format == "PNG" ? u"image/png" : u"";
    }
    else if (!Terminated_Text_Read(Local, Mime))
        return;
    if (!Span_Left())
        return;
    const auto Role = Buffer_Read_Int8();
    Text_String Description;
    if (!Terminated_Text_Read(Encoding, Description))
        return;
    const auto Data = Buffer_Read_Span(Span_Left());

    // Set only now that all parts were found, so a frame cut short before its data leaves no cover
    // field behind.
    Stream_Field_Set(0, General_Cover, u"Yes");
    const auto Set = [this](General_Field Field, const Text_String& Value) {
        if (!Value.empty())
            Stream_Field_Set(0, Field, Value);
    };
    Set(General_Cover_Description, Description);
    Set(General_Cover_Type, Picture_Role_Text(Role));
    Set(General_Cover_Mime, Mime);
    Cover_Data_Set(*this, Data);
}

void File_Id3v2::Replay_Gain_Frame_Read()
{
    // Keeps a value that is already there, so the first of several records wins.
    const auto Set = [this](Field_Ref Field, const Text_String& Value) {
        if (Stream_Field_Get(0, Field).empty())
            Stream_Field_Set(0, Field, Value);
    };
    if (Span_Left() < 4)
        return;
    const auto Peak = Buffer_Read_F32BE();
    while (Span_Left() >= 2)
    {
        // Name (3 bits), originator (3), sign, tenths of a decibel (9).
        const auto Record = Buffer_Read_Int16BE();
        const auto Tenths = static_cast<float>(Record & 0x1FF);
        // The record 2E41 has the name 1, the sign bit 0x200 and 65 tenths, which makes a gain of
        // -6.5 for the track.
        const auto Gain = Text_String::Number_Make((Record & 0x200 ? -Tenths : Tenths) / 10, 1);
        // Name 1 is the track and 2 the album; records with other names are read and dropped.
        if (Record >> 13 == 1)
            Set(Audio_ReplayGain_Gain, Gain);
        else if (Record >> 13 == 2)
            Set(General_Album_ReplayGain_Gain, Gain);
    }
    // The peak stands first in the frame; 0 is taken as not given.
    if (Peak != 0)
        Set(Audio_ReplayGain_Peak, Text_String::Number_Make(Peak, 6));
}
