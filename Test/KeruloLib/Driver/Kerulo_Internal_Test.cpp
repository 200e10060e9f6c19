/*
 * Checks the analysis of a single source, given either as a name to Analysis_Start or piece by
 * piece through Buffer_Begin_At, Buffer_Feed and Buffer_End. Results are then read with
 * Field_By_Name. The tests about movies that refer to other files can't see the nested analyses
 * directly, so they count the events sent when a file is opened. Each test makes its own
 * Kerulo_Internal, so that no streams are left over from another source.
 */
#include "KeruloLib/Driver/Kerulo_Internal.h"

#include "KeruloLib/Settings/Event.h"
#include "Support/Dv_Frames.h"
#include "Support/Media.h"
#include "Support/Mov_File.h"
#include "Support/Temporary_Folder.h"

#include <gtest/gtest.h>

namespace
{
/// Makes a movie whose media lies in another file.
Text_String Movie_Make(const Temporary_Folder& Folder, const std::string& Name, const std::string& Media)
{
    // The movie has a description of its own, but its alias names Media as the place of the data,
    // so an analysis has to open that file too.
    Mov_File Movie({Dv_Stream_Make({}, 1)});
    Movie.Media_Info = Mov_Alias("", Media);
    return Folder.File_Make(Name, Movie.Bytes(Mov_File::Layout::Header_First));
}

/// Counts the files that are opened.
Event_Receiver Opened_Count(size_t& Count)
{
    // Captures nothing, since the receiver takes a plain function; the counter's address travels
    // along as a number. Count has to live as long as the analysis that reports to it.
    const auto Receive = [](const void* Record, uint64_t, uint64_t Counter) {
        if (*static_cast<const uint32_t*>(Record) == Event_File_Open_Code)
            ++*reinterpret_cast<size_t*>(Counter);
    };
    return {Receive, reinterpret_cast<uintptr_t>(&Count)};
}

size_t Files_Opened(const Text_String& Name)
{
    size_t Count = 0;
    // Count is declared first and so outlives the analysis that holds its address.
    Kerulo_Internal Analysis({}, Opened_Count(Count));
    EXPECT_EQ(Analysis.Analysis_Start(Name), 1U);
    return Count;
}

TEST(Kerulo_Internal, Files_That_Refer_To_Each_Other_End)
{
    const Temporary_Folder Folder;
    // The link may be made before its target exists. It gives self.mov a second name, which has to
    // be recognised as the file that is already open.
    std::filesystem::create_symlink("self.mov", Folder.Root / "link.mov");
    EXPECT_EQ(Files_Opened(Movie_Make(Folder, "self.mov", "link.mov")), 1U);

    Movie_Make(Folder, "b.mov", "c.mov");
    Movie_Make(Folder, "c.mov", "b.mov");
    // The files opened are a, b and c; the way back from c to b is not followed.
    EXPECT_EQ(Files_Opened(Movie_Make(Folder, "a.mov", "b.mov")), 3U);

    for (int Movie = 0; Movie < 30; ++Movie)
        Movie_Make(Folder, "deep" + std::to_string(Movie) + ".mov", "deep" + std::to_string(Movie + 1) + ".mov");
    // There are 30 files in the chain, so it doesn't end for lack of them: deep0 to deep15 are
    // opened, and the depth is limited there.
    EXPECT_EQ(Files_Opened(Folder.Path("deep0.mov")), 16U);
}

TEST(Kerulo_Internal, What_Was_Found_In_A_File_Serves_Only_The_Same_Options)
{
    const Temporary_Folder Folder;
    const auto Media = Folder.File_Make("media");
    size_t Count = 0;
    const Kerulo_Internal First({}, Opened_Count(Count));
    // The analyses in the loop share this context and have no receiver of their own, yet the files
    // they open are counted by the one given to First.
    const auto Context = std::make_shared<Analysis_Context>(First);
    Context->Open.push_back({});
    // Count runs on through the loop. The first pass opens the file, the second has the same
    // options and finds the result in the context, and the third has others and must open it
    // again, which makes 2.
    for (const auto& [Options, Opened] : {std::pair(Analysis_Options{.StopAfterFilled = true}, 1U),
             {Analysis_Options{.StopAfterFilled = true}, 1U}, {Analysis_Options{}, 2U}})
    {
        EXPECT_EQ(Kerulo_Internal(Options, {}, Context).Analysis_Start(Media), 1U);
        EXPECT_EQ(Count, Opened);
    }
}

TEST(Kerulo_Internal, Dv_Behind_Foreign_Bytes_Is_Found_When_No_Format_Takes_The_File)
{
    const Temporary_Folder Folder;
    // 512 bytes of zeros keep the three DV frames from standing at the start of the file.
    const auto Name = Folder.File_Make("tape", std::string(512, '\0') + Dv_Stream_Make({}, 3));
    Kerulo_Internal Analysis;
    EXPECT_EQ(Analysis.Analysis_Start(Name), 1U);
    EXPECT_EQ(Analysis.Field_By_Name(Stream_Kind::General, 0, u"Format"), u"DV");
}

TEST(Kerulo_Internal, Fields_Are_Found_By_Old_And_New_Names)
{
    Kerulo_Internal Analysis;
    ASSERT_EQ(Analysis.Analysis_Start(Platform::Name_From_Native(Media_Dv_Make().native())), 1U);

    // What BitRate means depends on the kind of stream: in General it is an old name of
    // OverallBitRate, while a video stream has a field of just this name, as checked below the
    // loop.
    const struct
    {
        Stream_Kind Kind;
        const char16_t* Asked;
        const char16_t* Current;
    } Cases[] = {
        {Stream_Kind::General, u"PlayTime_String", u"Duration/String"},
        {Stream_Kind::General, u"BitRate", u"OverallBitRate"},
        {Stream_Kind::Video, u"AspectRatio_String", u"DisplayAspectRatio/String"},
        {Stream_Kind::Audio, u"Channels", u"Channel(s)"},
    };
    for (const auto& Case : Cases)
    {
        const auto Value = Analysis.Field_By_Name(Case.Kind, 0, Case.Current);
        // Without this check two empty answers would pass as equal.
        EXPECT_NE(Value, u"") << Text_String(Case.Current).Utf8_Encode();
        EXPECT_EQ(Analysis.Field_By_Name(Case.Kind, 0, Case.Asked), Value) << Text_String(Case.Asked).Utf8_Encode();
    }
    EXPECT_EQ(Analysis.Field_By_Name(Stream_Kind::Video, 0, u"BitRate", Field_Info::Name), u"BitRate");
    // A stream that doesn't exist and a field that nobody knows are both answered with an empty
    // text.
    EXPECT_EQ(Analysis.Field_By_Name(Stream_Kind::Video, 7, u"BitRate"), u"");
    EXPECT_EQ(Analysis.Field_By_Name(Stream_Kind::Video, 0, u"Nonsense"), u"");

    // The report of a stream doesn't hold the one before it.
    Analysis.Setting_Apply(u"Complete", u"1");
    const auto Inform = Analysis.Field_By_Name(Stream_Kind::Video, 0, u"Inform");
    EXPECT_NE(Inform.find(u"720"), Inform.npos);
    EXPECT_EQ(Analysis.Field_By_Name(Stream_Kind::Video, 0, u"Inform"), Inform);
    Analysis.Setting_Apply(u"Complete", u"0");
}

TEST(Kerulo_Internal, Buffers_Go_To_The_Forced_Parser)
{
    const uint8_t Data[100] = {};
    // The name has to match exactly: a small letter or a blank at the end is enough for nothing to
    // be accepted. Midi is refused because a hundred zeros are no such file.
    for (const auto* Parser : {u"", u"unknown", u"Unknown ", u"Midi", u"Unknown"})
    {
        Kerulo_Internal Analysis;
        Analysis.Setting_Apply(u"File_ForceParser", Parser);
        Analysis.Buffer_Begin_At(sizeof(Data), 0);
        const bool Accepted = Analysis.Buffer_Feed(Data, sizeof(Data)).Accepted;
        // Without a name every format is tried, and the last one takes anything.
        EXPECT_EQ(Accepted, !*Parser || Parser == Text_String(u"Unknown")) << Text_String(Parser).Utf8_Encode();
        Analysis.Buffer_End();
        // A source that was refused leaves no General stream behind, even after Buffer_End.
        EXPECT_EQ(Analysis.Field_Count(Stream_Kind::General), Accepted ? 1U : 0U);
    }
}

TEST(Kerulo_Internal, A_Source_That_Cannot_Be_Repositioned_Is_Read_On_At_The_Next_Element)
{
    // Each stream header is followed by padding of some kilobytes, which the parser passes over.
    const auto File =
        Media_Read("-f lavfi -i testsrc2=size=320x240:rate=25 -f lavfi -i sine -t 1 -c:a pcm_s16le", "avi");
    Kerulo_Internal Analysis;
    // Has to be known before the first piece arrives, because the parser would otherwise be free
    // to ask for a jump over the padding.
    Analysis.Setting_Apply(u"File_IsSeekable", u"0");
    Analysis.Buffer_Begin_At(File.size(), File__Base::Unknown);
    constexpr size_t Piece = 1000;
    for (size_t Pos = 0; Pos < File.size(); Pos += Piece)
    {
        const auto* const Data = reinterpret_cast<const uint8_t*>(File.data()) + Pos;
        // Unknown means that the parser wants the next piece in order. With pieces of 1000 bytes
        // the padding spans several calls, so it has to remember how much is still to be passed
        // over.
        EXPECT_EQ(Analysis.Buffer_Feed(Data, std::min(Piece, File.size() - Pos)).Jump_Target, File__Base::Unknown);
    }
    Analysis.Buffer_End();
    EXPECT_EQ(Analysis.Field_By_Name(Stream_Kind::Video, 0, u"Width"), u"320");
    // The audio header lies behind the padding of the video header, so it is found only if reading
    // went on at exactly the right byte.
    EXPECT_EQ(Analysis.Field_By_Name(Stream_Kind::Audio, 0, u"Format"), u"PCM");
}
}
