/*
 * Chooses the parser for a container's stream by the format's name and prepares it for the way
 * containers store the data. Codec_Parser_Make only makes and sets up the parser; opening it is
 * left to the caller. Bitmap_Parser_Make builds on it for video: it also opens the parser, feeds
 * it the codec's configuration and may merge the result at once, in which case there is nothing
 * left to parse and it returns null.
 */
#include "KeruloLib/Container/Codec_Parser.h"

#include "KeruloLib/Audio/Adpcm.h"
#include "KeruloLib/Audio/File_Pcm.h"
#include "KeruloLib/Dv/File_DvDif.h"
#include "KeruloLib/Framework/Nested_Analysis.h"
#include "KeruloLib/Video/File_Vc1.h"

#include <algorithm>

std::unique_ptr<File__Analyze> Codec_Parser_Make(
    File__Analyze& Container, Stream_Place Place, const Text_String& Format, const Text_String& Codec)
{
    const auto [Kind, Pos] = Place;
    struct Row
    {
        std::u16string_view Format;
        std::u16string_view Parser;
        uint64_t Frames = 0; ///< after which it has seen enough; 0: its own number
    };
    static constexpr Row Video_Parsers[] = {
        {u"AVC", u"Avc"},
        {u"Dirac", u"Dirac"},
        {u"M-JPEG", u"Mjpeg"},
        {u"MPEG Video", u"Mpegv"},
        {u"MPEG-4 Visual", u"Mpeg4v"},
        {u"VC-1", u"Vc1"},
    };
    static constexpr Row Audio_Parsers[] = {
        {u"A7FB87AF-2D02-42FB-A4D4-05CD93843BDD", u"Ac3", 2}, // E-AC-3 has no format tag
        {u"AAC", u"Aac"},
        {u"AC-3", u"Ac3", 2},
        {u"DTS", u"Dts", 2},
        {u"E-AC-3", u"Ac3", 2},
        {u"Flac", u"Flac"},
        {u"MPEG Audio", u"Mpega"},
        {u"TrueHD", u"Ac3", 2},
    };

    if (Kind == Stream_Kind::Video && Format == u"DV")
    {
        auto Parser = std::make_unique<File_DvDif>();
        Parser->Audio_Ignore = true; // it has a stream of its own
        return Parser;
    }
    // Neither format has a row in the tables, so the search below ends with null and these fields
    // are all that is told.
    if (Kind == Stream_Kind::Audio && Format == u"PCM")
        File_Pcm::Stream_Describe(Container, Codec, Pos);
    else if (Kind == Stream_Kind::Audio && Format == u"ADPCM")
        Adpcm_Describe(Container, Codec, Pos);

    const std::span<const Row> Rows = Kind == Stream_Kind::Video ? std::span<const Row>(Video_Parsers) : Audio_Parsers;
    const auto Found = std::ranges::find(Rows, std::u16string_view(Format), &Row::Format);
    auto Parser = Found == Rows.end() ? nullptr : Parser_Make(Found->Parser);
    if (!Parser)
        return nullptr;
    // Video comes as whole frames, audio not necessarily.
    Parser->Payload_Whole = Kind == Stream_Kind::Video;
    if (Format == u"TrueHD")
        Parser->Sync_Required = false; // it would wait for the core, which may have a track of its own
    if (Found->Frames)
        Parser->Frame_Count_Limit = Found->Frames;
    return Parser;
}

std::unique_ptr<File__Analyze> Bitmap_Parser_Make(File__Analyze& Container, size_t Pos, const Bitmap_Format& Bitmap,
    std::span<const uint8_t> Configuration, uint64_t Input_Size)
{
    const auto Codec = Bitmap.Codec();
    const auto Format = Bitmap.Format();
    auto Parser = Codec_Parser_Make(Container, {Stream_Kind::Video, Pos}, Format, Codec);
    // Null for any other parser, and also when there is none.
    auto* const Vc1 = dynamic_cast<File_Vc1*>(Parser.get());
    if (Vc1 && Codec == u"WMV3")
    {
        // Both have to be set before the configuration is fed below, which for WMV3 begins without
        // a start code.
        Vc1->Header_Without_Start_Code = true;
        Vc1->Sync_Required = false;
    }
    Container.Subparser_Open(Parser.get(), Input_Size);
    const bool Is_Configured = Vc1 || Format == u"AVC" || Format == u"MPEG-4 Visual";
    if (!Parser || !Is_Configured || Configuration.empty())
        return Parser;

    // A configuration record begins with its version, 1; H.264 data with start codes begin with 0,
    // and there the parser has to synchronize.
    if (Format == u"AVC")
        Parser->Sync_Required = Configuration[0] != 1;
    // The parser reads the configuration under the settings made so far; those for the frames may
    // only follow it.
    Container.Subparser_Feed_Buffer(Parser.get(), Configuration.data(), Configuration.size());
    if (!Vc1)
        return Parser;
    // The frames have no start codes, whatever the header has.
    Vc1->Header_Without_Start_Code = false;
    Vc1->Frames_Without_Start_Code = true;
    Vc1->Sync_Required = false;
    if (!Vc1->Is_Finished())
        return Parser;
    // The configuration told everything, so the result is merged here and the caller gets no
    // parser to feed.
    Container.Subparser_Stream_Merge(Vc1, {Stream_Kind::Video, Pos});
    return nullptr;
}
