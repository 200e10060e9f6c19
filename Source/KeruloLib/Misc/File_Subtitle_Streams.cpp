/*
 * Describes subtitle streams from very little data. The RLE and PGS parsers accept whatever they
 * are fed and finish at once, while the Kate parser first needs the fixed fields of one packet.
 * The CMML parser keeps its state across packets: the first leads to acceptance, and later ones
 * are searched for a title until a clip appears.
 */
#include "KeruloLib/Misc/File_Subtitle_Streams.h"

#include <algorithm>
#include <utility>

void File_Rle::Buffer_Parse()
{
    Parse_Accept();
    Stream_Field_Set(General_Format, u"RLE");
    Stream_Create(Stream_Kind::Text);
    Stream_Field_Set(Text_Format, u"RLE");
    Stream_Field_Set(Text_Codec, u"RLE");
    Parse_Finish();
}

void File_Pgs::Buffer_Parse()
{
    Parse_Accept();
    Stream_Create(Stream_Kind::Text);
    Stream_Field_Set(Text_Format, u"PGS");
    Stream_Field_Set(Text_Codec, u"PGS");
    Parse_Finish();
}

void File_Kate::Span_Data_Read()
{
    static constexpr std::pair<std::u16string_view, std::u16string_view> Categories[] = {
        {u"CC", u"Closed caption"},
        {u"SUB", u"Subtitles"},
        {u"TAD", u"Textual audio descriptions"},
        {u"KTV", u"Karaoke"},
        {u"TIK", u"Ticker text"},
        {u"AR", u"Active regions"},
        {u"NB", u"Semantic annotations"},
        {u"META", u"Metadata, mostly machine-readable"},
        {u"TRX", u"Transcript"},
        {u"LRC", u"Lyrics"},
        {u"LIN", u"Linguistic markup"},
        {u"CUE", u"Cue points"},
        {u"K-SLD-I", u"Slides, as images"},
        {u"K-SLD-T", u"Slides, as text"},
    };
    // With the two texts of 16 bytes each, 64 bytes must be there before anything is accepted.
    Buffer_Skip_Bytes(32); // signature, versions, canvas and frame rate
    const auto Language = Buffer_Read_Text_Utf8(16);
    const auto Category = Buffer_Read_Text_Utf8(16);
    if (!Span_Is_Healthy())
        return;

    Parse_Accept();
    Stream_Create(Stream_Kind::Text);
    Stream_Field_Set(Text_Format, u"Kate");
    Stream_Field_Set(Text_Codec, u"Kate");
    Stream_Field_Set(Text_Language, Language);
    // The projection turns each key into a Text_String so that it can be compared with Category. A
    // category that isn't in the table is passed on as it stands.
    const auto Found = std::ranges::find(Categories, Category, [](const auto& Row) { return Text_String(Row.first); });
    Stream_Field_Set(Text_Language_More, Found != std::end(Categories) ? Text_String(Found->second) : Category);
    Parse_Finish();
}

void File_Cmml::Span_Data_Read()
{
    // Being accepted is what tells later packets from the first.
    if (!Is_Accepted())
    {
        Buffer_Skip_Bytes(29); // signature, versions and time base
        if (!Span_Is_Healthy())
            return;
        Parse_Accept();
        Stream_Create(Stream_Kind::Text);
        Stream_Field_Set(Text_Format, u"CMML");
        Stream_Field_Set(Text_Codec, u"CMML");
        return;
    }

    const auto Packet = Buffer_Read_Text_Utf8(Span_Left());
    // The inner search runs on the head alone, so a title elsewhere in the packet isn't taken.
    const auto Title = Packet.Between_Extract(u"<head>", u"</head>").Between_Extract(u"<title>", u"</title>");
    if (!Title.empty())
        Stream_Field_Set(Text_Title, Title);
    // Tested after the title, so a packet that holds both head and clip still yields its title.
    if (Packet.find(u"<clip") != Packet.npos)
        Parse_Finish();
}
