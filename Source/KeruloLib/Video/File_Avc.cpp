/*
 * Reads H.264 video unit by unit, behind start codes or, after a configuration record, behind
 * length prefixes. Span_Header_Read finds the size of a unit, Code_Wanted decides whether it is
 * worth reading, and Unit_Read removes the escapes and hands it to the reader of its type.
 * Parameter sets fill the shared Sequence, without which slice headers can't be read. Slices make
 * up pictures, which wait until their place in the shown order is known; then their types and
 * captions are passed on. Frames_Check accepts and fills the stream by the number of pictures.
 */
#include "KeruloLib/Video/File_Avc.h"

#include "KeruloLib/Video/Avc_Names.h"

#include <algorithm>
#include <utility>

using namespace std::string_view_literals;

namespace
{
// This code and the next lie above 0xFF, so no header byte can be taken for them.
constexpr uint64_t Config_Record = 0x100; ///< the code of an element that is no unit
constexpr uint64_t Empty_Unit = 0x101;
constexpr size_t Slice_Header_Maximum = 32; ///< more than what is read of one
constexpr size_t Duplicate_Unit_Maximum = 16 * 1024 * 1024;
constexpr size_t Pictures_Late = 16; ///< as many as a decoder can hold
// Sequence sets of these profiles have extra fields for chroma format, bit depths and scaling
// lists. Expecting them in other profiles would put all later fields out of place.
constexpr uint8_t Profiles_Extended[] = {44, 83, 86, 100, 110, 118, 122, 128, 244};

/// In front of a byte that would make a start code, an encoder puts a 3.
void Escapes_Remove(std::span<const uint8_t> Escaped, std::vector<uint8_t>& Clean)
{
    Clean.clear();
    size_t Zeros = 0;
    for (const uint8_t Byte : Escaped)
    {
        // 00 00 03 01 becomes 00 00 01. The count starts anew behind a removed byte, so 00 00 03
        // 00 00 03 loses both.
        if (Zeros >= 2 && Byte == 3)
        {
            Zeros = 0;
            continue;
        }
        Zeros = Byte ? 0 : Zeros + 1;
        Clean.push_back(Byte);
    }
}
}

File_Avc::File_Avc()
{
    Sync_Budget = 64 * 1024;
    Timing_Wanted = true;
    Frame_Count_Limit = 64;
}

void File_Avc::Input_Jumped()
{
    // What ties a picture to its neighbours is dropped. The parameter sets stay, so slices can be
    // read right after the jump.
    Unit_Is_Waited_For = false;
    Order_High = Order_Low = 0;
    Coded_Field = {};
    Current = {};
    Waiting.clear();
    Captions_Read.clear();
    if (Captions)
        Captions->Input_Reset();
}

void File_Avc::Options_Changed()
{
    if (!Settings || !Copy_Allowed)
        return;
    while (const auto Request = Duplicate_Wishes.Next(*Settings))
        Duplicate.Request_Apply(*Request);
    // A copy needs whole units, slices included, so far more data may have to be held until the
    // end of one arrives.
    if (Duplicate.Is_Wanted())
        Pending_Limit = Duplicate_Unit_Maximum;
}

bool File_Avc::File_Header_Probe()
{
    // A configuration record begins with its version, 1, while a start code begins with 0.
    if (!Sync_Required && Buffer_Length && *Buffer_Data != 1)
        Sync_Required = true; // start codes after all
    return !Sync_Required || File__Start_Codes::File_Header_Probe();
}

void File_Avc::Sync_First_Found()
{
    // The slices of MPEG and AVS video could be units; the headers that these streams begin with could not.
    const size_t Code = Buffer_Cursor + 3;
    if (Sync_Required && !Is_Subparser && Code < Buffer_Length &&
        (Buffer_Data[Code] == 0xB0 || Buffer_Data[Code] == 0xB3))
        Parse_Reject();
    else
        Options_Changed();
}

bool File_Avc::Sync_Seek()
{
    // A lone picture has no second one behind it that would make Frames_Check accept the stream,
    // so the end of the input does.
    const bool Is_Found = File__Start_Codes::Sync_Seek();
    // A stream of a single picture.
    const bool Is_End = !Is_Subparser && !Is_Found && Buffer_Origin + Buffer_Length >= Input_Size;
    if (Frame_Count && (Payload_Whole || Is_End))
        Parse_Accept();
    return Is_Found;
}

// ---- Units

/// A unit is read when the parameter sets that it depends on were. Once the stream was described, only to copy it.
bool File_Avc::Code_Wanted(uint8_t Header) const
{
    const bool Is_Copied = Duplicate.Is_Wanted();
    if (Units_Unwanted && !Is_Copied)
        return false;
    // Either kind of sequence set will do, as a stream may hold nothing but the units of an
    // additional view.
    const bool Has_Sequence = !Sequence_Profiles.empty() || !Subset_Profiles.empty();
    switch (Header & 0x1F)
    {
    case Sei:
        return !Units_Unwanted;
    case Sequence_Set:
    case Subset_Sequence_Set:
        return true;
    case Picture_Set:
        return Has_Sequence;
    case Slice:
    case Slice_Idr:
        return Picture_Set_Seen;
    case Slice_Extension:
        // Beside a plain sequence set these slices are another view, of interest only for a copy;
        // without one they are the pictures themselves.
        return Picture_Set_Seen && (Sequence_Profiles.empty() || Is_Copied);
    default:
        return false;
    }
}

void File_Avc::Span_Header_Read()
{
    // While a unit is waited for, its header is read anew each time. The times from the first try
    // are kept, because those that came with later data needn't be its own.
    if (!std::exchange(Unit_Is_Waited_For, false))
        Unit_Times = {Timing_Presentation, Timing_Decoding};
    if (!Sync_Required)
    {
        Prefixed_Header_Read();
        return;
    }
    Buffer_Skip_Bytes(3);
    const uint8_t Header = Buffer_Read_Int8();
    const uint8_t Type = Header & 0x1F;
    // The two bytes more than the maximum show a start code that begins at the last byte of the
    // slice header's share.
    const std::string_view Begin(reinterpret_cast<const char*>(Buffer_Data + Buffer_Cursor + Span_Offset),
        std::min(Span_Left(), Slice_Header_Maximum + 2));
    // The rest of a slice isn't waited for.
    if (!Duplicate.Is_Wanted() && (Type == Slice || Type == Slice_Idr || Type == Slice_Extension) &&
        Begin.size() == Slice_Header_Maximum + 2 && Begin.find("\0\0\1"sv) == Begin.npos)
        Span_Length_Set(Span_Offset + Slice_Header_Maximum);
    else if (!Start_Code_Span_Size())
    {
        // The size isn't known until the next start code is in the buffer.
        Unit_Is_Waited_For = true;
        Span_Wait_More();
        return;
    }
    Span_Code_Set(Header);
}

void File_Avc::Prefixed_Header_Read()
{
    if (!Config_Done)
    {
        // The first span is the configuration record, which takes up all there is; it sets
        // Length_Size for the units after it.
        Span_Code_Set(Config_Record);
        Span_Length_Set(Span_Left());
        return;
    }
    uint64_t Length = 0;
    for (size_t Byte = 0; Byte < Length_Size; Byte++)
        Length = Length << 8 | Buffer_Read_Int8();
    // A unit of length 0 doesn't even have a header byte, so none may be read.
    Span_Code_Set(Length ? Buffer_Read_Int8() : Empty_Unit);
    // The prefix doesn't count itself: four bytes that say 10 make a span of 14.
    Span_Length_Set(Length_Size + Length);
}

void File_Avc::Span_Data_Read()
{
    if (Span_Code == Config_Record)
    {
        Config_Record_Read();
        return;
    }
    if (Span_Code == Empty_Unit || !Code_Wanted(static_cast<uint8_t>(Span_Code)))
        return;
    // Span_Header_Read already took the header byte. Unit_Read needs it in front, hence one byte
    // back and one more in size.
    const size_t Size = Span_Left() + 1;
    Unit_Read({Buffer_Data + Buffer_Cursor - 1, Size});
    // Unit_Read works on a cleaned copy, so the span itself still has to be passed.
    Span_Skip();
    const uint8_t Type = Span_Code & 0x1F;
    if (Type == Slice || Type == Slice_Idr || Type == Slice_Extension)
    {
        Sync_Locked = false; // it may go on
        Frames_Check();
    }
}

void File_Avc::Frames_Check()
{
    // Within another parser the end of the input says nothing about this stream; there, only a
    // whole payload counts as an end.
    const bool Is_End = Payload_Whole || (!Is_Subparser && Span_End_At(Span_Level_Read()) >= Input_Size);
    // Two pictures, or one with nothing behind it, are proof enough.
    if (Frame_Count >= 2 || (Frame_Count && Is_End))
        Parse_Accept();
    // With the limit of 64 from the constructor, the stream is filled after 64 pictures, or after
    // 640 when there are captions.
    if (Is_Accepted() && !Is_Filled() && Frame_Count >= Frame_Count_Limit * (Captions ? 10 : 1))
    {
        Streams_Fill();
        if (!Duplicate.Is_Wanted() && Library_Settings::Get().ParseSpeed_Read() <= 0.01f)
            Parse_Finish();
    }
}

/// ISO/IEC 14496-15, 5.3.3.1.
void File_Avc::Config_Record_Read()
{
    Error_Budget = 1; // nothing can be read without it
    Buffer_Skip_Bytes(1);
    const uint8_t Profile = Buffer_Read_Int8();
    Buffer_Skip_Bytes(1);
    const uint8_t Level = Buffer_Read_Int8();
    // Two bits hold the size of the length prefixes less one: 0xFF gives 4.
    Length_Size = (Buffer_Read_Int8() & 3) + 1;
    // Sequence sets come first and picture sets second. The first count has five bits, so 0xE1
    // means one set; the second has the whole byte.
    for (const uint8_t Count_Mask : {0x1F, 0xFF})
        for (uint8_t Count = Buffer_Read_Int8() & Count_Mask; Count && Span_Is_Healthy(); Count--)
            if (const auto Unit = Buffer_Read_Span(Buffer_Read_Int16BE()); !Unit.empty())
                Unit_Read(Unit);
    // A record that is cut short leaves Config_Done unset, so no unit is looked for behind it.
    if (!Span_Is_Healthy())
        return;

    // Sequence now holds what the record's own sequence set said; the container's profile is noted
    // only when it differs from that.
    if (Profile != Sequence.Profile || Level != Sequence.Level)
        Container_Profile =
            u"Container profile=" + Text_String(Avc_Profile_Name(Profile)) + u"@" + Avc_Level_Name(Level);
    Config_Done = true;
    Parse_Accept();
}

void File_Avc::Unit_Read(std::span<const uint8_t> Unit)
{
    const uint8_t Header = Unit.front();
    // The top bit of a unit header must be 0.
    if (Header & 0x80)
    {
        Span_Mark_Broken();
        return;
    }
    const auto Type = static_cast<Unit_Type>(Header & 0x1F);
    const bool Is_Slice = Type == Slice || Type == Slice_Idr || Type == Slice_Extension;
    // Only the header of a slice is read, so at most 32 bytes of it are cleaned. Unit itself keeps
    // the whole slice for the copy.
    const auto Slice_Begin = Unit.subspan(1, std::min(Unit.size() - 1, Slice_Header_Maximum));
    while (Unit.size() > 1 && !Unit.back()) // they belong to the next start code
        Unit = Unit.first(Unit.size() - 1);
    Escapes_Remove(Is_Slice ? Slice_Begin : Unit.subspan(1), Unit_Clean);
    // While this lives, the reading functions take their bytes from Unit_Clean instead of the
    // buffer.
    const Span_Substitute Cleaned(*this, Unit_Clean);
    switch (Type)
    {
    case Slice_Extension:
        // Three more header bytes stand before the slice header here; reading them also moves on
        // to it. Their top bit marks scalable video.
        if (Buffer_Read_Int24BE() >> 23)
            break; // of scalable video
        [[fallthrough]];
    case Slice:
    case Slice_Idr:
        Slice_Read(Unit);
        break;
    case Sei:
        Sei_Read();
        break;
    case Sequence_Set:
    case Subset_Sequence_Set:
        Sequence_Set_Read(Type);
        // Only a sound set gets into the copy, and subset sets don't.
        if (Type == Sequence_Set && Span_Is_Healthy())
            Duplicate.Sequence_Set_Write(Unit);
        break;
    case Picture_Set:
        Picture_Set_Read();
        if (Span_Is_Healthy())
            Duplicate.Picture_Set_Write(Unit, Unit_Times);
        break;
    }
}

// ---- Parameter sets

uint32_t File_Avc::Golomb_Limited_Read(uint32_t Limit)
{
    // A value beyond the limit comes back as 0, so callers may use it as a count or a number of
    // bits before they check the span.
    const uint32_t Value = Bits_Read_Golomb();
    if (Value <= Limit)
        return Value;
    Span_Mark_Broken();
    return 0;
}

void File_Avc::Sequence_Set_Read(Unit_Type Type)
{
    // The set is gathered aside, by Vui_Read and Hrd_Read too, so a damaged one leaves Sequence as
    // it was.
    auto& New = Sequence_New = {};
    New.Profile = Buffer_Read_Int8();
    Buffer_Skip_Bytes(1);
    New.Level = Buffer_Read_Int8();
    Bits_Attach();
    const uint32_t Number = Golomb_Limited_Read(31);
    if (std::ranges::count(Profiles_Extended, New.Profile))
    {
        New.Chroma_Format = Golomb_Limited_Read(3);
        if (New.Chroma_Format == 3)
            New.Has_Colour_Planes = Bits_Read_Flag();
        // The depth is sent less 8, so the results lie between 8 and 14 bits.
        New.Luma_Bits = Golomb_Limited_Read(6) + 8;
        New.Chroma_Bits = Golomb_Limited_Read(6) + 8;
        Bits_Skip_Flag();
        if (Bits_Read_Flag())
            for (int List = 0; List < (New.Chroma_Format == 3 ? 12 : 8); List++)
                if (Bits_Read_Flag())
                    Scaling_List_Skip(List < 6 ? 16 : 64);
    }
    // Slice_Read takes this many bits for the frame number, from 4 to 16. A wrong width would
    // shift all that follows in the slice header.
    New.Frame_Number_Bits = Golomb_Limited_Read(12) + 4;
    New.Order_Type = Golomb_Limited_Read(2);
    if (!New.Order_Type)
        New.Order_Bits = Golomb_Limited_Read(12) + 4;
    else if (New.Order_Type == 1)
    {
        New.Order_As_Expected = Bits_Read_Flag();
        New.Order_Unreferred = Bits_Read_Golomb_Signed();
        New.Order_Bottom = Bits_Read_Golomb_Signed();
        for (uint32_t Count = Golomb_Limited_Read(255); Count && Span_Is_Healthy(); Count--)
            New.Order_Cycle.push_back(Bits_Read_Golomb_Signed());
    }
    New.Reference_Frames = Bits_Read_Golomb();
    Bits_Skip_Flag();
    // Widening comes before the addition, as the largest 32-bit value plus one would otherwise
    // turn into 0.
    New.Width_Units = uint64_t{Bits_Read_Golomb()} + 1;
    New.Height_Units = uint64_t{Bits_Read_Golomb()} + 1;
    New.Frames_Only = Bits_Read_Flag();
    if (!New.Frames_Only)
        New.Is_Adaptive = Bits_Read_Flag();
    Bits_Skip_Flag();
    if (Bits_Read_Flag())
    {
        // Left and right are kept as one sum, and so are top and bottom.
        New.Crop_Horizontal = Bits_Read_Golomb();
        New.Crop_Horizontal += Bits_Read_Golomb();
        New.Crop_Vertical = Bits_Read_Golomb();
        New.Crop_Vertical += Bits_Read_Golomb();
    }
    if (Bits_Read_Flag())
        Vui_Read();

    if (Type == Sequence_Set)
    {
        // A stop bit ends the set, and the rest of its byte must be zero: with 19 bits left behind
        // it, 3 are checked.
        Bits_Expect_One();
        if (Bits_Read_U8(Bits_Left() % 8))
            Span_Mark_Broken();
        Bits_Detach();
        const std::string_view Tail(
            reinterpret_cast<const char*>(Buffer_Data + Buffer_Cursor + Span_Offset), Span_Left());
        if (!Tail.empty() && Tail != "\x98" && Tail != "\xE3\x06\x33\xC0") // some encoders leave these
            Span_Mark_Broken();
    }
    else if (New.Profile == 118 || New.Profile == 128)
    {
        Bits_Expect_One();
        const uint32_t Views = Golomb_Limited_Read(1023) + 1;
        // The number of views changes only if the set was sound up to here.
        if (Span_Is_Healthy())
            View_Count = Views;
    }
    if (!Span_Is_Healthy())
        return;
    // Slices are read with the set that came last, while the two maps keep profile and level under
    // the number of each set.
    Sequence = std::move(New);
    (Type == Sequence_Set ? Sequence_Profiles : Subset_Profiles)[Number] = {Sequence.Profile, Sequence.Level};
}

void File_Avc::Scaling_List_Skip(size_t Size)
{
    uint8_t Scale = 8;
    for (; Size && Span_Is_Healthy(); Size--)
    {
        // The changes add up modulo 256. Starting from 8, a change of -8 gives 0, and no further
        // values are sent for this list.
        Scale = static_cast<uint8_t>(Scale + Bits_Read_Golomb_Signed());
        if (!Scale)
            return; // the rest is as the last one
    }
}

/// What the decoder doesn't need (H.264, annex E).
void File_Avc::Vui_Read()
{
    auto& New = Sequence_New;
    // Each part has a flag in front. Parts that aren't kept must still be read, as nothing else
    // tells where the next one begins.
    if (Bits_Read_Flag())
    {
        New.Aspect_Ratio = Bits_Read_U8(8);
        // 255 means that the ratio isn't from the table but follows as two numbers.
        if (New.Aspect_Ratio == 255)
        {
            New.Aspect_Width = Bits_Read_U16(16);
            New.Aspect_Height = Bits_Read_U16(16);
        }
    }
    if (Bits_Read_Flag())
        Bits_Skip_Flag(); // overscan
    if (Bits_Read_Flag())
    {
        New.Video_Format = Bits_Read_U8(3);
        Bits_Skip_Flag();
        if (Bits_Read_Flag())
        {
            New.Colour_Primaries = Bits_Read_U8(8);
            New.Transfer = Bits_Read_U8(8);
            New.Matrix = Bits_Read_U8(8);
        }
    }
    if (Bits_Read_Flag())
    {
        Bits_Skip_Golomb(); // where chroma samples lie
        Bits_Skip_Golomb();
    }
    if (Bits_Read_Flag())
    {
        New.Tick_Units = Bits_Read_U32(32);
        New.Time_Scale = Bits_Read_U32(32);
        Bits_Skip_Flag(); // hardly any encoder sets the one for a fixed frame rate
    }
    const bool Has_Nal_Hrd = Bits_Read_Flag();
    if (Has_Nal_Hrd)
        Hrd_Read();
    const bool Has_Vcl_Hrd = Bits_Read_Flag();
    if (Has_Vcl_Hrd)
        Hrd_Read();
    // This flag is only sent along with one of the two descriptions; taken without them, it would
    // be the next flag.
    if (Has_Nal_Hrd || Has_Vcl_Hrd)
        Bits_Skip_Flag();
    New.Has_Picture_Structure = Bits_Read_Flag();
    // Nothing of this part is kept, but Sequence_Set_Read looks for the stop bit right behind it.
    if (Bits_Read_Flag())
    {
        Bits_Skip_Flag();
        for (int Value = 0; Value < 6; Value++)
            Bits_Skip_Golomb();
    }
}

void File_Avc::Hrd_Read()
{
    const uint32_t Count = Golomb_Limited_Read(31) + 1;
    const uint8_t Bit_Rate_Scale = Bits_Read_U8(4);
    const uint8_t Buffer_Scale = Bits_Read_U8(4);
    for (uint32_t Index = 0; Index < Count; Index++)
    {
        // Rates and sizes are sent less one and scaled by powers of two: 15624 with a scale of 0
        // gives 15625 << 6, or 1000000.
        const uint64_t Bit_Rate = uint64_t{Bits_Read_Golomb()} + 1;
        const uint64_t Buffer_Size = uint64_t{Bits_Read_Golomb()} + 1;
        Sequence_New.Hrd.push_back(
            {Bit_Rate << (6 + Bit_Rate_Scale), Buffer_Size << (4 + Buffer_Scale), Bits_Read_Flag()});
    }
    Bits_Skip(5);
    // Two lengths, each sent less one in five bits, are kept as a sum between 2 and 64.
    Sequence_New.Delay_Bits = Bits_Read_U8(5) + 1;
    Sequence_New.Delay_Bits += Bits_Read_U8(5) + 1;
    Bits_Skip(5);
}

void File_Avc::Picture_Set_Read()
{
    Bits_Attach();
    // Both numbers are read for their ranges and to get to the flag behind them; their values
    // aren't kept.
    Golomb_Limited_Read(255);
    Golomb_Limited_Read(31);
    const bool Arithmetic = Bits_Read_Flag();
    if (!Span_Is_Healthy())
        return;
    Is_Arithmetic = Arithmetic;
    Picture_Set_Seen = true;
}

// ---- Pictures

void File_Avc::Slice_Read(std::span<const uint8_t> Unit)
{
    const auto Type = static_cast<Unit_Type>(Unit.front() & 0x1F);
    const bool Is_Reference = Unit.front() & 0x60;
    Bits_Attach();
    // A slice that begins at macroblock 0 begins a picture or a field; the others belong to the
    // one before.
    const uint32_t First_Macroblock = Bits_Read_Golomb();
    const uint32_t Slice_Type = Golomb_Limited_Read(9);
    Bits_Skip_Golomb();
    if (Sequence.Has_Colour_Planes)
        Bits_Skip(2);
    const uint32_t Number = Bits_Read_U32(Sequence.Frame_Number_Bits);
    const bool Is_Field = !Sequence.Frames_Only && Bits_Read_Flag();
    const bool Is_Bottom = Is_Field && Bits_Read_Flag();
    const bool Is_Idr = Type == Slice_Idr;
    if (Is_Idr)
        Bits_Skip_Golomb();
    const uint32_t Order = Sequence.Order_Type ? 0 : Bits_Read_U32(Sequence.Order_Bits);
    const int64_t Order_Change =
        Sequence.Order_Type == 1 && !Sequence.Order_As_Expected ? Bits_Read_Golomb_Signed() : 0;
    // Up to here only local values were set, so a damaged header leaves the pictures untouched.
    if (!Span_Is_Healthy())
        return;

    // The copy is written before the slices of another view are left out below, as it takes these
    // too.
    if (Duplicate.Is_Wanted())
        Duplicate.Slice_Write(
            Unit, Sequence.Order_Type ? Number : Order, Type != Slice_Extension && !First_Macroblock, Unit_Times);
    if (Type == Slice_Extension && !Sequence_Profiles.empty())
        return; // another view of the same pictures
    if (!First_Macroblock)
    {
        // A field completes a picture if the one before was a first field of the other parity with
        // the same number. Compare before the lines below overwrite that field's values. Any other
        // field begins a new picture.
        Coded_Field.Is_Second = Is_Field && Coded_Field.Awaits_Field && Is_Bottom != Coded_Field.Is_Bottom &&
                                Number == Coded_Field.Number && !Is_Idr;
        Coded_Field.Awaits_Field = Is_Field && !Coded_Field.Is_Second;
        Coded_Field.Is_Bottom = Is_Bottom;
        Coded_Field.Number = Number;
        // This is worked out for second fields too, because types 0 and 1 carry state from one
        // call to the next. Type 2 shows pictures as they are coded, so counting them is enough.
        const int64_t Order_Count = !Sequence.Order_Type ? Picture_Order_Count(Order, Is_Idr, Is_Reference)
                                    : Sequence.Order_Type == 1
                                        ? Picture_Order_Expected(Number, Is_Idr, Is_Reference) + Order_Change +
                                              (Is_Bottom ? Sequence.Order_Bottom : 0)
                                        : static_cast<int64_t>(Frame_Count);
        if (!Coded_Field.Is_Second)
        {
            Picture_Begin(Order_Count, Is_Idr);
            Is_Field ? Is_Bottom ? Bottom_First_Count++ : Top_First_Count++ : Frame_Picture_Count++;
        }
        // Captions read since the last picture began belong to this one. They must be moved after
        // Picture_Begin, which clears Current.
        std::ranges::move(std::exchange(Captions_Read, {}), std::back_inserter(Current.Captions));
    }
    if (!Coded_Field.Is_Second)
    {
        static constexpr std::u16string_view Types = u"PBIPI"; // the last two are for switching
        const char16_t Slice_Letter = Types[Slice_Type % 5];
        if (Slice_Letter == u'B' || Current.Type == u'I')
            Current.Type = Slice_Letter;
    }
}

/// H.264, 8.2.1.1.
int64_t File_Avc::Picture_Order_Count(uint32_t Lsb, bool Is_Idr, bool Is_Reference)
{
    if (Is_Idr)
        Order_High = Order_Low = 0;
    // Only the low bits are sent, so a jump of half the range or more means that they went round.
    // With 4 bits, 2 after 14 is a step of -12, which adds 16 and gives 18.
    const int64_t Range = int64_t{1} << Sequence.Order_Bits;
    const int64_t Step = int64_t{Lsb} - Order_Low;
    int64_t High = Order_High;
    if (Step <= -Range / 2)
        High += Range;
    else if (Step > Range / 2)
        High -= Range;
    // Pictures that others don't refer to leave the base for the next step alone.
    if (Is_Reference)
    {
        Order_High = High;
        Order_Low = Lsb;
    }
    return High + Lsb;
}

/// H.264, 8.2.1.2: the reference pictures follow a pattern of distances.
int64_t File_Avc::Picture_Order_Expected(uint32_t Number, bool Is_Idr, bool Is_Reference)
{
    // Here the two values follow the frame number instead: with 4 bits, a 0 after 15 adds 16 to
    // Order_High.
    if (Is_Idr)
        Order_High = 0;
    else if (Number < Order_Low)
        Order_High += int64_t{1} << Sequence.Frame_Number_Bits;
    Order_Low = Number;

    const auto& Cycle = Sequence.Order_Cycle;
    const uint64_t Numbers = Order_High + Number;
    const uint64_t Steps = Is_Reference || !Numbers ? Numbers : Numbers - 1;
    uint64_t Expected = Is_Reference ? 0 : Sequence.Order_Unreferred;
    // Each distance is multiplied by how often the pattern reaches it. With 2 distances and 5
    // steps, the first counts 3 times and the second twice. The bound on Steps keeps the
    // subtraction from going below 0.
    for (size_t Index = 0; Index < Cycle.size() && Index < Steps; Index++)
        Expected += Cycle[Index] * ((Steps - Index - 1) / Cycle.size() + 1);
    return static_cast<int32_t>(Expected); // of a damaged stream it may go round
}

void File_Avc::Picture_Begin(int64_t Order, bool Is_Idr)
{
    // Current is complete only when the next picture begins, so it joins the waiting ones now. The
    // first picture has none before it.
    if (Frame_Count)
    {
        Overtaken_Most = std::max(Overtaken_Most, Picture_Insert(Waiting, std::move(Current)));
        // The order starts anew at such a picture, so nothing after it can come before those that
        // wait. Otherwise only the earliest is let go, once more than 16 wait.
        if (Is_Idr)
            Pictures_Show(Waiting.size());
        else if (Waiting.size() > Pictures_Late)
            Pictures_Show(1);
    }
    Current = {};
    Current.Order = Order;
    Frame_Count++;
    Frame_Counter++;
}

/// Puts it where it is shown; the number of pictures behind it.
size_t File_Avc::Picture_Insert(std::vector<Picture>& Pictures, Picture Added)
{
    // A picture of equal order goes behind the one that came first. With 0 and 8 waiting, a 4 goes
    // between them and the result is 1.
    const auto Place = std::ranges::upper_bound(Pictures, Added.Order, {}, &Picture::Order);
    // This must be counted before the insertion, which makes Place invalid.
    const auto Behind = static_cast<size_t>(Pictures.end() - Place);
    Pictures.insert(Place, std::move(Added));
    return Behind;
}

void File_Avc::Pictures_Show(size_t Count)
{
    // Count must not exceed the number of waiting pictures.
    const auto End = Waiting.begin() + static_cast<ptrdiff_t>(Count);
    for (auto Shown = Waiting.begin(); Shown != End; ++Shown)
    {
        // Types are collected only until the stream is filled, while captions are fed on to the
        // end, in the order in which their pictures are shown.
        if (!Is_Filled())
            Types_Shown += Shown->Type;
        for (const auto& Payload : Shown->Captions)
            Captions_Feed(Payload);
    }
    Waiting.erase(Waiting.begin(), End);
}

/// Of all pictures up to the first one that another may still come before.
std::u16string File_Avc::Picture_Types() const
{
    // Works on a copy, so that it can be asked at any time without disturbing the pictures still
    // waiting.
    auto Pictures = Waiting;
    const size_t Overtaken = std::max(Overtaken_Most, Picture_Insert(Pictures, Current));
    auto Types = Types_Shown;
    // The last ones are held back, as many as were ever overtaken by one picture: of 5 with 2
    // overtaken, the first 3 are certain.
    for (size_t Index = 0; Index + Overtaken < Pictures.size(); Index++)
        Types += Pictures[Index].Type;
    return Types;
}
