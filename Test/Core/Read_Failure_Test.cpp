/*
 * Damages DV recordings in many ways and checks that the reports say so, while sound files get no
 * such warning. The tests build a file's bytes in memory, cut or overwrite them, write them to a
 * temporary folder and hand the name to an Analysis_Core, whose texts are then searched. Failures
 * of drive or memory come from objects that work while they live, so the place of their
 * declaration decides what fails.
 */
#include "Support/Avi_File.h"
#include "Support/Dv_Frames.h"
#include "Support/Failing_Drive.h"
#include "Support/Failing_Memory.h"
#include "Support/File_Reports.h"
#include "Support/Media.h"
#include "Support/Mkv_File.h"
#include "Support/Mov_File.h"
#include "Support/Mxf_File.h"
#include "Support/Temporary_Folder.h"

#include <set>

#include <sys/stat.h>

// What can't be read must be told: a tape is thrown away when its file is said to be sound.

namespace
{
// 12 sequences of 150 blocks of 80 bytes. Offsets such as 3 * Frame_Size hit the right frame as
// long as Dv_Stream_Make yields frames of this size.
constexpr size_t Frame_Size = 144000;
// Far beyond the end of the files made here, so a range that begins at it fails nothing.
constexpr uint64_t To_The_End = UINT64_MAX;

std::vector<std::string> Frames_Make(size_t Count)
{
    std::vector<std::string> Frames;
    Dv_Stream_Make({.Recording = true}, Count, [&](size_t, const Dv_Frame& Frame) { Frames.push_back(Frame.Bytes); });
    return Frames;
}

std::string Summary_Of(const Text_String& Name)
{
    Analysis_Core Core;
    Core.Session_Start();
    Core.List().Names_Add(Name);
    return Core.Summary_Text();
}

/// The lines of a report that tell of something that couldn't be read, without the tags of XML.
std::string Unread_Lines(const std::string& Report, std::string_view Tag = {})
{
    std::istringstream Lines(Report);
    std::string Found;
    for (std::string Line; std::getline(Lines, Line);)
        if (const size_t Begin = Line.find(Tag); Line.find(" be read") != std::string::npos && Begin != Line.npos)
        {
            // An empty tag is found at 0, so lines of plain reports keep their beginning. In XML
            // the text up to the next '<' is left, which makes both comparable.
            Line.erase(0, Begin + Tag.size());
            Found += Line.substr(0, Line.find('<')) + "\n";
        }
    return Found;
}

/// The summary of a file whose other reports are expected to say the same of what couldn't be read.
std::string Summary_Of_All_Reports(const Text_String& Name)
{
    Analysis_Core Core;
    Core.Session_Start();
    Core.List().Names_Add(Name);
    const auto Summary = Core.Summary_Text();
    const auto Xml = Core.Xml_Report_Text();
    EXPECT_EQ(Unread_Lines(Core.ByFrame_Text()), Unread_Lines(Summary)) << Name.Utf8_Encode();
    EXPECT_EQ(Unread_Lines(Xml, "<warning code=\"2\">"), Unread_Lines(Summary)) << Xml;
    EXPECT_EQ(Xml.find("<warnings>"), Xml.rfind("<warnings>")) << Xml;
    EXPECT_EQ(Xml.find("does not appear"), std::string::npos) << Xml;
    return Summary;
}

TEST(Read_Failure, Is_Told_In_Every_Report)
{
    const auto Frames = Frames_Make(40);
    const Avi_File Avi(Frames, {});
    std::string Raw;
    for (const auto& Frame : Frames)
        Raw += Frame;
    const std::string Movie = Mov_File(Frames).Bytes(Mov_File::Layout::Header_Last);

    // As large as that of an hour.
    std::string Indexed = Avi.Bytes.substr(0, Avi.Bytes.rfind("idx1")) + Riff_Chunk("idx1", std::string(3000000, '0'));
    // The size leaves out the 8 bytes of the name and of itself. The old one would end the file
    // within the longer index.
    Indexed.replace(4, 4, Number_LE(Indexed.size() - 8, 4));

    const std::string Mkv = Mkv_Dv_File(Frames);
    std::string Shifted = Movie;
    // The size stands in the four bytes before the name, highest first, so the atom now seems one
    // byte longer or shorter than it is.
    Shifted[Movie.rfind("stsd") - 1] ^= 1; // its size
    const std::string Hollow =
        Mov_File(std::vector(40, std::string(Frame_Size, '\x55'))).Bytes(Mov_File::Layout::Header_Last);

    std::string Headless = Mxf_File{.Duration = Frames.size()}.Bytes(Frames);
    Headless.replace(0, 4096, 4096, '\0');

    const std::string Zeros(4096, '\0');
    const std::string Mpeg = Media_Read("-f lavfi -i testsrc2=size=320x240:rate=25 -t 1", "m2v");
    const std::string Fragments = Mov_File(Frames).Bytes(Mov_File::Layout::Fragments);

    // A size of 1 says that the real one follows in 64 bits, and here that is still 0. There is no
    // moov atom either, so the 40 frames must be found in the data itself.
    const std::string Killed =
        Mov_Atom("ftyp", "qt  " + Bytes_BE(0, 4)) + Bytes_BE(1, 4) + "mdat" + Bytes_BE(0, 8) + Raw;
    Mov_File Reference(Frames);
    Reference.Media_Info = Mov_Alias("", "none.dv");
    const std::string Lonely = Reference.Bytes(Mov_File::Layout::Header_First);

    const std::string Part_Lost = "parts of this file could not be read";
    const std::string All_Lost = "This file could not be read: ";
    const std::string Frames_Lost = "frame count is maybe incoherant (reported by Kerulo: 40)";
    // The number of marked frames follows from the range. hole.dv fails from 5 * 144,000 = 720,000
    // up to 3,595,904, which touches frames 5 to 24, so 20 are marked, while the count stays 40
    // because frames that can't be read are counted too.
    const struct
    {
        const char* Name;
        // Movie.substr() would give a temporary string and leave this view pointing to freed
        // bytes, hence string_view(Movie).substr() in the table.
        std::string_view Bytes;
        uint64_t Begin; ///< of what can't be read
        uint64_t End;
        std::vector<std::string> Said;
    } Cases[] = {
        {"sound.dv", Raw, To_The_End, To_The_End, {"Frame Count: 40\n", "No identified errors\n"}},
        {"scratch.dv", Raw, 3 * Frame_Size + 8192, 3 * Frame_Size + 8193,
            {"Frame Count: 40\n", "DIF incoherency: 1 frames", Part_Lost}},
        {"scratch.avi", Avi.Bytes, Avi.Frame_Offsets[7] + 20000, Avi.Frame_Offsets[7] + 30000,
            {"Frame Count: 40\n", "DIF incoherency: 1 frames", Part_Lost}},
        {"headerless.avi", Avi.Bytes, 0, 8192, {"Frame Count: 40\n", Part_Lost}},
        {"hole.dv", Raw, 5 * Frame_Size, 25 * Frame_Size - 4096,
            {"Frame Count: 40\n", "DIF incoherency: 20 frames", Part_Lost}},
        {"gone.dv", Raw, 4 * Frame_Size, To_The_End, {Part_Lost, Frames_Lost}},
        {"gone.avi", Avi.Bytes, Avi.Frame_Offsets[4], To_The_End, {Part_Lost, Frames_Lost}},
        {"indexless.avi", Indexed, Indexed.size() - 2900000, To_The_End, {"Frame Count: 40\n", Part_Lost}},
        {"gone.mov", Movie, 4 * Frame_Size, To_The_End, {All_Lost}}, // with its header
        {"headless.mov", std::string_view(Movie).substr(0, 30 * Frame_Size), To_The_End, To_The_End,
            {"Frame Count: 30\n", Part_Lost}}, // an interrupted capture
        {"killed.mov", Killed, To_The_End, To_The_End, {"Frame Count: 40\n", Part_Lost}},
        {"lonely.mov", Lonely, To_The_End, To_The_End, {"lies in another one, which could not be read: none.dv"}},
        {"empty.mov", std::string_view(Hollow).substr(0, 30 * Frame_Size), To_The_End, To_The_End, {All_Lost}},
        {"shifted.mov", Shifted, To_The_End, To_The_End, {"Frame Count: 40\n", Part_Lost}},
        {"cut.mov", std::string_view(Fragments).substr(0, Fragments.rfind("moof") + 40), To_The_End, To_The_End,
            {"Frame Count: 39\n", Part_Lost}},
        {"scratch.m2v", Mpeg, 8192, 8193, {"does not appear to include a DV track", Part_Lost}},
        {"head.wmv", Zeros, To_The_End, To_The_End, {All_Lost}},
        {"hollow.mov", Hollow, To_The_End, To_The_End, {"No frame of this file could be read: "}},
        {"headless.mxf", Headless, To_The_End, To_The_End,
            {"Frame Count: 40\n", "DIF incoherency: 1 frames", Part_Lost}},
        {"dead.avi", Avi.Bytes, 0, To_The_End, {All_Lost}},
        {"head.mkv", Mkv, 0, 1, {"Frame Count: 40\n", "DIF incoherency: 1 frames", Part_Lost}},
    };
    const Temporary_Folder Folder;
    for (const auto& Case : Cases)
    {
        const auto Name = Folder.File_Make(Case.Name, Case.Bytes);
        // Declared after the file is written and before it is read. It goes at the end of the
        // pass, so the next case starts without it.
        const Failing_Drive Drive(Folder.Root / Case.Name, Case.Begin, Case.End);
        const auto Summary = Summary_Of_All_Reports(Name);
        for (const auto& Said : Case.Said)
            EXPECT_NE(Summary.find(Said), std::string::npos) << Case.Name << " lacks " << Said << ":\n" << Summary;
    }
}

/// With other bytes in place of those that begin at the first place of a text.
std::string Replaced(std::string Bytes, std::string_view Place, size_t Offset, const std::string& New)
{
    // A negative offset wraps around as size_t and the sum wraps back: with "movi" at 1000, -4
    // gives 996, the size before the name. The place must occur, since npos + 4 would be 3. New
    // overwrites as many bytes as it has, so later offsets stay valid.
    return Bytes.replace(Bytes.find(Place) + Offset, New.size(), New);
}

/// A capture that was broken off between two frames, beside a sound file that looks much like it.
TEST(Read_Failure, Of_The_End_Is_Told)
{
    using namespace std::string_literals;
    // 0.16 seconds are 4 frames at 25 a second and 7,680 samples of sound at 48,000. Format has to
    // begin with the number of channels, as it lands right behind -ac.
    const auto Tape = [](const std::string& Format, const std::string& Extension) {
        return Media_Read("-f lavfi -i testsrc2=size=720x576:rate=25 -f lavfi -i sine=r=48000 -t 0.16 "
                          "-c:v dvvideo -pix_fmt yuv420p -c:a pcm_s16le -ac " +
                              Format,
            Extension);
    };
    // Drops the last place of a text and what follows it. In AVI and Matroska files the cut falls
    // before the header of a chunk or element; in MOV files the size stands before the name, so
    // four bytes of the atom stay.
    const auto Up_To = [](const std::string& Bytes, std::string_view Last) {
        return Bytes.substr(0, Bytes.rfind(Last));
    };
    const std::string Unwritten(4, '\xFF');

    // The sizes of an AVI, and the flag for its index.
    const auto Avi = Tape("2 -f avi", "avi");
    const auto Avi_Open = Replaced(Replaced(Avi, "RIFF", 4, Unwritten), "movi", -4, Unwritten);
    // The flags stand behind the name, the size and three numbers: 4 + 4 + 12 = 20. 0x900 lacks
    // the index bit, 0x10, so the file promises no index and counts as sound without one.
    const auto Avi_Stream = Replaced(Avi_Open, "avih", 20, Number_LE(0x900, 4));
    // Sizes as they are before the first frame. With "movi" at 1000 the file's size is 996 and,
    // counted from byte 8, ends at 1004, right behind that name, which is also the 4 bytes the
    // list claims to hold.
    const auto Avi_Short =
        Replaced(Replaced(Avi, "RIFF", 4, Number_LE(Avi.find("movi") - 4, 4)), "movi", -4, Number_LE(4, 4));
    const auto Avi_Guessed =
        Replaced(Replaced(Avi, "RIFF", 4, Number_LE(100000, 4)), "movi", -4, Number_LE(0xFFFFEFF8, 4));
    const std::string Avi_Blank = std::string(32768, '\0') + Avi.substr(Avi.find("movi") + 4);
    const auto Parts = Avi_File(Frames_Make(4), {.Segments = 2}).Bytes;
    // Leaves the second RIFF part open: its size stands 4 bytes before "AVIX", and that of its
    // list 8 bytes from there on, past "AVIX" and "LIST". 0x910 has the index bit set.
    const auto Parts_Open = Replaced(
        Replaced(Replaced(Parts, "avih", 20, Number_LE(0x910, 4)), "AVIX", -4, Unwritten), "AVIX", 8, Unwritten);

    // The segment of a Matroska file, and what stands where its seek head belongs.
    const auto Mkv = Tape("2 -f matroska", "mkv");
    const auto Segment = "\x18\x53\x80\x67"s;
    const auto Seek_Head = "\x11\x4D\x9B\x74"s;
    const auto Mkv_Stream = Up_To(Replaced(Mkv, Segment, 4, "\1" + std::string(7, '\xFF')), "\x1C\x53\xBB\x6B");
    // The void must fill the room up to the element behind exactly, or that would move. Its name
    // and size take a byte each, hence - 2. A size of one byte, 0x80 | n, goes up to 126, as 127
    // means unknown.
    const auto Void_Size = Mkv.rfind("\x15\x49\xA9\x66") - Mkv.find(Seek_Head) - 2;
    const auto Void = "\xEC"s + static_cast<char>(0x80 | Void_Size) + std::string(Void_Size, '\0');
    // Differs from Mkv_Stream just in the seek head, whose room is still empty. That makes it a
    // broken capture, where Mkv_Stream counts as sound.
    const auto Mkv_Open = Replaced(Mkv_Stream, Seek_Head, 0, Void);
    const auto Mkv_Zero = Replaced(Mkv_Open, Segment, 4, "\1" + std::string(7, '\0'));
    const auto Seek = "\x11\x4D\x9B\x74\x8E\x4D\xBB\x8B\x53\xAC\x88"s + std::string(8, '\xFF');
    // Seek has 19 bytes and the void behind it 2 of its own, so with this padding both fill the
    // same Void_Size + 2 bytes.
    const auto Rest = Void_Size + 2 - Seek.size() - 2;
    const auto Mkv_Seek =
        Replaced(Mkv_Stream, Seek_Head, 0, Seek + "\xEC"s + static_cast<char>(0x80 | Rest) + std::string(Rest, '\0'));

    const auto Partition = "\x06\x0E\x2B\x34\2\5\1\1\x0D\1\2\1\1"s;
    const auto Mxf = Tape("2 -f mxf", "mxf");
    const std::string Zeros(8, '\0');
    // Marks the first partition as open and clears the place of its footer. Partition has 13
    // bytes; the next one tells the kind, 3 for a body and 4 for a footer in the searches below,
    // and byte 14 the state. With its footer such an open file still counts as sound.
    const auto Opened = [&](const std::string& Bytes) {
        return Replaced(Replaced(Bytes, Partition, 14, "\1"), Partition, 44, Zeros);
    };
    const auto Mxf_Stream = Opened(Mxf);
    const auto Clip = Tape("2 -an -f mxf_opatom", "mxf");
    const auto Clip_Key = "\x0D\1\3\1\x18"s; // the size behind it is written last
    // Clears the footer's place in the first partition and in the body, and the size of the media
    // data. That begins 9 bytes from Clip_Key, past the rest of the key and the byte that tells
    // its length.
    const auto Clip_Open =
        Up_To(Replaced(Replaced(Opened(Clip), Partition + "\3", 44, Zeros), Clip_Key, 9, Zeros), Partition + "\4");

    const auto Gxf = Tape("1 -f gxf", "gxf");

    // The size of an ASF file, that of its packets, and the flag of a stream.
    const auto Asf = Tape("2 -f asf", "asf");
    const auto Properties = "\xA1\xDC\xAB\x8C\x47\xA9\xCF\x11"s;
    const auto Asf_Data = "\x36\x26\xB2\x75\x8E\x66\xCF\x11"s;
    const auto Asf_Index = "\x90\x08\0\x33"s;
    // Zeros behind a stream are judged by their number: 3,200 count as a lost packet, 3,199 as
    // filling. Behind the end mark even 9,000 count as filling.
    constexpr size_t Asf_Packet_Size = 3200;
    const auto Asf_Edited = Replaced(Asf, Properties, 40, Number_LE(Asf.size() + 5000, 8)); // its tags were shortened
    // The file's size, behind 16 + 8 + 16 = 40 bytes, is 0, and the packets' size is 50, just the
    // header before them. Asf_Stream keeps both, but its flag makes them sound.
    const auto Asf_Open =
        Up_To(Replaced(Replaced(Asf, Properties, 40, std::string(8, '\0')), Asf_Data, 16, Number_LE(50, 8)), Asf_Index);
    const auto Asf_Stream = Replaced(Asf_Open, Properties, 88, "\3");
    const auto Asf_End = "$E\x08\0\0\0\0\0\0\0\x08\0"s; // ffmpeg writes it behind a stream

    const auto Mov = Tape("2 -f mov", "mov");
    // Its writer failed within the last track, and never came to the sizes around it.
    const auto Last_Track = Mov.rfind("trak") - 4;
    // Replaced keeps the length, so Last_Track, found in Mov, holds in the edited copy too. The
    // cut leaves the first 300 bytes of the track.
    const auto Mov_Failed =
        Replaced(Mov, "moov", -4, std::string(4, '\0')).replace(Last_Track, 4, 4, '\0').substr(0, Last_Track + 300);
    const auto Mov_Fast = Tape("2 -movflags faststart -f mov", "mov"); // ends with sound
    // A size of 0 lets the atom run to the end of the file, which is valid. listed.mov puts a
    // frame behind it that the header doesn't list: 4 are still counted, and the rest is told.
    const auto Mov_Open = Replaced(Mov_Fast, "mdat", -4, Bytes_BE(0, 4));
    // Ends with sound whose samples are bytes.
    const auto Mov_Bytes = Tape("1 -c:a pcm_u8 -movflags faststart -f mov", "mov");
    // Its sound is counted in samples of one byte, and has more of them than that.
    const auto Mov_Samples = Replaced(Mov_Open, Bytes_BE(4, 4) + Bytes_BE(7680, 4), 0, Bytes_BE(1, 4));
    // The last 1,536 samples of its sound are counted as 1,539.
    const auto Mov_Miscounted = Replaced(Replaced(Mov_Fast, Bytes_BE(4, 4) + Bytes_BE(1536, 4), 4, Bytes_BE(1539, 4)),
        Bytes_BE(4, 4) + Bytes_BE(7680, 4), 4, Bytes_BE(7683, 4));

    const struct
    {
        const char* Name;
        std::string Broken_Off;
        std::string Sound;
    } Cases[] = {
        {"cut.avi", Up_To(Avi, "01wb"), Avi + std::string(5000, '\0')},
        {"unindexed.avi", Up_To(Avi, "idx1"), Replaced(Avi, "RIFF", 4, Number_LE(Avi.size(), 4))},
        {"open.avi", Up_To(Avi_Open, "idx1"), Up_To(Avi_Stream, "idx1")},
        {"short.avi", Up_To(Avi_Short, "idx1"), Avi_Short},
        {"guessed.avi", Up_To(Avi_Guessed, "idx1"), Avi_Guessed},
        {"blank.avi", Up_To(Avi_Blank, "idx1"),
            Up_To(Replaced(Avi, "RIFF", 4, Number_LE(Avi.rfind("idx1") - 8, 4)), "idx1")},
        {"parts.avi", Up_To(Parts_Open, "ix00"), Parts},
        {"cut.mkv", Mkv.substr(0, Mkv.size() - 1), Mkv + "TAG" + std::string(125, ' ')},
        {"open.mkv", Mkv_Open, Mkv_Stream},
        {"zero.mkv", Mkv_Zero, Mkv},
        {"seek.mkv", Mkv_Seek, Mkv_Stream},
        {"cut.mxf", Up_To(Mxf, Partition + "\4"), Mxf},
        {"open.mxf", Up_To(Mxf_Stream, Partition + "\4"), Mxf_Stream},
        {"clip.mxf", Clip_Open.substr(0, Clip_Open.size() - 1000), Clip}, // within a block of its last frame
        {"open.gxf", Gxf.substr(0, Gxf.size() - 16), Gxf},
        {"misnamed.mov", Gxf.substr(0, Gxf.size() - 16), Gxf}, // it begins with a few zeros
        {"cut.asf", Asf.substr(0, Asf.rfind(Asf_Index) - Asf_Packet_Size), Asf_Edited},
        {"open.asf", Asf_Open, Asf_Stream},
        // A packet that had just begun, with error correction data and without, and one that lacks its last byte.
        {"end.asf", Asf_Stream + "\x82", Asf_Stream + Asf_End},
        {"tag.asf", Asf_Stream + "\x51\x5D", Asf_Stream + "TAG" + std::string(125, ' ')},
        {"zeros.asf", Asf_Stream.substr(0, Asf_Stream.size() - 1), Asf_Stream + Asf_End + std::string(9000, '\0')},
        // Other programs write no mark behind a stream, but zeros may fill its last sector.
        {"padded.asf", Asf_Stream + std::string(Asf_Packet_Size, '\0'),
            Asf_Stream + std::string(Asf_Packet_Size - 1, '\0')},
        {"open.mov", Up_To(Mov, "moov"), Mov},
        {"failed.mov", Mov_Failed, Mov},
        {"cut.mov", Mov_Fast.substr(0, Mov_Fast.size() - 1), Mov_Fast},
        {"listed.mov", Mov_Open + Frames_Make(1).front(), Mov_Open},
        {"bytes.mov", Mov_Bytes.substr(0, Mov_Bytes.size() - 1500), Mov_Bytes},
        {"killed.mov", Replaced(Mov_Bytes, "mdat", -4, Bytes_BE(0, 4)) + Frames_Make(1).front(), Mov_Bytes},
        {"free.mov", Mov_Fast.substr(0, Mov_Fast.size() - 1500),
            Mov_Fast + Mov_Atom("free", std::string(200'000, '\0'))},
        {"samples.mov", Mov_Samples.substr(0, Mov_Samples.size() - 7000), Mov_Samples + std::string(100'000, '\1')},
        {"miscounted.mov", Mov_Miscounted.substr(0, Mov_Miscounted.size() - 1), Mov_Miscounted},
    };
    const Temporary_Folder Folder;
    for (const auto& Case : Cases)
    {
        const auto Broken_Off = Summary_Of_All_Reports(Folder.File_Make(Case.Name, Case.Broken_Off));
        EXPECT_NE(Broken_Off.find("parts of this file could not be read"), std::string::npos)
            << Case.Name << Broken_Off;
        EXPECT_NE(Broken_Off.find("Frame Count: 4\n"), std::string::npos) << Case.Name << Broken_Off;

        Analysis_Core Core;
        Core.Session_Start();
        // Replaces the broken file under the same name, so a different result comes from the bytes
        // alone.
        Core.List().Names_Add(Folder.File_Make(Case.Name, Case.Sound));
        const auto Sound = Core.Summary_Text();
        // The first and the last line are both fixed, so a warning before or behind them fails the
        // check.
        EXPECT_TRUE(Sound.starts_with("Frame Count: 4\n") && Sound.ends_with("\nNo identified errors\n"))
            << Case.Name << ":\n"
            << Sound;
        for (const auto& Report : {Core.ByFrame_Text(), Core.Xml_Report_Text()})
            EXPECT_EQ(Report.find("arning"), std::string::npos) << Case.Name << ":\n" << Report;
    }
}

/// A bad sector took the header of a sound track, or the places of its samples. All frames are there.
TEST(Read_Failure, Of_A_Sound_Track_Is_Told)
{
    const struct
    {
        const char* Extension;
        std::string_view Place;
        // Negative to reach in front of the place. For stco, 12 skips the name, the version with
        // its flags and the count, 4 bytes each, so 4 zeros wipe out just the first offset.
        int Begin; ///< of the zeros, from there
        size_t Size;
    } Cases[] = {
        {"avi", "auds", -300, 512},
        {"avi", "auds", -530, 512}, // ends within the name of its list
        {"mkv", "A_PCM", -100, 200},
        {"mkv", "A_PCM", -2, 60},        // the type of the track stands behind its codec
        {"mkv", "\xD7\x81\x02", -8, 60}, // the size of its entry
        {"mov", "soun", -100, 512},
        {"mov", "soun", 100, 512},
        {"mov", "stco", 12, 4},
    };
    const Temporary_Folder Folder;
    for (const auto& Case : Cases)
    {
        auto Bytes = Media_Read(Dv_Input(Media_Dv_Make()) + "-map 0:v -map 0:a -c copy", Case.Extension);
        const auto Begin = Bytes.rfind(Case.Place) + static_cast<size_t>(Case.Begin);
        Bytes.replace(Begin, Case.Size, Case.Size, '\0');
        const auto Summary = Summary_Of(Folder.File_Make(std::string("tape.") + Case.Extension, Bytes));
        EXPECT_NE(Summary.find("Frame Count: 25\n"), std::string::npos) << Case.Place << Case.Begin << Summary;
        EXPECT_NE(Summary.find("parts of this file could not be read"), std::string::npos)
            << Case.Place << Case.Begin << Summary;
    }
}

/// Hours of quiet speech, or of a picture that stands still, are made of elements of a few bytes.
TEST(Read_Failure, Is_Not_Told_Of_Many_Small_Elements)
{
    using namespace std::string_literals;
    // Elements of 7 bytes in one file and 8 in the other make about 3 MB. If the search gave up
    // after too many and told of it, the exact comparison below would fail.
    const auto Many = [](const std::string& Element) {
        std::string Elements;
        for (size_t Count = 0; Count < 400'000; Count++)
            Elements += Element;
        return Elements;
    };
    const auto Speech =
        Mkv_Element(0xAE, Mkv_Number(0xD7, 1) + Mkv_Number(0x83, 2) + Mkv_Element(0x86, "A_OPUS")); // a track
    const auto Avi = Media_Read("-f lavfi -i color=s=16x16 -frames:v 1 -c:v mpeg4", "avi");
    // Takes the header lists alone. With "movi" at 1000 these are 980 bytes from 12 to 992, where
    // the list of frames begins; Riff_List writes a new head for that.
    const auto Header = Avi.substr(12, Avi.find("movi") - 20);

    const std::pair<const char*, std::string> Files[] = {
        {"speech.mka",
            Mkv_File(Mkv_Element(0x1654AE6B, Speech) + Mkv_Element(0x1F43B675, Many("\xA3\x85\x81\0\0\x80\xF8"s)))},
        {"still.avi",
            Riff_List("AVI ",
                Header + Riff_List("movi", Many(Riff_Chunk("00dc", ""))) + Riff_Chunk("idx1", std::string(16, '\0')),
                "RIFF")},
    };
    const Temporary_Folder Folder;
    for (const auto& [Name, Bytes] : Files)
        EXPECT_EQ(Summary_Of(Folder.File_Make(Name, Bytes)), "This file does not appear to include a DV track.\n")
            << Name;
}

/// Cards and reference movies tell what couldn't be read of the files that hold their media.
TEST(Read_Failure, Is_Told_Of_The_Media)
{
    const auto Frames = Frames_Make(10);
    const Temporary_Folder Folder;
    Folder.File_Make("tape.mxf", Mxf_File{.Duration = Frames.size()}.Bytes(Frames));
    Folder.File_Make("CONTENTS/VIDEO/0001AB.MXF", Mxf_File{.Duration = Frames.size()}.Bytes(Frames));
    const auto Movie = Folder.File_Make("movie.mxf", Mxf_File{.Duration = 10, .Address = "tape.mxf"}.Bytes({}));
    // The XML names no media file, so the clip is tied to its video by the name 0001AB and the
    // card's folders.
    const auto Clip = Folder.File_Make("CONTENTS/CLIP/0001AB.XML",
        "<?xml version=\"1.0\"?><P2Main><ClipContent><EssenceList><Video/></EssenceList></ClipContent></P2Main>");
    for (const auto& [Name, Media] : {std::pair{Movie, "tape.mxf"}, std::pair{Clip, "CONTENTS/VIDEO/0001AB.MXF"}})
    {
        const Failing_Drive Drive(Folder.Root / Media, 3 * Frame_Size, 3 * Frame_Size + 1);
        const auto Summary = Summary_Of(Name);
        EXPECT_NE(Summary.find("Frame Count: 10\n"), std::string::npos) << Summary;
        EXPECT_NE(Summary.find("parts of this file could not be read"), std::string::npos) << Summary;
    }
}

/// A sector of zeros, as rescued drives have them, of 0xFF, as from flash memory, or one that can't be read, anywhere
/// in a movie: its frames are there, and those that lack something are marked.
TEST(Read_Failure, Of_A_Sector_Leaves_All_Frames)
{
    constexpr size_t Sector_Size = 512;
    const auto Frames = Frames_Make(6);
    const Temporary_Folder Folder;
    for (const auto Order :
        {Mov_File::Layout::Header_First, Mov_File::Layout::Header_Last, Mov_File::Layout::Fragments})
    {
        const auto Movie = Mov_File(Frames).Bytes(Order);
        std::set<size_t> Sectors;
        // The movie has more than 1,600 sectors, and each costs three analyses. This takes the
        // first four, the last four and four from 2/9 to 5/9 of it.
        for (size_t Sector = 0; Sector < 4; Sector++)
        {
            Sectors.insert(Sector);
            Sectors.insert(Movie.size() / Sector_Size - Sector);
            Sectors.insert(Movie.size() / Sector_Size / 9 * (Sector + 2));
        }
        for (auto Atom = Movie.find("moof"); Atom != std::string::npos; Atom = Movie.find("moof", Atom + 1))
            Sectors.insert(Atom / Sector_Size);
        for (const auto Sector : Sectors)
        {
            const auto Begin = Sector * Sector_Size;
            const auto Size = std::min(Sector_Size, Movie.size() - Begin);
            // Two ranges overlap if each begins before the other ends. The frames must differ,
            // since equal ones would be found at the place of the first.
            const bool Is_In_Frame = std::ranges::any_of(Frames, [&](const std::string& Frame) {
                const auto Frame_Begin = Movie.find(Frame);
                return Begin < Frame_Begin + Frame.size() && Frame_Begin < Begin + Size;
            });
            const auto Expect_Frames = [&](const std::string& Summary, bool May_Lose_More) {
                EXPECT_NE(Summary.find("Frame Count: 6\n"), std::string::npos) << int(Order) << " " << Begin << ":\n"
                                                                               << Summary;
                const bool Is_Marked = Summary.find("DIF incoherency") != std::string::npos;
                // If a frame was hit, a mark is required either way; if none was, a mark is
                // allowed just with May_Lose_More.
                EXPECT_TRUE(Is_Marked == Is_In_Frame || (Is_Marked && May_Lose_More))
                    << int(Order) << " " << Begin << ":\n"
                    << Summary;
            };
            for (const char Fill : {'\0', '\xFF'})
            {
                auto Spoiled = Movie;
                Spoiled.replace(Begin, Size, Size, Fill);
                Expect_Frames(Summary_Of(Folder.File_Make("tape.mov", Spoiled)), false);
            }
            // Writes the whole movie again, since the last fill still stands in tape.mov.
            const auto Name = Folder.File_Make("tape.mov", Movie);
            const Failing_Drive Drive(Folder.Root / "tape.mov", Begin, Begin + Size);
            Expect_Frames(Summary_Of(Name), true); // the sectors beside it
        }
    }
}

/// Zeros that end or begin within the header of an atom.
TEST(Read_Failure, Of_Half_A_Header_Leaves_All_Frames)
{
    using Layout = Mov_File::Layout;
    constexpr size_t Sector_Size = 512;
    const struct
    {
        Layout Order;
        std::string_view Atom;
        // An atom begins with 4 bytes of size and 4 of name. So 4 - 512 wipes out the size and
        // leaves the name, 5 - 512 takes its first letter too, and 6 leaves the size and two
        // letters.
        std::vector<int> Begins; ///< of the zeros, from the atom's beginning
    } Cases[] = {
        {Layout::Fragments, "moof", {4 - 512, 5 - 512, 7 - 512, 2, 4, 6}},
        {Layout::Fragments, "mdat", {4 - 512, 5 - 512, 7 - 512, 2, 3, 4, 6}},
        {Layout::Header_Last, "mdat", {3, 5, 7}},
        {Layout::Header_Last, "moov", {3 - 512}},
        {Layout::Header_Last, "trak", {3, 5}},
        {Layout::Header_Last, "dvcp", {5, 7}},
        {Layout::Header_First, "moov", {1, 3}},
        {Layout::Header_First, "mdat", {3, 5, 7}},
    };
    const auto Frames = Frames_Make(6);
    const Temporary_Folder Folder;
    for (const auto& Case : Cases)
        for (const int Begin : Case.Begins)
        {
            auto Movie = Mov_File(Frames).Bytes(Case.Order);
            const auto Atom = Case.Order == Layout::Fragments ? Movie.find(Case.Atom, Movie.find(Case.Atom) + 1)
                                                              : Movie.find(Case.Atom);
            // The atom begins 4 bytes before its name. The sum needs signs, as Begin goes down to
            // -509, and must not fall before the start of the file.
            const auto Position = static_cast<size_t>(static_cast<int>(Atom) - 4 + Begin);
            const auto Size = std::min(Sector_Size, Movie.size() - Position);
            Movie.replace(Position, Size, Size, '\0');
            const auto Summary = Summary_Of(Folder.File_Make("tape.mov", Movie));
            EXPECT_NE(Summary.find("Frame Count: 6\n"), std::string::npos) << Case.Atom << Begin << ":\n" << Summary;
        }

    // An atom without a size between the header and the media data.
    Mov_File Parts(Frames);
    Parts.Movie_Atoms = std::string(4, '\0') + "wide";
    auto Movie = Parts.Bytes(Layout::Header_First);
    const auto Size = Movie.find("moov") - 4;
    // Shortens moov to end where the "wide" atom begins, which puts that atom and its size of 0
    // behind it. With the size of moov at 20 and "wide" at 1024, it becomes 1024 - 20 - 4 = 1000.
    Movie.replace(Size, 4, Bytes_BE(Movie.find("wide") - Size - 4, 4));
    const auto Summary = Summary_Of(Folder.File_Make("tape.mov", Movie));
    EXPECT_NE(Summary.find("Frame Count: 6\n"), std::string::npos) << Summary;
}

/// Wherever the memory runs out, the file counts as one that couldn't be read, and the others are analysed.
TEST(Read_Failure, Of_Memory_Ends_One_File)
{
    constexpr size_t Before_Analysis = 200; ///< requests made for the list and the name
    const auto Frames = Frames_Make(10);
    const Temporary_Folder Folder;
    Folder.File_Make("tape.mxf", Mxf_File{.Duration = Frames.size()}.Bytes(Frames));
    const auto Movie = Folder.File_Make("movie.mxf", Mxf_File{.Duration = 10, .Address = "tape.mxf"}.Bytes({}));
    const auto Sound_Summary = Summary_Of(Movie);
    ASSERT_NE(Sound_Summary.find("Frame Count: 10\n"), std::string::npos) << Sound_Summary;

    const std::string Between = "\n" + std::string(75, '*') + "\n\n";

    Analysis_Core Core;
    bool Has_Failed = true;
    size_t Failures = 0;
    // Moves the failing request on by about 2 percent, from 200 to 205 to 210, until a run ends
    // without a failure. That last run adds 0 to Failures.
    for (size_t Request = Before_Analysis; Has_Failed; Request += 1 + Request / 50, Failures += Has_Failed)
    {
        Core.Session_Start();
        {
            // Ends with this block, so Has_Failed is read inside it and the second Names_Add has
            // working memory again.
            const Failing_Memory Memory(Request);
            Core.List().Names_Add(Movie);
            Has_Failed = Failing_Memory::Has_Failed();
        }
        Core.List().Names_Add(Movie);
        const std::string First =
            Has_Failed ? "This file could not be read: " + Movie.Utf8_Encode() + "\n" : Sound_Summary;
        // The list holds the same file twice. Whatever the failure left behind, the second entry
        // must equal the summary of an undisturbed run.
        EXPECT_EQ(Core.Summary_Text(), First + Between + Sound_Summary) << Request;
    }
    EXPECT_GT(Failures, 50U);
}

/// A process loads each built-in table once, so every case has a new one.
TEST(Read_Failure, Of_Memory_Spoils_No_Table)
{
    const auto Next_Is_Analysed = [](size_t Request) {
        const Temporary_Folder Folder;
        const auto Tape = Folder.File_Make("tape.mov", Mov_File(Frames_Make(2)).Bytes(Mov_File::Layout::Header_First));
        Analysis_Core Core;
        Core.Session_Start();
        {
            const Failing_Memory Memory(Request);
            Core.List().Names_Add(Tape);
        }
        // A second core in the same process uses the tables that the first may have been loading
        // when its memory ran out.
        return Summary_Of(Tape).find("Frame Count: 2\n") != std::string::npos;
    };
    GTEST_FLAG_SET(death_test_style, "threadsafe"); // starts the program anew, where the other style copies it
    // Each value costs a process; steps of a tenth, 1000, 1100, 1210, cover the range with about
    // 40. Exit code 0 means that the file was analysed.
    for (size_t Request = 1000; Request < 40'000; Request += Request / 10)
        EXPECT_EXIT(std::exit(!Next_Is_Analysed(Request)), testing::ExitedWithCode(0), "") << Request;
}

TEST(Read_Failure, Leaves_A_File_Its_Name)
{
    const Temporary_Folder Folder;
    // Nobody writes to this pipe, so opening it the plain way would wait for a writer and the test
    // would hang.
    ASSERT_EQ(mkfifo((Folder.Root / "pipe.dv").c_str(), 0600), 0);
    for (const Text_String& Name : {Folder.Path("pipe.dv"), Text_String(u"http://host/tape.dv")})
        EXPECT_EQ(Summary_Of(Name), "This file could not be read: " + Name.Utf8_Encode() + "\n");
}

TEST(Read_Failure, Is_Not_Told_By_Tags)
{
    const auto Tape = Media_Dv_Make();
    // Tags that pose as results: a failure, another name for the file and a mark of errors within
    // a value. None may be believed.
    const std::string Tags = "-metadata Read_Failure=All -metadata CompleteName=/x/Tape_1.mov "
                             "-metadata album='Errors_Stats_Begin of 1' ";
    for (const std::string Flags : {"use_metadata_tags", "faststart"})
    {
        const auto Movie = Media_Make(Dv_Input(Tape) + "-c copy " + Tags + "-movflags " + Flags, "mov");
        const auto Name = Platform::Name_From_Native(Movie.native());
        EXPECT_EQ(Summary_Of_All_Reports(Name), Summary_Of(Platform::Name_From_Native(Tape.native())));
        Analysis_Core Core;
        Core.List().Names_Add(Name);
        EXPECT_EQ(Core.File_Names_Text(), Name.Utf8_Encode() + "\n");
        EXPECT_NE(Core.Technical_Text().find("Lavf"), std::string::npos); // it stands behind the album
    }
}
}
