/*
 * Describes MPEG-1 and MPEG-2 video from its start codes. Span_Data_Read sends each wanted element
 * to its reader, and the readers move Span_Codes_Expected along from header to picture to slice,
 * which decides what counts until the stream is described. Picture headers fill Frames, addressed
 * by Frames_Base plus the temporal reference, and count the fields shown. The first slice of a
 * picture can accept the stream and trigger its description. Sampling_Checkpoint may then jump
 * towards the end of a long file, where later time codes yield the duration.
 */
#include "KeruloLib/Video/File_Mpegv.h"

#include "KeruloLib/Video/Mpegv_Names.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace
{
constexpr uint64_t Pictures_Always = 250'000; ///< are read, however small they are
constexpr uint64_t Picture_Size_Usual = 200;  ///< a black one has more
constexpr size_t Frames_Kept = 1024;
constexpr size_t Frames_Ahead = 16; ///< more than come between a picture and those shown before it
}

// Code_Wanted searches these lists by bisection, so each must stay in ascending order.
const std::array<uint64_t, 2> File_Mpegv::After_Jump = {Picture_Header, Gop_Header};
const std::array<uint64_t, 4> File_Mpegv::After_Header = {Picture_Header, User_Data, Extension, Gop_Header};
const std::array<uint64_t, 3> File_Mpegv::After_Slice = {Picture_Header, Sequence_Header, Gop_Header};
const std::array<uint64_t, 34> File_Mpegv::After_Picture = [] {
    std::array<uint64_t, 34> Codes = {};
    // All 34 places are numbered from Slice_First, then the last three are overwritten: 31 slice
    // codes remain, followed by user data, extension and group header.
    std::iota(Codes.begin(), Codes.end(), uint64_t{Slice_First});
    std::copy_n(After_Header.begin() + 1, 3, Codes.end() - 3);
    return Codes;
}();

File_Mpegv::File_Mpegv()
{
    Sync_Budget = 64 * 1024;
    Error_Factor = 2;
    Timing_Wanted = true;
    Frame_Count_Limit = 40;
}

void File_Mpegv::Input_Jumped()
{
    // From now on Duration_Conclude relies on time codes. The first one is kept, and the last must
    // come from behind the jump.
    Is_Whole = false;
    Time_Code_Last.reset();
    // Without a reference the next picture cannot pass for a second field, and no picture
    // extension can write into the emptied Frames.
    Picture.Temporal_Reference.reset();
    Frames.clear();
    Frames_Base = 0;
    Captions_Next = {};
    for (auto* const Carrier : Carriers())
        Carrier->Input_Reset();
    Span_Codes_Expected = After_Jump;
}

// ---- Elements

/// Only the first slice of a picture is looked at, and none once the stream was described.
bool File_Mpegv::Code_Wanted(uint8_t Code) const
{
    if (Code >= System_First || Code == Sequence_Header)
        return true;
    // Without a sequence header there is no size or rate to relate the other elements to, so they
    // are left out until one was read.
    if (!Sequence.Seen)
        return false;
    // Slice_Read switches to After_Slice, which holds no slice code, so the remaining slices of
    // the picture fail this search.
    if (Code >= Slice_First && Code <= Slice_Last)
        return !Is_Filled() && std::ranges::binary_search(Span_Codes_Expected, Code);
    return Code == Picture_Header || Code == User_Data || Code == Extension || Code == Gop_Header;
}

bool File_Mpegv::Sync_Verify()
{
    // The allowance grows with the data: after 100,000,000 bytes it is 250,000 + 500,000 pictures.
    // Only a long run of tiny pictures exceeds it.
    if (Picture_Count > Pictures_Always + Bytes_Consumed / Picture_Size_Usual)
    {
        Parse_Finish(); // which a container may not allow
        Buffer_Cursor = Buffer_Length;
        return false;
    }
    // The cursor may lie past the end of the buffer; the clamp keeps the unsigned difference from
    // wrapping.
    const auto Left = [this] { return Buffer_Length - std::min(Buffer_Cursor, Buffer_Length); };
    while (Left() && Buffer_Data[Buffer_Cursor] == 0xFF)
        Buffer_Cursor++;
    // Surplus zeros are dropped until two are left before the next other byte: 00 00 00 00 01
    // becomes 00 00 01.
    while (Left() >= 3 && !Buffer_Data[Buffer_Cursor] && !Buffer_Data[Buffer_Cursor + 1] &&
           !Buffer_Data[Buffer_Cursor + 2])
        Buffer_Cursor++;
    if (File__Start_Codes::Sync_Verify())
        return true;
    // A stream of a single picture.
    if (Frame_Count && (Payload_Whole || (!Is_Subparser && Buffer_Origin + Buffer_Length >= Input_Size)))
        Parse_Accept();
    return false;
}

void File_Mpegv::Span_Data_Read()
{
    const auto Code = static_cast<uint8_t>(Span_Code);
    if (!Code_Wanted(Code))
        return;
    if (Code >= Slice_First && Code <= Slice_Last)
    {
        Slice_Read();
        return;
    }
    switch (Code)
    {
    case Picture_Header:
        Picture_Header_Read();
        break;
    case User_Data:
        User_Data_Read();
        break;
    case Sequence_Header:
        Sequence_Header_Read();
        break;
    case Extension:
        Extension_Read();
        break;
    case Gop_Header:
        Gop_Header_Read();
        break;
    default:
        Span_Data_Short();
        break;
    }
}

void File_Mpegv::Sequence_Header_Read()
{
    Bits_Attach();
    const uint16_t Width = Bits_Read_U16(12);
    const uint16_t Height = Bits_Read_U16(12);
    const uint8_t Aspect_Ratio = Bits_Read_U8(4);
    const uint8_t Frame_Rate_Code = Bits_Read_U8(4);
    const uint32_t Bit_Rate_Read = Bits_Read_U32(18);
    Bits_Expect_One();
    const uint16_t Vbv_Buffer_Size = Bits_Read_U16(10);
    Bits_Skip_Flag();
    const auto Intra = Bits_Read_Flag() ? Matrix_Read() : Text_String();
    const auto Non_Intra = Bits_Read_Flag() ? Matrix_Read() : Text_String();
    Bits_Detach();
    if (Span_Left())
        Buffer_Skip_Bytes(1); // not always zero
    Zeros_Expect();
    // Members are changed only below this point, so a damaged header leaves the earlier values in
    // place.
    if (!Span_Is_Healthy())
        return;

    if (!Sequence.Seen)
        Span_Codes_Expected = After_Header;
    Sequence = {Width, Height, Aspect_Ratio, Frame_Rate_Code, Vbv_Buffer_Size, true};
    // A header that loads no matrix does not clear one loaded earlier.
    if (!Intra.empty())
        Intra_Matrix = Intra;
    if (!Non_Intra.empty())
        Non_Intra_Matrix = Non_Intra;
    if (!Bit_Rate)
        Bit_Rate = Bit_Rate_Read;
    // The first rate stays the reference, and a single deviation makes this false for good.
    Bit_Rate_Constant &= *Bit_Rate == Bit_Rate_Read;

    Picture.Temporal_Reference.reset();
    Frames_Trim();
    // The temporal references of the pictures that follow count from the end of what is stored.
    Frames_Base = Frames.size();
}

void File_Mpegv::Frames_Trim()
{
    // At 2048 entries the oldest 1024 go, and caption positions move along: 1500 becomes 476, 300
    // becomes 0. Frames_Base is not adjusted here, so a caller has to set it anew afterwards.
    if (Frames.size() < 2 * Frames_Kept)
        return;
    Frames.erase(Frames.begin(), Frames.begin() + Frames_Kept);
    for (auto& Next : Captions_Next)
        Next -= std::min(Next, Frames_Kept);
}

Text_String File_Mpegv::Matrix_Read()
{
    Text_String Text;
    for (int Value = 0; Value < 64; Value++)
        Text += Text_String::Hex8_Make(Bits_Read_U8(8));
    return Text;
}

void File_Mpegv::Extension_Read()
{
    // MPEG-1 has no extensions, so meeting one is enough to tell the version. The readers below
    // continue with the bits attached here, right after the four of the kind.
    Mpeg_Version = 2;
    Bits_Attach();
    const uint8_t Kind = Bits_Read_U8(4);
    if (Kind == 1)
        Sequence_Extension_Read();
    else if (Kind == 2)
        Display_Extension_Read();
    else if (Kind == 8)
        Picture_Extension_Read();
}

void File_Mpegv::Sequence_Extension_Read()
{
    // Reading goes into a copy that replaces the member only if the whole extension was sound.
    auto Read = Sequence_More;
    Read.Profile_Level = Bits_Read_U8(8);
    Read.Progressive = Bits_Read_Flag();
    Read.Chroma_Format = Bits_Read_U8(2);
    Read.Width = Bits_Read_U8(2);
    Read.Height = Bits_Read_U8(2);
    Read.Bit_Rate = Bits_Read_U16(12);
    Bits_Expect_One();
    Read.Vbv_Buffer_Size = Bits_Read_U8(8);
    Bits_Skip_Flag();
    Read.Frame_Rate_N = Bits_Read_U8(2);
    Read.Frame_Rate_D = Bits_Read_U8(5);
    Zeros_Expect();
    if (Span_Is_Healthy())
        Sequence_More = Read;
}

void File_Mpegv::Display_Extension_Read()
{
    auto Read = Display;
    Read.Video_Format = Bits_Read_U8(3);
    if (Bits_Read_Flag())
        Bits_Skip(24); // colours
    Read.Width = Bits_Read_U16(14);
    Bits_Expect_One();
    Read.Height = Bits_Read_U16(14);
    if (Span_Is_Healthy())
        Display = Read;
}

void File_Mpegv::Picture_Extension_Read()
{
    Bits_Skip(18);
    const uint8_t Structure = Bits_Read_U8(2);
    const bool Top_Field_First = Bits_Read_Flag();
    Bits_Skip(5);
    const bool Repeat_First_Field = Bits_Read_Flag();
    Bits_Skip_Flag();
    const bool Progressive = Bits_Read_Flag();
    if (Bits_Read_Flag())
        Bits_Skip(20); // of a composite signal
    Zeros_Expect();
    if (!Span_Is_Healthy())
        return;

    constexpr uint8_t Structure_Frame = 3;
    Picture.Structure = Structure;
    // Structure 1 is a top field and 2 a bottom field. For field pictures the flag says nothing
    // about order; the kind of the first field does.
    Picture.Top_Field_First = Structure == Structure_Frame ? Top_Field_First : Structure == 1;
    if (!Picture.Second_Field && Picture.Temporal_Reference)
    {
        Progressive_Count += Progressive;
        Picture.Top_Field_First ? Top_First_Count++ : Bottom_First_Count++;
        // The picture header already counted two fields. Interlaced sequences repeat one field;
        // progressive ones show the whole frame twice or, with the top field flag, three times,
        // which makes 2 + 4 = 6 fields.
        if (Repeat_First_Field)
            Fields_Shown += !Sequence_More.Progressive ? 1 : Top_Field_First ? 4 : 2;

        static constexpr std::u16string_view Types = u"?IPBD???";
        // The entry exists, because Picture_Header_Read made room for it, and the places that move
        // Frames_Base otherwise reset the reference.
        auto& Shown = Frames[Frames_Base + *Picture.Temporal_Reference];
        Shown.Type = Types[Picture.Type];
        Shown.Top_Field_First = Picture.Top_Field_First;
        Shown.Repeat_First_Field = Repeat_First_Field;
    }
    Ancillary_Take();
}

void File_Mpegv::Gop_Header_Read()
{
    if (!Is_Filled() && !Span_Code_Expected())
        return;
    Bits_Attach();
    const uint32_t Time_Code = Bits_Read_U32(27); // with the flags for drop frame, closed group and broken link
    Zeros_Expect();
    // Bit 14 is the marker between minutes and seconds, which has to be set.
    if (!(Time_Code >> 14 & 1))
        Span_Mark_Broken();
    if (!Span_Is_Healthy())
        return;

    Span_Codes_Expected = After_Header;
    Picture.Temporal_Reference.reset();
    if (!Time_Code_First || !Frame_Count) // a container may repeat the first headers
    {
        Time_Code_First = Time_Code;
        Time_Code_Count = 0;
    }
    Time_Code_Last = Time_Code;
    Time_Code_Count++;
    // Duration_Conclude adds the fields shown after this point to the time of the last group.
    Fields_Before_Last = Fields_Shown;
}

void File_Mpegv::Picture_Header_Read()
{
    if (!Is_Filled() && !Span_Code_Expected())
        return;
    Bits_Attach();
    const uint16_t Temporal_Reference = Bits_Read_U16(10);
    const uint8_t Type = Bits_Read_U8(3);
    const uint16_t Vbv_Delay = Bits_Read_U16(16);
    if (Type == 2 || Type == 3)
        Bits_Skip(4);
    if (Type == 3)
        Bits_Skip(4);
    // Each extra byte is announced by a set flag, hence nine bits a turn.
    while (Bits_Left() && Bits_Peek_Flag())
        Bits_Skip(9);
    Zeros_Expect();
    if (!Span_Is_Healthy())
        return;

    Picture_Count++;
    // Two fields of one frame share their temporal reference. This must be compared before the new
    // one is stored.
    Picture.Second_Field = Picture.Temporal_Reference == Temporal_Reference;
    Picture.Temporal_Reference = Temporal_Reference;
    Picture.Type = Type;
    Picture.Captions = 0;
    Picture.Vbv_Delay = Vbv_Delay;
    size_t Index = Frames_Base + Temporal_Reference;
    if (Index >= Frames.size() + Frames_Ahead)
    {
        // Without headers of groups the numbers go on after a sequence header.
        Frames_Trim();
        // The new picture is put a fixed distance past the end, and the base is set to fit. After
        // a jump Frames is empty, so reference 20 lands at 16; the base wraps below zero, but
        // adding reference 21 wraps back to 17.
        Index = Frames.size() + Frames_Ahead;
        Frames_Base = Index - Temporal_Reference;
    }
    if (Index >= Frames.size())
        Frames.resize(Index + 1);
    Frames[Index].Seen = true;
    // A second field belongs to a frame that was already counted with both its fields.
    if (!Picture.Second_Field)
    {
        Frame_Count++;
        Frame_Counter++;
        B_Frame_Count += Type == 3;
        Fields_Shown += 2;
    }
    if (Is_Filled())
        return;
    Span_Codes_Expected = After_Picture;
}

void File_Mpegv::Slice_Read()
{
    Span_Skip();
    Span_Codes_Expected = After_Slice;
    const bool Is_End = Payload_Whole || (!Is_Subparser && Span_End_At(Span_Level_Read()) >= Input_Size);
    if (Frame_Count >= 2 || Is_End)
        Parse_Accept();
    // Captions may start late or pause, so once some were found 400 frames are read instead of 40.
    if (Frame_Count >= Frame_Count_Limit * (Captions_Found() ? 10 : 1))
        Streams_Fill();
}

// ---- The end

/// The beginning of a long file describes it, and its end tells how long it is.
void File_Mpegv::Sampling_Checkpoint()
{
    // The header counts in units of 400 bit/s, or 50 bytes a second: 10,000 units are 4 Mbit/s and
    // give 1,000,000 bytes.
    const uint64_t Sample_Size = Bit_Rate ? uint64_t{*Bit_Rate} * 100 : 1024 * 1024; // two seconds
    const uint64_t Position = Span_Position();
    if (Is_Subparser)
    {
        if (!Is_Filled())
            return;
    }
    else if (Input_Size <= 2 * Sample_Size || Position <= Sample_Size || Position >= Input_Size - Sample_Size ||
             Library_Settings::Get().ParseSpeed_Read() > 0.01f)
        return;
    // With captions the reading goes on to ten times the sample, unless enough frames came before.
    if (Captions_Found() && Frame_Count < 10 * Frame_Count_Limit &&
        (Is_Subparser || Input_Size <= 20 * Sample_Size || Position <= 10 * Sample_Size ||
            Position >= Input_Size - 10 * Sample_Size))
        return;

    Time_Code_Last.reset();
    Streams_Fill();
    Checkpoint_Done = true;
    // The size check above ensures that this does not fall below zero; a container's data is never
    // jumped in.
    if (!Is_Subparser)
        Parse_Jump(Input_Size - 2 * Sample_Size);
}

double File_Mpegv::Frame_Rate() const
{
    // The extension scales the base rate: 30 with N = 1 and D = 2 gives 30 * 2 / 3 = 20, and zeros
    // leave it as it is.
    return Mpegv_Frame_Rates[Sequence.Frame_Rate_Code] * (Sequence_More.Frame_Rate_N + 1) /
           (Sequence_More.Frame_Rate_D + 1);
}

/// The number of a frame since midnight.
int64_t File_Mpegv::Time_Code_Frame(uint32_t Time_Code) const
{
    const int64_t Minutes = (Time_Code >> 21 & 0x1F) * 60 + (Time_Code >> 15 & 0x3F);
    const int64_t Seconds = Time_Code >> 8 & 0x3F;
    const int64_t Nominal_Rate = std::llround(Frame_Rate());
    int64_t Number = (Minutes * 60 + Seconds) * Nominal_Rate + (Time_Code >> 2 & 0x3F);
    // Drop frame codes skip two numbers at 30 a second in each minute but every tenth. So
    // 00:01:00:02 is 1802 - 2 = 1800, and ten minutes are 18000 - 9 * 2 = 17982.
    if (Time_Code >> 26 & 1)
        Number -= (Minutes - Minutes / 10) * (Nominal_Rate / 15);
    return Number;
}

/// Where pictures were passed over the time codes tell how many.
void File_Mpegv::Duration_Conclude()
{
    if (Frame_Rate() <= 0)
        return;
    double Shown = Fields_Shown / 2.0;
    if (Is_Subparser || !Is_Whole)
    {
        if (!Time_Code_First || !Time_Code_Last)
            return;
        const int64_t Span = Time_Code_Frame(*Time_Code_Last) - Time_Code_Frame(*Time_Code_First);
        if (Span < 0 || (!Span && Time_Code_Count > 1))
            return; // time codes that stand still or begin again tell nothing
        // The last code marks the start of its group, so the pictures after it are added: 1500
        // frames between the codes and 24 fields make 1512, or 60480 ms at 25 a second.
        Shown = Span + (Fields_Shown - Fields_Before_Last) / 2.0;
    }
    if (Shown > 0)
        Stream_Field_Set(0, Video_Duration, std::llround(Shown * 1000 / Frame_Rate()));
}

void File_Mpegv::Streams_Conclude()
{
    Duration_Conclude();
    if (!Is_Subparser && Input_Size != Unknown)
        Stream_Field_Set(0, Video_StreamSize, Input_Size); // no container takes any of it
    for (const auto Carriage : {Atsc, Scte_20})
        Captions_Show(Carriage);
    // A carrier is finished before its streams are merged, and one that never accepted its data
    // adds none.
    for (auto* const Carrier : Carriers())
        if (Carrier->Is_Accepted() && !Carrier->Is_Finished())
        {
            Carrier->Parse_Finish();
            Subparser_Streams_Merge(Carrier);
        }
}
