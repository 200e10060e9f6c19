/*
 * Fills the stream fields from what System, Description and Reporter have gathered over the
 * frames. Is_Described tells when enough frames have been seen, and Captions_Feed passes caption
 * bytes to a parser for each field meanwhile. Streams_Populate ends the gathering, creates the
 * streams and sets their fields through the helpers; Streams_Conclude then adds date, delays and
 * captions, so it has to run after it. Values that Description doesn't know come back empty, and
 * their fields mostly stay unset.
 */
#include "KeruloLib/Dv/DvDif_Text.h"
#include "KeruloLib/Dv/File_DvDif.h"
#include "KeruloLib/Framework/Video_Scan.h"
#include "KeruloLib/Video/Caption/File_Eia608.h"

#include <algorithm>

namespace
{
// An exposure of 15 and a white balance of 31 leave their parts out: with 0xF0 and 0x3F in bytes 1
// and 2, the text is "wb mode=hold" followed by the focus.
Text_String Camera_Text(const DvDif_Description::Payload& Says)
{
    static constexpr std::u16string_view Exposures[16] = {
        u"full automatic", u"gain priority mode", u"shutter priority mode", u"iris priority mode", u"manual"};
    static constexpr std::u16string_view White_Modes[8] = {u"automatic", u"hold", u"one push", u"pre-set"};
    static constexpr std::u16string_view White_Balances[32] = {u"candle", u"incandescent lamp",
        u"low color temperature; florescent lamp", u"high color temperature; florescent lamp", u"sunlight",
        u"cloudy weather"};
    static constexpr std::u16string_view Separator = u" / ";

    const uint8_t Exposure = Says[1] >> 4;
    const uint8_t White_Mode = Says[2] >> 5;
    const uint8_t White_Balance = Says[2] & 0x1F;
    Text_String Text;
    if (Exposure < 15)
        Text.append(u"ae mode=").append(Exposures[Exposure]).append(Separator);
    Text.append(u"wb mode=").append(White_Modes[White_Mode]).append(Separator);
    if (White_Balance < 31)
        Text.append(u"white balance=").append(White_Balances[White_Balance]).append(Separator);
    return Text.append(u"fcm=").append(Says[3] & 0x80 ? u"manual focus" : u"auto focus");
}
}

/// Without the analysis: whether the frames so far tell enough. The first ones may be worn, and captions begin late.
bool File_DvDif::Is_Described() const
{
    // Is_Wide() is optional, so this asks whether the shape of the picture is known, not whether
    // it is wide.
    const bool Is_Told = System.Is_Told() && Description.Is_Wide();
    // Four frames do when all is told and no caption parser exists, else it takes 40. If system or
    // shape are still unknown after 40, a parse speed of 1 or more keeps on reading.
    return Frames_Described >= (Is_Told && Caption_Parsers.empty() ? 4 : 40) &&
           (Is_Told || Library_Settings::Get().ParseSpeed_Read() < 1);
}

/// Once there are some, nothing more is asked of them.
void File_DvDif::Captions_Feed(const DvDif_Description::Payload& Pairs)
{
    // From the first call on there are parsers, which also makes Is_Described wait for 40 frames.
    if (Caption_Parsers.empty())
        for (size_t Field = 0; Field < 2; Field++)
        {
            Caption_Parsers.push_back(std::make_unique<File_Eia608>());
            Subparser_Open(Caption_Parsers.back().get(), Input_Size);
        }
    // Each field stops on its own; one that is filled doesn't end the feeding of the other. Bytes
    // 0 and 1 belong to the first, 2 and 3 to the second.
    for (size_t Field = 0; Field < 2; Field++)
        if (!Caption_Parsers[Field]->Is_Filled())
            Subparser_Feed_Buffer(Caption_Parsers[Field].get(), &Pairs[2 * Field], 2);
}

void File_DvDif::Streams_Populate()
{
    // The last sample and the frames are ended before the totals are read, and the totals settle
    // the system before anything below asks System for it.
    Sample_End();
    Reporter.Frames_End();
    if (const auto& Totals = Reporter.Totals_Read(); !Totals.Systems.empty())
        System.Tape_End(Totals.System());

    Stream_Field_Set(General_Format, u"DV", Field_Write::Replace);
    Stream_Create(Stream_Kind::Video);
    Stream_Field_Set(Video_Format, u"DV");
    Stream_Field_Set(Video_Codec, u"DV");
    Stream_Field_Set(Video_BitRate_Mode, u"CBR");
    Stream_Field_Set(Video_Standard, System->Is_50 ? u"PAL" : u"NTSC");
    Stream_Field_Set(Video_Resolution, 8);
    Picture_Fields_Set();
    BitRate_Fields_Set();
    Frame_Count_Set();
    Audio_Streams_Set();
    if (const auto& Camera = Description.Camera())
        Stream_Field_Set(0, Video_Encoded_Library_Settings, Camera_Text(*Camera));
    // Has to come after Picture_Fields_Set, whose colorimetry it reads, and after the defaults
    // above, which it replaces for HD.
    Commercial_Name_Set();
}

void File_DvDif::Picture_Fields_Set()
{
    if (System->Width)
    {
        Stream_Field_Set(Video_Width, System->Width);
        Stream_Field_Set(Video_Height, System->Height);
    }
    Stream_Field_Set(Video_FrameRate, System->Frame_Rate());
    Stream_Field_Set(Video_FrameRate_Mode, u"CFR");

    if (const auto Is_Interlaced = Description.Is_Interlaced())
    {
        // HD goes by the number of pictures in a frame; the flag then only matters for being known
        // at all.
        const bool Has_Fields = System->Is_Hd ? System->Pictures == 1 : *Is_Interlaced;
        if (!System->Is_Hd || System->Width)
            Video_Scan_Set(*this, Has_Fields ? u"Interlaced" : u"Progressive");
        if (System->Is_Hd && !Has_Fields)
            Stream_Field_Set(Video_Interlacement, u"Progressive", Field_Write::Replace);
    }
    // Without a known shape no aspect ratio is set, rather than a default one.
    if (const auto Is_Wide = Description.Is_Wide())
        Stream_Field_Set(Video_DisplayAspectRatio, *Is_Wide ? 16.0 / 9 : 4.0 / 3);

    // An unknown Apt counts as 0 here, so a 50 Hz system with one channel then gets 4:2:0.
    if (System->Dif_Channels > 1)
        Stream_Field_Set(Video_Colorimetry, u"4:2:2");
    else if (System->Width)
        Stream_Field_Set(Video_Colorimetry, System->Is_50 && !Description.Apt().value_or(0) ? u"4:2:0" : u"4:1:1");
}

void File_DvDif::BitRate_Fields_Set()
{
    // HD counts as four channels. Two channels at 50 Hz give 57600000 overall and 48883200 for the
    // video.
    const double Rate = (System->Is_50 ? 28800000.0 : 28771229.0) * (System->Is_Hd ? 4 : System->Dif_Channels);
    Stream_Field_Set(General_OverallBitRate, Text_String::Number_Make(Rate, 0));
    Stream_Field_Set(
        System->Is_Hd ? Video_BitRate_Maximum : Video_BitRate, Text_String::Number_Make(Rate * 134 / 150 * 76 / 80, 0));
}

/// As many frames as the file has room for, where they aren't all as large.
void File_DvDif::Frame_Count_Set()
{
    const auto& Systems = Reporter.Totals_Read().Systems;
    // With a single system all frames are equally large, and inside a container Input_Size isn't
    // used for counting.
    if (Is_Subparser || Systems.size() < 2)
        return;
    const auto Usual_Size = static_cast<double>(System->Frame_Size());
    double Frames = static_cast<double>(Input_Size) / Usual_Size;
    // Each frame of another size is corrected by what it lacks. Ten frames of 144000 bytes and six
    // of 120000 make 2160000 / 144000 = 15, and 6 * (1 - 120000 / 144000) = 1 more gives 16. The
    // usual system itself adds 0.
    for (const auto& [Other, Count] : Systems)
        Frames += static_cast<double>(Count) * (1 - static_cast<double>(Other->Frame_Size()) / Usual_Size);
    Stream_Field_Set(Video_FrameCount, Text_String::Number_Make(Frames, 0));
}

void File_DvDif::Audio_Streams_Set()
{
    const auto Sound = Description.Sound();
    // Sound is tested first because it may be empty; then, or with Audio_Ignore set, no audio
    // stream is created.
    for (size_t Pos = 0; Sound && !Audio_Ignore && Pos < Sound->Streams; Pos++)
    {
        Stream_Create(Stream_Kind::Audio);
        Stream_Field_Set(Audio_ID, Pos, Field_Write::Replace);
        Stream_Field_Set(Audio_Format, u"PCM", Field_Write::Replace);
        Stream_Field_Set(Audio_Codec, u"PCM", Field_Write::Replace);
        Stream_Field_Set(Audio_BitRate_Mode, u"CBR", Field_Write::Replace);
        Stream_Field_Set(Audio_Channel_s_, Sound->Channels, Field_Write::Replace);
        Stream_Field_Set(Audio_SamplingRate, Sound->Sampling_Rate, Field_Write::Replace);
        Stream_Field_Set(Audio_Resolution, Sound->Resolution, Field_Write::Replace);
        // Two channels of 12 bits at 32000 Hz make 768000 bits a second.
        Stream_Field_Set(
            Audio_BitRate, Sound->Channels * Sound->Resolution * Sound->Sampling_Rate, Field_Write::Replace);
    }
}

// An unknown Apt counts as 0, so a single channel then gets no name. Otherwise it needs locked
// sound, or a 50 Hz system with 4:1:1.
void File_DvDif::Commercial_Name_Set()
{
    const char16_t* Name = u"DVCPRO";
    if (System->Is_Hd)
    {
        Name = u"DVCPRO HD";
        Stream_Field_Set(0, Video_Resolution, 10, Field_Write::Replace);
        Stream_Field_Set(0, Video_BitRate_Mode, u"VBR", Field_Write::Replace);
    }
    else if (System->Dif_Channels > 1)
        Name = u"DVCPRO 50";
    else if (!Description.Apt().value_or(0) || // the tracks of plain DV
             (!Description.Is_Sound_Locked() && !(System->Is_50 && Stream_Field_Get(0, Video_Colorimetry) == u"4:1:1")))
        return;
    Stream_Field_Set(General_Format_Commercial_IfAny, Name);
    Stream_Field_Set(0, Video_Format_Commercial_IfAny, Name);
}

void File_DvDif::Streams_Conclude()
{
    // The date is required; a recorded time alone isn't reported.
    if (const auto& Date = Description.Recorded_Date(); Date.Valid)
    {
        const auto& Time = Description.Recorded_Time();
        Stream_Field_Set(General_Recorded_Date,
            Time.Valid ? Text_String(Rec_Date_Text(Date) + u" " + Clock_Make(Time)) : Rec_Date_Text(Date));
    }
    if (const auto& Timecode = Description.Timecode(); Timecode.Valid)
    {
        uint32_t Milliseconds = Timecode.Seconds_Of_Day() * 1000;
        // An unset frame number leaves the delay at the whole second. At 29.97, 01:00:00:15 gives
        // 3600000 + 500 = 3600500 ms, with the fraction cut off.
        if (Timecode.Frames != Timecode.Frames_Unset)
            Milliseconds += static_cast<uint32_t>(Timecode.Frames * 1000 / (System->Is_50 ? 25 : 29.97));
        Stream_Field_Set(0, Video_Delay, Milliseconds);
        // Sound and picture get the same delay, so they stay together.
        for (size_t Pos = 0; Pos < Stream_Count_Query(Stream_Kind::Audio); Pos++)
            Stream_Field_Set(Pos, Audio_Delay, Milliseconds);
    }
    for (size_t Field = 0; Field < Caption_Parsers.size(); Field++)
        if (Caption_Parsers[Field]->Is_Filled())
        {
            // The parser finishes before the merge. The merged stream is then taken to be the last
            // text stream, and its ID is the field, 0 or 1.
            Caption_Parsers[Field]->Parse_Finish();
            Subparser_Streams_Merge(Caption_Parsers[Field].get());
            Stream_Field_Set(Stream_Count_Query(Stream_Kind::Text) - 1, Text_ID, Field);
        }
    if (!Is_Subparser && System->Is_Hd) // without a container nothing is left out
        Stream_Field_Set(0, Video_BitRate, Stream_Field_Get(0, Video_BitRate_Maximum), Field_Write::Replace);

    // Comes last, when the fields above have been set.
    if (Analysis_Is_On())
        Reporter.Finish(*this, *Settings);
}
