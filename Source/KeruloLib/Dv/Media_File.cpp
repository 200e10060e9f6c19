/*
 * Describes a stream whose media lie in another file by analysing that file and copying what it
 * finds. Media_File_Merge first notes what the parser knows already, runs a nested analysis on the
 * path from Media_File_Path, imports the matching stream, then corrects single fields and creates
 * streams for the sound and text found within a video's file. The known values are read before the
 * import because it can change them. A file that can't be used leaves the stream marked as
 * missing.
 */
#include "KeruloLib/Dv/Media_File.h"

#include "KeruloLib/Dv/Nested_Frames.h"
#include "KeruloLib/Framework/Findings.h"
#include "KeruloLib/Framework/Muxed_Streams.h"
#include "KeruloLib/Framework/Nested_Analysis.h"
#include "TobalLib/Disk_File.h"
#include "TobalLib/Path_Text.h"
#include "TobalLib/Platform/Platform.h"

namespace
{
/// The positions of its Video streams that are DV.
std::vector<size_t> Dv_Videos(Nested_Analysis& Analysis)
{
    std::vector<size_t> Found;
    for (size_t Pos = 0; Pos < Analysis.Field_Count(Stream_Kind::Video); Pos++)
        if (Analysis.Field_By_Name(Stream_Kind::Video, Pos, u"Format") == u"DV")
            Found.push_back(Pos);
    return Found;
}
}

Text_String Media_File_Path(const File__Analyze& Parser, const Text_String& Name)
{
    auto Path = Path_Directory_Extract(Parser.Input_Name);
    // Without a directory in the input name no separator is added, so the name stays relative and
    // doesn't point at the root.
    if (!Path.empty())
        Path += Platform::Path_Separator;
    return Path += Name;
}

Media_File Media_File_Merge(File__Analyze& Parser, Analysis_Settings& Host, const Text_String& Name, bool Is_Reachable,
    Stream_Place Place, bool May_Be_Dv, size_t Sounds_Known)
{
    const auto Kind = Place.Kind;
    const auto Pos = Place.Pos;
    constexpr auto Replace = Field_Write::Replace;
    const auto Frame_Count = Parser.Stream_Field_Get(Pos, Video_FrameCount).UInt64_Parse();
    const bool Has_Frames = May_Be_Dv && Host.DvDif_Analysis_Read();
    // Declared before Other and so destroyed after it, as the receiver given to Other points to
    // this object.
    Nested_Frames Frames(Host, Frame_Count);
    // The analysis may stop once the fields are filled, unless frames have to be reported.
    const auto Other = Nested_Analysis::Create(Host, {.StopAfterFilled = !Has_Frames, .DvDif_Analysis = Has_Frames},
        Has_Frames ? Frames.Events() : Event_Receiver());
    const auto Has_Media = [&] {
        return Kind != Stream_Kind::Video || Other->Field_Count(Kind) || Other->Field_Count(Stream_Kind::Image);
    };
    const auto Path = Media_File_Path(Parser, Name);
    // The tests run from left to right: the analysis starts only for a reachable file that passes
    // the size test, and Has_Media asks for streams only after that.
    const bool Is_Found = Is_Reachable && Disk_File::Size_Of_Path(Path) && Other->Analysis_Start(Path) && Has_Media();
    const auto Codec = Parser.Stream_Field_Get(Place, Generic_Field::CodecID);
    const auto Tapes = Has_Frames ? Dv_Videos(*Other) : std::vector<size_t>();
    const size_t Source_Pos = Tapes.empty() ? 0 : Tapes.front();
    if (Is_Found)
        Parser.Stream_Import_One(*Other, Place, Source_Pos);
    if (Tapes.size() > 1)
    {
        // For the host: only the first one was analysed.
        Parser.Stream_Field_Set_Named(Place, Finding.Source_DvTracks, Tapes.size(), Replace);
        Parser.Stream_Field_Flags_Set(Place, Finding.Source_DvTracks, u"N NT");
    }
    // If 250 frames were known and the import brought 240, 250 is written back.
    if (Kind == Stream_Kind::Video && Frame_Count > Parser.Stream_Field_Get(Pos, Video_FrameCount).UInt64_Parse())
        Parser.Stream_Field_Set(Pos, Video_FrameCount, Frame_Count, Replace); // some are missing
    Parser.Stream_Field_Set_Named(Place, u"Source", Name, Replace);
    if (!Is_Found)
    {
        Parser.Stream_Field_Set_Named(Place, Finding.Source_Info, u"Missing");
        return {};
    }

    // A codec "A" known before and a "B" from the import become "A / B"; equal ones stay single.
    if (const auto Merged = Parser.Stream_Field_Get(Place, Generic_Field::CodecID); !Codec.empty() && Merged != Codec)
        Parser.Stream_Field_Set(Place, Generic_Field::CodecID, Codec + u" / " + Merged, Replace);
    const auto Format = Other->Field_By_Name(Stream_Kind::General, 0, u"Format");
    // Only a video takes in further streams. With Sounds_Known at 2, sounds 0 and 1 are skipped,
    // while texts are read from the first one on.
    for (const auto Muxed : {Stream_Kind::Audio, Stream_Kind::Text})
        for (size_t Other_Pos = Muxed == Stream_Kind::Audio ? Sounds_Known : 0;
            Kind == Stream_Kind::Video && Other_Pos < Other->Field_Count(Muxed); Other_Pos++)
        {
            const auto Container = Other->Field_By_Name(Muxed, Other_Pos, u"MuxingMode_MoreInfo");
            if (!Container.empty() && Container != Muxed_Text(Source_Pos))
                continue; // it belongs to another video than the one above
            const auto Muxed_Place = Parser.Stream_Create(Muxed);
            Parser.Stream_Import_One(*Other, Muxed_Place, Other_Pos);
            if (Format == u"DV")
            {
                Muxed_Stream_Describe(Parser, Muxed_Place, Pos);
                continue;
            }
            auto Mode = Format;
            if (!Container.empty())
            {
                // The other file tells where it was found, by the names of its own.
                const auto Id = Other->Field_By_Name(Muxed, Other_Pos, u"ID");
                // An ID such as "1-3" loses the part up to the first dash and becomes "3".
                Parser.Stream_Field_Set_Named(Muxed_Place, u"ID", Id.substr(Id.find(u'-') + 1), Replace);
                Muxed_Stream_Describe(Parser, Muxed_Place, Pos);
                Mode += u" / " + Other->Field_By_Name(Muxed, Other_Pos, u"MuxingMode");
            }
            Parser.Stream_Field_Set_Named(Muxed_Place, u"MuxingMode", Mode, Replace);
            Parser.Stream_Field_Set_Named(Muxed_Place, u"Source", Name, Replace);
        }
    return {true, Other->Field_By_Name(Stream_Kind::General, 0, u"FileSize").UInt64_Parse(), Format};
}
