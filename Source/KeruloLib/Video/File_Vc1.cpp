/*
 * Reads VC-1 with start codes, or a bare sequence header or frame as a container holds them. The
 * sequence header fills Header, on which the layout of entry points and frames depends, so it has
 * to come first. An entry point that reads well accepts the stream, or the header itself when it
 * stands alone. Frames add to the counts and to the field pattern, from which Streams_Populate
 * derives scan type and film rate.
 */
#include "KeruloLib/Video/File_Vc1.h"

#include "KeruloLib/Framework/Video_Scan.h"
#include "KeruloLib/Video/Pulldown.h"

namespace
{
constexpr size_t Fields_Wanted = 60; ///< characters: two for each frame

constexpr auto Replace = Field_Write::Replace;
}

File_Vc1::File_Vc1()
{
    Sync_Budget = 64 * 1024;
    Frame_Count_Limit = 30;
}

// ---- Elements

bool File_Vc1::Code_Wanted(uint8_t Code) const
{
    // Entry points and frames cannot be read before the sequence header has told their layout.
    return Code == Sequence_Header || (Header_Seen && (Code == Frame || Code == Entry_Point));
}

void File_Vc1::Span_Header_Read()
{
    // Some writers keep the start codes of frames.
    const bool Has_Start_Code = Frames_Without_Start_Code && Span_Left() > 4 && Buffer_Peek_Int32BE() >> 4 == 0x10;
    // The shift drops the low four bits, so 00 00 01 0D passes: 0x10D >> 4 is 0x10.
    if (Has_Start_Code || (!Header_Without_Start_Code && !Frames_Without_Start_Code))
    {
        File__Start_Codes::Span_Header_Read();
        return;
    }
    // Without a start code the whole buffer is one element. If both flags are set, it is taken as
    // the header.
    Span_Code_Set(Header_Without_Start_Code ? Sequence_Header : Frame);
    Span_Length_Set(Span_Size);
}

void File_Vc1::Span_Data_Read()
{
    switch (Span_Code)
    {
    case Frame:
        Frame_Read();
        break;
    case Entry_Point:
        Entry_Point_Read();
        break;
    case Sequence_Header:
        Sequence_Header_Read();
        break;
    case End_Of_Sequence:
    case Slice:
    case Field:
        break;
    default:
        if (Span_Code < User_Data_First || Span_Code > User_Data_Last)
            Span_Data_Short();
        break;
    }
}

void File_Vc1::Sequence_Header_Read()
{
    // Filled apart from Header, which is replaced only once the element has proved healthy. A
    // damaged header leaves the earlier one in place.
    Sequence Read;
    Bits_Attach();
    Read.Profile = Bits_Read_U8(2);
    if (Read.Profile == Complex)
    {
        Span_Mark_Broken();
        return;
    }
    // With the two bits of the profile and the closing one bit this makes 32 bits.
    if (Read.Profile != Advanced)
        Bits_Skip(29);
    else
    {
        Read.Level = Bits_Read_U8(3);
        Read.Chroma_Format = Bits_Read_U8(2);
        Bits_Skip(9); // hints for processing after the decoder
        Read.Width = Bits_Read_U16(12);
        Read.Height = Bits_Read_U16(12);
        Read.Pulldown = Bits_Read_Flag();
        Read.Interlaced = Bits_Read_Flag();
        Read.Frames_Counted = Bits_Read_Flag();
        Bits_Skip(2);
        Read.Segmented = Bits_Read_Flag();
        if (Bits_Read_Flag())
            Display_Read(Read);
        if (Bits_Read_Flag())
            Buffers_Read(Read);
    }
    Bits_Expect_One();
    Zeros_Expect();
    if (!Span_Is_Healthy())
        return;

    Header = std::move(Read);
    Header_Seen = true;
    // No entry point is awaited here: the header alone is enough to describe the stream.
    if (Header_Without_Start_Code)
    {
        Parse_Accept();
        Parse_Finish();
    }
}

void File_Vc1::Display_Read(Sequence& Read)
{
    Bits_Skip(28); // size
    if (Bits_Read_Flag())
    {
        Read.Aspect_Ratio = Bits_Read_U8(4);
        // 15 means that the pixel's width and height follow as numbers instead of a table code.
        if (Read.Aspect_Ratio == 15)
        {
            Read.Pixel_Width = Bits_Read_U8(8);
            Read.Pixel_Height = Bits_Read_U8(8);
        }
    }
    if (Bits_Read_Flag())
    {
        // In steps of 1/32 Hz, less one: 799 is read as 800, which Frame_Rate turns into 25.
        if (Bits_Read_Flag())
            Read.Frame_Rate_32 = Bits_Read_U16(16) + 1;
        else
        {
            Read.Frame_Rate_N = Bits_Read_U8(8);
            Read.Frame_Rate_D = Bits_Read_U8(4);
        }
    }
    if (Bits_Read_Flag())
        Bits_Skip(24); // colours
}

void File_Vc1::Buffers_Read(Sequence& Read)
{
    const auto Count = Bits_Read_U8(5);
    Bits_Skip(4);
    const auto Exponent = Bits_Read_U8(4);
    for (uint8_t Buffer = 0; Buffer < Count; Buffer++)
    {
        Bits_Skip(16); // rate
        // The size is stored less one, the exponent too: 999 and 3 give 1000 << 4 = 16000. The
        // number of entries matters as well, since Entry_Point_Read skips a byte for each.
        Read.Buffer_Sizes.push_back((Bits_Read_U16(16) + 1U) << (Exponent + 1));
    }
}

void File_Vc1::Entry_Point_Read()
{
    Bits_Attach();
    Bits_Skip(6);
    const bool Has_Long_Vectors = Bits_Read_Flag();
    Bits_Skip(6);
    Bits_Skip(Header.Buffer_Sizes.size() * 8);
    if (Bits_Read_Flag())
        Bits_Skip(24); // size
    // This flag is there only if long vectors were announced, six bits and the buffers earlier.
    if (Has_Long_Vectors)
        Bits_Skip_Flag();
    for (int Range = 0; Range < 2; Range++)
        if (Bits_Read_Flag())
            Bits_Skip(3);
    // A one bit and zeros close the element. If they are missing, the fields were misread and the
    // stream is not accepted.
    Bits_Expect_One();
    Zeros_Expect();
    if (Span_Is_Healthy())
        Parse_Accept();
}

void File_Vc1::Frame_Read()
{
    Frame_Count++;
    Frame_Counter++;
    if (Header.Profile == Advanced)
        Frame_Advanced_Read();
    if (Span_Is_Healthy() && !Is_Filled() && Frame_Count >= Frame_Count_Limit &&
        (Is_Subparser || Library_Settings::Get().ParseSpeed_Read() <= 0.01f))
        Parse_Finish();
}

void File_Vc1::Frame_Advanced_Read()
{
    enum Picture_Type : uint8_t // as the prefix code numbers them
    {
        I,
        P,
        B,
        Bi,
        Skipped,
    };
    Bits_Attach();
    // The && decides which bits are read: a progressive sequence has neither flag, and the second
    // follows only if the first is set. Reading them unconditionally would shift what comes after.
    const bool Is_Interlaced = Header.Interlaced && Bits_Read_Flag();
    const bool Is_In_Fields = Is_Interlaced && Bits_Read_Flag();
    Progressive_Count += !Is_Interlaced;
    // Three bits name the types of both fields, and halving them keeps that of the first: 5 stands
    // for B and Bi, and 5 / 2 = 2 is B.
    const auto Type = Is_In_Fields ? Bits_Read_U8(3) / 2 : Bits_Read_Prefix_Code();
    if (Type != Skipped && Header.Frames_Counted)
        Bits_Skip(8);
    // Other sequences add nothing to the field pattern or to Bottom_First_Count.
    if (!Header.Pulldown || !Header.Interlaced || Header.Segmented)
        return;
    const bool Top_First = Bits_Read_Flag();
    const bool Is_Repeated = Bits_Read_Flag();
    if (Span_Is_Healthy())
        Fields_Count(Top_First, Is_Repeated, Type == B || Type == Bi);
}

/// Frames that others refer to are shown after the B frames that follow them.
void File_Vc1::Fields_Count(bool Top_First, bool Is_Repeated, bool Is_Bidirectional)
{
    Bottom_First_Count += !Top_First;
    if (Fields_Shown.size() >= Fields_Wanted)
        return;
    // Fields_Held starts with the reference frame, followed by its B frames. When the next
    // reference comes, the first two characters move to the end: "B3B2T3" is added as "B2T3B3".
    // The last group stays held, as no reference follows it.
    if (!Is_Bidirectional && !Fields_Held.empty())
    {
        Fields_Shown += Fields_Held.substr(2) + Fields_Held.substr(0, 2);
        Fields_Held.clear();
    }
    Fields_Held += Top_First ? 'T' : 'B';
    Fields_Held += Is_Repeated ? '3' : '2';
}

// ---- The fields

void File_Vc1::Streams_Populate()
{
    static constexpr std::u16string_view Profiles[] = {u"SP", u"MP", u"CP", u"AP"};

    Stream_Create(Stream_Kind::Video);
    Stream_Field_Set(Video_Format, u"VC-1");
    Stream_Field_Set(Video_Codec, Header_Without_Start_Code ? u"WMV3" : u"VC-1");
    Stream_Field_Set(Video_Resolution, 8);
    Text_String Profile(Profiles[Header.Profile]);
    if (Header.Profile == Advanced)
        Profile += u"@L" + Text_String::Number_Make(Header.Level);
    Stream_Field_Set(Video_Format_Profile, Profile);
    Stream_Field_Set(Video_Codec_Profile, Profile);
    if (Header.Chroma_Format == 1)
        Stream_Field_Set(Video_Colorimetry, u"4:2:0");
    if (Header.Width && Header.Height)
    {
        // Sizes are stored as half the number of pixels less one: 959 gives 1920.
        Stream_Field_Set(Video_Width, 2 * Header.Width + 2);
        Stream_Field_Set(Video_Height, 2 * Header.Height + 2);
    }
    Stream_Field_Set(Video_PixelAspectRatio, Pixel_Aspect_Ratio(), Replace);
    if (const double Rate = Frame_Rate(); Rate > 0)
        Stream_Field_Set(Video_FrameRate, Rate);
    Scan_Populate();
    for (const auto Size : Header.Buffer_Sizes)
        Stream_Field_Set(Video_BufferSize, Size);
}

double File_Vc1::Pixel_Aspect_Ratio() const
{
    static constexpr double Ratios[] = {1, 1, 12.0 / 11, 10.0 / 11, 16.0 / 11, 40.0 / 33, 24.0 / 11, 20.0 / 11,
        32.0 / 11, 80.0 / 33, 18.0 / 11, 15.0 / 11, 64.0 / 33, 160.0 / 99};
    // An explicit pixel size goes before the table. Codes beyond the 14 entries count as square.
    if (Header.Pixel_Width && Header.Pixel_Height)
        return static_cast<double>(Header.Pixel_Width) / Header.Pixel_Height;
    return Header.Aspect_Ratio < std::size(Ratios) ? Ratios[Header.Aspect_Ratio] : 1;
}

double File_Vc1::Frame_Rate() const
{
    static constexpr double Numerators[] = {0, 24000, 25000, 30000, 50000, 60000, 48000, 72000};
    if (Header.Frame_Rate_32)
        return Header.Frame_Rate_32 / 32.0;
    // The divisor code is 1 for 1000 and 2 for 1001: codes 1 and 2 give 24000 / 1001 = 23.976. The
    // callers take 0 as unknown and write nothing.
    if (Header.Frame_Rate_N >= std::size(Numerators) || !Header.Frame_Rate_D || Header.Frame_Rate_D > 2)
        return 0;
    return Numerators[Header.Frame_Rate_N] / (Header.Frame_Rate_D == 1 ? 1000 : 1001);
}

void File_Vc1::Scan_Populate()
{
    if (Header.Interlaced && !Frame_Count)
        return; // only the frames tell
    // With 30 frames, 10 progressive ones make it Mixed, none Interlaced and 30 Progressive.
    const bool Is_Interlaced = Header.Interlaced && Progressive_Count < Frame_Count;
    const auto* const Type = !Is_Interlaced ? u"Progressive" : Progressive_Count ? u"Mixed" : u"Interlaced";
    Video_Scan_Set(*this, Type);
    // A single frame with the bottom field first decides for BFF.
    if (Header.Interlaced)
        Stream_Field_Set(Video_ScanOrder, Bottom_First_Count ? u"BFF" : u"TFF");

    const auto* const Film = Pulldown_Find(Fields_Shown);
    if (!Film)
        return;
    // Film stored with repeated fields: this replaces the scan type above and the rate that
    // Streams_Populate wrote before the call.
    Video_Scan_Set(*this, u"Progressive", Film->Name, Replace);
    if (const double Rate = Frame_Rate(); Rate > 0)
        Stream_Field_Set(Video_FrameRate, Rate * Film->Frames_Kept, Replace);
}
