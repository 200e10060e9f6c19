// To add a format:
//  1. Write its parser, File_NAME.h and File_NAME.cpp, in the folder of its kind (Misc/File_Png.cpp is an example), and
//     list the source in the CMakeLists.txt there. Where tags may stand around the audio data (ID3, APE, Lyrics3),
//     its base class is File__Tags_Helper: Tag/File__Tags_Helper.h has the steps for that.
//  2. Add a row below, before the formats that would take its files for theirs.
//  3. Where its data may look like sound or video, as that of images and archives does, add its signature to
//     Framework/Known_Signatures.cpp, or else the parsers that search for their first frame may find one there.
//  4. Add its name, its extensions and what else is told of it to Settings/Tables/Formats.txt.
//  5. Test it in the folder of the same name under Test/KeruloLib, and list the test there.

#include "KeruloLib/Driver/Parser_Registry.h"

#include "KeruloLib/Audio/Aac/File_Adif.h"
#include "KeruloLib/Audio/Aac/File_Adts.h"
#include "KeruloLib/Audio/Aac/File_Latm.h"
#include "KeruloLib/Audio/Aac/File_Mpeg4_AudioSpecificConfig.h"
#include "KeruloLib/Audio/File_Ac3.h"
#include "KeruloLib/Audio/File_Amr.h"
#include "KeruloLib/Audio/File_Au.h"
#include "KeruloLib/Audio/File_Dts.h"
#include "KeruloLib/Audio/File_Mpc.h"
#include "KeruloLib/Audio/File_Mpega.h"
#include "KeruloLib/Audio/File_Pcm.h"
#include "KeruloLib/Audio/File_Tracker_Modules.h"
#include "KeruloLib/Audio/File_TwinVQ.h"
#include "KeruloLib/Audio/Lossless/File_Als.h"
#include "KeruloLib/Audio/Lossless/File_Ape.h"
#include "KeruloLib/Audio/Lossless/File_Flac.h"
#include "KeruloLib/Audio/Lossless/File_La.h"
#include "KeruloLib/Audio/Lossless/File_Tak.h"
#include "KeruloLib/Audio/Lossless/File_Tta.h"
#include "KeruloLib/Audio/Lossless/File_Wvpk.h"
#include "KeruloLib/Container/File_Dpg.h"
#include "KeruloLib/Container/File_Flv.h"
#include "KeruloLib/Container/File_Mk.h"
#include "KeruloLib/Container/File_Nut.h"
#include "KeruloLib/Container/File_Ogg.h"
#include "KeruloLib/Container/File_Rm.h"
#include "KeruloLib/Container/File_Skm.h"
#include "KeruloLib/Container/File_Swf.h"
#include "KeruloLib/Container/File_Wm.h"
#include "KeruloLib/Disc/File_Bdmv.h"
#include "KeruloLib/Disc/File_Cdxa.h"
#include "KeruloLib/Disc/File_Dvdv.h"
#include "KeruloLib/Driver/Kerulo_Internal.h"
#include "KeruloLib/Dv/File_DvDif.h"
#include "KeruloLib/Misc/File_Archives.h"
#include "KeruloLib/Misc/File_Executables.h"
#include "KeruloLib/Misc/File_Images.h"
#include "KeruloLib/Misc/File_Jpeg.h"
#include "KeruloLib/Misc/File_N19.h"
#include "KeruloLib/Misc/File_Other.h"
#include "KeruloLib/Misc/File_OtherText.h"
#include "KeruloLib/Misc/File_Png.h"
#include "KeruloLib/Misc/File_Unknown.h"
#include "KeruloLib/Mpeg/File_MpegPs.h"
#include "KeruloLib/Mpeg/File_MpegTs.h"
#include "KeruloLib/Mxf/File_Clips.h"
#include "KeruloLib/Mxf/File_Gxf.h"
#include "KeruloLib/Mxf/File_Mxf.h"
#include "KeruloLib/Riff_Mpeg4/File_Mpeg4.h"
#include "KeruloLib/Riff_Mpeg4/File_Riff.h"
#include "KeruloLib/Tag/File_Id3.h"
#include "KeruloLib/Tag/File_Id3v2.h"
#include "KeruloLib/Video/File_Avc.h"
#include "KeruloLib/Video/File_AvsV.h"
#include "KeruloLib/Video/File_Dirac.h"
#include "KeruloLib/Video/File_Flic.h"
#include "KeruloLib/Video/File_Mpeg4v.h"
#include "KeruloLib/Video/File_Mpegv.h"
#include "KeruloLib/Video/File_Vc1.h"

#include <algorithm>
#include <iterator>

namespace
{
template<class Parser>
std::unique_ptr<File__Analyze> Make()
{
    return std::make_unique<Parser>();
}

std::unique_ptr<File__Analyze> Make_Late_Dv()
{
    auto Parser = std::make_unique<File_DvDif>();
    Parser->May_Begin_Late = true;
    return Parser;
}

// The formats in the order in which they are tried, which decides what a file is that several parsers would accept.
constexpr Parser_Row Rows[] = {
    {u"Bdav", Make<File_Bdav>},
    {u"Bdmv", Make<File_Bdmv>},
    {u"Cdxa", Make<File_Cdxa>},
    {u"DvDif", Make<File_DvDif>},
    {u"Dvdv", Make<File_Dvdv>},
    {u"Flv", Make<File_Flv>},
    {u"Gxf", Make<File_Gxf>},
    {u"Mk", Make<File_Mk>},
    {u"Mpeg4", Make<File_Mpeg4>},
    {u"MpegPs", Make<File_MpegPs>},
    {u"MpegTs", Make<File_MpegTs>},
    {u"Mxf", Make<File_Mxf>},
    {u"Nut", Make<File_Nut>},
    {u"Ogg", Make<File_Ogg>},
    {u"P2_Clip", Make<File_P2_Clip>},
    {u"Riff", Make<File_Riff>},
    {u"Rm", Make<File_Rm>},
    {u"Skm", Make<File_Skm>},
    {u"Swf", Make<File_Swf>},
    {u"", Make<File_MpegTs_Parity>},
    {u"Wm", Make<File_Wm>},
    {u"Xdcam_Clip", Make<File_Xdcam_Clip>},
    {u"Dpg", Make<File_Dpg>},
    {u"Avc", Make<File_Avc>},
    {u"Dirac", Make<File_Dirac>},
    {u"Flic", Make<File_Flic>},
    {u"Mpeg4v", Make<File_Mpeg4v>},
    {u"Mpegv", Make<File_Mpegv>},
    {u"Vc1", Make<File_Vc1>},
    {u"AvsV", Make<File_AvsV>},
    {u"Ac3", Make<File_Ac3>},
    {u"", Make<File_Adif>},
    {u"Aac", Make<File_Adts>},
    {u"Als", Make<File_Als>},
    {u"Amr", Make<File_Amr>},
    {u"Amv", Make<File_Rejecting>},
    {u"Ape", Make<File_Ape>},
    {u"Au", Make<File_Au>},
    {u"Dts", Make<File_Dts>},
    {u"Flac", Make<File_Flac>},
    {u"It", Make<File_ImpulseTracker>},
    {u"La", Make<File_La>},
    {u"Midi", Make<File_Rejecting>},
    {u"Mod", Make<File_Module>},
    {u"Mpc", Make<File_Mpc>},
    {u"MpcSv8", Make<File_MpcSv8>},
    {u"Mpega", Make<File_Mpega>},
    {u"Tak", Make<File_Tak>},
    {u"S3m", Make<File_ScreamTracker3>},
    {u"Tta", Make<File_Tta>},
    {u"TwinVQ", Make<File_TwinVQ>},
    {u"Wvpk", Make<File_Wvpk>},
    {u"Xm", Make<File_ExtendedModule>},
    {u"N19", Make<File_N19>},
    {u"OtherText", Make<File_OtherText>},
    {u"Bmp", Make<File_Bmp>},
    {u"Gif", Make<File_Gif>},
    {u"Ico", Make<File_Ico>},
    {u"Jpeg", Make<File_Jpeg>},
    {u"Png", Make<File_Png>},
    {u"Tiff", Make<File_Tiff>},
    {u"Ace", Make<File_Ace>},
    {u"7z", Make<File_7z>},
    {u"Bzip2", Make<File_Bzip2>},
    {u"Elf", Make<File_Elf>},
    {u"Gzip", Make<File_Gzip>},
    {u"Mz", Make<File_Mz>},
    {u"Rar", Make<File_Rar>},
    {u"Tar", Make<File_Tar>},
    {u"Zip", Make<File_Zip>},
    {u"Other", Make<File_Other>},
    {u"", Make_Late_Dv},
    {u"Unknown", Make<File_Unknown>},
    // Nothing comes this far: these are reached by name.
    {u"Mpeg4_AudioSpecificConfig", Make<File_Mpeg4_AudioSpecificConfig>},
    {u"Pcm", Make<File_Pcm>},
    {u"Id3", Make<File_Id3>},
    {u"Latm", Make<File_Latm>},
    {u"Mjpeg", Make<File_Jpeg_Video>},
    {u"Ogg_Sized", Make<File_Ogg_Sized>},
    {u"Ogg_Laced", Make<File_Ogg_Laced>},
    {u"Ogg_SubElement", Make<File_Ogg_SubElement>},
};

constexpr auto Tried_Last = std::ranges::find(Rows, std::u16string_view(u"Unknown"), &Parser_Row::Name);
static_assert(Tried_Last != std::end(Rows));
}

std::span<const Parser_Row> Parser_Rows()
{
    return Rows;
}

std::span<const Parser_Row> Parser_Rows_Tried()
{
    return {Rows, Tried_Last + 1};
}

std::unique_ptr<File__Analyze> Parser_Make(std::u16string_view Name)
{
    const auto Found = std::ranges::find(Rows, Name, &Parser_Row::Name);
    return Found != std::end(Rows) && !Name.empty() ? Found->Make() : nullptr;
}

std::unique_ptr<Nested_Analysis> Nested_Analysis::Create(
    const Analysis_Settings& Outer, const Analysis_Options& Options, const Event_Receiver& Events)
{
    return std::make_unique<Kerulo_Internal>(Options, Events, Outer.Context);
}

std::unique_ptr<Fed_Analysis> Fed_Analysis::Create_Fed(const Analysis_Settings& Outer, const Analysis_Options& Options)
{
    return std::make_unique<Kerulo_Internal>(Options, Event_Receiver(), Outer.Context);
}
