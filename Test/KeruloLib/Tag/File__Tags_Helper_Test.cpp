/*
 * Drives the tag helper through two small parsers, one that reads a header once and one that has
 * to keep in step with frames. The functions below them build tags as bytes; the tests put these
 * before and after the audio and search the text report of the parse. Both parsers call the helper
 * before they look at their own data, so that tags are taken off first. The reported stream sizes
 * show whether tag bytes were counted as audio.
 */
#include "KeruloLib/Tag/File__Tags_Helper.h"

#include "KeruloLib/Framework/Feed_Help.h"

namespace
{
/// A header of four letters and audio data that nobody reads.
class Header_Host final : public File__Tags_Helper
{
    bool File_Header_Probe() override
    {
        // The helper goes first because the data may begin with a tag, whose "ID3" would otherwise
        // be compared with the four letters and rejected.
        if (!Tag_Parser_Feed() || Span_Left() < 4)
            return false;
        if (Buffer_Peek_Int32BE() != 0x484F5354)
            Parse_Reject();
        return true;
    }
    void File_Header_Read() override
    {
        Buffer_Skip_Bytes(4);
        Parse_Accept();
        Stream_Create(Stream_Kind::Audio);
        Parse_Finish();
    }
};

/// Frames of eight bytes that begin with FF FE. Twenty of them are enough; a file with fewer must end in sync.
class Frame_Host final : public File__Tags_Helper
{
public:
    Frame_Host() { Sync_Required = true; }

private:
    bool Sync_Seek() override
    {
        for (;;)
        {
            bool Found = false;
            if (!Tag_Sync_Check(Found))
                return false;
            if (Found)
                return true;
            // A last single byte stays under the cursor, so an FF at the end of one block can
            // still pair with an FE that comes later.
            if (Buffer_Cursor + 2 > Buffer_Length)
                return false;
            if (Buffer_Data[Buffer_Cursor] == 0xFF && Buffer_Data[Buffer_Cursor + 1] == 0xFE)
                return true;
            ++Buffer_Cursor;
        }
    }
    // The return value says whether there was enough data to decide; the decision itself is left
    // in Sync_Locked.
    bool Sync_Verify() override
    {
        if (!Tag_Parser_Feed() || Buffer_Cursor + 2 > Buffer_Length)
            return false;
        Sync_Locked = Buffer_Data[Buffer_Cursor] == 0xFF && Buffer_Data[Buffer_Cursor + 1] == 0xFE;
        return true;
    }
    void Span_Header_Read() override
    {
        Buffer_Skip_Bytes(2);
        // The 8 includes the two mark bytes skipped above.
        Span_Length_Set(8);
    }
    void Span_Data_Read() override
    {
        if (++Frames < 20)
            return;
        Parse_Accept();
        // Frames after the twentieth come here too, and this check guards the filling and the jump
        // against them. 80 bytes are ten frames.
        if (!Is_Filled())
        {
            Streams_Fill();
            Parse_Jump_From_End(80);
        }
    }
    void Audio_End_Reached() override
    {
        // Five frames do not reach the twenty above, so a short file is accepted here. Without a
        // single frame nothing is accepted and the report stays empty.
        if (Frames)
            Parse_Accept();
    }
    void Audio_Populate() override
    {
        Stream_Create(Stream_Kind::Audio);
        Stream_Field_Set(0, Audio_Format, u"Frames");
    }
    size_t Frames = 0;
};

std::string Id3v2(std::string_view Name, const std::string& Value, size_t Padding = 0)
{
    // The three zeros are two bytes of flags and the encoding, which belongs to the data, hence
    // the size plus one. The tag size below fills two bytes of 7 bits, so frame and padding must
    // stay under 16384: "Singer" with 300 bytes of padding makes 317, written as 2 and 61.
    const auto Frame = std::string(Name) + Bytes_BE(Value.size() + 1, 4) + std::string(3, '\0') + Value;
    const auto Size = Frame.size() + Padding;
    return std::string("ID3\3\0\0\0\0", 8) + static_cast<char>(Size >> 7) + static_cast<char>(Size & 0x7F) + Frame +
           std::string(Padding, '\0');
}

std::string Id3v1(std::string Title)
{
    // Pads with zeros or cuts, since the tag must have 3 + 30 + 94 + 1 = 128 bytes.
    Title.resize(30);
    return "TAG" + Title + std::string(94, '\0') + '\xFF';
}

std::string Ape(const std::string& Key, const std::string& Value, bool Header = true, size_t Filler = 0)
{
    auto Items = Bytes_LE(Value.size(), 4) + Bytes_LE(0, 4) + Key + '\0' + Value;
    if (Filler)
        Items += Bytes_LE(Filler, 4) + Bytes_LE(2, 4) + "Filler" + '\0' + std::string(Filler, '\0');
    // Items is captured by reference, so this must be called after the filler is added. The size
    // counts the items and the footer of 32 bytes, not the header.
    const auto Edge = [&](uint32_t Flags) {
        return "APETAGEX" + Bytes_LE(2000, 4) + Bytes_LE(Items.size() + 32, 4) + Bytes_LE(1, 4) + Bytes_LE(Flags, 4) +
               Bytes_LE(0, 8);
    };
    return Header ? Edge(0xA0000000) + Items + Edge(0x80000000) : Items + Edge(0);
}

std::string Lyrics3v2(const std::string& Field, const std::string& Value)
{
    const auto Digits = [](size_t Number, size_t Count) {
        const auto Text = std::to_string(Number);
        return std::string(Count - Text.size(), '0') + Text;
    };
    const auto Fields = "LYRICSBEGIN" + Field + Digits(Value.size(), 5) + Value;
    // The six digits count from LYRICSBEGIN to the end of the field: "EAL" with "Record" gives 11
    // + 3 + 5 + 6 = 25.
    return Fields + Digits(Fields.size(), 6) + "LYRICS200";
}

std::string Frames(size_t Count)
{
    std::string Bytes;
    while (Count--)
        Bytes += "\xFF\xFE______";
    return Bytes;
}

/// Version 4 may stand at the end, where a footer tells its size.
std::string Id3v2_At_End(const std::string& Title)
{
    // The frame size is written in plain form, which reads the same in version 4 while it is below
    // 128, so the title must be short.
    auto Tag = Id3v2("TIT2", Title);
    Tag[3] = 4;
    Tag[5] = 0x10;
    return Tag + "3DI" + Tag.substr(3, 7);
}

const auto Lyrics3 = std::string("LYRICSBEGIN[00:01]La la\nLYRICSEND");
const auto Audio = std::string(20000, 'a');

#define EXPECT_HOLDS(Text, Part) EXPECT_NE((Text).find(Part), std::string::npos) << (Text)
#define EXPECT_LACKS(Text, Part) EXPECT_EQ((Text).find(Part), std::string::npos) << (Text)
}

TEST(File__Tags_Helper, Reads_Every_Tag_And_Keeps_The_First_Value)
{
    const auto Tags_Before = Id3v2("TIT2", "First") + Id3v2("TPE1", "Singer", 300);
    const auto Tags_After = Ape("Title", "Second") + Lyrics3v2("EAL", "Record") + Id3v1("Third");
    for (const auto& Found : {Feed_Every_Way<Header_Host>(Tags_Before + "HOST" + Audio + Tags_After),
             Feed_Every_Way<Frame_Host>(Tags_Before + Frames(3000) + Tags_After)})
    {
        EXPECT_HOLDS(Found, "General 0 Track=First\n");
        EXPECT_HOLDS(Found, "General 0 Performer=Singer\n");
        EXPECT_HOLDS(Found, "General 0 Album=Record\n");
        EXPECT_HOLDS(Found, "General 0 StreamSize=" + std::to_string(Tags_Before.size() + Tags_After.size()) + "\n");
        EXPECT_LACKS(Found, "Second");
        EXPECT_LACKS(Found, "Third");
    }
}

TEST(File__Tags_Helper, Finds_The_End_Tags_In_Any_Order)
{
    const auto Ape_Title = Ape("Title", "Song");
    // With a filler of 34 the items take 18 + 49 = 67 bytes and header and footer 64 more. The tag
    // is 131 bytes long, and "TAG", three bytes into it, lies 128 from the end.
    const std::string Ends[] = {
        Ape_Title,
        Ape("Title", "Song", false),
        Ape("Title", "Song", true, 100'000),
        Ape("Title", "Song", true, 34), // "TAG" of its header stands where that of an ID3v1 tag would
        Ape_Title + Id3v1(""),
        Lyrics3 + Ape_Title,
        Ape_Title + Lyrics3 + Id3v1(""),
        Ape_Title + Lyrics3v2("LYR", std::string(50'000, 'l')) + Id3v1(""),
        Id3v1("Song"),
        Lyrics3 + Id3v1("Song"),
        Lyrics3v2("ETT", "Song"),
        Lyrics3 + Id3v2_At_End("Song"),
    };
    for (const auto& End : Ends)
    {
        const auto Found = Feed_Every_Way<Header_Host>("HOST" + Audio + End);
        EXPECT_HOLDS(Found, "Track=Song\n");
        // "HOST" and the 20000 bytes of Audio, without a byte of the tags.
        EXPECT_HOLDS(Found, "Audio 0 StreamSize=20004\n");
    }
}

TEST(File__Tags_Helper, Describes_A_Short_File_That_Ends_With_Tags)
{
    for (const auto& End :
        {Id3v1("Song"), Ape("Title", "Song"), Lyrics3v2("ETT", "Song") + Id3v1(""), Id3v2_At_End("Song")})
        EXPECT_HOLDS(Feed_Every_Way<Frame_Host>(Frames(5) + End), "Track=Song\n");
    EXPECT_EQ(Feed_Every_Way<Frame_Host>("no frames" + Id3v1("Song")), "");

    // A tag with a picture is longer than what is kept to look for its end.
    const auto Large = Ape("Title", "Song", true, 3 << 20);
    for (const auto& End : {Large, Large + Id3v1(""), Large + Lyrics3 + Id3v1("")})
        for (const uint64_t Read_Through : {0, 0x20000})
        {
            Frame_Host Parser;
            const auto Found = Feed(Parser, Frames(5) + End, {65536, Read_Through});
            EXPECT_HOLDS(Found, "Track=Song\n");
            EXPECT_HOLDS(Found, "Audio 0 StreamSize=40\n");
        }
}

TEST(File__Tags_Helper, Takes_No_Tag_Longer_Than_The_File)
{
    auto Long_Ape = Ape("Title", "Song", false);
    // The size field lies 12 bytes into the footer of 32, so 20 from the end. A size beyond the
    // file must leave these bytes to the audio.
    Long_Ape.replace(Long_Ape.size() - 20, 4, "\xFF\xFF\xFF\xFF");
    for (const auto& End : {Long_Ape, std::string("999999LYRICS200"), std::string("LYRICSEND"), std::string("TAG")})
        EXPECT_HOLDS(Feed_Every_Way<Header_Host>("HOST" + End), "Audio 0 StreamSize=" + std::to_string(4 + End.size()));
}
