/*
 * Sorts the blocks of a DV frame by section and gathers in Frame what they tell: error marks of
 * the video, state of the audio, timecode, and recording date and time. A gathered record then
 * goes through Judge, whose verdict is either sent to the host as an event or added as a line of
 * text to lists of rising detail. The totals come last, since they and the lists fill the fields
 * of the first video stream.
 */
#include "KeruloLib/Dv/DvDif_Summary.h"
#include "KeruloLib/Dv/File_DvDif.h"

#include <algorithm>

// Once on, the answer stays on without asking the settings again; while off, each call asks anew.
bool File_DvDif::Analysis_Is_On()
{
    if (!Analysis_Enabled)
        Analysis_Enabled = Analysis_Is_Asked();
    return Analysis_Enabled;
}

/// A later track whose data came sooner gives way as long as none of its frames was found. Then it is too late: the
/// host may have heard of them.
void File_DvDif::Track_Begin(std::span<const Track_Place> Tracks, bool Is_Listed)
{
    // The parser must itself be among Tracks, as the result of the search is dereferenced
    // unchecked.
    const size_t Own = std::ranges::find(Tracks, this, &Track_Place::Parser)->Place;
    // With places 0 and 1, where 1 has begun without finding a frame, track 0 still becomes the
    // first. Had 1 found one, track 0 would stand back.
    Track_First = std::ranges::none_of(Tracks, [&](const Track_Place& Track) {
        const File_DvDif& Other = *Track.Parser;
        if (!Other.Track_Begun)
            return Is_Listed && Track.Place < Own;
        return Other.Track_First && (Track.Place <= Own || Other.Frames_Found);
    });
    // Set only after the search, or this track would count as its own rival there.
    Track_Begun = true;
    // Analysis_Enabled must be cleared too: Analysis_Is_On would otherwise keep its earlier
    // answer. With Track_First false it can't be switched on again.
    for (const Track_Place& Track : Tracks)
        if (Track_First && Track.Parser != this)
            Track.Parser->Track_First = Track.Parser->Analysis_Enabled = false;
}

// ---- Blocks

void File_DvDif::Block_Scan(const uint8_t* Block)
{
    Frame.Has_Data = true;
    Frame.Blocks++;
    switch (Block[0] >> 5)
    {
    case Section_Video:
        Frame.Arb_Counts[Block[0] & 0x0F]++;
        // An STA of 0 isn't counted.
        if (const uint8_t Sta = Block[3] >> 4)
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
    // Behind the 3 bytes of the ID each SSYB takes 8, of which 3 are its own ID: 3 + 3 * 8 + 3 =
    // 30 is the pack's type, and its data follow at 31.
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
        // This range check is made for subcode only; the VAUX and audio packs rely on the checks
        // in Rec_Time_Capture.
        if (const DvDif_Time_Record Time(Payload); Time.Seconds <= 60 && Time.Minutes <= 59 && Time.Hours <= 23)
            Rec_Time_Capture(Payload);
        break;
    default:
        break;
    }
}

void File_DvDif::Vaux_Block_Scan(const uint8_t* Block)
{
    // 15 packs of 5 bytes fill bytes 3 to 77.
    for (const uint8_t* Pack = Block + 3; Pack != Block + 78; Pack += 5)
        switch (Pack[0])
        {
        case 0x60:
            Vaux_Source_Pack(Pack + 1);
            // Bit 3 of the second ID byte tells the DIF channels of a pair apart, so only the
            // first one has a say in the system.
            if (!(Block[1] & 0x08) && Is_Filled())
                System_Follow(Pack[3] & 0x3F);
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

void File_DvDif::Audio_Block_Scan(const uint8_t* Block)
{
    const size_t Sequence = Block[1] >> 4;
    const auto Sequence_Bit = static_cast<uint16_t>(1u << Sequence);
    // Bit 3 picks the channel within a pair, and a clear bit 2 means the second pair: 0x57 gives
    // 0, 0x5F gives 1, 0x53 gives 2 and 0x5B gives 3, all of sequence 5.
    DvDif_Audio_Record& Audio = Frame.Audio[(Block[1] >> 3 & 1) + (Block[1] & 0x04 ? 0 : 2)];
    switch (Block[3])
    {
    case 0x50:
        // Kept in a member because the blocks behind this one carry other packs, yet
        // Audio_Error_Code needs it for their samples.
        Audio_Qu = Block[7] & 7;
        Audio.Told |= Sequence_Bit;
        if ((Block[5] & 0x0F) == 0x0F) // AUDIO MODE
            Audio.Silent |= Sequence_Bit;
        break;
    case 0x51:
        // Both flags are active when their bit is 0. A later pack of the same frame overwrites
        // them.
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
    // The samples begin behind 3 bytes of ID and 5 of pack. One sequence can be both heard and
    // have errors, as each of its blocks is judged alone.
    if (!Audio_Error_Code(Block + 8))
        Audio.Heard |= Sequence_Bit;
    else if (Audio.Errors[Sequence] < 255)
        Audio.Errors[Sequence]++;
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
        // Until a pack has told the sample size, a longer pattern is asked for: 80 80 00 is a pair
        // of 12-bit samples, 80 00 80 00 two 16-bit ones.
        return Sample[1] == 0x80 ? !Sample[2] : !Sample[1] && Sample[2] == 0x80 && !Sample[3];
    default:
        return false;
    }
}

void File_DvDif::Timecode_Capture(const uint8_t* Payload)
{
    const DvDif_Time_Record Time(Payload);
    // Four zero bytes count as no timecode, even if no field is marked as unset.
    if (Time.Frames != Time.Frames_Unset && Time.Seconds != Time.Seconds_Unset && Time.Minutes != Time.Minutes_Unset &&
        Time.Hours != Time.Hours_Unset && std::any_of(Payload, Payload + 4, [](uint8_t Byte) { return Byte; }))
        Frame.Timecode_Add(Time);
}

void File_DvDif::Rec_Date_Capture(const uint8_t* Payload)
{
    if (const DvDif_Date_Record Date(Payload); Date.Valid)
        Frame.Rec_Date_Add(Date);
}

void File_DvDif::Rec_Time_Capture(const uint8_t* Payload)
{
    const DvDif_Time_Record Time(Payload);
    // Rec_Seconds_None and above are kept out, so that a time read here can't be taken for a
    // missing one.
    if (Time.Seconds != Time.Seconds_Unset && Time.Minutes != Time.Minutes_Unset && Time.Hours != Time.Hours_Unset &&
        Time.Seconds_Of_Day() < Event_DvDif_Frame::Rec_Seconds_None)
        Frame.Rec_Time_Add(Time);
}

// ---- Reports

void File_DvDif::Frame_Report(const DvDif_Frame_Record& Judged, bool Is_Last)
{
    // Must run on either path and before Frame_Lines_Add, which takes the frame's number from the
    // judge's totals.
    const DvDif_Verdict Verdict = Judge.Frame_Judge(Judged, Is_Last);
    if (Has_Callback)
        Frame_Send(Verdict);
    else
        Frame_Lines_Add(Judged, Verdict);
}

void File_DvDif::Frame_Send(const DvDif_Verdict& Verdict)
{
    Event_DvDif_Frame Event = Verdict.Event;
    // Declared outside the condition because Event.Comment points into it until Event_Send
    // returns.
    std::string Comments;
    if (std::ranges::any_of(Verdict.Comments, [](const Text_String& Comment) { return !Comment.empty(); }))
    {
        Comments = Comments_Line_Make(Verdict).Local_Encode();
        Event.Comment = Comments.c_str();
    }
    Settings->Event_Send(&Event, sizeof(Event));
}

void File_DvDif::Frame_Lines_Add(const DvDif_Frame_Record& Judged, const DvDif_Verdict& Verdict)
{
    const Text_String Line = Frame_Line_Make(Judge.Totals_Read().Frames - 1, Judged, Verdict) + u"&";
    // The lists are cumulative: a line at Error level enters all four, one above Arb only this
    // one.
    Lines_10 += Line;
    if (Verdict.Event.Level <= Frame_Level::Arb)
        Lines_09 += Line;
    if (Verdict.Event.Level <= Frame_Level::Info)
        Lines_05 += Line;
    if (Verdict.Event.Level <= Frame_Level::Error)
        Lines_03 += Line;
}

void File_DvDif::Totals_Report()
{
    const DvDif_Totals& Totals = Judge.Totals_Read();
    Event_DvDif_Totals Event;
    Event.Totals = &Totals;
    Settings->Event_Send(&Event, sizeof(Event));

    const DvDif_Summary Summary = Summary_Make(Totals);
    const float Verbosity = Library_Settings::Get().Verbosity_Read();
    // Stats_Field_Set writes to video stream 0, which must exist by then.
    if (!Stream_Count_Query(Stream_Kind::Video))
        Stream_Create(Stream_Kind::Video);
    Stats_Field_Set(u"Errors_Stats_Begin", Text_String(Frame_Line_Titles));
    Stats_Field_Set(u"Errors_Stats_03", Lines_03);
    Stats_Field_Set(u"Errors_Stats_05", Lines_05);
    Stats_Field_Set(u"Errors_Stats_09", Lines_09);
    Stats_Field_Set(u"Errors_Stats_10", Lines_10);
    // A verbosity of 0.95 picks Lines_09, and anything below 0.5 Lines_03.
    Stats_Field_Set(u"Errors_Stats", Verbosity >= 1.0f   ? Lines_10
                                     : Verbosity >= 0.9f ? Lines_09
                                     : Verbosity >= 0.5f ? Lines_05
                                                         : Lines_03);
    Stats_Field_Set(u"Errors_Stats_End_03", Summary.Counts);
    Stats_Field_Set(u"Errors_Stats_End_05", Summary.All);
    Stats_Field_Set(u"Errors_Stats_End", Verbosity >= 0.5f ? Summary.All : Summary.Counts);
    Stats_Field_Set(u"FrameCount_Speed", Text_String::Number_Make(Totals.Frames));
}

void File_DvDif::Stats_Field_Set(std::u16string_view Name, const Text_String& Value)
{
    // With a callback no lines are gathered, so their fields are left out instead of being set
    // empty.
    if (Value.empty())
        return;
    Stream_Field_Set_Named(Stream_Kind::Video, 0, Name, Value);
    Stream_Field_Flags_Set(Stream_Kind::Video, 0, Name, u"N NT");
}
