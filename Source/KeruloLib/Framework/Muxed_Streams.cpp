/*
 * Brings the streams that a parser found inside a Video stream into the container, and ties each
 * of them to that Video stream. The merge takes the date first, then copies each audio and text
 * stream and describes the copy at once, because the description reads both the copy and the Video
 * stream from the same container.
 */
#include "KeruloLib/Framework/Muxed_Streams.h"

#include "KeruloLib/Framework/Findings.h"

Text_String Muxed_Text(size_t Video_Pos)
{
    return u"Muxed in Video #" + Text_String::Number_Make(Video_Pos + 1);
}

void Recorded_Date_Merge(File__Analyze& Container, const File__Analyze& Parser)
{
    // A date that the container already has wins over the parser's.
    if (Container.Stream_Field_Get(0, General_Recorded_Date).empty())
        Container.Stream_Field_Set(0, General_Recorded_Date, Parser.Stream_Field_Get(0, General_Recorded_Date));
}

void Muxed_Streams_Merge(File__Analyze& Container, File__Analyze& Parser, size_t Video_Pos)
{
    Recorded_Date_Merge(Container, Parser);
    for (const auto Kind : {Stream_Kind::Audio, Stream_Kind::Text})
        for (size_t Pos = 0; Pos < Parser.Stream_Count_Query(Kind); Pos++)
        {
            const auto Place = Container.Stream_Create(Kind);
            Container.Subparser_Stream_Merge(&Parser, Place, Pos);
            Muxed_Stream_Describe(Container, Place, Video_Pos);
        }
}

// To be called once for a stream: a second call would put the video's format and ID in front
// again.
void Muxed_Stream_Describe(File__Analyze& Parser, Stream_Place Place, size_t Video_Pos)
{
    const auto Get = [&](std::u16string_view Name) { return Parser.Stream_Field_Get_Named(Place, Name); };
    const auto Video_Get = [&](std::u16string_view Name) {
        return Parser.Stream_Field_Get_Named({Stream_Kind::Video, Video_Pos}, Name);
    };
    const auto Set = [&](std::u16string_view Name, const Text_String& Value) {
        // An empty value leaves the field as it was.
        if (!Value.empty())
            Parser.Stream_Field_Set_Named(Place, Name, Value, Field_Write::Replace);
    };

    const auto Format = Video_Get(u"Format");
    const auto Mode = Get(u"MuxingMode");
    // Format "DV" gives "DV" without a mode, and "DV / X" with mode "X".
    Set(u"MuxingMode", Mode.empty() ? Format : Text_String(Format + u" / " + Mode));
    Set(u"MuxingMode_MoreInfo", Muxed_Text(Video_Pos));
    Set(u"Duration", Video_Get(u"Duration"));
    Set(u"StreamSize", u"0"); // counted with the video
    Set(u"ID", Video_Get(u"ID") + u"-" + Get(u"ID"));
    Set(u"Source", Video_Get(u"Source"));
    Set(Finding.Source_Info, Video_Get(Finding.Source_Info));
}
