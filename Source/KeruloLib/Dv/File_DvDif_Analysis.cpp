#include "KeruloLib/Dv/DvDif_Text.h"
#include "KeruloLib/Dv/File_DvDif.h"

#include <algorithm>
#include <numeric>
#include <utility>

namespace
{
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

size_t File_DvDif::Dif_Channel_Count() const
{
    if (Is_1080())
        return 4;
    return Stype == 4 || Is_720() || Fsc_Seen ? 2 : 1;
}

void File_DvDif::Block_Scan(const uint8_t* Block)
{
    Frame.Has_Data = true;
    Frame.Blocks++;
    switch (Block[0] >> 5)
    {
    case Section_Video:
        Frame.Arb_Counts[Block[0] & 0x0F]++;
        if (const uint8_t Sta = Block[3] >> 4; Sta && Stype != Stype_Unset)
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
    default:
        break;
    }
}

void File_DvDif::Subcode_Block_Scan(const uint8_t* Block)
{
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
    for (const uint8_t* Pack = Block + 3; Pack != Block + 78; Pack += 5)
        switch (Pack[0])
        {
        case 0x60:
            Vaux_Source_Pack(Pack + 1);
            if (!(Block[1] & 0x08) && Is_Filled())
                System_Follow(Pack[3]);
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

/// A tape may go on in another system, with other frames. One damaged pack doesn't tell so.
void File_DvDif::System_Follow(uint8_t System)
{
    static constexpr uint8_t Packs_Convincing = 5;
    System &= 0x3F;
    if (System == (System_50 << 5 | Stype))
        System_Other_Packs = 0;
    else if (System != std::exchange(System_Other, System))
        System_Other_Packs = 1;
    else if (++System_Other_Packs >= Packs_Convincing)
    {
        Frames_Waiting_Report();
        Dsf = System_50 = System & 0x20;
        Stype = System & 0x1F;
        Fsc_Seen = Fsp_Zero_Seen = false;
    }
}

size_t File_DvDif::Dif_Channel(uint8_t Id) const
{
    const bool Is_Second_Pair = (Is_1080() || Is_720()) && !(Id & 0x04);
    return (Id >> 3 & 1) + (Is_Second_Pair ? 2 : 0);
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
        const size_t Channel = 2 * Dif_Channel(Block[1]) + Is_Second_Half;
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
        Frame.Audio_Errors[Dif_Channel(Block[1])][Sequence]++;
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

/// Whether a channel without audio is a fault is only known when it has some: until then the first frames wait.
void File_DvDif::Frame_Report(bool Is_Last)
{
    static constexpr size_t Frames_Waiting_Max = 5000;
    const bool Is_Known = Audio_Channels_Update();
    if (!Is_Known && !Is_Last && Frames_Waiting.size() < Frames_Waiting_Max && !Audio_Waited)
    {
        Frames_Waiting.push_back(Frame);
        return;
    }
    Audio_Waited |= !Is_Known;
    Frames_Waiting_Report();
    Frame_Report_Now(Is_Last);
}

void File_DvDif::Frames_Waiting_Report()
{
    if (Frames_Waiting.empty())
        return;
    const Frame_Record Kept = Frame;
    for (const Frame_Record& Waiting : std::exchange(Frames_Waiting, {}))
    {
        Frame = Waiting;
        Frame_Report_Now(false);
    }
    Frame = Kept;
}

void File_DvDif::Frame_Report_Now(bool Is_Last)
{
    Arb_Find();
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

    static constexpr std::array<Text_String (File_DvDif::*)(), Error_Digits> Checks = {
        &File_DvDif::Video_Concealment_Check,
        &File_DvDif::Audio_Errors_Check,
        &File_DvDif::Timecode_Incoherency_Check,
        &File_DvDif::Blocks_Lost_Check,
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

    if (!Frame_Count || Is_Last || Report.Error)
        Report.Event.Level = Frame_Level::Error;
    else if (Frame.Recording_Starts || Frame.Recording_Ends)
        Report.Event.Level = Frame_Level::Info;
    else if (Report.Arb_Event)
        Report.Event.Level = Frame_Level::Arb;

    if (Has_Callback)
        Frame_Send(Report.Event, Is_Counted ? Comment_Line_Make(Report).Local_Encode() : std::string());
    else
        Frame_Lines_Add(Report);
    Expected_Update();
    Frame_Count++;
}

void File_DvDif::Frame_Send(Event_DvDif_Frame Event, const std::string& Comment)
{
    Event.Comment = Comment.empty() ? nullptr : Comment.c_str();
    Settings->Event_Send(&Event, sizeof(Event));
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

    const bool Is_Non_Drop = Frame.Timecode.Valid && !Frame.Timecode.Drop_Frame;
    const double Rate = (Is_50() ? 25 : Is_Non_Drop ? 30 : 29.97) * (Is_720() ? 2 : 1);
    const Event_DvDif_Frame& Event = Report.Event;

    Text_String Line = Number_Padded(Frame_Count, 8);
    Line.append(u"\t").append(Text_String::Duration_Make(static_cast<uint64_t>(Frame_Count * 1000 / Rate)));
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

/// A channel that is announced but never had audio is no fault of the transfer. False: there are error codes in place
/// of all audio of a channel that had none yet.
bool File_DvDif::Audio_Channels_Update()
{
    const uint64_t All_Blocks = Sequences(Audio_System_50) / 2 * Audio_Blocks;
    for (size_t Channel = 0; Channel < Audio_Channels_Max; Channel++)
    {
        const uint64_t Errors = Sum_Of(Audio_Errors_Of(Channel));
        Audio_Channel_Lost[Channel] |= Errors >= All_Blocks;
        if (!Audio_Channel_Present[Channel])
            continue;
        if (Frame.Audio_Invalid[Channel] + Errors < All_Blocks)
            Audio_Channel_Valid[Channel] = true;
        else
            Audio_Channel_Present[Channel] = false;
    }
    for (size_t Channel = 0; Channel < Audio_Channels_Max; Channel++)
        if (Audio_Channel_Lost[Channel] && !Audio_Channel_Valid[Channel])
            return false;
    return true;
}

Text_String File_DvDif::Video_Concealment_Check()
{
    const uint64_t Sum = Sum_Of(Frame.Sta_Counts);
    if (!Sum)
        return {};
    for (size_t Sta = 0; Sta < Sta_Totals.size(); Sta++)
        Sta_Totals[Sta] += Frame.Sta_Counts[Sta];

    Text_String Percent = Percent_Make(Sum, Frame_Sequences() * Video_Blocks * Dif_Channel_Count());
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
            Comment +=
                Percent_Make(Sum, Frame_Sequences() / 2 * Audio_Blocks) + u"% (" + Sequence_List_Make(Counts, 2) + u")";
        else
            Comment += u"no valid DIF";
    }
    return Comment;
}

Text_String File_DvDif::Timecode_Incoherency_Check()
{
    return Frame.Timecode.Incoherent ? u"Timecode incoherency, first detected value is used" : u"";
}

/// Lost blocks were left as NULL blocks, or they are missing.
uint64_t File_DvDif::Blocks_Lost() const
{
    uint64_t Lost = Frame.Null_Blocks;
    if (Frame.Has_Data || !Frame.Blocks)
        Lost += Frame_Blocks() - std::min(Frame_Blocks(), Frame.Blocks);
    return Lost || !Frame.Has_Gap ? Lost : 1; // bytes were added between two blocks
}

Text_String File_DvDif::Blocks_Lost_Check()
{
    const uint64_t Lost = Blocks_Lost();
    return Lost ? Text_String::Number_Make(Lost) + u" NULL DIFs" : u"";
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

const Stts_Range* File_DvDif::Stts_Range_Find() const
{
    const uint64_t Number = Frame.Sample_Number != Unknown ? Frame.Sample_Number : Frame_Count;
    const auto Range = std::ranges::upper_bound(Stts_Ranges, Number, {}, &Stts_Range::End_Frame);
    return Range != Stts_Ranges.end() && Range->First_Frame <= Number ? &*Range : nullptr;
}

Text_String File_DvDif::Stts_Fluctuation_Check()
{
    return Stts_Range_Find() ? u"stts flucuation" : u"";
}
