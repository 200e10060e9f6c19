#include "KeruloLib/Framework/File__Analyze.h"
#include "KeruloLib/Framework/Nested_Analysis.h"

#include <gtest/gtest.h>

namespace
{
constexpr auto Replace = Field_Write::Replace;

/// An accepted parser of nothing, filled by hand.
class Parser : public File__Analyze
{
public:
    explicit Parser(uint64_t Size = Unknown, const Text_String& Name = {}, bool Of_Track = false)
    {
        Library_Settings::Get().Defaults_Set();
        Input_Name = Name;
        Stream_Tables_Attach(&Analysis);
        Input_Open(Size);
        Is_Subparser = Of_Track;
        Parse_Accept();
    }

    std::string Text(size_t Pos, Field_Ref Field) const { return Stream_Field_Get(Pos, Field).Utf8_Encode(); }

    /// The texts after a field, up to the first field that isn't one of its texts.
    std::string Derived(size_t Pos, Field_Ref Field) const
    {
        std::string Result;
        const auto Name = Library_Settings::Get().Field_Name(Field) + u"/String";
        for (auto Next = Field + 1; Library_Settings::Get().Field_Name(Next).starts_with(Name); Next = Next + 1)
            Result.append(Text(Pos, Next)).append("|");
        return Result;
    }

    /// Every field that has a value, a line each.
    std::string Report(Stream_Kind Kind, size_t Pos) const
    {
        std::string Result;
        for (size_t Field = 0; Field < Stream_Count_Query(Kind, Pos); ++Field)
            if (const auto Value = Stream_Field_Query(Kind, Pos, Field, Field_Info::Value); !Value.empty())
                Result.append(Stream_Field_Query(Kind, Pos, Field, Field_Info::Name).Utf8_Encode())
                    .append("=")
                    .append(Value.Utf8_Encode())
                    .append("\n");
        return Result;
    }

private:
    Analysis_Settings Analysis;
};

/// Another analysis, as the driver offers it.
class Parser_Analysis : public Nested_Analysis
{
public:
    explicit Parser_Analysis(Parser& Other)
        : Source(Other)
    {}
    size_t Analysis_Start(const Text_String&) override { return 1; }
    size_t Field_Count(Stream_Kind Kind, size_t Pos) override { return Source.Stream_Count_Query(Kind, Pos); }
    Text_String Field_By_Index(Stream_Kind Kind, size_t Pos, size_t Field, Field_Info Info) override
    {
        return Source.Stream_Field_Query(Kind, Pos, Field, Info);
    }
    Text_String Field_By_Name(Stream_Kind Kind, size_t Pos, const Text_String& Name) override
    {
        return Source.Stream_Field_Get_Named({Kind, Pos}, Name);
    }

private:
    Parser& Source;
};
}

TEST(Streams, Texts_Follow_Their_Value)
{
    const struct
    {
        Field_Ref Field;
        const char16_t* Value;
        const char* Texts;
    } Cases[] = {
        {General_Duration, u"3723004", "1h 2mn|1h 2mn 3s 4ms|1h 2mn|01:02:03.004|"},
        {General_Duration, u"36000000", "10h 0mn|10h 0mn 0s 0ms|10h 0mn|10:00:00.000|"},
        {General_Duration, u"5300", "5s 300ms|5s 300ms|5s 300ms|00:00:05.300|"},
        {General_Duration, u"0", "|||00:00:00.000|"},
        {General_Duration, u"-1500", "-1s 500ms|-1s 500ms|-1s 500ms|-00:00:01.500|"},
        {General_FileSize, u"0", "0 Byte|0 Byte|0 Byte|0 Byte|0 Byte|"},
        {General_FileSize, u"38", "38 Bytes|38 Bytes|38 Bytes|38 Bytes|38 Bytes|"},
        {General_FileSize, u"1000000", "977 KiB|977 KiB|977 KiB|977 KiB|976.6 KiB|"},
        {General_FileSize, u"13958643712", "13.0 GiB|13 GiB|13 GiB|13.0 GiB|13.00 GiB|"},
        {General_FileSize, u"2199023255552", "2.00 TiB|2 TiB|2.0 TiB|2.00 TiB|2.000 TiB|"},
        {Video_StreamSize, u"500000", "488 KiB (50%)|488 KiB|488 KiB|488 KiB|488.3 KiB|488 KiB (50%)|"},
        {Video_StreamSize, u"2000000", "1.91 MiB|2 MiB|1.9 MiB|1.91 MiB|1.907 MiB||"},
        {Audio_SamplingRate, u"44100", "44.1 KHz|"},
        {Audio_SamplingRate, u"48000", "48.0 KHz|"},
        {Audio_SamplingRate, u"48000 / 44100", "48.0 KHz / 44.1 KHz|"},
        {Audio_SamplingRate, u"8000", "8 000 Hz|"},
        {Audio_BitRate, u"128000", "128 Kbps|"},
        {Video_BitRate, u"25000000", "25.0 Mbps|"},
        {Video_BitRate, u"8847360000", "8 847 Mbps|"},
        {Video_BitRate, u"Unknown", "Unknown|"},
        {Video_Width, u"1920", "1 920 pixels|"},
        {Audio_Channel_s_, u"2 / 1", "2 channels / 1 channel|"},
        {Video_Format_Settings_BVOP, u"Yes", "Yes|"},
        {Video_ScanOrder, u"BFF", "Bottom Field First|"},
        {Video_FrameRate_Mode, u"CFR", "Constant|"},
        {Audio_BitRate_Mode, u"CBR / VBR", "Constant / Variable|"},
        {Audio_BitRate_Mode, u"odd", "odd|"},
        {Audio_Encoded_Library, u"Lavf", "Lavf|"},
    };
    // Raw field names may be wanted when the file is analysed, and no more when the texts are shown.
    for (const auto* Language : {u"raw", u""})
    {
        Library_Settings::Get().Setting_Apply(u"Language", Language);
        for (const auto& Case : Cases)
        {
            Parser Parser(1'000'000);
            const auto Pos = Case.Field.Kind == Stream_Kind::General ? 0 : Parser.Stream_Create(Case.Field.Kind).Pos;
            Parser.Stream_Field_Set(Pos, Case.Field, Case.Value, Replace);
            EXPECT_EQ(Parser.Derived(Pos, Case.Field), Case.Texts)
                << Library_Settings::Get().Field_Name(Case.Field).Utf8_Encode() << " "
                << Text_String(Case.Value).Utf8_Encode();
        }
    }

    Parser Parser;
    Parser.Stream_Field_Set(General_FileSize, 1000);
    Parser.Stream_Field_Set(General_Duration, 1000);
    Parser.Stream_Field_Erase(0, General_FileSize);
    EXPECT_EQ(Parser.Derived(0, General_FileSize), "|||||");
    EXPECT_EQ(Parser.Text(0, General_Duration_String), "1s 0ms");
    Parser.Stream_Field_Set(General_Duration, u"", Replace);
    EXPECT_EQ(Parser.Derived(0, General_Duration), "||||");
}

TEST(Streams, Measured_Rates_Become_Nominal_Ones)
{
    const std::pair<const char16_t*, const char*> Frame_Rates[] = {{u"23.97", "23.976"}, {u"23.988", "23.976"},
        {u"24.0", "24.0"}, {u"29.99", "30.000"}, {u"59.96", "59.940"}, {u"59.98", "60.000"}, {u"60.02", "60.000"},
        {u"60.05", "60.05"}, {u"25.3", "25.3"}, {u"29.99 / 25", "29.99 / 25"}};
    for (const auto& [Given, Kept] : Frame_Rates)
    {
        Parser Parser;
        Parser.Stream_Create(Stream_Kind::Video);
        Parser.Stream_Field_Set(Video_FrameRate, Given);
        EXPECT_EQ(Parser.Text(0, Video_FrameRate), Kept);
    }

    const struct
    {
        const char16_t* Codec;
        const char16_t* Mode;
        const char16_t* Given;
        const char* Kept;
    } Bit_Rates[] = {
        {u"55", u"", u"127000", "128000"},
        {u"55", u"VBR", u"127000", "127000"},
        {u"2000", u"", u"383000", "384000"},
        {u"2000", u"", u"383000 / 448000", "383000 / 448000"},
        {u"PCM", u"", u"1411000", "1411200"},
        {u"none of them", u"", u"1411000", "1411000"},
    };
    for (const auto& Case : Bit_Rates)
    {
        Parser Parser;
        Parser.Stream_Create(Stream_Kind::Audio);
        Parser.Stream_Field_Set(Audio_Codec, Case.Codec);
        Parser.Stream_Field_Set(Audio_BitRate_Mode, Case.Mode);
        Parser.Stream_Field_Set(Audio_BitRate, Case.Given);
        EXPECT_EQ(Parser.Text(0, Audio_BitRate), Case.Kept) << Text_String(Case.Codec).Utf8_Encode();
    }
}

TEST(Streams, Nominal_Rates_Replace_The_Measured)
{
    Parser Parser;
    Parser.Stream_Create(Stream_Kind::Video);
    Parser.Stream_Field_Set(Video_FrameRate_Nominal, u"25");
    Parser.Stream_Field_Set(Video_FrameRate, u"25.000");
    EXPECT_EQ(Parser.Text(0, Video_FrameRate) + Parser.Text(0, Video_FrameRate_Nominal), "25");
    Parser.Stream_Field_Set(Video_BitRate, 1'000'000);
    Parser.Stream_Field_Set(Video_BitRate_Nominal, 1'100'000);
    EXPECT_EQ(Parser.Text(0, Video_BitRate) + Parser.Text(0, Video_BitRate_Nominal), "10000001100000");
    Parser.Stream_Field_Set(Video_BitRate_Nominal, 1'010'000, Replace);
    EXPECT_EQ(Parser.Text(0, Video_BitRate) + Parser.Text(0, Video_BitRate_Nominal), "1010000");
}

TEST(Streams, Languages_Are_Normalised_And_Named)
{
    const struct
    {
        const char16_t* Given;
        const char* Kept;
        const char* Texts;
    } Cases[] = {
        {u"EN-us", "en-us", "English (US)|English (US)|en|eng|en-us|"},
        {u"zh-Hant", "zh-hant", "Chinese (Hant)|Chinese (Hant)|zh|chi|zh-hant|"},
        {u"fre", "fr", "French|French|fr|fra|fr|"},
        {u"German / en-GB", "de / en-gb", "German / English (GB)|German / English (GB)|de / en|deu / eng|de / en-gb|"},
        {u"Norwegian Bokmal", "nb", "Norwegian Bokmal|Norwegian Bokmal|nb|nob|nb|"},
        {u"Cantonese", "Cantonese", "Cantonese|Cantonese||||"},
        {u"en_US", "en", "English|English|en|eng|en|"},
        {u"und", "", "|||||"},
        {u"und / fr", " / fr", " / French| / French| / fr| / fra| / fr|"},
    };
    for (const auto& Case : Cases)
    {
        Parser Parser;
        Parser.Stream_Create(Stream_Kind::Audio);
        Parser.Stream_Field_Set(Audio_Language, Case.Given);
        EXPECT_EQ(Parser.Text(0, Audio_Language), Case.Kept);
        EXPECT_EQ(Parser.Derived(0, Audio_Language), Case.Texts);
    }

    // Chapters have one text only; what follows are their extra fields.
    Parser Parser;
    Parser.Stream_Create(Stream_Kind::Chapters);
    Parser.Stream_Field_Set_Named({Stream_Kind::Chapters, 0}, u"00:00:01.000", u"Start");
    Parser.Stream_Field_Set(Chapters_Language, u"deu");
    EXPECT_EQ(Parser.Text(0, Chapters_Language_String), "German");
    EXPECT_EQ(Parser.Stream_Field_Get_Named({Stream_Kind::Chapters, 0}, u"00:00:01.000"), u"Start");
}

TEST(Streams, Aspect_Ratios_Complete_Each_Other)
{
    const struct
    {
        int Height;
        Field_Ref Given;
        const char16_t* Value;
        Field_Ref Found;
        const char* Result;
        const char* Name;
    } Cases[] = {
        {576, Video_PixelAspectRatio, u"1.091", Video_DisplayAspectRatio, "1.366", "4:3"},
        {480, Video_DisplayAspectRatio, u"1.778", Video_PixelAspectRatio, "1.185", "16:9"},
        {480, Video_DisplayAspectRatio, u"2.39", Video_PixelAspectRatio, "1.593", "2.35:1"},
        {480, Video_DisplayAspectRatio, u"2.42", Video_PixelAspectRatio, "1.613", "2.40:1"},
        {480, Video_DisplayAspectRatio, u"1.9", Video_PixelAspectRatio, "1.267", "1.900"},
    };
    for (const auto& Case : Cases)
    {
        Parser Parser;
        Parser.Stream_Create(Stream_Kind::Video);
        Parser.Stream_Field_Set(Video_Width, 720);
        Parser.Stream_Field_Set(Video_Height, Case.Height);
        Parser.Stream_Field_Set(Case.Given, Case.Value);
        EXPECT_EQ(Parser.Text(0, Case.Found), Case.Result);
        EXPECT_EQ(Parser.Text(0, Video_DisplayAspectRatio_String), Case.Name);
    }
}

TEST(Streams, Delays_Are_Told_From_The_Picture)
{
    Parser Parser;
    Parser.Stream_Create(Stream_Kind::Video);
    Parser.Stream_Create(Stream_Kind::Audio);
    Parser.Stream_Field_Set(Video_Delay, 40);
    Parser.Stream_Field_Set(Audio_Delay, 40);
    EXPECT_EQ(Parser.Text(0, Audio_Video_Delay), "0");
    EXPECT_EQ(Parser.Derived(0, Audio_Video_Delay), "||||");
    Parser.Stream_Field_Set(Video_Delay, 80, Replace);
    EXPECT_EQ(Parser.Text(0, Audio_Video0_Delay), "-40");
    EXPECT_EQ(Parser.Derived(0, Audio_Video0_Delay), "-40ms|-40ms|-40ms|-00:00:00.040|");
}

TEST(Streams, General_Lists_Its_Streams)
{
    Parser Parser;
    const auto Lists = [&Parser] {
        return Parser.Text(0, General_Video_Format_List) + "|" + Parser.Text(0, General_Video_Format_WithHint_List) +
               "|" + Parser.Text(0, General_Video_Codec_List) + "|" + Parser.Text(0, General_Video_Language_List);
    };
    Parser.Stream_Create(Stream_Kind::Video);
    Parser.Stream_Field_Set(Video_Format, u"MPEG Video");
    EXPECT_EQ(Parser.Text(0, Video_StreamKindPos), "");
    Parser.Stream_Create(Stream_Kind::Video);
    EXPECT_EQ(Lists(), "MPEG Video / |MPEG Video / | / | / ");
    Parser.Stream_Field_Set(Video_Format, u"DV");
    Parser.Stream_Create(Stream_Kind::Video);
    Parser.Stream_Field_Set(Video_Format, u"AVC");
    Parser.Stream_Field_Set(1, Video_CodecID_Hint, u"Sony");
    Parser.Stream_Field_Set(0, Video_Format, u"VC-1", Replace);
    Parser.Stream_Field_Set(2, Video_Codec, u"of nobody");
    Parser.Stream_Field_Set(2, Video_Language, u"en");
    EXPECT_EQ(Lists(), "VC-1 / DV / AVC|VC-1 / DV (Sony) / AVC| /  / of nobody| /  / English");
    Parser.Stream_Field_Erase(1, Video_Format);
    EXPECT_EQ(Parser.Text(0, General_Video_Format_List), "VC-1 /  / AVC");

    EXPECT_EQ(Parser.Text(0, General_VideoCount), "3");
    EXPECT_EQ(Parser.Text(0, General_Format), "MPEG Video");
    for (size_t Pos = 0; Pos < 3; ++Pos)
    {
        EXPECT_EQ(Parser.Text(Pos, Video_StreamCount), "3");
        EXPECT_EQ(Parser.Text(Pos, Video_StreamKindID), std::string(1, static_cast<char>('0' + Pos)));
        EXPECT_EQ(Parser.Text(Pos, Video_StreamKindPos), std::string(1, static_cast<char>('1' + Pos)));
    }
}

TEST(Streams, Values_Are_Appended_Replaced_And_Erased)
{
    Parser Parser;
    const auto Named = [&](std::u16string_view Name) {
        return Parser.Stream_Field_Get_Named({Stream_Kind::General, 0}, Name).Utf8_Encode();
    };
    const auto Name_Set = [&](std::u16string_view Name, const char16_t* Value, Field_Write Write) {
        Parser.Stream_Field_Set_Named({Stream_Kind::General, 0}, Name, Value, Write);
    };
    for (const std::u16string_view Name : {u"Performer", u"Own field"})
    {
        Name_Set(Name, u"A", Field_Write::Append);
        Name_Set(Name, u"B\r\nC\n", Field_Write::Append);
        Name_Set(Name, u"", Field_Write::Append);
        EXPECT_EQ(Named(Name), "A / B / C");
        Name_Set(Name, u"D", Replace);
        EXPECT_EQ(Named(Name), "D");
    }
    EXPECT_EQ(Parser.Text(0, General_Count), "268");
    Parser.Stream_Field_Flags_Set({Stream_Kind::General, 0}, u"Own field", u"N NT");
    EXPECT_EQ(Parser.Stream_Field_Query(Stream_Kind::General, 0, 267, Field_Info::Flags), u"N NT");
    Name_Set(u"Own field", u"", Replace);
    EXPECT_EQ(Parser.Text(0, General_Count), "267");

    // A reference into the stream is a value like any other.
    Parser.Stream_Field_Set(General_EPG_Positions_End, Parser.Stream_Field_Get(General_Performer));
    EXPECT_EQ(Parser.Text(0, General_EPG_Positions_End), "D");
}

TEST(Streams, Tags_Fill_What_The_Library_Does_Not_Tell)
{
    const struct
    {
        Stream_Kind Kind;
        std::vector<std::u16string_view> Free;
        std::vector<std::u16string_view> Taken;
    } Cases[] = {
        {Stream_Kind::General,
            {u"Title", u"Performer", u"Recorded_Date", u"Archival_Location", u"Comment", u"Camera_Operator",
                u"Language", u"Source", u"DURATION", u"Standard"},
            {u"", u"CompleteName", u"FileSize", u"Format", u"Duration", u"File_Modified_Date", u"Read_Failure",
                u"FrameCount_Speed", u"Errors_Stats_Begin ", u"Reel : 7\nComplete name"}},
        {Stream_Kind::Video, {u"Reel", u"Camera_Operator"},
            {u"CompleteName", u"Width", u"Title", u"Read_Failure", u"FrameCount_Speed", u"Errors_Stats_End_05",
                u"Source_Info"}},
        {Stream_Kind::Menu, {u"00:00:00.000"}, {u"Format", u"ServiceName", u"FrameCount_Speed"}},
    };
    for (const auto& [Kind, Free, Taken] : Cases)
    {
        Parser Parser;
        Parser.Stream_Tag_Set({Stream_Kind::Video, 0}, u"Too early", u"x");
        if (Kind != Stream_Kind::General)
            Parser.Stream_Create(Kind);
        const auto Before = Parser.Report(Kind, 0);
        for (const auto Name : Taken)
            Parser.Stream_Tag_Set({Kind, 0}, Name, u"x", Replace);
        EXPECT_EQ(Parser.Report(Kind, 0), Before);
        for (const auto Name : Free)
        {
            Parser.Stream_Tag_Set({Kind, 0}, Name, u"x");
            EXPECT_EQ(Parser.Stream_Field_Get_Named({Kind, 0}, Name), u"x") << Text_String(Name).Utf8_Encode();
        }
    }
}

TEST(Streams, Fields_Wait_For_Their_Stream)
{
    Parser Parser;
    Parser.Stream_Field_Set(Audio_Format, u"PCM");
    Parser.Stream_Field_Set(Audio_Title, u"another row in a menu");
    Parser.Stream_Field_Set_Named({Stream_Kind::None, Stream_None}, u"4000000000", u"a name, not a row");
    Parser.Stream_Create(Stream_Kind::Menu);
    Parser.Stream_Create(Stream_Kind::Menu);
    EXPECT_EQ(Parser.Report(Stream_Kind::Menu, 0),
        "Count=66\nStreamCount=2\nStreamKind=Menu\nStreamKind/String=Menu\nStreamKindID=0\nStreamKindPos=1\n"
        "Format=PCM\nFormat_Commercial=PCM\nTitle=another row in a menu\n4000000000=a name, not a row\n");
    EXPECT_EQ(Parser.Text(1, Menu_Format), "");
}

TEST(Streams, Fields_Without_A_Position_Go_To_The_Last_Stream_Of_Their_Kind)
{
    Parser Parser;
    for (const auto Kind : {Stream_Kind::Video, Stream_Kind::Video, Stream_Kind::Audio, Stream_Kind::Audio})
        Parser.Stream_Create(Kind);
    Parser.Stream_Field_Set(Video_Title, u"picture");
    Parser.Stream_Field_Set(Audio_Title, u"sound");
    EXPECT_EQ(Parser.Text(1, Video_Title) + Parser.Text(1, Audio_Title), "picturesound");
}

TEST(Streams, Fields_Of_A_Refused_Stream_Go_To_No_Other)
{
    Parser Parser;
    auto Last = Parser.Stream_Create(Stream_Kind::Video);
    while (const auto Next = Parser.Stream_Create(Stream_Kind::Video))
        Last = Next;
    Parser.Stream_Field_Set(Video_Title, u"refused");
    Parser.Stream_Create(Stream_Kind::Audio);
    EXPECT_EQ(Parser.Text(Last.Pos, Video_Title) + Parser.Text(0, Audio_Title), "");
}

TEST(Streams, Nothing_Is_Stored_Without_Acceptance)
{
    Parser Parser;
    Parser.Parse_Reject();
    Parser.Stream_Field_Set(0, General_Format, u"DV");
    Parser.Stream_Field_Erase(0, General_Format);
    EXPECT_FALSE(Parser.Stream_Create(Stream_Kind::Video));
    EXPECT_EQ(Parser.Text(0, General_Format), "");
    EXPECT_EQ(Parser.Stream_Count_Query(Stream_Kind::General), 0u);
}

TEST(Streams, General_Names_The_Input)
{
    Parser File(7, u"/a.b/c/Tape 1.DV");
    EXPECT_EQ(File.Text(0, General_FolderName) + "|" + File.Text(0, General_FileName) + "|" +
                  File.Text(0, General_FileExtension) + "|" + File.Text(0, General_FileSize),
        "/a.b/c|Tape 1|dv|7");
    const std::pair<const char16_t*, const char*> Addresses[] = {
        {u"ftp://user:secret@host/a.dv", "ftp://user@host/a.dv"},
        {u"http://host:80/a.dv", "http://host:80/a.dv"},
    };
    for (const auto& [Address, Shown] : Addresses)
    {
        Parser Remote(File__Base::Unknown, Address);
        EXPECT_EQ(Remote.Text(0, General_CompleteName), Shown);
        EXPECT_EQ(Remote.Text(0, General_FileName) + Remote.Text(0, General_FileSize), "");
    }
}

TEST(Streams, A_Track_Is_Merged_Into_Its_Container)
{
    Parser Track(File__Base::Unknown, {}, true);
    Track.Stream_Create(Stream_Kind::Video);
    Track.Stream_Field_Set(Video_Format, u"DV");
    Track.Stream_Field_Set(Video_Width, 720);
    Track.Stream_Field_Set(Video_Height, 576);
    Track.Stream_Field_Set(Video_DisplayAspectRatio, u"1.333");
    Track.Stream_Field_Set_Named({Stream_Kind::Video, 0}, u"Errors", u"none");
    Track.Stream_Field_Flags_Set({Stream_Kind::Video, 0}, u"Errors", u"N NT");
    EXPECT_EQ(Track.Text(0, Video_PixelAspectRatio), "1.067");
    EXPECT_EQ(Track.Text(0, Video_Width_String) + Track.Text(0, Video_DisplayAspectRatio_String), "");

    Parser Container;
    Container.Stream_Create(Stream_Kind::Video);
    Container.Stream_Field_Set(Video_DisplayAspectRatio, u"1.334"); // by pixels of 1.067
    Container.Stream_Field_Set(Video_Width, 720);
    Container.Stream_Field_Set(Video_Height, 608);
    Container.Stream_Field_Set_Named({Stream_Kind::Video, 0}, u"Reel", u"7");
    EXPECT_FALSE(Container.Subparser_Stream_Merge(nullptr, {Stream_Kind::Video, 0}));
    EXPECT_FALSE(Container.Subparser_Stream_Merge(&Track, {Stream_Kind::Video, Stream_None}));
    EXPECT_FALSE(Container.Subparser_Stream_Merge(&Track, {Stream_Kind::Video, 0}, 1));
    EXPECT_TRUE(Container.Subparser_Stream_Merge(&Track, {Stream_Kind::Video, 0}));
    EXPECT_EQ(Container.Report(Stream_Kind::Video, 0), R"(Count=175
StreamCount=1
StreamKind=Video
StreamKind/String=Video
StreamKindID=0
Format=DV
Format_Commercial=DV
InternetMediaType=video/DV
Width=720
Width/String=720 pixels
Height=608
Height/String=608 pixels
Height_Original=576
Height_Original/String=576 pixels
PixelAspectRatio=1.067
DisplayAspectRatio=1.333
DisplayAspectRatio/String=4:3
Reel=7
Errors=none
)");
    EXPECT_EQ(Container.Stream_Field_Query(Stream_Kind::Video, 0, 174, Field_Info::Flags), u"N NT");
    EXPECT_EQ(Track.Report(Stream_Kind::Video, 0),
        "Count=173\nStreamCount=1\nStreamKind=Video\nStreamKind/String=Video\nStreamKindID=0\n");

    // Without replacing, what is there stays, and extra fields are told apart by name, not by row.
    Track.Stream_Field_Set(Video_Format, u"AVC");
    Track.Stream_Field_Set(Video_Title, u"New");
    Track.Stream_Field_Set_Named({Stream_Kind::Video, 0}, u"Tape", u"8");
    Track.Stream_Field_Set_Named({Stream_Kind::Video, 0}, u"Reel", u"9");
    EXPECT_TRUE(Container.Subparser_Stream_Merge(&Track, {Stream_Kind::Video, 0}, 0, Field_Write::Append));
    EXPECT_EQ(Container.Text(0, Video_Format) + Container.Text(0, Video_Title), "DVNew");
    EXPECT_EQ(Container.Stream_Field_Get_Named({Stream_Kind::Video, 0}, u"Tape"), u"8");
    EXPECT_EQ(Container.Stream_Field_Get_Named({Stream_Kind::Video, 0}, u"Reel"), u"7");

    Track.Stream_Field_Set(Video_Width, 720);
    Container.Stream_Create(Stream_Kind::Video);
    Container.Stream_Field_Set(Video_Width, 0);
    EXPECT_TRUE(Container.Subparser_Stream_Merge(&Track, {Stream_Kind::Video, 1}));
    EXPECT_EQ(Container.Text(1, Video_Width) + "|" + Container.Text(1, Video_Width_Original), "720|");

    Parser Tracks(File__Base::Unknown, {}, true);
    for (const auto* Format : {u"PCM", u"AC-3"})
    {
        Tracks.Stream_Create(Stream_Kind::Audio);
        Tracks.Stream_Field_Set(Audio_Format, Format);
    }
    const auto Last = Container.Subparser_Streams_Merge(&Tracks);
    EXPECT_TRUE(Last.Kind == Stream_Kind::Audio && Last.Pos == 1);
    EXPECT_EQ(Container.Text(0, General_Audio_Format_List), "PCM / AC-3");
}

TEST(Streams, Another_Analysis_Is_Imported)
{
    Parser Other(5, u"/b.dv");
    Other.Stream_Field_Set(General_Title, u"Reel 7");
    Other.Stream_Create(Stream_Kind::Audio);
    Other.Stream_Field_Set(Audio_Format, u"PCM");
    Other.Stream_Create(Stream_Kind::Audio);
    Other.Stream_Field_Set_Named({Stream_Kind::Audio, 1}, u"Own field", u"1");
    Parser_Analysis Analysis(Other);

    Parser Parser(9, u"/a.xml");
    EXPECT_EQ(Parser.Stream_Import_All(Analysis), 3u);
    EXPECT_EQ(Parser.Text(0, General_CompleteName) + Parser.Text(0, General_FileSize), "/a.xml9");
    EXPECT_EQ(Parser.Text(0, General_Title), "Reel 7");
    EXPECT_EQ(Parser.Text(0, General_Audio_Format_List), "PCM / ");
    EXPECT_EQ(Parser.Stream_Field_Get_Named({Stream_Kind::Audio, 1}, u"Own field"), u"1");

    Parser.Stream_Create(Stream_Kind::Audio);
    Parser.Stream_Import_One(Analysis, {Stream_Kind::Audio, 2});
    EXPECT_EQ(Parser.Text(2, Audio_Format) + Parser.Text(2, Audio_StreamKindPos), "PCM3");
}

TEST(Streams, Finishing_Leaves_No_Lists_Of_Nothing)
{
    Parser Parser;
    for (int Stream = 0; Stream < 3; ++Stream)
        Parser.Stream_Create(Stream_Kind::Audio);
    Parser.Stream_Field_Set(1, Audio_Format, u"PCM");
    Parser.Parse_Finish();
    EXPECT_EQ(Parser.Text(0, General_Audio_Format_List), " / PCM / ");
    EXPECT_EQ(Parser.Text(0, General_Audio_Language_List), "");
}

TEST(Streams, Finishing_Completes_What_Is_Missing)
{
    Parser Parser(1'000'000'000);
    Parser.Stream_Field_Set(General_Format, u"AVI");
    Parser.Stream_Field_Set(General_Title, u"Reel 7");
    Parser.Stream_Field_Set(General_Genre, u"17");
    Parser.Stream_Create(Stream_Kind::Video);
    Parser.Stream_Field_Set(Video_Format, u"DV");
    Parser.Stream_Field_Set(Video_Width, 720);
    Parser.Stream_Field_Set(Video_Height, 576);
    Parser.Stream_Field_Set(Video_FrameRate, 25.0);
    Parser.Stream_Field_Set(Video_FrameCount, 6944);
    Parser.Stream_Create(Stream_Kind::Audio);
    Parser.Stream_Field_Set(Audio_Format, u"PCM");
    Parser.Stream_Field_Set(Audio_Codec, u"PCM");
    Parser.Stream_Field_Set(Audio_SamplingRate, 48'000);
    Parser.Stream_Field_Set(Audio_BitRate, 1'536'000);
    Parser.Stream_Create(Stream_Kind::Menu);
    Parser.Stream_Field_Set(Menu_ID, u"4096 (0x1000)");
    Parser.Parse_Finish();
    EXPECT_EQ(Parser.Report(Stream_Kind::General, 0), R"(Count=267
StreamCount=1
StreamKind=General
StreamKind/String=General
StreamKindID=0
VideoCount=1
AudioCount=1
MenuCount=1
Video_Format_List=DV
Video_Format_WithHint_List=DV
Audio_Format_List=PCM
Audio_Format_WithHint_List=PCM
Audio_Codec_List=PCM
Format=AVI
Format/String=AVI
Format/Info=Audio Video Interleave
Format/Extensions=avi
Format_Commercial=AVI
InternetMediaType=video/vnd.avi
Codec=AVI
Codec/String=AVI
Codec/Info=Audio Video Interleave
Codec/Extensions=avi
FileSize=1000000000
FileSize/String=954 MiB
FileSize/String1=954 MiB
FileSize/String2=954 MiB
FileSize/String3=954 MiB
FileSize/String4=953.7 MiB
Duration=277760
Duration/String=4mn 37s
Duration/String1=4mn 37s 760ms
Duration/String2=4mn 37s
Duration/String3=00:04:37.760
OverallBitRate=28801843
OverallBitRate/String=28.8 Mbps
StreamSize=39907630
StreamSize/String=38.1 MiB (4%)
StreamSize/String1=38 MiB
StreamSize/String2=38 MiB
StreamSize/String3=38.1 MiB
StreamSize/String4=38.06 MiB
StreamSize/String5=38.1 MiB (4%)
StreamSize_Proportion=0.03991
Title=Reel 7
Movie=Reel 7
Genre=Rock
)");
    EXPECT_EQ(Parser.Report(Stream_Kind::Video, 0), R"(Count=173
StreamCount=1
StreamKind=Video
StreamKind/String=Video
StreamKindID=0
Format=DV
Format_Commercial=DV
InternetMediaType=video/DV
Duration=277760
Duration/String=4mn 37s
Duration/String1=4mn 37s 760ms
Duration/String2=4mn 37s
Duration/String3=00:04:37.760
BitRate=26116430
BitRate/String=26.1 Mbps
Width=720
Width/String=720 pixels
Height=576
Height/String=576 pixels
PixelAspectRatio=1.000
DisplayAspectRatio=1.250
DisplayAspectRatio/String=5:4
FrameRate=25.000
FrameRate/String=25.000 fps
FrameCount=6944
Standard=PAL
Bits-(Pixel*Frame)=2.519
StreamSize=906762450
StreamSize/String=865 MiB (91%)
StreamSize/String1=865 MiB
StreamSize/String2=865 MiB
StreamSize/String3=865 MiB
StreamSize/String4=864.8 MiB
StreamSize/String5=865 MiB (91%)
StreamSize_Proportion=0.90676
)");
    EXPECT_EQ(Parser.Report(Stream_Kind::Audio, 0), R"(Count=138
StreamCount=1
StreamKind=Audio
StreamKind/String=Audio
StreamKindID=0
Format=PCM
Format_Commercial=PCM
Codec=PCM
Codec/String=PCM
Duration=277760
Duration/String=4mn 37s
Duration/String1=4mn 37s 760ms
Duration/String2=4mn 37s
Duration/String3=00:04:37.760
BitRate=1536000
BitRate/String=1 536 Kbps
SamplingRate=48000
SamplingRate/String=48.0 KHz
SamplingCount=13332480
StreamSize=53329920
StreamSize/String=50.9 MiB (5%)
StreamSize/String1=51 MiB
StreamSize/String2=51 MiB
StreamSize/String3=50.9 MiB
StreamSize/String4=50.86 MiB
StreamSize/String5=50.9 MiB (5%)
StreamSize_Proportion=0.05333
)");
}

/// Silence, or a still picture, takes much less than the rate that its encoder aims at.
TEST(Streams, A_Nominal_Rate_Makes_No_Stream_Larger_Than_Its_File)
{
    for (const auto Kind : {Stream_Kind::Video, Stream_Kind::Audio})
        for (const auto& [File_Size, Stream_Size] : {std::pair(10'000, ""), std::pair(20'000, "16000")})
        {
            const auto Field = [Kind](Generic_Field Which) { return File__Analyze::Generic_Field_Index(Kind, Which); };
            Parser Parser(File_Size);
            Parser.Stream_Create(Kind);
            Parser.Stream_Field_Set(Field(Generic_Field::BitRate_Mode), u"VBR");
            Parser.Stream_Field_Set(Field(Generic_Field::BitRate), 128'000);
            Parser.Stream_Field_Set(Field(Generic_Field::Duration), 1000);
            Parser.Parse_Finish();
            EXPECT_EQ(Parser.Text(0, Field(Generic_Field::StreamSize)), Stream_Size);
        }
}

/// The file has a megabit for each of its hundred seconds.
TEST(Streams, A_Short_Track_Takes_No_More_Of_The_File_Than_It_Lasts)
{
    for (const auto& [Video_Length, Audio_Length, Bit_Rate] :
        {std::tuple(99'000, 99'000, "881100"), {50'000, 100'000, "1762200"}, {100'000, 50'000, "930600"}})
    {
        Parser Parser(12'500'000);
        Parser.Stream_Field_Set(General_Format, u"Matroska");
        Parser.Stream_Field_Set(General_Duration, 100'000);
        Parser.Stream_Create(Stream_Kind::Video);
        Parser.Stream_Field_Set(Video_Duration, Video_Length);
        Parser.Stream_Create(Stream_Kind::Audio);
        Parser.Stream_Field_Set(Audio_Duration, Audio_Length);
        Parser.Stream_Field_Set(Audio_BitRate, 99'000);
        Parser.Parse_Finish();
        EXPECT_EQ(Parser.Text(0, Video_BitRate), Bit_Rate);
    }
}

TEST(Streams, Genres_Are_Named_By_Number)
{
    const std::pair<const char16_t*, const char*> Cases[] = {
        {u"17", "Rock"}, {u"5", "Funk"}, {u"Rock", "Rock"}, {u"80s", "80s"}, {u"1a", "Genre_01a"}};
    for (const auto& [Given, Kept] : Cases)
    {
        Parser Parser;
        Parser.Stream_Field_Set(General_Genre, Given);
        Parser.Parse_Finish();
        EXPECT_EQ(Parser.Text(0, General_Genre), Kept);
    }
}
