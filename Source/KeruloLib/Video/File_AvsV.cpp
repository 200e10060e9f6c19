/*
 * Walks an AVS video stream by its start codes and gathers size, rates, scan type and encoder
 * text. Code_Wanted filters the codes, Span_Data_Read passes each element to Element_Read, and the
 * readers fill Sequence, Display and the picture counters. When enough pictures are counted, or
 * the input ends after at least one, the stream is accepted and finished, and Streams_Populate
 * turns the gathered values into fields. A sequence header has to come first, because the layout
 * of a picture header depends on its low delay flag.
 */
#include "KeruloLib/Video/File_AvsV.h"

#include "KeruloLib/Framework/Video_Scan.h"

#include <algorithm>

File_AvsV::File_AvsV()
{
    Sync_Budget = 64 * 1024;
    Frame_Count_Limit = 30;
}

bool File_AvsV::Code_Wanted(uint8_t Code) const
{
    // Until a healthy sequence header is read, only that header and the system codes pass. Slices,
    // 0x00 to 0xAF, pass only after a counted picture; one that ends the input then meets the
    // Is_Last test in Span_Data_Read.
    return Code >= System_First || Code == Sequence_Header || (Header_Seen && (Code > Slice_Last || Picture_Count));
}

void File_AvsV::Span_Data_Read()
{
    const bool Is_Last = Span_End_At(Span_Level) >= Input_Size;
    // The counters are tested after the element is read, so the picture that reaches the limit
    // ends the parse itself.
    Element_Read();
    // A short stream ends before there are enough pictures.
    if ((Picture_Count >= Frame_Count_Limit || (Picture_Count && Is_Last)) && !Is_Accepted())
    {
        Parse_Accept();
        Parse_Finish();
    }
}

void File_AvsV::Element_Read()
{
    switch (Span_Code)
    {
    case Sequence_Header:
        Sequence_Header_Read();
        break;
    case Sequence_End:
        Zeros_Expect();
        break;
    case User_Data:
        User_Data_Read();
        break;
    case I_Picture:
        Picture_Read(true);
        break;
    case Extension:
        Extension_Read();
        break;
    case Pb_Picture:
        Picture_Read(false);
        break;
    default:
        if (Span_Code >= System_First)
            System_Code_Read();
        break;
    }
}

/// A program or transport stream, which holds the video in packets.
void File_AvsV::System_Code_Read()
{
    // A video packet starts with a 16-bit length, and zero means that the length is left open.
    // Span_Left() is tested first so that the peek has its two bytes.
    if (Span_Code == System_Video && Span_Left() >= 2 && !Buffer_Peek_Int16BE())
        Error_Budget = 0;
    Span_Data_Short();
}

void File_AvsV::Sequence_Header_Read()
{
    // The struct has no name, so a copy supplies its type. Every field is overwritten below, and
    // Sequence changes only when the whole header was healthy.
    auto Read = Sequence;
    Bits_Attach();
    Read.Profile = Bits_Read_U8(8);
    Read.Level = Bits_Read_U8(8);
    Read.Progressive = Bits_Read_Flag();
    Read.Width = Bits_Read_U16(14);
    Read.Height = Bits_Read_U16(14);
    Read.Chroma_Format = Bits_Read_U8(2);
    Bits_Skip(3);
    Read.Aspect_Ratio = Bits_Read_U8(4);
    Read.Frame_Rate_Code = Bits_Read_U8(4);
    Read.Bit_Rate = Bits_Read_U32(18);
    Bits_Expect_One();
    // The low 18 bits come first and the high 12 follow a marker bit. A low part of 5000 and a
    // high part of 1 give 262144 + 5000 = 267144 units.
    Read.Bit_Rate |= Bits_Read_U32(12) << 18;
    Read.Low_Delay = Bits_Read_Flag();
    Bits_Expect_One();
    Bits_Skip(18 + 3);
    // The fields above take 112 bits, exactly 14 bytes, so the rest can be read by bytes.
    Bits_Detach();
    if (Span_Left())
        Buffer_Skip_Bytes(1); // ends with a bit that is set
    Zeros_Expect();
    if (!Span_Is_Healthy())
        return;
    Sequence = Read;
    Header_Seen = true;
}

/// The last run of printable characters.
void File_AvsV::User_Data_Read()
{
    // The last character may not be one of 0x3A to 0x40, which are the signs from the colon to the
    // at sign, though they may stand inside the text.
    const auto Is_End = [](uint8_t Byte) { return Byte >= 0x20 && Byte <= 0x7D && (Byte < 0x3A || Byte > 0x40); };
    const auto Is_Text = [](uint8_t Byte) { return Byte >= 0x20 && Byte <= 0x7D; };
    const auto Bytes = Buffer_Read_Span(Span_Left());
    auto End = Bytes.end();
    while (End != Bytes.begin() && !Is_End(End[-1]))
        --End;
    auto Begin = End;
    while (Begin != Bytes.begin() && Is_Text(Begin[-1]))
        --Begin;
    Text_String Text(Begin, End);
    // Digits, spaces and signs before the first character above the at sign are dropped, so "12
    // Encoder 1.0" becomes "Encoder 1.0". The literal compared here is exempt because it begins
    // with a digit. Text without such a character becomes empty and fails the length test, which
    // keeps the earlier value.
    if (Text != u"3ivx")
        Text.erase(0, std::ranges::find_if(Text, [](char16_t Char) { return Char > u'@'; }) - Text.begin());
    if (Text.size() >= 4)
        Encoded_Library = Text;
}

void File_AvsV::Extension_Read()
{
    Bits_Attach();
    if (Bits_Read_U8(4) != 2) // the sequence display extension
        return;
    const auto Video_Format = Bits_Read_U8(3);
    Bits_Skip_Flag();
    if (Bits_Read_Flag())
        Bits_Skip(24); // colours
    // The size follows the optional colour bytes directly, so they must be skipped exactly.
    const auto Width = Bits_Read_U16(14);
    Bits_Expect_One();
    const auto Height = Bits_Read_U16(14);
    if (Span_Is_Healthy())
        Display = {Video_Format, Width, Height};
}

void File_AvsV::Picture_Read(bool Is_Intra)
{
    Bits_Attach();
    Bits_Skip(16); // bbv_delay
    if (!Is_Intra)
        Bits_Skip(2);
    else if (Bits_Read_Flag())
        Bits_Skip(24); // time code
    Bits_Skip(8);
    if (Sequence.Low_Delay)
        Bits_Skip_Golomb();
    const bool Is_Progressive = Bits_Read_Flag();
    // The structure bit exists only in pictures that aren't progressive, and the short circuit
    // keeps it from being read in the others.
    const bool Is_Frame = Is_Progressive || Bits_Read_Flag();
    if (!Is_Progressive && Is_Frame && !Is_Intra)
        Bits_Skip_Flag();
    const bool Top_Field_First = Bits_Read_Flag();
    Bits_Detach();
    if (!Span_Is_Healthy())
        return;

    Picture_Count++;
    Frame_Counter++;
    // Pictures coded as single fields raise only Picture_Count and say nothing of the field order.
    if (Is_Progressive)
        Progressive_Count++;
    else if (Is_Frame)
        (Top_Field_First ? Top_First_Count : Bottom_First_Count)++;
}

void File_AvsV::Streams_Populate()
{
    static constexpr double Frame_Rates[] = {0, 24000.0 / 1001, 24, 25, 30000.0 / 1001, 30, 50, 60000.0 / 1001, 60};
    static constexpr double Aspect_Ratios[] = {0, 1, 4.0 / 3, 16.0 / 9, 2.21};
    static constexpr std::u16string_view Chroma_Formats[] = {u"", u"4:2:0", u"4:2:2", u""};
    static constexpr std::u16string_view Standards[] = {u"Component", u"PAL", u"NTSC", u"SECAM", u"MAC"};
    static constexpr std::pair<uint8_t, std::u16string_view> Levels[] = {
        {0x00, u""}, {0x10, u"@2.0"}, {0x20, u"@4.0"}, {0x22, u"@4.2"}, {0x40, u"@6.0"}, {0x42, u"@6.2"}};

    Stream_Create(Stream_Kind::Video);
    Stream_Field_Set(Video_Format, u"AVS Video");
    Stream_Field_Set(Video_Codec, u"AVS Video");
    auto Profile = Sequence.Profile == 0x20 ? Text_String(u"Base") : Text_String::Number_Make(Sequence.Profile);
    const auto Level = std::ranges::find(Levels, Sequence.Level, &std::pair<uint8_t, std::u16string_view>::first);
    Profile += Level != std::end(Levels) ? Text_String(Level->second) : u"@" + Text_String::Number_Make(Sequence.Level);
    Stream_Field_Set(Video_Format_Profile, Profile);
    Stream_Field_Set(Video_Codec_Profile, Profile);
    Stream_Field_Set(Video_Width, Sequence.Width);
    Stream_Field_Set(Video_Height, Sequence.Height);
    if (Sequence.Frame_Rate_Code && Sequence.Frame_Rate_Code < std::size(Frame_Rates))
        Stream_Field_Set(Video_FrameRate, Frame_Rates[Sequence.Frame_Rate_Code]);
    // Code 1 means square pixels, while codes 2 to 4 give the shape of the whole picture.
    if (Sequence.Aspect_Ratio == 1)
        Stream_Field_Set(Video_PixelAspectRatio, 1.0, Field_Write::Replace);
    else if (Sequence.Aspect_Ratio && Sequence.Aspect_Ratio < std::size(Aspect_Ratios) && Sequence.Height)
    {
        double Aspect = Aspect_Ratios[Sequence.Aspect_Ratio];
        // The ratio holds for the display area, so it is scaled to the coded size. With 4:3,
        // 720x576 coded and 704x576 displayed, it becomes 1.333 * 1.25 / 1.222 = 1.364.
        if (Display.Width && Display.Height)
            Aspect *= (double{1} * Sequence.Width / Sequence.Height) / (double{1} * Display.Width / Display.Height);
        Stream_Field_Set(Video_DisplayAspectRatio, Aspect, Field_Write::Replace);
    }
    // Two bits were read, so the index is at most 3 and stays within the four entries.
    if (const auto Chroma_Format = Chroma_Formats[Sequence.Chroma_Format]; !Chroma_Format.empty())
        Stream_Field_Set(Video_Colorimetry, Chroma_Format);
    Scan_Populate();
    // Thirty bits times 400 can exceed 32 bits, hence the wider type.
    if (Sequence.Bit_Rate)
        Stream_Field_Set(Video_BitRate_Nominal, uint64_t{Sequence.Bit_Rate} * 400);
    // The initial value 5 lies just past the table, so nothing is set without a display extension.
    if (Display.Video_Format < std::size(Standards))
        Stream_Field_Set(Video_Standard, Standards[Display.Video_Format]);
    if (!Encoded_Library.empty())
        Stream_Field_Set(Video_Encoded_Library, Encoded_Library);
}

void File_AvsV::Scan_Populate()
{
    // With 10 progressive pictures out of 30 the scan type stays unset.
    if (!Picture_Count || (Progressive_Count && Progressive_Count != Picture_Count))
        return; // some of each
    // A count above zero means here that all pictures are progressive.
    if (Sequence.Progressive || Progressive_Count)
        Video_Scan_Set(*this, u"Progressive");
    else
        Video_Scan_Set(*this, u"Interlaced", Field_Order_Name(Top_First_Count, Bottom_First_Count));
}
