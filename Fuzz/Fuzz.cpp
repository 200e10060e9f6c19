#include "KeruloLib/Audio/Aac/File_Aac.h"
#include "KeruloLib/Audio/File_Ps2Audio.h"
#include "KeruloLib/Driver/Parser_Registry.h"
#include "KeruloLib/Framework/File__Analyze.h"
#include "KeruloLib/Misc/File_Subtitle_Streams.h"
#include "KeruloLib/Video/Caption/File_Cdp.h"
#include "KeruloLib/Video/Caption/File_DtvccTransport.h"
#include "KeruloLib/Video/Caption/File_Eia608.h"
#include "KeruloLib/Video/Caption/File_Eia708.h"
#include "KeruloLib/Video/Caption/File_Scte20.h"
#include "KeruloLib/Video/File_AfdBarData.h"
#include "Support/File_Reports.h"
#include "TobalLib/Platform/Platform.h"

#include <algorithm>
#include <cstdlib>
#include <span>
#include <vector>

#include <sys/mman.h>
#include <unistd.h>

// The input is a whole file of any format, opened with every setting that changes the way of the parsers.

namespace
{
/// A file that exists only in memory.
class Memory_File
{
public:
    Memory_File()
        : Handle(memfd_create("Fuzz", 0))
    {}
    void Content_Set(const uint8_t* Data, size_t Size) const
    {
        if (ftruncate(Handle, 0) != 0 || pwrite(Handle, Data, Size, 0) != static_cast<ssize_t>(Size))
            std::abort();
    }
    Text_String Name() const { return u"/proc/self/fd/" + Text_String::Number_Make(Handle); }

private:
    int Handle;
};

/// Feeds a parser as the driver does a file much larger than its block. Each piece is a block of its own, so that
/// reading past it, or after it is gone, is found.
void Pieces_Feed(File__Analyze& Parser, std::span<const uint8_t> Input)
{
    constexpr size_t Piece_Size = 2000;

    static Analysis_Settings Settings;
    Settings.Setting_Apply(u"File_DvDif_Analysis", u"1");
    Parser.Stream_Tables_Attach(&Settings);
    Parser.Input_Open(Input.size());
    size_t Position = 0;
    while (Position < Input.size() && !Parser.Is_Finished())
    {
        const auto Piece = Input.subspan(Position, std::min(Piece_Size, Input.size() - Position));
        const std::vector<uint8_t> Block(Piece.begin(), Piece.end());
        Parser.Input_Feed(Block.data(), Block.size());
        Position += Block.size();
        if (Parser.Jump_Target == File__Base::Unknown)
            continue;
        Position = Parser.Buffer_Origin = std::min<uint64_t>(Parser.Jump_Target, Input.size());
        Parser.Jump_Target = File__Base::Unknown;
    }
    Parser.Input_Close();
}

template<class... Parsers>
void Each_Feed(std::span<const uint8_t> Input, Parsers&&... Each)
{
    (Pieces_Feed(Each, Input), ...);
}

/// To the parsers of what only certain streams of certain files carry.
void Carried_Feed(std::span<const uint8_t> Input)
{
    Each_Feed(Input, File_Aac(), File_Ps2Audio(), File_Rle(), File_Pgs(), File_Kate(), File_Cmml(), File_Cdp(),
        File_Scte20(), File_Eia608(), File_Eia708(), File_DtvccTransport(File_DtvccTransport::Carrier::Atsc),
        File_DtvccTransport(File_DtvccTransport::Carrier::Dvd), File_AfdBarData(File_AfdBarData::Carrier::Afd),
        File_AfdBarData(File_AfdBarData::Carrier::Bars), File_AfdBarData(File_AfdBarData::Carrier::Ancillary));
}
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* Data, size_t Size)
{
    static const Memory_File File;
    File.Content_Set(Data, Size);
    File_Reports_Window(File.Name());
    File_Report_Library(File.Name());
    Library_Settings::Get().Setting_Apply(u"ParseSpeed", u"1");
    for (const auto& Row : Parser_Rows())
        Pieces_Feed(*Row.Make(), {Data, Size});
    Carried_Feed({Data, Size});
    return 0;
}
