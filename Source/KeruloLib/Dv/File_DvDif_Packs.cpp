/*
 * Reads the metadata packs and turns what they said into stream fields. Pack_Dispatch looks up the
 * type byte in a table and hands the four bytes after it to a reader, which stores the result in
 * members; some readers keep the first usable value, others the latest. Streams_Populate later
 * creates the video and audio streams from those members, and Streams_Conclude adds what may come
 * late: recording date, delays and captions. System must be set before Streams_Populate, and the
 * streams must exist before Streams_Conclude writes to them.
 */
#include "KeruloLib/Dv/DvDif_Text.h"
#include "KeruloLib/Dv/File_DvDif.h"
#include "KeruloLib/Framework/Video_Scan.h"
#include "KeruloLib/Video/Caption/File_Eia608.h"

#include <algorithm>

/// The packs that are read, each with the flag of the header block that says its section isn't valid.
struct File_DvDif::Pack_Row
{
    uint8_t Type;
    void (File_DvDif::*Read)(const uint8_t* Payload);
    // Null means the pack is read whatever the header block says, as for 0x13, 0x65 and 0x70.
    bool File_DvDif::* Not_Valid = nullptr;
};

const File_DvDif::Pack_Row File_DvDif::Pack_Rows[] = {
    {0x13, &File_DvDif::Timecode_Pack},
    {0x50, &File_DvDif::Aaux_Source_Pack, &File_DvDif::Tf1},
    {0x61, &File_DvDif::Vaux_Control_Pack, &File_DvDif::Tf2},
    {0x62, &File_DvDif::Vaux_RecDate_Pack, &File_DvDif::Tf2},
    {0x63, &File_DvDif::Vaux_RecTime_Pack, &File_DvDif::Tf2},
    {0x65, &File_DvDif::Caption_Pack},
    {0x70, &File_DvDif::Camera1_Pack},
};

// Needs five readable bytes, the type and four of payload. Types without a row are ignored.
void File_DvDif::Pack_Dispatch(const uint8_t* Pack)
{
    const auto Row = std::ranges::find(Pack_Rows, Pack[0], &Pack_Row::Type);
    // The null test has to come before the flag is read through the member pointer.
    if (Row != std::end(Pack_Rows) && (!Row->Not_Valid || !(this->*Row->Not_Valid)))
        (this->*Row->Read)(Pack + 1);
}

void File_DvDif::Timecode_Pack(const uint8_t* Payload)
{
    // -1 stands for no timecode yet, so the first usable one wins and later packs change nothing.
    if (Timecode_First_Ms != -1 || std::ranges::all_of(Payload, Payload + 4, [](uint8_t Byte) { return !Byte; }))
        return;
    const DvDif_Time_Record Time(Payload);
    if (Time.Hours == Time.Hours_Unset && Time.Minutes == Time.Minutes_Unset && Time.Seconds == Time.Seconds_Unset)
        return;
    Timecode_First_Ms = Time.Seconds_Of_Day() * int64_t{1000};
    // The frame rate is known only after a header block; before that the delay stays at whole
    // seconds. For 00:00:01:15 it is 1000 + 15 * 1000 / 25 = 1600 ms at 25 frames a second, and
    // 1500 ms at 29.97, as the fraction is cut off.
    if (Header_Blocks_Seen && Time.Frames != Time.Frames_Unset)
        Timecode_First_Ms += static_cast<int64_t>(Time.Frames * 1000 / (System->Is_50 ? 25 : 29.97));
}

void File_DvDif::Aaux_Source_Pack(const uint8_t* Payload)
{
    // Both tables have eight entries because their indexes are three bits wide; entries that
    // aren't listed are 0.
    static constexpr uint32_t Sampling_Rates[8] = {48000, 44100, 32000};
    static constexpr uint8_t Resolutions[8] = {16, 12};

    // Taken before the return below, so it follows each pack that is read, while the stream
    // records come only from packs after the first header block and before the second.
    Audio_Locked_Flag = Payload[0] & 0x80;
    const uint8_t Audio_Stype = Payload[2] & 0x1F;
    const uint8_t Smp = Payload[3] >> 3 & 7;
    const uint8_t Qu = Payload[3] & 7;
    if (Audio_Ignore || Header_Blocks_Seen != 1)
        return;

    // Type 3 gives four streams of one channel. Otherwise Qu 1 with Smp 2 gives two streams of two
    // channels, at 12 bits and 32000 Hz.
    const size_t Streams = Audio_Stype == 3 ? 4 : Audio_Stype == 2 || (Qu == 1 && Smp == 2) ? 2 : 1;
    // The list only grows, so a later pack that tells of fewer streams doesn't drop the ones
    // already found.
    if (Audio_Stream_Records.size() < Streams)
        Audio_Stream_Records.resize(Streams);
    for (size_t Pos = 0; Pos < Streams; Pos++)
        Audio_Stream_Records[Pos] = {
            static_cast<uint8_t>(Audio_Stype == 3 ? 1 : 2), Resolutions[Qu], Sampling_Rates[Smp]};
}

void File_DvDif::Vaux_Control_Pack(const uint8_t* Payload)
{
    Display_Mode = Payload[1] & 7;
    Interlaced = Payload[2] & 0x10;
    // Display_Mode and Interlaced mean nothing until this is set; Picture_Fields_Set tests it
    // first.
    Vaux_Control_Seen = true;
}

void File_DvDif::Vaux_RecDate_Pack(const uint8_t* Payload)
{
    const DvDif_Date_Record Date(Payload);
    // The first valid date is kept. Streams_Conclude takes the empty text to mean that none was
    // found.
    if (Recorded_Date.empty() && Date.Valid)
        Recorded_Date = Rec_Date_Text(Date);
}

void File_DvDif::Vaux_RecTime_Pack(const uint8_t* Payload)
{
    if (!Recorded_Time.empty() || std::ranges::all_of(Payload, Payload + 4, [](uint8_t Byte) { return !Byte; }))
        return;
    const DvDif_Time_Record Time(Payload);
    if (Time.Hours == Time.Hours_Unset && Time.Minutes == Time.Minutes_Unset && Time.Seconds == Time.Seconds_Unset)
        return;
    Recorded_Time = Digits2_Make(Time.Hours) + u":" + Digits2_Make(Time.Minutes) + u":" + Digits2_Make(Time.Seconds);
}

void File_DvDif::Caption_Pack(const uint8_t* Payload)
{
    // Both parsers are made at the first caption pack, whatever Dseq is. The list owns them, and
    // the raw pointers stay good when it grows, because only the unique_ptr objects move.
    if (Caption_Parsers.empty())
        for (size_t Field = 0; Field < 2; Field++)
        {
            Caption_Parsers.push_back(std::make_unique<File_Eia608>());
            Subparser_Open(Caption_Parsers.back().get(), Input_Size);
        }
    // Only packs of sequence 0 are passed on. Bytes 0 and 1 go to the first parser, 2 and 3 to the
    // second.
    if (!Dseq)
        for (size_t Field = 0; Field < 2; Field++)
            Subparser_Feed_Buffer(Caption_Parsers[Field].get(), Payload + 2 * Field, 2);
}

// Payload bytes 0x10, 0x24 and 0x80 at positions 1 to 3 give "ae mode=gain priority mode / wb
// mode=hold / white balance=sunlight / fcm=manual focus". An exposure of 15 or a white balance of
// 31, all bits set, leaves its part out.
void File_DvDif::Camera1_Pack(const uint8_t* Payload)
{
    static constexpr std::u16string_view Exposures[16] = {
        u"full automatic", u"gain priority mode", u"shutter priority mode", u"iris priority mode", u"manual"};
    static constexpr std::u16string_view White_Modes[8] = {u"automatic", u"hold", u"one push", u"pre-set"};
    static constexpr std::u16string_view White_Balances[32] = {u"candle", u"incandescent lamp",
        u"low color temperature; florescent lamp", u"high color temperature; florescent lamp", u"sunlight",
        u"cloudy weather"};
    static constexpr std::u16string_view Separator = u" / ";

    // The text is never empty once written, so only the first pack counts.
    if (!Camera_Settings.empty())
        return;
    const uint8_t Exposure = Payload[1] >> 4;
    const uint8_t White_Mode = Payload[2] >> 5;
    const uint8_t White_Balance = Payload[2] & 0x1F;
    if (Exposure < 15)
        Camera_Settings.append(u"ae mode=").append(Exposures[Exposure]).append(Separator);
    Camera_Settings.append(u"wb mode=").append(White_Modes[White_Mode]).append(Separator);
    if (White_Balance < 31)
        Camera_Settings.append(u"white balance=").append(White_Balances[White_Balance]).append(Separator);
    Camera_Settings.append(u"fcm=").append(Payload[3] & 0x80 ? u"manual focus" : u"auto focus");
}

void File_DvDif::Streams_Populate()
{
    Stream_Field_Set(General_Format, u"DV", Field_Write::Replace);
    Stream_Create(Stream_Kind::Video);
    Stream_Field_Set(Video_Format, u"DV");
    Stream_Field_Set(Video_Codec, u"DV");
    Stream_Field_Set(Video_BitRate_Mode, u"CBR");
    Stream_Field_Set(Video_Standard, System->Is_50 ? u"PAL" : u"NTSC");
    Stream_Field_Set(Video_Resolution, 8);
    Picture_Fields_Set();
    BitRate_Fields_Set();

    for (size_t Pos = 0; Pos < Audio_Stream_Records.size(); Pos++)
    {
        const Audio_Stream_Record& Record = Audio_Stream_Records[Pos];
        Stream_Create(Stream_Kind::Audio);
        Stream_Field_Set(Audio_ID, Pos, Field_Write::Replace);
        Stream_Field_Set(Audio_Format, u"PCM", Field_Write::Replace);
        Stream_Field_Set(Audio_Codec, u"PCM", Field_Write::Replace);
        Stream_Field_Set(Audio_BitRate_Mode, u"CBR", Field_Write::Replace);
        Stream_Field_Set(Audio_Channel_s_, Record.Channels, Field_Write::Replace);
        Stream_Field_Set(Audio_SamplingRate, Record.Sampling_Rate, Field_Write::Replace);
        Stream_Field_Set(Audio_Resolution, Record.Resolution, Field_Write::Replace);
        // Two channels of 16 bits at 48000 Hz make 1536000 bits a second.
        Stream_Field_Set(
            Audio_BitRate, Record.Channels * Record.Resolution * Record.Sampling_Rate, Field_Write::Replace);
    }

    Stream_Field_Set(0, Video_Encoded_Library_Settings, Camera_Settings);
    // Has to come last: it reads the colorimetry set above, and replaces the resolution and the
    // bit rate mode for HD.
    Commercial_Name_Set();
}

void File_DvDif::Picture_Fields_Set()
{
    // A width of 0 means the picture size isn't known, and then neither number is set.
    if (System->Width)
    {
        Stream_Field_Set(Video_Width, System->Width);
        Stream_Field_Set(Video_Height, System->Height);
    }
    Stream_Field_Set(Video_FrameRate, System->Frame_Rate());
    Stream_Field_Set(Video_FrameRate_Mode, u"CFR");

    if (Vaux_Control_Seen)
    {
        // For HD the number of pictures in a frame decides, and the Interlaced flag of the pack is
        // ignored.
        const bool Has_Fields = System->Is_Hd ? System->Pictures == 1 : Interlaced;
        if (!System->Is_Hd || System->Width)
            Video_Scan_Set(*this, Has_Fields ? u"Interlaced" : u"Progressive");
        if (System->Is_Hd && !Has_Fields)
            Stream_Field_Set(Video_Interlacement, u"Progressive", Field_Write::Replace);
        // Any other mode leaves the aspect ratio unset.
        if (Display_Mode == 0 || Display_Mode == 4)
            Stream_Field_Set(Video_DisplayAspectRatio, 4.0 / 3);
        else if (Display_Mode == 2 || Display_Mode == 7)
            Stream_Field_Set(Video_DisplayAspectRatio, 16.0 / 9);
    }

    // With one channel, 4:2:0 needs both a 50 Hz system and an Apt of 0; Commercial_Name_Set
    // relies on the 4:1:1 written otherwise.
    if (System->Dif_Channels > 1)
        Stream_Field_Set(Video_Colorimetry, u"4:2:2");
    else if (System->Width)
        Stream_Field_Set(Video_Colorimetry, System->Is_50 && !Apt ? u"4:2:0" : u"4:1:1");
}

void File_DvDif::BitRate_Fields_Set()
{
    if (!Header_Blocks_Seen)
        return;
    // HD counts as four channels here, whatever Dif_Channels says. As Rate is a double, nothing is
    // lost in the divisions below: 28800000 overall gives 24441600 for the video of one 50 Hz
    // channel.
    const double Rate = (System->Is_50 ? 28800000.0 : 28771229.0) * (System->Is_Hd ? 4 : System->Dif_Channels);
    Stream_Field_Set(General_OverallBitRate, Text_String::Number_Make(Rate, 0));
    Stream_Field_Set(
        System->Is_Hd ? Video_BitRate_Maximum : Video_BitRate, Text_String::Number_Make(Rate * 134 / 150 * 76 / 80, 0));
}

/// DVCPRO HD fills up to its constant rate.
void File_DvDif::Bit_Rate_Tidy(File__Analyze& Container)
{
    // Read before the field is erased below. Container may be another parser than this one, so all
    // is taken from its fields and not from members.
    const auto Maximum = Container.Stream_Field_Get(0, Video_BitRate_Maximum).UInt32_Parse();
    if (Container.Stream_Field_Get(0, Video_Format) != u"DV" ||
        Container.Stream_Field_Get(0, Video_Format_Commercial) != u"DVCPRO HD" || !Maximum ||
        Container.Stream_Field_Get(0, Video_BitRate).UInt32_Parse() < Maximum)
        return;
    Container.Stream_Field_Erase(0, Video_BitRate_Maximum);
    Container.Stream_Field_Set(0, Video_BitRate, Maximum, Field_Write::Replace);
    Container.Stream_Field_Set(0, Video_BitRate_Mode, u"CBR", Field_Write::Replace);
}

// Plain DV gets no name. With a single channel, DVCPRO needs an Apt that is set and not 0, and
// also either Audio_Locked_Flag or a 50 Hz system with 4:1:1.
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
    else if (!Apt || Apt == Apt_Unset || // the tracks of plain DV
             (!Audio_Locked_Flag && !(System->Is_50 && Stream_Field_Get(0, Video_Colorimetry) == u"4:1:1")))
        return;
    Stream_Field_Set(General_Format_Commercial_IfAny, Name);
    Stream_Field_Set(0, Video_Format_Commercial_IfAny, Name);
}

void File_DvDif::Streams_Conclude()
{
    // A time without a date isn't reported.
    if (!Recorded_Date.empty())
        Stream_Field_Set(General_Recorded_Date,
            Recorded_Time.empty() ? Recorded_Date : Text_String(Recorded_Date + u" " + Recorded_Time));
    if (Timecode_First_Ms != -1)
    {
        Stream_Field_Set(0, Video_Delay, Timecode_First_Ms);
        for (size_t Pos = 0; Pos < Stream_Count_Query(Stream_Kind::Audio); Pos++)
            Stream_Field_Set(Pos, Audio_Delay, Timecode_First_Ms);
    }
    for (size_t Field = 0; Field < Caption_Parsers.size(); Field++)
        if (Caption_Parsers[Field]->Is_Filled())
        {
            // The parser has to finish before its streams are merged. The merged text stream is
            // then taken to be the last one, and gets the number of its field.
            Caption_Parsers[Field]->Parse_Finish();
            Subparser_Streams_Merge(Caption_Parsers[Field].get());
            Stream_Field_Set(Stream_Count_Query(Stream_Kind::Text) - 1, Text_ID, Field);
        }
    if (!Is_Subparser && System->Is_Hd)
    {
        // Without a container nothing is left out.
        Stream_Field_Set(0, Video_BitRate, Stream_Field_Get(0, Video_BitRate_Maximum), Field_Write::Replace);
        // The rate now equals the maximum, so for DVCPRO HD this erases the maximum and sets the
        // mode to CBR.
        Bit_Rate_Tidy(*this);
    }

    if (Analysis_Is_On())
    {
        Sample_End();
        Reporter.Finish(*this, *Settings);
    }
}
