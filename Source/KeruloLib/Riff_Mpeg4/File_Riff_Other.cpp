/*
 * Reads the chunks of AIFF, QLCM, MIDI and SMV files, of some small forms and of ancillary
 * packets, and turns them into stream fields. Reads use up the current span in file order, so a
 * dropped or swapped one shifts those after it. The AIFF chunks share audio stream 0, which the
 * form makes. Smv_Header_Read leaves the size and number of blocks for the jump in Smv_Block_Read.
 * Ancillary_Packet_Read adds payloads to lists it only points to, and Rcrd_Form_Read empties them.
 */
#include "KeruloLib/Framework/Nested_Analysis.h"
#include "KeruloLib/Riff_Mpeg4/File_Riff.h"

#include <cmath>

// ---- AIFF

void File_Riff::Aiff_Form_Read()
{
    // Asked before Form_Read, so that it tells of the state on entry: a further form in an
    // accepted file adds no second stream.
    const bool Is_First = !Is_Accepted();
    Form_Read();
    if (Is_First)
        Stream_Create(Stream_Kind::Audio);
}

void File_Riff::Aiff_Comm_Read()
{
    const auto Channels = Buffer_Read_Int16BE();
    uint64_t Frames = Buffer_Read_Int32BE();
    const auto Resolution = Buffer_Read_Int16BE();
    double Sampling_Rate = Buffer_Read_F80BE();
    if (!Span_Is_Healthy())
        return;
    // An 80-bit float can hold infinity, NaN or a negative number. Zero then stands in, and the
    // duration, which divides by the rate, is left out.
    if (!std::isfinite(Sampling_Rate) || Sampling_Rate < 0)
        Sampling_Rate = 0;

    // The fields so far take 18 bytes, all that plain AIFF has. AIFF-C goes on with a
    // four-character codec.
    if (Span_Left() < 4)
    {
        Stream_Field_Set(0, Audio_Format, u"PCM");
        Stream_Field_Set(0, Audio_Codec, u"PCM");
    }
    else
    {
        const auto Codec = Text_String::FourCC_Make(Buffer_Read_Int32BE());
        Codec_Id_Fill(Codec, {Stream_Kind::Audio, 0}, CodecID_Family::Mpeg4);
        Stream_Field_Set(0, Audio_Codec, Codec);
        // An ima4 packet holds 64 samples of each channel: 1000 packets at 32000 Hz are 64000
        // frames, which makes 2000 ms.
        if (Codec == u"ima4")
            Frames *= 64; // it counts packets
    }
    Stream_Field_Set(0, Audio_BitRate_Mode, u"CBR");
    Stream_Field_Set(0, Audio_Channel_s_, Channels);
    Stream_Field_Set(0, Audio_Resolution, Resolution);
    if (Sampling_Rate > 0 && Frames)
        Stream_Field_Set(0, Audio_Duration, static_cast<double>(Frames) / Sampling_Rate * 1000);
    Stream_Field_Set(0, Audio_SamplingRate, Text_String::Number_Make(Sampling_Rate, 0));
}

void File_Riff::Aiff_Comt_Read()
{
    const auto Count = Buffer_Read_Int16BE();
    for (size_t Comment = 0; Comment < Count; Comment++)
    {
        Buffer_Skip_Bytes(6); // time and marker
        const auto Size = Buffer_Read_Int16BE();
        const auto Text = Buffer_Read_Text_Local(Size);
        if (!Span_Is_Healthy())
            return;
        if (!Text.empty())
            Stream_Field_Set(General_Comment, Text);
        // Texts are padded to an even length: one of 5 bytes has a sixth behind it. The last may
        // lack it, hence the limit.
        Buffer_Skip_Bytes(std::min<size_t>(Size & 1, Span_Left()));
    }
}

void File_Riff::Aiff_Ssnd_Read()
{
    if (const auto Size = Payload_Left(); Size && Payload_End != Unknown)
        Stream_Field_Set(0, Audio_StreamSize, Size);
}

void File_Riff::Aiff_Text_Read()
{
    static constexpr std::pair<Element_Code, General_Field> Tags[] = {
        {"(c) ", General_Copyright},
        {"ANNO", General_Comment},
        {"AUTH", General_Performer},
        {"NAME", General_Title},
    };
    for (const auto& [Code, Field] : Tags)
        if (Span_Code == Code.Value && Tag_Is_Wanted())
            Stream_Field_Set(Field, Buffer_Read_Text_Local(Span_Left()));
}

// ---- Forms that hold one thing. Those that don't accept the parser only count in a file that another form named.

void File_Riff::Cmp4_Form_Read()
{
    Form_Read();
    if (Span_Left())
        Stream_Field_Set(General_Title, Buffer_Read_Text_Local(Span_Left()));
}

void File_Riff::Cadp_Form_Read()
{
    if (!Is_Accepted() || Stream_Count_Query(Stream_Kind::Audio))
        return;
    const auto Size = Payload_Left();
    const auto Code = Buffer_Read_Int32BE();
    if (!Span_Is_Healthy())
        return;

    const auto Pos = Stream_Create(Stream_Kind::Audio).Pos;
    if (Code == Element_Code("Adpc").Value)
        Stream_Field_Set(Pos, Audio_Format, u"ADPCM");
    Stream_Field_Set(Pos, Audio_StreamSize, Size);
}

void File_Riff::Cmjp_Form_Read()
{
    if (!Is_Accepted() || Stream_Count_Query(Stream_Kind::Video))
        return;
    // The stream comes first, since Payload_Describe merges its result into a place that is given
    // to it.
    const auto Place = Stream_Create(Stream_Kind::Video);
    Stream_Field_Set(Place.Pos, Video_StreamSize, Payload_Left());
    Payload_Describe(u"Mjpeg", Place);
}

void File_Riff::Menu_Form_Read()
{
    if (!Is_Accepted() || Stream_Count_Query(Stream_Kind::Menu))
        return;
    const auto Pos = Stream_Create(Stream_Kind::Menu).Pos;
    Stream_Field_Set(Pos, Menu_Format, u"DivX Menu");
    Stream_Field_Set(Pos, Menu_Codec, u"DivX");
}

void File_Riff::Rmp3_Data_Read()
{
    Payload_Describe(u"Mpega", {Stream_Kind::Audio, 0});
}

void File_Riff::Qlcm_Fmt_Read()
{
    // Only the first half of each GUID, as a little-endian number; the other half is skipped
    // below.
    static constexpr std::pair<uint64_t, std::u16string_view> Codecs[] = {
        {0x11D0B1155E7F6D41, u"QCELP"},
        {0x11D0B1155E7F6D42, u"QCELP"},
        {0x46B59076E689D48D, u"EVRC"},
        {0xED49A7978D7C2B75, u"SMV"},
    };
    Buffer_Skip_Bytes(2); // version
    const auto Codec_Guid = Buffer_Read_Int64LE();
    Buffer_Skip_Bytes(8 + 2 + 80); // rest of the GUID, version and name of the codec
    const auto Bit_Rate = Buffer_Read_Int16LE();
    Buffer_Skip_Bytes(4);
    const auto Sampling_Rate = Buffer_Read_Int16LE();
    const auto Resolution = Buffer_Read_Int16LE();
    // Widened before multiplying: 0x40000000 rates would give 0 in 32 bits and could pass the
    // check of the size below.
    const uint64_t Rates_Size = uint64_t{Buffer_Read_Int32LE()} * 4;
    if (!Span_Is_Healthy() || Stream_Count_Query(Stream_Kind::Audio))
        return;
    // Behind the rates come 16 or 20 more bytes, so 8 rates leave 48 or 52. Any other size breaks
    // the span before a stream is made.
    if (Span_Left() != Rates_Size + 16 && Span_Left() != Rates_Size + 20)
    {
        Span_Mark_Broken();
        return;
    }

    const auto Pos = Stream_Create(Stream_Kind::Audio).Pos;
    for (const auto& [Guid, Name] : Codecs)
        if (Codec_Guid == Guid)
        {
            Stream_Field_Set(Pos, Audio_Format, Name);
            Stream_Field_Set(Pos, Audio_Codec, Name);
        }
    Stream_Field_Set(Pos, Audio_BitRate, Bit_Rate);
    Stream_Field_Set(Pos, Audio_SamplingRate, Sampling_Rate);
    Stream_Field_Set(Pos, Audio_Resolution, Resolution);
    Stream_Field_Set(Pos, Audio_Channel_s_, 1);
}

// ---- Standard MIDI files

void File_Riff::Midi_Header_Read()
{
    // A MIDI header holds three 16-bit numbers. With another size the file is rejected, unless it
    // was accepted before: then the chunk changes nothing.
    if (Span_Left() == 6)
        Form_Read();
    else if (!Is_Accepted())
        Parse_Reject();
}

/// The first track says all that is told of them.
void File_Riff::Midi_Track_Read()
{
    Stream_Format_Midi();
    Parse_Finish();
}

// ---- SMV, the videos of small players

void File_Riff::Smv_Header_Read()
{
    // A later header must not change the block size and count that Smv_Block_Read works with.
    if (Is_Accepted())
        return;
    Buffer_Skip_Bytes(1);
    const auto Version = Buffer_Read_Int8();
    Buffer_Skip_Bytes(3);
    const bool Is_First = Version == '1';
    // Version 1 is big-endian, the others are read as little-endian: 320 is 00 01 40 in the first
    // and 40 01 00 in the second.
    const auto Number_Read = [&] { return Is_First ? Buffer_Read_Int24BE() : Buffer_Read_Int24LE(); };
    const auto Width = Number_Read();
    const auto Height = Number_Read();
    Buffer_Skip_Bytes(6);
    const auto Block_Size = Number_Read();
    const auto Frame_Rate = Number_Read();
    const auto Frames = Number_Read();
    if (!Span_Is_Healthy())
        return;

    Parse_Accept();
    if (!Is_First && Version != '2')
    {
        Parse_Finish();
        return;
    }
    const std::u16string_view Name = Is_First ? u"SMV v1" : u"SMV v2";
    Stream_Field_Set(General_Format_Profile, Name);
    Stream_Create(Stream_Kind::Video);
    Stream_Field_Set(Video_MuxingMode, Name);
    Stream_Field_Set(Video_Width, Width);
    Stream_Field_Set(Video_Height, Height);
    if (Is_First)
    {
        Stream_Field_Set(Video_FrameRate, static_cast<double>(Frame_Rate));
        Stream_Field_Set(Video_FrameCount, Frames);
        Parse_Finish();
        return;
    }

    // Each block begins with its own 3-byte size, which the header doesn't count, and the header's
    // number is one less than there are blocks: 5000 and 99 become 5003 and 100.
    Smv_Block_Size = Block_Size + 3;
    Smv_Block_Count = Frames + 1;
    Stream_Field_Set(Video_Format, u"M-JPEG");
    Stream_Field_Set(Video_Codec, u"M-JPEG");
    Stream_Field_Set(Video_FrameRate, Frame_Rate);
    Stream_Field_Set(Video_FrameCount, Smv_Block_Count);
    Stream_Field_Set(Video_StreamSize, uint64_t{Smv_Block_Count} * Smv_Block_Size);
}

/// The first picture is enough; the other blocks are passed over.
void File_Riff::Smv_Block_Read()
{
    const auto Size = Buffer_Read_Int24LE();
    {
        // The size is limited to what the span holds, and the parser sees no filler behind the
        // picture. The braces end this narrowing before the target is computed.
        const Span_Narrow Picture(*this, std::min<size_t>(Size, Span_Left()));
        Payload_Describe(u"Mjpeg", {Stream_Kind::Video, 0});
    }
    // With 100 blocks of 5003 bytes, the other 99 add 495297 bytes. The block size is needed here
    // and may be cleared only afterwards.
    const auto Target = Span_End_At(1) + uint64_t{Smv_Block_Count - 1} * Smv_Block_Size;
    Smv_Block_Size = 0;
    Parse_Jump(Target);
}

// ---- Ancillary data of a GXF file (SMPTE 291M packets)

void File_Riff::Rcrd_Form_Read()
{
    if (!Is_Accepted())
        Form_Read();
    // What the video didn't take belonged to pictures that are gone.
    for (auto* const Target : {Ancillary_Cdp_Target, Ancillary_AfdBar_Target})
        if (Target)
            Target->clear();
}

void File_Riff::Ancillary_Packet_Read()
{
    // Each word is stored in 16 bits, of which the low 8 hold the data.
    const auto Word_Read = [&] { return static_cast<uint8_t>(Buffer_Read_Int16LE()); };
    // The cast drops the parity bits above the data: the word 0x0161 is read as 0x61.
    const auto Did = Word_Read();
    const auto Sdid = Word_Read();
    Ancillary_Payload Payload(Word_Read());
    for (auto& Word : Payload)
        Word = Word_Read();
    Buffer_Skip_Bytes(2); // checksum
    // A packet cut short is dropped whole, not handed on in part.
    if (!Span_Is_Healthy())
        return;

    if (Did == 0x61 && Sdid == 0x01 && Ancillary_Cdp_Target)
        Ancillary_Cdp_Target->push_back(std::move(Payload));
    else if (Did == 0x41 && Sdid == 0x05 && Ancillary_AfdBar_Target)
        Ancillary_AfdBar_Target->push_back(std::move(Payload));
}
