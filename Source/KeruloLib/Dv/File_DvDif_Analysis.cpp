#include "KeruloLib/Dv/DvDif_Text.h"
#include "KeruloLib/Dv/File_DvDif.h"

#include <algorithm>
#include <numeric>

namespace
{
/// A stream that isn't accepted after this many frames, over an hour, never will be.
constexpr uint64_t Frames_Unaccepted_Limit = 100000;
// Holes make several frames of one, but never fifty: a stream with more was made to keep the analysis busy.
constexpr uint64_t Frames_Always = 10000;
constexpr uint64_t Frame_Size_Usual = 120000 / 50;
constexpr size_t Comment_Columns = 10;
constexpr size_t Digit_Columns = 10;

template<class Counts>
uint64_t Sum_Of(const Counts& All)
{
    return std::accumulate(All.begin(), All.end(), uint64_t{0});
}
}

bool File_DvDif::Analysis_Is_On()
{
    if (!Analysis_Enabled)
        Analysis_Enabled = Settings->DvDif_Analysis_Read();
    return Analysis_Enabled;
}

void File_DvDif::Buffer_Parse()
{
    if (!Analysis_Is_On())
        return;
    const uint8_t* const Begin = Buffer_Data + Buffer_Cursor;
    const size_t Scanned = Span_Size - Span_Size % Block_Size;
    if (!Scanned)
        return;
    Has_Callback = Settings->Callback_Is_Set();
    Blocks_Scan(Begin, Begin + Scanned);
    if (Is_Accepted())
        Span_Offset = Scanned; // until then the blocks are read again, one by one, to recognise and describe the stream
    Settings->Progress_Report(Buffer_Origin, Input_Size);
    if (Frame_Count > Frames_Always + Input_Size / Frame_Size_Usual)
        Parse_Finish();
}

void File_DvDif::Blocks_Scan(const uint8_t* Block, const uint8_t* End)
{
    for (; Block != End; Block += Block_Size)
        switch (Block[0] >> 5)
        {
        case Section_Video:
            Frame.Arb_Counts[Block[0] & 0x0F]++;
            if (const uint8_t Sta = Block[3] >> 4; Sta && Analysis_Vaux_Seen)
                Frame.Sta_Counts[Sta]++;
            break;
        case Section_Audio:
            Audio_Block_Scan(Block);
            break;
        case Section_Vaux:
            Vaux_Block_Scan(Block);
            break;
        case Section_Subcode:
            Subcode_Block_Scan(Block);
            break;
        case Section_Header:
            if (Block[0] || Block[1] || Block[2])
                Header_Block_Scan(Block);
            else
                Null_Block_Scan();
            break;
        default:
            break;
        }
}

void File_DvDif::Header_Block_Scan(const uint8_t* Block)
{
    if (!Header_Seen)
    {
        Header_Seen = true;
        Dsf = Block[3] & 0x80;
        Dseq_Last = static_cast<uint8_t>(Sequences(Dsf) - 1);
    }
    Frame.Has_Data = true;

    const bool Is_First_Fsc = !(Block[1] & 0x08);
    const bool Is_First_Fsp = Block[1] & 0x04;
    Fsc_Seen |= !Is_First_Fsc && Analysis_Stype; // type 0 has one DIF channel: a damaged block
    Fsp_Zero_Seen |= !Is_First_Fsp;
    // The four DIF channels of an HD frame are two pairs told apart by FSP: with 720 lines two pictures, which share
    // a timecode.
    if (!(Block[1] >> 4) && Is_First_Fsc && (Is_First_Fsp || !Is_Hd_By_Vaux()))
    {
        Frame_Report();
        Frame_Next(true);
    }
}

/// What the transfer could not read is left as NULL blocks; the first of them ends the frame.
void File_DvDif::Null_Block_Scan()
{
    if (Frame.Has_Data)
    {
        Frame_Report();
        Frame_Next(false);
    }
    Frame.Null_Blocks++;
}

void File_DvDif::Subcode_Block_Scan(const uint8_t* Block)
{
    Frame.Has_Data = true;
    const uint8_t* const Payload = Block + 31; // the pack of the fourth SSYB
    switch (Block[30])
    {
    case 0x13:
        Timecode_Capture(Payload);
        break;
    case 0x62:
        Rec_Date_Capture(Payload);
        break;
    case 0x63:
        if (const DvDif_Time_Record Time(Payload); Time.Seconds <= 60 && Time.Minutes <= 59 && Time.Hours <= 23)
            Rec_Time_Capture(Payload);
        break;
    default:
        break;
    }
}

void File_DvDif::Vaux_Block_Scan(const uint8_t* Block)
{
    Frame.Has_Data = true;
    for (const uint8_t* Pack = Block + 3; Pack != Block + 78; Pack += 5)
        switch (Pack[0])
        {
        case 0x60:
            if (!Analysis_Vaux_Seen)
            {
                Analysis_Vaux_Seen = true;
                Analysis_System_50 = Pack[3] & 0x20;
                Analysis_Stype = Pack[3] & 0x1F;
            }
            break;
        case 0x62:
            Rec_Date_Capture(Pack + 1);
            break;
        case 0x63:
            Rec_Time_Capture(Pack + 1);
            break;
        default:
            break;
        }
}

size_t File_DvDif::Dif_Channel(const uint8_t* Block) const
{
    const bool Is_Second_Pair = Is_Hd_By_Vaux() && !(Block[1] & 0x04);
    return (Block[1] >> 3 & 1) + (Is_Second_Pair ? 2 : 0);
}

void File_DvDif::Audio_Block_Scan(const uint8_t* Block)
{
    const size_t Sequence = Block[1] >> 4;
    switch (Block[3])
    {
    case 0x50:
    {
        Audio_System_50 = Block[6] & 0x20;
        Audio_Qu = Block[7] & 7;
        const bool Is_Second_Half = Sequence >= Sequences(Audio_System_50) / 2;
        const size_t Channel = 2 * Dif_Channel(Block) + Is_Second_Half;
        Audio_Channel_Present[Channel] = true;
        if ((Block[5] & 0x0F) == 0x0F) // no audio in this sequence
            Frame.Audio_Invalid[Channel] += Audio_Blocks;
        break;
    }
    case 0x51:
        Frame.Recording_Starts = !(Block[5] & 0x80);
        Frame.Recording_Ends = !(Block[5] & 0x40);
        break;
    case 0x52:
        Rec_Date_Capture(Block + 4);
        break;
    case 0x53:
        Rec_Time_Capture(Block + 4);
        break;
    default:
        break;
    }
    if (Audio_Error_Code(Block + 8))
        Frame.Audio_Errors[Dif_Channel(Block)][Sequence]++;
}

/// Players write the lowest value in place of samples they could not read; the 12-bit ones are packed in pairs.
bool File_DvDif::Audio_Error_Code(const uint8_t* Sample) const
{
    if (Sample[0] != 0x80)
        return false;
    switch (Audio_Qu)
    {
    case 0:
        return !Sample[1];
    case 1:
        return !Sample[2];
    case Audio_Qu_Unset:
        return Sample[1] == 0x80 ? !Sample[2] : !Sample[1] && Sample[2] == 0x80 && !Sample[3];
    default:
        return false;
    }
}

/// Reports the frame that just ended. What stands before the first frame start isn't one.
void File_DvDif::Frame_Report(bool Is_Last)
{
    Arb_Find();
    if (!Frame_Count)
        return;
    Frame_Report_Record Report;
    Timecode_Check(Report);
    Rec_Date_Check(Report);
    Rec_Time_Check(Report);
    Arb_Check(Report);
    Report.Event.RecDateTime.Start = Frame.Recording_Starts;
    Report.Event.RecDateTime.End = Frame.Recording_Ends;
    Range_First_Add();
    if (Report.Range_Ends)
        Range_Split();
    Audio_Channels_Update();

    static constexpr std::array<Text_String (File_DvDif::*)(), Error_Digits> Checks = {
        &File_DvDif::Video_Concealment_Check,
        &File_DvDif::Audio_Errors_Check,
        &File_DvDif::Timecode_Incoherency_Check,
        &File_DvDif::Null_Blocks_Check,
        &File_DvDif::Arb_Inconsistency_Check,
        &File_DvDif::Stts_Fluctuation_Check,
    };
    static constexpr size_t Arb_Digit = 4;
    bool Is_Counted = false;
    for (size_t Digit = 0; Digit < Error_Digits; Digit++)
    {
        Report.Comments[Digit] = (this->*Checks[Digit])();
        if (Report.Comments[Digit].empty())
            continue;
        if (!Is_Counted)
        {
            Error_Frames++;
            Error_Frames_Without_Arb += Digit != Arb_Digit;
        }
        Is_Counted = true;
        Error_Digit_Frames[Digit]++;
        (Digit == Arb_Digit ? Report.Arb_Event : Report.Error) = true;
    }

    if (Frame_Count == 1 || Is_Last || Report.Error)
        Report.Event.Level = Frame_Level::Error;
    else if (Frame.Recording_Starts || Frame.Recording_Ends)
        Report.Event.Level = Frame_Level::Info;
    else if (Report.Arb_Event)
        Report.Event.Level = Frame_Level::Arb;

    if (Has_Callback)
        Frame_Send(Report.Event, Is_Counted ? Comment_Line_Make(Report).Local_Encode() : std::string());
    else
        Frame_Lines_Add(Report);
}

/// Begins the next frame.
void File_DvDif::Frame_Next(bool Has_Data)
{
    Expected_Update();
    Frame_Count++;
    Frame = {};
    Frame.Has_Data = Has_Data;
    Frame.Sample_Number = Sample_Number;
    if (Frame_Count > Frames_Unaccepted_Limit && !Is_Accepted())
        Parse_Reject();
}

/// Frames are held back until the stream is accepted, so that a file of another format leaves none behind.
void File_DvDif::Frame_Send(Event_DvDif_Frame Event, std::string Comment)
{
    if (!Is_Accepted())
    {
        Frames_Held.push_back({Event, std::move(Comment)});
        return;
    }
    Event.Comment = Comment.empty() ? nullptr : Comment.c_str();
    Settings->Event_Send(&Event, sizeof(Event));
}

void File_DvDif::Frames_Held_Send()
{
    for (Frame_Held& Held : Frames_Held)
        Frame_Send(Held.Event, std::move(Held.Comment));
    Frames_Held = {};
}

void File_DvDif::Frame_Lines_Add(const Frame_Report_Record& Report)
{
    const Text_String Line = Frame_Line_Make(Report) + Comment_Line_Make(Report) + u"&";
    Lines_10 += Line;
    if (Report.Event.Level <= Frame_Level::Arb)
        Lines_09 += Line;
    if (Report.Event.Level <= Frame_Level::Info)
        Lines_05 += Line;
    if (Report.Event.Level <= Frame_Level::Error)
        Lines_03 += Line;
}

Text_String File_DvDif::Frame_Line_Make(const Frame_Report_Record& Report) const
{
    const auto Mark = [](bool Is_Set, char16_t Char) { return Is_Set ? Char : u' '; };
    const auto Repeated_Or_Not = [](const auto& Field) {
        return Field.Repeated ? u'R' : Field.Not_Consecutive ? u'N' : u' ';
    };

    const uint64_t Number = Frame_Count - 1;
    const bool Is_Non_Drop = Frame.Timecode.Valid && !Frame.Timecode.Drop_Frame;
    const double Rate = Is_50_By_Vaux() ? 25 : Is_Non_Drop ? 30 : 29.97;
    const Event_DvDif_Frame& Event = Report.Event;

    Text_String Line = Number_Padded(Number, 8);
    Line.append(u"\t").append(Text_String::Duration_Make(static_cast<uint64_t>(Number * 1000 / Rate)));
    Line.append(u"\t").append(Timecode_Text(Frame.Timecode));
    Line.append({u'\t', Repeated_Or_Not(Event.Timecode), u'\t'});
    Line.append(Rec_Date_Text(Frame.Rec_Date)).append(u" ");
    Line.append(Rec_Time_Text(Frame.Rec_Time, u"XX:XX:XX.XXX"));
    Line.append({u'\t', Mark(Event.RecDateTime.Not_Consecutive, u'N'), u'\t'});
    Line.append(Event.Arb.Present ? Text_String::Number_Make(uint8_t{Event.Arb.Value}, 16) : u"X");
    Line.append({u'\t', Repeated_Or_Not(Event.Arb)});
    Line.append({u'\t', Mark(Frame.Recording_Starts, u'S'), u'\t', Mark(Frame.Recording_Ends, u'E'), u'\t'});
    for (size_t Digit = 0; Digit < Digit_Columns; Digit++)
    {
        const bool Is_Set = Digit < Error_Digits && !Report.Comments[Digit].empty();
        Line.append({Mark(Is_Set, static_cast<char16_t>(u'1' + Digit)), u'\t'});
    }
    return Line;
}

Text_String File_DvDif::Comment_Line_Make(const Frame_Report_Record& Report) const
{
    Text_String Line;
    Line.reserve(256);
    for (const Text_String& Comment : Report.Comments)
        Line.append(Comment).append(u"\t");
    return Line.append(Comment_Columns - Error_Digits, u'\t');
}

/// The error codes of a channel's half of the sequences; the other half stays 0.
File_DvDif::Sequence_Counts File_DvDif::Audio_Errors_Of(size_t Channel) const
{
    const size_t Half = Sequences(Audio_System_50) / 2;
    const size_t First = Channel % 2 * Half;
    Sequence_Counts Counts = {};
    std::copy_n(&Frame.Audio_Errors[Channel / 2][First], Half, &Counts[First]);
    return Counts;
}

/// A channel that is announced but never had audio is no fault of the transfer.
void File_DvDif::Audio_Channels_Update()
{
    const uint64_t All_Blocks = Sequences(Audio_System_50) / 2 * Audio_Blocks;
    for (size_t Channel = 0; Channel < Audio_Channels_Max; Channel++)
    {
        if (!Audio_Channel_Present[Channel])
            continue;
        if (Frame.Audio_Invalid[Channel] + Sum_Of(Audio_Errors_Of(Channel)) < All_Blocks)
            Audio_Channel_Valid[Channel] = true;
        else
            Audio_Channel_Present[Channel] = false;
    }
}

Text_String File_DvDif::Video_Concealment_Check()
{
    const uint64_t Sum = Sum_Of(Frame.Sta_Counts);
    if (!Sum)
        return {};
    for (size_t Sta = 0; Sta < Sta_Totals.size(); Sta++)
        Sta_Totals[Sta] += Frame.Sta_Counts[Sta];

    Text_String Percent = Percent_Make(Sum, Sequences(Is_50_By_Header()) * Video_Blocks * Dif_Channel_Count());
    if (Percent.size() < 5)
        Percent.insert(0, 5 - Percent.size(), u' ');
    return Percent + u"% (" + Sta_List_Make(Frame.Sta_Counts) + u")";
}

Text_String File_DvDif::Audio_Errors_Check()
{
    Text_String Comment;
    if (Audio_Qu == Audio_Qu_Unset)
        return Comment;
    for (size_t Channel = 0; Channel < Audio_Channels_Max; Channel++)
    {
        if (!Audio_Channel_Valid[Channel])
            continue;
        const Sequence_Counts Counts = Audio_Errors_Of(Channel);
        const uint64_t Sum = Sum_Of(Counts);
        if (!Sum)
            continue;
        for (size_t Sequence = 0; Sequence < Counts.size(); Sequence++)
            Audio_Error_Totals[Channel][Sequence] += Counts[Sequence];
        Audio_Error_Frames[Channel]++;

        if (!Comment.empty())
            Comment += u", ";
        Comment += u"CH" + Text_String::Number_Make(Channel + 1) + u": ";
        if (Sum < Sequences(Audio_System_50) / 2 * Audio_Blocks)
            Comment += Percent_Make(Sum, Sequences(Is_50_By_Header()) / 2 * Audio_Blocks) + u"% (" +
                       Sequence_List_Make(Counts, 2) + u")";
        else
            Comment += u"no valid DIF";
    }
    return Comment;
}

Text_String File_DvDif::Timecode_Incoherency_Check()
{
    return Frame.Timecode.Incoherent ? u"Timecode incoherency, first detected value is used" : u"";
}

Text_String File_DvDif::Null_Blocks_Check()
{
    return Frame.Null_Blocks ? Text_String::Number_Make(Frame.Null_Blocks) + u" NULL DIFs" : u"";
}

/// Every video block of a frame carries the same value; those without information don't count.
Text_String File_DvDif::Arb_Inconsistency_Check()
{
    const auto Values = Frame.Arb_Counts.begin();
    if (std::count_if(Values, Values + DvDif_Arb_Record::Unset, [](uint64_t Count) { return Count; }) < 2)
        return {};
    return Counts_Join(Frame.Arb_Counts, 0, [](Text_String& Text, size_t Value) {
        Text.append(u" Arb bit=\"").append(Text_String::Number_Make(Value, 16)).append(u"\"");
    });
}

Text_String File_DvDif::Stts_Fluctuation_Check()
{
    const uint64_t Number = Frame.Sample_Number != Unknown ? Frame.Sample_Number : Frame_Count - 1;
    const auto Range = std::ranges::upper_bound(Stts_Ranges, Number, {}, &Stts_Range::End_Frame);
    const bool Is_Within = Range != Stts_Ranges.end() && Range->First_Frame <= Number;
    return Is_Within ? u"stts flucuation" : u"";
}
