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
#include <array>

namespace
{
template<class Parser>
std::unique_ptr<File__Analyze> Make()
{
    return std::make_unique<Parser>();
}

// The second column decides which format a file is that several parsers would accept. The rows stand in any order.
constexpr Parser_Row Rows_Listed[] = {
    {u"Mpeg4_AudioSpecificConfig", 0, Make<File_Mpeg4_AudioSpecificConfig>},
    {u"Pcm", 0, Make<File_Pcm>},
    {u"Id3", 0, Make<File_Id3>},
    {u"Cdxa", 3, Make<File_Cdxa>},
    {u"Bdav", 1, Make<File_Bdav>},
    {u"MpegTs", 11, Make<File_MpegTs>},
    {u"", 20, Make<File_MpegTs_Parity>},
    {u"DvDif", 4, Make<File_DvDif>},
    {u"Mpeg4", 9, Make<File_Mpeg4>},
    {u"Mxf", 12, Make<File_Mxf>},
    {u"MpegPs", 10, Make<File_MpegPs>},
    {u"Riff", 16, Make<File_Riff>},
    {u"Ac3", 31, Make<File_Ac3>},
    {u"", 32, Make<File_Adif>},
    {u"Aac", 33, Make<File_Adts>},
    {u"Als", 34, Make<File_Als>},
    {u"Mpegv", 28, Make<File_Mpegv>},
    {u"Amr", 35, Make<File_Amr>},
    {u"Amv", 36, Make<File_Rejecting>},
    {u"Ape", 37, Make<File_Ape>},
    {u"Au", 38, Make<File_Au>},
    {u"Dts", 39, Make<File_Dts>},
    {u"Flac", 40, Make<File_Flac>},
    {u"It", 41, Make<File_ImpulseTracker>},
    {u"La", 42, Make<File_La>},
    {u"Latm", 0, Make<File_Latm>},
    {u"Midi", 43, Make<File_Rejecting>},
    {u"Mod", 44, Make<File_Module>},
    {u"Mpc", 45, Make<File_Mpc>},
    {u"MpcSv8", 46, Make<File_MpcSv8>},
    {u"Mpega", 47, Make<File_Mpega>},
    {u"Tak", 48, Make<File_Tak>},
    {u"S3m", 49, Make<File_ScreamTracker3>},
    {u"Tta", 50, Make<File_Tta>},
    {u"TwinVQ", 51, Make<File_TwinVQ>},
    {u"Wvpk", 52, Make<File_Wvpk>},
    {u"Xm", 53, Make<File_ExtendedModule>},
    {u"N19", 54, Make<File_N19>},
    {u"OtherText", 55, Make<File_OtherText>},
    {u"Bmp", 56, Make<File_Bmp>},
    {u"Gif", 57, Make<File_Gif>},
    {u"Ico", 58, Make<File_Ico>},
    {u"Jpeg", 59, Make<File_Jpeg>},
    {u"Mjpeg", 0, Make<File_Jpeg_Video>},
    {u"Png", 60, Make<File_Png>},
    {u"Tiff", 61, Make<File_Tiff>},
    {u"Ace", 62, Make<File_Ace>},
    {u"7z", 63, Make<File_7z>},
    {u"Bzip2", 64, Make<File_Bzip2>},
    {u"Elf", 65, Make<File_Elf>},
    {u"Gzip", 66, Make<File_Gzip>},
    {u"Mz", 67, Make<File_Mz>},
    {u"Rar", 68, Make<File_Rar>},
    {u"Tar", 69, Make<File_Tar>},
    {u"Zip", 70, Make<File_Zip>},
    {u"Other", 71, Make<File_Other>},
    {u"Avc", 24, Make<File_Avc>},
    {u"Dirac", 25, Make<File_Dirac>},
    {u"Flic", 26, Make<File_Flic>},
    {u"AvsV", 30, Make<File_AvsV>},
    {u"Flv", 6, Make<File_Flv>},
    {u"Swf", 19, Make<File_Swf>},
    {u"Mk", 8, Make<File_Mk>},
    {u"P2_Clip", 15, Make<File_P2_Clip>},
    {u"Xdcam_Clip", 22, Make<File_Xdcam_Clip>},
    {u"Bdmv", 2, Make<File_Bdmv>},
    {u"Gxf", 7, Make<File_Gxf>},
    {u"Rm", 17, Make<File_Rm>},
    {u"Ogg", 14, Make<File_Ogg>},
    {u"Ogg_Sized", 0, Make<File_Ogg_Sized>},
    {u"Ogg_Laced", 0, Make<File_Ogg_Laced>},
    {u"Ogg_SubElement", 0, Make<File_Ogg_SubElement>},
    {u"Dvdv", 5, Make<File_Dvdv>},
    {u"Mpeg4v", 27, Make<File_Mpeg4v>},
    {u"Vc1", 29, Make<File_Vc1>},
    {u"Wm", 21, Make<File_Wm>},
    {u"Nut", 13, Make<File_Nut>},
    {u"Skm", 18, Make<File_Skm>},
    {u"Dpg", 23, Make<File_Dpg>},
    {u"Unknown", 72, Make<File_Unknown>},
};

constexpr auto Rows = [] {
    auto Sorted = std::to_array(Rows_Listed);
    std::ranges::sort(Sorted, {}, &Parser_Row::Trial);
    return Sorted;
}();
}

std::span<const Parser_Row> Parser_Rows()
{
    return Rows;
}

std::unique_ptr<File__Analyze> Parser_Make(std::u16string_view Name)
{
    const auto Found = std::ranges::find(Rows, Name, &Parser_Row::Name);
    return Found != Rows.end() && !Name.empty() ? Found->Make() : nullptr;
}

std::unique_ptr<Nested_Analysis> Nested_Analysis::Create()
{
    return std::make_unique<Kerulo_Internal>();
}

std::unique_ptr<Fed_Analysis> Fed_Analysis::Create_Fed()
{
    return std::make_unique<Kerulo_Internal>();
}
