/*
 * Reads the movie's header and then its tags, from which the Tags table picks those that define
 * sounds and videos. A plain file goes straight through Movie_Header_Read. A compressed one is
 * gathered whole, inflated in Compressed_Read and fed to a second File_Swf that is told to expect
 * no signature; its results are merged into the outer parser, which then finishes. When the body
 * is too large to inflate, only the format and an empty video stream are reported.
 */
#include "KeruloLib/Container/File_Swf.h"

#include "KeruloLib/Container/Flash_Codecs.h"

#include <zlib.h>

namespace
{
constexpr size_t Header_Size = 8;
constexpr uint32_t Compressed = 0x435753; // "CWS"
constexpr uint64_t Compressed_Limit = 16 * 1024 * 1024;
// The buffer is allocated by the length the header claims, before anything is inflated, so this
// bounds the memory a small file can ask for.
constexpr uint32_t Inflated_Limit = 64 * 1024 * 1024;
constexpr size_t Tag_Count_Limit = 1024;

struct Sound_Row
{
    std::u16string_view Format;
    std::u16string_view Version;
    std::u16string_view Profile;
    std::u16string_view Codec;
};
// The index has 4 bits, so 16 rows make a bounds check needless. Rows without texts, including the
// last four that aren't listed, set no field.
constexpr Sound_Row Sounds[16] = {
    {u"PCM", u"", u"", u"Uncompressed"},
    {u"ADPCM", u"", u"", u"SWF ADPCM"},
    {u"MPEG Audio", u"Version 1", u"Layer 3", u"MPEG-1L3"},
    {u"PCM", u"", u"", u"Uncompressed Little Endian"},
    {u"Nellymoser", u"", u"", u""},
    {u"Nellymoser", u"", u"", u""},
    {u"Nellymoser", u"", u"", u"Nellymoser"},
    {},
    {},
    {},
    {},
    {u"Speex", u"", u"", u""},
};
}

const Element_Table<File_Swf> File_Swf::Tags = {
    {14, &File_Swf::Define_Sound},
    {18, &File_Swf::Sound_Stream_Head},
    {39, &File_Swf::Define_Sprite, {{18, &File_Swf::Sound_Stream_Head}, {45, &File_Swf::Sound_Stream_Head}}},
    {45, &File_Swf::Sound_Stream_Head},
    {60, &File_Swf::Define_Video_Stream},
};

File_Swf::File_Swf()
{
    Whole_Element_Wanted = false;
}

/// A compressed body is held whole when its size is believable.
bool File_Swf::Inflation_Wanted() const
{
    // Taken from the start of the buffer, not from the cursor, so it works before and after the
    // header is read, but 8 bytes must be there. A length above Header_Size also keeps the
    // subtraction in Compressed_Read from wrapping.
    const auto Length = Integer_LE<4>(Buffer_Data + 4);
    return Input_Size <= Compressed_Limit && Length > Header_Size && Length <= Inflated_Limit;
}

bool File_Swf::File_Header_Probe()
{
    if (Header_Is_Known)
        return true;
    if (!Signature_Probe({"FWS", "CWS"}) || Span_Left() < Header_Size)
        return false;
    if (Buffer_Peek_Int24BE() == Compressed && Inflation_Wanted())
    {
        // The body is inflated by one call and must be in memory in one piece, so the limit is
        // raised to the file's size and the probe fails until all of it has arrived.
        Pending_Limit = Input_Size;
        return Buffer_Length >= Input_Size;
    }
    return true;
}

void File_Swf::File_Header_Read()
{
    if (!Header_Is_Known)
    {
        const auto Signature = Buffer_Read_Int24BE();
        Version = Buffer_Read_Int8();
        File_Length = Buffer_Read_Int32LE();
        if (Signature == Compressed)
        {
            Compressed_Read();
            return;
        }
    }
    Movie_Header_Read();
}

void File_Swf::Compressed_Read()
{
    if (!Inflation_Wanted() || Buffer_Length < Input_Size)
    {
        Parse_Accept();
        Stream_Field_Set(General_Format, u"ShockWave");
        Stream_Create(Stream_Kind::Video);
        Parse_Finish();
        return;
    }

    const auto Body = Buffer_Read_Span(Span_Left());
    std::vector<uint8_t> Inflated(File_Length - Header_Size);
    uLongf Inflated_Size = Inflated.size();
    // Inflated_Size goes in as the room available and comes back as the bytes written, which may
    // be fewer. A body that inflates to more than the header says is an error too, and rejects the
    // file.
    if (uncompress(Inflated.data(), &Inflated_Size, Body.data(), Body.size()) != Z_OK)
    {
        Parse_Reject();
        return;
    }
    Parse_Accept();
    Stream_Field_Set(General_Format, u"ShockWave");
    File_Swf Movie;
    Movie.Header_Is_Known = true;
    // The second parser never sees the first 8 bytes, yet needs the version to interpret the frame
    // rate.
    Movie.Version = Version;
    Subparser_Open(&Movie, Inflated_Size);
    Movie.Input_Feed(Inflated.data(), Inflated_Size);
    Movie.Input_Close();
    Subparser_Stream_Merge(&Movie, {Stream_Kind::General, 0});
    Subparser_Streams_Merge(&Movie);
    Parse_Finish();
}

void File_Swf::Movie_Header_Read()
{
    Bits_Attach();
    const size_t Size = Bits_Read_U8(5);
    // Moves the number's sign bit to the top and back, which extends the sign: with 5 bits, 11110
    // becomes -2. A size of 0 would shift by 32, which is undefined, so the edges then stay 0.
    const auto Signed_Read = [&] { return static_cast<int32_t>(Bits_Read_U32(Size) << (32 - Size)) >> (32 - Size); };
    int64_t Edges[4] = {}; // in 1/20 of a pixel
    if (Size)
        for (auto& Edge : Edges)
            Edge = Signed_Read();
    Bits_Detach();
    const auto Frame_Rate = Buffer_Read_Int16LE(); // with a fraction of 8 bits, that old players pass over
    const auto Frames = Buffer_Read_Int16LE();
    if (!Span_Is_Healthy())
        return;

    Parse_Accept();
    // For an inflated movie the outer parser has set the format already.
    if (!Is_Subparser)
        Stream_Field_Set(General_Format, u"ShockWave");
    Stream_Create(Stream_Kind::Video);
    // Edges of 0 and 11000 give 550 pixels. With 64 bits the difference can't overflow.
    Stream_Field_Set(Video_Width, static_cast<uint32_t>((Edges[1] - Edges[0]) / 20));
    Stream_Field_Set(Video_Height, static_cast<uint32_t>((Edges[3] - Edges[2]) / 20));
    // 3200 means 12.5 frames per second from version 8 on, and 12 before.
    if (const double Rate = Version > 7 ? Frame_Rate / 256.0 : Frame_Rate >> 8; Rate > 0)
        Stream_Field_Set(Video_FrameRate, Rate);
    if (Frames)
        Stream_Field_Set(Video_FrameCount, Frames);
}

void File_Swf::Span_Header_Read()
{
    // The upper 10 bits are the code, the lower 6 the length: 0x0383 is tag 14 with 3 bytes. A
    // length of 63 says that the real one follows in 32 bits.
    const auto Code_And_Length = Buffer_Read_Int16LE();
    uint64_t Length = Code_And_Length & 0x3F;
    if (Length == 0x3F)
        Length = Buffer_Read_Int32LE();
    Span_Code_Set(Code_And_Length >> 6);
    Span_Length_Set(Span_Offset + Length);
}

void File_Swf::Span_Data_Read()
{
    Tags.Read(*this);
    // A tag that waits for more data comes here again, so it is counted only when done.
    if (!Span_Is_Waiting() && ++Tag_Count >= Tag_Count_Limit)
        Parse_Finish();
}

/// Of a new Audio stream: format (4 bits), sampling rate (2), 16 bits a sample (1), stereo (1).
void File_Swf::Sound_Describe(uint8_t Sound)
{
    // 0x2F, for example, is format 2, rate index 3, 16 bits, stereo. The fields go to the stream
    // created last, so callers create it first.
    const uint8_t Format = Sound >> 4;
    const auto& Row = Sounds[Format];
    for (const auto& [Field, Value] : {std::pair<Field_Ref, std::u16string_view>(Audio_Format, Row.Format),
             {Audio_Format_Version, Row.Version}, {Audio_Format_Profile, Row.Profile}, {Audio_Codec, Row.Codec}})
        if (!Value.empty())
            Stream_Field_Set(Field, Value);
    const auto Speech_Rate = Flash_Speech_Rate(Format);
    // A format with a speech rate of its own overrides the rate bits, and is mono whatever the
    // stereo bit says.
    Stream_Field_Set(Audio_SamplingRate, Speech_Rate ? Speech_Rate : Flash_Sampling_Rates[Sound >> 2 & 3]);
    if (Format != 2)
        Stream_Field_Set(Audio_Resolution, Sound & 2 ? 16 : 8);
    Stream_Field_Set(Audio_Channel_s_, (Sound & 1) && !Speech_Rate ? 2 : 1);
}

void File_Swf::Define_Sound()
{
    const auto Id = Buffer_Read_Int16LE();
    const auto Sound = Buffer_Read_Int8();
    if (!Span_Is_Healthy())
        return;
    Stream_Field_Set_Named(Stream_Create(Stream_Kind::Audio), u"ID", Id);
    Sound_Describe(Sound);
}

void File_Swf::Sound_Stream_Head()
{
    Buffer_Skip_Bytes(1); // how it is to be played
    const auto Sound = Buffer_Read_Int8();
    const auto Samples = Buffer_Read_Int16LE();
    // A head without samples announces no sound, so it creates no stream.
    if (!Span_Is_Healthy() || !Samples)
        return;
    Stream_Create(Stream_Kind::Audio);
    Sound_Describe(Sound);
}

void File_Swf::Define_Video_Stream()
{
    const auto Id = Buffer_Read_Int16LE();
    const auto Frames = Buffer_Read_Int16LE();
    const auto Width = Buffer_Read_Int16LE();
    const auto Height = Buffer_Read_Int16LE();
    Buffer_Skip_Bytes(1);
    const auto Codec = Buffer_Read_Int8();
    if (!Span_Is_Healthy())
        return;

    Stream_Field_Set_Named(Stream_Create(Stream_Kind::Video), u"ID", Id);
    Stream_Field_Set(Video_Width, Width);
    Stream_Field_Set(Video_Height, Height);
    Stream_Field_Set(Video_FrameCount, Frames);
    // An unknown codec number keeps the stream with its ID, size and frame count, only without a
    // format.
    if (Codec >= Flash_Video_Codecs.size() || Flash_Video_Codecs[Codec].Format.empty())
        return;
    const auto& Row = Flash_Video_Codecs[Codec];
    Stream_Field_Set(Video_Format, Row.Format);
    if (!Row.Profile.empty())
        Stream_Field_Set(Video_Format_Profile, Row.Profile);
    Stream_Field_Set(Video_Codec, Row.Codec);
}
