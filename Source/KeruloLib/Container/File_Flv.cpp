/*
 * Reads the chain of tags from the start until neither track wants more, then, unless the settings
 * ask for a full parse, jumps to the end and goes back two tags by the sizes stored behind them,
 * to learn the last timestamps. End_Seek holds the step of that search: by it Span_Header_Read
 * takes what comes for a size or a tag. Each track gathers its times, its bytes and, for some
 * codecs, a parser. Streams_Conclude merges the parsers first, then derives delays, durations and
 * a bit rate from what was merged and gathered.
 */
#include "KeruloLib/Container/File_Flv.h"

#include "KeruloLib/Container/File_Rm.h"
#include "KeruloLib/Container/Flash_Codecs.h"
#include "KeruloLib/Framework/Nested_Analysis.h"

#include <algorithm>
#include <utility>

namespace
{
constexpr size_t Size_Size = 4; ///< of the size of the tag before
constexpr size_t Tag_Header_Size = 11;
constexpr size_t Tags_Examined = 60;
constexpr size_t Frames_Compared = 30;

constexpr uint8_t Codec_Avc = 7;
constexpr uint8_t Codec_Aac = 10;

// The index is the upper four bits of a tag's first byte, hence 16 rows; an empty text sets no
// field.
constexpr Flash_Codec Audio_Codecs[16] = {
    {u"PCM", u"", u"Uncompressed"},
    {u"ADPCM", u"", u"ADPCM"},
    {u"MPEG Audio", u"Version 1 / Layer 3", u"MPEG-1 Audio Layer 3"},
    {u"PCM", u"", u""},
    {u"Nellymoser", u"", u"Nellymoser 16kHz mono"},
    {u"Nellymoser", u"", u"Nellymoser 8kHz mono"},
    {u"Nellymoser", u"", u"Nellymoser"},
    {u"ADPCM", u"A-law", u"ADPCM"},
    {u"ADPCM", u"U-law", u"ADPCM"},
    {},
    {u"AAC", u"", u"AAC"},
    {u"Speex", u"", u"Speex"},
    {},
    {},
    {u"MPEG Audio", u"Layer 3", u"MPEG Audio Layer 3"},
    {},
};
}

File_Flv::File_Flv()
{
    // Span_Data_Read itself waits for the whole of a tag, and only for one that is read, so that
    // the others needn't be buffered.
    Whole_Element_Wanted = false;
    Pending_Limit = 32 * 1024 * 1024; // a tag has up to 16 MiB
}

void File_Flv::File_Header_Read()
{
    Buffer_Skip_Bytes(3); // signature
    const auto Version = Buffer_Read_Int8();
    const auto Flags = Buffer_Read_Int8();
    const auto Size = Buffer_Read_Int32BE();
    if (!Span_Is_Healthy())
        return;
    // The fields read so far take 9 bytes; a smaller size would wrap in the subtraction below. A
    // larger one is skipped up to its end.
    if (!Version || Size < 9)
    {
        Parse_Reject();
        return;
    }
    Buffer_Skip_Bytes(Size - 9);
    if (!Span_Is_Healthy())
        return;

    Parse_Accept();
    Stream_Field_Set(General_Format, u"Flash Video");
    // Flags of 5 announce both tracks, 1 only video and 4 only audio.
    Video.Wanted = Flags & 0x01;
    Audio.Wanted = Flags & 0x04;
    // Without video there is no frame rate to wait for, and the jump to the end must not depend on
    // one.
    Frame_Rate_Done = !Video.Wanted;
    if (Video.Wanted)
        Stream_Create(Stream_Kind::Video);
    if (Audio.Wanted)
        Stream_Create(Stream_Kind::Audio);
    if (Version > 1)
        Parse_Finish();
}

void File_Flv::Span_Header_Read()
{
    // In these two steps the position is at a size, not before a tag. Its four bytes become an
    // element with a code of their own, which leads to Last_Tags_Seek.
    if (End_Seek == End_Step::Last_Size || End_Seek == End_Step::Size_Before)
    {
        Span_Code_Set(Sizes_At_End);
        Span_Length_Set(Size_Size);
        return;
    }
    Buffer_Skip_Bytes(Size_Size);
    if (Input_Size - std::min(Span_Position(), Input_Size) < Tag_Header_Size)
    {
        Span_Length_Set(Span_Offset); // behind the last tag
        return;
    }
    const auto Type = Buffer_Read_Int8();
    const auto Size = Buffer_Read_Int24BE();
    const auto Low = Buffer_Read_Int24BE();
    // The highest byte of the time comes behind the lower three: 00 00 10 and then 01 make
    // 0x01000010.
    Tag_Timestamp = uint32_t{Buffer_Read_Int8()} << 24 | Low;
    Buffer_Skip_Bytes(3); // stream ID
    // Only the first tag read after the search is compared, as the exchange empties the value. The
    // size behind a tag counts its header too: 100 bytes of data are stored as 111.
    if (Span_Is_Healthy() && Last_Tag_Size && *std::exchange(Last_Tag_Size, std::nullopt) != Tag_Header_Size + Size)
    {
        Is_End_Lost = true; // the file was cut, and no tag stands there
        Parse_Finish();
        return;
    }
    Span_Code_Set(Type);
    Span_Length_Set(Size_Size + Tag_Header_Size + uint64_t{Size});
}

/// Tags are large, and most are of no interest.
bool File_Flv::Tag_Is_Read() const
{
    switch (Span_Code)
    {
    case Tag_Video:
        return Video.Wanted;
    case Tag_Audio:
        return Audio.Wanted;
    case Tag_Script:
    case Tag_Real:
        // The last tags may have been read before, and what such a tag tells is to be taken once,
        // on the way from the start.
        return End_Seek == End_Step::None;
    default:
        return false;
    }
}

void File_Flv::Span_Data_Read()
{
    if (Span_Code == Sizes_At_End)
    {
        Last_Tags_Seek();
        return;
    }
    // Tag_Time_Keep looks at the first two bytes even of tags that aren't read otherwise, so they
    // are awaited here; a tag of one byte needs just that one.
    const bool Is_Media = Span_Code == Tag_Video || Span_Code == Tag_Audio;
    // What tells the end of an H.264 stream is two bytes long.
    if (Is_Media && Span_Remain_At(0) && Span_Left() < std::min<uint64_t>(Span_Remain_At(0), 2))
    {
        Span_Wait_More();
        return;
    }
    if (Tag_Is_Read() && !Span_Whole_Or_Wait())
        return;
    // Stands behind both waits: the same tag comes here again once more data has arrived, and its
    // time and bytes must count once.
    if (Is_Media)
        Tag_Time_Keep();
    switch (Span_Code)
    {
    case Tag_Audio:
        Audio_Tag();
        break;
    case Tag_Video:
        Video_Tag();
        break;
    case Tag_Script:
        if (Tag_Is_Read())
            Script_Tag();
        break;
    case Tag_Real:
        if (Tag_Is_Read())
            Rm_Tag();
        break;
    default:
        // An unknown type with data keeps Audio_Bit_Rate_Set from relying on the sum of the bytes;
        // an empty element does no harm.
        Is_Damaged |= Span_Remain_At(0) > 0;
        break;
    }

    // Goes on tag by tag while a track is wanted or the frame rate is open, after the search for
    // the end has begun, and when the settings ask for a full parse.
    if (End_Seek != End_Step::None || Video.Wanted || Audio.Wanted || !Frame_Rate_Done ||
        Library_Settings::Get().ParseSpeed_Read() >= 1)
        return;
    // The end can't be found without a size of the input, and isn't looked for when the metadata
    // tells another size. The duration then comes from the metadata.
    if (Input_Size == Unknown || Input_Size < Size_Size ||
        (Meta_File_Size && *Meta_File_Size && *Meta_File_Size != Input_Size))
    {
        Is_End_Lost = true;
        Parse_Finish();
        return;
    }
    End_Seek = End_Step::Last_Size;
    // The times that follow come from the end of the file and don't continue the ones before,
    // which both tracks must know before the jump.
    Video.Times.Jump();
    Audio.Times.Jump();
    Parse_Jump(Input_Size - Size_Size);
}

/// Goes to the last two tags: one of them is video or audio, as a rule.
void File_Flv::Last_Tags_Seek()
{
    if (!Span_Whole_Or_Wait())
        return;
    const uint64_t Position = Span_Position();
    const uint64_t Size = Buffer_Read_Int32BE();
    // The tag and the size before it must fit in front of this position, or the jump below would
    // go beyond the beginning.
    if (Size < Tag_Header_Size || Size > Position - std::min<uint64_t>(Position, Size_Size))
    {
        Is_End_Lost = true;
        Parse_Finish();
        return;
    }
    Last_Tag_Size = Size;
    // The first size leads to the one before the last tag, the second to the one before the last
    // but one; from there tags are read as usual.
    End_Seek = End_Seek == End_Step::Last_Size ? End_Step::Size_Before : End_Step::Last_Tags;
    // With the last size at 996 and a value of 111, the tag begins at 885 and the size before it
    // at 881, where the jump goes.
    Parse_Jump(Position - Size - Size_Size);
}

void File_Flv::Tag_Time_Keep()
{
    const bool Is_Video = Span_Code == Tag_Video;
    // What configures a codec has the time 0 in recordings that begin late, and what ends an H.264 stream no picture.
    const uint16_t Begin = Span_Left() >= 2 ? Buffer_Peek_Int16BE() : 0;
    constexpr uint8_t Packet_Frame = 1;
    // For H.264, 0x1701 is a picture and counts, 0x1700 and 0x1702 don't; for AAC, 0xAF01 counts
    // and 0xAF00 doesn't. What is left out here adds no bytes either.
    if (Is_Video ? (Begin >> 8 & 0x0F) == Codec_Avc && (Begin & 0xFF) != Packet_Frame
                 : Begin >> 12 == Codec_Aac && !(Begin & 0xFF))
        return;
    auto& Stream = Is_Video ? Video : Audio;
    if (!Stream.First_Timestamp)
        Stream.First_Timestamp = Tag_Timestamp;
    Stream.Times.Add(Tag_Timestamp);
    // The first byte describes the tag and isn't counted; the minimum keeps an empty tag at 0.
    Stream.Bytes += Span_Remain_At(0) - std::min<uint64_t>(Span_Remain_At(0), 1);
}

// ---- Video

void File_Flv::Video_Tag()
{
    if (!Span_Left())
        return;
    const uint8_t Codec = Buffer_Peek_Int8() & 0x0F;
    // Comes before the check of Wanted, because the frame rate needs more tags than the size of
    // the picture often does. Of H.264 only pictures count, as the others have no time of their
    // own.
    if (!Frame_Rate_Done && (Codec != Codec_Avc || (Span_Left() >= 2 && (Buffer_Peek_Int16BE() & 0xFF) == 1)))
        Frame_Rate_Test();
    if (!Video.Wanted)
        return;
    Buffer_Skip_Bytes(1);
    Demux_Send(Buffer_Data + Buffer_Cursor + Span_Offset, Span_Left());
    // The 60th tag ends the examination, found or not, unless the parser asks for all.
    if (++Video.Tags_Read >= Tags_Examined && !(Video.Parser && Video.Parser->Is_All_Wanted()))
    {
        Video.Wanted = false;
        return;
    }

    if (!Stream_Count_Query(Stream_Kind::Video))
        Stream_Create(Stream_Kind::Video);
    if (Stream_Field_Get(0, Video_Format).empty() && Codec < Flash_Video_Codecs.size())
    {
        const auto& Row = Flash_Video_Codecs[Codec];
        if (!Row.Format.empty())
            Stream_Field_Set(0, Video_Format, Row.Format);
        if (!Row.Profile.empty())
            Stream_Field_Set(0, Video_Format_Profile, Row.Profile);
        if (!Row.Codec.empty())
            Stream_Field_Set(0, Video_Codec, Row.Codec);
    }
    switch (Codec)
    {
    case 2:
        Video_H263();
        break;
    case 3:
    case 6:
        Video_Screen();
        break;
    case 4:
    case 5:
        Video_Vp6(Codec == 5);
        break;
    case Codec_Avc:
        Video_Avc();
        break;
    default:
        Video.Wanted = false;
        break;
    }
}

void File_Flv::Frame_Rate_Test()
{
    Video_Timestamps.push_back(Tag_Timestamp);
    // 30 durations need 31 timestamps.
    if (Video_Timestamps.size() <= Frames_Compared)
        return;
    std::array<uint32_t, Frames_Compared> Durations;
    for (size_t Index = 0; Index < Frames_Compared; Index++)
        Durations[Index] = Video_Timestamps[Index + 1] - Video_Timestamps[Index];
    const auto [Shortest, Longest] = std::ranges::minmax(Durations);
    const uint32_t Whole = Video_Timestamps.back() - Video_Timestamps.front();
    // Times are whole milliseconds, so 30 frames a second alternate between 33 and 34; 34 is below
    // 36.3 and counts as constant, and 30 durations in 1000 ms give 30. Equal timestamps make
    // Shortest 0, which fails the test and ends as VFR. A time that goes back wraps to a huge
    // duration and does so too.
    if (Longest < 1.1 * Shortest)
    {
        Stream_Field_Set(0, Video_FrameRate, 1000.0 * Frames_Compared / Whole);
        Stream_Field_Set(0, Video_FrameRate_Mode, u"CFR");
    }
    else
        Stream_Field_Set(0, Video_FrameRate_Mode, u"VFR");
    Frame_Rate_Done = true;
    Video_Timestamps = {};
}

void File_Flv::Picture_Size_Set(int Width, int Height)
{
    Bits_Detach();
    // The tag was too short: the video stays wanted, and the next tag gets its chance.
    if (!Span_Is_Healthy())
        return;
    if (Width > 0 && Height > 0)
    {
        Stream_Field_Set(0, Video_Width, Width, Field_Write::Replace);
        Stream_Field_Set(0, Video_Height, Height, Field_Write::Replace);
    }
    // Also without a usable size, such as the 0 x 0 of the last row in Video_H263, the search is
    // over.
    Video.Wanted = false;
}

void File_Flv::Video_H263()
{
    static constexpr std::pair<int, int> Sizes[] = {{352, 288}, {176, 144}, {128, 96}, {320, 240}, {160, 120}, {0, 0}};
    Bits_Attach();
    Bits_Skip(17);
    if (Bits_Read_U8(5) > 1)
        return;
    Bits_Skip(8);
    // 0 means that width and height follow with 8 bits each, 1 with 16 bits each; 2 to 7 choose a
    // row, so that 3 is 176 x 144.
    const size_t Size = Bits_Read_U8(3);
    if (Size >= 2)
    {
        Picture_Size_Set(Sizes[Size - 2].first, Sizes[Size - 2].second);
        return;
    }
    const int Width = Bits_Read_U16(Size ? 16 : 8);
    const int Height = Bits_Read_U16(Size ? 16 : 8);
    Picture_Size_Set(Width, Height);
}

void File_Flv::Video_Screen()
{
    // Each side takes 16 bits: 4 for the size of the blocks, then 12 for the pixels.
    Bits_Attach();
    Bits_Skip(4);
    const int Width = Bits_Read_U16(12);
    Bits_Skip(4);
    const int Height = Bits_Read_U16(12);
    Picture_Size_Set(Width, Height);
}

void File_Flv::Video_Vp6(bool Has_Alpha)
{
    const auto Adjustment = Buffer_Read_Int8(); // of the width and the height
    if (Has_Alpha)
        Buffer_Skip_Bytes(3);
    const auto Frame = Buffer_Read_Int8();
    // Only a key frame has the size. The video stays wanted until one comes.
    if (Frame & 0x80)
        return; // no key frame
    const auto Version = Buffer_Read_Int8();
    if ((Frame & 0x01) || !(Version & 0x06))
        Buffer_Skip_Bytes(2);
    Buffer_Skip_Bytes(2);
    const int Rows = Buffer_Read_Int8();
    const int Columns = Buffer_Read_Int8();
    // Sizes count blocks of 16 pixels, and the adjustment takes off what is too much, the width's
    // in its upper four bits: 120 columns, 68 rows and 0x08 give 1920 x 1080.
    Picture_Size_Set(16 * Columns - (Adjustment >> 4), 16 * Rows - (Adjustment & 0x0F));
}

void File_Flv::Video_Avc()
{
    const auto Packet_Type = Buffer_Read_Int8();
    const auto Shown_After = Buffer_Read_Int24BE(); // its composition time
    if (!Span_Is_Healthy())
        return;
    // The configuration makes the parser, and a repeated one goes to the same parser. A picture
    // before any configuration, or another type of packet, ends the examination.
    if (Packet_Type == 0)
    {
        if (!Video.Parser)
        {
            Video.Parser = Parser_Make(u"Avc");
            if (Video.Parser)
                Video.Parser->Sync_Required = false; // a configuration record comes first
            Subparser_Open(Video.Parser.get(), Input_Size);
        }
        Subparser_Feed_Rest(Video.Parser.get());
    }
    else if (Packet_Type == 1 && Video.Parser)
    {
        // The number is signed in 24 bits: 0x000050 shows the picture 80 ms later, while one with
        // the top bit set is taken as 0. Only the first picture counts, for the delay of the
        // stream.
        constexpr uint32_t Negative = 0x800000;
        if (!First_Shown_After)
            First_Shown_After = Shown_After < Negative ? Shown_After : 0;
        Subparser_Feed_Rest(Video.Parser.get());
        Video.Wanted = !Video.Parser->Is_Filled() || Video.Parser->Is_All_Wanted();
    }
    else
        Video.Wanted = false;
}

// ---- Audio

void File_Flv::Audio_Tag()
{
    if (!Audio.Wanted || !Span_Left())
        return;
    const auto Header = Buffer_Read_Int8();
    // In a full parse there is no such limit.
    if (++Audio.Tags_Read >= Tags_Examined && Library_Settings::Get().ParseSpeed_Read() < 1)
    {
        Audio.Wanted = false;
        return;
    }

    const uint8_t Format = Header >> 4;
    if (Stream_Field_Get(0, Audio_Format).empty())
    {
        // The first byte holds the format, two bits of rate, one of resolution and one of
        // channels: 0x2F is format 2, the last rate of the table, 16 bits and two channels. A
        // format with a speech rate is mono and ignores the bits of rate and channels.
        const uint16_t Speech_Rate = Flash_Speech_Rate(Format);
        Stream_Field_Set(0, Audio_Channel_s_, (Header & 0x01) && !Speech_Rate ? 2 : 1, Field_Write::Replace);
        Stream_Field_Set(0, Audio_Resolution, Header & 0x02 ? 16 : 8, Field_Write::Replace);
        Stream_Field_Set(0, Audio_SamplingRate, Speech_Rate ? Speech_Rate : Flash_Sampling_Rates[Header >> 2 & 3],
            Field_Write::Replace);
        const auto& Row = Audio_Codecs[Format];
        if (!Row.Format.empty())
            Stream_Field_Set(0, Audio_Format, Row.Format);
        if (!Row.Profile.empty())
            Stream_Field_Set(0, Audio_Format_Profile, Row.Profile);
        if (!Row.Codec.empty())
            Stream_Field_Set(0, Audio_Codec, Row.Codec);
        if (Format == 1)
        {
            Stream_Field_Set(0, Audio_Format_Settings, u"ShockWave");
            Stream_Field_Set(0, Audio_Format_Settings_Firm, u"ShockWave");
            Stream_Field_Set(0, Audio_Codec_Settings, u"SWF");
            Stream_Field_Set(0, Audio_Codec_Settings_Firm, u"SWF");
        }
    }

    const bool Is_Mpeg = Format == 2 || Format == 14;
    // The second byte exists only in AAC tags, and the order of the test keeps it unread in
    // others, whose data begin there. 0 marks the configuration.
    const bool Is_Aac = Format == Codec_Aac && !Buffer_Read_Int8(); // its configuration
    if ((Is_Mpeg || Is_Aac) && !Audio.Parser)
    {
        Audio.Parser = Parser_Make(Is_Mpeg ? u"Mpega" : u"Mpeg4_AudioSpecificConfig");
        Subparser_Open(Audio.Parser.get(), Input_Size);
    }
    // The other formats tell nothing beyond their first byte, so their track is done after one
    // tag.
    if (Is_Mpeg || Is_Aac)
        Subparser_Feed_Rest(Audio.Parser.get());
    // The time of a configuration says nothing, so that the frame behind it is wanted too.
    Audio.Wanted = Is_Aac || (Is_Mpeg && Audio.Parser && !Audio.Parser->Is_Filled());
}

void File_Flv::Rm_Tag()
{
    // The parser lives for this one tag, so it is finished and merged before it goes; what it
    // finds describes the file, not a track.
    File_Rm Parser;
    Subparser_Open(&Parser, Input_Size);
    Subparser_Feed_Rest(&Parser);
    Parser.Parse_Finish();
    Subparser_Stream_Merge(&Parser, {Stream_Kind::General, 0});
}

// ---- The end

void File_Flv::Streams_Conclude()
{
    // Comes first, as the steps below read and correct the fields that the merge fills.
    for (auto* const Stream : {&Video, &Audio})
        if (Stream->Parser)
        {
            Stream->Parser->Parse_Finish();
            if (Stream == &Audio && !Stream->Parser->Stream_Field_Get(0, Audio_BitRate).empty())
                Stream_Field_Erase(0, Audio_BitRate_Nominal); // encoders tell it in units of 1024
            Subparser_Stream_Merge(
                Stream->Parser.get(), {Stream == &Video ? Stream_Kind::Video : Stream_Kind::Audio, 0});
        }
    // The first byte of a tag gives a number of bits for every format, but for these it says
    // nothing of the sound.
    if (Stream_Count_Query(Stream_Kind::Audio))
        if (const auto& Format = Stream_Field_Get(0, Audio_Format);
            Format == u"AAC" || Format == u"MPEG Audio" || Format == u"Vorbis")
            Stream_Field_Erase(0, Audio_Resolution);
    // Adds to the delay that the stream may have already: a first tag at 40 whose picture is shown
    // 80 later adds 120 ms. The sum is made in 64 bits, since a timestamp may fill 32.
    if (Video.First_Timestamp && Stream_Count_Query(Stream_Kind::Video))
        Stream_Field_Set(0, Video_Delay,
            Stream_Field_Get(0, Video_Delay).UInt32_Parse() + uint64_t{*Video.First_Timestamp} +
                First_Shown_After.value_or(0),
            Field_Write::Replace);
    if (Audio.First_Timestamp && Stream_Count_Query(Stream_Kind::Audio))
        Stream_Field_Set(0, Audio_Delay,
            Stream_Field_Get(0, Audio_Delay).UInt32_Parse() + uint64_t{*Audio.First_Timestamp}, Field_Write::Replace);
    // The bit rate is computed from the duration, so it has to come second.
    Duration_Conclude();
    Audio_Bit_Rate_Set();
}

/// A track whose end wasn't read lasts as long as the file.
void File_Flv::Duration_Conclude()
{
    // A timestamp tells when a picture begins; how long it lasts, 40 ms at 25 a second, must be
    // set before the end and the length are asked for below.
    if (Stream_Count_Query(Stream_Kind::Video))
        if (const double Rate = Stream_Field_Get(0, Video_FrameRate).Float64_Parse(); Rate >= 1)
            Video.Times.Frame_Length = 1000 / Rate;
    double Duration =
        std::max(Video.Times.End(), Audio.Times.End()) - std::min(Video.Times.Begin(), Audio.Times.Begin());
    // Written as a negation so that a value that is no number also falls back to the metadata. A
    // duration there that is absurdly long or no number becomes 0, and then none is set.
    const bool Is_Told = Is_End_Lost || !(Duration > 0);
    if (Is_Told)
        Duration = Meta_Duration < 1e15 ? Meta_Duration : 0;
    if (Duration < 1)
        return;
    Stream_Field_Set(0, General_Duration, Text_String::Number_Make(Duration, 0), Field_Write::Replace);
    for (const auto& [Stream, Field] : {std::pair(&Video, Field_Ref(Video_Duration)), {&Audio, Audio_Duration}})
    {
        const double Length = Is_Told ? 0 : Stream->Times.Length();
        if (Stream_Count_Query(Field.Kind))
            Stream_Field_Set(
                0, Field, Text_String::Number_Make(Length > 0 ? Length : Duration, 0), Field_Write::Replace);
    }
}

/// That of an MP3 of a variable bit rate follows from its size, once all tags were read.
void File_Flv::Audio_Bit_Rate_Set()
{
    // The bytes make up the whole track only if no tag was jumped over and nothing foreign stood
    // between the tags.
    if (Library_Settings::Get().ParseSpeed_Read() < 1 || Is_Damaged || !Audio.Times.Is_Gapless())
        return;
    const auto Duration = Stream_Field_Get(0, Audio_Duration).Float64_Parse();
    if (Stream_Field_Get(0, Audio_Format) != u"MPEG Audio" || Stream_Field_Get(0, Audio_BitRate_Mode) != u"VBR" ||
        !Stream_Field_Get(0, Audio_BitRate).empty() || Duration <= 0)
        return;
    Stream_Field_Set(0, Audio_StreamSize, Audio.Bytes);
    // 8 bits a byte and 1000 ms a second make the 8000: 2400000 bytes in 100000 ms are 192000 bits
    // per second.
    Stream_Field_Set(0, Audio_BitRate, Text_String::Number_Make(static_cast<double>(Audio.Bytes) * 8000 / Duration, 0));
}
