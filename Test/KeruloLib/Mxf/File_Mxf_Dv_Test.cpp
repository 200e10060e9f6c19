/*
 * Wraps DV frames into MXF files, damages, cuts or pads them, and checks that the MXF parser
 * reports the same events as the raw DV parser does. The expected text comes from running
 * File_DvDif over the bytes that should still be found, joined without any wrapping. Feeding a
 * file in pieces of several sizes shows that nothing depends on where a piece ends. The last part
 * also looks at the stream fields, which come from the header metadata, from a second header at
 * the end, or from the frames alone.
 */
#include "KeruloLib/Mxf/File_Mxf.h"
#include "Support/Dv_Analysis.h"
#include "Support/Media.h"
#include "Support/Mxf_File.h"

#include <fstream>
#include <sstream>

namespace
{
using Wrapping = Mxf_File::Wrapping;
constexpr Wrapping Wrappings[] = {
    Wrapping::Frames, Wrapping::Clip, Wrapping::Clip_Called_Frame, Wrapping::Clip_Unfinished, Wrapping::Clip_Piped};
constexpr size_t Frames_Count = 12; ///< one of them was dropped

std::vector<std::string> Dv50_Frames_Spoiled()
{
    std::vector<std::string> Frames;
    Dv_Stream_Make({.Dif_Channels = 2}, Frames_Count, [&](size_t Number, Dv_Frame& Frame) {
        if (Number == 3)
            Frame.Audio_Lose(2, 3, 1);
        if (Number == 5)
            Frame.Blocks_Clear(0, 2000); // its first DIF channel
        // Number 8 is never pushed, so twelve numbers give eleven frames and the stream goes from
        // 7 to 9.
        if (Number != 8)
            Frames.push_back(Frame.Bytes);
    });
    return Frames;
}
}

TEST(File_Mxf_Dv, Every_Frame_Once)
{
    auto Begun_Late = Dv_Frames_Spoiled(Frames_Count);
    // Ten DIF blocks of 80 bytes, the header block among them, so the first frame can't be known
    // by its beginning.
    Begun_Late[0].replace(0, 800, 800, '\0');
    for (const auto& Frames : {Dv_Frames_Spoiled(Frames_Count), Dv50_Frames_Spoiled(), Begun_Late})
    {
        const Dv_Analysis<File_DvDif> Raw(Dv_Frames_Join(Frames));
        // Two empty texts would be equal as well, so the raw stream must first give at least a
        // line for each of the eleven frames.
        ASSERT_GE(std::ranges::count(Raw.Events, '\n'), Frames.size());
        for (const auto How : Wrappings)
            for (const auto& Way : {Feed_Way{65536}, Feed_Way{7001, 0}, Feed_Way{}})
            {
                // 7001 is no multiple of the 80 bytes of a DIF block, so the ends of the pieces
                // wander through keys, lengths and blocks.
                const Dv_Analysis<File_Mxf> Mxf(Mxf_File{How}.Bytes(Frames), Way);
                EXPECT_EQ(Mxf.Events, Raw.Events) << "wrapping " << int(How) << ", pieces of " << Way.Piece;
                // Eleven frames of 40 ms make 440.
                Lines_Expect(Mxf.Fields, {"General 0 Duration=440", "Video 0 Duration=440", "Video 0 FrameCount=11"});
            }
    }
}

TEST(File_Mxf_Dv, Written_By_Ffmpeg)
{
    const auto Dv = Media_Dv_Make();
    const Dv_Analysis<File_DvDif> Raw(File_Read(Dv));
    // OP-Atom holds a single track, hence the map to the video alone. Without seeking, ffmpeg
    // can't go back to fill in lengths that it learns only at the end.
    for (const std::string Options :
        {"-c copy -f mxf", "-map 0:v -c copy -f mxf_opatom", "-map 0:v -c copy -seekable 0 -f mxf_opatom"})
    {
        const auto Path = Media_Make(Dv_Input(Dv) + Options, "mxf");
        const Dv_Analysis<File_Mxf> Mxf(File_Read(Path));
        EXPECT_EQ(std::ranges::count(Mxf.Events, '\n'), 25);
        EXPECT_EQ(Mxf.Events, Raw.Events) << Options;
    }
}

/// A copy that broke off holds every frame up to there, and so does a recording, whose last frame has no length yet;
/// what it should hold is still told.
TEST(File_Mxf_Dv, Cut_Short)
{
    const auto Frames = Dv_Frames_Spoiled(Frames_Count);
    for (const auto& [How, Has_Length] :
        {std::pair{Wrapping::Frames, true}, std::pair{Wrapping::Frames, false}, std::pair{Wrapping::Clip, true}})
    {
        auto File = Mxf_File{How}.Bytes(Frames);
        const size_t Last = File.find(Frames[7]);
        // The last three bytes of the length are 02 32 80 for the 144000 bytes of a frame; with
        // zeros there it tells a length of 0.
        if (!Has_Length)
            File.replace(Last - 3, 3, 3, '\0');
        // Nothing, half a DIF block, 1000 whole blocks, and the whole frame.
        for (const size_t Held : {size_t{0}, size_t{40}, size_t{80000}, size_t{144000}})
        {
            const auto Stream = Dv_Frames_Join({Frames.begin(), Frames.begin() + 7}) + Frames[7].substr(0, Held);
            const Dv_Analysis<File_Mxf> Mxf(std::string_view(File).substr(0, Last + Held));
            EXPECT_EQ(Mxf.Events, Dv_Analysis<File_DvDif>(Stream).Events) << int(How) << ", " << Held << " bytes";
            Lines_Expect(Mxf.Fields, {"Video 0 FrameCount=11"});
            // Recorders reserve room on the disk.
            const auto Reserved = File.substr(0, Last + Frames[7].size()) + std::string(300000, '\0');
            // 300000 zeros are more than two frames; taken for pictures they would add lines.
            // Without a length nothing else tells where the frame ends.
            if (!Has_Length && Held == Frames[7].size())
            {
                EXPECT_EQ(Dv_Analysis<File_Mxf>(Reserved).Events, Mxf.Events);
            }
        }
    }
}

/// A frame that lost its header, or has a size that can't be, is found nevertheless.
TEST(File_Mxf_Dv, Header_Damaged)
{
    const auto Frames = Dv_Frames_Spoiled(Frames_Count);
    const auto File = Mxf_File().Bytes(Frames);
    // Before the frame stand 16 bytes of key and 4 of length.
    const size_t Header = File.find(Frames[5]) - 20;
    const Dv_Analysis<File_DvDif> Raw(Dv_Frames_Join(Frames));
    // In turn: nothing is left, only the first four bytes of the key are right, or an essence key
    // has neither a track number nor a length.
    for (const auto& Damage : {std::string(20, '\0'), "\x06\x0E\x2B\x34" + std::string(16, '\x7F'),
             "\x06\x0E\x2B\x34\1\2\1\1\x0D\1\3\1" + std::string(8, '\0')})
    {
        auto Damaged = File;
        Damaged.replace(Header, 20, Damage);
        EXPECT_EQ(Dv_Analysis<File_Mxf>(Damaged).Events, Raw.Events);
    }
    auto Damaged = File;
    // 02 32 80 becomes 7F 32 80, which is 8336000 bytes and more than the whole file has.
    Damaged[Header + 17] = '\x7F';
    EXPECT_EQ(Dv_Analysis<File_Mxf>(Damaged).Events, Raw.Events);
}

/// A sector of zeros, as rescued drives have them, costs what lies in it.
TEST(File_Mxf_Dv, Sector_Lost)
{
    constexpr size_t Sector_Size = 512;
    std::vector<std::string> Frames;
    Dv_Stream_Make({.Recording = true}, 4, [&](size_t, const Dv_Frame& Frame) { Frames.push_back(Frame.Bytes); });
    for (const auto How : Wrappings)
    {
        const auto File = Mxf_File{How, Frames.size()}.Bytes(Frames);
        // Rounded down to the sector in which the second frame begins; its neighbours on both
        // sides are lost in turn too.
        const size_t Second = File.find(Frames[1]) / Sector_Size * Sector_Size;
        std::vector<size_t> Sectors = {Second - Sector_Size, Second, Second + Sector_Size};
        for (size_t Sector = 0; Sector < 4096; Sector += Sector_Size)
            Sectors.push_back(Sector);
        for (const size_t Sector : Sectors)
        {
            auto Damaged = File;
            Damaged.replace(Sector, Sector_Size, Sector_Size, '\0');
            // The expected stream takes each frame's place from the undamaged file and reads the
            // damaged bytes there. Zeros that hit only keys, lengths or metadata leave it whole.
            std::string Stream;
            size_t Begin = 0;
            for (const auto& Frame : Frames)
            {
                // The search starts at the previous frame's own offset, so it needs neighbours
                // that differ.
                Begin = File.find(Frame, Begin);
                Stream += Damaged.substr(Begin, Frame.size());
            }
            EXPECT_EQ(Dv_Analysis<File_Mxf>(Damaged).Events, Dv_Analysis<File_DvDif>(Stream).Events)
                << "wrapping " << int(How) << ", sector at " << Sector;
        }
    }
}

/// Bytes that were lost within a frame cost none of those behind it.
TEST(File_Mxf_Dv, Frame_Lacks_Bytes)
{
    auto Frames = Dv_Frames_Spoiled(Frames_Count);
    auto File = Mxf_File().Bytes(Frames);
    // The length before the frame still says 144000 while 84000 bytes are left; following it would
    // lead 60000 bytes deep into the next frame.
    File.erase(File.find(Frames[5]) + 24000, 60000);
    Frames[5].erase(24000, 60000);
    EXPECT_EQ(Dv_Analysis<File_Mxf>(File).Events, Dv_Analysis<File_DvDif>(Dv_Frames_Join(Frames)).Events);
}

/// The tracks may be numbered in vain, or not be described at all.
TEST(File_Mxf_Dv, Header_Metadata_Incomplete)
{
    const auto Frames = Dv_Frames_Spoiled(Frames_Count);
    const Dv_Analysis<File_DvDif> Raw(Dv_Frames_Join(Frames));
    auto Unnumbered = Mxf_File().Bytes(Frames);
    // An item is two bytes of tag, two of length and four of number, thus 8. If one isn't found,
    // replace throws on npos and the test fails.
    for (const uint32_t Number : {0x18010101, 0x16010101})
        Unnumbered.replace(Unnumbered.find(Mxf_Item(0x4804, Bytes_BE(Number, 4))), 8, Mxf_Item(0x4804, Bytes_BE(0, 4)));
    const Dv_Analysis<File_Mxf> Linked(Unnumbered);
    EXPECT_EQ(Linked.Events, Raw.Events);
    Lines_Expect(Linked.Fields, {"Video 0 ID=2", "Video 0 Duration=440", "Audio 1 ID=3", "Audio 1 Channel(s)=2"});

    const auto Whole = Mxf_File().Bytes(Frames);
    // Only a partition pack stands before the first frame's key, so the format has to come from
    // the frames.
    const Dv_Analysis<File_Mxf> Alone(Mxf_Partition(2) + Whole.substr(Whole.find(Frames[0]) - 20));
    EXPECT_EQ(Alone.Events, Raw.Events);
    Lines_Expect(Alone.Fields, {"Video 0 Format=DV"});

    auto Begun_Badly = Whole;
    Begun_Badly.replace(0, 512, 512, '\0');
    EXPECT_EQ(Dv_Analysis<File_Mxf>(Begun_Badly).Events, Raw.Events);
}

/// Without the analysis the file is left as soon as its streams are known; its end may tell how long they are.
TEST(File_Mxf_Dv, Described_Only)
{
    const auto Frames = Dv_Frames_Spoiled(Frames_Count);
    const auto Begin = Mxf_File{Wrapping::Frames, UINT64_MAX}.Bytes(Frames);
    const auto Partition = Mxf_Partition(2, Begin.size());
    // The new pack has to be as long as the one it replaces, or everything behind it would shift.
    // The header at the end brings the length of eleven frames.
    const auto File = Partition + Begin.substr(Partition.size()) + Mxf_File().Header_Make();
    for (const auto& Way : {Feed_Way{65536}, Feed_Way{7001, 0}})
    {
        const Dv_Analysis<File_Mxf> Mxf(File, Way, u"0");
        EXPECT_EQ(Mxf.Events, "");
        Lines_Expect(
            Mxf.Fields, {"General 0 Format=MXF", "General 0 Format_Profile=OP-1a", "General 0 Format_Commercial=MXF DV",
                            "General 0 Duration=440", "Video 0 ID=2", "Video 0 Duration=440", "Video 0 Standard=PAL",
                            "Audio 0 ID=2-0", "Audio 0 MuxingMode=DV", "Audio 0 MuxingMode_MoreInfo=Muxed in Video #1",
                            "Audio 0 Duration=440", "Audio 1 ID=3", "Audio 1 Format=PCM", "Audio 1 BitRate=2304000"});
    }
}

/// Fill and indexes may be larger than what a parser keeps.
TEST(File_Mxf_Dv, Behind_Large_Elements)
{
    const auto Frames = Dv_Frames_Spoiled(Frames_Count);
    const Dv_Analysis<File_DvDif> Raw(Dv_Frames_Join(Frames));
    auto File = Mxf_File().Bytes(Frames);
    const auto Index = Mxf_Element(std::string("\2\x53\1\1\x0D\1\2\1\1\x10\1\0", 12), std::string(3000000, '\x55'));
    // All three go in just before the key of the third frame, which puts more than 6.5 million
    // bytes between two frames.
    File.insert(
        File.find(Frames[2]) - 20, Index + Mxf_Fill(2000000) + Mxf_Set_Make(0x37, 99, std::string(1500000, '\1')));
    for (const auto& Way : {Feed_Way{65536}, Feed_Way{7001, 0}})
        EXPECT_EQ(Dv_Analysis<File_Mxf>(File, Way).Events, Raw.Events);
}
