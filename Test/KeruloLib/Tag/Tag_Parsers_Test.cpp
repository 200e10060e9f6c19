/*
 * Feeds the tag parsers one at a time with tags built byte by byte. The builders write headers,
 * frames and comment blocks, Feed_Every_Way returns the report as lines of text, and Tag_Fields
 * strips the lines that do not come from the tag. What is left is mostly compared as a whole, so a
 * surplus field, a missing one or another order fails the test. An empty expected text means that
 * the parser has to drop the data.
 */
#include "KeruloLib/Framework/Feed_Help.h"
#include "KeruloLib/Tag/File_ApeTag.h"
#include "KeruloLib/Tag/File_Id3.h"
#include "KeruloLib/Tag/File_Id3v2.h"
#include "KeruloLib/Tag/File_Lyrics3.h"
#include "KeruloLib/Tag/File_VorbisCom.h"

#include <algorithm>

namespace
{
using namespace std::string_literals;

/// What the tag said: without the fields that describe the streams, and those that the finishing step derives.
std::string Tag_Fields(const std::string& Found)
{
    // A mark is looked for anywhere in the line, also in the value, so test data must not contain
    // one. "/String" removes a derived line, while "Track/Position" stays.
    constexpr std::string_view Others[] = {" Count=", " StreamCount=", " StreamKind", " FileSize", "/String", "_List",
        "Count=1\n", " Title=", " StreamSize", " Codec", " Chapters_Pos"};
    std::string Fields;
    for (size_t Begin = 0; Begin < Found.size();)
    {
        const auto End = Found.find('\n', Begin) + 1;
        const auto Line = Found.substr(Begin, End - Begin);
        if (std::ranges::none_of(Others, [&](auto Mark) { return Line.find(Mark) != std::string::npos; }))
            Fields += Line;
        Begin = End;
    }
    return Fields;
}

// Puts seven bits into a byte, highest first, and leaves the top bit clear: 257 is 2 * 128 + 1 and
// becomes 00 00 02 01.
std::string Size7(size_t Size)
{
    return {static_cast<char>(Size >> 21 & 0x7F), static_cast<char>(Size >> 14 & 0x7F),
        static_cast<char>(Size >> 7 & 0x7F), static_cast<char>(Size & 0x7F)};
}

std::string Id3v2_Tag(int Version, const std::string& Frames, int Flags = 0)
{
    return "ID3"s + static_cast<char>(Version) + '\0' + static_cast<char>(Flags) + Size7(Frames.size()) + Frames;
}

std::string Frame(int Version, const std::string& Name, const std::string& Data, int Flags = 0)
{
    // Version 2 has three bytes of size and no flags, so Flags has no effect there. Data of 257
    // bytes gets the size 00 00 01 01 in version 3 and 00 00 02 01 in version 4.
    if (Version == 2)
        return Name + Bytes_BE(Data.size(), 3) + Data;
    return Name + (Version == 4 ? Size7(Data.size()) : Bytes_BE(Data.size(), 4)) + Bytes_BE(Flags, 2) + Data;
}

struct Tag_Case
{
    std::string Name;
    std::string Data;
    std::string Found;
};

/// Each frame in a tag of its own, of version 3 or as its name says of version 2.
void Frames_Check(const std::vector<Tag_Case>& Cases)
{
    for (const auto& [Name, Data, Found] : Cases)
    {
        // The length of the name decides, not its letters: "TP1\0" has four bytes and goes into a
        // tag of version 3, zero included.
        const auto Version = Name.size() == 3 ? 2 : 3;
        EXPECT_EQ(Tag_Fields(Feed_Every_Way<File_Id3v2>(Id3v2_Tag(Version, Frame(Version, Name, Data)))), Found)
            << Name;
    }
}
}

TEST(File_Id3v2, Reads_Texts_In_Every_Encoding)
{
    // The first byte of a text frame chooses the encoding: 0 is Latin-1, 1 UTF-16 with a byte
    // order mark, 2 UTF-16 big endian and 3 UTF-8, while 7 gives no field. The link in WOAR has no
    // such byte. The s suffix keeps zeros that would otherwise end the literal, and an octal
    // escape takes at most three digits, so "\0003/12" is a zero followed by "3/12". Text of
    // version 3 stops at its first zero, which drops "Second".
    Frames_Check({
        {"TIT2", "\0Title\0Second"s, "General 0 Track=Title\n"},
        {"TIT2", "\0M\xFCller"s, "General 0 Track=M\u00FCller\n"},
        {"TIT2", "\1\xFF\xFE\x41\0"s, "General 0 Track=A\n"},
        {"TIT2", "\1\xFE\xFF\0\x41"s, "General 0 Track=A\n"},
        {"TIT2", "\2\0\x41"s, "General 0 Track=A\n"},
        {"TIT2", "\3M\u00FCller"s, "General 0 Track=M\u00FCller\n"},
        {"TIT2", "\7Title"s, ""},
        {"TIT2", "", ""},
        {"TP1", "\0Singer"s, "General 0 Performer=Singer\n"},
        {"TP1\0"s, "\0Singer"s, "General 0 Performer=Singer\n"}, // by iTunes
        {"TENC", "\0Me"s, "General 0 EncodedBy=Me\n"},
        {"TMT", "\0Disc"s, "General 0 Media type=Disc\n"},
        {"TMED", "\0CD"s, "General 0 Media Type=CD\n"},
        {"WOAR", "http://a", "General 0 Performer/Url=http://a\n"},
        {"MCDI", "\1\2\3", "General 0 MCDI=Yes\n"},
        {"TRCK", "\0003/12"s, "General 0 Track/Position=3\nGeneral 0 Track/Position_Total=12\n"},
        {"TPOS", "\0001/2"s, "General 0 Part/Position=1\nGeneral 0 Part/Position_Total=2\n"},
        {"TCON", "\0(0)"s, "General 0 Genre=Blues\n"},
        {"TCON", "\000255"s, ""},
        {"TDRC", "\0002004-11-25T12:30"s, "General 0 Recorded_Date=UTC 2004-11-25 12:30\n"},
        {"TDRC", "\0002004-11"s, "General 0 Recorded_Date=2004-11\n"},
    });
}

// The description in front of the value decides where the value goes. Known ones lead to a field
// of their own, some are dropped, and a free one such as "Mine" becomes the name of the field.
// COMM, USLT and SYLT have three letters of language before it, so a frame that ends within them
// gives nothing.
TEST(File_Id3v2, Reads_Frames_With_A_Description)
{
    // In RGAD the bytes 3F 00 00 00 are the float 0.5, the peak. Two values of 16 bits follow:
    // three bits of kind, three of origin, a sign and nine bits of tenths. 0x2623 is kind 1, the
    // track, with the sign set and 35, so -3.5; 0x4010 is kind 2, the album, with 16, so 1.6. The
    // added_timestamp counts steps of 100 nanoseconds from the year 1601.
    Frames_Check({
        {"COMM", "\0eng\0Nice"s, "General 0 Comment=Nice\n"},
        {"COMM", "\1eng\xFF\xFE\0\0\xFF\xFEN\0"s, "General 0 Comment=N\n"},
        {"COMM", "\0engMusicMatch_Tempo\0Slow"s, ""},
        {"COMM", "\0engMusicMatch_Mood\0Calm"s, "General 0 Mood=Calm\n"},
        {"COMM", "\0en"s, ""},
        {"TXXX", "\0DISCTOTAL\0002"s, "General 0 Part/Position_Total=2\n"},
        {"TXXX", "\0replaygain_track_gain\0-6.5 dB"s, "Audio 0 ReplayGain_Gain=-6.50\n"},
        {"TXXX", "\0added_timestamp\000128000000000000000"s, "General 0 Added_Date=UTC 2006-08-14 03:33:20.000\n"},
        {"TXXX", "\0ID\0007"s, ""},
        {"TXXX", "\0Mine\0x"s, "General 0 Mine=x\n"},
        {"TXXX", "\0CT_GAPLESS_DATA\0x"s, ""},
        {"WXXX", "\3caf\u00E9\0http://a"s, "General 0 caf\u00E9=http://a\n"},
        {"USLT", "\0engVerse\0La la"s, "General 0 Lyrics=Verse: La la\n"},
        {"SYLT", "\0eng\2\1Words\0\0\0\0\1"s, "General 0 Lyrics=Words\n"},
        {"RGAD", "\x3F\0\0\0\x26\x23\x40\x10"s,
            "General 0 Album_ReplayGain_Gain=1.6\nAudio 0 ReplayGain_Gain=-3.5\nAudio 0 ReplayGain_Peak=0.500000\n"},
    });
}

TEST(File_Id3v2, Reads_Pictures)
{
    // "UE5H" is "PNG" in Base64, the bytes behind the description. The Mime line is passed in
    // because the format "GIF" of version 2 is expected to give none while the picture is still
    // kept.
    const auto Cover = [](const std::string& Mime) {
        return "General 0 Cover=Yes\nGeneral 0 Cover_Description=d\nGeneral 0 Cover_Type=Cover (front)\n" + Mime +
               "General 0 Cover_Data=UE5H\n";
    };
    // The description must end in a zero as wide as its characters, so the UTF-16 case has two
    // zero bytes there, though its Mime type still ends in one. Without that end not even Cover
    // may appear.
    Frames_Check({
        {"APIC", "\0image/png\0\3d\0PNG"s, Cover("General 0 Cover_Mime=image/png\n")},
        {"APIC", "\1image/png\0\3\xFF\xFE\x64\0\0\0PNG"s, Cover("General 0 Cover_Mime=image/png\n")},
        {"PIC", "\0PNG\3d\0PNG"s, Cover("General 0 Cover_Mime=image/png\n")},
        {"PIC\0"s, "\0PNG\3d\0PNG"s, Cover("General 0 Cover_Mime=image/png\n")},
        {"PIC", "\0GIF\3d\0PNG"s, Cover("")},
        {"APIC", "\0image/png\0\3 no end"s, ""},
        {"APIC", "\0image/png"s, ""},
    });
}

TEST(File_Id3v2, Undoes_Unsynchronisation)
{
    // Version 3 counts the clean bytes, version 4 those that are there.
    const auto Next = [](int Version) { return Frame(Version, "TALB", "\0Album"s); };
    const auto Clean = Frame(3, "TIT2", "\1\xFF\xFE\xFF\0"s) + Next(3);
    auto Escaped = Clean;
    // FF 00 becomes FF 00 00, yet the frame still says 5 bytes where 6 are stored. A parser that
    // stepped by stored bytes would miss the album frame behind it.
    Escaped.insert(Escaped.find("\xFF\0"s) + 1, 1, '\0');
    const auto Found = "General 0 Album=Album\nGeneral 0 Track=\u00FF\n";
    EXPECT_EQ(Tag_Fields(Feed_Every_Way<File_Id3v2>(Id3v2_Tag(3, Escaped, 0x80))), Found);
    // Here the frame size of 6 includes the added zero, and the frame flag 2 marks the data as
    // escaped.
    EXPECT_EQ(Tag_Fields(
                  Feed_Every_Way<File_Id3v2>(Id3v2_Tag(4, Frame(4, "TIT2", "\1\xFF\xFE\xFF\0\0"s, 2) + Next(4), 0x80))),
        Found);
    // Flags of 3 also announce the clean length, the four bytes that say 5 ahead of the text. The
    // tag flags are 0, so those of the frame have to be enough.
    EXPECT_EQ(Tag_Fields(Feed_Every_Way<File_Id3v2>(
                  Id3v2_Tag(4, Frame(4, "TIT2", "\0\0\0\5\1\xFF\xFE\xFF\0\0"s, 3) + Next(4)))),
        Found);
}

TEST(File_Id3v2, Joins_The_Values_Of_Version_4)
{
    // A zero separates the values of a text frame in version 4. In UTF-16 a later value may repeat
    // the byte order mark or go without it. Genres are translated one by one: 17 is Rock, (4) is
    // Disco, "Own" stays and 255 is left out. A comment is not split, so its "rest" is lost.
    const Tag_Case Cases[] = {
        {"TPE1", "\3Bo\0Al\0"s, "General 0 Performer=Bo / Al\n"},
        {"TPE1", "\1\xFF\xFE\x41\0\0\0\xFF\xFE\x42\0"s, "General 0 Performer=A / B\n"},
        {"TPE1", "\1\xFE\xFF\0\x41\0\0\0\x42"s, "General 0 Performer=A / B\n"},
        {"TCON", "\00017\0(4)\0Own\000255"s, "General 0 Genre=Rock / Disco / Own\n"},
        {"TDRC", "\0002004-11-25\0002005"s, "General 0 Recorded_Date=UTC 2004-11-25 / 2005\n"},
        {"TXXX", "\3Mine\0x\0y"s, "General 0 Mine=x / y\n"},
        {"COMM", "\3eng\0Nice\0rest"s, "General 0 Comment=Nice\n"},
    };
    for (const auto& [Name, Data, Found] : Cases)
        EXPECT_EQ(Tag_Fields(Feed_Every_Way<File_Id3v2>(Id3v2_Tag(4, Frame(4, Name, Data)))), Found) << Name;
}

/// Old versions of iTunes wrote those of version 3 into tags of version 4.
TEST(File_Id3v2, Tells_Plain_Sizes)
{
    const auto Album = "\0Album"s;
    const std::string Padding(300, '\0');
    // Sizes that read as 128 and as 129 when they are taken for the other kind.
    for (const size_t Size : {256, 257, 5000})
        for (const int Version : {3, 4})
        {
            // PRIV gives no field, so finding an album behind it depends on the right step over
            // it. A size of 256 is 00 00 01 00 in version 3 and 00 00 02 00 in version 4; read the
            // wrong way these are 128 and 512. 5000 in version 3 ends in 88, whose top bit cannot
            // occur in the other form.
            const auto Private = Frame(Version, "PRIV", std::string(Size, 'p'));
            // Six bytes of data have the same size in both forms, so this frame gives no hint
            // about the kind.
            const auto Next = Frame(Version, "TALB", Album);
            for (const auto& Frames :
                {Private + Next, Private + Next + Padding, Next + Private, Next + Private + Padding + Next})
                EXPECT_EQ(Tag_Fields(Feed_Every_Way<File_Id3v2>(Id3v2_Tag(4, Frames))), "General 0 Album=Album\n")
                    << Size << " of version " << Version;
        }
}

TEST(File_Id3v2, Finds_The_Frames_Of_Any_Tag)
{
    const auto Title = Frame(3, "TIT2", "\0Title"s);
    const auto Expected = "General 0 Track=Title\n"s;
    // The size of an extended header leaves out its own four bytes in version 3 and counts them in
    // version 4, so a 6 is followed by six more bytes in the one and two in the other. After a
    // size of 0 the frames begin at once. A frame that claims 99999 bytes is read as far as the
    // tag goes. TDAT has the day before the month, so 2511 completes 2004 to 2004-11-25, and TDRC
    // replaces TYER.
    const std::pair<std::string, std::string> Cases[] = {
        {Id3v2_Tag(3, Bytes_BE(6, 4) + "\0\0\0\0\0\0"s + Title, 0x40), Expected},
        {Id3v2_Tag(4, Size7(6) + "\1\0"s + Title, 0x40), Expected},
        {Id3v2_Tag(4, Size7(0) + Title, 0x40), Expected},
        {Id3v2_Tag(3, Frame(3, "PRIV", "private") + Title + std::string(2000, '\0')), Expected},
        {Id3v2_Tag(3, Title) + "TALB" + std::string(20, '\1'), Expected}, // no longer the tag
        {Id3v2_Tag(3, Title + "TALB" + Bytes_BE(99999, 4) + "\0\0\0Cut"s), "General 0 Album=Cut\n" + Expected},
        {Id3v2_Tag(3, Frame(3, "TYER", "\0002004"s) + Frame(3, "TDAT", "\0002511"s) + Frame(3, "TIME", "\0001230"s)),
            "General 0 Recorded_Date=2004-11-25 12:30\n"},
        {Id3v2_Tag(3, Frame(3, "TYER", "\0002004"s) + Frame(3, "TDRC", "\0002005"s)), "General 0 Recorded_Date=2005\n"},
        {Id3v2_Tag(3, Frame(3, "TPE1", "\0A"s) + Frame(3, "TPE1", "\0B"s)), "General 0 Performer=A / B\n"},
        {Id3v2_Tag(5, Title), ""},
    };
    for (const auto& [Tag, Found] : Cases)
        EXPECT_EQ(Tag_Fields(Feed_Every_Way<File_Id3v2>(Tag)), Found);
}

TEST(File_Id3, Reads_The_Fields_Of_Fixed_Size)
{
    const auto Field = [](std::string Text, size_t Size) {
        Text.resize(Size);
        return Text;
    };
    const auto Tag = [&](const std::string& Comment, char Genre) {
        // The parts must add up to 128 bytes: 3 + 30 + 30 + 30 + 4 + 30 + 1.
        return "TAG" + Field("Title  ", 30) + Field("Artist", 30) + Field("Album", 30) + "1999" + Field(Comment, 30) +
               Genre;
    };
    const auto Found = [](const std::string& Comment, const std::string& Position, const std::string& Genre) {
        return "General 0 Album=Album\nGeneral 0 Track=Title\n" + Position + "General 0 Performer=Artist\n" + Genre +
               "General 0 Recorded_Date=1999\nGeneral 0 Comment=" + Comment + "\n";
    };
    // The last but one byte of the comment is zero, which turns the last one into the track number
    // 5. Genre 0 is expected to give no field here, unlike "(0)" in a TCON frame.
    EXPECT_EQ(Tag_Fields(Feed_Every_Way<File_Id3>(Tag(Field("abc", 29) + '\5', 0))),
        Found("abc", "General 0 Track/Position=5\n", ""));
    // With a letter in the last but one place, the 5 remains part of the comment.
    EXPECT_EQ(Tag_Fields(Feed_Every_Way<File_Id3>(Tag(std::string(29, 'c') + '\5', '\xFF'))),
        Found(std::string(29, 'c') + '\5', "", ""));
}

TEST(File_ApeTag, Reads_Items)
{
    const auto Item = [](const std::string& Key, const std::string& Value) {
        // The size counts the value alone, not the key or the zero that ends it.
        return Bytes_LE(Value.size(), 4) + Bytes_LE(0, 4) + Key + '\0' + Value;
    };
    const auto Edge = "APETAGEX" + std::string(24, '\1');
    // The zero in "a\0c" separates two performers, and BAND adds a third. FC is not valid UTF-8
    // here and is read as Latin-1. The cover item is cut at its zero, which leaves the file name,
    // and keys without a field of their own are reported in capitals.
    const auto Items = Item("Album", "M\xFCller") + Item("Artist", "a\0c"s) + Item("BAND", "b") +
                       Item("Track", "3/12") + Item("REPLAYGAIN_TRACK_GAIN", "-3.21 dB") +
                       Item("Cover Art (Front)", "c.jpg\0\xFF\xD8"s) + Item("MyTag", "x");
    const auto Expected = "General 0 Album=M\u00FCller\nGeneral 0 Track/Position=3\nGeneral 0 "
                          "Track/Position_Total=12\nGeneral 0 Performer=a / c / b\n"
                          "General 0 COVER ART (FRONT)=c.jpg\nGeneral 0 MYTAG=x\nAudio 0 ReplayGain_Gain=-3.21\n";
    EXPECT_EQ(Tag_Fields(Feed_Every_Way<File_ApeTag>(Edge + Items + Edge)), Expected);
    EXPECT_EQ(Tag_Fields(Feed_Every_Way<File_ApeTag>(Items + Edge)), Expected);
    // The last item claims more bytes than there are and its key has no end; the fields before it
    // must remain.
    EXPECT_EQ(Tag_Fields(Feed_Every_Way<File_ApeTag>(Items + Bytes_LE(0xFFFFFFFF, 4) + "\0\0\0\0Key without an end"s)),
        Expected);
}

TEST(File_Lyrics3, Reads_Both_Versions)
{
    EXPECT_NE(
        Feed_Every_Way<File_Lyrics3>("LYRICSBEGINLa laLYRICSEND").find("Text 0 Codec=Lyrics3\n"), std::string::npos);
    // 46 is 11 for LYRICSBEGIN, 13 for the EAL field and 11 each for EAR and IND.
    EXPECT_EQ(
        Tag_Fields(Feed_Every_Way<File_Lyrics3v2>("LYRICSBEGINEAL00005AlbumEAR00003BobIND00003110000046LYRICS200")),
        "General 0 Album=Album\nGeneral 0 Performer=Bob\n");
    // A field size of 99999 is cut at the six digits of the tag size, which leaves the five
    // letters of "Album".
    EXPECT_EQ(Tag_Fields(Feed_Every_Way<File_Lyrics3v2>("LYRICSBEGINEAL99999Album000024LYRICS200")),
        "General 0 Album=Album\n");
}

namespace
{
std::string Comments_Block(const std::string& Vendor, const std::vector<std::string>& Comments)
{
    // Lengths take four bytes, lowest first, and no zero ends a string. The byte that closes the
    // block is left to the caller.
    auto Block = Bytes_LE(Vendor.size(), 4) + Vendor + Bytes_LE(Comments.size(), 4);
    for (const auto& Comment : Comments)
        Block += Bytes_LE(Comment.size(), 4) + Comment;
    return Block;
}
}

TEST(File_VorbisCom, Files_Comments)
{
    // A comment splits at its first equals sign, so "a=b" is a value, and one without a sign, a
    // key or a value is dropped. Equal performers are repeated, while three dates shrink to the
    // fullest one. The channel mask needs its 0x: 0x3 gives front left and right, 63 nothing. A
    // chapter name counts once its time is known, so "early" is lost.
    const std::pair<std::vector<std::string>, std::string> Cases[] = {
        {{"artist=A", "ARTIST=A"}, "General 0 Performer=A\n"},
        {{"ARTIST=A", "ARTIST=B", "ARTIST=A"}, "General 0 Performer=A / B / A\n"},
        {{"YEAR=2001", "DATE=2001-05-01", "YEAR=2001-05-01"}, "General 0 Recorded_Date=2001-05-01\n"},
        {{"DISCNUMBER=1/2", "DISC=2"}, "General 0 Part=2\n"},
        {{"ALBUM=M\xFCller"}, "General 0 Album=M\u00FCller\n"},
        {{"ALBUM=a=b", "BUYCDURL=x", "no equals", "=x", "GENRE="}, "General 0 Album=a=b\n"},
        {{"MyKey=x", "Format=CD", "Duration=long"}, "General 0 MyKey=x\n"},
        {{"REPLAYGAIN_TRACK_GAIN=-6.54 dB"}, "Audio 0 ReplayGain_Gain=-6.54\n"},
        {{"LANGUAGE=English [eng]"}, "Audio 0 Language=en\n"},
        {{"ADDED_TIMESTAMP=128000000000000000"}, "General 0 Added_Date=UTC 2006-08-14 03:33:20.000\n"},
        {{"WAVEFORMATEXTENSIBLE_CHANNEL_MASK=0x3"}, "Audio 0 ChannelPositions=Front: L R\n"},
        {{"WAVEFORMATEXTENSIBLE_CHANNEL_MASK=63"}, ""},
        {{"COVERARTTYPE=3", "COVERARTMIME=image/png", "COVERART=AAAA"},
            "General 0 Cover_Type=Cover (front)\nGeneral 0 Cover_Mime=image/png\n"},
        {{"METADATA_BLOCK_PICTURE=AAAAAw==", "METADATA_BLOCK_PICTURE=AAAABA=="}, "General 0 Cover=Yes\n"},
        {{"CHAPTER001NAME=early", "CHAPTER001=00:00:00.000", "CHAPTER001NAME=Intro"}, "Menu 0 00:00:00.000=Intro\n"},
        {{"CHAPTER001=Format", "CHAPTER001NAME=Intro"}, ""},
    };
    for (const auto& [Comments, Found] : Cases)
        EXPECT_EQ(Tag_Fields(Feed_Every_Way<File_VorbisCom>(Comments_Block("", Comments) + '\1')), Found);
}

TEST(File_VorbisCom, Knows_Encoders)
{
    // The version may come from a date, as 1.0 does for 20020717, from the text in brackets or
    // from digits joined by dots, as 3 2 1 becomes 3.2.1. "b5" is expected as "Beta 5", while "b6"
    // stays as written.
    const struct
    {
        std::string Vendor;
        std::string Name;
        std::string Version;
        std::string Date;
    } Cases[] = {
        {"Xiph.Org libVorbis I 20020717", "libVorbis", "1.0", "UTC 2002-07-17"},
        {"Xiph.Org libVorbis I 20200704 (Reducing Environment)", "libVorbis", "(Reducing Environment)",
            "UTC 2020-07-04"},
        {"Xiph.Org libTheora I 20081020 3 2 1", "libTheora", "3.2.1", "UTC 2008-10-20"},
        {"reference libFLAC 1.2.1 20070917", "libFLAC", "1.2.1", "UTC 2007-09-17"},
        {"AO; aoTuV b5 [20061024] (based on Xiph.Org's libVorbis)", "aoTuV", "Beta 5", "UTC 2006-10-24"},
        {"AO; aoTuV b6 [20090301] (based on Xiph.Org's libVorbis)", "aoTuV", "b6", "UTC 2009-03-01"},
    };
    for (const auto& [Vendor, Name, Version, Date] : Cases)
    {
        const auto Found = Feed_Every_Way<File_VorbisCom>(Comments_Block(Vendor, {}));
        // The last entry is the field itself, which keeps the vendor text unchanged.
        for (const auto& Line : {"/Name=" + Name, "/Version=" + Version, "/Date=" + Date, "=" + Vendor})
            EXPECT_NE(Found.find("Audio 0 Encoded_Library" + Line + "\n"), std::string::npos) << Found;
    }
    File_VorbisCom Video;
    // Set before feeding. The same vendor text that names an encoder for audio must leave no such
    // field here.
    Video.Kind_Track = Stream_Kind::Video;
    EXPECT_EQ(
        Feed(Video, Comments_Block("Xiph.Org libVorbis I 20020717", {})).find("Encoded_Library"), std::string::npos);
}
