/*
 * Checks that video is described alike on its own and inside containers, and that lengths,
 * captions and copied data survive the packing. The tests encode a stream, let ffmpeg copy it
 * unchanged into several containers, and feed the files to parsers that are looked up by name in
 * Parser_Rows(). The last test runs the whole library through KeruloList_Handle instead and
 * compares the data that it passes on. An ffmpeg command has to work before its file is read, so a
 * failure there ends the test.
 */
#include "KeruloLib/Driver/KeruloList_Handle.h"
#include "KeruloLib/Driver/Parser_Registry.h"
#include "KeruloLib/Framework/Feed_Help.h"
#include "Support/Media.h"
#include "Support/Temporary_Folder.h"

#include <algorithm>

using namespace std::string_literals;

namespace
{
/// An interlaced stream: no encoder at hand makes one.
std::filesystem::path Vc1_Make(const Temporary_Folder& Folder)
{
    // The frames begin with 0x82, whose bits 10, 0 and 0 mean coded as an interlaced frame, of
    // type P and bottom field first, hence the BFF expected below.
    std::string Bytes = "\0\0\1\x0F\xDA\0\x3B\xF2\x1B\xC2\0\0\0\x11\x80\x84\x80"s + "\0\0\1\x0E\0\0\x80"s;
    for (int Count = 0; Count < 10; Count++)
        Bytes += "\0\0\1\x0D\x82\xAA\xA8"s + std::string(300, 'x');
    const auto Path = Folder.Root / "Stream.vc1";
    // The temporary closes the file at the end of this statement, so the data is complete before
    // ffmpeg opens it.
    std::ofstream(Path, std::ios::binary) << Bytes;
    return Path;
}
}

TEST(Video_In_Containers, Is_Described_As_Alone)
{
    const Temporary_Folder Folder;
    const auto Encode = [](const std::string& Options, const char* Extension) {
        return Media_Make("-f lavfi -i testsrc2=size=720x576:rate=25 -t 3 " + Options, Extension);
    };
    const struct
    {
        const char16_t* Parser;
        std::filesystem::path Stream;
        std::initializer_list<const char*> Fields;
        // Only the start of the description is fixed here. Fields behind it, such as the settings
        // of the encoder, may differ between encoders but must still be the same in a container.
        std::string Expected;     ///< the first ones
        bool Has_B_Frames = true; ///< without their times Matroska can't hold them
    } Cases[] = {
        {u"Avc",
            Encode(
                "-c:v libx264 -preset ultrafast -bf 2 -g 12 -vf setsar=12/11 -flags +ildct -x264-params tff=1", "264"),
            {"Format", "ScanType", "Format_Profile", "Format_Settings", "Format_Settings_GOP", "Width", "Height",
                "MuxingMode", "PixelAspectRatio", "FrameRate", "ScanOrder", "Colorimetry", "Encoded_Library",
                "Encoded_Library_Settings"},
            "Format=AVC\nFormat_Profile=Main@L3.0\n"},
        {u"Mpegv", Encode("-b:v 1M -bf 2 -g 12 -aspect 16:9", "m2v"),
            {"Format", "Format_Version", "Format_Profile", "Format_Settings_GOP", "Width", "Height",
                "DisplayAspectRatio", "Duration", "ScanType", "Colorimetry", "BufferSize", "StreamSize"},
            "Format=MPEG Video\nFormat_Version=Version 2\nFormat_Profile=Main@Main\nFormat_Settings_GOP=M=3, N=12\n"},
        {u"Mpeg4v", Encode("-f m4v -c:v libxvid -bf 2 -gmc 1 -flags +qpel -mpeg_quant 1", "m4v"),
            {"Format", "Format_Profile", "Format_Settings", "Format_Settings_Matrix", "Width", "DisplayAspectRatio",
                "ScanType", "ScanOrder", "Colorimetry", "StreamSize", "Encoded_Library/Name"},
            "Format=MPEG-4 Visual\nFormat_Profile=Advanced Simple@L5\nFormat_Settings=BVOP / GMC3 / QPel\n"
            "Format_Settings_Matrix=Default (MPEG)\nWidth=720\nDisplayAspectRatio=1.250\nColorimetry=4:2:0\n"
            "ScanType=Progressive\n"},
        {u"Mpeg4v", Encode("-f m4v -c:v mpeg4 -flags +ilme+ildct -vf setfield=tff -aspect 16:9", "m4v"),
            {"Format", "Format_Profile", "Format_Settings_Matrix", "Width", "DisplayAspectRatio", "FrameRate",
                "ScanType", "ScanOrder", "Colorimetry"},
            "Format=MPEG-4 Visual\nFormat_Profile=Simple@L1\nFormat_Settings_Matrix=Default (H.263)\nWidth=720\n"
            "DisplayAspectRatio=1.778\nFrameRate=25.000\nColorimetry=4:2:0\nScanType=Interlaced\nScanOrder=TFF\n",
            false},
        {u"Vc1", Vc1_Make(Folder),
            {"Format", "Format_Profile", "Width", "PixelAspectRatio", "ScanType", "ScanOrder", "Colorimetry"},
            "Format=VC-1\nFormat_Profile=AP@L3\nWidth=1920\nPixelAspectRatio=1.000\nColorimetry=4:2:0\n"
            "ScanType=Interlaced\nScanOrder=BFF\n",
            false},
    };
    for (const auto& Case : Cases)
    {
        const auto Describe = [&](std::u16string_view Name, const std::filesystem::path& Path) {
            // Name has to be one of the rows, since the result of the search is used without a
            // check. Make gives a new parser, so nothing is left from an earlier file.
            const auto Parser = std::ranges::find(Parser_Rows(), Name, &Parser_Row::Name)->Make();
            return Lines_Of(Feed(*Parser, File_Read(Path), {65536}), Case.Fields);
        };
        // The raw stream sets the standard that the container files are compared with.
        const auto Alone = Describe(Case.Parser, Case.Stream);
        EXPECT_TRUE(Alone.starts_with(Case.Expected)) << Alone;
        for (const auto& [Name, Extension] :
            {std::pair(u"Mpeg4", "mov"), {u"Mpeg4", "mp4"}, {u"Riff", "avi"}, {u"Mk", "mkv"}})
        {
            // The s suffix matters: Name is a pointer, and against a plain literal only addresses
            // would be compared.
            if (Case.Has_B_Frames && Name == u"Mk"s)
                continue;
            const auto File = Folder.Root / (Case.Stream.stem().native() + "." + Extension);
            // A raw stream has no times, so -r 25 and genpts supply them. Without -copyinkf ffmpeg
            // would drop frames ahead of the first key frame, and the VC-1 stream has nothing but
            // P frames.
            const auto Command = "ffmpeg -nostdin -v error -fflags +genpts -r 25 -i '" + Case.Stream.native() +
                                 "' -c copy -copyinkf '" + File.native() + "'";
            ASSERT_EQ(std::system(Command.c_str()), 0);
            EXPECT_EQ(Describe(Name, File), Alone) << Extension;
        }
    }
}

/// Two clips were joined, whose timecodes are hours apart.
TEST(Video_In_Containers, Lasts_As_Long_As_The_Container_Tells)
{
    const Temporary_Folder Folder;
    const auto Stream = Folder.Root / "Stream.m2v";
    // Opened for appending, so the second clip lands behind the first in the same file.
    for (const auto* const Hour : {"01", "05"})
        std::ofstream(Stream, std::ios::binary | std::ios::app)
            << Media_Read("-f lavfi -i testsrc2=size=720x576:rate=25 -t 1 -gop_timecode "s + Hour + ":00:00:00", "m2v");
    for (const auto& [Name, Extension] :
        {std::pair(u"Mpeg4", "mov"), {u"Riff", "avi"}, {u"Wm", "asf"}, {u"Gxf", "gxf"}, {u"Mxf", "mxf"}})
    {
        const auto File = Folder.Root / ("Stream."s + Extension);
        const auto Command =
            "ffmpeg -nostdin -v error -r 25 -i '" + Stream.native() + "' -c copy '" + File.native() + "'";
        ASSERT_EQ(std::system(Command.c_str()), 0);
        // 2 * 25 frames at 25 a second make 2000 ms, where the timecodes alone would suggest four
        // hours. The answer must not depend on how much of the file is read.
        for (const bool Reads_All : {false, true})
        {
            const auto Parser = std::ranges::find(Parser_Rows(), std::u16string_view(Name), &Parser_Row::Name)->Make();
            EXPECT_EQ(Lines_Of(Feed(*Parser, File_Read(File), {.Piece = 65536, .Reads_All = Reads_All}),
                          {"Duration", "FrameCount"}),
                "Duration=2000\nFrameCount=50\n")
                << Extension;
        }
    }
}

TEST(Video_In_Containers, Each_Track_Has_Its_Own_Length)
{
    // The video lasts 2 s and the sound 3 s, so a length taken from the whole file would be wrong
    // for one of them.
    for (const auto& [Name, Extension, Options] :
        {std::tuple(u"Mk", "mkv", ""), {u"Mk", "mkv", "-live 1"}, {u"Flv", "flv", ""}, {u"Wm", "asf", ""}})
    {
        const auto File = Media_Read("-f lavfi -i testsrc2=size=64x48:rate=25:duration=2 "
                                     "-f lavfi -i aevalsrc=0:s=44100:d=3 -c:v flv -c:a pcm_s16le "s +
                                         Options,
            Extension);
        const auto Parser = std::ranges::find(Parser_Rows(), std::u16string_view(Name), &Parser_Row::Name)->Make();
        const auto Found = Feed(*Parser, File, {.Piece = 65536, .Reads_All = true});
        const auto Lines = Lines_Of(Found, {"Duration", "FrameCount"});
        // The length of the sound is fixed only up to its first two digits, so 3000 and 3008 would
        // both pass.
        EXPECT_TRUE(Lines.starts_with("Duration=2000\nFrameCount=50\nDuration=30")) << Extension << Options << Lines;
    }
}

TEST(Video_In_Containers, Captions_Name_Their_Video)
{
    // A pair of characters before each picture; the first one begins the text.
    const auto Pictures = Media_Read(
        "-f lavfi -i testsrc2=size=180x142:rate=25 -t 1 -c:v libx264 -bf 0 -x264-params slices=1:sliced-threads=0",
        "264");
    std::string Stream;
    for (size_t Begin = 0; Begin < Pictures.size();)
    {
        // The search starts behind the current start code, or it would find that one again. If
        // there is no further one, npos shrinks to the size and the loop ends after this piece.
        const auto End = std::min(Pictures.find("\0\0\1"s, Begin + 3), Pictures.size());
        // The low five bits of the byte behind a start code are the type of the unit.
        const auto Type = Begin + 3 < Pictures.size() ? Pictures[Begin + 3] & 0x1F : 0;
        // Types 5 and 1 are slices of IDR and other pictures, and slices=1 above makes one slice
        // per picture. 0x0E is the size of the payload: 3 bytes up to 0x31, 4 of GA94, 4 more, the
        // pair and 0xFF make 14.
        if (Type == 1 || Type == 5)
            Stream += "\0\0\1\6\4\x0E\xB5\0\x31GA94\3\x41\xFF\xFC"s + (Type == 5 ? "\x14\x29" : "Hi") + "\xFF\x80";
        Stream += Pictures.substr(Begin, End - Begin);
        Begin = End;
    }
    const Temporary_Folder Folder;
    const auto Path = Folder.Root / "Stream.264";
    std::ofstream(Path, std::ios::binary) << Stream;
    // Id is what the container calls its video track. The captions must carry it in front of their
    // own ID, as in 256-608-0 for the transport stream.
    for (const auto& [Name, Extension, Id] : {std::tuple(u"Mpeg4", "mov", "1"), {u"Riff", "avi", "0"},
             {u"Mk", "mkv", "1"}, {u"MpegTs", "ts", "256"}, {u"Mxf", "mxf", "2"}})
    {
        const auto File = Folder.Root / ("Stream."s + Extension);
        const auto Command =
            "ffmpeg -nostdin -v error -fflags +genpts -i '" + Path.native() + "' -c copy '" + File.native() + "'";
        ASSERT_EQ(std::system(Command.c_str()), 0);
        const auto Parser = std::ranges::find(Parser_Rows(), std::u16string_view(Name), &Parser_Row::Name)->Make();
        const auto Found = Lines_Of(Feed(*Parser, File_Read(File), {65536}), {"ID", "MuxingMode"});
        EXPECT_TRUE(Found.starts_with("ID="s + Id + "\nID=" + Id + "-608-0\nMuxingMode=AVC / EIA-708\n")) << Found;
    }
}

TEST(Video_In_Containers, Copies_Are_Whole)
{
    const auto Raw = Media_Make(
        "-f lavfi -i testsrc2=size=64x48:rate=25 -t 20 -c:v libx264 -preset ultrafast -bf 0 -threads 1", "264");
    const Temporary_Folder Folder;
    // The blocks of the copy without the times that each begins with.
    const auto Copy = [&](const std::filesystem::path& Path) {
        const auto Target = Folder.Root / "Copy";
        // Copy runs many times with the same target, and data from an earlier run must not pass
        // for the new one.
        std::filesystem::remove(Target);
        KeruloList_Handle List;
        // The setting has to come before Names_Add, after which the copy is expected to be there.
        List.Setting_Apply(u"File_Duplicate", Text_String::Utf8_Make("parser=Avc;file://" + Target.native()));
        List.Names_Add(Platform::Name_From_Native(Path.native()));
        // A missing copy counts as empty, which the comparisons then report.
        const auto Blocks = std::filesystem::exists(Target) ? File_Read(Target) : "";
        std::string Result;
        // A block is 32 bytes of header and Size bytes of data; the size itself takes 8 bytes from
        // offset 16.
        for (size_t Pos = 0, Size = 0; Pos < Blocks.size(); Pos += 32 + Size)
        {
            Size = 0;
            // Highest byte first: 1 and 44 at the end give 1 * 256 + 44 = 300. The cast keeps
            // bytes from 0x80 up from turning negative.
            for (const char Byte : Blocks.substr(Pos + 16, 8))
                Size = Size << 8 | static_cast<uint8_t>(Byte);
            // Leaves out the first 16 bytes, the times, and keeps the other half of the header, so
            // the borders of the blocks are compared as well as the data.
            Result += Blocks.substr(Pos + 16, 16 + Size);
        }
        return Result;
    };
    const auto Expected = Copy(Raw);
    // The 16 bytes kept per block make the result larger than the stream. Without this check,
    // copies that are all empty would count as equal.
    ASSERT_GT(Expected.size(), std::filesystem::file_size(Raw));
    // Unless it is told otherwise ffmpeg writes the movie header behind the media data.
    const std::pair<const char*, const char*> Cases[] = {
        {"Behind.mov", ""},
        {"Behind.mp4", ""},
        {"Before.mov", "-movflags faststart"},
        {"Before.mp4", "-movflags faststart"},
        {"Fragments.mp4", "-movflags frag_keyframe+empty_moov"},
        {"Stream.avi", ""},
        {"Stream.mkv", ""},
        {"Stream.flv", ""},
        {"Stream.ts", ""},
    };
    for (const auto& [Name, Options] : Cases)
    {
        const auto File = Folder.Root / Name;
        const auto Command = "ffmpeg -nostdin -v error -fflags +genpts -r 25 -i '" + Raw.native() + "' -c copy " +
                             Options + " '" + File.native() + "'";
        ASSERT_EQ(std::system(Command.c_str()), 0);
        // Copies must be whole at both speeds, even if one of them would otherwise allow parts of
        // the file to be skipped.
        for (const auto* const Speed : {u"0", u"1"})
        {
            // Library_Settings::Get() is shared, so this also reaches the list that Copy makes.
            Library_Settings::Get().Setting_Apply(u"ParseSpeed", Speed);
            const auto Found = Copy(File);
            // Compared inside EXPECT_TRUE so that a failure prints the two sizes and not the video
            // data.
            EXPECT_TRUE(Found == Expected) << Name << " " << Found.size() << " of " << Expected.size();
        }
    }
    // The shared setting would otherwise stay at 1 for tests that run later in this process.
    Library_Settings::Get().Setting_Apply(u"ParseSpeed", u"0");
}
