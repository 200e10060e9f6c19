/*
 * Checks File_Gxf with streams put together from packets: a map that lists the tracks, media
 * packets and an end packet. Packet, Track and Map build the bytes, and the tests compare either
 * the reported fields or the events of DV frames. For DV the reference is the same frames parsed
 * as a raw stream by File_DvDif, so damage to the wrapping must cost no more than the frame data
 * it hits. The damage tests rely on 32 bytes of headers in front of each frame, 16 of the packet
 * and 16 of the media.
 */
#include "KeruloLib/Mxf/File_Gxf.h"

#include "KeruloLib/Container/File_Mk.h"
#include "KeruloLib/Framework/Feed_Help.h"
#include "Support/Avi_File.h"
#include "Support/Dv_Analysis.h"
#include "Support/Media.h"
#include "Support/Mkv_File.h"

using namespace std::string_literals;

namespace
{
// The header has 16 bytes, and the length field counts them too: an empty packet says 16.
std::string Packet(uint8_t Type, const std::string& Data)
{
    return "\0\0\0\0\1"s + Bytes_BE(Type, 1) + Bytes_BE(Data.size() + 16, 4) + Bytes_BE(0, 4) + "\xE1\xE2" + Data;
}

// A list of tags, each a tag byte, a length byte and the value, with the size of the whole list
// before it. The name has to stay below 256 bytes to fit its length.
std::string Track(uint8_t Type, uint8_t Id, const std::string& Name)
{
    constexpr uint32_t Rate_25 = 6;
    const auto Tags =
        "\x4C"s + Bytes_BE(Name.size(), 1) + Name + "\x50\4"s + Bytes_BE(Rate_25, 4) + "\x52\4"s + Bytes_BE(2, 4);
    return Bytes_BE(Type | 0x80, 1) + Bytes_BE(Id | 0xC0, 1) + Bytes_BE(Tags.size(), 2) + Tags;
}

// Excess is added to the stated size of the track list without any bytes behind it. Positions
// count two fields per frame from 100 on, so 50 frames end at 200.
std::string Map(const std::string& Tracks, size_t Excess = 0, size_t Frames = 50)
{
    const auto Material = "\x40\5Title\x41\4"s + Bytes_BE(100, 4) + "\x42\4"s + Bytes_BE(100 + Frames * 2, 4);
    return Packet(
        0xBC, "\xE1\0"s + Bytes_BE(Material.size(), 2) + Material + Bytes_BE(Tracks.size() + Excess, 2) + Tracks);
}
}

TEST(File_Gxf, Joins_The_Channels_Of_One_Sound)
{
    // Tracks 2 and 3 follow each other and become one sound of two channels, with a bit rate of 2
    // * 48000 * 24 = 2304000. Tracks 5 and 7 share a name as well but stay apart, which makes
    // three sounds.
    const auto Tracks =
        Track(9, 2, "Clip.A0") + Track(9, 3, "Clip.A1") + Track(10, 5, "Other.A0") + Track(10, 7, "Other.A1");
    // The three dots before the map are no packet and have to be skipped.
    Lines_Expect(Feed_Every_Way<File_Gxf>("..." + Map(Tracks) + Packet(0xFD, "metadata") + Packet(0, "")),
        {"General 0 Title=Title", "General 0 AudioCount=3", "Audio 0 Title=Clip", "Audio 0 ID=2",
            "Audio 0 Channel(s)=2", "Audio 0 BitRate=2304000", "Audio 1 Title=Other", "Audio 1 Channel(s)=1",
            "Audio 2 Title=Other.A1"});
    // Sizes that the packet can't hold.
    Lines_Expect(Feed_Every_Way<File_Gxf>(Map(Tracks, 60000) + Packet(0, "")), {"Audio 0 Title=Clip"});
    // A map packet whose content isn't a map must leave no field at all.
    EXPECT_EQ(Feed_Every_Way<File_Gxf>(Packet(0xBC, "alone")), "");
}

/// The title is another one for who reads the middle of the file.
TEST(File_Gxf, Reads_Only_Tapes_Whole)
{
    constexpr uint8_t Jpeg = 4;
    constexpr uint8_t Dv = 14;
    // The map promises 30 frames, 1200 ms at 25 per second, but 24 follow. With an end packet the
    // map is believed, even with 5 MiB behind it. Without one the duration is that of the frames
    // found, 24 * 40 = 960 ms, and the failure is told.
    const struct
    {
        uint8_t Type;
        bool Has_End;
        size_t Size_Behind; ///< of what doesn't belong to it
        std::initializer_list<const char*> Lines;
    } Cases[] = {
        {Jpeg, true, 0, {"General 0 Title=Title", "Audio 0 Duration=1200"}},
        {Jpeg, true, 5 << 20, {"Audio 0 Duration=1200"}},
        {Jpeg, false, 0, {"General 0 Title=Title", "Audio 0 Duration=960", "General 0 Read_Failure=Parts"}},
        {Dv, true, 0, {"General 0 Title=Other"}},
    };
    for (const auto& [Type, Has_End, Size_Behind, Lines] : Cases)
    {
        auto Other = Map(Track(Type, 0, "Clip.M0") + Track(10, 1, "Clip.A0"), 0, 30);
        auto Input = Other;
        // Both titles have five letters, so the lengths in the map still hold.
        Other.replace(Other.find("Title"), 5, "Other");
        // Each packet has 1 MiB, so the second map lies some 18 MiB deep, far from both ends. The
        // first ten x of the filling take the rest of the media header.
        for (size_t Frame = 0; Frame < 24; Frame++)
            Input += (Frame == 18 ? Other : "") +
                     Packet(0xBF, Bytes_BE(Type << 8, 2) + Bytes_BE(100 + Frame * 2, 4) + std::string(1 << 20, 'x'));
        if (Has_End)
            Input += Packet(0xFB, "");
        Input += std::string(Size_Behind, 'x');
        File_Gxf Parser;
        Lines_Expect(Feed(Parser, Input, {.Piece = 1 << 20, .Reads_All = true}), Lines);
    }
}

/// A packet of ancillary data before each picture, with something behind the form that it holds.
TEST(File_Gxf, Finds_The_Captions_Of_Ancillary_Data)
{
    // With -g 1 each picture is coded on its own and begins with a sequence header, at which the
    // loop below cuts.
    const auto Video = Media_Read("-f lavfi -i testsrc2=s=64x48:r=25 -frames:v 4 -c:v mpeg2video -g 1", "m2v");
    const auto Media = [](char Type, char Id, const std::string& Data) {
        return Packet(0xBF, std::string{Type, Id} + std::string(14, '\0') + Data);
    };
    // What follows the form: nothing, padding shorter and longer than a chunk header, and the
    // start of a form whose size of 65536 isn't there.
    for (const auto& Behind : {""s, "\0\0"s, "\0\0\0\0\0\0\0\0\0\0"s, "RIFF\0\0\1\0"s})
    {
        auto Input = Map(Track(11, 0, "Clip.M0") + Track(21, 1, "Clip.N0"));
        size_t Begin = 0;
        // One pair of caption bytes for each of the four pictures.
        for (const auto* const Caption : {"\x80\x80", "\x94\x29", "Hi", "\x80\x80"})
        {
            std::string Words;
            // Each byte becomes a little-endian word of two bytes with 2 as the upper one. The
            // count 0x0C = 12 covers the ten bytes after it and the caption pair; the zero at the
            // end takes the place of the checksum.
            for (const char Byte : "\x61\1\x0C\x96\x69\x0D\x3F\x43\0\0\x72\xE1\xFC"s + Caption + '\0')
                Words += std::string{Byte, '\2'};
            const auto Form = Riff_List("fld ", Riff_List("anc ", Riff_Chunk("pyld", Words)));
            // Begin + 1 steps over the header of the current picture. For the last one nothing is
            // found, and substr then takes all that is left.
            const auto End = Video.find("\0\0\1\xB3"s, Begin + 1);
            Input +=
                Media(21, 1, Riff_List("rcrd", Form, "RIFF") + Behind) + Media(11, 0, Video.substr(Begin, End - Begin));
            Begin = End;
        }
        Lines_Expect(Feed_Every_Way<File_Gxf>(Input + Packet(0, "")),
            {"Text 0 ID=1-608-1", "Text 0 MuxingMode=Ancillary data / CDP"});
    }
}

/// A second of it fills up to the constant rate.
TEST(File_Gxf, Knows_The_Tapes_Of_High_Definition)
{
    const auto Frame =
        Media_Read("-f lavfi -i testsrc2=s=1440x1080:r=25 -frames:v 1 -c:v dvvideo -pix_fmt yuv422p", "dv");
    auto Input = Map(Track(25, 0, "Clip.D0"), 0, 25);
    for (size_t Count = 0; Count < 25; Count++)
        Input += Packet(0xBF, "\x19\0"s + Bytes_BE(Count * 2, 4) + std::string(10, '\0') + Frame);
    // The same 25 frames in Matroska have to give the same values, so the rate comes from the DV
    // data and not from the container.
    for (const auto& Fields : {Dv_Analysis<File_Gxf>(Input + Packet(0xFB, "")).Fields,
             Dv_Analysis<File_Mk>(Mkv_Dv_File(std::vector(25, Frame))).Fields})
    {
        Lines_Expect(Fields, {"Video 0 Format_Commercial=DVCPRO HD", "Video 0 BitRate=97766400"});
        EXPECT_EQ(Fields.find("BitRate_Maximum"), std::string::npos) << Fields;
    }
}

TEST(File_Gxf, Has_The_Frames_Of_The_Dv_Stream)
{
    const auto Frames = Dv_Frames_Spoiled(8);
    auto Input = Map(Track(14, 0, "Clip.D0"), 0, Frames.size());
    for (size_t Frame = 0; Frame < Frames.size(); Frame++)
        Input += Packet(0xBF, "\x0E\0"s + Bytes_BE(Frame * 2, 4) + std::string(10, '\0') + Frames[Frame]);
    // The events of the bare frames, against which the wrapped ones are held.
    const auto Expected = Dv_Analysis<File_DvDif>(Dv_Frames_Join(Frames)).Events;
    for (const auto* const Speed : {u"0", u"1"})
        EXPECT_EQ(Dv_Analysis<File_Gxf>(Input + Packet(0, ""), {65536}, u"1", Speed).Events, Expected);

    // Lost sectors cost what lay in them, the map and the headers of frames too.
    for (const auto& [Begin, Size] : {std::pair<size_t, size_t>{0, 512}, {0, 8192}, {Input.find(Frames[3]) - 256, 512},
             {Input.find(Frames[2]) + 1000, 300000}, {Input.find(Frames.back()) - 20, 512}})
    {
        auto Damaged = Input + Packet(0, "");
        // As many zeros as bytes taken out, so the positions found in Input hold for Damaged too.
        Damaged.replace(Begin, Size, Size, '\0');
        std::string Raw;
        // Cuts the frames from where they lay before the damage. The raw stream then has the same
        // holes but no packets, and both must give the same events.
        for (const auto& Frame : Frames)
            Raw += Damaged.substr(Input.find(Frame), Frame.size());
        EXPECT_EQ(Dv_Analysis<File_Gxf>(Damaged).Events, Dv_Analysis<File_DvDif>(Raw).Events) << Begin;
    }

    // A second tape, whose frames come first.
    auto Two = Map(Track(14, 0, "Clip.D0") + Track(14, 1, "Other.D0"), 0, Frames.size());
    for (size_t Frame = 0; Frame < Frames.size(); Frame++)
        for (const uint8_t Id : {1, 0})
            Two += Packet(0xBF,
                "\x0E"s + Bytes_BE(Id, 1) + Bytes_BE(Frame * 2, 4) + std::string(10, '\0') + Frames[Id ? 0 : Frame]);
    EXPECT_EQ(Dv_Analysis<File_Gxf>(Two + Packet(0, "")).Events, Expected);

    // Zeros took the number of a sound track.
    const auto Sound = Packet(0xBF, "\x0A"s + std::string(15, '\0') + std::string(65536, '\x55'));
    auto Mixed = Input;
    // The later place is filled first, so the earlier position found in Input is still right for
    // Mixed.
    for (const auto* const Frame : {&Frames[4], &Frames[0]})
        Mixed.insert(Input.find(*Frame) - 32, Sound);
    EXPECT_EQ(Dv_Analysis<File_Gxf>(Mixed + Packet(0, "")).Events, Expected);
    auto Garbled = Input + Packet(0, "");
    // Overwrites just the media header of the fourth frame. The packet header before it is whole,
    // and the frame must still count.
    Garbled.replace(Input.find(Frames[3]) - 16, 16, 16, '\xFF');
    EXPECT_EQ(Dv_Analysis<File_Gxf>(Garbled).Events, Expected);
    // Lost sound behind the last frame is no other one.
    EXPECT_EQ(Dv_Analysis<File_Gxf>(Input + std::string(100000, '\0') + Packet(0, "")).Events, Expected);

    // A damaged header costs no frame.
    const size_t Third = Input.find(Frames[2]) - 32;
    // A change by 0 leaves the byte as it is and serves as the control; the others flip its lowest
    // or highest bit.
    for (const char Damage : {'\0', '\1', '\x80'})
        for (const size_t Byte : {4, 6, 7, 8})
        {
            auto Damaged = Input;
            Damaged[Third + Byte] = static_cast<char>(Damaged[Third + Byte] ^ Damage);
            const Dv_Analysis<File_Gxf> Found(Damaged);
            // There is one line of events for each frame, so the line ends count the frames.
            EXPECT_EQ(std::ranges::count(Found.Events, '\n'), Frames.size())
                << "byte " << Byte << " changed by " << int{Damage};
            Lines_Expect(Found.Fields, {"Video 0 FrameCount=8"});
        }
    Frames_Lost_Expect_Told<File_Gxf>(Input, Frames, 23);
}
