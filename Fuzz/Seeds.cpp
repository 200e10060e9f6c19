/*
 * Generates DV frames, damages some of them, cuts them down to a few blocks and passes them to the
 * raw, AVI and QuickTime writers, which gives small files with much variety. Frames_Make yields
 * the frames that most outputs share, and Rare_Movie_Make wraps a single one in unusual atoms. The
 * first argument must name a folder that exists, since the streams create none; files of the same
 * name are replaced.
 */
#include "Support/Avi_File.h"
#include "Support/Dv_Frames.h"
#include "Support/Mov_File.h"

#include <filesystem>
#include <fstream>

// Writes small DV recordings, raw and in their containers, into the folder given.

namespace
{
constexpr size_t Block = Dv_Frame::Block_Size;

/// One block of each kind of the first sequence, and the headers of the others. Containers take it for a frame.
std::string Frame_Shorten(const std::string& Frame)
{
    constexpr size_t Last_Of_Sequence = Dv_Frame::Sequence_Blocks - 1;
    std::string Short;
    for (const size_t Kept : {0, 1, 3, 6, 7, 9, 22})
        Short += Frame.substr(Kept * Block, Block);
    Short += Frame.substr(Last_Of_Sequence * Block, Block);
    // The number of sequences follows from the length of the frame. One of 12 sequences shrinks to
    // 8 + 11 = 19 blocks.
    for (size_t Sequence = 1; Sequence * Dv_Frame::Sequence_Blocks * Block < Frame.size(); Sequence++)
        Short += Frame.substr(Sequence * Dv_Frame::Sequence_Blocks * Block, Block);
    return Short;
}

// Each atom gets the same filler of 40 bytes, so they differ only in their names.
std::string Atoms_Make(std::initializer_list<const char*> Codes)
{
    std::string Atoms;
    for (const std::string Code : Codes)
        Atoms += Mov_Atom(Code, std::string(40, '\1'));
    return Atoms;
}

/// A movie of one frame with the atoms that ffmpeg doesn't write.
std::string Rare_Movie_Make(const std::string& Frame, const std::string& Codec)
{
    Mov_File Movie({Frame});
    Movie.Codec = Codec;
    Movie.Entry_Atoms = Atoms_Make({"avcC", "bitr", "btrt", "clap", "d263", "dac3", "damr", "dec3", "esds", "pasp"}) +
                        Mov_Atom("wave", Mov_Atom("frma", Codec) + Atoms_Make({"esds", "samr"}));
    Movie.Media_Info = Mov_Atom("gmhd", Mov_Atom("tmcd", Atoms_Make({"tcmi"}))) +
                       Mov_Atom("dinf", Mov_Full_Atom("dref", Bytes_BE(1, 4) + Atoms_Make({"alis"})));
    Movie.Movie_Atoms =
        Mov_Atom("udta", Atoms_Make({"chpl", "clsf", "kywd", "rtng", "yrrc", "titl", "tool", "\251nam"})) +
        Mov_Atom("cmov", Mov_Atom("dcom", "zlib") + Atoms_Make({"cmvd"}));
    return Movie.Bytes(Mov_File::Layout::Header_First);
}

std::vector<std::string> Frames_Make(const Dv_Format& Format)
{
    std::vector<std::string> Frames;
    Dv_Stream_Make(Format, 6, [&Frames](size_t Number, Dv_Frame& Frame) {
        constexpr size_t Caption_Pack = 3 * Block + 23; // behind the other packs of the first VAUX block
        // Five bytes replace five, so nothing behind them moves. The pack lies in block 3, which
        // Frame_Shorten keeps.
        Frame.Bytes.replace(Caption_Pack, 5, Number % 2 ? "\x65\x94\x25\x94\x2F" : "\x65\x41\x42\x11\x37");
        if (Number == 2)
            Frame.Video_Conceal(20, 0xA);
        if (Number == 3)
            Frame.Audio_Lose(0, 2);
        if (Number == 4)
            Frame.Blocks_Clear(3, 4);
        // Six frames are generated but five returned: the numbering jumps from 3 to 5, as if a
        // frame had been lost.
        if (Number != 4)
            Frames.push_back(Frame_Shorten(Frame.Bytes));
    });
    return Frames;
}
}

int main(int, char* Arguments[])
{
    const std::filesystem::path Folder = Arguments[1];
    const auto Seed_Write = [&Folder](const std::string& Name, const std::string& Content) {
        std::ofstream(Folder / Name, std::ios::binary) << Content;
    };

    const auto Frames = Frames_Make({.Recording = true});
    // One uncut sequence leads the raw file; in the shortened frames behind it, most blocks are
    // missing.
    std::string Raw = Dv_Stream_Make({}, 1).substr(0, Dv_Frame::Sequence_Blocks * Block);
    for (const auto& Frame : Frames)
        Raw += Frame;
    Seed_Write("dv", Raw);

    Seed_Write("avi", Avi_File(Frames, {}).Bytes);
    Seed_Write("avi_type_1", Avi_File(Frames, {.Type_1 = true}).Bytes);
    Seed_Write("avi_interrupted", Avi_File(Frames, {.Type_1 = true, .Interrupted = true}).Bytes);
    Seed_Write("avi_opendml", Avi_File(Frames, {.Type_1 = true, .Segments = 2}).Bytes);

    // All of these hold the same first frame and atoms; only the codec named in them differs.
    for (const std::string Codec : {"avc1", "mp4a", "s263", "samr", "sowt", "text", "tmcd", "twos"})
        Seed_Write("mov_" + Codec, Rare_Movie_Make(Frames[0], Codec));

    Mov_File Movie(Frames);
    // The first numbers add up to 2 + 1 + 2 = 5, the count of frames that Frames_Make returns.
    // They must be adapted together.
    Movie.Durations = {{2, 1000}, {1, 2000}, {2, 1000}};
    Seed_Write("mov", Movie.Bytes(Mov_File::Layout::Header_Last));
    Seed_Write("mov_header_first", Movie.Bytes(Mov_File::Layout::Header_First));
    Seed_Write("mov_fragments", Movie.Bytes(Mov_File::Layout::Fragments));
    Seed_Write(
        "mov_ntsc", Mov_File(Frames_Make({.Is_50 = false, .Dif_Channels = 2})).Bytes(Mov_File::Layout::Header_First));
}
